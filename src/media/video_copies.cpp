/*
 * Decides whether a video plays as it is and, if not, finds its copy or has one made. A probe,
 * remembered per path until the file's facts change, passes through checks of container, codec,
 * size and sound, and the first objection becomes the reason. A copy has no register of its own:
 * its path is a hash of the source's facts, the box and the make, so it is ready exactly when a
 * file lies there. Missing copies go to the conversion queue, whose answer supplies the progress
 * or error shown to the caller.
 */
#include "media/video_copies.h"

#include <map>
#include <mutex>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "engine/media_file.h"
#include "media/conversion_queue.h"
#include "media/media_cache.h"
#include "media/media_probe.h"
#include "state/data_dir.h"

namespace zuno {
namespace {

// The pages decode on the processor, whatever graphics card there is. These are the largest pictures that the
// codecs still play smoothly at; HEVC they do not know at all.
constexpr uint64_t most_pixels = uint64_t{3840} * 2160;
constexpr uint64_t most_av1_pixels = uint64_t{1920} * 1080;

// Hevc and Unsupported both need a copy; they are kept apart only because check_video_playable
// words their reasons differently.
enum class PlayerCodec { Plays, Hevc, Unsupported };

PlayerCodec classify_player_codec(std::string_view code) {
  for (const char* known : {"avc1", "avc3", "av01", "vp08", "vp09"}) {
    if (code == known) return PlayerCodec::Plays;
  }
  for (const char* known : {"hvc1", "hev1", "dvh1", "dvhe"}) {
    if (code == known) return PlayerCodec::Hevc;
  }
  return PlayerCodec::Unsupported;
}

// An unlisted code comes back as it is, as a view of the caller's string, so the result must not
// outlive that string.
std::string_view codec_name(std::string_view code) {
  static const std::map<std::string_view, std::string_view> names = {
      {"mp4v", "MPEG-4 Part 2 (Xvid / DivX)"}, {"avc1", "H.264"}, {"avc3", "H.264"}, {"hvc1", "H.265 / HEVC"},
      {"hev1", "H.265 / HEVC"}, {"mjpa", "Motion JPEG"}, {"mjpb", "Motion JPEG"}, {"jpeg", "Motion JPEG"},
      {"apcn", "Apple ProRes"}, {"apch", "Apple ProRes"}, {"apcs", "Apple ProRes"}, {"apco", "Apple ProRes"},
      {"ap4h", "Apple ProRes"}, {"s263", "H.263"}, {"h263", "H.263"}, {"mp2v", "MPEG-2"}, {"xdvc", "MPEG-2"},
      {"xdv7", "MPEG-2"}};
  const auto found = names.find(code);
  return found == names.end() ? code : found->second;
}

struct Probe {
  VideoInfo info;
  MediaProbe media;
  std::string error;  // why nobody can play it
};

// Merges two probes. The MP4 header wins, unless it names no codec while the media probe found
// one; then the media probe supplies everything. An encrypted film gets an error whatever the
// second probe says, and the media probe's own error counts only when both have failed.
Probe read_probe(const std::string& path) {
  Probe probe;
  const auto info = probe_mp4(path);
  const auto media = probe_media(path);
  if (media) probe.media = *media;
  const bool is_hidden = media && info && !info->codec && !media->codec.empty();  // in a compressed header
  if (info && info->codec == "encv") {
    probe.error = encrypted_film().text;
  } else if (info && !is_hidden) {
    probe.info = *info;
  } else if (media) {
    probe.info = {std::nullopt, media->duration_secs, media->width, media->height};
    if (is_hidden) probe.info.codec = media->codec;
  } else {
    probe.error = media.error().full();
  }
  return probe;
}

// Lists and walls ask again and again about the same files.
Probe probe_video(const std::string& path) {
  static std::mutex lock;
  // Allocated and never freed, so that a thread still asking while the program exits does not meet
  // a destroyed map.
  static auto& known = *new std::map<std::string, std::pair<FileFacts, Probe>>;
  const auto facts = file_facts(path);
  if (!facts) return {};
  {
    std::lock_guard held(lock);
    const auto found = known.find(path);
    if (found != known.end() && found->second.first == *facts) return found->second.second;
  }
  // Probing runs outside the lock, so a slow file does not hold up questions about others; two
  // threads may at worst probe the same one twice. The facts were taken before the reading: if the
  // file changes during it, the stored facts no longer match and the next call probes again.
  Probe probe = read_probe(path);
  std::lock_guard held(lock);
  known[path] = {*facts, probe};
  return probe;
}

std::optional<std::string> why_not_playable(const Probe& probe) {
  const MediaProbe& media = probe.media;
  if (!media.foreign_container.empty()) {
    return trf("{} files are not supported by the player", "Trình phát không hỗ trợ tệp {}", media.foreign_container);
  }
  if (auto reason = check_video_playable(probe.info)) return reason;
  if (media.silent_sound.empty()) return {};
  return trf("The player cannot play its sound ({})", "Trình phát không phát được âm thanh của tệp ({})", media.silent_sound);
}

// A video that is merely too large stutters, and one with strange sound is silent: better than nothing.
bool plays_at_all(const Probe& probe) {
  // Only the codec counts here, not the pixels, so an oversized H.264 film passes while HEVC of
  // any size does not.
  const auto& codec = probe.info.codec;
  if (probe.media.stopped_by_sound) return false;
  return probe.media.foreign_container.empty() && (!codec || classify_player_codec(*codec) == PlayerCodec::Plays);
}

// Copies of the second make have wrong colours.
constexpr const char *second_make = "v2", *newest_make = "v3";

Result<std::filesystem::path> place_of_copy(const std::string& path, Size box, std::string_view make) {
  const FileFacts facts = TRY(file_facts(path));
  // The order and the number types are part of the key: changing either moves every path, and
  // copies already made are no longer found. An edited source gets a new path in the same way.
  KeyHash hash = media_key_hash(path, facts);
  hash.add_number(uint64_t{1});  // fitted into a box
  hash.add_number(static_cast<uint32_t>(box.w));
  hash.add_number(static_cast<uint32_t>(box.h));
  hash.add_text(make);
  // A player of music is not asked for its picture.
  return data_subdir("cache") / "video" / hash.digits() / (is_sound_file(path) ? "play.m4a" : "play.mp4");
}

bool is_larger(const VideoInfo& info, Size box) {
  // One side is enough: an upright 1080×1920 film counts as larger, although it has just as many
  // pixels as the box.
  return info.width > static_cast<uint32_t>(box.w) || info.height > static_cast<uint32_t>(box.h);
}

// Where the small copy of a larger video lies that plays as it is.
std::optional<std::filesystem::path> small_copy_place(const std::string& path, const Probe& probe) {
  // A see-through video is left out because its copy would lose the transparency. One that does
  // not play as it is gets its copy through check_video_conversion instead.
  if (!is_larger(probe.info, copy_box) || probe.media.see_through || why_not_playable(probe)) return {};
  const auto copy = get_converted_video_path(path);
  if (!copy) return {};
  return *copy;
}

}  // namespace

std::optional<std::string> check_video_playable(const VideoInfo& video) {
  // An unknown codec is no objection; the container and the sound are judged in why_not_playable.
  if (!video.codec) return {};
  const std::string_view name = codec_name(*video.codec);
  const PlayerCodec kind = classify_player_codec(*video.codec);
  if (kind == PlayerCodec::Unsupported) {
    return trf("Codec {} is not supported by the player (black picture)",
               "Codec {} trình phát không hỗ trợ (hình đen)", name);
  }
  if (kind == PlayerCodec::Plays) {
    // The area counts, not the sides. 2560×1440 makes 3,686,400 pixels: too many for AV1 with its
    // 2,073,600, fine for H.264 with its 8,294,400. HEVC skips this test and is refused at any
    // size.
    const uint64_t pixels = uint64_t{video.width} * video.height;
    if (pixels <= (*video.codec == "av01" ? most_av1_pixels : most_pixels)) return {};
  }
  return trf("{}×{} {}: the GPU ({}) cannot decode it (frozen / black picture)",
             "{}×{} {}: GPU ({}) không giải mã được (đứng / đen hình)", video.width, video.height, name, "software");
}

Result<std::filesystem::path> get_converted_video_path(const std::string& path, Size box) {
  // Wrong colours do not matter to a sound file, so its copies of the second make stay valid.
  return place_of_copy(path, box, is_sound_file(path) ? second_make : newest_make);
}

std::optional<std::filesystem::path> find_earlier_copy(const std::string& path) {
  // For a sound file both paths are the same, so the tests below always end in none.
  const auto newest = get_converted_video_path(path), earlier = place_of_copy(path, copy_box, second_make);
  if (!newest || !earlier || is_file(*newest) || !is_file(*earlier)) return {};
  return *earlier;
}

VideoCheck check_video_conversion(const std::string& path) {
  const Probe probe = probe_video(path);
  if (!probe.error.empty()) {
    return {.kind = VideoCheck::Unreadable,
            .error = trf("video is corrupt or unsupported: {}", "video hỏng hoặc không hỗ trợ: {}", probe.error)};
  }
  const auto reason = why_not_playable(probe);
  if (!reason) return {};
  const auto copy = get_converted_video_path(path);
  if (!copy) return {};  // gone meanwhile
  VideoCheck check{VideoCheck::Ready, *reason};
  check.see_through = probe.media.see_through;
  if (is_file(*copy)) {
    check.copy = *copy;
    return check;
  }
  // An older copy can be played while kind still says Converting or ConversionFailed; callers must
  // look at copy, not only at kind.
  check.copy = find_earlier_copy(path).value_or("");
  // True when container and picture are fine and the sound alone is the reason. No scaling is
  // announced then, even for a picture larger than the box.
  const bool only_sound = probe.media.foreign_container.empty() && !check_video_playable(probe.info);
  if (!only_sound && is_larger(probe.info, copy_box)) check.scaled = copy_box;
  const ConversionState state = conversion_queue().send({path, probe.info.duration_secs, copy_box, false, only_sound});
  check.kind = state.kind == ConversionState::Failed ? VideoCheck::ConversionFailed : VideoCheck::Converting;
  check.progress = state.progress;
  check.error = state.error;
  return check;
}

Result<std::string> find_playable_video(const std::string& path) {
  const VideoCheck check = check_video_conversion(path);
  if (check.kind == VideoCheck::Unreadable) return fail(check.error);
  if (!check.copy.empty()) return check.copy.string();
  // A 3840×2160 AV1 video without a copy ends here: too large to play smoothly, but shown from the
  // original meanwhile. Only what would stay black reaches the failures below.
  if (plays_at_all(probe_video(path))) return path;
  if (check.kind == VideoCheck::ConversionFailed) return fail(check.reason, Error(check.error));
  conversion_queue().prefer(path);
  return fail(tr("still being converted so that it can play; its tile shows how far it is",
                 "đang chuyển đổi để phát được; ô của nó cho biết tiến độ"));
}

std::string resolve_playable_video(const std::string& path) { return find_playable_video(path).value_or(path); }

double get_video_duration(const std::string& path) { return probe_video(path).info.duration_secs; }

std::optional<std::string> small_video_copy(const std::string& path) {
  const auto copy = small_copy_place(path, probe_video(path));
  if (!copy || !is_file(*copy)) return {};
  return copy->string();
}

void queue_video_conversion(const std::string& path) {
  const Probe probe = probe_video(path);
  const auto copy = small_copy_place(path, probe);
  if (!copy || is_file(*copy)) return;
  const auto state = conversion_queue().state(path);
  // A job that is waiting, running or done is left alone, so repeated calls neither log nor send
  // again; a failed one is sent anew.
  if (state && state->kind != ConversionState::Failed) return;
  log_message(LogLevel::Info, "zuno::video_conv",
              trf("Making a 1080p proxy of {} for small layers / Multi View (lighter decoding)",
                  "Tạo bản proxy 1080p của {} cho lớp nhỏ / Multi View (giải mã nhẹ hơn)",
                  valid_utf8(path_file_name(path))));
  conversion_queue().send({path, probe.info.duration_secs, copy_box, true}, true);
}

void forget_failed_conversions() { conversion_queue().forget_failed(); }

}  // namespace zuno
