#include "platform/linux/sound_stream.h"

#include <algorithm>

namespace zuno {

namespace {

constexpr pa_sample_spec sample_spec{PA_SAMPLE_S16NE, 48'000, 2};
constexpr uint32_t frame_bytes = 4, bytes_per_ms = 48 * frame_bytes;
// What is delivered at a time. Smaller pieces cost twice as much, and make a busy server lose sound.
constexpr uint32_t piece = 10 * bytes_per_ms;
// What waits to be played. Less was not enough on a busy machine.
constexpr uint32_t output_buffer = 40 * bytes_per_ms;

// The pair under the device's own names, or the server would spread the sound over all channels. None stands for a
// device that has only one: the server makes one of two, or two of one.
bool own_names(const SoundEndpoint& endpoint, uint32_t pair, pa_channel_map& names) {
  if (endpoint.channels.channels < 2 * pair + 2) return false;
  pa_channel_map_init(&names);
  names.channels = 2;
  std::copy_n(&endpoint.channels.map[2 * pair], 2, names.map);
  return true;
}

}  // namespace

SoundStream::SoundStream(pa_context* context, const std::shared_ptr<SoundUse>& use, const SoundEndpoint& endpoint)
    : use_(use), endpoint_(endpoint.id), heard_(endpoint.stream), plays_(use->of == SoundUse::Of::Output) {
  connect(context, *use, endpoint);
}

SoundStream::~SoundStream() {
  if (const auto used = use()) used->running = false;
  if (!stream_) return;
  pa_stream_set_state_callback(stream_, nullptr, nullptr);
  pa_stream_set_read_callback(stream_, nullptr, nullptr);
  pa_stream_set_write_callback(stream_, nullptr, nullptr);
  pa_stream_disconnect(stream_);
  pa_stream_unref(stream_);
}

void SoundStream::connect(pa_context* context, const SoundUse& use, const SoundEndpoint& endpoint) {
  pa_channel_map names;
  const bool named = use.is_device() && own_names(endpoint, use.pair, names);
  stream_ = pa_stream_new(context, plays_ ? "Zuno" : "Zuno recording", &sample_spec, named ? &names : nullptr);
  if (!stream_) return;
  pa_stream_set_state_callback(
      stream_, [](auto*, void* self) { static_cast<SoundStream*>(self)->on_state(); }, this);
  // Another device in its place would put foreign sound on air, or ours where nobody wants it.
  const int flags = PA_STREAM_DONT_MOVE | PA_STREAM_ADJUST_LATENCY | (named ? PA_STREAM_NO_REMIX_CHANNELS : 0);
  pa_buffer_attr buffer{UINT32_MAX, UINT32_MAX, UINT32_MAX, UINT32_MAX, UINT32_MAX};
  if (plays_) {
    buffer.tlength = output_buffer;
    pa_stream_set_write_callback(
        stream_, [](auto*, size_t bytes, void* self) { static_cast<SoundStream*>(self)->supply(bytes); }, this);
    pa_stream_connect_playback(stream_, endpoint.id.c_str(), &buffer, pa_stream_flags_t(flags), nullptr, nullptr);
    return;
  }
  buffer.fragsize = piece;
  if (heard_ != PA_INVALID_INDEX) pa_stream_set_monitor_stream(stream_, heard_);
  pa_stream_set_read_callback(
      stream_, [](auto*, auto, void* self) { static_cast<SoundStream*>(self)->deliver(); }, this);
  pa_stream_connect_record(stream_, endpoint.id.c_str(), &buffer, pa_stream_flags_t(flags));
}

// The desktop remembers volume and mute by the program's name: once silenced there, every later stream would be silent.
void SoundStream::on_state() {
  const bool runs = pa_stream_get_state(stream_) == PA_STREAM_READY;
  if (const auto used = use()) used->running = runs;
  if (!runs) return;
  pa_context* context = pa_stream_get_context(stream_);
  const uint32_t index = pa_stream_get_index(stream_);
  pa_cvolume full;
  pa_cvolume_set(&full, sample_spec.channels, PA_VOLUME_NORM);
  const auto set_volume = plays_ ? pa_context_set_sink_input_volume : pa_context_set_source_output_volume;
  const auto set_mute = plays_ ? pa_context_set_sink_input_mute : pa_context_set_source_output_mute;
  for (pa_operation* asked : {set_volume(context, index, &full, nullptr, nullptr), set_mute(context, index, 0, nullptr, nullptr)}) {
    if (asked) pa_operation_unref(asked);
  }
}

void SoundStream::deliver() {
  const std::shared_ptr<SoundUse> used = use();
  const void* bytes = nullptr;
  size_t length = 0;
  while (pa_stream_readable_size(stream_) > 0 && pa_stream_peek(stream_, &bytes, &length) == 0 && length > 0) {
    if (used && bytes) used->receive(static_cast<const int16_t*>(bytes), length / frame_bytes);  // else a hole: silence
    pa_stream_drop(stream_);
  }
}

void SoundStream::supply(size_t bytes) {
  const std::shared_ptr<SoundUse> used = use();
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
