#pragma once

#include <atomic>
#include <condition_variable>
#include <deque>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include <fmt/format.h>

#include "base/guarded.h"
#include "engine/services.h"
#include "slides/ppt_meta.h"
#include "slides/presenter_link.h"

namespace zuno {

// One version of a presentation file, with the folder for what is made of it. Whoever shows it or prepares it holds the
// same one.
struct PreparedDeck {
  std::string source;             // as the cue names it
  std::filesystem::path folder;   // its name is the version's
  std::string shown;              // the file that the office opens: the source, or its copy in the newer format
  std::atomic<uint32_t> wanted{0};  // the slide whose picture is needed first
  std::atomic<bool> outdated{false};
  std::atomic<bool> reported{false};  // its analysis has been handed on
  Guarded<DeckContentsPtr> contents{std::make_shared<const DeckContents>()};

  std::mutex lock;  // guards what follows
  std::condition_variable known;
  std::optional<PptMeta> meta;       // none until it has been analysed
  std::optional<std::string> error;  // it cannot be

  std::filesystem::path picture_file(uint32_t slide) const { return folder / fmt::format("{}.png", slide); }
};
using PreparedDeckPtr = std::shared_ptr<PreparedDeck>;

// Analyses presentations and makes the pictures of their slides, in an office of its own: drawing them in the one that is
// on air would bring its animations to a stand.
class Preparation {
 public:
  using Finished = std::function<void(const std::string& path, const Result<PptMeta>& meta)>;
  // `changed`: a deck has new contents, or work has begun or ended. `finished`: a deck has been analysed, or cannot be.
  Preparation(std::function<void()> changed, Finished finished)
      : changed_(std::move(changed)), finished_(std::move(finished)) {}

  // The deck with its analysis. Waits for that when the file has to be converted first.
  Result<PreparedDeckPtr> open(const std::string& path, uint32_t slide);
  // Has this slide drawn before all others. Never waits.
  void want_picture(const PreparedDeckPtr& deck, uint32_t slide);
  // Has it prepared when nobody waits for anything else.
  void queue(const std::string& path);
  bool busy();
  // The body of the thread that does the work. Never returns.
  void run();

 private:
  Result<PreparedDeckPtr> find(const std::string& path);
  Result<> analyse(PreparedDeck& deck);
  void enqueue(const PreparedDeckPtr& deck, bool front);
  PreparedDeckPtr next_deck();
  void work_on(const PreparedDeckPtr& deck);
  Result<bool> make_next(PreparedDeck& deck);
  Result<> open_in_office(PreparedDeck& deck, const std::string& path);
  Result<> convert(PreparedDeck& deck);
  void close_presentation();
  void finish(const PreparedDeckPtr& deck, const std::optional<Error>& error);
  void publish(PreparedDeck& deck, const PptMeta& meta);
  void look_for_edits();

  std::function<void()> changed_;
  Finished finished_;

  std::mutex lock_;
  std::condition_variable work_;
  std::deque<PreparedDeckPtr> queue_;
  std::map<std::string, PreparedDeckPtr> decks_;  // the newest version of each file, by path

  // Of the working thread.
  std::unique_ptr<PresenterLink> link_;
  std::string opened_;  // the version and the file that the office holds open
  Dispatch presentation_;
  int restarts_ = 0;
};

}  // namespace zuno
