#include "shell/window_events.h"

#include "commands/multiview.h"
#include "output/arrange.h"
#include "output/walls.h"
#include "output/web_pages.h"
#include "state/events.h"

namespace zuno {

namespace {

// The one window that the operator opens and closes like any other: the preview and sign-in of design pages.
constexpr std::string_view sign_in_window = "canva-preview";

// Closing the console is a question to the operator; the windows of the screens stay until the program itself
// closes them.
bool may_close(App& app, std::string_view label) {
  if (label == sign_in_window) return true;
  switch_multiview_off(app, label);
  if (label != "main") return false;
  if (!app.exiting) emit_event("main", "confirm-exit", "null");
  return app.exiting;
}

}  // namespace

void remember_multiview_place(AppSettings& settings, std::string_view label, Rect place) {
  if (label != "multiview" && label != "multiview2") return;
  MultiviewCfg& view = label == "multiview" ? settings.multiview : settings.multiview2;
  if (view.mode != "window") return;
  if (place.w >= 320 && place.h >= 180) {
    view.win_w = uint32_t(place.w);
    view.win_h = uint32_t(place.h);
  }
  // Far outside is where windows are parked.
  if (place.x >= -9999 && place.y >= -9999) {
    view.win_x = place.x;
    view.win_y = place.y;
  }
}

WebWindowEvents make_window_events(App& app) {
  WebWindowEvents events;
  events.close_requested = [&app](const std::string& label) { return may_close(app, label); };
  // Another window may have come between those of a screen. The input view stays above them all.
  events.focus_gained = [&app](const std::string& label) {
    if (label != sign_in_window && label != "inputview") arrange_all_outputs(app);
  };
  events.moved_or_resized = [&app](const std::string& label) {
    if (label == walls[0].label && is_on_screen_of_show(walls[0])) return;  // its window belongs elsewhere
    if (auto place = web_window_rect(label)) remember_multiview_place(*app.shared->settings.lock(), label, *place);
  };
  events.navigation_ended = [&app](const NavigationEnd& end) {
    if (!end.cancelled) web_page_loaded(app, end.label, end.ok);
  };
  return events;
}

}  // namespace zuno
