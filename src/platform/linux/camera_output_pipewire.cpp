/*
 * Offers the program's picture to other programs as a camera, through PipeWire. A connection runs
 * the library's loop on a thread of its own, and the camera puts a stream with one fixed NV12
 * format on it. Showing a picture stores it and triggers the stream, whose callback then copies
 * it, with its colours converted, into a buffer of the receiver. The loop's lock guards the stream
 * and the stored picture, while the two state flags are atomic and can be asked without it.
 */
#include <pipewire/pipewire.h>
#include <spa/param/video/format-utils.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <mutex>

#include "base/text.h"
#include "platform/camera_output.h"

namespace zuno {

namespace {

constexpr int buffers = 4;

// Browsers take what a camera sends for BT.601, whatever its format says: from BT.709, reds would turn out darker and greens
// lighter. Both pictures are NV12 in limited range.
void copy_as_bt601(const uint8_t* from, uint8_t* to, size_t width, size_t height) {
  // Strong colours can leave the range of a byte after the conversion and would wrap round to
  // quite different ones without this.
  const auto byte = [](int value) { return static_cast<uint8_t>(std::clamp(value, 0, 255)); };
  const uint8_t* colours = from + width * height;
  uint8_t* new_colours = to + width * height;
  // NV12 has one row of colour pairs for two rows of luma, so the colour pointers move one row
  // while the luma moves two. Width and height must be even, or the last block would reach beyond
  // the picture.
  for (size_t row = 0; row < height; row += 2, colours += width, new_colours += width) {
    const uint8_t* luma = from + row * width;
    uint8_t* new_luma = to + row * width;
    for (size_t x = 0; x < width; x += 2) {
      constexpr int half = 1 << 15;
      // Grey has 0 for both and passes unchanged. With cb 0 and cr 100, the luma rises by 19 and
      // the stored colours go from 128 and 228 to 117 and 226.
      const int cb = colours[x] - 128, cr = colours[x + 1] - 128;  // the factors below count in 1 / 65536
      const int brighter = (6508 * cb + 12563 * cr + half) >> 16;
      new_colours[x] = byte(128 + ((64871 * cb - 7252 * cr + half) >> 16));
      new_colours[x + 1] = byte(128 + ((64448 * cr - 4748 * cb + half) >> 16));
      // The four pixels of a block share one colour pair, so the same correction of brightness
      // holds for all of them.
      for (const size_t at : {x, x + 1, x + width, x + width + 1}) new_luma[at] = byte(luma[at] + brighter);
    }
  }
}

// Needed for calls to PipeWire from outside the loop's thread. The callbacks run on that thread
// with the lock already held.
class LoopLock {
 public:
  explicit LoopLock(pw_thread_loop* loop) : loop_(loop) { pw_thread_loop_lock(loop_); }
  ~LoopLock() { pw_thread_loop_unlock(loop_); }
  LoopLock(const LoopLock&) = delete;
  LoopLock& operator=(const LoopLock&) = delete;

 private:
  pw_thread_loop* loop_;
};

// The connection to the service, with the thread that serves it.
struct Connection {
  pw_thread_loop* loop = nullptr;
  pw_context* context = nullptr;
  pw_core* core = nullptr;

  Connection() = default;
  Connection(const Connection&) = delete;
  Connection& operator=(const Connection&) = delete;
  // The loop stops first, so that no callback runs while the rest is taken down, and goes last,
  // because the context uses it. Stopping waits for the thread, so the caller must not hold the
  // lock. What open did not get to is null and skipped.
  ~Connection() {
    if (loop) pw_thread_loop_stop(loop);
    if (core) pw_core_disconnect(core);
    if (context) pw_context_destroy(context);
    if (loop) pw_thread_loop_destroy(loop);
  }

  static Result<std::unique_ptr<Connection>> open() {
    static std::once_flag prepared;
    // The library is prepared once for the whole program, however many connections are opened.
    std::call_once(prepared, [] { pw_init(nullptr, nullptr); });
    auto made = std::make_unique<Connection>();
    made->loop = pw_thread_loop_new("zuno-camera", nullptr);
    if (!made->loop) return std::unexpected(system_error(errno));
    made->context = pw_context_new(pw_thread_loop_get_loop(made->loop), nullptr, 0);
    if (!made->context || pw_thread_loop_start(made->loop) != 0) return std::unexpected(system_error(errno));
    // Declared after the connection, so a failed return unlocks the loop before the connection's
    // destructor stops it.
    LoopLock held(made->loop);
    made->core = pw_context_connect(made->context, nullptr, 0);
    if (!made->core) return fail(tr("PipeWire is not running on this computer", "PipeWire không chạy trên máy này"));
    return made;
  }
};

class PipeWireCamera final : public CameraOutput {
 public:
  PipeWireCamera(std::unique_ptr<Connection> connection, uint32_t width, uint32_t height)
      : connection_(std::move(connection)), width_(width), height_(height) {}

  // The stream and the listener go under the lock, as callbacks with a pointer to this object
  // could run until then. The lock is released at the end of this body, before the connection is
  // destroyed.
  ~PipeWireCamera() override {
    LoopLock held(connection_->loop);
    if (stream_) pw_stream_destroy(stream_);
    if (listens_) spa_hook_remove(&core_events_);
  }

  // Holds the lock throughout, so no callback sees the camera half set up. The library keeps the
  // address of this object and of its hooks; it must not move afterwards.
  Result<> start(const std::string& name, uint32_t fps) {
    LoopLock held(connection_->loop);
    static constexpr pw_core_events core_events = {.version = PW_VERSION_CORE_EVENTS, .error = on_core_error};
    pw_core_add_listener(connection_->core, &core_events_, &core_events, this);
    // Tells the destructor that the hook is linked; removing one that was never added would follow
    // null pointers.
    listens_ = true;
    stream_ = pw_stream_new(connection_->core, name.c_str(),
                            pw_properties_new(PW_KEY_MEDIA_CLASS, "Video/Source", PW_KEY_MEDIA_ROLE, "Camera", PW_KEY_NODE_NAME,
                                              name.c_str(), PW_KEY_NODE_DESCRIPTION, name.c_str(), nullptr));
    if (!stream_) return fail("PipeWire");
    static constexpr pw_stream_events stream_events = {.version = PW_VERSION_STREAM_EVENTS,
                                                       .state_changed = on_state,
                                                       .param_changed = on_format,
                                                       .process = on_process};
    pw_stream_add_listener(stream_, &stream_hook_, &stream_events, this);

    uint8_t space[1024];
    spa_pod_builder builder = SPA_POD_BUILDER_INIT(space, sizeof(space));
    spa_video_info_raw format = {};
    format.format = SPA_VIDEO_FORMAT_NV12;
    format.size = {width_, height_};
    format.framerate = {fps, 1};
    format.color_range = SPA_VIDEO_COLOR_RANGE_16_235;
    // Matches what copy_as_bt601 writes; the two have to be changed together.
    format.color_matrix = SPA_VIDEO_COLOR_MATRIX_BT601;
    const spa_pod* offered = spa_format_video_raw_build(&builder, SPA_PARAM_EnumFormat, &format);
    // As the driver, the stream sets the pace: a picture goes out when show triggers it. The
    // mapping flag is what gives on_process a memory address to copy to.
    const int connected = pw_stream_connect(stream_, PW_DIRECTION_OUTPUT, PW_ID_ANY,
                                            static_cast<pw_stream_flags>(PW_STREAM_FLAG_DRIVER | PW_STREAM_FLAG_MAP_BUFFERS),
                                            &offered, 1);
    if (connected < 0) return std::unexpected(system_error(-connected));
    return {};
  }

  bool is_watched() const override { return watched_; }
  bool is_lost() const override { return lost_; }

  // Does nothing while nobody watches, or when the picture has fewer bytes than the agreed size,
  // since the copy would read past its end.
  void show(SharedBytes picture) override {
    if (!watched_ || picture->size() < size()) return;
    LoopLock held(connection_->loop);
    picture_ = std::move(picture);
    pw_stream_trigger_process(stream_);
  }

 private:
  // A full plane of luma and half as much for the colours: 1920 x 1080 gives 3,110,400 bytes.
  size_t size() const { return size_t{width_} * height_ * 3 / 2; }
  static PipeWireCamera& self(void* data) { return *static_cast<PipeWireCamera*>(data); }

  static void on_core_error(void* data, uint32_t id, int, int result, const char*) {
    // A broken pipe on the core itself means that the service has gone; errors of other objects do
    // not count as a loss.
    if (id == PW_ID_CORE && result == -EPIPE) self(data).lost_ = true;
  }
  static void on_state(void* data, pw_stream_state, pw_stream_state state, const char*) {
    // Only streaming counts as watched; a paused stream takes no pictures.
    self(data).watched_ = state == PW_STREAM_STATE_STREAMING;
    if (state == PW_STREAM_STATE_ERROR || state == PW_STREAM_STATE_UNCONNECTED) self(data).lost_ = true;
  }
  // The others have agreed to the one format that we offer.
  static void on_format(void* data, uint32_t id, const spa_pod* param) {
    // Without a param the format was taken back, and there are no buffers to ask for.
    if (!param || id != SPA_PARAM_Format) return;
    const PipeWireCamera& camera = self(data);
    uint8_t space[1024];
    spa_pod_builder builder = SPA_POD_BUILDER_INIT(space, sizeof(space));
    // Asks for one block that holds both planes without gaps, its rows as long as the picture is
    // wide. The copy relies on that, as it places the colours right behind the luma.
    const auto* wanted = static_cast<const spa_pod*>(spa_pod_builder_add_object(
        &builder, SPA_TYPE_OBJECT_ParamBuffers, SPA_PARAM_Buffers, SPA_PARAM_BUFFERS_buffers,
        SPA_POD_CHOICE_RANGE_Int(buffers, 2, 16), SPA_PARAM_BUFFERS_blocks, SPA_POD_Int(1), SPA_PARAM_BUFFERS_size,
        SPA_POD_Int(static_cast<int>(camera.size())), SPA_PARAM_BUFFERS_stride, SPA_POD_Int(static_cast<int>(camera.width_))));
    pw_stream_update_params(camera.stream_, &wanted, 1);
  }
  static void on_process(void* data) {
    const PipeWireCamera& camera = self(data);
    pw_buffer* buffer = pw_stream_dequeue_buffer(camera.stream_);
    if (!buffer) return;  // the others are slower than we are
    spa_data& place = buffer->buffer->datas[0];
    if (camera.picture_ && place.data && place.maxsize >= camera.size()) {
      copy_as_bt601(camera.picture_->data(), static_cast<uint8_t*>(place.data), camera.width_, camera.height_);
      *place.chunk = {.offset = 0, .size = static_cast<uint32_t>(camera.size()), .stride = static_cast<int32_t>(camera.width_)};
    }
    // The buffer goes back even when nothing was copied, or the stream would run out of them.
    pw_stream_queue_buffer(camera.stream_, buffer);
  }

  // Declared first and so destroyed last, after everything that hangs on its loop.
  const std::unique_ptr<Connection> connection_;
  const uint32_t width_, height_;
  spa_hook core_events_ = {}, stream_hook_ = {};
  bool listens_ = false;
  pw_stream* stream_ = nullptr;
  std::atomic<bool> watched_{false}, lost_{false};
  // Written by show and read by on_process, both under the loop's lock. It keeps the bytes alive
  // until the next picture replaces them.
  SharedBytes picture_;
};

}  // namespace

Result<std::unique_ptr<CameraOutput>> CameraOutput::open(const std::string& name, uint32_t width, uint32_t height, uint32_t fps) {
  auto camera = std::make_unique<PipeWireCamera>(TRY(Connection::open()), width, height);
  // When this fails, the camera is destroyed on return and takes down whatever was already set up.
  TRY(camera->start(name, fps));
  return camera;
}

// Makes a whole connection and drops it again, so the answer holds for this moment only and is too
// costly to ask for each picture.
bool offers_camera_output() { return Connection::open().has_value(); }

}  // namespace zuno
