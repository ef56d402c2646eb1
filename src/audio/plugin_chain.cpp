#include "audio/plugin_chain.h"

#include <algorithm>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"

namespace zuno {

using namespace std::chrono_literals;

namespace {
constexpr size_t most_failures = 3;  // within a minute
}  // namespace

PluginChain::Slot* PluginChain::find(uint64_t id) {
  const auto found = std::ranges::find(slots_, id, [](const Slot& slot) { return slot.wanted.id; });
  return found == slots_.end() ? nullptr : &*found;
}

void PluginChain::set(const std::string& owner, const std::vector<PluginSlot>& slots) {
  std::lock_guard held(lock_);
  owner_ = owner;
  const auto same = [](const PluginSlot& a, const Slot& b) {
    return a.id == b.wanted.id && a.restored == b.wanted.restored && a.path == b.wanted.path && a.bypass == b.wanted.bypass;
  };
  if (std::ranges::equal(slots, slots_, same)) return;
  std::vector<Slot> next;
  for (const PluginSlot& slot : slots) {
    const Slot* known = find(slot.id);
    if (!known || known->wanted.path != slot.path) {
      next.push_back({.wanted = slot});
      continue;
    }
    Slot& kept = next.emplace_back(*known);
    if (kept.wanted.restored != slot.restored) kept.wanted.state = slot.state;  // else ours is newer
    if (kept.wanted.bypass != slot.bypass) kept.error.clear();                  // another chance
    kept.wanted.restored = slot.restored;
    kept.wanted.bypass = slot.bypass;
  }
  slots_ = std::move(next);
  settled_ = false;
  if (!working_ && !slots_.empty()) working_ = start_detached("zuno-vst", [self = shared_from_this()] { self->work(); });
  wake_.notify_all();
}

std::vector<PluginSlot> PluginChain::slots() {
  std::lock_guard held(lock_);
  std::vector<PluginSlot> slots;
  for (const Slot& slot : slots_) slots.push_back(slot.wanted);
  return slots;
}

std::vector<size_t> PluginChain::loaded() {
  std::lock_guard held(lock_);
  std::vector<size_t> places;
  for (size_t i = 0; i < slots_.size(); ++i) {
    if (slots_[i].there) places.push_back(i);
  }
  return places;
}

std::string PluginChain::error(uint64_t slot) {
  std::lock_guard held(lock_);
  const Slot* found = find(slot);
  return found ? found->error : "";
}

void PluginChain::process(int16_t* samples, size_t frames) {
  if (const ProgramPtr program = program_.copy()) program->process(samples, frames);
}

void PluginChain::read_settings(std::chrono::milliseconds limit) {
  const ProgramPtr program = program_.copy();
  if (!program) return;
  if (const auto answer = program->ask({.task = PluginTask::ReadStates}, limit)) take(answer->plugins);
}

Result<PluginAnswer> PluginChain::ask(size_t place, PluginRequest request) {
  {
    std::unique_lock held(lock_);
    if (place >= slots_.size()) return fail("no such plugin");
    const uint64_t id = request.plugin = slots_[place].wanted.id;
    const auto is_settled = [&] {
      const Slot* slot = find(id);
      return !slot || slot->there || !slot->error.empty();
    };
    if (!wake_.wait_for(held, 20s, is_settled)) return fail("the VST plugin is not responding");
    const Slot* slot = find(id);
    if (!slot) return fail("no such plugin");
    if (!slot->error.empty()) return fail(slot->error);
  }
  const ProgramPtr program = program_.copy();
  if (!program) return fail("VST host stopped");
  return program->ask(std::move(request));
}

// New names and settings; those of plug-ins that went meanwhile count no more.
void PluginChain::take(const std::vector<PluginReport>& reports) {
  bool changed = false;
  {
    std::lock_guard held(lock_);
    for (const PluginReport& report : reports) {
      Slot* slot = find(report.id);
      if (!slot) continue;
      if (!report.name.empty() && report.name != slot->wanted.name) {
        slot->wanted.name = report.name;
        changed = true;
      }
      if (report.state && *report.state != *slot->wanted.state) {
        slot->wanted.state = std::make_shared<const std::string>(*report.state);
        changed = true;
      }
    }
  }
  if (changed) tell_();
}

// The program ends with the thread that started it, so this one stays as long as there are plug-ins.
void PluginChain::work() {
  for (Running running;;) {
    {
      std::unique_lock held(lock_);
      wake_.wait(held, [&] { return !settled_ || (running.program && running.program->has_ended()); });
      if (slots_.empty()) {
        *program_.lock() = nullptr;
        working_ = false;
        return;
      }
    }
    if (running.program && running.program->has_ended()) {
      note_end(running.program->was_stuck());
      stop(running);
    }
    load_next(running);
  }
}

void PluginChain::stop(Running& running) {
  *program_.lock() = nullptr;
  running = {};
  std::lock_guard held(lock_);
  for (Slot& slot : slots_) slot.there = false;
  settled_ = false;
}

// What the program should have now: what it has, and one new plug-in. So it is known which of them crashes or hangs while
// it loads.
PluginRequest PluginChain::next_request(const Running& running, std::vector<Given>& now) {
  PluginRequest request{.task = PluginTask::Load};
  std::lock_guard held(lock_);
  loading_.reset();
  for (const Slot& slot : slots_) {
    if (!slot.error.empty() || (!slot.there && loading_)) continue;
    const PluginSlot& wanted = slot.wanted;
    if (!slot.there) loading_ = wanted.id;
    const auto known = std::ranges::find(running.given, wanted.id, &Given::id);
    const bool has_settings = known != running.given.end() && known->restored == wanted.restored;
    PluginToLoad& one = request.plugins.emplace_back(PluginToLoad{wanted.id, wanted.path, wanted.bypass, {}});
    if (!has_settings) one.state = *wanted.state;
    now.push_back({wanted.id, wanted.restored, wanted.bypass});
  }
  settled_ = now == running.given;
  return request;
}

void PluginChain::load_next(Running& running) {
  std::vector<Given> now;
  PluginRequest request = next_request(running, now);
  if (now == running.given) return;
  if (!running.program) {
    auto started = start_program();
    if (!started) return leave_off(started.error().full());
    running.program = std::move(*started);
  }
  const auto answer = running.program->ask(std::move(request));
  if (running.program->has_ended()) return;  // the next pass sees to it
  if (!answer) {
    leave_off(answer.error().full());
    return stop(running);
  }
  *program_.lock() = running.program;
  for (const PluginReport& report : answer->plugins) {
    std::unique_lock held(lock_);
    Slot* slot = find(report.id);
    if (!slot) continue;
    slot->there = report.error.empty();
    slot->error = report.error;
    wake_.notify_all();
    if (slot->there) continue;
    const std::string path = slot->wanted.path;
    held.unlock();
    std::erase_if(now, [&](const Given& one) { return one.id == report.id; });
    log_warn("zuno::cast_ui", "VST3 \"{}\": {}", path_stem(path), report.error);
  }
  running.given = std::move(now);
  take(answer->plugins);
}

Result<PluginChain::ProgramPtr> PluginChain::start_program() {
  const std::weak_ptr<PluginChain> weak = weak_from_this();
  PluginProgram::Events events;
  events.changed = [weak](const std::vector<PluginReport>& reports) {
    if (const auto self = weak.lock()) self->take(reports);
  };
  events.ended = [weak] {
    const auto self = weak.lock();
    if (!self) return;
    std::lock_guard held(self->lock_);
    self->wake_.notify_all();
  };
  return PluginProgram::start(std::move(events));
}

void PluginChain::note_end(bool stuck) {
  std::string owner;
  bool too_often = false;
  {
    std::lock_guard held(lock_);
    owner = owner_;
    const auto now = Clock::now();
    std::erase_if(failures_, [&](Clock::time_point time) { return now - time > 1min; });
    failures_.push_back(now);
    too_often = failures_.size() >= most_failures;
  }
  if (too_often) return leave_off(std::string(tr("it keeps failing", "lỗi liên tục")));
  log_warn("zuno::cast_ui", "{}",
           stuck ? trf("The plug-ins of {} hung and start again", "Plugin của {} bị treo, đang chạy lại", owner)
                 : trf("The plug-ins of {} crashed and start again", "Plugin của {} bị lỗi, đang chạy lại", owner));
}

// The new plug-in on which the program failed; all when it was none.
void PluginChain::leave_off(const std::string& error) {
  std::string owner, names;
  {
    std::lock_guard held(lock_);
    owner = owner_;
    failures_.clear();
    for (Slot& slot : slots_) {
      if (!slot.error.empty() || (loading_ && slot.wanted.id != *loading_)) continue;
      slot.error = error;
      wake_.notify_all();
      names += (names.empty() ? "" : ", ") + std::string(path_stem(slot.wanted.path));
    }
  }
  log_error("zuno::cast_ui", "{}",
            trf("{}: the plug-in {} is left off: {}. Switch it off and on to try again",
                "{}: plugin {} đã bị tắt: {}. Tắt rồi bật lại để thử lại", owner, names, error));
}

}  // namespace zuno
