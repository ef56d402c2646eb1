/*
 * Starts a live input's receiver and writes the stream it brings into film files. The recording
 * looks up the input's channel until there is one, writes the backlog that comes with the
 * subscription, then the pieces as they arrive. A stream that ends while the recording goes on
 * leads back to the lookup, and the next one gets a file of its own. The stop flag is shared with
 * the thread's owner, and it ends the loops only between their steps.
 */
#include "replay/live_recorder.h"

#include <chrono>
#include <thread>

#include "containers/fragment_file.h"
#include "live/live_inputs.h"
#include "network/live_channel.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;
constexpr size_t most_waiting = 600;  // pieces, while the disk is busy
constexpr auto try_again_after = 1s;

// The channel's next piece; none once the stream has ended, or the recording and all that had come until then.
std::optional<LivePiece> next_piece(const LiveSubscription& stream, const std::atomic<bool>& stop) {
  while (true) {
    // Read before the wait: a stop that comes during it costs one more round without waiting,
    // which still takes what is queued.
    const bool last = stop;
    auto piece = stream.pieces.receive_for(last ? 0ms : 200ms);
    if (piece) return std::move(*piece);
    if (last || piece.state == ReceiveState::Closed) return {};
  }
}

Result<> record_stream(const LiveSubscription& stream, InputFiles& files, const std::atomic<bool>& stop) {
  std::optional<LivePiece> piece;
  size_t next = 0;
  const auto advance = [&] {
    piece = next < stream.backlog.size() ? std::optional(stream.backlog[next++]) : next_piece(stream, stop);
    return piece.has_value();
  };
  if (!advance()) return {};  // not a single picture: no file

  TRY(files.open_next("mp4"));
  FragmentFile film([&](uint64_t offset, std::vector<uint8_t> bytes) { return files.write(offset, std::move(bytes)); });
  Result<> written = film.begin(*stream.init);
  do {
    if (written) written = film.add(*piece->data, piece->came, piece->after_pause);
  } while (written && advance());
  if (written) written = film.finish();
  // Closed after a failed write too; the earlier error is the one answered.
  const Result<> closed = files.close();
  return written ? closed : written;
}

}  // namespace

bool start_receiver(App& app, const Cue& cue, const std::atomic<bool>& stop, const std::function<void(const std::string&)>& failed) {
  std::string said;
  for (auto next = std::chrono::steady_clock::now(); !stop; std::this_thread::sleep_for(100ms)) {
    if (std::chrono::steady_clock::now() < next) continue;
    const auto started = start_live_input(app, cue);
    if (started) return true;
    const std::string reason = started.error().full();
    // The exchange gives back the reason told before, so a failure that repeats each second is
    // told once; reasons A, A, B, A are told three times.
    if (std::exchange(said, reason) != reason) failed(reason);
    next = std::chrono::steady_clock::now() + try_again_after;
  }
  return false;
}

void record_live_input(const std::string& key, InputFiles& files, const std::atomic<bool>& stop) {
  while (!stop) {
    const LiveChannelPtr channel = find_live_channel(key);  // a new one whenever its receiver was started anew
    const auto stream = channel ? channel->subscribe_live_channel(NewFormat::End, most_waiting) : std::nullopt;
    if (!stream) {
      std::this_thread::sleep_for(100ms);
    } else if (!record_stream(*stream, files, stop)) {
      // Only a failed file ends the recording before it is stopped.
      return;
    }
  }
}

}  // namespace zuno
