/*
 * Changes a channel's curtain while keeping its stored state, its page and its window in step.
 * Every change ends in change_curtain, which stores the mode under a new event number, sends the
 * event to the curtain's page and has the windows arranged. When a lowered curtain is raised, it
 * first waits for curtain_page_shown to report that number. The wait blocks the calling thread, so
 * the report has to arrive on another one. The channel's lock is released before each wait, and
 * the event number is compared again afterwards to notice a change made meanwhile.
 */
#include "output/curtain.h"

#include <condition_variable>
#include <map>
#include <thread>

#include "base/answer_in_time.h"
#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "engine/media_file.h"
#include "engine/requests.h"
#include "output/arrange.h"
#include "output/geometry.h"
#include "output/output_capture.h"
#include "output/output_windows.h"
#include "output/page_drawn.h"
#include "output/page_events.h"
#include "output/status.h"
#include "platform/file_scope.h"
#include "platform/picture_files.h"
#include "platform/web_window.h"
#include "platform/window_tools.h"
#include "state/app.h"
#include "state/data_dir.h"
#include "state/events.h"

namespace zuno {

namespace {
using namespace std::chrono_literals;

// The last event that each curtain page has drawn, by window number.
struct DrawnCurtains {
  std::mutex lock;
  std::condition_variable changed;
  std::map<ScreenId, uint64_t> events;

  void note(ScreenId window, uint64_t event) {
    std::lock_guard held(lock);
    // A late report of an older event cannot undo a newer one: after 7, a report of 5 leaves 7.
    events[window] = std::max(events[window], event);
    // Waits for different windows share this one condition variable, so all are woken and each
    // checks its own window.
    changed.notify_all();
  }
  void wait_for(ScreenId window, uint64_t event, std::chrono::milliseconds limit) {
    std::unique_lock held(lock);
    // A window that has never reported is entered here as 0 and so waits until its first report.
    // When the limit passes, the function returns just the same and does not say so.
    changed.wait_for(held, limit, [&] { return events[window] >= event; });
  }
};
DrawnCurtains& drawn_curtains() {
  // It is never destroyed, so a thread that still waits or reports while the process exits finds
  // the mutex alive.
  static DrawnCurtains& all = *new DrawnCurtains;
  return all;
}

void emit_curtain(const OutputChannel& channel, uint64_t number, const CurtainEvent& event) {
  emit_state(window_label("curtain", channel), "curtain", number, record_to_text(event));
}

// Raised before its picture is there, it would be black. The page hands it over a little before the window shows it.
void wait_until_drawn(const OutputChannel& channel, const CurtainEvent& event) {
  // An event with a picture gets up to 3 s, one without only 250 ms. A page that stays silent
  // delays the curtain but does not prevent it.
  drawn_curtains().wait_for(channel.window_number, event.id, event.image ? 3s : 250ms);
  const std::string label = window_label("curtain", channel);
  if (const auto place = event.image ? get_window_rect(native_window(label)) : std::nullopt) wait_until_page_drawn(label, place->w, 2s);
}

// The curtain is raised only once its page shows the picture, and the page drops it only once the curtain is down:
// the audience never sees one without the other. An operator's choice is dropped when another one has followed it.
void change_curtain(OutputChannel& channel, CurtainMode mode, std::optional<std::string> image,
                    std::optional<uint64_t> choice = std::nullopt) {
  CurtainEvent event{std::string(curtain_mode_name(mode)), image};
  if (image) allow_file(*image);
  const bool raise = mode != CurtainMode::None;
  bool was_up = false;
  {
    auto state = channel.state.lock();
    // If choice 11 is still capturing its picture when choice 12 is made, 11 ends here and changes
    // nothing. Automatic changes pass no number and skip this test. It shares the lock with the
    // writes below, so no newer choice can slip in between.
    if (choice && *choice != state->curtain_choice) return;
    state->curtain = mode;
    state->curtain_image = std::move(image);
    state->curtain_number = event.id = next_state_number();
    was_up = state->curtain_up;
    // Cleared before the windows are arranged, so that the arrangement already takes the curtain
    // down; the page hears of it afterwards.
    if (!raise) state->curtain_up = false;
  }
  if (raise) {
    emit_curtain(channel, event.id, event);
    // A curtain that is already up stays up, and its page simply goes over to the new picture, so
    // there is nothing to wait for.
    if (!was_up) {
      wait_until_drawn(channel, event);
      auto state = channel.state.lock();
      // The lock was free during the wait. If another change has come since, this older one must
      // not raise the window over a state that is no longer its own.
      if (state->curtain_number == event.id) state->curtain_up = true;
    }
  }
  arrange_output_windows(channel);
  wait_until_arranged();
  if (!raise) emit_curtain(channel, event.id, event);
  emit_output_status(channel);
  log_info("zuno::output", "{}{}", tr("Curtain: ", "Màn che: "), curtain_mode_name(mode));
}
}  // namespace

// The picture chosen for STILL, in a form that the pages show; none stands for black.
static std::optional<std::string> find_still_picture(OutputChannel& channel) {
  const auto chosen = get_output_settings(channel).still_image;
  if (!chosen) {
    log_warn("zuno::output", "{}", tr("No STILL image selected - using Black", "Chưa chọn ảnh STILL - dùng màn đen"));
    return {};
  }
  // A missing file and one that cannot be turned into a displayable picture both end as an empty
  // text, and so in the same error and the black curtain.
  const std::string shown = is_file(*chosen) ? channel.app.displayable_image(*chosen) : "";
  if (!shown.empty()) return shown;
  log_error("zuno::output", "{}", trf("The STILL image was not found or cannot be shown - using Black: {}",
                                      "Không tìm thấy hoặc không hiện được ảnh STILL - dùng màn đen: {}", valid_utf8(*chosen)));
  return {};
}

Result<> set_curtain(OutputChannel& channel, CurtainMode mode) {
  // The number is stored before the slow work of getting the picture, so that a later choice
  // overtakes this one even while it is still busy.
  const uint64_t choice = channel.state.lock()->curtain_choice = next_state_number();
  std::optional<std::string> image;
  if (mode == CurtainMode::Hold) image = TRY(capture_hold_frame(channel));
  if (mode == CurtainMode::Still) {
    // The lambda holds its own handle to the channel, so the search may outlast this wait. No
    // answer in time is an error and leaves the curtain as it was, whereas an answer without a
    // picture goes on and gives black.
    auto found = answer_in_time(take_limit, [screen = channel.shared_from_this()] { return find_still_picture(*screen); });
    if (!found) return fail(tr("STILL: the image's drive does not answer", "STILL: ổ đĩa chứa ảnh không trả lời"), not_ready_in_time());
    image = std::move(*found);
  }
  change_curtain(channel, mode, std::move(image), choice);
  return {};
}

Result<> hold_automatically(OutputChannel& channel) {
  if (get_curtain_mode(channel) != CurtainMode::None) return {};
  // The mode is tested before the capture to spare the work, and again in hold_picture because the
  // capture takes time.
  hold_picture(channel, TRY(capture_hold_frame(channel)));
  return {};
}

void hold_picture(OutputChannel& channel, std::string image) {
  // The operator may have chosen a curtain meanwhile, and that choice stands.
  if (get_curtain_mode(channel) == CurtainMode::None) change_curtain(channel, CurtainMode::Hold, std::move(image));
}

void lift_hold(OutputChannel& channel) {
  // Black and Still are left alone. Since no choice number is passed, curtain_choice stays as it
  // is, and a curtain whose picture is still being fetched can go up afterwards.
  if (get_curtain_mode(channel) == CurtainMode::Hold) change_curtain(channel, CurtainMode::None, std::nullopt);
}

Result<std::string> capture_hold_frame(OutputChannel& channel) {
  auto picture = capture_whole_output(channel);
  if (!picture) return fail(tr("cannot capture the output", "không chụp được đầu ra"));
  // Each channel has one file: window number 3 writes to hold-3.png every time.
  auto path = data_subdir("cache") / fmt::format("hold-{}.png", channel.window_number);
  TRY(write_png(path, *picture));
  return path.string();
}

void resend_curtain(OutputChannel& channel) {
  CurtainEvent event;
  uint64_t number = 0;
  {
    auto state = channel.state.lock();
    number = next_state_number();
    // The message gets a fresh number, but the event keeps the number of the last change. The page
    // therefore reports the number that change_curtain may be waiting for.
    event = {std::string(curtain_mode_name(state->curtain)), state->curtain_image, state->curtain_number};
  }
  emit_curtain(channel, number, event);
}

void curtain_page_shown(OutputChannel& channel, uint64_t id) { drawn_curtains().note(channel.window_number, id); }

}  // namespace zuno
