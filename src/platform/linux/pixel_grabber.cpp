/*
 * Copies the pixels of the screen or of one window out of the X server through shared memory, and
 * tells callers by version numbers whether a picture has changed. A grab sizes the shared buffer,
 * lets the server write into it and returns a view of it, which holds until the next grab. Asking
 * for a version first sets up reports for the place, then works through the pending events, which
 * raise the numbers of what they touch. Without the damage extension each question gets a new
 * number, so everything counts as changed.
 */
#include <poll.h>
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
#include <set>
#include <vector>

#include "platform/linux/x11_display.h"
#include "platform/screen_capture.h"

namespace zuno {

namespace {

using x11::Display;

bool has_extension(const Display& display, xcb_extension_t& extension) {
  // xcb keeps this reply for the connection and owns it, so it must not be freed here.
  const xcb_query_extension_reply_t* found = xcb_get_extension_data(display.connection(), &extension);
  return found && found->present;
}

// Memory that the X server writes pictures into.
class SharedPixels {
 public:
  ~SharedPixels() { release(); }

  // Grows the buffer but does not shrink it. Growing changes both the address and the segment, so
  // neither may be kept across a call. After a failure nothing is held, and the next call tries
  // afresh.
  Result<> reserve(xcb_connection_t* connection, size_t size) {
    if (size <= size_) return {};
    release();
    int id = shmget(IPC_PRIVATE, size, IPC_CREAT | 0600);
    if (id < 0) return fail("shared memory for the screen picture", system_error(errno));
    void* memory = shmat(id, nullptr, 0);
    if (memory == reinterpret_cast<void*>(-1)) {
      // Kept now, since shmctl may overwrite errno.
      int reason = errno;
      shmctl(id, IPC_RMID, nullptr);
      return fail("shared memory for the screen picture", system_error(reason));
    }
    segment_ = xcb_generate_id(connection);
    // The check waits for the server's answer. The server must have attached before the segment is
    // marked for removal below, or it could no longer find it.
    x11::ReplyPtr<xcb_generic_error_t> refused(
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
    // Memory is set last in a successful reserve, so null means that there is nothing to give
    // back.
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
  XcbGrabber(std::shared_ptr<Display> display, bool composite, bool damage)
      : display_(std::move(display)),
        composite_(composite),
        damage_(damage),
        damage_event_(damage ? xcb_get_extension_data(display_->connection(), &xcb_damage_id)->first_event : 0) {}

  Result<PixelView> grab_screen(Rect area) override {
    // Asked for each time: another monitor or resolution changes it.
    auto screen = x11::reply(*display_, xcb_get_geometry_reply, xcb_get_geometry(display_->connection(), display_->root()));
    if (!screen) return fail("the connection to the display was lost");
    // Clipped to the screen, since the server refuses a picture that reaches beyond it. An area at
    // x -100 with width 500 becomes 0 to 400, so the view can be smaller than what was asked for.
    int32_t left = std::max(area.x, 0), top = std::max(area.y, 0);
    int32_t right = std::min<int32_t>(area.x + area.w, screen->width);
    int32_t bottom = std::min<int32_t>(area.y + area.h, screen->height);
    if (left >= right || top >= bottom) return fail("the area lies outside the screen");
    return read(display_->root(), left, top, right - left, bottom - top);
  }

  Result<PixelView> grab_window(WindowId window) override {
    if (!composite_) return fail("the display cannot capture single windows");
    xcb_connection_t* c = display_->connection();
    // This has to come first: the server can name the pixmap of a redirected window only, and
    // watch does the redirecting.
    watch(window);
    // The pixmap is a new one after every change of size, so it is asked for each time.
    xcb_pixmap_t pixmap = xcb_generate_id(c);
    xcb_void_cookie_t named = xcb_composite_name_window_pixmap_checked(c, static_cast<uint32_t>(window), pixmap);
    // Sent before the first answer is awaited, so both questions cost one round trip.
    xcb_get_geometry_cookie_t asked = xcb_get_geometry(c, pixmap);
    x11::ReplyPtr<xcb_generic_error_t> refused(xcb_request_check(c, named));
    auto geometry = x11::reply(*display_, xcb_get_geometry_reply, asked);
    if (refused || !geometry) return fail("the window has no picture now");
    Result<PixelView> picture = read(pixmap, 0, 0, geometry->width, geometry->height);
    // The picture is a view of the shared memory, not of the pixmap, so the pixmap can go before
    // the return.
    xcb_free_pixmap(c, pixmap);
    return picture;
  }

  uint64_t version(WindowId window) override {
    if (!damage_) return ++clock_;
    watch(window);
    catch_up();
    auto found = watched_.find(window);
    // The entry is gone if the events just read told of the window's end; a new number then makes
    // the caller look again.
    return found == watched_.end() ? ++clock_ : found->second.version;
  }

  uint64_t version(Rect area) override {
    if (!damage_) return ++clock_;
    watch(root);
    catch_up();
    // The events have already raised the numbers of areas that were drawn on, so a number found
    // here is up to date.
    for (const auto& [known, version] : areas_) {
      if (known == area) return version;
    }
    if (areas_.size() >= most_areas) areas_.clear();  // outputs that moved; the others are merely read once more
    return areas_.emplace_back(area, ++clock_).second;
  }

  void wait_for_drawing(std::chrono::steady_clock::time_point until) override {
    // A damage subtraction still waiting in the buffer would keep the server from reporting new
    // drawing there.
    xcb_flush(display_->connection());
    auto left = std::chrono::duration_cast<std::chrono::microseconds>(until - std::chrono::steady_clock::now()).count();
    if (left <= 0) return;
    pollfd connection{xcb_get_file_descriptor(display_->connection()), POLLIN, 0};
    // Whole seconds and the rest in nanoseconds: 2,500,000 microseconds become 2 s and 500,000,000
    // ns.
    timespec time{left / 1'000'000, left % 1'000'000 * 1000};
    ppoll(&connection, 1, &time, nullptr);
  }

 private:
  // No X11 window has the id 0, so it can stand for the screen among the watched windows.
  static constexpr WindowId root = 0;
  static constexpr size_t most_areas = 16;

  struct Watched {
    xcb_damage_damage_t damage = 0;
    uint64_t version = 0;
  };

  Result<PixelView> read(xcb_drawable_t drawable, int32_t x, int32_t y, int32_t width, int32_t height) {
    xcb_connection_t* c = display_->connection();
    if (display_->is_broken()) return fail("the connection to the display was lost");
    // Four bytes a pixel: 1920 x 1080 needs 8,294,400 bytes.
    TRY(pixels_.reserve(c, static_cast<size_t>(width) * height * 4));
    auto image = x11::reply(
        *display_, xcb_shm_get_image_reply,
        xcb_shm_get_image(c, drawable, static_cast<int16_t>(x), static_cast<int16_t>(y), static_cast<uint16_t>(width),
                          static_cast<uint16_t>(height), ~0u, XCB_IMAGE_FORMAT_Z_PIXMAP, pixels_.segment(), 0));
    if (!image) return fail("the display refused the picture");
    if (image->depth < 24) return fail("the display has less than 24 bits a pixel");
    // At depth 24 the fourth byte is padding; at depth 32 it belongs to the pixel.
    return PixelView{pixels_.memory(), static_cast<size_t>(width) * 4, width, height, image->depth == 32};
  }

  // Asks for reports of what is drawn there, and gives a window a picture of its own.
  void watch(WindowId window) {
    // Redirection and damage are set up once for a place; a second call leaves its version alone.
    if (watched_.contains(window)) return;
    xcb_connection_t* c = display_->connection();
    Watched entry;
    entry.version = ++clock_;
    auto drawable = static_cast<uint32_t>(window != root ? window : display_->root());
    if (window != root) {
      // Brings the map, unmap, configure and destroy events that read_events looks for.
      uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY;
      xcb_change_window_attributes(c, drawable, XCB_CW_EVENT_MASK, &events);
      // Automatic: the window gets its own pixmap, while the server goes on showing it on the
      // screen.
      if (composite_) xcb_composite_redirect_window(c, drawable, XCB_COMPOSITE_REDIRECT_AUTOMATIC);
    }
    if (damage_) {
      entry.damage = xcb_generate_id(c);
      // Each place is reported once, until it is taken off the damage again.
      xcb_damage_create(c, entry.damage, drawable, XCB_DAMAGE_REPORT_LEVEL_DELTA_RECTANGLES);
    }
    watched_.emplace(window, entry);
  }

  // Afterwards everything that the server has drawn until now has been reported, and what it draws from now on will be:
  // the picture may be taken over another connection.
  void catch_up() {
    display_->finish();
    // The second round makes sure that the server has handled the subtractions before a picture is
    // taken. Otherwise something drawn in between could go unreported.
    if (read_events()) display_->finish();
  }

  // Whether places were taken off the damage.
  bool read_events() {
    xcb_connection_t* c = display_->connection();
    std::set<xcb_damage_damage_t> seen;
    while (x11::ReplyPtr<xcb_generic_event_t> event{xcb_poll_for_event(c)}) {
      // The top bit marks events sent by another client and is not part of the kind.
      uint8_t kind = event->response_type & 0x7f;
      if (damage_ && kind == damage_event_ + XCB_DAMAGE_NOTIFY) {
        auto* drawn = reinterpret_cast<xcb_damage_notify_event_t*>(event.get());
        // One damage may report many rectangles but needs a single subtraction, hence the set.
        seen.insert(drawn->damage);
        if (drawn->drawable == display_->root()) {
          changed_on_screen({drawn->area.x, drawn->area.y, drawn->area.width, drawn->area.height});
        } else {
          changed(drawn->drawable);
        }
      } else if (kind == XCB_MAP_NOTIFY) {
        changed(reinterpret_cast<xcb_map_notify_event_t*>(event.get())->window);
      } else if (kind == XCB_UNMAP_NOTIFY) {
        changed(reinterpret_cast<xcb_unmap_notify_event_t*>(event.get())->window);
      } else if (kind == XCB_CONFIGURE_NOTIFY) {
        changed(reinterpret_cast<xcb_configure_notify_event_t*>(event.get())->window);
      } else if (kind == XCB_DESTROY_NOTIFY) {
        // Should the server give the same id to a later window, watch sets that one up from the
        // start.
        watched_.erase(reinterpret_cast<xcb_destroy_notify_event_t*>(event.get())->window);
      }
    }
    // Without regions the whole damage is cleared, and the next drawing is reported again.
    for (xcb_damage_damage_t damage : seen) xcb_damage_subtract(c, damage, XCB_NONE, XCB_NONE);
    return !seen.empty();
  }

  void changed_on_screen(Rect drawn) {
    for (auto& [area, version] : areas_) {
      // Other areas keep their number, so drawing on one monitor does not cause another to be read
      // again.
      if (area.overlaps(drawn)) version = ++clock_;
    }
  }

  void changed(WindowId window) {
    auto found = watched_.find(window);
    if (found != watched_.end()) found->second.version = ++clock_;
  }

  // Declared before the pixels, so it is destroyed after them: giving up the shared memory still
  // needs the connection.
  std::shared_ptr<Display> display_;
  bool composite_, damage_;
  uint8_t damage_event_;
  SharedPixels pixels_;
  // One counter serves windows and areas alike and only goes up, so no number is given to two
  // states.
  uint64_t clock_ = 0;
  std::map<WindowId, Watched> watched_;  // the screen under `root`
  std::vector<std::pair<Rect, uint64_t>> areas_;
};

bool offers_composite(const Display& display) {
  if (!has_extension(display, xcb_composite_id)) return false;
  auto version = x11::reply(display, xcb_composite_query_version_reply,
                            xcb_composite_query_version(display.connection(), 0, 4));
  // Naming a window's pixmap came with version 0.2 of the extension.
  return version && (version->major_version > 0 || version->minor_version >= 2);
}

bool offers_damage(const Display& display) {
  if (!has_extension(display, xcb_damage_id) || !has_extension(display, xcb_xfixes_id)) return false;
  xcb_connection_t* c = display.connection();
  // The answers are not compared, but the questions must be asked: a client has to announce its
  // version before it uses these extensions.
  return x11::reply(display, xcb_xfixes_query_version_reply, xcb_xfixes_query_version(c, 5, 0)) &&
         x11::reply(display, xcb_damage_query_version_reply, xcb_damage_query_version(c, 1, 1));
}

}  // namespace

Result<std::unique_ptr<PixelGrabber>> open_pixel_grabber() {
  std::shared_ptr<Display> display = Display::open();
  if (!display) return fail("cannot connect to the display");
  // Shared memory is required. The other two extensions are optional: without composite only the
  // screen can be grabbed, without damage changes go unnoticed.
  if (!has_extension(*display, xcb_shm_id)) return fail("the display offers no shared memory");
  bool composite = offers_composite(*display), damage = offers_damage(*display);
  return std::make_unique<XcbGrabber>(std::move(display), composite, damage);
}

bool is_window_capture_supported() {
  std::shared_ptr<Display> display = x11::shared_display();
  return display && offers_composite(*display);
}

}  // namespace zuno
