#pragma once

#include <array>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <filesystem>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <vector>

#include "base/channel.h"
#include "base/geometry.h"
#include "base/result.h"

namespace zuno {

// One version of one PDF file. Everything known or made of a document belongs to its version, so that a file
// edited during the show is drawn anew.
struct PdfFile {
  std::string path;
  std::string key;               // of the media cache
  std::filesystem::path folder;  // of the media cache; may have been deleted meanwhile

  std::string page_key(uint32_t page, Size box) const;  // of the page cache, and after "zupage:"
  std::filesystem::path page_file(uint32_t page, Size box) const;
  std::filesystem::path thumbnail_file(uint32_t page) const;
};
using PdfFilePtr = std::shared_ptr<const PdfFile>;
// The file as it is now; reads the disk.
Result<PdfFilePtr> identify_pdf(const std::string& path);
// No newer version of the file has been met since. Does not look at the disk: prerender_progress_pump does.
bool is_latest(const PdfFile& file);

inline constexpr Size thumbnail_box{320, 180};

enum class PdfJobKind {
  Page,   // have the page in memory
  Thumb,  // have its thumbnail on disk
  Plan,   // queue one Pre for each page
  Pre,    // have the page and its thumbnail on disk
  Info,   // know the page count
};

struct PdfJob {
  PdfFilePtr file;
  PdfJobKind kind = PdfJobKind::Page;
  uint32_t page = 0;
  Size box;

  std::string name() const;  // equal names are one job
};

// Which job goes first. Of the first and third kind the latest wish is served first.
enum class PdfUrgency { Now, Next, Preview, PreviewNext, Background };

struct PrerenderProgress {
  std::string path, key;
  uint32_t done = 0, total = 0, pages = 0;
  Size size;  // the smallest that is made
  bool operator==(const PrerenderProgress&) const = default;
};

// The work of the PDF threads: what is wanted, by whom and how urgently. Any thread may use it; nothing but
// take and submit_and_wait waits, and no file is touched here.
class PdfRenderQueue {
 public:
  using Reply = ReplySlot<Result<>>;
  // Whoever wants pages for as long as it lives has a number of its own; 0 is nobody.
  uint64_t new_client();

  // A wish for a job that is queued or running already joins it, and may move it forward.
  void enqueue(PdfJob job, PdfUrgency urgency, uint64_t client = 0, Reply reply = {});
  Result<> submit_and_wait(PdfJob job, std::chrono::seconds limit);
  // Drops what only this client still waits for.
  void withdraw(uint64_t client);

  bool is_wanted(const PdfJob& job) const;
  // Why the last attempt failed; none after a success or a new wish. Or why nothing of the file is drawn now.
  std::optional<std::string> failure(const PdfJob& job) const;

  // Pre-rendering of whole documents, at the least urgent of all places.
  void plan(const PdfFilePtr& file, const std::vector<Size>& sizes);  // starts it afresh
  void withdraw_plan(const std::string& path);
  void promote(const PdfFilePtr& file, uint32_t first, uint32_t last);
  std::vector<PrerenderProgress> progress() const;  // in the order of the paths
  std::optional<PrerenderProgress> progress_of(const std::string& path) const;

  // What is known of the documents.
  std::optional<uint32_t> page_count(const std::string& key) const;
  void set_page_count(const std::string& key, uint32_t pages);
  void set_thumbnails(const std::string& key, std::set<uint32_t> pages);
  void add_thumbnail(const std::string& key, uint32_t page);
  bool has_thumbnail(const std::string& key, uint32_t page) const;

  // For the workers.
  struct Taken {
    PdfJob job;
    uint64_t number = 0;
  };
  // Waits for work; none once the queue is closed.
  std::optional<Taken> take(bool urgent_only);
  // The job takes long, perhaps for ever. While it goes on, nobody gets another of its file, and `why`, if anything, is
  // what those who wait for one are told.
  void set_aside(const Taken& taken, std::string why);
  void expand_plan(const Taken& taken, uint32_t pages);
  void finish(const Taken& taken, const Result<>& outcome);
  void close();

 private:
  enum Place { Urgent, FollowUp, Normal, Background, Prerender, PlaceCount, Running };
  struct Entry {
    PdfJob job;
    uint64_t number = 0;
    Place place = Running;
    bool unowned = false;  // wanted by someone who cannot withdraw
    std::set<uint64_t> clients;
    std::vector<Reply> replies;
  };
  using Names = std::deque<std::string>;
  struct SetAside {
    std::string path, why;
  };

  // All with the lock held.
  void put(PdfJob job, Place place, bool front);
  void move(Entry& entry, const std::string& name, Place place, bool front);
  std::optional<Taken> take_from(Place place);
  void drop_plan(const std::string& path);
  const SetAside* find_set_aside(const PdfFile& file) const;

  mutable std::mutex lock_;
  std::condition_variable changed_;
  std::unordered_map<std::string, Entry> jobs_;
  std::array<Names, PlaceCount> queues_;
  std::map<uint64_t, SetAside> set_aside_;  // by the number of the job
  std::unordered_map<std::string, std::string> failures_;
  std::map<std::string, PrerenderProgress> progress_;  // by path
  std::unordered_map<std::string, uint32_t> page_counts_;
  std::unordered_map<std::string, std::set<uint32_t>> thumbnails_;
  std::optional<std::chrono::steady_clock::time_point> last_urgent_;
  uint64_t numbers_ = 0;
  bool closed_ = false;
};

}  // namespace zuno
