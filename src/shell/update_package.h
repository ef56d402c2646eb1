#pragma once

#include <filesystem>
#include <functional>
#include <string>
#include <vector>

#include "base/result.h"
#include "model/update_manifest.h"

namespace zuno {

// A new version as it lies in the data directory: the program and those that work for it. Each file is known by its sum,
// since hours may pass until it is installed.
struct NewProgram {
  struct File {
    std::filesystem::path path;
    std::string sha256;
  };
  File program;
  std::vector<File> helpers;  // by the names that they will have
};

// Fetches the package that a verified manifest names, checks it, and unpacks it into `folder`, which is made. Nothing
// stays there after a failure. `report` hears the part that has arrived, at most some 50 times.
Result<NewProgram> download_update(const UpdateManifest& manifest, const std::filesystem::path& folder,
                                   const std::function<void(float)>& report);

Result<NewProgram> extract_update_package(const std::filesystem::path& package, const std::filesystem::path& folder);

}  // namespace zuno
