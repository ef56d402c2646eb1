#pragma once

#include "containers/container_writer.h"

namespace zuno {

// An MP4 or MOV file that can be played at any moment while it grows, fragment by fragment. At the end the whole stretch of
// fragments is declared to be plain media data and one full index is put behind it: the file then seeks well everywhere,
// and no second pass over it is needed.
class GrowingMovie {
 public:
  explicit GrowingMovie(WriteAt write) : write_(std::move(write)) {}

  Result<> begin(std::vector<uint8_t> file_type, const std::vector<uint8_t>& description);
  Result<> append(std::vector<uint8_t> bytes);
  // Where the next bytes go.
  uint64_t position() const { return position_; }
  Result<> finish(std::vector<uint8_t> index);

 private:
  WriteAt write_;
  uint64_t position_ = 0, cover_at_ = 0, description_size_ = 0;
};

}  // namespace zuno
