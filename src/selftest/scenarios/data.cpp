// What feeds a show from outside: tables that fill titles, folders of pictures, comments of viewers.

#include <algorithm>
#include <fstream>

#include "data/chat.h"
#include "data/data_source.h"
#include "model/atomic_file.h"
#include "output/overlays.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

using namespace std::chrono_literals;

namespace {

// --- Tables ---

using Binding = std::tuple<std::string, std::string, uint64_t>;  // title, subtitle, row

// Gives nothing when the cue is gone or has no title, so such a state can never equal an expected
// binding. A missing subtitle reads as empty text and a missing row as 0; the rows expected here
// count from 1, so a title without a row is never taken for a bound one.
std::optional<Binding> read_binding(Step& step, const Uuid& id) {
  const CuePtr cue = step.app.shared->find_cue(id);
  if (!cue || !cue->title) return std::nullopt;
  const Json& title = *cue->title;
  const uint64_t* row = title["data"]["row"].as_unsigned();
  return Binding(title["title"].text_or(""), title["subtitle"].text_or(""), row ? *row : 0);
}

// Polls for up to 10 s, then reads the binding once more for the report. On failure the report
// therefore shows what the title holds by then.
void check_binding(Step& step, const Uuid& id, const Binding& expected, std::string_view what) {
  const bool reached = wait_until([&] { return read_binding(step, id) == expected; }, 10s);
  step.check(reached, "{}: {}", what, shown(read_binding(step, id)));
}

// Binary mode keeps line ends and bytes as given, which matters because image_sequence writes its
// PNG files through this too. A failed open or write leaves the stream in a failed state, so the
// one test after flush covers all three steps.
Result<> write_table(const std::string& path, std::string_view text) {
  std::ofstream file(path, std::ios::binary);
  file << text;
  return file.flush() ? Result<>() : fail(path);
}

// --- Pictures ---

void append_number(std::string& out, uint32_t number) {
  // Highest byte first, as PNG and the checksum of zlib want it: 640 is 0x280 and becomes 00 00 02
  // 80.
  for (int shift = 24; shift >= 0; shift -= 8) out += static_cast<char>(number >> shift);
}

// The length counts the data alone, while the checksum covers name and data. That is why `start`
// is taken after the length has been written.
void append_chunk(std::string& png, std::string_view name, std::string_view data) {
  append_number(png, static_cast<uint32_t>(data.size()));
  const size_t start = png.size();
  png.append(name).append(data);
  uint32_t sum = ~0u;
  for (size_t i = start; i < png.size(); ++i) {
    sum ^= static_cast<uint8_t>(png[i]);
    // CRC-32, bit by bit without a table. The shift binds tighter than the xor, so the constant is
    // mixed into the value already shifted.
    for (int bit = 0; bit < 8; ++bit) sum = sum >> 1 ^ (sum & 1 ? 0xedb88320u : 0);
  }
  append_number(png, ~sum);
}

// 640 x 360 pixels: a bar of 200, `left` pixels from the edge, orange to red; all else is see-through.
std::string bar_picture(uint32_t left, uint8_t green) {
  std::string row(81, '\0');  // its filter, then a bit for each pixel
  // The leftmost pixel is the highest bit of its byte: x = 7 sets 0x01 in row[1], x = 8 sets 0x80
  // in row[2]. `left` may be 440 at most, or the bar would run past the end of the row.
  for (uint32_t x = left; x < left + 200; ++x) row[1 + x / 8] = static_cast<char>(row[1 + x / 8] | 0x80 >> x % 8);
  std::string rows;
  for (int y = 0; y < 360; ++y) rows += row;
  // Adler-32 over the rows as they are before packing, filter bytes included; zlib data must end
  // with it.
  uint32_t a = 1, b = 0;
  for (char c : rows) {
    a = (a + static_cast<uint8_t>(c)) % 65521;
    b = (b + a) % 65521;
  }
  // 81 bytes times 360 rows make 29160, which fits the 16-bit length of a single stored block. A
  // larger picture would need several blocks.
  const auto size = static_cast<uint16_t>(rows.size());
  std::string packed = "\x78\x01\x01";  // one block, stored as it is
  // The length, low byte first, then its complement: 29160 is 0x71E8, so the bytes are E8 71 17
  // 8E. The masks are needed because ~ works on a promoted, negative int.
  for (const int part : {size & 255, size >> 8, ~size & 255, ~size >> 8 & 255}) packed += static_cast<char>(part);
  packed += rows;
  append_number(packed, b << 16 | a);

  std::string png = "\x89PNG\r\n\x1a\n", head;
  append_number(head, 640);
  append_number(head, 360);
  // The explicit length keeps the zero bytes, at which a plain literal would end. One bit for each
  // pixel, with colours from a palette.
  head += std::string("\x01\x03\0\0\0", 5);
  append_chunk(png, "IHDR", head);
  // Two palette entries of three bytes: black for bit 0, then red 255 with the given green and no
  // blue for bit 1.
  append_chunk(png, "PLTE", std::string("\0\0\0\xff", 4) + static_cast<char>(green) + std::string(1, '\0'));
  // One alpha value, for entry 0 only. An entry without one is opaque, so the bar stays solid
  // while the rest lets the layer below through.
  append_chunk(png, "tRNS", std::string(1, '\0'));
  append_chunk(png, "IDAT", packed);
  append_chunk(png, "IEND", "");
  return png;
}

// Where the bar begins on the middle row.
std::optional<uint32_t> left_of_bar(const Picture& seen) {
  // Looks at each eighth pixel, so the result is a multiple of 8 and may lie up to 7 pixels inside
  // the bar. Green is not tested, because it runs from 0 to 236 over the sequence.
  for (uint32_t x = 0; x < seen.width(); x += 8) {
    const auto [red, green, blue] = seen.at(x, 360);
    if (red > 200 && blue < 80) return x;
  }
  return std::nullopt;
}

struct Movement {
  std::optional<uint32_t> before, after;
  // Needs both sightings. The direction does not count, so a loop that starts again from the left
  // is movement as well.
  bool moved() const { return before && after && before != after; }
};

// Two pictures half a second apart, once the bar is there; more on a machine that has no time to draw.
Result<Picture> watch_bar(Step& step, std::string_view name, const Expectation& is_there, Movement& movement) {
  // Both fields of `movement` are written anew, so one object can serve several calls. The first
  // picture goes back to the caller, who judges the background on it.
  Picture first = TRY(see_program(step, fmt::format("{}_a.jpg", name), is_there, 15s));
  movement.before = left_of_bar(first);
  std::this_thread::sleep_for(500ms);
  const auto has_moved = [&movement](const Picture& seen) {
    const auto left = left_of_bar(seen);
    return left && left != movement.before;
  };
  // Measured on the picture that came back, so moved() judges what was seen and not merely that
  // the wait ended.
  movement.after = left_of_bar(TRY(see_program(step, fmt::format("{}_b.jpg", name), has_moved, 5s)));
  return first;
}

// The first cue in show order whose title has `social` set to true, or null as long as there is
// none.
CuePtr social_title(Step& step) {
  for (const CuePtr& cue : step.app.shared->cues()) {
    if (cue->title && (*cue->title)["social"] == Json(true)) return cue;
  }
  return nullptr;
}

}  // namespace

// Follows a table from the file to the screen: read directly, registered as a source, bound to a
// title by the console, moved from row to row, and read again after a change. Each step builds on
// the title and the row that the one before it left.
Result<> tables_fill_titles(Step& step) {
  const std::string file = (step.evidence / "khach.csv").string();
  constexpr std::string_view first = "Nguyễn Thị An", second = "Trần Văn Bình", third = "Lê H.", third_later = "Lê Thu H.";
  // The second line has a comma inside quotes and the first a quoted name without need. A reader
  // that splits at each comma would give three columns and fail the check below.
  TRY(write_table(file, fmt::format("Ten,Chuc danh\n\"{}\",Giám đốc\n{},\"Trưởng phòng, Kỹ thuật\"\n{},Diễn giả\n", first, second, third)));
  // The refresh of one second lets the changed file at the end be noticed well within the 10 s
  // that check_binding waits.
  const DataSource source{.id = "ds1", .name = "Khach", .kind = "file", .location = file, .sheet = "", .refresh_s = 1};
  const DataTable table = TRY(load_data_source(source));
  step.check(table.rows.size() == 3 && table.rows[1][1] == "Trưởng phòng, Kỹ thuật", "doc CSV: cot {}, {} dong",
             shown(table.columns), table.rows.size());
  TRY(command(step, "data_sources_set", {{"sources", Json::Array{record_to_json(source)}}}));
  // The script below refers to 'ds1', so the console must know the source first.
  if (!wait_for_console("S.show.dataSources?.length === 1", 5s)) return fail("main");

  in_console("(async()=>{const table=await dataTable('ds1',true);const c=bindTitle({...ZunoTitle.DEFAULTS,data:{source:'ds1',row:1,"
             "map:{title:'Ten',subtitle:'Chuc danh'}}},table,1);await invoke('title_save',{id:null,name:'Khach moi',cfg:c,"
             "html:ZunoTitle.html(c)});})()");
  const auto find_title = [&step]() -> CuePtr {
    for (const CuePtr& cue : step.app.shared->cues()) if (cue->title) return cue;
    return nullptr;
  };
  // The first title found is taken for the new one, so the show must hold no other title before
  // it.
  if (!wait_until([&] { return find_title() != nullptr; }, 10s)) return fail("khong tao duoc title");
  const CuePtr title = find_title();
  check_binding(step, title->id, {std::string(first), "Giám đốc", 1}, "title tao tu dong 1");

  // The console changes rows, once it has heard of the title.
  if (!wait_for_console(fmt::format("S.show.cues.some((c) => c.id === '{}')", title->id.text()), 5s)) return fail("main");
  TRY(step.app.functions.run("DataSourceNextRow", title->id.text(), ""));
  // The page is looked for at the path the title had before the row changed, so the same file must
  // be rewritten. An unreadable file counts as not yet there.
  const auto page_has_it = [&] { return read_file(title->source).value_or("").contains(second); };
  const bool in_page = wait_until(page_has_it, 10s);
  check_binding(step, title->id, {std::string(second), "Trưởng phòng, Kỹ thuật", 2}, "DataSourceNextRow");
  step.check(in_page, "tep HTML co chu moi: {}", in_page);
  // No title is named here, so the row is meant for every title; the check looks at the one this
  // scenario made.
  TRY(step.app.functions.run("DataSourceSelectRow", "", "3"));
  check_binding(step, title->id, {std::string(third), "Diễn giả", 3}, "DataSourceSelectRow 3 (moi title)");

  // At once: the program may read it at any moment.
  TRY(write_file_atomic(file, fmt::format("Ten,Chuc danh\n{},Giám đốc\n{},Trưởng phòng\n{},Diễn giả chính\n", first, second, third_later), false));
  // No command goes out after the file has changed: the new text must arrive by the refresh alone,
  // with row 3 still chosen.
  check_binding(step, title->id, {std::string(third_later), "Diễn giả chính", 3}, "sua tep CSV -> tu doc lai");
  step.note("dia chi Google Sheets: {}", make_sheets_csv_url("https://docs.google.com/spreadsheets/d/ID/edit#gid=7"));

  in_console(fmt::format("void openTitleDialog(S.show.cues.find((c) => c.id === '{}'))", title->id.text()));
  const bool title_open = wait_for_console("document.getElementById('dlgTitle').open", 5s);
  // The photograph stands left of the && so that it is taken even when the dialog did not open.
  step.note("hop thoai title: {}", photograph_console(step, "title.jpg") && title_open);
  in_console("void openDataSources('ds1')");
  in_console("document.getElementById('dsTest').click()");
  const bool tested = wait_for_console("document.getElementById('dsResult').textContent.includes('Ten')", 5s);
  step.check(photograph_console(step, "sources.jpg") && tested, "hop thoai nguon: {}", tested);
  return {};
}

Result<> image_sequence(Step& step) {
  const std::filesystem::path frames = step.evidence / "frames";
  std::filesystem::create_directories(frames);
  // Two seconds at 30 fps. The last bar starts at 7 * 59 = 413 and ends at 613, inside the 640
  // pixels, and the last green is 236, still one byte. In plain text order f10 comes before f2;
  // the checks ask for movement only, not for its direction.
  for (uint32_t i = 0; i < 60; ++i) {
    TRY(write_table((frames / fmt::format("f{}.png", i + 1)).string(), bar_picture(7 * i, static_cast<uint8_t>(4 * i))));
  }
  place_output(step);
  const std::string folder = std::filesystem::absolute(frames).string();
  step.note("so anh: {}", TRY(command(step, "sequence_count", {{"folder", folder}})).dump());
  const Json id = TRY(command(step, "sequence_save", {{"id", nullptr}, {"folder", folder}, {"fps", 30.0}, {"looped", true}, {"name", ""}}));
  const CuePtr sequence = step.app.shared->find_cue(TRY(parse_uuid(id.text_or(""))));
  if (!sequence || !sequence->title) return fail("seq");
  // The name was saved empty, so the input has to take that of its folder.
  step.check(sequence->display_name == "frames", "input: {} ({}, {})", sequence->display_name, (*sequence->title)["fps"].dump(),
             (*sequence->title)["frames"].dump());

  const auto has_bar = [](const Picture& seen) { return left_of_bar(seen).has_value(); };
  Movement movement;
  TRY(show_on_program(step, sequence));
  // A point near the right edge, which the bar does not reach: it ends at 613 of 640, about 96 %
  // of the width. With nothing below the sequence, its see-through part must look dark there.
  const Rgb ground = TRY(watch_bar(step, "program", has_bar, movement)).at(1270, 700);
  const auto [red, green, blue] = ground;
  step.check(movement.moved() && std::max({red, green, blue}) <= 39, "Program: o cam tu x={} / x={}, nen {}",
             shown(movement.before), shown(movement.after), shown(ground));

  TRY(show_on_program(step, TRY(add_inputs(step, {"heavy_photo.jpg"}))[0]));
  TRY(overlay_on(step, 1, sequence));
  // Bar and bright photo must be in the same picture, which shows that the see-through part stays
  // so in an overlay too.
  const auto lies_over_photo = [&](const Picture& seen) { return has_bar(seen) && brightness(seen.at(1100, 600)) >= 61; };
  const Picture over = TRY(watch_bar(step, "overlay", lies_over_photo, movement));
  step.check(movement.moved() && lies_over_photo(over), "overlay: diem nen {}, o cam tu x={} / x={}", shown(over.at(1100, 600)),
             shown(movement.before), shown(movement.after));
  std::error_code ignored;
  // Reached only at the end; a scenario that fails earlier leaves its frames among the evidence.
  std::filesystem::remove_all(frames, ignored);
  return {};
}

Result<> comments_on_air(Step& step) {
  place_output(step);
  TRY(show_on_program(step, TRY(add_inputs(step, {"heavy_photo.jpg"}))[0]));
  add_social_message("Twitch", "Lan", "Chào cả nhà, buổi live hay quá!");
  add_social_message("YouTube", "Minh", "Cho mình hỏi slide số 3 với ạ");
  in_console("void openSocial()");
  // Exactly two, so the list must be empty before the scenario adds its own.
  if (!wait_for_console("document.querySelectorAll('#soList .so-item').length === 2", 5s)) return fail("main");
  // The entry on top must be the latest comment: the words expected below are those of Minh, who
  // was added second.
  in_console("document.querySelector('#soList .so-item').click()");

  const auto overlay = [&step] { return get_overlay_slots(*get_channel(step.app, 0), false)[0]; };
  const auto is_shown = [&] {
    const CuePtr title = social_title(step);
    const auto item = overlay();
    // A title in the show is not enough; overlay 1 has to carry that very cue.
    return title && item && item->cue_id == title->id;
  };
  const bool on = wait_until(is_shown, 10s);
  const CuePtr title = social_title(step);
  // The inner title can be read without a test, since social_title returns only cues that have
  // one.
  const std::string words = title ? (*title->title)["subtitle"].text_or("") : "";
  step.check(on && words == "Cho mình hỏi slide số 3 với ạ", "title Social: {}; overlay 1: {}; {}",
             title ? shown(title->display_name) : "None", on, shown(words));
  // The lower third's title lies on its accent colour, left below.
  const auto has_title = [](const Picture& seen) { return is_near(seen.average({6.4, 80, 7.4, 84}), {225, 29, 72}); };
  const bool seen = has_title(TRY(see_program(step, "program.jpg", has_title, 10s)));
  step.check(seen, "binh luan tren Program: {}", seen);
  step.note("bang Social: {}", photograph_console(step, "panel.jpg"));
  in_console("document.getElementById('soHide').click()");
  const bool off = wait_until([&] { return !overlay(); }, 10s);
  step.check(off, "An -> overlay 1 tat: {}", off);
  return {};
}

Scenarios data_scenarios() {
  static constexpr Scenario all[] = {
      {"data", "Data source cho title", tables_fill_titles},
      {"seq", "Image Sequence", image_sequence},
      {"social", "Social", comments_on_air},
  };
  return all;
}

}  // namespace zuno::scenario
