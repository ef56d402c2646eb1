/*
 * Groups cues by their parent folder and visits each group on a thread of its own, waiting up to
 * two seconds before it starts the next. A slow thread goes on after that, even beyond the return,
 * so whatever `visit` and `late` refer to must live long enough.
 */
#include "media/folder_visits.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <future>
#include <memory>
#include <utility>

#include "base/thread.h"

namespace zuno {

void visit_by_folder(const std::vector<CuePtr>& cues, const std::function<void(const Cue&)>& visit,
                     const std::function<void()>& late) {
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::seconds patience(2);
  using Folder = std::pair<std::filesystem::path, std::vector<CuePtr>>;
  std::vector<Folder> folders;  // in the order of the show
  for (const CuePtr& cue : cues) {
    const auto path = std::filesystem::path(cue->source).parent_path();
    auto known = std::ranges::find(folders, path, &Folder::first);
    if (known == folders.end()) known = folders.insert(known, {path, {}});
    known->second.push_back(cue);
  }
  for (auto& [folder, inside] : folders) {
    const auto through = std::make_shared<std::promise<void>>();
    const auto end = through->get_future();
    const auto limit = Clock::now() + patience;
    // The thread takes copies and shares the promise, since this loop may have moved on before it
    // is through.
    start_detached("zuno-folder", [visit, late, inside = std::move(inside), through, limit] {
      for (const CuePtr& cue : inside) visit(*cue);
      through->set_value();
      if (late && Clock::now() >= limit) late();
    });
    end.wait_until(limit);
  }
}

}  // namespace zuno
