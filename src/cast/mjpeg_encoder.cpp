/*
 * Encodes NV12 pictures to JPEG on several worker threads that share one queue of jobs and one
 * queue of images. `encode` copies the picture into a numbered job, then `collect` takes in the
 * images that are done and lets them out by number, since workers finish in no fixed order.
 * `drain` gathers everything outstanding before it stops the threads; that order matters, because
 * `collect` treats a closed image queue as a failure.
 */
#include "cast/mjpeg_encoder.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <thread>

#include "base/channel.h"
#include "base/thread.h"
#include "platform/picture_files.h"

namespace zuno {

namespace {

// Two processors are left to everything else.
size_t worker_count() {
  // An unknown number of processors comes back as 0 and gives 2 workers. 8 processors give 6, 10
  // or more give 8.
  const size_t processors = std::thread::hardware_concurrency();
  return processors < 4 ? 2 : std::min<size_t>(processors - 2, 8);
}

class MjpegEncoder final : public VideoEncoder {
 public:
  static Result<std::unique_ptr<VideoEncoder>> open(uint32_t width, uint32_t height, uint32_t kbps) {
    std::unique_ptr<MjpegEncoder> encoder(new MjpegEncoder);
    auto [jobs, queue] = make_channel<Job>();
    auto [finished, images] = make_channel<Image>();
    encoder->jobs_ = std::move(jobs);
    encoder->images_ = std::move(images);
    const int quality = kbps >= 40'000 ? 95 : 90;
    for (size_t i = 0; i < worker_count(); ++i) {
      // When a thread cannot start, TRY leaves here and the destructor ends the workers already
      // running.
      encoder->workers_.push_back(
          TRY(start_thread(fmt::format("zuno-mjpeg-{}", i), [width, height, quality, queue, finished]() mutable {
            while (auto job = queue.receive()) {
              // NV12 halves its chroma both ways, so odd sizes lose a column or row: 1279 becomes
              // 1278.
              finished.send({job->number, job->time, encode_jpeg_nv12(job->nv12, width & ~1u, height & ~1u, quality)});
            }
            finished.close();
          })));
    }
    return encoder;
  }
  ~MjpegEncoder() override { end(); }

  Result<std::vector<EncodedVideoPacket>> encode(std::span<const uint8_t> nv12, int64_t time) override {
    jobs_.send({sent_++, time, std::vector<uint8_t>(nv12.begin(), nv12.end())});
    // With 6 workers 18 pictures may be outstanding; a 19th makes the call wait for an image.
    return collect(3 * workers_.size());
  }
  void request_key() override {}  // every image is one
  Result<std::vector<EncodedVideoPacket>> drain() override {
    // The result is not unwrapped here, so that the threads end even when `collect` fails.
    auto packets = collect(0);
    end();
    return packets;
  }
  const std::string& name() const override { return name_; }
  bool hardware() const override { return false; }

 private:
  struct Job {
    uint64_t number;
    int64_t time;
    std::vector<uint8_t> nv12;
  };
  struct Image {
    uint64_t number;
    int64_t time;
    Result<std::vector<uint8_t>> jpeg;
  };

  // The images whose turn it is. Waits while more than `in_work` are still to come.
  Result<std::vector<EncodedVideoPacket>> collect(size_t in_work) {
    std::vector<EncodedVideoPacket> packets;
    while (true) {
      auto image = sent_ - next_ > in_work ? images_.receive() : images_.try_receive();
      if (image.state == ReceiveState::Closed) return fail("mjpeg worker stopped");
      if (!image) return packets;
      auto bytes = std::make_shared<std::vector<uint8_t>>(TRY(std::move(image->jpeg)));
      // With `next_` at 5, images 6 and 7 stay here until 5 arrives; then all three go out and
      // `next_` is 8.
      early_.emplace(image->number, EncodedVideoPacket{std::move(bytes), image->time, true});
      for (auto first = early_.begin(); first != early_.end() && first->first == next_; first = early_.erase(first)) {
        packets.push_back(std::move(first->second));
        ++next_;
      }
    }
  }

  void end() {
    jobs_.close();
    for (std::thread& worker : workers_) {
      if (worker.joinable()) worker.join();
    }
  }

  const std::string name_ = "MJPEG (CPU)";
  Sender<Job> jobs_;
  Receiver<Image> images_;
  std::vector<std::thread> workers_;
  uint64_t sent_ = 0, next_ = 0;  // numbers of the next picture to take and the next image to hand on
  std::map<uint64_t, EncodedVideoPacket> early_;
};

}  // namespace

Result<std::unique_ptr<VideoEncoder>> open_mjpeg_encoder(uint32_t width, uint32_t height, uint32_t kbps) {
  return MjpegEncoder::open(width, height, kbps);
}

}  // namespace zuno
