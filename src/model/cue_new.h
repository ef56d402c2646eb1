#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "model/cue.h"

namespace zuno {

// New cues with a fresh identifier. They fail only when the system has no random bytes.

// Of the cue that shows a file, by its ending; none for one that no cue can show.
std::optional<SourceKind> kind_of_file(std::string_view path);

// From a file's path or a web address, by its extension; no cue when the text names nothing that a cue can
// show. `source` is the text byte for byte.
Result<std::optional<Cue>> new_cue_from_path(std::string_view text);
// A camera, muted. `source` is its label.
Result<Cue> new_cue_with_source(std::string_view source, CameraCfg camera, std::string_view name);
// A network input. Without a name it is called after its address, less what may be secret in it.
Result<Cue> new_stream_cue(std::string_view address, std::string_view name);

// The host that tells whether the Canva web site can be reached.
inline constexpr std::string_view canva_web_host = "www.canva.com";
// Whether an address names one of the Canva web site's hosts.
bool is_canva_address(std::string_view address);
// Any link to a design on the Canva web site becomes the one that views it; other texts come back trimmed.
std::string normalize_canva_link(std::string_view text);

}  // namespace zuno
