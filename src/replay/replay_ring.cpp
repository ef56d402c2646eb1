/*
 * Keeps the latest stretch of encoded pictures and sound in a queue and cuts films out of it. One
 * thread receives messages and pushes them, and each push trims the old end. Other threads find
 * the ring through a shared pointer and ask it for its span or a film. The queue is empty or
 * starts with a key picture, and trimming and writing both rely on that.
 */
#include "replay/replay_ring.h"

#include <algorithm>
#include <chrono>
#include <iterator>

#include "base/guarded.h"

namespace zuno {

namespace {

const EncodedVideoPacket* picture_in(const PipelineMessage& message) { return std::get_if<EncodedVideoPacket>(&message); }
bool is_key_picture(const PipelineMessage& message) {
  const auto* picture = picture_in(message);
  return picture && picture->key;
}

int64_t time_of(const PipelineMessage& message) {
  if (const auto* track = std::get_if<TrackAacPacket>(&message)) return track->packet.time;
  if (const auto* sound = std::get_if<AacPacket>(&message)) return sound->time;
  if (const auto* block = std::get_if<PcmBlock>(&message)) return block->time;
  return picture_in(message)->time;
}

uint64_t size_of(const PipelineMessage& message) {
  if (const auto* track = std::get_if<TrackAacPacket>(&message)) return track->packet.data->size();
  if (const auto* sound = std::get_if<AacPacket>(&message)) return sound->data->size();
  if (const auto* block = std::get_if<PcmBlock>(&message)) return 2 * block->samples->size();
  return picture_in(message)->data->size();
}

// Whoever shows a clip first decodes what lies between its mark and the key picture before: the screen waits so long.
class OftenKeys {
 public:
  explicit OftenKeys(std::function<void()> request) : request_(std::move(request)) {}
  // The limit is 0.95 s. With a key picture at 10'000'000, a picture at 19'500'000 asks for a new
  // one. The time of asking then counts like a key picture, so the pictures that follow don't each
  // ask again while the encoder responds.
  void see(const PipelineMessage& message) {
    const auto* picture = picture_in(message);
    if (!picture) return;
    if (picture->key) last_ = picture->time;
    if (picture->time - last_ < most_between || !request_) return;
    request_();
    last_ = picture->time;
  }

 private:
  static constexpr int64_t most_between = 9'500'000;
  std::function<void()> request_;
  int64_t last_ = 0;
};

Guarded<ReplayRingPtr>& present_ring() {
  static auto* ring = new Guarded<ReplayRingPtr>;  // threads use it until the process ends
  return *ring;
}

}  // namespace

// Until a key picture comes, an empty ring refuses everything, as what depends on an earlier
// picture can't be decoded. The size is read before the move, while the message still has its
// data.
void ReplayRing::push(PipelineMessage message) {
  std::vector<PipelineMessage> dropped;  // let go without the lock
  std::lock_guard held(lock_);
  if (packets_.empty() && !is_key_picture(message)) return;
  bytes_ += size_of(message);
  packets_.push_back(std::move(message));
  trim(dropped);
}

void ReplayRing::set_window(int64_t window) {
  std::vector<PipelineMessage> dropped;
  std::lock_guard held(lock_);
  window_ = window;
  trim(dropped);
}

// The caller holds the lock. Age counts from the newest picture, and a key picture leaves together
// with all that follows it up to the next one. With a window of 300'000'000, the newest picture at
// 400'000'000 and key pictures at 95'000'000 and 105'000'000, the ring then starts at 105'000'000.
// Without a later key picture it ends up empty, and push waits for one.
void ReplayRing::trim(std::vector<PipelineMessage>& dropped) {
  const auto newest = std::ranges::find_if(packets_.rbegin(), packets_.rend(), picture_in);
  if (newest == packets_.rend()) return;
  const int64_t oldest = time_of(*newest) - window_;
  const auto drop = [&] {
    bytes_ -= size_of(packets_.front());
    dropped.push_back(std::move(packets_.front()));
    packets_.pop_front();
  };
  while (!packets_.empty() && time_of(packets_.front()) < oldest) {
    do drop();
    while (!packets_.empty() && !is_key_picture(packets_.front()));
  }
}

std::optional<ReplayRing::Span> ReplayRing::span() {
  std::lock_guard held(lock_);
  const auto last = std::ranges::find_if(packets_.rbegin(), packets_.rend(), picture_in);
  if (last == packets_.rend()) return {};
  const int64_t newest = time_of(*last);
  // A picture time of 50'000'000 is 5 s after `started_`.
  return Span{time_of(packets_.front()), newest, started_ + std::chrono::nanoseconds(newest * 100)};
}

uint64_t ReplayRing::bytes() {
  std::lock_guard held(lock_);
  return bytes_;
}

Result<ReplayRing::Clip> ReplayRing::write(int64_t from, int64_t to, const std::filesystem::path& path) {
  std::vector<PipelineMessage> packets;
  {
    // The lock covers only the choosing and copying of messages; the film is written after it is
    // released, so recording goes on meanwhile.
    std::lock_guard held(lock_);
    if (packets_.empty()) return fail("the replay buffer is empty");
    auto begin = packets_.begin();
    // Finds the last key picture at or before `from`, so that the picture at `from` can be
    // decoded. If `from` is older than the ring, the copy starts at the front.
    for (auto at = begin; at != packets_.end(); ++at) {
      if (is_key_picture(*at) && time_of(*at) <= from) begin = at;
    }
    // Each message is tested by itself: a sound later than `to` does not cut off an earlier
    // picture queued behind it.
    std::copy_if(begin, packets_.end(), std::back_inserter(packets), [to](const auto& packet) { return time_of(packet) <= to; });
  }
  const EncodedVideoPacket* last = nullptr;
  for (const PipelineMessage& packet : packets) {
    if (const auto* picture = picture_in(packet)) last = picture;
  }
  if (!last || last->time < from) return fail("nothing recorded in that time");

  ContainerSettings settings{.width = video_.width, .height = video_.height, .fps = video_.fps, .video_kbps = video_.video_kbps,
                             .audio_kbps = video_.audio_kbps, .sound = sound_, .shown_from = from};
  const ClipPtr file = TRY(write_clip(path, [&](WriteAt write) -> Result<> {
    const auto film = TRY(make_container_writer(settings, std::move(write)));
    for (const PipelineMessage& packet : packets) TRY(film->write(packet));
    return film->finish();
  }));
  // The lead-in before `from` does not count, nor does time older than the ring. The last picture
  // stays for one frame, hence the addition: from 20'000'000 to 69'800'000 at 50 fps is 4.98 +
  // 0.02 = 5 s.
  const int64_t begin = std::max(from, time_of(packets.front()));
  return Clip{file, static_cast<double>(last->time - begin) / 10'000'000 + 1.0 / std::max(video_.fps, 1u)};
}

ReplayRingPtr find_replay_ring() { return present_ring().copy(); }

std::optional<ReplayRing::Span> replay_buffer_span() {
  const ReplayRingPtr ring = find_replay_ring();
  return ring ? ring->span() : std::nullopt;
}

Result<ReplayRing::Clip> read_replay_buffer(int64_t from, int64_t to, const std::filesystem::path& path) {
  const ReplayRingPtr ring = find_replay_ring();
  if (!ring) return fail("the replay buffer is not running");
  return ring->write(from, to, path);
}

void run_replay_ring_thread(const PipelineParts& parts, const ReplayRingPtr& ring) {
  const auto started = std::chrono::steady_clock::now();
  *present_ring().lock() = ring;
  OftenKeys keys(parts.request_key_frame);
  while (!*parts.stop) {
    // The time limit lets the loop see `stop` and refresh the status even when nothing arrives.
    auto message = parts.packets.receive_for(std::chrono::milliseconds(200));
    if (message.state == ReceiveState::Closed) break;
    if (message) {
      keys.see(*message);
      ring->push(std::move(*message.item));
    }
    const uint64_t bytes = ring->bytes();
    auto status = parts.status->lock();
    status->secs = std::chrono::duration<double>(std::chrono::steady_clock::now() - started).count();
    status->bytes = bytes;
  }
  parts.status->lock()->state = PipelineState::Stopped;
  auto present = present_ring().lock();
  if (*present == ring) present->reset();  // a newer one may be at work already
}

}  // namespace zuno
