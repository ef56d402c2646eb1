/*
 * Reads the duration, codec and size of a film straight from its MP4 boxes, and copies films into
 * a new MP4 through libav without encoding them again. BoxFile walks the nested boxes by their
 * size fields, so probing touches a few headers and not the media data. Copying goes through
 * copy_film(), which calls copy_streams(), brings the result to the disk and removes it if either
 * step fails.
 */
#include "containers/probe_mp4.h"

#include <array>
#include <fstream>
#include <memory>
#include <string_view>
#include <vector>

#include "base/strings.h"
#include "model/atomic_file.h"
#include "platform/linux/libav.h"

namespace zuno {
namespace {

// A part of the file: a box's content, or the whole file.
struct Range {
  uint64_t begin = 0, end = 0;
  uint64_t size() const { return end - begin; }
};

class BoxFile {
 public:
  explicit BoxFile(const std::filesystem::path& path) : file_(path, std::ios::binary) {
    std::error_code ignored;
    if (std::filesystem::is_regular_file(path, ignored)) size_ = std::filesystem::file_size(path, ignored);
    // On an error file_size answers the largest number there is; 0 makes the walk end at once.
    if (ignored) size_ = 0;
  }

  Range all() const { return {0, size_}; }

  // The content of the first box of that type inside `parent`.
  std::optional<Range> find(Range parent, std::string_view type) {
    std::optional<Range> found;
    each(parent, type, [&](Range box) {
      found = box;
      return false;
    });
    return found;
  }

  // Calls `visit` with the content of each box of that type until it answers false.
  template <class Visit>
  void each(Range parent, std::string_view type, Visit visit) {
    uint64_t at = parent.begin;
    while (at + 8 <= parent.end) {
      uint64_t header = 8;
      uint64_t size = number(at, 4);
      const std::string name = text(at + 4);
      if (size == 1) {  // a 64-bit size follows
        header = 16;
        size = number(at + 8, 8);
      } else if (size == 0) {  // up to the end
        size = parent.end - at;
      }
      // A size smaller than its own header would let the walk stand still or go back. The upper
      // limit is compared by subtraction because `at + size` could overflow with a 64-bit size.
      if (!file_ || size < header || size > parent.end - at) return;
      if (name == type && !visit(Range{at + header, at + size})) return;
      at += size;
    }
  }

  // A big-endian number; 0 when the file ends before it.
  uint64_t number(uint64_t at, int bytes) {
    // Room for eight bytes, the largest number that is asked for.
    std::array<unsigned char, 8> raw{};
    if (!read(at, raw.data(), bytes)) return 0;
    uint64_t value = 0;
    for (int i = 0; i < bytes; ++i) value = value << 8 | raw[i];
    return value;
  }

  std::string text(uint64_t at) {
    std::string four(4, '\0');
    return read(at, four.data(), 4) ? four : std::string();
  }

 private:
  bool read(uint64_t at, void* into, int bytes) {
    // After one failed read the stream stays failed, so later calls of number() give 0 and those
    // of text() an empty string.
    file_.seekg(static_cast<std::streamoff>(at));
    return static_cast<bool>(file_.read(static_cast<char*>(into), bytes));
  }

  std::ifstream file_;
  uint64_t size_ = 0;
};

double movie_seconds(BoxFile& file, Range mvhd) {
  const bool wide = file.number(mvhd.begin, 1) == 1;
  // Version 1 stores the two dates before the scale, and the duration, in 64 bits instead of 32,
  // which moves the fields. A scale of 10,000 and a duration of 125,000 give 12.5 seconds.
  const uint64_t scale = file.number(mvhd.begin + (wide ? 20 : 12), 4);
  const uint64_t duration = file.number(mvhd.begin + (wide ? 24 : 16), wide ? 8 : 4);
  return scale == 0 ? 0 : static_cast<double>(duration) / static_cast<double>(scale);
}

// False while the track is none of pictures.
bool read_video_track(BoxFile& file, Range track, VideoInfo& info) {
  const auto media = file.find(track, "mdia");
  if (!media) return false;
  const auto handler = file.find(*media, "hdlr");
  // Decided before `info` is touched, so a sound track leaves nothing behind in it.
  if (!handler || file.text(handler->begin + 8) != "vide") return false;

  if (const auto header = file.find(track, "tkhd")) {
    const uint64_t size_at = header->begin + (file.number(header->begin, 1) == 1 ? 88 : 76);
    if (size_at + 8 <= header->end) {
      // Width and height are fixed-point numbers of 16 whole and 16 fractional bits; the first two
      // bytes are the whole pixels.
      info.width = static_cast<uint32_t>(file.number(size_at, 2));
      info.height = static_cast<uint32_t>(file.number(size_at + 4, 2));
    }
  }
  std::optional<Range> at = file.find(*media, "minf");
  if (at) at = file.find(*at, "stbl");
  if (at) at = file.find(*at, "stsd");
  // Version, number of entries and size of the first entry take 12 bytes, then comes its
  // four-character code.
  if (at && at->size() >= 16) info.codec = valid_utf8(file.text(at->begin + 12));
  // True even if size or codec were not found: the first track of pictures ends the search.
  return true;
}

Result<> copy_streams(const std::string& source, const std::string& destination, const char* container, bool index_in_front) {
  AVFormatContext* opened = nullptr;
  int code = avformat_open_input(&opened, source.c_str(), container ? av_find_input_format(container) : nullptr, nullptr);
  // libav frees the context itself when opening fails, so `input` takes it over only after this
  // check.
  if (code < 0) return std::unexpected(libav_error(code));
  MediaInput input(opened);
  code = avformat_find_stream_info(input.get(), nullptr);
  if (code < 0) return std::unexpected(libav_error(code));

  AVFormatContext* made = nullptr;
  code = avformat_alloc_output_context2(&made, nullptr, "mp4", destination.c_str());
  if (code < 0) return std::unexpected(libav_error(code));
  MediaOutput output(made);

  // The stream's place in the output, or -1 for one that is left out, such as subtitles.
  std::vector<int> places(input->nb_streams, -1);
  for (unsigned i = 0; i < input->nb_streams; ++i) {
    const AVStream* from = input->streams[i];
    const AVMediaType type = from->codecpar->codec_type;
    if (type != AVMEDIA_TYPE_VIDEO && type != AVMEDIA_TYPE_AUDIO) continue;
    AVStream* to = avformat_new_stream(output.get(), nullptr);
    if (!to) return fail("out of memory");
    code = describe_copied_stream(*from, *to);
    if (code < 0) return std::unexpected(libav_error(code));
    places[i] = to->index;
  }

  code = avio_open(&output->pb, destination.c_str(), AVIO_FLAG_WRITE);
  if (code < 0) return std::unexpected(libav_error(code));
  AVDictionary* options = nullptr;
  // Makes libav move the index to the front in a second pass when the trailer is written.
  if (index_in_front) av_dict_set(&options, "movflags", "faststart", 0);
  code = avformat_write_header(output.get(), &options);
  // avformat_write_header leaves the options it did not use in here, so they are freed before its
  // result is looked at.
  av_dict_free(&options);
  if (code < 0) return std::unexpected(libav_error(code));

  MediaPacket packet(av_packet_alloc());
  while ((code = av_read_frame(input.get(), packet.get())) >= 0) {
    const int place = places[packet->stream_index];
    if (place < 0) {
      // av_read_frame hands over a reference. The writing call below takes it; a packet that is
      // passed over must give it back here.
      av_packet_unref(packet.get());
      continue;
    }
    // Comes after the header is written, since the muxer may change the time base there, and
    // before stream_index is replaced, as it still has to name the source stream.
    av_packet_rescale_ts(packet.get(), input->streams[packet->stream_index]->time_base,
                         output->streams[place]->time_base);
    packet->stream_index = place;
    packet->pos = -1;
    code = av_interleaved_write_frame(output.get(), packet.get());
    if (code < 0) return std::unexpected(libav_error(code));
  }
  // The loop also ends on a read error; just the end of the file makes the copy complete.
  if (code != AVERROR_EOF) return std::unexpected(libav_error(code));
  code = av_write_trailer(output.get());
  if (code < 0) return std::unexpected(libav_error(code));
  // The last bytes may only fail now (a full disk).
  code = avio_closep(&output->pb);
  if (code < 0) return std::unexpected(libav_error(code));
  return {};
}

// Nothing but a complete copy stays, and that is on the disk: the source may go then.
Result<> copy_film(const std::filesystem::path& source, const std::filesystem::path& destination, const char* container,
                   bool index_in_front) {
  quiet_libav();
  // The prefix keeps libav from taking a name with a colon for a protocol.
  auto copied = copy_streams("file:" + source.string(), "file:" + destination.string(), container, index_in_front);
  if (copied) copied = sync_file(destination);
  if (!copied) {
    std::error_code ignored;
    // An error here is ignored so that the caller learns why the copy failed.
    std::filesystem::remove(destination, ignored);
  }
  return copied;
}

}  // namespace

std::optional<VideoInfo> probe_mp4(const std::filesystem::path& path) {
  BoxFile file(path);
  const auto movie = file.find(file.all(), "moov");
  if (!movie) return {};
  VideoInfo info;
  if (const auto header = file.find(*movie, "mvhd")) info.duration_secs = movie_seconds(file, *header);
  // The visitor answers false, which ends the walk, once a track of pictures was read. Without one
  // the duration is still returned.
  file.each(*movie, "trak", [&](Range track) { return !read_video_track(file, track, info); });
  return info;
}

Result<> defragment_mp4(const std::filesystem::path& source, const std::filesystem::path& destination) {
  {
    // Closed again by the end of this block, before libav opens the same file.
    BoxFile file(source);
    if (!file.find(file.all(), "ftyp")) return fail("no ftyp");
    if (!file.find(file.all(), "moov")) return fail("no moov");
  }
  // "mov" is libav's reader for the MP4 family; naming it spares the guess at the format.
  return copy_film(source, destination, "mov", true);
}

Result<> copy_as_mp4(const std::filesystem::path& source, const std::filesystem::path& destination) {
  // Without a name libav finds out the format from the file itself.
  return copy_film(source, destination, nullptr, false);
}

}  // namespace zuno
