#pragma once

#include <memory>
#include <optional>
#include <utility>

#include "base/worker_pool.h"

namespace zuno {

// What `work` answers; nothing when it needs longer than `patience`, because it waits for a drive that has gone away. Then
// it goes on alone, with what it owns.
template <class Work>
auto answer_in_time(std::chrono::milliseconds patience, Work work) -> std::optional<decltype(work())> {
  const auto answer = std::make_shared<std::optional<decltype(work())>>();
  const auto end = start_blocking([answer, work = std::move(work)] { answer->emplace(work()); });
  if (end.wait_for(patience) != std::future_status::ready) return {};
  return std::move(*answer);
}

}  // namespace zuno
