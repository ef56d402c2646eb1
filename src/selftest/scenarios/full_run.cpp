// --selftest: the main roads one after the other, each finding a named check of one table.

#include <algorithm>
#include <chrono>
#include <thread>

#include "base/log.h"
#include "base/text.h"
#include "commands/inputs.h"
#include "platform/web_window.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"
#include "state/log_ring.h"

namespace zuno::scenario {

using namespace std::chrono_literals;

namespace {

struct Table {
  std::string rows;
  int passed = 0, count = 0;

  void record(bool good, std::string_view name, std::string detail) {
    log_info("zuno::selftest", "SELFTEST {} {} :: {}", good ? "PASS" : "FAIL", name, detail);
    std::ranges::replace(detail, '|', '/');  // it would begin a new column
    rows += fmt::format("| {} | {} | {} |\n", good ? "PASS" : "**FAIL**", name, detail);
    passed += good;
    ++count;
  }
};

CuePtr find_by_ending(Step& step, std::string_view ending) {
  for (const CuePtr& cue : step.app.shared->cues()) {
    if (cue->source.ends_with(ending)) return cue;
  }
  return nullptr;
}

void check_language(Step& step, Table& table) {
  const std::string before(language_code(ui_language()));
  const std::string page =
      "document.querySelector('[data-act=new]').textContent + '|' + "
      "document.querySelector('[data-act=settings]').textContent"
      " + '|' + document.documentElement.lang";
  const auto speaks = [&](std::string_view code, std::string_view expected) {
    (void)command(step, "set_language", {{"lang", code}});
    std::string seen;
    wait_until([&] { return (seen = in_console(page).text_or("")) == expected; }, 3s);
    return seen;
  };
  const std::string vietnamese = "Mới|Cài đặt|vi", english = "New|Settings|en";
  const std::string vi = speaks("vi", vietnamese), en = speaks("en", english);
  (void)command(step, "set_language", {{"lang", before}});
  table.record(vi == vietnamese && en == english, "Doi ngon ngu giao dien EN <-> VI khi dang chay",
               fmt::format("vi={} en={}", shown(std::optional(vi)), shown(std::optional(en))));
}

// A cut shows the old picture or the new one, never black or half of it, however long the new one takes to decode.
Result<> check_cut(Step& step, Table& table, const CuePtr& picture) {
  const CuePtr photo = TRY(add_inputs(step, {"heavy_photo.jpg"}))[0];
  const ChannelSnapshot before = TRY(read_channel(step));
  TRY(show_on_program(step, picture));
  const auto is_old = [](const Picture& seen) {
    return is_red(seen.average({5, 5, 45, 95})) && is_green(seen.average({55, 5, 95, 95}));
  };
  TRY(see_program(step, "04_cu.png", is_old));
  TRY(preview(step, photo));
  TRY(press(step, Action::Take));
  std::vector<Picture> others;  // what was seen that is not the old picture, each once
  const auto start = std::chrono::steady_clock::now();
  auto changed = start;
  while (std::chrono::steady_clock::now() < (others.empty() ? start + 40s : changed + 2s)) {
    auto now = look_at_program(step);
    if (!now || is_old(*now) || (!others.empty() && now->difference(others.back()) < 1)) continue;
    others.push_back(std::move(*now));
    changed = std::chrono::steady_clock::now();
  }
  for (size_t i = 0; i < others.size(); ++i) keep_picture(step, fmt::format("04_moi_{}.png", i + 1), others[i]);
  table.record(others.size() == 1, "CUT sang anh nang: khong khung den hay do dang",
               fmt::format("{} hinh moi", others.size()));
  TRY(preview(step, before.program->cue, before.program->info.item_index));
  TRY(take(step));
  const auto is_back = [&](const Picture& seen) { return !others.empty() && seen.difference(others.back()) > 20; };
  TRY(see_program(step, "04_lai.png", is_back, 40s));
  return {};
}

// Program is a page of a document, not the first.
Result<> check_curtains(Step& step, Table& table) {
  const Picture open = TRY(see_program(step, "04_truoc.png"));
  const auto is_open = [&](const Picture& seen) { return seen.difference(open) < 1; };
  TRY(press(step, Action::Black));
  const auto dark = [](const Picture& seen) { return brightness(seen.average({})) < 10; };
  const Picture black = TRY(see_program(step, "05_black.png", dark));
  table.record(dark(black) && TRY(read_channel(step)).program, "BLACK che man chieu, Program van giu",
               shown(black.average({})));
  TRY(press(step, Action::Restore));
  table.record(is_open(TRY(see_program(step, "06_mo_lai.png", is_open))), "Mo lai sau BLACK", "");

  TRY(press(step, Action::Hold));
  const uint32_t item = TRY(read_channel(step)).program->info.item_index;
  TRY(press(step, Action::PrevStep));
  TRY(wait_for_channel(step, [&](const ChannelSnapshot& state) { return state.program->info.item_index == item - 1; }));
  std::this_thread::sleep_for(1s);  // long enough for a change that must not be seen
  table.record(is_open(TRY(see_program(step, "07_hold.png"))), "HOLD giu hinh dang chieu", "");
  TRY(press(step, Action::Restore));
  const auto changed = [&](const Picture& seen) { return !is_open(seen); };
  table.record(changed(TRY(see_program(step, "08_mo_lai.png", changed))), "Mo lai sau HOLD: trang moi", "");
  return {};
}

// Where the console draws what is on Program, on the screen.
Rect program_tile() {
  const Json box = in_console(
      "(() => { const r = $('pgmFrame').getBoundingClientRect(); return {x: r.x, y: r.y, w: r.width, h: r.height}; "
      "})()");
  const Rect window = web_window_rect("main").value_or(Rect{});
  const auto part = [&](std::string_view key) { return int32_t(box[key].number_or(0)); };
  return {window.x + part("x"), window.y + part("y"), part("w"), part("h")};
}

// How soon after the audience the operator sees a change, and in which colours. Slow machines are slower: the times
// are only told.
Result<> check_program_tile(Step& step, Table& table, const CuePtr& picture) {
  const Rect output{20, 620, 640, 360};
  place_output(step, {}, output);
  const CuePtr blue = TRY(add_colour(step, "#1d4ed8", "Xanh"));
  const auto colour_in = [](Rect area) -> std::optional<Rgb> {
    auto image = grab_screen_rect({area.x + area.w / 8, area.y + area.h / 4, area.w / 4, area.h / 2}, 32, 18);
    return image ? std::optional(Picture(std::move(*image)).average({})) : std::nullopt;
  };
  std::vector<int64_t> lags;
  for (int round = 0; round < 6; ++round) {
    const bool to_blue = round % 2 == 0;
    TRY(preview(step, to_blue ? blue : picture));
    const Rect tile = program_tile();
    TRY(press(step, Action::Take));
    const auto start = std::chrono::steady_clock::now();
    const auto arrives = [&](Rect area) -> std::optional<int64_t> {
      while (std::chrono::steady_clock::now() < start + 5s) {
        const auto now = colour_in(area);
        if (to_blue ? is_blue(now) : is_red(now)) {
          return std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start)
              .count();
        }
      }
      return std::nullopt;
    };
    const auto on_output = arrives(output), in_tile = arrives(tile);
    if (on_output && in_tile) lags.push_back(*in_tile - *on_output);
  }
  table.record(lags.size() == 6, "O Program dong bo voi man chieu",
               fmt::format("tre o Program so voi man chieu: {} ms", shown(lags)));
  return {};
}

Result<> run_checks(Step& step, Table& table) {
  place_output(step, {}, {940, 90, 960, 540});
  std::vector<std::string> files;
  for (const char* name :
       {"selftest_red_green.png", "selftest_red_green.tiff", "anim_test.pdf", "khong_ton_tai.pdf", "ghi_chu.txt"}) {
    files.push_back((step.samples / name).string());
  }
  const size_t added = add_source_files(step.app, files);
  table.record(added == 4, "Them cue (bo qua dinh dang khong ho tro)", fmt::format("{} cue", added));
  const auto health = [&](std::string_view ending) {
    const CuePtr cue = find_by_ending(step, ending);
    return cue ? cue->health : CueHealth::Unknown;
  };
  const bool missing = wait_until([&] { return health("khong_ton_tai.pdf") == CueHealth::Error; }, 10s);
  table.record(missing, "Tep khong ton tai bi danh dau loi", shown(health("khong_ton_tai.pdf")));

  const CuePtr picture = find_by_ending(step, ".png"), tiff = find_by_ending(step, ".tiff"),
               pdf = find_by_ending(step, "anim_test.pdf");
  if (!picture || !tiff || !pdf) return fail("khong co cue");
  TRY(show_on_program(step, picture));
  const auto red_left = [](const Picture& seen) { return is_red(seen.average({0, 0, 50, 100})); };
  const Picture first = TRY(see_program(step, "01_image.png", red_left));
  table.record(red_left(first), "TAKE anh PNG len Program (chup dau ra that)",
               "mau trung binh " + shown(first.average({0, 0, 50, 100})));

  TRY(show_on_program(step, tiff));
  const ChannelSnapshot with_tiff = TRY(read_channel(step));
  const auto* image = std::get_if<RenderImage>(&with_tiff.program->render);
  table.record(image && image->path.ends_with(".png"), "TIFF duoc chuyen sang PNG de phat",
               record_to_json(with_tiff.program->render).dump());

  TRY(preview(step, pdf, 2));
  const ChannelSnapshot before = TRY(read_channel(step));
  table.record(before.preview->info.item_index == 2 && before.preview->info.item_count == 4,
               "Preview PDF trang 2/4 (Program khong doi)", "program=" + before.program->cue->display_name);
  table.record(before.program->cue->id == tiff->id, "Chon Preview khong doi Program", "");

  TRY(take(step));
  const Picture page2 =
      TRY(see_program(step, "02_pdf_p2.png", [&](const Picture& seen) { return seen.difference(first) > 20; }));
  TRY(press(step, Action::NextStep));
  const ChannelSnapshot next = TRY(wait_for_channel(
      step, [](const ChannelSnapshot& state) { return state.program && state.program->info.item_index == 3; }));
  const auto changed = [&](const Picture& seen) { return seen.difference(page2) > 1; };
  table.record(changed(TRY(see_program(step, "03_pdf_p3.png", changed))), "PDF Next -> trang 3, dau ra doi",
               fmt::format("trang {}", next.program->info.item_index));

  TRY(check_cut(step, table, picture));
  TRY(check_curtains(step, table));
  TRY(check_program_tile(step, table, picture));
  step.app.engine->send(request::EndProgram{0});
  const auto dark = [](const Picture& seen) { return brightness(seen.average({})) < 10; };
  const Picture end = TRY(see_program(step, "05_end.png", dark));
  table.record(dark(end) && !TRY(read_channel(step)).program, "Ket thuc Program: man chieu den",
               shown(end.average({})));
  check_language(step, table);
  return {};
}

}  // namespace

static Result<> full_run(Step& step) {
  const auto start = std::chrono::steady_clock::now();
  Table table;
  if (auto done = run_checks(step, table); !done)
    table.record(false, "Kich ban bi dung giua chung", done.error().full());
  step.passed = table.passed == table.count;
  step.report = fmt::format(
      "# Tu kiem thu Zuno\n\nThoi diem: {}  \nThoi gian chay: {:.1f} s  \nKet qua: **{} / {} PASS**\n\n| | Kiem thu | "
      "Chi tiet |\n|---|---|---|\n{}",
      local_time(), std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(), table.passed,
      table.count, table.rows);
  return {};
}

Scenarios full_run_scenarios() {
  static constexpr Scenario all[] = {
      {"selftest", "Tu kiem thu Zuno", full_run, 0, "--selftest", "app_selftest"},
  };
  return all;
}

}  // namespace zuno::scenario
