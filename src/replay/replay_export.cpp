/*
 * Joins the clips of replay events into one silent MP4 on a thread of its own. The call that
 * starts it collects the clips and claims the single export status under one lock; the thread then
 * writes the film and reports progress and the end through that status. Each clip is read picture
 * by picture, its times are stretched by the speed and laid after the clip before, and the writer
 * repeats or leaves out pictures to keep an even rate. The film gets its final name only when it
 * is complete. Times are in units of 100 ns.
 */
#include "replay/replay_export.h"

#include <algorithm>
#include <cmath>

#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "cast/recording_plan.h"
#include "containers/file_names.h"
#include "containers/probe_mp4.h"
#include "containers/recording_files.h"
#include "media/video_reader.h"
#include "platform/video_encoder.h"
#include "state/app.h"

namespace zuno {

namespace {

using Clock = std::chrono::steady_clock;
constexpr uint32_t frame_rate = 30;
constexpr int64_t second = 10'000'000, frame_time = second / frame_rate;
constexpr int niceness = 5;  // the show comes first

// The clip pointers keep the files while the film is made, even if an event is deleted meanwhile.
// The ids serve only to mark the events as exported afterwards.
struct ClipJob {
  std::vector<uint32_t> events;
  std::vector<ClipPtr> clips;
  double speed = 1;
  std::filesystem::path path;
};

// Shrinks to fit 1920 x 1080 but never enlarges: 2560 x 1600 is scaled by 0.675 to 1728 x 1080.
// Sides are made even, since NV12 has one colour sample for two pixels each way.
Size film_size(Size first) {
  const double scale = std::min({1.0, 1920.0 / first.w, 1080.0 / first.h});
  const auto side = [scale](int32_t length) { return static_cast<int32_t>(std::lround(length * scale)) & ~1; };
  return {side(first.w), side(first.h)};
}

Result<std::unique_ptr<VideoEncoder>> open_encoder(Size size) {
  VideoEncoderSettings settings;
  settings.width = static_cast<uint32_t>(size.w);
  settings.height = static_cast<uint32_t>(size.h);
  settings.fps = frame_rate;
  // 1920 x 1080 gives 8709 kbps; 640 x 360 would give 967 and is raised to 2000.
  settings.kbps = std::clamp(settings.width * settings.height * 420 / 100'000, 2'000u, 20'000u);
  settings.keyframe_secs = 1;
  if (auto encoder = open_video_encoder(settings)) return encoder;
  settings.device = EncoderDevice::Cpu;
  return open_video_encoder(settings);
}

// A film of thirty pictures a second out of pictures that come at any time.
class FilmWriter {
 public:
  FilmWriter(ContainerWriter& file, VideoEncoder& encoder) : file_(file), encoder_(encoder) {}

  // It stands until `end`.
  Result<> show(const std::vector<uint8_t>& picture, int64_t end) {
    // Pictures go out on a grid of 333'333 units that runs on across clips. From a clip of 60 a
    // second, the first picture ends at 166'666 and is written at 0; the second ends at 333'332,
    // before the next tick, and is left out. A picture that lasts longer than a tick is written
    // again.
    for (; next_ < end; next_ += frame_time) {
      auto packets = encoder_.encode(picture, next_);
      if (!packets) return fail("video encode", packets.error());
      TRY(write(std::move(*packets)));
    }
    return {};
  }
  Result<> finish() {
    // The encoder may still hold pictures back, so it is emptied before the file is closed.
    TRY(write(TRY(encoder_.drain())));
    return file_.finish();
  }

 private:
  Result<> write(std::vector<EncodedVideoPacket> packets) {
    for (EncodedVideoPacket& packet : packets) {
      if (auto written = file_.write(std::move(packet)); !written) return fail("mp4 video", written.error());
    }
    return {};
  }

  ContainerWriter& file_;
  VideoEncoder& encoder_;
  int64_t next_ = 0;
};

// Adds one clip and answers where it ends.
Result<int64_t> add_clip(const ClipFile& clip, double speed, Size size, int64_t start, FilmWriter& film) {
  VideoReader reader = TRY(VideoReader::open(clip.path, {.box = size, .borders = true}));
  const double rate = reader.frame_rate() > 0 ? reader.frame_rate() : frame_rate;
  const auto step = static_cast<int64_t>(second / rate / speed);
  std::optional<double> first;
  std::vector<uint8_t> picture;
  int64_t end = start;
  while (true) {
    auto item = reader.next();
    if (!item) return fail("read clip", item.error());
    if (!*item) return end;
    if (!first) first = (*item)->seconds;
    // Counted from the clip's first picture, whose own time need not be 0. At half speed, a
    // picture 0.04 s after it begins 800'000 units after `start`.
    const int64_t begin = start + static_cast<int64_t>(((*item)->seconds - *first) / speed * second);
    // Not reached with an empty `picture`: the first one begins exactly at `end`.
    if (begin > end) TRY(film.show(picture, begin));  // the picture before lasts until this one
    copy_nv12(*(*item)->frame, picture);
    end = begin + step;
    TRY(film.show(picture, end));
  }
}

template <class Change>
void change_status(App& app, Change change) {
  if (auto state = replay_state().lock(); state->exported) change(*state->exported);
  emit_replay_state(app);
}

// Answers how long the film is, in units of 100 ns.
Result<int64_t> write_film(App& app, const ClipJob& job, const std::filesystem::path& part, ClipPtr& file) {
  if (job.clips.empty()) return fail("no clips");
  const Size size = film_size(TRY(open_clip_reader(job.clips.front()->path)).size());
  if (size.w < 16 || size.h < 16) return fail("invalid video size");
  const auto encoder = TRY(open_encoder(size));
  int64_t end = 0;
  file = TRY(write_clip(part, [&](WriteAt write) -> Result<> {
    const auto container = TRY(make_container_writer({.width = static_cast<uint32_t>(size.w), .height = static_cast<uint32_t>(size.h),
                                                      .fps = frame_rate, .sound = false}, std::move(write)));
    FilmWriter film(*container, *encoder);
    auto told = Clock::now();
    for (size_t i = 0; i < job.clips.size(); ++i) {
      // Each clip starts where the one before ended; one without pictures gives back its start and
      // adds nothing.
      end = TRY(add_clip(*job.clips[i], job.speed, size, end, film));
      if (Clock::now() - told < std::chrono::milliseconds(400)) continue;
      told = Clock::now();
      const double percent = std::round(static_cast<double>(i + 1) / static_cast<double>(job.clips.size()) * 100);
      change_status(app, [percent](ReplayExport& status) { status.percent = percent; });
    }
    return film.finish();
  }));
  return end;
}

Result<double> make_film(App& app, const ClipJob& job) {
  auto part = job.path, fast = job.path;
  part.replace_extension(".part");
  fast.replace_extension(".fast");
  ClipPtr file;  // goes at the end
  const int64_t length = TRY(write_film(app, job, part, file));
  // The film plays without its index in front, too: a recording on a disk that is nearly full needs the room more.
  const bool rewritten = leaves_room(part, std::filesystem::file_size(part)) && defragment_mp4(part, fast);
  std::error_code problem;
  std::filesystem::rename(rewritten ? fast : part, job.path, problem);
  if (problem) return fail("rename", Error(problem.message()));
  return static_cast<double>(length) / second;
}

void run_highlight_export(App& app, const ClipJob& job) {
  // Stands as the answer if the work ends without giving one.
  Result<double> made = fail("ended unexpectedly");
  const auto work = [&] { guarded("highlight export", [&] { made = make_film(app, job); }); };
  if (!run_nicely("zuno-export", niceness, work)) work();
  const std::string path = job.path.string();
  if (made) {
    log_info(replay_target, "{}", trf("Highlights exported: {} ({:.1f} s)", "Đã xuất highlight: {} ({:.1f} giây)", path, *made));
    auto state = replay_state().lock();
    // An event keeps the mark of an earlier export, and one deleted meanwhile is simply not here
    // any more.
    for (ReplayEvent& event : state->events) event.exported |= std::ranges::find(job.events, event.id) != job.events.end();
  } else {
    log_warn(replay_target, "{}", trf("Highlight export failed: {}", "Xuất highlight lỗi: {}", made.error().full()));
  }
  // `running` must go off after a failure, too, or every later export would be refused.
  change_status(app, [&](ReplayExport& status) {
    status.running = false;
    if (made) status.secs = *made;
    else status.error = made.error().full();
  });
}

}  // namespace

Result<> export_replay_highlights(App& app, const std::vector<ReplayItem>& items, double speed) {
  if (items.empty()) {
    return fail(tr("No events to export - mark some highlights first", "Chưa có sự kiện để xuất - hãy đánh dấu highlight trước"));
  }
  ClipJob job;
  // Also keeps add_clip from dividing by 0: a speed of 0 becomes 0.1, and one that is not finite
  // becomes 1.
  job.speed = std::isfinite(speed) ? std::clamp(speed, 0.1, 2.0) : 1;
  const std::filesystem::path folder = first_recording_folder(app);
  TRY(reach_folder(folder));
  job.path = folder / (expand_name_template("Highlights_{date}_{time}", 1) + ".mp4");
  {
    // The check and the new status share one lock, so two calls at once cannot both start.
    auto state = replay_state().lock();
    if (state->exported && state->exported->running) return fail(tr("An export is already running", "Đang xuất highlight"));
    for (const ReplayItem& item : items) {
      const ReplayEvent* event = state->find_event(item.event);
      // Deleted since the list was made. If none is left, the thread reports "no clips" through
      // the status.
      if (!event) continue;
      job.events.push_back(event->id);
      job.clips.push_back(event->angle_or_first(item.angle).clip);
    }
    state->exported = ReplayExport{job.path.string()};
  }
  emit_replay_state(app);
  if (start_detached("zuno-export", [&app, job] { run_highlight_export(app, job); })) return {};
  // The status already says that an export runs, and no thread will end it.
  change_status(app, [](ReplayExport& status) {
    status.running = false;
    status.error = tr("the system starts no more threads", "hệ thống không tạo thêm luồng được");
  });
  return {};
}

}  // namespace zuno
