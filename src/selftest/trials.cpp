/*
 * Starts experiments named by switches on the command line, each on a detached thread, so
 * `start_trials` returns at once. Two of them drive the console by script, one crashes the program
 * on purpose, and one runs video encoders side by side. Results appear in the log or in the
 * behaviour of the program, not in a report.
 */
#include "selftest/trials.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <cstdlib>
#include <thread>

#include "base/json.h"
#include "base/log.h"
#include "base/thread.h"
#include "platform/desktop.h"
#include "platform/video_encoder.h"
#include "platform/web_window.h"
#include "selftest/eyes.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;

// The outcome of the wait is not looked at: after 60 s the script is run even if the console has
// not reported ready.
void run_console_script(const std::string& script) {
  wait_for_console("typeof S === 'object' && S.ready", 60s);
  log_info("zuno::selftest", "EVAL-JS: {}", script);
  run_script("main", script);
}

void change_graphics(const std::string& mode, const std::string& browser_arguments) {
  std::this_thread::sleep_for(4s);
  log_info("zuno::selftest", "EVAL-GPU: dang chay voi: {}; doi sang {} roi khoi dong lai", browser_arguments, mode);
  if (mode == "show") {
    run_script("main", "openSettings()");
    return;
  }
  const Json settings = Json::Object{{"mode", mode}, {"hwVideoDecode", true}};
  // The restart is chained to the promise of `set_gpu`, so it is asked for only once that call has
  // succeeded. The doubled braces are how the format string yields a plain {}.
  run_script("main", fmt::format("invoke('set_gpu', {}).then(() => invoke('restart_app', {{}}))", settings.dump()));
}

void crash() {
  std::this_thread::sleep_for(8s);
  static volatile uintptr_t nowhere = 0x10;  // the compiler must not see it coming
  *reinterpret_cast<volatile int*>(nowhere) = 1;
}

template <class Number>
Number number_from(const char* variable, Number otherwise) {
  const char* text = std::getenv(variable);
  if (!text) return otherwise;
  std::string_view digits = text;
  // from_chars takes no leading plus, so one is removed. "+8" gives 8; "8x", an empty text, a
  // number too large for the type, or "-1" for an unsigned type give `otherwise`.
  if (digits.starts_with('+')) digits.remove_prefix(1);
  Number number{};
  const auto [end, problem] = std::from_chars(digits.data(), digits.data() + digits.size(), number);
  return problem == std::errc() && end == digits.data() + digits.size() ? number : otherwise;
}

size_t encode_some(uint32_t worker, bool hevc) {
  // Each worker has its own size: 640x360, 960x540, 1280x720 and so on. The grey picture holds one
  // and a half bytes per pixel, 345600 for the first worker. An encoder that does not open gives 0
  // packets.
  const uint32_t width = 640 + 320 * worker, height = 360 + 180 * worker;
  auto encoder = open_video_encoder({.width = width, .height = height, .fps = 30, .kbps = 1500, .keyframe_secs = 1, .hevc = hevc});
  if (!encoder) return 0;
  const std::vector<uint8_t> picture(size_t{width} * height * 3 / 2, 100);
  size_t packets = 0;
  for (int64_t i = 0; i < 45; ++i) {
    if (auto made = (*encoder)->encode(picture, i * 333'333)) packets += made->size();
  }
  return packets;
}

void race_encoders() {
  std::this_thread::sleep_for(3s);
  const char* kind = std::getenv("ZUNO_RACE_HEVC");
  const bool hevc = kind && std::string_view(kind) == "1";
  const auto workers = number_from<uint32_t>("ZUNO_RACE_THREADS", 2);
  const auto rounds = number_from<uint64_t>("ZUNO_RACE_ROUNDS", 30);
  for (uint64_t round = 0; round < rounds; ++round) {
    // Sized before a thread starts and not changed afterwards: each worker writes only its own
    // element, and the values are read after the joins, so no lock is needed. A worker whose
    // thread did not start stays at 0.
    std::vector<size_t> packets(workers);
    std::vector<std::thread> running;
    for (uint32_t i = 0; i < workers; ++i) {
      auto started = start_thread("zuno-race", [&packets, i, hevc] { packets[i] = encode_some(i, hevc); });
      if (started) running.push_back(std::move(*started));
    }
    for (std::thread& thread : running) thread.join();
    log_info("zuno::crash", "ENC RACE round {}: packets {}", round, packets);
  }
  log_info("zuno::crash", "ENC RACE done ({} rounds, hevc {})", rounds, hevc);
  end_desktop(0);
}

}  // namespace

void start_trials(const std::vector<std::string>& arguments, const std::string& browser_arguments) {
  const auto has = [&](std::string_view option) { return std::ranges::find(arguments, option) != arguments.end(); };
  // Points into `arguments`, or is null when the option is missing or the last word. The threads
  // below therefore take copies, as they may outlive the vector.
  const auto value_of = [&](std::string_view option) -> const std::string* {
    const auto word = std::ranges::find(arguments, option);
    return word == arguments.end() || word + 1 == arguments.end() ? nullptr : &word[1];
  };
  if (const std::string* script = value_of("--eval-js")) {
    start_detached("zuno-selftest", [script = *script] { run_console_script(script); });
  }
  if (const std::string* mode = value_of("--eval-gpu")) {
    start_detached("zuno-selftest", [mode = *mode, browser_arguments] { change_graphics(mode, browser_arguments); });
  }
  if (has("--eval-crash")) start_detached("zuno-crash-test", crash);
  if (has("--eval-enc-race")) start_detached("zuno-selftest", race_encoders);
}

}  // namespace zuno
