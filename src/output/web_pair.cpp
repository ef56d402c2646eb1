#include "output/web_pair.h"

#include <utility>

namespace zuno {

static void load(WebPage& window, const std::string& url) {
  if (window.url == url) return;
  window.url = url;
  window.ready = false;
}

bool WebPair::put_on_air(const std::string& url, bool both_windows_exist) {
  const bool was_on_air = std::exchange(on_air, true);
  if (was_on_air && program().url == url) return false;
  painted = false;
  // What the operator has seen in Preview goes on air in the state it is in.
  const bool instant = preview().url == url && preview().ready;
  // And nobody loads a page in a window that the audience is looking at: the other one takes over.
  if (instant || (was_on_air && both_windows_exist)) swapped = !swapped;
  load(program(), url);
  return instant;
}

bool WebPair::update_preview() {
  if (preview().url == wanted) return false;
  if (!on_air && !wanted.empty() && program().url == wanted) {
    swapped = !swapped;
    load(program(), "");
    return true;
  }
  load(preview(), wanted);
  return false;
}

}  // namespace zuno
