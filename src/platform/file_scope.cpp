#include "platform/file_scope.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <unordered_set>

#include "base/guarded.h"
#include "base/log.h"
#include "base/text.h"
#include "base/worker_pool.h"

namespace zuno {

namespace {

std::shared_mutex lock;
std::unordered_set<std::string> files;
std::map<std::string, bool, std::less<>> folders;  // true: with everything below

// Stands before the path of a changed file, and ends at the next slash.
constexpr std::string_view version_mark = "/.zuno-version-";

Guarded<std::map<std::string, std::string>> refused_files;  // by page

std::mutex versions_lock;
std::map<std::string, std::string> first_versions;  // of the files that pages were told of, by path

std::mutex kept_lock;
std::map<std::string, std::weak_ptr<const FileDescriptor>> kept_files;  // by the path for pages

// "a/../b" must not lead out of an allowed folder. Nearly every path is plain already, and this runs for every
// file of the show at every save.
std::string plain(std::string_view path) {
  if (path.find("/.") == std::string_view::npos && path.find("//") == std::string_view::npos) return std::string(path);
  return std::filesystem::path(path).lexically_normal().native();
}

// The same file on another device: its drive was away, and nothing can be read from the old one any more.
bool has_come_back(const FileDescriptor& known, const std::string& path) {
  struct stat held {}, there {};
  return fstat(known.get(), &held) == 0 && stat(path.c_str(), &there) == 0 && held.st_dev != there.st_dev &&
         held.st_size == there.st_size && held.st_mtim.tv_sec == there.st_mtim.tv_sec;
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

bool is_file_of_program(std::string_view path) {
  const std::string name = plain(path);
  std::shared_lock guard(lock);
  return std::ranges::any_of(folders, [&](const auto& folder) {
    return folder.second && name.starts_with(folder.first) && std::string_view(name).substr(folder.first.size()).starts_with('/');
  });
}

bool is_in_folder(const std::string& folder, const std::string& path) {
  std::error_code unknown;
  const std::string inside = (std::filesystem::weakly_canonical(folder, unknown) / "").native();
  return !unknown && std::filesystem::weakly_canonical(path, unknown).native().starts_with(inside) && !unknown;
}

void note_refused_file(const std::string& page, const std::string& file) {
  {
    const auto all = refused_files.lock();
    std::string& first = (*all)[page];
    if (!first.empty()) return;  // it may go on and on
    first = file;
  }
  log_warn("zuno::output", "{}", trf("A page file may use only what lies in its own folder: {} was refused",
                                     "Trang HTML chỉ được dùng tệp trong thư mục của nó: {} bị từ chối", file));
}

void forget_refused_file(const std::string& page) { refused_files.lock()->erase(page); }

std::string refused_file(const std::string& page) {
  const auto all = refused_files.lock();
  const auto found = all->find(page);
  return found == all->end() ? std::string() : found->second;
}

std::string path_for_pages(const std::string& path) {
  struct stat facts {};
  if (!path.starts_with('/') || stat(path.c_str(), &facts) != 0) return path;
  std::string version = fmt::format("{}-{}-{}", facts.st_mtim.tv_sec, facts.st_mtim.tv_nsec, facts.st_size);
  std::lock_guard guard(versions_lock);
  const auto& first = first_versions.try_emplace(path, version).first->second;
  return first == version ? path : fmt::format("{}{}{}", version_mark, version, path);
}

std::string_view path_on_disk(std::string_view path) {
  if (!path.starts_with(version_mark)) return path;
  return path.substr(std::min(path.find('/', 1), path.size()));
}

KeptFile keep_file(const std::string& path) {
  const auto find = [&] {
    std::lock_guard guard(kept_lock);
    auto found = kept_files.find(path);
    return found == kept_files.end() ? nullptr : found->second.lock();
  };
  const std::string on_disk(path_on_disk(path));
  if (KeptFile known = find(); known && !has_come_back(*known, on_disk)) return known;
  FileDescriptor file(open(on_disk.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
  if (!file) return nullptr;
  // Closing may wait for a network drive that has gone away.
  KeptFile kept(new FileDescriptor(std::move(file)), [](const FileDescriptor* last) { run_blocking([last] { delete last; }); });
  std::lock_guard guard(kept_lock);
  std::erase_if(kept_files, [](const auto& entry) { return entry.second.expired(); });
  kept_files[path] = kept;
  return kept;
}

}  // namespace zuno
