/*
 * Asks the NDI and OMT libraries which sources they see, and copies the names before the
 * libraries' own lists go away. Waiting for a library to load counts towards the caller's limit.
 * NDI is listened to until the limit and read once at the end, while OMT is polled until its list
 * has stopped changing.
 */
#include "devices/network_sources.h"

#include <algorithm>
#include <memory>
#include <mutex>
#include <thread>

#include "base/strings.h"
#include "base/text.h"
#include "devices/ndi_library.h"
#include "devices/omt_library.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto rest = 500ms;  // after which a list counts as complete

std::vector<std::string> known_omt_sources(const OmtApi& api) {
  static std::mutex lock;  // the answer is valid until the next call
  std::lock_guard held(lock);
  int32_t count = 0;
  // The list is the library's own, so the lock is held until the names are copied.
  char** addresses = api.discover(&count);
  std::vector<std::string> names;
  for (int32_t i = 0; addresses && i < count; ++i) {
    if (addresses[i]) names.push_back(valid_utf8(addresses[i]));
  }
  std::ranges::sort(names);
  // Finds only neighbours that are equal, hence the sorting before.
  names.erase(std::ranges::unique(names).begin(), names.end());
  return names;
}

}  // namespace

Result<std::vector<std::string>> list_ndi_sources(std::chrono::milliseconds limit) {
  const auto end = Clock::now() + limit;
  wait_for_ndi(limit);
  const NdiRecvApi& api = *TRY(ndi_recv_api());
  const NdiFinderSettings settings{true, nullptr, nullptr};
  // Destroys the finder on each way out, after the names have been copied from its list.
  const std::unique_ptr<NdiFinder, void (*)(NdiFinder*)> finder(api.create_finder(&settings), api.destroy_finder);
  if (!finder) return fail(tr("cannot search for NDI sources", "không tìm được nguồn NDI"));
  while (Clock::now() < end) api.wait_for_sources(finder.get(), 200);
  uint32_t count = 0;
  const NdiSource* sources = api.sources(finder.get(), &count);
  std::vector<std::string> names;
  for (uint32_t i = 0; sources && i < count; ++i) {
    if (sources[i].name) names.push_back(valid_utf8(sources[i].name));
  }
  return names;
}

Result<std::vector<std::string>> list_omt_sources(std::chrono::milliseconds limit) {
  const auto end = Clock::now() + limit;
  wait_for_omt(limit);
  const OmtApi& api = *TRY(omt_api());
  std::vector<std::string> names;
  // If the last change is seen at 200 ms, the answer comes soon after 700 ms. An empty list is
  // waited on until the limit.
  for (auto changed = Clock::now();; std::this_thread::sleep_for(100ms)) {
    auto found = known_omt_sources(api);
    const auto now = Clock::now();
    // Compares whole lists, which works because they are sorted: another order alone is no change.
    if (found != names) {
      changed = now;
      names = std::move(found);
    }
    if (now >= end || (!names.empty() && now - changed >= rest)) return names;
  }
}

}  // namespace zuno
