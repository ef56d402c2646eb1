/*
 * Pins down how records are turned into JSON and back, to the letter: key order, left-out fields,
 * number forms and the wording of errors. Records come from text, where a reason ends with line
 * and column, or from JSON that is already parsed, where it has no position. Between these stand
 * the cue edits, which are compared through the JSON of the cues before and after.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "base/record.h"
#include "model/ptz_cmd.h"
#include "model/render.h"
#include "model/settings.h"
#include "model/show.h"

namespace zuno {
namespace {

// Gives one string for both outcomes, so success and failure can stand in the same kind of
// expectation: a record that was read comes back as "read " and its text. The argument has to be
// valid JSON, because the parsed result is used without a check.
template <class T>
std::string reason(const char* argument) {
  auto read = record_from_json<T>(*parse_json(argument));
  return read ? "read " + record_to_text(*read) : read.error().text;
}

// The closing brace is left off on purpose: a test appends more fields and then closes the object.
// The capitals in the identifier show that it is written back in small letters.
const char* const cue_text = R"({"id":"0F0E0D0C-0b0a-0908-0706-050403020100","kind":"Video","source":"/a.mp4","displayName":"A")";

TEST(Records, MinimalCueComesBackWithTheStatedKeys) {
  // Health and issues are not taken from the text: "Error" comes back as "Unknown", and the 7 is
  // not even refused for its type. Empty opts and a null camera vanish when written, while
  // fallbackVideo is written as null.
  auto cue = record_from_text<Cue>(std::string(cue_text) + R"(,"health":"Error","issues":7,"opts":{},"camera":null})");
  ASSERT_TRUE(cue) << cue.error().text;
  EXPECT_EQ(record_to_text(*cue),
            R"({"id":"0f0e0d0c-0b0a-0908-0706-050403020100","kind":"Video","source":"/a.mp4","displayName":"A",)"
            R"("startIndex":1,"fallbackVideo":null,"autoPlay":true,"loopVideo":false,"volume":100,"muted":false,)"
            R"("health":"Unknown","issues":[]})");
  // The same record as a JSON value has its keys in alphabetical order, whereas the direct text
  // above keeps the order of the record, beginning with the id.
  EXPECT_EQ(record_to_json(*cue).dump(),
            R"({"autoPlay":true,"displayName":"A","fallbackVideo":null,"health":"Unknown",)"
            R"("id":"0f0e0d0c-0b0a-0908-0706-050403020100","issues":[],"kind":"Video","loopVideo":false,"muted":false,)"
            R"("source":"/a.mp4","startIndex":1,"volume":100})");
}

// The keys whose values `change` takes over from a cue that differs in everything.
template <class Change>
std::string taken(SourceKind kind, Change change) {
  const Cue before{.kind = kind, .source = "/old", .camera = CameraCfg{}};
  const Cue other{.id = {{9}}, .kind = SourceKind::Pdf, .source = "/new", .display_name = "New", .start_index = 2,
                  .fallback_video = "/spare", .auto_play = false, .loop_video = true, .volume = 5, .muted = true,
                  .camera = CameraCfg{.device_id = "new"}, .title = Json(1), .transition = Transition::Fade,
                  .layout = InputLayout{}, .list = ListCfg{}, .layers = std::vector<LayerCfg>{}, .input_layers = {{}},
                  .opts = {.go = "Fade"}, .triggers = {{.function = "Cut"}}, .mark_in = 1, .mark_out = 2, .iso = true,
                  .audio_fx = AudioFx{}, .speed = 2, .health = CueHealth::Error, .issues = {"gone"}};
  Cue cue = before;
  change(cue, other);
  const Json now = record_to_json(cue), old = record_to_json(before), wanted = record_to_json(other);
  std::string keys;
  for (const auto& [key, value] : *wanted.as_object()) {
    // A key that had the same value in both cues would count as taken even if `change` never
    // touched it. A new field of Cue that is written out therefore needs a differing value in
    // `other`.
    EXPECT_NE(old[key].dump(), value.dump()) << key;
    if (now[key].dump() == value.dump()) keys += key + ' ';
  }
  // The keys arrive sorted, so the expected lists below are alphabetical, with a blank after the
  // last one too.
  return keys;
}

TEST(CueEdits, TakeOverWhatMayChangeHere) {
  // A video keeps its source when edited; the camera case below takes over source and camera on
  // top of the same keys.
  EXPECT_EQ(taken(SourceKind::Video, take_edit),
            "audioFx autoPlay displayName fallbackVideo layout loopVideo markIn markOut muted opts speed startIndex "
            "transition triggers ");
  EXPECT_EQ(taken(SourceKind::Camera, take_edit),
            "audioFx autoPlay camera displayName fallbackVideo layout loopVideo markIn markOut muted opts source speed "
            "startIndex transition triggers ");
  // Compared with an edit, live changes add inputLayers, iso, layers and title but leave loopVideo
  // and muted alone. Volume is in neither list.
  EXPECT_EQ(taken(SourceKind::Video, take_live_changes),
            "audioFx autoPlay displayName fallbackVideo inputLayers iso layers layout markIn markOut opts speed "
            "startIndex title transition triggers ");
}

TEST(Records, FileTextIsIndentedAndFinite) {
  Playlist playlist;
  EXPECT_EQ(record_to_file_text(playlist), "{\n  \"items\": [],\n  \"looped\": false\n}");
  // JSON has no infinity. The file text puts the largest float in its place, which can be read
  // again as a number, while the compact text further down writes null.
  playlist.items.push_back({"x", std::numeric_limits<float>::infinity(), ""});
  const std::string text = record_to_file_text(playlist);
  EXPECT_EQ(text,
            "{\n  \"items\": [\n    {\n      \"cue\": \"x\",\n      \"duration\": 3.4028235e38,\n"
            "      \"transition\": \"\"\n    }\n  ],\n  \"looped\": false\n}");
  EXPECT_TRUE(record_from_text<Playlist>(text));
  EXPECT_EQ(record_to_text(playlist.items[0]), R"({"cue":"x","duration":null,"transition":""})");
}

TEST(Records, FileReasonsAreExact) {
  struct Case {
    const char* text;
    const char* reason;
  };
  // The line break before each ending makes columns count from the start of the ending. For volume
  // 256 the comma is column 1, the key takes 2 to 9, the colon 10 and the digits 11 to 13, so the
  // reason points at the last digit. An empty reason means that the cue was read.
  for (const Case& c : std::initializer_list<Case>{
           {"}", ""},
           {R"(,"source":""})", "duplicate field `source` at line 2 column 10"},
           {R"(,"volume":256})", "invalid value: integer `256`, expected u8 at line 2 column 13"},
           {R"(,"volume":100.0})", "invalid type: floating point 100.0, expected u8 at line 2 column 15"},
           {R"(,"opts":null})", "invalid type: null, expected struct InputOpts at line 2 column 12"},
           {R"(,"opts":[]})", "invalid type: sequence, expected struct InputOpts at line 2 column 9"},
           {R"(,"layers":[{}]})", "missing field `cue` at line 2 column 13"},
           {R"(,"transition":"fade"})",
            "unknown variant `fade`, expected one of `Cut`, `Fade`, `Wipe`, `Slide`, `Zoom`, `Stinger`, `WipeDown`, "
            "`SlideUp`, `Fly`, `CrossZoom`, `Cube`, `Stinger2`, `Merge` at line 2 column 20"},
           {R"(} x)", "trailing characters at line 2 column 3"}}) {
    auto cue = record_from_text<Cue>(std::string(cue_text) + "\n" + c.text);
    EXPECT_EQ(cue ? "" : cue.error().text, c.reason) << c.text;
  }
  EXPECT_EQ(record_from_text<Cue>(R"({"source":""})").error().text, "missing field `id` at line 1 column 13");
}

TEST(Records, ArgumentReasonsAreExact) {
  // The complaint is about fadeMs although name comes first in the text. A number with a decimal
  // point is refused for a whole-number field even when its fraction is zero.
  EXPECT_EQ(reason<OutputSettings>(R"({"name":5,"fadeMs":300.0})"), "invalid type: floating point 300.0, expected u32");
  EXPECT_EQ(reason<OutputSettings>(R"({"fadeMs":-1})"), "invalid value: integer `-1`, expected u32");
  EXPECT_EQ(reason<OutputSettings>(R"({"hideOverlays":70000})"), "invalid value: integer `70000`, expected u16");
  EXPECT_EQ(reason<OutputSettings>(R"({"fit":"fill"})"), "unknown variant `fill`, expected `Fit` or `Fill`");
  EXPECT_EQ(reason<OutputSettings>(R"({"transition":null})"), "invalid type: null, expected string or map");
  // An empty list stands for a record with nothing given, just like an empty object. LayerCfg
  // below needs its elements and refuses the empty list.
  EXPECT_EQ(reason<OutputSettings>("[]"), reason<OutputSettings>("{}"));
  EXPECT_EQ(reason<std::vector<RecorderCfg>>("[{},5]"), "invalid type: integer `5`, expected struct RecorderCfg");
  EXPECT_EQ(reason<LayerCfg>("[]"), "invalid length 0, expected struct LayerCfg with 2 elements");
  EXPECT_EQ(reason<LayerCfg>(R"({"cue":"abc"})").substr(0, 21), "UUID parsing failed: ");
  // A list fills the fields in their order. Five fit into CameraCfg, so a sixth is an error, while
  // a short list leaves the rest at their defaults: after "id" and 1, height and fps are 0 and
  // audio is empty.
  EXPECT_EQ(reason<CameraCfg>(R"(["",1,2,3,"",6])"), "invalid length 6, expected fewer elements in array");
  EXPECT_EQ(reason<CameraCfg>(R"(["id",1])"), R"(read {"deviceId":"id","width":1,"height":0,"fps":0,"audio":""})");
  EXPECT_EQ(reason<StreamDest>("[\"\",\"\",\"\",\"\",true,\"\",true,{},1,\"\",true,2,3,4,5]"),
            "invalid length 15, expected fewer elements in array");
  // A variant may also be written as an object with its name as the single key; the value then has
  // to be null, and it is written back as a plain string.
  EXPECT_EQ(reason<Transition>(R"({"Fade":null})"), R"(read "Fade")");
  EXPECT_EQ(reason<Transition>(R"({"Fade":1})"), "invalid type: integer `1`, expected unit");
  EXPECT_EQ(reason<Transition>("{}"), "invalid value: map, expected map with a single key");
  EXPECT_EQ(reason<std::optional<Transition>>("null"), "read null");
  // Hotkeys come back sorted by name, so Black moves ahead of Jump.
  EXPECT_EQ(reason<Hotkeys>(R"({"Jump":[],"Black":["F5"]})"), R"(read {"Black":["F5"],"Jump":[]})");
  EXPECT_EQ(reason<Hotkeys>(R"({"Jump":"F5"})"), "invalid type: string \"F5\", expected a sequence");
  EXPECT_EQ(reason<uint64_t>("true"), "invalid type: boolean `true`, expected u64");
}

// The operation is named by "op" in an object or by the first element of a list. That element is
// not counted in the errors: ["seek"] has length 0 where 1 is expected.
TEST(Records, VideoOperationsAreTagged) {
  EXPECT_EQ(std::get<VideoSeek>(*record_from_json<VideoOp>(*parse_json(R"({"op":"seek","t":12})"))).t, 12.0);
  EXPECT_EQ(std::get<VideoVolume>(*record_from_json<VideoOp>(*parse_json(R"(["volume",0.5])"))).v, 0.5f);
  EXPECT_EQ(reason<VideoOp>(R"({"op":"seek"})"), "missing field `t`");
  EXPECT_EQ(reason<VideoOp>("[]"), "missing field `op`");
  EXPECT_EQ(reason<VideoOp>(R"(["seek"])"), "invalid length 0, expected struct variant VideoOp::Seek with 1 element");
  EXPECT_EQ(reason<VideoOp>("null"), "invalid type: null, expected internally tagged enum VideoOp");
  EXPECT_EQ(reason<VideoOp>(R"({"op":1})"), "invalid type: integer `1`, expected variant identifier");
  EXPECT_EQ(reason<VideoOp>(R"({"op":"pause"})"),
            "unknown variant `pause`, expected one of `seek`, `loop`, `mute`, `volume`, `speed`");
}

// Names are matched with their capitals, so "Move" is unknown. Fields that an operation does not
// have are passed over whatever their type, as the list given to stop shows, and the whole number
// -1 is accepted for tilt and written as -1.0.
TEST(Records, CameraCommandsAreTagged) {
  EXPECT_EQ(reason<PtzCmd>(R"({"op":"move","pan":0.5,"tilt":-1})"), R"(read {"op":"move","pan":0.5,"tilt":-1.0})");
  EXPECT_EQ(reason<PtzCmd>(R"({"op":"move","pan":0.4})"), "missing field `tilt`");
  EXPECT_EQ(reason<PtzCmd>(R"({"op":"stop","pan":[]})"), R"(read {"op":"stop"})");
  EXPECT_EQ(reason<PtzCmd>(R"(["recall",2])"), R"(read {"op":"recall","preset":2})");
  EXPECT_EQ(reason<PtzCmd>(R"({"op":"recall","preset":300})"), "invalid value: integer `300`, expected u8");
  EXPECT_EQ(reason<PtzCmd>(R"(["move",1])"), "invalid length 1, expected struct variant Cmd::Move with 2 elements");
  EXPECT_EQ(reason<PtzCmd>(R"({"op":"Move"})"),
            "unknown variant `Move`, expected one of `move`, `zoom`, `stop`, `home`, `recall`, `save`, `autoFocus`");
  EXPECT_EQ(reason<PtzCmd>("\"stop\""), "invalid type: string \"stop\", expected internally tagged enum Cmd");
}

TEST(Records, RenderDescriptionsNestAndLeaveOutWhatIsEmpty) {
  // Two values here are hard to write: NaN, which becomes null, and 0.1f, which has no exact
  // binary form. The direct text uses the shortest digits that fit a float, 0.1; the JSON value
  // holds a double and shows 0.10000000149011612.
  RenderVideo video{.path = "C:\\a", .playing = true, .restart = 2, .seek_to = std::nan(""), .rate = 0.1f};
  RenderMulti multi;
  multi.items.push_back({RenderSpec(RenderImage{.path = "x", .preload = {}}), {}});
  EXPECT_EQ(record_to_text(RenderSpec(video)), R"({"type":"video","path":"C:\\a","playing":true,"looped":false,"muted":false,"restart":2,"volume":100,)"
                  R"("seek":0,"seekTo":null,"rate":0.1})");
  EXPECT_EQ(record_to_json(RenderSpec(video)).dump(),
            R"({"looped":false,"muted":false,"path":"C:\\a","playing":true,"rate":0.10000000149011612,"restart":2,)"
            R"("seek":0,"seekTo":null,"type":"video","volume":100})");
  const std::string text = record_to_text(RenderSpec(multi));
  // The empty preload must not appear after the path. The comparison stops inside the layout, so
  // fields that follow zoom are left open here.
  EXPECT_TRUE(text.starts_with(R"({"type":"multi","items":[{"render":{"type":"image","path":"x"},"layout":{"zoom":1.0,)")) << text;
}

}  // namespace
}  // namespace zuno
