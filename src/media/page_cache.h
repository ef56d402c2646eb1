#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

namespace zuno {

// Rendered pages in memory, as JPEG. Past the limit the pages used longest ago go first, but never one that is
// pinned (it is being shown, and an output page may load it again at any time) and never the newest.
class PageCache {
 public:
  using Bytes = std::shared_ptr<const std::vector<uint8_t>>;
  static constexpr uint64_t most_bytes = uint64_t{192} << 20;

  explicit PageCache(uint64_t limit = most_bytes) : limit_(limit) {}

  void insert(const std::string& key, std::vector<uint8_t> bytes);
  bool contains(const std::string& key) const;
  // Null when it is not there. Whoever holds the answer keeps the bytes.
  Bytes read(const std::string& key);

  // Pins count, and hold for a page that comes later too.
  void pin(const std::string& key);
  void unpin(const std::string& key);

  uint64_t size() const;

 private:
  struct Entry {
    Bytes bytes;
    std::list<std::string>::iterator place;
  };
  void shrink();  // with the lock held

  const uint64_t limit_;
  mutable std::mutex lock_;
  std::unordered_map<std::string, Entry> pages_;
  std::list<std::string> recent_;  // used longest ago first
  std::unordered_map<std::string, int> pins_;
  uint64_t total_ = 0;
};

}  // namespace zuno
