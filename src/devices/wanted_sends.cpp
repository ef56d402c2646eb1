/*
 * Works out which sends the settings and the show ask for, without starting or stopping one. The
 * list is built first, Program before the screens and those before the inputs, and names are
 * settled at the end, when all rivals are known. The pipeline name ties an entry to the one that
 * runs, and can_go_on then decides whether that one may stay as it is.
 */
#include "devices/wanted_sends.h"

#include <fmt/format.h>

#include <algorithm>
#include <set>

#include "base/strings.h"
#include "model/source_text.h"

namespace zuno {
namespace {

// Whoever receives a source would see another picture if two of them exchanged their names.
void give_names(std::vector<WantedSend>& sends, const RunningSends& running) {
  // Names clash only within the same way of sending: NDI and OMT may both have a "Zuno 1".
  std::set<std::pair<SendWay, std::string>> taken;
  std::vector<WantedSend*> others;
  for (WantedSend& send : sends) {
    if (send.way != SendWay::Ndi && send.way != SendWay::Omt) continue;
    const auto before = running.find(send.pipeline);
    // Running sources whose typed name is unchanged reserve their names first, wherever they stand
    // in the list. New and renamed ones have to take what is left.
    if (before == running.end() || before->second.typed != send.typed) {
      others.push_back(&send);
    } else {
      send.target = before->second.target;
      taken.emplace(send.way, send.target);
    }
  }
  for (WantedSend* send : others) {
    const std::string name = send->target;
    // Counts on from the wanted name, not from the last attempt: with "Zuno" and "Zuno 2" taken,
    // the next one becomes "Zuno 3".
    for (int number = 2; !taken.emplace(send->way, send->target).second; ++number) send->target = fmt::format("{} {}", name, number);
  }
}

std::string pipeline_of(SendWay way, ScreenId screen) {
  // Indexed by SendWay, so the order here must follow that of the enum.
  constexpr std::string_view beginnings[] = {"ndiout", "omtout", "dlout", "stream:srtout"};
  return fmt::format("{}:{}", beginnings[size_t(way)], screen);
}

// What the operator typed, else `otherwise`.
std::string text_or(std::string_view typed, std::string otherwise) {
  // Spaces alone count as nothing typed.
  typed = trimmed(typed);
  return typed.empty() ? std::move(otherwise) : std::string(typed);
}

bool is_live_input(const Cue& cue) {
  return (cue.kind == SourceKind::Camera || cue.kind == SourceKind::Stream) && !cue.source.starts_with("desk:");
}

}  // namespace

std::vector<WantedSend> list_wanted_sends(const CastConfig& config, bool program, const std::vector<SendingScreen>& screens,
                                          const std::vector<CuePtr>& cues, const RunningSends& running) {
  std::vector<WantedSend> sends;
  // Limits and evens out the size whatever the settings hold: 1281 becomes 1280, and 0 becomes
  // 320.
  const uint32_t width = std::clamp(config.out_width, 320u, 3840u) & ~1u;
  const uint32_t height = std::clamp(config.out_height, 180u, 2160u) & ~1u;

  if (program) {
    WantedSend send;
    send.pipeline = "ndi";
    send.owner = SendOwner::Program;
    send.typed = send.target = text_or(config.ndi_name, "Zuno");
    send.source = normal_source(config.ndi_source);
    send.width = config.ndi_width;
    send.height = config.ndi_height;
    sends.push_back(std::move(send));
  }

  for (size_t i = 0; i < screens.size(); ++i) {
    const OutputSettings& settings = screens[i].settings;
    const std::string name = text_or(settings.name, std::to_string(i + 1));
    const auto add = [&](SendWay way, std::string target, std::string typed = {}) {
      WantedSend send;
      // The window number, not the place in the list, makes the pipeline's name, so removing
      // another screen doesn't change it.
      send.pipeline = pipeline_of(way, screens[i].window_number);
      send.way = way;
      send.owner_name = name;
      send.target = std::move(target);
      send.typed = std::move(typed);
      send.source = program_source(screens[i].window_number);
      if (way == SendWay::Decklink) {
        send.mode = text_or(settings.decklink_mode, "1080p30");
      } else {
        send.width = width;
        send.height = height;
      }
      sends.push_back(std::move(send));
    };
    const auto add_source = [&](SendWay way, std::string_view source) {
      const bool is_ours = is_blank(source) && is_blank(settings.name);  // the screen's place in the list, which may change
      const std::string target = text_or(source, "Zuno " + name);
      // With nothing typed, the third screen asks for "Zuno 3". Once it moves up it asks for "Zuno
      // 2", but as `typed` stays empty, give_names lets a running one keep "Zuno 3".
      add(way, target, is_ours ? "" : target);
    };
    if (settings.ndi) add_source(SendWay::Ndi, settings.ndi_name);
    if (settings.omt) add_source(SendWay::Omt, settings.omt_name);
    if (!is_blank(settings.decklink)) add(SendWay::Decklink, std::string(trimmed(settings.decklink)));
    // Any other address gives no entry at all, and no error.
    if (settings.srt && trimmed(settings.srt_url).starts_with("srt://")) {
      add(SendWay::Srt, std::string(trimmed(settings.srt_url)));
    }
  }

  for (const CuePtr& cue : cues) {
    if (!config.ndi_inputs || !is_live_input(*cue)) continue;
    WantedSend send;
    send.pipeline = "ndiin:" + cue->id.text();
    send.owner = SendOwner::Input;
    send.owner_name = cue->display_name;
    // The input's name is part of both, so renaming an input gives its source a new name and
    // begins the send anew.
    send.typed = send.target = "Zuno - " + cue->display_name;
    send.source = "in:" + cue->id.text();
    send.address = cue->source;
    // Another device makes another address, which can_go_on takes for another send.
    if (cue->camera) send.address += cue->camera->device_id;
    send.width = width;
    send.height = height;
    sends.push_back(std::move(send));
  }
  give_names(sends, running);
  return sends;
}

// Lists each way by hand, so a new SendWay has to be added here too.
std::vector<std::string> send_pipelines(ScreenId screen) {
  std::vector<std::string> names;
  for (SendWay way : {SendWay::Ndi, SendWay::Omt, SendWay::Decklink, SendWay::Srt}) names.push_back(pipeline_of(way, screen));
  return names;
}

// Takes a copy of `wanted` and evens out the differences that don't matter; whatever still
// differs, such as size, mode or target, means a new send.
bool can_go_on(const WantedSend& running, WantedSend wanted) {
  CaptureSource now = parse_capture_source(wanted.source), before = parse_capture_source(running.source);
  // Where the source names a window, the screen's number is left out of the comparison.
  if (now.window) now.screen = before.screen;
  if (now == before) wanted.source = running.source;
  wanted.owner_name = running.owner_name;  // receivers know only the target
  // If the operator types the very name that the source already has, the target is equal and the
  // send goes on.
  wanted.typed = running.typed;
  return wanted == running;
}

uint32_t srt_send_kbps(uint32_t width, uint32_t height, uint32_t fps) {
  const uint32_t pixels = width * height;
  // Each limit belongs to the step above it: 1920x1080 gets 6000, and 9000 at 60 fps, as anything
  // over 30 fps adds half.
  const uint32_t kbps = pixels < 1920 * 1080 ? 3500 : pixels < 2560 * 1440 ? 6000 : pixels < 3840 * 2160 ? 12'000 : 20'000;
  return fps > 30 ? kbps + kbps / 2 : kbps;
}

}  // namespace zuno
