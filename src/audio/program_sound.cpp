#include "audio/program_sound.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>

#include "state/data_dir.h"

namespace zuno {

namespace {

// A piece of sound comes up to 14 ms after its first frame was played, measured on a machine with five times the work it
// can do; the rest is for worse moments.
constexpr int64_t behind_ms = ProgramSound::behind / 48;
// By how much a page's picture reaches a recording later than its sound is played. Measured with a flash and a beep;
// on an overloaded machine pages are painted later still.
constexpr int64_t picture_ms = 17;
// A reader that was held up before it began starts its time line late; its next, punctual reads tell.
constexpr int64_t noticeable = 5 * 48;

}  // namespace

void start_program_sound() {
  start_page_sound(fmt::format("zuno_{:08x}", static_cast<uint32_t>(std::hash<std::string>()(data_dir().string()))));
}

ProgramSound::ProgramSound(AudioCaptureMode mode) : asked_(mode) {
  if (mode == AudioCaptureMode::Off) return;
  capture_ =
      capture_sound(mode == AudioCaptureMode::App ? SoundTap::Pages : SoundTap::Speakers,
                    [timeline = timeline_](const int16_t* samples, size_t frames) { timeline->add(samples, frames); });
}

void ProgramSound::read(size_t frames, std::vector<int16_t>& samples) {
  const int64_t begin = SoundTimeline::frame_at(SoundTimeline::Clock::now()) - produced_ - static_cast<int64_t>(frames);
  if (begin < begin_ - noticeable) begin_ = begin;
  samples.resize(frames * 2);
  place_ = begin_ + produced_ - behind;
  timeline_->read(place_, frames, samples.data());
  if (is_late_on_speakers()) place_ -= speakers_latency.count() * 48;
  produced_ += static_cast<int64_t>(frames);
}

std::chrono::microseconds ProgramSound::lateness() const {
  std::chrono::milliseconds late{behind_ms - picture_ms};
  if (is_late_on_speakers()) late += speakers_latency;
  return late;
}

bool ProgramSound::is_late_on_speakers() const {
  return asked_ == AudioCaptureMode::System && is_page_sound_apart();
}

AudioCaptureMode ProgramSound::mode() const {
  return asked_ == AudioCaptureMode::App && !is_page_sound_apart() ? AudioCaptureMode::System : asked_;
}

ProgramLevel ProgramMeter::read() {
  using Clock = SoundTimeline::Clock;
  const Clock::time_point now = Clock::now();
  const bool slides = tap_ == SoundTap::Slides, playing = slides ? are_slides_playing() : are_pages_playing();
  if ((slides || is_page_sound_apart()) && !playing) return {};  // a capture would cost, and hear nothing
  listening_->asked = now;
  auto capture = listening_->capture.lock();
  if (!*capture) {
    *capture =
        capture_sound(tap_, [listening = std::weak_ptr(listening_)](const int16_t* samples, size_t frames) {
          const auto here = listening.lock();
          if (!here) return;
          int peak = here->peak;
          for (size_t i = 0; i < frames * 2; ++i) peak = std::max(peak, std::abs(static_cast<int>(samples[i])));
          here->peak = peak;
          if (Clock::now() - here->asked.load() > std::chrono::seconds(5)) here->capture.lock()->reset();
        });
  }
  capture.release();
  auto told = told_.lock();
  if (now - told->time >= std::chrono::milliseconds(80)) {
    *told = {static_cast<float>(listening_->peak.exchange(0)) / 32768, now};
  }
  return {told->peak, playing};
}

}  // namespace zuno
