#include <fmt/format.h>
#include <malloc.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <filesystem>

#include "audio/program_sound.h"
#include "base/log.h"
#include "base/text.h"
#include "platform/crash_report.h"
#include "platform/desktop.h"
#include "platform/process.h"
#include "shell/arguments.h"
#include "shell/gpu.h"
#include "shell/instance_lock.h"
#include "shell/lifecycle.h"
#include "shell/logger.h"
#include "shell/setup.h"
#include "shell/stack_dump.h"
#include "shell/start_guard.h"
#include "shell/update_install.h"
#include "shell/updater.h"
#include "state/data_dir.h"
#include "state/program_state.h"
#include "state/running_flag.h"
#include "state/startup.h"

using namespace zuno;

namespace {

// The exit of a restarted program may take as long as its recordings need to be finished; one that the operator has
// just closed is gone in a moment.
constexpr auto predecessor_limit = std::chrono::seconds(90);
constexpr auto short_wait = std::chrono::seconds(2);

// The program tests itself on a show of its own, never on the operator's.
void keep_off_operators_data(const Arguments& arguments) {
  if (!is_self_test(arguments) || getenv("ZUNO_DATA_DIR")) return;
  std::string folder = std::filesystem::temp_directory_path() / "zuno-selftest-XXXXXX";
  if (mkdtemp(folder.data())) setenv("ZUNO_DATA_DIR", folder.c_str(), 1);
}

[[noreturn]] void end_process(int code) {
  end_start_guard();
  fflush(nullptr);
  _exit(code);  // detached threads still run: no destructors under their feet
}

[[noreturn]] void refuse_to_start(const Arguments& arguments, const std::string& why) {
  log_error("zuno", "{}", why);
  // Its console tells the operator.
  if (option_value(arguments, "--updated-from") && hand_back_to_previous_version(why)) end_process(1);
  fmt::print(stderr, "Zuno: {}\n", why);
  show_start_failure(why);
  end_process(1);
}

DesktopOptions desktop_options(const AppSettings& settings) {
  const char* fake_camera = getenv("ZUNO_FAKE_CAM");
  set_browser_arguments(make_browser_arguments(settings, fake_camera && std::string_view(fake_camera) == "1"));
  log_info("zuno", "{}",
           trf("GPU: mode {}, hardware video decoding {}", "GPU: chế độ {}, giải mã video phần cứng {}",
               settings.gpu_mode, settings.hw_video_decode ? "on" : "off"));
  // The drivers go by this where there are several adapters; the browser engine's own switches it may not know.
  if (settings.gpu_mode == "high") setenv("DRI_PRIME", "1", 0);
  DesktopOptions options;
  options.browser_data = webview_data_dir();
  options.browser_arguments = browser_arguments();
  // Without a graphics processor OpenGL is drawn by the processor too, which costs far more than not using it.
  options.software_drawing = settings.gpu_mode == "software" || (settings.gpu_mode != "high" && !has_render_device());
  return options;
}

}  // namespace

int main(int count, char** words) {
  // The C library keeps freed pictures in a heap for each of many threads: two need far less. Before any thread starts.
  // No malloc_trim besides: pictures on air came late by it.
  mallopt(M_ARENA_MAX, 2);
  // Pictures stay outside the heaps, small ones (640x360) too, and go back whole: among lasting small things their places
  // were lost for hours. By itself the library would raise this limit with the first picture that is freed.
  mallopt(M_MMAP_THRESHOLD, 512 << 10);
  mallopt(M_TRIM_THRESHOLD, 1 << 20);
  // The same for the pages' processes: on a busy machine that of a video call grew by 4 MB a minute.
  setenv("MALLOC_ARENA_MAX", "2", 0);
  const Arguments arguments(words, words + count);
  if (is_stack_dump(arguments)) {
    run_stack_dump(arguments);
    end_process(0);
  }
  program_path();
  guard_first_start(arguments);
  keep_off_operators_data(arguments);
  install_logger();
  report_crashes(data_subdir("logs"));
  report_panics();

  const auto old_process = predecessor(arguments);
  if (old_process) wait_for_process(int(*old_process), std::chrono::seconds(20));
  if (auto locked = lock_data_directory(data_dir(), old_process ? predecessor_limit : short_wait); !locked) {
    refuse_to_start(arguments, locked.error().full());
  }

  App& app = *new App;  // threads use it until the process is gone
  const AppSettings settings = load_settings();
  log_info("zuno", "{}",
           tr("===== Zuno " ZUNO_VERSION " starting =====", "===== Zuno " ZUNO_VERSION " khởi động ====="));
  if (auto version = option_value(arguments, "--updated-from")) {
    log_info("zuno::updater", "{}",
             trf("Updated from {} to {}", "Đã cập nhật từ {} lên {}", *version, std::string_view(ZUNO_VERSION)));
  }
  const DesktopOptions desktop = desktop_options(settings);
  const bool ended_abnormally = raise_running_flag();
  // What was on air until an orderly end is nothing to bring back, even if this run ends while it starts.
  if (!ended_abnormally) forget_program_state();
  // The previous version is kept until a console was open: this one crashed while it started, and its guard, too, was
  // gone (the power failed).
  if (ended_abnormally && !option_value(arguments, "--updated-from") && !option_value(arguments, "--update-failed") &&
      has_previous_program() && hand_back_to_previous_version("")) {
    end_process(1);
  }
  ShowFile show = restore_show();
  if (ended_abnormally) *app.shared->recovery.lock() = recovery_offer(show);
  *app.shared->show.lock() = std::move(show);
  *app.shared->settings.lock() = settings;

  start_program_sound();
  auto ended = run_desktop(desktop, [&] { return set_up(app, arguments); });
  if (!ended) {
    if (!ended_abnormally) remove_running_flag();  // else the next start still has to tell what was on air
    refuse_to_start(arguments, trf("Start-up failed: {}", "Khởi động thất bại: {}", ended.error().full()));
  }
  stop_page_sound();
  end_process(*ended);
}
