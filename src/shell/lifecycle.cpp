/*
 * Ends or restarts the program with the last changes on disk. Quitting and restarting first wait
 * for pending saves and then run exit_app on a detached thread, so that the caller gets its
 * answer. exit_app stops what runs, saves, and tells the desktop to end.
 */
#include "shell/lifecycle.h"

#include <fmt/ranges.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "platform/desktop.h"
#include "platform/process.h"
#include "platform/web_window.h"
#include "shell/instance_lock.h"
#include "shell/start_guard.h"
#include "state/data_dir.h"
#include "state/events.h"
#include "state/exit_steps.h"
#include "state/running.h"
#include "state/running_flag.h"
#include "state/save_queue.h"

namespace zuno {

using Clock = std::chrono::steady_clock;

// Where nothing can be kept, a wait would be in vain and would block every exit, so that counts as
// saved.
static bool are_changes_saved() { return !is_anything_kept() || wait_until_saved(std::chrono::seconds(10)); }

void exit_app(App& app, int code) {
  if (app.exiting.exchange(true) && code == 0) return;
  end_start_guard();
  const auto start = Clock::now();
  log_info("zuno", "{}", tr("Exiting application", "Thoát ứng dụng"));
  hide_web_window("main");
  run_exit_steps();
  // Where the multiview windows stand is kept in memory until something else is saved.
  app.shared->save_settings();
  wait_until_saved(std::chrono::seconds(30));  // a show with photos on a slow disk
  // Only after the saving: a run that dies before this line leaves the flag, and the next start
  // takes it for an abnormal end.
  remove_running_flag();
  const auto took = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start);
  log_info("zuno", "{}", trf("Stopped in {} ms", "Đã dừng sau {} ms", took.count()));
  end_desktop(code);
  // The process ends under this thread; a UI thread that hangs must not keep it alive.
  std::this_thread::sleep_for(std::chrono::seconds(5));
  _exit(code);
}

Result<> quit_app(App& app, bool without_changes) {
  auto thread = TRY(start_thread("zuno-quit", [&app, without_changes] {
    // Returning here leaves `exiting` unset, so Zuno runs on and the operator can quit again.
    if (!without_changes && !are_changes_saved()) return emit_event("main", "changes-unsaved", Json(data_dir().string()).dump());
    exit_app(app, 0);
  }));
  thread.detach();
  return {};
}

Result<> restart_app(App& app) {
  if (const std::vector<std::string> running = what_runs(); !running.empty()) {
    return fail(trf("End this before restarting: {}", "Hãy kết thúc trước khi khởi động lại: {}", fmt::join(running, ", ")));
  }
  if (!are_changes_saved()) {
    return fail(trf("The last changes cannot be saved. Is there room on the disk of {}?",
                    "Không lưu được các thay đổi cuối. Ổ đĩa của {} còn chỗ không?", data_dir().string()));
  }
  static std::atomic<bool> begun{false};
  // A second request answers success without starting a second program.
  if (app.exiting || begun.exchange(true)) return {};
  // The new program is told which process to wait for, as this one still holds the data directory.
  if (auto started = start_program(program_path(), {"--wait-pid", std::to_string(getpid())}); !started) {
    // Given back, so that a later request can try again.
    begun = false;
    return std::unexpected(started.error());
  }
  log_info("zuno", "{}", tr("Restarting Zuno", "Khởi động lại Zuno"));
  auto thread = TRY(start_thread("zuno-restart", [&app] { exit_app(app, 0); }));
  thread.detach();
  return {};
}

}  // namespace zuno
