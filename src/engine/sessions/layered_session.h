#pragma once

#include <string>
#include <vector>

#include "engine/session.h"
#include "engine/sessions/context.h"

namespace zuno {

// Several sources in one picture, each in its own place; every layer is a session of its own. Either a
// multi-layer view, or a cue with others drawn over it: then the cue itself is the lowest layer, and what the
// operator does goes to it.
class LayeredSession : public SourceSession {
 public:
  struct Layer {
    SessionPtr session;
    InputLayout layout;
  };

  LayeredSession(CuePtr cue, bool live, ContextPtr context, std::vector<Layer> layers);
  Result<> prepare(uint32_t start_index) override;
  SessionInfo status() override;
  RenderSpec output_view() override;
  Result<> next_step() override { return to_all(&SourceSession::next_step); }
  Result<> prev_step() override { return to_paged(&SourceSession::prev_step); }
  Result<> next_item() override { return to_all(&SourceSession::next_item); }
  Result<> prev_item() override { return to_paged(&SourceSession::prev_item); }
  Result<> goto_item(uint32_t item) override;
  Result<> toggle_play() override;
  Result<> video_op(const VideoOp& op) override;
  std::vector<SourceSession*> players(const Uuid& input) override;
  std::optional<double> position() override;
  void start_at(double seconds) override;
  void start_over() override;
  std::vector<uint32_t> inner_place() override;
  void set_inner_place(const std::vector<uint32_t>& items) override;
  std::vector<double> layer_positions() override;
  void set_layer_positions(std::vector<double> positions) override { start_positions_ = std::move(positions); }
  bool outdated() override;
  bool lags() override { return base() && base()->lags(); }
  bool poll() override;
  std::optional<FilmEnd> take_end() override;
  void on_air() override;

 protected:
  void cue_updated(const Cue& previous) override;

 private:
  using SmallCopies = std::vector<std::optional<std::string>>;  // one entry a layer

  // The cue itself, when others are drawn over it.
  SourceSession* base();
  Result<> to_all(Result<> (SourceSession::*operation)());
  // To those with pages or files to go through, if there are any: turning back a page must not rewind a film beside it.
  Result<> to_paged(Result<> (SourceSession::*operation)());
  void look_for_small_copies();
  void conclude();

  ContextPtr context_;
  const bool is_overlay_;
  std::vector<Layer> layers_;
  std::vector<uint32_t> start_items_;
  std::vector<double> start_positions_;
  SessionState state_ = SessionState::Idle;
  std::optional<std::string> error_, warning_;
  Opening<SmallCopies> looking_;
};

}  // namespace zuno
