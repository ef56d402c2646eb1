/*
 * Keeps pages in a map and their order of use in a list, changed together under one lock, where
 * inserting or reading moves a key to the list's end and shrinking takes keys from its front.
 */
#include "media/page_cache.h"

namespace zuno {

void PageCache::insert(const std::string& key, std::vector<uint8_t> bytes) {
  std::lock_guard held(lock_);
  if (const auto old = pages_.find(key); old != pages_.end()) {
    total_ -= old->second.bytes->size();
    recent_.erase(old->second.place);
    pages_.erase(old);
  }
  total_ += bytes.size();
  recent_.push_back(key);
  pages_[key] = {std::make_shared<const std::vector<uint8_t>>(std::move(bytes)), std::prev(recent_.end())};
  shrink();
}

void PageCache::shrink() {
  // The loop ends before the last key, so the total may stay above the limit for a single large
  // page or for pinned ones. The list must not be empty here; insert adds its key first.
  for (auto place = recent_.begin(); total_ > limit_ && place != std::prev(recent_.end());) {
    if (pins_.contains(*place)) {
      ++place;
      continue;
    }
    const auto page = pages_.find(*place);
    total_ -= page->second.bytes->size();
    pages_.erase(page);
    place = recent_.erase(place);
  }
}

bool PageCache::contains(const std::string& key) const {
  std::lock_guard held(lock_);
  return pages_.contains(key);
}

PageCache::Bytes PageCache::read(const std::string& key) {
  std::lock_guard held(lock_);
  const auto page = pages_.find(key);
  if (page == pages_.end()) return nullptr;
  // Moving the node keeps the iterator in the entry valid.
  recent_.splice(recent_.end(), recent_, page->second.place);
  return page->second.bytes;
}

void PageCache::pin(const std::string& key) {
  std::lock_guard held(lock_);
  ++pins_[key];
}

void PageCache::unpin(const std::string& key) {
  std::lock_guard held(lock_);
  const auto pin = pins_.find(key);
  if (pin != pins_.end() && --pin->second == 0) pins_.erase(pin);
}

uint64_t PageCache::size() const {
  std::lock_guard held(lock_);
  return total_;
}

}  // namespace zuno
