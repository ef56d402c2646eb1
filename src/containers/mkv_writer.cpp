/*
 * Turns encoded pictures and AAC sound into a Matroska stream with libavformat, whose output goes
 * through the caller's WriteAt. Nothing is written until a key picture with complete parameter
 * sets comes: begin() then writes the header, and that picture's time becomes the file's 0. Later
 * messages pass through write_packet() to the library, which calls back into put() and seek(). An
 * error from WriteAt waits in failure_ until the library returns, and is reported ahead of the
 * library's own code.
 */
#include "containers/mkv_writer.h"

#include <algorithm>
#include <cstring>
#include <optional>

#include "containers/annexb.h"
#include "platform/audio_encoder.h"
#include "platform/linux/libav.h"

namespace zuno {

namespace {

// Message times count 100 ns: at 30 pictures a second one lasts 333'333 units, which become 33 in
// a track's milliseconds.
constexpr AVRational clock_units{1, 10'000'000};
constexpr int buffer_size = 64 << 10;

// The library may have replaced the I/O buffer, so the one to free is taken from the context. It
// goes first, since freeing the context loses the pointer.
struct FreeFormat {
  void operator()(AVFormatContext* context) const {
    if (context->pb) av_freep(&context->pb->buffer);
    avio_context_free(&context->pb);
    avformat_free_context(context);
  }
};

class MkvWriter final : public ContainerWriter {
 public:
  MkvWriter(const ContainerSettings& settings, WriteAt write) : settings_(settings), write_(std::move(write)) {}

  Result<> write(const PipelineMessage& message) override {
    if (auto* picture = std::get_if<EncodedVideoPacket>(&message)) {
      if (!zero_) {
        if (!picture->key) return {};
        TRY(begin(*picture));
        // begin() also succeeds without starting the file when parameter sets are missing; the
        // next key picture then tries again.
        if (!zero_) return {};
      }
      return write_packet(0, *picture->data, picture->time, picture->key, 10'000'000 / settings_.fps);
    }
    auto* sound = std::get_if<AacPacket>(&message);
    // Sound from before the first picture would get a negative time. Without settings_.sound there
    // is no track 1 to write to.
    if (!sound || !settings_.sound || !zero_ || sound->time < *zero_) return {};
    // 1024 samples at 48 kHz last 213'333 units. The product before the division, 10'240'000'000,
    // needs 64 bits.
    return write_packet(1, *sound->data, sound->time, true, int64_t{1024} * 10'000'000 / 48'000);
  }

  Result<> finish() override {
    if (!zero_) return {};
    int code = av_write_trailer(format_.get());
    // The flush can call put() one last time, so failure_ is looked at only after it.
    avio_flush(format_->pb);
    if (failure_) return std::unexpected(*failure_);
    if (code < 0) return av_failed("cannot finish the file", code);
    return {};
  }

 private:
  Result<> begin(const EncodedVideoPacket& picture) {
    if (!find_parameter_sets(*picture.data, settings_.hevc).complete()) return {};
    AVFormatContext* made = nullptr;
    if (int code = avformat_alloc_output_context2(&made, nullptr, "matroska", nullptr); code < 0) {
      return av_failed("cannot write Matroska", code);
    }
    format_.reset(made);
    auto* buffer = static_cast<unsigned char*>(av_malloc(buffer_size));
    // The library keeps `this` for both callbacks, so the writer must stay at its address from
    // here on.
    format_->pb = avio_alloc_context(
        buffer, buffer_size, 1, this, nullptr,
        [](void* self, uint8_t* bytes, int size) { return static_cast<MkvWriter*>(self)->put(bytes, size); },
        [](void* self, int64_t offset, int whence) { return static_cast<MkvWriter*>(self)->seek(offset, whence); });
    if (!format_->pb) return fail("no memory for the file");
    format_->flags |= AVFMT_FLAG_CUSTOM_IO | AVFMT_FLAG_FLUSH_PACKETS;

    // Pictures must be added first: write() counts on them being stream 0 and sound being stream
    // 1.
    AVCodecParameters* video = add_stream(AVMEDIA_TYPE_VIDEO, settings_.hevc ? AV_CODEC_ID_HEVC : AV_CODEC_ID_H264);
    video->width = static_cast<int>(settings_.width);
    video->height = static_cast<int>(settings_.height);
    video->color_range = AVCOL_RANGE_MPEG;
    video->color_primaries = AVCOL_PRI_BT709;
    video->color_trc = AVCOL_TRC_BT709;
    video->color_space = AVCOL_SPC_BT709;
    // The whole key picture is handed over; the library takes the parameter sets out of it.
    set_extradata(video, *picture.data);
    format_->streams[0]->avg_frame_rate = {static_cast<int>(settings_.fps), 1};
    if (settings_.sound) {
      AVCodecParameters* sound = add_stream(AVMEDIA_TYPE_AUDIO, AV_CODEC_ID_AAC);
      sound->sample_rate = 48'000;
      sound->frame_size = 1024;
      av_channel_layout_default(&sound->ch_layout, 2);
      set_extradata(sound, {std::begin(aac_config), std::end(aac_config)});
    }
    AVDictionary* options = nullptr;
    av_dict_set(&options, "cluster_time_limit", "500", 0);
    int code = avformat_write_header(format_.get(), &options);
    av_dict_free(&options);
    if (failure_) return std::unexpected(*failure_);
    if (code < 0) return av_failed("cannot start the file", code);
    // Set last, because a value here tells write() and finish() that the header is out.
    zero_ = picture.time;
    return {};
  }

  AVCodecParameters* add_stream(AVMediaType type, AVCodecID codec) {
    AVStream* stream = avformat_new_stream(format_.get(), nullptr);
    // Only a wish: the library may choose other units when it writes the header, so write_packet()
    // reads them back from the stream.
    stream->time_base = {1, 1000};
    stream->codecpar->codec_type = type;
    stream->codecpar->codec_id = codec;
    return stream->codecpar;
  }

  static void set_extradata(AVCodecParameters* parameters, const std::vector<uint8_t>& bytes) {
    // The library's parsers may read past the end, hence the zeroed padding, which extradata_size
    // leaves out.
    parameters->extradata = static_cast<uint8_t*>(av_mallocz(bytes.size() + AV_INPUT_BUFFER_PADDING_SIZE));
    if (!parameters->extradata) return;
    std::memcpy(parameters->extradata, bytes.data(), bytes.size());
    parameters->extradata_size = static_cast<int>(bytes.size());
  }

  Result<> write_packet(int stream, const std::vector<uint8_t>& bytes, int64_t time, bool key, int64_t duration) {
    const MediaPacket packet(av_packet_alloc());
    if (!packet) return fail("no memory for the file");
    // The packet only borrows the bytes and does not free them.
    packet->data = const_cast<uint8_t*>(bytes.data());
    packet->size = static_cast<int>(bytes.size());
    packet->stream_index = stream;
    AVRational units = format_->streams[stream]->time_base;
    // The library refuses a time before the last one of the track, and that would end the recording.
    newest_[stream] = std::max(newest_[stream], av_rescale_q(time - *zero_, clock_units, units));
    // After a packet at 100 ms, one at 95 ms is written at 100 too.
    packet->pts = packet->dts = newest_[stream];
    packet->duration = av_rescale_q(duration, clock_units, units);
    if (key) packet->flags |= AV_PKT_FLAG_KEY;
    const int code = av_write_frame(format_.get(), packet.get());
    if (failure_) return std::unexpected(*failure_);
    if (code < 0) return av_failed("cannot write the file", code);
    return {};
  }

  int put(const uint8_t* bytes, int size) {
    auto written = write_(position_, {bytes, bytes + size});
    if (!written) {
      failure_ = written.error();
      return AVERROR(EIO);
    }
    position_ += static_cast<uint64_t>(size);
    // The library may seek back to fill in earlier fields, so the end is kept apart from the
    // position.
    size_ = std::max(size_, position_);
    return size;
  }

  int64_t seek(int64_t offset, int whence) {
    // This asks for the size only; the position must not move.
    if (whence & AVSEEK_SIZE) return static_cast<int64_t>(size_);
    if (whence == SEEK_CUR) offset += static_cast<int64_t>(position_);
    if (whence == SEEK_END) offset += static_cast<int64_t>(size_);
    position_ = static_cast<uint64_t>(offset);
    return offset;
  }

  ContainerSettings settings_;
  WriteAt write_;
  std::unique_ptr<AVFormatContext, FreeFormat> format_;
  std::optional<int64_t> zero_;
  int64_t newest_[2] = {0, 0};  // time written to each track
  // Never cleared: after one failed write, later calls that reach the library report it too.
  std::optional<Error> failure_;
  uint64_t position_ = 0, size_ = 0;
};

}  // namespace

std::unique_ptr<ContainerWriter> make_mkv_writer(const ContainerSettings& settings, WriteAt write) {
  return std::make_unique<MkvWriter>(settings, std::move(write));
}

}  // namespace zuno
