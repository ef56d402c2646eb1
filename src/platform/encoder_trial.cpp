/*
 * Tests a video encoder by a round trip: it encodes generated pictures, decodes the packets and
 * compares the result with the same pictures generated anew. try_encoder feeds two viewers, one
 * from the first packet and one from the packet where a key picture was asked for. Each viewer has
 * its own decoder, so the later one gets no help from earlier packets.
 */
#include "platform/encoder_trial.h"

#include <algorithm>
#include <array>
#include <cstdlib>

#include "platform/video_decoder.h"

namespace zuno {

namespace {

constexpr size_t key_wanted_at = 2, fewest = 3, most = 12;  // pictures; a card may hold some back
constexpr size_t block = 16;
// The mean difference allowed per byte. Neighbouring light values lie 40 apart and the colour
// values at least 42, so a wrong patch exceeds it.
constexpr size_t largest_difference = 16;

// Patches of plain colours, some of which change from picture to picture: cheap to encode at any bit rate, and no plane, row
// or edge can be lost, moved or exchanged without a patch showing it.
std::vector<uint8_t> trial_picture(size_t width, size_t height, size_t number) {
  constexpr std::array<uint8_t, 5> light{50, 90, 130, 170, 210};
  constexpr std::array<uint8_t, 3> blue{80, 128, 170}, red{170, 80, 128};
  std::vector<uint8_t> picture(width * height * 3 / 2);
  // A multiple of 32, so that a full patch still covers 16 rows in the half-height colour plane. A
  // width of 1920 gives 240, rounded down to 224; narrow pictures get 32.
  const size_t patch = std::max(2 * block, width / 8 / (2 * block) * (2 * block));
  const auto kind = [&](size_t x, size_t y) {
    const size_t column = x / patch, row = y / patch;
    // The last term moves on with the picture number: the top left patch has light 90 in picture 0
    // and 50 in picture 1.
    return column * 2 + row * 3 + ((column + row) % 8 == number % 8 ? 1 : 0);
  };
  uint8_t* luma = picture.data();
  uint8_t* chroma = luma + width * height;
  for (size_t top = 0; top < height; top += patch) {
    const size_t rows = std::min(patch, height - top);
    for (size_t x = 0; x < width; ++x) luma[x] = light[kind(x, top) % light.size()];
    for (size_t x = 0; x < width; x += 2) {
      chroma[x] = blue[kind(x, top) % blue.size()];
      chroma[x + 1] = red[kind(x, top) % red.size()];
    }
    for (size_t row = 1; row < rows; ++row) std::copy_n(luma, width, luma + row * width);
    for (size_t row = 1; row < rows / 2; ++row) std::copy_n(chroma, width, chroma + row * width);
    luma += rows * width;
    chroma += rows / 2 * width;
  }
  return picture;
}

// Block by block, so that a strip along an edge counts as much as the whole.
bool are_alike(const std::vector<uint8_t>& one, const std::vector<uint8_t>& other, size_t width) {
  // Counts the rows of both planes: 1620 for 1920 by 1080. Both pictures must have the same size.
  const size_t height = one.size() / width;
  for (size_t top = 0; top < height; top += block) {
    for (size_t left = 0; left < width; left += block) {
      const size_t bottom = std::min(top + block, height), right = std::min(left + block, width);
      size_t difference = 0;
      for (size_t y = top; y < bottom; ++y) {
        for (size_t i = y * width + left; i < y * width + right; ++i) difference += static_cast<size_t>(std::abs(one[i] - other[i]));
      }
      // The limit follows the block's real area: 4096 for a full one, 1024 for one cut to 4 rows.
      if (difference > largest_difference * (bottom - top) * (right - left)) return false;
    }
  }
  return true;
}

// Somebody who begins to watch at a key picture.
class Viewer {
 public:
  Viewer(const VideoEncoderSettings& settings, size_t first) : settings_(settings), next_(first) {}

  size_t seen() const { return seen_; }

  Result<> watch(const EncodedVideoPacket& packet) {
    const Size size{static_cast<int32_t>(settings_.width), static_cast<int32_t>(settings_.height)};
    if (!decoder_) {
      if (!packet.key) return fail("no key picture when one was asked for");
      decoder_ = TRY(open_video_decoder(settings_.hevc, {2 * size.w, 2 * size.h}));
    }
    for (const DecodedPicture& picture : TRY(decoder_->decode(*packet.data, 0))) {
      if (picture.size != size) return fail("its pictures have another size");
      // next_ counts decoded pictures, not packets, since a packet may yield none at first. The
      // comparison therefore relies on pictures coming out in the order they went in.
      if (!are_alike(picture.nv12, trial_picture(settings_.width, settings_.height, next_++), settings_.width)) {
        return fail("its pictures are wrong");
      }
      ++seen_;
    }
    return {};
  }

 private:
  const VideoEncoderSettings& settings_;
  std::unique_ptr<VideoDecoder> decoder_;
  size_t next_, seen_ = 0;
};

}  // namespace

Result<> try_encoder(VideoEncoder& encoder, const VideoEncoderSettings& settings) {
  Viewer first(settings, 0), late(settings, key_wanted_at);
  size_t packets = 0;
  for (size_t number = 0; number < most; ++number) {
    if (number == key_wanted_at) encoder.request_key();
    for (const EncodedVideoPacket& packet : TRY(encoder.encode(trial_picture(settings.width, settings.height, number), trial_time))) {
      TRY(first.watch(packet));
      // Packets are counted as they come out, so the late viewer starts with the third even when
      // the encoder holds some back.
      if (packets++ >= key_wanted_at) TRY(late.watch(packet));
    }
    if (first.seen() >= fewest && late.seen() > 0) return {};
  }
  return fail("it gives no pictures back");
}

}  // namespace zuno
