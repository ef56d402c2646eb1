#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/news_bell.h"
#include "engine/requests.h"
#include "engine/session.h"

namespace zuno {

// The switching state machine of one output channel: what is in Preview, on Program and shown as an input, and
// every change between them. It lives on the engine thread. Nothing here fails towards the caller: a failure is
// logged, becomes the channel's last error, and leaves on air what was on air.
class CueEngine {
 public:
  using Clock = std::chrono::steady_clock;

  // With a bell, a source that opens at once is waited for; the slow ones go on opening in the background.
  CueEngine(std::shared_ptr<OutputSink> output, std::unique_ptr<SessionFactory> factory, NewsBell* bell = nullptr)
      : output_(std::move(output)), factory_(std::move(factory)), bell_(bell) {}

  bool swap_on_take = false;  // a TAKE moves the previous Program into Preview

  void load_preview(CuePtr cue, std::optional<uint32_t> index);
  void preview_goto(uint32_t item);
  void preview_step(bool forward);
  void preview_video_op(const VideoOp& op);

  // `sent` is when the operator asked: two equal commands within 150 ms count once, but for TakeNow.
  void program_command(Action action, Clock::time_point sent);
  // True when the cue is on Program at the end; a source that still opens gets there by itself, or fails.
  bool take_cue(CuePtr cue, uint32_t item, std::optional<double> start);
  void goto_program_item(uint32_t item);
  void program_video_op(const VideoOp& op);
  void end_program();

  // `cue` only for Input; without one the input that is there is shown again.
  void set_screen_source(ScreenSource source, CuePtr cue, uint32_t item);
  void input_step(bool forward);

  // `muted` and `looped` are given when the edit switched them.
  void update_cue(const Cue& edited, std::optional<bool> muted = {}, std::optional<bool> looped = {});
  // On every tick and whenever a source has news; true when something changed.
  bool poll_sessions();
  void clear();
  ChannelSnapshot snapshot();
  // What is on Program, for a look at it; null when it is empty.
  SourceSession* program() { return program_.get(); }
  bool previews(const Cue& cue) const { return preview_ && preview_->cue()->id == cue.id; }
  // What Preview shows, and which cue; the empty view without one.
  std::pair<RenderSpec, CuePtr> preview_view();

 private:
  // A session on its way to Program, or to the screen as an input.
  struct Arrival {
    SessionPtr session;
    uint32_t item = 1;
    std::optional<double> start;
    bool swap = false;
    Clock::time_point since = Clock::now();
  };
  using StepOperation = Result<> (SourceSession::*)();

  void set_error(std::string_view context, const Error& error);
  Result<> open(SourceSession& session, uint32_t item);

  void take();
  bool take_cue(CuePtr cue, uint32_t item, std::optional<double> start, bool swap);
  bool put_on_program(Arrival arrival);
  void fall_back();
  void step_program(StepOperation operation, std::string_view name);
  void put_on_screen(SessionPtr input);
  // Runs `act` on a Ready Preview session and shows what came of it.
  template <class Act>
  void with_preview(Act act);
  template <class Act>
  void with_program(std::string_view name, Act act);

  bool poll_program();
  bool poll_preview();
  bool poll_arrivals();
  void refresh_output();
  void refresh_preview_render();
  SourceSession* shown_session();

  std::shared_ptr<OutputSink> output_;
  std::unique_ptr<SessionFactory> factory_;
  NewsBell* bell_;

  SessionPtr preview_, program_, input_;
  std::optional<Arrival> next_program_, next_input_;
  std::vector<std::function<void(CueEngine&)>> after_take_;  // steps that wait for next_program_
  ScreenSource source_ = ScreenSource::Program;
  std::optional<std::string> last_error_;
  RenderSpec shown_render_, preview_render_;  // the views last accepted, so that no view is sent twice
  std::map<Action, Clock::time_point> recent_actions_;
};

}  // namespace zuno
