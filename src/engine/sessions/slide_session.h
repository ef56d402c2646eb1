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
  Result<> next_item() override { return turn(true); }
  Result<> prev_item() override { return turn(false); }
  Result<> goto_item(uint32_t item) override;
  std::vector<uint32_t> inner_place() override { return {step_}; }
  void set_inner_place(const std::vector<uint32_t>& place) override { next_step_ = place.empty() ? 0 : place.front(); }
  // Taken again, a still slide makes way for the slide show when that can run by now.
  bool outdated() override;
  bool lags() override { return picture_ != picture_of(index_); }
  bool poll() override;

 private:
  uint32_t count() const { return std::max<uint32_t>(static_cast<uint32_t>(contents_->clicks.size()), 1); }
  uint32_t clicks_of(uint32_t slide) const;
  const std::string& picture_of(uint32_t slide) const;
  Result<> turn(bool forward);
  std::optional<std::string> warning() const;
  void show_picture();

  ContextPtr context_;
  SessionState state_ = SessionState::Idle;
  std::optional<std::string> error_;
  Opening<std::unique_ptr<DeckView>> opening_;
  std::unique_ptr<DeckView> deck_;
  DeckContentsPtr contents_ = std::make_shared<const DeckContents>();
  uint32_t index_ = 1, step_ = 0;
  uint32_t next_step_ = 0;  // for the next goto_item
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
  std::vector<uint32_t> inner_place() override { return {status_.step}; }
  void set_inner_place(const std::vector<uint32_t>& place) override { next_step_ = place.empty() ? 0 : place.front(); }
  bool outdated() override { return deck_ && deck_->outdated(); }
  bool poll() override;

 private:
  template <class Act>
  Result<> with_show(Act act);

  // Where the show is to go; item 0 is its own beginning.
  DeckPlace take_place(uint32_t item);

  ContextPtr context_;
  uint32_t start_ = 1, next_step_ = 0;
  Opening<std::unique_ptr<DeckView>> opening_;
  std::unique_ptr<DeckView> deck_;
  DeckContentsPtr contents_ = std::make_shared<const DeckContents>();
  std::unique_ptr<SlideShow> show_;
  SlideShowStatus status_;
};

}  // namespace zuno
