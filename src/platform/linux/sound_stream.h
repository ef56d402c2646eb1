#pragma once

#include <pulse/pulseaudio.h>

#include <atomic>
#include <chrono>
#include <memory>
#include <string>

#include "platform/sound.h"

namespace zuno {

// Something of the sound server that the program uses for as long as somebody holds it.
struct SoundUse {
  enum class Of { Pages, Speakers, Slides, Input, Output };
  Of of = Of::Pages;
  std::string what, id;  // of a device: what it is for, and which
  uint32_t pair = 0;
  SoundReceiver receive;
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
};

// A running stream for one use. Its address goes to the server library; only the sound thread uses it.
class SoundStream {
 public:
  SoundStream(pa_context* context, const std::shared_ptr<SoundUse>& use, const SoundEndpoint& endpoint);
  ~SoundStream();
  SoundStream(const SoundStream&) = delete;
  SoundStream& operator=(const SoundStream&) = delete;

  std::shared_ptr<SoundUse> use() const { return use_.lock(); }
  bool is_at(const SoundEndpoint& endpoint) const { return endpoint.id == endpoint_ && endpoint.stream == heard_; }
  // False once the device is gone or has refused.
  bool is_good() const { return stream_ && PA_STREAM_IS_GOOD(pa_stream_get_state(stream_)); }

 private:
  void connect(pa_context* context, const SoundUse& use, const SoundEndpoint& endpoint);
  void on_state();
  void deliver();
  void supply(size_t bytes);

  std::weak_ptr<SoundUse> use_;
  std::string endpoint_;
  uint32_t heard_;
  bool plays_;
  pa_stream* stream_ = nullptr;
};

}  // namespace zuno
