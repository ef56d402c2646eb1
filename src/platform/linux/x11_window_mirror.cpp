#include <xcb/composite.h>
#include <xcb/damage.h>
#include <xcb/render.h>
#include <xcb/xfixes.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <mutex>
#include <set>
#include <thread>
#include <vector>

#include "base/thread.h"
#include "platform/linux/x11_display.h"
#include "platform/window_mirror.h"

namespace zuno {

namespace {

using x11::Display;

struct Format {
  xcb_render_pictformat_t id = 0;
  uint8_t depth = 0;
};

Format find_format(const Display& display, xcb_visualid_t visual) {
  auto formats = x11::reply(display, xcb_render_query_pict_formats_reply, xcb_render_query_pict_formats(display.connection()));
  if (!formats) return {};
  for (auto screen = xcb_render_query_pict_formats_screens_iterator(formats.get()); screen.rem; xcb_render_pictscreen_next(&screen)) {
    for (auto depth = xcb_render_pictscreen_depths_iterator(screen.data); depth.rem; xcb_render_pictdepth_next(&depth)) {
      const xcb_render_pictvisual_t* first = xcb_render_pictdepth_visuals(depth.data);
      const xcb_render_pictvisual_t* end = first + xcb_render_pictdepth_visuals_length(depth.data);
      const auto* found = std::ranges::find(first, end, visual, &xcb_render_pictvisual_t::visual);
      if (found != end) return {found->format, depth.data->depth};
    }
  }
  return {};
}

xcb_render_fixed_t fixed(double value) { return static_cast<xcb_render_fixed_t>(std::lround(value * 65536)); }

// A picture in the server's memory.
class Surface {
 public:
  Surface(const Display& display, Format format, Size size) : display_(display), size_(size) {
    xcb_connection_t* c = display.connection();
    pixmap_ = xcb_generate_id(c);
    picture_ = xcb_generate_id(c);
    xcb_create_pixmap(c, format.depth, pixmap_, display.root(), static_cast<uint16_t>(size.w), static_cast<uint16_t>(size.h));
    xcb_render_create_picture(c, picture_, pixmap_, format.id, 0, nullptr);
  }
  ~Surface() {
    xcb_render_free_picture(display_.connection(), picture_);
    xcb_free_pixmap(display_.connection(), pixmap_);
  }
  Surface(const Surface&) = delete;
  Surface& operator=(const Surface&) = delete;

  Size size() const { return size_; }
  xcb_pixmap_t pixmap() const { return pixmap_; }
  xcb_render_picture_t picture() const { return picture_; }

 private:
  const Display& display_;
  Size size_;
  xcb_pixmap_t pixmap_;
  xcb_render_picture_t picture_;
};

// Whoever draws from the picture finds `part` of it in the size `drawn`.
void scale_picture(const Display& display, xcb_render_picture_t picture, Rect part, Size drawn) {
  xcb_connection_t* c = display.connection();
  const uint32_t repeat = XCB_RENDER_REPEAT_PAD;  // else the edges mix with what is outside
  xcb_render_change_picture(c, picture, XCB_RENDER_CP_REPEAT, &repeat);
  const xcb_render_transform_t transform{fixed(double(part.w) / drawn.w), 0, fixed(part.x),
                                         0, fixed(double(part.h) / drawn.h), fixed(part.y),
                                         0, 0, fixed(1)};
  xcb_render_set_picture_transform(c, picture, transform);
  constexpr std::string_view filter = "bilinear";
  xcb_render_set_picture_filter(c, picture, filter.size(), filter.data(), 0, nullptr);
}

// One window of the picture, kept in the mirror's size.
class Layer {
 public:
  Layer(const Display& display, xcb_window_t window, Format format, Rect part, Size size) : display_(display) {
    xcb_connection_t* c = display.connection();
    source_ = xcb_generate_id(c);
    const uint32_t with_children = XCB_SUBWINDOW_MODE_INCLUDE_INFERIORS;
    xcb_render_create_picture(c, source_, window, format.id, XCB_RENDER_CP_SUBWINDOW_MODE, &with_children);
    damage_ = xcb_generate_id(c);
    xcb_damage_create(c, damage_, window, XCB_DAMAGE_REPORT_LEVEL_NON_EMPTY);
    // The filter looks at four pixels: what is more than halved at once loses its small text.
    xcb_render_picture_t from = source_;
    while (part.w > 2 * size.w && part.h > 2 * size.h) {
      const Size half{part.w / 2, part.h / 2};
      scale_picture(display, from, part, half);
      from = steps_.emplace_back(std::make_unique<Surface>(display, format, half))->picture();
      part = {0, 0, half.w, half.h};
    }
    scale_picture(display, from, part, size);
    steps_.push_back(std::make_unique<Surface>(display, format, size));
  }
  ~Layer() {
    xcb_damage_destroy(display_.connection(), damage_);
    xcb_render_free_picture(display_.connection(), source_);
  }
  Layer(const Layer&) = delete;
  Layer& operator=(const Layer&) = delete;

  xcb_damage_damage_t damage() const { return damage_; }
  xcb_render_picture_t picture() const { return steps_.back()->picture(); }

  void draw() const {
    xcb_damage_subtract(display_.connection(), damage_, XCB_NONE, XCB_NONE);  // first: what follows is told anew
    xcb_render_picture_t from = source_;
    for (const auto& step : steps_) {
      const auto w = static_cast<uint16_t>(step->size().w), h = static_cast<uint16_t>(step->size().h);
      xcb_render_composite(display_.connection(), XCB_RENDER_PICT_OP_SRC, from, XCB_NONE, step->picture(), 0, 0, 0, 0, 0, 0, w, h);
      from = step->picture();
    }
  }

 private:
  const Display& display_;
  xcb_render_picture_t source_;
  xcb_damage_damage_t damage_;
  std::vector<std::unique_ptr<Surface>> steps_;
};

class X11WindowMirror final : public WindowMirror {
 public:
  X11WindowMirror(std::shared_ptr<Display> display, const std::string& title)
      : display_(std::move(display)), format_(find_format(*display_, display_->screen().root_visual)) {
    xcb_connection_t* c = display_->connection();
    damage_event_ = xcb_get_extension_data(c, &xcb_damage_id)->first_event;
    window_ = xcb_generate_id(c);
    const uint32_t values[] = {1, XCB_EVENT_MASK_EXPOSURE};
    xcb_create_window(c, XCB_COPY_FROM_PARENT, window_, display_->root(), -32000, -32000, 640, 360, 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, XCB_CW_OVERRIDE_REDIRECT | XCB_CW_EVENT_MASK, values);
    xcb_change_property(c, XCB_PROP_MODE_REPLACE, window_, display_->atoms().net_wm_name, display_->atoms().utf8_string, 8,
                        static_cast<uint32_t>(title.size()), title.data());
    const xcb_xfixes_region_t nowhere = xcb_generate_id(c);
    xcb_xfixes_create_region(c, nowhere, 0, nullptr);
    xcb_xfixes_set_window_shape_region(c, window_, input_shape, 0, 0, nowhere);
    xcb_xfixes_destroy_region(c, nowhere);
    display_->finish();
  }
  ~X11WindowMirror() override {
    if (!follower_.joinable()) return;
    ending_ = true;
    wake();
    follower_.join();
    std::lock_guard held(lock_);
    layers_.clear();
    together_.reset();
  }

  bool start() {
    auto thread = start_thread("zuno-pgm-monitor", [this] { follow(); });
    if (thread) follower_ = std::move(*thread);
    return thread.has_value();
  }

  WindowId window() const override { return window_; }

  bool show(const WindowPicture& picture, Size size) override {
    std::lock_guard held(lock_);
    if (picture == shown_ && together_ && together_->size() == size) return true;
    clear();
    if (size.w < 1 || size.h < 1) return false;
    auto geometry = x11::reply(*display_, xcb_get_geometry_reply,
                               xcb_get_geometry(display_->connection(), static_cast<xcb_window_t>(picture.window)));
    if (!geometry) return false;
    const Rect part = picture.part.value_or(Rect{0, 0, geometry->width, geometry->height});
    if (part.w < 1 || part.h < 1) return false;
    const double scale = std::min(double(size.w) / part.w, double(size.h) / part.h);
    const Size inner{std::clamp(int32_t(std::lround(part.w * scale)), 1, size.w),
                     std::clamp(int32_t(std::lround(part.h * scale)), 1, size.h)};
    place_ = {(size.w - inner.w) / 2, (size.h - inner.h) / 2, inner.w, inner.h};
    add_layer(picture.window, part);
    if (layers_.empty()) return false;
    if (picture.overlay) add_layer(picture.overlay, {0, 0, part.w, part.h});

    together_ = std::make_unique<Surface>(*display_, format_, size);
    const xcb_render_color_t black{0, 0, 0, 0xffff};
    const xcb_rectangle_t whole{0, 0, static_cast<uint16_t>(size.w), static_cast<uint16_t>(size.h)};
    xcb_render_fill_rectangles(display_->connection(), XCB_RENDER_PICT_OP_SRC, together_->picture(), black, 1, &whole);
    for (const auto& layer : layers_) layer->draw();
    present();
    display_->finish();
    shown_ = picture;
    return true;
  }

  void rest() override {
    std::lock_guard held(lock_);
    clear();
    display_->flush();
  }

 private:
  static constexpr xcb_shape_kind_t input_shape = 2;

  void clear() {
    layers_.clear();
    shown_ = {};
  }

  void add_layer(WindowId window, Rect part) {
    const auto id = static_cast<xcb_window_t>(window);
    auto attributes = x11::reply(*display_, xcb_get_window_attributes_reply, xcb_get_window_attributes(display_->connection(), id));
    const Format format = attributes ? find_format(*display_, attributes->visual) : Format();
    if (!format.id) return;
    // With a picture of its own a window is whole, also where others cover it. It keeps that: the server counts each wish.
    if (redirected_.insert(id).second) {
      xcb_composite_redirect_window(display_->connection(), id, XCB_COMPOSITE_REDIRECT_AUTOMATIC);
    }
    layers_.push_back(std::make_unique<Layer>(*display_, id, format, part, Size{place_.w, place_.h}));
  }

  void present() {
    xcb_connection_t* c = display_->connection();
    uint8_t how = XCB_RENDER_PICT_OP_SRC;
    for (const auto& layer : layers_) {
      xcb_render_composite(c, how, layer->picture(), XCB_NONE, together_->picture(), 0, 0, 0, 0, static_cast<int16_t>(place_.x),
                           static_cast<int16_t>(place_.y), static_cast<uint16_t>(place_.w), static_cast<uint16_t>(place_.h));
      how = XCB_RENDER_PICT_OP_OVER;
    }
    // As its ground, the server paints it by itself when the window appears.
    const xcb_pixmap_t ground = together_->pixmap();
    xcb_change_window_attributes(c, window_, XCB_CW_BACK_PIXMAP, &ground);
    xcb_clear_area(c, 0, window_, 0, 0, 0, 0);
  }

  // Body of the thread: draws what has changed.
  void follow() {
    xcb_connection_t* c = display_->connection();
    while (x11::ReplyPtr<xcb_generic_event_t> first{xcb_wait_for_event(c)}) {
      if (ending_) return;
      std::lock_guard held(lock_);
      std::vector<xcb_damage_damage_t> drawn;
      bool exposed = false;
      for (auto event = std::move(first); event; event.reset(xcb_poll_for_event(c))) {
        const uint8_t kind = event->response_type & 0x7f;
        if (kind == XCB_EXPOSE) exposed = true;
        if (kind == damage_event_ + XCB_DAMAGE_NOTIFY) {
          drawn.push_back(reinterpret_cast<xcb_damage_notify_event_t*>(event.get())->damage);
        }
      }
      for (const auto& layer : layers_) {
        if (std::ranges::find(drawn, layer->damage()) == drawn.end()) continue;
        layer->draw();
        exposed = true;
      }
      if (exposed && together_ && !layers_.empty()) present();
      display_->flush();
    }
  }

  void wake() const {
    xcb_client_message_event_t message{};
    message.response_type = XCB_CLIENT_MESSAGE;
    message.format = 32;
    message.window = window_;
    message.type = XCB_ATOM_STRING;
    xcb_send_event(display_->connection(), 0, window_, XCB_EVENT_MASK_NO_EVENT, reinterpret_cast<const char*>(&message));
    display_->flush();
  }

  const std::shared_ptr<Display> display_;
  const Format format_;
  xcb_window_t window_;
  uint8_t damage_event_;
  std::atomic<bool> ending_{false};

  std::mutex lock_;  // what follows
  WindowPicture shown_;
  Rect place_;  // of the picture in the mirror
  std::vector<std::unique_ptr<Layer>> layers_;  // from the bottom up
  std::unique_ptr<Surface> together_;
  std::set<xcb_window_t> redirected_;

  std::thread follower_;
};

// Each extension is told the version that we speak, or it refuses everything.
bool offers_mirrors(const Display& display) {
  xcb_connection_t* c = display.connection();
  for (xcb_extension_t* extension : {&xcb_render_id, &xcb_composite_id, &xcb_damage_id, &xcb_xfixes_id}) {
    const xcb_query_extension_reply_t* found = xcb_get_extension_data(c, extension);
    if (!found || !found->present) return false;
  }
  return x11::reply(display, xcb_render_query_version_reply, xcb_render_query_version(c, 0, 10)) &&
         x11::reply(display, xcb_composite_query_version_reply, xcb_composite_query_version(c, 0, 4)) &&
         x11::reply(display, xcb_xfixes_query_version_reply, xcb_xfixes_query_version(c, 5, 0)) &&
         x11::reply(display, xcb_damage_query_version_reply, xcb_damage_query_version(c, 1, 1));
}

}  // namespace

Result<std::unique_ptr<WindowMirror>> open_window_mirror(const std::string& title) {
  std::shared_ptr<Display> display = Display::open();
  if (!display) return fail("cannot connect to the display");
  if (!offers_mirrors(*display)) return fail("the display cannot copy pictures of windows by itself");
  auto mirror = std::make_unique<X11WindowMirror>(std::move(display), title);
  if (!mirror->start()) return fail("no thread");
  return mirror;
}

}  // namespace zuno
