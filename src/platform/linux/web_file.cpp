/*
 * Serves a file from a buffer that is filled ahead of the reading position. open() reads the first
 * piece itself; after that, take() hands out what is there and starts a task when the buffer runs
 * low. If a read finds nothing, the next piece, or a failure, brings readyRead. The tasks share
 * the Reader with the device and can outlive it.
 */
#include "platform/linux/web_file.h"

#include <sys/stat.h>
#include <unistd.h>

#include <QPointer>
#include <algorithm>
#include <cerrno>
#include <functional>
#include <mutex>

#include "base/worker_pool.h"
#include "platform/file_scope.h"
#include "platform/web_window.h"

namespace zuno::web {

namespace {
constexpr qint64 piece_size = 256 << 10;
constexpr qint64 most_ahead = 4 * piece_size;
}  // namespace

class PageFile::Reader : public std::enable_shared_from_this<Reader> {
 public:
  Reader(KeptFile file, qint64 size, qint64 first, std::function<void()> more)
      : file_(std::move(file)), size_(size), place_(first), more_(std::move(more)) {}

  qint64 size() const { return size_; }

  // Reads until enough is there. Waits for the disk.
  void read_ahead(qint64 enough) {
    std::unique_lock guard(lock_);
    reading_ = true;
    // Taking bytes leaves place_ + ahead_.size() as it is, while a jump to another place changes
    // it. So this sum, compared again after the unlocked read, tells whether the piece still fits.
    for (qint64 from; !failed_ && ahead_.size() < enough && (from = place_ + ahead_.size()) < size_;) {
      guard.unlock();
      QByteArray piece(std::min(piece_size, size_ - from), Qt::Uninitialized);
      ssize_t got;
      do {
        got = pread(file_->get(), piece.data(), size_t(piece.size()), from);
      } while (got < 0 && errno == EINTR);
      guard.lock();
      if (from != place_ + ahead_.size()) continue;  // it is to go on elsewhere
      failed_ = got <= 0;                            // the disk is gone, or the file was cut shorter
      if (got > 0) ahead_.append(piece.constData(), got);
      // Called with lock_ held, so more_ must not call take() directly. A failure wakes the page
      // too, which then gets -1.
      if (std::exchange(starved_, false)) more_();
    }
    reading_ = false;
  }

  qint64 take(qint64 from, char* bytes, qint64 most) {
    std::lock_guard guard(lock_);
    if (from != place_) {
      place_ = from;
      ahead_.clear();
    }
    const qint64 count = std::min(most, qint64(ahead_.size()));
    std::copy_n(ahead_.constData(), count, bytes);
    ahead_.remove(0, count);
    place_ += count;
    // With 1 MiB as the most, a refill starts once 512 KiB or less are left. reading_ is set here,
    // not only in the task, or a second take() could start another before the first runs.
    if (!reading_ && !failed_ && ahead_.size() <= most_ahead / 2 && place_ + ahead_.size() < size_) {
      reading_ = true;
      run_blocking([self = shared_from_this()] { self->read_ahead(most_ahead); });
    }
    // Bytes read before the failure are still handed out first.
    if (count == 0 && failed_) return -1;
    starved_ = count == 0;
    return count;
  }

 private:
  const KeptFile file_;
  const qint64 size_;
  std::mutex lock_;
  qint64 place_;      // of the next byte to be taken
  QByteArray ahead_;  // what has been read from there on
  bool reading_ = false, failed_ = false, starved_ = false;
  const std::function<void()> more_;
};

PageFile::PageFile(std::string path, std::optional<qint64> first) : path_(std::move(path)), first_(first) {}

bool PageFile::open(OpenMode mode) {
  KeptFile file = keep_file(path_);
  struct stat facts {};
  if (!file || fstat(file->get(), &facts) != 0 || !S_ISREG(facts.st_mode)) return false;
  // Of 1000 bytes, a part from 999 opens and one from 1000 does not.
  if (first_ && *first_ >= facts.st_size) return false;
  // The device may be gone when this runs, so the pointer is checked on the UI thread.
  auto more = [device = QPointer(this)] {
    run_on_ui([device] {
      if (device) Q_EMIT device->readyRead();
    });
  };
  reader_ = std::make_shared<Reader>(std::move(file), facts.st_size, first_.value_or(0), std::move(more));
  reader_->read_ahead(piece_size);
  return QIODevice::open(mode | Unbuffered);
}

qint64 PageFile::size() const { return reader_ ? reader_->size() : 0; }

qint64 PageFile::readData(char* bytes, qint64 most) { return reader_->take(pos(), bytes, most); }

}  // namespace zuno::web
