// The console under the operator's hands.

#include <algorithm>
#include <cmath>
#include <thread>

#include "base/log.h"
#include "engine/video_reports.h"
#include "output/channel_management.h"
#include "output/channels.h"
#include "output/status.h"
#include "platform/web_window.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

using namespace std::chrono_literals;

namespace {

// Plays the operator at the console page and judges what follows in the engine's state, in the
// page's own elements and in photographs. A scenario adds inputs, acts through commands, key
// presses or scripts run in the page, and then waits with a limit, since page and engine follow in
// their own time. A step that fails inside TRY ends the scenario, while a check only notes its
// outcome and lets the rest run. The page keeps its dialogs, view settings and filters from one
// step to the next, so later steps depend on earlier ones having closed or reset them. The table
// at the end gives the scenarios the names they are started by.
std::string id_of(const CuePtr& cue) { return cue->id.text(); }

// Clicks something of the console that puts an input on Program.
void click_to_take(Step& step, const std::string& element, const CuePtr& cue, std::chrono::seconds limit, std::string_view label) {
  // Made before the click, so that it spans the same stretch of time as the measurement it is
  // later handed in with.
  const MachineTime machine;
  const auto start = std::chrono::steady_clock::now();
  // The selector is pasted between single quotes, so it may hold double quotes but no single ones.
  in_console(fmt::format("document.querySelector('{}').click()", element));
  // Waits up to 30 s whatever the limit is. A take that needs 5 s with a limit of 3 s is thus
  // reported as having come, but too late, instead of as missing.
  const bool came = wait_until(
      [&] {
        // No answer from the engine and an empty Program both count as not yet.
        const auto state = step.app.engine->query(first_screen(step));
        return state && state->program && state->program->cue->id == cue->id;
      },
      30s);
  const std::chrono::duration<double> took = std::chrono::steady_clock::now() - start;
  step.check(came, "{} {}", label, came);
  step.check_time(machine, took, limit, "len Program sau {:.1f} s", took.count());
}

}  // namespace

// Walks the page through its views, photographs each, then looks at the camera tile, and last
// shrinks the window. The views run in a fixed order, because some of them undo what the one
// before left open.
static Result<> views(Step& step) {
  const auto cues = TRY(add_inputs(
      step, {"heavy_photo.jpg", "anim_test.pdf", "selftest_red_green.png", "video/v1080p30_h264.mp4", "heavy_60p.pdf",
             "selftest_transparent.png", "video/v1080p60_h264.mp4", "selftest_red_green.tiff"}));
  TRY(show_on_program(step, cues[3]));
  TRY(preview(step, cues[1]));
  // Added after the files, and looked up further down as the last cue. An input added in between
  // would be taken for the camera.
  TRY(command(step, "add_camera", {{"label", "fake_device_0"}, {"deviceId", ""}, {"name", "Camera"}}));
  // Kept for the size loop below, whose last pass puts the window back to this rectangle.
  const Rect place = web_window_rect("main").value_or(Rect{});
  step.note("Cua so dieu khien {}x{}", place.w, place.h);

  // The script holds statements that bring the view about, the result an expression that becomes
  // true once it is there. The views point into string literals, which outlive the table.
  struct View {
    std::string_view file, script, result;  // the last tells that the page has followed
  };
  // Eight files were added, and the camera makes a ninth tile. As a lower bound this does not
  // depend on the camera's tile.
  constexpr std::string_view tiles = "document.querySelectorAll('#cueList .tile').length >= 8";
  // The order counts: the menu view closes the log which the list view opened, and the add dialog
  // first closes that menu. The dialog itself stays open until after the camera check.
  const View shown_views[] = {
      {"ui_tiles.jpg",
       "LS.set('tileSize','m');LS.set('view','inputs');LS.set('expanded','0');renderCues();applyView();",
       "$('cueList').className.includes('size-m') && !$('cueList').hidden"},
      {"ui_tiles_l_expanded.jpg", "LS.set('tileSize','l');renderCues();LS.set('expanded','1');applyView();",
       "$('cueList').className.includes('size-l') && document.body.classList.contains('expanded')"},
      {"ui_slides.jpg", "LS.set('view','slides');LS.set('expanded','1');applyView();",
       "!$('thumbGrid').hidden && $('thumbGrid').children.length === 4"},
      {"ui_list_log.jpg",
       "LS.set('tileSize','list');LS.set('view','inputs');LS.set('expanded','0');renderCues();applyView();toggleLog("
       "true);",
       "$('cueList').className.includes('list') && !$('logDrawer').hidden && $('logList').children.length > 0"},
      {"ui_menu.jpg",
       "toggleLog(false);LS.set('tileSize','m');renderCues();applyView();openCueMenu(S.show.cues[3],3,760,690);"
       "document.querySelector('.ctx-item.has-sub').dispatchEvent(new Event('mouseenter'));",
       "document.querySelectorAll('.ctx-item').length > 8"},
      {"ui_addinput.jpg", "closeCueMenu();openAddInput();",
       "$('dlgAddInput').open && !document.querySelector('.ctx-item')"},
  };
  for (const View& view : shown_views) {
    // The doubled braces come out as single ones and put the statements into a JavaScript block of
    // their own.
    in_console(fmt::format("{{ {} }}", view.script));
    const bool follows = wait_for_console(view.result) && wait_for_console(tiles);
    // Photographed even if the page did not follow, so that a failed view leaves a picture of what
    // was there instead.
    const bool kept = photograph_console(step, view.file);
    step.check(follows && kept, "{}: {}{}", view.file, kept, follows ? "" : " (giao dien khong doi theo)");
  }
  // The tile of a camera that cannot be opened says so instead of showing it.
  const auto size_of_camera = [] {
    // The width of a video is 0 until its stream has delivered the size, and a missing tile is
    // made to read 0 as well. Anything above 0 therefore means that the camera really shows.
    return in_console("document.querySelector('.tile video[data-camera]')?.videoWidth ?? 0").number_or(0);
  };
  const std::string missing =
      fmt::format("tiles.get('{}').querySelector('.fallback') !== null", id_of(step.app.shared->cues().back()));
  // Ends with either outcome, a picture or the fallback, so a machine without a camera need not
  // sit out the 10 s.
  wait_until([&] { return size_of_camera() > 0 || in_console(missing).bool_or(false); }, 10s);
  // Skipped only when the tile admits that it has no camera. A tile with neither picture nor
  // fallback goes to the check below and fails there.
  if (size_of_camera() == 0 && in_console(missing).bool_or(false)) {
    step.skip("khong co camera");
  } else {
    step.check(size_of_camera() > 0, "o camera: rong {}", size_of_camera());
  }
  // Left open by the last view. It would lie over the tiles in the photograph and over the buttons
  // that are probed next.
  in_console("$('dlgAddInput').close()");
  step.note("ui_camera.jpg: {}", photograph_console(step, "ui_camera.jpg"));

  // Small windows keep every control within reach, and the tiles become smaller.
  in_console("{ LS.set('tileSize','auto'); renderCues(); }");
  // The remembered rectangle comes last, so that the window ends as it began.
  for (const Rect& window : {Rect{0, 0, 1366, 768}, Rect{0, 0, 1280, 720}, place}) {
    set_web_window_rect("main", window);
    // Each button is probed at its centre: the element found there must be the button or something
    // inside it. A point outside the window finds nothing, so a button pushed off the edge fails
    // too. Controls that are not laid out and those in the list of tiles are passed over. The
    // expected tile size depends on the window: 1366x768 is narrower than 1500 and must give
    // size-s, while 1920x1080 may give size-s or size-m.
    const bool fits = wait_for_console(fmt::format(
        "innerWidth === {} && innerHeight === {} && /size-{}/.test($('cueList').className) &&"
        " [...document.querySelectorAll('.page button, .tbar-track')].every((control) => {{"
        "   const {{x, y, width, height}} = control.getBoundingClientRect();"
        "   return !control.offsetParent || control.closest('#cueList') ||"
        "          control.contains(document.elementFromPoint(x + width / 2, y + height / 2)); }})",
        window.w, window.h, window.w < 1500 || window.h < 900 ? "s" : "[sm]"));
    const std::string file = fmt::format("ui_{}x{}.jpg", window.w, window.h);
    const bool kept = photograph_console(step, file);
    // The sizes are read from the page again, so that a failure shows what the window really
    // became next to what was asked for.
    step.check(fits && kept, "{}: {} (trong {}x{}), co o tu dong: {}", file, kept,
               in_console("innerWidth").number_or(0), in_console("innerHeight").number_or(0),
               in_console("$('cueList').className").text_or(""));
  }
  return {};
}

// Goes through the options of an input one after the other. The colours given here are used again
// later: the filter counts on each being worn by one input, and the copy is recognised by the
// film's colour.
static Result<> general_options(Step& step) {
  place_output(step);
  const auto cues = TRY(add_inputs(step, {"heavy_photo.jpg", "video/v1080p30_h264.mp4", "selftest_red_green.png"}));
  const CuePtr &photo = cues[0], &film = cues[1], &picture = cues[2];

  // The photo is higher than the screen: black beside it, until it is stretched.
  constexpr Region edge{0.5, 30, 5, 70};
  TRY(show_on_program(step, photo));
  // Both halves are needed. A screen that is black all over would pass the test of the edge alone,
  // so the middle must be bright as well.
  const auto framed = [&](const Picture& seen) {
    return brightness(seen.average(edge)) < 30 && brightness(seen.average({40, 40, 60, 60})) > 150;
  };
  const Picture kept_shape = TRY(see_program(step, "fit.jpg", framed));
  // The layout is optional, so it is given its default values before one field of it is set.
  TRY(edit_input(step, photo, [](Cue& cue) {
    cue.layout = InputLayout{};
    cue.layout->fit = "fill";
  }));
  const auto filled = [&](const Picture& seen) { return brightness(seen.average(edge)) > 60; };
  const Picture stretched = TRY(see_program(step, "fit_fill.jpg", filled));
  step.check(framed(kept_shape) && filled(stretched), "ti le khung: mep trai giu ti le {}, keo gian {}",
             shown(kept_shape.average(edge)), shown(stretched.average(edge)));

  // The colour is for the filter further down, the click option for the tile that is clicked soon.
  TRY(edit_input(step, picture, [](Cue& cue) {
    cue.opts.color = "#c0392b";
    cue.opts.click = "cut";
  }));
  TRY(edit_input(step, film, [](Cue& cue) {
    cue.opts.color = "#1e88e5";
    cue.opts.go = "Cut";
    // Sets all three flags. Restart is what the position test below is about.
    cue.opts.restart = cue.loop_video = cue.muted = true;
  }));
  // The page has to know the new options before it is clicked, or the click would act on the old
  // ones. The film was edited last, so its option stands for both edits.
  wait_for_console(
      fmt::format("findCue('{}')?.opts?.go === 'Cut' && document.querySelector('#cueList [data-id=\"{}\"]')",
                  id_of(film), id_of(picture)));
  click_to_take(step, fmt::format("#cueList [data-id=\"{}\"]", id_of(picture)), picture, 3s,
                "bam o input (Mouse Click = Cut): Program la red_green");
  // The same tile list, but the button inside the film's tile, which obeys the option for GO
  // instead of the one for a click.
  click_to_take(step, fmt::format("#cueList [data-id=\"{}\"] .tgo", id_of(film)), film, 4s, "nut GO (Cut): Program la video");

  const auto position = [&]() -> std::optional<double> {
    const auto time = program_video(step);
    return time ? std::optional(time->position) : std::nullopt;
  };
  // An empty optional compares as less than any number, so a Program without a video simply keeps
  // the wait going.
  wait_until([&] { return position() > 5.0; }, 40s);
  const auto before = position();
  // Takes the film off Program. It has played for more than 5 s by now, so starting again can be
  // told from going on.
  TRY(show_on_program(step, picture));
  TRY(take(step));  // the film, which went to Preview and would go on from where it was
  wait_until(
      [&] {
        // Above 0 shows that the film runs, below 3 that it began anew. Had it resumed, it would
        // stand at about 5 s or later.
        const auto now = position();
        return now && *now > 0 && *now < 3;
      },
      10s);
  const auto after = position();
  step.check(before && *before > 4 && after && *after < 3, "phat lai tu dau: truoc khi cat {} s, len lai Program {} s",
             shown(before), shown(after));

  // Picks the first colour in the filter. Red/green and the film each have a colour of their own
  // and the photo has none, so one tile is left whichever colour comes first.
  in_console("document.querySelector('#catFilter .cat-chip').click()");
  const bool filtered =
      wait_for_console("document.querySelectorAll('#cueList .tile[data-id]:not([hidden])').length === 1");
  photograph_console(step, "filter.jpg");
  step.check(filtered, "loc nhom mau: {}", filtered);
  // Lifts the filter again, so that the steps after it find all tiles.
  in_console("document.querySelector('#catFilter .cat-all').click()");

  // The void drops whatever the call returns, so the script itself yields undefined.
  in_console(fmt::format("void editCue(findCue('{}'))", id_of(film)));
  const bool open = wait_for_console("$('dlgCue').open && $('genGo').value === 'Cut'");
  photograph_console(step, "dialog.jpg");
  step.check(open, "hop thoai input (General): {}", open);
  in_console("$('dlgCue').close('cancel')");

  // The next wait also asks for an open dialog. If the first were still there, it could be
  // mistaken for the one of the photo.
  wait_for_console("!$('dlgCue').open");
  in_console(fmt::format("void editCue(findCue('{}'))", id_of(photo)));
  // The film must be among the choices first. A select that is given a value it has no option for
  // ends up with nothing chosen.
  wait_for_console(
      fmt::format("$('dlgCue').open && [...$('genCopy').options].some(option => option.value === '{}')", id_of(film)));
  // A value set by script raises no change event, so one is sent by hand. Closing with ok, where
  // the earlier dialog was cancelled, is what should keep the copied options.
  in_console(
      fmt::format("(() => {{ const s = $('genCopy'); s.value = '{}'; s.dispatchEvent(new Event('change')); "
                  "$('dlgCue').close('ok'); }})()",
                  id_of(film)));
  const bool copied = wait_until(
      [&] {
        // Looked up anew in the show, not read from the page: the test is whether the options
        // arrived in the input itself.
        const CuePtr now = step.app.shared->find_cue(photo->id);
        return now && now->opts.color == "#1e88e5" && now->opts.go == "Cut";
      },
      10s);
  step.check(copied, "Copy From video -> anh: {}", copied);
  return {};
}

// Puts the output on the very monitor that holds the console, leaves it with Escape, and then
// makes sure that the shortcut back asks first and that a refusal changes nothing.
static Result<> leave_full_screen(Step& step) {
  const ChannelPtr channel = get_channel(step.app, 0);
  const Rect console = web_window_rect("main").value_or(Rect{});
  const auto monitors = list_monitors();
  // Takes the first monitor in the list that the console touches. For a window across two monitors
  // that may be either of them.
  const auto on =
      std::ranges::find_if(monitors, [&](const MonitorInfo& monitor) { return monitor.rect.overlaps(console); });
  if (on == monitors.end()) return fail("monitor");
  OutputSettings settings;
  settings.monitor = on->device;
  apply_output_settings(*channel, settings);
  // Sends the new state of the outputs on, as the page is expected to warn of the shared screen
  // just below.
  emit_outputs(step.app);
  const auto same = [&] { return build_output_status(*channel).same_screen; };
  // The released flag is read only after the status has reported the shared screen.
  const bool covered = wait_until(same, 5s) && !channel->released;
  step.check(covered && wait_for_console("S.output?.sameScreen === true"),
             "man chieu = man dieu khien ({}): canh bao trung man {}, dang phu man hinh {}", on->device, same(),
             !channel->released);

  // One press is not the way out: it takes three in a row.
  for (int i = 0; i < 3; ++i) press_key("main", "Escape");
  const bool released = wait_until([&] { return channel->released.load(); }, 5s);
  step.check(released, "Esc x3: dau ra roi man hinh {}", released);
  const bool kept = photograph_console(step, "after_esc.jpg");
  step.note("giao dien sau khi thoat: {}", kept);

  // The shortcut is sent only after the page has been given time to learn that the output is
  // released.
  wait_for_console("S.output?.released === true");
  // Goes to the document as an event made in the page, unlike the Escape presses above, which are
  // sent to the window.
  in_console(
      "void document.dispatchEvent(new KeyboardEvent('keydown', {key: 'F', code: 'KeyF', ctrlKey: true, shiftKey: "
      "true, bubbles: true}))");
  const bool asked = wait_for_console("$('dlgConfirm').open");
  photograph_console(step, "confirm.jpg");
  step.check(asked, "Ctrl+Shift+F: hop thoai nhac cach thoat: {}", asked);
  in_console("document.querySelector('dialog[open]')?.close('cancel')");
  std::this_thread::sleep_for(1s);  // long enough for a return that must not come
  // The flag is checked again after the pause: cancelling the question must not bring the output
  // back.
  step.check(channel->released, "Huy: van an {}", channel->released.load());
  return {};
}

// Makes the page believe that a monitor has been plugged in, and checks that refusing the offer
// leaves the output in its window.
static Result<> new_monitor(Step& step) {
  const ChannelPtr channel = get_channel(step.app, 0);
  // An empty monitor name stands for the output in a window.
  const auto in_window = [&] { return get_output_settings(*channel).monitor.empty(); };
  step.check(in_window(), "dau ra: che do thu 1 man hinh {}", in_window());
  // Replaces the page's memory of monitors with a made-up name. The ones really attached are then
  // missing from it and look new.
  in_console("{ knownMons = ['FAKE-OLD']; void checkNewMonitor(); }");
  const bool asked = wait_for_console("document.querySelector('dialog[open]')");
  // The text of the dialog goes into the report with its white space drawn together and cut at 160
  // characters.
  step.check(
      asked, "hop thoai man moi: {} {}", asked,
      in_console("(document.querySelector('dialog[open]')?.textContent || '').replace(/\\s+/g, ' ').slice(0, 160)")
          .text_or(""));
  step.note("anh: {}", photograph_console(step, "dialog.jpg"));
  in_console("document.querySelector('dialog[open]')?.close('cancel')");
  std::this_thread::sleep_for(1s);  // long enough for a move that must not come
  step.check(in_window(), "Huy: van che do thu {}", in_window());
  return {};
}

namespace {

// Index, count and whether it plays, for what is on Program. Empty when the engine does not answer
// or Program holds nothing. The index counts from 1.
std::optional<std::tuple<uint32_t, uint32_t, bool>> program_item(Step& step) {
  const auto state = step.app.engine->query(first_screen(step));
  if (!state || !state->program) return std::nullopt;
  return std::tuple(state->program->info.item_index, state->program->info.item_count, state->program->info.playing);
}

// Saves a new list through the same kind of command that other inputs use, and returns the cue
// found under the id in the reply. A reply that is no id, or an id that the show does not know, is
// a failure.
Result<CuePtr> save_list(Step& step, std::string_view name, std::string_view kind,
                         const std::vector<std::string>& files, uint32_t seconds) {
  const Json id = TRY(command(step, "list_save",
                              {{"id", Json()},
                               {"name", name},
                               {"kind", kind},
                               {"files", files},
                               {"intervalS", seconds},
                               {"shuffle", false},
                               {"looped", true}}));
  const CuePtr cue = step.app.shared->find_cue(TRY(parse_uuid(id.text_or(""))));
  if (!cue) return fail(fmt::format("{} cue", kind));
  return cue;
}

void note_cue(Step& step, std::string_view label, const CuePtr& cue) {
  // Health starts as Unknown until the input has been examined. If it still is after 10 s, the
  // check below fails, since only Ok passes. The cue must be in the show, as the result of the
  // lookup is used unchecked.
  wait_until([&] { return step.app.shared->find_cue(cue->id)->health != CueHealth::Unknown; }, 10s);
  const CuePtr now = step.app.shared->find_cue(cue->id);
  step.check(now->health == CueHealth::Ok, "{}: kind {}, {} {}", label, shown(now->kind), shown(now->health),
             fmt::join(now->issues, " / "));
}

// Two seconds of silence.
std::vector<uint8_t> silence() {
  // Two seconds of 48000 samples with 4 bytes each: 2 x 48000 x 4 = 384000.
  constexpr uint32_t length = 384000;
  // A header of 44 characters in which the dots hold the places of the numbers. The offsets below
  // count from its start.
  std::string head = "RIFF....WAVEfmt ....................data....";
  // Writes the lowest byte first. 48000 is BB80 in hexadecimal, so the bytes are 80, BB, 0, 0.
  const auto put = [&](size_t at, uint32_t value, int bytes) {
    for (int i = 0; i < bytes; ++i) head[at + static_cast<size_t>(i)] = static_cast<char>(value >> (8 * i));
  };
  // The whole file without its first 8 bytes: 44 + 384000 - 8 = 384036.
  put(4, length + 36, 4);
  put(16, 16, 4);
  put(20, 1, 2);
  put(22, 2, 2);
  put(24, 48000, 4);
  // Must agree with the other fields: 48000 samples a second times 2 channels times 2 bytes is
  // 192000, and one sample of both channels takes 4 bytes.
  put(28, 192000, 4);
  put(32, 4, 2);
  put(34, 16, 2);
  put(40, length, 4);
  std::vector<uint8_t> file(head.begin(), head.end());
  // The added bytes are zero, which is silence for 16-bit samples.
  file.resize(head.size() + length);
  return file;
}

}  // namespace

// Tests a list of pictures that changes by the clock, then a list of sounds that moves on when a
// file ends.
static Result<> file_lists(Step& step) {
  place_output(step);
  std::vector<std::string> pictures;
  for (const char* name : {"heavy_photo.jpg", "selftest_red_green.png", "selftest_transparent.png"})
    pictures.push_back((step.samples / name).string());
  const CuePtr photos = TRY(save_list(step, "Anh su kien", "photos", pictures, 2));
  note_cue(step, "photos", photos);
  TRY(show_on_program(step, photos));

  // Every change of the picture, with the seconds since the one before.
  const auto follow = [&](size_t changes, std::chrono::seconds limit) {
    std::vector<uint32_t> items;
    std::vector<double> seconds;
    auto last = std::chrono::steady_clock::now();
    wait_until(
        [&] {
          const auto item = program_item(step);
          if (item && (items.empty() || items.back() != std::get<0>(*item))) {
            const auto now = std::chrono::steady_clock::now();
            // Rounded to tenths: 2.04 s becomes 2.0.
            seconds.push_back(std::round(std::chrono::duration<double>(now - last).count() * 10) / 10);
            last = now;
            items.push_back(std::get<0>(*item));
          }
          return items.size() > changes;
        },
        limit);
    return std::pair(items, seconds);
  };
  // Whichever was the first to be seen: they change every two seconds.
  const auto in_order = [](const std::vector<uint32_t>& seen, size_t changes, uint32_t count) {
    return seen.size() == changes + 1 && std::ranges::adjacent_find(seen, [&](uint32_t one, uint32_t next) {
                                           return next != one % count + 1;
                                         }) == seen.end();
  };
  const MachineTime machine;
  const auto [items, seconds] = follow(3, 20s);
  // The first time is the wait for the first sighting, and the second may begin in the middle of
  // an interval. Only the last two are full intervals and are judged. The length is tested first,
  // so skipping two entries stays within the list.
  const bool evenly = seconds.size() == 4 && std::ranges::all_of(seconds.begin() + 2, seconds.end(),
                                                                 [](double time) { return time > 1.4 && time < 4; });
  step.check(in_order(items, 3, 3), "tu chuyen: {} sau {} s; {}", shown(items), shown(seconds), shown(program_item(step)));
  step.check_speed(machine, evenly, "deu dan: {}", evenly);
  TRY(press(step, Action::NextItem));
  // The last change has only just been seen and the next is due after two seconds. A change within
  // 1.5 s therefore speaks for the action and not for the clock.
  const bool next = wait_until(
      [&] {
        const auto item = program_item(step);
        return item && !items.empty() && std::get<0>(*item) == items.back() % 3 + 1;
      },
      1500ms);
  step.check(next, "Next: {}", shown(program_item(step)));

  // Red on the left and green on the right is the second file. The list goes round, so the wait
  // can catch it from whichever item it starts.
  const auto second_picture = [](const Picture& seen) {
    return is_red(seen.average({5, 5, 45, 95})) && is_green(seen.average({55, 5, 95, 95}));
  };
  const bool followed = second_picture(TRY(see_program(step, "photo2.jpg", second_picture)));
  step.check(followed, "chup anh 2: {}", followed);

  step.keep("a.wav", silence());
  step.keep("b.wav", silence());
  // The interval is 0 here: the two files last two seconds each and the list has to move on by
  // itself at their end.
  const CuePtr sounds = TRY(save_list(step, "Nhac nen", "videos",
                                      {(step.evidence / "a.wav").string(), (step.evidence / "b.wav").string()}, 0));
  note_cue(step, "list", sounds);
  TRY(show_on_program(step, sounds));
  const auto sequence = follow(2, 30s).first;
  step.check(in_order(sequence, 2, 2), "list tu chuyen: {}", shown(sequence));

  in_console(fmt::format("void openListDialog(S.show.cues.find((c) => c.id === '{}'))", id_of(photos)));
  const bool open = wait_for_console("$('dlgList').open && $('listFiles').children.length === 3");
  step.check(open && photograph_console(step, "dialog.jpg"), "hop thoai: {}", open);
  return {};
}

// Builds a picture of three layers, a photo at the back, a keyed picture and a film, and follows
// it from Preview to Program and on to the screen.
static Result<> multi_layer(Step& step) {
  place_output(step);
  const auto cues = TRY(add_inputs(step, {"heavy_photo.jpg", "selftest_red_green.png", "video/v1080p30_h264.mp4"}));
  TRY(edit_input(step, cues[2], [](Cue& cue) { cue.muted = true; }));
  std::vector<LayerCfg> layers;
  for (const CuePtr& cue : cues) layers.push_back({cue->id, {}});
  // The areas sampled below fit offsets counted in half screens. Zoom 0.5 at x 0.5 has its centre
  // at 75 percent and covers 50 to 100. The film, with zoom 0.33 at x -0.61, has its centre at
  // 19.5 and covers about 3 to 36.
  layers[1].layout.zoom = layers[1].layout.x = 0.5f;
  layers[1].layout.chroma = true;
  layers[2].layout.zoom = 0.33f;
  layers[2].layout.x = -0.61f;
  layers[2].layout.y = 0.61f;
  const Json id =
      TRY(command(step, "multi_save",
                  {{"id", Json()}, {"name", "Canh ghep"}, {"layers", record_to_json(layers)}, {"proxy", Json()}}));
  const CuePtr view = step.app.shared->find_cue(TRY(parse_uuid(id.text_or(""))));
  if (!view) return fail("multi cue");
  note_cue(step, "cue", view);

  TRY(preview(step, view));
  // Gives no layers for an empty bus and for one that renders something else, so the callers need
  // not tell the cases apart.
  const auto items = [](const std::optional<BusState>& bus) {
    const auto* multi = bus ? std::get_if<RenderMulti>(&bus->render) : nullptr;
    return multi ? multi->items : std::vector<MultiItem>();
  };
  const ChannelSnapshot ready = TRY(read_channel(step));
  step.check(items(ready.preview).size() == 3, "Preview: {}",
             shown(std::optional(std::tuple(shown(ready.preview->info.state), items(ready.preview).size() == 3))));
  step.note("giao dien (Preview + o input): {}", photograph_console(step, "main.jpg"));

  TRY(take(step));
  // One layer that is a running video is enough. The other layers are still pictures.
  const auto film_plays = [&](const ChannelSnapshot& state) {
    return std::ranges::any_of(items(state.program), [](const MultiItem& item) {
      const auto* video = std::get_if<RenderVideo>(&item.render);
      return video && video->playing;
    });
  };
  const auto on_air = wait_for_channel(step, [&](const ChannelSnapshot& state) {
    return state.program && state.program->info.playing && film_plays(state);
  });
  step.check(on_air.has_value(), "Program (dang phat, video lop con playing): {}",
             on_air ? "Some((true, true))" : "None");
  // The film at the lower left moves; the red half at the right stays, its green half lets the photo through.
  constexpr Region film{4, 70, 30, 95}, red{52, 30, 72, 70}, keyed{78, 30, 90, 70};
  std::optional<Picture> first;
  // The reference is taken only once the colours are right, so a picture from before the change
  // cannot become it. The film area must then differ from the reference, which takes a second
  // picture at least.
  const auto composed = [&](const Picture& seen) {
    if (!is_red(seen.average(red)) || is_green(seen.average(keyed)) || brightness(seen.average(keyed)) < 150)
      return false;
    if (!first) first = seen;
    return first->difference(seen, film) > 1;
  };
  const Picture seen = TRY(see_program(step, "program.jpg", composed, 20s));
  step.check(composed(seen), "chup man chieu: Some(true), do {}, xanh bi khoa {}", shown(seen.average(red)),
             shown(seen.average(keyed)));

  in_console(fmt::format("void openMultiDialog(S.show.cues.find((c) => c.id === '{}'))", id_of(view)));
  const bool open = wait_for_console("$('dlgMulti').open && $('multiLayers').children.length === 3");
  step.check(open && photograph_console(step, "dialog.jpg"), "hop thoai: {}", open);
  return {};
}

// The frame presses the console's own way out afterwards.
static Result<> quit(Step& step) {
  // Present because the table below asks for one argument for this scenario.
  const std::string& file = step.arguments[0];
  const auto shown = show_on_program(step, TRY(add_inputs(step, {file}))[0]);
  // Written whether or not the input came up, with the outcome in the line.
  log_info("zuno::selftest", "EVAL-QUIT: dang chieu {} = {}; bam Thoat tu giao dien", file, shown.has_value());
  return shown;
}

Scenarios console_scenarios() {
  // Static, so that the table outlives the call that returns it.
  static constexpr Scenario all[] = {
      {.id = "quit", .title = "Thoat khi dang chieu", .run = quit, .arguments = 1, .leaves_itself = true},
      {"ui", "Giao dien", views},
      {"list", "Input danh sach", file_lists},
      {"multi", "Input nhieu lop", multi_layer},
      {"general", "Tab General cua input", general_options},
      {"fsescape", "Thoat FULLSCREEN khi chi co 1 man hinh", leave_full_screen},
      {"hotplug", "Cam them man hinh", new_monitor},
  };
  return all;
}

}  // namespace zuno::scenario
