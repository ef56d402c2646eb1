#pragma once

#include <cstdint>
#include <optional>

#include "output/channels.h"

namespace zuno {

// A screen by its place in the list, for whoever shows it for long: it stays the same one when others are removed.
class FollowedScreen {
 public:
  explicit FollowedScreen(uint64_t place) : place_(place) {}
  // Null while the list is too short. Once it has been removed, it is the next one that is added.
  ChannelPtr find(App& app);
  // Where it is, as others know: two may have been removed since the last look, itself among them.
  void set_place(uint64_t place) { place_ = place; }
  uint64_t number() const { return place_ + 1; }  // as the operator counts

 private:
  uint64_t place_;
  std::optional<ScreenId> window_;
  bool is_removed_ = false;
};

}  // namespace zuno
