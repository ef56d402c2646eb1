/*
 * Opens a media file with libav, walks through its streams once and turns what their headers say
 * into a MediaProbe. Where headers don't settle a question, helpers look further into the file:
 * one reads its first bytes, one up to 50 packets of sound, one decodes a picture. The helper that
 * decodes opens the file a second time. The one that reads packets uses the input of probe_media
 * itself, moves its position and switches off its other streams, so it has to come last.
 */
#include "media/media_probe.h"

#include <algorithm>
#include <array>
#include <fstream>
#include <string_view>
#include <vector>

#include "base/text.h"
#include "media/sound_frames.h"
#include "platform/linux/libav.h"

extern "C" {
#include <libavutil/intreadwrite.h>
#include <libavutil/pixdesc.h>
}

namespace zuno {
namespace {

// Empty for a container that the pages open, else a name to show. libav names a format by a whole
// list, so the known ones are compared in full, while of others the part before the first comma is
// shown in capitals: "avi" becomes "AVI".
std::string foreign_container(const AVFormatContext& file, const std::filesystem::path& path) {
  const std::string_view name = file.iformat->name;
  if (name == "matroska,webm") {  // only the header's own word tells the two apart
    std::string head(64, '\0');
    // A file shorter than 64 bytes, or one that can't be opened, leaves zeros in the text; the
    // word isn't found in them and the file counts as WebM.
    std::ifstream(path, std::ios::binary).read(head.data(), static_cast<std::streamsize>(head.size()));
    return head.find("matroska") == std::string::npos ? "" : "MKV";
  }
  for (const char* known : {"mov,mp4,m4a,3gp,3g2,mj2", "mp3", "wav", "aac", "ogg", "flac"}) {
    if (name == known) return "";
  }
  std::string shown(name.substr(0, name.find(',')));
  std::ranges::transform(shown, shown.begin(), [](char letter) { return letter >= 'a' && letter <= 'z' ? letter - 32 : letter; });
  return shown;
}

// Raw sound is listed layout by layout, so one that is absent here, such as 32-bit big-endian,
// counts as unknown like any foreign codec.
bool is_known_sound(AVCodecID codec) {
  constexpr std::array known{AV_CODEC_ID_AAC,       AV_CODEC_ID_MP3,       AV_CODEC_ID_VORBIS,    AV_CODEC_ID_OPUS,
                             AV_CODEC_ID_FLAC,      AV_CODEC_ID_PCM_U8,    AV_CODEC_ID_PCM_S16LE, AV_CODEC_ID_PCM_S16BE,
                             AV_CODEC_ID_PCM_S24LE, AV_CODEC_ID_PCM_S24BE, AV_CODEC_ID_PCM_S32LE, AV_CODEC_ID_PCM_F32LE,
                             AV_CODEC_ID_PCM_ALAW,  AV_CODEC_ID_PCM_MULAW};
  return std::ranges::find(known, codec) != known.end();
}

// The pages' player gives up on sound from before the file's beginning that is not marked to be skipped: in every
// Vorbis file in Ogg, and in films that were cut without encoding them anew. In WebM it counts from the first sound.
bool begins_too_early(AVFormatContext& file, const AVStream& sound) {
  if (file.iformat->name == std::string_view("matroska,webm")) return false;
  for (unsigned i = 0; i < file.nb_streams; ++i) {
    if (file.streams[i] != &sound) file.streams[i]->discard = AVDISCARD_ALL;
  }
  const MediaPacket packet(av_packet_alloc());
  // Only packets of the sound count towards the 50. The packet is released in the loop's own step,
  // so that `continue` releases it too.
  for (int left = 50; left > 0 && av_read_frame(&file, packet.get()) >= 0; av_packet_unref(packet.get())) {
    if (packet->stream_index != sound.index) continue;
    --left;
    if (packet->pts == AV_NOPTS_VALUE || packet->pts >= 0) return false;
    size_t size = 0;
    const uint8_t* skip = av_packet_get_side_data(packet.get(), AV_PKT_DATA_SKIP_SAMPLES, &size);
    // The side data begins with the number of samples to skip, least significant byte first. A
    // packet at -0.0213 s with 1024 samples to skip at 48000 Hz comes to about 0 and passes;
    // without the mark it stays at -0.0213 and the answer is true. The margin of 0.0001 s takes up
    // rounding, and the lower bound of 1 prevents a division by zero when the rate is unknown.
    const double skipped = skip && size >= 4 ? AV_RL32(skip) / std::max(1.0, 1.0 * sound.codecpar->sample_rate) : 0;
    if (static_cast<double>(packet->pts) * av_q2d(sound.time_base) + skipped < -0.0001) return true;
  }
  return false;
}

bool is_see_through(const AVFrame& picture) {
  const AVPixFmtDescriptor* kind = av_pix_fmt_desc_get(static_cast<AVPixelFormat>(picture.format));
  if (!kind || !(kind->flags & AV_PIX_FMT_FLAG_ALPHA)) return false;
  // libav puts opacity last among the components. With 8 bits full is 255 and the limit below is
  // 249.9, so a single pixel of 249 makes the picture see-through and 250 does not.
  const int opacity = kind->nb_components - 1, full = (1 << kind->comp[opacity].depth) - 1;
  std::vector<uint16_t> row(static_cast<size_t>(picture.width));
  for (int y = 0; y < picture.height; ++y) {
    // The closing 2 is the size in bytes of one element of `row` and has to change together with
    // its type.
    av_read_image_line2(row.data(), const_cast<const uint8_t**>(picture.data), picture.linesize, kind, 0, y, opacity, picture.width, 0, 2);
    if (std::ranges::any_of(row, [&](uint16_t value) { return value < full * 0.98; })) return true;
  }
  return false;
}

// Whether the film begins so: its header often promises opacity that its pictures don't have.
bool begins_see_through(const std::filesystem::path& path, int track) {
  AVFormatContext* opened = nullptr;
  if (avformat_open_input(&opened, ("file:" + path.string()).c_str(), nullptr, nullptr) < 0) return false;
  const MediaInput file(opened);
  const AVCodecParameters& format = *file->streams[track]->codecpar;
  const AVCodec* codec = avcodec_find_decoder(format.codec_id);
  const CodecContext decoder(codec ? avcodec_alloc_context3(codec) : nullptr);
  // Without a working decoder the film counts as opaque.
  if (!decoder || avcodec_parameters_to_context(decoder.get(), &format) < 0 || avcodec_open2(decoder.get(), codec, nullptr) < 0) return false;
  const MediaPacket packet(av_packet_alloc());
  const MediaFrame picture(av_frame_alloc());
  while (av_read_frame(file.get(), packet.get()) >= 0) {
    // A decoder may want several packets before it gives its first picture, so the loop goes on
    // past those that yield none or fail. The first picture alone decides.
    if (packet->stream_index == track) avcodec_send_packet(decoder.get(), packet.get());
    av_packet_unref(packet.get());
    if (avcodec_receive_frame(decoder.get(), picture.get()) >= 0) return is_see_through(*picture);
  }
  return false;
}

}  // namespace

Error encrypted_film() { return Error(tr("it is encrypted", "tệp được mã hóa")); }

Result<MediaProbe> probe_media(const std::filesystem::path& path) {
  quiet_libav();
  AVFormatContext* opened = nullptr;
  // The prefix makes libav take the rest as a file name, even when a colon in it looks like the
  // end of a protocol's name.
  const int code = avformat_open_input(&opened, ("file:" + path.string()).c_str(), nullptr, nullptr);
  if (code < 0) return std::unexpected(libav_error(code));
  const MediaInput file(opened);

  MediaProbe probe;
  // libav counts in millionths of a second. An unknown duration is a negative number there and
  // leaves the 0.
  if (file->duration > 0) probe.duration_secs = static_cast<double>(file->duration) / AV_TIME_BASE;
  probe.foreign_container = foreign_container(*file, path);
  const AVStream* sound = nullptr;  // the first that a page plays, else the first
  for (unsigned i = 0; i < file->nb_streams; ++i) {
    const AVStream* stream = file->streams[i];
    const AVCodecParameters& format = *stream->codecpar;
    if (av_dict_get(stream->metadata, "enc_key_id", nullptr, 0)) return std::unexpected(encrypted_film());  // a WebM
    // The cover in a music file is a video stream too. If it counted, a song would get a picture
    // size, and below it would pass for a film that can go on without its sound.
    const bool is_cover = stream->disposition & AV_DISPOSITION_ATTACHED_PIC;
    if (format.codec_type == AVMEDIA_TYPE_VIDEO && probe.width == 0 && !is_cover) {
      probe.width = static_cast<uint32_t>(std::max(0, format.width));
      probe.height = static_cast<uint32_t>(std::max(0, format.height));
      if (std::string_view(file->iformat->name).starts_with("mov")) {
        // The lowest byte holds the first character: 0x31637661 gives "avc1".
        for (int byte = 0; byte < 4; ++byte) probe.codec += static_cast<char>(format.codec_tag >> 8 * byte);
      }
      const bool may_have_opacity = probe.foreign_container.empty() && format.bits_per_coded_sample == 32;  // ProRes and others in MOV
      probe.see_through = av_dict_get(stream->metadata, "alpha_mode", nullptr, 0) ||
                          (may_have_opacity && begins_see_through(path, static_cast<int>(i)));
    }
    if (format.codec_type != AVMEDIA_TYPE_AUDIO) continue;
    // A known codec replaces an unknown one, never the reverse: of AC-3 followed by AAC the AAC is
    // taken, and of two known ones the first.
    if (!sound || (!is_known_sound(sound->codecpar->codec_id) && is_known_sound(format.codec_id))) sound = stream;
  }
  if (!sound || !probe.foreign_container.empty()) return probe;
  const std::string_view kind = file->iformat->name;
  const bool is_known = is_known_sound(sound->codecpar->codec_id);
  const bool breaks_off = (kind == "mp3" || kind == "aac") && changes_on_the_way(path);  // its beginning is heard
  const bool is_too_early = is_known && !breaks_off && begins_too_early(*file, *sound);
  if (!is_known || breaks_off || is_too_early) probe.silent_sound = avcodec_get_name(sound->codecpar->codec_id);
  // A film with AC-3 only is played without sound, so this stays false, while a sound file with
  // the same codec is stopped. Sound that begins too early stops both. Sound that breaks off fills
  // in `silent_sound` but stops nothing.
  probe.stopped_by_sound = is_too_early || (!is_known && probe.width == 0);
  return probe;
}

}  // namespace zuno
