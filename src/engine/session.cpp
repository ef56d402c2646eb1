/*
 * Refuses video commands for sessions that do not override video_op().
 */
#include "engine/session.h"

#include "base/text.h"

namespace zuno {

Result<> SourceSession::video_op(const VideoOp&) {
  return fail(tr("this source is not a video", "nguồn này không phải video"));
}

}  // namespace zuno
