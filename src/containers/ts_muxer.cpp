/*
 * Turns coded pictures and AAC frames into transport stream packets, appended to the caller's
 * buffer. A frame gets its time from clock(), is wrapped in a stream header and then cut into
 * packets by write_packets(). Tables and the clock reference go out with pictures only. The first
 * frame that asks for a time fixes the zero point for both tracks, and each packet id keeps its
 * own counter across calls, so one muxer must see the whole stream in order.
 */
#include "containers/ts_muxer.h"

#include <algorithm>

#include "containers/annexb.h"

namespace zuno {

namespace {

constexpr size_t packet_size = 188;
constexpr uint16_t map_pid = 0x1000, video_pid = 0x100, sound_pid = 0x101;
// Ticks of the 90 kHz clock in which stream times are counted.
constexpr uint64_t second = 90'000;
// How far the clock runs ahead of the pictures: the time a receiver has to collect them.
constexpr uint64_t lead = second / 2;
constexpr int64_t tables_every = 1'000'000;  // 100 ns

void append_u16(std::vector<uint8_t>& out, uint64_t value) {
  out.push_back(static_cast<uint8_t>(value >> 8));
  out.push_back(static_cast<uint8_t>(value));
}

// The CRC-32 of MPEG sections: highest bit first, nothing mirrored and nothing inverted at the
// end, so the usual zlib function gives other values.
uint32_t checksum(const std::vector<uint8_t>& bytes) {
  uint32_t crc = 0xffffffff;
  for (uint8_t byte : bytes) {
    crc ^= static_cast<uint32_t>(byte) << 24;
    for (int bit = 0; bit < 8; ++bit) crc = crc << 1 ^ (crc & 0x80000000 ? 0x04c11db7 : 0);
  }
  return crc;
}

// The header of a packet of an elementary stream. `size` 0: unbounded, as pictures may be.
std::vector<uint8_t> stream_header(uint8_t stream, uint64_t time, size_t size) {
  std::vector<uint8_t> out{0, 0, 1, stream};
  // The length counts what follows it: the three bytes of flags and header length, the five of the
  // time, and the payload.
  append_u16(out, size == 0 ? 0 : size + 8);
  out.insert(out.end(), {0x84, 0x80, 5});  // aligned data, a presentation time follows
  // The 33 bits of the time are split 3, 15 and 15, each group closed by a marker bit of 1. A time
  // of 90,000 becomes 21 00 05 bf 21 in hexadecimal.
  out.push_back(static_cast<uint8_t>(0x21 | (time >> 29 & 0x0e)));
  append_u16(out, (time >> 14 & 0xfffe) | 1);
  append_u16(out, (time << 1 & 0xfffe) | 1);
  return out;
}

}  // namespace

// From units of 100 ns to 90 kHz ticks, rounded and wrapped at 33 bits. The first frame gets 1 s,
// 10,000,000 * 9 / 1000 = 90,000. Older frames are held at half a second before it, 45,000, so the
// sum stays positive before the cast to unsigned.
uint64_t TsMuxer::clock(int64_t time) {
  if (!zero_) zero_ = time;
  int64_t since = std::max<int64_t>(time - *zero_, -5'000'000);  // sound may be a little older than the first picture
  return (static_cast<uint64_t>(since + 10'000'000) * 9 + 500) / 1000 & 0x1ffffffff;
}

void TsMuxer::write_video(const EncodedVideoPacket& picture, std::vector<uint8_t>& out) {
  uint64_t time = clock(picture.time);
  write_tables(picture.time, picture.key, out);
  std::vector<uint8_t> payload = stream_header(0xe0, time, 0);
  auto nals = split_annexb_nals(*picture.data);
  // A transport stream wants an access unit delimiter before each picture; one is put in only when
  // the encoder has not done so.
  if (nals.empty() || nal_kind(nals.front(), hevc_) != NalKind::Delimiter) {
    static constexpr uint8_t avc[] = {0, 0, 0, 1, 0x09, 0xf0}, hevc[] = {0, 0, 0, 1, 0x46, 0x01, 0x50};
    hevc_ ? payload.insert(payload.end(), std::begin(hevc), std::end(hevc))
          : payload.insert(payload.end(), std::begin(avc), std::end(avc));
  }
  payload.insert(payload.end(), picture.data->begin(), picture.data->end());
  // The clock reference is the picture's time less the lead, 45,000 for a first picture at 90,000.
  // Just after the 33-bit wrap the subtraction goes below zero, which does no harm: only the low
  // 33 bits are written.
  write_packets(video_pid, counters_.video, payload, time - lead, picture.key, out);
}

void TsMuxer::write_sound(const AacPacket& sound, std::vector<uint8_t>& out) {
  // Leaves before clock(), so that dropped sound cannot set the zero point.
  if (!sound_) return;
  // The frame length in an ADTS header includes its own seven bytes.
  size_t size = sound.data->size() + 7;
  std::vector<uint8_t> payload = stream_header(0xc0, clock(sound.time), size);
  // ADTS: AAC LC, 48 kHz, stereo, one frame.
  payload.insert(payload.end(), {0xff, 0xf1, 0x4c, static_cast<uint8_t>(0x80 | (size >> 11 & 3)),
                                 static_cast<uint8_t>(size >> 3), static_cast<uint8_t>((size << 5 & 0xe0) | 0x1f), 0xfc});
  payload.insert(payload.end(), sound.data->begin(), sound.data->end());
  write_packets(sound_pid, counters_.sound, payload, {}, false, out);
}

void TsMuxer::write_tables(int64_t time, bool now, std::vector<uint8_t>& out) {
  if (!now && tables_at_ && time - *tables_at_ < tables_every) return;
  tables_at_ = time;
  // One program, described at map_pid.
  write_table(0, counters_.tables, {0x00, 0xb0, 13, 0, 1, 0xc1, 0, 0, 0, 1, 0xe0 | map_pid >> 8, map_pid & 0xff}, out);
  // The third byte is the section length: all that follows it, with the four checksum bytes. 17
  // bytes without sound give 17 - 3 + 4 = 18, and the sound entry adds 5. Change it along with the
  // entries.
  std::vector<uint8_t> map{0x02, 0xb0, static_cast<uint8_t>(sound_ ? 23 : 18), 0, 1, 0xc1, 0, 0,
                           0xe0 | video_pid >> 8, video_pid & 0xff, 0xf0, 0};
  map.insert(map.end(), {static_cast<uint8_t>(hevc_ ? 0x24 : 0x1b), 0xe0 | video_pid >> 8, video_pid & 0xff, 0xf0, 0});
  if (sound_) map.insert(map.end(), {0x0f, 0xe0 | sound_pid >> 8, sound_pid & 0xff, 0xf0, 0});
  write_table(map_pid, counters_.map, std::move(map), out);
}

// The section must fit into one packet: after four header bytes and the pointer byte 183 are left,
// and the resize would cut off more. The longest here has 26 with its checksum.
void TsMuxer::write_table(uint16_t pid, uint8_t& counter, std::vector<uint8_t> section, std::vector<uint8_t>& out) {
  uint32_t crc = checksum(section);
  append_u16(section, crc >> 16);
  append_u16(section, crc & 0xffff);
  size_t start = out.size();
  out.insert(out.end(), {0x47, static_cast<uint8_t>(0x40 | pid >> 8), static_cast<uint8_t>(pid),
                         static_cast<uint8_t>(0x10 | (counter++ & 15)), 0});
  out.insert(out.end(), section.begin(), section.end());
  out.resize(start + packet_size, 0xff);
}

void TsMuxer::write_packets(uint16_t pid, uint8_t& counter, const std::vector<uint8_t>& payload,
                            std::optional<uint64_t> pcr, bool random_access, std::vector<uint8_t>& out) {
  for (size_t done = 0; done < payload.size();) {
    bool first = done == 0;
    // The adaptation field: flags and the clock in the first packet, stuffing in the last.
    std::vector<uint8_t> field;
    if (first && (pcr || random_access)) {
      field.push_back(static_cast<uint8_t>((random_access ? 0x40 : 0) | (pcr ? 0x10 : 0)));
      if (pcr) {
        for (int shift = 25; shift >= 1; shift -= 8) field.push_back(static_cast<uint8_t>(*pcr >> shift));
        field.push_back(static_cast<uint8_t>((*pcr & 1) << 7 | 0x7e));
        field.push_back(0);
      }
    }
    bool has_field = !field.empty();
    // 184 bytes without a field. With the clock the field has 7 bytes and its length byte, which
    // leaves 176.
    size_t room = packet_size - 4 - (has_field ? 1 + field.size() : 0);
    size_t left = payload.size() - done;
    // The last packet is filled up through the field, as payload cannot be padded. With 100 bytes
    // left, 84 are missing: the length byte, a flags byte and 82 of stuffing.
    if (left < room) {
      size_t stuffing = room - left;
      if (!has_field) {
        has_field = true;
        --stuffing;  // the length byte
        // With 183 bytes left the length byte alone fills the gap, and the field stays empty with
        // length 0.
        if (stuffing > 0) {
          field.push_back(0);
          --stuffing;
        }
      }
      field.insert(field.end(), stuffing, 0xff);
      room = left;
    }
    // 0x40 marks the packet in which a frame begins. The counter may overflow its byte, since 256
    // is a multiple of 16.
    out.insert(out.end(), {0x47, static_cast<uint8_t>((first ? 0x40 : 0) | pid >> 8), static_cast<uint8_t>(pid),
                           static_cast<uint8_t>((has_field ? 0x30 : 0x10) | (counter++ & 15))});
    if (has_field) {
      out.push_back(static_cast<uint8_t>(field.size()));
      out.insert(out.end(), field.begin(), field.end());
    }
    auto from = payload.begin() + static_cast<ptrdiff_t>(done);
    out.insert(out.end(), from, from + static_cast<ptrdiff_t>(room));
    done += room;
  }
}

}  // namespace zuno
