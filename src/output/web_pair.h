#pragma once

#include <array>
#include <chrono>
#include <string>

#include "base/json.h"

namespace zuno {

// A web window and the page in it.
struct WebPage {
  std::string url;  // what it is to show; empty: nothing

  // What has been done to the window so far; the placing thread brings it in line.
  std::string loaded;
  bool loading = false;
  std::chrono::steady_clock::time_point began;  // when it was asked for
  Json late_values;       // of a title, which came while it was loading
  bool failed = false;    // it could not be loaded: a take tries again
  bool prepared = false;  // the loaded page may be shown; a design takes a while
  bool muted = false;
  bool typed_into = false;  // the operator has it in Preview and gave it the keyboard
  double zoom = 1;

  // The window holds the page that it is to show. A page that was only wanted away for a moment is still there.
  bool ready() const { return prepared && loaded == url && !url.empty(); }
};

// The two web windows of a channel. One has the Program role, the other the Preview role; the roles change, so that
// a page loaded in Preview goes on air, and comes back, without loading again.
struct WebPair {
  std::array<WebPage, 2> windows;  // canva-{N}, canvapvw-{N}
  bool swapped = false;            // Program is in the second
  bool on_air = false;   // Program shows a web page; else its window keeps the last one, hidden and mute
  bool painted = false;  // the page on air has been drawn at the output's size
  std::string wanted;    // what Preview is to show

  WebPage& program() { return windows[swapped]; }
  WebPage& preview() { return windows[!swapped]; }
  const WebPage& program() const { return windows[swapped]; }
  const WebPage& preview() const { return windows[!swapped]; }

  // Program shows `url` from now on, and what Preview shows is told next. True when the page was ready in Preview and only the roles had to change. A window
  // that must be kept, since the audience is looking at it, loads nothing: the other one takes over.
  bool put_on_air(const std::string& url, bool keep_program_window);
  void take_off_air() { on_air = painted = false; }
  // Gives the Preview window the page that is wanted there. True when it came back from Program by a change of
  // roles.
  bool update_preview();
};

}  // namespace zuno
