#pragma once

#include <string>
#include <string_view>

namespace zuno {

// The MIME type of a picture file, by its name; empty for what is no picture.
std::string_view picture_mime(std::string_view name);
// The picture as a title holds it; empty for what is no picture. One that would blur nothing by being smaller comes as a
// copy of at most 3840 x 2160.
std::string gt_picture(std::string_view name, const std::string& bytes);

}  // namespace zuno
