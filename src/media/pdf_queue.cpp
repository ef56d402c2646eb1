/*
 * Keeps PDF jobs in a table by name and the names of those that wait in one queue for each place,
 * all under one lock. A job asked for twice is thus done once, and finish sends its outcome to
 * everybody who waits. take hands out a job and leaves it in the table as running; finish removes
 * it, or expand_plan does, which replaces a plan by one job for each page. Every entry has a
 * number of its own, so that a late finish can't close a newer job of the same name.
 */
#include "media/pdf_queue.h"

#include <algorithm>
#include <ranges>

#include "base/text.h"
#include "media/media_cache.h"
#include "state/data_dir.h"

namespace zuno {
namespace {

using Clock = std::chrono::steady_clock;

// An operator who steps through pages gets the whole machine; work in the background goes on after this.
constexpr std::chrono::milliseconds quiet_time(1200);

// The newest version met of each file.
struct Versions {
  std::mutex lock;
  std::unordered_map<std::string, std::string> keys;  // by path
};
// Never destroyed, so threads that still run while the program ends can go on using it.
Versions& versions() {
  static auto& known = *new Versions;
  return known;
}

std::string_view kind_name(PdfJobKind kind) {
  switch (kind) {
    case PdfJobKind::Page: return "page";
    case PdfJobKind::Thumb: return "thumb";
    case PdfJobKind::Plan: return "plan";
    case PdfJobKind::Pre: return "pre";
    case PdfJobKind::Info: return "info";
  }
  return "";
}

}  // namespace

std::string PdfFile::page_key(uint32_t page, Size box) const {
  return fmt::format("{}-p{}-{}x{}", key, page, box.w, box.h);
}
std::filesystem::path PdfFile::page_file(uint32_t page, Size box) const {
  return folder / fmt::format("pp{}_{}x{}.jpg", page, box.w, box.h);
}
std::filesystem::path PdfFile::thumbnail_file(uint32_t page) const {
  return folder / fmt::format("p{}_{}x{}.png", page, thumbnail_box.w, thumbnail_box.h);
}

// Records the new key as the latest for the path, which turns is_latest false for a PdfFile with
// an older key. If the file can't be read, TRY returns first and the key known before stays.
Result<PdfFilePtr> identify_pdf(const std::string& path) {
  auto file = std::make_shared<PdfFile>();
  file->path = path;
  file->key = TRY(hash_media_file(path));
  file->folder = data_subdir("cache") / "pdf" / file->key;
  std::error_code without_it_then;  // a full disk must keep no document off the screen
  std::filesystem::create_directories(file->folder, without_it_then);
  std::lock_guard held(versions().lock);
  versions().keys[path] = file->key;
  return file;
}

// A path that was never identified counts as the latest.
bool is_latest(const PdfFile& file) {
  std::lock_guard held(versions().lock);
  const auto known = versions().keys.find(file.path);
  return known == versions().keys.end() || known->second == file.key;
}

// Jobs with equal names are the same job, so whatever tells two apart has to be part of it.
std::string PdfJob::name() const {
  return fmt::format("{}|{}|{}|{}x{}|{}", file->path, file->key, page, box.w, box.h, kind_name(kind));
}

uint64_t PdfRenderQueue::new_client() {
  std::lock_guard held(lock_);
  return ++numbers_;
}

// Needs the lock, and a name that isn't in the table yet; otherwise the name would stand in two
// queues. The name is built before the job is moved from.
void PdfRenderQueue::put(PdfJob job, Place place, bool front) {
  std::string name = job.name();
  Entry& entry = jobs_[name];
  entry.job = std::move(job);
  entry.number = ++numbers_;
  entry.place = place;
  if (front) {
    queues_[place].push_front(std::move(name));
  } else {
    queues_[place].push_back(std::move(name));
  }
}

void PdfRenderQueue::move(Entry& entry, const std::string& name, Place place, bool front) {
  std::erase(queues_[entry.place], name);
  entry.place = place;
  if (front) {
    queues_[place].push_front(name);
  } else {
    queues_[place].push_back(name);
  }
}

void PdfRenderQueue::enqueue(PdfJob job, PdfUrgency urgency, uint64_t client, Reply reply) {
  // Indexed by the value of PdfUrgency, so the order must match it. Two urgencies share Normal,
  // and `front` lets the newest request of the preview kind go ahead there.
  static constexpr Place places[] = {Urgent, FollowUp, Normal, Normal, Background};
  const Place place = places[static_cast<int>(urgency)];
  const bool front = urgency == PdfUrgency::Now || urgency == PdfUrgency::Preview;
  const std::string name = job.name();

  std::lock_guard held(lock_);
  // Starts the quiet time anew, during which take hands out no background work.
  if (place <= FollowUp) last_urgent_ = Clock::now();
  // A new request is a new attempt, so an old failure must not be reported for it.
  failures_.erase(name);
  if (const auto found = jobs_.find(name); found == jobs_.end()) {
    put(std::move(job), place, front);
  } else if (Entry& known = found->second; known.place <= Background && urgency <= PdfUrgency::Preview) {
    // A waiting job only moves forward: a less urgent request for it joins the entry and leaves
    // its place alone.
    if (place < known.place || (place == known.place && front)) move(known, name, place, front);
  }
  Entry& entry = jobs_[name];
  if (client) {
    entry.clients.insert(client);
  } else {
    // Without a client nobody can give the job up, and withdraw leaves it alone.
    entry.unowned = true;
  }
  if (reply) entry.replies.push_back(std::move(reply));
  changed_.notify_all();
}

// When the time runs out only the waiting ends. The job has no client, stays in the queue and is
// still carried out.
Result<> PdfRenderQueue::submit_and_wait(PdfJob job, std::chrono::seconds limit) {
  auto [sender, receiver] = make_channel<Result<>>();
  enqueue(std::move(job), PdfUrgency::Now, 0, std::move(sender));
  auto answer = receiver.receive_for(limit);
  if (answer) return std::move(*answer);
  return fail(trf("PDF render exceeded {} s", "render PDF quá {} s", limit.count()));
}

void PdfRenderQueue::withdraw(uint64_t client) {
  std::lock_guard held(lock_);
  for (auto job = jobs_.begin(); job != jobs_.end();) {
    Entry& entry = job->second;
    // erase gives 0 for a client that never asked for this job. A job stays as long as another
    // client or an unowned request wants it; a client's name is taken off even if the job itself
    // has to stay.
    const bool given_up = entry.clients.erase(client) && entry.clients.empty() && !entry.unowned;
    if (!given_up || entry.place > Background) {
      ++job;
      continue;
    }
    std::erase(queues_[entry.place], job->first);
    job = jobs_.erase(job);
  }
}

bool PdfRenderQueue::is_wanted(const PdfJob& job) const {
  std::lock_guard held(lock_);
  return jobs_.contains(job.name());
}

// The job's own failure comes first, then the reason why its file is set aside. A file set aside
// without a reason gives nothing.
std::optional<std::string> PdfRenderQueue::failure(const PdfJob& job) const {
  std::lock_guard held(lock_);
  if (const auto found = failures_.find(job.name()); found != failures_.end()) return found->second;
  const SetAside* other = find_set_aside(*job.file);
  if (!other || other->why.empty()) return {};
  return other->why;
}

// With the lock held. Takes away waiting jobs only; a running one stays in the table until it is
// finished or expanded. Every name in a queue has an entry, so the lookup needs no test.
void PdfRenderQueue::drop_plan(const std::string& path) {
  std::erase_if(queues_[Prerender], [&](const std::string& name) {
    const auto job = jobs_.find(name);
    if (job->second.job.file->path != path) return false;
    jobs_.erase(job);
    return true;
  });
}

void PdfRenderQueue::plan(const PdfFilePtr& file, const std::vector<Size>& sizes) {
  if (sizes.empty()) return;
  std::lock_guard held(lock_);
  drop_plan(file->path);
  // The total stays 0 until expand_plan learns the number of pages.
  progress_[file->path] = {file->path, file->key, 0, 0, 0, sizes.front()};
  for (const Size size : sizes) {
    PdfJob job{file, PdfJobKind::Plan, 0, size};
    if (!jobs_.contains(job.name())) put(std::move(job), Prerender, false);
  }
  changed_.notify_all();
}

void PdfRenderQueue::withdraw_plan(const std::string& path) {
  std::lock_guard held(lock_);
  drop_plan(path);
  progress_.erase(path);
}

void PdfRenderQueue::expand_plan(const Taken& taken, uint32_t pages) {
  std::lock_guard held(lock_);
  // From here on the document may be planned again: the name is free in the same step that counts the pages.
  const auto plan = jobs_.find(taken.job.name());
  // The plan may have been replaced by a newer one of the same name, which this worker must not
  // remove.
  if (plan == jobs_.end() || plan->second.number != taken.number) return;
  jobs_.erase(plan);
  const auto progress = progress_.find(taken.job.file->path);
  if (progress == progress_.end() || progress->second.key != taken.job.file->key) return;  // withdrawn meanwhile
  // Grows with each size: 10 pages in two sizes make a total of 20, while `pages` stays 10.
  progress->second.total += pages;
  progress->second.pages = pages;
  for (uint32_t page = 1; page <= pages; ++page) {
    PdfJob job{taken.job.file, PdfJobKind::Pre, page, taken.job.box};
    if (!jobs_.contains(job.name())) put(std::move(job), Prerender, false);
  }
  changed_.notify_all();
}

void PdfRenderQueue::promote(const PdfFilePtr& file, uint32_t first, uint32_t last) {
  std::lock_guard held(lock_);
  Names& waiting = queues_[Prerender];
  // Both groups keep their order: with pages 1 to 6 waiting in one size, promoting 4 to 5 gives 4,
  // 5, 1, 2, 3, 6.
  std::stable_partition(waiting.begin(), waiting.end(), [&](const std::string& name) {
    const PdfJob& job = jobs_.find(name)->second.job;
    return job.kind == PdfJobKind::Pre && job.file->key == file->key && job.page >= first && job.page <= last;
  });
}

std::vector<PrerenderProgress> PdfRenderQueue::progress() const {
  std::lock_guard held(lock_);
  std::vector<PrerenderProgress> all;
  for (const auto& [path, progress] : progress_) all.push_back(progress);
  return all;
}

std::optional<PrerenderProgress> PdfRenderQueue::progress_of(const std::string& path) const {
  std::lock_guard held(lock_);
  const auto found = progress_.find(path);
  if (found == progress_.end()) return {};
  return found->second;
}

std::optional<uint32_t> PdfRenderQueue::page_count(const std::string& key) const {
  std::lock_guard held(lock_);
  const auto found = page_counts_.find(key);
  if (found == page_counts_.end()) return {};
  return found->second;
}

void PdfRenderQueue::set_page_count(const std::string& key, uint32_t pages) {
  std::lock_guard held(lock_);
  page_counts_[key] = pages;
}

void PdfRenderQueue::set_thumbnails(const std::string& key, std::set<uint32_t> pages) {
  std::lock_guard held(lock_);
  thumbnails_[key] = std::move(pages);
}

void PdfRenderQueue::add_thumbnail(const std::string& key, uint32_t page) {
  std::lock_guard held(lock_);
  thumbnails_[key].insert(page);
}

bool PdfRenderQueue::has_thumbnail(const std::string& key, uint32_t page) const {
  std::lock_guard held(lock_);
  const auto found = thumbnails_.find(key);
  return found != thumbnails_.end() && found->second.contains(page);
}

// With the lock held. Compares paths, not keys, so that one job set aside holds back the jobs for
// every version of its file.
const PdfRenderQueue::SetAside* PdfRenderQueue::find_set_aside(const PdfFile& file) const {
  const auto found = std::ranges::find(set_aside_ | std::views::values, file.path, &SetAside::path);
  return found.base() == set_aside_.end() ? nullptr : &*found;
}

// With the lock held. Jobs of a file that is set aside are passed over and keep their place in the
// queue. The entry is looked up before the name is erased, since the name is gone afterwards.
std::optional<PdfRenderQueue::Taken> PdfRenderQueue::take_from(Place place) {
  Names& names = queues_[place];
  const auto next = std::ranges::find_if(names, [&](const std::string& name) { return !find_set_aside(*jobs_[name].job.file); });
  if (next == names.end()) return {};
  Entry& entry = jobs_[*next];
  names.erase(next);
  entry.place = Running;
  return Taken{entry.job, entry.number};
}

// Blocks until there is a job, and returns nothing only once the queue is closed, even if jobs
// still wait. After each wait the search starts again from the most urgent place. With
// `urgent_only` a worker stays free for Urgent and FollowUp jobs, however much else is waiting.
std::optional<PdfRenderQueue::Taken> PdfRenderQueue::take(bool urgent_only) {
  std::unique_lock held(lock_);
  while (!closed_) {
    for (const Place place : {Urgent, FollowUp, Normal}) {
      if (urgent_only && place == Normal) break;
      if (auto taken = take_from(place)) return taken;
    }
    if (urgent_only || (queues_[Background].empty() && queues_[Prerender].empty())) {
      changed_.wait(held);
      continue;
    }
    // With urgent requests at 0 s and at 1 s, background work begins at 2.2 s. A new job ends the
    // wait earlier, and then everything is looked at afresh.
    if (last_urgent_ && Clock::now() < *last_urgent_ + quiet_time) {
      changed_.wait_until(held, *last_urgent_ + quiet_time);
      continue;
    }
    for (const Place place : {Background, Prerender}) {
      if (auto taken = take_from(place)) return taken;
    }
    changed_.wait(held);  // what is left has been set aside
  }
  return {};
}

void PdfRenderQueue::set_aside(const Taken& taken, std::string why) {
  std::lock_guard held(lock_);
  const auto job = jobs_.find(taken.job.name());
  // If the job is already finished, nothing is noted, since no later finish would take the note
  // away again.
  if (job != jobs_.end() && job->second.number == taken.number) {
    set_aside_[taken.number] = {taken.job.file->path, std::move(why)};
  }
}

void PdfRenderQueue::finish(const Taken& taken, const Result<>& outcome) {
  std::vector<Reply> replies;
  {
    const std::string name = taken.job.name();
    std::lock_guard held(lock_);
    // Comes before the test of the number, so that the note goes even when the job has been
    // replaced. The wake-up is for workers that passed over this file's jobs.
    if (set_aside_.erase(taken.number)) changed_.notify_all();
    const auto found = jobs_.find(name);
    if (found == jobs_.end() || found->second.number != taken.number) return;
    replies = std::move(found->second.replies);
    jobs_.erase(found);
    if (!outcome) failures_[name] = outcome.error().full();
    if (taken.job.kind == PdfJobKind::Pre) {
      const auto progress = progress_.find(taken.job.file->path);
      if (progress != progress_.end() && progress->second.key == taken.job.file->key) {
        // A page from an earlier plan can finish while the new plan's total is still 0; the bound
        // keeps `done` from passing the total.
        progress->second.done = std::min(progress->second.total, progress->second.done + 1);
      }
    }
  }
  // Sent after the lock is released, so that whoever is woken can call the queue at once.
  for (const Reply& reply : replies) reply.send(outcome);
}

// Wakes every waiting worker so that take returns. Jobs already handed out can still be finished.
void PdfRenderQueue::close() {
  std::lock_guard held(lock_);
  closed_ = true;
  changed_.notify_all();
}

}  // namespace zuno
