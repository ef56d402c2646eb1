#pragma once

#include <chrono>
#include <string>
#include <vector>

#include "engine/session.h"
#include "engine/sessions/context.h"
#include "platform/file_scope.h"

namespace zuno {

// One still picture.
class PictureSession : public SourceSession {
 public:
  PictureSession(CuePtr cue, bool live, ContextPtr context);
  Result<> prepare(uint32_t start_index) override;
  SessionInfo status() override;
  RenderSpec output_view() override;
  Result<> goto_item(uint32_t item) override;
  bool lags() override { return opening_.running(); }
  bool poll() override;

 private:
  void open();

  ContextPtr context_;
  SessionState state_ = SessionState::Idle;
  std::optional<std::string> error_;
  struct Opened {
    std::string picture;
    KeptFile kept;
  };
  Opening<Opened> opening_;
  std::string shown_;
  KeptFile kept_;
};

// A list of photos, one at a time; on Program it can go on by itself every few seconds.
class PhotoListSession : public SourceSession {
 public:
  PhotoListSession(CuePtr cue, bool live, ContextPtr context);
  Result<> prepare(uint32_t start_index) override;
  SessionInfo status() override;
  RenderSpec output_view() override;
  Result<> next_step() override { return next_item(); }
  Result<> prev_step() override { return prev_item(); }
  Result<> next_item() override;
  Result<> prev_item() override;
  Result<> goto_item(uint32_t item) override;
  Result<> toggle_play() override;
  bool outdated() override { return ended_; }  // taken again, it begins anew
  bool poll() override;

 private:
  using Clock = std::chrono::steady_clock;
  struct Opened {
    std::vector<std::string> files, photos;  // those of the list, and what is shown of those that have been looked at
    size_t skipped = 0;
    size_t looked_at() const { return photos.size() + skipped; }
    bool is_whole() const { return looked_at() == files.size(); }
  };

  std::chrono::seconds interval() const;
  std::optional<size_t> photo_after(size_t photo) const;
  void turn();
  void show(size_t photo);
  void open(Opened so_far);
  bool opened(Result<Opened> result);

  ContextPtr context_;
  SessionState state_ = SessionState::Idle;
  std::optional<std::string> error_, warning_;
  Opening<Opened> opening_;
  Opening<size_t> turning_;  // to the next photo that is still there
  std::vector<std::string> photos_;
  size_t coming_ = 0;  // photos that have not been looked at yet
  size_t current_ = 0;
  bool playing_ = false;
  bool ended_ = false;  // it has gone through to its last photo
  Clock::time_point shown_at_ = Clock::now();
};

}  // namespace zuno
