/*
 * Works off a queue of videos that need an H.264 copy, in the background. convert_videos takes the
 * jobs, convert runs each with lowered priority, and Conversion keeps the queue's state, the log
 * and the events in step with the work. make_copy writes to a "part" file, rearranges it into a
 * "fast" one and renames one of the two at the end, so an unfinished copy does not stand under the
 * final name.
 */
#include "media/video_converter.h"

#include <chrono>
#include <cmath>
#include <cstdlib>
#include <filesystem>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "base/worker_pool.h"
#include "containers/probe_mp4.h"
#include "containers/recording_files.h"
#include "engine/media_file.h"
#include "media/transcoder.h"
#include "media/video_copies.h"
#include "model/atomic_file.h"

namespace zuno {
namespace {

constexpr const char* log_target = "zuno::video_conv";
constexpr const char* transcode_target = "zuno_cast::transcode";

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Path = std::filesystem::path;

void remove_file(const Path& path) {
  std::error_code ignored;
  std::filesystem::remove(path, ignored);
}

// The device files are no more than a hint. If the encoder then fails, transcode() falls back to
// software.
bool has_gpu() {
  std::error_code ignored;
  return std::filesystem::exists("/dev/dri/renderD128", ignored) || std::filesystem::exists("/dev/nvidia0", ignored);
}

// Takes the job by value, as the second attempt changes it.
Result<> transcode(TranscodeJob job) {
  if (!has_h264_encoder()) {
    return fail(tr("No H.264 encoder is installed (package libavcodec with x264 or OpenH264)",
                   "Chưa cài bộ mã hóa H.264 (gói libavcodec với x264 hoặc OpenH264)"));
  }
  auto made = transcode_to_mp4(job);
  // The word also stands in the errors of an encoder that breaks off midway, so those lead to a
  // second attempt too. A cancellation or a full disk does not contain it and is returned at once.
  if (made || !job.gpu_allowed || made.error().full().find("encoder") == std::string::npos) return made;
  log_warn(transcode_target, "transcode: GPU encoder failed ({}) - retrying with the software encoder",
           made.error().full());
  remove_file(job.destination);
  job.gpu_allowed = false;
  return transcode_to_mp4(job);
}

Result<> make_copy(const TranscodeJob& job, const Path& copy) {
  // In the same folder as the copy, so that the rename stays within one file system.
  Path fast = copy;
  fast.replace_extension("fast");
  std::error_code code;
  std::filesystem::create_directories(copy.parent_path(), code);
  // Called on the spot: however it returns, the two removals below still run.
  const auto done = [&]() -> Result<> {
    TRY(transcode(job));
    // It plays without its index in front, too: a recording on a disk that is nearly full needs the room more.
    auto plain = leaves_room(job.destination, std::filesystem::file_size(job.destination));
    // Writes a second file beside the first, hence the question about room before it.
    if (plain) plain = defragment_mp4(job.destination, fast);
    if (!plain) {
      log_warn(transcode_target, "faststart failed ({}) - keeping the fragmented file", plain.error().full());
      // Its data has to be on the disk before the rename, or a power cut could leave the final
      // name with a torn file.
      TRY(sync_file(job.destination));
    }
    std::filesystem::rename(plain ? fast : job.destination, copy, code);
    if (code) return fail("rename converted file", system_error(code.value()));
    return {};
  }();
  // After a success one of the two has been renamed away; remove_file ignores that it is missing.
  remove_file(job.destination);
  remove_file(fast);
  return done;
}

// One run for one job. It keeps references to queue, events and job, which have to outlive it.
class Conversion {
 public:
  Conversion(ConversionQueue& queue, const ConverterEvents& events, const ConversionJob& job)
      : queue_(queue), events_(events), job_(job), name_(valid_utf8(path_file_name(job.path))) {}

  void run() {
    const auto copy = get_converted_video_path(job_.path, job_.box);
    if (!copy) return queue_.set_state(job_.path, {});
    // An earlier run has made the copy already: the state is cleared and announced, but `ended` is
    // not called.
    if (is_file(*copy)) return end({});
    if (!job_.proxy) {
      info(trf("Video '{}' cannot play on this machine as it is - converting to H.264 in the background",
               "Video '{}' không phát được nguyên bản trên máy này - đang chuyển sang H.264 ở nền", name_));
    }
    queue_.set_state(job_.path, ConversionState{ConversionState::Running});
    changed();
    const auto started = Clock::now();

    TranscodeJob task{job_.path, *copy, job_.seconds, job_.box};
    task.destination.replace_extension("part");
    // The variable's presence is enough, whatever its value.
    task.gpu_allowed = !job_.proxy && has_gpu() && !std::getenv("ZUNO_TRANSCODE_SW");
    task.only_sound = job_.only_sound;
    // Progress polls this flag, so a stopping queue ends the work within a few frames.
    task.cancelled = &queue_.stop();
    task.progress = [&](double done) { report(done); };
    const auto made = make_copy(task, *copy);
    if (!made) {
      // Any failure while the queue is stopping counts as an interruption: the job goes back
      // instead of being marked as failed.
      if (queue_.stop()) return queue_.put_back(job_);
      const std::string text = made.error().full();
      log_message(LogLevel::Error, log_target,
                  trf("Converting video '{}' failed: {}", "Chuyển mã video '{}' lỗi: {}", name_, text));
      end(ConversionState{ConversionState::Failed, 0, text});
      if (!job_.proxy && events_.ended) events_.ended(job_.path, false);
      return;
    }
    const auto seconds = std::lround(std::chrono::duration<double>(Clock::now() - started).count());
    if (job_.proxy) {
      info(trf("1080p proxy of '{}' ready in {} s (used the next time a Multi View with it is loaded)",
               "Bản proxy 1080p của '{}' xong sau {} s (dùng từ lần nạp Multi View tiếp theo)", name_, seconds));
    } else {
      info(trf("Video '{}' converted to H.264 in {} s - it plays the converted copy from now on",
               "Video '{}' đã chuyển sang H.264 sau {} s - từ giờ phát bản đã chuyển", name_, seconds));
    }
    // Cleared before the events, so that a listener who asks the queue no longer finds the job
    // running.
    queue_.set_state(job_.path, {});
    if (!job_.proxy && events_.ended) events_.ended(job_.path, true);
    changed();
  }

 private:
  static void info(const std::string& text) { log_message(LogLevel::Info, log_target, text); }

  void end(std::optional<ConversionState> state) {
    queue_.set_state(job_.path, std::move(state));
    changed();
  }

  void changed() {
    last_shown_ = Clock::now();
    if (events_.state_changed) events_.state_changed(job_.path);
  }

  void report(double done) {
    queue_.set_state(job_.path, ConversionState{ConversionState::Running, done});
    // The queue has each new fraction at once; listeners hear of it at most every three seconds.
    // changed() restarts the count, also when called for another reason.
    if (Clock::now() - last_shown_ >= std::chrono::seconds(3)) changed();
  }

  ConversionQueue& queue_;
  const ConverterEvents& events_;
  const ConversionJob& job_;
  const std::string name_;
  Clock::time_point last_shown_{};
};

void convert(ConversionQueue& queue, const ConverterEvents& events, const ConversionJob& job) {
  // The show comes first.
  const auto ran = run_nicely("zuno-video-copy", job.proxy ? 19 : 10, [&] { Conversion(queue, events, job).run(); });
  // Without a thread run() has set no state at all, and after breaking off it leaves Running
  // behind. Either would look like a job still under way, so the failure is entered here.
  const auto state = queue.state(job.path);
  if (!ran || (state && state->kind == ConversionState::Running)) {  // no thread, or it broke off
    const std::string reason = ran ? "the conversion broke off" : ran.error().full();
    queue.set_state(job.path, ConversionState{ConversionState::Failed, 0, reason});
  }
}

}  // namespace

void convert_videos(ConversionQueue& queue, const ConverterEvents& events) {
  while (const auto job = queue.take(events.casting)) {
    // The job is copied because the task may outlive this turn of the loop. Queue and events are
    // only referred to and have to last until the task ends.
    const auto end = start_blocking([&queue, events, job = *job] { convert(queue, events, job); });
    // A film whose drive has gone away goes on alone once it is back.
    while (end.wait_for(5s) != std::future_status::ready && does_drive_answer(job->path)) {}
  }
}

}  // namespace zuno
