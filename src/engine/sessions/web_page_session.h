#pragma once

#include <string>

#include "engine/session.h"
#include "engine/sessions/context.h"

namespace zuno {

// A web page: a Canva design, any other address, a page file, or a guest call. The page loads in the channel's
// web windows while the session is Ready already; what it is doing there nobody can ask, so the hint in the
// session's warning tells the operator what to expect.
class WebPageSession : public SourceSession {
 public:
  WebPageSession(CuePtr cue, bool live, ContextPtr context);
  Result<> prepare(uint32_t start_index) override;
  SessionInfo status() override;
  RenderSpec output_view() override;
  Result<> next_step() override { return step(true); }
  Result<> prev_step() override { return step(false); }
  Result<> next_item() override { return next_step(); }
  Result<> prev_item() override { return prev_step(); }
  Result<> video_op(const VideoOp& op) override;
  bool poll() override;

 private:
  std::optional<std::string_view> hint() const;
  bool look_for_guest();
  Result<> step(bool forward);

  ContextPtr context_;
  SessionState state_ = SessionState::Idle;
  std::optional<std::string> error_;
  Opening<bool> looking_;  // whether the source is a file
  std::string url_;
  std::string refused_file_;  // which the page wanted and did not get
  const bool is_canva_;
  bool is_call_ = false, is_guest_there_ = false, has_guest_come_ = false;
  bool was_online_ = true, was_canva_ready_ = false;
};

}  // namespace zuno
