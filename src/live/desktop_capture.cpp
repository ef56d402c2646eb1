/*
 * Feeds a live channel with encoded video of a monitor, a screen of the show or a window. A thread
 * started by open_desktop_input looks up the target, reads its pixels, encodes them and pushes the
 * muxed fragments into the channel, about 30 times a second while it has readers. When the target
 * can't be found or seen, the attempt ends with an error, which becomes the channel's status, and
 * a second later the next one begins. Asking the desktop's user for permission is a separate step,
 * ask_for_desktop_source: the capture itself only reports that it is needed.
 */
#include "live/desktop_capture.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <thread>

#include "base/log.h"
#include "base/text.h"
#include "capture/frame_reader.h"
#include "capture/nv12.h"
#include "cast/capture_sources.h"
#include "model/live_key.h"
#include "network/input_address.h"
#include "network/live_encoder.h"
#include "network/live_muxer.h"
#include "output/followed_screen.h"
#include "platform/monitors.h"
#include "platform/screen_share.h"
#include "platform/sound.h"
#include "state/app.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
constexpr uint32_t rate = 30;
constexpr Size largest = largest_live_picture;
constexpr auto look_again = 500ms;  // for the target's size, and whether it is still there

// The window with this title, or the first that has it as a part of its own.
WindowId find_titled_window(const std::string& title) {
  const auto windows = list_capturable_windows();
  const auto exact = std::ranges::find(windows, title, &CapturableWindow::title);
  if (exact != windows.end()) return exact->window;
  const auto part = std::ranges::find_if(windows, [&](const CapturableWindow& each) { return each.title.find(title) != std::string::npos; });
  return part == windows.end() ? 0 : part->window;
}

// Runs on one thread, so its members need no lock. They outlast a failed attempt: the monitor's
// device, the window found, the muxer and the clock carry over to the next one, while grabber,
// reader and encoder are made anew by each capture().
class DesktopCapture {
 public:
  DesktopCapture(App& app, DesktopTarget wanted, StopFlag stop, LiveChannelPtr channel)
      : app_(app), wanted_(std::move(wanted)), stop_(std::move(stop)), channel_(std::move(channel)) {}

  void run_desktop_capture() {
    // capture() returns without an error only once the stop flag is set, so this wait is the pause
    // between failed attempts, and setting the flag cuts the loop short.
    do {
      const auto captured = capture();
      if (!captured) channel_->set_live_status(trf("Capture: {}", "Quay màn hình: {}", captured.error().full()));
    } while (!stop_.wait(1s));
  }

 private:
  // What is shown, by its name for the operator.
  std::string name() const {
    switch (wanted_.kind) {
      case DesktopTarget::Kind::Monitor: return trf("screen {}", "màn hình {}", wanted_.number);
      case DesktopTarget::Kind::Output: return trf("Zuno screen {}", "màn Zuno {}", screen_.number());
      case DesktopTarget::Kind::Window: break;
    }
    return wanted_.title;
  }

  std::string not_shown() const { return trf("{} is not shown", "{} chưa hiển thị", name()); }

  Result<CaptureTarget> find_target() {
    if (wanted_.kind == DesktopTarget::Kind::Monitor) {
      const auto monitors = list_monitors();
      // When another one goes, the next takes its number: the operator's may come on air.
      if (monitor_.empty() && wanted_.number <= monitors.size()) monitor_ = monitors[wanted_.number - 1].device;
      const auto monitor = std::ranges::find(monitors, monitor_, &MonitorInfo::device);
      if (monitor == monitors.end()) {
        return fail(trf("screen {} is not connected", "màn hình {} chưa kết nối", wanted_.number));
      }
      if (!must_screens_be_shared()) return monitor->rect;
      return shared({SharedSource::Kind::Monitor, monitor_});
    }
    if (wanted_.kind == DesktopTarget::Kind::Output) {
      screen_.find(app_);  // its place in the list may have changed
      // Relies on source_, which capture() has filled in before its loop first comes here.
      const CaptureTarget target = resolve_capture_target(app_, source_);
      if (std::holds_alternative<std::monostate>(target)) return fail(not_shown());
      return target;
    }
    // Ordinary windows are searched only when hold_share succeeds with nothing in it. An error
    // goes to shared() as well, which asks again and passes it on.
    if (const auto share = hold_share({SharedSource::Kind::Window, wanted_.title}); !share || *share) {
      return shared({SharedSource::Kind::Window, wanted_.title});
    }
    // The window found stays the target even if its title changes later. Once it is closed this
    // attempt fails, and the next one searches by title again.
    if (window_ != 0 && !window_exists(window_)) {
      window_ = 0;
      process_.reset();
      return fail(trf("window \"{}\" was closed", "cửa sổ \"{}\" đã đóng", wanted_.title));
    }
    if (window_ == 0) {
      window_ = find_titled_window(wanted_.title);
      if (window_ == 0) return fail(trf("window \"{}\" is not open", "cửa sổ \"{}\" chưa mở", wanted_.title));
      process_ = get_window_process(window_);
    }
    return WindowPicture{window_};
  }

  // What the desktop shows us because its user has allowed it.
  Result<CaptureTarget> shared(const SharedSource& source) {
    share_ = TRY(hold_share(source));
    if (!share_) {
      return fail(trf("your desktop has not been asked yet whether Zuno may show {}: press Check",
                      "chưa hỏi màn hình nền xem Zuno có được hiện {} không: hãy bấm Kiểm tra", name()));
    }
    // A share with no picture yet gets up to a second, looked at every 10 ms; a problem or the
    // stop flag ends the wait early.
    const auto end = Clock::now() + 1s;  // the first picture is on its way
    while (share_->version() == 0 && !share_->problem() && Clock::now() < end && !stop_.is_set()) std::this_thread::sleep_for(10ms);
    if (const auto problem = share_->problem()) return fail(*problem);
    if (share_->version() == 0) return fail(not_shown());
    return share_;
  }

  // As every other input, a window is heard only while the audience sees it: its program may play anything before.
  void hear_what_is_seen() {
    // Cues are compared by live key, as several may share this channel. An id without a cue is
    // compared by its own text.
    const auto shows_it = [&](const Uuid& id) {
      const CuePtr cue = app_.shared->find_cue(id);
      return (cue ? live_key(*cue) : id.text()) == channel_->key;
    };
    // Zuno's own windows stay silent here: hosting the sound of its own process would take in
    // everything it plays.
    const bool heard = process_ && *process_ != getpid() && std::ranges::any_of(app_.seen_by_audience({}), shows_it);
    if (!heard) {
      sound_.reset();
    } else if (!sound_) {
      sound_ = host_program_sound(*process_);
    }
  }

  static Size size_of(const CaptureTarget& target) {
    std::optional<Rect> rect;
    if (const auto* area = std::get_if<Rect>(&target)) rect = *area;
    if (const auto* share = std::get_if<ScreenSharePtr>(&target)) {
      if (const auto picture = (*share)->picture()) rect = Rect{0, 0, picture->width, picture->height};
    }
    if (const auto* window = std::get_if<WindowPicture>(&target)) rect = get_window_rect(window->window);
    if (!rect || rect->w < 2 || rect->h < 2) return {};
    // Shrinks to fit the largest picture but never enlarges, then clears the lowest bit to make
    // both sides even, with 16 as the least. If it fits, 1367x769 becomes 1366x768, and 1000x10
    // becomes 1000x16. An empty size, returned above, tells capture() that nothing can be seen.
    const double scale = std::min({1.0, double(largest.w) / rect->w, double(largest.h) / rect->h});
    return {std::max(int32_t(rect->w * scale) & ~1, 16), std::max(int32_t(rect->h * scale) & ~1, 16)};
  }

  // Until the target is gone.
  Result<> capture() {
    const auto grabber = TRY(open_pixel_grabber());
    CaptureTarget target;
    Size size;
    std::optional<FrameReader> reader;
    std::unique_ptr<VideoEncoder> encoder;
    SourceHold full_size;  // of a screen that is drawn small at the moment
    if (wanted_.kind == DesktopTarget::Kind::Output) {
      const ChannelPtr screen = screen_.find(app_);
      if (!screen) return fail(not_shown());
      source_ = fmt::format("window:{}", screen->window_number);
      full_size = TRY(prepare_capture_source(app_, source_, largest.w, largest.h));
    }
    // The clock's epoch, so the first pass looks for the target at once. That pass must make the
    // reader and the encoder, which are used below without a check.
    auto looked = Clock::time_point();
    // Pictures are due a 30th of a second apart. After a stall the schedule lies at most 100 ms
    // back: two lost seconds are followed by about three hurried pictures, not sixty.
    for (auto due = Clock::now(); !stop_.is_set(); due = std::max(due + std::chrono::nanoseconds(1s) / rate, Clock::now() - 100ms)) {
      if (encoder) rest_unseen(*encoder);
      std::this_thread::sleep_until(due);
      // Stands before the search for the target, so that after a window has closed the next
      // attempt drops its sound even if the search fails again.
      hear_what_is_seen();
      // A screen of the show may move at any moment, and something else stand in its place.
      if (wanted_.kind == DesktopTarget::Kind::Output || Clock::now() - looked >= look_again) {
        looked = Clock::now();
        target = TRY(find_target());
        const Size now = size_of(target);
        if (now.w == 0) return fail(not_shown());
        if (now != size) {
          size = now;
          reader.emplace(size);
          encoder = TRY(open_live_encoder(size, rate));
          channel_->set_live_status(trf("Capture: {} {}x{}", "Quay màn hình: {} {}x{}", name(), size.w, size.h));
        }
      }
      // An unchanged target isn't read again, but its last picture is still encoded, so the stream
      // goes on over a still screen.
      if (!reader->is_current(*grabber, target)) reader->read(*grabber, target);
      for (const EncodedVideoPacket& packet : TRY(encoder->encode(reader->picture(), time()))) push(packet);
    }
    return {};
  }

  // While nobody looks, two pictures a second are enough for whoever comes.
  void rest_unseen(VideoEncoder& encoder) {
    // No rest before the first fragment, since the channel gets its init segment only then. A
    // reader who arrives ends the rest within about 20 ms, and a key picture is requested because
    // he can't decode from the middle.
    const auto until = Clock::now() + 500ms;
    if (formats_ == 0 || channel_->has_readers()) return;
    while (!channel_->has_readers() && Clock::now() < until && !stop_.is_set()) std::this_thread::sleep_for(20ms);
    if (channel_->has_readers()) encoder.request_key();
  }

  // In units of 100 ns: one second is 10,000,000. It counts from the object's creation, so times
  // keep rising across attempts.
  int64_t time() const { return std::chrono::duration_cast<std::chrono::nanoseconds>(Clock::now() - started_).count() / 100; }

  void push(const EncodedVideoPacket& packet) {
    auto fragment = muxer_.mux_live_sample({*packet.data, packet.time, packet.time, packet.key, false});
    if (!fragment) return;
    // The new init segment has to reach the channel before the first fragment that depends on it.
    if (formats_ != muxer_.formats()) {
      formats_ = muxer_.formats();
      channel_->set_live_init(muxer_.init_segment(), muxer_.codecs());
    }
    channel_->push_live_fragment(std::move(fragment->data), fragment->key, fragment->after_pause);
  }

  App& app_;
  const DesktopTarget wanted_;
  const StopFlag stop_;
  const LiveChannelPtr channel_;
  const Clock::time_point started_ = Clock::now();
  // The address counts screens from 1, this from 0. It reads wanted_, which must therefore stay
  // declared above it.
  FollowedScreen screen_{wanted_.number - 1};  // for an output
  std::string source_;
  std::string monitor_;  // its device, once it has been there
  ScreenSharePtr share_;
  WindowId window_ = 0;
  std::optional<int> process_;  // whose window it is
  SoundGuest sound_;            // of that program
  LiveMuxer muxer_;
  uint32_t formats_ = 0;
};

}  // namespace

void ask_for_desktop_source(const std::string& address, Choice choice) {
  const auto target = parse_desk_address(address);
  // Screens of the show are Zuno's own and need no permission.
  if (!target || target->kind == DesktopTarget::Kind::Output) return;
  SharedSource source{SharedSource::Kind::Window, target->title};
  if (target->kind == DesktopTarget::Kind::Monitor) {
    const auto monitors = list_monitors();
    if (target->number > monitors.size()) return;
    source = {SharedSource::Kind::Monitor, monitors[target->number - 1].device};
  } else if (find_titled_window(target->title) != 0) {
    return;
  }
  if (choice == Choice::Checked && source.kind == SharedSource::Kind::Window) {
    const auto share = hold_share(source);
    if (share) return;  // it is shown, or waits for an ordinary window
  }
  ask_for_share(source);
}

Result<LiveInput> open_desktop_input(App& app, const LiveChannelPtr& channel, const std::string& address) {
  const DesktopTarget target = TRY(parse_desk_address(address));
  LiveInput input;
  // The thread's function owns the capture, which holds the input's stop flag; app is kept by
  // reference and must outlive it.
  auto capture = std::make_shared<DesktopCapture>(app, target, input.stop_flag(), channel);
  TRY(input.run("zuno-screen-in", [capture = std::move(capture)] { capture->run_desktop_capture(); }));
  return input;
}

}  // namespace zuno
