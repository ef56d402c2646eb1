/*
 * Keeps one reader for each source and size asked for, and refreshes them through a screen grabber
 * that is opened when first needed. keep_only drops readers, capture makes missing ones and reads
 * the due ones, and find lends out the bytes. All three work on the same map without a lock, so
 * they belong on one thread.
 */
#include "cast/source_pictures.h"

#include <algorithm>
#include <thread>

#include "base/log.h"
#include "base/text.h"

namespace zuno {

void SourcePictures::keep_only(const std::vector<PictureRequest>& wanted) {
  std::erase_if(readers_, [&](const auto& entry) {
    return std::find(wanted.begin(), wanted.end(), entry.first) == wanted.end();
  });
}

// Resolves each distinct source once, even when several sizes of it are due, so that all of them
// are read from one target. The job pointers stay valid while the loop adds readers, because
// std::map never moves its elements.
void SourcePictures::capture(const std::vector<PictureRequest>& due, std::chrono::steady_clock::time_point patience) {
  struct Job {
    FrameReader* reader;
    CaptureTarget target;
  };
  std::map<std::string, CaptureTarget> targets;
  std::vector<Job> jobs;
  for (const PictureRequest& request : due) {
    auto known = targets.find(request.source);
    if (known == targets.end()) {
      known = targets.emplace(request.source, resolver_ ? resolver_(request.source) : CaptureTarget{}).first;
    }
    Size size{static_cast<int32_t>(request.width), static_cast<int32_t>(request.height)};
    jobs.push_back({&readers_.try_emplace(request, size).first->second, known->second});
  }
  PixelGrabber* open = jobs.empty() ? nullptr : grabber();
  if (!open) return;

  // A job without a target never counts as unchanged, so it cannot hold up the others.
  auto unchanged = [&](const Job& job) {
    return !std::holds_alternative<std::monostate>(job.target) && job.reader->is_current(*open, job.target);
  };
  bool waited = false;
  while (std::chrono::steady_clock::now() < patience && std::any_of(jobs.begin(), jobs.end(), unchanged)) {
    open->wait_for_drawing(patience);
    waited = true;
  }
  // A picture is painted in several steps; the one that has just begun must be whole.
  if (waited) std::this_thread::sleep_for(std::chrono::milliseconds(2));
  for (const Job& job : jobs) job.reader->read(*open, job.target);
}

// The pointer leads to what the reader holds, so it must not be used after keep_only has dropped
// the request.
const std::vector<uint8_t>* SourcePictures::find(const PictureRequest& request) const {
  auto found = readers_.find(request);
  return found == readers_.end() ? nullptr : &found->second.picture();
}

// Null while no grabber is open. After a failed attempt the next comes 3 seconds later at the
// earliest, so the calls in between neither try nor log.
PixelGrabber* SourcePictures::grabber() {
  if (grabber_) return grabber_.get();
  auto now = std::chrono::steady_clock::now();
  if (now < next_try_) return nullptr;
  next_try_ = now + std::chrono::seconds(3);
  auto opened = open_pixel_grabber();
  if (opened) {
    grabber_ = std::move(*opened);
  } else {
    log_message(LogLevel::Warn, "zuno_cast::cast",
                trf("The screen cannot be captured: {}", "Không chụp được màn hình: {}", opened.error().full()));
  }
  return grabber_.get();
}

}  // namespace zuno
