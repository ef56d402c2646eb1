#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/json.h"
#include "base/result.h"

namespace zuno {

// A title as it is stored and shown.
struct DrawnTitle {
  Json title;
  std::string name;
  std::string page;
  Json live;  // the texts and the clock when nothing else has changed, so that shown pages change in place; else null
};

// What the titles' own script (ui/shared/title-changes.js) makes of a title. It is the console's, too, so both draw the
// same. About a millisecond for each; any thread but the UI thread. Errors are texts for the operator.

// `before` is null for a title that is new; without a name the title gets one from its texts.
Result<DrawnTitle> draw_title(const Json& title, std::string_view name, const Json& before);
// After one of the script's changes; its title is null when that leaves everything as it is.
Result<DrawnTitle> draw_changed_title(const Json& title, std::string_view name, std::string_view change, Json given);
// The place of the first title that a score's or clock's command is for, when it names none.
Result<size_t> find_commanded_title(const std::vector<Json>& titles, std::string_view op);

}  // namespace zuno
