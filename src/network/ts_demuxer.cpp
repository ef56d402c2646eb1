/*
 * Turns transport stream bytes into pictures, sound formats and sound frames, which are appended
 * to the caller's list. Bytes are cut into packets; the program table on pid 0 names the pid of
 * the map, and the map decides which pids get an entry in streams_, so nothing is gathered before
 * both have been read. Payloads of a stream collect in its unit until the next unit starts or the
 * stated length is reached; complete then reads the times and emits a picture, or lets split_adts
 * cut out the sound frames. Picture and sound share one clock_, which keeps their times comparable
 * across a wrap.
 */
#include "network/ts_demuxer.h"

#include <algorithm>
#include <array>

#include "containers/annexb.h"

namespace zuno {

namespace {

constexpr size_t packet_size = 188;
constexpr uint8_t sync = 0x47;
constexpr size_t largest_unit = 16 << 20, largest_section = 4096;
// In the order of the rate index in an ADTS header: index 3 is 48000.
constexpr std::array<uint32_t, 13> rates{96000, 88200, 64000, 48000, 44100, 32000, 24000, 22050, 16000, 12000, 11025, 8000, 7350};

// A time of 33 bits, spread over five bytes.
uint64_t clock_at(std::span<const uint8_t> bytes) {
  // Takes 3, 8, 7, 8 and 7 bits; the shifts drop the marker bits between them. The caller makes
  // sure that five bytes are there.
  return uint64_t(bytes[0] >> 1 & 7) << 30 | uint64_t(bytes[1]) << 22 | uint64_t(bytes[2] >> 1) << 15 |
         uint64_t(bytes[3]) << 7 | bytes[4] >> 1;
}

// From 90 kHz to units of 100 ns: 90,000 becomes 10,000,000.
int64_t to_time(int64_t clock) { return clock * 1000 / 9; }

// The name of sound that the pages cannot play; empty for all else. What type 6 is stands among its descriptors.
std::string_view unplayable_codec(uint8_t type, std::span<const uint8_t> descriptors) {
  switch (type) {
    case 0x03:
    case 0x04: return "MP2";
    case 0x11: return "AAC in LATM";
    case 0x81: return "AC-3";
    case 0x87: return "E-AC-3";
    case 0x06: break;
    default: return {};
  }
  // Each descriptor is a tag, a length and its content. One that claims more than is left ends the
  // search.
  while (descriptors.size() >= 2 && descriptors.size() >= size_t{2} + descriptors[1]) {
    const auto content = descriptors.subspan(2, descriptors[1]);
    if (descriptors[0] == 0x6a) return "AC-3";
    if (descriptors[0] == 0x7a) return "E-AC-3";
    if (descriptors[0] == 0x7b) return "DTS";
    if (descriptors[0] == 0x05 && std::ranges::equal(content, std::string_view("Opus"))) return "Opus";
    descriptors = descriptors.subspan(2 + content.size());
  }
  return {};
}

}  // namespace

// The clock begins anew every 26 hours.
int64_t TsDemuxer::unrolled(uint64_t clock) {
  constexpr int64_t round = int64_t{1} << 33;
  int64_t time = static_cast<int64_t>(clock);
  if (clock_) {
    // Puts the time into the round of the last one, then shifts it by a round if that brings it
    // nearer. After 8589934000 a clock of 100 becomes 8589934692. The other way round, a time from
    // just before the wrap may still follow one from after it, as pictures and sound are
    // interleaved.
    time += *clock_ / round * round;
    if (time - *clock_ > round / 2) time -= round;
    if (*clock_ - time > round / 2) time += round;
  }
  // The stored time stays at zero or above so that the division above finds the right round; the
  // returned one may be negative.
  clock_ = std::max<int64_t>(time, 0);
  return time;
}

void TsDemuxer::demux_ts_bytes(std::span<const uint8_t> bytes, std::vector<FeedPacket>& packets) {
  if (!partial_.empty()) {
    const size_t missing = std::min(packet_size - partial_.size(), bytes.size());
    partial_.insert(partial_.end(), bytes.begin(), bytes.begin() + static_cast<ptrdiff_t>(missing));
    if (partial_.size() < packet_size) return;
    // Otherwise what lay between the two pieces is lost, and these bytes belong to another packet.
    const bool fits = bytes.size() == missing || bytes[missing] == sync;
    // If the pieces do not fit, the old one is dropped and the new bytes are searched from their
    // beginning.
    if (fits) {
      take_packet(partial_, packets);
      bytes = bytes.subspan(missing);
    }
    partial_.clear();
  }
  while (!bytes.empty()) {
    if (bytes[0] != sync) {  // out of step: the next place where packets seem to begin
      const auto next = std::ranges::find(bytes, sync);
      bytes = bytes.subspan(static_cast<size_t>(next - bytes.begin()));
      continue;
    }
    if (bytes.size() < packet_size) {
      partial_.assign(bytes.begin(), bytes.end());
      return;
    }
    // The sync value also occurs inside packets, so it counts only if another one stands 188 bytes
    // further on. When exactly one packet is left there is nothing to compare with, and it is
    // accepted.
    if (bytes.size() > packet_size && bytes[packet_size] != sync) {
      bytes = bytes.subspan(1);
      continue;
    }
    take_packet(bytes.first(packet_size), packets);
    bytes = bytes.subspan(packet_size);
  }
}

void TsDemuxer::take_packet(std::span<const uint8_t> packet, std::vector<FeedPacket>& packets) {
  if (packet[0] != sync || packet[1] & 0x80) return;  // damaged on its way
  const bool starts = packet[1] & 0x40;
  const uint16_t pid = static_cast<uint16_t>((packet[1] & 0x1f) << 8 | packet[2]);
  const bool has_field = packet[3] & 0x20, has_payload = packet[3] & 0x10;
  const int counter = packet[3] & 15;
  // The optional field has a length byte of its own: 4 bytes of header, that byte, and what it
  // counts.
  const size_t head = has_field ? size_t{5} + packet[4] : 4;
  // Must come before the counter is looked at, since the counter does not advance on packets
  // without payload.
  if (!has_payload || head >= packet_size) return;
  const auto payload = packet.subspan(head);
  if (pid == 0 || pid == map_pid_) return take_section(pid, payload, starts);

  const auto found = streams_.find(pid);
  if (found == streams_.end()) return;
  Stream& stream = found->second;
  // Sent twice. A sender that has come back may begin with the same number.
  if (counter == stream.counter && std::ranges::equal(payload, stream.last)) return;
  const bool announced_jump = has_field && packet[4] > 0 && packet[5] & 0x80;
  // After 15 comes 0. On a gap the unit is spoiled until the next start, and the begun sound frame
  // goes too, because its continuation may be missing. This has to happen before complete is
  // called below, which would otherwise emit the damaged unit.
  if (stream.counter >= 0 && counter != (stream.counter + 1) % 16 && !announced_jump) {
    stream.whole = false;
    stream.rest.clear();
  }
  stream.counter = counter;
  stream.last.assign(payload.begin(), payload.end());
  if (stream.kind == Kind::Unplayable) {
    // Reported anew at each unit that starts; its content is not gathered.
    if (starts) packets.emplace_back(UnplayableSound{stream.codec});
    return;
  }
  if (starts) {
    // A unit without a stated length is known to be over only now.
    complete(stream, packets);
    stream.unit.clear();
    stream.whole = true;
  }
  if (!stream.whole) return;
  if (stream.unit.size() + payload.size() > largest_unit) {
    stream.whole = false;
    stream.unit.clear();
    return;
  }
  stream.unit.insert(stream.unit.end(), payload.begin(), payload.end());
  // Units that name their length need not wait for the next one.
  if (stream.unit.size() >= 6) {
    // The length counts what follows these first six bytes; 0 means that it is not stated.
    const size_t length = size_t(stream.unit[4]) << 8 | stream.unit[5];
    if (length > 0 && stream.unit.size() >= length + 6) {
      complete(stream, packets);
      // Ignores further payload until a new unit starts, and keeps finish from emitting this one
      // twice.
      stream.whole = false;
    }
  }
}

void TsDemuxer::take_section(uint16_t pid, std::span<const uint8_t> payload, bool starts) {
  std::vector<uint8_t>& data = sections_[pid].data;
  if (starts) {
    // The first byte tells how many bytes of an earlier section come before the new one; these are
    // skipped.
    const size_t before = payload[0];
    if (before + 1 > payload.size()) return;
    payload = payload.subspan(before + 1);
    data.clear();
  } else if (data.empty()) {
    return;
  }
  data.insert(data.end(), payload.begin(), payload.end());
  if (data.size() < 3) return;
  // The 12 bits count what follows the first three bytes. Under 12 in all there would be no room
  // for the 8 bytes of head and 4 of checksum, and the readers rely on those 8.
  const size_t length = (size_t(data[1] & 15) << 8 | data[2]) + 3;
  if (length > largest_section || length < 12) {
    data.clear();
  } else if (data.size() >= length) {
    const std::vector<uint8_t> section(data.begin(), data.begin() + static_cast<ptrdiff_t>(length - 4));  // less its sum
    data.clear();
    pid == 0 ? read_tables(section) : read_map(section);
  }
}

// Which programs there are: the first one counts.
void TsDemuxer::read_tables(std::span<const uint8_t> section) {
  if (section[0] != 0) return;
  for (size_t at = 8; at + 4 <= section.size(); at += 4) {
    // Entries are four bytes, a program number and a pid. Number 0 does not stand for a program.
    const bool is_program = section[at] || section[at + 1];
    if (!is_program) continue;
    map_pid_ = static_cast<uint16_t>((section[at + 2] & 0x1f) << 8 | section[at + 3]);
    return;
  }
}

// What the program consists of: its first picture and its first sound that can be played.
void TsDemuxer::read_map(std::span<const uint8_t> section) {
  // The map is repeated again and again; only a changed one may rebuild the streams.
  if (section[0] != 2 || section.size() < 12 || std::ranges::equal(section, map_)) return;
  map_.assign(section.begin(), section.end());
  std::map<uint16_t, Stream> streams;
  std::optional<uint8_t> unsupported;
  bool video = false, audio = false;
  std::optional<std::pair<uint16_t, std::string>> unplayable;
  // Skips the descriptors of the program as a whole; the entries of the streams follow.
  size_t at = 12 + (size_t(section[10] & 15) << 8 | section[11]);
  while (at + 5 <= section.size()) {
    const uint8_t type = section[at];
    const uint16_t pid = static_cast<uint16_t>((section[at + 1] & 0x1f) << 8 | section[at + 2]);
    const size_t about = size_t(section[at + 3] & 15) << 8 | section[at + 4];
    // Cut to what the section really holds, in case the stated length runs past its end.
    const auto descriptors = section.subspan(at + 5, std::min(about, section.size() - at - 5));
    const bool is_video = type == 0x1b || type == 0x24;
    if ((is_video && !video) || (type == 0x0f && !audio)) {
      const auto before = streams_.find(pid);
      Stream fresh;
      fresh.kind = is_video ? Kind::Video : Kind::Audio;
      fresh.hevc = type == 0x24;
      // A stream that stays the same keeps its counter, its half-gathered unit and its sound time,
      // so a new map does not interrupt it.
      const bool same = before != streams_.end() && before->second.kind == fresh.kind && before->second.hevc == fresh.hevc;
      streams.emplace(pid, same ? std::move(before->second) : fresh);
      (is_video ? video : audio) = true;
    } else if (type == 0x02 || type == 0x10) {
      unsupported = type;
    } else if (const auto codec = unplayable_codec(type, descriptors); !codec.empty() && !unplayable) {
      unplayable.emplace(pid, codec);
    }
    at += 5 + about;
  }
  // Sound that cannot be played matters only where there is none that can.
  if (unplayable && !audio) {
    Stream& stream = streams[unplayable->first];
    stream.kind = Kind::Unplayable;
    stream.codec = std::move(unplayable->second);
  }
  streams_ = std::move(streams);
  has_audio_ = audio;
  unsupported_video_ = video ? std::nullopt : unsupported;
  found_stream_ = true;
}

void TsDemuxer::complete(Stream& stream, std::vector<FeedPacket>& packets) {
  const std::vector<uint8_t>& unit = stream.unit;
  // Needs the start code 00 00 01 and the nine fixed bytes of the head, the last of which gives
  // the length of the optional part. On an early return the unit remains, and is cleared at the
  // next start.
  if (!stream.whole || unit.size() < 9 || unit[0] != 0 || unit[1] != 0 || unit[2] != 1) return;
  const size_t head = size_t{9} + unit[8];
  if (head >= unit.size()) return;
  const std::span<const uint8_t> all(unit);
  std::optional<int64_t> show, decode;
  if (unit[7] & 0x80 && unit[8] >= 5) show = unrolled(clock_at(all.subspan(9)));
  // The decoding time follows the showing time and exists only together with it, which takes ten
  // bytes.
  if ((unit[7] & 0xc0) == 0xc0 && unit[8] >= 10) decode = unrolled(clock_at(all.subspan(14)));
  const auto data = all.subspan(head);
  if (stream.kind == Kind::Audio) {
    split_adts(stream, data, show ? std::optional(to_time(*show)) : std::nullopt, packets);
  } else if (show) {
    // Pictures come here only with a showing time; without a decoding time that one serves for
    // both.
    VideoFrame frame{{data.begin(), data.end()}, to_time(decode.value_or(*show)), to_time(*show),
                     find_start_point(data, stream.hevc) != StartPoint::None, stream.hevc};
    packets.emplace_back(std::move(frame));
  }
  stream.unit.clear();
}

void TsDemuxer::split_adts(Stream& stream, std::span<const uint8_t> data, std::optional<int64_t> time,
                           std::vector<FeedPacket>& packets) {
  // Puts the frame begun in the last unit in front of the new data, since frames need not end
  // where units do.
  std::vector<uint8_t> all = std::move(stream.rest);
  stream.rest.clear();
  const bool continues = !all.empty();
  all.insert(all.end(), data.begin(), data.end());
  // The time belongs to the first frame that begins in this unit.
  if (!continues && time) stream.audio_time = time;
  size_t at = 0;
  while (at + 7 <= all.size()) {
    // Looks for twelve set bits followed by two zero layer bits; the version and checksum bits may
    // be either.
    if (all[at] != 0xff || (all[at + 1] & 0xf6) != 0xf0) {
      ++at;
      continue;
    }
    const size_t length = size_t(all[at + 3] & 3) << 11 | size_t(all[at + 4]) << 3 | all[at + 5] >> 5;
    // The header is two bytes longer when a checksum follows. The length read above includes the
    // header.
    const size_t head = all[at + 1] & 1 ? 7 : 9;
    const size_t rate = all[at + 2] >> 2 & 15;
    // Impossible values mean that the pattern stood there by chance, so the search goes on one
    // byte later.
    if (length <= head || rate >= rates.size()) {
      ++at;
      continue;
    }
    if (at + length > all.size()) break;
    // Builds the two-byte AAC configuration: 5 bits of kind, 4 of rate index, 4 of channels. Kind
    // 2, index 3 and 2 channels give 0x11 0x90.
    const uint32_t kind = (all[at + 2] >> 6) + 1u, channels = uint32_t(all[at + 2] & 1) << 2 | all[at + 3] >> 6;
    AudioFormat format{{static_cast<uint8_t>(kind << 3 | rate >> 1), static_cast<uint8_t>(rate << 7 | channels << 3)},
                       rates[rate], std::max(channels, 1u)};
    // The format goes out before the first frame that uses it, and again only when it changes.
    if (format != audio_format_) {
      audio_format_ = format;
      packets.emplace_back(std::move(format));
    }
    // Frames before the first known time are left out. Later ones without a time of their own
    // count on by 1024 samples, which is 213,333 units at 48 kHz.
    if (stream.audio_time) {
      const auto begin = all.begin() + static_cast<ptrdiff_t>(at);
      packets.emplace_back(AudioFrame{{begin + static_cast<ptrdiff_t>(head), begin + static_cast<ptrdiff_t>(length)}, *stream.audio_time});
      *stream.audio_time += 1024 * int64_t{10'000'000} / rates[rate];
    }
    at += length;
    // With 100 bytes left over and a first frame of 300, the next frame begins at 300, inside the
    // new data, and takes the unit's time. Resetting it makes sure that it is used once.
    if (continues && at >= all.size() - data.size() && time) {  // the frame that had begun before is over
      stream.audio_time = time;
      time.reset();
    }
  }
  // Either an unfinished frame or fewer than the seven bytes that a header needs.
  stream.rest.assign(all.begin() + static_cast<ptrdiff_t>(at), all.end());
}

void TsDemuxer::finish(std::vector<FeedPacket>& packets) {
  // No next start will come to end units without a length. Those already emitted are no longer
  // marked whole and are passed over.
  for (auto& [pid, stream] : streams_) complete(stream, packets);
}

}  // namespace zuno
