#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <vector>

#include "network/live_boxes.h"
#include "network/live_media.h"

namespace zuno {

struct LiveFragment {
  std::vector<uint8_t> data;
  bool key = false;
  bool after_pause = false;  // the sender was away before it, or its time jumped: our line goes on as if nothing had been
};

// Makes the fragmented MP4 of one live input: a fragment for each picture, with the sound that belongs to it. Whatever
// the sender does with its times (starts anew, jumps, loses pictures or sound), pictures and sound come out on one line
// without holes, since a player stands still at every hole. One thread at a time.
class LiveMuxer {
 public:
  // The format of the sound that follows. It joins at the next key frame.
  void set_audio_format(AudioFormat format) { announced_ = std::move(format); }
  void queue_live_audio(AudioFrame frame);
  // Nothing before the first key frame with its parameter sets.
  std::optional<LiveFragment> mux_live_sample(const VideoFrame& frame);

  // Made anew when a key frame brings another format; `formats` counts them.
  const std::vector<uint8_t>& init_segment() const { return init_; }
  const std::string& codecs() const { return codecs_; }
  uint32_t formats() const { return formats_; }
  uint32_t width() const { return static_cast<uint32_t>(size_.w); }
  uint32_t height() const { return static_cast<uint32_t>(size_.h); }
  bool has_sound() const { return sound_.has_value(); }  // a track for it
  bool knows_sound() const { return announced_.has_value(); }

 private:
  void renew_format(const VideoFrame& frame);
  bool place(const VideoFrame& frame);
  std::optional<int64_t> place_sound(int64_t time) const;
  void add_queued_sound(std::vector<uint8_t>& data);
  void add_silence(uint64_t until, std::vector<uint8_t>& data);
  void fill_missing_sound(std::vector<uint8_t>& data);
  void add_sound(std::span<const uint8_t> frame, std::vector<uint8_t>& data);
  int64_t sound_end() const;

  ParameterSets sets_;
  std::optional<AudioFormat> sound_, announced_;
  std::vector<uint8_t> init_;
  std::string codecs_;
  uint32_t formats_ = 0, fragments_ = 0;
  Size size_;

  // Pictures, in units of 100 ns.
  std::optional<int64_t> last_;  // the sender's time of the last one
  int64_t step_ = 333'333, last_step_ = 333'333;
  int64_t shift_ = 0, old_shift_ = 0;  // from the sender's line, and from the one before its last jump, to ours
  int64_t start_ = 0, end_ = 0;        // of the present picture on our line

  // Sound.
  std::deque<AudioFrame> queued_;
  uint64_t next_sound_ = 0;           // samples
  int64_t usual_lag_ = 10'000'000;    // how far it is behind the pictures as a rule
  bool silence_ = false;              // the last sound was made here
  LiveRun sound_run_;
};

}  // namespace zuno
