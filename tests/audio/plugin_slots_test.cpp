/*
 * Checks how the settings of plug-ins move between a list of VstSlot and a PluginStates store, and
 * how installed plug-ins are searched for. take_in() leaves a short mark in the list in place of
 * each state and returns slots with the full one; put_back() turns marks into states again. Which
 * plug-in a slot continues is decided by its mark or else its path, among the running slots handed
 * in.
 */
#include "audio/plugin_slots.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "temporary_folder.h"

using namespace zuno;

namespace {

VstSlot slot(const std::string& path, const std::string& state) { return {.path = path, .name = path, .state = state}; }

std::vector<std::string> states(const std::vector<PluginSlot>& slots) {
  std::vector<std::string> states;
  for (const PluginSlot& slot : slots) states.push_back(*slot.state);
  return states;
}

}  // namespace

TEST(PluginStates, follow_their_plug_ins_while_the_list_changes) {
  PluginStates store;
  std::vector<VstSlot> list{slot("eq", "one"), slot("eq", "two"), slot("reverb", "three")};
  const std::vector<PluginSlot> first = store.take_in(list, {});
  EXPECT_EQ(states(first), (std::vector<std::string>{"one", "two", "three"}));
  EXPECT_LT(list[0].state.size(), 5u);
  const std::vector<VstSlot> before = list;

  std::swap(list[0], list[2]);
  list.pop_back();  // the first of the twins
  list.push_back(slot("eq", ""));
  // The list is now reverb, the second eq and a new eq. The first twin is not handed in as
  // running, and the new one must not inherit its settings or id.
  const std::vector<PluginSlot> second = store.take_in(list, {first[1], first[2]});
  EXPECT_EQ(states(second), (std::vector<std::string>{"three", "two", ""}));
  EXPECT_EQ(second[1].id, first[1].id);
  EXPECT_NE(second[2].id, first[0].id);

  list = before;  // taken back, one of them with the settings that it had
  // Text after the mark replaces the stored state but keeps the id; restored goes up by one, while
  // it stays the same for the untouched twin.
  list[1].state += ":zwei";
  const std::vector<PluginSlot> third = store.take_in(list, second);
  EXPECT_EQ(states(third), (std::vector<std::string>{"one", "zwei", "three"}));
  EXPECT_EQ(third[1].id, first[1].id);
  EXPECT_EQ(third[1].restored, first[1].restored + 1);
  EXPECT_EQ(third[0].restored, first[0].restored);
  store.put_back(list);
  EXPECT_EQ(list[1].state, "zwei");
}

TEST(PluginStates, are_found_by_the_path_of_a_slot_without_mark) {
  PluginStates store;
  std::vector<VstSlot> list{slot("eq", "one"), slot("reverb", "three")};
  const std::vector<PluginSlot> first = store.take_in(list, {});
  // Both eq slots fit the one eq that ran: the first of them takes its id, and the second starts
  // empty.
  list = {slot("reverb", ""), slot("eq", "other"), slot("eq", "")};
  const std::vector<PluginSlot> second = store.take_in(list, first);
  EXPECT_EQ(states(second), (std::vector<std::string>{"three", "other", ""}));
  EXPECT_EQ(second[0].id, first[1].id);
  EXPECT_EQ(second[1].id, first[0].id);
}

TEST(PluginStates, of_removed_plug_ins_do_not_pile_up) {
  PluginStates store;
  std::vector<VstSlot> kept{slot("eq", "kept")};
  const uint64_t id = store.take_in(kept, {})[0].id;
  std::vector<VstSlot> removed;
  for (int i = 0; i < 100; ++i) {
    std::vector<VstSlot> one{slot("eq", "removed")};
    store.take_in(one, {});
    removed.push_back(one[0]);
    // Only the kept id is named, yet the latest removed state can still be put back at the end,
    // while the oldest is gone.
    store.forget_but({id});
  }
  store.put_back(removed);
  store.put_back(kept);
  EXPECT_EQ(kept[0].state, "kept");
  EXPECT_TRUE(removed.front().state.empty());
  EXPECT_EQ(removed.back().state, "removed");
}

TEST(InstalledPlugins, are_found_three_levels_deep) {
  const TemporaryFolder folder;
  namespace fs = std::filesystem;
  for (const char* path : {"Reverb.VST3/Contents/inner.vst3", "a/b/c/Deep.vst3", "a/b/c/d/Deeper.vst3"}) {
    fs::create_directories(folder / path);
  }
  std::ofstream(folder / "File.vst3");
  std::ofstream(folder / ".vst3");
  // A link to an ordinary folder is not followed, or Deep would be listed twice; a link to a
  // plug-in counts under its own name.
  fs::create_directory_symlink(folder / "a", folder / "link");
  fs::create_directory_symlink(folder / "a/b/c/Deep.vst3", folder / "Linked.vst3");
  std::vector<InstalledPlugin> found;
  find_vst3_plugins(folder.path(), 0, found);
  find_vst3_plugins(folder / "missing", 0, found);
  std::vector<std::string> names;
  for (const InstalledPlugin& one : found) names.push_back(one.name);
  std::ranges::sort(names);
  EXPECT_EQ(names, (std::vector<std::string>{"Deep", "File", "Linked", "Reverb"}));
}
