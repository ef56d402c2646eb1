#pragma once

#include <cstdint>

namespace zuno {

// The number by which a screen is known from its first moment to its last; no other ever gets it, and it names the
// screen's windows ("program-3"). Its place in the list, `ch`, is another number and moves when an earlier screen is
// removed: only what the console's page says is translated from it, at once (screen_at, output/channels.h). A type of its
// own, so that the compiler sees when one is taken for the other.
enum class ScreenId : uint64_t {};

// Of no screen: a request that names it is for nobody.
inline constexpr ScreenId no_screen{UINT64_MAX};

constexpr uint64_t format_as(ScreenId id) { return static_cast<uint64_t>(id); }

}  // namespace zuno
