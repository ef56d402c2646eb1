#pragma once

#include <string>

#include "base/json.h"
#include "state/app.h"

namespace zuno {

// What leaves the process towards a page carries no stored secret: stream keys, pass phrases and passwords are
// empty texts, and the remote control's record says in `passwordSet` whether it has one.
CastConfig without_secrets(CastConfig config);
SocialSettings without_secrets(SocialSettings settings);

Json remote_cfg_for_page(const RemoteCfg& config);
Json settings_for_page(const AppSettings& settings);
// The same as compact text in declared order.
std::string settings_text_for_page(const AppSettings& settings);

// The answer of `get_state`. `outputs` is the list of output statuses, in channel order. The caller then asks the
// engine to send its state again.
Json build_app_state(App& app, Json outputs);

}  // namespace zuno
