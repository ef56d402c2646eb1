/*
 * Runs the functions bound to a key and stores the show's shortcuts and scripts. A key press
 * copies its shortcuts out of the show, then runs them in the caller's thread, except camera
 * functions, which go to a queue for their camera. A failure ends in the log and does not keep the
 * next shortcut from running. When the script list is replaced, calls that name a renamed script
 * are changed first, under the same lock.
 */
#include "control/shortcuts.h"

#include <algorithm>

#include "base/log.h"
#include "base/ordered_tasks.h"
#include "base/strings.h"
#include "base/worker_pool.h"
#include "control/ptz_cameras.h"
#include "model/new_names.h"
#include "model/ptz_inputs.h"
#include "state/function_calls.h"

namespace zuno {
namespace {

void run_shortcut(App& app, const Shortcut& shortcut) {
  if (auto done = app.functions.run(trimmed(shortcut.function), shortcut.input, shortcut.value); !done) {
    log_error("zuno::shortcuts", "Shortcut {} ({}): {}", shortcut.key, shortcut.function, done.error().full());
  }
}

// Scripts have no id: the console gives one another name at its place in the list.
NewNames new_script_names(const std::vector<Script>& before, const std::vector<Script>& now) {
  NewNames names;
  // Places can only be compared while the count is the same; after an addition or a removal
  // nothing counts as renamed. {Intro, Outro} turned into {Start, Outro} gives one pair, "intro"
  // to "Start".
  for (size_t i = 0; before.size() == now.size() && i < now.size(); ++i) {
    // A name that is still somewhere in the list was only moved, so calls to it stay as they are.
    if (std::ranges::find(now, before[i].name, &Script::name) != now.end()) continue;
    names.emplace_back(lower_ascii(trimmed(before[i].name)), now[i].name);
  }
  return names;
}

bool is_about_scripts(std::string_view function) { return lower_ascii(trimmed(function)).starts_with("script"); }

}  // namespace

void run_shortcuts_for_key(App& app, std::string_view key) {
  // A key for a camera that is dead must not hold up the one that cuts.
  static auto& cameras = *new OrderedTasks(run_blocking);
  std::vector<Shortcut> bound;
  {
    // Copied so that the show is not locked while the functions run, which can take long.
    auto show = app.shared->show.lock();
    std::ranges::copy_if(show->shortcuts, std::back_inserter(bound),
                         [&](const Shortcut& each) { return each.key == key; });
  }
  for (const Shortcut& each : bound) {
    if (is_ptz_function(each.function)) {
      // The queue goes by id, so shortcuts that name one camera by id and by name still keep their
      // order. An unknown camera is run as well, so that its failure gets logged.
      const auto camera = find_ptz_camera(app, each.input);
      // Captures the shortcut by value, because the task can outlive `bound`.
      cameras.run(camera ? camera->id : "", [&app, each] { run_shortcut(app, each); });
    } else {
      run_shortcut(app, each);
    }
  }
}

void set_shortcuts(App& app, std::vector<Shortcut> shortcuts) {
  std::erase_if(shortcuts, [](const Shortcut& each) { return is_blank(each.key) || is_blank(each.function); });
  app.shared->show.lock()->shortcuts = std::move(shortcuts);
  app.shared->autosave_and_emit_show();
}

void set_scripts(App& app, std::vector<Script> scripts) {
  constexpr size_t most = 200;
  std::erase_if(scripts, [](const Script& each) { return is_blank(each.name); });
  // Cut after the blank ones are gone, so they use up none of the 200 places.
  if (scripts.size() > most) scripts.resize(most);
  {
    auto show = app.shared->show.lock();
    // Needs the old list, so it comes before the move. The name is looked for in a call's value.
    follow_new_names(*show, new_script_names(show->scripts, scripts), is_about_scripts, NamedAs::Value);
    show->scripts = std::move(scripts);
  }
  app.shared->autosave_and_emit_show();
}

void add_shortcut_commands(App& app) {
  const auto add = command_adder(app);
  add("shortcut_run", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    const auto key = TRY(args.get<std::string>("key"));
    // Reports success even when a bound function fails, since that is only logged.
    return call_functions(args, [&app, key]() -> Result<> {
      run_shortcuts_for_key(app, key);
      return {};
    });
  });
  add("shortcuts_set", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    set_shortcuts(app, TRY(args.get<std::vector<Shortcut>>("shortcuts")));
    return Json();
  });
  add("scripts_set", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    set_scripts(app, TRY(args.get<std::vector<Script>>("scripts")));
    return Json();
  });
}

}  // namespace zuno
