/*
 * Writes the numbered files of one recorded input and keeps its progress up to date for other
 * threads. open_next creates a file, then write and close act on it and pass their results through
 * report, which records and logs the first failure. The progress has its own lock, which is not
 * held during the disk work.
 */
#include "replay/input_files.h"

#include <fmt/format.h>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"

namespace zuno {

static constexpr std::string_view log_target = "zuno::iso";

std::optional<std::string> InputProgress::problem(std::chrono::steady_clock::time_point now) const {
  constexpr std::chrono::seconds silence(10);  // a camera needs a moment to open
  // An error comes before a halt, and a halt before silence. With neither, a picture 9 s ago gives
  // none and one 10 s ago gives the message.
  if (!error && halted) return halted;
  if (error || now - came < silence) return error;
  return std::string(tr("no picture comes", "không có hình"));
}

Result<> InputFiles::open_next(const std::string& extension) {
  // The first file has the plain name, the second gets "_p2". The count goes up only once a file
  // is created, so a failed name is tried again.
  const std::string name = part_ == 0 ? name_ : fmt::format("{}_p{}", name_, part_ + 1);
  auto created = RecordingFiles::create({folder_}, name, extension);
  if (!created) {
    const std::string path = (folder_ / (name + "." + extension)).string(), reason = created.error().full();
    log_message(LogLevel::Warn, log_target,
                trf("ISO \"{}\": cannot create {}: {}", "ISO \"{}\": không tạo được {}: {}", input_, path, reason));
    progress_->lock()->error = reason;
    return std::unexpected(created.error());
  }
  file_ = std::move(*created);
  ++part_;
  progress_->lock()->path = valid_utf8(path().string());
  return {};
}

Result<> InputFiles::write(uint64_t offset, std::vector<uint8_t> bytes) {
  {
    auto progress = progress_->lock();
    // Counted before the write, so bytes that fail to reach the disk are included.
    progress->bytes += bytes.size();
    progress->came = std::chrono::steady_clock::now();
    const auto halted = file_->halted();
    progress->halted = halted ? std::optional(halted->full()) : std::nullopt;
  }
  return report(file_->write(offset, std::move(bytes)));
}

Result<> InputFiles::close() { return file_ ? report(file_->close()) : Result<>(); }

// Once: what follows the first failure fails, too.
Result<> InputFiles::report(Result<> written) {
  if (written) return written;
  auto progress = progress_->lock();
  if (progress->error) return written;
  progress->error = written.error().full();
  // Logging needs no lock on the progress.
  progress.release();
  log_message(LogLevel::Error, log_target,
              trf("ISO \"{}\": write failed (disk full?)", "ISO \"{}\": ghi tệp lỗi (đĩa đầy?)", input_));
  return written;
}

}  // namespace zuno
