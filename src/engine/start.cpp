/*
 * Wires the engine together: callers post requests through App::engine, the loop on its own thread
 * receives them, and both sides share one board. App::engine is set before anything else starts,
 * because the clock thread, the command and the exit step all use it without asking whether it is
 * there.
 */
#include "engine/start.h"

#include <thread>

#include "base/thread.h"
#include "engine/engine_loop.h"
#include "engine/sessions/factory.h"
#include "engine/video_clock.h"
#include "engine/video_stats.h"
#include "state/app.h"
#include "state/exit_steps.h"

namespace zuno {

using namespace std::chrono_literals;

static void video_clock_loop(App& app, const EngineServices& services) {
  while (!app.exiting) {
    guarded("video clock", [&] { send_video_times(*app.engine, services); });
    std::this_thread::sleep_for(250ms);
  }
}

Result<> start_engine(App& app, EngineServices given, const std::vector<std::shared_ptr<OutputChannel>>& outputs) {
  auto services = std::make_shared<const EngineServices>(std::move(given));
  auto board = std::make_shared<EngineBoard>();
  auto [requests, inbox] = make_channel<PostedRequest>();
  app.engine = std::make_shared<EngineHandle>(std::move(requests), board);
  // The loop itself gets this function. A strong pointer in it would let the loop keep alive the
  // very handle that holds its sender.
  auto wake = [engine = std::weak_ptr(app.engine)] {
    if (auto handle = engine.lock()) handle->poll();
  };
  EngineLoop::Links links{app.shared, services, board, wake, make_session_factory};
  // The only receiver goes with the thread, so that senders learn at once when it has ended.
  auto body = [links, outputs, inbox = std::move(inbox)]() mutable {
    EngineLoop loop(links, std::move(inbox));
    for (const auto& output : outputs) loop.add_channel(output);
    loop.run();
  };
  // If the thread cannot start, the error returns here, before the clock, the command and the exit
  // step exist.
  TRY(start_thread("zuno-engine", std::move(body))).detach();
  start_detached("zuno-video-clock", [&app, services] { video_clock_loop(app, *services); });
  add_video_stats_command(app, services);
  at_exit(ExitStage::Engine, "zuno-stop-engine", 10s, [&app] { app.engine->stop(); });
  return {};
}

}  // namespace zuno
