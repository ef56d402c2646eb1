/*
 * Checks the start of the program: how its words are read, what it reports about graphics cards,
 * when it keeps a window's place and where log lines end up. The graphics and logger tests build
 * their surroundings in a temporary folder and hand it over as a path or through ZUNO_DATA_DIR,
 * which is set before install_logger. The logger works for the whole process, so both of its tests
 * take the log sink off again before they end.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <sys/stat.h>

#include <chrono>
#include <filesystem>
#include <fstream>

#include "model/settings_file.h"
#include "shell/arguments.h"
#include "shell/gpu.h"
#include "shell/logger.h"
#include "shell/window_events.h"
#include "state/events.h"
#include "state/log_ring.h"
#include "temporary_folder.h"

namespace zuno {
namespace {

using testing::HasSubstr;

// The parent folders come first because a stream does not create them. The stream lives for one
// statement only, so the text is on disk when the function returns.
void write(const std::filesystem::path& path, const std::string& text) {
  std::filesystem::create_directories(path.parent_path());
  std::ofstream(path) << text;
}

TEST(Arguments, PredecessorAndSelfTest) {
  struct Case {
    Arguments words;
    std::optional<uint32_t> process;
    bool self_test;
  };
  // A process number has to consist of digits to its end, so "41x" and "-1" give none, as does the
  // flag with nothing behind it. "--selftest" counts only as a whole word in lower case, and a
  // flag within the program's own path does not count.
  for (const Case& each : std::vector<Case>{
           {{"zuno"}, {}, false},
           {{"zuno", "--wait-pid", "417"}, 417, false},
           {{"zuno", "--wait-pid", "41x"}, {}, false},
           {{"zuno", "--wait-pid", "-1"}, {}, false},
           {{"zuno", "--wait-pid"}, {}, false},
           {{"zuno", "--selftest"}, {}, true},
           {{"zuno", "--selftest2"}, {}, false},
           {{"zuno", "--SELFTEST"}, {}, false},
           {{"zuno", "--wait-pid", "--evaluate"}, {}, true},
           {{"zuno", "--bench-pdf", "x"}, {}, true},
           {{"/opt/--eval/zuno"}, {}, false},
       }) {
    SCOPED_TRACE(each.words.back());
    EXPECT_EQ(predecessor(each.words), each.process);
    EXPECT_EQ(is_self_test(each.words), each.self_test);
  }
}

TEST(Gpu, ReportsTheSettingsAndWhatThisRunUses) {
  TemporaryFolder folder;
  // The folder imitates /sys/class/drm of Linux. Only card0 may become an adapter, not its two
  // connectors or the plain file "version". One connector is connected, hence one output, and
  // 8589934592 / 1048576 gives the 8192 expected as vram.
  write(folder / "card0/device/vendor", "0x10de\n");
  write(folder / "card0/device/device", "0x2484\n");
  write(folder / "card0/device/mem_info_vram_total", "8589934592\n");
  write(folder / "card0-DP-1/status", "connected\n");
  write(folder / "card0-DP-2/status", "disconnected\n");
  write(folder / "version", "drm");

  SharedState shared;
  *shared.settings.lock() = default_app_settings();
  struct Case {
    const char* mode;
    bool decode;
    const char* running;
  };
  for (auto [mode, decode, running] : std::vector<Case>{
           {"auto", true, "auto"}, {"low", true, "low"}, {"high", false, "high"}, {"software", false, "software"}}) {
    AppSettings settings;
    settings.gpu_mode = mode;
    settings.hw_video_decode = decode;
    // The running values can only come from these arguments, as the settings above are local;
    // "mode" is taken from the shared settings, which keep their defaults in every round.
    set_browser_arguments(make_browser_arguments(settings, false));
    const Json info = build_gpu_info(shared, folder.path());
    EXPECT_EQ(info["runningMode"].text_or(""), running);
    // The fallback is the opposite of the expected value, so an absent field fails as well.
    EXPECT_EQ(info["runningHwVideoDecode"].bool_or(!decode), decode);
    EXPECT_EQ(info["mode"].text_or(""), "auto");  // a change takes effect at the next start
    ASSERT_EQ(info["adapters"].as_array()->size(), 1u);
    const Json& adapter = info["adapters"].as_array()->front();
    EXPECT_THAT(adapter["name"].text_or(""), HasSubstr("GeForce"));
    EXPECT_EQ(adapter["vram"], Json(8192));
    EXPECT_EQ(adapter["outputs"], Json(1));
  }
}

TEST(WindowEvents, KeepTheMultiviewsPlaceOnlyAsAWindow) {
  AppSettings settings;
  settings.multiview.mode = "monitor";
  remember_multiview_place(settings, "multiview", {10, 20, 640, 360});
  EXPECT_EQ(settings.multiview.win_w, 0u);

  settings.multiview2.mode = "window";
  remember_multiview_place(settings, "multiview2", {-9999, -9999, 640, 360});
  // This place changes nothing: x stays at -9999 and the width at 640, both from the call before.
  remember_multiview_place(settings, "multiview2", {-10000, 5, 319, 600});
  EXPECT_EQ(settings.multiview2.win_x, -9999);
  EXPECT_EQ(settings.multiview2.win_w, 640u);
}

TEST(Logger, WritesTheFileTheRingAndTheConsole) {
  TemporaryFolder folder;
  setenv("ZUNO_DATA_DIR", folder.path().c_str(), 1);
  std::string event;
  set_event_sink(
      [&](std::string window, std::string name, std::string json) { event = window + " " + name + " " + json; });
  install_logger();
  log_info("library", "dropped");
  log_warn("library", "kept");
  for (int n = 0; n < 300; ++n) log_info("zuno::worker", "line {}", n);
  // The sink writes into a local variable, so it must be gone before the test returns.
  set_event_sink({});
  set_log_sink({});

  const auto ring = recent_logs();
  ASSERT_EQ(ring.size(), 300u);
  EXPECT_EQ(ring.front().msg, "line 0");
  EXPECT_EQ(event, "main log {\"time\":\"" + ring.back().time + "\",\"level\":\"INFO\",\"msg\":\"line 299\"}");

  const std::string& time = ring.front().time;  // "2024-03-05 14:07:09.042"
  const std::string day = time.substr(0, 4) + time.substr(5, 2) + time.substr(8, 2);
  std::ifstream file(folder / ("logs/zuno-" + day + ".log"));
  std::string first, second;
  std::getline(file, first);
  std::getline(file, second);
  EXPECT_THAT(first, testing::EndsWith(" [WARN] kept"));
  EXPECT_EQ(second, time + " [INFO] line 0");
}

TEST(Logger, HoldsUpNobodyWhileTheDiskStandsStill) {
  TemporaryFolder folder;
  setenv("ZUNO_DATA_DIR", folder.path().c_str(), 1);
  const std::string time = local_time(), day = time.substr(0, 4) + time.substr(5, 2) + time.substr(8, 2);
  std::filesystem::create_directory(folder / "logs");
  ASSERT_EQ(mkfifo((folder / ("logs/zuno-" + day + ".log")).c_str(), 0600), 0);  // to be opened only once somebody reads it
  install_logger();
  const auto begin = std::chrono::steady_clock::now();
  // Opening a FIFO for writing blocks until a reader comes, and here none does. The calls can
  // return in time only if they do not wait for the file.
  for (int n = 0; n < 100; ++n) log_info("zuno::worker", "line {}", n);
  EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(2));
  set_log_sink({});
}

}  // namespace
}  // namespace zuno
