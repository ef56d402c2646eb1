#include "audio/input_capture.h"

#include <fmt/format.h>

#include "base/channel.h"
#include "base/thread.h"

namespace zuno {

namespace {

struct Piece {
  std::vector<int16_t> samples;
  AudioInput::Clock::time_point came;
};
constexpr size_t most_waiting = 50;  // half a second; a thread that is held up longer loses what came last

}  // namespace

InputCapture::InputCapture(const AudioInputPtr& input, const std::string& device_id) : device_id_(device_id) {
  auto [sender, receiver] = make_channel<Piece>(most_waiting);
  start_detached("zuno-audio-in", [input, receiver = std::move(receiver)] {
    prefer_this_thread();
    while (Received<Piece> piece = receiver.receive()) input->add(piece->samples, piece->came);
  });
  running_ = capture_input(fmt::format("audio input {}", device_id), device_id,
                           [sender = std::move(sender)](const int16_t* samples, size_t frames) {
                             sender.send({{samples, samples + frames * 2}, AudioInput::Clock::now()});
                           });
}

}  // namespace zuno
