#include "slides/plain_colours.h"

#include <algorithm>

#include "platform/picture_reading.h"

namespace zuno {
namespace {

constexpr int32_t black = 1, white = 2;
constexpr size_t least_rows = 12;  // with something on them; a lone hairline may escape whoever waits for it

}  // namespace

int32_t plain_colours(const std::string& picture, bool complete) {
  const auto image = picture.empty() ? Result<BgraImage>(fail("")) : read_picture(picture);
  if (!image || image->width < 10 || image->height < 10) return black | white;
  size_t points = 0, dark = 0, light = 0;            // of all that are looked at
  size_t not_all_dark = 0, not_all_light = 0;        // rows
  // Away from the edges, where the office's window is not looked at either.
  const uint32_t left = image->width / 10, top = image->height / 10;
  for (uint32_t y = top; y < image->height - top; y += 2) {
    size_t count = 0, dark_here = 0, light_here = 0;
    for (uint32_t x = left; x < image->width - left; ++x, ++count) {
      const uint8_t* colours = &image->bytes[(size_t{y} * image->width + x) * 4];
      const auto [least, most] = std::minmax({colours[0], colours[1], colours[2]});
      dark_here += most < 16;
      light_here += least > 239;
    }
    points += count;
    dark += dark_here;
    light += light_here;
    not_all_dark += dark_here < count;
    not_all_light += light_here < count;
  }
  // A slide that is still being built begins with its ground, of which enough is seen in the end.
  const bool may_be_black = complete ? not_all_dark < least_rows : dark > points / 4;
  const bool may_be_white = complete ? not_all_light < least_rows : light > points / 4;
  return (may_be_black ? black : 0) | (may_be_white ? white : 0);
}

}  // namespace zuno
