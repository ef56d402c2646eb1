/*
 * Chooses a receiver by the scheme of an address and looks after its threads. The table of openers
 * can be extended; the opener it yields returns a `LiveInput`, whose threads end through a shared
 * stop flag. Each thread also holds one end of a channel that closes when it is done, which lets
 * `end` wait with a limit, as a plain join can't.
 */
#include "network/live_input.h"

#include <map>
#include <utility>

#include "base/guarded.h"
#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "network/receivers.h"

namespace zuno {

namespace {

using Openers = std::map<std::string, LiveInputOpener, std::less<>>;

Guarded<Openers>& openers() {
  static Guarded<Openers> all(Openers{
      {"http://", open_hls_input},
      {"https://", open_hls_input},
      {"srt://", open_srt_input},
      {"udp://", open_udp_input},
      {"rtp://", open_udp_input},
      {"rtmp://", open_rtmp_input},
      {"rtsp://", open_rtsp_input},
  });
  return all;
}

}  // namespace

bool StopFlag::wait(std::chrono::milliseconds time) const {
  const auto end = std::chrono::steady_clock::now() + time;
  while (!is_set()) {
    const auto left = end - std::chrono::steady_clock::now();
    if (left <= left.zero()) return false;
    // In steps of 100 ms at most, so a set flag is soon noticed: 250 ms become 100, 100 and 50.
    std::this_thread::sleep_for(std::min<std::chrono::nanoseconds>(left, std::chrono::milliseconds(100)));
  }
  return true;
}

void EndingLog::note(const std::string& text) {
  // Compares with the last reason only: A, A, B, A logs three lines.
  if (std::exchange(last_, text) != text) log_info(target_, "{}", text);
}

LiveInput& LiveInput::operator=(LiveInput&& other) noexcept {
  // Its own threads first: destroying a `std::thread` that is still joinable ends the program.
  end();
  stop_ = std::move(other.stop_);
  threads_ = std::move(other.threads_);
  other.threads_.clear();
  return *this;
}

void LiveInput::end() {
  if (threads_.empty()) return;  // also what was moved from
  stop_.set();
  // One limit for all threads together, not 2 s for each.
  const auto limit = std::chrono::steady_clock::now() + std::chrono::seconds(2);
  for (auto& [thread, ended] : threads_) {
    if (ended.receive_until(limit).state == ReceiveState::Closed) {
      thread.join();
    } else {
      thread.detach();
    }
  }
  threads_.clear();
}

Result<> LiveInput::run(std::string thread_name, std::function<void()> body) {
  // Nothing is ever sent here. The sender lives in the thread's function and closes the channel
  // when that goes.
  auto [running, ended] = make_channel<int>();
  auto thread = TRY(start_thread(std::move(thread_name), [body = std::move(body), running = std::move(running)] { body(); }));
  threads_.push_back({std::move(thread), std::move(ended)});
  return {};
}

Result<LiveInput> open_live_input(const LiveChannelPtr& channel, std::string_view address) {
  const std::string text(trimmed(address));
  const std::string lower = lower_ascii(text);
  LiveInputOpener opener;
  {
    auto all = openers().lock();
    for (const auto& [scheme, open] : *all) {
      // No break: a longer scheme sorts after its own prefix, so the longest match wins.
      if (lower.starts_with(scheme)) opener = open;
    }
  }
  if (!opener) return std::unexpected(unknown_scheme_error());
  // Called without the lock, since opening may wait, and with the address in its original case.
  return opener(channel, text);
}

Error unknown_scheme_error() {
  return Error(tr("the address must start with srt://, rtsp://, rtmp://, udp://, rtp://, http(s)://, ndi:// or omt://",
                  "địa chỉ phải bắt đầu bằng srt://, rtsp://, rtmp://, udp://, rtp://, http(s)://, ndi:// hoặc omt://"));
}

void add_live_input_scheme(std::string scheme, LiveInputOpener opener) {
  // Replaces an opener already there. The scheme must be lower case, as addresses are lowered
  // before the comparison.
  openers().lock()->insert_or_assign(std::move(scheme), std::move(opener));
}

}  // namespace zuno
