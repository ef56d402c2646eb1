// Keys, triggers and scripts run the show by themselves.

#include <cmath>

#include "base/strings.h"
#include "commands/inputs.h"
#include "control/activators.h"
#include "control/midi_control.h"
#include "control/panels.h"
#include "control/shortcuts.h"
#include "engine/video_reports.h"
#include "model/atomic_file.h"
#include "output/channels.h"
#include "platform/picture_reading.h"
#include "platform/sockets.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"
#include "state/log_ring.h"

namespace zuno::scenario {

using namespace std::chrono_literals;

namespace {

// Sets the show in motion without the operator's mouse, by keys, triggers, named functions,
// scripts and a fader, and checks what comes of it on Program, in the overlays, the settings, the
// page and the log. A function that reports success has only been accepted, so the helpers here
// wait until its effect can be seen. The scenarios build on themselves: inputs are addressed by id
// or by their number in the order of adding, and triggers set early fire in later steps. Some work
// is carried out by the page, which must first have received the scripts or settings it needs.
bool program_becomes(Step& step, const CuePtr& cue, std::chrono::seconds limit = 10s) {
  return wait_for_channel(
             step, [&](const ChannelSnapshot& state) { return state.program && state.program->cue->id == cue->id; },
             limit)
      .has_value();
}

// Slots count from 1 as in the function names, while the list starts at 0. A null cue asks for the
// opposite: that the slot becomes empty.
bool overlay_becomes(Step& step, size_t slot, const CuePtr& cue) {
  return wait_until(
      [&] {
        const auto item = get_overlay_slots(*get_channel(step.app, 0), false)[slot - 1];
        return cue ? item && item->cue_id == cue->id : !item;
      },
      10s);
}

// Adds the name of the function to the error, so that a failure deep in a scenario tells which
// call it was.
Result<> function(Step& step, std::string_view name, std::string_view input = "", std::string_view value = "") {
  if (auto done = step.app.functions.run(name, input, value); !done) return fail(name, done.error());
  return {};
}

// One that the console carries out. When it is busy, it may miss a call.
bool console_function(Step& step, std::string_view name, std::string_view value) {
  // Repeats only while the call is refused and stops with the first that is accepted, so the
  // function is not carried out twice by this loop.
  return wait_until([&] { return function(step, name, "", value).has_value(); }, 20s);
}

Result<> set_triggers(Step& step, const CuePtr& cue, std::vector<Trigger> triggers) {
  // Replaces the whole list of triggers of the input, not just those for the same event. The list
  // is moved into the cue and is gone from here afterwards.
  TRY(edit_input(step, cue, [&](Cue& edited) { edited.triggers = std::move(triggers); }));
  return {};
}

}  // namespace

// Two keys cut between two inputs, and the triggers of one of them lay an overlay on and take it
// off. After that the page must show the same two triggers and two shortcuts.
static Result<> shortcuts(Step& step) {
  place_output(step);
  const auto cues = TRY(add_inputs(step, {"heavy_photo.jpg", "selftest_red_green.png", "selftest_transparent.png"}));
  const CuePtr &photo = cues[0], &red_green = cues[1], &disc = cues[2];
  set_shortcuts(step.app,
                {{"F9", "CutDirect", red_green->id.text(), ""}, {"midi:note:0:60", "CutDirect", photo->id.text(), ""}});
  TRY(set_triggers(step, red_green,
                   {{"in", "OverlayInput1In", disc->id.text(), "", 300}, {"out", "OverlayInput1Off", "", "", 0}}));

  // The photo comes first because it has no triggers: it gives a Program with an empty overlay to
  // start from.
  run_shortcuts_for_key(step.app, "midi:note:0:60");
  const bool by_midi = program_becomes(step, photo);
  step.check(by_midi && overlay_becomes(step, 1, nullptr), "khoa MIDI -> CutDirect anh: Program dung {}", by_midi);
  run_shortcuts_for_key(step.app, "F9");
  // Two separate waits, both of which run even if the first fails. The report can then tell a key
  // that did not work from a trigger that did not fire.
  const bool by_key = program_becomes(step, red_green), laid_over = overlay_becomes(step, 1, disc);
  step.check(by_key && laid_over,
             "F9 -> CutDirect do/xanh: Program dung {} | trigger in -> overlay 1 = PNG trong suot {}", by_key,
             laid_over);
  // Cutting back to the photo makes red/green leave Program, which fires its out trigger and
  // clears the overlay.
  run_shortcuts_for_key(step.app, "midi:note:0:60");
  const bool taken_off = program_becomes(step, photo) && overlay_becomes(step, 1, nullptr);
  step.check(taken_off, "roi Program: trigger out -> overlay 1 tat {}", taken_off);

  TRY(function(step, "AudioOff", "master"));
  // The lock lasts for this statement only, so the function called next finds the settings free.
  const bool muted = step.app.shared->settings.lock()->audio_master_mute;
  // Given no input here, while the call before named the master. Both must act on the master.
  TRY(function(step, "AudioOn"));
  const bool heard = !step.app.shared->settings.lock()->audio_master_mute;
  // A function that does not exist has to be refused, so failure is the good outcome.
  const bool unknown = !step.app.functions.run("NoSuchFunction", "", "");
  step.check(muted && heard && unknown, "AudioOff / AudioOn Master: {} {}; ham la: {}", muted, heard, unknown);

  step.note("thiet bi MIDI: {}", shown(list_midi_inputs()));

  in_console(fmt::format("void editCue(findCue('{}'))", red_green->id.text()));
  const bool editor = wait_for_console("document.querySelectorAll('#trigRows tr').length === 2");
  // Unfolds the section, so that the photograph shows the rows that were just counted.
  in_console("document.getElementById('cueTriggers').open = true");
  photograph_console(step, "triggers.jpg");
  // Cancelled, so the input keeps its triggers as they are. The two rows awaited next are the
  // shortcuts set at the start.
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

// Starts with the text of a title, then lets one trigger set off the next, tries lamps against the
// resulting state, and ends with a film whose end cuts to the photo.
static Result<> triggers(Step& step) {
  place_output(step);
  const auto cues = TRY(add_inputs(step, {"heavy_photo.jpg", "selftest_red_green.png", "selftest_transparent.png",
                                          "anim_test.pdf", "video/v1080p30_h264.mp4"}));
  const CuePtr &photo = cues[0], &red_green = cues[1], &disc = cues[2], &document = cues[3], &film = cues[4];
  // The page has to make the title, as it is the page that turns the settings into HTML. The
  // braces keep the name cfg out of the page's global scope.
  in_console("{ const cfg = { ...ZunoTitle.DEFAULTS, template: 'lower3', title: 'Ten', subtitle: 'Chuc danh' };"
             " void invoke('title_save', { id: null, name: 'Lower', cfg, html: ZunoTitle.html(cfg) }); }");
  // All the following steps need the id of the title, so there is no going on without it.
  if (!wait_for_console("S.show.cues.some(cue => cue.title)")) return fail("title");
  // The title was saved last and is therefore the last cue.
  const std::string title = step.app.shared->cues().back()->id.text();
  const auto reads = [&](std::string_view field, std::string_view text) {
    return wait_until([&] { return title_text(step, field) == text; }, 10s);
  };
  // A value with a field name before the equals sign changes that field. Without one, as in the
  // next call, it goes to the title itself.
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
  // This one call starts the chain: red/green in Preview, the disc in overlay 1, then a new
  // subtitle and a silent master.
  TRY(function(step, "PreviewInput", red_green->id.text()));
  const auto master_becomes = [&](bool muted) {
    return wait_until([&] { return step.app.shared->settings.lock()->audio_master_mute == muted; }, 10s);
  };
  // Waits in the order in which the chain runs, so each limit covers one link of it.
  const bool laid_over = overlay_becomes(step, 1, disc), silent = master_becomes(true);
  const bool changed = reads("subtitle", "Overlay bật");
  step.check(laid_over && silent && changed,
             "trigger vao Preview -> overlay 1 bat: {}; trigger overlay bat -> tat tieng: {}, subtitle '{}'", laid_over,
             silent, title_text(step, "subtitle"));

  // Taken after the waits above, so it holds the photo on Program, red/green in Preview and the
  // disc in overlay 1. The lamps below are judged against exactly that.
  const ShowState state = step.app.show_state(Freshness::Answered);
  std::vector<bool> lit;
  for (const auto& [event, input] : std::vector<std::pair<std::string, std::string>>{
           {"InputProgram", photo->id.text()}, {"InputProgram", red_green->id.text()}, {"InputPreview", red_green->id.text()},
           {"Overlay1", ""}, {"Overlay1", photo->id.text()}, {"Overlay2", ""}, {"Recording", ""}}) {
    // An overlay event without an input is lit by whatever lies in the slot. With an input it must
    // be that one: overlay 1 holds the disc, so asking for the photo stays dark.
    lit.push_back(check_activator({"midi:note:0:1", event, input, ""}, state, {}));
  }
  step.check(lit == std::vector{true, false, true, true, false, false, false},
             "activator (PGM anh, PGM do/xanh, PVW do/xanh, Overlay1, Overlay1=anh, Overlay2, Recording): {}; thiet bi MIDI ra: {}",
             shown(lit), list_midi_outputs().size());

  // Taking the disc off fires its last trigger, which gives the master its sound back.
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
  // Asks for the film as well as for the state, so another input that happens to stand still does
  // not pass for a paused film.
  const auto playing = [&](bool on) {
    return wait_for_channel(step, [&](const ChannelSnapshot& state) {
             return state.program && state.program->cue->id == film->id && state.program->info.playing == on;
           }, 15s).has_value();
  };
  const bool began = playing(true);
  TRY(function(step, "Pause"));
  const bool paused = playing(false);
  // Pause must not work as a switch: a second one leaves the film paused.
  TRY(function(step, "Pause"));
  const bool still_paused = playing(false);
  std::this_thread::sleep_for(200ms);  // two equal commands within 150 ms count once
  TRY(function(step, "Play"));
  const bool again = playing(true);
  step.check(began && paused && still_paused && again, "Play / Pause: ban dau {}, Pause {}, Pause lan nua {}, Play {}",
             began, paused, still_paused, again);

  wait_until([&] { return program_video(step).has_value(); }, 10s);
  const auto time = program_video(step);
  // Leaves 2.5 s to play: a film of 10 s is set to 7.5. A film shorter than that starts at 0, as
  // does one whose length is not known.
  const double near_end = time ? std::max(0.0, time->duration - 2.5) : 0;
  TRY(function(step, "SetPosition", "", fmt::format("{:.1f}", near_end)));
  // Nothing here asks for the photo. It comes through the end trigger given to the film earlier.
  const bool cut = program_becomes(step, photo, 30s);
  step.check(cut, "SetPosition gan cuoi ({:.1f} s) -> video het -> trigger CutDirect anh: {}", near_end, cut);

  // This scenario has set no shortcuts or activators, so each table should hold just the row that
  // its button adds.
  in_console("openSettings(); setTab('keys'); $('btnAddActivator').click(); $('btnAddShortcut').click()");
  const bool added = wait_for_console("$('actRows').rows.length === 1 && $('shortRows').rows.length === 1");
  step.check(added && photograph_console(step, "keys.jpg"), "tab phim tat: {}", added);
  return {};
}

// Runs one script that ends by itself and one that never does, and reads from the log what they
// did.
static Result<> scripts(Step& step) {
  place_output(step);
  // The order matters: the photo is input 1 and the bars are input 2, which the script asks for by
  // number.
  TRY(add_inputs(step, {"heavy_photo.jpg"}));
  TRY(add_bars(step));
  // The script puts input 2 on Program and logs what it finds there, then whether it can reach
  // network calls, and last the error of an unknown function. The second script loops without ever
  // pausing, so it can only be ended from outside.
  set_scripts(step.app, {{"Demo", R"(await API.Function('PreviewInput', '2');
await API.Sleep(1500);
await API.Function('Cut');
await API.Sleep(800);
const s = await API.State();
API.Log('PGM=' + (s.program && s.program.name), 'INPUTS=' + s.inputs.length);
API.Log('NET=' + typeof fetch + '/' + typeof XMLHttpRequest);
try { await API.Function('NoSuchFunction'); } catch (e) { API.Log('ERR=' + e.message); })"},
                         {"Loop", "let n = 0;\nwhile (true) API.Log(n++);"}});
  // The page is what runs the scripts, so it should have both before it is told to start one.
  wait_for_console("S.show.scripts?.length === 2");
  // Both parts must stand in the same entry, so that the same words from elsewhere in the program
  // do not count.
  const auto logged = [](std::string_view words) {
    for (const LogEntry& entry : recent_logs()) {
      if (entry.msg.contains("Script [") && entry.msg.contains(words)) return true;
    }
    return false;
  };
  // The script does not wait for what it asks for: on a busy machine it may have to run again.
  for (int i = 0; i < 3 && !logged("PGM=Bars"); ++i) {
    console_function(step, "ScriptStart", "Demo");
    wait_until([&] { return logged("PGM=Bars"); }, 10s);
  }
  // The first script should be through before the endless one begins.
  wait_until([&] { return logged("[Demo] finished"); }, 30s);
  console_function(step, "ScriptStart", "Loop");
  wait_until([&] { return logged("[Loop] started"); }, 10s);
  // The console draws on while a script loops and talks for ever.
  in_console("window.drawn = 0; { let n = 0; const end = performance.now() + 1000; const draw = () => {"
             " if (performance.now() < end) { n++; requestAnimationFrame(draw); } else drawn = n; }; draw(); }");
  // The counter is published only when its second is over, so the value above 0 is the number of
  // frames drawn in one second.
  wait_for_console("drawn > 0", 10s);
  step.note("console: {} hinh / giay trong khi script lap vo tan", in_console("drawn").number_or(0));
  // The script never gives way by itself, so that it stops at all shows that it can be ended from
  // outside.
  console_function(step, "ScriptStop", "Loop");
  wait_until([&] { return logged("[Loop] stopped"); }, 5s);
  for (const char* words :
       {"PGM=Bars", "INPUTS=2", "NET=undefined/undefined", "ERR=", "[Demo] finished", "[Loop] stopped"}) {
    // Read at the end from the log, one check for each phrase, so the report names the one that is
    // missing.
    step.check(logged(words), "nhat ky script co {}", words);
  }
  in_console("void openScripts()");
  const bool open = wait_for_console("document.getElementById('dlgScripts').open");
  step.check(open && photograph_console(step, "scripts.jpg"), "hop thoai: {}", open);
  return {};
}

// What tally lamps of input 1 and 2 say, while the one is in Preview and the other on Program.
static Result<> see_tally(Step& step) {
  // Port 0 lets the system choose a free one. The socket is bound first, since only then is there
  // a port to write into the settings.
  const UdpSocketPtr lamps = TRY(bind_udp("127.0.0.1", 0));
  step.app.shared->settings.lock()->remote.tsl = fmt::format("127.0.0.1:{}", lamps->local().port());
  bool program = false, preview = false;
  std::array<uint8_t, 64> room;
  std::string heard;
  wait_until([&] {
    // The call may fail or run out of time, and each is told apart from a datagram. In both cases
    // the wait goes round again.
    const auto datagram = lamps->receive(room, 200ms);
    if (!datagram || !*datagram || (*datagram)->size != 18) return false;
    // Without its top bit the first byte is the number of the lamp: 130 gives 2 and 129 gives 1.
    // Of the second byte, bit 0 is Program and bit 1 is Preview, and 16 bytes of text follow, 18
    // in all.
    heard += fmt::format("[addr {} pgm {} pvw {} '{}'] ", room[0] & 127, room[1] & 1, room[1] >> 1 & 1,
                         trimmed({reinterpret_cast<const char*>(room.data()) + 2, 16}));
    // Gathered over several datagrams, as each speaks of one lamp only.
    program |= room[0] == 130 && room[1] & 1;
    preview |= room[0] == 129 && room[1] & 2;
    return program && preview;
  }, 2s);
  // Ends the sending before the socket goes away with the function.
  step.app.shared->settings.lock()->remote.tsl.clear();
  step.check(program && preview, "TSL nhan duoc: {}", heard);
  return {};
}

// Follows what a control desk uses: layout, snapshot, fader, sound, level lamps, key pictures and
// tally. The fader leaves the bars on Program, and the later parts rely on that.
static Result<> control_surface(Step& step) {
  place_output(step);
  const CuePtr photo = TRY(add_inputs(step, {"heavy_photo.jpg"})).front();
  const CuePtr bars = TRY(add_bars(step));
  // Lets the snapshot land in the folder of this run, where it is read back. The lock is given up
  // at the end of the if, before any function needs the settings.
  if (auto settings = step.app.shared->settings.lock(); !settings->cast.recorders.empty()) {
    settings->cast.recorders.front().folder = step.evidence;
  }
  // Asks for Ready too: an input that is in Preview but still loading is not enough.
  const auto previewed = [&](const CuePtr& cue) {
    return wait_for_channel(step, [&](const ChannelSnapshot& state) {
             return state.preview && state.preview->cue->id == cue->id && state.preview->info.state == SessionState::Ready;
           }, 15s).has_value();
  };
  TRY(function(step, "CutDirect", "1"));
  program_becomes(step, photo);
  TRY(function(step, "PreviewInput", "2"));
  previewed(bars);

  TRY(function(step, "SetZoom", "1", "0.5"));
  TRY(function(step, "SetPanX", "1", "0.4"));
  // Looked up again for the values after the two calls. An input without a layout counts as one
  // with the defaults, which then fails the comparison.
  const auto layout = step.app.shared->find_cue(photo->id)->layout.value_or(InputLayout());
  // Compared with a tolerance, because 0.4 has no exact binary form.
  step.check(std::abs(layout.zoom - 0.5) < 1e-6 && std::abs(layout.x - 0.4) < 1e-6, "SetZoom 0.5 / SetPanX 0.4: ({}, {})",
             layout.zoom, layout.x);
  // The input has changed above, but this asks what the channel uses for its Program.
  const auto sent = get_program_layout(*get_channel(step.app, 0));
  step.check(sent && std::abs(sent->zoom - 0.5) < 1e-6, "man chieu nhan vi tri moi: {}", sent ? sent->zoom : 0);

  const auto is_lit = [](const Picture& picture) { return brightness(picture.average({40, 40, 60, 60})) > 60; };
  // The snapshot is taken only after the screen has been given time to show the photo.
  TRY(see_program(step, "program.jpg", is_lit));
  TRY(function(step, "Snapshot", "", "snap_test"));
  const auto snapshot = read_file(step.evidence / "snap_test.jpg").value_or("");
  // Size and readability are both tested. A file that is missing reads as empty and fails the
  // first.
  step.check(snapshot.size() > 10'000 && read_picture(step.evidence / "snap_test.jpg"), "Snapshot: {} byte", snapshot.size());

  // 128 of 255 is 50.2 percent, which the bar shows as 50.
  const bool half =
      console_function(step, "SetFader", "128") && wait_for_console("$('tbar').getAttribute('aria-valuenow') === '50'");
  // The far end completes the transition, so the bars from Preview arrive on Program.
  const bool taken = console_function(step, "SetFader", "255") && program_becomes(step, bars);
  step.check(half && taken, "SetFader 128 -> T-Bar 50: {}; 255 -> Program = Bars: {}", half, taken);

  // Copies one setting out under the lock, so no reference outlives it.
  const auto master = [&](auto AppSettings::*member) { return (*step.app.shared->settings.lock()).*member; };
  TRY(function(step, "MasterAudioOff"));
  const bool off = master(&AppSettings::audio_master_mute);
  TRY(function(step, "MasterAudioOn"));
  const bool on = !master(&AppSettings::audio_master_mute);
  TRY(function(step, "SetMasterVolume", "", "70"));
  const int volume = master(&AppSettings::audio_master);
  // Expected to be refused. The check passes on the error and prints it.
  const auto refused = step.app.functions.run("StartMultiCorder", "", "");
  step.check(off && on && volume == 70 && !refused,
             "MasterAudioOff/On: {}/{}, SetMasterVolume 70 -> {}, StartMultiCorder khong co ISO: {}", off, on, volume,
             refused ? "None" : refused.error().full());

  // Levels are amplitudes: 0.1 is 20 x log10(0.1) = -20 dB and 0.001 is -60 dB. The entry without
  // a name is the master.
  const std::vector<AudioLevelEntry> levels = {{"Mic", 0.1f, false}, {"", 0.001f, false}};
  const auto is_loud = [&](const char* input, const char* threshold) {
    return check_activator({"xk:1", "AudioLevel", input, threshold}, step.app.show_state(Freshness::Answered), levels);
  };
  // -20 dB lies above -40 but below -10, and the master's -60 lies below -40. An input that is not
  // in the list stays dark whatever the threshold.
  const std::vector<bool> loud{is_loud("Mic", "-40"), is_loud("Mic", "-10"), is_loud("", "-40"), is_loud("Khong co", "-40")};
  step.check(loud == std::vector{true, false, false, false},
             "AudioLevel (Mic -20 dB): nguong -40 {}, -10 {}; Master -60 dB nguong -40 {}; input khong co {}", bool(loud[0]),
             bool(loud[1]), bool(loud[2]), bool(loud[3]));

  set_shortcuts(step.app, {{"sd:1", "CutDirect", photo->id.text(), ""}, {"sd:2", "PreviewInput", bars->id.text(), ""},
                           {"sd:3", "FadeToBlack", "", ""}});
  // The bars are on Program since the fader reached its end, so the photo now goes to Preview. The
  // key colours and the tally lamps both need this arrangement.
  TRY(function(step, "PreviewInput", "1"));
  previewed(photo);
  const ShowState state = step.app.show_state(Freshness::Answered);
  const auto faces = build_deck_key_faces(step.app.shared->show.copy().shortcuts, state, {});
  // The colour follows where the input is and not what the key does: key 1 would cut to the photo
  // but is green, as the photo is in Preview. Key 2 is red for the bars on Program. The count is
  // tested first, because asking for a missing key would throw.
  const bool coloured = faces.size() == 3 && faces.at(1).colour == KeyColour{20, 150, 50} &&
                        faces.at(2).colour == KeyColour{200, 30, 30} && faces.at(3).label == "FadeToBlack";
  std::string keys;
  for (const auto& [number, face] : faces) {
    keys += fmt::format("[{} '{}' {} {} {}] ", number, face.label, face.colour.red, face.colour.green, face.colour.blue);
    const std::string file = fmt::format("sd_key{}.jpg", number);
    step.keep(file, TRY(render_key_image(144, face, false)));
    const auto [red, green, blue] = face.colour;
    // The image is read back from the kept file, so what is tested is what a viewer of the folder
    // sees.
    const Picture picture(TRY(read_picture(step.evidence / file)));
    // A pixel near the corner must have the key's colour, give or take what JPEG alters. The band
    // across the middle must not, since the label is drawn there.
    const bool drawn = picture.width() == 144 && is_near(picture.at(2, 2), {red, green, blue}, 6) &&
                       !is_near(picture.average({10, 35, 90, 65}), {red, green, blue}, 6);
    step.check(drawn, "hinh nut {}: {}", number, drawn);
  }
  step.check(coloured, "nut Stream Deck: {}", keys);
  step.note("thiet bi dang cam: {}", shown(list_controllers()));
  // Comes after the keys because it needs the photo in Preview and the bars on Program.
  TRY(see_tally(step));

  // The page is given time to receive the activator before the settings are opened, so that the
  // table is filled with it.
  set_activators(step.app, {{"xk:5", "AudioLevel", "", "-30"}});
  wait_for_console("S.show.activators?.length === 1");
  in_console("openSettings(); setTab('keys'); $('btnAddActivator').scrollIntoView()");
  const bool open = wait_for_console("$('actRows').rows.length === 1");
  step.check(open && photograph_console(step, "keys.jpg"), "tab phim tat: {}", open);
  return {};
}

Scenarios control_scenarios() {
  // Each row gives the name, the title and the function to run. The table is static, so it
  // outlives the call.
  static constexpr Scenario all[] = {
      {"control", "Nhom dieu khien", control_surface},
      {"shortcuts", "Shortcuts / triggers", shortcuts},
      {"triggers2", "Ham / trigger / activator moi", triggers},
      {"script", "Script", scripts},
  };
  return all;
}

}  // namespace zuno::scenario
