/*
 * Runs the cast commands on an App with two screens and one camera cue, and checks what becomes of
 * typed settings: file names, folders, secrets, and the starting and stopping of recordings and
 * streams. The tests change the shared settings directly or through commands, then look at the
 * plan, the stored settings or the reported state. A settings lock has to be given back before a
 * command runs, as the command needs the same settings.
 */
#include <gtest/gtest.h>
#include <stdlib.h>

#include <filesystem>

#include "cast/cast_commands.h"
#include "cast/cast_engine.h"
#include "cast/cast_state.h"
#include "cast/recording_control.h"
#include "cast/recording_plan.h"
#include "model/source_text.h"
#include "cast/streaming_control.h"
#include "containers/file_names.h"
#include "model/cast_config.h"
#include "output/channels.h"
#include "platform/secrets.h"
#include "state/save_queue.h"

namespace zuno {
namespace {

class RecordingSettingsTest : public testing::Test {
 protected:
  void SetUp() override {
    char folder[] = "/tmp/zuno-settings-XXXXXX";
    // mkdtemp() writes the real name over the XXXXXX, so this has to be a writable array and not a
    // literal.
    ASSERT_TRUE(mkdtemp(folder));
    folder_ = folder;
    setenv("ZUNO_DATA_DIR", folder, 1);
    app_.outputs = std::make_shared<OutputChannels>();
    set_up_cast(app_);
    add_cast_commands(app_);
    add_screen("Stage");
    add_screen("  ");
    app_.shared->settings.lock()->cast = default_cast_config();
    Cue cue;
    cue.id = new_uuid().value();
    cue.display_name = "Camera 1";
    cue_id_ = cue.id.text();
    app_.shared->show.lock()->cues.push_back(std::make_shared<Cue>(cue));
  }
  void TearDown() override {
    // A save still under way could write into the folder while it is being removed.
    wait_until_saved();
    std::filesystem::remove_all(folder_);
  }

  void add_screen(std::string name) {
    uint64_t number = list_channels(app_).size();
    auto channel = std::make_shared<OutputChannel>(app_, ScreenId{number}, number, false);
    channel->state.lock()->settings.name = std::move(name);
    app_.outputs->append(channel);
  }
  std::string planned(size_t number, std::string pattern, std::string source) {
    RecorderCfg recorder;
    recorder.name_pattern = std::move(pattern);
    recorder.source = std::move(source);
    return build_recording_plan(app_, number, recorder).target.name;
  }
  Json call(std::string_view command, Json arguments) {
    auto answer = app_.commands.run(command, std::move(arguments));
    // The comma lets a function with a result report the failure and still return; the test then
    // goes on with an empty Json.
    if (!answer) return ADD_FAILURE() << answer.error().full(), Json();
    return std::get<Json>(*answer);
  }

  App app_;
  std::filesystem::path folder_;
  std::string cue_id_, refusal_;
};

TEST(SourceText, Forms) {
  struct Case {
    const char* text;
    CaptureSource source;
  };
  // Where the form is known, a bad part falls back alone: clean:x keeps its form and vpgm:1:half
  // its screen. An unknown form, or pgm with a negative screen, gives the default source. A
  // position of 150 is cut to 100.
  for (const auto& [text, source] : {
           Case{"", {.screen = 0}},
           Case{" pgm:7 ", {.screen = 7}},
           Case{"pgm:+2", {.screen = 2}},
           Case{"pgm:-2", {}},
           Case{"nonsense", {}},
           Case{"clean:x", {.form = SourceForm::Clean}},
           Case{"vpgm:1", {.form = SourceForm::UprightSlice, .screen = 1}},
           Case{"vpgm:1:half", {.form = SourceForm::UprightSlice, .screen = 1}},
           Case{"vpgm:0:150", {.form = SourceForm::UprightSlice, .screen = 0, .position = 100}},
           Case{"pgm:1@7", {.screen = 1, .window = ScreenId{7}}},
           Case{"vpgm:1:20@7", {.form = SourceForm::UprightSlice, .screen = 1, .window = ScreenId{7}, .position = 20}},
           Case{"pvw:1@7", {.form = SourceForm::Preview, .screen = 1, .window = ScreenId{7}}},
           Case{"pvw:a", {.form = SourceForm::Preview}},
           Case{"in:42", {.form = SourceForm::Input, .id = "42"}},
           Case{"mon:DP-1", {.form = SourceForm::Monitor, .id = "DP-1"}},
           Case{"mv", {.form = SourceForm::Multiview}},
       }) {
    EXPECT_EQ(parse_capture_source(text), source) << text;
  }
}

TEST_F(RecordingSettingsTest, NamesTellShowSourceAndRecorder) {
  EXPECT_EQ(planned(1, "{show}-{rec}", ""), "Zuno-1");
  *app_.shared->show_path.lock() = "/shows/Gala.2025.zushow";
  // Only the last extension goes. The show's own name, set next, comes before that of its file.
  EXPECT_EQ(planned(1, "{show}", ""), "Gala.2025");
  app_.shared->show.lock()->name = "New show";
  EXPECT_EQ(planned(1, "{show}-{rec}", ""), "New show-1");

  EXPECT_EQ(planned(1, "{source}", "clean:0"), "Stage clean");
  // Sources count screens from 0 and names from 1: screen 1 has a blank name and becomes Screen 2,
  // and screen 9, which does not exist, still gives Screen 10.
  EXPECT_EQ(planned(1, "{source}", "pvw:1"), "Preview Screen 2");
  EXPECT_EQ(planned(1, "{source}", "vpgm:0:50"), "Stage 9x16");
  EXPECT_EQ(planned(1, "{source}", "in:" + cue_id_), "Camera 1");
  EXPECT_EQ(planned(1, "{source}", "in:deleted"), "Input");
  EXPECT_EQ(planned(1, "{source}", "pgm:9"), "Screen 10");

  // Recorder 2 gets a suffix with the usual pattern, and a blank pattern counts as the usual one.
  // The plan still holds {date} and {time} as placeholders.
  EXPECT_EQ(planned(2, "Zuno_{date}_{time}", ""), "Zuno_{date}_{time}_rec2");
  EXPECT_EQ(planned(2, " ", ""), "Zuno_{date}_{time}_rec2");  // the same name, though not the same text
  EXPECT_EQ(planned(2, "Other", ""), "Other");
}

TEST_F(RecordingSettingsTest, FoldersOfAnotherComputerGiveTheUsualOne) {
  setenv("HOME", "/home/anna", 1);
  const std::filesystem::path usual = default_recording_folder();
  // Spaces around a full path are dropped, and ~ stands for HOME only alone or before a slash. A
  // drive letter, a relative path or another user's home gives the usual folder.
  for (const auto& [typed, folder] : std::initializer_list<std::pair<const char*, std::filesystem::path>>{
           {"", usual}, {" /media/disk ", "/media/disk"}, {"~/Shows", "/home/anna/Shows"}, {"~", "/home/anna"},
           {"D:\\Recordings", usual}, {"Recordings", usual}, {"~bob/x", usual}}) {
    RecorderCfg recorder;
    recorder.folder = typed;
    EXPECT_EQ(build_recording_plan(app_, 1, recorder).target.folders, std::vector{folder}) << typed;
  }
}

TEST_F(RecordingSettingsTest, PreviewShowsTheFirstFilesName) {
  auto preview = [&](const char* pattern, const char* format) {
    return call("cast_name_preview", Json::Object{{"pattern", pattern}, {"source", ""}, {"format", format}}).text_or("");
  };
  // An mkv format is answered with an mp4 name. A slash in the pattern becomes an underscore, so
  // it cannot lead into a subfolder.
  EXPECT_EQ(preview("Show_{rec}_{part}", "mkv"), "Show_1_001.mp4");
  EXPECT_EQ(preview("Show_{rec}_{part}", "ts"), "Show_1_001.ts");
  EXPECT_EQ(preview("a/b", "mov"), "a_b.mov");
}

TEST_F(RecordingSettingsTest, SecretsStayUnlessTheyAreReplacedOrForgotten) {
  // Fetches the config, changes the second stream and sends the whole back. An empty key means
  // that nothing was typed, not that the key is to go.
  auto send = [&](std::string key, std::string phrase, Json clear, const char* url = "rtmp://a.rtmp.youtube.com/live2") {
    Json config = call("cast_get", Json::Object{})["config"];
    Json stream = (*std::as_const(config)["streams"].as_array())[1];
    stream["key"] = std::move(key);
    stream["passphrase"] = std::move(phrase);
    stream["service"] = "youtube";
    stream["url"] = url;
    (*config["streams"].as_array())[1] = std::move(stream);
    return call("cast_set", Json::Object{{"config", config}, {"clearKeys", std::move(clear)}});
  };
  auto stored = [&] { return app_.shared->settings.lock()->cast.streams[1]; };

  // The key loses the spaces around it, while the passphrase keeps them, since they can be part of
  // it. The answer tells only that a key is set, and holds neither its text nor its sealed form.
  Json view = send(" live-1234 ", "   ", Json());
  EXPECT_EQ(unseal_secret(stored().key), "live-1234");
  EXPECT_EQ(unseal_secret(stored().passphrase), "   ");
  EXPECT_EQ(std::as_const(view)["keySet"], Json(Json::Array{false, true, false}));
  EXPECT_EQ(view.dump().find("live-1234"), std::string::npos);
  EXPECT_EQ(view.dump().find(stored().key), std::string::npos);

  std::string before = stored().key;
  // This list is shorter than the streams: true is for the first one, and the second counts as not
  // cleared.
  send("", "", Json(Json::Array{true}));
  EXPECT_EQ(stored().key, before);
  // Scheme, port, capitals and the first part of the host may change as long as the site is the
  // same. In the next call the site's name is only the beginning of another host's name, so key
  // and passphrase both go.
  send("", "", Json(), "rtmps://b.rtmps.YouTube.com:443/live2");
  EXPECT_EQ(stored().key, before);
  send("", "", Json(), "rtmp://youtube.com.example.org/live2");  // another site has no use for it
  EXPECT_EQ(stored().key + stored().passphrase, "");
  send("its own", "", Json(), "");  // the service's address
  send("", "", Json(), "rtmp://192.168.1.5/live");
  EXPECT_EQ(stored().key, "");
  // Clearing wins over a key typed in the same call.
  send("new", "", Json(Json::Array{false, true, false}));
  EXPECT_EQ(stored().key, "");
  EXPECT_EQ(stored().passphrase, "");
}

TEST_F(RecordingSettingsTest, RecordingThatCannotStartSaysWhy) {
  auto settings = app_.shared->settings.lock();
  // No folder can be made under /proc, not even by root.
  settings->cast.recorders[0].folder = "/proc/nowhere";
  settings.release();
  auto refused = app_.commands.run("cast_record", Json::Object{{"on", true}});
  ASSERT_FALSE(refused);
  EXPECT_NE(refused.error().text.find("/proc/nowhere"), std::string::npos) << refused.error().text;
  EXPECT_EQ(build_cast_state(app_)["recordError"], Json(refused.error().text));
  Json state = call("cast_record", Json::Object{{"on", false}});
  EXPECT_EQ(std::as_const(state)["recordError"], Json(""));
  EXPECT_EQ(std::as_const(state)["running"], Json(false));  // the failed start let the engine go
}

TEST_F(RecordingSettingsTest, StopSaysWhatWentWrongOnlyThen) {
  const auto stop = [&](std::optional<std::string> before, const char* at_the_end) {
    // The test's own pipeline takes the name record:1, which run_cast_record() stops. It sets its
    // last error only after the stop signal, so the command has to wait for its end to see it. An
    // error that stood there before the stop is not told again.
    PipelineOrder order;
    order.name = "record:1";
    start_pipeline(*app_.cast, order, [&](PipelineParts parts) -> Result<std::function<void()>> {
      parts.status->lock()->error = std::move(before);
      return [parts, at_the_end] {
        while (!*parts.stop) std::this_thread::sleep_for(std::chrono::milliseconds(5));
        parts.status->lock()->error = at_the_end;
      };
    }).value();
    const auto stopped = run_cast_record(app_, false);
    return stopped ? "" : stopped.error().full();
  };
  EXPECT_EQ(stop({}, "the disk is full"), "the disk is full");
  EXPECT_EQ(stop("one copy stopped", "one copy stopped"), "");
}

TEST_F(RecordingSettingsTest, AStreamWhosePassphraseIsLostDoesNotGoOutUnencrypted) {
  const auto start = [&](std::string url) {
    {
      auto settings = app_.shared->settings.lock();
      StreamDest& stream = settings->cast.streams[0];
      stream.url = std::move(url);
      stream.passphrase = seal_secret("correct horse");
      // Overwrites four characters in the middle of the sealed text, so that it can no longer be
      // opened.
      stream.passphrase.replace(stream.passphrase.size() / 2, 4, "????");
      ASSERT_TRUE(is_secret_lost(stream.passphrase));
    }
    auto started = run_cast_stream(app_, true);
    // Kept in a member because ASSERT_TRUE above needs a function that returns nothing.
    refusal_ = started ? "" : started.error().full();
    EXPECT_TRUE(run_cast_stream(app_, false));
  };
  start("srt://127.0.0.1:1");
  EXPECT_NE(refusal_.find("enter it again"), std::string::npos) << refusal_;
  start("rtmp://127.0.0.1:1/live");  // has no use for it
  EXPECT_EQ(refusal_, "");
}

TEST_F(RecordingSettingsTest, StreamsEndOnlyTheRecordingThatBeganWithThem) {
  {
    auto settings = app_.shared->settings.lock();
    settings->cast.auto_record = true;
    settings->cast.recorders[0].folder = folder_ / "recordings";
    for (StreamDest& stream : settings->cast.streams) stream.url = "rtmp://127.0.0.1:1/live", stream.enabled = true;
    // The source of this stream does not exist, so run_cast_stream() answers with a failure
    // although the other two go out.
    settings->cast.streams[2].source = "in:removed";
  }
  const auto recording = [&] { return app_.cast->is_pipeline_alive("record:1"); };
  EXPECT_FALSE(run_cast_stream(app_, true));  // the others go out, and have to be recorded all the same
  while (!recording()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  ASSERT_TRUE(run_cast_stream_one(app_, 1, false));
  EXPECT_TRUE(recording());  // another stream goes on
  ASSERT_TRUE(run_cast_stream(app_, false));
  EXPECT_FALSE(recording());

  // Begun by hand before the streams, this recording outlives them and has to be stopped by hand.
  ASSERT_TRUE(run_cast_record(app_, true));
  EXPECT_FALSE(run_cast_stream(app_, true));
  ASSERT_TRUE(run_cast_stream(app_, false));
  EXPECT_TRUE(recording());
  ASSERT_TRUE(run_cast_record(app_, false));
}

}  // namespace
}  // namespace zuno
