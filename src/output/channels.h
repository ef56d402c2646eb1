#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <shared_mutex>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/geometry.h"
#include "base/guarded.h"
#include "base/result.h"
#include "model/render.h"
#include "model/screen_id.h"
#include "model/show.h"
#include "output/overlay_item.h"
#include "output/picture_mirror.h"
#include "output/web_pair.h"
#include "platform/monitors.h"
#include "platform/window_tools.h"

namespace zuno {

struct App;
struct FunctionCall;
struct WindowOrder;  // window_order.h

std::string_view curtain_mode_name(CurtainMode mode);

// The window that carries the Program picture above the Program page.
enum class PictureWindow { Page, SlideShow, WebA, WebB, Mirror };  // WebA: canva-{N}, WebB: canvapvw-{N}

// A window that has left the air stands over the Program page until what follows it has been drawn.
struct LeavingWindow {
  PictureWindow window = PictureWindow::Page;
  std::chrono::steady_clock::time_point until;
};

// Whether the monitor chosen for a screen shows the console, too: it is the operator's own, or mirrors that. Program would
// cover the console. What is on air stays there all the same; with nothing on air Program waits in its tile until the
// operator has agreed.
enum class OverConsole { No, Held, Allowed };

// Where the screen shows the windows, and since when.
struct Standing {
  Rect rect;
  std::chrono::steady_clock::time_point since;
};

// The size in which recordings and streams need an output that no monitor shows.
struct FullSize {
  int users = 0;
  Size size;
};

// What a channel's lock guards: it is held to copy or store fields, never while an event is sent, a window is
// moved, a line is logged or another lock is taken.
struct ChannelState {
  OutputSettings settings;
  std::vector<MonitorInfo> monitors;
  bool lost = false;  // the monitor named in the settings is not connected
  OverConsole over_console = OverConsole::No;

  // Which window carries the picture follows from `program_render` (find_window_order works it out):
  //
  //  program_render     the window above the Program page   may be seen once
  //  RenderNative       the host of the slide show          slide_show_from has passed
  //  a guest's picture  program_mirror                      mirror_drawn
  //  RenderBrowser      the web window on air (web.on_air)  its page is ready() and painted
  //  any other          none: the page itself
  //
  // Until then it draws beneath the Program page, which still shows what was there before. `leaving` names the window
  // that was on air; it stands above all of these until one of them has been drawn, or its time is over. Overlays and,
  // while curtain_up, the curtain lie above everything.
  RenderSpec program_render;
  CuePtr program_cue;
  std::optional<Transition> take_transition;  // chosen for the take that brought the picture
  uint64_t render_number = 0;  // of the event that showed it
  std::chrono::steady_clock::time_point render_moment;  // when it came
  std::chrono::steady_clock::time_point slide_show_from;  // it has had time to draw itself: it may be seen
  RenderSpec preview_render;
  WebPair web;
  bool mirror_drawn = false;  // the mirrored picture on Program may be seen
  uint64_t web_watch = 0;  // the render whose web page is being watched for its first picture
  std::optional<LeavingWindow> leaving;
  std::shared_ptr<const WindowOrder> arranged;  // how the windows were laid out last
  std::optional<Standing> standing;  // none while they are elsewhere, or on their way

  OverlaySlots program_overlays, preview_overlays;
  std::optional<std::chrono::steady_clock::time_point> overlay_hide_deadline;

  CurtainMode curtain = CurtainMode::None;
  std::optional<std::string> curtain_image;
  uint64_t curtain_number = 0;  // of the last change
  uint64_t curtain_choice = 0;  // the operator's last, whose picture may still be on its way
  bool curtain_up = false;      // its page has drawn the picture: the window may be seen

  FullSize full_size;
  bool shows_wall = false;  // a monitor wall stands in its place; Program is drawn beside the desktop
  std::optional<Rect> program_tile, preview_tile;  // where the console draws its two pictures
};

// One screen of the show, or a virtual one that only feeds a recording or a stream. Always made as a shared
// handle; any thread may use it, and it lives as long as the last handle.
class OutputChannel : public std::enable_shared_from_this<OutputChannel> {
 public:
  static constexpr uint64_t no_index = UINT64_MAX;  // of a virtual channel, and of one that has been removed

  OutputChannel(App& app, ScreenId window_number, uint64_t index, bool is_virtual)
      : app(app), window_number(window_number), is_virtual(is_virtual), index(index) {}

  App& app;
  const ScreenId window_number;
  const bool is_virtual;
  WindowId host_window = 0;  // holds a slide show's window; 0 when it could not be made. Fixed once shared.

  PictureMirror program_mirror, preview_mirror;

  std::atomic<uint64_t> index;       // the place in the list, `ch`; moves when a screen before it is removed
  std::atomic<bool> active{false};   // the console works on this channel
  std::atomic<bool> released{false};  // the windows are off their monitor
  std::atomic<bool> detached{false};  // an output without a monitor goes on top instead of onto the console

  std::atomic<bool> hurried{false};   // its extra windows are being made before their time

  Guarded<ChannelState> state;
};
using ChannelPtr = std::shared_ptr<OutputChannel>;

// The screens of the show in their order, and the virtual channels. Only match_output_channels and
// remove_output_channel (channel_management.h) change the first list.
class OutputChannels {
 public:
  std::vector<ChannelPtr> list() const;
  void append(ChannelPtr channel);
  // Takes entry `index` out unless it is the last one left, and numbers the rest anew.
  ChannelPtr take_out(uint64_t index);

  std::vector<ChannelPtr> virtual_list() const;
  void register_virtual(ChannelPtr channel);
  void remove_virtual(ScreenId window_number);

 private:
  mutable std::shared_mutex lock_;
  std::vector<ChannelPtr> channels_, virtual_channels_;
};

std::vector<ChannelPtr> list_channels(App& app);
std::vector<ChannelPtr> list_virtual_channels(App& app);
// Both; the virtual ones come last.
std::vector<ChannelPtr> list_all_channels(App& app);
void register_virtual_channel(const ChannelPtr& channel);
// The channel with that number, channel 0 past the end, null only before the first one exists.
ChannelPtr get_channel(App& app, uint64_t ch);
// The screen at that place, `no_screen` past the end: what the page says of a screen is meant for the one that stands there now.
ScreenId screen_at(App& app, uint64_t ch);
// Null when that screen is gone.
ChannelPtr find_channel(App& app, ScreenId window_number);
// The channel that the console works on; null only before the first one exists.
ChannelPtr get_active_channel(App& app);
// The screen on which a function acts: the one that its call comes from, else the one that the console works on.
Result<ChannelPtr> screen_of(App& app, const FunctionCall& call);
// The channel one of whose two web windows has this label; virtual ones are searched last.
ChannelPtr find_channel_by_web_label(App& app, std::string_view label);

// The address of the mirrored picture that a view shows; empty when it shows none.
std::string mirrored_picture(const RenderSpec& render);

// Copies taken under the channel's lock.
OutputSettings get_output_settings(OutputChannel& channel);
OverlaySlots get_overlay_slots(OutputChannel& channel, bool preview);
CurtainMode get_curtain_mode(OutputChannel& channel);
// The layout of the whole picture on Program; none without a cue or when its layers carry their own.
std::optional<InputLayout> get_program_layout(OutputChannel& channel);

// "program-3" for the kind "program" of the channel with window number 3.
std::string window_label(std::string_view kind, ScreenId window_number);
inline std::string window_label(std::string_view kind, const OutputChannel& channel) {
  return window_label(kind, channel.window_number);
}
inline std::string format_program_label(ScreenId window_number) { return window_label("program", window_number); }
// The label of the web window that is on Program, or on Preview, at this moment.
std::string web_window_label(OutputChannel& channel, bool preview);

}  // namespace zuno
