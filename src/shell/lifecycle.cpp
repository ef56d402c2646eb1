#include "shell/lifecycle.h"

#include <fmt/ranges.h>
#include <unistd.h>

#include <chrono>
#include <thread>

#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "platform/desktop.h"
#include "platform/process.h"
#include "platform/web_window.h"
#include "shell/start_guard.h"
#include "state/exit_steps.h"
#include "state/running.h"
#include "state/running_flag.h"
#include "state/save_queue.h"

namespace zuno {

using Clock = std::chrono::steady_clock;

namespace {

Result<> exit_on_thread(App& app, const char* name) {
  auto thread = TRY(start_thread(name, [&app] { exit_app(app, 0); }));
  thread.detach();
  return {};
}

}  // namespace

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
  remove_running_flag();
  const auto took = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start);
  log_info("zuno", "{}", trf("Stopped in {} ms", "Đã dừng sau {} ms", took.count()));
  end_desktop(code);
  // The process ends under this thread; a UI thread that hangs must not keep it alive.
  std::this_thread::sleep_for(std::chrono::seconds(5));
  _exit(code);
}

Result<> quit_app(App& app) { return exit_on_thread(app, "zuno-quit"); }

Result<> restart_app(App& app) {
  if (const std::vector<std::string> running = what_runs(); !running.empty()) {
    return fail(trf("End this before restarting: {}", "Hãy kết thúc trước khi khởi động lại: {}", fmt::join(running, ", ")));
  }
  TRY(start_program(program_path(), {"--wait-pid", std::to_string(getpid())}));
  log_info("zuno", "{}", tr("Restarting Zuno", "Khởi động lại Zuno"));
  return exit_on_thread(app, "zuno-restart");
}

}  // namespace zuno
