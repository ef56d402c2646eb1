#pragma once

#include "audio/audio_effects.h"
#include "audio/plugin_chain.h"

namespace zuno {

struct EffectChainSettings {
  EffectSettings effects;
  std::shared_ptr<PluginChain> plugins;  // null: none
};

// All that is done to one sound of the mixer: its own effects, then the plug-ins. Those may take 20 ms.
class EffectChain {
 public:
  void apply(const EffectChainSettings& settings, int16_t* samples, size_t count) {
    effects_.apply(settings.effects, samples, count);
    if (settings.plugins) settings.plugins->process(samples, count / 2);
  }
  // How much the compressor took away at most in the last block.
  float reduction_db() const { return effects_.reduction_db(); }

 private:
  AudioEffects effects_;
};

}  // namespace zuno
