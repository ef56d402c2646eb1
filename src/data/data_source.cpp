/*
 * Loads a data source from a web address or a file and hands its content to the parser that fits.
 * Addresses of shared sheets are first rewritten so that they answer with CSV, and answers that
 * can't be a table are refused with a hint for the operator. Files are read only after they have
 * rested, so that a half-written one is unlikely to be shown. Each load starts afresh; nothing is
 * cached.
 */
#include "data/data_source.h"

#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <optional>
#include <thread>

#include "base/strings.h"
#include "base/text.h"
#include "data/text_tables.h"
#include "data/workbook.h"
#include "model/atomic_file.h"
#include "platform/http.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;
constexpr size_t max_source_size = 8 << 20;

// "utf-8" of "text/csv; charset=utf-8"; empty when none is named.
std::string charset_of(std::string_view content_type) {
  const std::string type = lower_ascii(content_type);
  const size_t name = type.find("charset=");
  if (name == type.npos) return "";
  // Without a semicolon after it, find gives npos and the length stays huge, so substr takes the
  // rest of the text.
  const std::string value = type.substr(name + 8, type.find(';', name) - name - 8);
  return value.starts_with('"') ? value.substr(1, value.find('"', 1) - 1) : std::string(trimmed(value));
}

Result<DataTable> load_address(std::string_view location) {
  HttpSession session;
  const HttpLimits limits{.bytes = max_source_size, .connect = 10s, .whole = 10s, .redirects = 5, .range = {}};
  auto answer = http_get(session, make_sheets_csv_url(location), limits);
  if (!answer) return fail(tr("Cannot reach the data address", "Không kết nối được địa chỉ dữ liệu"));
  if (answer->status >= 400) {
    return fail(trf("The address answered HTTP {} (is the sheet shared with \"anyone with the link\"?)",
                    "Địa chỉ trả lời HTTP {} (bảng tính đã chia sẻ \"bất kỳ ai có đường liên kết\" chưa?)", answer->status));
  }
  // An .xlsx file is a zip archive, and these are the bytes such an archive begins with. It has to
  // be caught before the answer is decoded as text.
  if (answer->body.starts_with("PK\x03\x04")) {
    return fail(tr("The address returned an Excel file - use one that returns CSV, or download the file and choose it here",
                   "Địa chỉ trả về tệp Excel - hãy dùng địa chỉ trả về CSV, hoặc tải tệp về rồi chọn ở đây"));
  }
  const std::string text = TRY(decode_text_bytes(answer->body, charset_of(answer->content_type)));
  const std::string_view start = trimmed(text);
  // A sheet that isn't shared may answer with a page and a status of success, so the status alone
  // doesn't tell.
  if (lower_ascii(start.substr(0, 14)) == "<!doctype html" || start.starts_with("<html")) {
    return fail(tr("The address returned a web page, not CSV (share the sheet with \"anyone with the link\", or publish it "
                   "as CSV)",
                   "Địa chỉ trả về trang web, không phải CSV (hãy chia sẻ bảng tính \"bất kỳ ai có đường liên kết\", hoặc "
                   "xuất bản dạng CSV)"));
  }
  return parse_text_table(text);
}

// None for a file that is not there.
std::optional<std::filesystem::file_time_type> last_written(const std::string& path) {
  // With an error code this doesn't throw when the file is missing.
  std::error_code missing;
  const auto time = std::filesystem::last_write_time(path, missing);
  if (missing) return {};
  return time;
}

// Another program may still be writing: half of a name would be on air. So the file has to rest first, for as long as its
// writer may stop for breath; one that never rests is read all the same.
template <class Read>
Result<DataTable> read_at_rest(const std::string& path, Read read) {
  constexpr auto rest = 700ms, patience = 3000ms;
  const auto limit = std::chrono::steady_clock::now() + patience;
  for (;;) {
    const auto written = last_written(path);
    // A missing file counts as rested, so read() runs at once and reports the error.
    const auto age = written ? std::filesystem::file_time_type::clock::now() - *written : rest;
    const bool is_late = std::chrono::steady_clock::now() >= limit;
    // A negative age means a time stamp in the future; waiting for it to come of age could take
    // long, so the file is read right away.
    if (age < 0ms || age >= rest || is_late) {
      Result<DataTable> table = read();
      // If the file was written during the read, the table is thrown away and the wait begins
      // again, unless patience has run out.
      if (is_late || last_written(path) == written) return table;
    } else {
      // Sleeps only for what is missing: a file written 200 ms ago is looked at again after 500
      // ms.
      std::this_thread::sleep_for(rest - age);
    }
  }
}

Result<DataTable> load_file(const std::string& path, std::string_view sheet) {
  struct stat status {};
  // A device or a pipe would never end.
  if (stat(path.c_str(), &status) != 0 || !S_ISREG(status.st_mode)) {
    return fail(trf("File not found: {}", "Không tìm thấy tệp: {}", path));
  }
  // Checked before the type is known, so the limit holds for workbooks as well.
  if (status.st_size > static_cast<off_t>(max_source_size)) return std::unexpected(source_too_large());
  const std::string extension = lower_case(path_extension(path));
  if (extension == "xls") {
    return fail(tr("Old .xls files are not supported - save as .xlsx or CSV",
                   "Không hỗ trợ tệp .xls cũ - hãy lưu thành .xlsx hoặc CSV"));
  }
  if (extension == "xlsx" || extension == "xlsm") return read_xlsx_table(path, trimmed(sheet));
  // One byte more than allowed: the file may have grown meanwhile.
  const std::string bytes = TRY(read_file(path, max_source_size + 1));
  if (bytes.size() > max_source_size) return std::unexpected(source_too_large());
  return parse_text_table(TRY(decode_text_bytes(bytes)));
}

}  // namespace

// Keeps the sheet's id and the number of its tab: d/abc/edit#gid=7 becomes
// d/abc/export?format=csv&gid=7. Whatever doesn't fit this pattern is returned unchanged.
std::string make_sheets_csv_url(std::string_view address, std::string_view host) {
  const std::string folder = fmt::format("{}/spreadsheets/", host);
  const size_t start = address.find(folder);
  if (start == std::string_view::npos) return std::string(address);
  std::string_view id = address.substr(start + folder.size());
  // Whoever is signed in with several accounts has the account's number in the address.
  if (id.starts_with("u/")) id.remove_prefix(std::min(id.find('/', 2), id.size() - 1) + 1);
  // By now u/0/d/abc has become d/abc. A u/ without a second slash has become empty and ends here
  // too.
  if (!id.starts_with("d/")) return std::string(address);
  id.remove_prefix(2);
  id = id.substr(0, id.find_first_of("/?#"));
  // A published sheet ("e") has an address of its own.
  if (id.empty() || id == "e" || address.contains("output=csv") || address.contains("format=csv")) return std::string(address);
  std::string url = fmt::format("https://{}d/{}/export?format=csv", folder, id);
  if (const size_t number = address.find("gid="); number != std::string_view::npos) {
    std::string_view digits = address.substr(number + 4);
    digits = digits.substr(0, digits.find_first_not_of("0123456789"));
    // A gid without digits is left out of the new address.
    if (!digits.empty()) url += fmt::format("&gid={}", digits);
  }
  return url;
}

Result<DataTable> load_data_source(const DataSource& source) {
  const std::string_view location = trimmed(source.location);
  // The beginning of the location counts as much as the kind, so a web address is never looked for
  // on the disk.
  if (source.kind == "url" || location.starts_with("http://") || location.starts_with("https://")) {
    return load_address(location);
  }
  const std::string path(location);
  return read_at_rest(path, [&] { return load_file(path, source.sheet); });
}

}  // namespace zuno
