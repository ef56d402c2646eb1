#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "engine/session.h"
#include "output/channels.h"

namespace zuno {

// Makes the channel's Program show the view. On an error the screen keeps what it showed before.
Result<> set_program_render(OutputChannel& channel, const RenderSpec& render, const CuePtr& cue);
// Sends the page what is on Program again.
void resend_program_render(OutputChannel& channel);

// The engine's road to a channel's screen.
std::unique_ptr<OutputSink> make_output_sink(ChannelPtr channel);

// Called on a worker whenever another cue, or none, has come on Program of a channel.
using ProgramChange = std::function<void(App& app, std::optional<Uuid> left, std::optional<Uuid> came)>;
void on_program_change(ProgramChange listener);  // during set-up

}  // namespace zuno
