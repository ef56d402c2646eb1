#pragma once

#include <algorithm>
#include <memory>
#include <string>

#include "engine/session.h"
#include "engine/sessions/context.h"

namespace zuno {

// A presentation as still pictures. In Preview its click steps are counted, too; on Program it stands in where the
// slide show itself cannot run.
class SlideImagesSession : public SourceSession {
 public:
  SlideImagesSession(CuePtr cue, bool live, ContextPtr context)
      : SourceSession(std::move(cue), live), context_(std::move(context)) {}
  Result<> prepare(uint32_t start_index) override;
  SessionInfo status() override;
  RenderSpec output_view() override;
  Result<> next_step() override;
  Result<> prev_step() override;
  Result<> next_item() override { return goto_item(index_ + 1); }
  Result<> prev_item() override { return goto_item(index_ > 1 ? index_ - 1 : 1); }
  Result<> goto_item(uint32_t item) override;
  // Taken again, a still slide makes way for the slide show when that can run by now.
  bool outdated() override;
  bool lags() override { return picture_ != picture_of(index_); }
  bool poll() override;

 private:
  uint32_t count() const { return std::max<uint32_t>(static_cast<uint32_t>(contents_->clicks.size()), 1); }
  uint32_t clicks_of(uint32_t slide) const;
  const std::string& picture_of(uint32_t slide) const;
  std::optional<std::string> warning() const;
  void show_picture();

  ContextPtr context_;
  SessionState state_ = SessionState::Idle;
  std::optional<std::string> error_;
  Opening<std::unique_ptr<DeckView>> opening_;
  std::unique_ptr<DeckView> deck_;
  DeckContentsPtr contents_ = std::make_shared<const DeckContents>();
  uint32_t index_ = 1, step_ = 0;
  std::string picture_;  // what is shown; the one before stays until the next is there
};

// A presentation on Program, running with its animations in a window of its own.
class SlideShowSession : public SourceSession {
 public:
  SlideShowSession(CuePtr cue, ContextPtr context) : SourceSession(std::move(cue), true), context_(std::move(context)) {}
  Result<> prepare(uint32_t start_index) override;
  SessionInfo status() override;
  RenderSpec output_view() override;
  Result<> next_step() override;
  Result<> prev_step() override;
  Result<> next_item() override;
  Result<> prev_item() override;
  Result<> goto_item(uint32_t item) override;
  bool outdated() override { return deck_ && deck_->outdated(); }
  bool poll() override;

 private:
  template <class Act>
  Result<> with_show(Act act);

  ContextPtr context_;
  uint32_t start_ = 1;
  Opening<std::unique_ptr<DeckView>> opening_;
  std::unique_ptr<DeckView> deck_;
  DeckContentsPtr contents_ = std::make_shared<const DeckContents>();
  std::unique_ptr<SlideShow> show_;
  SlideShowStatus status_;
};

}  // namespace zuno
