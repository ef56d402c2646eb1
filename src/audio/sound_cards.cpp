/*
 * Lets several listeners share one capture per input device, each hearing two of its channels, and
 * lists the devices to choose from. listen_to_device() splits the id, finds or opens the Card and
 * joins its Audience; from then on the sound thread calls Audience::hear(), which cuts out each
 * listener's pair. The registries hold weak pointers, so it is the returned PairUse that keeps a
 * Card in use. The ids that list_capture_devices() builds are taken apart by split_device_id().
 */
#include "audio/sound_cards.h"

#include <fmt/ranges.h>

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <map>

#include "base/guarded.h"
#include "base/log.h"
#include "base/text.h"

namespace zuno {

namespace {
constexpr std::string_view pair_of_card = "asio:";

// One who hears a pair. The sound thread may still be with it when it has left.
struct Listener {
  std::string device_id;
  uint32_t pair;
  PairReceiver receive;
  // Written on the sound thread and read through PairUse; true until a block shows too few
  // channels.
  std::atomic<bool> fits{true};
};

// All who hear a device, with one clock.
class Audience {
 public:
  explicit Audience(const std::string& id) : id_(id) {}
  void join(std::shared_ptr<Listener> listener) { listeners_.lock()->push_back(std::move(listener)); }
  void leave(const std::shared_ptr<Listener>& listener) { std::erase(*listeners_.lock(), listener); }

  // On the sound thread.
  void hear(const int16_t* samples, size_t frames, uint32_t channels) {
    // Taken once per block, before the loop, so that all listeners get the same place.
    const SoundPlace place = clock_.place(frames, SoundClock::Clock::now());
    // A copy, so the lock is not held while receivers run, and listeners can join or leave
    // meanwhile.
    for (const auto& listener : listeners_.copy()) {
      const uint32_t left = 2 * listener->pair;
      const bool fits = left + 1 < channels;
      // Warns when the pair goes missing, not at every block after that; if it comes back and goes
      // again, there is a new warning.
      if (listener->fits.exchange(fits) && !fits) {
        log_warn("zuno_cast::audio_in", "{}", trf("{}: the device has only {} channels (pair {}-{} not available)",
                                                  "{}: thiết bị chỉ có {} kênh (không có cặp {}-{})", id_, channels, left + 1, left + 2));
      }
      if (!fits) continue;
      std::vector<int16_t> pair(2 * frames);
      // With 4 channels and pair 1, frame i is at samples 4i + 2 and 4i + 3.
      for (size_t i = 0; i < frames; ++i) std::copy_n(samples + i * channels + left, 2, &pair[2 * i]);
      listener->receive(std::move(pair), place);
    }
  }

 private:
  const std::string id_;
  SoundClock clock_;
  Guarded<std::vector<std::shared_ptr<Listener>>> listeners_;
};

// A device that somebody hears: one capture for all.
struct Card {
  explicit Card(const std::string& id)
      : audience(std::make_shared<Audience>(id)),
        use(capture_input(fmt::format("audio input {}", id), id, [audience = audience](const int16_t* samples, size_t frames, uint32_t channels) {
          audience->hear(samples, frames, channels);
        })) {}

  const std::shared_ptr<Audience> audience;
  // Has to stand after `audience`, which its callback needs from the start. The callback holds the
  // Audience and not the Card, which would otherwise keep itself alive.
  const SoundDeviceUse use;
};

Guarded<std::map<std::string, std::weak_ptr<Card>>>& cards() {
  // Never destroyed, so threads that still run at exit find it whole.
  static auto& all = *new Guarded<std::map<std::string, std::weak_ptr<Card>>>;
  return all;
}

Guarded<std::vector<std::weak_ptr<Listener>>>& card_listeners() {
  static auto& all = *new Guarded<std::vector<std::weak_ptr<Listener>>>;
  return all;
}

// A card that only tests have: ZUNO_ASIO_TEST names its input and its output, "input,output".
struct TestCard {
  std::string input, output;
  static constexpr std::string_view name = "Zuno Test ASIO";
};
TestCard test_card() {
  const char* given = std::getenv("ZUNO_ASIO_TEST");
  const std::string text = given ? given : "";
  const size_t comma = text.find(',');
  return comma == std::string::npos ? TestCard() : TestCard{text.substr(0, comma), text.substr(comma + 1)};
}

void put_first(std::vector<SoundDevice>& devices, const std::string& id) {
  const auto found = std::ranges::find(devices, id, &SoundDevice::id);
  if (found == devices.end()) return;
  found->name = TestCard::name;
  std::rotate(devices.begin(), found, found + 1);
}
}  // namespace

DevicePair split_device_id(const std::string& text) {
  const std::string whole = text.starts_with(pair_of_card) ? text.substr(pair_of_card.size()) : text;
  // The last bar counts, so an id may have bars of its own. "asio:hw|1" gives hw and pair 1; in
  // "hw|x" no number follows, so it stays whole with pair 0.
  const size_t bar = whole.rfind('|');
  if (bar == std::string::npos) return {whole};
  uint32_t pair = 0;
  const char *begin = whole.data() + bar + 1, *end = whole.data() + whole.size();
  const auto [stopped, error] = std::from_chars(begin, end, pair);
  if (error != std::errc() || stopped != end || pair > 127) return {whole};
  return {whole.substr(0, bar), pair};
}

std::vector<SoundDevice> list_capture_devices() {
  std::vector<SoundDevice> devices = sound_inputs(), all;
  put_first(devices, test_card().input);
  for (const SoundDevice& device : devices) {
    all.push_back(device);
    // A device hw with 4 channels is listed as hw, as asio:hw for 1-2 and as asio:hw|1 for 3-4. An
    // odd last channel belongs to no pair.
    for (uint32_t pair = 0; device.channels > 2 && pair < device.channels / 2; ++pair) {
      const std::string id = std::string(pair_of_card) + device.id;
      all.push_back({pair == 0 ? id : fmt::format("{}|{}", id, pair),
                     fmt::format("{} {}-{}", device.name, 2 * pair + 1, 2 * pair + 2), 2, device.rate});
    }
  }
  return all;
}

std::vector<SoundDevice> list_render_devices() {
  std::vector<SoundDevice> devices = sound_outputs();
  const std::string output = test_card().output;
  put_first(devices, output);
  if (!devices.empty() && devices.front().id == output) devices.front().id.insert(0, pair_of_card);
  return devices;
}

std::optional<std::string> get_asio_status() {
  std::vector<std::string> heard, told;
  for (const auto& one : card_listeners().copy()) {
    if (const auto listener = one.lock()) heard.push_back(split_device_id(listener->device_id).id);
  }
  std::vector<SoundDevice> devices = sound_inputs();
  put_first(devices, test_card().input);
  for (const SoundDevice& device : devices) {
    if (std::ranges::find(heard, device.id) == heard.end()) continue;
    // A hundredth of the rate is 10 ms of sound: 480 samples at 48000 Hz.
    told.push_back(fmt::format("{} - {} Hz, {} samples ({:.1f} ms)", device.name, device.rate, device.rate / 100, 10.0));
  }
  if (told.empty()) return std::nullopt;
  return fmt::format("{}", fmt::join(told, "; "));
}

PairUse listen_to_device(const std::string& device_id, PairReceiver receiver) {
  const DevicePair wanted = split_device_id(device_id);
  std::shared_ptr<Card> card;
  {
    // Held until the Card is made, or two callers could each open a capture of the same device.
    auto all = cards().lock();
    std::erase_if(*all, [](const auto& one) { return one.second.expired(); });
    card = (*all)[wanted.id].lock();
    if (!card) (*all)[wanted.id] = card = std::make_shared<Card>(wanted.id);
  }
  const auto listener = std::make_shared<Listener>(device_id, wanted.pair, std::move(receiver));
  card->audience->join(listener);
  if (device_id.starts_with(pair_of_card)) {
    auto all = card_listeners().lock();
    std::erase_if(*all, [](const auto& one) { return one.expired(); });
    all->push_back(listener);
  }
  // Owns no object, only a deleter, which takes the listener out when the last copy of the
  // returned function is gone.
  const std::shared_ptr<const void> leave(nullptr, [card, listener](const void*) { card->audience->leave(listener); });
  return [card, listener, leave] { return *card->use && listener->fits; };
}

}  // namespace zuno
