#include "platform/linux/sound_stream.h"

#include <algorithm>

namespace zuno {

namespace {

constexpr uint32_t frames_per_ms = 48;
// What is delivered at a time. Smaller pieces cost twice as much, and make a busy server lose sound.
constexpr uint32_t piece = 10 * frames_per_ms;
// What waits to be played. Less was not enough on a busy machine.
constexpr uint32_t output_buffer = 40 * frames_per_ms;

// The channels that are wanted under the device's own names, or the server would spread the sound over all of them. None
// stands for a device that has only one: the server makes one of two, or two of one.
bool own_names(const SoundEndpoint& endpoint, const SoundUse& use, pa_channel_map& names) {
  if (endpoint.channels.channels < 2 * use.pair + 2) return false;
  names = endpoint.channels;
  if (use.of == SoundUse::Of::Input) return true;
  names.channels = 2;
  std::copy_n(&endpoint.channels.map[2 * use.pair], 2, names.map);
  return true;
}

}  // namespace

SoundStream::SoundStream(pa_context* context, const std::shared_ptr<SoundUse>& use, const SoundEndpoint& endpoint)
    : uses_{use}, endpoint_(endpoint.id), heard_(endpoint.stream), plays_(use->of == SoundUse::Of::Output) {
  connect(context, *use, endpoint);
}

SoundStream::~SoundStream() {
  keep([](const SoundUse&) { return false; });
  if (!stream_) return;
  pa_stream_set_state_callback(stream_, nullptr, nullptr);
  pa_stream_set_read_callback(stream_, nullptr, nullptr);
  pa_stream_set_write_callback(stream_, nullptr, nullptr);
  pa_stream_disconnect(stream_);
  pa_stream_unref(stream_);
}

bool SoundStream::serves(const std::shared_ptr<SoundUse>& use) const {
  return std::ranges::any_of(uses_, [&](const std::weak_ptr<SoundUse>& one) { return one.lock() == use; });
}

void SoundStream::join(const std::shared_ptr<SoundUse>& use) {
  use->running = runs_;
  uses_.push_back(use);
}

bool SoundStream::keep(const std::function<bool(const SoundUse&)>& stays) {
  std::erase_if(uses_, [&](const std::weak_ptr<SoundUse>& one) {
    const std::shared_ptr<SoundUse> use = one.lock();
    if (use && stays(*use)) return false;
    if (use) use->running = false;
    return true;
  });
  return !uses_.empty();
}

void SoundStream::connect(pa_context* context, const SoundUse& use, const SoundEndpoint& endpoint) {
  pa_channel_map names;
  const bool named = use.is_device() && own_names(endpoint, use, names);
  if (named) channels_ = names.channels;
  const pa_sample_spec form{PA_SAMPLE_S16NE, 1000 * frames_per_ms, static_cast<uint8_t>(channels_)};
  stream_ = pa_stream_new(context, plays_ ? "Zuno" : "Zuno recording", &form, named ? &names : nullptr);
  if (!stream_) return;
  pa_stream_set_state_callback(
      stream_, [](auto*, void* self) { static_cast<SoundStream*>(self)->on_state(); }, this);
  // Another device in its place would put foreign sound on air, or ours where nobody wants it.
  const int flags = PA_STREAM_DONT_MOVE | PA_STREAM_ADJUST_LATENCY | (named ? PA_STREAM_NO_REMIX_CHANNELS : 0);
  pa_buffer_attr buffer{UINT32_MAX, UINT32_MAX, UINT32_MAX, UINT32_MAX, UINT32_MAX};
  if (plays_) {
    buffer.tlength = output_buffer * 2 * channels_;
    pa_stream_set_write_callback(
        stream_, [](auto*, size_t bytes, void* self) { static_cast<SoundStream*>(self)->supply(bytes); }, this);
    pa_stream_connect_playback(stream_, endpoint.id.c_str(), &buffer, pa_stream_flags_t(flags), nullptr, nullptr);
    return;
  }
  buffer.fragsize = piece * 2 * channels_;
  if (heard_ != PA_INVALID_INDEX) pa_stream_set_monitor_stream(stream_, heard_);
  pa_stream_set_read_callback(
      stream_, [](auto*, auto, void* self) { static_cast<SoundStream*>(self)->deliver(); }, this);
  pa_stream_connect_record(stream_, endpoint.id.c_str(), &buffer, pa_stream_flags_t(flags));
}

// The desktop remembers volume and mute by the program's name: once silenced there, every later stream would be silent.
void SoundStream::on_state() {
  runs_ = pa_stream_get_state(stream_) == PA_STREAM_READY;
  for (const auto& one : uses_) {
    if (const auto use = one.lock()) use->running = runs_;
  }
  if (!runs_) return;
  pa_context* context = pa_stream_get_context(stream_);
  const uint32_t index = pa_stream_get_index(stream_);
  pa_cvolume full;
  pa_cvolume_set(&full, channels_, PA_VOLUME_NORM);
  const auto set_volume = plays_ ? pa_context_set_sink_input_volume : pa_context_set_source_output_volume;
  const auto set_mute = plays_ ? pa_context_set_sink_input_mute : pa_context_set_source_output_mute;
  for (pa_operation* asked : {set_volume(context, index, &full, nullptr, nullptr), set_mute(context, index, 0, nullptr, nullptr)}) {
    if (asked) pa_operation_unref(asked);
  }
}

void SoundStream::deliver() {
  const void* bytes = nullptr;
  size_t length = 0;
  while (pa_stream_readable_size(stream_) > 0 && pa_stream_peek(stream_, &bytes, &length) == 0 && length > 0) {
    for (size_t i = 0; bytes && i < uses_.size(); ++i) {  // no bytes: a hole, silence
      if (const auto use = uses_[i].lock()) use->receive(static_cast<const int16_t*>(bytes), length / (2 * channels_), channels_);
    }
    pa_stream_drop(stream_);
  }
}

void SoundStream::supply(size_t bytes) {
  const uint32_t frame_bytes = 2 * channels_;
  const std::shared_ptr<SoundUse> used = uses_.empty() ? nullptr : uses_.front().lock();
  while (bytes >= frame_bytes) {
    void* room = nullptr;
    size_t length = bytes;
    if (pa_stream_begin_write(stream_, &room, &length) < 0 || !room || length < frame_bytes) return;
    length -= length % frame_bytes;
    if (used) {
      used->supply(static_cast<int16_t*>(room), length / frame_bytes);
    } else {
      std::fill_n(static_cast<char*>(room), length, char{0});
    }
    if (pa_stream_write(stream_, room, length, nullptr, 0, PA_SEEK_RELATIVE) < 0) return;
    bytes -= std::min(bytes, length);
  }
}

}  // namespace zuno
