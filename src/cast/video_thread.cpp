/*
 * Runs the loop that captures pictures and has them encoded, tick by tick, until `run.stop` is
 * set. For each tick worked off, the loop asks the registry what the pipelines want;
 * `work_off_tick` then captures those pictures, delivers the raw ones and passes the rest to the
 * encoders. `SourcePictures` and `EncoderSet` live as long as the loop, and each such tick drops
 * from them what is no longer asked for. About once a second the measured rate and the encoders'
 * names go into the run's status.
 */
#include "cast/video_thread.h"

#include <algorithm>
#include <thread>

#include "base/thread.h"
#include "cast/encoder_set.h"
#include "cast/cast_run.h"

namespace zuno {

namespace {

using Clock = CastRun::Clock;

void send_raw_pictures(CastRun& run, const std::vector<PictureRequest>& requests, const SourcePictures& pictures,
                       int64_t time) {
  for (const PictureRequest& request : requests) {
    const std::vector<uint8_t>* picture = pictures.find(request);
    if (!picture) continue;
    run.parts.registry->deliver_raw_picture(run, request, {std::make_shared<std::vector<uint8_t>>(*picture), time});
  }
}

void work_off_tick(CastRun& run, const PictureDemand& demand, SourcePictures& pictures, EncoderSet& encoders, uint64_t n,
                   Clock::time_point deadline) {
  // In units of 100 ns: tick 45 at 30 fps gives 15'000'000, which is 1.5 s.
  int64_t time = static_cast<int64_t>(n * 10'000'000 / run.fps);
  std::vector<VideoEncodeSettings> due;
  // `used` also holds the pictures of encodings that skip this tick, so that `keep_only` doesn't
  // drop them between two turns.
  std::vector<PictureRequest> used = demand.raw, captured = demand.raw;
  for (const VideoEncodeSettings& settings : demand.encodings) {
    used.push_back(settings.picture());
    if (!is_due(n, settings.fps, run.fps)) continue;
    due.push_back(settings);
    captured.push_back(settings.picture());
  }
  // `unique` only removes equal neighbours, hence the sort; encodings of the same picture then
  // share one capture.
  std::sort(captured.begin(), captured.end());
  captured.erase(std::unique(captured.begin(), captured.end()), captured.end());

  pictures.keep_only(used);
  pictures.capture(captured, deadline + std::chrono::nanoseconds(1'000'000'000 / run.fps / 3));
  send_raw_pictures(run, demand.raw, pictures, time);
  encoders.keep_only(demand.encodings);
  encoders.request_keys(demand.begin_anew);
  // Reads and clears the request in one step, so one that arrives afterwards is kept for the next
  // tick.
  encoders.encode(due, pictures, time, run.key_requested->exchange(false));
}

}  // namespace

// The clock of all outgoing pictures. Tick times follow from the number of the tick alone, so they never drift; a
// late tick is made up for by running the next ones at once.
void run_video_thread(CastRun& run) {
  prefer_this_thread();
  SourcePictures pictures(run.parts.resolver);
  EncoderSet encoders(run);
  Clock::time_point window = Clock::now();
  uint32_t worked_off = 0;
  for (uint64_t n = 0; !run.stop;) {
    Clock::time_point deadline = run.started + std::chrono::nanoseconds(n * 1'000'000'000 / run.fps);
    std::this_thread::sleep_until(deadline);
    auto late = std::max<int64_t>((Clock::now() - deadline).count(), 0);
    // At 30 fps, 100 ms late skips nothing, while 200 ms skips 6 ticks; the deadline is then
    // computed afresh.
    if (uint64_t missed = ticks_to_skip(static_cast<uint64_t>(late), run.fps)) {
      n += missed;
      continue;
    }
    PictureDemand demand = run.parts.registry->picture_demand(run);
    work_off_tick(run, demand, pictures, encoders, n, deadline);
    ++worked_off;
    ++n;

    std::chrono::duration<float> measured = Clock::now() - window;
    if (measured.count() < 1) continue;
    std::vector<std::string> labels = encoders.labels(demand.encodings);
    auto status = run.status.lock();
    status->fps = static_cast<float>(worked_off) / measured.count();
    status->encoders = std::move(labels);
    status->encoder = encoders.any_name();
    status->all_hardware = encoders.all_hardware();
    status.release();
    window = Clock::now();
    worked_off = 0;
  }
  encoders.finish();
}

}  // namespace zuno
