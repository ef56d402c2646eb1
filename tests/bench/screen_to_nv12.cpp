// rooms: capture -lswscale
// One 1080p screen picture to NV12 on one core, beside FFmpeg's swscale on the same pixels. Brings its own display.
#include <cstdio>

#include <algorithm>
#include <chrono>
#include <functional>
#include <vector>

extern "C" {
#include <libswscale/swscale.h>
}

#include "capture/nv12.h"
#include "capture/pixel_scaler.h"
#include "support/own_display.h"

using namespace zuno;

namespace {

// Times the way from the X screen to an NV12 picture, first step by step and then as a whole, at
// full size and at 1280x720, and gives swscale the same work. The measurements share one view of
// the screen, which the first of them renews on each run and the conversions then read. The output
// buffers and the scaler are also shared, and are made before the clock starts, so the figures
// leave out that setup.
constexpr Size full{1920, 1080};
constexpr int rounds = 200;

// Runs body 200 times and sorts the times: entry 100 is the median, and entry 190 has 190 runs at
// or below it. One slow run therefore moves neither figure much.
void measure(const char* what, const std::function<void()>& body) {
  std::vector<double> times;
  for (int i = 0; i < rounds; ++i) {
    auto start = std::chrono::steady_clock::now();
    body();
    times.push_back(std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
  }
  std::sort(times.begin(), times.end());
  std::printf("%-44s median %6.2f ms   95 %% under %6.2f ms\n", what, times[rounds / 2], times[rounds * 95 / 100]);
}

}  // namespace

int main() {
  OwnDisplay display("1920x1080x24");
  auto grabber = open_pixel_grabber();
  if (!grabber) return std::puts(grabber.error().full().c_str()), 1;
  Rect screen{0, 0, full.w, full.h};
  auto first = (*grabber)->grab_screen(screen);
  // The buffers, the scaling contexts and the strides below all count on exactly this size.
  if (!first || first->width != full.w || first->height != full.h) return std::puts("needs a 1920x1080 display"), 1;
  PixelView pixels = *first;
  // NV12 takes one and a half bytes a pixel: 3,110,400 for the full picture.
  std::vector<uint8_t> picture(nv12_size(full)), small(nv12_size({1280, 720}));

  measure("screen to shared memory", [&] { pixels = *(*grabber)->grab_screen(screen); });
  measure("pixels to NV12", [&] { convert_to_nv12(pixels, picture.data(), full); });
  measure("screen to NV12 (both)", [&] {
    convert_to_nv12(*(*grabber)->grab_screen(screen), picture.data(), full);
  });
  // One scaler serves all runs, so building it is not measured.
  PixelScaler scaler;
  measure("pixels to NV12 at 1280x720", [&] {
    convert_to_nv12(scaler.scale(pixels, {1280, 720}), small.data(), {1280, 720});
  });

  // BGR0 is four bytes a pixel, blue first, with the last one unused. The context is built outside
  // the timed body.
  SwsContext* theirs = sws_getContext(full.w, full.h, AV_PIX_FMT_BGR0, full.w, full.h, AV_PIX_FMT_NV12, SWS_BICUBIC,
                                      nullptr, nullptr, nullptr);
  measure("swscale: pixels to NV12", [&] {
    const uint8_t* source[] = {pixels.pixels};
    int source_pitch[] = {static_cast<int>(pixels.pitch)};
    // The chroma plane follows the luma directly, at byte 2,073,600. Its rows hold 960 pairs of
    // two bytes, so both planes have a pitch of 1920.
    uint8_t* planes[] = {picture.data(), picture.data() + full.w * full.h};
    int pitches[] = {full.w, full.w};
    // Hands over the whole picture as one slice, from row 0.
    sws_scale(theirs, source, source_pitch, 0, full.h, planes, pitches);
  });
  // Freed here because the same pointer takes the next context.
  sws_freeContext(theirs);

  theirs = sws_getContext(full.w, full.h, AV_PIX_FMT_BGR0, 1280, 720, AV_PIX_FMT_NV12, SWS_BILINEAR, nullptr, nullptr, nullptr);
  measure("swscale: pixels to NV12 at 1280x720", [&] {
    const uint8_t* source[] = {pixels.pixels};
    int source_pitch[] = {static_cast<int>(pixels.pitch)};
    // At this size the chroma starts at byte 921,600.
    uint8_t* planes[] = {small.data(), small.data() + 1280 * 720};
    int pitches[] = {1280, 1280};
    sws_scale(theirs, source, source_pitch, 0, full.h, planes, pitches);
  });
  sws_freeContext(theirs);
}
