/*
 * Writes one recording on its own thread, passing pictures and sound from a queue to the writer of
 * the present file. At a key picture it may go on in a new file, while the file before stays open
 * for sound that belongs to it; ended files are finished while the recording continues. Problems
 * go into the shared status, and a failed write to the present file ends the recording.
 * open_recording comes first, as it makes the file that the thread begins with.
 */
#include "cast/recording_thread.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <deque>

#include "base/log.h"
#include "base/text.h"

namespace zuno {

namespace {

using Clock = std::chrono::steady_clock;
constexpr std::string_view log_target = "zuno_cast::cast";

// None for messages that are no sound.
std::optional<int64_t> sound_time(const PipelineMessage& message) {
  if (auto* aac = std::get_if<AacPacket>(&message)) return aac->time;
  if (auto* track = std::get_if<TrackAacPacket>(&message)) return track->packet.time;
  if (auto* pcm = std::get_if<PcmBlock>(&message)) return pcm->time;
  return {};
}

// A writer passes from writer_ to previous_ to ended_, and is then finished. Only the thread in
// `run` uses these members, so they need no lock; the status is shared with other threads and is
// locked for each change.
class Recording {
 public:
  explicit Recording(RecordingJob job) : job_(std::move(job)), writer_(std::move(job_.writer)) {}

  void run() {
    Result<> result = work();
    // A normal end writes all the sound still held back; after a failed write it is dropped.
    if (result) result = write_sound_before(INT64_MAX);
    if (previous_) ended_.push_back(std::move(previous_));
    ended_.push_back(std::move(writer_));
    // Every part is told to end before the first is finished here. Those from end_previous_part
    // are told a second time, so end() has to bear repetition.
    for (auto& part : ended_) part->end();
    for (auto& part : ended_) {
      Result<> finished = finish(*part);
      if (result) result = finished;
    }
    // Comes before the lock below, because it locks the same status itself.
    update_status();
    if (!result) {
      log_message(LogLevel::Error, log_target, trf("Recording failed: {}", "Ghi hình lỗi: {}", result.error().full()));
    }
    auto status = job_.status->lock();
    status->state = result ? PipelineState::Stopped : PipelineState::Error;
    if (!result) status->error = result.error().full();
  }

 private:
  Result<> work() {
    while (true) {
      // The wait is bounded so that the stop flag, the disk and the clock are looked at even when
      // no packet comes.
      auto message = job_.packets.receive_for(std::chrono::milliseconds(200));
      if (message.state == ReceiveState::Closed) return {};
      if (message) TRY(take(*message));
      let_go_of_finished_parts();
      report_lost_copy();
      report_halted_disk();
      if (Clock::now() - reported_ >= std::chrono::seconds(1)) update_status();
      if (!*job_.stop) continue;
      while (auto rest = job_.packets.try_receive()) TRY(take(*rest));
      return {};
    }
  }

  Result<> take(const PipelineMessage& message) {
    if (auto* sound = std::get_if<PcmBlock>(&message)) {
      constexpr int64_t longest_wait = 30'000'000;  // when no pictures come
      early_sound_.push_back(*sound);
      // Sound at 40,000,000 releases only what lies before 10,000,000; the rest waits for a
      // picture. Without this the held sound would grow for as long as none comes.
      return write_sound_before(sound->time - longest_wait);
    }
    if (auto* picture = std::get_if<EncodedVideoPacket>(&message)) {
      // Must come before the cut: at a key picture of time 5000, sound of 4990 still goes into the
      // old part, while sound of 5000 stays for the new one.
      TRY(write_sound_before(picture->time));
      // A file has to begin with a picture that can be decoded without earlier ones, so a part may
      // outgrow its limits until the next key picture.
      if (picture->key && is_part_full()) begin_next_part(picture->time);
    }
    return write(message);
  }

  Result<> write_sound_before(int64_t time) {
    for (; !early_sound_.empty() && early_sound_.front().time < time; early_sound_.pop_front()) {
      TRY(write(early_sound_.front()));
    }
    return {};
  }

  Result<> write(const PipelineMessage& message) {
    if (previous_) {
      // Sound is encoded a little later than the picture: what belongs before the cut goes into the part before it.
      std::optional<int64_t> time = sound_time(message);
      if (time && *time < cut_) {
        if (!previous_->write(message)) end_previous_part();  // that part is reported; the recording goes on
        return {};
      }
      auto* picture = std::get_if<EncodedVideoPacket>(&message);
      constexpr int64_t late_sound = 3'000'000;  // the tracks come one after the other
      // With a cut at 10,000,000, the first sound or picture at 13,000,000 or later ends the
      // previous part.
      if (std::max(time.value_or(0), picture ? picture->time : 0) >= cut_ + late_sound) end_previous_part();
    }
    return writer_->write(message);
  }

  bool is_part_full() const {
    // Set after a failed attempt, to try again ten seconds later instead of at every key picture.
    if (Clock::now() < next_part_after_) return false;
    auto age = std::chrono::duration_cast<std::chrono::seconds>(Clock::now() - writer_->opened()).count();
    const SplitLimits& split = job_.split;
    return (split.secs > 0 && static_cast<uint64_t>(age) >= split.secs) ||
           (split.bytes > 0 && writer_->files().size() >= split.bytes);
  }

  void begin_next_part(int64_t time) {
    // Opened before anything else changes, so that a failure leaves the present part and its
    // number as they were.
    auto next = RecordingWriter::open(job_.target, part_ + 1);
    if (!next) {  // the present file can still be written: better one too long than no recording
      next_part_after_ = Clock::now() + std::chrono::seconds(10);
      report_problem(trf("The recording stays in its present file: {}", "Bản ghi tiếp tục trong tệp hiện tại: {}", next.error().full()));
      return;
    }
    if (previous_) end_previous_part();
    ++part_;
    previous_ = std::exchange(writer_, std::move(*next));
    cut_ = time;
    std::string path = writer_->files().paths().front();
    {
      auto status = job_.status->lock();
      status->path = path;
      status->error.reset();
    }
    log_message(LogLevel::Info, log_target, trf("Recording continues in a new file: {}", "Ghi hình sang tệp mới: {}", path));
  }

  // Its last bytes reach the disk while the recording goes on.
  void end_previous_part() {
    previous_->end();
    ended_.push_back(std::move(previous_));
  }

  void let_go_of_finished_parts() {
    while (!ended_.empty() && ended_.front()->is_closed()) {
      std::unique_ptr<RecordingWriter> part = std::move(ended_.front());
      ended_.erase(ended_.begin());
      // Counted before the part is destroyed, or the total in update_status would fall.
      finished_bytes_ += part->files().size();
      if (auto finished = finish(*part); !finished) {
        report_problem(trf("A part of the recording is incomplete: {}", "Một phần bản ghi không hoàn chỉnh: {}",
                           finished.error().full()));
      }
    }
  }

  void report_problem(const std::string& text) {
    job_.status->lock()->error = text;
    log_message(LogLevel::Error, log_target, text);
  }

  // One of two copies cannot be written: the other goes on, and the operator hears of it at once.
  void report_lost_copy() {
    const std::optional<Error> lost = find_new_loss(writer_->files());
    if (!lost) return;
    job_.status->lock()->path = writer_->files().paths().front();
    report_problem(trf("One copy of the recording stopped, the other goes on: {}",
                       "Một bản ghi đã dừng, bản còn lại vẫn tiếp tục: {}", lost->full()));
  }

  // A disk that hangs gives no error, and takes what is recorded with it.
  void report_halted_disk() {
    const std::optional<Error> halted = writer_->files().halted();
    // Compared with what was said last, so a lasting halt is reported once. When it is over, only
    // its own message is cleared, not a newer problem.
    if (halted == halted_) return;
    if (halted) {
      report_problem(halted->full());
    } else {
      auto status = job_.status->lock();
      if (status->error == halted_->full()) status->error.reset();
    }
    halted_ = halted;
  }

  // A disk may only tell at the end that it has not kept everything.
  Result<> finish(RecordingWriter& part) {
    Result<> finished = part.finish();
    if (const std::optional<Error> lost = find_new_loss(part.files())) {
      report_problem(trf("One copy of the recording is incomplete, the other is whole: {}",
                         "Một bản ghi không hoàn chỉnh, bản còn lại vẫn đầy đủ: {}", lost->full()));
    }
    return finished;
  }

  // Why one copy was lost while another is left; once for each file.
  std::optional<Error> find_new_loss(const RecordingFiles& files) {
    std::optional<Error> lost = files.lost_copy();
    // The work loop asks again and again, so an error equal to one already reported is left out.
    if (!lost || !files.is_usable() || std::ranges::count(lost_copies_, *lost) > 0) return {};
    return lost_copies_.emplace_back(std::move(*lost));
  }

  void update_status() {
    uint64_t bytes = finished_bytes_;
    for (auto& part : ended_) bytes += part->files().size();
    if (previous_) bytes += previous_->files().size();
    if (writer_) bytes += writer_->files().size();
    auto now = Clock::now();
    // At least 1, because the last call may come within a second of the one before and must not
    // divide by zero.
    auto secs = std::max<int64_t>(std::chrono::duration_cast<std::chrono::seconds>(now - reported_).count(), 1);
    auto status = job_.status->lock();
    status->secs = std::chrono::duration<double>(now - started_).count();
    // Bytes divided by 125 are kilobits: 2,500,000 new bytes in 2 seconds give 10,000. The test
    // keeps the unsigned difference from wrapping round.
    status->kbps = bytes > reported_bytes_ ? static_cast<uint32_t>((bytes - reported_bytes_) / 125 / static_cast<uint64_t>(secs)) : 0;
    status->bytes = bytes;
    reported_ = now;
    reported_bytes_ = bytes;
  }

  RecordingJob job_;
  std::unique_ptr<RecordingWriter> writer_;
  std::unique_ptr<RecordingWriter> previous_;  // still takes the last sound before the cut
  std::vector<std::unique_ptr<RecordingWriter>> ended_;
  std::deque<PcmBlock> early_sound_;  // uncompressed, it overtakes its picture, which may be the first of the next part
  // Time of the key picture that opened writer_; it has a meaning only while previous_ is set.
  int64_t cut_ = 0;
  uint32_t part_ = 1;
  Clock::time_point next_part_after_{};
  std::vector<Error> lost_copies_;  // that were reported
  std::optional<Error> halted_;     // what is said of the disk at the moment
  Clock::time_point started_ = Clock::now(), reported_ = started_;
  uint64_t finished_bytes_ = 0, reported_bytes_ = 0;
};

}  // namespace

Result<std::function<void()>> open_recording(RecordingTarget target, SplitLimits split, PipelineParts parts) {
  const VideoEncodeSettings& video = parts.video;
  ContainerSettings& container = target.container;
  container.width = video.width;
  container.height = video.height;
  container.fps = video.fps;
  container.video_kbps = video.video_kbps;
  container.audio_kbps = video.audio_kbps;
  container.hevc = video.hevc;
  container.prores = video.prores;
  container.sound = parts.sound != AudioCaptureMode::Off;
  container.multitrack = container.multitrack && container.sound;

  // Opened here and not on the thread, so that a failure is returned at once to the caller.
  auto writer = TRY(RecordingWriter::open(target, 1));
  {
    auto status = parts.status->lock();
    status->name += fmt::format(" ({})", format_video_label(video));
    status->path = writer->files().paths().front();
  }
  // Shared because std::function needs a callable that can be copied, and the job holds a
  // unique_ptr. The call moves the job out, so it may be made only once.
  auto job = std::make_shared<RecordingJob>(
      RecordingJob{std::move(parts.packets), std::move(writer), std::move(target), split, parts.stop, parts.status});
  return [job] { run_recording_thread(std::move(*job)); };
}

void run_recording_thread(RecordingJob job) { Recording(std::move(job)).run(); }

}  // namespace zuno
