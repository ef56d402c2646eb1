#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "base/geometry.h"
#include "base/result.h"
#include "containers/probe_mp4.h"

namespace zuno {

// The pages play most videos as they are. For the others Zuno makes an H.264 copy in the background and plays
// that. All of this reads files (remembering what it read while they stay the same), so it is nothing for the
// engine's thread or for a page's; any other thread may call it.

inline constexpr Size copy_box{1920, 1080};

// Why the pages cannot play a video with this header; none when they can.
std::optional<std::string> check_video_playable(const VideoInfo& video);

// Where the video's copy lies, whether or not it exists. Fails for a file that cannot be read.
Result<std::filesystem::path> get_converted_video_path(const std::string& path, Size box = copy_box);

// What an earlier version of the program has made: it plays until its successor is there. None then.
std::optional<std::filesystem::path> find_earlier_copy(const std::string& path);

struct VideoCheck {
  enum Kind { PlaysAsIs, Unreadable, Converting, ConversionFailed, Ready } kind = PlaysAsIs;
  std::string reason;               // why it needs a copy
  std::optional<Size> scaled;       // the copy is smaller than the video: the box it fits into
  double progress = 0;              // of Converting, 0 to 1
  std::string error;                // of ConversionFailed and Unreadable
  std::filesystem::path copy;       // of Ready; before that one of an earlier make, if there is any
  bool see_through = false;         // the video is, and the copy is not
};
// Asking about a video that needs a copy also has it made.
VideoCheck check_video_conversion(const std::string& path);

// The file to play: the copy once it is ready, else the video itself. Fails for a file that nobody can play, and while
// the video itself would be black.
Result<std::string> find_playable_video(const std::string& path);
// The same for those who only list it: a broken file stands for itself.
std::string resolve_playable_video(const std::string& path);

// How long it plays; 0 for a file that nobody can play.
double get_video_duration(const std::string& path);

// The 1080p copy of a larger video that plays as it is, for where it is shown small; none unless it exists.
std::optional<std::string> small_video_copy(const std::string& path);
// Has such a copy made, when the machine has time.
void queue_video_conversion(const std::string& path);

// The next check of a video whose conversion failed tries again.
void forget_failed_conversions();

}  // namespace zuno
