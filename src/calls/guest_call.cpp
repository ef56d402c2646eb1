/*
 * Runs one video call: it opens the call's page in a window far off the screens and exchanges
 * messages and sound with it over a WebSocket. serve_page() reads what the page sends, while a
 * second thread sends the show's sound back; both work from the same atomic flags. page_ holds the
 * newest connection, and a loop that finds itself replaced leaves without touching the state. Text
 * messages set the guest's state, the page's shape and whether screens may mirror the window.
 */
#include "calls/guest_call.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <thread>

#include "audio/audio_mixer.h"
#include "base/log.h"
#include "base/numbers.h"
#include "base/text.h"
#include "base/thread.h"
#include "base/worker_pool.h"
#include "calls/calls.h"
#include "output/arrange.h"
#include "output/output_windows.h"
#include "output/page_drawn.h"
#include "output/picture_mirror.h"
#include "platform/web_window.h"
#include "state/app.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr Size usual_page{1280, 720};  // what a guest sends at most; a larger page would only cost more, waiting too
// Goes with the 20 ms steps of send_show_sound(): 960 frames in each make 48,000 a second.
constexpr size_t frames_sent = 960;  // 20 ms
// A guest who was there comes back within this time after our page was loaded again; until then the last picture stays.
constexpr auto guest_returns = 10s;

}  // namespace

GuestCall::GuestCall(App& app, const CallSource& source, std::function<void()> changed)
    : app_(app), source_(source), changed_(std::move(changed)), window_("call-" + source.room), feed_(get_call_feed(source.room)), picture_(app, source.room),
      page_size_(usual_page) {}

void GuestCall::say_goodbye() {
  const Page page = page_.copy();
  if (!page || !page->send("end")) return;
  // When the page closes its connection, serve_page() empties page_ and is_current() turns false;
  // a page that hangs is stopped after one second.
  for (const auto limit = Clock::now() + 1s; is_current(page) && Clock::now() < limit;) std::this_thread::sleep_for(5ms);
  page->stop();
}

void GuestCall::end() {
  say_goodbye();
  destroy_web_window(window_);
}

Result<> GuestCall::open_page(const std::string& address) {
  WebWindowOptions options;
  options.label = window_;
  options.page = address;
  options.title = "Zuno Call";
  options.rect = Rect{-32000, -32000, usual_page.w, usual_page.h};
  options.frame = options.focusable = false;
  options.trusted = true;
  // Comes before the lock, which is therefore not held during this wait.
  wait_for_initial_outputs();
  std::lock_guard held(window_creation_lock());
  TRY(create_web_window(options));
  set_page_muted(window_, true);  // the guest is heard through the mixer
  keep_window_painting(native_window(window_));
  return {};
}

WindowId GuestCall::picture_window() const { return is_visible_ && !changes_shape_ ? native_window(window_) : 0; }

void GuestCall::become_visible(bool visible) {
  if (is_visible_.exchange(visible) != visible) arrange_every_output(app_);
}

// The page has the shape of the guest's picture: screens fit it in as a whole, and with bars of its own an upright phone
// would have a third of an upright screen.
void GuestCall::take_picture_size(std::string_view text) {
  // Without a blank, find() gives npos, on which substr() would throw; cut to the text's length,
  // it leaves the height empty instead.
  const size_t blank = std::min(text.find(' '), text.size());
  const double w = double(read_unsigned(text.substr(0, blank), 16'384).value_or(0)), h = double(read_unsigned(text.substr(blank), 16'384).value_or(0));
  if (w < 16 || h < 16) return;
  // The long side has to fit 1280 and the short one 720, whichever way up: 1080 x 1920 gets the
  // scale 2/3 and becomes 720 x 1280, and 640 x 480 grows by 1.5 to 960 x 720.
  const double scale = std::min(usual_page.w / std::max(w, h), usual_page.h / std::min(w, h));
  const Size wanted{int32_t(std::lround(w * scale)), int32_t(std::lround(h * scale))};
  {
    auto size = page_size_.lock();
    constexpr int rounding = 16;  // a weak line makes the picture smaller, and then hardly another shape
    // Compared with the last size that was taken, not the last one reported, so small steps add up
    // until one side is 16 off.
    if (std::abs(size->w - wanted.w) < rounding && std::abs(size->h - wanted.h) < rounding) return;
    *size = wanted;
  }
  // Fitting waits for screens and page, and this thread has to go on reading the page's messages.
  // The shared pointer keeps the call alive until the job is done.
  run_blocking([self = shared_from_this()] { self->fit_page(); });
}

void GuestCall::fit_page() {
  // Read when the job runs, so one that starts late uses the newest size.
  const Size size = page_size_.copy();
  changes_shape_ = true;  // the screens keep the last picture until all fits
  arrange_every_output(app_);
  // The window may change only after the screens have been arranged with picture_window() at 0, or
  // they would show it half fitted.
  wait_until_arranged();
  place_window(native_window(window_), {-32000, -32000, size.w, size.h}, Placement::MoveOnly);
  wait_until_page_drawn(window_, size.w, 1s);
  changes_shape_ = false;
  arrange_every_output(app_);
}

void GuestCall::take_message(const WebSocket::Message& message) {
  if (!message.is_text) {
    // A frame is two samples of 16 bits, 4 bytes: of 10 bytes, 2 frames or 4 samples are taken,
    // and the odd 2 bytes are dropped.
    std::vector<int16_t> samples(message.bytes.size() / 4 * 2);
    std::memcpy(samples.data(), message.bytes.data(), samples.size() * sizeof(int16_t));
    return feed_->add_guest_sound(samples.data(), samples.size() / 2);
  }
  if (message.bytes.starts_with("size ")) return take_picture_size(std::string_view(message.bytes).substr(5));
  if (message.bytes == "picture") {
    had_picture_ = true;
    return become_visible(true);
  }
  if (message.bytes == "no server") {
    return log_error("zuno::calls", "{}", trf("Guests cannot come in: the call server {} does not answer",
                                              "Khách không vào được: máy chủ cuộc gọi {} không trả lời", call_server_address()));
  }
  if (message.bytes == "no relay") {
    return log_error("zuno::calls", "{}", tr("Guests connect without the relay: its address, user or password is missing or wrong",
                                             "Khách kết nối không qua máy chuyển tiếp: địa chỉ, người dùng hoặc mật khẩu bị thiếu hoặc sai"));
  }
  if (message.bytes == "elsewhere") {
    return log_warn("zuno::calls", "{}", tr("This show is open on another computer as well: guests by video call are there",
                                            "Show này cũng đang mở trên máy khác: khách gọi video đang ở máy đó"));
  }
  // Any other text counts as a state, of which 32 bytes are kept.
  take_state(message.bytes.substr(0, 32));
}

void GuestCall::take_state(const std::string& state) {
  feed_->set_status(state);
  is_connected_ = state == "connected";
  // Every other state counts as a guest, so an interrupted connection keeps him, while
  // is_connected_ asks for the exact word.
  has_guest_ = state != "waiting" && state != "failed" && state != "closed";
  if (state == "waiting") had_picture_ = false;
  changed_();
}

void GuestCall::serve_page(std::unique_ptr<WebSocket> opened) {
  const Page page = std::move(opened);
  // From here on the older connection's loop fails is_current() and ends.
  if (const Page before = std::exchange(*page_.lock(), page)) before->stop();
  (void)page->send(is_seen_ ? "full" : "small");
  std::atomic<bool> ended{false};
  auto sender = start_thread("zuno-call-ws", [&] { send_show_sound(page, ended); });
  wait_until_page_drawn(window_, page_size_.copy().w, 1s);
  // After a reload the window stays hidden for up to 10 s, unless the message "picture" shows it
  // sooner; a page that had no guest is shown at once.
  const auto shown_from = Clock::now() + (had_picture_ ? guest_returns : 0s);
  while (auto message = page->receive(200ms)) {
    if (!is_current(page)) break;
    // Empty when 200 ms passed without a message; the checks below run all the same.
    if (*message) take_message(**message);
    feed_->look_for_guest();
    if (!is_visible_ && Clock::now() >= shown_from) become_visible(true);
  }
  // The sender uses page and ended by reference, so it must be joined before this function
  // returns.
  ended = true;
  if (sender) sender->join();
  if (!is_current(page)) return;
  page_.lock()->reset();
  // take_state("waiting") clears the flag, but the next connection needs it to wait for the
  // returning guest.
  const bool had_picture = had_picture_;
  take_state("waiting");
  had_picture_ = had_picture;
  feed_->look_for_guest();
  become_visible(false);
}

void GuestCall::send_show_sound(const Page& page, const std::atomic<bool>& ended) {
  prefer_this_thread();
  std::unique_ptr<GuestSound> sound;
  Clock::time_point due;
  std::vector<int16_t> samples;
  while (!ended) {
    if (!is_connected_) {
      sound.reset();
      std::this_thread::sleep_for(50ms);
      continue;
    }
    if (!sound) {
      sound = app_.audio->open_guest_sound("call-" + source_.room);
      // Starts afresh with each connection, so the time without a guest doesn't count as missed.
      due = Clock::now();
    }
    due += 20ms;
    std::this_thread::sleep_until(due);
    // What could not be sent in time is left out: it would stay as a delay for the whole call.
    if (const auto missed = (Clock::now() - due) / 20ms; missed > 2) {
      // When 90 ms late, missed is 4: 3840 frames are read and dropped, and due moves on by 80 ms.
      // Up to 2 missed steps are still sent, one right after the other.
      sound->read(static_cast<size_t>(missed) * frames_sent, samples);
      due += missed * 20ms;
    }
    sound->read(frames_sent, samples);
    feed_->note_returned(samples);
    if (!page->send({reinterpret_cast<const uint8_t*>(samples.data()), samples.size() * sizeof(int16_t)})) return page->stop();  // it connects anew
  }
}

void GuestCall::set_seen(bool seen) {
  if (is_seen_.exchange(seen) == seen) return;
  // Without a connection the flag alone is kept, and serve_page() sends it when the page connects.
  if (const Page page = page_.copy()) (void)page->send(seen ? "full" : "small");
}

void GuestCall::look_after_return_picture(uint64_t screen) {
  const auto now = Clock::now();
  if (has_guest_) last_guest_ = now;
  // A guest who loads the page again finds it running.
  if (now - last_guest_.load() > 5s) return picture_.stop();
  if (const auto shown = picture_.show(screen); !shown) log_warn("zuno::calls", "return picture: {}", shown.error().full());
}

}  // namespace zuno
