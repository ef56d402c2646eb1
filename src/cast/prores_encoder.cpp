/*
 * Runs ProRes coding on a thread behind two queues: `encode` puts in pictures with their times,
 * the thread answers with packets, and a later `encode` or `drain` picks them up. `waiting_`
 * counts the pictures not yet begun; at two of them `encode` sends only the time, and the thread
 * repeats its last frame for it. After a failure the thread reports the error, closes both queues
 * and ends, so that a later `encode` fails too.
 */
#include "cast/prores_encoder.h"

#include <atomic>
#include <optional>
#include <thread>

#include "base/channel.h"
#include "base/thread.h"
#include "cast/prores_frames.h"

namespace zuno {

namespace {

class ProResEncoder final : public VideoEncoder {
 public:
  static Result<std::unique_ptr<VideoEncoder>> open(uint32_t width, uint32_t height, ProResProfile profile) {
    std::unique_ptr<ProResEncoder> encoder(new ProResEncoder(profile));
    auto [work, pictures] = make_channel<Work>();
    auto [finished, packets] = make_channel<Result<EncodedVideoPacket>>();
    encoder->work_ = std::move(work);
    encoder->packets_ = std::move(packets);
    encoder->thread_ = TRY(start_thread(
        "zuno-prores", [width, height, profile, pictures, finished, waiting = encoder->waiting_]() mutable {
          // Built in the call itself, since ProResFrames holds a ParallelWork, which can be
          // neither copied nor moved.
          run(ProResFrames(width, height, profile), pictures, finished, *waiting);
          pictures.close();
          finished.close();
        }));
    return encoder;
  }
  ~ProResEncoder() override {
    work_.close();
    if (thread_.joinable()) thread_.join();
  }

  Result<std::vector<EncodedVideoPacket>> encode(std::span<const uint8_t> nv12, int64_t time) override {
    std::vector<EncodedVideoPacket> packets = TRY(take_finished());
    Work work{.time = time};
    // Only this side counts up and the thread only counts down, so the limit cannot be passed
    // between test and step. With picture 1 being coded and 2 and 3 waiting, 4 sends its time
    // alone and comes out as 3 once more.
    if (*waiting_ < most_waiting) {
      ++*waiting_;
      work.picture.emplace(nv12.begin(), nv12.end());
    }
    if (work_.send(std::move(work)) == SendResult::Closed) return fail("the ProRes encoder has ended");
    return packets;
  }
  void request_key() override {}  // every frame is one
  Result<std::vector<EncodedVideoPacket>> drain() override {
    // Once the thread has ended, its packets are all in the queue, so taking them without waiting
    // misses none. To be called once: `join` throws on a thread already joined.
    work_.close();
    thread_.join();
    return take_finished();
  }
  const std::string& name() const override { return name_; }
  bool hardware() const override { return false; }

 private:
  explicit ProResEncoder(ProResProfile profile) : name_(prores_name(profile)) {}

  static constexpr int most_waiting = 2;

  // A picture, or the wish to repeat the one before: in one queue, so that time never runs backwards.
  struct Work {
    std::optional<std::vector<uint8_t>> picture;
    int64_t time = 0;
  };

  static void run(ProResFrames frames, const Receiver<Work>& queue, const Sender<Result<EncodedVideoPacket>>& finished,
                  std::atomic<int>& waiting) {
    SharedBytes last;
    while (auto work = queue.receive()) {
      if (work->picture) {
        // Counted down before the coding, so the picture in work leaves room for two more.
        --waiting;
        auto frame = frames.encode(*work->picture);
        if (!frame) {
          finished.send(std::unexpected(frame.error()));
          return;
        }
        last = std::make_shared<std::vector<uint8_t>>(std::move(*frame));
      }
      // Repeats share the bytes of the one frame; only the time differs.
      if (last) finished.send(EncodedVideoPacket{last, work->time, true});
    }
  }

  Result<std::vector<EncodedVideoPacket>> take_finished() {
    std::vector<EncodedVideoPacket> packets;
    while (auto packet = packets_.try_receive()) packets.push_back(TRY(std::move(*packet)));
    return packets;
  }

  const std::string name_;
  Sender<Work> work_;
  Receiver<Result<EncodedVideoPacket>> packets_;
  std::shared_ptr<std::atomic<int>> waiting_ = std::make_shared<std::atomic<int>>(0);  // pictures not begun yet
  std::thread thread_;
};

}  // namespace

std::string_view prores_name(ProResProfile profile) {
  switch (profile) {
    case ProResProfile::Proxy: return "ProRes 422 Proxy";
    case ProResProfile::Lt: return "ProRes 422 LT";
    case ProResProfile::Hq: return "ProRes 422 HQ";
    default: return "ProRes 422";
  }
}

Result<std::unique_ptr<VideoEncoder>> open_prores_encoder(uint32_t width, uint32_t height, ProResProfile profile) {
  return ProResEncoder::open(width, height, profile);
}

}  // namespace zuno
