#include "output/web_pair.h"

#include <utility>

namespace zuno {

bool WebPair::put_on_air(const std::string& url, bool keep_program_window) {
  const bool was_on_air = std::exchange(on_air, true);
  if (was_on_air && program().url == url && !program().failed) return false;
  painted = false;
  // What the operator has seen in Preview goes on air in the state it is in.
  const bool instant = preview().url == url && preview().ready();
  if (instant || (keep_program_window && program().url != url)) swapped = !swapped;
  program().url = url;
  // Preview's next page has not been named yet: the one that was taken is not loaded once more for a moment.
  if (wanted == url) wanted = preview().url;
  if (program().failed) program().loaded.clear();
  if (preview().failed && preview().url == url) {  // it has left the air, and is loaded anew as well
    preview().url.clear();
    preview().loaded.clear();
  }
  return instant;
}

bool WebPair::update_preview() {
  if (preview().url == wanted) return false;
  if (!on_air && !wanted.empty() && program().url == wanted) {
    swapped = !swapped;
    program().url.clear();
    return true;
  }
  preview().url = wanted;
  return false;
}

}  // namespace zuno
