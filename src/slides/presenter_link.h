#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/geometry.h"
#include "platform/process.h"
#include "slides/com_value.h"

namespace zuno {

// The presenter program that this end started, and the office behind it. Both end with the link. One thread uses it.
class PresenterLink {
 public:
  // Each has an office of its own. The one for pictures has no windows and leaves the processor to the show; the second
  // one for shows takes the place of the first when that dies.
  enum class Purpose { Pictures, Shows, MoreShows };
  // `news` is called on another thread whenever a show has moved, and when the program has ended.
  static Result<std::unique_ptr<PresenterLink>> start(Purpose purpose, std::function<void()> news = {});

  // One member of an object. While the program refuses or does not react this waits for three seconds, then the error
  // is ComError::rejected; once it has ended, ComError::disconnected comes at once.
  Called<ComValue> invoke(const Dispatch& object, std::string_view member, std::vector<ComValue> args = {});
  // A step of a show: it waits for the transition that runs.
  Called<ComValue> invoke_step(const Dispatch& view, std::string_view member, std::vector<ComValue> args);
  // What may take its time: opening, starting, drawing. Given up once `wanted` answers no.
  using Wanted = std::function<bool()>;
  Called<ComValue> invoke_long(const Dispatch& object, std::string_view member, std::vector<ComValue> args,
                               const Wanted& wanted = {});

  Purpose purpose() const { return purpose_; }
  bool gone() const { return inbox_->gone; }
  // Whether it still works on a call that was given up.
  bool is_behind() const;
  // Its windows stay when the program is killed, so that the audience keeps the last picture. They go with this link,
  // found by any one of them.
  void note_window(int64_t window) { window_ = window; }
  ~PresenterLink();

 private:
  using Clock = std::chrono::steady_clock;
  struct Inbox {
    std::mutex lock;
    std::condition_variable changed;
    std::map<uint64_t, Called<ComValue>> answers;
    std::atomic<bool> gone{false};    // it, or the office
    std::atomic<bool> ended{false};   // the program itself
    std::function<void()> news;
    void take(const std::optional<std::string>& line);
  };
  PresenterLink(Purpose purpose, std::shared_ptr<Inbox> inbox) : purpose_(purpose), inbox_(std::move(inbox)) {}
  Called<ComValue> call(const Dispatch& object, std::string_view member, std::vector<ComValue> args,
                        std::chrono::milliseconds limit, const Wanted& wanted = {});
  // None when it takes longer, or the program has ended.
  std::optional<Called<ComValue>> wait_for(uint64_t id, Clock::time_point limit, const Wanted& wanted);

  const Purpose purpose_;
  std::shared_ptr<Inbox> inbox_;
  std::unique_ptr<Companion> companion_;
  uint64_t last_id_ = 0;
  uint64_t unanswered_ = 0;  // a call that the program still works on
  int64_t window_ = 0;
};

// What Zuno asks of the office and its shows, by the members of the presenter.
Result<int32_t> get_int_property(PresenterLink& link, const Dispatch& object, std::string_view name);
Result<std::string> get_powerpoint_version(PresenterLink& link);
Result<> export_slide_png(PresenterLink& link, const Dispatch& presentation, uint32_t slide, const std::string& path, Size size);

struct SlideShowPosition {
  int32_t slide = 1, click_index = 0, click_count = 0;
  int32_t state = 1;  // 1 running, 5 past the last slide
  bool busy = false;  // a transition runs
  bool operator==(const SlideShowPosition&) const = default;
};
Called<SlideShowPosition> read_slideshow_position(PresenterLink& link, const Dispatch& view);

// Whether an office for presentations is there; ZUNO_SIMULATE_NO_PPT says no.
bool is_powerpoint_installed();
Error make_powerpoint_missing_error();
// Why a presentation could not be opened, in words for the operator.
Error why_not_opened(const ComError& error);

// The path as a file address, whatever bytes it has.
std::string file_address(const std::string& path);

}  // namespace zuno
