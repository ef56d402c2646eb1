/*
 * Turns interleaved 16-bit stereo sound at 48 kHz into AAC packets with libavcodec. Samples of any
 * amount are gathered until they fill a frame, then converted and given to the encoder, whose
 * finished packets are collected for the caller. Time is counted in samples from the given start,
 * so packet times follow from the amount of sound that came in, not from a clock.
 */
#include "platform/audio_encoder.h"
#include "platform/linux/libav.h"

namespace zuno {

namespace {

constexpr size_t frame_samples = 1024;

// Rounds to the nearest of four rates, with the borders halfway between them: 111 gives 96, 112
// gives 128, and everything from 176 on gives 192.
uint32_t offered_rate(uint32_t kbps) {
  if (kbps < 112) return 96;
  if (kbps < 144) return 128;
  if (kbps < 176) return 160;
  return 192;
}

class LibavAacEncoder final : public AacEncoder {
 public:
  LibavAacEncoder(CodecContext context, uint32_t kbps, uint64_t start)
      : context_(std::move(context)), frame_(av_frame_alloc()), packet_(av_packet_alloc()), kbps_(kbps), position_(start) {}

  // A frame takes 2048 values, 1024 for each side. Of 3000 values, 2048 are encoded now and 952
  // wait for the next call, so a call may well return no packet.
  Result<std::vector<AacPacket>> encode(std::span<const int16_t> samples) override {
    waiting_.insert(waiting_.end(), samples.begin(), samples.end());
    std::vector<AacPacket> packets;
    size_t used = 0;
    for (; waiting_.size() - used >= frame_samples * 2; used += frame_samples * 2) {
      auto fed = feed(waiting_.data() + used, packets);
      if (!fed) {  // the time line goes on without the lost stretch
        waiting_.erase(waiting_.begin(), waiting_.begin() + static_cast<ptrdiff_t>(used + frame_samples * 2));
        return std::unexpected(fed.error());
      }
    }
    waiting_.erase(waiting_.begin(), waiting_.begin() + static_cast<ptrdiff_t>(used));
    return packets;
  }

  uint32_t kbps() const override { return kbps_; }

 private:
  Result<> feed(const int16_t* samples, std::vector<AacPacket>& packets) {
    frame_->format = context_->sample_fmt;
    frame_->nb_samples = frame_samples;
    frame_->sample_rate = context_->sample_rate;
    av_channel_layout_copy(&frame_->ch_layout, &context_->ch_layout);
    frame_->pts = static_cast<int64_t>(position_);
    // Moves on before anything can fail, so that a lost frame leaves a gap of its own length and
    // later sound keeps its time.
    position_ += frame_samples;
    if (!frame_->data[0]) {
      if (int code = av_frame_get_buffer(frame_.get(), 0); code < 0) return fail("AAC encoder", libav_error(code));
    } else if (int code = av_frame_make_writable(frame_.get()); code < 0) {
      return fail("AAC encoder", libav_error(code));
    }
    // The format chosen at opening has one plane of floats for each side, so the interleaved
    // samples are taken apart here. They end up from -1.0 to just below 1.0.
    auto* left = reinterpret_cast<float*>(frame_->data[0]);
    auto* right = reinterpret_cast<float*>(frame_->data[1]);
    for (size_t i = 0; i < frame_samples; ++i) {
      left[i] = static_cast<float>(samples[2 * i]) / 32768.0f;
      right[i] = static_cast<float>(samples[2 * i + 1]) / 32768.0f;
    }
    if (int code = avcodec_send_frame(context_.get(), frame_.get()); code < 0) {
      return fail("AAC encoder input", libav_error(code));
    }
    // One frame in does not mean one packet out, so this takes all there are until the encoder
    // asks for more input. Times are turned from samples into units of 100 ns: 48,000 samples
    // become 10,000,000.
    while (true) {
      int code = avcodec_receive_packet(context_.get(), packet_.get());
      if (code == AVERROR(EAGAIN) || code == AVERROR_EOF) return {};
      if (code < 0) return fail("AAC encoder output", libav_error(code));
      // The encoder's own start-up delay is already taken off the time, so sound and picture stay together.
      packets.push_back({std::make_shared<std::vector<uint8_t>>(packet_->data, packet_->data + packet_->size),
                         packet_->pts * 10'000'000 / 48'000});
      av_packet_unref(packet_.get());
    }
  }

  CodecContext context_;
  MediaFrame frame_;
  MediaPacket packet_;
  uint32_t kbps_;
  // Counts samples of one side, not single values, as does the start that the caller gives.
  uint64_t position_;
  std::vector<int16_t> waiting_;
};

}  // namespace

Result<std::unique_ptr<AacEncoder>> open_aac_encoder(uint32_t kbps, uint64_t start_frame) {
  const AVCodec* codec = avcodec_find_encoder(AV_CODEC_ID_AAC);
  if (!codec) return fail("no AAC encoder on this system");
  quiet_libav();
  CodecContext context(avcodec_alloc_context3(codec));
  if (!context) return fail("no memory for the AAC encoder");
  uint32_t rate = offered_rate(kbps);
  context->bit_rate = static_cast<int64_t>(rate) * 1000;
  context->sample_rate = 48'000;
  context->sample_fmt = AV_SAMPLE_FMT_FLTP;
  // With this time base, a frame's time is simply its position in samples.
  context->time_base = {1, 48'000};
  av_channel_layout_default(&context->ch_layout, 2);
  if (int code = avcodec_open2(context.get(), codec, nullptr); code < 0) return fail("AAC encoder", libav_error(code));
  // The encoder reports the rounded rate, which can differ from the one asked for.
  return std::make_unique<LibavAacEncoder>(std::move(context), rate, start_frame);
}

}  // namespace zuno
