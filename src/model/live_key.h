#pragma once

#include <string>

#include "model/cue.h"

namespace zuno {

// By which a live input is known to whoever plays it. Virtual copies of an input share its receiver.
inline std::string live_key(const Cue& cue) { return cue.opts.virtual_of.value_or(cue.id).text(); }

}  // namespace zuno
