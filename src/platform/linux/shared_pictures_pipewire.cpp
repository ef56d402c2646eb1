/*
 * Receives the pictures of one PipeWire node and lets readers look at them where they were
 * written. start() sets up loop, context and stream; from then on callbacks on the loop's thread
 * note the size, map each buffer as it is added and make each good picture the newest. Readers get
 * it from newest() as a pointer that counts as a holder, and a buffer goes back to PipeWire when
 * its last holder lets go. The loop's lock, held while callbacks run, guards the holders and the
 * newest picture; version and state are atomic and need no lock.
 */
#include <pipewire/pipewire.h>
#include <spa/param/video/format-utils.h>
#include <sys/mman.h>

#include <atomic>
#include <mutex>
#include <utility>

#include "platform/linux/shared_pictures.h"

namespace zuno {

namespace {

constexpr uint32_t most_per_second = 60;

// Mapped by ourselves: the desktop takes its memory back when the monitor changes its size, also while somebody reads it.
using Memory = std::shared_ptr<const uint8_t>;
Memory map_memory(const spa_data& data) {
  // Mapped from the file's start, because mmap takes only offsets on a page boundary; show() adds
  // mapoffset again. With mapoffset 4096 and maxsize 8294400 this maps 8298496 bytes.
  const size_t size = data.mapoffset + data.maxsize;
  void* start = mmap(nullptr, size, PROT_READ, MAP_SHARED, static_cast<int>(data.fd), 0);
  if (start == MAP_FAILED) return nullptr;
  return {static_cast<const uint8_t*>(start), [start, size](const uint8_t*) { munmap(start, size); }};
}

// A picture's place in memory. Under the loop's lock.
struct Slot {
  // Null if mapping failed; on_process gives such buffers straight back.
  Memory memory;
  pw_buffer* buffer = nullptr;  // null once the desktop has taken it back
  int holders = 0;              // it is written anew when there are none
};
using SlotPtr = std::shared_ptr<Slot>;
// user_data owns a SlotPtr on the heap from on_add_buffer until on_remove_buffer, and may be read
// only in between.
SlotPtr& slot_of(pw_buffer* buffer) { return *static_cast<SlotPtr*>(buffer->user_data); }

void prepare() {
  static std::once_flag prepared;
  // pw_init has to come before other PipeWire calls, and both start() and can_come() may be the
  // first to need it.
  std::call_once(prepared, [] { pw_init(nullptr, nullptr); });
}

class PipeWirePictures final : public SharedPictures, public std::enable_shared_from_this<PipeWirePictures> {
 public:
  ~PipeWirePictures() override {
    // Stopping the loop first ends the callbacks, so the rest can go without the lock. The loop
    // itself goes last, as stream and context still use it. Each may be null when start() failed
    // halfway.
    if (loop_) pw_thread_loop_stop(loop_);
    if (stream_) pw_stream_destroy(stream_);
    if (context_) pw_context_destroy(context_);  // with the connection
    if (loop_) pw_thread_loop_destroy(loop_);
  }

  Result<> start(int connection, uint32_t node) {
    prepare();
    loop_ = pw_thread_loop_new("zuno-monitor", nullptr);
    context_ = loop_ ? pw_context_new(pw_thread_loop_get_loop(loop_), nullptr, 0) : nullptr;
    pw_core* core = context_ ? pw_context_connect_fd(context_, connection, nullptr, 0) : nullptr;
    if (!core) return fail("PipeWire does not answer");
    stream_ = pw_stream_new(core, "Zuno", pw_properties_new(PW_KEY_MEDIA_TYPE, "Video", PW_KEY_MEDIA_CATEGORY, "Capture",
                                                             PW_KEY_MEDIA_ROLE, "Screen", nullptr));
    if (!stream_) return fail("PipeWire gives no pictures");
    static constexpr pw_stream_events events = {.version = PW_VERSION_STREAM_EVENTS, .state_changed = on_state,
                                                .param_changed = on_format, .add_buffer = on_add_buffer,
                                                .remove_buffer = on_remove_buffer, .process = on_process};
    // Listening before connecting, so that no event is missed.
    pw_stream_add_listener(stream_, &hook_, &events, this);

    uint8_t space[1024];
    spa_pod_builder builder = SPA_POD_BUILDER_INIT(space, sizeof(space));
    const spa_rectangle usual{1920, 1080}, smallest{1, 1}, largest{16384, 16384};
    // A rate of 0/1 means a variable one: pictures come as they are drawn, with the maximum below
    // as their limit.
    const spa_fraction as_drawn{0, 1}, least{1, 1}, most{most_per_second, 1};
    // The offer: raw video in four bytes per pixel, any size up to the largest. BGRx stands twice
    // because the first entry of a choice is its default and the alternatives follow.
    const auto* format = static_cast<const spa_pod*>(spa_pod_builder_add_object(
        &builder, SPA_TYPE_OBJECT_Format, SPA_PARAM_EnumFormat, SPA_FORMAT_mediaType, SPA_POD_Id(SPA_MEDIA_TYPE_video),
        SPA_FORMAT_mediaSubtype, SPA_POD_Id(SPA_MEDIA_SUBTYPE_raw), SPA_FORMAT_VIDEO_format,
        SPA_POD_CHOICE_ENUM_Id(3, SPA_VIDEO_FORMAT_BGRx, SPA_VIDEO_FORMAT_BGRx, SPA_VIDEO_FORMAT_BGRA), SPA_FORMAT_VIDEO_size,
        SPA_POD_CHOICE_RANGE_Rectangle(&usual, &smallest, &largest), SPA_FORMAT_VIDEO_framerate, SPA_POD_Fraction(&as_drawn),
        SPA_FORMAT_VIDEO_maxFramerate, SPA_POD_CHOICE_RANGE_Fraction(&most, &least, &most)));
    // Without PW_STREAM_FLAG_RT_PROCESS on_process runs on the loop's thread, under its lock, and
    // not on the realtime one. DONT_RECONNECT keeps the stream from moving to another node when
    // this one goes.
    constexpr auto flags = static_cast<pw_stream_flags>(PW_STREAM_FLAG_AUTOCONNECT | PW_STREAM_FLAG_DONT_RECONNECT);
    const int connected = pw_stream_connect(stream_, PW_DIRECTION_INPUT, node, flags, &format, 1);
    // The loop starts last: until then no callback can run, so the set-up above takes no lock.
    if (connected < 0 || pw_thread_loop_start(loop_) < 0) return fail("PipeWire gives no pictures");
    return {};
  }

  uint64_t version() const override { return version_; }
  State state() const override { return state_; }

  std::shared_ptr<const PixelView> newest() override {
    pw_thread_loop_lock(loop_);
    const SlotPtr slot = newest_;
    // Counted under the same lock that reads newest_, else the buffer could be given back and
    // written anew before the reader has it.
    if (slot) ++slot->holders;
    const PixelView view = view_;
    pw_thread_loop_unlock(loop_);
    if (!slot) return nullptr;
    // The pointer holds this object too, so loop and stream still exist when the last reader lets
    // go, even if the owner has long dropped it.
    return {new PixelView(view), [slot, self = shared_from_this()](const PixelView* picture) {
              delete picture;
              pw_thread_loop_lock(self->loop_);
              self->let_go(*slot);
              pw_thread_loop_unlock(self->loop_);
            }};
  }

 private:
  static PipeWirePictures& self(void* data) { return *static_cast<PipeWirePictures*>(data); }

  void let_go(Slot& slot) {
    // Needs the loop's lock. A buffer that was taken back is not queued; its memory goes with the
    // last SlotPtr.
    if (--slot.holders == 0 && slot.buffer) pw_stream_queue_buffer(stream_, slot.buffer);
  }

  void show(pw_buffer* buffer) {
    // Being the newest counts as one holder. With two readers the count is 3; the next picture
    // makes it 2, and the buffer returns when both are done.
    if (newest_) let_go(*newest_);
    newest_ = slot_of(buffer);
    ++newest_->holders;
    const spa_data& data = buffer->buffer->datas[0];
    const size_t pitch = static_cast<size_t>(data.chunk->stride);
    // A window's picture lies in one of its monitor's size.
    spa_region area{{0, 0}, size_};
    const auto* crop = static_cast<const spa_meta_region*>(
        spa_buffer_find_meta_data(buffer->buffer, SPA_META_VideoCrop, sizeof(spa_meta_region)));
    if (crop && spa_meta_region_is_valid(crop)) area = crop->region;
    // Rows are `pitch` bytes apart, which can be more than the width needs. A crop at x 100, y 50
    // with a pitch of 7680 and no other offsets starts at 50 * 7680 + 4 * 100 = 384400.
    const size_t offset = data.mapoffset + data.chunk->offset + static_cast<size_t>(area.position.y) * pitch +
                          size_t{4} * static_cast<size_t>(area.position.x);
    view_ = {newest_->memory.get() + offset, pitch, static_cast<int32_t>(area.size.width), static_cast<int32_t>(area.size.height)};
    // Raised after the view is set: whoever sees the new number gets this picture or a later one
    // from newest().
    ++version_;
  }

  static void on_state(void* data, pw_stream_state before, pw_stream_state now, const char* fault) {
    // Counts only an error or a fall back to unconnected from a higher state. Error lies below
    // unconnected, so a step from error to unconnected changes nothing and `Broken` is kept.
    if (now != PW_STREAM_STATE_ERROR && (now != PW_STREAM_STATE_UNCONNECTED || before <= now)) return;
    self(data).state_ = fault ? State::Broken : State::Ended;
  }
  static void on_format(void* data, uint32_t id, const spa_pod* format) {
    spa_video_info_raw info = {};
    // A null format means that it was cleared; other parameters come through here as well.
    if (!format || id != SPA_PARAM_Format || spa_format_video_raw_parse(format, &info) < 0) return;
    self(data).size_ = info.size;
    uint8_t space[512];
    spa_pod_builder builder = SPA_POD_BUILDER_INIT(space, sizeof(space));
    // Asks for 8 buffers, 4 to 16 being accepted, as the newest and those still read are all kept
    // from the desktop. Only MemFd, since map_memory needs a descriptor to map, and the crop that
    // show() looks for.
    const spa_pod* wanted[] = {
        static_cast<const spa_pod*>(spa_pod_builder_add_object(
            &builder, SPA_TYPE_OBJECT_ParamBuffers, SPA_PARAM_Buffers, SPA_PARAM_BUFFERS_buffers,
            SPA_POD_CHOICE_RANGE_Int(8, 4, 16), SPA_PARAM_BUFFERS_dataType, SPA_POD_CHOICE_FLAGS_Int(1 << SPA_DATA_MemFd))),
        static_cast<const spa_pod*>(spa_pod_builder_add_object(
            &builder, SPA_TYPE_OBJECT_ParamMeta, SPA_PARAM_Meta, SPA_PARAM_META_type, SPA_POD_Id(SPA_META_VideoCrop),
            SPA_PARAM_META_size, SPA_POD_Int(sizeof(spa_meta_region))))};
    pw_stream_update_params(self(data).stream_, wanted, 2);
  }
  static void on_add_buffer(void*, pw_buffer* buffer) {
    buffer->user_data = new SlotPtr(std::make_shared<Slot>(Slot{map_memory(buffer->buffer->datas[0]), buffer}));
  }
  static void on_remove_buffer(void*, pw_buffer* buffer) {
    slot_of(buffer)->buffer = nullptr;  // whoever holds its picture keeps the memory
    // Frees only this handle: newest_ or a reader may still hold the Slot.
    delete static_cast<SlotPtr*>(buffer->user_data);
  }
  static void on_process(void* data) {
    PipeWirePictures& pictures = self(data);
    // Empties the queue, so the last good picture ends as the newest. Those before it go back at
    // once unless a reader took them.
    while (pw_buffer* buffer = pw_stream_dequeue_buffer(pictures.stream_)) {
      const spa_chunk& chunk = *buffer->buffer->datas[0].chunk;
      const bool is_picture = chunk.size > 0 && !(chunk.flags & SPA_CHUNK_FLAG_CORRUPTED) && slot_of(buffer)->memory;
      if (is_picture) {
        pictures.show(buffer);
      } else {
        pw_stream_queue_buffer(pictures.stream_, buffer);
      }
    }
  }

  pw_thread_loop* loop_ = nullptr;
  pw_context* context_ = nullptr;
  pw_stream* stream_ = nullptr;
  spa_hook hook_ = {};
  std::atomic<uint64_t> version_{0};
  std::atomic<State> state_{State::Alive};
  // Under the loop's lock.
  SlotPtr newest_;
  // Points into newest_'s memory and means nothing while newest_ is null.
  PixelView view_;
  // Set by on_format; the whole picture's area when no valid crop comes with it.
  spa_rectangle size_ = {};
};

}  // namespace

bool SharedPictures::can_come() {
  prepare();
  pw_loop* loop = pw_loop_new(nullptr);
  pw_context* context = loop ? pw_context_new(loop, nullptr, 0) : nullptr;
  // The loop never runs: that a connection can be opened is answer enough. The context closes it
  // again and must go before its loop.
  const bool runs = context && pw_context_connect(context, nullptr, 0);
  if (context) pw_context_destroy(context);
  if (loop) pw_loop_destroy(loop);
  return runs;
}

Result<std::shared_ptr<SharedPictures>> SharedPictures::open(int connection, uint32_t node) {
  auto pictures = std::make_shared<PipeWirePictures>();
  // On failure the destructor clears away whatever start() had already made.
  TRY(pictures->start(connection, node));
  return pictures;
}

}  // namespace zuno
