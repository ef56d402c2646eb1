/*
 * Copies a film or a piece of music into a fragmented MP4, in one of two ways. transcode_all
 * decodes everything with VideoReader and encodes it anew; transcode_sound takes the coded
 * pictures from CodedPictures unchanged and encodes just the sound. Both feed a Writer, which has
 * to be opened first, then gets its items in the order of time, and is finished once at the end.
 * Before each item they ask Progress, which is where a cancelled job stops.
 */
#include "media/transcoder.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <string_view>

#include "containers/recording_files.h"
#include "media/video_reader.h"
#include "platform/linux/libav.h"

namespace zuno {
namespace {

// Frames go from the reader to the encoders unconverted, so the formats set up here have to be
// those that VideoReader delivers.
constexpr int sound_rate = 48000;
// An AAC frame holds 1024 samples, and the encoder takes no longer ones.
constexpr int sound_block = 1024;
// Common picture rates come out even: 3600 ticks at 25 per second, 3003 at 30000/1001.
constexpr AVRational video_time{1, 90000};

// Null when libav was built with neither.
const AVCodec* software_encoder() {
  const AVCodec* x264 = avcodec_find_encoder_by_name("libx264");
  return x264 ? x264 : avcodec_find_encoder_by_name("libopenh264");
}

// A film's coded pictures as they are.
class CodedPictures {
 public:
  Result<> open(const std::filesystem::path& path) {
    AVFormatContext* opened = nullptr;
    // The prefix keeps a colon in the path from being read as the end of a protocol's name.
    int code = avformat_open_input(&opened, ("file:" + path.string()).c_str(), nullptr, nullptr);
    if (code < 0) return av_failed("cannot open the video", code);
    file_.reset(opened);
    code = avformat_find_stream_info(opened, nullptr);
    if (code < 0) return av_failed("cannot open the video", code);
    const int found = av_find_best_stream(opened, AVMEDIA_TYPE_VIDEO, -1, -1, nullptr, 0);
    // Cover art in a music file is a video stream as well, but no film.
    if (found < 0 || opened->streams[found]->disposition & AV_DISPOSITION_ATTACHED_PIC) return fail("no video track");
    for (unsigned i = 0; i < opened->nb_streams; ++i) {
      // The demuxer may then skip these packets; next() still checks the index of those that come
      // through.
      if (i != static_cast<unsigned>(found)) opened->streams[i]->discard = AVDISCARD_ALL;
    }
    stream = opened->streams[found];
    return {};
  }

  // None at the end. Fails where only decoding tells what is to be seen: at the beginning of a film that was cut.
  Result<AVPacket*> next() {
    do {
      // Frees the packet handed out before, so a returned pointer holds just until the next call.
      av_packet_unref(packet_.get());
      if (!TRY(read_packet(*file_, *packet_))) return nullptr;
    } while (packet_->stream_index != stream->index);
    // Without a decoding time a packet cannot be put in order with the sound either. The error
    // makes transcode_to_mp4 take the full way.
    if (packet_->flags & AV_PKT_FLAG_DISCARD || packet_->dts == AV_NOPTS_VALUE) return fail("the film was cut");
    if (file_->start_time != AV_NOPTS_VALUE) {  // the sound's times count from there, too
      // From microseconds to the stream's units: a start at 1.4 s is 126000 in a time base of
      // 1/90000.
      const int64_t start = av_rescale_q(file_->start_time, AV_TIME_BASE_Q, stream->time_base);
      if (packet_->pts != AV_NOPTS_VALUE) packet_->pts -= start;
      packet_->dts -= start;
    }
    return packet_.get();
  }

  const AVStream* stream = nullptr;

 private:
  MediaInput file_;
  MediaPacket packet_{av_packet_alloc()};
};

// Has up to one video and one sound stream. A copied video stream has no codec in video_, and by
// that finish() knows there is nothing to flush for it.
class Writer {
 public:
  // `coded`: pictures that are to be copied; none when the reader has them.
  Result<> open(const TranscodeJob& job, const VideoReader& reader, const AVStream* coded = nullptr) {
    const std::string address = "file:" + job.destination.string();
    AVFormatContext* made = nullptr;
    int code = avformat_alloc_output_context2(&made, nullptr, "mp4", address.c_str());
    if (code < 0) return av_failed("cannot write the copy", code);
    // Handed over at once, so that each return below releases it.
    file_.reset(made);
    if (coded) TRY(open_coded(*coded));
    // A width of 0 stands for a reader without pictures. All streams have to exist before the
    // header is written.
    if (reader.size().w > 0) TRY(open_video(reader, job.gpu_allowed));
    if (reader.has_sound()) TRY(open_sound());
    code = avio_open(&made->pb, address.c_str(), AVIO_FLAG_WRITE);
    if (code < 0) return av_failed("cannot write the copy", code);
    AVDictionary* options = nullptr;
    // A new fragment starts at each key picture, so the file plays without an index written at its
    // end. delay_moov holds the header back until the first packets are there, whose times belong
    // in it.
    av_dict_set(&options, "movflags", "frag_keyframe+delay_moov+default_base_moof", 0);
    code = avformat_write_header(made, &options);
    av_dict_free(&options);
    if (code < 0) return av_failed("cannot write the copy", code);
    return {};
  }

  Result<> add(const VideoReader::Item& item) {
    AVFrame* frame = item.frame;
    // The decoder left the type from the source here, and the encoder would take it as an order,
    // for instance for a key picture.
    frame->pict_type = AV_PICTURE_TYPE_NONE;
    if (item.sound) {
      // Sound is timed by counting samples, not by item.seconds: after three blocks the next one
      // stands at 3072, or 0.064 s.
      frame->pts = sound_samples_;
      sound_samples_ += frame->nb_samples;
      return encode(sound_, frame);
    }
    // Two pictures with one time: the earlier stays.
    frame->pts = std::llround(item.seconds * video_time.den);
    // The encoder needs rising times. After a picture at 45000 (0.5 s) another at 45000 or less is
    // left out, without an error.
    if (frame->pts <= last_picture_) return {};
    last_picture_ = frame->pts;
    return encode(video_, frame);
  }

  Result<> add(AVPacket& picture, const AVStream& from) {
    // The muxer may have chosen another time base while writing the header, so it is read from the
    // stream here.
    av_packet_rescale_ts(&picture, from.time_base, video_.stream->time_base);
    picture.stream_index = video_.stream->index;
    // The position in the source file means nothing in this one.
    picture.pos = -1;
    // Takes over the packet's data and leaves it blank; CodedPictures fills the same packet again
    // afterwards.
    const int code = av_interleaved_write_frame(file_.get(), &picture);
    if (code < 0) return av_failed("cannot write the copy", code);
    return {};
  }

  Result<> finish() {
    // Holds for encoded pictures alone: copied ones pass by last_picture_.
    if (video_.codec && last_picture_ == INT64_MIN) return fail("the video has no picture that can be decoded");
    // What the encoders hold back has to be written before the trailer.
    if (video_.codec) TRY(encode(video_, nullptr));
    if (sound_.codec) TRY(encode(sound_, nullptr));
    int code = av_write_trailer(file_.get());
    // Closing writes out what is still buffered, so a full disk may show itself only here.
    if (code >= 0) code = avio_closep(&file_->pb);
    if (code < 0) return av_failed("cannot write the copy", code);
    return {};
  }

 private:
  struct Output {
    CodecContext codec;
    AVStream* stream = nullptr;
  };

  // Makes the stream of an open encoder.
  Result<> add_stream(Output& output) {
    // The encoder has to be open already: its parameters, with the extra data for the header, are
    // complete only then.
    output.stream = avformat_new_stream(file_.get(), nullptr);
    if (!output.stream) return fail("out of memory");
    output.stream->time_base = output.codec->time_base;
    avcodec_parameters_from_context(output.stream->codecpar, output.codec.get());
    return {};
  }

  Result<> open_coded(const AVStream& from) {
    video_.stream = avformat_new_stream(file_.get(), nullptr);
    if (!video_.stream) return fail("out of memory");
    const int code = describe_copied_stream(from, *video_.stream);
    if (code < 0) return av_failed("cannot write the copy", code);
    video_.stream->codecpar->codec_tag = 0;  // another container may have another one
    return {};
  }

  Result<> open_video(const VideoReader& reader, bool gpu) {
    // Reported when none of the encoders exists in this libav.
    int code = AVERROR_ENCODER_NOT_FOUND;
    for (const char* name : {"h264_nvenc", "h264_qsv", "software"}) {
      const bool is_software = std::string_view(name) == "software";
      // With the GPU allowed the two hardware encoders are tried in turn, otherwise the software
      // one alone. There is no passing from one group to the other here; that is up to the caller.
      if (gpu == is_software) continue;
      const AVCodec* codec = is_software ? software_encoder() : avcodec_find_encoder_by_name(name);
      if (!codec) continue;
      // Also releases the context of an encoder that failed to open.
      video_.codec.reset(avcodec_alloc_context3(codec));
      configure(*video_.codec, reader);
      code = avcodec_open2(video_.codec.get(), codec, nullptr);
      if (code >= 0) return add_stream(video_);
    }
    // The caller looks for the word "encoder" in the text to decide on a second attempt, so it has
    // to stay in.
    return av_failed(gpu ? "cannot open the GPU's H.264 encoder" : "cannot open the H.264 encoder", code);
  }

  void configure(AVCodecContext& codec, const VideoReader& reader) {
    const Size size = reader.size();
    // An unknown rate counts as 30.
    const double rate = reader.frame_rate() > 0 ? std::min(reader.frame_rate(), 240.0) : 30;
    codec.width = size.w;
    codec.height = size.h;
    codec.pix_fmt = AV_PIX_FMT_NV12;
    // These four label the pictures for the player; they convert nothing.
    codec.color_range = AVCOL_RANGE_MPEG;
    codec.colorspace = AVCOL_SPC_BT709;
    codec.color_primaries = AVCOL_PRI_BT709;
    codec.color_trc = AVCOL_TRC_BT709;
    codec.sample_aspect_ratio = {1, 1};
    codec.time_base = video_time;
    // The limit leaves room for fractions such as 30000/1001.
    codec.framerate = av_d2q(rate, 1001000);
    // In kbit/s before the last factor: 1920 × 1080 gives 8709, 640 × 360 would give 967 and is
    // raised to 2000, 3840 × 2160 would give 34836 and is held at 20000.
    codec.bit_rate = std::clamp<int64_t>(int64_t{size.w} * size.h * 420 / 100'000, 2'000, 20'000) * 1000;
    // A key picture every two seconds, which also sets the length of the fragments: 60 pictures at
    // 29.97 per second.
    codec.gop_size = std::max(1, static_cast<int>(std::lround(rate * 2)));
    codec.max_b_frames = 0;  // the first picture then stands at time 0
    codec.profile = FF_PROFILE_H264_HIGH;
    codec.thread_count = 0;
    // MP4 keeps the encoder's parameters in its header, not in front of the key pictures.
    if (file_->oformat->flags & AVFMT_GLOBALHEADER) codec.flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
    // The result is left aside: an encoder that knows no such preset keeps its own.
    av_opt_set(codec.priv_data, "preset", "veryfast", 0);
  }

  Result<> open_sound() {
    const AVCodec* aac = avcodec_find_encoder(AV_CODEC_ID_AAC);
    if (!aac) return fail("there is no AAC encoder");
    sound_.codec.reset(avcodec_alloc_context3(aac));
    AVCodecContext& codec = *sound_.codec;
    codec.sample_rate = sound_rate;
    codec.ch_layout = AV_CHANNEL_LAYOUT_STEREO;
    codec.sample_fmt = AV_SAMPLE_FMT_FLTP;
    codec.bit_rate = 160'000;
    // One tick is one sample, as add() counts them.
    codec.time_base = {1, sound_rate};
    if (file_->oformat->flags & AVFMT_GLOBALHEADER) codec.flags |= AV_CODEC_FLAG_GLOBAL_HEADER;
    const int code = avcodec_open2(&codec, aac, nullptr);
    if (code < 0) return av_failed("cannot open the AAC encoder", code);
    return add_stream(sound_);
  }

  // No frame: what the encoder still holds.
  Result<> encode(Output& output, const AVFrame* frame) {
    int code = avcodec_send_frame(output.codec.get(), frame);
    if (code < 0) return av_failed("the encoder refused a frame", code);
    // One frame may yield no packet or several. All that are ready are taken out, so that the
    // encoder has room for the next frame.
    while ((code = avcodec_receive_packet(output.codec.get(), packet_.get())) >= 0) {
      av_packet_rescale_ts(packet_.get(), output.codec->time_base, output.stream->time_base);
      packet_->stream_index = output.stream->index;
      code = av_interleaved_write_frame(file_.get(), packet_.get());
      if (code < 0) return av_failed("cannot write the copy", code);
    }
    // EAGAIN means it wants more input, EOF that it is empty after the flush; these two are the
    // regular ends of the loop.
    if (code != AVERROR(EAGAIN) && code != AVERROR_EOF) return av_failed("the encoder failed", code);
    return {};
  }

  MediaOutput file_;
  MediaPacket packet_{av_packet_alloc()};
  Output video_, sound_;
  int64_t last_picture_ = INT64_MIN;
  int64_t sound_samples_ = 0;
};

// Tells how far a job is, and fails once it is cancelled or the disk too full.
class Progress {
 public:
  Progress(const TranscodeJob& job, const VideoReader& reader)
      : job_(job), seconds_(job.seconds > 0 ? job.seconds : reader.duration()) {}

  Result<> reached(double seconds) {
    if (job_.cancelled && *job_.cancelled) return fail("cancelled");
    // 1 is kept for transcode_to_mp4, once the file is finished. With an unknown length the
    // fraction stays 0.
    const double done = seconds_ > 0 ? std::clamp(seconds / seconds_, 0.0, 0.99) : 0;
    // Starting from -1, the first call reports; after 0.25 the next report comes at 0.255.
    if (job_.progress && done >= reported_ + 0.005) {
      job_.progress(done);
      reported_ = done;
      // A long film gives up before a recording on the same disk has to.
      std::error_code unknown;
      // On an error this is the largest number there is, and the minimum below then takes
      // room_for_the_show.
      const uintmax_t size = std::filesystem::file_size(job_.destination, unknown);
      TRY(leaves_room(job_.destination, std::min(size, room_for_the_show)));
    }
    return {};
  }

 private:
  // A reference: the job has to outlive this object.
  const TranscodeJob& job_;
  double seconds_, reported_ = -1;
};

Result<> transcode_sound(const TranscodeJob& job) {
  // The source is opened twice, so pictures and sound are read independently of each other.
  CodedPictures pictures;
  TRY(pictures.open(job.source));
  const AVStream& from = *pictures.stream;
  VideoReader sound = TRY(VideoReader::open(
      job.source, {.sound = true, .sound_block = sound_block, .pictures = VideoReader::Options::None}));
  Writer writer;
  TRY(writer.open(job, sound, &from));
  Progress progress(job, sound);
  auto item = TRY(sound.next());
  // Merges two sequences by time. The first failure ends the function, and the caller then starts
  // anew with transcode_all.
  for (AVPacket* picture = TRY(pictures.next()); picture || item;) {
    // The decoding time, because packets come in that order; the time of showing may jump back and
    // forth.
    const double seconds = picture ? static_cast<double>(picture->dts) * av_q2d(from.time_base) : 0;
    // Sound at 0.021 s goes before a picture at 0.040 s, and at equal times the sound is first.
    // Once one side has ended the rest of the other follows.
    if (item && (!picture || item->seconds <= seconds)) {
      TRY(progress.reached(item->seconds));
      TRY(writer.add(*item));
      item = TRY(sound.next());
    } else {
      TRY(progress.reached(seconds));
      TRY(writer.add(*picture, from));
      picture = TRY(pictures.next());
    }
  }
  return writer.finish();
}

Result<> transcode_all(const TranscodeJob& job) {
  VideoReader reader = TRY(VideoReader::open(job.source, {.box = job.box,
                                                          .sound = true,
                                                          .sound_block = sound_block,
                                                          .pictures = VideoReader::Options::IfAny}));
  Writer writer;
  TRY(writer.open(job, reader));
  Progress progress(job, reader);
  while (const auto item = TRY(reader.next())) {
    TRY(progress.reached(item->seconds));
    TRY(writer.add(*item));
  }
  return writer.finish();
}

}  // namespace

Result<> transcode_to_mp4(const TranscodeJob& job) {
  // The reason of a failure is dropped here. After a cancellation, too, the full way begins, and
  // its first call of reached() reports it.
  const bool done = job.only_sound && transcode_sound(job);
  if (!done) TRY(transcode_all(job));
  if (job.progress) job.progress(1);
  return {};
}

// Asks for software encoders alone, since those are what a job without a GPU depends on.
bool has_h264_encoder() { return software_encoder() != nullptr; }

}  // namespace zuno
