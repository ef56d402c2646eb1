#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"

namespace zuno {

// A disk that does nothing for so long will not come back while we wait for it.
inline constexpr std::chrono::seconds disk_patience{15};

// What recordings leave free. Most computers have one disk for everything, and the score of a match or the picture of HOLD
// must be written, too.
inline constexpr uintmax_t room_for_the_show = 500u << 20;
// An error when the disk of this file has less, or would have with `more` bytes: a recording on it ends then.
Result<> leaves_room(const std::filesystem::path& path, uintmax_t more = 0);

// Makes the folder when it is missing. One in a network that has gone away lets whoever asks for it wait for minutes, or for
// ever: here that is an error.
Result<> reach_folder(const std::filesystem::path& folder, std::chrono::seconds patience = disk_patience);

// The copies of one recording, one in each folder, all with the same name and the same bytes. Each copy is written by
// a thread of its own ("zuno-file"), so that a slow, full or vanished disk holds up neither the recording nor the
// other copy: a copy that fails is dropped and the rest goes on.
class RecordingFiles {
 public:
  // Never touches an existing file: when `stem` is taken in one of the folders, "_2", "_3" and so on are appended.
  // Missing folders are made. The first folder is the main one; another that cannot be used is passed over with a
  // warning. An error when no file could be made.
  // `backlog`: how many bytes may wait for one disk. `patience`: how long the folders may take to answer; once one has,
  // those behind it get eight more seconds at most.
  static Result<std::unique_ptr<RecordingFiles>> create(const std::vector<std::filesystem::path>& folders,
                                                        const std::string& stem, const std::string& extension,
                                                        size_t backlog = usual_backlog,
                                                        std::chrono::seconds patience = disk_patience);
  static constexpr size_t usual_backlog = 96u << 20;  // ten seconds at the highest H.264 bit rate
  ~RecordingFiles();
  RecordingFiles(const RecordingFiles&) = delete;
  RecordingFiles& operator=(const RecordingFiles&) = delete;

  // Hands the bytes to every copy, or the wish that those before are on the disk first (WriteAt). Waits only when the last
  // copy that is left cannot keep up. An error when none is.
  Result<> write(uint64_t offset, std::vector<uint8_t> bytes);
  // Nothing more will be written. Never waits.
  void end();
  bool is_closed() const;
  // Waits until all copies that are left are on their disks and closed. An error when none is complete.
  Result<> close();

  // Where the copies lie that are still being written, the main one first.
  std::vector<std::filesystem::path> paths() const;
  // At least one copy is still being written.
  bool is_usable() const;
  // Why the latest lost copy was lost, or could not be started.
  std::optional<Error> lost_copy() const;
  // What to tell while a disk has taken nothing for some seconds, although there is something to write. It may yet go on.
  std::optional<Error> halted() const;
  uint64_t size() const { return size_; }

 private:
  struct Copy;
  RecordingFiles() = default;

  std::vector<std::shared_ptr<Copy>> copies_;
  std::optional<Error> unusable_;
  uint64_t size_ = 0;
  size_t backlog_ = 0;
};

}  // namespace zuno
