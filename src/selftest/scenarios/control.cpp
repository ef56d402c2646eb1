// Keys, triggers and scripts run the show by themselves.

#include "commands/inputs.h"
#include "control/shortcuts.h"
#include "engine/video_reports.h"
#include "output/channels.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"
#include "state/log_ring.h"

namespace zuno::scenario {

using namespace std::chrono_literals;

namespace {

bool program_becomes(Step& step, const CuePtr& cue, std::chrono::seconds limit = 10s) {
  return wait_for_channel(
             step, [&](const ChannelSnapshot& state) { return state.program && state.program->cue->id == cue->id; },
             limit)
      .has_value();
}

bool overlay_becomes(Step& step, size_t slot, const CuePtr& cue) {
  return wait_until(
      [&] {
        const auto item = get_overlay_slots(*get_channel(step.app, 0), false)[slot - 1];
        return cue ? item && item->cue_id == cue->id : !item;
      },
      10s);
}

Result<> function(Step& step, std::string_view name, std::string_view input = "", std::string_view value = "") {
  if (auto done = step.app.functions.run(name, input, value); !done) return fail(name, done.error());
  return {};
}

Result<> set_triggers(Step& step, const CuePtr& cue, std::vector<Trigger> triggers) {
  TRY(edit_input(step, cue, [&](Cue& edited) { edited.triggers = std::move(triggers); }));
  return {};
}

}  // namespace

static Result<> shortcuts(Step& step) {
  place_output(step);
  const auto cues = TRY(add_inputs(step, {"heavy_photo.jpg", "selftest_red_green.png", "selftest_transparent.png"}));
  const CuePtr &photo = cues[0], &red_green = cues[1], &disc = cues[2];
  set_shortcuts(step.app,
                {{"F9", "CutDirect", red_green->id.text(), ""}, {"midi:note:0:60", "CutDirect", photo->id.text(), ""}});
  TRY(set_triggers(step, red_green,
                   {{"in", "OverlayInput1In", disc->id.text(), "", 300}, {"out", "OverlayInput1Off", "", "", 0}}));

  run_shortcuts_for_key(step.app, "midi:note:0:60");
  const bool by_midi = program_becomes(step, photo);
  step.check(by_midi && overlay_becomes(step, 1, nullptr), "khoa MIDI -> CutDirect anh: Program dung {}", by_midi);
  run_shortcuts_for_key(step.app, "F9");
  const bool by_key = program_becomes(step, red_green), laid_over = overlay_becomes(step, 1, disc);
  step.check(by_key && laid_over,
             "F9 -> CutDirect do/xanh: Program dung {} | trigger in -> overlay 1 = PNG trong suot {}", by_key,
             laid_over);
  run_shortcuts_for_key(step.app, "midi:note:0:60");
  const bool taken_off = program_becomes(step, photo) && overlay_becomes(step, 1, nullptr);
  step.check(taken_off, "roi Program: trigger out -> overlay 1 tat {}", taken_off);

  TRY(function(step, "AudioOff", "master"));
  const bool muted = step.app.shared->settings.lock()->audio_master_mute;
  TRY(function(step, "AudioOn"));
  const bool heard = !step.app.shared->settings.lock()->audio_master_mute;
  const bool unknown = !step.app.functions.run("NoSuchFunction", "", "");
  step.check(muted && heard && unknown, "AudioOff / AudioOn Master: {} {}; ham la: {}", muted, heard, unknown);

  in_console(fmt::format("void editCue(findCue('{}'))", red_green->id.text()));
  const bool editor = wait_for_console("document.querySelectorAll('#trigRows tr').length === 2");
  in_console("document.getElementById('cueTriggers').open = true");
  photograph_console(step, "triggers.jpg");
  in_console("document.getElementById('dlgCue').close('cancel'); openSettings(); setTab('keys')");
  const bool settings = wait_for_console("document.querySelectorAll('#shortRows tr').length === 2");
  photograph_console(step, "shortcuts.jpg");
  step.check(editor && settings, "hop thoai: trigger {}, phim tat {}", editor, settings);
  return {};
}

// What a title says in one of its fields; empty without it.
static std::string title_text(Step& step, std::string_view field) {
  for (const CuePtr& cue : step.app.shared->cues()) {
    if (cue->title) return (*cue->title)[field].text_or("");
  }
  return "";
}

static Result<> triggers(Step& step) {
  place_output(step);
  const auto cues = TRY(add_inputs(step, {"heavy_photo.jpg", "selftest_red_green.png", "selftest_transparent.png",
                                          "anim_test.pdf", "video/v1080p30_h264.mp4"}));
  const CuePtr &photo = cues[0], &red_green = cues[1], &disc = cues[2], &document = cues[3], &film = cues[4];
  in_console("{ const cfg = { ...ZunoTitle.DEFAULTS, template: 'lower3', title: 'Ten', subtitle: 'Chuc danh' };"
             " void invoke('title_save', { id: null, name: 'Lower', cfg, html: ZunoTitle.html(cfg) }); }");
  if (!wait_for_console("S.show.cues.some(cue => cue.title)")) return fail("title");
  const std::string title = step.app.shared->cues().back()->id.text();
  const auto reads = [&](std::string_view field, std::string_view text) {
    return wait_until([&] { return title_text(step, field) == text; }, 10s);
  };
  TRY(function(step, "SetText", title, "subtitle=Giám đốc"));
  TRY(function(step, "SetText", title, "Đặng Thị Hồng Vân"));
  const bool named = reads("title", "Đặng Thị Hồng Vân") && reads("subtitle", "Giám đốc");
  step.check(named, "SetText: title '{}' / subtitle '{}'", title_text(step, "title"), title_text(step, "subtitle"));

  // Preview lays the disc over Program, and the disc changes the title and silences the master.
  TRY(set_triggers(step, red_green, {{"pvw", "OverlayInput1In", disc->id.text(), "", 0}}));
  TRY(set_triggers(step, disc, {{"ovlIn", "SetText", title, "subtitle=Overlay bật", 0},
                                 {"ovlIn", "MasterAudioOff", "", "", 0},
                                 {"ovlOut", "MasterAudioOn", "", "", 0}}));
  TRY(set_triggers(step, film, {{"end", "CutDirect", photo->id.text(), "", 0}}));

  TRY(function(step, "CutDirect", photo->id.text()));
  step.check(program_becomes(step, photo), "CutDirect anh");
  TRY(function(step, "PreviewInput", red_green->id.text()));
  const auto master_becomes = [&](bool muted) {
    return wait_until([&] { return step.app.shared->settings.lock()->audio_master_mute == muted; }, 10s);
  };
  const bool laid_over = overlay_becomes(step, 1, disc), silent = master_becomes(true);
  const bool changed = reads("subtitle", "Overlay bật");
  step.check(laid_over && silent && changed,
             "trigger vao Preview -> overlay 1 bat: {}; trigger overlay bat -> tat tieng: {}, subtitle '{}'", laid_over,
             silent, title_text(step, "subtitle"));
  TRY(function(step, "OverlayInputAllOff"));
  const bool heard = master_becomes(false);
  step.check(heard, "trigger overlay tat -> bat tieng: {}", heard);

  TRY(function(step, "CutDirect", document->id.text()));
  step.check(program_becomes(step, document), "CutDirect PDF");
  TRY(function(step, "SelectIndex", "", "2"));
  const auto second_page = [](const ChannelSnapshot& state) {
    return state.program && state.program->info.item_index == 2;
  };
  step.check(wait_for_channel(step, second_page, 10s).has_value(), "SelectIndex 2 tren PDF");

  TRY(function(step, "CutDirect", film->id.text()));
  const auto playing = [&](bool on) {
    return wait_for_channel(step, [&](const ChannelSnapshot& state) {
             return state.program && state.program->cue->id == film->id && state.program->info.playing == on;
           }, 15s).has_value();
  };
  const bool began = playing(true);
  TRY(function(step, "Pause"));
  const bool paused = playing(false);
  TRY(function(step, "Pause"));
  const bool still_paused = playing(false);
  std::this_thread::sleep_for(200ms);  // two equal commands within 150 ms count once
  TRY(function(step, "Play"));
  const bool again = playing(true);
  step.check(began && paused && still_paused && again, "Play / Pause: ban dau {}, Pause {}, Pause lan nua {}, Play {}",
             began, paused, still_paused, again);

  wait_until([&] { return program_video(step).has_value(); }, 10s);
  const auto time = program_video(step);
  const double near_end = time ? std::max(0.0, time->duration - 2.5) : 0;
  TRY(function(step, "SetPosition", "", fmt::format("{:.1f}", near_end)));
  const bool cut = program_becomes(step, photo, 30s);
  step.check(cut, "SetPosition gan cuoi ({:.1f} s) -> video het -> trigger CutDirect anh: {}", near_end, cut);
  return {};
}

static Result<> scripts(Step& step) {
  place_output(step);
  TRY(add_inputs(step, {"heavy_photo.jpg"}));
  TRY(add_generated_cue(step.app, "bars", "", "", "Bars"));
  set_scripts(step.app, {{"Demo", R"(await API.Function('PreviewInput', '2');
await API.Sleep(1500);
await API.Function('Cut');
await API.Sleep(800);
const s = await API.State();
API.Log('PGM=' + (s.program && s.program.name), 'INPUTS=' + s.inputs.length);
API.Log('NET=' + typeof fetch + '/' + typeof XMLHttpRequest);
try { await API.Function('NoSuchFunction'); } catch (e) { API.Log('ERR=' + e.message); })"},
                         {"Loop", "let n = 0;\nwhile (true) API.Log(n++);"}});
  wait_for_console("S.show.scripts?.length === 2");
  const auto logged = [](std::string_view words) {
    for (const LogEntry& entry : recent_logs()) {
      if (entry.msg.contains("Script [") && entry.msg.contains(words)) return true;
    }
    return false;
  };
  TRY(function(step, "ScriptStart", "", "Demo"));
  wait_until([&] { return logged("[Demo] finished"); }, 30s);
  TRY(function(step, "ScriptStart", "", "Loop"));
  wait_until([&] { return logged("[Loop] started"); }, 10s);
  // The console draws on while a script loops and talks for ever.
  in_console("window.drawn = 0; { let n = 0; const end = performance.now() + 1000; const draw = () => {"
             " if (performance.now() < end) { n++; requestAnimationFrame(draw); } else drawn = n; }; draw(); }");
  wait_for_console("drawn > 0", 10s);
  step.note("console: {} hinh / giay trong khi script lap vo tan", in_console("drawn").number_or(0));
  TRY(function(step, "ScriptStop", "", "Loop"));
  wait_until([&] { return logged("[Loop] stopped"); }, 5s);
  for (const char* words :
       {"PGM=Bars", "INPUTS=2", "NET=undefined/undefined", "ERR=", "[Demo] finished", "[Loop] stopped"}) {
    step.check(logged(words), "nhat ky script co {}", words);
  }
  in_console("void openScripts()");
  const bool open = wait_for_console("document.getElementById('dlgScripts').open");
  step.check(open && photograph_console(step, "scripts.jpg"), "hop thoai: {}", open);
  return {};
}

Scenarios control_scenarios() {
  static constexpr Scenario all[] = {
      {"shortcuts", "Shortcuts / triggers", shortcuts},
      {"triggers2", "Ham / trigger moi", triggers},
      {"script", "Script", scripts},
  };
  return all;
}

}  // namespace zuno::scenario
