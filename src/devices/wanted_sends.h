#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "model/screen_id.h"
#include "model/settings.h"
#include "model/show.h"

namespace zuno {

enum class SendWay { Ndi, Omt, Decklink, Srt };
enum class SendOwner { Program, Screen, Input };  // the console's NDI button; a screen's settings; an input of the show

// One send as the settings and the show want it.
struct WantedSend {
  std::string pipeline;  // the name of its pipeline, which it keeps when other screens are removed
  SendWay way = SendWay::Ndi;
  SendOwner owner = SendOwner::Screen;
  std::string owner_name;
  std::string target;    // the name of its source in the network, the card, or the address, which may hold a passphrase
  std::string typed;     // what the operator has chosen of a source's name; empty when all of it is ours
  std::string mode;      // of a card
  std::string source;    // what it shows (model/source_text.h)
  std::string address;   // what the input plays: after another choice it's another send
  uint32_t width = 0, height = 0;  // 0 for a card, which goes by its mode
  bool operator==(const WantedSend&) const = default;
};

struct SendingScreen {
  ScreenId window_number = no_screen;
  OutputSettings settings;
};

using RunningSends = std::map<std::string, WantedSend>;  // by their pipelines

// In the order in which they are started. Receivers choose sources by name: a running one keeps its own until the operator
// types another, and where two would have the same, the later one gets a number. `program`: the NDI button is on.
std::vector<WantedSend> list_wanted_sends(const CastConfig& config, bool program, const std::vector<SendingScreen>& screens,
                                          const std::vector<CuePtr>& cues, const RunningSends& running = {});

// The pipelines that a screen's own sends have, whether or not they run.
std::vector<std::string> send_pipelines(ScreenId screen);

// Whether the running one does what is wanted now. Its screen may have moved up in the list or got another name.
bool can_go_on(const WantedSend& running, WantedSend wanted);

// The bit rate of a screen's own stream.
uint32_t srt_send_kbps(uint32_t width, uint32_t height, uint32_t fps);

}  // namespace zuno
