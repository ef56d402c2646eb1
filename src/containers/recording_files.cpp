#include "containers/recording_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <ranges>

#include "base/channel.h"
#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"

namespace zuno {

namespace {

using SharedBlock = std::shared_ptr<const std::vector<uint8_t>>;

// How much of a recording a power failure may cost.
constexpr std::chrono::seconds sync_every{2};

// What is shown while a recording waits for its folders is in no file: for another copy it waits no longer than a
// disk that has gone to sleep needs.
constexpr std::chrono::seconds copy_patience{8};

// After which the operator is told that nothing is being written: a disk that was asleep is there by then.
constexpr std::chrono::seconds longest_write{5};

Result<> write_fully(int file, const std::vector<uint8_t>& bytes, uint64_t offset) {
  for (size_t done = 0; done < bytes.size();) {
    ssize_t written = pwrite(file, bytes.data() + done, bytes.size() - done, static_cast<off_t>(offset + done));
    if (written < 0 && errno == EINTR) continue;
    if (written <= 0) return std::unexpected(system_error(written < 0 ? errno : ENOSPC));
    done += static_cast<size_t>(written);
  }
  return {};
}

// A deleted file takes every byte and keeps none.
Result<> still_there(int file) {
  struct stat facts {};
  if (fstat(file, &facts) != 0) return std::unexpected(system_error(errno));
  if (facts.st_nlink == 0) return fail(tr("the file was deleted", "tệp đã bị xóa"));
  return {};
}

// A thread of its own asks for the folder: it may wait for ever.
Receiver<std::error_code> ask_for(const std::filesystem::path& folder) {
  auto [asking, answer] = make_channel<std::error_code>();
  start_detached("zuno-folder", [folder, asking = std::move(asking)] {
    std::error_code problem, ignored;
    std::filesystem::create_directories(folder, problem);
    (void)std::filesystem::space(folder, ignored);  // the system may remember the folder; this only the disk can tell
    asking.send(problem);
  });
  return std::move(answer);
}

Result<> hear(const Receiver<std::error_code>& answer, std::chrono::steady_clock::time_point deadline) {
  const auto problem = answer.receive_until(deadline);
  if (!problem) return fail(tr("the disk does not answer", "ổ đĩa không phản hồi"));
  if (*problem.item) return fail(problem.item->message());
  return {};
}

}  // namespace

Result<> leaves_room(const std::filesystem::path& path, uintmax_t more) {
  std::error_code unknown;
  const auto disk = std::filesystem::space(path, unknown);
  const uintmax_t needed = room_for_the_show + more + more / 4;  // what is recorded meanwhile
  if (unknown || disk.capacity == 0 || disk.available >= needed) return {};  // not every share tells
  return fail(tr("the disk is too full", "ổ đĩa quá đầy"));
}

Result<> reach_folder(const std::filesystem::path& folder, std::chrono::seconds patience) {
  return hear(ask_for(folder), std::chrono::steady_clock::now() + patience);
}

// Shared with its thread, which outlives the recording when the disk hangs.
struct RecordingFiles::Copy {
  struct Block {
    uint64_t offset;
    SharedBlock bytes;
  };

  std::filesystem::path path;
  int file = -1;

  std::mutex lock;
  std::condition_variable changed;
  std::deque<Block> blocks;
  size_t waiting = 0;     // bytes
  uint64_t progress = 0;  // blocks done
  std::optional<std::chrono::steady_clock::time_point> writing_since;  // the present block
  bool closing = false, closed = false;
  std::optional<Error> failure;

  bool usable() {
    std::lock_guard held(lock);
    return !failure;
  }
  // Nobody has to wait for it any more: a lost copy may hang on its disk for ever. With the lock held.
  bool ended() const { return closed || failure; }

  void lose(Error reason) {
    std::lock_guard held(lock);
    if (!failure) failure = std::move(reason);
    blocks.clear();
    waiting = 0;
    changed.notify_all();
  }

  // Some file systems do not offer it; only a real loss counts.
  Result<> sync() const {
    if (fdatasync(file) == 0 || errno == EINVAL || errno == ENOSYS) return {};
    return std::unexpected(system_error(errno));
  }

  // The body of the copy's thread.
  void run() {
    auto synced = std::chrono::steady_clock::now();
    while (true) {
      Block block;
      {
        std::unique_lock held(lock);
        changed.wait(held, [&] { return !blocks.empty() || closing || failure; });
        if (failure || blocks.empty()) break;
        block = std::move(blocks.front());
        blocks.pop_front();
        writing_since = std::chrono::steady_clock::now();
      }
      Result<> written = write_fully(file, *block.bytes, block.offset);
      if (written) written = still_there(file);
      if (auto now = std::chrono::steady_clock::now(); written && (block.bytes->empty() || now - synced >= sync_every)) {
        written = sync();
        if (written) written = leaves_room(path);
        synced = now;
      }
      if (!written) {
        lose(written.error());
        break;
      }
      std::lock_guard held(lock);
      if (!failure) waiting -= block.bytes->size();
      writing_since.reset();
      ++progress;
      changed.notify_all();
    }
    if (usable()) {
      if (Result<> kept = sync(); !kept) lose(kept.error());
    }
    int result = ::close(file);  // network disks report a full disk only here
    int reason = errno;
    if (result != 0) lose(system_error(reason));
    std::lock_guard held(lock);
    closed = true;
    changed.notify_all();
  }

  // Waits while the disk gets on with its work, until `done` holds.
  template <class Condition>
  bool wait_for(Condition done) {
    std::unique_lock held(lock);
    while (!done()) {
      uint64_t before = progress;
      if (!changed.wait_for(held, disk_patience, [&] { return done() || progress != before; })) return false;
    }
    return true;
  }
};

Result<std::unique_ptr<RecordingFiles>> RecordingFiles::create(const std::vector<std::filesystem::path>& folders,
                                                               const std::string& stem, const std::string& extension,
                                                               size_t backlog, std::chrono::seconds patience) {
  if (folders.empty()) return fail("no recording folder");
  std::unique_ptr<RecordingFiles> files(new RecordingFiles);
  files->backlog_ = backlog;
  std::vector<std::filesystem::path> usable;
  std::optional<Error> first_error;
  auto refuse = [&](size_t place, const Error& reason) {
    const std::string why = valid_utf8(folders[place].string()) + ": " + reason.full();
    const std::string text = place > 0 ? trf("Backup recording folder unusable: {}", "Không dùng được thư mục ghi dự phòng: {}", why)
                                       : trf("Recording folder unusable: {}", "Không dùng được thư mục ghi hình: {}", why);
    log_message(LogLevel::Warn, "zuno_cast::cast", text);
    files->unusable_ = Error((folders[place] / (stem + "." + extension)).string(), reason);
    if (!first_error) first_error = Error(text);
  };
  const auto longest = std::chrono::steady_clock::now() + patience;
  std::vector<Receiver<std::error_code>> answers;
  for (const auto& folder : folders) answers.push_back(ask_for(folder));
  for (size_t i = 0; i < folders.size(); ++i) {
    const auto deadline = usable.empty() ? longest : std::min(longest, std::chrono::steady_clock::now() + copy_patience);
    std::error_code ignored;
    if (Result<> reached = hear(answers[i], deadline); !reached) {
      refuse(i, reached.error());
    } else if (usable.empty() || !std::filesystem::equivalent(usable[0], folders[i], ignored)) {  // two names of one folder
      usable.push_back(folders[i]);
    }
  }

  // The same free name in every folder.
  for (int attempt = 1; !usable.empty() && files->copies_.empty(); ++attempt) {
    std::string name = stem + (attempt == 1 ? "" : "_" + std::to_string(attempt)) + "." + extension;
    bool taken = false;
    for (auto folder = usable.begin(); folder != usable.end() && !taken;) {
      std::filesystem::path path = *folder / name;
      int file = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0644);
      if (file >= 0) {
        auto copy = std::make_shared<Copy>();
        copy->path = path;
        copy->file = file;
        files->copies_.push_back(std::move(copy));
        ++folder;
      } else if (errno == EEXIST) {
        taken = true;
      } else {
        refuse(*folder == folders.front() ? 0 : 1, system_error(errno));
        folder = usable.erase(folder);
      }
    }
    if (!taken) break;
    for (auto& copy : files->copies_) {
      ::close(copy->file);
      unlink(copy->path.c_str());
    }
    files->copies_.clear();
  }

  for (auto copy = files->copies_.begin(); copy != files->copies_.end();) {
    if (start_detached("zuno-file", [own = *copy] { own->run(); })) {
      ++copy;
      continue;
    }
    ::close((*copy)->file);
    unlink((*copy)->path.c_str());
    if (!first_error) first_error = Error("cannot start the thread that writes the file");
    copy = files->copies_.erase(copy);
  }
  if (files->copies_.empty()) return std::unexpected(first_error.value_or(Error("no recording folder")));
  return files;
}

RecordingFiles::~RecordingFiles() { end(); }

void RecordingFiles::end() {
  for (auto& copy : copies_) {
    std::lock_guard held(copy->lock);
    copy->closing = true;
    copy->changed.notify_all();
  }
}

bool RecordingFiles::is_closed() const {
  return std::all_of(copies_.begin(), copies_.end(), [](const auto& copy) {
    std::lock_guard held(copy->lock);
    return copy->ended();
  });
}

Result<> RecordingFiles::write(uint64_t offset, std::vector<uint8_t> bytes) {
  size_ = std::max(size_, offset + bytes.size());
  auto block = std::make_shared<const std::vector<uint8_t>>(std::move(bytes));
  for (auto& copy : copies_ | std::views::reverse) {  // the main copy is the last to be given up
    // What is larger than that, such as the index of a very long film, waits alone.
    auto has_room = [&] { return copy->failure || copy->waiting == 0 || copy->waiting + block->size() <= backlog_; };
    auto another_goes_on = [&] {
      return std::ranges::any_of(copies_, [&](const auto& other) { return other != copy && other->usable(); });
    };
    bool room;
    {
      std::lock_guard held(copy->lock);
      room = has_room();
    }
    if (!room && (another_goes_on() || !copy->wait_for(has_room))) {
      copy->lose(Error(tr("the disk is too slow", "ổ đĩa quá chậm")));
    }
    std::lock_guard held(copy->lock);
    if (copy->failure) continue;
    copy->blocks.push_back({offset, block});
    copy->waiting += block->size();
    copy->changed.notify_all();
  }
  if (is_usable()) return {};
  return std::unexpected(lost_copy().value_or(Error("no recording folder")));
}

bool RecordingFiles::is_usable() const {
  return std::any_of(copies_.begin(), copies_.end(), [](const auto& copy) { return copy->usable(); });
}

Result<> RecordingFiles::close() {
  end();
  bool complete = false;
  for (auto& copy : copies_) {
    if (!copy->wait_for([&] { return copy->ended(); })) {
      copy->lose(Error(tr("the disk does not answer", "ổ đĩa không phản hồi")));
    }
    complete |= copy->usable();
  }
  if (complete) return {};
  return std::unexpected(lost_copy().value_or(Error("no recording folder")));
}

std::vector<std::filesystem::path> RecordingFiles::paths() const {
  std::vector<std::filesystem::path> paths;
  for (auto& copy : copies_) {
    if (copy->usable()) paths.push_back(copy->path);
  }
  if (paths.empty()) paths.push_back(copies_.front()->path);
  return paths;
}

std::optional<Error> RecordingFiles::lost_copy() const {
  for (auto& copy : copies_) {
    std::lock_guard held(copy->lock);
    if (copy->failure) return Error(copy->path.string(), *copy->failure);
  }
  return unusable_;
}

std::optional<Error> RecordingFiles::halted() const {
  const auto now = std::chrono::steady_clock::now();
  for (auto& copy : copies_) {
    std::lock_guard held(copy->lock);
    if (copy->failure || !copy->writing_since || now - *copy->writing_since < longest_write) continue;
    return Error(trf("{} does not answer, nothing is being written there", "{} không phản hồi, không ghi được gì vào đó",
                     valid_utf8(copy->path.parent_path().string())));
  }
  return {};
}

}  // namespace zuno
