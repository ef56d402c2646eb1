/*
 * Builds nested X11 windows for one slide show and keeps the slide's place and picture right while
 * the office draws and the output changes its size. fit() works out the slide's rectangle from
 * size and aspect and places the windows by it. Sizes reported through sized() wait until tend()
 * finds them settled; it then covers the slide with its last picture, lays it out anew and later
 * takes the cover away. The public methods take lock_ before they touch sizes, curtain or cover;
 * fit(), look_now() and cover(Size) expect it to be held.
 */
#include "presenter/stage.h"

#include <xcb/composite.h>
#include <xcb/xfixes.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <utility>

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr int margin = 64;     // of what the office writes along the edges
constexpr int edge_lines = 4;  // and of the lines that it draws around a slide
constexpr auto size_settles = 100ms;
constexpr auto white_moment = 400ms;  // after a change of size the office shows white
constexpr auto longest_cover = 5s;
constexpr auto longest_drawing = 5s;
constexpr int row_distance = 8;

struct Free {
  void operator()(void* memory) const { std::free(memory); }
};

}  // namespace

// Waits for the server's answer on each call; 0 when there is none.
xcb_atom_t atom(xcb_connection_t* connection, const char* name) {
  const auto cookie = xcb_intern_atom(connection, 0, static_cast<uint16_t>(std::strlen(name)), name);
  const std::unique_ptr<xcb_intern_atom_reply_t, Free> reply(xcb_intern_atom_reply(connection, cookie, nullptr));
  return reply ? reply->atom : 0;
}

Stage::Stage(xcb_connection_t* connection, Size size)
    : connection_(connection), screen_(*xcb_setup_roots_iterator(xcb_get_setup(connection)).data), size_(size) {
  // The office watches the outermost window that it finds at its start, and lays the slide out anew, in the wrong place,
  // when that one is put into another. So it finds one that stays.
  parking_ = make(screen_.root, {-32000, -32000, size.w, size.h});
  outer_ = make(parking_, {0, 0, size.w, size.h});
  frame_ = make(outer_, {0, 0, size.w, size.h});
  canvas_ = make(frame_, {0, 0, size.w, size.h});
  // What is drawn is kept apart from the screen: moved, shown or uncovered it is there at once, without a white flash.
  for (xcb_window_t window : {outer_, frame_}) {
    xcb_composite_redirect_window(connection_, window, XCB_COMPOSITE_REDIRECT_AUTOMATIC);
  }
  const uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY | XCB_EVENT_MASK_KEY_PRESS;
  xcb_change_window_attributes(connection_, outer_, XCB_CW_EVENT_MASK, &events);
  // No click reaches the office: it would turn a slide or open a menu on the screen.
  std::free(xcb_xfixes_query_version_reply(connection_, xcb_xfixes_query_version(connection_, 5, 0), nullptr));
  // An empty region as the input shape lets the pointer pass through outer_ and all that lies in
  // it, while what is seen stays whole.
  const xcb_xfixes_region_t nothing = xcb_generate_id(connection_);
  xcb_xfixes_create_region(connection_, nothing, 0, nullptr);
  constexpr uint8_t input = 2;
  xcb_xfixes_set_window_shape_region(connection_, outer_, input, 0, 0, nothing);
  xcb_xfixes_destroy_region(connection_, nothing);
  // From the inside out: the inner windows are ready when parking_ comes last and makes them all
  // viewable, far off the screen.
  for (xcb_window_t window : {canvas_, frame_, outer_, parking_}) xcb_map_window(connection_, window);
  std::lock_guard held(lock_);
  fit();
}

Stage::~Stage() {
  // It may lie in the output's window by now, where the end of parking_ would not reach it. The
  // windows inside go with it.
  xcb_destroy_window(connection_, outer_);
  xcb_destroy_window(connection_, parking_);
  finish();
}

void Stage::finish() const {
  // The server works through a connection's requests in order, so when this cheap question is
  // answered, all that was sent before is done. A flush would only send it.
  std::free(xcb_get_input_focus_reply(connection_, xcb_get_input_focus(connection_), nullptr));
}

xcb_window_t Stage::make(xcb_window_t parent, Rect rect) const {
  const xcb_window_t window = xcb_generate_id(connection_);
  // Values stand in the order of their mask bits: background first, then override-redirect, which
  // keeps a window manager from placing or framing the window. Sizes below 1 are raised, as X
  // refuses a width or height of 0.
  const uint32_t values[] = {screen_.black_pixel, 1};
  xcb_create_window(connection_, XCB_COPY_FROM_PARENT, window, parent, static_cast<int16_t>(rect.x),
                    static_cast<int16_t>(rect.y), static_cast<uint16_t>(std::max(rect.w, 1)),
                    static_cast<uint16_t>(std::max(rect.h, 1)), 0, XCB_WINDOW_CLASS_INPUT_OUTPUT,
                    XCB_COPY_FROM_PARENT, XCB_CW_BACK_PIXEL | XCB_CW_OVERRIDE_REDIRECT, values);
  return window;
}

void Stage::name(const std::string& title, uint32_t process) {
  // The length is passed along, so null bytes inside a text get through: WM_CLASS is twice 13
  // letters and a null, 28 bytes.
  const auto set = [&](const char* property, xcb_atom_t type, std::string_view text) {
    xcb_change_property(connection_, XCB_PROP_MODE_REPLACE, outer_, atom(connection_, property), type, 8,
                        static_cast<uint32_t>(text.size()), text.data());
  };
  set("WM_NAME", XCB_ATOM_STRING, title);
  set("_NET_WM_NAME", atom(connection_, "UTF8_STRING"), title);
  set("WM_CLASS", XCB_ATOM_STRING, std::string_view("PPTFrameClass\0PPTFrameClass", 28));
  xcb_change_property(connection_, XCB_PROP_MODE_REPLACE, outer_, atom(connection_, "_NET_WM_PID"), XCB_ATOM_CARDINAL, 32,
                      1, &process);
  const xcb_atom_t ping = atom(connection_, "_NET_WM_PING");
  xcb_change_property(connection_, XCB_PROP_MODE_REPLACE, outer_, atom(connection_, "WM_PROTOCOLS"), XCB_ATOM_ATOM, 32, 1,
                      &ping);
  finish();
}

xcb_window_t Stage::office_window() const {
  // Asks the server anew each time, as the office makes and destroys its window by itself. 0 when
  // the canvas is empty.
  const std::unique_ptr<xcb_query_tree_reply_t, Free> tree(
      xcb_query_tree_reply(connection_, xcb_query_tree(connection_, canvas_), nullptr));
  return tree && xcb_query_tree_children_length(tree.get()) > 0 ? xcb_query_tree_children(tree.get())[0] : 0;
}

void Stage::adopt() {
  const xcb_window_t window = office_window();
  if (!window) return;
  // The XEMBED notice that a window has been embedded: its message number is 0 and so stays as
  // initialised, and data32[3] names the embedding window.
  xcb_client_message_event_t embedded{};
  embedded.response_type = XCB_CLIENT_MESSAGE;
  embedded.format = 32;
  embedded.window = window;
  embedded.type = atom(connection_, "_XEMBED");
  embedded.data.data32[3] = canvas_;
  xcb_send_event(connection_, 0, window, XCB_EVENT_MASK_NO_EVENT, reinterpret_cast<const char*>(&embedded));
  xcb_map_window(connection_, window);
  // Kept so that wake_office() can send without first asking the server for the window.
  office_window_ = window;
  std::lock_guard held(lock_);
  fit();
}

void Stage::box(xcb_window_t window, Rect rect) const {
  // A negative place survives the cast: -64 becomes 4294967232, and the server reads its lower 16
  // bits as -64 again.
  const uint32_t values[] = {static_cast<uint32_t>(rect.x), static_cast<uint32_t>(rect.y),
                             static_cast<uint32_t>(std::max(rect.w, 1)), static_cast<uint32_t>(std::max(rect.h, 1))};
  xcb_configure_window(connection_, window,
                       XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y | XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, values);
}

void Stage::fit() {
  // Full width first, and full height where that is too tall. At 16:9, 1920 x 1200 gives a slide
  // of 1920 x 1080 at y 60; 2560 x 1080 would need 1440 rows, so it gets 1920 x 1080 at x 320.
  slide_ = {0, 0, size_.w, static_cast<int32_t>(std::lround(size_.w / aspect_))};
  if (slide_.h > size_.h) slide_ = {0, 0, static_cast<int32_t>(std::lround(size_.h * aspect_)), size_.h};
  slide_.x = (size_.w - slide_.w) / 2;
  slide_.y = (size_.h - slide_.h) / 2;
  // The office gets more than is shown. For a slide of 1920 x 1080 it draws 1084 rows and so 1927
  // columns, in a window 1212 high. The canvas lies 64 higher than the frame, which cuts off the
  // upper margin, 7 columns at the right, and the 4 extra rows with the lower margin.
  const int drawn = slide_.h + edge_lines;
  office_ = {0, 0, static_cast<int32_t>(std::lround(drawn * aspect_)), drawn + 2 * margin};
  box(canvas_, {0, -margin, office_.w, office_.h});
  if (const xcb_window_t window = office_window()) box(window, office_);
  box(frame_, slide_);
  finish();
}

void Stage::wake_office() {
  // Without an event mask the message goes to the client that made the window. It carries nothing:
  // its arrival is enough to end a wait for events.
  xcb_client_message_event_t nothing{};
  nothing.response_type = XCB_CLIENT_MESSAGE;
  nothing.format = 32;
  nothing.window = office_window_;
  xcb_send_event(connection_, 0, nothing.window, XCB_EVENT_MASK_NO_EVENT, reinterpret_cast<const char*>(&nothing));
  xcb_flush(connection_);
}

Size Stage::size() {
  std::lock_guard held(lock_);
  return size_;
}

Size Stage::office_size() {
  std::lock_guard held(lock_);
  return {office_.w, office_.h};
}

void Stage::set_aspect(double aspect) {
  std::lock_guard held(lock_);
  // Put as a negation so that a NaN is refused, too.
  if (!(aspect > 0.1 && aspect < 10)) return;
  aspect_ = aspect;
  fit();
}

void Stage::resize(Size size) {
  std::lock_guard held(lock_);
  if (size.w < 1 || size.h < 1) return;
  // Whoever parked it may have changed its size, and on the output each change would be seen. It may also still lie in the
  // output's hidden window, where the office draws nothing.
  on_output_ = false;
  // Back to the parking place before any size changes, so that none of the steps shows on the
  // output.
  xcb_reparent_window(connection_, outer_, parking_, 0, 0);
  box(parking_, {-32000, -32000, size.w, size.h});
  box(outer_, {0, 0, size.w, size.h});
  // The windows inside fit already, but the caller may still count on the move being done.
  if (size == size_) return finish();
  size_ = size;
  fit();
}

void Stage::copy_to_background(xcb_window_t window, xcb_window_t from, Size size) const {
  // Copies what `from` shows into a pixmap of the wanted size, centred, and makes that the
  // window's background. The server paints it by itself whenever the window is mapped, exposed or
  // cleared, without the office.
  const std::unique_ptr<xcb_get_geometry_reply_t, Free> source(
      xcb_get_geometry_reply(connection_, xcb_get_geometry(connection_, from), nullptr));
  if (!source) return;
  const xcb_pixmap_t picture = xcb_generate_id(connection_);
  const xcb_gcontext_t context = xcb_generate_id(connection_);
  xcb_create_pixmap(connection_, source->depth, picture, window, static_cast<uint16_t>(size.w), static_cast<uint16_t>(size.h));
  // In the order of the mask bits. Without the inferiors the copy would leave out the windows
  // inside, where the slide is drawn; the 0 turns off the events that each copy would otherwise
  // cause.
  const uint32_t values[] = {screen_.black_pixel, XCB_SUBWINDOW_MODE_INCLUDE_INFERIORS, 0};
  xcb_create_gc(connection_, context, window,
                XCB_GC_FOREGROUND | XCB_GC_SUBWINDOW_MODE | XCB_GC_GRAPHICS_EXPOSURES, values);
  // A smaller picture gets black around it, a larger one loses its edges: 1920 x 1080 in 1280 x
  // 720 goes to -320, -180.
  const int x = (size.w - source->width) / 2, y = (size.h - source->height) / 2;
  if (x != 0 || y != 0) {
    const xcb_rectangle_t all{0, 0, static_cast<uint16_t>(size.w), static_cast<uint16_t>(size.h)};
    xcb_poly_fill_rectangle(connection_, picture, context, 1, &all);
  }
  xcb_copy_area(connection_, from, picture, context, 0, 0, static_cast<int16_t>(x), static_cast<int16_t>(y), source->width,
                source->height);
  xcb_change_window_attributes(connection_, window, XCB_CW_BACK_PIXMAP, &picture);
  xcb_free_gc(connection_, context);
  // Only the name is given up: the server keeps the pixels as long as the window has them as its
  // background.
  xcb_free_pixmap(connection_, picture);
}

void Stage::keep_picture() {
  std::lock_guard held(lock_);
  if (curtain_ || cover_) return;
  const std::unique_ptr<xcb_get_geometry_reply_t, Free> canvas(
      xcb_get_geometry_reply(connection_, xcb_get_geometry(connection_, canvas_), nullptr));
  // Without the office's window the background is all there is, and it stays.
  if (!canvas || !office_window()) return;
  copy_to_background(canvas_, canvas_, {canvas->width, canvas->height});
  xcb_flush(connection_);
}

void Stage::hide_office() {
  std::lock_guard held(lock_);
  if (curtain_) return;
  // Not unmapped: an office whose window is gone waits for it, and starts no other show.
  curtain_ = make(frame_, {0, 0, slide_.w, slide_.h});
  // The curtain is not mapped yet, so the picture holds the office's last drawing and not the
  // curtain itself. As the newest child of frame_ it then lies above the canvas.
  copy_to_background(curtain_, frame_, {slide_.w, slide_.h});
  xcb_map_window(connection_, curtain_);
  finish();
}

void Stage::show_office() {
  std::lock_guard held(lock_);
  if (!curtain_) return;
  // The kept picture would stand on in the office's window, and be taken for what the office has drawn.
  xcb_change_window_attributes(connection_, curtain_, XCB_CW_BACK_PIXEL, &screen_.black_pixel);
  // A width and height of 0 reach to the window's edges.
  xcb_clear_area(connection_, 0, curtain_, 0, 0, 0, 0);
  xcb_destroy_window(connection_, std::exchange(curtain_, 0));
  finish();
}

void Stage::moved_into(xcb_window_t parent) {
  std::lock_guard held(lock_);
  on_output_ = parent != screen_.root && parent != parking_;
  // A cover from cover_for_move() was laid for up to 5 s; once the window has arrived, 400 ms are
  // enough.
  if (on_output_) covered_until_ = Clock::now() + white_moment;
}

void Stage::sized(Size size) {
  std::lock_guard held(lock_);
  // Whoever embeds a window makes it a pixel larger for a moment, so that it draws.
  const bool same = std::abs(size.w - size_.w) <= 1 && std::abs(size.h - size_.h) <= 1;
  // While a change is pending, even the present size is noted: 1920 to 1600 and back to 1920
  // within 100 ms leaves 1920 wanted, and tend() drops it without a new layout. Each report starts
  // the 100 ms again.
  if (!on_output_ || (same && !wanted_)) return;
  wanted_ = size;
  wanted_since_ = Clock::now();
}

// The last picture lies over the slide while the office draws it anew.
void Stage::cover(Size size) {
  if (!cover_) {
    // Taken only for a new cover. When a standing one is renewed, the office may be halfway
    // through, and its white would pass for the slide's own look.
    covered_look_ = look_now();
    cover_ = make(outer_, {0, 0, size.w, size.h});
  }
  copy_to_background(cover_, outer_, size);
  box(cover_, {0, 0, size.w, size.h});
  xcb_map_window(connection_, cover_);
  // 5 s unless uncover() or moved_into() sets another time; 10 s from now is the end of waiting
  // for a drawn slide.
  covered_until_ = Clock::now() + longest_cover;
  covered_at_most_ = covered_until_ + longest_drawing;
}

void Stage::cover() {
  std::lock_guard held(lock_);
  cover(size_);
  finish();
}

void Stage::cover_for_move() {
  std::lock_guard held(lock_);
  if (!on_output_) cover(size_);
  finish();
}

bool Stage::take_resized() {
  std::lock_guard held(lock_);
  return std::exchange(resized_, false);
}

void Stage::uncover() {
  std::lock_guard held(lock_);
  // Only sets the time. tend() removes the cover, later still if the slide is not drawn by then.
  covered_until_ = Clock::now() + white_moment;
}

Stage::Look Stage::look() {
  std::lock_guard held(lock_);
  return look_now();
}

// Some rows tell, away from the edges, where the office draws lines and its wait symbol.
Stage::Look Stage::look_now() const {
  // One row in eight, without a tenth at each side, gathered in one small pixmap so that a single
  // image is fetched. With a slide of 1920 x 1080 and an office width of 1927 that is 1543 columns
  // from 192 on, and 108 rows.
  const int left = office_.w / 10, width = std::max(office_.w - 2 * left, 1);
  const int top = slide_.h / 10, rows = std::max((slide_.h - 2 * top) / row_distance, 1);
  const xcb_pixmap_t picture = xcb_generate_id(connection_);
  const xcb_gcontext_t context = xcb_generate_id(connection_);
  const uint32_t values[] = {XCB_SUBWINDOW_MODE_INCLUDE_INFERIORS, 0};
  xcb_create_pixmap(connection_, screen_.root_depth, picture, canvas_, static_cast<uint16_t>(width),
                    static_cast<uint16_t>(rows));
  xcb_create_gc(connection_, context, canvas_, XCB_GC_SUBWINDOW_MODE | XCB_GC_GRAPHICS_EXPOSURES, values);
  for (int row = 0; row < rows; ++row) {
    const int y = margin + top + row * row_distance;
    xcb_copy_area(connection_, canvas_, picture, context, static_cast<int16_t>(left), static_cast<int16_t>(y), 0,
                  static_cast<int16_t>(row), static_cast<uint16_t>(width), 1);
  }
  const std::unique_ptr<xcb_get_image_reply_t, Free> image(xcb_get_image_reply(
      connection_,
      xcb_get_image(connection_, XCB_IMAGE_FORMAT_Z_PIXMAP, picture, 0, 0, static_cast<uint16_t>(width),
                    static_cast<uint16_t>(rows), 0xffffff),
      nullptr));
  xcb_free_gc(connection_, context);
  xcb_free_pixmap(connection_, picture);
  // Counts as drawn, so that a failed read does not keep a cover up.
  if (!image) return Look::Picture;
  const uint8_t* bytes = xcb_get_image_data(image.get());
  // Four bytes a pixel, of which three are compared. All 0 is black and all 255 white; an evenly
  // grey slide of 128 is a picture like any other.
  for (int i = 0; i + 3 < xcb_get_image_data_length(image.get()); i += 4) {
    for (int colour = i; colour < i + 3; ++colour) {
      if (bytes[colour] != bytes[0] || (bytes[0] != 0 && bytes[0] != 255)) return Look::Picture;
    }
  }
  return bytes[0] ? Look::White : Look::Black;
}

std::optional<Stage::Clock::time_point> Stage::tend() {
  std::lock_guard held(lock_);
  const auto now = Clock::now();
  if (wanted_ && now >= wanted_since_ + size_settles) {
    if (*wanted_ != size_) {
      // The picture has to be copied before fit() changes the windows, as the office then draws
      // anew. The cover already has the new size.
      cover(*wanted_);
      size_ = *wanted_;
      fit();
      resized_ = true;
    }
    wanted_.reset();
  }
  if (cover_ && now >= covered_until_) {
    // A busy office needs longer than usual.
    const Look look = look_now();
    // Waits on while the slide is blank in a way it was not before: a picture that has turned
    // white is looked at every 20 ms. A slide that was black when covered is uncovered as soon as
    // it is black again. The cover does not hide this from look_now(), since frame_ keeps its own
    // redirected contents.
    if (look != covered_look_ && look != Look::Picture && now < covered_at_most_) {
      covered_until_ = now + 20ms;
    } else {
      xcb_destroy_window(connection_, std::exchange(cover_, 0));
      xcb_flush(connection_);
    }
  }
  // The earlier of the two times; none when neither a size nor a cover is pending, and the event
  // loop need not wake for this.
  std::optional<Clock::time_point> next;
  if (wanted_) next = wanted_since_ + size_settles;
  if (cover_) next = next ? std::min(*next, covered_until_) : covered_until_;
  return next;
}

}  // namespace zuno
