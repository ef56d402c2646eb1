// The buttons on the tiles of the inputs, one input seen large, and the edges between the console's parts.

#include <cmath>
#include <thread>

#include "output/channels.h"
#include "platform/monitors.h"
#include "platform/picture_scaling.h"
#include "platform/screen_capture.h"
#include "platform/web_window.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

using namespace std::chrono_literals;

namespace {

// Builds a script expression for one part of one tile, to which callers add what they want to do
// or ask. The search starts in the list and goes by the input's id, so the order of the tiles
// doesn't matter.
std::string button_of(const CuePtr& cue, std::string_view kind) {
  return fmt::format("document.querySelector('#cueList .tile[data-id=\"{}\"] {}')", cue->id.text(), kind);
}
// Overlays are counted from 1 here and from 0 in the page.
std::string overlay_button(size_t slot) { return fmt::format(".tovl[data-slot=\"{}\"]", slot - 1); }
// The comma makes the whole expression a plain 0, so the script always has a simple value to give
// back.
void click(const CuePtr& cue, std::string_view kind) { in_console(button_of(cue, kind) + ".click(), 0"); }
void right_click(const CuePtr& cue, std::string_view kind) {
  // A real right click isn't needed: the event bubbles, so a handler further up the page gets it
  // too, and it can be cancelled like one from the mouse.
  in_console(button_of(cue, kind) + ".dispatchEvent(new MouseEvent('contextmenu', {bubbles: true, cancelable: true})), 0");
}

bool holds(Step& step, size_t slot, bool preview, const CuePtr& cue) {
  // A null input asks the opposite question, whether the slot is empty.
  const auto item = get_overlay_slots(*get_channel(step.app, 0), preview)[slot - 1];
  return cue ? item && item->cue_id == cue->id : !item;
}

// Until the audience's or the operator's picture is this input.
bool comes(Step& step, const CuePtr& cue, std::optional<BusState> ChannelSnapshot::*bus) {
  // The member pointer chooses the bus, so one wait serves both Program and Preview. An empty bus
  // just keeps it waiting.
  return wait_for_channel(step, [&](const ChannelSnapshot& state) { return state.*bus && (state.*bus)->cue->id == cue->id; }, 10s).has_value();
}

// Opens this input in the large view and closes it again.
Result<> look_closely(Step& step, const CuePtr& cue, size_t number, std::string_view file, const Expectation& expected) {
  // Both clocks start before the click, so the time the page needs to handle it counts as well.
  const MachineTime machine;
  const auto start = std::chrono::steady_clock::now();
  const auto passed = [&] {
    return std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start).count();
  };
  click(cue, ".tview");
  const auto is_open = [] { return is_window_shown(native_window("inputview")); };
  while (!is_open() && passed() < 3000) std::this_thread::sleep_for(10ms);
  const bool opened = is_open();
  // Read before the slower work below, so that grabbing the picture doesn't count as time to open.
  const int64_t ms = passed();

  // A window that can't be measured becomes an empty rectangle, which then fails the size test.
  const Rect view = web_window_rect("inputview").value_or(Rect{}), console = web_window_rect("main").value_or(Rect{});
  bool in_the_middle = false;
  for (const MonitorInfo& monitor : list_monitors()) {
    const Rect& all = monitor.rect;
    // The monitor that counts is the one under the middle of the console, tested with a rectangle
    // of a single pixel.
    if (!all.overlaps({console.x + console.w / 2, console.y + console.h / 2, 1, 1})) continue;
    // Centres may differ by less than 20 pixels. One side over four fifths is enough, since a
    // picture of another shape can't fill both: on 1920 x 1080, a view 1600 wide passes whatever
    // its height.
    in_the_middle = std::abs(view.x + view.w / 2 - all.x - all.w / 2) < 20 && std::abs(view.y + view.h / 2 - all.y - all.h / 2) < 20 &&
                    (view.w > all.w * 4 / 5 || view.h > all.h * 4 / 5);
  }
  const auto grabber = TRY(open_pixel_grabber());
  std::optional<Picture> seen;
  const bool shows_it = wait_until([&] {
    const auto pixels = grabber->grab_window(native_window("inputview"));
    // Scaled to one fixed size, so pictures from any monitor can be compared with each other. The
    // last one is kept even when it isn't the expected one, for the saved file.
    if (pixels) seen = Picture(BgraImage{scale_picture(*pixels, {960, 540}), 960, 540});
    return seen && expected(*seen);
  }, 10s);
  if (seen) keep_picture(step, file, *seen);

  evaluate_script("inputview", "document.body.click(), 0");
  const MachineTime at_end;
  // Two waits keep speed and function apart: 800 ms decides whether it closed quickly, and the
  // longer one whether it closed at all. A slow machine then fails at most the first.
  const bool closed = wait_until([&] { return !is_open(); }, 800ms);
  const bool closes = closed || wait_until([&] { return !is_open(); }, 15s);
  step.check(opened && in_the_middle && shows_it && closes, "xem lon input {}: giua man hinh + lon {}, chup {}", number, in_the_middle, shows_it);
  step.check_speed(machine, opened && ms < 500, "hien sau {} ms", ms);
  step.check_speed(at_end, opened && closed, "bam -> tat {}", closed);
  return {};
}

// An element that isn't there measures 0.
double length_of(std::string_view element, std::string_view side) {
  return in_console(fmt::format("document.querySelector('{}').getBoundingClientRect().{}", element, side)).number_or(0);
}

void drag(std::string_view element, double right, double down) {
  // Measured before the button goes down, because the element moves along with the drag.
  const double x = length_of(element, "x") + length_of(element, "width") / 2, y = length_of(element, "y") + length_of(element, "height") / 2;
  const auto mouse = [&](MouseEvent event, double part, bool held) {
    send_mouse("main", event, x + part * right, y + part * down, held);
    std::this_thread::sleep_for(30ms);
  };
  mouse(MouseEvent::Move, 0, false);
  mouse(MouseEvent::Press, 0, true);
  // Ten equal steps: a drag by -150 moves 15 pixels at a time and ends exactly at the full
  // distance, where the button is released.
  for (int i = 1; i <= 10; ++i) mouse(MouseEvent::Move, i / 10.0, true);
  mouse(MouseEvent::Release, 1, false);
}

Result<> move_edges(Step& step) {
  // The sizes before the drag, which must be read first, as only the growth is judged.
  const double height = length_of(".bottom", "height"), width = length_of(".panel.audio", "width");
  // Both edges move away from the part they enlarge: up for the lower area, left for the mixer.
  drag("#splitBottom", 0, -150);
  drag("#splitMixer", -120, 0);
  const auto grown = [](std::string_view element, std::string_view side, double before, double by) {
    // Within 25 pixels of the expected growth: 300 before and 150 more accepts anything between
    // 425 and 475.
    return wait_until([&] { return std::abs(length_of(element, side) - before - by) < 25; }, 3s);
  };
  const bool higher = grown(".bottom", "height", height, 150), wider = grown(".panel.audio", "width", width, 120);
  const std::string kept = in_console("LS.get('split.bottom') + ' ' + LS.get('split.mixer')").text_or("");
  // The blank after px is the one that joins the two values, so this asks that the first of them
  // was stored with its unit.
  step.check(higher && wider && kept.contains("px "), "keo co gian: vung duoi {} -> {} px, audio mixer {} -> {} px, luu {}", height,
             length_of(".bottom", "height"), width, length_of(".panel.audio", "width"), shown(kept));
  step.note("giao dien sau khi keo: {}", photograph_console(step, "split.jpg"));
  return {};
}

}  // namespace

// Presses the tiles' buttons and looks for the effect in the channel, in the picture and in the
// page. The overlays set first stay on while the large view and the edges are tried, and the Bars
// overlay is switched off only at the end.
static Result<> tiles(Step& step) {
  place_output(step, {}, {1500, 700, 400, 225});
  const auto files = TRY(add_inputs(step, {"heavy_photo.jpg", "video/v1080p30_h264.mp4"}));
  const CuePtr photo = files[0], film = files[1];
  TRY(command(step, "add_generated", {{"kind", "bars"}, {"color", ""}, {"color2", ""}, {"name", "Bars"}}));
  const CuePtr bars = step.app.shared->cues().back();
  const CuePtr blue = TRY(add_colour(step, "#1d4ed8", "Xanh"));
  // Sets a known tile size and draws the list again, because the buttons must exist before they
  // are pressed.
  in_console("{ LS.set('tileSize', 'm'); renderCues(); }");
  if (!wait_for_console(button_of(blue, ".tview"))) return fail("tiles");

  click(bars, overlay_button(2));
  right_click(blue, overlay_button(3));
  // The left click works on Program and the right one on Preview. The last test makes sure that
  // the right click didn't put the overlay on Program too.
  const bool placed = wait_until([&] { return holds(step, 2, false, bars) && holds(step, 3, true, blue); }, 5s) && holds(step, 3, false, nullptr);
  const auto shows_bars = [](const Picture& seen) {
    // Looks at the outer bars only, grey at the left edge and blue at the right.
    return is_near(seen.average({3, 20, 10, 40}), {191, 191, 191}) && is_near(seen.average({90, 20, 97, 40}), {0, 0, 191});
  };
  const bool seen = shows_bars(TRY(see_program(step, "overlay.jpg", shows_bars, 10s)));
  step.check(placed && seen, "overlay 2 Program = Bars, overlay 3 Preview = Xanh: {}", placed);

  click(photo, ".tcut");
  const bool cut = comes(step, photo, &ChannelSnapshot::program);
  // Input 2 is the film, the second one added.
  TRY(step.app.functions.run("PreviewInput", "2", ""));
  const bool previewed = comes(step, film, &ChannelSnapshot::preview);
  step.check(cut && previewed, "Cut -> Program anh: {}; video tren Preview: {}", cut, previewed);

  const auto has = [](const CuePtr& cue, size_t slot, std::string_view mark) {
    return wait_for_console(fmt::format("{}.classList.contains('{}')", button_of(cue, overlay_button(slot)), mark));
  };
  // Overlay button 2 has to say on every tile that the slot is taken, but only the tile of Bars
  // may claim it. An answer that can't be read counts as true and so fails the check.
  const bool marked = has(bars, 2, "pgm") && has(blue, 3, "pvw") && has(photo, 2, "used") &&
                      !in_console(button_of(photo, overlay_button(2)) + ".classList.contains('pgm')").bool_or(true);
  step.check(marked, "mau nut: {}", marked);
  step.note("o input: {}", photograph_console(step, "tiles.jpg"));

  // The window must exist before the first click, or the time to create it would count as time to
  // open.
  if (!wait_until([] { return has_web_window("inputview"); }, 20s)) return fail("inputview");
  const auto bright = [](const Picture& now) { return brightness(now.average({30, 30, 70, 70})) > 150; };
  // The first picture lives behind a shared pointer, so copies of this test keep comparing with
  // the same one. That picture differs by 0 from itself and can't pass; a later one must have
  // changed and not be dark.
  const auto moving = [first = std::make_shared<std::optional<Picture>>()](const Picture& now) {
    if (!*first) *first = now;
    return (*first)->difference(now) > 0.5 && brightness(now.average({})) > 60;
  };
  TRY(look_closely(step, film, 2, "view_pvw.jpg", moving));
  TRY(look_closely(step, photo, 1, "view_pgm.jpg", bright));
  TRY(look_closely(step, bars, 3, "view_bars.jpg", shows_bars));
  TRY(move_edges(step));

  click(film, ".tgo");
  // The sound setting is read before its button is pressed, since the check asks for a change and
  // not for a certain value.
  const bool gone = comes(step, film, &ChannelSnapshot::program), muted = step.app.shared->find_cue(film->id)->muted;
  click(film, ".taudio");
  const bool switched = wait_until([&] { return step.app.shared->find_cue(film->id)->muted != muted; }, 5s);
  step.check(gone && switched, "GO -> video tren Program: {}; Audio: tat tieng {} -> {}", gone, muted, step.app.shared->find_cue(film->id)->muted);
  // The same button as at the start; a second press has to empty the slot.
  click(bars, overlay_button(2));
  const bool off = wait_until([&] { return holds(step, 2, false, nullptr); }, 5s);
  // Asks again for the picture, as an empty slot alone doesn't prove that the bars have left the
  // screen.
  const auto no_bars = [&](const Picture& now) { return !shows_bars(now); };
  step.check(off && no_bars(TRY(see_program(step, "off.jpg", no_bars, 10s))), "bam lai so 2 -> tat overlay Program: {}", off);
  return {};
}

Scenarios tiles_scenarios() {
  // Static for the same reason as any table handed out by a function: it must still be there after
  // the return.
  static constexpr Scenario all[] = {{"tiles", "Nut tren o input", tiles}};
  return all;
}

}  // namespace zuno::scenario
