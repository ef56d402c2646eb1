/*
 * Writes the pieces of a camera's film to its files and turns each finished film that is not an
 * MP4 into one in the background. take and finish work under the recorder's own lock and end a
 * film through end_film, which starts the copy. The copies of all recorders share one state: a
 * count to wait for, the unfinished paths, and a flag that forbids new ones at the program's end.
 */
#include "replay/camera_recorder.h"

#include <set>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "containers/probe_mp4.h"

namespace zuno {

namespace {

namespace fs = std::filesystem;
constexpr std::string_view log_target = "zuno::iso";

struct Copies {
  std::mutex one_at_a_time;  // each needs the room that the one before gives back with its film
  std::mutex lock;
  std::condition_variable ended;
  int running = 0;
  std::set<fs::path> unfinished;
  bool dropped = false;
};
Copies& copies() {
  static auto* all = new Copies;  // their threads use it until the process ends
  return *all;
}

// Nothing but a complete copy ever bears the name of a film.
Result<fs::path> copy_film(const fs::path& film) {
  std::lock_guard alone(copies().one_at_a_time);
  // The copy is about as large as the film, and both are on the disk until the film is removed.
  TRY(leaves_room(film, fs::file_size(film)));
  fs::path unfinished = film, copy = film;
  unfinished += ".part";
  {
    std::lock_guard held(copies().lock);
    // Checked under the same lock as the insertion: drop_camera_copies either finds this path in
    // the set or keeps the copy from starting.
    if (copies().dropped) return fail(tr("the program ends", "chương trình đang thoát"));
    copies().unfinished.insert(unfinished);
  }
  TRY(copy_as_mp4(film, unfinished));
  copy.replace_extension("mp4");
  // Does not replace a file that is there: for cam.webm it tries cam.mp4, then cam_2.mp4,
  // cam_3.mp4 and so on.
  for (int n = 2; fs::exists(copy); ++n) copy.replace_filename(film.stem().string() + "_" + std::to_string(n) + ".mp4");
  // The film goes only after its copy has the final name, so a failure before that leaves the film
  // in place.
  fs::rename(unfinished, copy);
  fs::remove(film);
  return copy;
}

// The picture of the show comes first.
void copy_in_background(const std::string& input, const fs::path& film, const SharedInputProgress& progress) {
  Copies& all = copies();
  {
    std::lock_guard held(all.lock);
    // Counted before the thread starts, or a wait right after the film's end could see zero and
    // return too early.
    ++all.running;
  }
  const auto copy = [=] {
    const Result<fs::path> made = [&]() -> Result<fs::path> {
      try {
        return copy_film(film);
      } catch (const fs::filesystem_error& problem) {
        return fail(problem.code().message());
      }
    }();
    if (made) {
      auto state = progress->lock();
      // The recorder may have opened its next file meanwhile; then the console keeps showing that
      // one.
      if (state->path == valid_utf8(film.string())) state->path = valid_utf8(made->string());
    } else {
      log_message(LogLevel::Warn, log_target, trf("ISO \"{}\" stays as {}: {}", "ISO \"{}\" giữ nguyên {}: {}", input, film.string(),
                                                  made.error().full()));
    }
  };
  const auto work = [copy, &all] {
    guarded("ISO copy", [&] { (void)run_nicely("zuno-iso-copy", 5, copy); });
    std::lock_guard held(all.lock);
    --all.running;
    all.ended.notify_all();
  };
  if (start_detached("zuno-iso-copies", work)) return;
  std::lock_guard held(all.lock);
  // No thread has started, so the count is taken back here.
  --all.running;
}

}  // namespace

void drop_camera_copies() {
  std::lock_guard held(copies().lock);
  copies().dropped = true;
  std::error_code ignored;
  // Paths stay in the set after their copies have been renamed; removing those finds nothing.
  for (const fs::path& copy : copies().unfinished) fs::remove(copy, ignored);
}

Result<> CameraRecorder::take(std::vector<uint8_t> piece, bool begins_film, const std::string& extension) {
  std::lock_guard held(lock_);
  // An empty piece marks the end, and a later one with content takes the mark back.
  complete_ = piece.empty();
  if (complete_) {
    last_came_.notify_all();
    return {};
  }
  // After a failed write the pieces are skipped until a film begins anew, as a film with a hole in
  // it could not be continued.
  if (finished_ || (lost_ && !begins_film)) return {};
  const Result<> written = write(std::move(piece), begins_film, extension);
  lost_ = !written;
  return written;
}

Result<> CameraRecorder::write(std::vector<uint8_t> piece, bool begins_film, const std::string& extension) {
  if (!files_->is_open() || begins_film) {
    end_film();
    TRY(files_->open_next(extension));
  }
  return files_->append(std::move(piece));
}

bool CameraRecorder::wait_for_last(std::chrono::steady_clock::time_point until) {
  std::unique_lock held(lock_);
  return last_came_.wait_until(held, until, [&] { return complete_; });
}

void CameraRecorder::finish() {
  std::lock_guard held(lock_);
  end_film();
  finished_ = true;
}

// The callers hold the lock. Only a file that closed without an error is copied.
void CameraRecorder::end_film() {
  if (!files_->is_open()) return;
  const fs::path film = files_->path();
  if (files_->close() && film.extension() != ".mp4") copy_in_background(files_->input(), film, files_->progress());
}

bool wait_for_camera_copies(std::chrono::milliseconds limit) {
  Copies& all = copies();
  std::unique_lock held(all.lock);
  return all.ended.wait_for(held, limit, [&] { return all.running == 0; });
}

}  // namespace zuno
