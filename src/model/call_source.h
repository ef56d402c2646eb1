#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace zuno {

// The source of a cue that shows the guest of a video call: "call:", the room in which both meet, the key with which our
// side opens it, and the screen that the guest sees. Whoever has the key can speak into the show: only the call's own page
// gets to know it.
struct CallSource {
  std::string room, key;
  uint64_t screen = 0;  // its place in the list

  std::string text() const;
};

// 12 to 64 letters A to Z, digits, "-" or "_": what a room and a key are made of.
bool is_call_id(std::string_view text);
// None when the source is no call. Without a readable screen it is the first.
std::optional<CallSource> parse_call_source(std::string_view source);

// What stands for the guest's picture wherever a page may read it: the source without its key.
std::string call_picture(std::string_view room);
bool is_call_picture(std::string_view address);

}  // namespace zuno
