// rooms: shell
// How long a page waits for the answer of a command: alone, while other commands keep the worker pool busy, and for
// a picture's worth of bytes. Beside it what the browser engine itself needs to run a script and hand back its value.
#include <algorithm>
#include <cstdio>
#include <thread>

#include "base/thread.h"
#include "platform/desktop.h"
#include "platform/web_window.h"
#include "shell/dispatch.h"
#include "support/own_display.h"
#include "temporary_folder.h"

using namespace zuno;
using Clock = std::chrono::steady_clock;

namespace {

// Works on a copy, which must not be empty, since the last index is the size less one.
void print(const char* what, std::vector<double> times) {
  std::ranges::sort(times);
  // Rounds down to a time that was really measured: of 1'000, 95 % is index 949.
  auto at = [&](double part) { return times[size_t(part * double(times.size() - 1))]; };
  std::printf("%-44s %5zu times   median %6.2f ms   95%% %6.2f ms   slowest %6.2f ms\n", what, times.size(), at(0.5),
              at(0.95), at(1));
}

// Times `count` calls one after the other, in the page.
std::vector<double> time_calls(const std::string& call, int count) {
  // The script only starts the loop and returns. The list is set to null first, so that the one
  // from the run before isn't taken for the new one, and it is filled in only when all calls are
  // done. The call's text may use the loop's n.
  run_script("bench", "window.times = null; (async () => { const all = []; for (let n = 0; n < " +
                          std::to_string(count) + "; ++n) { const start = performance.now(); await " + call +
                          "; all.push(performance.now() - start); } window.times = all; })()");
  std::optional<Json> times;
  while (!times || !times->is_array()) {
    // The page takes the times with its own clock, so this pause doesn't enter into them.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    times = evaluate_script("bench", "window.times");
  }
  std::vector<double> list;
  for (const Json& time : *times->as_array()) list.push_back(time.number_or(0));
  return list;
}

void measure() {
  // The page may still be loading, or not exist yet; invoke comes with its bridge script.
  while (evaluate_script("bench", "typeof invoke") != Json("function")) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  // Not printed: the first calls would show the warming up as well.
  time_calls("invoke('echo', {n})", 200);
  print("a call", time_calls("invoke('echo', {n})", 1000));
  print("a call that is preceded by an event", time_calls("invoke('tell')", 300));
  // Nobody waits for the answer, so the calls below run beside it.
  run_script("bench", "invoke('busy')");
  print("a call while a command runs for 10 s", time_calls("invoke('echo', {n})", 1000));
  print("100 kB answered", time_calls("invoke('picture')", 300));
  // Made once beforehand, so that only sending it is timed.
  run_script("bench", "window.large = new Uint8Array(1e6)");
  print("1 MB sent", time_calls("invoke('take', large)", 100));

  std::vector<double> scripts;
  for (int n = 0; n < 1000; ++n) {
    // Timed from this side, unlike the calls, and so includes the way into the page and back.
    const auto start = Clock::now();
    evaluate_script("bench", "1");
    scripts.push_back(std::chrono::duration<double, std::milli>(Clock::now() - start).count());
  }
  print("for comparison: a script's value", scripts);
}

}  // namespace

int main() {
  OwnDisplay display;
  TemporaryFolder folder;
  setenv("ZUNO_UI_DIR", folder.path().c_str(), 1);
  setenv("QTWEBENGINE_DISABLE_SANDBOX", "1", 1);
  std::filesystem::create_directories(folder / "shared");
  // Has to lie where the page's script tag looks for it, below the folder set as the UI's.
  std::filesystem::copy(ZUNO_SOURCE_DIR "/ui/shared/bridge.js", folder / "shared/bridge.js");
  if (FILE* page = std::fopen((folder / "bench.html").c_str(), "w")) {
    std::fputs("<!doctype html><script src='/shared/bridge.js'></script>", page);
    std::fclose(page);
  }

  // Never deleted, because the call handler keeps a reference to it until the process ends.
  App& app = *new App;
  app.commands.add("echo", Route::Worker,
                   [](const CommandArgs& args) -> Result<CommandAnswer> { return args.raw("n"); });
  app.commands.add("tell", Route::Worker, [](const CommandArgs&) -> Result<CommandAnswer> {
    // Sent before the command returns, so the event is on its way ahead of the answer.
    send_page_event("bench", "news", "1");
    return Json();
  });
  app.commands.add("busy", Route::Blocking, [](const CommandArgs&) -> Result<CommandAnswer> {
    // Spins instead of sleeping, so that it takes up a processor as well as its thread.
    for (const auto end = Clock::now() + std::chrono::seconds(10); Clock::now() < end;) {}
    return Json();
  });
  app.commands.add("picture", Route::Worker,
                   [](const CommandArgs&) -> Result<CommandAnswer> { return Bytes(100'000); });
  // Does nothing with the bytes, so that their transport is all that is timed.
  app.commands.add("take", Route::Worker, [](const CommandArgs&) -> Result<CommandAnswer> { return Json(); });
  set_page_call_handler([&app](PageCall call) { dispatch_command(app, std::move(call)); });
  auto ended = run_desktop({.browser_data = folder / "browser", .browser_arguments = {}, .software_drawing = true}, [] {
    // measure() waits for the page's answers, so it gets its own thread and leaves this one to the
    // desktop. It may start before the window is there, as it first waits for invoke.
    start_detached("bench", [] {
      measure();
      end_desktop(0);
    });
    WebWindowOptions window;
    window.label = "bench";
    window.page = "bench.html";
    return create_web_window(window);
  });
  // A desktop that fails to start gives 1; otherwise this is the 0 passed to end_desktop().
  return ended.value_or(1);
}
