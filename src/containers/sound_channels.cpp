/*
 * Asks libavformat for the best sound stream of a file and returns its channel count; a file that
 * cannot be opened gives 0.
 */
#include "containers/sound_channels.h"

#include "platform/linux/libav.h"

namespace zuno {

int count_sound_channels(const std::filesystem::path& path) {
  quiet_libav();
  AVFormatContext* opened = nullptr;
  // The prefix keeps a name with a colon in it from being taken for a protocol.
  if (avformat_open_input(&opened, ("file:" + path.string()).c_str(), nullptr, nullptr) < 0) return 0;
  const MediaInput input(opened);
  const int sound = av_find_best_stream(input.get(), AVMEDIA_TYPE_AUDIO, -1, -1, nullptr, 0);
  return sound < 0 ? 0 : input->streams[sound]->codecpar->ch_layout.nb_channels;
}

}  // namespace zuno
