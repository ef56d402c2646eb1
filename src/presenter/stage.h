#pragma once

#include <xcb/xcb.h>

#include <chrono>
#include <mutex>
#include <optional>
#include <string>

#include "base/geometry.h"

namespace zuno {

xcb_atom_t atom(xcb_connection_t* connection, const char* name);

// The windows in which one slide show stands. `outer` is the one that Zuno puts on the output: black, as large as the
// output. In it lies the slide's rectangle, and in that, with margins that it cuts off, what the office draws into: its
// white edge lines, its wait symbol and its closing note are never seen. Any thread.
class Stage {
 public:
  Stage(xcb_connection_t* connection, Size size);
  ~Stage();
  Stage(const Stage&) = delete;
  Stage& operator=(const Stage&) = delete;

  xcb_window_t outer() const { return outer_; }
  xcb_window_t for_office() const { return canvas_; }
  void name(const std::string& title, uint32_t process);
  // The office has made its window: it gets its place, and never the keyboard.
  void adopt();
  void set_aspect(double aspect);
  Size office_size();
  Size size();
  // For a show that is not on the output: what that will need.
  void resize(Size size);

  // Ends the office's present pause; see Pulse.
  void wake_office();

  // Keeps what is seen now as the background: it stays when the office ends or its window goes.
  void keep_picture();
  // The kept picture stands in for the office's window, which would show the editor.
  void hide_office();
  void show_office();

  // What is seen of the slide. Before the office has drawn it, it is all of one colour; some slides stay so.
  enum class Look { Black = 1, White = 2, Picture = 4 };
  Look look();
  // Put into the output, the window loses what is drawn in it until the office draws anew: its picture lies over it.
  void cover_for_move();
  // The output has got another size: once, after each change. The last picture lies over the slide until uncover().
  bool take_resized();
  // So it does from here on.
  void cover();
  void uncover();

  // From the event loop. The output changes the size in steps, and only the last one counts.
  void moved_into(xcb_window_t parent);
  void sized(Size size);
  // Does what is due; answers when the next thing is.
  std::optional<std::chrono::steady_clock::time_point> tend();

 private:
  using Clock = std::chrono::steady_clock;
  xcb_window_t make(xcb_window_t parent, Rect rect) const;
  xcb_window_t office_window() const;
  void box(xcb_window_t window, Rect rect) const;
  void fit();
  void cover(Size size);
  Look look_now() const;
  void copy_to_background(xcb_window_t window, xcb_window_t from, Size size) const;
  void finish() const;

  xcb_connection_t* connection_;
  const xcb_screen_t& screen_;
  std::mutex lock_;
  Size size_;
  double aspect_ = 16. / 9;
  Rect slide_{}, office_{};
  xcb_window_t parking_, outer_, frame_, canvas_, curtain_ = 0, cover_ = 0, office_window_ = 0;
  bool on_output_ = false, resized_ = false;
  std::optional<Size> wanted_;
  Clock::time_point wanted_since_, covered_until_, covered_at_most_;
  Look covered_look_ = Look::Picture;  // what lies under the cover has to look like this again, or show a picture
};

}  // namespace zuno
