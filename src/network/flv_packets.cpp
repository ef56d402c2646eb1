/*
 * Packs H.264 pictures and AAC sound into RTMP messages, where video() sets the zero time and the
 * parameter sets that sound() and message() depend on.
 */
#include "network/flv_packets.h"

#include <algorithm>

namespace zuno {

namespace {

constexpr uint8_t key_frame = 0x17, other_frame = 0x27;  // H.264
constexpr uint8_t aac = 0xAF;
constexpr uint8_t header = 0, content = 1;

}  // namespace

std::vector<RtmpMessage> FlvPackets::video(const EncodedVideoPacket& picture) {
  std::vector<RtmpMessage> messages;
  ParameterSets sets = picture.key ? find_parameter_sets(*picture.data, false) : ParameterSets();
  const bool begins = !sets_.complete();
  if (begins && !sets.complete()) return messages;
  if (!zero_) zero_ = picture.time;

  // An incomplete set, as other frames leave it, never replaces the announced one. Changed sets
  // are announced before the picture that needs them.
  if (sets.complete() && sets != sets_) {  // also when an encoder was made anew
    sets_ = std::move(sets);
    Bytes announced{key_frame, header, 0, 0, 0};
    append(announced, decoder_configuration(sets_));
    messages.push_back(message(RtmpType::Video, picture.time, std::move(announced)));
    // AAC LC, 48 kHz, stereo. Players wait for sound that was announced.
    if (begins && sound_) messages.push_back(message(RtmpType::Audio, picture.time, {aac, header, 0x11, 0x90}));
  }

  Bytes payload{picture.key ? key_frame : other_frame, content, 0, 0, 0};
  payload.reserve(picture.data->size() + 64);
  for (ByteSpan nal : split_annexb_nals(*picture.data)) {
    // Parameter sets already went out in the announcement. Other units lose their start code and
    // get a length: 5 bytes are led by 00 00 00 05.
    if (nal_kind(nal, false) != NalKind::Other) continue;
    append_number<4>(payload, nal.size());
    append(payload, nal);
  }
  messages.push_back(message(RtmpType::Video, picture.time, std::move(payload)));
  return messages;
}

std::vector<RtmpMessage> FlvPackets::sound(const AacPacket& sound) {
  // The order matters: complete sets mean that video() has set zero_, which is read last.
  if (!sound_ || !sets_.complete() || sound.time < *zero_) return {};
  Bytes payload{aac, content};
  append(payload, *sound.data);
  std::vector<RtmpMessage> messages;
  messages.push_back(message(RtmpType::Audio, sound.time, std::move(payload)));
  return messages;
}

RtmpMessage FlvPackets::message(RtmpType type, int64_t time, Bytes payload) const {
  // Times count 100 ns, so 20,000,000 past zero gives 2000 ms. A picture before a given zero gets
  // 0 instead of wrapping around.
  const auto milliseconds = static_cast<uint32_t>(std::max<int64_t>(time - *zero_, 0) / 10'000);
  return {.type = type, .time = milliseconds, .payload = std::move(payload)};
}

}  // namespace zuno
