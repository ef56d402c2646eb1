/*
 * Resizes NV12 pictures with libswscale. One scaler context is kept between calls and built anew
 * when a size changes.
 */
#include "platform/nv12_scaler.h"

extern "C" {
#include <libswscale/swscale.h>
}

namespace zuno {

struct Nv12Scaler::Context {
  SwsContext* scaler = nullptr;
  ~Context() { sws_freeContext(scaler); }
};

Nv12Scaler::Nv12Scaler() : context_(std::make_unique<Context>()) {}
Nv12Scaler::~Nv12Scaler() = default;

void Nv12Scaler::scale(const std::vector<uint8_t>& picture, Size size, std::vector<uint8_t>& out, Size wanted) {
  const auto luma_bytes = [](Size each) { return static_cast<size_t>(each.w) * static_cast<size_t>(each.h); };
  context_->scaler = sws_getCachedContext(context_->scaler, size.w, size.h, AV_PIX_FMT_NV12, wanted.w, wanted.h, AV_PIX_FMT_NV12,
                                          SWS_BILINEAR, nullptr, nullptr, nullptr);
  // NV12 is a full plane of luma and a half-height plane of paired chroma: 1920 x 1080 takes
  // 2,073,600 + 1,036,800 bytes.
  out.resize(luma_bytes(wanted) * 3 / 2);
  const uint8_t* from[] = {picture.data(), picture.data() + luma_bytes(size), nullptr, nullptr};
  uint8_t* to[] = {out.data(), out.data() + luma_bytes(wanted), nullptr, nullptr};
  // Chroma has half as many samples across but two bytes for each, so both planes share one pitch.
  const int from_pitch[] = {size.w, size.w, 0, 0}, to_pitch[] = {wanted.w, wanted.w, 0, 0};
  if (context_->scaler) sws_scale(context_->scaler, from, from_pitch, 0, size.h, to, to_pitch);
}

}  // namespace zuno
