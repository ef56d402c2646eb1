/*
 * Keeps small JPEGs of live inputs for whoever asks. live_picture notes the size and the time of
 * the question, answers with the last JPEG of that size, and starts one thread for a key that has
 * none. On that thread watch finds the channel, follow decodes its pieces and draw encodes one
 * JPEG for each size asked for. Once the questions stop, the sizes expire and the thread takes its
 * entry out of the map. Where both locks are needed, the map's comes before that of the sizes.
 */
#include "live/live_pictures.h"

#include <chrono>
#include <map>
#include <memory>
#include <thread>

#include "base/guarded.h"
#include "base/log.h"
#include "base/thread.h"
#include "network/live_channel.h"
#include "network/mp4_demuxer.h"
#include "platform/picture_files.h"
#include "platform/video_decoder.h"

namespace zuno {

namespace {
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto looks_for = 3s;       // after the last question
constexpr auto between = 75ms;       // pictures
constexpr size_t most_waiting = 30;  // pieces: one that is further behind goes on at the next key picture

struct Wanted {
  Clock::time_point asked;
  std::vector<uint8_t> jpeg;
};
using Sizes = std::map<std::pair<int32_t, int32_t>, Wanted>;
struct Watched {
  Guarded<Sizes> sizes;
};
using WatchedPtr = std::shared_ptr<Watched>;

// Made with new and not deleted, so that the detached threads can still use it while the program
// ends.
Guarded<std::map<std::string, WatchedPtr, std::less<>>>& all_watched() {
  static auto& all = *new Guarded<std::map<std::string, WatchedPtr, std::less<>>>;
  return all;
}

// Also drops the sizes that nobody has asked for lately: one last asked for at 10 s is gone at the
// first check after 13 s.
bool has_viewers(Watched& watched) {
  auto sizes = watched.sizes.lock();
  std::erase_if(*sizes, [](const auto& each) { return Clock::now() - each.second.asked > looks_for; });
  return !sizes->empty();
}

void draw(Watched& watched, SmallPictureDecoder& decoder) {
  std::vector<std::pair<int32_t, int32_t>> sizes;
  {
    // The sizes are copied so that the lock is free during scaling and encoding; otherwise
    // live_picture would have to wait.
    const auto asked = watched.sizes.lock();
    for (const auto& [size, wanted] : *asked) sizes.push_back(size);
  }
  for (const auto& [w, h] : sizes) {
    const auto picture = decoder.picture({w, h});
    auto jpeg = picture ? encode_jpeg(*picture, 80) : fail("none");
    if (!jpeg) continue;
    auto all = watched.sizes.lock();
    if (const auto place = all->find({w, h}); place != all->end()) place->second.jpeg = std::move(*jpeg);
  }
}

// Until nobody looks any more, the input ends or this falls behind. `late`: the pictures up to the next key are missing.
Result<> follow(LiveChannel& channel, Watched& watched, bool late) {
  const auto stream = channel.subscribe_live_channel(NewFormat::Follow, most_waiting);
  if (!stream) return {};
  const auto decoder = TRY(open_small_picture_decoder());
  Mp4Demuxer demuxer;
  const auto take = [&](const SharedBytes& data) {
    std::vector<FeedPacket> packets;
    demuxer.demux(*data, packets);
    bool fresh = false;
    for (const FeedPacket& packet : packets) {
      if (const auto* frame = std::get_if<VideoFrame>(&packet)) fresh |= decoder->decode(frame->data);
    }
    return fresh;
  };
  take(stream->init);
  // The backlog gives a first picture without waiting for the next piece.
  if (!late) {
    for (const LivePiece& piece : stream->backlog) take(piece.data);
    draw(watched, *decoder);
  }
  bool fresh = false;
  for (Clock::time_point drawn{}; has_viewers(watched);) {
    // The limit lets the loop look for viewers again even when the input sends nothing.
    const auto piece = stream->pieces.receive_for(500ms);
    if (piece.state == ReceiveState::Closed) return {};
    if (!piece) continue;
    if (piece.item->kind == LivePiece::Kind::KeyPicture) late = false;
    if (late && piece.item->kind == LivePiece::Kind::Picture) continue;
    // Each piece is decoded even if it is not drawn, as later pictures build on it. `fresh` stays
    // set meanwhile: of pictures at 0, 40 and 80 ms, those at 0 and 80 are drawn.
    fresh |= take(piece.item->data);
    if (!fresh || Clock::now() - drawn < between) continue;
    drawn = Clock::now();
    draw(watched, *decoder);
    fresh = false;
  }
  return {};
}

void watch(const std::string& key, Watched& watched) {
  for (bool late = false;;) {
    if (!has_viewers(watched)) {
      // live_picture holds this lock throughout. So a question comes either before the second
      // check, which sees it, or after the erasing, and then starts a new thread.
      auto all = all_watched().lock();
      if (has_viewers(watched)) continue;  // somebody came at the last moment
      all->erase(key);
      return;
    }
    const LiveChannelPtr channel = find_live_channel(key);
    if (!channel || !channel->wait_for_format(500ms)) {
      std::this_thread::sleep_for(200ms);
      continue;
    }
    if (const auto done = follow(*channel, watched, late); !done) {
      log_warn("zuno::live", "small pictures: {}", done.error().full());
      std::this_thread::sleep_for(5s);
    }
    // From the second round on, follow leaves out the backlog and waits for a key picture.
    late = true;
  }
}

}  // namespace

std::vector<uint8_t> live_picture(std::string_view key, Size most) {
  auto all = all_watched().lock();
  auto place = all->find(key);
  const bool is_new = place == all->end();
  if (is_new) place = all->emplace(key, std::make_shared<Watched>()).first;
  const WatchedPtr watched = place->second;
  std::vector<uint8_t> jpeg;
  {
    auto sizes = watched->sizes.lock();
    Wanted& wanted = (*sizes)[{most.w, most.h}];
    wanted.asked = Clock::now();
    jpeg = wanted.jpeg;
  }
  if (is_new) {
    const bool runs = start_detached("zuno-live-pictures", [key = std::string(key), watched] {
      // Without its entry the key counts as new, so the next question tries again with another
      // thread.
      if (!run_nicely("zuno-live-picture", 10, [&] { watch(key, *watched); })) all_watched().lock()->erase(key);
    });
    if (!runs) all->erase(place);
  }
  return jpeg;
}

}  // namespace zuno
