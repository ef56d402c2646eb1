#pragma once

#include <filesystem>
#include <memory>

#include "containers/container_writer.h"

namespace zuno {

// A film cut out of what has just happened. Its file goes when the last one lets go of it: the event, the cue that shows
// it, an export.
class ClipFile {
 public:
  explicit ClipFile(std::filesystem::path path) : path(std::move(path)) {}
  ~ClipFile();
  ClipFile(const ClipFile&) = delete;
  ClipFile& operator=(const ClipFile&) = delete;

  const std::filesystem::path path;
};
using ClipPtr = std::shared_ptr<const ClipFile>;

// Makes the file, replacing one that a run before has left there, and hands `write` the pen. When that fails, nothing
// stays behind.
Result<ClipPtr> write_clip(const std::filesystem::path& path, const std::function<Result<>(WriteAt)>& write);

}  // namespace zuno
