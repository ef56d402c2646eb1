/*
 * Copies a rectangle of the screen and scales it to the wanted size. grab_screen_rect takes a
 * Grabber from the pool, cuts the rectangle to the screen, grabs, scales and gives the Grabber
 * back. The server writes into shared memory where it can, and otherwise sends the pixels over the
 * connection. The pool saves the cost of a new connection and new memory for each picture.
 */
#include <sys/ipc.h>
#include <sys/shm.h>
#include <xcb/shm.h>

#include <algorithm>
#include <cstring>
#include <mutex>

#include "platform/linux/x11_display.h"
#include "platform/picture_scaling.h"
#include "platform/window_tools.h"

namespace zuno {

using x11::Display;

namespace {
// A connection with a piece of memory that the X server writes into. Several threads grab side by side, each
// with one of its own.
class Grabber {
 public:
  static std::unique_ptr<Grabber> make() {
    auto display = Display::open();
    return display ? std::unique_ptr<Grabber>(new Grabber(std::move(display))) : nullptr;
  }
  ~Grabber() { let_go(); }

  bool is_broken() const { return display_->is_broken(); }

  // The pixels of the part of `area` that lies on the screen; valid until the next grab.
  const uint8_t* grab(Rect area) {
    // Four bytes for each pixel: 1920 x 1080 needs 8,294,400.
    size_t size = size_t{4} * static_cast<size_t>(area.w) * static_cast<size_t>(area.h);
    if (!make_room(size)) return plain_grab(area, size);
    auto answer = x11::reply(*display_, xcb_shm_get_image_reply,
                             xcb_shm_get_image(display_->connection(), display_->root(), static_cast<int16_t>(area.x),
                                               static_cast<int16_t>(area.y), static_cast<uint16_t>(area.w),
                                               static_cast<uint16_t>(area.h), ~0u, XCB_IMAGE_FORMAT_Z_PIXMAP, segment_, 0));
    return answer ? memory_ : nullptr;
  }

  // The screen's present size: monitors come and go.
  std::optional<Size> screen_size() const {
    auto geometry = x11::reply(*display_, xcb_get_geometry_reply, xcb_get_geometry(display_->connection(), display_->root()));
    // The sizes here count on four bytes a pixel, so screens of a lower depth are refused.
    if (!geometry || geometry->depth < 24) return std::nullopt;
    return Size{geometry->width, geometry->height};
  }

 private:
  explicit Grabber(std::shared_ptr<Display> display) : display_(std::move(display)) {}

  // The memory only grows: a piece made for 1920 x 1080 also serves a later 1280 x 720. After a
  // failure room_ is 0, so the next grab tries shared memory again.
  bool make_room(size_t size) {
    if (size <= room_) return true;
    let_go();
    int id = shmget(IPC_PRIVATE, size, IPC_CREAT | 0600);
    if (id < 0) return false;
    void* memory = shmat(id, nullptr, 0);
    segment_ = xcb_generate_id(display_->connection());
    xcb_generic_error_t* error = nullptr;
    if (memory != reinterpret_cast<void*>(-1)) {
      // Waits until the server has attached the memory or refused it, so the segment can be marked
      // for removal right after.
      error = xcb_request_check(display_->connection(), xcb_shm_attach_checked(display_->connection(), segment_, id, 0));
    }
    shmctl(id, IPC_RMID, nullptr);  // goes with its last user
    if (memory == reinterpret_cast<void*>(-1)) return false;
    if (error) {  // a server on another machine
      std::free(error);
      shmdt(memory);
      return false;
    }
    memory_ = static_cast<uint8_t*>(memory);
    room_ = size;
    return true;
  }

  const uint8_t* plain_grab(Rect area, size_t size) {
    // Kept in a member because the returned pointer leads into this reply.
    plain_ = x11::reply(*display_, xcb_get_image_reply,
                        xcb_get_image(display_->connection(), XCB_IMAGE_FORMAT_Z_PIXMAP, display_->root(),
                                      static_cast<int16_t>(area.x), static_cast<int16_t>(area.y),
                                      static_cast<uint16_t>(area.w), static_cast<uint16_t>(area.h), ~0u));
    // A shorter reply would make the caller read past its end.
    if (!plain_ || xcb_get_image_data_length(plain_.get()) < static_cast<int>(size)) return nullptr;
    return xcb_get_image_data(plain_.get());
  }

  void let_go() {
    // memory_ is set only when both this process and the server are attached, so null means that
    // there is nothing to undo.
    if (!memory_) return;
    xcb_shm_detach(display_->connection(), segment_);
    display_->flush();
    shmdt(memory_);
    memory_ = nullptr;
    room_ = 0;
  }

  std::shared_ptr<Display> display_;
  xcb_shm_seg_t segment_ = 0;
  uint8_t* memory_ = nullptr;
  size_t room_ = 0;
  x11::ReplyPtr<xcb_get_image_reply_t> plain_;
};

// Grabbers at rest; a thread takes one and gives it back.
struct Pool {
  std::mutex lock;
  std::vector<std::unique_ptr<Grabber>> idle;

  // Looks at one idle grabber. If its connection is broken it is dropped, and the new one is made
  // outside the lock, so other threads need not wait for the connecting.
  std::unique_ptr<Grabber> take() {
    {
      std::lock_guard held(lock);
      if (!idle.empty()) {
        auto grabber = std::move(idle.back());
        idle.pop_back();
        if (!grabber->is_broken()) return grabber;
      }
    }
    return Grabber::make();
  }
  void give_back(std::unique_ptr<Grabber> grabber) {
    std::lock_guard held(lock);
    // At most four rest here, with their connections and memory; one more is destroyed.
    if (idle.size() < 4) idle.push_back(std::move(grabber));
  }
};
Pool& pool() {
  static Pool& all = *new Pool;  // outlives every thread
  return all;
}
}  // namespace

std::optional<BgraImage> grab_screen_rect(Rect area, int32_t width, int32_t height) {
  if (area.w < 1 || area.h < 1 || width < 1 || height < 1) return std::nullopt;
  auto grabber = pool().take();
  auto screen = grabber ? grabber->screen_size() : std::nullopt;
  // Each early return destroys the grabber instead of giving it back; only one that delivered a
  // picture goes back to the pool.
  if (!screen) return std::nullopt;

  // The server refuses what reaches past the screen.
  int32_t left = std::clamp(area.x, 0, screen->w), top = std::clamp(area.y, 0, screen->h);
  int32_t right = std::clamp(area.x + area.w, 0, screen->w), bottom = std::clamp(area.y + area.h, 0, screen->h);
  // On a 1920 x 1080 screen an area of {-100, 50, 400, 300} leaves {0, 50, 300, 300}. An area
  // wholly outside gets a width or height of 0.
  Rect seen{left, top, right - left, bottom - top};
  if (seen.w < 1 || seen.h < 1) return std::nullopt;
  const uint8_t* pixels = grabber->grab(seen);
  if (!pixels) return std::nullopt;

  BgraImage image{{}, static_cast<uint32_t>(width), static_cast<uint32_t>(height)};
  if (seen == area) {
    image.bytes = scale_bgra(pixels, {area.w, area.h}, {width, height});
  } else {
    // Starts as zeros, and the parts beyond the screen stay so. The picture thus keeps the
    // proportions of the whole area.
    std::vector<uint8_t> whole(size_t{4} * static_cast<size_t>(area.w) * static_cast<size_t>(area.h));
    size_t row = size_t{4} * static_cast<size_t>(seen.w);
    for (int32_t y = 0; y < seen.h; ++y) {
      // In the example above, row 0 goes to byte 4 * (0 * 400 + 100) = 400 and row 1 to byte 2000,
      // each 1200 bytes long.
      size_t to = size_t{4} * (static_cast<size_t>(seen.y - area.y + y) * static_cast<size_t>(area.w) +
                               static_cast<size_t>(seen.x - area.x));
      std::memcpy(whole.data() + to, pixels + static_cast<size_t>(y) * row, row);
    }
    image.bytes = scale_bgra(whole.data(), {area.w, area.h}, {width, height});
  }
  // Only after the scaling: the pixels lie in the grabber's memory, which the next thread to take
  // it would overwrite.
  pool().give_back(std::move(grabber));
  return image;
}

}  // namespace zuno
