#pragma once

#include <optional>
#include <string>
#include <vector>

#include "audio/sound_timeline.h"
#include "platform/sound.h"

namespace zuno {

// A device as the settings name it: the machine's own id, with "asio:" before it when it is one pair of a card's channels,
// and with "|" and a number for another pair than the first.
struct DevicePair {
  std::string id;
  uint32_t pair = 0;
};
DevicePair split_device_id(const std::string& text);

// What an operator can choose. A card with more than two inputs stands there for its first pair, and once more for each.
std::vector<SoundDevice> list_capture_devices();
std::vector<SoundDevice> list_render_devices();

// Name, rate and buffer of the cards of which pairs are heard; none when there are no such.
std::optional<std::string> get_asio_status();

// What two of a device's channels bring, on the sound thread. All who listen to the device get the same places.
using PairReceiver = std::function<void(std::vector<int16_t> samples, const SoundPlace& place)>;
// As long as the answer lives, which is called to ask whether the pair is heard.
using PairUse = std::function<bool()>;
PairUse listen_to_device(const std::string& device_id, PairReceiver receiver);

}  // namespace zuno
