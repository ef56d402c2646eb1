#pragma once

#include <chrono>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "network/live_channel.h"
#include "network/live_media.h"
#include "network/live_muxer.h"

namespace zuno {

class PictureConverter;  // picture_converter.h

// From what a receiver separates to what a channel shows, and to the words that say what arrives
// ("SRT 1920x1080 H.264 + AAC"). Lives as long as its receiver, over all its connections. One thread at a time.
class LiveFeed {
 public:
  LiveFeed(LiveChannelPtr channel, std::string label);
  ~LiveFeed();

  // Whether sound is to be expected: then the first pictures wait for it, up to a second, so that players need not begin
  // anew when it comes.
  void take(FeedPacket packet, bool expects_sound);

 private:
  using Clock = std::chrono::steady_clock;

  void take_picture(VideoFrame frame, bool expects_sound);
  void take_sound(FeedPacket packet);
  bool must_convert(VideoFrame& frame);
  void convert(VideoFrame frame);
  void release_held();
  void mux(const VideoFrame& frame);
  void report();

  const LiveChannelPtr channel_;
  const std::string label_;

  // Of the receiver's thread alone.
  std::optional<StartPoint> last_start_;
  bool converts_ = false;

  std::mutex lock_;  // the converter's thread needs all that follows
  LiveMuxer muxer_;
  std::vector<VideoFrame> held_;
  Clock::time_point held_since_, reported_;
  Clock::time_point seen_, hearing_since_, heard_, unplayable_heard_;  // what the sender sent
  std::string unplayable_;                                            // the codec of the sound
  uint32_t formats_ = 0;
  bool sounded_ = false;   // the players have a track for it
  std::string arriving_;  // "1920x1080 H.265", when it is not what the muxer gets
  std::unique_ptr<PictureConverter> converter_;
};

// What receivers get. `waits_for_sound`: the sender does not say beforehand whether it has any. Without a label the
// receiver itself says what arrives.
MediaSink new_media_sink(LiveChannelPtr channel, std::string label, bool waits_for_sound);
TsSink new_ts_sink(LiveChannelPtr channel, std::string label);
StatusCallback new_status_callback(LiveChannelPtr channel);

}  // namespace zuno
