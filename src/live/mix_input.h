#pragma once

#include <string>
#include <utility>

#include "base/result.h"
#include "network/live_channel.h"

namespace zuno {

struct App;
class CastEngine;

// Another screen's Program as an input ("mix:1" is the second screen), for as long as this lives. An engine of its own
// makes it: in the one for recordings it would hold their frame rate and sound for the whole show.
class MixInput {
 public:
  MixInput(CastEngine& engine, std::string pipeline) : engine_(engine), pipeline_(std::move(pipeline)) {}
  MixInput(MixInput&& other) noexcept : engine_(other.engine_), pipeline_(std::exchange(other.pipeline_, {})) {}
  MixInput& operator=(MixInput&&) = delete;
  ~MixInput();

 private:
  CastEngine& engine_;
  std::string pipeline_;
};

Result<MixInput> open_mix_input(App& app, const std::string& source, LiveChannelPtr channel);

}  // namespace zuno
