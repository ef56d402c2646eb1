/*
 * Records films from three sides into temporary folders and looks at the files left behind: pieces
 * from a page, a live channel, and whole inputs started and stopped through the App. An input that
 * begins anew gets a second file, whose name ends in _p2. Stopping a camera is a conversation: the
 * program tells the page that recording is off, and the page answers with an empty last piece,
 * which the fixture sends from a thread of its own. The event sink is global, so the fixture takes
 * it down at the end.
 */
#include "replay/iso_recording.h"

#include <fmt/format.h>
#include <gmock/gmock.h>

#include <fstream>
#include <future>
#include <thread>
#include <utility>

#include "base/text.h"
#include "engine/requests.h"
#include "model/cue_new.h"
#include "network/live_channel.h"
#include "network/live_muxer.h"
#include "output/channels.h"
#include "platform/sockets.h"
#include "replay/camera_recorder.h"
#include "replay/live_recorder.h"
#include "state/app.h"
#include "state/events.h"
#include "support/encoded_clip.h"
#include "support/media_probe.h"
#include "temporary_folder.h"

namespace zuno {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

// Sorted, since a folder is listed in no fixed order.
std::vector<std::string> files_in(const fs::path& folder) {
  std::vector<std::string> names;
  for (const auto& entry : fs::directory_iterator(folder)) names.push_back(entry.path().filename().string());
  std::ranges::sort(names);
  return names;
}

// What a page's recorder sends of a camera with a microphone.
std::vector<uint8_t> page_film(const fs::path& folder) {
  const fs::path film = folder / "page.mkv";
  // Three seconds at 25 pictures make the 75 that are counted later, and -g 25 gives a key picture
  // at least once a second.
  run_and_read("ffmpeg -v error -f lavfi -i testsrc=s=320x180:r=25 -f lavfi -i sine -t 3 -c:v libx264 -g 25 -c:a libopus '" +
               film.string() + "' 2>&1");
  std::ifstream in(film, std::ios::binary);
  std::vector<uint8_t> bytes(std::istreambuf_iterator<char>(in), {});
  // Gone before the recorder starts, so that the folder holds only what the recorder writes.
  fs::remove(film);
  return bytes;
}

TEST(CameraRecorder, AFilmThatBeginsAnewGoesIntoTheNextFileAndEachBecomesMp4) {
  const TemporaryFolder folder;
  const std::vector<uint8_t> film = page_film(folder.path());
  ASSERT_GT(film.size(), 10'000u);
  const auto progress = std::make_shared<Guarded<InputProgress>>();
  CameraRecorder recorder(std::make_shared<InputFiles>("Cam", folder.path(), "cam", progress));
  for (int times = 0; times < 2; ++times) {
    // Pieces are cut every 5,000 bytes without regard to where a picture ends. Only the first of
    // each round says that a film begins, so the second round opens the second file.
    for (size_t at = 0; at < film.size(); at += 5'000) {
      const auto begin = film.begin() + static_cast<ptrdiff_t>(at), end = film.end();
      ASSERT_TRUE(recorder.take({begin, begin + std::min<ptrdiff_t>(5'000, end - begin)}, at == 0, "webm"));
    }
  }
  // With a time limit of now this only asks: no empty piece has come, so the last one is still
  // awaited.
  EXPECT_FALSE(recorder.wait_for_last(std::chrono::steady_clock::now()));
  ASSERT_TRUE(recorder.take({}, false, "webm"));
  EXPECT_TRUE(recorder.wait_for_last(std::chrono::steady_clock::now()));
  recorder.finish();
  // The mp4 copies may still be under way after finish, so the folder is looked at only when they
  // are done.
  ASSERT_TRUE(wait_for_camera_copies(30s));
  EXPECT_THAT(files_in(folder.path()), testing::ElementsAre("cam.mp4", "cam_p2.mp4"));
  EXPECT_EQ(progress->copy().path, (folder.path() / "cam_p2.mp4").string());
  // The silence is counted from the last arrival: five seconds are no problem yet, fifteen are.
  EXPECT_EQ(progress->copy().problem(progress->copy().came + 5s), std::nullopt);
  EXPECT_EQ(progress->copy().problem(progress->copy().came + 15s), "no picture comes");
  for (const char* name : {"cam.mp4", "cam_p2.mp4"}) {
    const auto streams = probe_media(folder.path() / name);
    ASSERT_EQ(streams.size(), 3u);
    EXPECT_EQ(streams[0]["nb_read_packets"], "75");
    EXPECT_EQ(streams[1]["codec_name"], "opus");
    EXPECT_NEAR(streams[2].number("duration"), 3, 0.1);
  }
}

TEST(LiveRecorder, AnInputThatBeginsAnewGoesIntoTheNextFile) {
  const TemporaryFolder folder;
  const auto progress = std::make_shared<Guarded<InputProgress>>();
  InputFiles files("Net", folder.path(), "net", progress);
  std::atomic<bool> stop{false};
  std::jthread recording([&] { record_live_input("recorded", files, stop); });
  for (const char* file : {"net.mp4", "net_p2.mp4"}) {
    const LiveChannelPtr channel = get_live_channel("recorded");
    LiveMuxer muxer;
    for (const PipelineMessage& message : encoded_clip(60, false)) {
      const auto* picture = std::get_if<EncodedVideoPacket>(&message);
      if (!picture) continue;
      auto fragment = muxer.mux_live_sample({*picture->data, picture->time, picture->time, picture->key, false});
      ASSERT_TRUE(fragment);
      // The init segment has to stand before the key fragment is pushed, since a reader that
      // begins there cannot decode without it.
      if (fragment->key) channel->set_live_init(muxer.init_segment(), muxer.codecs());
      channel->push_live_fragment(std::move(fragment->data), fragment->key);
    }
    // From the last key picture on, when it came too late for the others.
    while (progress->copy().path != (folder.path() / file).string()) std::this_thread::sleep_for(1ms);
    // The loop above waited until the recorder named its file; a channel removed sooner could end
    // before the recorder had taken anything from it.
    remove_live_channel(channel);  // its receiver was started anew
  }
  stop = true;
  // The thread may still be writing the second file, so it must end before the folder is read.
  recording.join();
  EXPECT_THAT(files_in(folder.path()), testing::ElementsAre("net.mp4", "net_p2.mp4"));
  for (const char* name : {"net.mp4", "net_p2.mp4"}) {
    EXPECT_EQ(decoding_errors(folder.path() / name), "");
    // With a key picture every 30, a recorder that came late still gets pictures 30 to 59, one
    // second of film; half a second leaves room.
    EXPECT_GE(probe_media(folder.path() / name).back().number("duration"), 0.5);
  }
}

// The program with a page that records what it is asked to.
class IsoRecording : public testing::Test {
 protected:
  IsoRecording() {
    app.shared->settings.lock()->cast.recorders = {{.folder = folder.path().string()}};
    add_iso_recording(app);
    set_event_sink([this](const std::string&, const std::string& event, const std::string& json) {
      if (event != "iso") return;
      told = json;
      // The page's answer to the end is an empty piece. It comes from another thread, so the sink
      // returns at once to the stop that will wait for that piece.
      if (json.find("\"on\":false") != std::string::npos) last_pieces = std::jthread([this] { send({}); });
    });
  }
  // Stopping needs the sink to get the last piece, so the sink goes only afterwards.
  ~IsoRecording() override {
    start_stop_iso(app, false, false);
    set_event_sink({});
  }

  // Marks the cue for recording. The id is copied first, as the cue is then moved into the show.
  Uuid add(Cue cue) {
    cue.iso = true;
    const Uuid id = cue.id;
    app.shared->show.lock()->cues.push_back(std::make_shared<const Cue>(std::move(cue)));
    return id;
  }
  // Plays one piece from the page through the command. The answer may hold a Rest, work that is
  // left to run after the command itself; it is run here so that the piece is dealt with when send
  // returns.
  void send(Bytes piece) {
    CommandPayload payload{std::move(piece), {{"x-id", camera.text()}, {"x-ext", "webm"}}};
    auto answer = app.commands.find("iso_chunk")->body(CommandArgs("iso_chunk", std::move(payload), "main"));
    ASSERT_TRUE(answer);
    const auto* rest = std::get_if<Rest>(&*answer);
    EXPECT_TRUE(!rest || rest->run());
  }

  const TemporaryFolder folder;
  App app;
  Uuid camera;
  std::string told;
  // Declared last, so it is destroyed and joined first, while app and camera still exist.
  std::jthread last_pieces;
};

TEST_F(IsoRecording, MarkedCamerasAreRecordedUntilTheirLastPiece) {
  // No cue is marked yet, so the count is zero and nothing starts.
  EXPECT_EQ(start_stop_iso(app, true, false), 0u);
  EXPECT_FALSE(run_cast_iso(app, true));
  camera = add(*new_cue_with_source("Camera", CameraCfg(), "Camera 1"));
  // Longer than the 255 bytes a file name may have on common Linux file systems, so the name must
  // be cut for the file to open.
  app.shared->show.lock()->name = std::string(300, 'x');
  EXPECT_EQ(start_stop_iso(app, true, true), 1u);
  EXPECT_EQ(start_stop_iso(app, true, true), 1u);  // nothing twice
  EXPECT_TRUE(is_iso_tied());
  EXPECT_EQ(told, "{\"cams\":[\"" + camera.text() + "\"],\"on\":true}");

  send({1, 2, 3});
  const Json running = list_iso_recorders();
  ASSERT_EQ(running.as_array()->size(), 1u);
  EXPECT_EQ((*running.as_array())[0]["bytes"].dump(), "3");
  EXPECT_THAT((*running.as_array())[0]["path"].text_or(""), testing::HasSubstr("x_ISO_Camera 1_"));
  EXPECT_EQ((*running.as_array())[0]["error"].dump(), "null");

  const auto begin = std::chrono::steady_clock::now();
  EXPECT_EQ(start_stop_iso(app, false, false), 0u);
  EXPECT_LT(std::chrono::steady_clock::now() - begin, 4s);  // did not wait in vain
  EXPECT_FALSE(is_iso_recording());
  EXPECT_EQ(files_in(folder.path()).size(), 1u);  // no film, but what came is kept
}

TEST_F(IsoRecording, ANewOneBeginsAfterTheOneThatIsBeingStopped) {
  camera = add(*new_cue_with_source("Camera", CameraCfg(), "Camera 1"));
  const auto run = [this](const char* function) { return app.functions.run(function, "", "").has_value(); };
  ASSERT_TRUE(run("StartMultiCorder"));
  std::future<bool> next;
  bool asked = false;
  set_event_sink([&](const std::string&, const std::string& event, const std::string& json) {
    if (event != "iso" || json.find("\"on\":false") == std::string::npos) return;
    // Asks for the next recording from inside the stop of the first, on another thread because
    // this one has to finish the stop. The exchange lets it happen once, so the second stop below
    // starts nothing.
    if (!std::exchange(asked, true)) next = std::async(std::launch::async, run, "StartMultiCorder");
    last_pieces = std::jthread([this] { send({}); });
  });
  EXPECT_TRUE(run("StopMultiCorder"));
  EXPECT_TRUE(next.get());
  // The new recording outlived the stop during which it was asked for.
  EXPECT_TRUE(is_iso_recording());
  EXPECT_TRUE(run("StopMultiCorder"));
}

TEST_F(IsoRecording, AnInputWhosePortIsTakenIsReceivedOnceItIsFree) {
  // Port 0 lets the system choose a free one, which this socket then holds.
  UdpSocketPtr other_program = *bind_udp("0.0.0.0", 0);
  add(*new_stream_cue(fmt::format("udp://0.0.0.0:{}", other_program->local().port()), "Network"));
  ASSERT_EQ(start_stop_iso(app, true, false), 1u);
  const auto problem = []() -> std::string { return std::string((*list_iso_recorders().as_array())[0]["error"].text_or("")); };
  while (problem().empty()) std::this_thread::sleep_for(1ms);
  // Kept so that the last loop notices a change, be it to no problem or to another one.
  const std::string taken = problem();
  other_program.reset();
  while (problem() == taken) std::this_thread::sleep_for(1ms);
}

TEST_F(IsoRecording, OnlyWhatComesLiveCanBeMarked) {
  // The receiver is dropped at once, so there is no engine behind this handle, and the outputs
  // have no channel.
  app.engine = std::make_shared<EngineHandle>(make_channel<PostedRequest>().sender, std::make_shared<EngineBoard>());
  app.outputs = std::make_shared<OutputChannels>();
  const Uuid picture = add(*new_cue_with_source("/tmp/a.png", CameraCfg(), "Picture"));
  const auto mark = [&](const Uuid& id, bool on) {
    const auto answer = app.commands.run("iso_set", Json::Object{{"id", id.text()}, {"on", on}});
    return answer ? "" : answer.error().text;
  };
  // Cues in the show are const, so a changed copy takes the old one's place. The right side is
  // evaluated first, so find_cue is done before the show is locked here.
  app.shared->show.lock()->cues.back() = [&] {
    auto cue = *app.shared->find_cue(picture);
    cue.kind = SourceKind::Image;
    return std::make_shared<const Cue>(std::move(cue));
  }();
  EXPECT_EQ(mark(picture, true), "ISO recording is for cameras, network inputs and screen captures");
  // Taking the mark off is allowed for a picture, too. add had set it, so the next line sees a
  // real change.
  EXPECT_EQ(mark(picture, false), "");
  EXPECT_FALSE(app.shared->find_cue(picture)->iso);
  EXPECT_EQ(mark(*new_uuid(), false), "no such input");
  // With the only mark gone, a start is an error and not a recording of nothing.
  const auto started = app.functions.run("StartMultiCorder", "", "");
  ASSERT_FALSE(started);
  EXPECT_EQ(started.error().text, "no input is marked for ISO recording");
}

}  // namespace
}  // namespace zuno
