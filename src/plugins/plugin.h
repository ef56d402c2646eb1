#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "plugins/host_objects.h"

namespace zuno::vst {

constexpr size_t most_frames = 4'096;  // of one call of a plug-in

// A piece of sound on its way through the plug-ins: left and right.
struct Sound {
  std::array<std::array<float, most_frames>, 2> sides;
  size_t frames = 0;
};

struct Parameter {
  std::string title;
  uint32_t id;
  double value;
};

// One loaded plug-in. All belongs to the main thread but `process`, which is the sound's.
class Plugin {
 public:
  // `path` is a bundle's folder or a single file. `state` as settings() gave it; a damaged one is ignored.
  static Result<std::shared_ptr<Plugin>> load(const std::string& path, std::string_view state, IRunLoop& loop);
  ~Plugin();
  Plugin(const Plugin&) = delete;
  Plugin& operator=(const Plugin&) = delete;

  const std::string& name() const { return name_; }
  IEditController* controller() const { return controller_.get(); }
  std::atomic<bool> bypass{false};

  // Everything that makes up its sound, also what was turned while no sound came.
  std::string settings();
  void set_settings(std::string_view state);
  uint32_t edits() const { return handler_->edits(); }
  // As if turned in its window.
  void edit(ParameterEdit edit);
  std::vector<Parameter> parameters() const;

  // Edits go with it when `first` of a block. Sound that the plug-in refuses stays as it is; what is no number becomes
  // silence.
  void process(Sound& sound, bool first);
  // It has given what is no number for half a second, and will hardly recover: one loaded anew does.
  bool has_lost_sound() const { return damaged_frames_ >= 24'000; }

 private:
  Plugin() = default;
  Result<> create(const std::string& module, const std::string& path, IRunLoop& loop);
  void connect_halves(bool together);
  Result<> set_up_sound();
  std::vector<Bus> buses(int32_t direction);
  Answer call(Sound& sound, IParameterChanges* changes);

  std::string name_;
  Ref<HostApplication> host_;
  Ref<ComponentHandler> handler_;
  Ref<IgnoredChanges> ignored_;
  Ref<IComponent> component_;
  Ref<IAudioProcessor> processor_;
  Ref<IEditController> controller_;
  bool initialized_ = false, apart_ = false;  // the controller is an object of its own

  std::atomic<size_t> damaged_frames_{0};  // the last ones without a break
  std::mutex processing_;
  std::vector<Bus> in_, out_;
  std::vector<std::vector<float*>> channels_;  // of these buses
  std::array<std::array<float, most_frames>, 2> result_{};
  std::array<float, most_frames> silence_{}, unheard_{};  // for buses and channels beyond the first two
};

}  // namespace zuno::vst
