#pragma once

#include <chrono>
#include <optional>
#include <string>

#include "engine/session.h"
#include "engine/sessions/context.h"

namespace zuno {

// A camera of this computer; the page opens it.
class CameraSession : public SourceSession {
 public:
  using SourceSession::SourceSession;
  Result<> prepare(uint32_t start_index) override;
  SessionInfo status() override;
  RenderSpec output_view() override;

 private:
  SessionState state_ = SessionState::Idle;
};

// A network input. Its receiver belongs to the live inputs; the page shows its live picture.
class StreamSession : public SourceSession {
 public:
  StreamSession(CuePtr cue, bool live, ContextPtr context);
  Result<> prepare(uint32_t start_index) override;
  SessionInfo status() override;
  RenderSpec output_view() override;
  Result<> video_op(const VideoOp& op) override;
  bool poll() override;

 private:
  void open();
  bool look_at_sender();

  ContextPtr context_;
  SessionState state_ = SessionState::Idle;
  std::optional<std::string> error_, warning_;
  std::optional<std::string> silence_;  // the audience sees a picture that stands still
  bool has_come_ = false;               // anything at all
  Opening<std::string> opening_;
  std::chrono::steady_clock::time_point next_try_;  // after a failure
  std::string address_;
};

// A source that this program cannot show yet: the cue stands in Preview and says so.
class UnavailableSession : public SourceSession {
 public:
  UnavailableSession(CuePtr cue, bool live, std::string reason)
      : SourceSession(std::move(cue), live), reason_(std::move(reason)) {}
  Result<> prepare(uint32_t) override { return fail(reason_); }
  SessionInfo status() override;
  RenderSpec output_view() override { return RenderNone{}; }

 private:
  std::string reason_;
};

}  // namespace zuno
