#pragma once

#include <string>
#include <vector>

#include "base/result.h"

namespace zuno {

// A library that may be missing on this computer, loaded while the program runs. It stays loaded until the process ends:
// its threads may outlive whoever uses it.
class LoadedLibrary {
 public:
  // For example function<int(const char*)>("open_it"); null when the library has none of this name.
  template <class Signature>
  Signature* function(const char* name) const {
    return reinterpret_cast<Signature*>(find(name));
  }
  const std::string& name() const { return name_; }  // the candidate that was taken
  void* handle() const { return handle_; }           // the system's, for libraries that ask for their own

 private:
  friend Result<LoadedLibrary> load_library(const std::vector<std::string>& candidates);
  LoadedLibrary(std::string name, void* handle) : name_(std::move(name)), handle_(handle) {}
  void* find(const char* name) const;
  std::string name_;
  void* handle_;
};

// The first of these that can be loaded: paths, or bare names that the system's loader looks for. The error says why
// those that are there could not be loaded, in the loader's words. Loading runs the library's own code, however long that
// takes.
Result<LoadedLibrary> load_library(const std::vector<std::string>& candidates);

}  // namespace zuno
