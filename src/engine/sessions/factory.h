#pragma once

#include <memory>

#include "engine/session.h"
#include "engine/sessions/context.h"

namespace zuno {

// Makes the session that fits a cue, for one channel.
std::unique_ptr<SessionFactory> make_session_factory(ContextPtr context);

}  // namespace zuno
