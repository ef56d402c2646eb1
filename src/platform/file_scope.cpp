#include "platform/file_scope.h"

#include <filesystem>
#include <map>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <unordered_set>

namespace zuno {

namespace {

std::shared_mutex lock;
std::unordered_set<std::string> files;
std::map<std::string, bool, std::less<>> folders;  // true: with everything below

// "a/../b" must not lead out of an allowed folder. Nearly every path is plain already, and this runs for every
// file of the show at every save.
std::string plain(std::string_view path) {
  if (path.find("/.") == std::string_view::npos && path.find("//") == std::string_view::npos) return std::string(path);
  return std::filesystem::path(path).lexically_normal().native();
}

}  // namespace

void allow_file(std::string_view path) {
  if (!path.starts_with('/')) return;  // web addresses and device names
  std::string name = plain(path);
  {
    std::shared_lock guard(lock);
    if (files.contains(name)) return;
  }
  std::unique_lock guard(lock);
  files.insert(std::move(name));
}

void allow_folder(std::string_view path, bool recursive) {
  if (!path.starts_with('/')) return;
  std::string name = plain(path);
  while (name.ends_with('/')) name.pop_back();
  std::unique_lock guard(lock);
  bool& deep = folders[std::move(name)];
  deep = deep || recursive;
}

bool is_file_allowed(std::string_view path) {
  if (!path.starts_with('/')) return false;
  const std::string name = plain(path);
  std::shared_lock guard(lock);
  if (files.contains(name)) return true;
  std::string_view folder = name;
  for (bool direct = true; !folder.empty(); direct = false) {
    folder = folder.substr(0, folder.rfind('/'));
    auto found = folders.find(folder);
    if (found != folders.end() && (direct || found->second)) return true;
  }
  return false;
}

}  // namespace zuno
