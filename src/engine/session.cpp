#include "engine/session.h"

#include "base/text.h"

namespace zuno {

std::string_view session_state_name(SessionState state) {
  switch (state) {
    case SessionState::Idle: return "Idle";
    case SessionState::Loading: return "Loading";
    case SessionState::Ready: return "Ready";
    case SessionState::Error: return "Error";
  }
  return "";
}

Result<> SourceSession::video_op(const VideoOp&) {
  return fail(tr("this source is not a video", "nguồn này không phải video"));
}

}  // namespace zuno
