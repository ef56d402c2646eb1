#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "audio/plugin_messages.h"
#include "base/guarded.h"
#include "plugins/editors.h"
#include "plugins/plugin.h"

namespace zuno::vst {

// The plug-ins of one owner in their order. All belongs to the main thread but `process`, which is the sound's.
class Chain {
 public:
  // `tell` sends settings that somebody changed.
  Chain(RunLoop& loop, std::function<void(PluginAnswer)> tell) : loop_(loop), editors_(loop), tell_(std::move(tell)) {}

  PluginAnswer serve(const PluginRequest& request);
  // Windows, and the settings a second after the last edit.
  void tend();

  // 16-bit samples, left and right in turn, at 48 kHz; rounded once, behind the last plug-in.
  void process(int16_t* samples, size_t frames);

 private:
  using Clock = std::chrono::steady_clock;
  struct Entry {
    uint64_t id;
    std::shared_ptr<Plugin> plugin;
    uint32_t seen_edits = 0, told_edits = 0;
    Clock::time_point edited;
  };
  using Plugins = std::vector<std::shared_ptr<Plugin>>;

  PluginAnswer load(const std::vector<PluginToLoad>& wanted);
  PluginReport settings_of(Entry& entry);
  Plugin* find(uint64_t id);

  RunLoop& loop_;
  Editors editors_;
  std::function<void(PluginAnswer)> tell_;
  std::vector<Entry> entries_;
  Guarded<std::shared_ptr<const Plugins>> heard_{std::make_shared<const Plugins>()};
  std::unique_ptr<Sound> sound_ = std::make_unique<Sound>();  // of `process`
};

}  // namespace zuno::vst
