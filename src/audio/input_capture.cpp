#include "audio/input_capture.h"

#include <algorithm>
#include <map>

#include "base/channel.h"
#include "base/thread.h"

namespace zuno {

namespace {

struct Piece {
  std::vector<int16_t> samples;
  SoundPlace place;
};
// Of what no sound card gives: on a busy machine a guest's voice was up to 70 ms late.
constexpr std::chrono::milliseconds reserve{50};
constexpr size_t most_waiting = 50;  // half a second; a thread that is held up longer loses what came last

std::map<std::string, SoundInputOpener>& kinds() {
  static std::map<std::string, SoundInputOpener> all;  // read-only after set-up
  return all;
}

PairUse open_sound_input(const std::string& device_id, PairReceiver receiver) {
  const auto kind = std::ranges::find_if(kinds(), [&](const auto& one) { return device_id.starts_with(one.first); });
  if (kind == kinds().end()) return listen_to_device(device_id, std::move(receiver));
  const auto hear = [receiver = std::move(receiver), clock = std::make_shared<SoundClock>(reserve)](const int16_t* samples, size_t frames) {
    receiver({samples, samples + frames * 2}, clock->place(frames, SoundClock::Clock::now()));
  };
  return [use = kind->second(device_id, hear)] { return use->load(); };
}

}  // namespace

void add_sound_input_kind(std::string beginning, SoundInputOpener open) {
  kinds().emplace(std::move(beginning), std::move(open));
}

InputCapture::InputCapture(const AudioInputPtr& input, const std::string& device_id) : device_id_(device_id) {
  auto [sender, receiver] = make_channel<Piece>(most_waiting);
  start_detached("zuno-audio-in", [input, receiver = std::move(receiver)] {
    prefer_this_thread();
    while (Received<Piece> piece = receiver.receive()) input->add(piece->samples, piece->place);
  });
  runs_ = open_sound_input(device_id, [sender = std::move(sender)](std::vector<int16_t> samples, const SoundPlace& place) {
    sender.send({std::move(samples), place});
  });
}

}  // namespace zuno
