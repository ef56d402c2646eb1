#include "audio/input_capture.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>

#include "base/channel.h"
#include "base/thread.h"

namespace zuno {

namespace {

struct Piece {
  std::vector<int16_t> samples;
  AudioInput::Clock::time_point came;
};
constexpr size_t most_waiting = 50;  // half a second; a thread that is held up longer loses what came last

std::map<std::string, SoundInputOpener>& kinds() {
  static std::map<std::string, SoundInputOpener> all;  // read-only after set-up
  return all;
}

SoundDeviceUse open_sound_input(const std::string& device_id, SoundReceiver receiver) {
  const auto kind = std::ranges::find_if(kinds(), [&](const auto& one) { return device_id.starts_with(one.first); });
  if (kind != kinds().end()) return kind->second(device_id, std::move(receiver));
  return capture_input(fmt::format("audio input {}", device_id), device_id, std::move(receiver));
}

}  // namespace

void add_sound_input_kind(std::string beginning, SoundInputOpener open) {
  kinds().emplace(std::move(beginning), std::move(open));
}

InputCapture::InputCapture(const AudioInputPtr& input, const std::string& device_id) : device_id_(device_id) {
  auto [sender, receiver] = make_channel<Piece>(most_waiting);
  start_detached("zuno-audio-in", [input, receiver = std::move(receiver)] {
    prefer_this_thread();
    while (Received<Piece> piece = receiver.receive()) input->add(piece->samples, piece->came);
  });
  running_ = open_sound_input(device_id, [sender = std::move(sender)](const int16_t* samples, size_t frames) {
    sender.send({{samples, samples + frames * 2}, AudioInput::Clock::now()});
  });
}

}  // namespace zuno
