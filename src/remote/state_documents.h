#pragma once

#include "state/app.h"

namespace zuno {

// The state as control programs made for other switchers read it; they rely on every byte of its form.
std::string build_state_xml(const ShowState& state);
// The same for the remote page.
Json build_state_json(const ShowState& state, App& app);
// One value of the XML document by its path ("tazu/inputs/input[2]/@title"); none when there is no such place.
std::optional<std::string> evaluate_xmltext_path(const ShowState& state, std::string_view path);

}  // namespace zuno
