#pragma once

#include <map>
#include <string>
#include <string_view>

#include "base/json.h"
#include "base/result.h"

namespace zuno {

// Brings in designs of the GT title designer: a package (.gtzip) with its pictures, or a plain document (.gtxml) beside
// them. The answer is a title of the template "custom"; what could not be taken over stands in its `gtWarnings`. Nothing
// is stored. May wait for the disk.
Result<Json> import_gt_title(const std::string& path);

// The pictures of a design by their names in the package or by their paths.
using GtPictures = std::map<std::string, std::string, std::less<>>;
Result<Json> convert_gt_document(std::string_view text, const GtPictures& pictures, std::string_view title_name);

}  // namespace zuno
