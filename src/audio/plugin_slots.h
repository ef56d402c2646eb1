#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "base/guarded.h"
#include "model/cue.h"

namespace zuno {

// One plug-in in the list of its owner.
struct PluginSlot {
  uint64_t id = 0;        // stays while the list changes
  uint32_t restored = 0;  // how often it was given other settings than its own
  std::string path, name;
  std::shared_ptr<const std::string> state = std::make_shared<const std::string>();  // its own settings in Base64
  bool bypass = false;
};

// The plug-ins' own settings can be megabytes, and the program's settings are copied at every fader move and sent to the
// console many times a second. So while the program runs they are here, and VstSlot::state holds a mark: "#" and the
// slot's id. A page may add other settings to it: "#12:" and their Base64. Any thread.
class PluginStates {
 public:
  // What an owner's list means. Settings that stand in it are taken in here. A slot without a mark is the next one of
  // `before` with its path, if there is one, else new.
  std::vector<PluginSlot> take_in(std::vector<VstSlot>& slots, std::vector<PluginSlot> before);
  void keep(const PluginSlot& slot);
  // Lets go of others than these, but for the last few: whoever removed a plug-in may want it back.
  void forget_but(const std::set<uint64_t>& used);
  // The list as it is stored in files.
  void put_back(std::vector<VstSlot>& slots);

 private:
  struct Settings {
    uint32_t restored = 0;
    std::shared_ptr<const std::string> state = std::make_shared<const std::string>();
  };
  Guarded<std::map<uint64_t, Settings>> settings_;
};

// The id in a slot's mark; 0 without one.
uint64_t marked_plugin(const VstSlot& slot);

struct InstalledPlugin {
  std::string name, path;
  auto operator<=>(const InstalledPlugin&) const = default;
};
// In a folder and down to three levels below it; what cannot be read is passed over.
void find_vst3_plugins(const std::string& folder, int depth, std::vector<InstalledPlugin>& list);
// In the folders where this system keeps them, sorted.
std::vector<InstalledPlugin> installed_plugins();

}  // namespace zuno
