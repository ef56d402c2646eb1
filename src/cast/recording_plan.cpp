/*
 * Turns a recorder's settings and the present show into a RecordingSpec: picture settings,
 * folders, file name and split limits. build_recording_plan draws these together from the helpers
 * before it. Settings are largely free text, so blank or unknown values lead to a usual value
 * instead of an error. No folder or file is made here.
 */
#include "cast/recording_plan.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "model/source_text.h"
#include "containers/file_names.h"
#include "output/channels.h"
#include "state/app.h"

namespace zuno {

namespace {

// The show's own name, else the stem of its file, else "Zuno", so that {show} is never replaced by
// nothing.
std::string show_name(App& app) {
  std::string name = app.shared->show.lock()->name;
  if (!is_blank(name)) return name;
  auto path = app.shared->show_path.copy();
  std::string stem = path ? std::string(path_stem(path->string())) : "";
  return stem.empty() ? "Zuno" : stem;
}

// `number` counts from 0 and the label from 1: screen 2 without a name becomes "Screen 3".
std::string screen_label(App& app, uint64_t number) {
  auto channels = list_channels(app);
  std::string name = number < channels.size() ? get_output_settings(*channels[number]).name : "";
  return is_blank(name) ? fmt::format("Screen {}", number + 1) : name;
}

std::string source_label(App& app, const CaptureSource& source) {
  uint64_t screen = source.screen.value_or(0);
  switch (source.form) {
    case SourceForm::Monitor: {
      // Cuts off the device prefix: \\.\DISPLAY1 becomes DISPLAY1. An id without the prefix is
      // used whole.
      size_t prefix = source.id.find("\\\\.\\");
      return prefix == std::string::npos ? source.id : source.id.substr(prefix + 4);
    }
    case SourceForm::Input:
      for (const CuePtr& cue : app.shared->cues()) {
        if (cue->id.text() == source.id) return cue->display_name;
      }
      return "Input";
    case SourceForm::Clean: return screen_label(app, screen) + " clean";
    case SourceForm::Preview: return "Preview " + screen_label(app, screen);
    case SourceForm::UprightSlice: return screen_label(app, screen) + " 9x16";
    case SourceForm::UprightFit: return screen_label(app, screen) + " 9x16 fit";
    case SourceForm::Multiview: return screen_label(app, 0);
    case SourceForm::Program: break;
  }
  return screen_label(app, screen);
}

struct Format {
  std::string_view name;
  Container container;
  ProResProfile prores = ProResProfile::None;
};
constexpr Format formats[] = {
    {"mov", Container::Mov},
    {"ts", Container::Ts},
    {"avi", Container::Avi},
    {"mkv", Container::Mkv},
    {"prores", Container::MovProRes, ProResProfile::Standard},
    {"proreslt", Container::MovProRes, ProResProfile::Lt},
    {"proreshq", Container::MovProRes, ProResProfile::Hq},
    {"proresproxy", Container::MovProRes, ProResProfile::Proxy},
};

// Names must match exactly. Mp4 is not in the table, because it is what every unknown or empty
// name becomes.
Format find_format(std::string_view name) {
  auto found = std::find_if(std::begin(formats), std::end(formats), [&](const Format& format) { return format.name == name; });
  return found == std::end(formats) ? Format{"mp4", Container::Mp4} : *found;
}

std::string planned_name(App& app, size_t number, const RecorderCfg& recorder) {
  // A blank pattern stands for the usual one, here too: the first recorder may use that one by name.
  auto pattern_of = [](const RecorderCfg& one) {
    return std::string(is_blank(one.name_pattern) ? usual_name : one.name_pattern);
  };
  std::string pattern = pattern_of(recorder), name = pattern;
  replace_all(name, "{show}", show_name(app));
  replace_all(name, "{source}", source_label(app, parse_capture_source(recorder.source)));
  // Recorders with the same pattern could end up with the same file name, so a later one gets a
  // suffix: with "{show}" for both and a show "Gala", recorder 2 writes "Gala_rec2". Patterns are
  // compared, not finished names, so the suffix comes even where {source} differs. This must
  // precede the filling in of {rec}, which removes the mark looked for.
  if (number >= 2 && name.find("{rec}") == std::string::npos) {
    auto settings = app.shared->settings.lock();
    const auto& recorders = settings->cast.recorders;
    if (!recorders.empty() && pattern == pattern_of(recorders.front())) name += fmt::format("_rec{}", number);
  }
  replace_all(name, "{rec}", std::to_string(number));
  return name;
}

// The folder that the desktop calls "Videos", whatever its name in the user's language.
std::filesystem::path videos_folder() {
  const char* home = std::getenv("HOME");
  if (!home || !*home) return std::filesystem::temp_directory_path() / "Videos";
  const char* config = std::getenv("XDG_CONFIG_HOME");
  std::filesystem::path folders = config && *config ? std::filesystem::path(config) : std::filesystem::path(home) / ".config";
  std::ifstream lines(folders / "user-dirs.dirs");
  for (std::string line; std::getline(lines, line);) {
    constexpr std::string_view start = "XDG_VIDEOS_DIR=\"";
    // Passes over an empty entry: XDG_VIDEOS_DIR="" has 17 characters, 16 of them in `start`.
    if (!line.starts_with(start) || line.size() <= start.size() + 1) continue;
    std::string path = line.substr(start.size(), line.rfind('"') - start.size());
    // Replaces the five characters of $HOME and leaves the slash: with the home /home/user,
    // "$HOME/Filme" becomes "/home/user/Filme". An entry that is still not absolute is ignored.
    if (path.starts_with("$HOME/")) path.replace(0, 5, home);
    if (path.starts_with('/')) return path;
  }
  return std::filesystem::path(home) / "Videos";
}

}  // namespace

std::filesystem::path default_recording_folder() { return videos_folder() / "Zuno"; }

std::optional<std::filesystem::path> find_recording_folder(std::string_view typed) {
  const std::string text(trimmed(typed));
  if (text.empty()) return {};
  if (text.starts_with('/')) return text;
  const char* home = std::getenv("HOME");
  // "~/Clips" becomes the home folder plus "/Clips", and a lone "~" the home folder itself. The
  // form "~name" is not resolved and ends in the warning, as does a tilde when HOME is unset.
  if (home && *home && (text == "~" || text.starts_with("~/"))) return home + text.substr(1);
  // From another computer's settings: taken as it is, it would be made wherever the program was started.
  log_message(LogLevel::Warn, "zuno", trf("{} is no folder of this computer: choose another one in the recording settings",
                                          "{} không phải thư mục của máy này: hãy chọn thư mục khác trong cài đặt ghi hình", text));
  return {};
}

std::filesystem::path first_recording_folder(App& app) {
  std::string typed;
  {
    // The inner block gives the lock back before the folder is looked up, which may write to the
    // log.
    auto settings = app.shared->settings.lock();
    if (!settings->cast.recorders.empty()) typed = settings->cast.recorders.front().folder;
  }
  return find_recording_folder(typed).value_or(default_recording_folder());
}

AudioCaptureMode audio_mode(const CastConfig& config) {
  if (config.audio == "off") return AudioCaptureMode::Off;
  return config.audio == "system" ? AudioCaptureMode::System : AudioCaptureMode::App;
}

// Unknown words do not fail: the profile falls back on High and the device on Auto. The sound rate
// is kept within 64 to 320, so 32 becomes 64 and 512 becomes 320, while the picture's numbers pass
// as they are.
VideoEncodeSettings encoder_profile_from_quality(std::string_view source, const EncodeQuality& quality) {
  VideoEncodeSettings settings;
  settings.source = normal_source(source);
  settings.width = quality.width;
  settings.height = quality.height;
  settings.fps = quality.fps;
  settings.video_kbps = quality.video_kbps;
  settings.audio_kbps = std::clamp(quality.audio_kbps, 64u, 320u);
  settings.keyframe_secs = quality.keyframe_secs;
  settings.profile = quality.profile == "baseline" ? VideoProfile::Baseline
                     : quality.profile == "main"   ? VideoProfile::Main
                                                   : VideoProfile::High;
  settings.vbr = quality.rate == "vbr";
  settings.device = quality.encoder == "gpu" ? EncoderDevice::Gpu : quality.encoder == "cpu" ? EncoderDevice::Cpu : EncoderDevice::Auto;
  settings.hevc = quality.codec == "hevc";
  return settings;
}

RecordingSpec build_recording_plan(App& app, size_t number, const RecorderCfg& recorder) {
  RecordingSpec spec;
  spec.label = fmt::format("Recording {}", number);
  Format format = find_format(recorder.format);
  spec.video = encoder_profile_from_quality(recorder.source, recorder.quality);
  spec.video.mjpeg = format.container == Container::Avi;
  spec.video.prores = format.prores;

  const std::filesystem::path main = find_recording_folder(recorder.folder).value_or(default_recording_folder());
  const auto backup = find_recording_folder(recorder.folder2);
  spec.target.folders.push_back(main);
  // The same folder twice would put one file name in one place twice, so such a backup counts as
  // none.
  if (backup && *backup != main) spec.target.folders.push_back(*backup);
  spec.target.name = planned_name(app, number, recorder);
  spec.target.container.container = format.container;
  // Widened before multiplying: 4096 MB is 4,294,967,296 bytes, one more than the highest 32-bit
  // number. Zero stays zero, which means no limit.
  spec.split = {uint64_t{recorder.split_minutes} * 60, uint64_t{recorder.split_mb} * 1'048'576};
  // Only the wish from the settings: start_recorder drops it for Ts, and open_recording when there
  // is no sound.
  spec.multitrack = recorder.multitrack;
  return spec;
}

}  // namespace zuno
