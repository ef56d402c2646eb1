#include "engine/sessions/live_session.h"

#include <algorithm>
#include <cmath>

#include "base/text.h"
#include "model/live_key.h"

namespace zuno {

namespace {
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

std::optional<std::string> StreamSession::waiting_note() const {
  if (state_ != SessionState::Ready) return {};
  LiveInputStatus input = context_->services->live_input_status(live_key(*cue()));
  if (input.receiving) return {};
  return input.text.empty() ? std::string(tr("Waiting for the stream...", "Đang chờ luồng...")) : input.text;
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
  if (waits && std::chrono::steady_clock::now() >= next_try_) open();
  auto note = waiting_note();
  if (note != warning_) {
    warning_ = std::move(note);
    changed = true;
  }
  return changed;
}

SessionInfo StreamSession::status() {
  SessionInfo info;
  info.state = state_;
  info.error = error_;
  info.warning = warning_;
  info.playing = true;
  info.video = VideoFlags{false, cue()->muted, cue()->volume};
  return info;
}

Result<> StreamSession::video_op(const VideoOp& op) {
  if (auto* mute = std::get_if<VideoMute>(&op)) {
    edit_cue([&](Cue& cue) { cue.muted = mute->on; });
  } else if (auto* volume = std::get_if<VideoVolume>(&op); volume && !std::isnan(volume->v)) {
    edit_cue([&](Cue& cue) { cue.volume = static_cast<uint8_t>(std::clamp(volume->v, 0.0f, 100.0f)); });
  }
  return {};
}

RenderSpec StreamSession::output_view() {
  if (state_ != SessionState::Ready) return RenderNone{};
  auto view = std::get<RenderStream>(describe_source(*cue(), address_));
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
