/*
 * Checks the texts and bytes that are exchanged with control programs, lighting desks and tally
 * displays, by calling the functions that read and write them, with no server running. The tests
 * of the XML and of the tally lamps begin with the same three inputs and then set what is on
 * program, in preview or on an overlay. Expected output is spelled out to the byte, so a change of
 * a format fails here even if both of our own ends still agree.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/base64.h"
#include "remote/host_port.h"
#include "network/http_request.h"
#include "remote/http_text.h"
#include "remote/osc.h"
#include "remote/state_documents.h"
#include "remote/tsl.h"

namespace zuno {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// An image whose name needs escaping, a video with a plain name and a PDF with none, besides eight
// empty overlays. The ids are new at each call, so a test must take them from the state it got.
ShowState three_inputs() {
  ShowState state;
  // The first element names its type because the loop deduces it from there; the others can then
  // be plain braces.
  for (auto [name, kind] :
       {std::pair("A & \"B\"\n<1>", SourceKind::Image), {"Xanh", SourceKind::Video}, {"", SourceKind::Pdf}}) {
    auto cue = std::make_shared<Cue>();
    cue->id = *new_uuid();
    cue->display_name = name;
    cue->kind = kind;
    state.cues.push_back(cue);
  }
  state.overlays.resize(8);
  return state;
}

TEST(StateDocuments, XmlIsWhatControlProgramsExpect) {
  ShowState state = three_inputs();
  state.program = ShownInput{state.cues[0]->id, 1, 1};
  // Page 3 of 12, which comes back as selectedIndex="3" items="12" at the third input.
  state.preview = ShownInput{state.cues[2]->id, 3, 12};
  state.overlays[2] = state.cues[1]->id;
  // An id that belongs to no input. Overlays count from 0 here and from 1 in the XML, so this is
  // number 4 and shows 0, while number 3 shows the second input and the empty ones have no text at
  // all.
  state.overlays[3] = *new_uuid();
  const std::string xml = build_state_xml(state);
  // The line break in the name turns into a space, and quotes, ampersand and angle brackets are
  // escaped.
  EXPECT_TRUE(xml.starts_with(
      "<tazu><version>27.0.0.1</version><edition>Zuno</edition><preset>Zuno</preset><inputs><input key=\"" +
      state.cues[0]->id.text() + "\" number=\"1\" type=\"Image\" title=\"A &amp; &quot;B&quot; &lt;1&gt;\" "));
  EXPECT_THAT(
      xml,
      HasSubstr(R"(state="Running" position="0" duration="0" loop="False" muted="False" volume="100" balance="0")"));
  EXPECT_THAT(xml, HasSubstr(R"(selectedIndex="3" items="12"></input></inputs><overlays><overlay number="1" />)"));
  EXPECT_THAT(xml,
              HasSubstr(R"(<overlay number="3">2</overlay><overlay number="4">0</overlay><overlay number="5" />)"));
  EXPECT_THAT(xml, HasSubstr("<preview>3</preview><active>1</active><fadeToBlack>False</fadeToBlack>"));
  EXPECT_TRUE(xml.ends_with(
      R"(<master volume="100" muted="False" meterF1="0" meterF2="0" headphonesVolume="100" /></audio></tazu>)"));
}

TEST(StateDocuments, SingleValuesAreFoundByTheirPath) {
  ShowState state = three_inputs();
  state.program = ShownInput{state.cues[1]->id};
  state.program_playing = true;
  state.overlays[0] = state.cues[2]->id;
  const std::string key = state.cues[1]->id.text();
  // Stands for a path without a result, which differs from one whose result is empty: overlay 9
  // gives an empty text, overlay 0 gives nothing.
  const std::string none = "not found";
  // Inputs are chosen by a position from 1 or by an attribute, with or without the @ and the
  // quotes. Outer blanks and leading slashes don't matter, but the case of "tazu" does. A missing
  // bracket at the end spoils the path of an input and not that of an overlay. The first overlay
  // gives "3" because it holds the third input.
  for (const auto& [path, value] : std::vector<std::pair<std::string, std::string>>{
           {" //tazu/active ", "2"},
           {"TAZU/active", none},
           {"tazu/inputs/input[2]/@title", "Xanh"},
           {"tazu/inputs/input[ +2 ]", "Xanh"},
           {"tazu/inputs/input[@title='Xanh']/@number", "2"},
           {"tazu/inputs/input[title=Xanh]/@state", "Running"},
           {"tazu/inputs/input[key=\"" + key + "\"]/@number", "2"},
           {"tazu/inputs/input[name='Xanh']", none},
           {"tazu/inputs/input[0]", none},
           {"tazu/inputs/input[9]", none},
           {"tazu/inputs/input[2", none},
           {"tazu/inputs/input[2]/@width", none},
           {"tazu/inputs/input[3]/@type", "Photos"},
           {"tazu/overlays/overlay[1]", "3"},
           {"tazu/overlays/overlay[3", ""},
           {"tazu/overlays/overlay[9]", ""},
           {"tazu/overlays/overlay[0]", none},
           {"tazu/audio/master/@volume", "100"},
           {"", none}}) {
    EXPECT_EQ(evaluate_xmltext_path(state, path).value_or(none), value) << path;
  }
}

TEST(HttpText, QueriesAreReadAsBrowsersWriteThem) {
  // Names become lower case, empty parts between two & are skipped, and a name without = gets an
  // empty value. The "%2" lacks a digit and stays as it is.
  EXPECT_THAT(parse_query("Function=SetText&&Value=a%20b+c%2&x"),
              ElementsAre(std::pair("function", "SetText"), std::pair("value", "a b c%2"), std::pair("x", "")));
  EXPECT_EQ(percent_decode("%zz%41%"), "%zzA%");
  // A lone byte 0xFF is not UTF-8 and becomes U+FFFD, which takes three bytes.
  EXPECT_EQ(percent_decode("%ff"), "\xEF\xBF\xBD");
  // The blank is skipped and the padding may be missing: four letters give three bytes, and the
  // last two give one more.
  EXPECT_EQ(decode_base64("Onpu bw"), ":zno");
  // For the functions that set a text or colour, the name of the field loses its ending, its
  // blanks become underscores, and it goes before the value. A blank name or another function
  // leaves the value alone.
  EXPECT_EQ(compose_function_value("SETTEXT", "Title 1.Text", "Hello"), "Title_1=Hello");
  EXPECT_EQ(compose_function_value("SetText", " ", "Hello"), "Hello");
  EXPECT_EQ(compose_function_value("Cut", "Title.Text", "Hello"), "Hello");
  EXPECT_EQ(compose_function_value("SetColor", "Tên.Fill.Color", "#fff"), "Tên=#fff");
}

std::vector<uint8_t> bytes(std::string_view text) { return {text.begin(), text.end()}; }

std::vector<uint8_t> bundle_of(const std::vector<uint8_t>& packet) {
  // Eight bytes of name, eight of time tag and four of size. The length is given because the text
  // is full of zeros, and the twentieth byte is the literal's own terminating zero.
  std::string bundle("#bundle\0\0\0\0\0\0\0\0\1\0\0\0", 20);
  // The size is big-endian and only its lowest byte is written, so a packet must stay below 256
  // bytes. The largest here is 16 + 8 * 20 = 176.
  bundle[19] = static_cast<char>(packet.size());
  bundle.append(packet.begin(), packet.end());
  return bytes(bundle);
}

TEST(Osc, ReadsWhatDesksSend) {
  // The arguments are the integer 2, a blob of five bytes padded to eight, the float 0x3f000000,
  // which is 0.5, and a true that takes no bytes. The blob and the unknown type x leave no trace
  // in the result.
  const auto message = bytes(std::string_view("/zuno/Cut\0\0\0,ibfTx\0\0\0\0\0\2\0\0\0\5abcde\0\0\0\x3f\0\0\0", 40));
  const auto read = parse_osc_packet(message);
  ASSERT_EQ(read.size(), 1u);
  EXPECT_EQ(read[0], (OscMessage{"/zuno/Cut", {int64_t{2}, 0.5, true}}));

  std::vector<uint8_t> nested = encode_osc_message("/Cut", int64_t{1});
  // Eight bundles within each other are still read; with a ninth the whole packet yields nothing.
  for (int depth = 0; depth < 8; ++depth) nested = bundle_of(nested);
  EXPECT_EQ(parse_osc_packet(nested).size(), 1u);
  EXPECT_TRUE(parse_osc_packet(bundle_of(nested)).empty());
  // Whatever is cut off is no fault of ours.
  for (size_t size = 0; size < message.size(); ++size) parse_osc_packet(std::span(message).first(size));
  for (const char* garbage : {"", "Cut", "#bundle", "\xff\xff"}) EXPECT_TRUE(parse_osc_packet(bytes(garbage)).empty());
}

TEST(Osc, AddressesNameFunctions) {
  std::vector<OscArg> args{int64_t{2}, 0.5};
  // Holds args by reference, so each new assignment below changes what the next calls send.
  auto called = [&](const char* address) {
    const auto function = osc_function({address, args});
    return function ? function->name + "|" + function->input + "|" + function->value : "nothing";
  };
  // If the address names no input, the first argument is the input and the second the value. With
  // "Camera 1" in the address, the first argument, 2, is already the value.
  for (auto [address, function] : {std::pair("/zuno/PreviewInput", "PreviewInput|2|0.5"),
                                   {"/tazu/function/PreviewInput", "PreviewInput|2|0.5"},
                                   {"//zuno//input//Camera 1//SetVolume//", "SetVolume|Camera 1|2"},
                                   {"/Cut", "Cut|2|0.5"},
                                   {"/ZUNO/Cut", "nothing"},
                                   {"/zuno/TALLY", "nothing"},
                                   {"/", "nothing"}}) {
    EXPECT_EQ(called(address), function) << address;
  }
  // A button that is let go is no second press.
  args = {0.0};
  // A float of zero means that the button was let go. What acts on a press is dropped, a camera
  // movement turns into a stop, and a volume takes the zero as its value.
  for (auto [address, function] : {std::pair("/zuno/Cut", "nothing"),
                                   {"/zuno/input/2/OverlayInput1", "nothing"},
                                   {"/zuno/input/1/SelectIndex", "nothing"},
                                   {"/zuno/input/2/SetZoom", "nothing"},
                                   {"/zuno/input/Cam/PTZRecall", "nothing"},
                                   {"/zuno/input/Cam/PTZMoveLeft", "PTZStop|Cam|"},
                                   {"/zuno/input/Cam/PTZMoveStop", "PTZMoveStop|Cam|0"},
                                   {"/zuno/input/2/SetVolume", "SetVolume|2|0"}}) {
    EXPECT_EQ(called(address), function) << address;
  }
  // The type decides: an integer zero is a value, here the number of a preset.
  args = {int64_t{0}};
  EXPECT_EQ(called("/zuno/input/Cam/PTZRecall"), "PTZRecall|Cam|0") << "a control program means that preset";
  args = {"Cam", 0.0};  // the button sends more than its state
  EXPECT_EQ(called("/zuno/PTZMoveLeft"), "PTZStop|Cam|");
  EXPECT_EQ(called("/zuno/OverlayInput1"), "nothing");
  args = {"Cam", int64_t{0}};
  EXPECT_EQ(called("/zuno/OverlayInput1"), "OverlayInput1|Cam|0") << "a control program fills in both";
  // Whole numbers are written without point, exponent or a minus before zero, so that they can
  // serve as input numbers. Others keep all the digits of the double.
  for (auto [number, text] : {std::pair(2.0, "2"),
                              {-0.0, "0"},
                              {0.5, "0.5"},
                              {0.10000000149011612, "0.10000000149011612"},
                              {1e13, "10000000000000"}}) {
    EXPECT_EQ(osc_arg_to_text(number), text);
  }
  EXPECT_EQ(encode_osc_message("/zuno/tally/program", int64_t{3}),
            bytes(std::string_view("/zuno/tally/program\0,i\0\0\0\0\0\3", 28)));
}

TEST(Tsl, DisplaysGetPlainLetters) {
  // A label always fills 16 characters: accents are taken off, letters without a plain form
  // vanish, and the rest is padded with blanks or cut.
  EXPECT_EQ(fold_tally_label("Đường phố"), "Duong pho       ");
  EXPECT_EQ(fold_tally_label("Camera ★ 2"), "Camera  2       ");
  EXPECT_EQ(fold_tally_label("a name that is too long"), "a name that is t");
  ShowState state = three_inputs();
  auto addressed = std::make_shared<Cue>(*state.cues[1]);
  addressed->opts.tally_addr = 200;
  state.cues[1] = addressed;
  state.seen_on_program = {addressed->id};
  state.seen_in_preview = {state.cues[2]->id};
  const auto messages = tsl_messages(state);
  ASSERT_EQ(messages.size(), 3u);
  // The first byte is 0x80 plus the address. The 200 is held at 126, which gives 0xfe, and the
  // third input has no address of its own and uses its position, 0x83. The second byte is the
  // lamp: 0x31 on program, 0x32 in preview, 0x30 dark.
  EXPECT_EQ(messages[1], bytes("\xfe\x31Xanh            "));
  EXPECT_EQ(messages[2], bytes("\x83\x32                "));

  // Another position of the same camera: its lamp stays lit.
  auto preset = std::make_shared<Cue>(*addressed);
  preset->id = *new_uuid();
  // Both cues have the same address and so share one message. Program wins over preview, whichever
  // of the two is on it; only with neither on program does the lamp show preview.
  for (const auto& [program, preview, lamp] :
       {std::tuple(addressed->id, preset->id, '\x31'), {preset->id, addressed->id, '\x31'}, {Uuid(), preset->id, '\x32'}}) {
    state.cues = {addressed, preset};
    state.seen_on_program = {program};
    state.seen_in_preview = {preview};
    const auto shared = tsl_messages(state);
    ASSERT_EQ(shared.size(), 1u);
    EXPECT_EQ(shared[0][1], lamp);
  }

  // The third is a camera with the first lamp.
  state = three_inputs();
  auto camera = std::make_shared<Cue>(*state.cues[2]);
  camera->opts.tally_addr = 1;
  state.cues[2] = camera;
  state.seen_on_program = {state.cues[0]->id};
  // Address 1 was given to the third input, so it beats the first input, which would have it by
  // position only: 0x81 is dark though the first input is on program. Addresses passed as a second
  // argument get a dark, blank message if no input has them any longer, and none is sent twice.
  const auto second = bytes("\x82\x30Xanh            "), first = bytes("\x81\x30                ");
  EXPECT_THAT(tsl_messages(state), ElementsAre(second, first));
  // The input of the fourth has gone.
  EXPECT_THAT(tsl_messages(state, {0x81, 0x84}), ElementsAre(second, first, bytes("\x84\x30                ")));
}

TEST(HostPort, DatagramsGoToTheAddressWhereDesksListen) {
  const SocketAddress old_family = resolve("127.0.0.1", 9000, {})->front();
  const SocketAddress new_family = resolve("::1", 9000, {})->front();
  // The IPv4 address is taken even when it comes second, as UDP doesn't reliably tell the sender
  // that nobody listens at the other one.
  EXPECT_EQ(address_for_datagrams({new_family, old_family}), old_family);
  EXPECT_EQ(address_for_datagrams({new_family}), new_family);
}

}  // namespace
}  // namespace zuno
