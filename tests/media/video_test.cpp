#include "media/conversion_queue.h"
#include "media/media_cache.h"
#include "media/transcoder.h"
#include "media/video_converter.h"
#include "media/video_copies.h"
#include "media/video_reader.h"
#include "media_fixture.h"
#include "model/atomic_file.h"
#include "support/lost_drive.h"
#include "support/silent_drive.h"

namespace zuno {
namespace {

TEST(Playability, KnowsWhatThePagesPlay) {
  const auto reason = [](const char* codec, uint32_t width, uint32_t height) {
    return check_video_playable({codec, 10, width, height}).value_or("");
  };
  EXPECT_EQ(reason("avc1", 3840, 2160), "");
  EXPECT_EQ(reason("avc1", 4096, 2160), "4096×2160 H.264: the GPU (software) cannot decode it (frozen / black picture)");
  EXPECT_EQ(reason("av01", 1920, 1080), "");
  EXPECT_NE(reason("av01", 2560, 1440), "");
  EXPECT_EQ(reason("hvc1", 640, 360), "640×360 H.265 / HEVC: the GPU (software) cannot decode it (frozen / black picture)");
  EXPECT_EQ(reason("mp4v", 640, 360),
            "Codec MPEG-4 Part 2 (Xvid / DivX) is not supported by the player (black picture)");
  EXPECT_EQ(check_video_playable({}), std::nullopt);  // sound only
}

class ConverterTest : public MediaTest {
 protected:
  // Converts what is queued until `path` has no state but a failure.
  std::optional<ConversionState> convert(ConversionQueue& queue, const std::string& path) {
    std::thread thread([&] { convert_videos(queue, events); });
    const auto ended = [&] {
      const auto state = queue.state(path);
      return !state || state->kind == ConversionState::Failed;
    };
    EXPECT_TRUE(wait_until(ended));
    queue.close();
    thread.join();
    return queue.state(path);
  }

  // Files left in all folders of copies.
  std::vector<std::string> made() const {
    std::vector<std::string> names;
    const auto copies = folder / "data/cache/video";
    if (!std::filesystem::exists(copies)) return names;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(copies)) {
      if (entry.is_regular_file()) names.push_back(entry.path().filename().string());
    }
    return names;
  }

  ConverterEvents events;
};

TEST_F(ConverterTest, ForeignClipsGetACopyThatPlays) {
  const std::pair<const char*, const char*> clips[] = {
      {"a.avi", "-c:v mpeg4 -c:a libmp3lame"},
      {"b.mkv", "-c:v libx264 -c:a flac"},
      {"c.mp4", "-c:v libx265 -x265-params log-level=none -tag:v hvc1 -c:a aac"},
      {"d.mov", "-c:v mjpeg -pix_fmt yuvj422p -an"},
      {"e.mp4", "-c:v libx264 -c:a ac3"},  // played as it is, it would be silent
      {"f.mp4", "-c:v libx264 -c:a aac -f mpegts"},
      {"h.mp4", "-c:v mpeg1video -an -f mpeg1video"},  // its pictures have no times
      {"g.mov", "-pix_fmt yuv420p10le -c:v libx265 -x265-params log-level=none:transfer=arib-std-b67 -c:a aac"}};
  for (const auto& [name, options] : clips) {
    const std::string path = make_clip(name, options);
    EXPECT_EQ(resolve_playable_video(path), path) << name;
    const VideoCheck asked = check_video_conversion(path);
    EXPECT_EQ(asked.kind, VideoCheck::Converting) << name;
    EXPECT_EQ(find_playable_video(path).has_value(), std::string_view(name) == "e.mp4") << name;  // the others would be black

    std::vector<double> progress;
    ConversionQueue queue;
    queue.send({path, 1, copy_box});
    EXPECT_EQ(convert(queue, path), std::nullopt) << name;
    const VideoCheck check = check_video_conversion(path);
    ASSERT_EQ(check.kind, VideoCheck::Ready) << name;
    EXPECT_EQ(resolve_playable_video(path), check.copy.string());
    const auto copy = probe_mp4(check.copy);
    ASSERT_TRUE(copy) << name;
    EXPECT_EQ(copy->codec, "avc1");
    EXPECT_EQ(copy->width, 320);
    EXPECT_NEAR(copy->duration_secs, 1, 0.1) << name;
    const auto facts = open_nv12_source_reader(check.copy);
    EXPECT_EQ(facts->frames, 25) << name;
    EXPECT_EQ(facts->has_audio, std::string_view(options).find("-an") == std::string_view::npos) << name;
  }
  EXPECT_EQ(made(), std::vector<std::string>(std::size(clips), "play.mp4"));
}

TEST_F(ConverterTest, ACopyHasTheColoursOfTheFilm) {
  for (const char* codec : {"mjpeg -pix_fmt yuvj420p -q:v 2", "mpeg4 -q:v 2"}) {
    const std::string path = make_clip("red.mov", fmt::format("-vf lutrgb=r=255:g=0:b=0,format=rgb24 -an -c:v {}", codec));
    const auto copy = folder / "copy.mp4";
    ASSERT_TRUE(transcode_to_mp4({.source = path, .destination = copy, .box = copy_box}));
    EXPECT_NE(read_file(copy)->find(std::string("nclx\0\1\0\1\0\1", 10)), std::string::npos) << codec;
    VideoReader reader = VideoReader::open(copy, {}).value();
    std::vector<uint8_t> picture;
    copy_nv12(*(*reader.next())->frame, picture);
    EXPECT_NEAR(picture[0], 63, 2) << codec;
    EXPECT_NEAR(picture.back(), 240, 2) << codec;
  }
}

TEST_F(ConverterTest, AnEarlierCopyPlaysUntilItsSuccessorIsThere) {
  const std::string path = make_clip("a.avi", "-c:v mpeg4 -an");
  KeyHash hash = media_key_hash(path, *file_facts(path));
  hash.add_number(uint64_t{1});
  for (const uint32_t side : {1920u, 1080u}) hash.add_number(side);
  hash.add_text("v2");
  const auto earlier = folder / "data/cache/video" / hash.digits() / "play.mp4";
  std::filesystem::create_directories(earlier.parent_path());
  std::ofstream(earlier) << "copy";
  EXPECT_EQ(find_playable_video(path), earlier);
  ConversionQueue queue;
  queue.send({path, 1, copy_box});
  EXPECT_EQ(convert(queue, path), std::nullopt);
  EXPECT_EQ(find_playable_video(path), *get_converted_video_path(path));
}

TEST_F(ConverterTest, MusicThatThePagesCannotPlayGetsACopy) {
  EXPECT_EQ(check_video_conversion(make_clip("a.m4a", "-vn -c:a aac")).kind, VideoCheck::PlaysAsIs);
  EXPECT_EQ(check_video_conversion(make_clip("a.opus", "-vn -c:a libopus")).kind, VideoCheck::PlaysAsIs);
  const std::string stereo = *read_file(make_clip("a.mp3", "-vn -ac 2")), mono = *read_file(make_clip("b.mp3", "-vn -ac 1"));
  EXPECT_EQ(check_video_conversion(write("same.mp3", stereo + stereo)).kind, VideoCheck::PlaysAsIs);
  EXPECT_EQ(check_video_conversion(write("joined.mp3", stereo + mono + mono)).kind, VideoCheck::Converting);
  const std::string path = make_clip("a.ogg", "-vn -c:a libvorbis -page_duration 200000");
  EXPECT_EQ(check_video_conversion(path).reason, "The player cannot play its sound (vorbis)");
  ConversionQueue queue;
  queue.send({path, 0, copy_box});
  EXPECT_EQ(convert(queue, path), std::nullopt);
  const VideoCheck check = check_video_conversion(path);
  ASSERT_EQ(check.kind, VideoCheck::Ready);
  EXPECT_EQ(check.copy.extension(), ".m4a");
  EXPECT_EQ(check_video_conversion(check.copy).kind, VideoCheck::PlaysAsIs);
  EXPECT_NEAR(probe_mp4(check.copy)->duration_secs, 1, 0.1);
}

// What a trimming tool leaves: the sound goes back to the last key picture, before the new beginning.
TEST_F(ConverterTest, AFilmCutWithoutEncodingGetsACopy) {
  const std::string whole = make_clip("whole.mp4", "-c:v libx264 -c:a aac"), cut = (folder / "cut.mp4").string();
  ASSERT_EQ(std::system(("ffmpeg -nostdin -v error -ss 0.5 -i " + whole + " -c copy " + cut).c_str()), 0);
  EXPECT_EQ(check_video_conversion(whole).kind, VideoCheck::PlaysAsIs);
  EXPECT_EQ(check_video_conversion(cut).kind, VideoCheck::Converting);

  // Pictures that play are copied, except where some of them are not to be seen.
  const auto copied = [&](const std::string& path) {
    const auto copy = folder / "copy.mp4";
    EXPECT_TRUE(transcode_to_mp4({.source = path, .destination = copy, .box = copy_box, .only_sound = true}));
    const auto facts = open_nv12_source_reader(copy);
    EXPECT_TRUE(facts->has_audio);
    return std::pair(facts->frames, read_file(copy)->find("rc=crf") != std::string::npos);
  };
  EXPECT_EQ(copied(whole), (std::pair<uint64_t, bool>(25, true)));
  const auto [frames, same] = copied(cut);
  EXPECT_NEAR(static_cast<double>(frames), 12.5, 1);
  EXPECT_FALSE(same);
}

// Taken from a transmission that had been running for a while.
TEST_F(ConverterTest, AFilmThatBeginsLateKeepsItsSoundBesideItsPictures) {
  const std::string late = make_clip("late.mp4", "-c:v libx264 -c:a ac3 -output_ts_offset 10");
  const auto copy = folder / "copy.mp4";
  ASSERT_TRUE(transcode_to_mp4({.source = late, .destination = copy, .box = copy_box, .only_sound = true}));
  VideoReader reader = VideoReader::open(copy, {.sound = true}).value();
  auto picture = reader.next().value();
  while (picture->sound) picture = reader.next().value();
  EXPECT_NEAR(picture->seconds, 0, 0.1);
}

TEST_F(ConverterTest, AFailureLeavesNothingAndIsTriedAgainOnlyWhenAsked) {
  const std::string path = write("a.mkv", "no video at all");
  ConversionQueue queue;
  queue.send({path, 1, copy_box});
  const auto failed = convert(queue, path);
  ASSERT_TRUE(failed);
  EXPECT_TRUE(failed->error.starts_with("cannot open the video: ")) << failed->error;
  EXPECT_TRUE(made().empty());
  EXPECT_EQ(queue.send({path, 1, copy_box}).kind, ConversionState::Failed);
  queue.forget_failed();
  EXPECT_EQ(queue.send({path, 1, copy_box}).kind, ConversionState::Queued);
}

TEST_F(ConverterTest, ATornFilmCountsButNotOneWhoseDriveHasGoneAway) {
  const std::string path = make_clip("a.avi", "-c:v mjpeg -q:v 1 -c:a pcm_s16le");  // more than a reader takes at once
  TranscodeJob job{path, folder / "copy.part", 1, copy_box};
  bool lost = false;
  job.progress = [&](double) { if (!std::exchange(lost, true)) lose_drive_of(path); };
  const auto failed = transcode_to_mp4(job);
  ASSERT_FALSE(failed);
  EXPECT_TRUE(failed.error().text.starts_with("cannot read the video")) << failed.error().full();

  std::filesystem::resize_file(path, std::filesystem::file_size(path) / 2);
  EXPECT_TRUE(transcode_to_mp4(job));
}

TEST_F(ConverterTest, AVideoThatCannotPlayPushesAProxyAside) {
  const std::string large = make_clip("large.mp4", "-c:v libx264 -preset ultrafast -s 2048x1152 -c:a aac");
  const std::string needed = make_clip("needed.avi", "-c:v mpeg4 -an");
  ConversionQueue queue;
  bool casting = true;
  events.casting = [&] { return std::exchange(casting, false); };
  std::vector<std::string> order;
  events.state_changed = [&](const std::string& path) {
    const auto state = queue.state(path);
    if (path == large && state && order.empty()) queue.send({needed, 1, copy_box});
    const std::string line = std::filesystem::path(path).stem().string() + (state ? "" : " ready");
    if (order.empty() || order.back() != line) order.push_back(line);  // a slow one says more often that it runs
  };
  queue.send({large, 1, copy_box, true});
  casting = false;
  EXPECT_EQ(convert(queue, large), std::nullopt);
  EXPECT_EQ(order, (std::vector<std::string>{"large", "needed", "needed ready", "large", "large ready"}));
  ASSERT_TRUE(small_video_copy(large));
  EXPECT_EQ(probe_mp4(*small_video_copy(large))->height, 1080);
  EXPECT_EQ(small_video_copy(needed), std::nullopt);
}

TEST_F(ConverterTest, ASeeThroughVideoIsShownItselfWhereItIsSmall) {
  const auto is_copy_shown = [&](const char* name, const std::string& format) {
    const std::string path = make_clip(name, "-c:v libvpx -deadline realtime -s 64x1200 -frames:v 1 -an -pix_fmt " + format);
    const auto copy = *get_converted_video_path(path);
    std::filesystem::create_directories(copy.parent_path());
    std::ofstream(copy) << "copy";
    return small_video_copy(path).has_value();
  };
  EXPECT_TRUE(is_copy_shown("film.webm", "yuv420p"));
  EXPECT_FALSE(is_copy_shown("logo.webm", "yuva420p -auto-alt-ref 0"));
}

TEST_F(ConverterTest, AFilmWhoseDriveHasGoneAwayHoldsUpNoOther) {
  std::filesystem::create_directory(folder / "away");
  const std::string lost = make_clip("away/a.avi", "-c:v mpeg4 -an"), here = make_clip("b.avi", "-c:v mpeg4 -an");
  auto& queue = *new ConversionQueue;  // the film that is left behind still uses it
  queue.send({lost, 1, copy_box});
  queue.send({here, 1, copy_box});
  {
    const SilentDrive away(folder / "away");
    EXPECT_EQ(convert(queue, here), std::nullopt);
    std::filesystem::remove(lost);
  }
  EXPECT_TRUE(wait_until([&] { return !queue.state(lost); }));
}

TEST_F(ConverterTest, PhoneClipsStandUpright) {
  const std::string flat = make_clip("flat.mp4", "-c:v libx264 -an");
  const std::string turned = (folder / "turned.mp4").string();
  ASSERT_EQ(std::system(("ffmpeg -nostdin -v error -i " + flat + " -c copy -metadata:s:v rotate=90 " + turned).c_str()), 0);
  const auto reader = open_clip_reader(turned);
  ASSERT_TRUE(reader) << reader.error().full();
  EXPECT_EQ(reader->size(), (Size{240, 320}));
  EXPECT_EQ(open_clip_reader(make_clip("sound.wav", "-vn")).error().text, "a clip has no video");
  EXPECT_EQ(open_clip_reader(folder / "none.mp4").error().text, "cannot open a clip");
}

TEST_F(ConverterTest, CancellingStopsAtOnce) {
  const std::string path = make_clip("a.mp4", "-c:v libx264 -c:a aac");
  std::atomic<bool> cancelled{false};
  TranscodeJob job{path, folder / "copy.part", 1, copy_box};
  job.cancelled = &cancelled;
  job.progress = [&](double done) { cancelled = done < 1; };
  EXPECT_EQ(transcode_to_mp4(job).error().text, "cancelled");
}

}  // namespace
}  // namespace zuno
