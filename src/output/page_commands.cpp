#include "output/page_commands.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "engine/requests.h"
#include "engine/video_reports.h"
#include "output/arrange.h"
#include "output/curtain.h"
#include "output/overlays.h"
#include "output/page_drawn.h"
#include "output/program.h"
#include "output/web_pages.h"
#include "platform/web_window.h"
#include "platform/window_tools.h"
#include "state/app.h"

namespace zuno {

// The channel one of whose windows called; null for any other window.
static ChannelPtr calling_channel(App& app, std::string_view kind, const CommandArgs& args) {
  for (const ChannelPtr& channel : list_all_channels(app)) {
    if (window_label(kind, *channel) == args.sender()) return channel;
  }
  return nullptr;
}

// A film goes on where it would be by now, not where it was last sent to, when its page had to be loaded again.
static void go_on_with_film(OutputChannel& channel) {
  if (!channel.app.engine) return;
  const EngineSnapshotPtr state = channel.app.engine->latest();
  const auto screen = std::ranges::find(state->channels, channel.window_number, &ChannelSnapshot::window);
  if (screen == state->channels.end() || !screen->program) return;
  const auto* film = std::get_if<RenderVideo>(&screen->program->own_render());
  if (!film || screen->program->info.video.value_or(VideoFlags{}).ended) return;
  const auto report = find_video_report(window_label("program", channel), film->path);
  if (!report || report->run != fmt::format("{}/{}", film->restart, film->seek)) return;
  channel.app.engine->send(request::VideoControl{VideoSeek{report->position_now()}, channel.window_number, true});
}

static void program_page_loaded(OutputChannel& channel) {
  go_on_with_film(channel);
  resend_program_state(channel);
}

// Lets the operator type and click in the web page that is in Preview, or gives the keyboard back to the console.
static Result<CommandAnswer> web_interact(App& app, const CommandArgs& args) {
  const auto ch = TRY(args.get<uint64_t>("ch"));
  const auto on = TRY(args.get<bool>("on"));
  const ChannelPtr channel = get_channel(app, ch);
  if (!channel) return Json();
  if (on && load_preview_page(*channel)) wait_until_arranged();  // a window out of sight takes no keyboard
  channel->state.lock()->web.preview().typed_into = on;
  run_on_ui([label = web_window_label(*channel, true), on] {
    const WindowId window = native_window(label);
    if (window == 0) return;
    set_web_window_focusable(label, on);
    // The page may have left Preview by itself: a minimised console must not come up over whatever is there.
    const WindowId next = on ? window : native_window("main");
    if (on || is_window_shown(next)) bring_to_front(next);
  });
  return Json();
}

// A page on air cannot open a camera, or has it again.
static Result<CommandAnswer> camera_problem(App& app, const CommandArgs& args) {
  const auto name = TRY(args.get<std::string>("name"));
  const auto problem = TRY(args.get<std::optional<std::string>>("problem"));
  if (!calling_channel(app, "program", args) && !calling_channel(app, "overlay", args)) return Json();
  if (problem) {
    log_error("zuno::output", "{}", trf("Camera {} cannot be opened, trying again: {}",
                                        "Không mở được camera {}, đang thử lại: {}", name, *problem));
  } else {
    log_info("zuno::output", "{}", trf("Camera {} is there again", "Camera {} đã có lại", name));
  }
  return Json();
}

void add_output_page_commands(App& app) {
  auto add = [&app](std::string name, std::string_view kind, void (*body)(OutputChannel&)) {
    app.commands.add(std::move(name), Route::Worker, [&app, kind, body](const CommandArgs& args) -> Result<CommandAnswer> {
      if (ChannelPtr channel = calling_channel(app, kind, args)) body(*channel);
      return Json();
    });
  };
  add("program_ready", "program", program_page_loaded);
  add("overlay_ready", "overlay", push_overlays);
  add("curtain_ready", "curtain", resend_curtain);

  command_adder(app)("web_interact", web_interact);
  command_adder(app)("camera_problem", camera_problem);

  auto add_shown = [&app](std::string name, std::string_view kind, void (*body)(OutputChannel&, uint64_t)) {
    app.commands.add(std::move(name), Route::Worker, [&app, kind, body](const CommandArgs& args) -> Result<CommandAnswer> {
      auto id = TRY(args.get<uint64_t>("id"));
      ChannelPtr channel = calling_channel(app, kind, args);
      if (!channel) return Json();
      body(*channel, id);
      show_page_after_crash(window_label(kind, *channel));
      return Json();
    });
  };
  add_shown("program_shown", "program", program_page_shown);
  add_shown("curtain_shown", "curtain", curtain_page_shown);
}

}  // namespace zuno
