/*
 * Runs one owner's plug-ins over the sound and answers requests about them from the main thread.
 * The main thread works on entries_, while process reads only the list in heard_. use_entries puts
 * a new list there and waits until no block uses the old one, so a plug-in is let go only when the
 * sound has finished with it. Requests come in through serve; tend has to be called again and
 * again, since it closes windows, replaces plug-ins that lost their sound and reports changed
 * settings.
 */
#include "plugins/chain.h"

#include <algorithm>
#include <cmath>
#include <thread>

#include "base/base64.h"

namespace zuno::vst {

using namespace std::chrono_literals;

namespace {

// Says for as long as it lives that a plug-in is at work.
class AtWork {
 public:
  // The former id is put back at the end, so marks can be nested: load sets its own id inside the
  // mark of serve. Main thread and sound need a place each, or one could restore an id over the
  // other's.
  AtWork(std::atomic<uint64_t>& place, uint64_t id) : place_(place), before_(place.exchange(id)) {}
  ~AtWork() { place_ = before_; }
  AtWork(const AtWork&) = delete;
  AtWork& operator=(const AtWork&) = delete;

 private:
  std::atomic<uint64_t>& place_;
  const uint64_t before_;
};

}  // namespace

Plugin* Chain::find(uint64_t id) {
  const auto found = std::ranges::find(entries_, id, &Entry::id);
  return found == entries_.end() ? nullptr : found->plugin.get();
}

PluginAnswer Chain::serve(const PluginRequest& request) {
  PluginAnswer answer;
  Plugin* const plugin = find(request.plugin);
  const AtWork at_work(block_.at_other, request.plugin);
  switch (request.task) {
    case PluginTask::Load: answer = load(request.plugins); break;
    case PluginTask::ReadStates:
      for (Entry& entry : entries_) answer.plugins.push_back(settings_of(entry));
      break;
    case PluginTask::CloseEditors: editors_.close_all(); break;
    case PluginTask::OpenEditor: {
      const auto entry = std::ranges::find(entries_, request.plugin, &Entry::id);
      const auto opened = entry == entries_.end() ? fail("no such plugin") : editors_.open(entry->plugin, request.x, request.y);
      if (!opened) answer.error = opened.error().full();
      break;
    }
    case PluginTask::SetParameter:
      if (plugin) plugin->edit({request.parameter.id, request.parameter.value});
      break;
    case PluginTask::ListParameters:
      if (!plugin) break;
      for (Parameter& one : plugin->parameters()) answer.parameters.push_back({std::move(one.title), one.id, one.value});
      break;
  }
  // Set last, because Load replaces the whole answer.
  answer.number = request.number;
  return answer;
}

// The old plug-ins are heard until all new ones are there.
PluginAnswer Chain::load(const std::vector<PluginToLoad>& wanted) {
  PluginAnswer answer;
  // The sound goes on meanwhile, as heard_ holds references of its own. What is still in this list
  // after the loop is no longer wanted.
  std::vector<Entry> before = std::move(entries_);
  entries_.clear();
  for (const PluginToLoad& one : wanted) {
    const AtWork at_work(block_.at_other, one.id);
    const std::string state = decode_base64(one.state.value_or(""));
    const auto known = std::ranges::find(before, one.id, &Entry::id);
    if (known != before.end()) {
      if (one.state) known->plugin->set_settings(state);
      entries_.push_back(std::move(*known));
      before.erase(known);
    } else {
      auto loaded = Plugin::load(one.path, state, loop_);
      if (!loaded) {
        // A plug-in that fails to load is left out of the chain but still gets its report, so the
        // answer has one report for each wanted plug-in, in the same order.
        answer.plugins.push_back({.id = one.id, .error = loaded.error().full()});
        continue;
      }
      entries_.push_back({.id = one.id, .path = one.path, .plugin = std::move(*loaded)});
    }
    const auto& plugin = entries_.back().plugin;
    plugin->bypass = one.bypass;
    answer.plugins.push_back({.id = one.id, .name = plugin->name()});
  }
  use_entries();
  for (Entry& entry : before) {
    const AtWork at_work(block_.at_other, entry.id);
    // The window goes first, as its entry in the editors holds a reference too. The reset then
    // lets go of the plug-in while the mark still names it.
    editors_.close(*entry.plugin);
    entry.plugin.reset();
  }
  return answer;
}

// From now on they are heard, and no others.
void Chain::use_entries() {
  Plugins heard;
  for (const Entry& entry : entries_) heard.emplace_back(entry.id, entry.plugin);
  // Only the exchange happens under the lock. A block that had copied the old list keeps its count
  // above one until it ends.
  auto old = std::exchange(*heard_.lock(), std::make_shared<const Plugins>(std::move(heard)));
  while (old.use_count() > 1) std::this_thread::sleep_for(1ms);  // a block is on its way through them
}

// Until it's there, the sound passes by.
PluginReport Chain::load_anew(Entry& entry) {
  const AtWork at_work(block_.at_other, entry.id);
  auto loaded = Plugin::load(entry.path, entry.plugin->settings(), loop_);
  if (!loaded) return {.id = entry.id, .error = loaded.error().full()};
  (*loaded)->bypass = entry.plugin->bypass.load();
  const auto old = std::exchange(entry.plugin, std::move(*loaded));
  // The counts belonged to the old instance.
  entry.told_edits = entry.seen_edits = 0;
  use_entries();
  editors_.close(*old);
  return {.id = entry.id, .error = "its sound was no number"};
}

PluginReport Chain::settings_of(Entry& entry) {
  const AtWork at_work(block_.at_other, entry.id);
  // Noted before the settings are read: an edit that comes in between raises the count again and
  // is reported later, not lost.
  entry.told_edits = entry.seen_edits = entry.plugin->edits();
  return {.id = entry.id, .name = entry.plugin->name(), .state = encode_base64(entry.plugin->settings())};
}

void Chain::tend() {
  PluginAnswer news;
  const auto closed = editors_.tend();
  for (Entry& entry : entries_) {
    if (entry.plugin->has_lost_sound()) news.plugins.push_back(load_anew(entry));
    if (const uint32_t edits = entry.plugin->edits(); edits != entry.seen_edits) {
      entry.seen_edits = edits;
      entry.edited = Clock::now();
    }
    // Each new edit starts the second anew: with edits at 0 s and 0.4 s, the report goes out at
    // about 1.4 s. A closed window has its settings reported at once.
    const bool settled = entry.seen_edits != entry.told_edits && Clock::now() - entry.edited >= 1s;
    if (settled || std::ranges::find(closed, entry.plugin) != closed.end()) news.plugins.push_back(settings_of(entry));
  }
  if (!news.plugins.empty()) tell_(std::move(news));
}

void Chain::process(int16_t* samples, size_t frames) {
  // This copy keeps the plug-ins alive for the block, and use_entries waits for it to go.
  const std::shared_ptr<const Plugins> plugins = heard_.copy();
  const auto is_left_out = [](const Plugin& plugin) { return plugin.bypass || plugin.has_lost_sound(); };
  if (std::ranges::all_of(*plugins, [&](const auto& one) { return is_left_out(*one.second); })) return;
  Sound& sound = *sound_;
  // A block longer than most_frames is done in pieces: with 10 frames more, the second pass has
  // 10.
  for (size_t from = 0; from < frames; from += most_frames) {
    sound.frames = std::min(most_frames, frames - from);
    int16_t* const piece = samples + 2 * from;
    for (size_t i = 0; i < sound.frames; ++i) {
      for (size_t side = 0; side < 2; ++side) sound.sides[side][i] = static_cast<float>(piece[2 * i + side]) / 32'768;
    }
    for (const auto& [id, plugin] : *plugins) {
      if (is_left_out(*plugin)) continue;
      const AtWork at_work(block_.at_sound, id);
      plugin->process(sound, from == 0);
    }
    for (size_t i = 0; i < sound.frames; ++i) {
      for (size_t side = 0; side < 2; ++side) {
        // Full scale can't be stored: 1.0 becomes 32768, which the clamp lowers to 32767. Without
        // it the cast would turn the loudest peaks into negative values.
        piece[2 * i + side] = static_cast<int16_t>(std::lrint(std::clamp(sound.sides[side][i] * 32'768, -32'768.0f, 32'767.0f)));
      }
    }
  }
}

}  // namespace zuno::vst
