#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "base/channel.h"
#include "engine/cue_engine.h"
#include "engine/recovery.h"
#include "engine/requests.h"
#include "engine/sessions/context.h"

namespace zuno {

// The body of the thread "zuno-engine". It alone touches the channels and their sessions: it handles one request
// after the other, and every 250 ms looks after the sources, however many requests wait. After every change it
// publishes the state and sends it to the console.
class EngineLoop {
 public:
  struct Links {
    std::shared_ptr<SharedState> shared;
    std::shared_ptr<const EngineServices> services;
    std::shared_ptr<EngineBoard> board;
    std::function<void()> wake;  // EngineHandle::poll
    std::function<std::unique_ptr<SessionFactory>(ContextPtr)> make_factory;
  };

  EngineLoop(Links links, Receiver<PostedRequest> requests);
  void add_channel(const std::shared_ptr<OutputChannel>& output);
  // Until a Stop, or until nobody is left who could send one.
  void run();

 private:
  using Clock = std::chrono::steady_clock;
  struct Channel {
    ScreenId window;
    CueEngine engine;
  };
  // A hidden output that a recording or a stream takes its picture from.
  struct VirtualOutput {
    VirtualOutputKind kind;
    ScreenId mirrored;  // the screen whose Preview a PreviewMirror shows
    std::string key;
    std::shared_ptr<OutputScreen> screen;
    std::optional<CueEngine> engine;  // plays the cue of an Input
    std::optional<ShownView> shown;
  };

  CueEngine make_engine(const std::shared_ptr<OutputScreen>& screen);
  Channel* find_channel(ScreenId window);
  VirtualOutput* find_virtual_output(const std::string& key);

  void serve(PostedRequest& posted);
  void handle(PostedRequest& posted);
  void remove_channel(Channel* channel);
  void set_virtual_output(request::SetVirtualOutput& wanted);
  void remove_virtual_output(const std::string& key);
  void update_virtual_outputs();
  void stop(request::Stop& request);

  void tick();
  bool poll_sessions();
  bool recover_slide_shows();
  void publish(bool force);
  void keep_program_state();

  Links links_;
  Receiver<PostedRequest> requests_;
  std::vector<Channel> channels_;
  std::vector<VirtualOutput> virtual_outputs_;
  EngineSnapshotPtr published_;
  RecoveryBudget recovery_;
  std::set<ScreenId> recovering_;  // the screens whose slide show is being started again
  Clock::time_point last_tick_ = Clock::now();
  bool stopped_ = false;
};

}  // namespace zuno
