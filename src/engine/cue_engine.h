#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engine/news_bell.h"
#include "engine/requests.h"
#include "engine/session.h"

namespace zuno {

// What a screen was told to show. Two inputs of one file can each have a layout of their own.
struct ShownView {
  RenderSpec view;
  Uuid cue = {};

  ShownView() = default;
  ShownView(RenderSpec shown, const CuePtr& of) : view(std::move(shown)) {
    if (of && !std::holds_alternative<RenderNone>(view)) cue = of->id;
  }
  bool operator==(const ShownView&) const = default;
};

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
  bool insists_on_input = false;  // nobody can choose it again: one that does not open is tried until it does

  // `taken`: it goes on to Program without the operator.
  void load_preview(CuePtr cue, std::optional<uint32_t> index, bool taken = false);
  // For the cue that Preview holds, when it has changed or can be shown only now.
  void reload_preview(const CuePtr& cue);
  // Keeps what is in Preview until this cue has passed through; without a cue, Preview is the operator's from now on.
  // `takes_itself`: the cue goes on by itself, so that a TAKE meanwhile means what the operator had there.
  void lend_preview(const CuePtr& to, bool takes_itself = false);
  // That cue is no longer wanted, wherever it is on its way.
  void end_loan();
  void preview_goto(uint32_t item);
  void preview_step(bool forward);
  void preview_video_op(const VideoOp& op);

  // `sent` is when the operator asked: two equal commands within 150 ms count once, but for TakeNow.
  void program_command(Action action, Clock::time_point sent, std::optional<Transition> transition = {});
  // The whole way of a cue to Program: into Preview, and on as soon as it is ready there (request::TakeCue).
  void load_and_take(const request::TakeCue& wanted);
  // How a cue comes on Program. All of it belongs to this take alone, however long its source needs to open.
  struct Take {
    uint32_t item = 1;
    std::optional<double> start = {};
    std::optional<Transition> transition = {};
    bool swap = false;  // the cue before goes to Preview
    std::vector<uint32_t> inner_place = {};  // see SourceSession; none: at its beginning
    bool from_start = false;                 // whatever `start` says
    bool returns = false;                    // its layers stand where they were when it left Program
  };
  // True when the cue is on Program at the end; a source that still opens gets there by itself, or fails.
  bool take_cue(CuePtr cue, const Take& how);
  void goto_program_item(uint32_t item);
  void play_program(bool on);
  // With `cue` only where that one is on Program.
  void program_video_op(const VideoOp& op, const std::optional<Uuid>& cue = {});
  void end_program();

  // `cue` only for Input; without one the input that is there is shown again.
  void set_screen_source(ScreenSource source, CuePtr cue, uint32_t item);
  // Opens the input anew when an edit asks for that. What is there stays until the new one is ready.
  void renew_input(const CuePtr& edited);
  void input_step(bool forward);

  // `of_another_screen`: sound and loop were set there; what this screen plays keeps its own.
  void update_cue(const request::CueUpdated& update, bool of_another_screen = false);
  // On every tick and whenever a source has news; true when something changed.
  bool poll_sessions();
  // Once for each time that the film on Program has played through.
  std::optional<FilmEnd> take_film_end() { return program_ ? program_->take_end() : std::nullopt; }
  Clock::time_point taken() const { return taken_; }  // when Program's cue came there, or was taken again
  void clear();
  ChannelSnapshot snapshot();
  // Those since the last call, without their window.
  std::vector<PreviewArrival> take_preview_arrivals() { return std::exchange(preview_arrivals_, {}); }
  // What is on Program, for a look at it; null when it is empty.
  SourceSession* program() { return program_.get(); }
  // A cue is on its way to Program.
  bool awaits_program() const { return next_program_ || (direct_take_ && preview_); }
  bool previews(const Cue& cue) const { return preview_ && preview_->cue()->id == cue.id; }
  // What Preview shows, and which cue; the empty view without one.
  std::pair<RenderSpec, CuePtr> preview_view();

 private:
  // A session on its way to Program, or to the screen as an input.
  struct Arrival {
    SessionPtr session;
    Take how;
    Clock::time_point since = Clock::now();
  };
  // Preview's cue goes on to Program once it is ready.
  struct DirectTake {
    std::optional<Transition> transition;
    std::optional<double> position;
    bool from_start, returns = false;
    Clock::time_point since = Clock::now();
  };
  // The last picture of several sources that left Program, and where these stood.
  struct LeftLayers {
    Uuid cue;
    std::vector<uint32_t> items;
    std::vector<double> positions;
  };
  struct FailedInput {
    CuePtr cue;
    uint32_t item;
    Clock::time_point at = Clock::now();
  };
  using StepOperation = Result<> (SourceSession::*)();
  // Meant for a cue that was just taken or is being opened in Preview, and waits for it.
  struct LaterStep {
    Uuid cue;
    std::function<void(CueEngine&)> run;
  };

  void set_error(std::string_view context, const Error& error);
  Result<> open(SourceSession& session, uint32_t item);
  void set_as_chosen(SourceSession& session, const Cue& chosen);

  // A cue and where it stands.
  struct Place {
    CuePtr cue;
    std::optional<uint32_t> item;  // none: where it begins by itself
    std::optional<double> position;
    std::vector<uint32_t> inner_place;
  };
  static Place place_of(SourceSession& session);
  void open_preview(CuePtr cue, std::optional<uint32_t> index, const std::vector<uint32_t>& inner_place);
  void load_preview_at(const Place& place);
  void reopen_in_preview(Place place);
  bool is_replaced(SourceSession& session);
  struct Loan {
    Uuid to;
    bool takes_itself = false;
    std::optional<Place> kept;  // none: Preview was empty
    std::optional<Clock::time_point> failed;
  };
  bool is_preview_lent_to(const Cue& cue) const { return loan_ && loan_->to == cue.id && previews(cue); }
  void give_preview_back();
  void recall_preview();  // before the operator's own TAKE
  bool end_failed_loan();

  void take(std::optional<Transition> transition, std::optional<double> position = {}, bool from_start = false, bool returns = false);
  bool take_when_ready();
  CuePtr just_taken() const;
  bool is_on_its_way(const Uuid& cue) const;
  bool step_after_take();
  bool put_on_program(Arrival arrival);
  void fall_back();
  void step_program(StepOperation operation, std::string_view name);
  void put_on_screen(SessionPtr input);
  void input_failed(const CuePtr& cue, uint32_t item, const Error& error);
  void retry_input();
  void catch_up_with_film();
  // Runs `act` on the Preview session and shows what came of it; on one that is being opened, as soon as it is Ready.
  // `for_audience`: also when it was taken meanwhile.
  template <class Act>
  void with_preview(Act act, bool for_audience = false);
  template <class Act>
  void with_program(std::string_view name, Act act);
  template <class Act>
  void act_on_program(std::string_view name, Act act);

  bool poll_program();
  bool poll_preview();
  bool poll_arrivals();
  void refresh_output();
  void refresh_preview_render();
  void return_preview_page();
  SourceSession* shown_session();

  std::shared_ptr<OutputSink> output_;
  std::unique_ptr<SessionFactory> factory_;
  NewsBell* bell_;

  // A taken cue waits in one of these, never in both, and a newer TAKE takes its place:
  //
  //               what it waits for                     called off by
  //  direct_take_  to be ready in Preview               another cue in Preview, END, 8 s (take_limit)
  //  next_program_ its own session for Program to open  another cue that arrives there, END, its failure, 30 s
  //
  // Beside either, or alone before the take, loan_ says that Preview is only the way of that cue, and keeps what the
  // operator had there. It ends when the cue has arrived, a second after it failed, or with the operator's next choice.
  SessionPtr preview_, program_, input_;
  Clock::time_point taken_;
  std::optional<Arrival> next_program_, next_input_;
  std::optional<FailedInput> failed_input_;
  std::vector<LaterStep> after_take_, when_opened_;
  std::optional<DirectTake> direct_take_;
  std::optional<LeftLayers> left_layers_;
  std::optional<Loan> loan_;
  std::vector<PreviewArrival> preview_arrivals_;
  std::optional<Transition> transition_;  // of a take that turned Program to another item, until its picture is there
  ScreenSource source_ = ScreenSource::Program;
  std::optional<std::string> last_error_;
  std::optional<std::string> program_error_;  // what the source on Program said when it failed; settled once it is well again
  // The views last accepted, so that no view is sent twice.
  ShownView shown_;
  std::optional<RenderSpec> preview_render_;
  std::map<Action, Clock::time_point> recent_actions_;
};

}  // namespace zuno
