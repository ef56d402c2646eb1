/*
 * Turns the clock into a gapless stream of sound: a loop works out how many frames the age of the
 * run calls for and reads the shortfall from the source. Each stretch is measured for the level
 * display and handed to the registry raw, as PCM and as AAC, according to what is in demand at
 * that moment. The count of frames produced so far is the time line that all of these share, so it
 * moves on only after a stretch has gone to everyone.
 */
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <map>
#include <thread>

#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "cast/cast_run.h"
#include "platform/audio_encoder.h"

namespace zuno {

namespace {

constexpr std::string_view log_target = "zuno_cast::cast";
constexpr uint64_t sample_rate = 48'000;
// 256 frames are 5.3 ms, 9600 are 200 ms. After a longer stall the rest is caught up over several
// passes instead of in one huge block.
constexpr uint64_t smallest_block = 256, largest_block = 9'600;  // frames

using Clock = CastRun::Clock;

// What is recorded without a sound engine, and what the sends get when sound is off.
class Silence final : public AudioSource {
 public:
  explicit Silence(AudioCaptureMode mode) : mode_(mode) {}
  void read(size_t frames, bool with_tracks, AudioBlock& block) override {
    block.master.assign(frames * 2, 0);
    block.microphones.assign(with_tracks ? frames * 2 : 0, 0);
    // Zeros or empty, just as the microphones are. `before_master` stays empty, which means the
    // same as `master`.
    block.program = block.microphones;
  }
  AudioCaptureMode mode() const override { return mode_; }

 private:
  AudioCaptureMode mode_;
};

// In units of 100 ns: frame 480 gives 480 x 10,000,000 / 48,000 = 100,000, which is 10 ms.
// Multiplying first keeps the division from losing the fraction of a second.
int64_t time_of(uint64_t frame) { return static_cast<int64_t>(frame * 10'000'000 / sample_rate); }

// The encoders of one stream of sound, one for each bit rate asked for.
class AacEncoders {
 public:
  // A rate that is dropped here and asked for again later gets a new encoder, which starts at the
  // frame reached by then.
  void keep_only(const std::vector<uint32_t>& rates) {
    std::erase_if(encoders_, [&](const auto& entry) {
      return std::find(rates.begin(), rates.end(), entry.first) == rates.end();
    });
  }

  // The encoder of that rate continues the time line at `frame` when it is new.
  Result<std::vector<AacPacket>> encode(uint32_t kbps, uint64_t frame, const std::vector<int16_t>& samples) {
    // The slot stays null when opening fails, so the next block tries again.
    std::unique_ptr<AacEncoder>& encoder = encoders_[kbps];
    if (!encoder) {
      auto opened = open_aac_encoder(kbps, frame);
      if (!opened) return fail(tr("No AAC encoder", "Không có bộ mã hóa AAC"), opened.error());
      encoder = std::move(*opened);
    }
    auto packets = encoder->encode(samples);
    if (!packets) return fail("AAC encode", packets.error());
    return packets;
  }

 private:
  std::map<uint32_t, std::unique_ptr<AacEncoder>> encoders_;
};

class SoundWork {
 public:
  explicit SoundWork(CastRun& run) : run_(run), registry_(*run.parts.registry) {
    // Off, a missing factory and a factory that returns null all end in Silence, so `source_` can
    // be used without a check from here on.
    if (run.mode != AudioCaptureMode::Off && run.parts.audio_source) source_ = run.parts.audio_source(run.mode);
    if (!source_) source_ = std::make_unique<Silence>(run.mode);
  }

  // The next stretch of the time line, which never skips: what was not captured is silence.
  void next_block(uint64_t frames) {
    // Asked anew for each block, so an output that comes or goes takes effect with the next one.
    SoundDemand demand = registry_.sound_demand(run_);
    bool on = run_.mode != AudioCaptureMode::Off;
    if (!on) demand.track_kbps.clear();
    source_->read(frames, !demand.track_kbps.empty(), block_);
    // Pads with silence or cuts, since the time line moves on by exactly `frames` whatever the
    // source gave.
    block_.master.resize(frames * 2);
    late_ = source_->lateness().count() * 10;
    // The lateness comes in microseconds and is kept in 100 ns: 20 ms are 200,000. The first
    // blocks of a late source therefore get times below zero.
    int64_t time = time_of(produced_) - late_;
    measure();
    if (demand.raw) registry_.deliver_raw_sound(run_, block_.master, time);
    if (on) {  // also when nobody asks: an encoder that had only waited would go on at the time of its last sound
      // A copy, because `block_` is filled again by the next read.
      if (demand.pcm) registry_.deliver_pcm(run_, {std::make_shared<std::vector<int16_t>>(block_.master), time});
      encode_mix(master_, block_.master, demand.aac_kbps, false);
      const bool is_same = block_.before_master.empty();
      block_.before_master.resize(is_same ? 0 : frames * 2);
      encode_mix(before_master_, is_same ? block_.master : block_.before_master, demand.before_master_kbps, true);
    }
    encode_track(SoundTrack::Microphones, microphones_, block_.microphones, demand.track_kbps, frames);
    encode_track(SoundTrack::Program, program_, block_.program, demand.track_kbps, frames);
    produced_ += frames;
  }

  uint64_t produced() const { return produced_; }

 private:
  // Keeps the peak across blocks and reports it once a second. A change of mode is reported at
  // once, without touching the peak; otherwise the status is not locked.
  void measure() {
    for (int16_t sample : block_.master) peak_ = std::max(peak_, std::abs(static_cast<int>(sample)));
    std::string_view mode = audio_mode_name(source_->mode());
    bool report = Clock::now() - measured_ >= std::chrono::seconds(1);
    if (!report && mode == mode_) return;
    mode_ = mode;
    auto status = run_.status.lock();
    status->audio_mode = mode;
    if (!report) return;
    // A peak of 16384 gives 20 x log10(0.5), about -6 dB. Zero has no logarithm and shows as -90.
    status->audio_db = peak_ >= 1 ? 20 * std::log10(static_cast<float>(peak_) / 32768) : -90;
    peak_ = 0;
    measured_ = Clock::now();
  }

  void encode_mix(AacEncoders& encoders, const std::vector<int16_t>& samples, const std::vector<uint32_t>& rates, bool before_master) {
    encoders.keep_only(rates);
    for (uint32_t kbps : rates) {
      auto packets = encoders.encode(kbps, produced_, samples);
      if (packets) {
        failed_ = false;
        for (const AacPacket& packet : *packets) registry_.deliver_aac(run_, kbps, in_place(packet), before_master);
      } else if (!std::exchange(failed_, true)) {  // once, not a hundred times a second
        log_message(LogLevel::Error, log_target, packets.error().full());
      }
    }
  }

  void encode_track(SoundTrack track, AacEncoders& encoders, std::vector<int16_t>& samples,
                    const std::vector<uint32_t>& rates, uint64_t frames) {
    encoders.keep_only(rates);
    if (rates.empty()) return;
    samples.resize(frames * 2);
    for (uint32_t kbps : rates) {
      auto packets = encoders.encode(kbps, produced_, samples);
      if (!packets) continue;  // the master track reports what is wrong
      for (const AacPacket& packet : *packets) registry_.deliver_track(run_, kbps, {track, in_place(packet)});
    }
  }

  // The encoders count plain frames, and the lateness is taken off only afterwards, so a change in
  // it never disturbs their own time line.
  AacPacket in_place(const AacPacket& packet) const { return {packet.data, packet.time - late_}; }

  CastRun& run_;
  PipelineRegistry& registry_;
  std::unique_ptr<AudioSource> source_;
  AudioBlock block_;
  AacEncoders master_, before_master_, microphones_, program_;
  uint64_t produced_ = 0;
  int64_t late_ = 0;  // 100 ns
  int peak_ = 0;
  Clock::time_point measured_ = Clock::now();
  std::string_view mode_;
  bool failed_ = false;
};

}  // namespace

void run_audio_thread(CastRun& run) {
  prefer_this_thread();
  SoundWork work(run);
  while (!run.stop) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
    // Measured from the start of the run rather than by adding up sleeps, so oversleeping does not
    // pile up. At 25 ms 1200 frames are due; with 960 produced, the 240 pending are too few and
    // wait for the next pass.
    auto passed = std::chrono::duration_cast<std::chrono::microseconds>(Clock::now() - run.started).count();
    uint64_t due = static_cast<uint64_t>(passed) * sample_rate / 1'000'000;
    uint64_t pending = due > work.produced() ? due - work.produced() : 0;
    if (pending >= smallest_block) work.next_block(std::min(pending, largest_block));
  }
}

}  // namespace zuno
