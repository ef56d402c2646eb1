#pragma once

#include <functional>
#include <memory>
#include <string>
#include <utility>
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
  // `block` learns which plug-in is at work.
  Chain(RunLoop& loop, PluginBlock& block, std::function<void(PluginAnswer)> tell)
      : loop_(loop), block_(block), editors_(loop), tell_(std::move(tell)) {}

  PluginAnswer serve(const PluginRequest& request);
  // Windows, the settings a second after the last edit, and plug-ins that have lost their sound.
  void tend();

  // 16-bit samples, left and right in turn, at 48 kHz; rounded once, behind the last plug-in.
  void process(int16_t* samples, size_t frames);

 private:
  using Clock = std::chrono::steady_clock;
  struct Entry {
    uint64_t id;
    std::string path;
    std::shared_ptr<Plugin> plugin;
    uint32_t seen_edits = 0, told_edits = 0;
    Clock::time_point edited;
  };
  using Plugins = std::vector<std::pair<uint64_t, std::shared_ptr<Plugin>>>;

  PluginAnswer load(const std::vector<PluginToLoad>& wanted);
  void use_entries();
  PluginReport load_anew(Entry& entry);
  PluginReport settings_of(Entry& entry);
  Plugin* find(uint64_t id);

  RunLoop& loop_;
  PluginBlock& block_;
  Editors editors_;
  std::function<void(PluginAnswer)> tell_;
  std::vector<Entry> entries_;
  Guarded<std::shared_ptr<const Plugins>> heard_{std::make_shared<const Plugins>()};
  std::unique_ptr<Sound> sound_ = std::make_unique<Sound>();  // of `process`
};

}  // namespace zuno::vst
