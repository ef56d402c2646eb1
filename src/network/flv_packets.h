#pragma once

#include <optional>
#include <vector>

#include "containers/annexb.h"
#include "network/rtmp_protocol.h"
#include "platform/encoded_media.h"

namespace zuno {

// Pictures and sound as RTMP carries them. The stream begins with a key frame that has its parameter sets; what comes
// before is passed over. Time 0 is that frame, or a time given before: so a stream goes on where a lost connection left
// it.
class FlvPackets {
 public:
  FlvPackets(bool sound, std::optional<int64_t> zero) : sound_(sound), zero_(zero) {}

  std::vector<RtmpMessage> video(const EncodedVideoPacket& picture);
  std::vector<RtmpMessage> sound(const AacPacket& sound);

 private:
  RtmpMessage message(RtmpType type, int64_t time, Bytes payload) const;

  bool sound_;
  std::optional<int64_t> zero_;
  ParameterSets sets_;  // as announced
};

}  // namespace zuno
