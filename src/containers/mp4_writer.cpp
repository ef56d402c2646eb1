/*
 * Gathers encoded pictures and sound per track and writes them to a growing file, fragment by
 * fragment, then closes it with a full index. The first key picture with complete parameter sets
 * fixes the zero of time and writes the header; what comes earlier is dropped. From then on the
 * arrival of a picture decides when the gathered data of the tracks is written. The sample lists
 * stay in memory after that, with the place of their data in the file, because finish() builds the
 * index from them.
 */
#include "containers/mp4_writer.h"

#include <algorithm>
#include <optional>

#include "containers/growing_movie.h"
#include "containers/mp4_boxes.h"

namespace zuno {

namespace {

constexpr uint32_t sound_rate = 48'000;
constexpr uint32_t aac_samples = 1024;
constexpr int64_t fragment_time = 5'000'000;  // 100 ns
constexpr size_t fragment_bytes = 16u << 20;
// 480 frames, a hundredth of a second: how far a PCM block may stray from its due place and still
// be joined on without a correction.
constexpr int64_t pcm_tolerance = sound_rate / 100;
// That scale is fps * 1000, so a picture at the nominal rate lasts 1000 units whatever the rate
// is.
constexpr uint32_t picture_time = 1000;  // in the scale of the pictures' track

void append_u32(std::vector<uint8_t>& out, uint64_t value) {
  for (int shift = 24; shift >= 0; shift -= 8) out.push_back(static_cast<uint8_t>(value >> shift));
}

class Mp4Writer final : public ContainerWriter {
 public:
  // The order of the tracks is fixed here and write() counts on it: 0 video, 1 the main sound, 2
  // microphones, 3 program sound. quicktime_ reads prores_, which must therefore stay declared
  // before it.
  Mp4Writer(const ContainerSettings& settings, WriteAt write)
      : settings_(settings),
        prores_(settings.container == Container::MovProRes),
        quicktime_(prores_ || settings.container == Container::Mov),
        file_(std::move(write)) {
    Mp4Track video;
    video.kind = TrackKind::Video;
    video.name = "Video";
    video.time_scale = settings.fps * 1000;
    video.width = settings.width;
    video.height = settings.height;
    video.hevc = settings.hevc;
    // A profile other than None is also what makes next_time() keep a steady rate.
    if (prores_) video.prores = settings.prores == ProResProfile::None ? ProResProfile::Standard : settings.prores;
    add_track(std::move(video));
    if (!settings.sound) return;
    add_sound("Sound");
    states_.back().track.pcm = prores_;
    if (!settings.multitrack || prores_) return;
    add_sound("Microphones");
    add_sound("Program sound (video, PowerPoint, web)");
  }

  Result<> write(const PipelineMessage& message) override {
    if (auto* picture = std::get_if<EncodedVideoPacket>(&message)) return write_picture(*picture);
    if (prores_) {
      auto* pcm = std::get_if<PcmBlock>(&message);
      return pcm ? write_pcm(*pcm) : Result<>();
    }
    if (auto* sound = std::get_if<AacPacket>(&message)) return write_sound(1, *sound);
    if (auto* track = std::get_if<TrackAacPacket>(&message)) {
      return write_sound(track->track == SoundTrack::Microphones ? 2 : 3, track->packet);
    }
    return {};
  }

  Result<> finish() override {
    if (!zero_) return {};
    TRY(write_fragment());
    // Needs the chunk of the last fragment, so it follows write_fragment(). tracks() then moves
    // the lists out, and the writer cannot be used again.
    if (prores_) hold_pictures(states_[0].track);
    return file_.finish(movie_box(tracks(), quicktime_));
  }

 private:
  struct TrackState {
    Mp4Track track;
    std::optional<uint64_t> last_time;  // of the newest sample, in the track's scale; of PCM the end of it
    // What the next fragment will hold.
    size_t first = 0;
    uint64_t fragment_start = 0;
    std::vector<uint8_t> data;
  };

  void add_track(Mp4Track track) {
    states_.emplace_back();
    states_.back().track = std::move(track);
  }
  void add_sound(std::string name) {
    Mp4Track track;
    track.kind = TrackKind::Sound;
    track.name = std::move(name);
    track.time_scale = sound_rate;
    track.kbps = settings_.audio_kbps;
    add_track(std::move(track));
  }

  std::vector<Mp4Track> tracks() {
    std::vector<Mp4Track> tracks;
    for (TrackState& state : states_) tracks.push_back(std::move(state.track));
    return tracks;
  }

  Result<> begin(const EncodedVideoPacket& picture) {
    if (!prores_) {
      parameters_ = find_parameter_sets(*picture.data, settings_.hevc);
      // Leaves zero_ empty without an error, so write_picture() drops this picture and tries again
      // with the next key picture.
      if (!parameters_.complete()) return {};
      states_[0].track.configuration = decoder_configuration(parameters_);
    }
    std::vector<Mp4Track> described;
    for (const TrackState& state : states_) described.push_back(state.track);
    zero_ = sound_zero_ = fragment_time_ = picture.time;
    // Pictures before `shown_from` are stored but skipped, while sound starts there. With the
    // first picture at 0, `shown_from` at 3,000,000 (0.3 s) and 60 fps, the skip is 18,000 units
    // or 18 pictures. scaled() reads zero_, so that is set first.
    if (settings_.shown_from && *settings_.shown_from > *zero_) {
      sound_zero_ = *settings_.shown_from;
      states_[0].track.skip = scaled(states_[0], sound_zero_);
    }
    return file_.begin(file_type_box(quicktime_), fragmented_movie_box(described, quicktime_));
  }

  Result<> write_picture(const EncodedVideoPacket& picture) {
    if (!zero_) {
      if (!picture.key) return {};
      TRY(begin(picture));
      if (!zero_) return {};
    }
    // Tested before the picture is added, so that it opens the new fragment. The picture before it
    // gets its true duration first, because the fragment takes a copy of the samples.
    if (picture.time - fragment_time_ >= fragment_time || states_[0].data.size() > fragment_bytes) {
      set_last_duration(states_[0], next_time(states_[0], picture.time));
      TRY(write_fragment());
      fragment_time_ = picture.time;
    }
    TrackState& state = states_[0];
    size_t before = state.data.size();
    if (prores_) {
      state.data.insert(state.data.end(), picture.data->begin(), picture.data->end());
    } else {
      append_nals(state.data, *picture.data);
    }
    // The size is what the buffer grew by, not that of the packet: start codes became lengths and
    // some NAL units may be left out.
    add_sample(state, picture.time, state.data.size() - before, picture.key, picture_time);
    return {};
  }

  void append_nals(std::vector<uint8_t>& out, ByteSpan picture) const {
    for (ByteSpan nal : split_annexb_nals(picture)) {
      if (is_known_parameter(nal)) continue;
      // A length of four bytes, highest first, takes the place of the start code.
      append_u32(out, nal.size());
      out.insert(out.end(), nal.begin(), nal.end());
    }
  }

  // Sets that the file's description already holds are left out of the pictures; others (a restarted encoder) stay.
  bool is_known_parameter(ByteSpan nal) const {
    auto equals = [&](const std::vector<uint8_t>& set) { return std::equal(nal.begin(), nal.end(), set.begin(), set.end()); };
    switch (nal_kind(nal, settings_.hevc)) {
      case NalKind::Delimiter: return true;
      case NalKind::VideoParameters: return equals(parameters_.video);
      case NalKind::SequenceParameters: return equals(parameters_.sequence);
      case NalKind::PictureParameters: return equals(parameters_.picture);
      default: return false;
    }
  }

  Result<> write_sound(size_t track, const AacPacket& packet) {
    // Without multitrack there are no tracks 2 and 3; packets for them end here.
    if (!zero_ || track >= states_.size() || packet.time < sound_zero_) return {};
    TrackState& state = states_[track];
    state.data.insert(state.data.end(), packet.data->begin(), packet.data->end());
    add_sample(state, packet.time, packet.data->size(), true, aac_samples);
    return {};
  }

  // These samples carry no times: what is missing before a block becomes silence, and one that comes twice is left out.
  Result<> write_pcm(const PcmBlock& block) {
    if (!zero_ || states_.size() < 2 || block.time < sound_zero_) return {};
    TrackState& state = states_[1];
    const auto wanted = static_cast<int64_t>(scaled(state, block.time));
    // In frames, against the end of the track. With the end at 48,000, a block due at 48,960 gets
    // 960 frames of silence before it, and one due at 47,000 is dropped whole. One due at 48,300
    // is joined on directly; its 300 frames are not forgotten, as the next block is measured
    // against the same end.
    const int64_t late = wanted - static_cast<int64_t>(state.last_time.value_or(0));
    if (late < -pcm_tolerance) return {};
    if (late > pcm_tolerance) append_pcm(state, std::vector<int16_t>(static_cast<size_t>(late) * 2));
    append_pcm(state, *block.samples);
    return {};
  }

  static void append_pcm(TrackState& state, const std::vector<int16_t>& samples) {
    const auto* bytes = reinterpret_cast<const uint8_t*>(samples.data());
    state.data.insert(state.data.end(), bytes, bytes + samples.size() * 2);
    const auto frames = static_cast<uint32_t>(samples.size() / 2);
    const uint64_t begin = state.last_time.value_or(0);
    if (state.first == state.track.samples.size()) state.fragment_start = begin;
    // One entry stands for a whole block, at four bytes a frame: two channels of 16 bits.
    state.track.samples.push_back({frames * 4, frames, true});
    state.last_time = begin + frames;
  }

  uint64_t scaled(const TrackState& state, int64_t time) const {
    const int64_t zero = state.track.kind == TrackKind::Sound ? sound_zero_ : *zero_;
    // A time before the zero becomes 0 instead of wrapping round. The result below is rounded to
    // the nearest unit: 333,333 in a scale of 60,000 gives 2000.
    auto since = static_cast<uint64_t>(std::max<int64_t>(time - zero, 0));
    return (since * state.track.time_scale + 5'000'000) / 10'000'000;
  }

  // Behind the sample before. Editing programs want a steady rate: there pictures stand at whole pictures' times.
  uint64_t next_time(const TrackState& state, int64_t time) const {
    const bool steady = state.track.prores != ProResProfile::None;
    uint64_t at = scaled(state, time);
    if (steady) at = (at + picture_time / 2) / picture_time * picture_time;
    // Times strictly grow. A steady 2480 was rounded to 2000; if the picture before already stands
    // at 2000, this one moves to 3000. Steady durations thus stay whole multiples of 1000.
    return state.last_time ? std::max(at, *state.last_time + (steady ? picture_time : 1)) : at;
  }

  void add_sample(TrackState& state, int64_t time, size_t size, bool key, uint32_t usual_duration) {
    const uint64_t at = next_time(state, time);
    if (state.last_time) {
      // The true duration of a sample is known once the next one arrives. If its fragment is
      // already written, the change reaches the final index alone.
      set_last_duration(state, at);
    } else {
      // Browsers refuse a film that begins in the middle of its pictures and has a pause before its sound.
      const bool at_once = settings_.shown_from && state.track.kind == TrackKind::Sound && at < aac_samples;
      // With `shown_from` set, sound due within the first 1024 units, about 21 ms, counts as
      // starting at 0.
      state.track.start = at_once ? 0 : at;
    }
    if (state.first == state.track.samples.size()) state.fragment_start = at;
    state.track.samples.push_back({static_cast<uint32_t>(size), usual_duration, key});
    state.last_time = at;
  }

  // Where a busy machine left pictures out, the one before is shown again: the index names its bytes once more.
  static void hold_pictures(Mp4Track& track) {
    std::vector<Mp4Sample> samples;
    std::vector<Mp4Chunk> chunks;
    size_t next = 0;
    for (const Mp4Chunk& chunk : track.chunks) {
      uint64_t offset = chunk.offset;
      chunks.push_back({offset, 0});
      for (const size_t end = next + chunk.samples; next < end; ++next) {
        Mp4Sample sample = track.samples[next];
        // At least 1, since next_time() keeps these durations at multiples of 1000.
        const uint32_t times = sample.duration / picture_time;
        sample.duration = picture_time;
        samples.insert(samples.end(), times, sample);
        ++chunks.back().samples;
        // The samples of a chunk lie one behind the other, so a repeat needs a chunk of its own
        // that points back. If A, B and C share a chunk and B lasts 2000, the result is a chunk of
        // A and B, one of B again and one of C.
        if (times > 1) chunks.insert(chunks.end(), times - 1, {offset, 1});
        offset += sample.size;
        if (times > 1 && next + 1 < end) chunks.push_back({offset, 0});
      }
    }
    track.samples = std::move(samples);
    track.chunks = std::move(chunks);
  }

  // A sample lasts until the next one; only the very last keeps the usual time.
  void set_last_duration(TrackState& state, uint64_t next) {
    if (state.last_time && next > *state.last_time) {
      state.track.samples.back().duration = static_cast<uint32_t>(next - *state.last_time);
    }
  }

  Result<> write_fragment() {
    std::vector<Mp4Run> runs;
    for (size_t i = 0; i < states_.size(); ++i) {
      TrackState& state = states_[i];
      auto& samples = state.track.samples;
      if (state.first == samples.size()) continue;
      runs.push_back({static_cast<uint32_t>(i), state.fragment_start,
                      {samples.begin() + static_cast<ptrdiff_t>(state.first), samples.end()},
                      static_cast<uint32_t>(state.data.size())});
    }
    if (runs.empty()) return {};
    std::vector<uint8_t> bytes = fragment_boxes(++fragments_, runs);
    for (const Mp4Run& run : runs) {
      TrackState& state = states_[run.track];
      // PCM is counted in frames of four bytes here, whereas `samples` holds one entry per block.
      const auto samples = state.track.pcm ? run.bytes / 4 : static_cast<uint32_t>(run.samples.size());
      // `bytes` already holds the boxes and the runs before this one. With the file at 1000, boxes
      // of 200 bytes and 5000 bytes of video, the video lies at 1200 and the next track at 6200.
      state.track.chunks.push_back({file_.position() + bytes.size(), samples});
      bytes.insert(bytes.end(), state.data.begin(), state.data.end());
      state.data.clear();
      state.first = state.track.samples.size();
    }
    return file_.append(std::move(bytes));
  }

  ContainerSettings settings_;
  bool prores_, quicktime_;
  GrowingMovie file_;
  std::vector<TrackState> states_;
  ParameterSets parameters_;
  // The time of the first picture in the file; empty as long as the file has not begun.
  std::optional<int64_t> zero_;
  int64_t sound_zero_ = 0, fragment_time_ = 0;
  uint32_t fragments_ = 0;
};

}  // namespace

std::unique_ptr<ContainerWriter> make_mp4_writer(const ContainerSettings& settings, WriteAt write) {
  return std::make_unique<Mp4Writer>(settings, std::move(write));
}

}  // namespace zuno
