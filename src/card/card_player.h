#pragma once

#include <gst/app/gstappsrc.h>
#include <gst/gst.h>

#include <optional>
#include <string>
#include <vector>

#include "devices/card_format.h"

namespace zuno {

// Plays pictures and sound to a card, in the rhythm of its mode: pictures that come faster are left out, slower ones
// repeated. One thread uses it.
class CardPlayer {
 public:
  // What plays in the end: elements of GStreamer with their properties.
  struct Sinks {
    std::string picture, sound;
  };
  // Waits until the card plays black, or has refused to.
  CardPlayer(const DecklinkMode& mode, const Sinks& sinks);
  ~CardPlayer();

  void take_picture(const std::vector<uint8_t>& nv12, int64_t time);
  void take_sound(const std::vector<uint8_t>& samples, int64_t time);

  // Why it no longer plays; none as long as all is well.
  std::optional<std::string> problem();

 private:
  void begin();
  void note(GstMessage* message);
  int64_t play_time(int64_t time);  // in nanoseconds
  void show(const std::vector<uint8_t>& nv12, int64_t number);
  void play_sound(const std::vector<uint8_t>& samples, int64_t at);

  const DecklinkMode mode_;
  GstElement* pipeline_ = nullptr;
  GstElement* pictures_ = nullptr;
  GstElement* sound_ = nullptr;
  GstBufferPool* pool_ = nullptr;
  std::optional<int64_t> delay_;  // from the sender's time to the card's
  int64_t least_delay_ = 0;       // of the frames so far
  int64_t next_ = 0;              // the number of the next picture
  std::optional<std::string> problem_;
};

}  // namespace zuno
