/*
 * Turns RTMP audio and video messages into frames for a sink. Video names its codec by a number or
 * by four letters; either way hevc_ is set first, since reading the configuration depends on it.
 * The configuration leaves behind the parameter sets and the size of the length fields, and frames
 * are dropped until it and a key frame have come. Frames leave with start codes in place of
 * lengths. Once a video codec has been refused, sound is dropped as well.
 */
#include "network/rtmp_media.h"

#include <array>

#include "base/text.h"

namespace zuno {

namespace {

// Times are handed on in units of 100 ns: 40 ms become 400,000.
constexpr int64_t millisecond = 10'000;
constexpr int aac = 10;
constexpr std::array<uint32_t, 13> rates{96000, 88200, 64000, 48000, 44100, 32000, 24000, 22050, 16000, 12000, 11025, 8000, 7350};

// What the old form's numbers of codecs mean.
std::string codec_name(int number) {
  switch (number) {
    case 2: return "H.263";
    case 3:
    case 6: return "Screen Video";
    case 4:
    case 5: return "VP6";
    default: return std::to_string(number);
  }
}

// Shifts the sign bit to the top and back down, so that 0xFFFFFF becomes -1 and not 16,777,215.
int32_t signed_24_at(ByteView bytes, size_t place) {
  const auto value = static_cast<uint32_t>(number_at<3>(bytes, place));
  return static_cast<int32_t>(value << 8) >> 8;
}

void append_unit(ByteView unit, Bytes& out) {
  append_number<4>(out, 1);
  append(out, unit);
}

// Parameter sets, each behind its length of two bytes. False when they are cut off.
bool append_sets(ByteView& rest, size_t count, Bytes& out) {
  for (; count > 0; --count) {
    if (rest.size() < 2 || rest.size() < size_t{2} + u16_at(rest, 0)) return false;
    const size_t size = u16_at(rest, 0);
    append_unit(rest.subspan(2, size), out);
    rest = rest.subspan(2 + size);
  }
  return true;
}

}  // namespace

void RtmpMedia::handle_rtmp_media(const RtmpMessage& message, const MediaSink& sink, const StatusCallback& report) {
  const int64_t time = message.time * millisecond;
  // Six bytes cover the five of the shortest video header and one of content, so take_video may
  // read that far unchecked.
  if (message.type == RtmpType::Video && message.payload.size() >= 6) take_video(message.payload, time, sink, report);
  if (message.type == RtmpType::Audio && message.payload.size() >= 3) take_audio(message.payload, time, sink);
}

void RtmpMedia::take_video(ByteView payload, int64_t time, const MediaSink& sink, const StatusCallback& report) {
  const bool key = (payload[0] >> 4 & 7) == 1;
  const int low = payload[0] & 15;
  if (!(payload[0] & 0x80)) {  // the old form: the codec as a number
    if (low != 7 && low != 12) return refuse_video(codec_name(low), report);
    hevc_ = low == 12;
    if (payload[1] == 0) return take_configuration(payload.subspan(5));
    if (payload[1] == 1) take_frame(payload.subspan(5), time, signed_24_at(payload, 2), key, sink);
    return;
  }
  const std::string codec(payload.begin() + 1, payload.begin() + 5);
  if (codec != "avc1" && codec != "hvc1") {
    std::string shown;
    for (char letter : codec) shown += letter >= ' ' && letter <= '~' ? letter : '?';
    return refuse_video(shown, report);
  }
  hevc_ = codec == "hvc1";
  if (low == 0) take_configuration(payload.subspan(5));
  // Type 1 carries three bytes of display offset before the units, hence the start at 8; type 3
  // leaves them out and means 0.
  if (low == 1 && payload.size() > 8) take_frame(payload.subspan(8), time, signed_24_at(payload, 5), key, sink);
  if (low == 3) take_frame(payload.subspan(5), time, 0, key, sink);
}

void RtmpMedia::refuse_video(const std::string& codec, const StatusCallback& report) {
  if (std::exchange(warned_, true)) return;
  report(trf("RTMP: video {} is not supported - send H.264 or H.265",
             "RTMP: không hỗ trợ hình {} - hãy phát H.264 hoặc H.265", codec));
}

// The decoder configuration record of an MP4 file.
void RtmpMedia::take_configuration(ByteView record) {
  // Collected aside: a record that is cut off leaves the earlier parameter sets as they were.
  Bytes sets;
  if (hevc_) {
    if (record.size() < 23) return;
    length_size_ = (record[21] & 3) + size_t{1};
    size_t lists = record[22];
    for (ByteView rest = record.subspan(23); lists > 0; --lists) {
      if (rest.size() < 3) return;
      const size_t count = u16_at(rest, 1);
      rest = rest.subspan(3);
      if (!append_sets(rest, count, sets)) return;
    }
  } else {
    if (record.size() < 7) return;
    length_size_ = (record[4] & 3) + size_t{1};
    ByteView rest = record.subspan(6);
    // The low five bits count the first kind of sets: 0xE1 gives 1. One byte with the count of the
    // second kind follows them.
    if (!append_sets(rest, record[5] & 31, sets) || rest.empty()) return;
    const size_t count = rest[0];
    rest = rest.subspan(1);
    if (!append_sets(rest, count, sets)) return;
  }
  parameter_sets_ = std::move(sets);
}

void RtmpMedia::take_frame(ByteView units, int64_t time, int32_t shown_later, bool key, const MediaSink& sink) {
  if (parameter_sets_.empty() || (!key && !key_seen_)) return;
  key_seen_ = true;
  VideoFrame frame{{}, time, time + shown_later * millisecond, key, hevc_};
  frame.data.reserve(units.size() + parameter_sets_.size() + 64);
  // Repeated before each key frame, so that decoding can begin at any of them.
  if (key) append(frame.data, parameter_sets_);
  while (units.size() > length_size_) {
    size_t size = 0;
    // High byte first: with four bytes, 00 00 01 02 is a unit of 258 bytes.
    for (size_t i = 0; i < length_size_; ++i) size = size << 8 | units[i];
    units = units.subspan(length_size_);
    if (size > units.size()) return;  // damaged
    if (size > 0) append_unit(units.first(size), frame.data);
    units = units.subspan(size);
  }
  sink(std::move(frame));
}

void RtmpMedia::take_audio(ByteView payload, int64_t time, const MediaSink& sink) {
  if (warned_) return;  // there is no picture that it could belong to
  if (const int codec = payload[0] >> 4; codec != aac) {
    const bool is_mp3 = codec == 2 || codec == 14, is_g711 = codec == 7 || codec == 8;
    return sink(UnplayableSound{is_mp3 ? "MP3" : is_g711 ? "G.711" : codec == 11 ? "Speex" : "of another kind"});
  }
  if (payload[1] != 0) return sink(AudioFrame{{payload.begin() + 2, payload.end()}, time});
  if (payload.size() < 4) return;
  // The index of the rate lies across two bytes, with the channels behind it: 0x12 0x10 gives
  // index 4, so 44100 Hz, and 2 channels. An index past the table, 13 to 15, yields no format.
  const size_t rate = (payload[2] & 7) << 1 | payload[3] >> 7;
  if (rate >= rates.size()) return;
  const uint32_t channels = payload[3] >> 3 & 15;
  sink(AudioFormat{{payload.begin() + 2, payload.end()}, rates[rate], std::max(channels, 1u)});
}

}  // namespace zuno
