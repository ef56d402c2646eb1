#pragma once

#include <memory>
#include <optional>

#include "engine/services.h"
#include "output/channels.h"

namespace zuno {

// Makes the channel's Program show the view, with the transition of the take that brings it or else with the
// screen's own. On an error the screen keeps what it showed before.
Result<> set_program_render(OutputChannel& channel, const RenderSpec& render, const CuePtr& cue,
                            std::optional<Transition> transition = {});
// Sends the page what is on Program again; the second also whether the output is released.
void resend_program_render(OutputChannel& channel);
void resend_program_state(OutputChannel& channel);
// The page has drawn the render event with that number, or a later one.
void program_page_shown(OutputChannel& channel, uint64_t id);

// What the engine needs of the screens.
void add_output_services(App& app, EngineServices& services);

}  // namespace zuno
