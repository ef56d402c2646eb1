#include "audio/plugin_commands.h"

#include <atomic>

#include "audio/audio_mixer.h"
#include "audio/plugin_slots.h"
#include "platform/monitors.h"
#include "platform/web_window.h"

namespace zuno {

namespace {

// Where the operator works: a window that the system placed might open before the audience.
Rect console_monitor() {
  const std::vector<MonitorInfo> monitors = list_monitors();
  const Rect console = web_window_rect("main").value_or(Rect());
  const int32_t x = console.x + console.w / 2, y = console.y + console.h / 2;
  for (const MonitorInfo& monitor : monitors) {
    const Rect& area = monitor.rect;
    if (x >= area.x && y >= area.y && x < area.x + area.w && y < area.y + area.h) {
      return area;
    }
  }
  return console;
}

Result<CommandAnswer> vst_installed(App&, const CommandArgs&) {
  Json::Array plugins;
  for (const InstalledPlugin& one : installed_plugins()) plugins.push_back(Json::Object{{"name", one.name}, {"path", one.path}});
  return Json(std::move(plugins));
}

// One for each slot; of a plug-in that is not there, or does not answer, what was last known.
Result<CommandAnswer> vst_states(App& app, const CommandArgs& args) {
  const auto owner = TRY(args.get<std::string>("owner"));
  Json::Array states;
  if (const auto plugins = app.audio->plugins(owner)) {
    plugins->read_settings();
    for (const PluginSlot& slot : plugins->slots()) {
      states.push_back(Json::Object{{"id", slot.id}, {"name", slot.name}, {"state", *slot.state}});
    }
  }
  return Json(std::move(states));
}

Result<CommandAnswer> vst_edit(App& app, const CommandArgs& args) {
  const auto owner = TRY(args.get<std::string>("owner"));
  const auto index = TRY(args.get<uint32_t>("index"));
  const auto plugins = app.audio->plugins(owner);
  if (!plugins) return fail("no such plugin");
  const Rect screen = console_monitor();
  static std::atomic<int32_t> opened{0};
  const int32_t step = 40 * (opened++ % 8 + 1);  // none hides another's title, whosever it is
  TRY(plugins->ask(index, {.task = PluginTask::OpenEditor, .x = screen.x + step, .y = screen.y + step}));
  return Json();
}

}  // namespace

void add_plugin_commands(App& app) {
  const auto add = command_adder(app);
  add("vst_installed", vst_installed, Route::Blocking);
  add("vst_states", vst_states, Route::Blocking);
  add("vst_edit", vst_edit, Route::Blocking);
}

}  // namespace zuno
