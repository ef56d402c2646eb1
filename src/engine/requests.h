#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "base/channel.h"
#include "base/guarded.h"
#include "engine/engine_watch.h"
#include "engine/news_bell.h"
#include "engine/session.h"
#include "model/screen_id.h"
#include "model/settings.h"

namespace zuno {

class OutputChannel;  // output/channels.h; the engine only passes its handle on

enum class ScreenSource { Program, Preview, Input };
enum class VirtualOutputKind { Input, PreviewMirror };

struct BusState {
  CuePtr cue;
  SessionInfo info;
  RenderSpec render;
  bool replaced = false;  // the show's input has another source or other layers by now, which the next TAKE brings

  // The cue's own picture, without the layers that lie over it.
  const RenderSpec& own_render() const {
    const auto* layers = std::get_if<RenderMulti>(&render);
    return layers && !cue->layers && !layers->items.empty() ? layers->items[0].render : render;
  }
  bool operator==(const BusState& other) const {
    return (cue == other.cue || (cue && other.cue && *cue == *other.cue)) && info == other.info &&
           render == other.render && replaced == other.replaced;
  }
};

struct ChannelSnapshot {
  uint64_t ch = 0;
  std::optional<BusState> preview, program;
  std::optional<Uuid> cut_brings;  // instead of the cue in Preview, which goes on air by itself
  std::optional<Uuid> coming;  // the cue that was taken and goes on Program as soon as its source is open
  std::optional<std::string> last_error;
  ScreenSource source = ScreenSource::Program;
  std::optional<BusState> aux;  // the input that the screen shows directly
  ScreenId window = no_screen;  // not part of the JSON form
  bool operator==(const ChannelSnapshot&) const = default;
};

// A cue that came into Preview, also when it went on to Program at once. What only gave its place there to a cue on its
// way, and got it back, did not come.
struct PreviewArrival {
  Uuid cue;
  bool from_program = false;  // a take brought it there, or it was on Program when it was asked for
  ScreenId window = no_screen;
  bool taken = false;         // it was only on its way to Program
};

// What the event `engine` tells the console.
struct EngineSnapshot {
  std::vector<ChannelSnapshot> channels;
  std::vector<PreviewArrival> previewed;  // since the state before, in their order; not part of the JSON form
  uint64_t pending = 0;              // requests waiting when this was made; alone it is no news
  bool preparing = false;            // presentations are being prepared
  std::vector<std::string> standby;  // sources of the slide shows that wait opened
  bool operator==(const EngineSnapshot& other) const {
    return channels == other.channels && preparing == other.preparing && standby == other.standby;
  }
};

using EngineSnapshotPtr = std::shared_ptr<const EngineSnapshot>;

// The channels on whose Program another cue is than before, or none any more. An edit of the cue is no change, and
// neither is another page of it.
struct ProgramChange {
  ScreenId window = no_screen;
  CuePtr before, now;  // null: Program was, or is, empty
};
std::vector<ProgramChange> program_changes(const EngineSnapshot& before, const EngineSnapshot& now);

const JsonShape& json_shape(const ScreenSource*);
const JsonShape& json_shape(const BusState*);
const JsonShape& json_shape(const ChannelSnapshot*);
const JsonShape& json_shape(const EngineSnapshot*);

struct Done {};

// What is not ready this long after the operator asked for it is given up: later it would cover what he has put on air by
// then.
constexpr std::chrono::seconds take_limit{8};
Error not_ready_in_time();

// Everything other threads can ask of the engine. A request for a screen that is not there (any more) is ignored, and a
// reply slot in it is dropped unanswered.
namespace request {
// The transition is that of a Take: none stands for the cue's own, and without that for the screen's.
struct ProgramCommand { ScreenId screen; Action action; std::optional<Transition> transition = {}; };
// Takes this cue to Program, at this item and second or at its start, whatever Preview holds: it is loaded there and
// taken as soon as it is ready, within the limit. It stays there when it fails; loading another cue meanwhile calls it off.
struct TakeCue {
  ScreenId screen;
  CuePtr cue;
  std::optional<Transition> transition = {};
  std::optional<uint32_t> item = {};
  std::optional<double> position = {};
  std::vector<uint32_t> inner_place = {};  // within the item, of one that returns (engine/session.h)
  bool from_start = false;  // a film begins anew, also when it is on Program already
  bool lent = false;        // see LoadPreview
  bool returns = false;     // it was on air before: no arrival in Preview, which would move its camera
  bool again = false;       // asked for once more: not while something else is on its way to Program
};
// `again`: only where Preview still holds this cue, so that the operator's next choice is never pushed out. It stays at
// its item.
// `lent`: Preview is the way of this cue to Program and no more. After its take, or when it fails, Preview holds again what
// the operator had there, unless he has loaded something else meanwhile.
struct LoadPreview { CuePtr cue; std::optional<uint32_t> index; ScreenId screen; bool again = false, lent = false; };
struct PreviewGoto { ScreenId screen; uint32_t index; };
struct PreviewStep { ScreenId screen; bool forward; };
struct ProgramGoto { ScreenId screen; uint32_t index; };
// Program plays from now on, or stands, whatever it does when the request's turn comes.
struct PlayProgram { ScreenId screen; bool on; };
struct EndProgram { ScreenId screen; };
// The cue that Preview is lent to is no longer wanted.
struct EndLoan { ScreenId screen; };
// `cue`: the input that is meant on Program. Without it the command is also for one that was just taken and still opens.
struct VideoControl { VideoOp op; ScreenId screen; bool program; std::optional<Uuid> cue = {}; };
// `muted`, `looped` and `volume` only when this edit changed them: else what was chosen on the playing source stays.
// `screen`: they were set on this screen, and what the others play keeps its own.
struct CueUpdated {
  CuePtr cue;
  std::optional<bool> muted = {}, looped = {};
  std::optional<uint8_t> volume = {};
  std::optional<ScreenId> screen = {};
};
struct SetScreenSource { CuePtr cue; ScreenId screen; uint32_t index; ScreenSource source; };
struct AuxStep { ScreenId screen; bool forward; };
struct AddOutput { std::shared_ptr<OutputChannel> output; };
struct RemoveOutput { ReplySlot<Done> reply; ScreenId screen; };  // always answered; the last channel stays
struct Refresh {};
struct RefreshProgram { ScreenId screen; };
struct Query { ReplySlot<std::optional<ChannelSnapshot>> reply; ScreenId screen; };
struct Poll {};  // not counted as pending; sent by EngineHandle::poll
// `screen`: whose Preview a PreviewMirror shows.
struct SetVirtualOutput { VirtualOutputKind kind; ScreenId screen; std::string key; CuePtr cue; std::shared_ptr<OutputChannel> output; };
struct RemoveVirtualOutput { std::string key; };
struct VirtualOutputStep { std::string key; bool forward; };
struct Stop { ReplySlot<Done> reply; };
}  // namespace request

using EngineRequest =
    std::variant<request::ProgramCommand, request::TakeCue, request::LoadPreview, request::PreviewGoto,
                 request::PreviewStep, request::ProgramGoto, request::PlayProgram, request::EndProgram, request::EndLoan,
                 request::VideoControl, request::CueUpdated, request::SetScreenSource, request::AuxStep, request::AddOutput,
                 request::RemoveOutput, request::Refresh, request::RefreshProgram, request::Query, request::Poll,
                 request::SetVirtualOutput, request::RemoveVirtualOutput, request::VirtualOutputStep, request::Stop>;

// A request on its way.
struct PostedRequest {
  EngineRequest request;
  std::chrono::steady_clock::time_point sent;
};

// What the engine thread and the holders of its handle see of each other.
struct EngineBoard {
  std::atomic<int64_t> pending{0};
  std::atomic<bool> poll_queued{false};
  Guarded<std::shared_ptr<const EngineSnapshot>> latest{std::make_shared<const EngineSnapshot>()};
  EngineWatch watch;
  NewsBell bell;
};

// The only road to the engine thread. Any thread may use it; requests of one thread are handled in their order.
// Hold no lock of the show, the settings or a channel while you wait for an answer.
class EngineHandle {
 public:
  EngineHandle(Sender<PostedRequest> requests, std::shared_ptr<EngineBoard> board)
      : requests_(std::move(requests)), board_(std::move(board)) {}

  // Never waits.
  void send(EngineRequest request);
  // Tells the engine that something it waits for may be ready. Cheap, however often it is called.
  void poll();
  // The screen's state after every request sent before this one; none after the limit or without that screen.
  std::optional<ChannelSnapshot> query(ScreenId screen, std::chrono::milliseconds limit = std::chrono::seconds(15));
  // Ends the engine for good: it handles what is queued, clears every channel and stops. Waits up to 10 s.
  // Only the exit calls this; to wait for earlier requests, use query.
  void stop();

  // The state after the last change, for those who only report. Never null, never waits.
  std::shared_ptr<const EngineSnapshot> latest() { return board_->latest.copy(); }
  int64_t pending() const { return board_->pending.load(); }
  EngineWatch& watch() { return board_->watch; }

 private:
  SendResult post(EngineRequest request);

  Sender<PostedRequest> requests_;
  std::shared_ptr<EngineBoard> board_;
};

}  // namespace zuno
