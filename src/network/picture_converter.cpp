/*
 * Decodes live pictures and encodes them anew on one worker thread. push() puts frames with their
 * time of arrival into a bounded queue; run() takes them out, skips what has waited too long and
 * passes the rest to Conversion, which hands its packets to the output callback. Decoder and
 * encoder are opened when first needed, and again when the codec or the picture size changes.
 */
#include "network/picture_converter.h"

#include <algorithm>
#include <memory>

#include "base/thread.h"
#include "network/live_encoder.h"
#include "platform/video_decoder.h"

namespace zuno {

namespace {

using Clock = std::chrono::steady_clock;
constexpr auto latest = std::chrono::seconds(1);
constexpr size_t most_waiting = 300;

class Conversion {
 public:
  explicit Conversion(const std::function<void(const VideoFrame&)>& output) : output_(output) {}

  Result<> convert(const VideoFrame& frame) {
    // The frame rate from the distance of two frames, rounded: 400,000 units of 100 ns give
    // 10,200,000 / 400,000 = 25. The large first before_ makes the first step negative, so the
    // rate stays 30 until there are two frames.
    if (const int64_t step = frame.decode_time - before_; step > 0) {
      rate_ = static_cast<uint32_t>(std::clamp<int64_t>((10'000'000 + step / 2) / step, 10, 60));
    }
    before_ = frame.decode_time;
    if (!decoder_ || frame.hevc != hevc_) {
      decoder_ = TRY(open_video_decoder(frame.hevc, largest_live_picture));
      hevc_ = frame.hevc;
    }
    const auto pictures = decoder_->decode(frame.data, frame.show_time);
    if (!pictures) return {};  // damaged on its way: the next ones repair it
    for (const DecodedPicture& picture : *pictures) TRY(encode(picture));
    return {};
  }

 private:
  Result<> encode(const DecodedPicture& picture) {
    if (!encoder_ || size_ != picture.size) {
      encoder_ = TRY(open_live_encoder(picture.size, rate_));
      size_ = picture.size;
    }
    for (const EncodedVideoPacket& packet : TRY(encoder_->encode(picture.nv12, picture.time))) {
      // Time of decoding and of showing are the same here.
      output_({*packet.data, packet.time, packet.time, packet.key, false});
    }
    return {};
  }

  const std::function<void(const VideoFrame&)>& output_;
  std::unique_ptr<VideoDecoder> decoder_;
  std::unique_ptr<VideoEncoder> encoder_;
  Size size_;
  bool hevc_ = false;  // what the decoder is for
  uint32_t rate_ = 30;
  int64_t before_ = INT64_MAX / 2;
};

}  // namespace

PictureConverter::PictureConverter(std::function<void(const VideoFrame&)> output,
                             std::function<void(const std::string&)> report_problem)
    : output_(std::move(output)), report_problem_(std::move(report_problem)) {
  auto [sender, receiver] = make_channel<Waiting>(most_waiting);
  queue_ = std::move(sender);
  auto thread = start_thread("zuno-convert-in", [this, frames = std::move(receiver)] { run(frames); });
  if (thread) {
    thread_ = std::move(*thread);
  } else {
    report_problem_(thread.error().full());
  }
}

PictureConverter::~PictureConverter() {
  // Set before the queue closes, so that the thread leaves at its next frame instead of converting
  // what still waits.
  stop_ = true;
  queue_.close();
  if (thread_.joinable()) thread_.join();
}

void PictureConverter::push(VideoFrame frame) { queue_.send({std::move(frame), Clock::now()}); }

void PictureConverter::run(const Receiver<Waiting>& frames) {
  Conversion conversion(output_);
  bool wants_key = true;
  for (;;) {
    const auto next = frames.receive();
    if (!next || stop_) return;
    const auto& [frame, since] = *next.item;
    // A frame older than a second breaks the chain, and those after it need it: all are skipped up
    // to a key frame that is itself recent enough.
    wants_key |= Clock::now() - since > latest;
    if (wants_key && (!frame.key || Clock::now() - since > latest)) continue;
    wants_key = false;
    if (auto done = conversion.convert(frame); !done) report_problem_(done.error().full());
  }
}

}  // namespace zuno
