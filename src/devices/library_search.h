#pragma once

#include <string>
#include <vector>

#include "platform/load_library.h"

namespace zuno {

// A place where a maker's library may be.
struct LibraryPlace {
  std::string label;  // for the log and the operator
  // Loaded in this order: first what the library needs, the library last. Paths, or bare names that the system's loader
  // looks for.
  std::vector<std::string> files;
};

// The file that the user names in this environment variable; empty when it isn't set. Naming one that is missing is an
// error: no other should be taken in its place.
Result<std::string> chosen_library(const char* variable);

struct FoundLibrary {
  std::string label;
  LoadedLibrary library;
};

// Loads the first library that can be used. Each is tried in a program of its own first, which also calls
// `first_function`, so that none can end this one. `maker` ("NDI") is for the log. The error is the loader's reasons, and
// empty when no place has the library. This may take as long as the library wants.
Result<FoundLibrary> find_library(const std::string& maker, const std::vector<LibraryPlace>& places,
                                  const std::string& first_function = "-");

}  // namespace zuno
