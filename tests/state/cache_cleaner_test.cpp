/*
 * Checks which files the cleaning of the media cache deletes and which it spares. Each test fills
 * a temporary folder with files of chosen size and age through put, runs a cleaner on it and asks
 * has what is left. The fixture also catches the last log message, which tells how much was
 * removed.
 */
#include "state/cache_cleaner.h"

#include <gtest/gtest.h>

#include <chrono>
#include <fstream>

#include "base/log.h"
#include "temporary_folder.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;
namespace fs = std::filesystem;

class Cache : public testing::Test {
 protected:
  Cache() {
    set_log_sink([this](LogLevel, std::string_view, std::string_view message) { logged = message; });
  }
  // The sink writes into this fixture, so it has to be gone before the members are destroyed.
  ~Cache() override { set_log_sink({}); }
  void put(const std::string& name, size_t megabytes, std::chrono::seconds age) {
    fs::create_directories((folder / name).parent_path());
    std::ofstream(folder / name) << "x";
    fs::resize_file(folder / name, megabytes << 20);
    // The time is set last, since writing and resizing would both make the file new again.
    fs::last_write_time(folder / name, fs::file_time_type::clock::now() - age);
  }
  bool has(const std::string& name) { return fs::exists(folder / name); }

  TemporaryFolder folder;
  std::string logged;
};

TEST_F(Cache, OldestSetsGoUntilTheTargetIsReached) {
  put("pdf/a/1.png", 10, 4h);
  put("video/b/play.mp4", 10, 3h);
  put("ppt/c/1.png", 10, 2h);
  put("ppt/new/1.png", 10, 5min);
  put("titles/t.html", 10, 99h);
  put("replay/r/clip.mp4", 10, 99h);
  put("replay/event_1.mp4", 90, 99h);  // does not count
  put("generated/g.png", 10, 99h);
  put("hold-0.png", 10, 99h);
  // Eight files of 10 MB count, 80 MB in all; the 90 MB lying directly in "replay" do not.
  // Cleaning starts only above the trigger, so 80 is still allowed.
  clean_media_cache(folder.path(), {.trigger = 80 << 20, .target = 55 << 20});
  EXPECT_TRUE(has("pdf/a")) << "exactly at the limit nothing goes";
  EXPECT_EQ(logged, "");

  // The oldest set goes first: pdf/a leaves 70 MB, video/b leaves 60, and there it stops because
  // the target is reached.
  clean_media_cache(folder.path(), {.trigger = 79 << 20, .target = 60 << 20});
  EXPECT_FALSE(has("pdf/a"));
  EXPECT_FALSE(has("video/b"));
  EXPECT_TRUE(has("ppt/c"));
  EXPECT_EQ(logged, "Cache cleanup: 80 MB -> 60 MB (removed 2 old sets)");

  // A target of one byte cannot be reached. Even so, a set of five minutes is too young to go, and
  // the other places are not cleaned at any age.
  clean_media_cache(folder.path(), {.trigger = 1, .target = 1});
  EXPECT_FALSE(has("ppt/c"));
  for (const char* kept : {"ppt/new/1.png", "titles/t.html", "replay/r/clip.mp4", "generated/g.png", "hold-0.png"}) {
    EXPECT_TRUE(has(kept)) << kept;
  }
}

TEST_F(Cache, WhatThePresentShowUsesStays) {
  put("video/used/play.mp4", 30, 99h);
  put("video/other/play.mp4", 10, 1h);
  // The set in use is by far the older one and would go first if it were not named here.
  clean_media_cache(folder.path(), {.trigger = 1, .target = 1}, {folder / "video/used"});
  EXPECT_TRUE(has("video/used/play.mp4"));
  EXPECT_FALSE(has("video/other"));
}

TEST_F(Cache, BrokenSavesGoOnceNobodyWritesThem) {
  put("settings.json", 1, 99h);
  put("settings.json.7.tmp", 1, 1h);
  // A file this young may still be in the middle of being written.
  put("settings.json.8.tmp", 1, 1min);
  remove_broken_saves(folder.path());
  EXPECT_TRUE(has("settings.json"));
  EXPECT_FALSE(has("settings.json.7.tmp"));
  EXPECT_TRUE(has("settings.json.8.tmp"));
}

TEST_F(Cache, LeftoversGoAtEveryStart) {
  // 86401 seconds are one second more than a day. Compressed leftovers go at any age, but only
  // within a set and with the ending in lower case.
  put("live_old", 1, 86401s);
  put("live_young", 1, 23h);
  put("live", 1, 99h);
  put("pdf/set/x.lz4", 1, 1s);
  put("pdf/set/x.LZ4", 1, 1s);
  put("pdf/x.lz4", 1, 1s);
  clean_media_cache(folder.path());
  EXPECT_FALSE(has("live_old"));
  EXPECT_FALSE(has("pdf/set/x.lz4"));
  for (const char* kept : {"live_young", "live", "pdf/set/x.LZ4", "pdf/x.lz4"}) EXPECT_TRUE(has(kept)) << kept;
}

TEST_F(Cache, LinksAreNotFollowed) {
  put("outside/film.mp4", 50, 9h);
  put("pdf/set/1.png", 1, 9h);
  fs::create_directory_symlink(folder / "outside", folder / "pdf/set/link");
  // Only the 1 MB of the picture counts, not the 50 MB behind the link. Deleting the set then
  // removes the link and leaves its target alone.
  EXPECT_EQ(folder_usage(folder / "pdf").size, 1u << 20);
  clean_media_cache(folder.path(), {.trigger = 1, .target = 1});
  EXPECT_FALSE(has("pdf/set"));
  EXPECT_TRUE(has("outside/film.mp4"));
}

}  // namespace
}  // namespace zuno
