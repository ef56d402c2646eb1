/*
 * Runs one uncompressed send as a pipeline. start_send has the engine start it and waits a moment
 * on a channel for the outcome of the first opening; the pipeline's thread then passes raw frames
 * to the output until it is stopped. A first opening that fails ends the send, while a later loss
 * only drops the output, which is opened again after a pause. The operator's view of all this is
 * the shared status, written under its lock.
 */
#include "devices/start_send.h"

#include <algorithm>

namespace zuno {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto longest_opening = 2s;  // that whoever starts a send waits for
// While there is no output each arriving frame asks for an opening, which without this pause could
// mean dozens of attempts a second.
constexpr auto pause_before_opening_again = 2s;

class Send {
 public:
  Send(PipelineParts parts, std::string label, bool with_sound, OpenFrameOutput open, Sender<Result<>> opened)
      : parts_(std::move(parts)), label_(std::move(label)), with_sound_(with_sound), open_(std::move(open)),
        opened_(std::move(opened)) {}

  void run() {
    const auto begin = Clock::now();
    if (const auto first = open(); !first) return end_with(first.error());
    tell_starter({});
    Clock::time_point last_report = begin;
    while (!*parts_.stop) {
      // The time limit lets the loop notice a stop, and renew the status, even when no frames
      // come.
      const auto frame = parts_.raw_frames.receive_for(200ms);
      if (frame.state == ReceiveState::Closed) break;
      if (frame) hand_on(*frame.item);
      // The right side of an assignment is evaluated first, so the output is asked before the
      // status is locked. A lost output counts as not resting.
      parts_.status->lock()->resting = output_ && !output_->is_wanted();
      const auto now = Clock::now();
      if (now - last_report < 1s) continue;
      last_report = now;
      const uint32_t connections = output_ ? output_->connections() : 0;
      auto status = parts_.status->lock();
      status->secs = std::chrono::duration<double>(now - begin).count();
      status->connections = connections;
    }
    // The output is destroyed before the state says Stopped, so nobody who sees that state finds
    // it still open.
    output_.reset();
    parts_.status->lock()->state = PipelineState::Stopped;
  }

 private:
  Result<> open() {
    output_ = TRY(open_({parts_.raw_picture.width, parts_.raw_picture.height, parts_.fps}));
    while (parts_.raw_frames.try_receive()) {}  // as old as the opening took: a card would stay that late
    const std::string address = output_->address();
    auto status = parts_.status->lock();
    status->name = address.empty() ? label_ : label_ + " (" + address + ")";
    status->state = PipelineState::Live;
    status->error.reset();
    return {};
  }

  // A frame that comes while the output is lost is dropped, even the one that leads to a
  // successful opening. Without frames there is no new attempt either.
  void hand_on(const RawFrameMessage& frame) {
    if (!output_) return open_again();
    // Starts as a success, so that sound which is not wanted or too short is skipped without
    // counting as a loss.
    Result<> sent;
    if (const auto* picture = std::get_if<RawPicture>(&frame)) {
      sent = output_->send_picture(*picture);
    } else if (const auto& sound = std::get<RawSound>(frame); with_sound_ && sound.samples.size() >= 2) {
      sent = output_->send_sound(sound);
    }
    if (!sent) lose(sent.error());
  }

  void open_again() {
    if (Clock::now() < next_opening_) return;
    if (const auto opened = open(); !opened) lose(opened.error());
  }

  // Serves a failed sending and a failed reopening alike. The pause counts from the failure: an
  // attempt that took 5 s is still followed by the full 2 s.
  void lose(const Error& reason) {
    output_.reset();
    next_opening_ = Clock::now() + pause_before_opening_again;
    auto status = parts_.status->lock();
    status->state = PipelineState::Reconnecting;
    status->error = reason.full();
    status->connections = 0;
  }

  void end_with(const Error& reason) {
    {
      // The lock ends with this block, before the starter wakes up and stops the pipeline.
      auto status = parts_.status->lock();
      status->state = PipelineState::Error;
      status->error = reason.full();
    }
    tell_starter(std::unexpected(reason));
  }

  // Called once in each run, after the first opening, whatever came of it.
  void tell_starter(Result<> outcome) {
    opened_.send(std::move(outcome));
    opened_.close();
  }

  const PipelineParts parts_;
  const std::string label_;
  const bool with_sound_;
  const OpenFrameOutput open_;
  Sender<Result<>> opened_;
  std::unique_ptr<FrameOutput> output_;
  Clock::time_point next_opening_;
};

}  // namespace

Result<> start_send(CastEngine& engine, SendOrder order, OpenFrameOutput open) {
  const std::string name = order.pipeline;
  PipelineOrder pipeline;
  pipeline.name = name;
  pipeline.kind = order.kind;
  pipeline.label = order.label;
  pipeline.thread = std::move(order.thread);
  pipeline.source = std::move(order.source);
  pipeline.picture = std::move(order.picture);
  pipeline.fps = order.fps;
  pipeline.sound = order.sound;
  auto [sender, opened] = make_channel<Result<>>();
  // Works on the locals of start_send by reference and moves from them, so it has to be called
  // within start_pipeline and no more than once.
  TRY(start_pipeline(engine, std::move(pipeline), [&](PipelineParts parts) -> Result<std::function<void()>> {
    parts.status->lock()->state = PipelineState::Connecting;
    // std::function needs something that can be copied, which Send, owning its output, is not;
    // hence the shared pointer.
    auto send = std::make_shared<Send>(std::move(parts), std::move(order.label), order.with_sound, std::move(open),
                                       std::move(sender));
    return [send] { send->run(); };
  }));
  auto outcome = opened.receive_for(longest_opening);
  // Silence for 2 s counts as success. If that opening fails later, only the status tells of it.
  if (!outcome || *outcome.item) return {};
  engine.stop_pipelines({name});
  return std::unexpected(outcome.item->error());
}

}  // namespace zuno
