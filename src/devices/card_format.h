#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

// What Zuno and the program beside it that plays to an SDI card must agree about.

namespace zuno {

struct DecklinkMode {
  std::string_view name;    // as the show file has it
  std::string_view plugin;  // as the card's plug-in calls it
  uint32_t width, height;
  uint32_t rate_numerator, rate_denominator;  // whole pictures, also when they go out as two fields
  bool interlaced;
};

// In the order in which they are offered.
inline constexpr DecklinkMode decklink_modes[] = {
    {"1080p25", "1080p25", 1920, 1080, 25, 1, false},
    {"1080p29.97", "1080p2997", 1920, 1080, 30'000, 1001, false},
    {"1080p30", "1080p30", 1920, 1080, 30, 1, false},
    {"1080p50", "1080p50", 1920, 1080, 50, 1, false},
    {"1080p59.94", "1080p5994", 1920, 1080, 60'000, 1001, false},
    {"1080p60", "1080p60", 1920, 1080, 60, 1, false},
    {"1080i50", "1080i50", 1920, 1080, 25, 1, true},
    {"1080i59.94", "1080i5994", 1920, 1080, 30'000, 1001, true},
    {"720p50", "720p50", 1280, 720, 50, 1, false},
    {"720p59.94", "720p5994", 1280, 720, 60'000, 1001, false},
    {"2160p25", "2160p25", 3840, 2160, 25, 1, false},
    {"2160p30", "2160p30", 3840, 2160, 30, 1, false},
};

constexpr std::optional<DecklinkMode> decklink_mode_from_name(std::string_view name) {
  for (const DecklinkMode& mode : decklink_modes) {
    if (mode.name == name) return mode;
  }
  return {};
}

// Before each picture (NV12) and each block of sound (16-bit stereo, 48 kHz) in the pipe.
struct CardFrameHead {
  enum class Kind : uint32_t { Picture, Sound };
  Kind kind;
  uint32_t bytes;
  int64_t time;  // in units of 100 ns
};

// The program's answers, one a line. A word, and behind a blank what belongs to it.
namespace card_answer {
inline constexpr std::string_view device = "device";  // its name; one line for each card
inline constexpr std::string_view end = "end";        // of the cards
inline constexpr std::string_view ready = "ready";    // the card plays
// Why not:
inline constexpr std::string_view no_driver = "no-driver", old_driver = "old-driver";
inline constexpr std::string_view no_plugin = "no-plugin";  // and what it says
inline constexpr std::string_view no_card = "no-card", no_output = "no-output";
inline constexpr std::string_view refused = "refused";  // and why
}  // namespace card_answer

}  // namespace zuno
