#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "base/result.h"

// The OMT library and its companion for the pictures, libvmx. As with NDI's (ndi_library.h): loaded at the start, on a
// thread of its own, and never asked for twice. Only `wait_for_omt` waits.

namespace zuno {

struct OmtSender;
struct OmtReceiver;

inline constexpr int32_t omt_picture = 2, omt_sound = 4;  // types of frames; both together: their sum

// Each length in bytes, times in units of 100 ns.
struct OmtFrame {
  int32_t type;
  int64_t time;
  uint32_t four_letters;  // "NV12", "UYVY", "BGRA", "BGRX"; sound: "FPA1", floats, one channel after the other
  int32_t width, height, stride;
  int32_t flags;
  int32_t rate_numerator, rate_denominator;
  float aspect;
  int32_t colour_space;
  int32_t sample_rate, channels, samples;  // samples of each channel
  void* data;
  int32_t length;
  void* compressed;
  int32_t compressed_length;
  void* metadata;
  int32_t metadata_length;
};

struct OmtApi {
  OmtSender* (*create_sender)(const char* name, int32_t quality);
  void (*destroy_sender)(OmtSender*);
  int32_t (*send)(OmtSender*, const OmtFrame*);
  int32_t (*connections)(OmtSender*);
  int32_t (*address)(OmtSender*, char* text, int32_t size);
  OmtReceiver* (*create_receiver)(const char* address, int32_t types, int32_t picture_format, int32_t flags);
  void (*destroy_receiver)(OmtReceiver*);
  OmtFrame* (*receive)(OmtReceiver*, int32_t types, int32_t wait_ms);  // valid until the next call; null: nothing came
  char** (*discover)(int32_t* count);
};

// Begins to load the libraries. `done` is called on another thread once it's known what came of that.
void load_omt_library(std::function<void()> done = {});
// False when that isn't known within this time.
bool wait_for_omt(std::chrono::milliseconds limit);

// The complete table, valid until the process ends, or why there is none.
Result<const OmtApi*> omt_api();
// Why OMT can't be used; none when it can, and as long as the libraries are being loaded.
std::optional<std::string> check_omt_runtime();
// Which library is used.
std::optional<std::string> get_omt_info();

}  // namespace zuno
