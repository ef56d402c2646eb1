#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "capture/frame_reader.h"
#include "model/source_text.h"

namespace zuno {

struct App;

// Keeps a source alive for a pipeline. Hidden screens are shared by all who use the same source, and go with the last.
using SourceHold = std::shared_ptr<void>;

// The same source for something that goes on for long: it keeps to the screen that is named now when others are removed.
std::string keep_to_screen(App& app, std::string_view text);

// A recording must not begin with black: it waits up to five seconds for the first picture of a new hidden screen. What
// runs all day begins without.
enum class Beginning { WithPicture, AtOnce };

// Makes the picture of a source exist before a pipeline takes it; may wait for windows. A hidden screen is made in the
// size asked for by the first who needs it. Fails with a text for the operator.
Result<SourceHold> prepare_capture_source(App& app, std::string_view text, uint32_t width, uint32_t height,
                                          Beginning beginning = Beginning::WithPicture);

// The operator has chosen this source: when it is a monitor, some desktops ask him whether Zuno may show it.
void ask_for_monitor(std::string_view text);
// Why a source that something is taken from shows nothing, for the operator.
std::optional<std::string> source_problem(std::string_view text);

// What shows the source now. Any thread, never waits.
CaptureTarget resolve_capture_target(App& app, std::string_view text);

// The inputs that play on hidden screens at present, as "in:ID".
std::vector<std::string> hidden_inputs();

}  // namespace zuno
