/*
 * Runs the cast engine with real encoders, files and ffmpeg, and judges it by its status and by
 * what the finished files contain. Most tests start pipelines through the fixture, wait until the
 * status shows a condition, stop the engine and then probe the files, which are complete only
 * after the stop. Others bypass the engine and feed a recording thread through its channel, which
 * gives them exact control over the order of messages. A few replace the encoder, the sound source
 * or the pipeline's work to provoke hangs, failures and slow endings.
 */
#include "cast/cast_engine.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <stdlib.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "cast/stream_pipeline.h"
#include "cast/video_thread.h"
#include "platform/sockets.h"
#include "support/encoded_clip.h"
#include "support/media_probe.h"
#include "support/own_display.h"
#include "support/record_screen.h"
#include "support/stand_in_card.h"
#include "support/test_window.h"

namespace zuno {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

// Picture k is due at the first tick that is not before its time. For 25 in 60 the times are
// multiples of 2.4 ticks, so 2.4 becomes 3, 4.8 becomes 5 and 7.2 becomes 8. A rate above that of
// the engine takes each tick once.
TEST(Clock, LowerRatesTakeEvenlySpacedTicks) {
  auto ticks = [](uint32_t fps, uint32_t engine) {
    std::vector<int> due;
    for (int n = 0; n < 18; ++n) {
      if (is_due(static_cast<uint64_t>(n), fps, engine)) due.push_back(n);
    }
    return due;
  };
  EXPECT_EQ(ticks(25, 60), (std::vector<int>{0, 3, 5, 8, 10, 12, 15, 17}));
  EXPECT_EQ(ticks(15, 30).size(), 9u);
  EXPECT_EQ(ticks(50, 30).size(), 18u);
  EXPECT_EQ(ticks_to_skip(130'000'000, 30), 0u);  // 3.9 periods late: made up for
  // Half a second at 30 per second is 15 periods, too many to make up for, so they are skipped as
  // a whole.
  EXPECT_EQ(ticks_to_skip(500'000'000, 30), 15u);
}

TEST(VideoSettings, LimitsAndLabels) {
  VideoEncodeSettings wanted;
  wanted.width = 101;
  wanted.height = 5000;
  wanted.fps = 50;
  wanted.keyframe_secs = 0;
  wanted.video_kbps = 12'500;
  // The width of 101 is raised to 320, the height of 5000 is cut to 2160, the rate is held to the
  // engine's 30, and the key frame distance of 0 becomes one second.
  VideoEncodeSettings video = clamp_video_settings(wanted, 30);
  EXPECT_EQ(video.width, 320u);
  EXPECT_EQ(video.fps, 30u);
  EXPECT_EQ(video.keyframe_secs, 1u);
  EXPECT_EQ(format_video_label(video), "2160p30 12.5 Mbps");
  video.prores = ProResProfile::Hq;
  EXPECT_EQ(format_video_label(video), "2160p30 ProRes 422 HQ");
}

class CastEngineTest : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(display_.ready());
    char folder[] = "/tmp/zuno-cast-XXXXXX";
    ASSERT_TRUE(mkdtemp(folder));
    folder_ = folder;
    // The resolver ignores the name it is given, so any source a test asks for leads to the same
    // 1280x720 area of the screen.
    engine_.set_capture_resolver([](const std::string&) { return CaptureTarget(Rect{0, 0, 1280, 720}); });
  }
  void TearDown() override {
    // The engine must have stopped before the folder goes, since its threads still write there and
    // treat a deleted file as an error.
    engine_.stop_all();
    fs::remove_all(folder_);
  }

  static VideoEncodeSettings video(uint32_t width = 640, uint32_t height = 360) {
    VideoEncodeSettings settings;
    settings.source = "pgm:0";
    settings.width = width;
    settings.height = height;
    settings.video_kbps = 500;
    settings.keyframe_secs = 1;
    return settings;
  }

  fs::path record(const std::string& name, const VideoEncodeSettings& settings, SplitLimits split = {}) {
    return record_screen(engine_, name, settings, folder_, split);
  }

  // Asks up to 1000 times with 10 ms between, so it gives up after a good ten seconds. It only
  // returns the outcome, and the caller has to check it.
  template <class Condition>
  bool eventually(Condition holds) {
    for (int i = 0; i < 1000; ++i) {
      if (holds()) return true;
      std::this_thread::sleep_for(10ms);
    }
    return false;
  }
  // A recording counts its seconds from its start, and has pictures once its encoder is open.
  void wait_for_encoders(size_t count) {
    EXPECT_TRUE(eventually([&] { return engine_.status().engine.encoders.size() == count; }));
  }
  // An unknown name gives an empty status instead of a failure, so that a test can poll for an
  // output which has not appeared yet.
  PipelineStatus status(const std::string& name) {
    for (const NamedStatus& output : engine_.status().outputs) {
      if (output.id == name) return output.status;
    }
    return {};
  }

  // Members are destroyed in reverse order, so the engine goes before the display that it captures
  // from.
  OwnDisplay display_;
  fs::path folder_;
  CastEngine engine_;
};

TEST_F(CastEngineTest, TwoRecordingsOfDifferentKindsRunSideBySide) {
  TestWindow window({0, 0, 1280, 720}, {.color = 0xff0000});
  VideoEncodeSettings hevc = video(320, 240);
  hevc.hevc = true;
  hevc.fps = 15;
  fs::path first = record("a", video()), second = record("b", hevc);
  wait_for_encoders(2);
  // The wait is measured from the moment both encoders are open. Two seconds since the start of
  // the recording could have passed before the first picture.
  const double ready = status("b").secs;
  EXPECT_TRUE(eventually([&] { return status("b").secs > ready + 2; }));
  CastStatus running = engine_.status();
  EXPECT_TRUE(running.running);
  EXPECT_EQ(running.engine.audio_mode, "App");
  engine_.stop_all();
  EXPECT_FALSE(engine_.status().running);

  auto a = probe_media(first), b = probe_media(second);
  ASSERT_EQ(a.size(), 3u);
  ASSERT_EQ(b.size(), 3u);
  // A busy machine may cost pictures, but never their times.
  EXPECT_GT(a[0].number("nb_read_packets"), 1.5 * b[0].number("nb_read_packets"));
  EXPECT_GT(b[0].number("nb_read_packets"), 15);
  EXPECT_EQ(b[0]["codec_name"], "hevc");
  EXPECT_NEAR(a[1].number("duration"), a[0].number("duration"), 0.5);
  EXPECT_EQ(decoding_errors(first) + decoding_errors(second), "");
  // What was on the screen: a decoded pixel from the middle.
  std::string pixel = run_and_read("ffmpeg -v error -i '" + first.string() +
                                   "' -vf crop=2:2 -frames:v 1 -f rawvideo -pix_fmt rgb24 - 2>/dev/null");
  ASSERT_GE(pixel.size(), 3u);
  EXPECT_GT(static_cast<uint8_t>(pixel[0]), 240);
  EXPECT_LT(static_cast<uint8_t>(pixel[1]), 15);
}

TEST_F(CastEngineTest, PartsFollowEachOtherWithoutAGap) {
  record("show", video(), {.secs = 1});
  // Once the fourth part is open, the first two have been left behind by the writer and had their
  // full length, so these are the ones examined.
  EXPECT_TRUE(eventually([&] { return status("show").path.value_or("").ends_with("show_004.mp4"); }));
  engine_.stop_all();
  // Sound can only be cut between packets of 1024 samples, which last 21.3 ms at 48 kHz. The extra
  // millisecond allows for rounded times in the file.
  constexpr double packet = 1024 / 48'000.0 + 0.001;
  for (const char* name : {"show.mp4", "show_002.mp4"}) {
    auto streams = probe_media(folder_ / name);
    ASSERT_EQ(streams.size(), 3u) << name;
    double start = streams[1].number("start_time"), length = streams[1].number("nb_read_packets") * 1024 / 48'000;
    EXPECT_GT(start + length, streams[0].number("duration") - packet) << name;
    // Tells later parts from the first by the fifth character, which is '_' in show_002.mp4 and
    // '.' in show.mp4. Only a part that follows another must have sound from its very beginning.
    if (name[4] == '_') {
      EXPECT_LT(start, packet);
    }
    EXPECT_EQ(decoding_errors(folder_ / name), "");
  }
}

TEST_F(CastEngineTest, RecordingStaysInItsFileWhileNoNewOneCanBeMade) {
  fs::path path = record("long", video(), {.secs = 1});
  // The open file moves along with its folder and can still be written, but the old path now leads
  // to a plain file, in which no new part can be created.
  fs::rename(folder_, folder_.string() + "-moved");
  std::ofstream(folder_) << "in the way";
  // With parts of one second, passing 2.5 seconds with an error shows that the recording went
  // beyond its limit instead of ending.
  EXPECT_TRUE(eventually([&] { return status("long").error.has_value() && status("long").secs > 2.5; }));
  EXPECT_TRUE(engine_.is_pipeline_alive("long"));
  engine_.stop_all();
  fs::remove(folder_);
  // Puts the folder back where it was, so that the path returned at the start is valid again for
  // the probe and for TearDown.
  fs::rename(folder_.string() + "-moved", folder_);
  EXPECT_GT(probe_media(path)[0].number("duration"), 1.5);
}

TEST_F(CastEngineTest, EncoderThatCannotBeMadeSaysWhyAndDisturbsNobody) {
  // Only the HEVC request fails, and the other one gets a real encoder. Both recordings therefore
  // run in one engine with different fates.
  engine_.set_video_encoder([](const VideoEncoderSettings& settings) -> Result<std::unique_ptr<VideoEncoder>> {
    if (settings.hevc) return fail("no HEVC here");
    return open_video_encoder(settings);
  });
  VideoEncodeSettings hevc = video();
  hevc.hevc = true;
  record("hevc", hevc);
  record("h264", video());
  EXPECT_TRUE(eventually([&] { return status("hevc").encoder_problem.has_value() && status("h264").bytes > 0; }));
  EXPECT_EQ(status("hevc").encoder_problem, "no HEVC here");
  EXPECT_FALSE(status("h264").encoder_problem);
}

TEST_F(CastEngineTest, NothingStartsThatOnlyAMissingCardCouldEncode) {
  engine_.set_video_encoder([](const VideoEncoderSettings& settings) { return open_video_encoder(settings, {}); });
  PipelineOrder order;
  VideoEncodeSettings gpu = video();
  gpu.device = EncoderDevice::Gpu;
  order.picture = gpu;
  // The work function would open the file. It must not be called at all, because the order is
  // refused while its encoder is being checked.
  const auto started = start_pipeline(engine_, order, [](PipelineParts) -> Result<std::function<void()>> {
    ADD_FAILURE() << "a file was begun";
    return fail("");
  });
  EXPECT_EQ(started.error().causes, std::vector<std::string>{"no usable hardware H.264 encoder (none found)"});
}

// A recording and a stream share the card. It hangs; both go on.
TEST_F(CastEngineTest, CardThatHangsInTheMiddleLeavesAShortGap) {
  TestWindow window({0, 0, 1280, 720}, {.color = 0xff0000});
  static std::atomic<bool> hangs;  // outlives the thread that does so
  engine_.set_video_encoder([](const VideoEncoderSettings& settings) {
    return open_video_encoder(settings, {stand_in_card("first card", {.hangs = &hangs}), stand_in_card("second card")});
  });
  // Port 0 lets the system choose a free port, which ffmpeg then listens on as the receiving
  // server.
  const uint16_t port = (*listen_tcp("127.0.0.1", 0))->port();
  const fs::path streamed = folder_ / "streamed.mkv";
  // This call blocks until the stream has ended, so the thread can be joined only after the engine
  // was stopped. The packets are copied, not encoded again, so the file shows what was sent.
  std::thread viewer([&] {
    run_and_read(fmt::format("ffmpeg -v error -listen 1 -i rtmp://127.0.0.1:{}/live/key -c copy '{}' 2>&1", port, streamed.string()));
  });
  StreamStart stream{.id = "0", .label = "Stream", .url = fmt::format("rtmp://127.0.0.1:{}/live", port), .key = "key", .video = video()};
  start_stream_pipeline(engine_, 30, AudioCaptureMode::App, std::move(stream)).value();
  const fs::path recorded = record("show", video());
  // Waits until the engine reports the given card and the stream is live, then until the recording
  // has grown by another 1.5 seconds, which proves that pictures' time moves on with that card.
  const auto goes_on_with = [&](const std::string& card) {
    EXPECT_TRUE(eventually([&] { return engine_.status().engine.encoder == card && status("stream:0").state == PipelineState::Live; }));
    EXPECT_TRUE(engine_.status().engine.all_hardware);
    const double now = status("show").secs;
    EXPECT_TRUE(eventually([&] { return status("show").secs > now + 1.5; }));
  };
  goes_on_with("first card");
  hangs = true;
  goes_on_with("second card");
  EXPECT_EQ(status("stream:0").state, PipelineState::Live);
  engine_.stop_all();
  viewer.join();
  for (const fs::path& file : {recorded, streamed}) {
    // Lists the time of each video packet. The longest step between two neighbours is the gap that
    // the hanging card left in the file.
    std::istringstream times(run_and_read("ffprobe -v error -select_streams v -show_entries packet=pts_time -of csv=p=0 '" + file.string() + "'"));
    double before = -1, longest = 0;
    for (std::string line; std::getline(times, line);) {
      const double time = std::atof(line.c_str());
      if (before >= 0) longest = std::max(longest, time - before);
      before = time;
    }
    // The lower bound proves that the hang really reached the file, and the upper one that the
    // second card took over soon enough.
    EXPECT_GT(longest, 1.5) << file;
    EXPECT_LT(longest, 3) << file;
    EXPECT_EQ(decoding_errors(file), "");
    EXPECT_EQ(probe_media(file)[0]["color_space"], "bt709") << file;
    // Decodes a picture from 1.2 seconds before the end. At least 1.5 seconds were recorded after
    // the change, so it comes from the second card.
    const std::string pixel = run_and_read("ffmpeg -v error -sseof -1.2 -i '" + file.string() + "' -vf crop=2:2 -frames:v 1 -f rawvideo -pix_fmt rgb24 - 2>/dev/null");
    ASSERT_GE(pixel.size(), 3u);
    EXPECT_GT(static_cast<uint8_t>(pixel[0]), 240) << file;
    EXPECT_LT(static_cast<uint8_t>(pixel[1]), 15) << file;
  }
}

TEST_F(CastEngineTest, EachRecordingThatJoinsAnEncoderGetsAKeyFrame) {
  VideoEncodeSettings slow = video(320, 240);
  slow.fps = 5;  // most ticks pass without it
  // Ten seconds between regular key frames is longer than the waits of this test add up to, so the
  // regular distance should not supply the ones counted below.
  slow.keyframe_secs = 10;
  fs::path first = record("first", slow);
  wait_for_encoders(1);
  const double ready = status("first").secs;
  for (int joined = 1; joined <= 3; ++joined) {
    EXPECT_TRUE(eventually([&] { return status("first").secs > ready + joined; }));
    // The settings are the same as those of the first recording, so the new one joins its encoder
    // instead of opening another.
    record("joined" + std::to_string(joined), slow);
  }
  EXPECT_TRUE(eventually([&] { return status("first").secs > ready + 4; }));
  engine_.stop_all();
  std::string flags = run_and_read("ffprobe -v error -select_streams v -show_entries packet=flags -of csv=p=0 '" + first.string() + "'");
  // One key frame begins the file and each of the three that joined asks for one more, which makes
  // four.
  EXPECT_GE(std::ranges::count(flags, 'K'), 4) << flags;
}

TEST_F(CastEngineTest, DeletedFileEndsTheRecordingWithItsReason) {
  fs::path path = record("gone", video());
  EXPECT_TRUE(eventually([&] { return fs::file_size(path) > 0; }));
  fs::remove(path);
  EXPECT_TRUE(eventually([&] { return !engine_.is_pipeline_alive("gone"); }));
  // A recording that ended by itself is no longer alive but stays listed as running. That keeps
  // its error readable until it is stopped or its name is used again.
  EXPECT_TRUE(engine_.is_pipeline_running("gone"));
  EXPECT_NE(status("gone").error.value_or("").find("gone.mp4: the file was deleted"), std::string::npos);
  record("gone", video());  // takes the place of the one that ended
  EXPECT_TRUE(engine_.is_pipeline_alive("gone"));
}

TEST_F(CastEngineTest, DeletedOldPartLeavesTheRecordingAlone) {
  RecordingTarget target{{.container = Container::Ts, .width = 320, .height = 180}, {folder_}, "show"};
  auto [sender, packets] = make_channel<PipelineMessage>();
  PipelineEntry entry;
  // A limit of one byte is exceeded at once, so the recording moves to a new part at the next key
  // frame.
  RecordingJob job{std::move(packets), RecordingWriter::open(target, 1).value(), target, {.bytes = 1}, entry.stop, entry.status};
  std::thread thread([&] { run_recording_thread(std::move(job)); });
  PipelineMessage sound;  // the last before the new part, which begins with the second key frame
  int keys = 0;
  for (const PipelineMessage& message : encoded_clip(40, false)) {
    const auto* picture = std::get_if<EncodedVideoPacket>(&message);
    if (!picture && keys < 2) sound = message;
    sender.send(message);
    // The count rises only for key frames, because the conditions before it stop the evaluation
    // for anything else. What follows is reached with the second key frame, which opens the second
    // part.
    if (!picture || !picture->key || ++keys < 2) continue;
    EXPECT_TRUE(eventually([&] { return entry.status->lock()->path.value_or("").ends_with("show_002.ts"); }));
    fs::remove(folder_ / "show.ts");
    // The repeated sound is older than the cut. Sending it again gives the thread work until it
    // has noticed that the first part is gone.
    EXPECT_TRUE(eventually([&] {
      sender.send(sound);
      return entry.status->lock()->error.has_value();
    }));
  }
  *entry.stop = true;
  thread.join();
  EXPECT_EQ(entry.status->lock()->state, PipelineState::Stopped);
  // Only sound was sent more than once, so the second part holds exactly the ten pictures from the
  // second key frame on, despite the error about the first.
  EXPECT_EQ(probe_media(folder_ / "show_002.ts")[0]["nb_read_packets"], "10");
}

// It is there at once, while its picture is still in the encoder.
TEST_F(CastEngineTest, UncompressedSoundGoesIntoThePartOfItsPicture) {
  RecordingTarget target{{.container = Container::MovProRes, .width = 320, .height = 180}, {folder_}, "show"};
  auto [sender, packets] = make_channel<PipelineMessage>();
  PipelineEntry entry;
  RecordingJob job{std::move(packets), RecordingWriter::open(target, 1).value(), target, {.bytes = 1}, entry.stop, entry.status};
  // 1600 stereo frames at 48 kHz last as long as one picture at 30 per second. The value 1000 is
  // 0x03E8 and has no zero byte, so a zero found later can only be inserted silence.
  const auto sound = std::make_shared<std::vector<int16_t>>(2 * 1600, 1000);
  const auto picture = std::make_shared<std::vector<uint8_t>>(100);
  // Times are in units of 100 ns, ten million to the second.
  const auto time_of = [](int n) { return int64_t{n} * 10'000'000 / 30; };
  constexpr int ahead = 10, part = 15;
  // Sound n is sent ten rounds before picture n. At the key frame of picture 15, the sound up to
  // block 25 has therefore already arrived and must be divided at block 15. The last ten rounds
  // send pictures only.
  for (int n = 0; n < 2 * part + ahead; ++n) {
    if (n < 2 * part) sender.send(PcmBlock{sound, time_of(n)});
    if (n >= ahead) sender.send(EncodedVideoPacket{picture, time_of(n - ahead), (n - ahead) % part == 0});
  }
  *entry.stop = true;
  // The stop is already set when the thread function begins, so it has to work through what is
  // queued before it ends.
  run_recording_thread(std::move(job));
  for (const char* name : {"show.mov", "show_002.mov"}) {
    const std::string heard = run_and_read("ffmpeg -v error -i '" + (folder_ / name).string() + "' -vn -f s16le - 2>/dev/null");
    // Each part must hold 15 blocks of 3200 samples with two bytes each, 96000 bytes. Sound in the
    // wrong part would change both lengths.
    EXPECT_EQ(heard.size(), part * sound->size() * 2) << name;
    EXPECT_EQ(std::ranges::count(heard, '\0'), 0) << name << " has silence";
  }
}

TEST_F(CastEngineTest, ACopyThatIsLostAtTheVeryEndIsReported) {
  RecordingTarget target{{.container = Container::Mp4, .width = 320, .height = 180}, {folder_ / "main", folder_ / "backup"}, "show"};
  auto [sender, packets] = make_channel<PipelineMessage>();
  PipelineEntry entry;
  RecordingJob job{std::move(packets), RecordingWriter::open(target, 1).value(), target, {}, entry.stop, entry.status};
  for (const PipelineMessage& message : encoded_clip(10, false)) sender.send(message);
  // The whole clip is queued but not yet read, so the loss can be noticed only while the recording
  // is being finished. The copy in the other folder is not touched.
  fs::remove(folder_ / "main/show.mp4");
  *entry.stop = true;
  run_recording_thread(std::move(job));
  EXPECT_EQ(entry.status->lock()->state, PipelineState::Stopped);
  EXPECT_NE(entry.status->lock()->error.value_or("").find("main/show.mp4: the file was deleted"), std::string::npos);
}

// As with a screen that is sent all day: the sound's encoder lives on, and so does its time.
TEST_F(CastEngineTest, ARecordingAfterAPauseHasItsSound) {
  PipelineOrder order;
  order.name = "send";
  order.picture = PictureRequest{"pgm:0", 640, 360};
  start_pipeline(engine_, order, [](PipelineParts parts) -> Result<std::function<void()>> {
    // This pipeline writes nothing. It keeps the engine running through the pause, so that the
    // second recording meets a sound encoder that is already old.
    return [parts] { while (!*parts.stop) std::this_thread::sleep_for(10ms); };
  }).value();
  fs::path file;
  for (const std::string name : {"first", "second"}) {
    if (!file.empty()) std::this_thread::sleep_for(3s);
    file = record(name, video());
    EXPECT_TRUE(eventually([&] { return status(name).secs > 1; }));
    engine_.stop_pipelines({name});
  }
  const auto streams = probe_media(file);
  ASSERT_EQ(streams.size(), 3u);
  // Compares the length of the sound, counted in packets of 1024 samples, with that of the
  // picture. Sound left out because of the pause would make it shorter.
  EXPECT_NEAR(streams[1].number("nb_read_packets") * 1024 / 48'000, streams[0].number("duration"), 0.5);
}

TEST_F(CastEngineTest, AThreadThatHangsKeepsWhatItUsesButNobodyWaiting) {
  std::atomic<bool> hangs{true};
  PipelineOrder order;
  order.name = "send";
  order.picture = PictureRequest{"pgm:0", 640, 180};
  order.fps = 50;
  order.source = std::make_shared<int>();
  // Watches the source without owning it, so it expires exactly when the last owner lets go.
  const std::weak_ptr<void> source = order.source;
  const auto hang = [&](PipelineParts parts) -> Result<std::function<void()>> {
    // The requested height of 180 is raised to 240 before the work sees it.
    EXPECT_EQ(parts.raw_picture.height, 240u);
    return [&hangs, parts] {
      while (hangs) std::this_thread::sleep_for(10ms);
      // Uses the parts after the engine has given up on this thread, so they must outlive the
      // stop.
      parts.request_key_frame();
    };
  };
  // The exchange empties the order, so the test itself keeps no reference to the source.
  start_pipeline(engine_, std::exchange(order, {}), hang).value();
  const fs::path file = record("file", video());
  EXPECT_TRUE(eventually([&] { return status("file").secs > 1; }));

  const auto start = std::chrono::steady_clock::now();
  engine_.stop_all();
  const auto took = std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start);
  RecordProperty("stopped_after_ms", static_cast<int>(took.count()));
  EXPECT_LT(took, 10s) << "on a quiet machine it takes a good second";
  EXPECT_GT(probe_media(file)[0].number("duration"), 0) << "on a busy machine its first picture comes late";
  EXPECT_FALSE(engine_.status().running) << "the next recording would get the rate of the one that hangs";
  EXPECT_FALSE(source.expired());
  hangs = false;
  // The thread reads the local flag by reference. Waiting until it has released its parts also
  // keeps the test from returning while the loop still needs that flag.
  EXPECT_TRUE(eventually([&] { return source.expired(); }));
}

TEST_F(CastEngineTest, StopOfAllWaitsForFilesThatAnotherStopIsFinishing) {
  PipelineOrder order;
  order.name = "slow disk";
  // Without an end limit the stop may not leave the thread behind, however long it takes to
  // finish.
  order.end_limit.reset();
  std::atomic<bool> finished{false};
  start_pipeline(engine_, order, [&](PipelineParts parts) -> Result<std::function<void()>> {
    return [&finished, parts] {
      while (!*parts.stop) std::this_thread::sleep_for(10ms);
      std::this_thread::sleep_for(1500ms);
      finished = true;
    };
  }).value();
  std::thread operator_stops([&] { engine_.stop_pipelines({order.name}); });
  // The name disappears from the running ones while the work is still in its 1.5 seconds of
  // finishing. The stop of all must wait for it nevertheless, although it is no longer listed.
  EXPECT_TRUE(eventually([&] { return !engine_.is_pipeline_running(order.name); }));
  engine_.stop_all();
  EXPECT_TRUE(finished);
  operator_stops.join();
}

// A server refuses a second sender of the same name, and each takes its time to say goodbye.
TEST_F(CastEngineTest, AStreamThatIsStartedAgainEndsFirstAndSeveralStopAtOnce) {
  std::atomic<int> running{0}, left_alone{0};
  const auto send = [&](PipelineParts parts) -> Result<std::function<void()>> {
    return [this, &running, &left_alone, parts] {
      ++running;
      while (!*parts.stop) std::this_thread::sleep_for(10ms);
      std::this_thread::sleep_for(200ms);
      --running;
      // Each sender waits here for the others to reach zero. If they were stopped one after the
      // other, the first would wait in vain and be counted, as the next had not been told to stop
      // yet.
      left_alone += !eventually([&] { return running == 0; });  // the others stop at the same time
    };
  };
  const auto start = [&](const char* name, const MakePipelineWork& work) {
    PipelineOrder order;
    order.name = name;
    order.end_limit.reset();
    start_pipeline(engine_, std::move(order), work).value();
  };
  start("one", send);
  EXPECT_TRUE(eventually([&] { return running == 1; }));
  // Making the new work comes after the old sender has ended completely, so the count must be back
  // at zero here, not merely on its way.
  start("one", [&](PipelineParts parts) {
    EXPECT_EQ(running, 0);
    return send(std::move(parts));
  });
  start("two", send);
  start("three", send);
  EXPECT_TRUE(eventually([&] { return running == 3; }));
  engine_.stop_pipelines({"one", "two", "three"});
  EXPECT_EQ(running, 0);
  EXPECT_EQ(left_alone, 0);
}

// A loud tone for as long as it is switched on.
class Beeper final : public AudioSource {
 public:
  explicit Beeper(std::atomic<bool>& on) : on_(on) {}
  // Writes interleaved stereo. The sign changes after 40 samples, which are 20 frames, so at 48
  // kHz the tone has 1200 Hz. The switch is read for each sample and can take effect within a
  // block.
  void read(size_t frames, bool, AudioBlock& block) override {
    block.master.resize(frames * 2);
    for (size_t i = 0; i < frames * 2; ++i) block.master[i] = on_ ? (i / 40 % 2 ? 12'000 : -12'000) : 0;
  }
  AudioCaptureMode mode() const override { return AudioCaptureMode::App; }

 private:
  std::atomic<bool>& on_;
};

// The seconds at which something begins, and begins again after a pause.
template <class IsOn>
std::vector<double> beginnings(size_t count, double rate, IsOn is_on) {
  std::vector<double> times;
  // Starting at -1 lets something that is on at index 0 count as a beginning. Steps up to 0.05
  // seconds belong together: neighbouring pictures at 30 per second are 0.033 apart, while a pause
  // of 0.3 seconds starts a new entry.
  double last = -1;
  for (size_t i = 0; i < count; ++i) {
    if (!is_on(i)) continue;
    const double time = static_cast<double>(i) / rate;
    if (time - last > 0.05) times.push_back(time);
    last = time;
  }
  return times;
}

TEST_F(CastEngineTest, FlashAndBeepStayTogether) {
  std::atomic<bool> beep{false};
  engine_.set_audio_source([&](AudioCaptureMode) { return std::make_unique<Beeper>(beep); });
  TestWindow window({0, 0, 1280, 720}, {.color = 0});
  VideoEncodeSettings jpeg = video(), prores = video();
  jpeg.mjpeg = true;
  prores.prores = ProResProfile::Proxy;
  const std::vector<fs::path> files{record("mp4", video()), record("avi", jpeg), record("prores", prores)};
  wait_for_encoders(3);
  EXPECT_TRUE(eventually([&] { return status("prores").secs > 2; }));
  for (int i = 0; i < 5; ++i) {
    for (const bool on : {true, false}) {
      beep = on;
      window.fill({0, 0, 1280, 720}, on ? 0xffffff : 0);
      std::this_thread::sleep_for(300ms);
    }
  }
  engine_.stop_all();

  for (const fs::path& file : files) {
    // Shrinks each picture to one grey byte at 30 per second, so that the index divided by 30 is
    // its time in the file.
    std::string grey = run_and_read("ffmpeg -v error -i '" + file.string() + "' -vf fps=30,scale=1:1 -f rawvideo -pix_fmt gray -");
    // The filter fills missing sound with silence, from time zero on. Without it a late start of
    // the track would shift the beeps against the flashes.
    std::string sound = run_and_read("ffmpeg -v error -i '" + file.string() + "' -af aresample=async=1:first_pts=0 -ac 1 -ar 48000 -f s16le -");
    // Joins two bytes, the low one first. The low byte must be unsigned, or its sign would spill
    // into the high one.
    auto sample = [&](size_t i) { return static_cast<int16_t>(static_cast<uint8_t>(sound[2 * i]) | sound[2 * i + 1] << 8); };
    const auto flashes = beginnings(grey.size(), 30, [&](size_t i) { return static_cast<uint8_t>(grey[i]) >= 128; });
    const auto beeps = beginnings(sound.size() / 2, 48'000, [&](size_t i) { return std::abs(sample(i)) >= 4'000; });
    double difference = 1;  // of the most punctual pair: a busy machine sees or hears some of them late
    for (size_t i = 0; i < std::min(flashes.size(), beeps.size()); ++i) {
      // The comparison looks at the size of the difference but keeps its sign, so the recorded
      // property shows whether the beep came late or early.
      difference = std::min(difference, beeps[i] - flashes[i], [](double a, double b) { return std::abs(a) < std::abs(b); });
    }
    RecordProperty("milliseconds_" + file.extension().string().substr(1), static_cast<int>(difference * 1000));
    EXPECT_NEAR(difference, 0, 0.1) << file << ": on a quiet machine it is within one picture";
    // Pictures that were still in work when the recording was stopped belong to it.
    auto streams = probe_media(file);
    // One channel of 16-bit samples at 48 kHz takes 96000 bytes per second.
    EXPECT_NEAR(streams[0].number("duration"), static_cast<double>(sound.size()) / 96'000, 0.1) << file;
  }
}

}  // namespace
}  // namespace zuno
