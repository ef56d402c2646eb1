#include "containers/growing_movie.h"

#include "containers/box_writer.h"

namespace zuno {

namespace {

constexpr uint64_t cover_size = 16;  // the header of a box with a 64-bit size

}  // namespace

Result<> GrowingMovie::begin(std::vector<uint8_t> file_type, const std::vector<uint8_t>& description) {
  cover_at_ = file_type.size();
  description_size_ = description.size();
  Boxes head;
  head.bytes = std::move(file_type);
  head.box("free", [&] { head.zeros(cover_size - 8); });
  head.data(description);
  return append(std::move(head.bytes));
}

Result<> GrowingMovie::append(std::vector<uint8_t> bytes) {
  const uint64_t at = position_;
  position_ += bytes.size();
  return write_(at, std::move(bytes));
}

Result<> GrowingMovie::finish(std::vector<uint8_t> index) {
  // Behind the fragments first, so that the file can be played whatever happens between these steps, even to the power.
  const uint64_t end = position_;
  TRY(append(std::move(index)));
  TRY(append({}));
  Boxes cover;  // a media data box over all fragments
  cover.u32(1);
  cover.text("mdat");
  cover.u64(end - cover_at_);
  // The old description is now mere data; tools that search the bytes must not find its boxes.
  cover.zeros(description_size_);
  return write_(cover_at_, std::move(cover.bytes));
}

}  // namespace zuno
