// Plug-ins in their own program, with tests/plugins/gain.cpp.
#include "audio/plugin_chain.h"

#include <gtest/gtest.h>
#include <signal.h>

#include <algorithm>
#include <filesystem>
#include <fstream>

#include "base/base64.h"
#include "temporary_folder.h"

using namespace zuno;
using namespace std::chrono_literals;

namespace {

// Each test gets a folder of its own and a fresh chain; set() and load() give it a list, and
// hear() pushes one block through. A change to the list need not show at once, so results are
// waited for with comes_true() and not read a single time.
class Plugins : public testing::Test {
 protected:
  // The test plug-in under another name, which it behaves by.
  PluginSlot plugin(const std::string& name) {
    const std::filesystem::path path = folder_ / (name + ".vst3");
    // Two calls with the same name share one file, which gives twins with equal paths and
    // different ids; without skip_existing the second copy would throw.
    std::filesystem::copy_file(std::filesystem::path(program_path()).parent_path() / "Gain.vst3", path, std::filesystem::copy_options::skip_existing);
    PluginSlot slot;
    slot.id = ++last_id_;
    slot.path = path;
    return slot;
  }
  void set(const std::vector<PluginSlot>& slots) { chain_->set("Host", slots); }
  void load(const std::vector<PluginSlot>& slots) {
    set(slots);
    EXPECT_TRUE(comes_true([&] { return chain_->loaded().size() == slots.size() && hear() != 0; }));
  }
  // Polls every 5 ms for up to 20 s; a test that calls hear() sends a further block with each try.
  static bool comes_true(const std::function<bool()>& test) {
    for (const auto end = Clock::now() + 20s; Clock::now() < end; std::this_thread::sleep_for(5ms)) {
      if (test()) return true;
    }
    return false;
  }
  std::pair<int, int> hear_both(int16_t left, int16_t right) {
    std::vector<int16_t> block;
    for (int i = 0; i < 480; ++i) block.insert(block.end(), {left, right});
    chain_->process(block.data(), 480);
    // 480 frames of two samples fill the indices 0 to 959, so 958 and 959 are left and right of
    // the last frame.
    return {block[958], block[959]};
  }
  int hear() { return hear_both(10'000, 10'000).first; }
  // A machine with too much to do lets some blocks pass unchanged.
  void expect_heard(int value) {
    EXPECT_TRUE(comes_true([&] { return hear() == value; })) << "not " << value;
  }
  void turn(size_t place, double value) {
    PluginRequest request{.task = PluginTask::SetParameter};
    request.parameter.value = value;
    EXPECT_TRUE(chain_->ask(place, std::move(request)));
  }
  // The program in which the plug-ins run.
  static int process() {
    for (const auto& entry : std::filesystem::directory_iterator("/proc")) {
      std::string name;
      std::ifstream(entry.path() / "comm") >> name;
      const int id = std::atoi(entry.path().filename().c_str());
      if (name.starts_with("zuno-plugins") && parent_process(id) == getpid()) return id;
    }
    return 0;
  }

  using Clock = std::chrono::steady_clock;
  uint64_t last_id_ = 0;
  // Declared before chain_, whose callback counts it up through this, so it is destroyed after
  // that member.
  std::atomic<int> changes_{0};
  std::shared_ptr<PluginChain> chain_ = std::make_shared<PluginChain>([this] { ++changes_; });
  TemporaryFolder folder_;
  // Waits until the plug-in program has gone, as process() takes the first child with a fitting
  // name and the next test could otherwise find this one's.
  ~Plugins() override {
    set({});
    comes_true([] { return process() == 0; });
  }
};

}  // namespace

TEST_F(Plugins, change_the_sound_in_their_order_and_leave_it_alone_when_bypassed) {
  PluginSlot first = plugin("a"), second = plugin("mono");
  load({first, second});
  expect_heard(10'000);
  // 10'000 x 0.25 is 2'500; below, 8'000 and 4'000 become 2'000 and 1'000, whose middle is 1'500.
  turn(0, 0.25);
  expect_heard(2'500);
  // One channel gets the middle of both.
  EXPECT_TRUE(comes_true([&] { return hear_both(8'000, 4'000) == std::pair(1'500, 1'500); }));
  second.bypass = true;
  set({first, second});
  EXPECT_TRUE(comes_true([&] { return hear_both(8'000, 4'000) == std::pair(2'000, 1'000); }));
  first.bypass = true;
  set({first, second});
  EXPECT_TRUE(comes_true([&] { return hear_both(-32'768, 1) == std::pair(-32'768, 1); }));
  set({second});
  // The slot still has its bypass set, yet it counts as loaded.
  EXPECT_TRUE(comes_true([&] { return chain_->loaded().size() == 1; }));
}

TEST_F(Plugins, keep_what_was_turned_through_a_crash_a_hang_and_a_new_list) {
  const PluginSlot first = plugin("a"), twin = plugin("a");
  load({first, twin});
  turn(0, 0.5);
  turn(1, 0.25);
  EXPECT_TRUE(comes_true([&] { return changes_ > 1 && !chain_->slots()[1].state->empty(); }));  // read by themselves
  chain_->read_settings();
  for (const int signal : {SIGKILL, SIGSTOP}) {
    const int before = process();
    ASSERT_GT(before, 0);
    ASSERT_EQ(kill(before, signal), 0);
    int longest = 0;
    EXPECT_TRUE(comes_true([&] {
      const auto start = Clock::now();
      const int heard = hear();
      longest = std::max(longest, int((Clock::now() - start) / 1ms));
      // 10'000 x 0.5 x 0.25 is 1'250, so both settings must be back. The id also differs while no
      // program runs at all, which is why the value is asked for in the same try.
      return process() != before && heard == 1'250;
    }));
    EXPECT_LT(longest, 1'900) << "it waited until the hang was noticed";  // 20 on a quiet machine
  }
  set({twin});
  // This copy of the slot was made before anything was turned, so the 0.25 can only come from what
  // the chain kept for its id.
  expect_heard(2'500);
}

TEST_F(Plugins, that_cannot_be_loaded_cost_only_their_own_effect) {
  PluginSlot missing = plugin("gone"), crashing = plugin("crash"), good = plugin("good");
  std::filesystem::remove(missing.path);
  std::ofstream(folder_ / "text.vst3") << "no plug-in";
  PluginSlot text = crashing;
  text.id = 99;
  text.path = folder_ / "text.vst3";
  set({missing, crashing, text, good});
  // loaded() gives places in the list, so 3 is the fourth slot; turn() below counts in the same
  // way.
  EXPECT_TRUE(comes_true([&] { return chain_->loaded() == std::vector<size_t>{3}; }));
  EXPECT_TRUE(comes_true([&] { return !chain_->error(crashing.id).empty(); }));
  EXPECT_EQ(chain_->error(missing.id), "VST3 plugin not found: " + missing.path);
  EXPECT_TRUE(chain_->error(text.id).starts_with("cannot load " + text.path + ": ")) << chain_->error(text.id);
  turn(3, 0.5);
  expect_heard(5'000);
  EXPECT_FALSE(chain_->ask(1, {.task = PluginTask::OpenEditor}));
}

TEST_F(Plugins, that_keep_failing_are_left_off_and_the_others_go_on) {
  const PluginSlot good = plugin("good");
  for (const char* fault : {"late", "number"}) {
    const PluginSlot faulty = plugin(fault);
    load({good});
    turn(0, 0.5);
    EXPECT_TRUE(comes_true([&] { return !chain_->slots()[0].state->empty(); }));  // it starts again with that
    set({good, faulty});
    // The comma drops what hear() returns: it is called to keep blocks going until the error is
    // set.
    EXPECT_TRUE(comes_true([&] { return hear(), !chain_->error(faulty.id).empty(); })) << fault;
    expect_heard(5'000);
    EXPECT_EQ(chain_->error(good.id), "") << fault;
  }
}

TEST_F(Plugins, that_are_slow_are_passed_by) {
  load({plugin("a")});
  set({plugin("slow")});
  EXPECT_TRUE(comes_true([&] { return chain_->loaded() == std::vector<size_t>{0}; }));
  std::vector<int> waits;
  const auto begun = Clock::now();
  for (int i = 0; i < 50; ++i) {
    const auto start = Clock::now();
    EXPECT_EQ(hear(), 10'000);
    waits.push_back(int((Clock::now() - start) / 1ms));
    std::this_thread::sleep_for(2ms);
  }
  // If the 50 rounds take 500 ms, fewer than 15 of them may wait 15 ms or longer: 10, and one more
  // for each 100 ms that passed.
  EXPECT_LT(std::ranges::count_if(waits, [](int wait) { return wait >= 15; }), 10 + (Clock::now() - begun) / 100ms);
}

TEST_F(Plugins, take_saved_settings_and_ignore_damaged_ones) {
  PluginSlot slot = plugin("a");
  const double gain = 0.5;
  const std::string part(reinterpret_cast<const char*>(&gain), sizeof gain);
  const auto set_state = [&](const std::string& bytes) { slot.state = std::make_shared<const std::string>(encode_base64(bytes)); };
  // The lengths are given because the literals contain zero bytes, at which a string made from the
  // pointer alone would end.
  set_state(std::string("\x08\0\0\0", 4) + part + std::string("\0\0\0\0", 4));
  load({slot});
  expect_heard(5'000);
  for (const std::string& damaged : {std::string("\x08\0", 2), std::string("\xff\xff\xff\xff", 4) + part}) {
    // A new id, so that no setting kept for an earlier slot can stand in for the damaged one;
    // 10'000 is what a plug-in gives that nobody turned.
    PluginSlot other = plugin("a");
    other.state = std::make_shared<const std::string>(encode_base64(damaged));
    load({other});
    expect_heard(10'000);
  }
}
