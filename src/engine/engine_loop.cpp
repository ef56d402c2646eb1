/*
 * Serves queued requests one after the other and polls the sources at intervals. A request goes
 * from serve to handle, which finds the channel by its window number and passes the work to that
 * channel's CueEngine; afterwards the state is published and the items on Program are saved. Polls
 * and ticks take the same two last steps, but publish only on a change. The board is shared with
 * the senders, while channels_ and virtual_outputs_ have no lock, so add_channel belongs before
 * run or on the engine's own thread.
 */
#include "engine/engine_loop.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "base/log.h"
#include "base/record.h"
#include "base/text.h"
#include "base/thread.h"
#include "state/events.h"
#include "state/program_state.h"
#include "state/shared_state.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view target = "zuno::worker";
constexpr auto tick_time = 250ms;

// Joins lambdas into one visitor, and overload resolution picks the branch for the alternative
// held. A lambda for an exact type wins over a generic one, so activity_of can end with a
// catch-all; handle has none, so an alternative without a branch does not compile.
template <class... Functions>
struct Overloaded : Functions... {
  using Functions::operator()...;
};

ScreenId screen_of(const EngineRequest& request) {
  return std::visit(
      [](const auto& named) {
        // The optional form is tested first: an optional screen would pass the second test too and
        // give this visitor a second return type, which std::visit rejects.
        if constexpr (requires { named.screen.has_value(); }) return named.screen.value_or(no_screen);
        else if constexpr (requires { named.screen; }) return named.screen;
        else return no_screen;
      },
      request);
}

// Requests without a branch of their own share the last label. The branches must agree on one
// return type, hence the explicit string_view for "Preview".
std::string_view activity_of(const EngineRequest& request) {
  return std::visit(
      Overloaded{
          [](const request::ProgramCommand&) { return tr("Program command", "lệnh Program"); },
          [](const request::TakeCue&) { return tr("Program command", "lệnh Program"); },
          [](const request::LoadPreview&) { return tr("loading Preview", "nạp Preview"); },
          [](const request::PreviewGoto&) { return std::string_view("Preview"); },
          [](const request::PreviewStep&) { return std::string_view("Preview"); },
          [](const request::ProgramGoto&) { return tr("Program slide jump", "nhảy slide Program"); },
          [](const request::EndProgram&) { return tr("ending Program", "kết thúc Program"); },
          [](const request::SetScreenSource&) { return tr("changing the screen source", "đổi nguồn màn chiếu"); },
          [](const request::AuxStep&) { return tr("changing the screen source", "đổi nguồn màn chiếu"); },
          [](const request::AddOutput&) { return tr("changing output count", "đổi số kênh"); },
          [](const request::RemoveOutput&) { return tr("changing output count", "đổi số kênh"); },
          [](const auto&) { return tr("internal", "nội bộ"); },
      },
      request);
}

}  // namespace

// The recovery limit is read from the environment once, here; changing the variable later has no
// effect on a running engine.
EngineLoop::EngineLoop(Links links, Receiver<PostedRequest> requests)
    : links_(std::move(links)),
      requests_(std::move(requests)),
      recovery_(parse_recover_budget(std::getenv("ZUNO_RECOVER_BUDGET"))) {}

// The engine receives a plain pointer to the board's bell. links_ is declared before the lists
// that hold engines, so it is destroyed after them and keeps the board alive for as long as they
// exist.
CueEngine EngineLoop::make_engine(const std::shared_ptr<OutputScreen>& screen) {
  auto context = std::make_shared<const SessionContext>(SessionContext{
      links_.shared, links_.services, screen, fmt::format("program-{}", screen->window_number()), links_.wake});
  return CueEngine(screen, links_.make_factory(std::move(context)), &links_.board->bell);
}

void EngineLoop::add_channel(const std::shared_ptr<OutputChannel>& output) {
  auto screen = links_.services->screen(output);
  channels_.push_back({screen->window_number(), make_engine(screen)});
}

// Null when no channel has this window. The pointer leads into channels_ and is no longer valid
// once a channel is added or removed.
EngineLoop::Channel* EngineLoop::find_channel(ScreenId window) {
  auto found = std::ranges::find_if(channels_, [&](const Channel& channel) { return channel.window == window; });
  return found == channels_.end() ? nullptr : &*found;
}

EngineLoop::VirtualOutput* EngineLoop::find_virtual_output(const std::string& key) {
  auto found = std::ranges::find(virtual_outputs_, key, &VirtualOutput::key);
  return found == virtual_outputs_.end() ? nullptr : &*found;
}

void EngineLoop::run() {
  // An overdue tick is made up as a timeout without looking at the queue. With the last tick at
  // 1000 ms, a request that ends at 1300 is followed by a tick even if others wait; one that ends
  // at 1100 leaves up to 150 ms for the next request.
  while (!stopped_) {
    // Measured from tick to tick: a stream of requests does not keep the sources waiting.
    auto received = Clock::now() - last_tick_ >= tick_time ? Received<PostedRequest>{ReceiveState::TimedOut, {}}
                                                           : requests_.receive_until(last_tick_ + tick_time);
    if (received.state == ReceiveState::Closed) break;
    if (received.state == ReceiveState::TimedOut) {
      guarded("engine tick", [&] { tick(); });
    } else {
      serve(*received);
    }
  }
  log_info(target, "{}", tr("Engine thread finished", "Thread engine kết thúc"));
}

void EngineLoop::serve(PostedRequest& posted) {
  EngineBoard& board = *links_.board;
  // A Poll is posted without being counted in pending, so this branch has to return before the
  // subtraction below.
  if (std::holds_alternative<request::Poll>(posted.request)) {
    board.poll_queued = false;  // first: what arrives from now on needs another poll
    guarded("engine poll", [&] {
      if (poll_sessions()) publish(false);
      keep_program_state();
    });
    return;
  }
  set_engine_activity(board.watch, activity_of(posted.request));
  // The mirrors are brought up to date with the request itself, since it may have changed the
  // Preview that one of them shows.
  guarded("engine request", [&] {
    handle(posted);
    update_virtual_outputs();
  });
  board.watch.busy_since_ms = 0;
  // Balances the addition in EngineHandle::send. It comes before publish, so the state does not
  // count the request just served: of three sent, the first one's state reports two.
  board.pending.fetch_sub(1);
  // Leaves before keep_program_state, which would otherwise look at engines that stop has already
  // cleared and could replace the saved items with empty ones.
  if (auto* last = std::get_if<request::Stop>(&posted.request)) return stop(*last);
  guarded("engine state", [&] {
    // Forced, so that a request is answered by a new state even when it changed nothing; Refresh
    // relies on this.
    publish(true);
    keep_program_state();
  });
}

// Both pointers are null when the request names no screen or one that has no channel. Branches
// that need an engine then do nothing, except that Query closes its reply and RemoveOutput still
// answers.
void EngineLoop::handle(PostedRequest& posted) {
  Channel* channel = find_channel(screen_of(posted.request));
  CueEngine* engine = channel ? &channel->engine : nullptr;
  std::visit(
      Overloaded{
          [&](request::ProgramCommand& wanted) {
            if (!engine) return;
            // Read again for each command, so a changed setting applies from the next take on.
            engine->swap_on_take = links_.shared->settings.lock()->swap_on_take;
            engine->program_command(wanted.action, posted.sent, wanted.transition);
          },
          [&](request::TakeCue& wanted) {
            // A take marked as a repetition is dropped while something is still on its way to
            // Program; a first take goes ahead regardless.
            if (!engine || !wanted.cue || (wanted.again && engine->awaits_program())) return;
            engine->swap_on_take = links_.shared->settings.lock()->swap_on_take;
            engine->lend_preview(wanted.lent ? wanted.cue : nullptr, true);
            engine->load_and_take(wanted);
          },
          [&](request::LoadPreview& wanted) {
            if (!engine || !wanted.cue) return;
            // A repeated load only renews a cue that Preview shows at this moment; it does not
            // push out another one.
            if (wanted.again) {
              if (engine->previews(*wanted.cue)) engine->reload_preview(wanted.cue);
              return;
            }
            engine->lend_preview(wanted.lent ? wanted.cue : nullptr);
            engine->load_preview(wanted.cue, wanted.index, wanted.lent);
          },
          [&](request::PreviewGoto& wanted) {
            if (engine) engine->preview_goto(wanted.index);
          },
          [&](request::PreviewStep& wanted) {
            if (engine) engine->preview_step(wanted.forward);
          },
          [&](request::ProgramGoto& wanted) {
            if (engine) engine->goto_program_item(wanted.index);
          },
          [&](request::PlayProgram& wanted) {
            if (engine) engine->play_program(wanted.on);
          },
          [&](request::EndProgram&) {
            if (engine) engine->end_program();
          },
          [&](request::EndLoan&) {
            if (engine) engine->end_loan();
          },
          [&](request::VideoControl& wanted) {
            if (!engine) return;
            wanted.program ? engine->program_video_op(wanted.op, wanted.cue) : engine->preview_video_op(wanted.op);
          },
          [&](request::CueUpdated& wanted) {
            if (!wanted.cue) return;
            // The flag marks the channels other than the one named. With windows 1, 2 and 3 and an
            // update for 2, it is true for 1 and 3; when no screen is named it is false for all.
            for (Channel& each : channels_) each.engine.update_cue(wanted, wanted.screen && &each != channel);
            for (VirtualOutput& each : virtual_outputs_) {
              if (each.engine) each.engine->update_cue(wanted);
            }
            // What is recorded or streamed by itself cannot be taken again.
            for (VirtualOutput& each : virtual_outputs_) {
              if (each.engine) each.engine->renew_input(wanted.cue);
            }
          },
          [&](request::SetScreenSource& wanted) {
            if (engine) engine->set_screen_source(wanted.source, wanted.cue, wanted.index);
          },
          [&](request::AuxStep& wanted) {
            if (engine) engine->input_step(wanted.forward);
          },
          [&](request::AddOutput& wanted) {
            // Counted before the channel is added: with two channels present, the new one is
            // called Screen 3.
            log_info(target, "{}", trf("Added output Screen {}", "Thêm kênh đầu ra Màn {}", channels_.size() + 1));
            add_channel(wanted.output);
          },
          [&](request::RemoveOutput& wanted) {
            remove_channel(channel);
            // Sent once the engine has been cleared, and also when nothing was removed, so the
            // sender gets an answer either way.
            wanted.reply.send(Done{});
          },
          [&](request::Refresh&) {},  // the state that follows every request is all it asks for
          [&](request::RefreshProgram&) {
            SourceSession* program = engine ? engine->program() : nullptr;
            if (program && program->cue()->kind == SourceKind::Pdf) {
              // Goes to the item that is already up, so the operator's place in the PDF is kept.
              engine->goto_program_item(program->status().item_index);
            }
          },
          [&](request::Query& wanted) {
            // Closing the reply ends the wait in EngineHandle::query without a value.
            if (!engine) return wanted.reply.close();
            ChannelSnapshot state = engine->snapshot();
            // The distance from the start of the vector is the index, counted from 0: the third
            // channel gets 2, though the log calls it Screen 3.
            state.ch = static_cast<uint64_t>(channel - channels_.data());
            state.window = channel->window;
            wanted.reply.send(std::move(state));
          },
          [&](request::SetVirtualOutput& wanted) { set_virtual_output(wanted); },
          [&](request::RemoveVirtualOutput& wanted) { remove_virtual_output(wanted.key); },
          [&](request::VirtualOutputStep& wanted) {
            VirtualOutput* output = find_virtual_output(wanted.key);
            if (output && output->engine) output->engine->input_step(wanted.forward);
          },
          [&](request::Poll&) {},
          [&](request::Stop&) {},
      },
      posted.request);
}

void EngineLoop::remove_channel(Channel* channel) {
  // The last channel is never removed, so the list does not become empty this way.
  if (!channel || channels_.size() < 2) return;
  auto place = channels_.begin() + (channel - channels_.data());
  log_info(target, "{}",
           trf("Removed output Screen {}", "Bỏ kênh đầu ra Màn {}", place - channels_.begin() + 1));
  // Moved out first, so that the list no longer holds the channel while its engine is cleared.
  // After the erase the old pointer names the next channel or the end; only this local may be
  // used.
  Channel removed = std::move(*place);
  channels_.erase(place);
  removed.engine.clear();
}

void EngineLoop::set_virtual_output(request::SetVirtualOutput& wanted) {
  // Removing the old output first keeps keys unique and clears its engine before the replacement
  // is built. For a new key this does nothing.
  remove_virtual_output(wanted.key);
  VirtualOutput output{wanted.kind, wanted.screen, wanted.key, links_.services->screen(wanted.output), {}, {}};
  if (wanted.cue) {
    output.engine.emplace(make_engine(output.screen));
    output.engine->insists_on_input = true;
    // A start_index of 0 becomes 1; a 5 stays 5.
    output.engine->set_screen_source(ScreenSource::Input, wanted.cue, std::max(wanted.cue->start_index, 1u));
  }
  virtual_outputs_.push_back(std::move(output));
}

void EngineLoop::remove_virtual_output(const std::string& key) {
  VirtualOutput* output = find_virtual_output(key);
  if (!output) return;
  if (output->engine) output->engine->clear();
  virtual_outputs_.erase(virtual_outputs_.begin() + (output - virtual_outputs_.data()));
}

// Shows each mirror the Preview of its screen, but only when the view differs from the last one,
// as this runs after each handled request and each poll. If the mirrored channel is gone, an empty
// view takes its place.
void EngineLoop::update_virtual_outputs() {
  for (VirtualOutput& output : virtual_outputs_) {
    if (output.kind != VirtualOutputKind::PreviewMirror) continue;
    Channel* channel = find_channel(output.mirrored);
    auto [view, cue] = channel ? channel->engine.preview_view() : std::pair<RenderSpec, CuePtr>();
    ShownView now(std::move(view), cue);
    if (output.shown == now) continue;
    if (auto shown = output.screen->show_program(now.view, cue, {}); !shown) {
      log_warn(target, "virtual output {}: {}", output.key, shown.error().full());
    }
    // Remembered even when showing it failed: the warning appears once per view and not at every
    // poll, and the next attempt comes with the next change.
    output.shown = std::move(now);
  }
}

// The program ends: what was on Program stays written in program.json, and the console is told nothing more.
void EngineLoop::stop(request::Stop& request) {
  guarded("engine stop", [&] {
    for (Channel& channel : channels_) channel.engine.clear();
    for (VirtualOutput& output : virtual_outputs_) {
      if (output.engine) output.engine->clear();
    }
  });
  requests_.close();  // from here on a sender learns at once that nobody answers
  // Answered after the engines have been cleared, because the caller of EngineHandle::stop waits
  // for exactly that.
  request.reply.send(Done{});
  stopped_ = true;
}

bool EngineLoop::poll_sessions() {
  bool changed = false;
  for (Channel& channel : channels_) {
    // The compound assignment does not short-circuit, so the remaining channels are polled even
    // after one has reported a change.
    changed |= channel.engine.poll_sessions();
    if (const auto how = channel.engine.take_film_end()) {
      const VideoEnd end{channel.engine.program()->cue(), channel.window, *how, channel.engine.taken()};
      // The event is complete before the first listener runs, and each listener is guarded by
      // itself, apart from the others.
      for (const auto& tell : links_.services->video_ended) guarded("end of a video", [&] { tell(end); });
    }
  }
  for (VirtualOutput& output : virtual_outputs_) {
    // The result is not used: virtual outputs are not part of the published state.
    if (output.engine) output.engine->poll_sessions();
  }
  update_virtual_outputs();
  const EngineServices& services = *links_.services;
  // These two lists can change without a channel reporting it, so they are compared with the last
  // published state. Before the first publish there is nothing to compare with, and either service
  // may be unset.
  if (published_ && services.preparing_decks) changed |= published_->preparing != services.preparing_decks();
  if (published_ && services.waiting_slide_shows) changed |= published_->standby != services.waiting_slide_shows();
  return changed;
}

void EngineLoop::tick() {
  // Set before the work, so the next tick is due 250 ms after this one began, however long it
  // takes.
  last_tick_ = Clock::now();
  set_engine_activity(links_.board->watch, tr("source monitoring", "theo dõi nguồn"));
  bool changed = poll_sessions();
  // Comes after the poll, so that it judges the sessions by their latest status.
  changed |= recover_slide_shows();
  links_.board->watch.busy_since_ms = 0;
  if (changed) publish(false);
  keep_program_state();
}

// Takes a slide show that has failed on Program again, at the slide where it was.
bool EngineLoop::recover_slide_shows() {
  bool changed = false, given_up = false;
  EngineWatch& watch = links_.board->watch;
  for (size_t ch = 0; ch < channels_.size(); ++ch) {
    SourceSession* program = channels_[ch].engine.program();
    if (!program || program->cue()->kind != SourceKind::PowerPoint) continue;
    SessionInfo info = program->status();
    // The erase succeeds only for a window that was being recovered, so the message is logged once
    // per recovery and not for a show that was simply ready.
    if (info.state == SessionState::Ready && recovering_.erase(channels_[ch].window)) {
      log_info(target, "{}",
               trf("Slide show '{}' is running again at slide {}", "Slide show '{}' đã chạy lại tại slide {}",
                   program->cue()->display_name, info.item_index));
    }
    if (info.state != SessionState::Error) continue;
    // It is on its way, and counted; or what the operator has taken instead.
    if (channels_[ch].engine.awaits_program()) continue;
    // Taken only here, so that no request for it is lost while nothing has failed yet.
    bool requested = watch.recover_requested.exchange(false);
    if (!requested && !links_.shared->settings.lock()->ppt_auto_recover) continue;

    // Asked before the budget is used, because a granted recovery counts itself. With a limit of 3
    // and two recent starts this is false and ask grants the third; asked afterwards, it would
    // call that show given up while it restarts.
    given_up |= recovery_.is_spent(Clock::now());
    switch (recovery_.ask(Clock::now())) {
      case RecoveryBudget::Answer::NotYet:
      // The show stays in Error, so later ticks ask again: one that fails 2 s after the last start
      // gets its turn once 5 s have passed.
      case RecoveryBudget::Answer::SpentAlready: continue;
      case RecoveryBudget::Answer::Spent:
        log_error(target, "{}", recovery_spent_text());
        continue;
      case RecoveryBudget::Answer::Recover: break;
    }
    // Held by its own pointer, since take_cue may replace the session that program points to.
    CuePtr cue = program->cue();
    uint32_t slide = std::max(info.item_index, 1u);
    log_warn(target, "{}",
             trf("Recovering slide show '{}' (Screen {}) at slide {} ({})",
                 "Khôi phục slide show '{}' (Màn {}) tại slide {} ({})", cue->display_name, ch + 1, slide,
                 info.error.value_or("")));
    set_engine_activity(watch, tr("PowerPoint recovery", "khôi phục PowerPoint"));
    // Kept by window and not by index, because indexes shift when a channel is removed.
    recovering_.insert(channels_[ch].window);
    channels_[ch].engine.take_cue(cue, {.item = slide, .inner_place = program->inner_place()});
    changed = true;
  }
  // Held back while a show is still restarting, so the last permitted attempt is not announced as
  // the end of the budget before it has come up.
  watch.recovery_spent = recovering_.empty() && recovery_.is_spent(Clock::now());
  // Worked out anew at each tick, so it falls back to false once no failed show meets a spent
  // budget.
  watch.recovery_given_up = given_up;
  return changed;
}

void EngineLoop::publish(bool force) {
  auto state = std::make_shared<EngineSnapshot>();
  for (Channel& channel : channels_) {
    ChannelSnapshot snapshot = channel.engine.snapshot();
    snapshot.ch = state->channels.size();
    snapshot.window = channel.window;
    state->channels.push_back(std::move(snapshot));
  }
  if (links_.services->preparing_decks) state->preparing = links_.services->preparing_decks();
  if (links_.services->waiting_slide_shows) state->standby = links_.services->waiting_slide_shows();
  // Has to come before the arrivals are taken from the engines; otherwise they could be lost
  // together with a state that is thrown away.
  if (!force && published_ && *state == *published_) return;
  for (Channel& channel : channels_) {
    for (PreviewArrival& arrival : channel.engine.take_preview_arrivals()) {
      arrival.window = channel.window;
      state->previewed.push_back(arrival);
    }
  }
  // The counter is signed; without the clamp a -1 would become a huge unsigned number.
  state->pending = static_cast<uint64_t>(std::max<int64_t>(links_.board->pending.load(), 0));
  published_ = state;
  // The lock lasts only for this statement, so the listeners below run without it and can read the
  // latest state themselves.
  const EngineSnapshotPtr before = std::exchange(*links_.board->latest.lock(), published_);
  emit_event("main", "engine", record_to_text(*state));
  for (const auto& follow : links_.services->published) {
    guarded("engine listener", [&] { follow(before, published_); });
  }
}

// What was on air, for the start after an abnormal end.
void EngineLoop::keep_program_state() {
  // Holds one entry per channel in channel order, with an empty id and item 0 where Program is
  // empty, so the positions keep matching the channels.
  std::vector<ProgramState> states;
  for (Channel& channel : channels_) {
    SourceSession* program = channel.engine.program();
    const auto& beneath_replay = links_.services->beneath_replay;
    // When the service names an item beneath the current cue, that item is saved instead, so a
    // restart does not come back to the replay.
    const auto beneath = program && beneath_replay ? beneath_replay(channel.window, program->cue()->id) : std::nullopt;
    if (beneath) states.push_back(*beneath);
    else states.push_back(program ? ProgramState{program->cue()->id, program->status().item_index} : ProgramState{{}, 0});
  }
  save_program_state(std::move(states));
}

}  // namespace zuno
