/*
 * Makes small films with the ffmpeg program and checks what the MP4 probe, the channel counter and
 * the defragmenter say about them. Each test gets an empty folder that is removed with everything
 * in it afterwards. Files that are missing, torn or of another kind must give an empty result,
 * zero or an error.
 */
#include "containers/probe_mp4.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>

#include "containers/sound_channels.h"
#include "support/synced_files.h"

namespace zuno {
namespace {

// Real files in each of the shapes that the header comes in.
class ProbeMp4Test : public testing::Test {
 protected:
  ProbeMp4Test() { std::filesystem::create_directories(folder); }
  ~ProbeMp4Test() override { std::filesystem::remove_all(folder); }
  std::filesystem::path make(const std::string& name, const std::string& options) {
    // Both inputs last 2 s, a picture of 320x240 and a mono tone; the options choose with -an or
    // -vn what stays. The shell splits the text, so a name must hold no spaces.
    const std::string command = "ffmpeg -nostdin -v error -y -f lavfi -i testsrc2=s=320x240:r=25:d=2 "
                                "-f lavfi -i sine=d=2 " + options + " " + (folder / name).string();
    EXPECT_EQ(std::system(command.c_str()), 0) << command;
    return folder / name;
  }
  // The process number keeps test programs that run side by side out of each other's folder.
  const std::filesystem::path folder = std::filesystem::temp_directory_path() / ("zuno-probe-" + std::to_string(getpid()));
};

TEST_F(ProbeMp4Test, ReadsTheHeaderWhereverItStands) {
  const VideoInfo clip{"avc1", 2, 320, 240};
  EXPECT_EQ(probe_mp4(make("end.mp4", "-c:v libx264 -an")), clip);
  // With faststart the header is moved before the media data; without it, it comes last.
  EXPECT_EQ(probe_mp4(make("front.mov", "-c:v libx264 -an -movflags faststart")), clip);
  const auto sound = probe_mp4(make("sound.m4a", "-vn -c:a aac"));
  ASSERT_TRUE(sound);
  EXPECT_EQ(sound->codec, std::nullopt);
  EXPECT_NEAR(sound->duration_secs, 2, 0.1);
}

TEST_F(ProbeMp4Test, RefusesEverythingElse) {
  EXPECT_EQ(probe_mp4(make("a.mkv", "-c:v libx264")), std::nullopt);
  EXPECT_EQ(probe_mp4(folder), std::nullopt);
  EXPECT_EQ(probe_mp4(folder / "none.mp4"), std::nullopt);
  const auto torn = make("torn.mp4", "-c:v libx264 -an");
  // The header stood at the end, so the first half has none.
  std::filesystem::resize_file(torn, std::filesystem::file_size(torn) / 2);
  EXPECT_EQ(probe_mp4(torn), std::nullopt);
}

TEST_F(ProbeMp4Test, CountsTheChannelsOfAnyFilm) {
  EXPECT_EQ(count_sound_channels(make("six.mp4", "-vn -c:a aac -ac 6")), 6);
  EXPECT_EQ(count_sound_channels(make("six.webm", "-vn -c:a libopus -ac 6")), 6);
  EXPECT_EQ(count_sound_channels(make("one.mp4", "-c:v libx264 -preset ultrafast -c:a aac")), 1);
  EXPECT_EQ(count_sound_channels(make("none.mp4", "-c:v libx264 -preset ultrafast -an")), 0);
  EXPECT_EQ(count_sound_channels(folder / "gone.mp4"), 0);
}

TEST_F(ProbeMp4Test, DefragmentingKeepsTheMovie) {
  // A fragment begins at each key picture, at most ten pictures apart, so the 50 pictures lie in
  // five or more fragments and the header at the front lists none of them.
  const auto pieces = make("pieces.mp4", "-c:v libx264 -g 10 -c:a aac -movflags frag_keyframe+empty_moov");
  const auto whole = folder / "whole.fast";
  ASSERT_TRUE(defragment_mp4(pieces, whole));
  EXPECT_TRUE(is_on_disk(whole));
  const auto info = probe_mp4(whole);
  ASSERT_TRUE(info);
  EXPECT_NEAR(info->duration_secs, 2, 0.2);

  std::ofstream(folder / "text.mp4") << "nothing";
  EXPECT_EQ(defragment_mp4(folder / "text.mp4", folder / "x.mp4").error().full(), "no ftyp");
  EXPECT_FALSE(std::filesystem::exists(folder / "x.mp4"));
}

}  // namespace
}  // namespace zuno
