#pragma once

#include "containers/annexb.h"
#include "network/live_media.h"
#include "network/rtmp_protocol.h"

namespace zuno {

// Pictures and sound out of the messages of one RTMP connection: H.264 or H.265, and AAC. Pictures begin with the first
// key frame. One thread.
class RtmpMedia {
 public:
  // What arrives goes to the sink, what cannot be shown is said once.
  void handle_rtmp_media(const RtmpMessage& message, const MediaSink& sink, const StatusCallback& report);

 private:
  void take_video(ByteView payload, int64_t time, const MediaSink& sink, const StatusCallback& report);
  void refuse_video(const std::string& codec, const StatusCallback& report);
  void take_audio(ByteView payload, int64_t time, const MediaSink& sink);
  void take_configuration(ByteView record);
  void take_frame(ByteView units, int64_t time, int32_t shown_later, bool key, const MediaSink& sink);

  Bytes parameter_sets_;  // as a stream with start codes; empty until announced
  size_t length_size_ = 4;
  bool hevc_ = false, key_seen_ = false, warned_ = false;
};

}  // namespace zuno
