// A sound card with more than two channels, each pair an input of its own.

#include <algorithm>
#include <array>
#include <atomic>
#include <thread>

#include "audio/audio_mixer.h"
#include "audio/sound_cards.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

using namespace std::chrono_literals;

namespace {

// Works on its own copy and drops the devices whose id doesn't start with "asio:". What remains
// has one entry for each channel pair.
std::vector<SoundDevice> pairs_of_cards(std::vector<SoundDevice> devices) {
  std::erase_if(devices, [](const SoundDevice& device) { return !device.id.starts_with("asio:"); });
  return devices;
}

// An id the mixer doesn't list reads as 0, so callers can start polling before the input has
// appeared.
float input_level(Step& step, std::string_view id) {
  for (const InputReading& input : step.app.audio->read_inputs()) {
    if (input.id == id) return input.peak;
  }
  return 0;
}

// What arrives at the two channels of a card's output.
std::pair<float, float> heard_at(const std::string& ear) {
  // Atomic because the capture callback writes these while the wait below reads them. They are
  // declared before the capture, so they are destroyed after it.
  std::array<std::atomic<int>, 2> highest{};
  const auto use = capture_input("ear", ear, [&](const int16_t* samples, size_t frames, uint32_t channels) {
    for (size_t i = 0; i < frames * channels; ++i) {
      // Samples are interleaved. With 4 channels, samples 0, 4, 8 belong to the first channel and
      // 1, 5, 9 to the second; the rest are skipped. Widening to int before abs lets -32768 become
      // 32768, which is a peak of exactly 1.
      if (i % channels < 2) highest[i % channels] = std::max<int>(highest[i % channels], std::abs(int(samples[i])));
    }
  });
  // 3,277 of 32,768 is just over 0.1, the limit the caller checks, so the wait ends early only
  // when that check will pass.
  wait_until([&] { return highest[0] > 3'277 && highest[1] > 3'277; }, 10s);
  return {float(highest[0]) / 32'768, float(highest[1]) / 32'768};
}

Result<> asio(Step& step) {
  const std::vector<SoundDevice> inputs = pairs_of_cards(list_capture_devices()), outputs = pairs_of_cards(list_render_devices());
  for (const SoundDevice& input : inputs) step.note("thiet bi vao: {} ({})", input.name, input.id);
  for (const SoundDevice& output : outputs) step.note("thiet bi ra: {} ({} kenh)", output.name, output.channels);
  // The scenario is written for a driver with four inputs, seen as two pairs, and one stereo
  // output. Any other setup ends it here, which also makes the indexes below valid.
  if (inputs.size() != 2 || outputs.size() != 1 || outputs[0].channels != 2) return fail("thiet bi");

  {
    // The block gives the settings lock back before apply() is called. Only the first pair is put
    // on bus A.
    auto settings = step.app.shared->settings.lock();
    settings->audio_inputs = {{.id = "asio1", .device_id = inputs[0].id, .name = "ASIO 1-2", .bus_a = true},
                              {.id = "asio2", .device_id = inputs[1].id, .name = "ASIO 3-4"}};
    settings->audio_bus_a = outputs[0].id;
  }
  step.app.audio->apply();
  // Both pairs must be above the limit in the same poll.
  const auto both = [&] { return input_level(step, "asio1") > 0.15f && input_level(step, "asio2") > 0.15f; };
  const bool heard = wait_until(both, 10s);
  step.check(heard, "muc input: 1-2 = {:.2f}, 3-4 = {:.2f}; driver: {}", input_level(step, "asio1"), input_level(step, "asio2"),
             get_asio_status().value_or("None"));

  // Starts the measurement afresh, so sound from before this point doesn't count. The lambda
  // leaves its last reading in master, which the message then prints. A peak of -16 dBFS is about
  // 0.16 of full scale, close to the 0.15 asked of the inputs.
  step.app.audio->reset_loudness();
  LoudnessReadout master;
  const auto loud = [&] {
    master = step.app.audio->read_loudness(AudioCaptureMode::App);
    return master.peak > -16 && master.momentary > -30;
  };
  const bool reaches_master = wait_until(loud, 10s);
  step.check(reaches_master, "tieng vao Master (ghi hinh / stream): dinh {:.1f} dBFS, M {:.1f} LUFS", master.peak, master.momentary);
  // Listens through a capture device whose id is the output's device id, as split_device_id gives
  // it, with "_ear" added.
  const auto [left, right] = heard_at(split_device_id(outputs[0].id).id + "_ear");
  step.check(left > 0.1f && right > 0.1f, "bus A ra ASIO 1-2: muc dinh tai driver ({:.2f}, {:.2f})", left, right);

  in_console("openAudioInput(null);0");
  const bool listed = wait_for_console(fmt::format("[...aiDevice.options].some((one)=>one.value==='{}')", inputs[1].id), 5s);
  // Setting a select's value from a script fires no change event, so the event is sent by hand;
  // otherwise the dialog wouldn't react to the choice.
  in_console(fmt::format("aiDevice.value='{}';aiDevice.dispatchEvent(new Event('change'));0", inputs[1].id));
  // offsetParent is null while an element is hidden, so the text counts only once it can be seen.
  const bool told = wait_for_console("aiAsio.offsetParent&&aiAsioStatus.textContent.includes('Hz')", 5s);
  // The photograph is taken only when both conditions before it hold.
  step.check(listed && told && photograph_console(step, "dialog.jpg"), "hop thoai audio input (ASIO): {} {}", listed, told);
  in_console("dlgAudioIn.close();0");

  {
    auto settings = step.app.shared->settings.lock();
    settings->audio_inputs.clear();
    settings->audio_bus_a.clear();
  }
  // With no input and no bus using the card, the driver should let go, seen as an empty ASIO
  // status within 10 s.
  step.app.audio->apply();
  const bool ended = wait_until([] { return !get_asio_status(); }, 10s);
  step.check(ended, "bo input: driver con chay {}", get_asio_status().value_or("None"));
  return {};
}

}  // namespace

Scenarios sound_cards_scenarios() {
  static constexpr Scenario all[] = {{"asio", "ASIO", asio}};
  return all;
}

}  // namespace zuno::scenario
