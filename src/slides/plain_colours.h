#pragma once

#include <cstdint>
#include <string>

namespace zuno {

// Before the office has drawn a slide, its window is all black or all white; some slides are, too. Which of the two this
// one may be, as bits: 1 black, 2 white. `picture` is the file that shows the slide after its last click step; `complete`:
// no click step is left. Without the file it may be either.
int32_t plain_colours(const std::string& picture, bool complete);

}  // namespace zuno
