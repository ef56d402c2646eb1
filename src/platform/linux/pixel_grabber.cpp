#include <sys/ipc.h>
#include <sys/shm.h>
#include <xcb/composite.h>
#include <xcb/damage.h>
#include <xcb/shm.h>
#include <xcb/xcb.h>
#include <xcb/xfixes.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <map>

#include "platform/screen_capture.h"

namespace zuno {

namespace {

struct Free {
  void operator()(void* memory) const { std::free(memory); }
};
template <class T>
using Reply = std::unique_ptr<T, Free>;

struct Disconnect {
  void operator()(xcb_connection_t* connection) const { xcb_disconnect(connection); }
};
using Connection = std::unique_ptr<xcb_connection_t, Disconnect>;

struct Display {
  Connection connection;
  xcb_screen_t* screen = nullptr;
};

Result<Display> open_display() {
  int number = 0;
  Connection connection(xcb_connect(nullptr, &number));
  if (xcb_connection_has_error(connection.get())) return fail("cannot connect to the display");
  xcb_screen_iterator_t screens = xcb_setup_roots_iterator(xcb_get_setup(connection.get()));
  for (; number > 0 && screens.rem > 1; --number) xcb_screen_next(&screens);
  return Display{std::move(connection), screens.data};
}

bool has_extension(xcb_connection_t* connection, xcb_extension_t& extension) {
  const xcb_query_extension_reply_t* found = xcb_get_extension_data(connection, &extension);
  return found && found->present;
}

// Memory that the X server writes pictures into.
class SharedPixels {
 public:
  ~SharedPixels() { release(); }

  Result<> reserve(xcb_connection_t* connection, size_t size) {
    if (size <= size_) return {};
    release();
    int id = shmget(IPC_PRIVATE, size, IPC_CREAT | 0600);
    if (id < 0) return fail("shared memory for the screen picture", system_error(errno));
    void* memory = shmat(id, nullptr, 0);
    if (memory == reinterpret_cast<void*>(-1)) {
      int reason = errno;
      shmctl(id, IPC_RMID, nullptr);
      return fail("shared memory for the screen picture", system_error(reason));
    }
    segment_ = xcb_generate_id(connection);
    Reply<xcb_generic_error_t> refused(
        xcb_request_check(connection, xcb_shm_attach_checked(connection, segment_, static_cast<uint32_t>(id), false)));
    shmctl(id, IPC_RMID, nullptr);  // it lives on while attached, and goes with the last of the two processes
    if (refused) {
      shmdt(memory);
      segment_ = 0;
      return fail("the display does not share memory with this program");
    }
    connection_ = connection;
    memory_ = static_cast<uint8_t*>(memory);
    size_ = size;
    return {};
  }

  const uint8_t* memory() const { return memory_; }
  xcb_shm_seg_t segment() const { return segment_; }

 private:
  void release() {
    if (!memory_) return;
    xcb_shm_detach(connection_, segment_);
    xcb_flush(connection_);
    shmdt(memory_);
    memory_ = nullptr;
    size_ = 0;
  }

  xcb_connection_t* connection_ = nullptr;
  uint8_t* memory_ = nullptr;
  size_t size_ = 0;
  xcb_shm_seg_t segment_ = 0;
};

class XcbGrabber final : public PixelGrabber {
 public:
  XcbGrabber(Display display, bool composite, bool damage)
      : connection_(std::move(display.connection)),
        screen_(display.screen),
        composite_(composite),
        damage_(damage),
        damage_event_(damage ? xcb_get_extension_data(connection_.get(), &xcb_damage_id)->first_event : 0) {}

  Result<PixelView> grab_screen(Rect area) override {
    int32_t left = std::max(area.x, 0), top = std::max(area.y, 0);
    int32_t right = std::min<int32_t>(area.x + area.w, screen_->width_in_pixels);
    int32_t bottom = std::min<int32_t>(area.y + area.h, screen_->height_in_pixels);
    if (left >= right || top >= bottom) return fail("the area lies outside the screen");
    return read(screen_->root, left, top, right - left, bottom - top);
  }

  Result<PixelView> grab_window(WindowId window) override {
    if (!composite_) return fail("the display cannot capture single windows");
    xcb_connection_t* c = connection_.get();
    watch(window);
    // The pixmap is a new one after every change of size, so it is asked for each time.
    xcb_pixmap_t pixmap = xcb_generate_id(c);
    xcb_void_cookie_t named = xcb_composite_name_window_pixmap_checked(c, static_cast<uint32_t>(window), pixmap);
    xcb_get_geometry_cookie_t asked = xcb_get_geometry(c, pixmap);
    Reply<xcb_generic_error_t> refused(xcb_request_check(c, named));
    xcb_generic_error_t* error = nullptr;
    Reply<xcb_get_geometry_reply_t> geometry(xcb_get_geometry_reply(c, asked, &error));
    std::free(error);
    if (refused || !geometry) return fail("the window has no picture now");
    Result<PixelView> picture = read(pixmap, 0, 0, geometry->width, geometry->height);
    xcb_free_pixmap(c, pixmap);
    return picture;
  }

  uint64_t version(WindowId window) override {
    if (!damage_) return ++clock_;
    watch(window);
    // After this answer everything that the server drew before it has been reported.
    xcb_connection_t* c = connection_.get();
    Reply<xcb_get_input_focus_reply_t>(xcb_get_input_focus_reply(c, xcb_get_input_focus(c), nullptr));
    read_events();
    auto found = watched_.find(window);
    return found == watched_.end() ? ++clock_ : found->second.version;
  }

 private:
  struct Watched {
    xcb_damage_damage_t damage = 0;
    uint64_t version = 0;
  };

  Result<PixelView> read(xcb_drawable_t drawable, int32_t x, int32_t y, int32_t width, int32_t height) {
    xcb_connection_t* c = connection_.get();
    if (xcb_connection_has_error(c)) return fail("the connection to the display was lost");
    TRY(pixels_.reserve(c, static_cast<size_t>(width) * height * 4));
    xcb_generic_error_t* error = nullptr;
    Reply<xcb_shm_get_image_reply_t> image(xcb_shm_get_image_reply(
        c,
        xcb_shm_get_image(c, drawable, static_cast<int16_t>(x), static_cast<int16_t>(y), static_cast<uint16_t>(width),
                          static_cast<uint16_t>(height), ~0u, XCB_IMAGE_FORMAT_Z_PIXMAP, pixels_.segment(), 0),
        &error));
    std::free(error);
    if (!image) return fail("the display refused the picture");
    if (image->depth < 24) return fail("the display has less than 24 bits a pixel");
    return PixelView{pixels_.memory(), static_cast<size_t>(width) * 4, width, height};
  }

  // Asks for reports of what is drawn there, and gives a window a picture of its own.
  void watch(WindowId window) {
    if (watched_.contains(window)) return;
    xcb_connection_t* c = connection_.get();
    Watched entry;
    entry.version = ++clock_;
    auto drawable = static_cast<uint32_t>(window != 0 ? window : screen_->root);
    if (window != 0) {
      uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY;
      xcb_change_window_attributes(c, drawable, XCB_CW_EVENT_MASK, &events);
      if (composite_) xcb_composite_redirect_window(c, drawable, XCB_COMPOSITE_REDIRECT_AUTOMATIC);
    }
    if (damage_) {
      entry.damage = xcb_generate_id(c);
      xcb_damage_create(c, entry.damage, drawable, XCB_DAMAGE_REPORT_LEVEL_NON_EMPTY);
    }
    watched_.emplace(window, entry);
  }

  void read_events() {
    xcb_connection_t* c = connection_.get();
    while (Reply<xcb_generic_event_t> event{xcb_poll_for_event(c)}) {
      uint8_t kind = event->response_type & 0x7f;
      if (damage_ && kind == damage_event_ + XCB_DAMAGE_NOTIFY) {
        auto* drawn = reinterpret_cast<xcb_damage_notify_event_t*>(event.get());
        xcb_damage_subtract(c, drawn->damage, XCB_NONE, XCB_NONE);  // from here on the next drawing is reported
        changed(drawn->drawable == screen_->root ? 0 : drawn->drawable);
      } else if (kind == XCB_MAP_NOTIFY) {
        changed(reinterpret_cast<xcb_map_notify_event_t*>(event.get())->window);
      } else if (kind == XCB_CONFIGURE_NOTIFY) {
        changed(reinterpret_cast<xcb_configure_notify_event_t*>(event.get())->window);
      } else if (kind == XCB_DESTROY_NOTIFY) {
        watched_.erase(reinterpret_cast<xcb_destroy_notify_event_t*>(event.get())->window);
      }
    }
  }

  void changed(WindowId window) {
    auto found = watched_.find(window);
    if (found != watched_.end()) found->second.version = ++clock_;
  }

  Connection connection_;
  xcb_screen_t* screen_;
  bool composite_, damage_;
  uint8_t damage_event_;
  SharedPixels pixels_;
  uint64_t clock_ = 0;
  std::map<WindowId, Watched> watched_;
};

bool offers_composite(xcb_connection_t* c) {
  if (!has_extension(c, xcb_composite_id)) return false;
  Reply<xcb_composite_query_version_reply_t> version(
      xcb_composite_query_version_reply(c, xcb_composite_query_version(c, 0, 4), nullptr));
  return version && (version->major_version > 0 || version->minor_version >= 2);
}

bool offers_damage(xcb_connection_t* c) {
  if (!has_extension(c, xcb_damage_id) || !has_extension(c, xcb_xfixes_id)) return false;
  Reply<xcb_xfixes_query_version_reply_t> regions(
      xcb_xfixes_query_version_reply(c, xcb_xfixes_query_version(c, 5, 0), nullptr));
  Reply<xcb_damage_query_version_reply_t> version(
      xcb_damage_query_version_reply(c, xcb_damage_query_version(c, 1, 1), nullptr));
  return regions && version;
}

}  // namespace

Result<std::unique_ptr<PixelGrabber>> open_pixel_grabber() {
  Display display = TRY(open_display());
  xcb_connection_t* c = display.connection.get();
  if (!has_extension(c, xcb_shm_id)) return fail("the display offers no shared memory");
  bool composite = offers_composite(c), damage = offers_damage(c);
  return std::make_unique<XcbGrabber>(std::move(display), composite, damage);
}

bool is_window_capture_supported() {
  static const bool supported = [] {
    auto display = open_display();
    return display && offers_composite(display->connection.get());
  }();
  return supported;
}

}  // namespace zuno
