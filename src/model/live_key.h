#pragma once

#include <string>

#include "base/strings.h"
#include "model/cue.h"

namespace zuno {

// By which a live input is known to whoever plays it. Virtual copies of an input share its receiver.
inline std::string live_key(const Cue& cue) { return cue.opts.virtual_of.value_or(cue.id).text(); }

// Whether a live input shows something of this computer: another screen's Program, a monitor, a window.
inline bool is_of_this_machine(const Cue& cue) {
  const std::string source = lower_ascii(cue.source);
  return source.starts_with("mix:") || source.starts_with("desk://");
}

}  // namespace zuno
