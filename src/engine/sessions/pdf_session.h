#pragma once

#include <chrono>
#include <string>
#include <vector>

#include "engine/session.h"
#include "engine/sessions/context.h"

namespace zuno {

// A PDF document, one page at a time, drawn at exactly the size of the channel's picture. The renderer makes the
// pages; until a page is ready the one before it stays on the screen.
class PdfSession : public SourceSession {
 public:
  PdfSession(CuePtr cue, bool live, ContextPtr context);
  Result<> prepare(uint32_t start_index) override;
  SessionInfo status() override;
  RenderSpec output_view() override;
  Result<> next_step() override { return next_item(); }
  Result<> prev_step() override { return prev_item(); }
  Result<> next_item() override { return goto_item(current_ + 1); }
  Result<> prev_item() override { return goto_item(current_ > 1 ? current_ - 1 : 1); }
  Result<> goto_item(uint32_t item) override;
  bool outdated() override { return view_ && view_->outdated(); }
  bool lags() override { return wanted_.has_value(); }
  bool poll() override;

 private:
  using Clock = std::chrono::steady_clock;
  struct Picture {
    uint32_t page;
    Size box;
  };

  void opened(Result<std::unique_ptr<PdfView>> result);
  void set_failed(std::string reason);
  void put_up(Picture picture);
  std::vector<uint32_t> neighbours() const;
  bool rebuild_preload();
  bool poll_wanted_page();
  bool collect_thumbnails();

  ContextPtr context_;
  SessionState state_ = SessionState::Idle;
  std::optional<std::string> error_, warning_;
  Opening<std::unique_ptr<PdfView>> opening_;
  std::unique_ptr<PdfView> view_;
  Clock::time_point prepared_at_;

  uint32_t pages_ = 0, current_ = 1;
  std::optional<Picture> shown_, wanted_;
  std::vector<std::string> preload_;
  std::vector<std::string> thumbnails_;  // one per page, empty while there is none
  Clock::time_point thumbnails_at_;
};

}  // namespace zuno
