// PDF documents: how soon pages are there, and how steadily they follow the operator; a web page that cannot be loaded.

#include <algorithm>
#include <atomic>
#include <map>
#include <numeric>
#include <thread>

#include "base/log.h"
#include "base/numbers.h"
#include "base/thread.h"
#include "commands/cue_edit.h"
#include "media/pdf_document.h"
#include "media/pdf_renderer.h"
#include "model/cue_new.h"
#include "output/channel_management.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"
#include "state/log_ring.h"

namespace zuno::scenario {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

int64_t ms_since(Clock::time_point start) {
  return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count();
}

struct Times {
  std::vector<int64_t> ms;
  int64_t mean() const {
    // Whole milliseconds, rounded down. No samples give 0 instead of a division by zero.
    return ms.empty() ? 0 : std::accumulate(ms.begin(), ms.end(), int64_t{0}) / int64_t(ms.size());
  }
  // Sorts a copy, because the report prints `ms` in the order of the pages. With 20 samples 50
  // gives index 10 and 95 index 19; 100 would give 20 and is held at 19.
  int64_t at(size_t percent) const {
    if (ms.empty()) return 0;
    std::vector<int64_t> sorted = ms;
    std::ranges::sort(sorted);
    return sorted[std::min(sorted.size() - 1, sorted.size() * percent / 100)];
  }
  int64_t longest() const { return at(100); }
};

// The page is known by the path of the image on the bus. The dashes on both sides keep page 1 from
// matching page 12. An empty bus or another kind of content is never a page.
bool shows_page(const std::optional<BusState>& bus, uint32_t page) {
  const auto* image = bus ? std::get_if<RenderImage>(&bus->render) : nullptr;
  return image && image->path.find(fmt::format("-p{}-", page)) != std::string::npos;
}

// Milliseconds until the channel is so, asked as fast as it answers.
std::optional<int64_t> time_until(Step& step, const std::function<bool(const ChannelSnapshot&)>& reached,
                                  std::chrono::seconds limit) {
  // A query that fails is simply tried again until the limit. `reached` runs on each answer and
  // may store what it sees, as has_picture in pdf does.
  const auto start = Clock::now();
  while (Clock::now() < start + limit) {
    const auto state = step.app.engine->query(first_screen(step));
    if (state && reached(*state)) return ms_since(start);
    std::this_thread::sleep_for(5ms);
  }
  return std::nullopt;
}

// Gives the caller no result, so what became of the command shows only on the channel or the
// screen.
void send(Step& step, Action action) { step.app.engine->send(request::ProgramCommand{first_screen(step), action}); }

// The pages as they were on the screen, up to 48 on one sheet.
class ContactSheet {
 public:
  void add(const Picture& picture) {
    // Further pages are dropped without a word, which bounds the memory that a long document
    // takes.
    if (pages_.size() < 48) pages_.push_back(picture);
  }
  BgraImage draw() const {
    // Rounded up: 6 pages make one row, 7 make two.
    const auto rows = uint32_t(pages_.size() + 5) / 6;
    // Six cells of 324 x 184 in a row make 1944 pixels. Each holds a picture of 320 x 180 with a
    // border of 2 pixels in the grey that fills the sheet.
    BgraImage sheet{std::vector<uint8_t>(size_t{1944} * 184 * rows * 4, 60), 1944, 184 * rows};
    for (uint32_t i = 0; i < pages_.size(); ++i) {
      for (uint32_t y = 0; y < 180; ++y) {
        for (uint32_t x = 0; x < 320; ++x) {
          // Takes the nearest pixel without smoothing, so pictures of any size fit a cell.
          const auto [r, g, b] = pages_[i].at(x * pages_[i].width() / 320, y * pages_[i].height() / 180);
          // Page index 7 lies in row 1, column 1, so its corner is at x = 326, y = 186. The size_t
          // makes the offset a 64-bit product. Bytes go in the order blue, green, red.
          uint8_t* pixel = &sheet.bytes[((i / 6 * 184 + 2 + y) * size_t{1944} + i % 6 * 324 + 2 + x) * 4];
          pixel[0] = b;
          pixel[1] = g;
          pixel[2] = r;
        }
      }
    }
    return sheet;
  }

 private:
  std::vector<Picture> pages_;
};

}  // namespace

// Measures one document in two states: first with an empty cache, while pages are still being
// drawn, then with all of them ready. The order matters, since the second part waits for the
// drawing that the first one sets off. The report is put together at the end from the numbers
// gathered on the way.
static Result<> pdf(Step& step) {
  const std::string path = fs::absolute(step.arguments[0]).string();
  // Marks where the lines of this run begin, so that they can be cut out later and placed below
  // the finished report.
  const size_t heading = step.report.size();
  std::error_code ignored;
  const double megabytes = double(fs::file_size(path, ignored)) / (1 << 20);
  auto start = Clock::now();
  const OpenPdf document = TRY(open_pdf_document(path));
  const int64_t open_ms = ms_since(start);
  const uint32_t pages = document.page_count;
  std::map<std::string, int> sizes;
  int upright = 0;
  for (uint32_t page = 1; page <= pages; ++page) {
    const PdfPageSize size = pdf_page_size(document, page);
    // Grouped by the rounded text, so pages that differ by a fraction of a point count as one
    // size.
    ++sizes[fmt::format("{:.0f}x{:.0f} pt", size.width, size.height)];
    upright += size.width < size.height;
  }
  std::vector<std::string> size_texts;
  for (const auto& [size, count] : sizes) size_texts.push_back(fmt::format("{} × {}", size, count));

  const ShowBefore before(step);
  const Rect window = place_measured_output(step);
  step.app.shared->show.lock()->cues.clear();  // put back at the end
  // Pages from an earlier run would make the first load look fast. The folder has to go before the
  // cue is added, because adding it starts the drawing.
  fs::remove_all(TRY(identify_pdf(path))->folder, ignored);
  const CuePtr cue = TRY(add_inputs(step, {path}))[0];

  // While the pages are still being drawn.
  start = Clock::now();
  step.app.engine->send(request::LoadPreview{cue, 1, first_screen(step)});
  std::string first_picture = "không lên hình trong 60 s";
  std::vector<std::string> timeline;
  // Counts the thumbnails that already have a file, with the time since the preview was loaded. It
  // reads `start` by reference, so it may be called only until that is set anew for the drawing
  // below.
  const auto note_thumbnails = [&] {
    const auto state = step.app.engine->query(first_screen(step));
    const auto made = state && state->preview
                          ? std::ranges::count_if(state->preview->info.thumbnails,
                                                  [](const std::string& file) { return !file.empty(); })
                          : 0;
    timeline.push_back(fmt::format("{}: {}", ms_since(start), made));
  };
  // Points into `state`, which is declared out here so that the image outlives the query that
  // brought it.
  const RenderImage* image = nullptr;
  ChannelSnapshot state;
  const auto has_picture = [&](const ChannelSnapshot& now) {
    // The copy comes first: a pointer into `now` would dangle once time_until has returned.
    state = now;
    return (image = state.preview ? std::get_if<RenderImage>(&state.preview->render) : nullptr) != nullptr;
  };
  if (const auto ms = time_until(step, has_picture, 60s)) {
    first_picture = fmt::format("{} ms ({})", *ms, image->path.starts_with("zupage:") ? "trang nét" : "thumbnail tạm");
  } else {
    // No picture fails the scenario but does not end it; the remaining numbers are still worth
    // having.
    step.passed = false;
  }
  note_thumbnails();
  const auto on_program = [&](const ChannelSnapshot& now) { return now.program && now.program->cue->id == cue->id; };
  bool early_pages = true;
  const MachineTime while_drawing;
  send(step, Action::Take);
  // A take that never arrives enters the report as 30000 ms instead of ending the run.
  const int64_t first_take = time_until(step, on_program, 30s).value_or(30000);
  Times early;
  for (uint32_t page = 2; page <= std::min(pages, 16u); ++page) {
    std::this_thread::sleep_for(350ms);
    // Sends the preview to a distant page, so that Next has to compete with other drawing. The
    // result stays between 1 and `pages`: with 100 pages, page 2 leads to 28; with 10 pages, to 8.
    step.app.engine->send(request::PreviewGoto{first_screen(step), (page + 25) % pages + 1});
    std::this_thread::sleep_for(350ms);
    send(step, Action::NextStep);
    const auto ms = time_until(
        step, [&](const ChannelSnapshot& now) { return shows_page(now.program, page); }, 10s);
    // A page that does not come counts as 10000 ms, so it weighs on the mean and the longest time
    // instead of vanishing from them.
    early.ms.push_back(ms.value_or(10000));
    early_pages = early_pages && ms;
    note_thumbnails();
  }
  // Late on a busy machine, but they come.
  const auto arrives_at = [&](uint32_t page) {
    const bool came = time_until(step, [&](const ChannelSnapshot& now) { return shows_page(now.program, page); }, 60s).has_value();
    step.check(came, "Program o trang {}: {}", page, came);
  };
  // Asks whether every Next was counted, apart from the question of speed that follows. A document
  // with fewer than 16 pages must have reached its last one.
  arrives_at(std::min(pages, 16u));
  step.check_speed(while_drawing, early_pages, "trang len hinh trong 10 s khi dang render: {}", early_pages);
  // Clears the Program, so that the take measured later starts from nothing again.
  step.app.engine->send(request::EndProgram{first_screen(step)});

  start = Clock::now();
  const auto progress = [&] { return pdf_renderer().queue.progress_of(path); };
  if (!wait_until(
          [&] {
            const auto now = progress();
            // A total of 0 means that the work has not been counted yet, not that it is done.
            return now && now->total > 0 && now->done >= now->total;
          },
          600s)) {
    return fail("render trước quá 10 phút");
  }
  const double render_seconds = double(ms_since(start)) / 1000;
  const Size drawn = progress()->size;
  uint64_t cached = 0;
  for (const auto& entry : fs::directory_iterator(TRY(identify_pdf(path))->folder, ignored)) {
    // Only files in the size drawn for the output, such as "_1920x1080.jpg", are added up.
    // Thumbnails would falsify the size for each page.
    if (entry.path().filename().string().ends_with(fmt::format("_{}x{}.jpg", drawn.w, drawn.h)))
      cached += entry.file_size(ignored);
  }

  // Now that they are there.
  TRY(preview(step, cue, 1));
  std::this_thread::sleep_for(300ms);
  start = Clock::now();
  send(step, Action::Take);
  // Unlike the first take, a timeout ends the scenario here: with every page ready there is
  // nothing left to wait for.
  const int64_t take_ms = TRY([&]() -> Result<int64_t> {
    const auto ms = time_until(step, on_program, 20s);
    return ms ? Result<int64_t>(*ms) : fail("het thoi gian cho (20 s)");
  }());
  ContactSheet sheet;
  // A failed look is passed over and leaves no gap on the sheet. Single files are kept for the
  // first three pages and the last one only.
  const auto keep = [&](uint32_t page) {
    const auto picture = look_at_program(step);
    if (!picture) return;
    sheet.add(*picture);
    if (page <= 3 || page == pages) keep_picture(step, fmt::format("trang_{:03}.png", page), *picture);
  };
  std::this_thread::sleep_for(600ms);
  keep(1);
  Times steady;
  int black = 0;
  bool steady_pages = true;
  std::vector<std::string> slow, jumps;
  const MachineTime while_shown;
  for (uint32_t page = 2; page <= pages; ++page) {
    // The press happens inside watch_change, so that the watching covers the change from its
    // start.
    const ScreenChange change = watch_change(
        step, [&] { send(step, Action::NextStep); }, 1500ms);
    // 9999 stands for a page that did not change within 1.5 s. It is above 300, so such a page is
    // also listed among the slow ones.
    steady.ms.push_back(change.ms.value_or(9999));
    steady_pages = steady_pages && change.ms;
    black += change.black;
    if (steady.ms.back() > 300) slow.push_back(fmt::format("trang {}: {} ms", page, steady.ms.back()));
    keep(page);
    std::this_thread::sleep_for(160ms);
  }
  // Speed aside, the last page must be reached, or a press was lost on the way.
  arrives_at(pages);
  step.check_speed(while_shown, steady_pages, "trang doi trong 1,5 s: {}", steady_pages);
  // To the start, the end and the middle: with 101 pages to 1, 101 and 51. The loop above ended on
  // the last page, so the first jump is a long one. The jumps are only reported and do not decide
  // whether the scenario passes.
  for (const uint32_t target : {1u, pages, pages / 2 + 1}) {
    const ScreenChange change = watch_change(
        step,
        [&] {
          step.app.engine->send(request::ProgramGoto{first_screen(step), target});
        },
        3s);
    jumps.push_back(change.ms ? fmt::format("→ trang {}: {} ms", target, *change.ms)
                              : fmt::format("→ trang {}: không đổi", target));
    std::this_thread::sleep_for(300ms);
  }
  // A single black frame between pages fails the scenario, however fast the machine is.
  step.passed = step.passed && black == 0;
  keep_picture(step, "bang_trang.png", Picture(sheet.draw()));

  // Must be cut out before the next line replaces the whole report.
  const std::string judged = step.report.substr(heading);
  step.report = fmt::format("# Đánh giá trình chiếu PDF\n\nTệp: `{}`  \nThời điểm: {}\n\n", path, local_time());
  step.report += fmt::format(
      "## Tệp\n\n- {} trang, {:.1f} MB, mở tệp {} ms\n- Khổ trang: {}\n- Trang dọc: {}/{} (trên màn 16:9 sẽ có viền "
      "đen hai bên)\n\n",
      pages, megabytes, open_ms, fmt::join(size_texts, ", "), upright, pages);
  step.report += fmt::format(
      "## Lần đầu kéo tệp vào (cache trống), đầu ra {}×{}\n\n- Preview có hình sau: {}\n- TAKE trang 1: {} ms\n"
      "- Next ngay khi đang render trước, xen kẽ lướt Preview tới trang xa (trang 2-{}): trung bình **{} ms**, chậm "
      "nhất **{} ms** — {}\n"
      "- Thumbnail đã có theo thời gian (ms: số trang): {}\n\n",
      window.w, window.h, first_picture, first_take, std::min(pages, 16u), early.mean(), early.longest(),
      shown(early.ms), fmt::join(timeline, ", "));
  step.report += fmt::format(
      "## Render trước (chạy nền khi thêm cue)\n\n- Kích thước đầu ra: {}×{} px\n- Toàn bộ {} trang + thumbnail: "
      "{:.1f} s ({:.0f} ms/trang)\n"
      "- Dung lượng trên đĩa (JPEG): {:.1f} MB ({:.0f} KB/trang)\n\n",
      drawn.w, drawn.h, pages, render_seconds, render_seconds * 1000 / pages, double(cached) / (1 << 20),
      double(cached) / 1024 / pages);
  step.report += fmt::format(
      "## Trình chiếu (bấm Next lần lượt từng trang)\n\n- TAKE trang 1: {} ms\n- Độ trễ bấm → màn chiếu đổi: trung "
      "bình **{} ms**, p95 {} ms, chậm nhất {} ms\n"
      "- Khung đen khi chuyển trang (chụp liên tục): **{}**\n- Trang chậm hơn 300 ms: {}\n- Nhảy xa: {}\n\n",
      take_ms, steady.mean(), steady.at(95), steady.longest(), black,
      slow.empty() ? "không có" : fmt::format("{}", fmt::join(slow, ", ")), fmt::join(jumps, "; "));
  step.report += "Ảnh: `bang_trang.png` (tối đa 48 trang đầu), `trang_001.png`… ảnh đầu ra thật.\n\n" + judged;
  log_info("zuno::selftest", "EVAL PDF xong: {}", step.evidence.string());
  return {};
}

static Result<> pdf_benchmark(Step& step) {
  const std::string path = fs::absolute(step.arguments[0]).string();
  std::error_code ignored;
  step.report = "# Bench PDF\n\n";
  auto start = Clock::now();
  const OpenPdf document = TRY(open_pdf_document(path));
  step.note("Mo tep: {} ms, {} trang, {:.0f} MB", ms_since(start), document.page_count,
            double(fs::file_size(path, ignored)) / (1 << 20));

  struct Page {
    uint32_t number;
    std::array<int64_t, 3> ms;
  };
  // The order is relied on below: index 0 is the full size by which pages are listed, sorted and
  // drawn in several threads, and the report names the three in this order.
  constexpr std::array<Size, 3> boxes{Size{1920, 1080}, Size{960, 540}, Size{320, 180}};
  std::vector<Page> pages;
  std::array<int64_t, 3> totals{};
  for (uint32_t number = 1; number <= document.page_count; ++number) {
    Page page{number, {}};
    for (size_t i = 0; i < boxes.size(); ++i) {
      start = Clock::now();
      TRY(render_pdf_page(document, number, boxes[i]));
      // Stores the time for the page and adds the same value to the total of its size.
      totals[i] += page.ms[i] = ms_since(start);
    }
    pages.push_back(page);
  }
  step.note("Tong 1 luong: 1920x1080 {} ms, 960x540 {} ms, thumb 320x180 {} ms", totals[0], totals[1], totals[2]);
  std::vector<std::string> every;
  // Collected before the sort, so that the report lists the times in the order of the pages.
  for (const Page& page : pages) every.push_back(std::to_string(page.ms[0]));
  // Slowest at full size first; the stable sort leaves pages with equal times in document order.
  std::ranges::stable_sort(pages, std::greater(), [](const Page& page) { return page.ms[0]; });
  step.report += "\nTrang cham nhat (1920x1080 / 960x540 / thumb, ms):\n\n";
  for (size_t i = 0; i < std::min<size_t>(pages.size(), 12); ++i) {
    step.note("trang {}: {} / {} / {}", pages[i].number, pages[i].ms[0], pages[i].ms[1], pages[i].ms[2]);
  }
  step.report +=
      fmt::format("\nMoi trang (1920x1080 ms): {}\n\n## Nhieu luong (1920x1080, ca tep)\n\n", fmt::join(every, ", "));

  for (const int threads : {1, 2, 3, 4, 6}) {
    // Shared by the workers of one round: `next` hands out each page once, `drawn` counts those
    // that succeeded. Both are new for each number of threads.
    std::atomic<uint32_t> next{1}, drawn{0};
    start = Clock::now();
    std::vector<std::thread> workers;
    for (int i = 0; i < threads; ++i) {
      workers.push_back(TRY(start_thread("zuno-bench-pdf", [&] {
        // Each thread opens the document for itself instead of sharing the one above; the time for
        // this is part of the round.
        const auto own = open_pdf_document(path);
        // A number past the last page ends the worker. One whose document did not open takes no
        // page at all and leaves the work to the others.
        for (uint32_t page; own && (page = next++) <= own->page_count;)
          drawn += render_pdf_page(*own, page, boxes[0]).has_value();
      })));
    }
    // The workers hold references to variables of this round, so they have to end before it does.
    for (std::thread& worker : workers) worker.join();
    // Equal only if every page was drawn by some thread; a page that failed shows as a lower
    // count.
    step.check(drawn == document.page_count, "{} luong: {} ms, {} trang", threads, ms_since(start), drawn.load());
  }
  return {};
}

// How long the audience waits after the operator has pressed "next".
static Result<> next_key(Step& step) {
  const std::string path = fs::absolute(step.arguments[0]).string();
  // A second argument that is missing or not a number means one screen. The vector below also
  // turns 0 into one.
  const uint64_t screens = read_unsigned(step.arguments.size() > 1 ? step.arguments[1] : "").value_or(1);
  std::vector<OutputSettings> outputs(std::max<uint64_t>(screens, 1));
  for (size_t i = 0; i < outputs.size(); ++i) outputs[i].name = fmt::format("Screen {}", i + 1);
  step.app.shared->show.lock()->outputs = outputs;
  TRY(match_output_channels(step.app, outputs));
  const CuePtr cue = TRY(add_inputs(step, {path}))[0];
  // The answer is not looked at: if drawing takes more than 300 s, the keys are measured while it
  // goes on.
  wait_until(
      [&] {
        const auto now = pdf_renderer().queue.progress_of(path);
        return now && now->total > 0 && now->done >= now->total;
      },
      300s);
  TRY(preview(step, cue, 1));
  TRY(take(step));
  const uint32_t pages = read_pdf_doc_info(*TRY(identify_pdf(path))).value_or(1);
  // Frames of all windows are kept in one list; this label picks those of the first channel.
  const std::string window = window_label("program", *get_channel(step.app, 0));
  step.report = fmt::format("# Next qua phím trên giao diện\n\n- {} màn chiếu (chế độ 1 màn hình), PDF {} trang\n\n",
                            screens, pages);

  for (const auto& [label, pause] : {std::pair("bấm đều 0,7 s", 700ms), std::pair("bấm nhanh 0,25 s", 250ms)}) {
    const uint32_t first = TRY(read_channel(step)).program->info.item_index;
    std::vector<int64_t> samples;
    const MachineTime machine;
    // At most 20 presses, starting after the page on the Program: from page 1 they lead to pages 2
    // to 21, or to the last page if that comes first.
    for (uint32_t page = first + 1; page <= std::min(pages, first + 20); ++page) {
      std::this_thread::sleep_for(pause);
      // Taken before the script is sent, so the way through the console is part of the measured
      // time.
      const auto pressed = Clock::now();
      // A key event in the page and not a command to the engine, so the console's own handling of
      // keys is measured too.
      in_console(
          "void document.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowRight', code: 'ArrowRight', bubbles: "
          "true }))");
      const std::string marker = fmt::format("-p{}-", page);
      std::optional<int64_t> seen;
      while (!seen && Clock::now() < pressed + 3s) {
        for (const ShownFrame& frame : *step.app.shown_frames.lock()) {
          // The time test matters in the second round, which shows the same pages again: a frame
          // from the first would otherwise match at once.
          if (frame.window != window || frame.time < pressed || frame.key.find(marker) == std::string::npos) continue;
          // Uses the time noted with the frame, so the 2 ms between two looks do not add to the
          // result.
          seen = std::chrono::duration_cast<std::chrono::milliseconds>(frame.time - pressed).count();
        }
        std::this_thread::sleep_for(2ms);
      }
      // -1 marks a press without a new page within 3 s. It stays in the printed list but is left
      // out of the median and the longest time.
      samples.push_back(seen.value_or(-1));
    }
    Times valid;
    std::ranges::copy_if(samples, std::back_inserter(valid.ms), [](int64_t ms) { return ms >= 0; });
    // No samples at all, as with a document of one page, count as a failure and not as a pass.
    const bool all_came = !samples.empty() && valid.ms.size() == samples.size();
    step.report += fmt::format(
        "## {}\n\n- Bấm phím → trang mới hiện trong cửa sổ màn chiếu: trung vị **{} ms**, chậm nhất **{} ms**\n- Từng "
        "lần: {}\n\n",
        label, valid.ms.empty() ? -1 : valid.at(50), valid.ms.empty() ? -1 : valid.longest(), shown(samples));
    step.check_speed(machine, all_came, "moi lan bam: trang moi trong 3 s: {}", all_came);
    std::this_thread::sleep_for(500ms);
    step.report += fmt::format("- UI: `{}`\n\n", in_console("$('pgmPos').textContent").text_or(""));
    // Back to page 1, so that the quick round covers the same pages as the slow one. The wait
    // after it is needed because the next round reads its first page from the channel.
    step.app.engine->send(request::ProgramGoto{first_screen(step), 1});
    TRY(wait_for_channel(step, [](const ChannelSnapshot& state) { return shows_page(state.program, 1); }));
  }
  log_info("zuno::selftest", "EVAL KEYS xong");
  return {};
}

static Result<> error_page(Step& step) {
  place_output(step);
  // A picture first: an empty Program is dark as well.
  TRY(show_on_program(step, TRY(add_inputs(step, {"selftest_red_green.png"}))[0]));
  const Picture before = TRY(see_program(step, "before.jpg", [](const Picture& seen) {
    return is_red(seen.average({10, 40, 40, 60}));
  }));

  auto made = TRY(new_cue_from_path("http://127.0.0.1:9/khong-co"));
  // A path can also yield no cue without an error, so this is tested apart from the TRY.
  if (!made) return fail("web cue");
  made->display_name = "Web loi";
  const auto cue = std::make_shared<const Cue>(std::move(*made));
  append_cues(step.app, {cue});
  step.note("input: {} {}", shown(cue->kind), cue->source);
  TRY(show_on_program(step, cue));
  constexpr Region all{5, 5, 95, 95};
  // The average of nearly the whole picture: a bright error page would lift it above 40, while a
  // few light pixels do not.
  const auto dark = [&](const Picture& seen) { return brightness(seen.average(all)) < 40; };
  const Picture seen = TRY(see_program(step, "program.jpg", dark, 35s));
  // The same measure must call the earlier picture bright, otherwise darkness would prove nothing.
  step.check(!dark(before) && dark(seen), "Program (mau trung binh): {}", shown(seen.average(all)));
  // It must stay so, also once the browser has given up.
  std::this_thread::sleep_for(3s);
  const Picture later = TRY(see_program(step, "program_later.jpg"));
  const auto state = TRY(read_channel(step));
  // Dark alone is not enough: the cue must still be on the Program, or the screen might be dark
  // because it was emptied.
  step.check(dark(later) && state.program && state.program->cue->id == cue->id, "sau 3 s: {}",
             shown(later.average(all)));
  step.note("anh giao dien: {}", photograph_console(step, "main.jpg"));
  return {};
}

Scenarios documents_scenarios() {
  // Two entries are named "pdf" and differ in the switch "--bench-pdf". All but error_page read
  // their first argument without a test, so they must not be started without one.
  static constexpr Scenario all[] = {
      {"errpage", "Trang loi tai trang", error_page},
      {"pdf", "Danh gia PDF", pdf, 1},
      {"keys", "Phim Next", next_key, 1, "", "eval_pdf", "KEYS.md"},
      {"pdf", "Bench PDF", pdf_benchmark, 1, "--bench-pdf", "eval_pdf", "BENCH.md"},
  };
  return all;
}

}  // namespace zuno::scenario
