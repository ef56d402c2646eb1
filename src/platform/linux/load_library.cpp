#include "platform/load_library.h"

#include <dlfcn.h>
#include <fmt/ranges.h>

namespace zuno {

void* LoadedLibrary::find(const char* name) const { return dlsym(handle_, name); }

Result<LoadedLibrary> load_library(const std::vector<std::string>& candidates) {
  std::vector<std::string> reasons;
  for (const std::string& candidate : candidates) {
    if (candidate.empty()) continue;  // to the loader, this program itself
    if (void* handle = dlopen(candidate.c_str(), RTLD_NOW | RTLD_LOCAL)) return LoadedLibrary(candidate, handle);
    const char* words = dlerror();
    const std::string reason = words ? words : candidate;
    // A further library that is missing is named in place of the candidate.
    if (!reason.starts_with(candidate + ": cannot open shared object file: No such file")) reasons.push_back(reason);
  }
  if (reasons.empty()) return fail(fmt::format("not found: {}", fmt::join(candidates, ", ")));
  return fail(fmt::format("{}", fmt::join(reasons, "; ")));
}

}  // namespace zuno
