/*
 * Shows sources that arrive live and have no pages. A camera is ready as soon as it is prepared,
 * while a network input is started in the background through open(), and poll() collects the
 * answer and tries again after a failure. After that each poll() compares what the receiver
 * reports with what was said last, and status() passes on the difference between waiting for a
 * first picture and standing still after one. A source that cannot be shown just reports its
 * reason.
 */
#include "engine/sessions/live_session.h"

#include <algorithm>
#include <cmath>

#include "base/text.h"
#include "model/live_key.h"

namespace zuno {

namespace {
// Counted from the poll() that collects the failure, not from the start of the attempt.
constexpr std::chrono::seconds try_again_after{2};
}

Result<> CameraSession::prepare(uint32_t) {
  state_ = SessionState::Ready;
  return {};
}

SessionInfo CameraSession::status() {
  SessionInfo info;
  info.state = state_;
  info.playing = true;
  return info;
}

RenderSpec CameraSession::output_view() {
  if (state_ != SessionState::Ready) return RenderNone{};
  return describe_source(*cue(), {});
}

StreamSession::StreamSession(CuePtr cue, bool live, ContextPtr context)
    : SourceSession(std::move(cue), live), context_(std::move(context)) {}

Result<> StreamSession::prepare(uint32_t) {
  state_ = SessionState::Loading;
  open();
  return {};
}

void StreamSession::open() {
  opening_.start(*context_, [cue = cue(), services = context_->services] { return services->start_live_input(*cue); });
}

// True when there is something else to say.
bool StreamSession::look_at_sender() {
  std::optional<std::string> note, silence;
  if (state_ == SessionState::Ready) {
    const LiveInputStatus input = context_->services->live_input_status(live_key(*cue()));
    // Sticks once set: a sender lost later counts in Program as a picture standing still, not as
    // one still awaited.
    has_come_ |= input.receiving;
    if (!input.receiving && has_come_ && is_live()) {
      silence = is_of_this_machine(*cue()) && !input.text.empty()
                    ? input.text
                    : trf("{} has stopped sending, the picture stands still", "{} đã ngừng gửi, hình đứng yên", cue()->display_name);
    } else if (!input.receiving && input.text.empty()) {
      note = tr("Waiting for the stream...", "Đang chờ luồng...");
    } else if (!input.receiving) {
      note = input.text;
    }
  }
  // Compared before the moves below empty both locals.
  const bool changed = note != warning_ || silence != silence_;
  warning_ = std::move(note);
  silence_ = std::move(silence);
  return changed;
}

bool StreamSession::poll() {
  bool changed = false;
  if (auto result = opening_.take()) {
    state_ = *result ? SessionState::Ready : SessionState::Error;
    error_.reset();
    if (*result) {
      address_ = std::move(**result);
    } else {
      error_ = result->error().full();
      next_try_ = std::chrono::steady_clock::now() + try_again_after;
    }
    changed = true;
  }
  // Whoever has its port or its screen's number at the moment may let go of it.
  const bool waits = state_ == SessionState::Error && !opening_.running();
  // state_ stays Error during the new attempt, so the old reason remains readable until an answer
  // replaces it.
  if (waits && std::chrono::steady_clock::now() >= next_try_) open();
  // look_at_sender() stands first so that || cannot skip it when changed is already true.
  return look_at_sender() || changed;
}

SessionInfo StreamSession::status() {
  SessionInfo info;
  info.state = state_;
  info.error = error_ ? error_ : silence_;
  info.warning = warning_;
  info.playing = true;
  info.video = VideoFlags{false, cue()->muted, cue()->volume};
  return info;
}

Result<> StreamSession::video_op(const VideoOp& op) {
  if (auto* mute = std::get_if<VideoMute>(&op)) {
    edit_cue([&](Cue& cue) { cue.muted = mute->on; });
  } else if (auto* volume = std::get_if<VideoVolume>(&op); volume && !std::isnan(volume->v)) {
    // NaN is kept out above because clamp passes it through and converting it to an integer is
    // undefined. 130 becomes 100, 42.7 becomes 42.
    edit_cue([&](Cue& cue) { cue.volume = static_cast<uint8_t>(std::clamp(volume->v, 0.0f, 100.0f)); });
  }
  return {};
}

RenderSpec StreamSession::output_view() {
  if (state_ != SessionState::Ready) return RenderNone{};
  auto view = std::get<RenderStream>(describe_source(*cue(), address_));
  // Preview is muted whatever the cue says; in Program the cue's own setting holds.
  view.muted |= !is_live();
  return view;
}

SessionInfo UnavailableSession::status() {
  SessionInfo info;
  info.state = SessionState::Error;
  info.error = reason_;
  return info;
}

}  // namespace zuno
