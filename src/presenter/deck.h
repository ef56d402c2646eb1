#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include <com/sun/star/beans/XPropertySet.hpp>
#include <com/sun/star/container/XIndexAccess.hpp>
#include <com/sun/star/frame/XFrame.hpp>
#include <com/sun/star/lang/XComponent.hpp>
#include <com/sun/star/presentation/XSlideShowController.hpp>
#include <rtl/ref.hxx>

#include "presenter/office.h"
#include "presenter/stage.h"

namespace zuno {

class ShowEvents;  // counts what the office reports of a running show

// The office does one job at a time and pauses for 10 ms after each, if nothing comes in. Every deck that it has open brings
// jobs that come back, one with comments brings many, and the slide show's own have to wait for them: it stays black, or
// stands still. So, as long as this lives, something comes in all the time. Costs 4 % of a core.
class Pulse {
 public:
  explicit Pulse(Stage& stage);
  ~Pulse();

 private:
  std::atomic<bool> done_{false};
  std::thread thread_;
};

// One presentation that the office has open, with its slide show. What fails throws: a ComError, or the office's own
// exceptions. All calls come from the thread that serves Zuno, except where a line says otherwise.
class Deck {
 public:
  using News = std::function<void()>;
  // With a connection it gets windows for its show; without one only pictures can be made of it.
  Deck(Office& office, xcb_connection_t* windows, const std::string& address, News news);
  ~Deck();

  int slide_count() const { return slide_count_; }
  void export_png(int slide, const std::string& address, int width, int height);
  void save_as_pptx(const std::string& address);
  // The click steps of each slide. -1 where the office would skip some on the way back: each of them lasts for ever, as in
  // old files that PowerPoint has not written itself.
  std::vector<int> count_clicks() const;

  // The show begins at the slide with that many clicks done, without the slide's transition.
  struct Start {
    Size size;
    int slide = 1, click = 0;
    std::vector<int> clicks;  // click steps of each slide
    unsigned plain = 3;       // the Stage::Look, black or white, that it may begin with
    bool again = false;       // it lay in the wrong place
  };
  void run(Start start);
  void end_show();
  // Begins again where it stands: a running show does not find its place in another size.
  void restart();
  bool running() const { return control_.is(); }

  struct Position {
    int slide = 1, click = 0, clicks = 0;
    int state = 1;  // 1 running, 5 past the last slide
    bool moving = false;
  };
  Position position();
  void next();
  void previous();
  void go_to(int slide, int click = 0);

  Stage* stage() { return stage_.get(); }  // any thread
  // Whether the office still answers for this show. Waits for as long as it does not; any thread.
  bool answers();
  // Any thread: the show is no longer wanted on the screen (Escape).
  std::atomic<bool> closed{false};

 private:
  void begin(Start start);
  using Page = com::sun::star::uno::Reference<com::sun::star::beans::XPropertySet>;
  Page page(int slide) const;
  int clicks_of(int slide) const;
  int neighbour(int slide, int step) const;
  bool is_hidden(int slide) const;
  void wait_for_picture(unsigned plain);
  void stay_on_last_slide();
  void jump_without_transition(int slide);
  bool advance();
  void replay(int clicks);
  com::sun::star::uno::Reference<com::sun::star::presentation::XSlideShowController> control() const;

  Office& office_;
  News news_;
  std::unique_ptr<Stage> stage_;
  com::sun::star::uno::Reference<com::sun::star::frame::XFrame> frame_;
  com::sun::star::uno::Reference<com::sun::star::lang::XComponent> document_;
  com::sun::star::uno::Reference<com::sun::star::container::XIndexAccess> pages_;
  int slide_count_ = 0, slide_ = 1;
  double width_ = 0, height_ = 0;

  std::optional<Pulse> pulse_;  // while the show starts and runs

  mutable std::mutex control_lock_;
  com::sun::star::uno::Reference<com::sun::star::presentation::XSlideShowController> control_;
  rtl::Reference<ShowEvents> events_;
  std::vector<int> clicks_;
};

}  // namespace zuno
