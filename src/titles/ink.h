#pragma once

#include <string>
#include <string_view>

#include "engine/services.h"
#include "state/app.h"

namespace zuno {

// The pen with which the operator draws over Program, as a page and the console know it.
struct InkState {
  bool on = false;
  std::string tool = "pen";  // or "marker", "laser"
  std::string color = "#ef4444";
  float width = 4;         // thousandths of the picture's width
  bool auto_clear = true;  // the drawing goes when Program changes
};
const JsonShape& json_shape(const InkState*);

// One pen for all screens, and it draws on the active one. What has been drawn stays on its own screen, also when the
// pen is off, until it is cleared. Any thread may call these; none of them waits.
InkState get_ink_state();
void apply_ink_state(App& app, InkState state);
// "undo" or "clear".
Result<> run_ink_command(App& app, std::string_view command);
// A pointer over the picture, whose area is 0 to 1: "down", "move", "up", "hover" or "leave". Nothing while the pen is off.
void send_ink_pointer(App& app, std::string_view kind, float x, float y);
// The pen is on, or there is something drawn on any screen.
bool is_ink_active();
uint64_t ink_strokes(App& app);  // on the active screen

void add_ink_commands(App& app);
// Clears what was drawn when Program shows something else.
void add_ink_services(App& app, EngineServices& services);

}  // namespace zuno
