#pragma once

#include "state/app.h"

namespace zuno {

// The functions that change titles: SetText, SetImage, SetColor, scores, countdowns, TitleBeginAnimation.
void add_title_functions(App& app);

// Tells the console what a function did to a title, and with an error why it did not; hands the outcome on.
Result<> report_title_change(std::string_view event, Json::Object change, Result<> done);

}  // namespace zuno
