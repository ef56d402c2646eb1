#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <variant>
#include <vector>

#include "base/channel.h"
#include "base/guarded.h"
#include "cast/video_settings.h"
#include "containers/pipeline_message.h"

namespace zuno {

class CastRun;  // cast_run.h

// What a pipeline is for. Who shows, counts or waits for pipelines goes by this, never by their names.
enum class PipelineKind {
  Recording,
  Stream,        // to a destination of the operator's STREAM button
  ScreenStream,  // a screen's own stream, which may run all day
  Ndi,           // Program as a source in the network, switched on and off by the operator
  NdiSend,       // the same for a single screen or input; may run all day
  ScreenSend,    // a screen sent by OMT or to a card; likewise
  Replay,        // the last seconds of Program, kept in memory; may run all day
  LiveInput,     // pictures of the program's own that come back as an input
  Camera,        // what other programs on this computer see as a camera; may run all day
};
std::string_view pipeline_kind_name(PipelineKind kind);

enum class PipelineState { Connecting, Live, Reconnecting, Stopped, Error };
std::string_view pipeline_state_name(PipelineState state);

// What the operator sees of a pipeline. Its thread writes most of it, the encoder threads `dropped` and
// `encoder_problem`.
struct PipelineStatus {
  PipelineKind kind = PipelineKind::Recording;
  std::string name;
  std::string source;  // whose pictures it takes; empty for sound alone
  PipelineState state = PipelineState::Live;
  std::optional<std::string> error;            // why it ended, or what goes wrong while it runs
  std::optional<std::string> encoder_problem;  // why no packets come at present
  std::optional<std::string> path;             // the file being written
  double secs = 0;
  uint64_t bytes = 0;
  uint64_t dropped = 0;  // packets that found the queue full
  uint32_t kbps = 0;
  uint32_t connections = 0;
  std::optional<int64_t> end;      // it was stopped then: what is later is no longer for it
  bool pictures_complete = false;  // none from before that is still in an encoder
  bool resting = false;            // nobody looks: no uncompressed pictures are made for it

  bool ended() const { return state == PipelineState::Stopped || state == PipelineState::Error; }
};
using SharedStatus = std::shared_ptr<Guarded<PipelineStatus>>;

// Uncompressed pictures and sound for those who send them on as they are.
struct RawPicture {
  SharedBytes nv12;
  int64_t time = 0;
};
struct RawSound {
  std::vector<int16_t> samples;  // interleaved stereo, 48 kHz
  int64_t time = 0;
};
using RawFrameMessage = std::variant<RawPicture, RawSound>;

inline constexpr size_t recording_queue = 600;
inline constexpr size_t stream_queue = 900;
inline constexpr size_t live_queue = 300;
inline constexpr size_t raw_frame_queue = 8;

// One running output: a recording, a stream, a send. Which members are filled says what it gets. Made by
// start_pipeline (start_pipeline.h).
struct PipelineEntry {
  Sender<PipelineMessage> packets;
  Sender<RawFrameMessage> raw_frames;
  std::optional<VideoEncodeSettings> encode;
  std::optional<PictureRequest> raw_request;
  bool multitrack = false, before_master = false;
  // Its encoder's next picture becomes a key picture.
  std::shared_ptr<std::atomic<bool>> key_wanted = std::make_shared<std::atomic<bool>>(false);

  std::shared_ptr<std::atomic<bool>> stop = std::make_shared<std::atomic<bool>>(false);
  SharedStatus status = std::make_shared<Guarded<PipelineStatus>>();
  std::thread thread;
  Receiver<int> ended;                                  // closed once the thread has ended
  std::optional<std::chrono::milliseconds> end_limit;  // how long a stop waits for that; none = until it has
  std::shared_ptr<CastRun> engine;  // keeps the engine running as long as this entry lives
  std::shared_ptr<void> source;       // and its capture source
};

}  // namespace zuno
