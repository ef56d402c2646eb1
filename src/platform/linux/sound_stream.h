#pragma once

#include <pulse/pulseaudio.h>

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "platform/sound.h"

namespace zuno {

// Something of the sound server that the program uses for as long as somebody holds it.
struct SoundUse {
  enum class Of { Pages, Speakers, Slides, Input, Output };
  Of of = Of::Pages;
  std::string what, id;  // of a device: what it is for, and which
  uint32_t pair = 0;
  InputReceiver receive;
  SoundSupplier supply;
  std::atomic<bool> running{false};

  // Only of the sound thread: since when it has been missing, and whether the log has been told.
  std::chrono::steady_clock::time_point missing_since;
  bool missing = false, told = false;

  bool is_device() const { return of == Of::Input || of == Of::Output; }
};

// An input or output of the server.
struct SoundEndpoint {
  std::string id, name;
  pa_channel_map channels;
  uint32_t stream = PA_INVALID_INDEX;  // of all that is played there, only this one is heard
  uint32_t rate = 48'000;
};

// A running stream: what plays has one of its own, and all who hear the same share one. A server may feed only the first
// two captures that a program takes from one device. Its address goes to the server library; only the sound thread uses it.
class SoundStream {
 public:
  SoundStream(pa_context* context, const std::shared_ptr<SoundUse>& use, const SoundEndpoint& endpoint);
  ~SoundStream();
  SoundStream(const SoundStream&) = delete;
  SoundStream& operator=(const SoundStream&) = delete;

  bool plays() const { return plays_; }
  bool is_at(const SoundEndpoint& endpoint) const { return endpoint.id == endpoint_ && endpoint.stream == heard_; }
  bool serves(const std::shared_ptr<SoundUse>& use) const;
  void join(const std::shared_ptr<SoundUse>& use);
  // Keeps those that `stays` is true for; false when nobody is left.
  bool keep(const std::function<bool(const SoundUse&)>& stays);
  // False once the device is gone or has refused.
  bool is_good() const { return stream_ && PA_STREAM_IS_GOOD(pa_stream_get_state(stream_)); }

 private:
  void connect(pa_context* context, const SoundUse& use, const SoundEndpoint& endpoint);
  void on_state();
  void deliver();
  void supply(size_t bytes);

  std::vector<std::weak_ptr<SoundUse>> uses_;
  std::string endpoint_;
  uint32_t heard_;
  bool plays_;
  uint32_t channels_ = 2;
  bool runs_ = false;
  pa_stream* stream_ = nullptr;
};

}  // namespace zuno
