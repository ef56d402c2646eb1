#pragma once

#include "platform/load_library.h"

namespace zuno {

// Fills a table from a library. The first function that is missing ends that, and is remembered: a table is used only
// when `missing` is null.
class TableFiller {
 public:
  explicit TableFiller(const LoadedLibrary& library) : library_(library) {}

  template <class Signature>
  void take(Signature*& place, const char* name) {
    if (missing) return;
    place = library_.function<Signature>(name);
    if (!place) missing = name;
  }

  const char* missing = nullptr;

 private:
  const LoadedLibrary& library_;
};

}  // namespace zuno
