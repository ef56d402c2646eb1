// --selftest: the main roads one after the other, each finding a named check of one table.

#include <algorithm>
#include <chrono>
#include <thread>

#include "base/log.h"
#include "base/text.h"
#include "commands/inputs.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"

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
               render_spec_to_value(with_tiff.program->render).dump());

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

  for (const auto& [curtain, name] : {std::pair(Action::Black, "BLACK che man chieu, Program van giu"),
                                      std::pair(Action::Hold, "HOLD giu hinh dang chieu")}) {
    const bool black = curtain == Action::Black;
    const Picture open = TRY(see_program(step, fmt::format("04_{}_truoc.png", shown(curtain))));
    TRY(press(step, curtain));
    if (!black) TRY(press(step, Action::PrevStep));
    const auto covered = [&](const Picture& seen) {
      return black ? brightness(seen.average({})) < 10 : seen.difference(open) < 1;
    };
    const Picture seen = TRY(see_program(step, fmt::format("04_{}.png", shown(curtain)), covered));
    table.record(covered(seen), name, shown(seen.average({})));
    TRY(press(step, Action::Restore));
    const auto uncovered = [&](const Picture& now) {
      return black ? now.difference(open) < 1 : now.difference(open) > 1;
    };
    table.record(uncovered(TRY(see_program(step, fmt::format("04_{}_sau.png", shown(curtain)), uncovered))),
                 fmt::format("Mo lai sau {}", shown(curtain)), "");
  }

  step.app.engine->send(request::EndProgram{0});
  const auto dark = [](const Picture& seen) { return brightness(seen.average({})) < 10; };
  const Picture end = TRY(see_program(step, "05_end.png", dark));
  table.record(dark(end) && !TRY(read_channel(step)).program, "Ket thuc Program: man chieu den",
               shown(end.average({})));
  check_language(step, table);
  return {};
}

}  // namespace

Result<> full_run(Step& step) {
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

}  // namespace zuno::scenario
