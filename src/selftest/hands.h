#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/geometry.h"
#include "engine/requests.h"
#include "model/cue.h"
#include "model/show.h"
#include "selftest/step.h"

namespace zuno {

// What an operator does, over the roads that the console's own controls take. Each call returns when the program has
// done it, or with the reason why it did not. All of it happens on the step's screen, the first if it names no other.

// The screen becomes a window of that place and size above the console.
void place_output(Step& step, OutputSettings settings = {}, Rect window = {320, 160, 1280, 720});

// Adds a second screen by the console; both become such windows.
Result<> place_two_outputs(Step& step, Rect first, Rect second);

// The same for what is measured: 1280 x 720 beside the console, or where ZUNO_EVAL_OUTPUT says ("x,y,width,height";
// "auto" leaves the screen as it is).
Rect place_measured_output(Step& step);

// The operator's own show and first screen, which are put back as they were when this ends.
class ShowBefore {
 public:
  explicit ShowBefore(Step& step);
  ~ShowBefore();
  ShowBefore(const ShowBefore&) = delete;
  ShowBefore& operator=(const ShowBefore&) = delete;

 private:
  Step& step_;
  const ShowFile show_;
  const OutputSettings first_;
};

// A page command, as the console calls it.
Result<Json> command(Step& step, std::string_view name, Json::Object arguments = {});

// Files of the sample folder, or of another one by their path; the new inputs in the same order.
Result<std::vector<CuePtr>> add_inputs(Step& step, const std::vector<std::string>& files);
Result<CuePtr> add_colour(Step& step, std::string_view colour, std::string_view name);
Result<CuePtr> add_bars(Step& step);
// Changes an input as its dialog does.
Result<CuePtr> edit_input(Step& step, const CuePtr& cue, const std::function<void(Cue&)>& edit);

Result<ChannelSnapshot> read_channel(Step& step);
Result<ChannelSnapshot> wait_for_channel(Step& step, const std::function<bool(const ChannelSnapshot&)>& reached,
                                         std::chrono::seconds limit = std::chrono::seconds(15));

// One of the keys and buttons of Program, no faster than a hand is: two presses within 150 ms count as one.
Result<> press(Step& step, Action action, std::optional<Transition> transition = {});

// Into Preview, until it is ready there.
Result<> preview(Step& step, const CuePtr& cue, std::optional<uint32_t> item = {});
// What is in Preview goes to Program.
Result<> take(Step& step, std::optional<Transition> transition = {});
// Both, until its pictures have loaded there.
Result<> show_on_program(Step& step, const CuePtr& cue);

// Puts an input into overlay slot `slot` (from 1) of Program, or takes off what is there.
Result<> overlay_on(Step& step, size_t slot, const CuePtr& cue);
void overlay_off(Step& step, size_t slot);

// Where Program's video is, as its page says; none while it says nothing.
struct VideoTime;
std::optional<VideoTime> program_video(Step& step);

}  // namespace zuno
