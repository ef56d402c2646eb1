// --selftest: the main roads one after the other, each finding a named check of one table.

#include <algorithm>
#include <chrono>
#include <thread>

#include "base/text.h"
#include "commands/inputs.h"
#include "model/atomic_file.h"
#include "output/channel_management.h"
#include "output/channels.h"
#include "output/curtain.h"
#include "output/program_monitor.h"
#include "output/status.h"
#include "platform/screen_capture.h"
#include "platform/web_window.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"
#include "selftest/slide_show_checks.h"
#include "state/log_ring.h"

namespace zuno::scenario {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

// The order matters to find_by_ending, which returns the first match: ".png" has to meet the red
// and green picture before the transparent one. Eight of the nine names become cues. The .txt is
// refused for its format, while the .pptx that is not on disk is still added and must later turn
// to Error.
constexpr const char* samples[] = {"selftest_red_green.png", "selftest_red_green.tiff", "selftest_transparent.png",
                                   "anim_test.pdf",          "anim_test.pptx",          "anim_test_legacy.ppt",
                                   "heavy_60p.pdf",          "khong_ton_tai.pptx",      "ghi_chu.txt"};

// Whole milliseconds on a steady clock, rounded down: 1.9 ms gives 1. Changes to the wall clock do
// not disturb it.
int64_t ms_since(Clock::time_point start) {
  return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
}

// Takes the first cue in list order whose source path has this ending, or nullptr when none has.
// ".ppt" finds the legacy deck and not the .pptx files, because the match is on the very end of
// the path.
CuePtr find_by_ending(Step& step, std::string_view ending) {
  for (const CuePtr& cue : step.app.shared->cues()) {
    if (cue->source.ends_with(ending)) return cue;
  }
  return nullptr;
}

// Slide 2, step 1 is "2.1".
std::string place_of(const ChannelSnapshot& state) {
  // An empty Program gives "None", so places can be compared and printed without a check for null
  // first.
  return state.program ? fmt::format("{}.{}", state.program->info.item_index, state.program->info.step) : "None";
}
// Matches by cue id and not by pointer, and refuses a state still in transition, so a wait ends
// once the cue has fully arrived. The cue is captured by value, which lets the predicate outlive
// the caller's variable.
auto is_on_program(const CuePtr& cue) {
  return [cue](const ChannelSnapshot& state) {
    return state.program && state.program->cue->id == cue->id && !state.program->info.in_transition;
  };
}
// Wants the exact "item.step" text with no transition running. A deck still fading into "2.0" does
// not count yet, so a picture taken after the wait shows the finished slide.
auto stands_at(std::string place) {
  return [place](const ChannelSnapshot& state) {
    return state.program && place_of(state) == place && !state.program->info.in_transition;
  };
}
// What Program comes to, whether or not it is what was waited for.
Result<ChannelSnapshot> settle(Step& step, const std::function<bool(const ChannelSnapshot&)>& reached,
                               std::chrono::seconds limit = 10s) {
  // A timeout here is no error: the present state is read and returned, and the caller compares it
  // and records a failed row. Using wait_for_channel directly under TRY would end the whole run
  // instead.
  if (auto state = wait_for_channel(step, reached, limit)) return state;
  return read_channel(step);
}

// Dark and lit are not opposites. Dark needs zero lit samples and lit needs more than five, so a
// picture with three lit samples is neither and satisfies no wait for one or the other.
bool is_dark(const Picture& seen) { return lit_samples(seen.pixels()) == 0; }
bool is_lit(const Picture& seen) { return lit_samples(seen.pixels()) > 5; }
// Byte for byte, stricter than a small difference: one changed pixel value is enough to fail. The
// HOLD check depends on this.
bool is_same(const Picture& seen, const Picture& other) { return seen.pixels().bytes == other.pixels().bytes; }
// Holds a reference to the other picture, so that picture must stay alive and unassigned for as
// long as the predicate is used.
auto differs_from(const Picture& other) {
  return [&other](const Picture& seen) { return seen.difference(other) > 0.2; };
}

void check_language(Step& step, CheckTable& table) {
  const std::string before(language_code(ui_language()));
  // Joins two button texts and the document language into one string, such as "New|Settings|en",
  // so one comparison shows that both the labels and the page's lang attribute have followed.
  const std::string page =
      "document.querySelector('[data-act=new]').textContent + '|' + "
      "document.querySelector('[data-act=settings]').textContent"
      " + '|' + document.documentElement.lang";
  // Switches the language, then asks the console again and again for up to 10 s. It returns the
  // last text seen, matching or not, so the table can show what was there after a timeout.
  const auto speaks = [&](std::string_view code, std::string_view expected) {
    (void)command(step, "set_language", {{"lang", code}});
    std::string seen;
    wait_until([&] { return (seen = in_console(page).text_or("")) == expected; }, 10s);
    return seen;
  };
  const std::string vietnamese = "Mới|Cài đặt|vi", english = "New|Settings|en";
  // Vietnamese first, then English: whichever language the run began with, at least one of the two
  // calls has to make a real change. The starting language is set again before the result is
  // recorded.
  const std::string vi = speaks("vi", vietnamese), en = speaks("en", english);
  (void)command(step, "set_language", {{"lang", before}});
  table.record(vi == vietnamese && en == english, "Doi ngon ngu giao dien EN <-> VI khi dang chay",
               fmt::format("vi={} en={}", shown(std::optional(vi)), shown(std::optional(en))));
}

// A cut shows the old picture or the new one, never black or half of it, however long the new one takes to decode.
Result<> check_cut(Step& step, CheckTable& table, const CuePtr& picture) {
  const CuePtr photo = TRY(add_inputs(step, {"heavy_photo.jpg"}))[0];
  const ChannelSnapshot before = TRY(read_channel(step));
  TRY(show_on_program(step, picture));
  // Looks at each half with a 5 percent margin, which keeps the outer edges and the seam between
  // red and green out of the averages.
  const auto is_old = [](const Picture& seen) {
    return is_red(seen.average({5, 5, 45, 95})) && is_green(seen.average({55, 5, 95, 95}));
  };
  // The old picture must really be on the output before TAKE, or a late frame of what came earlier
  // would be counted as a new picture.
  TRY(see_program(step, "04_cu.png", is_old));
  TRY(preview(step, photo));
  TRY(press(step, Action::Take));
  std::vector<Picture> others;  // what was seen that is not the old picture, each once
  const auto start = Clock::now();
  auto changed = start;
  // Waits up to 40 s for the first new picture, then until 2 s have passed without another. If a
  // black frame shows at 1.0 s and the photo at 1.5 s, the loop runs to 3.5 s and counts two
  // pictures, which fails the check.
  while (Clock::now() < (others.empty() ? start + 40s : changed + 2s)) {
    auto now = look_at_program(step);
    // Skips failed grabs, the old picture, and frames that differ by less than 1 from the last one
    // kept. Only a visible change adds a picture and starts the 2 s again.
    if (!now || is_old(*now) || (!others.empty() && now->difference(others.back()) < 1)) continue;
    others.push_back(std::move(*now));
    changed = Clock::now();
  }
  for (size_t i = 0; i < others.size(); ++i) keep_picture(step, fmt::format("04_moi_{}.png", i + 1), others[i]);
  table.record(others.size() == 1, "CUT sang anh nang: khong khung den hay do dang",
               fmt::format("{} hinh moi", others.size()));
  // Puts back the cue and page that were on Program at the start, so something must be on air when
  // this check is called.
  TRY(preview(step, before.program->cue, before.program->info.item_index));
  TRY(take(step));
  // With no new picture seen there is nothing to compare with, so this stays false and the wait
  // below runs to its limit.
  const auto is_back = [&](const Picture& seen) { return !others.empty() && seen.difference(others.back()) > 20; };
  TRY(see_program(step, "04_lai.png", is_back, 40s));
  return {};
}

// The console's Program tile follows what the audience sees.
Result<> check_program_tile(Step& step, CheckTable& table, const CuePtr& picture, const CuePtr& disc) {
  constexpr std::string_view name = "O Program dong bo voi man chieu";
  const ChannelPtr screen = get_channel(step.app, 0);
  const OutputSettings before = get_output_settings(*screen);
  place_output(step, {}, {20, 620, 640, 360});
  const WindowId output = native_window(window_label("program", *screen)), tile = program_monitor_window();
  const auto grabber = TRY(open_pixel_grabber());
  // Reads one pixel of a window, or nothing when the grab fails. Bytes are stored blue, green,
  // red, so they are turned round for Rgb. Rows are stepped by pitch, which may be wider than
  // width times 4. In a 640 by 360 grab the point is x 256, y 180.
  const auto colour_in = [&](WindowId window) -> std::optional<Rgb> {
    const auto seen = grabber->grab_window(window);
    if (!seen) return std::nullopt;
    // Beside the middle: red in one picture, blue in the other.
    const uint8_t* pixel = seen->pixels + size_t(seen->height / 2) * seen->pitch + size_t(seen->width * 2 / 5) * 4;
    return Rgb(pixel[2], pixel[1], pixel[0]);
  };
  if (!wait_until([&] { return is_window_shown(tile); }, 10s)) {
    table.record(false, name, "o Program khong bat duoc");
  } else {
    // Started before the rounds, because record_speed below takes it together with the verdict on
    // the measured times.
    const MachineTime machine;
    std::vector<int64_t> lags, changes;
    int furthest = 0;
    for (int round = 0; round < 7; ++round) {
      // Even rounds go to the blue disc and odd ones back to the red and green picture, so each
      // TAKE changes the sampled colour. This relies on the picture being on Program at entry;
      // after seven rounds the disc is left there.
      const bool to_blue = round % 2 == 0;
      TRY(preview(step, to_blue ? disc : picture));
      std::this_thread::sleep_for(400ms);  // the console draws it in Preview
      TRY(press(step, Action::Take));
      const auto start = Clock::now();
      // Stores the time at which a window first has the new colour and then leaves it alone, so
      // later passes of the loop cannot move it.
      const auto note = [&](std::optional<int64_t>& at, WindowId window) {
        if (!at && (to_blue ? is_blue(colour_in(window)) : is_red(colour_in(window)))) at = ms_since(start);
      };
      std::optional<int64_t> on_output, in_tile;
      // Both windows are polled in turn against the same start, until each has changed or 5 s are
      // over. The lag is tile minus output, and is negative when the tile changes first.
      while ((!on_output || !in_tile) && Clock::now() < start + 5s) {
        note(on_output, output);
        note(in_tile, tile);
        std::this_thread::sleep_for(1ms);
      }
      if (round == 0 || !on_output || !in_tile) continue;  // the first one warms up
      changes.push_back(*on_output);
      lags.push_back(*in_tile - *on_output);
      const auto [r, g, b] = colour_in(output).value_or(Rgb{});
      const auto [r2, g2, b2] = colour_in(tile).value_or(Rgb{});
      // Keeps the largest gap in a single colour channel over the counted rounds. Both windows
      // have reached the new colour by now, so this compares the shades and not the timing.
      furthest = std::max({furthest, std::abs(r - r2), std::abs(g - g2), std::abs(b - b2)});
    }
    std::vector<int64_t> sorted = lags;
    std::ranges::sort(sorted);
    // Six rounds count, and one of them may be missing. Sorted lags of 10, 12, 20, 30, 40 and 130
    // ms pass: the element at index 3 is 30, within 50, and just one lag is above 120.
    const bool in_time = sorted.size() >= 5 && sorted[sorted.size() / 2] <= 50 &&
                         std::ranges::count_if(sorted, [](int64_t lag) { return lag > 120; }) <= 1;
    const std::string detail =
        fmt::format("tre o Program so voi man chieu: {} ms (man chieu doi sau TAKE {} ms); lech mau {}", shown(lags),
                    shown(changes), furthest);
    // A wrong colour is a plain failure, since no slow machine explains it. The lag alone goes
    // through record_speed.
    if (furthest >= 26)
      table.record(false, name, detail);
    else
      table.record_speed(machine, in_time, name, detail);
  }
  place_output(step, before, {before.window_x, before.window_y, before.window_w, before.window_h});
  return {};
}

// A document whose pages take long to draw.
Result<> check_heavy_document(Step& step, CheckTable& table, const CuePtr& document) {
  TRY(preview(step, document, 1));
  const auto taken = Clock::now();
  TRY(press(step, Action::Take));
  TRY(wait_for_channel(step, is_on_program(document)));
  const int64_t take_ms = ms_since(taken);
  // Time for the following pages to be drawn ahead, since the page turns below are judged as turns
  // to pages already rendered.
  std::this_thread::sleep_for(1200ms);
  const MachineTime machine;
  std::vector<std::optional<int64_t>> times;
  int black = 0;
  for (int i = 0; i < 6; ++i) {
    const auto begun = Clock::now();
    // The page turn is handed over as a callback, so the sending and the watching for a change
    // belong to one 800 ms observation. It yields the time to the change, if one was seen, and the
    // number of black frames.
    const ScreenChange change = watch_change(
        step,
        [&] {
          step.app.engine->send(request::ProgramCommand{first_screen(step), Action::NextStep});
        },
        800ms);
    times.push_back(change.ms);
    black += change.black;
    // Counted from the start of the turn and not from the end of watching, so turns begin about
    // 1050 ms apart however soon the change was seen.
    std::this_thread::sleep_until(begun + 1050ms);
  }
  table.record(black == 0, "Doi trang PDF (Cut) khong loe den - chup lien tuc",
               fmt::format("{} khung den; TAKE {} ms", black, take_ms));
  // A turn with no change seen has no time and fails this as surely as one of 400 ms or more.
  const bool quick = std::ranges::all_of(times, [](const auto& ms) { return ms && *ms < 400; });
  table.record_speed(machine, quick, "Doi trang PDF da render truoc: dau ra doi < 400 ms", shown(times));

  const MachineTime at_jump;
  const auto jumped = Clock::now();
  step.app.engine->send(request::ProgramGoto{first_screen(step), 45});
  // Asked straight after the jump to a page not yet drawn. The reply must already name page 45,
  // and its delay tells whether drawing holds up the engine: under 150 ms is wanted, though the
  // picture itself may take up to 10 s.
  const ChannelSnapshot answer = TRY(read_channel(step));
  const int64_t answered = ms_since(jumped);
  // The page number changes before the picture does, so the path of the rendered image is what
  // tells that page 45 has arrived.
  const auto shows_it = [](const ChannelSnapshot& state) {
    const auto* image = state.program ? std::get_if<RenderImage>(&state.program->render) : nullptr;
    return image && image->path.contains("-p45-");
  };
  const bool came = wait_for_channel(step, shows_it, 10s).has_value();
  const std::string detail = fmt::format("engine tra loi {} ms, trang hien sau {} ms", answered, ms_since(jumped));
  constexpr std::string_view name = "Nhay toi trang chua render khong chan engine";
  if (!answer.program || answer.program->info.item_index != 45)
    table.record(false, name, detail);
  else
    table.record_speed(at_jump, came && answered < 150, name, detail);
  TRY(see_program(step, "03b_pdf_heavy_p45.png"));
  return {};
}

// The deck has 3, 1, 1 and 0 animation steps.
Result<> check_slide_show(Step& step, CheckTable& table, const CuePtr& deck, const CuePtr& document) {
  TRY(preview(step, deck));
  const auto drawn = [](const ChannelSnapshot& state) {
    return state.preview && !state.preview->info.thumbnails.empty() &&
           std::ranges::none_of(state.preview->info.thumbnails, &std::string::empty);
  };
  const MachineTime while_drawn;
  const ChannelSnapshot still = TRY(settle(step, drawn, 30s));
  const SessionInfo info = still.preview ? still.preview->info : SessionInfo{};
  // The counts must match exactly and the preview must be a still one. Thumbnails that are merely
  // late go to record_speed instead, so a wrong count is never put down to a slow machine.
  const bool is_right = !info.live_preview && info.step_counts == std::vector<uint32_t>{3, 1, 1, 0};
  constexpr std::string_view still_name = "Preview PPTX tinh: thumbnail + so buoc [3,1,1,0]";
  const std::string found = fmt::format("{} state={} err={}", shown(info.step_counts), shown(info.state), shown(info.error));
  if (is_right) table.record_speed(while_drawn, drawn(still), still_name, found);
  else table.record(false, still_name, found);

  const MachineTime machine;
  const auto taken = Clock::now();
  TRY(press(step, Action::Take));
  const ChannelSnapshot on_air = TRY(wait_for_channel(step, is_on_program(deck), 90s));
  constexpr std::string_view name = "TAKE PPTX: slide show PowerPoint tren dau ra";
  const std::string needed = fmt::format("{} ms", ms_since(taken));
  // Being on Program is not enough: without a slide show window the deck is shown some other way,
  // and that fails outright, however quick it was.
  if (!show_window(on_air)) table.record(false, name, needed);
  else table.record_speed(machine, ms_since(taken) < 30000, name, needed);

  Picture last = TRY(see_program(step, "04_ppt_s1_c0.png", is_lit));
  std::vector<std::string> places;
  int changed = 0;
  // Starts from 1.0. Three steps use up slide 1, the fourth press moves to 2.0 and the fifth plays
  // that slide's one animation. Each press must change both the reported place and the picture.
  for (const char* expected : {"1.1", "1.2", "1.3", "2.0", "2.1"}) {
    TRY(press(step, Action::NextStep));
    places.push_back(place_of(TRY(settle(step, stands_at(expected)))));
    const Picture now = TRY(see_program(step, fmt::format("05_ppt_next{}.png", places.size()), differs_from(last)));
    // Compared before `last` is assigned, because differs_from refers to it. Each step is thus
    // measured against the picture just before it and not against the first slide.
    changed += differs_from(last)(now);
    last = now;
  }
  table.record(places == std::vector<std::string>{"1.1", "1.2", "1.3", "2.0", "2.1"} && changed == 5,
               "Next Step PowerPoint tung animation (qua transition)",
               fmt::format("{} ; khung doi {}/5", fmt::join(places, " "), changed));

  TRY(preview(step, document, 4));
  // Slide 3 of the deck that is on air: a Preview of the same file is the case most likely to move
  // the running show. The place is compared with the last one found, so an earlier failure is not
  // counted again here.
  TRY(preview(step, deck, 3));
  const std::string place = place_of(TRY(read_channel(step)));
  table.record(place == places.back(), "Chon Preview (ke ca cung tep PPT) khong doi Program",
               fmt::format("truoc {} sau {}", places.back(), place));
  // From 2.1 the animations of slide 2 are used up, so the next step must open slide 3 at 3.0.
  TRY(press(step, Action::NextStep));
  const std::string next = place_of(TRY(settle(step, stands_at("3.0"))));
  table.record(next == "3.0", "Program van nhan lenh sang slide moi (khong bi Paused)", next);
  return {};
}

// Writes the list of outputs first and then brings the channels into line with it. The lock lasts
// for the assignment alone and is released before match_output_channels runs.
Result<> set_screens(Step& step, const std::vector<OutputSettings>& screens) {
  step.app.shared->show.lock()->outputs = screens;
  return match_output_channels(step.app, screens);
}

// The strip of small pictures above the console's panes, in pixels: open, folded, open again.
std::vector<int> fold_strip() {
  std::vector<int> heights;
  wait_for_console("document.querySelectorAll('#multiview .mvscr').length > 1");
  // The strip may have been left folded, as the stored mvCollapsed tells. It is opened first so
  // that the three heights start from the open state.
  in_console("{ if (LS.get('mvCollapsed') === '1') $('mvToggle').click(); }");
  for (const char* is_there :
       {"$('multiview').offsetHeight > 100", "$('multiview').offsetHeight < 60", "$('multiview').offsetHeight > 100"}) {
    wait_for_console(is_there);
    heights.push_back(int(in_console("$('multiview').offsetHeight").number_or(0)));
    // Clicks after the first and second heights but not after the third, which leaves the strip
    // open. A wait that times out still adds the height found, so there are three entries for the
    // caller to index.
    if (heights.size() < 3) in_console("{ $('mvToggle').click(); }");
  }
  return heights;
}

// Other screens come, are worked and go, while the first one's slide show stands where it is.
Result<> check_other_screens(Step& step, CheckTable& table, const CuePtr& deck, const CuePtr& picture) {
  const OutputSettings first = get_output_settings(*get_channel(step.app, 0));
  OutputSettings second, third;
  second.name = "Màn 2";
  third.name = "Màn 3";
  // Judges the screen the step is turned to at the moment of the call, so the blocks below turn
  // back to the first screen before using it.
  const auto deck_runs = [&] {
    const auto state = read_channel(step);
    return state && is_on_program(deck)(*state) && show_window(*state);
  };

  TRY(set_screens(step, {first, second}));
  size_t count = list_channels(step.app).size();
  const ChannelPtr middle = get_channel(step.app, 1);
  // Kept as text now, because the window is looked up by this name after its channel has been
  // removed.
  const std::string middle_window = window_label("program", *middle);
  table.record(count == 2 && middle->index == 1 && has_web_window(middle_window) && step.app.engine->query(middle->window_number),
               "Them kenh dau ra thu 2", fmt::format("{} kenh", count));
  const std::vector<int> heights = fold_strip();
  table.record(heights[0] > 100 && heights[1] > 0 && heights[1] < 60 && heights[2] == heights[0],
               "Nut thu gon / mo rong dai multiview",
               fmt::format("cao: mo {} -> thu gon {} -> mo lai {}", heights[0], heights[1], heights[2]));

  const std::string before = place_of(TRY(read_channel(step)));
  {
    const OnScreen on_second(step, 1);
    place_output(step, second, {20, 90, 640, 360});
    TRY(preview(step, deck, 2));
    TRY(press(step, Action::Take));
    const ChannelSnapshot state = TRY(wait_for_channel(step, is_on_program(deck), 30s));
    // The deck's slide show is already running on the first screen, so the second one must get
    // slide 2 as a rendered image while the show goes on undisturbed.
    const bool still =
        std::holds_alternative<RenderImage>(state.program->render) && state.program->info.item_index == 2;
    const OnScreen on_first(step, 0);
    table.record(
        still && deck_runs(), "Kenh 2 TAKE cung PPT: anh slide tinh, kenh 1 van la slide show",
        fmt::format("kenh2 {} slide {}", record_to_json(state.program->render).dump(), state.program->info.item_index));
  }
  {
    const OnScreen on_second(step, 1);
    const Picture slide2 = TRY(see_program(step, "20_ch2_ppt_s2.png", is_lit));
    TRY(press(step, Action::NextStep));
    const ChannelSnapshot next = TRY(settle(
        step, [](const ChannelSnapshot& state) { return state.program && state.program->info.item_index == 3; }));
    const Picture slide3 = TRY(see_program(step, "21_ch2_ppt_s3.png", differs_from(slide2)));
    TRY(press(step, Action::Black));
    const Picture black = TRY(see_program(step, "22_ch2_black.png", is_dark));
    // From here to the end of the block the reads concern the first screen again. Its place must
    // equal the one noted before the second screen was used.
    const OnScreen on_first(step, 0);
    const std::string now = place_of(TRY(read_channel(step)));
    table.record(next.program && next.program->info.item_index == 3 && differs_from(slide2)(slide3) && now == before,
                 "Next kenh 2 sang slide tiep, kenh 1 khong doi",
                 fmt::format("kenh2 slide {}, kenh1 {} (truoc {})", place_of(next), now, before));
    const CurtainMode curtain = get_curtain_mode(*get_channel(step.app, 0));
    const auto seen = look_at_program(step);
    table.record(is_dark(black) && curtain == CurtainMode::None && seen && is_lit(*seen),
                 "BLACK kenh 2 khong anh huong kenh 1", fmt::format("kenh1 {}", curtain_mode_name(curtain)));
  }
  {
    const OnScreen on_second(step, 1);
    // The BLACK from the block above still covers this screen and would hide the picture.
    TRY(press(step, Action::Restore));
    TRY(show_on_program(step, picture));
    const auto red_left = [](const Picture& seen) { return is_red(seen.average({5, 5, 45, 95})); };
    const Picture seen = TRY(see_program(step, "23_ch2_image.png", red_left));
    const OnScreen on_first(step, 0);
    table.record(red_left(seen) && deck_runs(), "TAKE anh kenh 2 doc lap", shown(seen.average({})));
  }

  TRY(set_screens(step, {first, second, third}));
  // Held across the removal below, so the same channel can be followed as its index goes from 2 to
  // 1.
  const ChannelPtr last = get_channel(step.app, 2);
  {
    const OnScreen on_third(step, 2);
    place_output(step, third, {20, 480, 480, 270});
    TRY(preview(step, deck, 4));
    TRY(press(step, Action::Take));
    TRY(wait_for_channel(step, is_on_program(deck), 30s));
  }
  TRY(remove_output_channel(step.app, 1));
  const bool closed = !has_web_window(middle_window);
  // Asked by window number and not by position, since the position is what the removal changes.
  // Slide 4 must still be on this channel under the same number.
  const auto moved = step.app.engine->query(last->window_number);
  count = list_channels(step.app).size();
  table.record(closed && count == 2 && last->index == 1 && moved && is_on_program(deck)(*moved) &&
                   moved->program->info.item_index == 4 && deck_runs(),
               "Bo kenh o giua: kenh sau don len va van chieu, cua so kenh bo da dong",
               fmt::format("kenh3 -> vi tri {} {}, cua so dong: {}", last->index + 1, moved ? place_of(*moved) : "None",
                           closed));
  TRY(set_screens(step, {first}));
  count = list_channels(step.app).size();
  table.record(count == 1 && deck_runs(), "Bo het kenh phu, kenh 1 van chieu", fmt::format("{} kenh", count));
  return {};
}

// Over a running slide show.
Result<> check_curtains(Step& step, CheckTable& table) {
  const Picture open = TRY(see_program(step, "05_truoc.png", is_lit));
  TRY(press(step, Action::Black));
  const Picture black = TRY(see_program(step, "06_black.png", is_dark));
  table.record(is_dark(black), "BLACK phu len slide show", fmt::format("non-black={}", lit_samples(black.pixels())));
  TRY(press(step, Action::Restore));
  // Allows a difference below 1 from the picture taken before BLACK, so tiny variations do not
  // matter but a missing slide does.
  const auto is_open = [&](const Picture& seen) { return seen.difference(open) < 1; };
  table.record(is_open(TRY(see_program(step, "07_restore.png", is_open))), "Khoi phuc sau BLACK");

  TRY(press(step, Action::Hold));
  const Picture held = TRY(see_program(step, "08_hold.png"));
  const std::string before = place_of(TRY(read_channel(step)));
  TRY(press(step, Action::NextStep));
  // Needed because the held output shows nothing of the step: the engine's state is the one sign
  // that Program has moved underneath.
  const auto moved = [&](const ChannelSnapshot& state) {
    return place_of(state) != before && !state.program->info.in_transition;
  };
  const std::string now = place_of(TRY(wait_for_channel(step, moved)));
  std::this_thread::sleep_for(1s);  // long enough for a change that must not be seen
  // Two conditions: the held frame was the open slide and not black, and after the step the output
  // is still that frame byte for byte.
  table.record(is_same(TRY(see_program(step, "09_hold_after_next.png")), held) && is_open(held),
               "HOLD giu nguyen khung hinh khi Program doi ben duoi", fmt::format("{} -> {}", before, now));
  TRY(press(step, Action::Restore));
  const Picture after = TRY(see_program(step, "10_after_hold.png", differs_from(held)));
  table.record(differs_from(held)(after) && is_lit(after), "Bo HOLD hien trang thai moi");
  return {};
}

// Shows leave Program and come back where they were.
Result<> check_source_changes(Step& step, CheckTable& table, const CuePtr& deck, const CuePtr& disc,
                              const CuePtr& legacy) {
  const ChannelSnapshot before = TRY(read_channel(step));
  const WindowId window = show_window(before).value_or(0);
  TRY(show_on_program(step, disc));
  // The old show's window is kept and moved far to the left, out of sight, instead of being
  // closed. That lets it resume at its place later in this check.
  const auto is_parked = [&] {
    const auto place = get_window_rect(window);
    return place && place->x < -10000;
  };
  table.record(wait_until(is_parked, 10s), "Doi nguon: slide show cu ve trang thai cho (ngoai dau ra, giu vi tri)",
               "vi tri " + place_of(before));
  // The middle must be blue and two opposite corners nearly black, so transparency that came out
  // white or let the former slide through would fail.
  const auto disc_on_black = [](const Picture& seen) {
    return is_blue(seen.average({45, 45, 55, 55})) && brightness(seen.average({0, 0, 10, 10})) < 10 &&
           brightness(seen.average({90, 90, 100, 100})) < 10;
  };
  const Picture seen = TRY(see_program(step, "11_transparent_png.png", disc_on_black));
  table.record(
      disc_on_black(seen), "PNG trong suot tren nen den",
      fmt::format("goc {}, giua {}", shown(seen.average({0, 0, 10, 10})), shown(seen.average({45, 45, 55, 55}))));

  TRY(preview(step, legacy));
  TRY(press(step, Action::Take));
  TRY(wait_for_channel(step, is_on_program(legacy), 90s));
  TRY(press(step, Action::NextStep));
  const std::string place = place_of(TRY(settle(step, stands_at("1.1"))));
  table.record(place == "1.1", "PPT 97-2003 tren Program", place);
  TRY(see_program(step, "12_legacy_ppt.png", is_lit));

  std::vector<std::string> told;
  bool resumed = true;
  // The legacy deck is on Program when this begins, so taking the first deck parks it and taking
  // it again must find it at 1.1. It comes last on purpose: the next checks expect it on air. Both
  // pairs need the same type for the braced list, hence the explicit std::string.
  for (const auto& [cue, expected] : {std::pair(deck, place_of(before)), std::pair(legacy, std::string("1.1"))}) {
    TRY(preview(step, cue));
    const auto start = Clock::now();
    TRY(press(step, Action::Take));
    TRY(wait_for_channel(step, is_on_program(cue)));
    const std::string found = place_of(TRY(settle(step, stands_at(expected))));
    told.push_back(fmt::format("{} ms {} (can {})", ms_since(start) - 200, found, expected));
    resumed = resumed && found == expected && is_lit(TRY(see_program(step, "12b_resume.png", is_lit)));
  }
  table.record(resumed, "Doi qua lai 2 tep PowerPoint: chieu tiep dung vi tri",
               fmt::format("{}", fmt::join(told, " | ")));
  return {};
}

// `on_air` stays on Program.
Result<> check_missing_file(Step& step, CheckTable& table, const CuePtr& missing, const CuePtr& on_air) {
  // Sent as a bare request, because the state waited for next is an error and not a finished
  // Preview.
  step.app.engine->send(request::LoadPreview{missing, {}, first_screen(step)});
  const auto failed = [&](const ChannelSnapshot& state) {
    return state.preview && state.preview->cue->id == missing->id && state.preview->info.state == SessionState::Error;
  };
  const ChannelSnapshot state = TRY(settle(step, failed, 30s));
  table.record(failed(state), "Preview tep loi hien loi", state.preview ? state.preview->info.error.value_or("") : "");
  TRY(press(step, Action::Take));
  std::this_thread::sleep_for(800ms);  // long enough for a take that must not come
  // Program must still be on the former cue. There is no event to wait for when a take is refused,
  // which is why the pause above comes first.
  table.record(is_on_program(on_air)(TRY(read_channel(step))), "TAKE tep loi bi tu choi, Program giu nguyen");
  return {};
}

// Red until it gets the key that turns pages.
Result<> check_web_page(Step& step, CheckTable& table) {
  // A page made on the spot that turns green on ArrowRight alone, so the colour proves that Next
  // Step arrived as that key and was handled by the page's own script.
  const std::filesystem::path file = step.evidence / "trang_web.html";
  TRY(write_file_atomic(file,
                        "<body style='margin:0;background:rgb(200,0,0)'><script>addEventListener('keydown',"
                        "e=>{if(e.key==='ArrowRight')document.body.style.background='rgb(0,200,0)'})</script>",
                        false));
  TRY(show_on_program(step, TRY(add_inputs(step, {file.string()}))[0]));
  const auto red = [](const Picture& seen) { return is_red(seen.average({})); };
  const Picture before = TRY(see_program(step, "14_browser_before_key.png", red));
  table.record(red(before), "Cua so trinh duyet (Canva) hien tren vung dau ra", shown(before.average({})));
  TRY(press(step, Action::NextStep));
  const auto green = [](const Picture& seen) { return is_green(seen.average({})); };
  const Picture after = TRY(see_program(step, "15_browser_after_key.png", green));
  table.record(green(after), "Gui phim -> toi trang web qua CDP (khong can focus)", shown(after.average({})));
  return {};
}

// Returns once Program is really empty, so what follows does not meet the former cue. A timeout is
// passed on as an error.
Result<> end_program(Step& step) {
  step.app.engine->send(request::EndProgram{first_screen(step)});
  TRY(wait_for_channel(step, [](const ChannelSnapshot& state) { return !state.program; }));
  return {};
}

// Runs on one show from start to end, each part starting from what the part before left on
// Program. A TRY that fails ends the run at that point, while a row recorded as failed lets it go
// on.
Result<> run_checks(Step& step, CheckTable& table) {
  place_output(step, {}, {940, 90, 960, 540});
  TRY(end_program(step));
  // Emptied so that find_by_ending can meet nothing but the samples added below.
  step.app.shared->show.lock()->cues.clear();
  std::vector<std::string> files;
  for (const char* name : samples) files.push_back((step.samples / name).string());
  const size_t added = add_source_files(step.app, files);
  table.record(added == 8, "Them cue (bo qua dinh dang khong ho tro)", fmt::format("{} cue", added));
  const CuePtr picture = find_by_ending(step, ".png"), tiff = find_by_ending(step, ".tiff"),
               disc = find_by_ending(step, "transparent.png"), pdf = find_by_ending(step, "anim_test.pdf"),
               deck = find_by_ending(step, "anim_test.pptx"), legacy = find_by_ending(step, ".ppt"),
               heavy = find_by_ending(step, "heavy_60p.pdf"), missing = find_by_ending(step, "khong_ton_tai.pptx");
  if (!picture || !tiff || !disc || !pdf || !deck || !legacy || !heavy || !missing) return fail("khong co cue");

  // Looks the cue up again by id on each call, so the health is the one in the list now and not
  // the one in the pointer taken earlier.
  const auto health = [&](const CuePtr& cue) { return step.app.shared->find_cue(cue->id)->health; };
  const auto is_known = [&](const CuePtr& cue) { return health(cue) != CueHealth::Unknown; };
  const MachineTime while_examined;
  const bool examined = wait_until([&] { return is_known(deck) && is_known(legacy); }, 60s);
  std::vector<std::string> healths;
  for (const CuePtr& cue : step.app.shared->cues()) healths.push_back(cue->display_name + "=" + shown(cue->health));
  table.record_speed(while_examined, examined, "Phan tich PPT/PPTX + kiem tra tep", fmt::format("{}", fmt::join(healths, ", ")));
  const bool found_out = wait_until([&] { return health(missing) == CueHealth::Error; }, 10s);
  table.record(found_out, "Tep khong ton tai bi danh dau loi", shown(health(missing)));

  TRY(show_on_program(step, picture));
  // The left half is enough here, and it serves the TIFF below as well, which must show the same
  // red side.
  const auto red_left = [](const Picture& seen) { return is_red(seen.average({0, 0, 50, 100})); };
  const Picture first = TRY(see_program(step, "01_image.png", red_left));
  table.record(red_left(first), "TAKE anh PNG len Program (chup dau ra that)",
               "mau trung binh " + shown(first.average({0, 0, 50, 100})));
  TRY(check_program_tile(step, table, picture, disc));

  TRY(show_on_program(step, tiff));
  const ChannelSnapshot with_tiff = TRY(read_channel(step));
  const auto* image = std::get_if<RenderImage>(&with_tiff.program->render);
  table.record(image && image->path.ends_with(".png") && red_left(TRY(see_program(step, "01b_tiff.png", red_left))),
               "TIFF duoc chuyen sang PNG de phat", record_to_json(with_tiff.program->render).dump());

  TRY(preview(step, pdf, 2));
  const ChannelSnapshot before = TRY(read_channel(step));
  table.record(before.preview->info.item_index == 2 && before.preview->info.item_count == 4,
               "Preview PDF trang 2/4 (Program khong doi)", "program=" + before.program->cue->display_name);
  // The TIFF was taken just before, and loading page 2 of the PDF into Preview must not have
  // replaced it.
  table.record(before.program->cue->id == tiff->id, "Chon Preview khong doi Program");

  TRY(take(step));
  const Picture page2 =
      TRY(see_program(step, "02_pdf_p2.png", [&](const Picture& seen) { return seen.difference(first) > 20; }));
  TRY(press(step, Action::NextStep));
  const ChannelSnapshot next = TRY(wait_for_channel(step, stands_at("3.0")));
  const auto changed = [&](const Picture& seen) { return seen.difference(page2) > 1; };
  table.record(changed(TRY(see_program(step, "03_pdf_p3.png", changed))), "PDF Next -> trang 3, dau ra doi",
               fmt::format("trang {}", next.program->info.item_index));

  // The order is part of the checks. check_cut returns the PDF to Program; check_slide_show leaves
  // the deck running, which the other screens and the curtains need; check_source_changes ends on
  // the legacy deck, which the missing file and the recovery check then rely on.
  TRY(check_cut(step, table, picture));
  TRY(check_heavy_document(step, table, heavy));
  TRY(check_slide_show(step, table, deck, pdf));
  TRY(check_other_screens(step, table, deck, picture));
  TRY(check_curtains(step, table));
  TRY(check_source_changes(step, table, deck, disc, legacy));
  TRY(check_missing_file(step, table, missing, legacy));
  TRY(check_slide_show_recovery(step, table, legacy->id));
  TRY(end_program(step));
  TRY(check_web_page(step, table));
  TRY(end_program(step));
  const Picture end = TRY(see_program(step, "13_end.png", is_dark));
  table.record(is_dark(end), "Ket thuc Program -> dau ra den", shown(end.average({})));
  check_language(step, table);
  return {};
}

}  // namespace

static Result<> full_run(Step& step) {
  // Set before the first check, so each TAKE of the run works under the same setting whatever the
  // user had chosen.
  step.app.shared->settings.lock()->swap_on_take = false;
  const ShowBefore before(step);
  const auto start = Clock::now();
  CheckTable table;
  // An error that stops the run becomes a failed row of its own. The rows gathered so far are
  // kept, the report is still written, and passed can no longer equal count.
  if (auto done = run_checks(step, table); !done)
    table.record(false, "Kich ban bi dung giua chung", done.error().full());
  step.passed = table.passed() == table.count();
  step.report =
      fmt::format("# Tu kiem thu Zuno\n\nThoi diem: {}  \nThoi gian chay: {:.1f} s  \nKet qua: **{} / {} PASS**\n\n{}",
                  local_time(), std::chrono::duration<double>(Clock::now() - start).count(), table.passed(),
                  table.count(), table.text());
  return {};
}

// The program ends while a slide show is on air, as it may on any evening.
static Result<> leave_show_running(Step& step) {
  const CuePtr deck = TRY(add_inputs(step, {"anim_test.pptx"}))[0];
  TRY(preview(step, deck));
  TRY(press(step, Action::Take));
  // Turned into a bool instead of being passed on with TRY, so that the cue is still taken out of
  // the show and the show saved when the deck does not come up.
  const bool on_air = wait_for_channel(step, is_on_program(deck), 90s).has_value();
  log_info("zuno::selftest", "SELFTEST: thoat khi PowerPoint dang chieu tren Program: {}", on_air);
  {
    // The block ends the lock before the save below. The cue goes from the list while the deck
    // stays on Program, since nothing here ends it.
    auto changed = step.app.shared->show.lock();
    std::erase_if(changed->cues, [&](const CuePtr& cue) { return cue->id == deck->id; });
  }
  step.app.shared->autosave_and_emit_show();
  if (!on_air) return fail("PowerPoint khong len Program");
  return {};
}

Scenarios full_run_scenarios() {
  // Static, so the table outlives the call that returns it. `leave` is kept apart from `run`,
  // because it has to finish with a slide show still on air, whereas full_run ends with Program
  // empty.
  static constexpr Scenario all[] = {
      {.id = "selftest",
       .title = "Tu kiem thu Zuno",
       .run = full_run,
       .option = "--selftest",
       .folder = "app_selftest",
       .keeps_files = true,
       .leave = leave_show_running},
  };
  return all;
}

}  // namespace zuno::scenario
