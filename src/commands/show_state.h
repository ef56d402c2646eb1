#pragma once

#include "output/channels.h"
#include "state/app.h"

namespace zuno {

// The state of the show with what this screen shows; null: there is none yet.
ShowState read_show_state(App& app, const ChannelPtr& screen, Freshness freshness);

// During set-up: hands the state to the rooms before this one, through App.
void offer_show_state(App& app);

}  // namespace zuno
