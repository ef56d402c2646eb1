#include "network/live_muxer.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>

#include "containers/picture_size.h"
#include "platform/audio_encoder.h"

namespace zuno {

namespace {

constexpr int64_t second = 10'000'000;
constexpr int64_t line_start = 10 * second;    // room for sound that is older than the first picture
constexpr int64_t longest_gap = 2 * second;    // more than that forward is another line
constexpr int64_t farthest_sound = 3 * second;  // from its picture
constexpr int64_t sound_patience = second * 15 / 100;
constexpr uint64_t frame_samples = 1024;
constexpr size_t most_queued = 500, most_waiting = 150;

uint64_t video_clock(int64_t time) { return static_cast<uint64_t>(time) * 9 / 1000; }

std::string codecs_of(const ParameterSets& sets, const std::optional<AudioFormat>& sound) {
  const auto at = [&](size_t i) { return i < sets.sequence.size() ? sets.sequence[i] : 0; };
  std::string codecs = sets.hevc ? "hvc1.1.6.L120.B0" : fmt::format("avc1.{:02X}{:02X}{:02X}", at(1), at(2), at(3));
  if (sound) codecs += fmt::format(",mp4a.40.{}", sound->config.empty() ? 2 : std::max(sound->config[0] >> 3, 1));
  return codecs;
}

// An access unit as MP4 wants it: each part behind its length.
void append_with_lengths(const VideoFrame& frame, std::vector<uint8_t>& out) {
  for (ByteSpan nal : split_annexb_nals(frame.data)) {
    if (nal_kind(nal, frame.hevc) == NalKind::Delimiter) continue;
    for (int shift = 24; shift >= 0; shift -= 8) out.push_back(static_cast<uint8_t>(nal.size() >> shift));
    out.insert(out.end(), nal.begin(), nal.end());
  }
}

}  // namespace

void LiveMuxer::queue_live_audio(AudioFrame frame) {
  if (frame.data.empty() || !announced_) return;
  if (queued_.size() > most_queued) queued_.clear();
  queued_.push_back(std::move(frame));
}

void LiveMuxer::renew_format(const VideoFrame& frame) {
  ParameterSets sets = find_parameter_sets(frame.data, frame.hevc);
  if (!sets.complete()) sets = sets_;
  if (!sets.complete() || (sets == sets_ && announced_ == sound_ && !init_.empty())) return;
  if (announced_ != sound_) {
    const int64_t sounded = sound_ ? sound_end() : start_;
    sound_ = announced_;
    next_sound_ = sound_ ? static_cast<uint64_t>(sounded) * sound_->rate / second : 0;
  }
  const PictureShape shape = picture_shape(sets.sequence, sets.hevc).value_or(PictureShape{{1920, 1080}});
  size_ = shape.size;
  sets_ = std::move(sets);
  init_ = build_live_init_segment(shape, sets_, sound_);
  codecs_ = codecs_of(sets_, sound_);
  ++formats_;
}

// Each picture begins where the one before it ended: what was lost between them, the later one lasts the longer. Whether
// the sender's time has jumped.
bool LiveMuxer::place(const VideoFrame& frame) {
  const int64_t step = last_ ? frame.decode_time - *last_ : 0;
  const bool jumped = step < 0 || step > longest_gap;
  if (!last_) {
    end_ = line_start;
    shift_ = old_shift_ = line_start - frame.decode_time;
  } else if (jumped) {
    old_shift_ = shift_;
    shift_ = end_ - frame.decode_time;
  } else if (step > 0) {
    step_ = std::min(step, last_step_);  // a single long one is a gap, not a new pace
    last_step_ = step;
  }
  last_ = frame.decode_time;
  start_ = end_;
  end_ = std::max(frame.decode_time + shift_ + step_, start_ + step_ / 4 + 1);
  return jumped;
}

int64_t LiveMuxer::sound_end() const { return static_cast<int64_t>(next_sound_ * second / sound_->rate); }

// On our line. After a jump, sound of both of the sender's lines is on its way; none when it belongs to neither: then
// the pictures are still to jump.
std::optional<int64_t> LiveMuxer::place_sound(int64_t time) const {
  const int64_t now = time + shift_, before = time + old_shift_;
  const int64_t best = std::abs(now - start_) <= std::abs(before - start_) ? now : before;
  return std::abs(best - start_) <= farthest_sound ? std::optional(best) : std::nullopt;
}

void LiveMuxer::add_sound(std::span<const uint8_t> frame, std::vector<uint8_t>& data) {
  if (sound_run_.samples.empty()) sound_run_.time = next_sound_;
  sound_run_.samples.push_back({static_cast<uint32_t>(frame.size()), frame_samples, 0, true});
  data.insert(data.end(), frame.begin(), frame.end());
  next_sound_ += frame_samples;
}

void LiveMuxer::add_silence(uint64_t until, std::vector<uint8_t>& data) {
  const std::span<const uint8_t> silence = silent_aac_frame(sound_->channels);
  if (silence.empty()) return;
  while (next_sound_ + frame_samples <= until) add_sound(silence, data);
}

void LiveMuxer::add_queued_sound(std::vector<uint8_t>& data) {
  constexpr int64_t loose = 2 * frame_samples;  // times that senders round, and clocks that differ
  std::deque<AudioFrame> later;
  for (AudioFrame& frame : queued_) {
    const std::optional<int64_t> time = place_sound(frame.time);
    if (!time) {
      later.push_back(std::move(frame));
      continue;
    }
    const int64_t place = *time * sound_->rate / second, ahead = place - static_cast<int64_t>(next_sound_);
    if (ahead < -loose) continue;  // silence has taken its place
    const int64_t lag = start_ - sound_end();
    if (!silence_) usual_lag_ = std::clamp(lag, std::max<int64_t>(usual_lag_ - second / 500, 0), second * 3 / 2);
    if (ahead > loose) add_silence(static_cast<uint64_t>(place), data);
    silence_ = false;
    add_sound(frame.data, data);
  }
  while (later.size() > most_waiting) later.pop_front();
  queued_ = std::move(later);
}

// A player waits for the sound that belongs to a picture. A sender that has none at the moment must not stop it.
void LiveMuxer::fill_missing_sound(std::vector<uint8_t>& data) {
  if (start_ - sound_end() <= usual_lag_ + sound_patience) return;
  add_silence(static_cast<uint64_t>((start_ - usual_lag_) * sound_->rate / second), data);
  silence_ = true;
}

std::optional<LiveFragment> LiveMuxer::mux_live_sample(const VideoFrame& frame) {
  if (init_.empty() && !frame.key) return {};
  const bool jumped = place(frame);
  if (frame.key) renew_format(frame);
  if (init_.empty()) return {};

  std::vector<uint8_t> data;
  data.reserve(frame.data.size() + 64);
  append_with_lengths(frame, data);
  LiveRun pictures{video_clock(start_), {}};
  pictures.samples.push_back({static_cast<uint32_t>(data.size()), static_cast<uint32_t>(video_clock(end_) - pictures.time),
                              static_cast<int32_t>((frame.show_time - frame.decode_time) * 9 / 1000), frame.key});
  sound_run_ = {};
  if (sound_) {
    add_queued_sound(data);
    fill_missing_sound(data);
  }

  LiveFragment fragment{build_live_moof(++fragments_, pictures, sound_run_), frame.key, jumped};
  for (int shift = 24; shift >= 0; shift -= 8) fragment.data.push_back(static_cast<uint8_t>((data.size() + 8) >> shift));
  for (char letter : {'m', 'd', 'a', 't'}) fragment.data.push_back(static_cast<uint8_t>(letter));
  fragment.data.insert(fragment.data.end(), data.begin(), data.end());
  return fragment;
}

}  // namespace zuno
