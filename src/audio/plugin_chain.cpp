/*
 * Keeps the wanted plug-ins of one owner loaded in a separate program and sends sound and requests
 * to it. set() stores the slots, clears settled_ and starts a thread on work(), which brings in
 * one new plug-in per pass through load_next() until the program has what is wanted. The program
 * is published in program_ once it has answered a load. Its reports come back through take() and
 * hear_news(), its end through note_end(). lock_ guards the slots and is not held while the
 * program is asked, since its events and is_wanted take it too.
 */
#include "audio/plugin_chain.h"

#include <algorithm>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"

namespace zuno {

using namespace std::chrono_literals;

namespace {
constexpr ptrdiff_t most_failures = 3;  // within a minute
constexpr auto longest_load = 2min;     // some read gigabytes, or ask a licence server

std::string keeps_failing() { return std::string(tr("it keeps failing", "lỗi liên tục")); }
}  // namespace

// The caller must hold lock_, and the pointer is good only until set() replaces slots_.
PluginChain::Slot* PluginChain::find(uint64_t id) {
  const auto found = std::ranges::find(slots_, id, [](const Slot& slot) { return slot.wanted.id; });
  return found == slots_.end() ? nullptr : &*found;
}

void PluginChain::set(const std::string& owner, const std::vector<PluginSlot>& slots) {
  std::lock_guard held(lock_);
  owner_ = owner;
  // The state is left out on purpose: the chain may hold a newer one than the settings. The order
  // of the slots does count. Setting an equal list again does nothing, so it is no new try for a
  // plug-in that was left off.
  const auto same = [](const PluginSlot& a, const Slot& b) {
    return a.id == b.wanted.id && a.restored == b.wanted.restored && a.path == b.wanted.path && a.bypass == b.wanted.bypass;
  };
  if (std::ranges::equal(slots, slots_, same)) return;
  std::vector<Slot> next;
  for (const PluginSlot& slot : slots) {
    const Slot* known = find(slot.id);
    // The same id with another path is a different plug-in and starts afresh, without the old
    // error or state.
    if (!known || known->wanted.path != slot.path) {
      next.push_back({.wanted = slot});
      continue;
    }
    Slot& kept = next.emplace_back(*known);
    // A changed `restored` marks a state that was set from outside: going from 2 to 3 takes
    // slot.state, while 3 again keeps the chain's own. Both comparisons must come before the new
    // values are stored below.
    if (kept.wanted.restored != slot.restored) kept.wanted.state = slot.state;  // else ours is newer
    if (kept.wanted.bypass != slot.bypass) kept.error.clear();                  // another chance
    kept.wanted.restored = slot.restored;
    kept.wanted.bypass = slot.bypass;
  }
  slots_ = std::move(next);
  settled_ = false;
  // The thread holds the chain alive, so letting go of the last outside pointer does not end it.
  // Only a set() without slots does.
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
  // The copy keeps the program alive during the call even if stop() clears program_ meanwhile.
  // Without a program the samples stay untouched.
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
    // From here on the id counts and not the place, because set() may reorder or remove slots
    // during the wait.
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
        // A new string is made instead of changing the old one, because copies handed out by
        // slots() share it.
        slot->wanted.state = std::make_shared<const std::string>(*report.state);
        changed = true;
      }
    }
  }
  // Called after lock_ is released, so that the callback can call slots(), which takes it.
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
        // Cleared under the same lock that saw the empty list, so a later set() starts a new
        // thread and does not rely on this one.
        working_ = false;
        return;
      }
    }
    if (running.program && running.program->has_ended()) {
      // Must come before stop(), which drops the program and with it the knowledge of which
      // plug-in failed.
      note_end(*running.program);
      stop(running);
    }
    load_next(running);
  }
}

void PluginChain::stop(Running& running) {
  *program_.lock() = nullptr;
  running = {};
  std::lock_guard held(lock_);
  // With no slot marked as there, the plug-ins come back one per pass: three of them take three
  // loads.
  for (Slot& slot : slots_) slot.there = false;
  settled_ = false;
}

// What the program should have now: what it has, and one new plug-in. So it is known which of them crashes or hangs while
// it loads.
PluginRequest PluginChain::next_request(const Running& running, std::vector<Given>& now) {
  PluginRequest request{.task = PluginTask::Load};
  std::lock_guard held(lock_);
  loading_ = 0;
  for (const Slot& slot : slots_) {
    // With slots 1 there, 2 new, 3 there and 4 new, the request holds 1, 2 and 3, and loading_ is
    // 2; slot 4 has its turn in the next pass. Zero means that nothing new loads.
    if (!slot.error.empty() || (!slot.there && loading_)) continue;
    const PluginSlot& wanted = slot.wanted;
    if (!slot.there) loading_ = wanted.id;
    const auto known = std::ranges::find(running.given, wanted.id, &Given::id);
    const bool has_settings = known != running.given.end() && known->restored == wanted.restored;
    PluginToLoad& one = request.plugins.emplace_back(PluginToLoad{wanted.id, wanted.path, wanted.bypass, {}});
    // The state goes along only if the program does not have it yet or it was restored since.
    // Otherwise it would overwrite what somebody has turned in the plug-in.
    if (!has_settings) one.state = *wanted.state;
    now.push_back({wanted.id, wanted.restored, wanted.bypass});
  }
  // Set under the lock under which the slots were read, so a set() that comes later clears it
  // again and is not missed.
  settled_ = now == running.given;
  return request;
}

void PluginChain::load_next(Running& running) {
  std::vector<Given> now;
  PluginRequest request = next_request(running, now);
  if (now == running.given) return;
  if (!running.program) {
    auto started = start_program();
    // Zero leaves off the whole list. The next pass then has nothing to give and comes to rest
    // instead of starting the program over and over.
    if (!started) return leave_off(0, started.error().full());
    running.program = std::move(*started);
  }
  // What is there goes on playing while a new one loads. Whoever is tired of waiting removes it.
  const uint64_t loading = loading_;
  const auto is_wanted = [&] {
    std::lock_guard held(lock_);
    return loading == 0 || find(loading);
  };
  const auto answer = running.program->ask(std::move(request), loading ? longest_load : 20s, is_wanted);
  if (running.program->has_ended()) return;  // the next pass sees to it
  if (!answer) {
    // Removed while it was loading: the program is stopped, but no failure is counted.
    if (!is_wanted()) return stop(running);
    // A plug-in that gives no answer while it loads is left off at once. If the program crashes
    // instead, work() passes it to note_end(), which allows further tries.
    if (loading && running.program->culprit() == loading) leave_off(loading, answer.error().full());
    else note_end(*running.program);
    return stop(running);
  }
  *program_.lock() = running.program;
  for (const PluginReport& report : answer->plugins) {
    std::unique_lock held(lock_);
    Slot* slot = find(report.id);
    if (!slot) continue;
    // program_ is set before this, so an ask() that the notification wakes finds the program.
    slot->there = report.error.empty();
    slot->error = report.error;
    wake_.notify_all();
    if (slot->there) continue;
    // Copied while the lock is held, as `slot` may not be used after the unlock.
    const std::string path = slot->wanted.path;
    held.unlock();
    // next_request() skips slots with an error, so `given` must not list this one, or the two
    // would not match.
    std::erase_if(now, [&](const Given& one) { return one.id == report.id; });
    log_warn("zuno::cast_ui", "VST3 \"{}\": {}", path_stem(path), report.error);
  }
  running.given = std::move(now);
  take(answer->plugins);
}

Result<PluginChain::ProgramPtr> PluginChain::start_program() {
  // The chain holds the program and the program holds these events; a shared pointer here would
  // keep both alive for good.
  const std::weak_ptr<PluginChain> weak = weak_from_this();
  PluginProgram::Events events;
  events.news = [weak](const std::vector<PluginReport>& reports) {
    if (const auto self = weak.lock()) self->hear_news(reports);
  };
  events.ended = [weak] {
    const auto self = weak.lock();
    if (!self) return;
    // Notifying under the lock keeps the news from falling between the check in work() and its
    // wait.
    std::lock_guard held(self->lock_);
    self->wake_.notify_all();
  };
  return PluginProgram::start(std::move(events));
}

// Settings that somebody turned, and those that were loaded anew because of an error.
void PluginChain::hear_news(const std::vector<PluginReport>& reports) {
  take(reports);
  for (const PluginReport& report : reports) {
    if (report.error.empty()) continue;
    if (fails_too_often(report.id)) {
      leave_off(report.id, keeps_failing());
      continue;
    }
    const auto [owner, name] = names(report.id);
    log_warn("zuno::cast_ui", "{}", trf("{}: the plug-in {} gave no sound and starts again",
                                        "{}: plugin {} không ra tiếng, đang chạy lại", owner, name));
  }
}

void PluginChain::note_end(const PluginProgram& program) {
  const uint64_t plugin = program.culprit();
  if (fails_too_often(plugin)) return leave_off(plugin, keeps_failing());
  auto [owner, name] = names(plugin);
  if (!name.empty()) name = " (" + name + ")";
  // A program that has not ended but failed to answer is reported as hung too.
  log_warn("zuno::cast_ui", "{}",
           program.was_stuck() || !program.has_ended()
               ? trf("The plug-ins of {} hung{} and start again", "Plugin của {} bị treo{}, đang chạy lại", owner, name)
               : trf("The plug-ins of {} crashed{} and start again", "Plugin của {} bị lỗi{}, đang chạy lại", owner, name));
}

// Of the owner and the plug-in, for the operator.
std::pair<std::string, std::string> PluginChain::names(uint64_t plugin) {
  std::lock_guard held(lock_);
  const Slot* slot = find(plugin);
  return {owner_, slot ? std::string(path_stem(slot->wanted.path)) : ""};
}

bool PluginChain::fails_too_often(uint64_t plugin) {
  std::lock_guard held(lock_);
  const auto now = Clock::now();
  // Failures at 0, 20 and 50 seconds make three and return true. At 0, 40 and 70 the first has
  // expired, which leaves two. Failures with an unknown culprit are counted together under 0.
  std::erase_if(failures_, [&](const auto& failure) { return now - failure.first > 1min; });
  failures_.emplace_back(now, plugin);
  return std::ranges::count(failures_, plugin, &std::pair<Clock::time_point, uint64_t>::second) >= most_failures;
}

// All when it is not known which one fails.
void PluginChain::leave_off(uint64_t plugin, const std::string& error) {
  std::string owner, names;
  {
    std::lock_guard held(lock_);
    owner = owner_;
    // Forgotten, so that a plug-in switched on again has its full number of tries.
    std::erase_if(failures_, [&](const auto& failure) { return failure.second == plugin; });
    for (Slot& slot : slots_) {
      // Slots that already have an error keep it and are not named again in the log.
      if (!slot.error.empty() || (plugin && slot.wanted.id != plugin)) continue;
      slot.error = error;
      slot.there = false;
      names += (names.empty() ? "" : ", ") + std::string(path_stem(slot.wanted.path));
    }
    settled_ = false;
    wake_.notify_all();
  }
  log_error("zuno::cast_ui", "{}",
            trf("{}: the plug-in {} is left off: {}. Switch it off and on to try again",
                "{}: plugin {} đã bị tắt: {}. Tắt rồi bật lại để thử lại", owner, names, error));
}

}  // namespace zuno
