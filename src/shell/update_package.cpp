/*
 * Brings a new version from the network to files ready for installing. download_update first
 * checks what needs no download, then lets fetch_package write the package to the disk under a
 * limit and compare its size and sum, and extract_update_package take out the program and its
 * helpers. Each stage runs only when the one before has succeeded, and a failure in either of
 * these two clears the folder. The sums in the result are those of the unpacked files, which
 * install_program compares again.
 */
#include "shell/update_package.h"

#include <fcntl.h>

#include <array>
#include <cerrno>
#include <fstream>

#include "base/file_descriptor.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/write_all.h"
#include "platform/archive.h"
#include "platform/http.h"
#include "platform/process.h"
#include "platform/signatures.h"
#include "shell/update_service.h"

namespace zuno {

namespace fs = std::filesystem;

namespace {
// 2ull, since 2 << 30 does not fit into an int.
constexpr uint64_t largest_package = 300 << 20, largest_unpacked = 2ull << 30;

// The running program cannot be replaced where nobody may write.
Result<> try_program_folder() {
  const fs::path folder = fs::path(program_path()).parent_path(), probe = folder / ".zuno-update-probe";
  std::ofstream file(probe, std::ios::trunc);
  file << '1';
  // What was written may reach the file only now, so the stream is judged after closing.
  file.close();
  std::error_code ignored;
  fs::remove(probe, ignored);
  if (file) return {};
  return fail(trf("The program folder {} is not writable - download the new version manually",
                  "Không ghi được thư mục chương trình {} - hãy tải bản mới thủ công", folder.string()));
}

Result<> fetch_package(const UpdateManifest& manifest, const fs::path& target, const std::function<void(float)>& report) {
  const FileDescriptor file(open(target.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600));
  if (!file) return fail(tr("Cannot create the file of the update", "Không tạo được tệp cập nhật"), system_error(errno));
  uint64_t total = 0;
  float last = 0;
  Result<> written;
  const auto take = [&](std::string_view piece) {
    // Keeps at most one byte more than announced, enough to notice a package that is too long.
    // With 990 of 1000 bytes there, a piece of 64 is cut to 11, total becomes 1001 and the answer
    // is false.
    piece = piece.substr(0, manifest.size + 1 - total);
    written = write_all(file.get(), piece);
    total += piece.size();
    const float part = static_cast<float>(total) / static_cast<float>(manifest.size);
    // Steps of 2 %, and the end in every case.
    if (total == manifest.size || part - last >= 0.02f) report(last = part);
    return written.has_value() && total <= manifest.size;
  };
  HttpSession session;
  HttpLimits limits;
  limits.connect = std::chrono::seconds(15);
  limits.silence = std::chrono::seconds(60);
  limits.redirects = 5;
  limits.packed = true;
  limits.may_ask = is_allowed_update_url;
  const auto answer = http_stream(session, manifest.url, take, limits);
  // Comes first, because a failed write also asks for the transfer to stop and could pass for a
  // broken download.
  TRY(written);
  if (!answer && total == 0) return fail(tr("The request for the update failed", "Yêu cầu tải bản cập nhật thất bại"));
  if (!answer) return fail(tr("The download of the update broke off", "Tải bản cập nhật bị ngắt giữa chừng"));
  if (answer->status >= 400) return fail(tr("The request for the update failed", "Yêu cầu tải bản cập nhật thất bại"));
  // The sum is the file's, not that of what came: it also tells what the disk made of it.
  if (total != manifest.size || lower_ascii(manifest.sha256) != TRY(sha256_of_file(target))) {
    // A wrong size ends here without the sum being taken.
    return fail(tr("The downloaded package is not the one that was announced (size or checksum)",
                   "Gói tải về không khớp với thông báo (kích thước hoặc mã kiểm tra)"));
  }
  return {};
}

// The first bytes of a program for this kind of computer.
bool is_program(const fs::path& file) {
  using Head = std::array<char, 20>;
  const auto head = [](const fs::path& path) {
    // Zeros stand in for what a missing or short file lacks, and these do not match the running
    // program's head.
    Head bytes{};
    std::ifstream(path, std::ios::binary).read(bytes.data(), bytes.size());
    return bytes;
  };
  const Head own = head("/proc/self/exe"), found = head(file);
  const auto same = [&](size_t from, size_t to) { return std::equal(own.begin() + from, own.begin() + to, found.begin() + from); };
  return same(0, 6) && same(18, 20);  // magic, word size, byte order; processor
}

// Without a slash rfind gives npos, and npos + 1 is 0: the whole name.
std::string last_part(std::string_view name) { return std::string(name.substr(name.rfind('/') + 1)); }

bool is_zip(std::string_view address) {
  // Cuts a query off, so "zuno.ZIP?a=1" counts as a zip.
  address = address.substr(0, address.find_first_of("?#"));
  return lower_ascii(address).ends_with(".zip");
}
}  // namespace

Result<NewProgram> extract_update_package(const fs::path& package, const fs::path& folder) {
  Archive archive = TRY(open_archive(package));
  const auto no_program = [] {
    return fail(tr("The package holds no program for this computer", "Gói cập nhật không có chương trình cho máy này"));
  };
  NewProgram fresh;
  uint64_t left = largest_unpacked;
  // A member's own name never becomes a path: only what stands after its last slash.
  const auto unpack = [&](size_t member, const std::string& name) -> Result<NewProgram::File> {
    const fs::path target = folder / name;
    // All members share one allowance: each may take only what the ones before it have left.
    left -= TRY(archive.unpack_to(member, target, left));
    if (!is_program(target)) return no_program();
    return NewProgram::File{target, TRY(sha256_of_file(target))};
  };
  const std::vector<std::string>& names = archive.names();
  std::optional<size_t> program;
  for (size_t i = 0; i < names.size(); ++i) {
    const std::string name = last_part(names[i]);
    // The first match is only noted here and unpacked after the loop, under a fixed name whatever
    // its capitals.
    if (!program && lower_ascii(name) == "zuno") program = i;
    if (name.starts_with("zuno-")) fresh.helpers.push_back(TRY(unpack(i, name)));
  }
  if (!program) return no_program();
  fresh.program = TRY(unpack(*program, "zuno"));
  if (fresh.helpers.empty()) {
    return fail(tr("The package lacks the programs that work for Zuno", "Gói cập nhật thiếu các chương trình phụ của Zuno"));
  }
  return fresh;
}

Result<NewProgram> download_update(const UpdateManifest& manifest, const fs::path& folder, const std::function<void(float)>& report) {
  TRY(try_program_folder());
  if (!is_allowed_update_url(manifest.url)) {
    return fail(tr("The address of the package is not secure", "Địa chỉ gói cập nhật không an toàn"));
  }
  // The size is also the divisor in fetch_package, so 0 must not get that far.
  if (manifest.size < 1 || manifest.size > largest_package) {
    return fail(tr("The announced size of the package cannot be right", "Kích thước gói cập nhật không hợp lệ"));
  }
  std::error_code problem;
  fs::create_directories(folder, problem);
  if (problem) return fail(folder.string(), system_error(problem.value()));
  const fs::path package = folder / "package.download";
  // Gathers the failures of both stages, so that no early return skips the clearing below.
  const auto fresh = [&]() -> Result<NewProgram> {
    TRY(fetch_package(manifest, package, report));
    if (!is_zip(manifest.url)) return fail(tr("The downloaded file is no package", "Tệp tải về không phải gói cập nhật"));
    return extract_update_package(package, folder);
  }();
  // The package goes in either case; after a failure the whole folder does, with whatever lay in
  // it before.
  fs::remove(package, problem);
  if (!fresh) fs::remove_all(folder, problem);
  return fresh;
}

}  // namespace zuno
