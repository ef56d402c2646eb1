#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <variant>

#include "base/channel.h"
#include "engine/session.h"
#include "model/settings.h"

namespace zuno {

class OutputChannel;  // output/channels.h; the engine only passes its handle on

enum class ScreenSource { Program, Preview, Input };
enum class VirtualOutputKind { Input, PreviewMirror };

struct BusState {
  CuePtr cue;
  SessionInfo info;
  RenderSpec render;
  bool operator==(const BusState& other) const {
    return (cue == other.cue || (cue && other.cue && *cue == *other.cue)) && info == other.info && render == other.render;
  }
};

struct ChannelSnapshot {
  uint64_t ch = 0;
  std::optional<BusState> preview, program;
  std::optional<std::string> last_error;
  ScreenSource source = ScreenSource::Program;
  std::optional<BusState> aux;
  bool operator==(const ChannelSnapshot&) const = default;
};

struct Done {};

// Everything other threads can ask of the engine. `ch` counts channels from 0; a request for one that does not
// exist is ignored, and a reply slot in it is dropped unanswered.
namespace request {
struct ProgramCommand { uint64_t ch; Action action; };
struct LoadPreview { CuePtr cue; std::optional<uint32_t> index; uint64_t ch; };
struct PreviewGoto { uint64_t ch; uint32_t index; };
struct PreviewStep { uint64_t ch; bool forward; };
struct ProgramGoto { uint64_t ch; uint32_t index; };
struct EndProgram { uint64_t ch; };
struct VideoControl { VideoOp op; uint64_t ch; bool program; };
struct CueUpdated { CuePtr cue; };
struct SetScreenSource { CuePtr cue; uint64_t ch; uint32_t index; ScreenSource source; };
struct AuxStep { uint64_t ch; bool forward; };
struct AddOutput { std::shared_ptr<OutputChannel> output; };
struct RemoveOutput { ReplySlot<Done> reply; uint64_t ch; };
struct PreparePresentation { std::string path; bool urgent = false; };
struct Refresh {};
struct RefreshProgram { uint64_t ch; };
struct Query { ReplySlot<std::optional<ChannelSnapshot>> reply; uint64_t ch; };
struct Poll {};  // not counted as pending
struct SetVirtualOutput { VirtualOutputKind kind; uint64_t ch; std::string key; CuePtr cue; std::shared_ptr<OutputChannel> output; };
struct RemoveVirtualOutput { std::string key; };
struct VirtualOutputStep { std::string key; bool forward; };
struct Stop { ReplySlot<Done> reply; };
}  // namespace request

using EngineRequest =
    std::variant<request::ProgramCommand, request::LoadPreview, request::PreviewGoto, request::PreviewStep,
                 request::ProgramGoto, request::EndProgram, request::VideoControl, request::CueUpdated,
                 request::SetScreenSource, request::AuxStep, request::AddOutput, request::RemoveOutput,
                 request::PreparePresentation, request::Refresh, request::RefreshProgram, request::Query, request::Poll,
                 request::SetVirtualOutput, request::RemoveVirtualOutput, request::VirtualOutputStep, request::Stop>;

// The only road to the engine thread. Any thread may use it; requests of one thread are handled in their order.
// Hold no lock of the show, the settings or a channel while you wait for an answer.
class EngineHandle {
 public:
  explicit EngineHandle(Sender<EngineRequest> requests) : requests_(std::move(requests)) {}

  // Never waits.
  void send(EngineRequest request);
  // Tells the engine that something it waits for may be ready.
  void poll();
  // The channel's state after every request sent before this one; none after 15 s or without that channel.
  std::optional<ChannelSnapshot> query(uint64_t ch);
  // Ends the engine for good: it handles what is queued, clears every channel and stops. Waits up to 10 s.
  // Only the exit calls this; to wait for earlier requests, use query.
  void barrier();

  int64_t pending() const { return pending_.load(); }
  void handled() { pending_.fetch_sub(1); }  // by the engine, after each request but Poll

 private:
  Sender<EngineRequest> requests_;
  std::atomic<int64_t> pending_{0};
};

}  // namespace zuno
