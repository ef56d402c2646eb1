#pragma once

#include "base/result.h"
#include "cast/start_pipeline.h"
#include "network/live_channel.h"

namespace zuno {

// Shows pictures that the program makes itself as a live input: another screen's Program, the return picture of a call.
// `order` says which, under what name and at what rate; its label stands in the channel's status, before the size. Runs
// until the engine's pipeline of that name is stopped. The channel gets no sound.
Result<> start_live_output(CastEngine& engine, PipelineOrder order, LiveChannelPtr channel);

}  // namespace zuno
