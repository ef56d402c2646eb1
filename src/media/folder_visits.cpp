#include "media/folder_visits.h"

#include <chrono>
#include <filesystem>
#include <future>
#include <map>
#include <memory>

#include "base/thread.h"

namespace zuno {

void visit_by_folder(const std::vector<CuePtr>& cues, const std::function<void(const Cue&)>& visit,
                     const std::function<void()>& late) {
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::seconds patience(2);
  std::map<std::filesystem::path, std::vector<CuePtr>> folders;
  for (const CuePtr& cue : cues) folders[std::filesystem::path(cue->source).parent_path()].push_back(cue);
  for (auto& [folder, inside] : folders) {
    const auto through = std::make_shared<std::promise<void>>();
    const auto end = through->get_future();
    const auto limit = Clock::now() + patience;
    start_detached("zuno-folder", [visit, late, inside = std::move(inside), through, limit] {
      for (const CuePtr& cue : inside) visit(*cue);
      through->set_value();
      if (late && Clock::now() >= limit) late();
    });
    end.wait_until(limit);
  }
}

}  // namespace zuno
