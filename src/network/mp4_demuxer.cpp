/*
 * Turns a byte stream of fragmented MP4 into audio formats, audio frames and video frames with
 * start codes. demux() collects bytes until a top-level box is whole and hands it to take_box(). A
 * "moov" sets up the tracks, a "moof" lists samples with their places and times, and the "mdat"
 * after it supplies their bytes, upon which the packets go out. The list of samples and the size
 * of the fragment so far carry the state from one box to the next, so the boxes must be taken in
 * the order of the stream.
 */
#include "network/mp4_demuxer.h"

#include <algorithm>
#include <array>
#include <string_view>

#include "containers/box_reader.h"

namespace zuno {

namespace {

// Bounds on what a damaged stream can make us store: a box's size and a run's sample count are
// read from the stream itself.
constexpr size_t largest_box = 64 << 20, most_samples = 100'000;
constexpr std::array<uint32_t, 13> rates{96000, 88200, 64000, 48000, 44100, 32000, 24000, 22050, 16000, 12000, 11025, 8000, 7350};

// Reads numbers one after the other; past the end they are 0.
class Numbers {
 public:
  explicit Numbers(ByteView data, size_t at = 0) : data_(data), at_(at) {}
  template <size_t Count>
  uint64_t next() {
    // The position moves on even past the end, so at_end() stays true once the data has run out.
    at_ += Count;
    return at_ <= data_.size() ? number_at<Count>(data_, at_ - Count) : 0;
  }
  uint32_t u32() { return static_cast<uint32_t>(next<4>()); }
  bool at_end() const { return at_ >= data_.size(); }

 private:
  ByteView data_;
  size_t at_;
};

void append_unit(ByteView unit, Bytes& out) {
  append_number<4>(out, 1);
  append(out, unit);
}

// The parameter sets of a decoder configuration, as a stream with start codes.
Bytes parameter_sets(ByteView configuration, bool hevc) {
  Bytes sets;
  // The fixed part before the first set: 23 bytes in "hvcC", whose last one counts the lists, and
  // 6 in "avcC", whose last one holds the number of sequence parameter sets in its low five bits.
  size_t at = hevc ? 23 : 6;
  if (configuration.size() <= at) return {};
  const auto take = [&](size_t count) {
    for (; count > 0 && at + 2 <= configuration.size(); --count) {
      const size_t size = u16_at(configuration, at);
      if (at + 2 + size > configuration.size()) return;
      append_unit(configuration.subspan(at + 2, size), sets);
      at += 2 + size;
    }
  };
  if (!hevc) {
    take(configuration[5] & 31);
    // The picture parameter sets follow with a whole byte as their count.
    if (at < configuration.size()) take(configuration[at++]);
    return sets;
  }
  // Each list has one byte for the type of its units and two for their count, then the units, each
  // after a 16-bit length.
  for (size_t lists = configuration[22]; lists > 0 && at + 3 <= configuration.size(); --lists) {
    const size_t count = u16_at(configuration, at + 1);
    at += 3;
    take(count);
  }
  return sets;
}

// The AudioSpecificConfig in the descriptors of an "esds" box.
Bytes audio_configuration(ByteView esds) {
  for (size_t at = 4; at + 2 < esds.size();) {
    const uint8_t tag = esds[at++];
    size_t size = 0;
    for (int i = 0; i < 4 && at < esds.size(); ++i) {
      // Seven bits of the size to a byte, the top bit saying that another follows: 0x81 0x00 gives
      // 1 << 7 | 0 = 128.
      size = size << 7 | (esds[at] & 0x7f);
      if (!(esds[at++] & 0x80)) break;
    }
    if (tag == 5) return at + size <= esds.size() ? Bytes(esds.begin() + static_cast<ptrdiff_t>(at), esds.begin() + static_cast<ptrdiff_t>(at + size)) : Bytes();
    // Tags 3 and 4 contain further descriptors. Only their own fixed fields are skipped, not their
    // size, so that the loop walks into them and reaches tag 5.
    if (tag == 3) at += 3;        // then its parts
    else if (tag == 4) at += 13;
    else at += size;
  }
  return {};
}

// A damaged stream holds any number: unsigned, for the result may wrap.
int64_t to_time(uint64_t time, uint32_t scale) {
  const auto ticks = static_cast<int64_t>(time);  // a picture may be shown before the stream's time 0
  // Whole seconds and the rest are converted apart, since ticks times 10,000,000 could overflow
  // early. 135,000 ticks at 90,000 give 1 s and 45,000 ticks: 10,000,000 + 5,000,000.
  return static_cast<int64_t>(static_cast<uint64_t>(ticks / scale) * 10'000'000 +
                              static_cast<uint64_t>(ticks % scale * 10'000'000 / scale));
}

}  // namespace

void Mp4Demuxer::demux(ByteView bytes, std::vector<FeedPacket>& packets) {
  append(input_, bytes);
  size_t used = 0;
  while (input_.size() - used >= 8) {
    const size_t size = u32_at(input_, used);
    // The size includes the 8 bytes of the header. Sizes 0 and 1, which have special meanings in
    // MP4, end up here too.
    if (size < 8 || size > largest_box) {  // no MP4 any more: the next piece may begin anew
      input_.clear();
      return;
    }
    if (input_.size() - used < size) break;
    take_box(ByteView(input_).subspan(used, size), packets);
    used += size;
  }
  input_.erase(input_.begin(), input_.begin() + static_cast<ptrdiff_t>(used));
}

void Mp4Demuxer::take_box(ByteView box, std::vector<FeedPacket>& packets) {
  const std::string_view type(reinterpret_cast<const char*>(box.data()) + 4, 4);
  if (type == "moov") return read_movie(box.subspan(8), packets);
  if (type == "mdat") {
    take_data(box, packets);
    samples_.clear();
    return;
  }
  if (type == "moof") {
    samples_.clear();
    fragment_size_ = 0;
    read_fragment(box.subspan(8));
  }
  // Counts the bytes from the beginning of the "moof" to the data, for sample offsets start there.
  // After a "moof" of 600 bytes, offset 608 is byte 8 of the "mdat", just behind its header.
  fragment_size_ += box.size();
}

void Mp4Demuxer::read_movie(ByteView movie, std::vector<FeedPacket>& packets) {
  // Samples point into video_ and audio_, so they must go before the tracks do.
  samples_.clear();
  video_.reset();
  audio_.reset();
  each_box(movie, [&](std::string_view type, ByteView content) {
    if (type == "trak") read_track(content, packets);
  });
  // Comes after the tracks, whatever the order in the file, because the defaults are written into
  // tracks that already exist.
  each_box(find_box(movie, {"mvex"}), [&](std::string_view type, ByteView content) {
    if (type != "trex" || content.size() < 24) return;
    for (auto* track : {&video_, &audio_}) {
      if (!*track || (*track)->id != u32_at(content, 4)) continue;
      (*track)->duration = u32_at(content, 12);
      (*track)->size = u32_at(content, 16);
      (*track)->flags = u32_at(content, 20);
    }
  });
}

void Mp4Demuxer::read_track(ByteView content, std::vector<FeedPacket>& packets) {
  Track track;
  const ByteView head = find_box(content, {"tkhd"}), media = find_box(content, {"mdia", "mdhd"});
  if (head.size() < 24 || media.size() < 24) return;
  // Version 1 of these boxes has 64-bit times, which push the fields after them from 12 to 20.
  track.id = u32_at(head, head[0] == 1 ? 20 : 12);
  // At least 1, since to_time() divides by it.
  track.scale = std::max(u32_at(media, media[0] == 1 ? 20 : 12), 1u);
  const ByteView entries = find_box(content, {"mdia", "minf", "stbl", "stsd"});
  if (entries.size() < 16) return;
  each_box(entries.subspan(8), [&](std::string_view type, ByteView entry) {
    const bool hevc = type == "hvc1" || type == "hev1";
    // The boxes inside an entry begin behind its fixed fields: 78 bytes for pictures, 28 for
    // sound.
    if ((hevc || type == "avc1" || type == "avc3") && !video_ && entry.size() > 78) {
      const ByteView configuration = find_box(entry.subspan(78), {hevc ? "hvcC" : "avcC"});
      if (configuration.size() < 7 || (hevc && configuration.size() < 23)) return;
      track.hevc = hevc;
      track.length_size = (configuration[hevc ? 21 : 4] & 3) + size_t{1};
      track.parameter_sets = parameter_sets(configuration, hevc);
      video_ = track;
    }
    if (type == "mp4a" && !audio_ && entry.size() > 28) {
      Bytes config = audio_configuration(find_box(entry.subspan(28), {"esds"}));
      if (config.size() < 2) return;
      // Five bits of object type, four of rate index, four of channels. 0x12 0x10 gives index 4,
      // which is 44,100 Hz, and 2 channels. An index outside the table leaves the track unused.
      const size_t rate = size_t(config[0] & 7) << 1 | config[1] >> 7;
      if (rate >= rates.size()) return;
      const uint32_t channels = std::max(config[1] >> 3 & 15, 1);
      audio_ = track;
      packets.emplace_back(AudioFormat{std::move(config), rates[rate], channels});
    }
  });
}

void Mp4Demuxer::read_fragment(ByteView fragment) {
  each_box(fragment, [&](std::string_view type, ByteView content) {
    if (type == "traf") read_track_fragment(content);
  });
}

void Mp4Demuxer::read_track_fragment(ByteView fragment) {
  Numbers head(find_box(fragment, {"tfhd"}));
  const uint32_t given = head.u32(), id = head.u32();
  const Track* track = video_ && video_->id == id ? &*video_ : audio_ && audio_->id == id ? &*audio_ : nullptr;
  if (!track) return;
  // Optional fields stand in the order of their flag bits, so those of no use here must still be
  // read past.
  if (given & 1) head.next<8>();
  if (given & 2) head.u32();
  const uint32_t duration = given & 8 ? head.u32() : track->duration;
  const uint32_t size = given & 16 ? head.u32() : track->size;
  const uint32_t flags = given & 32 ? head.u32() : track->flags;

  // A reference: the loop below moves it on by each duration, and a next fragment without a "tfdt"
  // continues from there.
  uint64_t& time = next_times_[id];
  if (const ByteView begin = find_box(fragment, {"tfdt"}); begin.size() >= 8) {
    time = begin[0] == 1 && begin.size() >= 12 ? number_at<8>(begin, 4) : u32_at(begin, 4);
  }
  size_t offset = 0;
  each_box(fragment, [&](std::string_view type, ByteView run) {
    if (type != "trun") return;
    Numbers numbers(run);
    const uint32_t has = numbers.u32(), count = numbers.u32();
    // A run without an offset of its own continues where the last one ended.
    if (has & 1) offset = numbers.u32();
    const uint32_t first_flags = has & 4 ? numbers.u32() : flags;
    for (uint32_t i = 0; i < count && samples_.size() < most_samples; ++i) {
      // The count may promise more samples than the box describes; the run ends with its data.
      if ((has & 0xf00) && numbers.at_end()) return;
      const uint32_t lasts = has & 0x100 ? numbers.u32() : duration;
      const uint32_t bytes = has & 0x200 ? numbers.u32() : size;
      // The first sample's flags matter for key frames: a run can mark sample 0 as key and leave
      // the others to the default.
      const uint32_t kind = has & 0x400 ? numbers.u32() : i == 0 ? first_flags : flags;
      const int64_t later = has & 0x800 ? static_cast<int32_t>(numbers.u32()) : 0;
      const uint64_t shown = time + static_cast<uint64_t>(later);
      // Bit 0x10000 marks a sample that is no key frame.
      samples_.push_back({track, offset, bytes, to_time(time, track->scale), to_time(shown, track->scale), !(kind & 0x10000)});
      offset += bytes;
      time += lasts;
    }
  });
}

void Mp4Demuxer::take_data(ByteView box, std::vector<FeedPacket>& packets) {
  // Merges sound and pictures into one line of decode times; samples with equal times keep their
  // order.
  std::ranges::stable_sort(samples_, {}, &Sample::decode_time);
  for (const Sample& sample : samples_) {
    // The first comparison keeps the subtraction from wrapping below zero; the second drops
    // samples that reach beyond this box.
    if (sample.offset < fragment_size_ || sample.offset - fragment_size_ + sample.size > box.size()) continue;
    ByteView data = box.subspan(sample.offset - fragment_size_, sample.size);
    if (audio_ && sample.track == &*audio_) {
      packets.emplace_back(AudioFrame{{data.begin(), data.end()}, sample.decode_time});
      continue;
    }
    VideoFrame frame{{}, sample.decode_time, sample.show_time, sample.key, sample.track->hevc};
    // Parameter sets go before each key frame, so that decoding can begin at any of them.
    if (sample.key) frame.data = sample.track->parameter_sets;
    while (data.size() > sample.track->length_size) {
      size_t size = 0;
      // The length in front of each unit gives way to a start code. With two bytes, 0x01 0x2c
      // means 300. A length greater than what is left ends the frame with the units found so far.
      for (size_t i = 0; i < sample.track->length_size; ++i) size = size << 8 | data[i];
      data = data.subspan(sample.track->length_size);
      if (size > data.size()) break;
      if (size > 0) append_unit(data.first(size), frame.data);
      data = data.subspan(size);
    }
    packets.emplace_back(std::move(frame));
  }
}

}  // namespace zuno
