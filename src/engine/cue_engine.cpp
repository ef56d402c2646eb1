#include "engine/cue_engine.h"

#include <algorithm>
#include <tuple>

#include "base/log.h"
#include "base/record.h"
#include "base/text.h"
#include "model/layers.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view target = "zuno_core::engine";
constexpr auto bounce_time = 150ms;
constexpr auto opening_moment = 20ms;  // how long a request waits for its source before it goes on without it
constexpr auto step_patience = 1s;     // whoever steps later than this means what the audience sees
constexpr auto failure_shown = 1s;
constexpr auto input_retries = 3s, list_retries = 60s;  // a list tells of each file that it leaves out
constexpr auto arrival_limit = 30s;    // a TAKE that comes later than this would surprise everyone

std::string_view source_name(ScreenSource source) {
  switch (source) {
    case ScreenSource::Program: return "Program";
    case ScreenSource::Preview: return "Preview";
    case ScreenSource::Input: return "Input";
  }
  return "";
}

bool same_layers(const std::vector<LayerCfg>& a, const std::vector<LayerCfg>& b) {
  return std::ranges::equal(a, b, {}, &LayerCfg::cue, &LayerCfg::cue);
}

bool same_layers(const Cue& a, const Cue& b) {
  return a.layers.has_value() == b.layers.has_value() && (!a.layers || same_layers(*a.layers, *b.layers)) &&
         same_layers(a.input_layers, b.input_layers);
}

// The cue with the layers that its picture has. Others that were chosen since are seen in a new session only: until then
// neither they nor the microphones that follow them are on air.
CuePtr cue_as_shown(SourceSession& session) {
  const Cue& opened = *session.opened();
  if (same_layers(*session.cue(), opened)) return session.cue();
  auto shown = std::make_shared<Cue>(*session.cue());
  shown->layers = opened.layers;
  shown->input_layers = opened.input_layers;
  return shown;
}

// Whether a session was opened from what `cue` asks for. Its layout and the like reach a
// session while it plays; another file, camera, list or set of layers needs a new session.
bool is_opened_from(SourceSession& session, const Cue& cue) {
  const Cue& opened = *session.opened();
  return opened.id == cue.id && same_source(opened, cue) && same_layers(opened, cue);
}

// Whether a session already plays it, as its files are now.
bool plays(SourceSession& session, const Cue& cue) {
  return is_opened_from(session, cue) && session.cue()->page_version == cue.page_version && !session.outdated();
}

// Whether the film on Program has ended, or `cue` would have: a screen that shows its file already goes on from there.
bool is_at_end(SourceSession& program, const Cue& cue) {
  const auto position = program.position();
  return program.status().video.value_or(VideoFlags{}).ended || (cue.mark_out > 0 && position && *position >= cue.mark_out);
}

bool is_ready(SourceSession& session) { return session.status().state == SessionState::Ready; }

uint32_t item_of(SourceSession& session, const SessionInfo& info) {
  return info.position_known ? info.item_index : session.cue()->start_index;
}

uint32_t from_one(uint32_t item) { return std::max(item, 1u); }

// Where a cue begins that is loaded without an item. A presentation finds its own beginning (0) unless the operator has set one.
uint32_t first_item(const Cue& cue) {
  return cue.kind == SourceKind::PowerPoint && cue.start_index <= 1 ? 0 : from_one(cue.start_index);
}

// What the session itself has changed since (loop, sound) and what its source was opened from stay.
void take_over(SourceSession& session, const request::CueUpdated& edit) {
  auto merged = std::make_shared<Cue>(*session.cue());
  take_live_changes(*merged, *edit.cue);
  merged->muted = edit.muted.value_or(merged->muted);
  merged->loop_video = edit.looped.value_or(merged->loop_video);
  merged->volume = edit.volume.value_or(merged->volume);
  session.update_cue(std::move(merged));
  // A source without a switch of its own goes by its cue.
  if (edit.muted) (void)session.video_op(VideoMute{*edit.muted});
  if (edit.looped) (void)session.video_op(VideoLoop{*edit.looped});
  if (edit.volume) (void)session.video_op(VideoVolume{static_cast<float>(*edit.volume)});
}

std::string error_note(const std::optional<std::string>& error) {
  return error ? fmt::format("Some(\"{}\")", *error) : "None";
}

int64_t ms_since(CueEngine::Clock::time_point start) {
  return std::chrono::duration_cast<std::chrono::milliseconds>(CueEngine::Clock::now() - start).count();
}

}  // namespace

void CueEngine::set_error(std::string_view context, const Error& error) {
  last_error_ = fmt::format("{}: {}", context, error.full());
  log_error(target, "{}", *last_error_);
}

// Prepares a session and gives it a moment; a healthy local file is open by then.
Result<> CueEngine::open(SourceSession& session, uint32_t item) {
  uint64_t heard = bell_ ? bell_->rings() : 0;
  TRY(session.prepare(item));
  auto deadline = Clock::now() + opening_moment;
  while (bell_ && session.status().state == SessionState::Loading && bell_->wait_after(heard, deadline)) {
    heard = bell_->rings();
    session.poll();
    if (SessionInfo info = session.status(); info.state == SessionState::Error) return fail(info.error.value_or(""));
  }
  return {};
}

SourceSession* CueEngine::shown_session() {
  switch (source_) {
    case ScreenSource::Program: return program_.get();
    case ScreenSource::Preview: return preview_.get();
    case ScreenSource::Input: return input_.get();
  }
  return nullptr;
}

// An input that is chosen again is shown as it stands in the show now: another one may have been opened since.
void CueEngine::set_as_chosen(SourceSession& session, const Cue& chosen) {
  const CuePtr played = session.cue();
  auto wanted = std::make_shared<Cue>(chosen);
  // Both are also set on the player alone, and go with it.
  wanted->loop_video = played->loop_video;
  wanted->speed = played->speed;
  if (*wanted == *played) return;
  take_over(session, {wanted, wanted->muted, {}, wanted->volume});
  // The screen gets these together with a view.
  const auto sent_along = [](const Cue& cue) { return std::tie(cue.layout, cue.muted, cue.volume); };
  if (&session == shown_session() && sent_along(*wanted) != sent_along(*played)) shown_ = {};
}

void CueEngine::refresh_output() {
  SourceSession* session = shown_session();
  // A source that still opens has nothing to show: the picture before it stays until then.
  if (session && session->status().state == SessionState::Loading) return;
  const CuePtr cue = session ? cue_as_shown(*session) : nullptr;
  ShownView now(session ? session->output_view() : RenderSpec{}, cue);
  const auto transition = program_ && program_->lags() ? transition_ : std::exchange(transition_, {});
  if (now == shown_) return;
  if (auto shown = output_->show_program(now.view, cue, transition); !shown) {
    return set_error(tr("Output update", "Cập nhật đầu ra"), shown.error());
  }
  shown_ = std::move(now);
}

void CueEngine::refresh_preview_render() {
  RenderSpec view = preview_view().first;
  if (view == preview_render_) return;
  output_->show_preview(view);
  preview_render_ = std::move(view);
}

// A web page of Preview leaves its tile while the screen shows it.
void CueEngine::return_preview_page() {
  if (preview_view().first == shown_.view) return;
  preview_render_.reset();
  refresh_preview_render();
}

std::pair<RenderSpec, CuePtr> CueEngine::preview_view() {
  if (!preview_) return {};
  return {preview_->output_view(), cue_as_shown(*preview_)};
}

// Preview

void CueEngine::load_preview(CuePtr cue, std::optional<uint32_t> index, bool taken) {
  if (!previews(*cue)) preview_arrivals_.push_back({cue->id, program_ && program_->cue()->id == cue->id, no_screen, taken});
  open_preview(std::move(cue), index, {});
}

// The operator finds the page and the second that he had chosen.
void CueEngine::reload_preview(const CuePtr& cue) {
  if (preview_->status().state == SessionState::Error || !same_source(*preview_->opened(), *cue)) {
    return open_preview(cue, {}, {});
  }
  Place place = place_of(*preview_);
  if (!is_opened_from(*preview_, *cue)) place.inner_place.clear();  // of the layers that it had
  place.cue = cue;
  load_preview_at(place);
}

void CueEngine::open_preview(CuePtr cue, std::optional<uint32_t> index, const std::vector<uint32_t>& inner_place) {
  const uint32_t item = index ? from_one(*index) : first_item(*cue);
  if (!previews(*cue)) direct_take_.reset();
  when_opened_.clear();
  if (preview_ && plays(*preview_, *cue) && is_ready(*preview_)) {
    set_as_chosen(*preview_, *cue);
    preview_->set_inner_place(inner_place);
    if (auto moved = preview_->goto_item(item); !moved) set_error("Preview goto", moved.error());
  } else {
    preview_.reset();  // two sessions of one source need not live side by side here
    preview_ = factory_->create(cue, false);
    preview_->set_inner_place(inner_place);
    if (auto opened = open(*preview_, item); !opened) {
      set_error(trf("Load Preview '{}'", "Nạp Preview '{}'", cue->display_name), opened.error());
    }
  }
  if (source_ == ScreenSource::Preview) refresh_output();
  refresh_preview_render();
}

CueEngine::Place CueEngine::place_of(SourceSession& session) {
  const bool has_other_layers = !same_layers(*session.cue(), *session.opened());
  return {session.cue(), item_of(session, session.status()), session.position(),
          has_other_layers ? std::vector<uint32_t>() : session.inner_place()};
}

void CueEngine::load_preview_at(const Place& place) {
  open_preview(place.cue, place.item, place.inner_place);
  if (!place.position || !previews(*place.cue)) return;
  preview_->start_at(*place.position);
  refresh_preview_render();
}

// What left Preview or Program a while ago comes back. The photo, camera or address that the operator has replaced since
// does not: the new one comes, and begins anew.
void CueEngine::reopen_in_preview(Place place) {
  const CuePtr now = factory_->find_in_show(place.cue->id);
  if (now && !same_source(*place.cue, *now)) {
    auto renewed = std::make_shared<Cue>(*place.cue);
    take_source(*renewed, *now);
    place = {std::move(renewed), {}, {}, {}};
  }
  load_preview_at(place);
}

// Whether what it was opened from is no longer what the show has, for itself or for one of its layers.
bool CueEngine::is_replaced(SourceSession& session) {
  const Cue& opened = *session.opened();
  const CuePtr whole = factory_->find_in_show(opened.id);
  if (!whole) return false;
  return !same_layers(opened, *whole) || std::ranges::any_of(cues_in_picture(opened), [&](const Uuid& id) {
    const CuePtr now = factory_->find_in_show(id);
    return now && std::ranges::any_of(session.players(id), [&](SourceSession* player) {
      return !same_source(*player->opened(), *now);
    });
  });
}

void CueEngine::lend_preview(const CuePtr& to, bool takes_itself) {
  if (!to) return loan_.reset();
  // The cue lent to before may still be there, because it failed or was never taken.
  if (preview_ && is_preview_lent_to(*preview_->cue())) {
    loan_->to = to->id;
    loan_->takes_itself = takes_itself;
    loan_->failed.reset();
    return;
  }
  loan_ = Loan{to->id, takes_itself, preview_ ? std::optional(place_of(*preview_)) : std::nullopt, {}};
}

void CueEngine::give_preview_back() {
  const Loan loan = *std::exchange(loan_, {});
  if (loan.kept) return reopen_in_preview(*loan.kept);
  preview_.reset();
  if (source_ == ScreenSource::Preview) refresh_output();
  refresh_preview_render();
}

void CueEngine::end_loan() {
  if (!preview_ || !is_preview_lent_to(*preview_->cue())) return;
  direct_take_.reset();
  next_program_.reset();
  give_preview_back();
}

void CueEngine::recall_preview() {
  if (loan_ && loan_->takes_itself && loan_->kept) end_loan();
}

// What has failed, or did not get to Program, stands in Preview for a moment, so that whoever sent it there can see that.
bool CueEngine::end_failed_loan() {
  if (!preview_ || !is_preview_lent_to(*preview_->cue())) return false;
  const bool is_stranded = loan_->takes_itself && !is_on_its_way(loan_->to);
  if (preview_->status().state != SessionState::Error && !is_stranded) return false;
  const auto now = Clock::now();
  if (!loan_->failed) loan_->failed = now;
  if (now - *loan_->failed < failure_shown) return false;
  give_preview_back();
  return true;
}

template <class Act>
void CueEngine::with_preview(Act act, bool for_audience) {
  if (!preview_) return;
  if (preview_->status().state == SessionState::Loading) {
    // What is turned after TAKE is not meant for the picture that goes on air.
    if (direct_take_ && !for_audience) return;
    when_opened_.push_back({preview_->cue()->id, [act](CueEngine& engine) { engine.with_preview(act); }});
    return;
  }
  if (!is_ready(*preview_)) return;
  if (Result<> done = act(*preview_); !done) set_error("Preview", done.error());
  if (source_ == ScreenSource::Preview) refresh_output();
  refresh_preview_render();
}

void CueEngine::preview_goto(uint32_t item) {
  with_preview([item](SourceSession& session) { return session.goto_item(from_one(item)); });
}

void CueEngine::preview_step(bool forward) {
  with_preview([forward](SourceSession& session) { return forward ? session.next_step() : session.prev_step(); });
}

void CueEngine::preview_video_op(const VideoOp& op) {
  with_preview([op](SourceSession& session) { return session.video_op(op); }, !std::holds_alternative<VideoSeek>(op));
}

// Program

void CueEngine::program_command(Action action, Clock::time_point sent, std::optional<Transition> transition) {
  if (action != Action::TakeNow) {
    auto [entry, first] = recent_actions_.try_emplace(action, sent);
    if (!first && sent - entry->second < bounce_time) return;
    entry->second = sent;
  }
  switch (action) {
    case Action::Take:
      recall_preview();
      if (!transition && preview_) transition = preview_->cue()->transition;
      return take(transition);
    case Action::TakeNow:
      recall_preview();
      return take(transition);
    case Action::NextStep: return step_program(&SourceSession::next_step, "Next Step");
    case Action::PrevStep: return step_program(&SourceSession::prev_step, "Previous Step");
    case Action::NextItem: return step_program(&SourceSession::next_item, "Next Slide");
    case Action::PrevItem: return step_program(&SourceSession::prev_item, "Previous Slide");
    case Action::PlayPause: return step_program(&SourceSession::toggle_play, "Play/Pause");
    case Action::PreviewNext: return with_preview([](SourceSession& session) { return session.next_item(); });
    case Action::PreviewPrev: return with_preview([](SourceSession& session) { return session.prev_item(); });
    case Action::Fallback: return fall_back();
    case Action::Black:
    case Action::Hold:
    case Action::Still:
    case Action::Restore:
    case Action::Jump: return;  // the curtain and the page commands do these
  }
}

void CueEngine::take(std::optional<Transition> transition, std::optional<double> position, bool from_start, bool returns) {
  if (!preview_) return log_warn(target, "{}", tr("TAKE ignored: no Preview", "TAKE bỏ qua: chưa có Preview"));
  SessionInfo info = preview_->status();
  if (info.state == SessionState::Loading) {  // the operator has decided: it goes on air as soon as it can
    direct_take_ = DirectTake{transition, position, from_start};
    return;
  }
  if (info.state != SessionState::Ready) {
    return log_warn(target, "{}", trf("TAKE ignored: Preview not ready ({})", "TAKE bỏ qua: Preview chưa sẵn sàng ({})",
                                      enum_name(info.state)));
  }
  if (!position) position = preview_->position();
  take_cue(preview_->cue(), {item_of(*preview_, info), position, transition, true, preview_->inner_place(), from_start, returns});
}

void CueEngine::load_and_take(const request::TakeCue& wanted) {
  const Cue& cue = *wanted.cue;
  // Asked again because nothing has happened yet: opening anew each time, it would never get there.
  const bool opening = preview_ && plays(*preview_, cue) && preview_->status().state == SessionState::Loading;
  if (!opening || wanted.item) {
    wanted.returns ? open_preview(wanted.cue, wanted.item, wanted.inner_place) : load_preview(wanted.cue, wanted.item, true);
  }
  direct_take_ = DirectTake{wanted.transition ? wanted.transition : cue.transition, wanted.position, wanted.from_start, wanted.returns};
  take_when_ready();
}

bool CueEngine::take_when_ready() {
  if (!direct_take_ || !preview_) return false;
  const SessionState state = preview_->status().state;
  const bool late = Clock::now() - direct_take_->since > take_limit;
  if (state == SessionState::Loading && !late) return false;
  const DirectTake direct = *std::exchange(direct_take_, {});
  if (state == SessionState::Ready) {
    take(direct.transition, direct.position, direct.from_start, direct.returns);
  } else if (late) {
    set_error(trf("TAKE given up, keeping Program. '{}'", "TAKE đã bỏ, giữ nguyên Program. '{}'", preview_->cue()->display_name),
              not_ready_in_time());
    if (is_preview_lent_to(*preview_->cue())) give_preview_back();
  }
  return true;
}

bool CueEngine::take_cue(CuePtr cue, const Take& how) {
  auto began = Clock::now();
  const bool begins_anew = how.start || (how.from_start && cue->layers);  // a multi view has no second of its own
  if (program_ && !begins_anew && plays(*program_, *cue)) {
    SessionInfo info = program_->status();
    if (info.state == SessionState::Ready && info.position_known) {
      set_as_chosen(*program_, *cue);
      program_->set_inner_place(how.inner_place);
      if (auto moved = program_->goto_item(how.item); !moved) {
        set_error("TAKE goto", moved.error());
        return false;
      }
      next_program_.reset();
      taken_ = Clock::now();
      transition_ = how.transition;
      refresh_output();
      log_info(target, "TAKE (goto) '{}' #{} {} ms", cue->display_name, how.item, ms_since(began));
      if (is_preview_lent_to(*cue)) give_preview_back();
      return true;
    }
  }

  // Pressed again because nothing has happened yet: opening anew each time, it would never get there.
  if (next_program_ && next_program_->how.item == how.item && plays(*next_program_->session, *cue)) {
    next_program_->how = how;
    return false;
  }

  Arrival arrival{factory_->create(cue, true), how, began};
  arrival.session->set_inner_place(how.inner_place);
  if (how.returns && left_layers_ && left_layers_->cue == cue->id) {
    arrival.session->set_inner_place(left_layers_->items);
    arrival.session->set_layer_positions(left_layers_->positions);
  }
  if (auto opened = open(*arrival.session, from_one(how.item)); !opened) {
    next_program_.reset();  // one asked for before must not come after "keeping Program"
    set_error(trf("TAKE failed, keeping Program. Load '{}'", "TAKE thất bại, giữ nguyên Program. Nạp '{}'",
                  cue->display_name),
              opened.error());
    return false;
  }
  if (arrival.session->status().state == SessionState::Loading) {
    next_program_ = std::move(arrival);
    return false;
  }
  return put_on_program(std::move(arrival));
}

// The last steps of every TAKE. Program changes only when the new session is ready and, if the screen shows
// Program, the screen has accepted its view.
bool CueEngine::put_on_program(Arrival arrival) {
  SourceSession& session = *arrival.session;
  const std::string& name = session.cue()->display_name;
  if (arrival.how.from_start) {
    session.start_over();
  } else if (arrival.how.start) {
    if (program_ && is_at_end(*program_, *session.cue())) session.start_over();
    session.start_at(*arrival.how.start);
  }
  if (SessionInfo info = session.status(); info.state != SessionState::Ready) {
    set_error(trf("TAKE failed, keeping Program. '{}'", "TAKE thất bại, giữ nguyên Program. '{}'", name),
              Error(info.error.value_or(std::string(tr("not ready", "không sẵn sàng")))));
    return false;
  }
  if (source_ == ScreenSource::Program) {
    RenderSpec view = session.output_view();
    if (auto shown = output_->show_program(view, cue_as_shown(session), arrival.how.transition); !shown) {
      set_error(tr("TAKE: output error", "TAKE: lỗi đầu ra"), shown.error());
      return false;
    }
    session.on_air();
    shown_ = ShownView(std::move(view), session.cue());
  }

  std::optional<Place> left;
  const bool lent = is_preview_lent_to(*session.cue());
  // Not when Preview has the operator's next choice by now: this source was slow to open.
  const bool swap = !lent && arrival.how.swap && swap_on_take && previews(*session.cue());
  if (program_ && swap && program_->cue()->id != session.cue()->id) {
    left = place_of(*program_);
  }
  if (auto positions = program_ ? program_->layer_positions() : std::vector<double>(); !positions.empty()) {
    left_layers_ = {program_->cue()->id, program_->inner_place(), std::move(positions)};
  }
  next_program_.reset();  // whatever else was on its way has been overtaken
  transition_.reset();
  preview_render_.reset();  // the screen keeps what it has in Preview until it is told anew
  program_ = std::move(arrival.session);
  taken_ = Clock::now();
  log_info(target, "TAKE '{}' #{} {} ms", name, arrival.how.item, ms_since(arrival.since));
  if (left) {
    preview_arrivals_.push_back({left->cue->id, true});
    reopen_in_preview(std::move(*left));
  }
  if (lent) give_preview_back();
  return true;
}

// The cue that was asked for on Program a moment ago and still opens; null when there is none.
CuePtr CueEngine::just_taken() const {
  // A film that has ended would begin anew: whoever presses Next then means what is coming, however long that takes.
  const bool over = program_ && program_->status().video.value_or(VideoFlags{}).ended;
  const auto moment = over ? Clock::time_point{} : Clock::now() - step_patience;
  if (direct_take_ && preview_ && direct_take_->since > moment) return preview_->cue();
  if (next_program_ && next_program_->since > moment) return next_program_->session->cue();
  return nullptr;
}

bool CueEngine::is_on_its_way(const Uuid& cue) const {
  return (direct_take_ && preview_ && preview_->cue()->id == cue) ||
         (next_program_ && next_program_->session->cue()->id == cue);
}

// However long the source needs: its steps never turn a page of what is on air until then. They go with a TAKE that
// fails or is overtaken.
bool CueEngine::step_after_take() {
  bool any = false;
  while (!after_take_.empty() && !is_on_its_way(after_take_.front().cue)) {
    const LaterStep step = std::move(after_take_.front());
    after_take_.erase(after_take_.begin());
    if (program_ && program_->cue()->id == step.cue) step.run(*this);
    any = true;
  }
  return any;
}

template <class Act>
void CueEngine::with_program(std::string_view name, Act act) {
  const CuePtr taken = just_taken();
  if (!taken) return act_on_program(name, act);
  after_take_.push_back({taken->id, [name, act](CueEngine& engine) { engine.act_on_program(name, act); }});
}

template <class Act>
void CueEngine::act_on_program(std::string_view name, Act act) {
  if (!program_) return;
  if (SessionInfo info = program_->status(); info.state != SessionState::Ready) {
    return log_warn(target, "{}", trf("{} ignored: Program {} {}", "{} bỏ qua: Program {} {}", name,
                                      enum_name(info.state), error_note(info.error)));
  }
  transition_.reset();
  if (Result<> done = act(*program_); !done) set_error(name, done.error());
  refresh_output();
}

void CueEngine::step_program(StepOperation operation, std::string_view name) {
  with_program(name, [operation](SourceSession& session) { return (session.*operation)(); });
}

void CueEngine::goto_program_item(uint32_t item) {
  with_program("Jump", [item](SourceSession& session) { return session.goto_item(item); });
}

// A film that still opens may play by itself once it is there.
void CueEngine::play_program(bool on) {
  with_program("Play/Pause", [on](SourceSession& session) {
    return session.status().playing == on ? Result<>() : session.toggle_play();
  });
}

void CueEngine::program_video_op(const VideoOp& op, const std::optional<Uuid>& cue) {
  const auto act = [op](SourceSession& session) { return session.video_op(op); };
  if (!cue) return with_program("Video", act);
  if (program_ && program_->cue()->id == *cue) act_on_program("Video", act);
}

// Puts the cue's spare video on Program. It has an id of its own and never stands in the show.
void CueEngine::fall_back() {
  SourceSession* from = program_ ? program_.get() : preview_.get();
  if (!from) return;
  const Cue& cue = *from->cue();
  if (!cue.fallback_video || cue.fallback_video->empty()) {
    return log_warn(target, "{}",
                    trf("Cue '{}' has no fallback MP4", "Cue '{}' không có MP4 dự phòng", cue.display_name));
  }
  auto spare = std::make_shared<Cue>();
  spare->id = cue.id;
  spare->id.bytes[0] ^= 0x5A;
  spare->kind = SourceKind::Video;
  spare->source = *cue.fallback_video;
  spare->display_name = trf("{} (fallback MP4)", "{} (MP4 dự phòng)", cue.display_name);
  spare->muted = cue.muted;
  spare->volume = cue.volume;
  take_cue(std::move(spare), {});
}

void CueEngine::end_program() {
  next_program_.reset();
  direct_take_.reset();
  SessionPtr ended = std::move(program_);
  if (!ended) return;
  if (source_ == ScreenSource::Program) {
    if (auto shown = output_->show_program(RenderNone{}, nullptr, {}); !shown) {
      set_error(tr("End", "Kết thúc"), shown.error());
    }
    shown_ = {};
  }
  ended.reset();
  log_info(target, "{}", tr("Program ended", "Kết thúc Program"));
}

// The screen's source

void CueEngine::set_screen_source(ScreenSource source, CuePtr cue, uint32_t item) {
  next_input_.reset();
  failed_input_.reset();
  if (source == ScreenSource::Input && cue) {
    item = from_one(item);
    if (input_ && plays(*input_, *cue) && is_ready(*input_)) {
      set_as_chosen(*input_, *cue);
      const bool stands_there = input_->status().item_index == item;  // chosen again, a playing film goes on
      if (auto moved = stands_there ? Result<>() : input_->goto_item(item); !moved) set_error("Input goto", moved.error());
    } else {
      SessionPtr session = factory_->create_for_input(cue);
      if (auto opened = open(*session, item > 1 ? item : first_item(*cue)); !opened) {
        return input_failed(cue, item, opened.error());
      }
      if (session->status().state == SessionState::Loading) {
        next_input_ = Arrival{std::move(session), {.item = item}};
        return;
      }
      return put_on_screen(std::move(session));
    }
  } else if (source == ScreenSource::Input) {
    if (!input_) return;
  } else {
    input_.reset();
    if (source == ScreenSource::Program && source_ != source) catch_up_with_film();
  }
  source_ = source;
  refresh_output();
  return_preview_page();
  log_info(target, "{}", trf("Screen now shows {}", "Màn chiếu hiện {}", source_name(source)));
}

// The page has not played Program's film while the screen showed something else: it goes on where it would be by now.
void CueEngine::catch_up_with_film() {
  const auto position = program_ ? program_->position() : std::nullopt;
  const bool over = position && program_->status().video.value_or(VideoFlags{}).ended;
  if (position && !over) (void)program_->video_op(VideoSeek{*position});
}

void CueEngine::put_on_screen(SessionPtr input) {
  SessionPtr previous = std::exchange(input_, std::move(input));  // goes once the screen shows the new one
  source_ = ScreenSource::Input;
  refresh_output();
  return_preview_page();
  log_info(target, "{}", trf("Screen now shows {}", "Màn chiếu hiện {}", source_name(source_)));
}

void CueEngine::input_failed(const CuePtr& cue, uint32_t item, const Error& error) {
  const std::string context = trf("Show input '{}' on the screen", "Hiện input '{}' lên màn chiếu", cue->display_name);
  if (insists_on_input && cue->kind != SourceKind::PowerPoint) {  // that waits for its conversion by itself
    failed_input_ = FailedInput{cue, item};
    if (last_error_ == fmt::format("{}: {}", context, error.full())) return;  // told already
  }
  set_error(context, error);
}

// Its copy may be ready by now, or its drive be back.
void CueEngine::retry_input() {
  if (!failed_input_) return;
  const Clock::duration pause = failed_input_->cue->list ? list_retries : input_retries;
  if (Clock::now() - failed_input_->at < pause) return;
  const FailedInput failed = *failed_input_;
  set_screen_source(ScreenSource::Input, failed.cue, failed.item);
}

void CueEngine::renew_input(const CuePtr& edited) {
  if (failed_input_ && failed_input_->cue->id == edited->id) failed_input_->cue = edited;
  SourceSession* newest = next_input_ ? next_input_->session.get() : input_.get();
  if (!newest) return;
  const bool is_itself = newest->cue()->id == edited->id;
  const auto is_current = [&](SourceSession* player) {
    return is_itself ? is_opened_from(*player, *edited) : same_source(*player->opened(), *edited);
  };
  if (std::ranges::all_of(newest->players(edited->id), is_current)) return;
  set_screen_source(ScreenSource::Input, is_itself ? edited : newest->cue(), newest->status().item_index);
}

void CueEngine::input_step(bool forward) {
  if (!input_ || !is_ready(*input_)) return;
  if (auto done = forward ? input_->next_item() : input_->prev_item(); !done) set_error("Input", done.error());
  if (source_ == ScreenSource::Input) refresh_output();
}

// Edits, polling, the end

void CueEngine::update_cue(const request::CueUpdated& update, bool of_another_screen) {
  const Cue& edited = *update.cue;
  if (loan_ && loan_->kept && loan_->kept->cue->id == edited.id) {
    auto merged = std::make_shared<Cue>(*loan_->kept->cue);
    take_live_changes(*merged, edited);
    merged->muted = update.muted.value_or(merged->muted);
    merged->loop_video = update.looped.value_or(merged->loop_video);
    merged->volume = edited.volume;
    loan_->kept->cue = std::move(merged);
  }
  bool found = false;
  auto arriving = [](std::optional<Arrival>& arrival) { return arrival ? arrival->session.get() : nullptr; };
  for (SourceSession* picture :
       {preview_.get(), program_.get(), input_.get(), arriving(next_program_), arriving(next_input_)}) {
    if (!picture) continue;
    const bool keeps_its_own = of_another_screen && (picture == program_.get() || picture == input_.get());
    for (SourceSession* session : picture->players(edited.id)) {
      take_over(*session, keeps_its_own ? request::CueUpdated{update.cue} : update);
      found = true;
    }
  }
  if (!found) return;
  refresh_output();
  refresh_preview_render();
}

bool CueEngine::poll_program() {
  if (!program_) return false;
  SessionState before = program_->status().state;
  bool changed = program_->poll();
  SessionInfo info = program_->status();
  if (info.state == SessionState::Ready && last_error_ && last_error_ == program_error_) {
    last_error_.reset();
    return true;
  }
  if (before == SessionState::Error || info.state != SessionState::Error) return changed;
  program_error_ = last_error_ = trf("Program source error: {}", "Nguồn Program lỗi: {}", info.error.value_or(""));
  log_error(target, "{}", *last_error_);
  return true;
}

bool CueEngine::poll_preview() {
  if (!preview_) return false;
  bool loading = preview_->status().state == SessionState::Loading;
  bool changed = preview_->poll();
  if (!loading) return changed;
  SessionInfo info = preview_->status();
  if (info.state == SessionState::Error) {
    set_error(trf("Load Preview '{}'", "Nạp Preview '{}'", preview_->cue()->display_name),
              Error(info.error.value_or("")));
  }
  if (info.state == SessionState::Loading) return changed;
  for (const LaterStep& step : std::exchange(when_opened_, {})) {
    if (preview_ && preview_->cue()->id == step.cue) step.run(*this);
  }
  return true;
}

// Sessions that were still opening when they were asked for.
bool CueEngine::poll_arrivals() {
  bool changed = false;
  if (next_program_) {
    next_program_->session->poll();
    SessionInfo info = next_program_->session->status();
    bool late = Clock::now() - next_program_->since > arrival_limit;
    if (info.state != SessionState::Loading || late) {
      Arrival arrival = std::move(*next_program_);
      next_program_.reset();
      if (info.state == SessionState::Error) {
        set_error(trf("TAKE failed, keeping Program. Load '{}'", "TAKE thất bại, giữ nguyên Program. Nạp '{}'",
                      arrival.session->cue()->display_name),
                  Error(info.error.value_or("")));
      } else {
        put_on_program(std::move(arrival));  // reports the one that is late
      }
      changed = true;
    }
  }
  if (next_input_) {
    next_input_->session->poll();
    SessionInfo info = next_input_->session->status();
    const bool late = !insists_on_input && Clock::now() - next_input_->since > take_limit;
    if (info.state != SessionState::Loading || late) {
      SessionPtr session = std::move(next_input_->session);
      const uint32_t item = next_input_->how.item;
      next_input_.reset();
      if (info.state == SessionState::Ready) {
        put_on_screen(std::move(session));
      } else {
        input_failed(session->cue(), item, info.state == SessionState::Loading ? not_ready_in_time() : Error(info.error.value_or("")));
      }
      changed = true;
    }
  }
  return changed;
}

bool CueEngine::poll_sessions() {
  bool program_changed = poll_program();
  bool preview_changed = poll_preview();
  bool input_changed = input_ && input_->poll();
  if (program_changed || preview_changed || input_changed) refresh_output();
  if (preview_changed) refresh_preview_render();
  retry_input();
  bool arrived = poll_arrivals();
  bool taken = take_when_ready();
  bool stepped = step_after_take();
  taken |= end_failed_loan();
  return program_changed || preview_changed || input_changed || arrived || taken || stepped;
}

void CueEngine::clear() {
  source_ = ScreenSource::Program;
  next_input_.reset();
  input_.reset();
  end_program();
  preview_.reset();
  refresh_preview_render();
}

ChannelSnapshot CueEngine::snapshot() {
  auto bus = [](const SessionPtr& session) -> std::optional<BusState> {
    if (!session) return {};
    return BusState{cue_as_shown(*session), session->status(), session->output_view()};
  };
  ChannelSnapshot state;
  state.preview = bus(preview_);
  state.program = bus(program_);
  if (state.program) state.program->replaced = is_replaced(*program_);
  if (loan_ && loan_->takes_itself && loan_->kept && preview_ && is_preview_lent_to(*preview_->cue())) {
    state.cut_brings = loan_->kept->cue->id;
  }
  if (next_program_) state.coming = next_program_->session->cue()->id;
  else if (direct_take_ && preview_) state.coming = preview_->cue()->id;
  state.last_error = last_error_;
  state.source = source_;
  state.aux = bus(input_);
  return state;
}

}  // namespace zuno
