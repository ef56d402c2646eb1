/*
 * Keeps the plug-ins' settings apart from the lists that name them, and finds installed plug-ins.
 * take_in() moves settings out of the slots into settings_, leaves marks behind and returns the
 * slots with their ids; put_back() does the reverse. keep() stores newer settings under a known
 * id, and forget_but() drops old ones. The search through the VST3 folders shares no state with
 * this.
 */
#include "audio/plugin_slots.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <charconv>
#include <cstdlib>
#include <filesystem>
#include <optional>

#include "base/strings.h"

namespace zuno {

namespace fs = std::filesystem;

namespace {

constexpr size_t most_removed = 16;

struct Mark {
  uint64_t id = 0;
  std::optional<std::string_view> state;  // given with it
};
// "#12:QUJD" gives id 12 and state QUJD, "#12" the id alone, and text without "#" is all state
// with id 0. The state points into the text, which has to stay unchanged as long as it is used.
Mark read_mark(std::string_view text) {
  if (!text.starts_with('#')) return {0, text.empty() ? std::nullopt : std::optional(text)};
  Mark mark;
  const char* const end = text.data() + text.size();
  const char* const behind = std::from_chars(text.data() + 1, end, mark.id).ptr;
  if (behind != end && *behind == ':') mark.state = std::string_view(behind + 1, end);
  return mark;
}

}  // namespace

uint64_t marked_plugin(const VstSlot& slot) { return read_mark(slot.state).id; }

std::vector<PluginSlot> PluginStates::take_in(std::vector<VstSlot>& slots, std::vector<PluginSlot> before) {
  static std::atomic<uint64_t> last_id{0};
  const auto settings = settings_.lock();
  std::vector<Mark> marks;
  for (const VstSlot& slot : slots) {
    Mark& mark = marks.emplace_back(read_mark(slot.state));
    if (!settings->contains(mark.id)) mark.id = 0;
    // All marks claim their plug-ins before one is matched by path, or an unmarked slot could take
    // the one that a later slot names.
    std::erase_if(before, [&](const PluginSlot& one) { return one.id == mark.id; });
  }
  std::vector<PluginSlot> taken;
  for (size_t i = 0; i < slots.size(); ++i) {
    VstSlot& slot = slots[i];
    uint64_t id = marks[i].id;
    if (const auto same = std::ranges::find(before, slot.path, &PluginSlot::path); !id && same != before.end()) {
      id = same->id;
      before.erase(same);
    }
    const bool is_new = !id;
    if (is_new) id = ++last_id;
    Settings& its = (*settings)[id];
    if (marks[i].state && *marks[i].state != *its.state) {
      its.state = std::make_shared<const std::string>(*marks[i].state);
      // Lets keep() see that settings read before this are out of date.
      if (!is_new) ++its.restored;
    }
    // Not earlier, since the mark's state points into this string.
    slot.state = fmt::format("#{}", id);
    taken.push_back({id, its.restored, slot.path, slot.name, its.state, slot.bypass});
  }
  return taken;
}

void PluginStates::keep(const PluginSlot& slot) {
  const auto settings = settings_.lock();
  const auto its = settings->find(slot.id);
  if (its != settings->end() && its->second.restored == slot.restored) its->second.state = slot.state;
}

void PluginStates::forget_but(const std::set<uint64_t>& used) {
  const auto settings = settings_.lock();
  size_t left = most_removed;
  for (auto its = settings->end(); its != settings->begin();) {
    --its;
    // Going down from the newest id, the first 16 unused ones stay. The 17th finds `left` at 0 and
    // goes, and `left` is set back to 0 for the next.
    if (!used.contains(its->first) && left-- == 0) {
      its = settings->erase(its);
      left = 0;
    }
  }
}

void PluginStates::put_back(std::vector<VstSlot>& slots) {
  const auto settings = settings_.lock();
  for (VstSlot& slot : slots) {
    const Mark mark = read_mark(slot.state);
    const auto its = settings->find(mark.id);
    // Settings added to a mark win over the stored ones, and unmarked text comes back as it was.
    slot.state = mark.state ? std::string(*mark.state) : its == settings->end() ? "" : *its->second.state;
  }
}

void find_vst3_plugins(const std::string& folder, int depth, std::vector<InstalledPlugin>& list) {
  std::error_code error;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
    const std::string path = entry->path().string(), name = entry->path().filename().string();
    std::error_code ignored;
    // Asked before the directory test, since a .vst3 can itself be a folder, which is listed and
    // not searched.
    if (lower_ascii(path_extension(name)) == "vst3") {
      list.push_back({std::string(path_stem(name)), path});
    } else if (depth != 3 && entry->is_directory(ignored) && !entry->is_symlink(ignored)) {
      find_vst3_plugins(path, depth + 1, list);
    }
  }
}

std::vector<InstalledPlugin> installed_plugins() {
  std::vector<InstalledPlugin> list;
  const char* home = std::getenv("HOME");
  if (home && *home) find_vst3_plugins(std::string(home) + "/.vst3", 0, list);
  for (const char* folder : {"/usr/lib/vst3", "/usr/local/lib/vst3"}) find_vst3_plugins(folder, 0, list);
  std::ranges::sort(list);
  list.erase(std::ranges::unique(list).begin(), list.end());
  return list;
}

}  // namespace zuno
