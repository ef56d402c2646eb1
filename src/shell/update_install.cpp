/*
 * Swaps the running program's file for a new version, can undo that, and later clears away what is
 * left of the old one. install_program copies the new program to a hidden name beside the running
 * one, tries it, places the helpers, keeps the running file under a name ending in .old and then
 * renames the new file into its place. restore_previous_program brings the .old file back;
 * remove_old_exe_loop deletes it and so gives up the way back.
 */
#include "shell/update_install.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <array>
#include <cerrno>
#include <thread>

#include "base/file_descriptor.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/write_all.h"
#include "platform/process.h"
#include "platform/signatures.h"

namespace zuno {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {
fs::path previous_program() { return program_path() + ".old"; }

Result<> store(int file, const fs::path& source) {
  const FileDescriptor from(open(source.c_str(), O_RDONLY | O_CLOEXEC));
  if (!from) return fail(source.string(), system_error(errno));
  for (std::array<char, 64 << 10> piece;;) {
    const ssize_t size = read(from.get(), piece.data(), piece.size());
    if (size < 0 && errno == EINTR) continue;
    if (size < 0) return std::unexpected(system_error(errno));
    if (size == 0) break;
    TRY(write_all(file, {piece.data(), static_cast<size_t>(size)}));
  }
  // The data must be on the disk before the renaming, or a power cut could leave the final name
  // with an incomplete file.
  if (fchmod(file, 0755) != 0 || fsync(file) != 0) return std::unexpected(system_error(errno));
  return {};
}

// The file stands on the disk, whole and as it was checked, before anybody may start it.
Result<> place_file(const NewProgram::File& from, const fs::path& target) {
  {
    const FileDescriptor file(open(target.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0700));
    if (!file) return std::unexpected(system_error(errno));
    TRY(store(file.get(), from.path));
  }
  // Sums the copy, after it is closed, so a changed source and a bad copy are both found.
  if (TRY(sha256_of_file(target)) == from.sha256) return {};
  return fail(tr("the downloaded file has changed since", "tệp tải về đã bị thay đổi"));
}

Result<> rename_file(const fs::path& from, const fs::path& to) {
  if (rename(from.c_str(), to.c_str()) != 0) return std::unexpected(system_error(errno));
  return {};
}

// Loads the program with all its libraries, without doing anything.
Result<> try_program(const fs::path& program) {
  // Process 0 makes run_stack_dump stop at once, and LD_BIND_NOW has the loader resolve all
  // functions at the start, so a missing one shows here.
  const ProgramEnd end = TRY(run_process_capture(program, {"--stackdump", "0", "/dev/null"}, 20s, {"LD_BIND_NOW=1"}));
  if (end.status == 0) return {};
  return fail(tr("the new version does not run on this computer", "phiên bản mới không chạy được trên máy này"),
              Error(end.output.empty() ? fmt::format("{}", end.status) : std::string(trimmed(end.output))));
}

Result<> place_all(const NewProgram& fresh, const fs::path& folder, const fs::path& program) {
  TRY(place_file(fresh.program, program));
  TRY(try_program(program));
  for (const NewProgram::File& helper : fresh.helpers) {
    const fs::path target = folder / helper.path.filename(), unfinished = target.string() + ".new";
    // Under its final name a helper is either the old file or the whole new one.
    const auto placed = place_file(helper, unfinished);
    if (!placed || !rename_file(unfinished, target)) {
      unlink(unfinished.c_str());
      // Returns when the writing failed; past this line it was the renaming.
      TRY(placed);
      return fail(target.string());
    }
  }
  return {};
}
}  // namespace

Result<> install_program(const NewProgram& fresh) {
  const fs::path folder = fs::path(program_path()).parent_path(), program = folder / ".zuno-update";
  const fs::path previous = previous_program();
  if (auto placed = place_all(fresh, folder, program); !placed) {
    unlink(program.c_str());
    return fail(tr("Cannot write the new program", "Không ghi được tệp chương trình mới"), placed.error());
  }
  // link refuses a name that is taken, so an older previous version has to go first.
  unlink(previous.c_str());
  // Where a disk knows no second name for a file, the old one is moved, and for a moment there is none.
  if (link(program_path().c_str(), previous.c_str()) != 0) {
    if (auto moved = rename_file(program_path(), previous); !moved) {
      unlink(program.c_str());
      return fail(tr("Cannot rename the running program", "Không đổi tên được tệp đang chạy"), moved.error());
    }
  }
  if (auto moved = rename_file(program, program_path()); !moved) {
    // After a link this only drops the second name; after a move it brings the program back.
    restore_previous_program();
    unlink(program.c_str());
    return fail(tr("Cannot write the new program", "Không ghi được tệp chương trình mới"), moved.error());
  }
  sync();  // the new names, too
  return {};
}

bool restore_previous_program() {
  std::error_code problem;
  // Renaming one of two names of the same file onto the other does nothing and still succeeds, so
  // that case must be told apart first. When a name is missing the comparison fails, and the
  // renaming decides.
  if (!fs::equivalent(previous_program(), program_path(), problem) || problem) {
    return rename_file(previous_program(), program_path()).has_value();
  }
  unlink(previous_program().c_str());  // a second name of the same file: the installation never got to the renaming
  return false;
}

bool has_previous_program() { return access(previous_program().c_str(), F_OK) == 0; }

void remove_old_exe_loop() {
  const fs::path folder = fs::path(program_path()).parent_path();
  std::error_code ignored;
  // "zuno-presenter-0.8.80": a name, and a version that is not ours.
  for (const auto& entry : fs::directory_iterator(folder, ignored)) {
    const std::string name = entry.path().filename();
    const size_t version = name.find_first_of("0123456789");
    // In "zuno-presenter-0.8.80" the first digit is at 15, with a dash before it. The prefix holds
    // no digit, so version - 1 stays within the name.
    if (!name.starts_with("zuno-") || version == std::string::npos || name[version - 1] != '-') continue;
    const std::string number = name.substr(version);
    // Digits and dots only, so an unfinished helper ending in ".new" is left alone.
    const bool is_helper = number.find_first_not_of("0123456789.") == std::string::npos && parse_version_triple(number);
    if (is_helper && number != ZUNO_VERSION) fs::remove(entry.path(), ignored);
  }
  for (int attempt = 0; attempt < 30 && has_previous_program(); ++attempt) {
    if (unlink(previous_program().c_str()) == 0) return;
    std::this_thread::sleep_for(1s);
  }
}

}  // namespace zuno
