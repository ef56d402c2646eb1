#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/result.h"

namespace zuno {

// A folder of numbered pictures that plays as a moving picture.
struct ImageSequence {
  std::string folder;
  double fps = 30;
  bool loop = true;
};

// The names of the folder's pictures in the order in which they play: 2 before 10. At most 20,000; none when the folder
// cannot be read. Looks at the disk.
std::vector<std::string> list_sequence_images(const std::string& folder);

// The page that plays the pictures. See-through where they are, and on black when it fills a window of its own. It
// begins anew when it is taken, as titles do.
std::string sequence_page(const ImageSequence& sequence, const std::vector<std::string>& images);

}  // namespace zuno
