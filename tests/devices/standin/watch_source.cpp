// watch-source NAME: receives the first NDI source whose name contains NAME, through the stand-in library, and writes a
// line of JSON whenever its picture changes: {"size": "1280x720", "colour": [r, g, b], "pictures": n, "sound": peak,
// "skipped": pictures that the sender never sent, "lost": those that did not arrive}.

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <string>
#include <thread>

#include "devices/ndi_library.h"

using namespace zuno;

extern "C" {
NdiFinder* NDIlib_find_create_v2(const NdiFinderSettings*);
const NdiSource* NDIlib_find_get_current_sources(NdiFinder*, uint32_t*);
NdiReceiver* NDIlib_recv_create_v3(const NdiReceiverSettings*);
int32_t NDIlib_recv_capture_v2(NdiReceiver*, NdiPicture*, NdiSound*, NdiMetadata*, uint32_t);
}

static std::string wait_for_source(const std::string& wanted) {
  NdiFinder* finder = NDIlib_find_create_v2(nullptr);
  for (;; std::this_thread::sleep_for(std::chrono::milliseconds(20))) {
    uint32_t count = 0;
    const NdiSource* sources = NDIlib_find_get_current_sources(finder, &count);
    for (uint32_t i = 0; i < count; ++i) {
      if (std::string(sources[i].name).contains(wanted)) return sources[i].name;
    }
  }
}

// The mean of a UYVY picture (BT.709), in steps of 16: encoding and scaling leave small differences.
static std::string colour_of(const NdiPicture& picture) {
  double u = 0, y = 0, v = 0;
  int count = 0;
  for (int row = 0; row < picture.height; row += 8) {
    const uint8_t* line = picture.data + ptrdiff_t(row) * picture.stride;
    for (int at = 0; at + 3 < picture.width * 2; at += 64, ++count) {
      u += line[at];
      y += line[at + 1];
      v += line[at + 2];
    }
  }
  const double luma = 1.164 * (y / count - 16), blue = u / count - 128, red = v / count - 128;
  const auto part = [](double value) { return std::clamp(int(std::lround(value / 16)) * 16, 0, 255); };
  return std::to_string(part(luma + 1.793 * red)) + ", " + std::to_string(part(luma - 0.213 * blue - 0.533 * red)) + ", " +
         std::to_string(part(luma + 2.112 * blue));
}

// Pictures are numbered by the stand-in and stamped by their sender.
struct Missing {
  int64_t number = 0, time = 0, skipped = 0, lost = 0;

  void take(const NdiPicture& picture) {
    if (number > 0 && picture.time_code > number) {
      const int64_t step = int64_t{10'000'000} * picture.rate_denominator / picture.rate_numerator;
      const int64_t late = picture.time_code - number - 1, steps = (picture.time - time + step / 2) / step;
      lost += late;
      skipped += std::max<int64_t>(steps - late - 1, 0);
    }
    number = picture.time_code;
    time = picture.time;
  }
};

int main(int, char** words) {
  const std::string name = wait_for_source(words[1]);
  const NdiReceiverSettings settings{{name.c_str(), nullptr}, 1, 100, false, "watch-source"};
  NdiReceiver* receiver = NDIlib_recv_create_v3(&settings);
  std::string last;
  int pictures = 0;
  Missing missing;
  float peak = 0;
  for (;;) {
    NdiPicture picture{};
    NdiSound sound{};
    const int32_t got = NDIlib_recv_capture_v2(receiver, &picture, &sound, nullptr, 200);
    if (got == ndi_got_sound) {
      for (int i = 0; i < sound.samples; ++i) peak = std::max(peak, std::fabs(sound.data[i]));
    }
    if (got != ndi_got_picture) continue;
    ++pictures;
    missing.take(picture);
    const std::string seen = "\"size\": \"" + std::to_string(picture.width) + "x" + std::to_string(picture.height) +
                             "\", \"colour\": [" + colour_of(picture) + "]";
    if (seen == last && pictures % 30 != 0) continue;
    last = seen;
    printf("{%s, \"pictures\": %d, \"sound\": %.3f, \"skipped\": %d, \"lost\": %d}\n", seen.c_str(), pictures, peak,
           int(missing.skipped), int(missing.lost));
    fflush(stdout);
  }
}
