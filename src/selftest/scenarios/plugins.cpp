// VST3 plug-ins, tried with one whose first parameter is its gain.

#include <cstdlib>
#include <thread>

#include "audio/audio_mixer.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

using namespace std::chrono_literals;

namespace {

// Both the size asked of the screen grab and the exact size the editor window must turn out to
// have.
constexpr Size editor_size{400, 200};

WindowId find_editor() { return find_window({.classes = {"ZunoVstEditor"}, .title_part = "gain - zuno"}); }

void photograph_editor(Step& step, const Rect& area) {
  // A failed grab only costs the picture; the checks on the editor do not depend on it.
  if (auto image = grab_screen_rect(area, editor_size.w, editor_size.h)) keep_picture(step, "editor.jpg", Picture(std::move(*image)));
}

}  // namespace

// Changes one thing at a time on the Master chain and listens after each: plug-in loaded, gain
// lowered, bypassed, editor opened and closed, chain emptied. A chain that never loads ends the
// scenario early, after the failed check is on record.
static Result<> plugin_on_master(Step& step) {
  const char* path = std::getenv("ZUNO_VST_TEST");
  if (!path) return fail("set ZUNO_VST_TEST");
  AudioMixer& mixer = *step.app.audio;
  // The lock is a temporary that ends with its own statement, so apply() runs with the settings
  // already released.
  const auto set_chain = [&](const std::vector<VstSlot>& slots) {
    step.app.shared->settings.lock()->audio_master_fx.vst = slots;
    mixer.apply();
  };
  const auto loaded = [&] {
    // No chain at all counts as zero plug-ins, the same as an empty chain, so both waits can
    // simply compare numbers.
    const auto chain = mixer.plugins(master_owner);
    return chain ? chain->loaded().size() : 0;
  };
  const auto hear = [&] {
    // A constant level of 10,000 makes the gain readable from any one sample: gain 1 leaves 10,000
    // and gain 0.25 gives 2,500.
    std::vector<int16_t> block(1'920, 10'000);
    mixer.process_master(block);
    return int{block[500]};
  };

  VstSlot slot;
  slot.path = path;
  slot.name = "Gain";
  const auto start = std::chrono::steady_clock::now();
  set_chain({slot});
  const bool is_there = wait_until([&] { return loaded() == 1; }, 10s);
  const auto chain = mixer.plugins(master_owner);
  // chain is used only when is_there holds, because loaded() also gives 0 when there is no chain
  // to point to.
  step.check(is_there, "nap plugin tren Master: {} sau {:.1f} s",
             shown(is_there ? std::vector{chain->slots()[0].name} : std::vector<std::string>()),
             std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
  if (!is_there) return {};

  const int whole = hear();
  TRY(chain->ask(0, {.task = PluginTask::SetParameter, .parameter = {.id = 0, .value = 0.25}}));
  int quarter = 0;
  // The predicate stores each reading, so after a timeout quarter still holds the last value heard
  // for the message. A change need not show in the very next block, hence the polling.
  wait_until([&] { return std::abs((quarter = hear()) - 2'500) <= 2; }, 5s);
  const auto set_bypass = [&](bool on) {
    step.app.shared->settings.lock()->audio_master_fx.vst.at(0).bypass = on;
    mixer.apply();
  };
  // Bypass is tried while the gain stands at 0.25; at gain 1 a plug-in that ignored it would sound
  // just the same. Bypassed sound must be exactly 10,000, while processed sound may be off by 2.
  set_bypass(true);
  wait_until([&] { return hear() == 10'000; }, 5s);
  const int untouched = hear();
  set_bypass(false);
  step.check(std::abs(whole - 10'000) <= 2 && std::abs(quarter - 2'500) <= 2 && untouched == 10'000,
             "Master qua plugin: gain 1 -> {}, gain 0.25 -> {}, bo qua -> {}", whole, quarter, untouched);

  std::vector<std::tuple<std::string, uint32_t, double>> parameters;
  for (const PluginParameter& one : TRY(chain->ask(0, {.task = PluginTask::ListParameters})).parameters) {
    parameters.emplace_back(one.title, one.id, one.value);
  }
  step.note("tham so: {}", shown(parameters));

  const auto opened = command(step, "vst_edit", {{"owner", master_owner}, {"index", 0}});
  wait_until([] { return is_window_shown(find_editor()); }, 10s);
  // Stays empty when the window never appeared; then no picture is taken and the check below
  // fails.
  const std::optional<Rect> area = get_window_rect(find_editor());
  if (area) photograph_editor(step, *area);
  TRY(chain->ask(0, {.task = PluginTask::CloseEditors}));
  const bool gone = wait_until([] { return find_editor() == 0; }, 10s);
  step.check(opened && area && area->w == editor_size.w && area->h == editor_size.h && gone,
             "giao dien plugin: loi {}, cua so {}, dong -> mat {}",
             shown(opened ? std::nullopt : std::optional(opened.error().text)),
             shown(area ? std::optional(std::tuple(area->w, area->h)) : std::nullopt), gone);

  in_console("(async()=>{mixState=await invoke('mixer_get');openMasterFx();})()");
  wait_for_console("dlgFx.open");
  step.note("hop thoai: {}", photograph_console(step, "dialog.jpg"));
  in_console("dlgFx.close('cancel')");
  wait_for_console("!dlgFx.open");
  std::this_thread::sleep_for(1'500ms);  // what Cancel puts back

  // Comes after the pause so that nothing the closed dialog restores can bring the plug-in back
  // into the emptied chain.
  set_chain({});
  const bool removed = wait_until([&] { return loaded() == 0; }, 5s);
  const int after = hear();
  step.check(removed && after == 10'000, "go plugin: con {} plugin, Master -> {}", loaded(), after);
  return {};
}

Scenarios plugins_scenarios() {
  static constexpr Scenario all[] = {
      {"vst", "Plugin VST3", plugin_on_master},
  };
  return all;
}

}  // namespace zuno::scenario
