// Show and settings files: their exact text, the messages of what does not read, and the safe write.
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <atomic>
#include <fstream>
#include <thread>

#include "base/record.h"
#include "base/text.h"
#include "model/cast_config.h"
#include "model/settings_file.h"
#include "model/show_file.h"
#include "temporary_folder.h"

namespace zuno {
namespace {

std::string read(const std::filesystem::path& path) { return read_file(path).value_or("(none)"); }
std::string sample(const char* name) { return read(std::string(ZUNO_SOURCE_DIR "/tests/model/data/") + name); }

TEST(ShowFiles, FullOneComesBackByteForByte) {
  const std::string text = sample("full.zushow");
  auto show = parse_show_file(text);
  ASSERT_TRUE(show) << show.error().full();
  EXPECT_EQ(record_to_file_text(*show), text);
  // The value that pages send back reads the same as the file.
  EXPECT_EQ(record_to_file_text(*record_from_json<ShowFile>(*parse_json(record_to_text(*show)))), text);
}

TEST(ShowFiles, MinimalOneGetsItsChannelAndNothingElse) {
  auto show = parse_show_file("\xEF\xBB\xBF \f\n{\"notes\":[{}],\"version\":7,\"name\":\"A\",\"cues\":[]}\n ");
  ASSERT_TRUE(show) << show.error().full();
  EXPECT_TRUE(record_to_text(*show).starts_with(R"({"version":2,"name":"A","cues":[],"outputs":[{"name":"Screen 1","monitor":"")"));
  EXPECT_TRUE(record_to_text(*show).ends_with(R"("stinger2CutMs":500,"hideOverlays":0}]})"));
}

TEST(ShowFiles, ChannelsGetNamesAndTheOlderFormMoves) {
  auto names = [](const char* rest) {
    const ShowFile show = *parse_show_file(std::string(R"({"version":1,"name":"","cues":[])") + rest);
    std::string joined;
    for (const OutputSettings& output : show.outputs) {
      joined += "[" + output.name + "]";
    }
    return joined;
  };
  EXPECT_EQ(names(R"(,"outputs":[{"name":""},{"name":" Main "},{"name":" \u3000"}],"output":{"name":"old"}})"),
            "[Screen 1][ Main ][Screen 3]");
  EXPECT_EQ(names(R"(,"output":{"name":"old"}})"), "[old]");
  set_ui_language(Language::Vietnamese);
  EXPECT_EQ(names(R"(,"output":null})"), "[Màn 1]");
  EXPECT_EQ(new_empty_show().name, "Chương trình mới");
  set_ui_language(Language::English);
  EXPECT_EQ(new_empty_show().name, "New show");
}

TEST(ShowFiles, WhatDoesNotReadIsExplained) {
  struct Case {
    std::string bytes;
    const char* english;
    const char* vietnamese;
  };
  const char* const damaged = "show file is corrupt or has an invalid format: ";
  const Case cases[] = {
      {" \n\xEF", "show file is corrupt or has an invalid format: expected a value at line 1 column 1",
       "tệp show hỏng hoặc sai định dạng: expected a value at line 1 column 1"},
      {"\xEF\xBB\xBF\r\n", "the show file is empty (0 bytes) - probably a save was interrupted (power loss / crash)",
       "tệp show rỗng (0 byte) - có thể lần lưu trước bị ngắt (mất điện / treo máy)"},
      {"\n\n%PDF-1.7", "this is a PDF file, not a Zuno show (.zushow) - add it to the cue list with + Files",
       "đây là tệp PDF, không phải tệp show Zuno (.zushow) - thêm vào cue list bằng + Tệp"},
      {"PK", "this is a PowerPoint/Office file, not a Zuno show (.zushow) - add it to the cue list with + Files", nullptr},
      {"\xD0\xCF\x11\xE0",
       "this is a PowerPoint 97-2003 file, not a Zuno show (.zushow) - add it to the cue list with + Files", nullptr},
      {"%PD", "show file is corrupt or has an invalid format: expected a value at line 1 column 1", nullptr},
      {R"({"name":"","version":1})", "show file is corrupt or has an invalid format: missing field `cues` at line 1 column 23", nullptr},
      {std::string(1'000'000, '['), nullptr, nullptr},
      {R"({"version":1,"name":"","cues":null})", nullptr, nullptr},
      {R"({"version":1,"name":"","name":"","cues":[]})", nullptr, nullptr},
      {R"({"version":-1,"name":"","cues":[]})", nullptr, nullptr},
      {R"({"version":1,"name":"","cues":[]}{})", nullptr, nullptr},
      {R"({"version":1,"name":"","cues":[],"shortcuts":null})", nullptr, nullptr},
  };
  for (const Case& c : cases) {
    auto show = parse_show_file(c.bytes);
    ASSERT_FALSE(show) << c.bytes.substr(0, 80);
    if (c.english) {
      EXPECT_EQ(show.error().full(), c.english);
    } else {
      EXPECT_TRUE(show.error().full().starts_with(damaged)) << show.error().full();
    }
    if (!c.vietnamese) continue;
    set_ui_language(Language::Vietnamese);
    EXPECT_EQ(parse_show_file(c.bytes).error().full(), c.vietnamese);
    set_ui_language(Language::English);
  }
}

TEST(ShowFiles, OnlyRegularFilesOfSaneSizeAreRead) {
  TemporaryFolder folder;
  const auto reason = [&](const char* name) { return load_show_file(folder / name).error().full(); };
  const std::string path = folder.path();
  EXPECT_EQ(reason("gone"), "read " + path + "/gone: No such file or directory");
  EXPECT_EQ(reason(""), "read " + path + "/: Is a directory");
  mkfifo((folder / "pipe").c_str(), 0600);
  EXPECT_EQ(reason("pipe"), "read " + path + "/pipe: not a regular file");
  std::ofstream(folder / "film") << "{";
  std::filesystem::resize_file(folder / "film", uint64_t{40} << 30);  // takes no room on the disk
  EXPECT_EQ(reason("film"), "show file is corrupt or has an invalid format: File too large");
  std::ofstream(folder / "film") << "PK";
  std::filesystem::resize_file(folder / "film", uint64_t{40} << 30);
  EXPECT_TRUE(reason("film").starts_with("this is a PowerPoint/Office file"));
}

TEST(SettingsFiles, FullOneComesBackByteForByte) {
  const std::string text = sample("full-settings.json");
  auto settings = deserialize_app_settings(text);
  ASSERT_TRUE(settings) << settings.error().full();
  EXPECT_EQ(record_to_file_text(*settings), text);
}

TEST(SettingsFiles, EmptyObjectIsTheDefaultRecord) {
  const AppSettings defaults = default_app_settings();
  EXPECT_EQ(*deserialize_app_settings(" {}\n"), defaults);
  EXPECT_EQ(*deserialize_app_settings(record_to_file_text(defaults)), defaults);
  EXPECT_EQ(deserialize_app_settings(R"({"cast":{}})")->cast, default_cast_config());
  EXPECT_TRUE(deserialize_app_settings(R"({"hotkeys":{}})")->hotkeys.empty());
  EXPECT_EQ(record_to_text(deserialize_app_settings(R"({"hotkeys":{"Black":["a"],"Take":["b"],"Black":[]}})")->hotkeys),
            R"({"Take":["b"],"Black":[]})");
}

TEST(SettingsFiles, OneBadValueFailsTheWhole) {
  for (const char* text : {"", "null", "\"x\"", "\xEF\xBB\xBF{}", "{} x", R"({"pptHangSecs":8.5})", R"({"audioMaster":256})",
                           R"({"hotkeys":{"take":[]}})", R"({"language":null})", R"({"language":"en","language":"en"})",
                           R"({"remote":{"tcpPort":65536}})", R"({"audioInputs":[{"follow":"me"}]})"}) {
    EXPECT_FALSE(deserialize_app_settings(text)) << text;
  }
  EXPECT_EQ(deserialize_app_settings(R"({"hotkeys":{"Cut":[]}})").error().text.substr(0, 50),
            "unknown variant `Cut`, expected one of `Take`, `Ne");
}

TEST(CastConfigs, OlderFormMovesIntoTheLists) {
  auto migrated = [](const char* text) {
    CastConfig config = *record_from_text<CastConfig>(text);
    migrate_cast_config(config);
    CastConfig again = config;
    migrate_cast_config(again);
    EXPECT_EQ(again, config) << text;
    return config;
  };
  CastConfig config = migrated(
      R"({"width":1280,"height":720,"channel":2,"videoKbps":4000,"hardware":false,"recordDir":"/rec",
          "streams":[{"url":"  srt://x"},{"source":"mon:1","width":640,"height":360}]})");
  EXPECT_EQ(record_to_text(config.recorders[0].quality),
            R"({"width":1280,"height":720,"fps":0,"videoKbps":4000,"audioKbps":160,"keyframeSecs":2,"profile":"high",)"
            R"("rate":"cbr","encoder":"cpu","codec":"h264"})");
  EXPECT_EQ(config.recorders[0].source, "pgm:2");
  EXPECT_EQ(config.recorders[0].folder, "/rec");
  EXPECT_EQ(config.ndi_width, 1280u);
  EXPECT_EQ(config.ndi_source, "pgm:2");
  ASSERT_EQ(config.streams.size(), 3u);
  EXPECT_EQ(config.streams[0].service, "srt");
  EXPECT_EQ(config.streams[0].source, "pgm:2");
  EXPECT_EQ(config.streams[1].source, "mon:1");
  EXPECT_EQ(config.streams[1].quality.width, 640u);
  EXPECT_EQ(config.streams[1].quality.video_kbps, 6000u);
  EXPECT_EQ(config.streams[2].name, "Stream 3");
  EXPECT_FALSE(config.streams[2].enabled);

  EXPECT_EQ(migrated("{}"), default_cast_config());
  EXPECT_EQ(migrated(R"({"channel":2,"streams":[{"url":"srt://x"}]})").streams[0].service, "custom");
  config = migrated(R"({"recorders":[{"enabled":false},{},{}],"streams":[]})");
  EXPECT_EQ(config.recorders.size(), 2u);
  EXPECT_TRUE(config.recorders[0].enabled && config.recorders[1].enabled);
  EXPECT_EQ(config.streams[0].name, "Stream 1");
  EXPECT_FALSE(config.streams[0].enabled);
  EXPECT_EQ(migrated(R"({"width":1280,"height":720,"recorders":[]})").recorders[0].quality.width, 1280u);
}

TEST(SafeWrite, KeepsTheLastContentThatWasNotEmpty) {
  TemporaryFolder folder;
  const auto path = folder / "a.zushow";
  ASSERT_TRUE(write_file_atomic(path, "one", true));
  EXPECT_EQ(read(bak_path(path)), "(none)");
  ASSERT_TRUE(write_file_atomic(path, "two", true));
  EXPECT_EQ(read(bak_path(path)), "one");
  ASSERT_TRUE(write_file_atomic(path, "", true));
  EXPECT_EQ(read(bak_path(path)), "two");
  ASSERT_TRUE(write_file_atomic(path, "three", true));
  EXPECT_EQ(read(bak_path(path)), "two");
  ASSERT_TRUE(write_file_atomic(path, "four", false));
  EXPECT_EQ(read(bak_path(path)), "two");
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder.path()), {}), 2);  // no temporary file stays
}

TEST(SafeWrite, ALinkStaysAndItsFileIsReplaced) {
  TemporaryFolder folder;
  std::filesystem::create_directory(folder / "shows");
  std::filesystem::create_symlink("shows/today", folder / "show");
  for (const char* text : {"one", "two"}) ASSERT_TRUE(write_file_atomic(folder / "show", text, true));
  EXPECT_TRUE(std::filesystem::is_symlink(folder / "show"));
  EXPECT_EQ(read(folder / "shows/today"), "two");
  EXPECT_EQ(read(folder / "show.bak"), "one");
}

TEST(ShowFiles, OneThatHoldsSecretsIsKnown) {
  const auto show = [](const char* source, const char* sends_to = "") {
    ShowFile show = new_empty_show();
    Cue cue;
    cue.source = source;
    show.cues.push_back(std::make_shared<Cue>(cue));
    show.outputs[0].srt_url = sends_to;
    return has_secrets(show);
  };
  for (const char* open : {"/home/a:b@c/film.mp4", "https://example.org/a:b@c", "udp://@239.1.1.1:5000", "srt://host:9000?mode=caller"}) {
    EXPECT_FALSE(show(open, open)) << open;
  }
  for (const char* secret : {"SRT://host:9000?latency=9&Passphrase=0123456789", "rtsp://user:password@camera/1", "call:room:key"}) {
    EXPECT_TRUE(show(secret)) << secret;
    EXPECT_TRUE(show("", secret)) << secret;
  }
}

TEST(SafeWrite, AFailedRenameLeavesTheTemporaryFile) {
  TemporaryFolder folder;
  std::filesystem::create_directory(folder / "x");
  EXPECT_EQ(write_file_atomic(folder / "x", "new", true).error().full(), "Is a directory");
  size_t temporary = 0;
  for (const auto& entry : std::filesystem::directory_iterator(folder.path())) {
    const std::string name = entry.path().filename();
    if (name.starts_with("x.") && name.ends_with(".tmp") && read(entry.path()) == "new") ++temporary;
  }
  EXPECT_EQ(temporary, 1u);
}

TEST(SafeWrite, AFullDiskLeavesTheOldFileWhole) {
  TemporaryFolder folder;
  const auto path = folder / "a";
  ASSERT_TRUE(write_file_atomic(path, "old", true));
  signal(SIGXFSZ, SIG_IGN);
  rlimit before, limit;
  getrlimit(RLIMIT_FSIZE, &before);
  limit = {.rlim_cur = 1000, .rlim_max = before.rlim_max};  // the write stops in its middle, as on a full disk
  setrlimit(RLIMIT_FSIZE, &limit);
  const auto written = write_file_atomic(path, std::string(5000, 'x'), true);
  setrlimit(RLIMIT_FSIZE, &before);
  EXPECT_EQ(written.error().full(), "File too large");
  EXPECT_EQ(read(path), "old");
  EXPECT_EQ(read(bak_path(path)), "(none)");
  for (const auto& entry : std::filesystem::directory_iterator(folder.path())) {
    EXPECT_TRUE(entry.path() == path || entry.file_size() == 0) << "what did not fit takes no room";
  }
}

// A writer is killed in the middle of its saves, again and again: the file always holds a whole show, the last
// that the writer had finished or the one it was at.
TEST(SafeWrite, SurvivesKillingTheWriter) {
  TemporaryFolder folder("/dev/shm");  // a thousand flushes to a real disk take long and change nothing here
  const auto path = folder / "a.zushow";
  auto* finished = static_cast<std::atomic<uint32_t>*>(
      mmap(nullptr, sizeof(std::atomic<uint32_t>), PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
  uint32_t saves = 0;
  for (int round = 0; saves < 1000; ++round) {
    finished->store(0);
    const pid_t writer = fork();
    if (writer == 0) {
      ShowFile show = new_empty_show();
      show.scripts.push_back({"filler", std::string(20000, 'x')});
      for (uint32_t number = 1;; ++number) {
        show.name = std::to_string(number);
        if (!write_show_file(show, path)) _exit(1);
        finished->store(number);
      }
    }
    while (finished->load() < 20) std::this_thread::yield();
    std::this_thread::sleep_for(std::chrono::microseconds(round * 97 % 2000));
    kill(writer, SIGKILL);
    int status = 0;
    waitpid(writer, &status, 0);
    ASSERT_TRUE(WIFSIGNALED(status));
    const uint32_t last = finished->load();
    saves += last;
    auto show = load_show_file(path);
    ASSERT_TRUE(show) << show.error().full();
    const auto number = static_cast<uint32_t>(std::stoul(show->name));
    EXPECT_TRUE(number == last || number == last + 1) << number << " after " << last;
  }
  munmap(finished, sizeof *finished);
}

}  // namespace
}  // namespace zuno
