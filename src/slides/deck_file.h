#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "base/result.h"

namespace zuno {

// What a .pptx file says about itself.
struct DeckFile {
  std::vector<uint32_t> clicks;                     // click steps of each slide, in slide order
  std::vector<uint32_t> hidden;                     // numbers of the slides that are not meant for the audience
  std::vector<std::pair<std::string, bool>> fonts;  // name; embedded in the file. Each once
  std::vector<std::string> links;                   // files, or web addresses, that slides show from outside
  double aspect = 16. / 9;
};

// `folder` is where relative links begin: the folder of the presentation that the operator added.
Result<DeckFile> read_deck_file(const std::string& path, const std::string& folder);

}  // namespace zuno
