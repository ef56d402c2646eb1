#pragma once

#include <optional>
#include <string>

#include "base/uuid.h"
#include "state/app.h"

namespace zuno {

// An image sequence stands in the show as a title whose page plays a folder of pictures.

struct SequenceDraft {
  std::optional<Uuid> id;  // none: a new input
  std::string folder;
  float fps = 30;
  bool loop = true;
  std::string name;  // without one, the folder's
};
Result<Uuid> save_sequence(App& app, const SequenceDraft& draft);

// Writes the pages that a show brought from elsewhere has not got here yet. Without its pictures a sequence gets none:
// so it is refused, instead of being black on air.
Result<> write_sequence_pages(App& app);

}  // namespace zuno
