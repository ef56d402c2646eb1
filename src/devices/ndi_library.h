#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <limits>
#include <optional>
#include <string>

#include "base/result.h"

// The NDI library, which users install themselves. It's loaded at the start, on a thread of its own; without it all that
// has to do with NDI says what is missing, and the rest of the program doesn't notice. What came of loading it stays so
// until the next start. Any thread may call these functions; none waits but `wait_for_ndi`.

namespace zuno {

constexpr uint32_t four_letters(const char (&text)[5]) {
  uint32_t code = 0;
  for (int i = 3; i >= 0; --i) code = code << 8 | static_cast<uint8_t>(text[i]);
  return code;
}

// The library's own records. Times are in units of 100 ns.
struct NdiSender;
struct NdiFinder;
struct NdiReceiver;

struct NdiSenderSettings {
  const char* name;
  const char* groups;
  bool clock_video, clock_audio;
};

inline constexpr int32_t ndi_progressive = 1;
inline constexpr int64_t ndi_no_time = std::numeric_limits<int64_t>::max();  // as a time code: to be made by the library

struct NdiPicture {
  int32_t width, height;
  uint32_t four_letters;  // the pixels' layout: "NV12", "UYVY", "BGRA", "BGRX"
  int32_t rate_numerator, rate_denominator;
  float aspect;
  int32_t frame_format;
  int64_t time_code;
  uint8_t* data;
  int32_t stride;
  const char* metadata;
  int64_t time;
};

struct NdiSound {
  int32_t rate, channels, samples;  // samples of each channel
  int64_t time_code;
  float* data;     // one channel after the other
  int32_t stride;  // bytes from one channel to the next
  const char* metadata;
  int64_t time;
};

// Only the library reads and writes it.
struct NdiMetadata {
  uint8_t bytes[64];
};

struct NdiSource {
  const char *name, *address;
};

struct NdiFinderSettings {
  bool local_sources;
  const char *groups, *further_addresses;
};

struct NdiReceiverSettings {
  NdiSource source;
  int32_t colour_format, bandwidth;
  bool fields_allowed;
  const char* name;
};

enum NdiReceived : int32_t { ndi_got_picture = 1, ndi_got_sound = 2, ndi_got_metadata = 3, ndi_connection_broken = 4 };

struct NdiSendApi {
  NdiSender* (*create)(const NdiSenderSettings*);
  void (*destroy)(NdiSender*);
  void (*send_picture)(NdiSender*, const NdiPicture*);
  void (*send_sound)(NdiSender*, const NdiSound*);
  int32_t (*connections)(NdiSender*, uint32_t wait_ms);
};

struct NdiRecvApi {
  NdiFinder* (*create_finder)(const NdiFinderSettings*);
  void (*destroy_finder)(NdiFinder*);
  bool (*wait_for_sources)(NdiFinder*, uint32_t wait_ms);
  const NdiSource* (*sources)(NdiFinder*, uint32_t* count);  // valid until the next call
  NdiReceiver* (*create)(const NdiReceiverSettings*);
  void (*destroy)(NdiReceiver*);
  // Null for what isn't wanted. Answers an NdiReceived or something of no interest; what came is handed back with the
  // functions below.
  int32_t (*capture)(NdiReceiver*, NdiPicture*, NdiSound*, NdiMetadata*, uint32_t wait_ms);
  void (*free_picture)(NdiReceiver*, const NdiPicture*);
  void (*free_sound)(NdiReceiver*, const NdiSound*);
};

struct NdiPtzApi {
  bool (*is_supported)(NdiReceiver*);
  bool (*zoom_speed)(NdiReceiver*, float);
  bool (*pan_tilt_speed)(NdiReceiver*, float pan, float tilt);
  bool (*pan_tilt)(NdiReceiver*, float pan, float tilt);
  bool (*store_preset)(NdiReceiver*, int32_t preset);
  bool (*recall_preset)(NdiReceiver*, int32_t preset, float speed);
  bool (*auto_focus)(NdiReceiver*);
  int32_t (*connections)(NdiReceiver*);
  void (*free_metadata)(NdiReceiver*, const NdiMetadata*);
};

// Begins to load the library. `done` is called on another thread once it's known what came of that.
void load_ndi_runtime(std::function<void()> done = {});
// False when that isn't known within this time.
bool wait_for_ndi(std::chrono::milliseconds limit);

// The complete table, valid until the process ends, or why there is none.
Result<const NdiSendApi*> ndi_send_api();
Result<const NdiRecvApi*> ndi_recv_api();
Result<const NdiPtzApi*> ndi_ptz_api();

// Why nothing can be sent; none when it can, and as long as the library is being loaded.
std::optional<std::string> check_ndi_runtime();
// Where the library is from, and its version.
std::optional<std::string> get_ndi_info();

}  // namespace zuno
