/*
 * Works out what the settings mean for one input: its levels, delay, routes and whether it is
 * silent. Nothing is kept between calls, so the result depends only on the arguments.
 */
#include "audio/input_rules.h"

#include <algorithm>

#include "base/strings.h"

namespace zuno {

namespace {

float part_of(uint8_t percent) { return static_cast<float>(std::min<uint8_t>(percent, 100)) / 100; }

}  // namespace

// With headphones, solo is for listening only; without them it silences the others.
bool is_held_off(const AppSettings& settings, const AudioInputCfg& input, const std::vector<Uuid>& on_program) {
  // Solo counts here only while no headphones are set; then one soloed input holds off each input
  // without solo.
  const bool soloed_only =
      trimmed(settings.audio_phones).empty() && std::ranges::any_of(settings.audio_inputs, &AudioInputCfg::solo);
  if (soloed_only && !input.solo) return true;
  return input.follow && std::ranges::find(on_program, *input.follow) == on_program.end();
}

InputMix input_mix(const AppSettings& settings, const AudioInputCfg& input, const std::vector<Uuid>& on_program) {
  InputMix mix;
  mix.id = input.id;
  mix.volume = part_of(input.volume);
  mix.master = part_of(settings.audio_master);
  // The settings may hold more; the mix gets 2 s at most.
  mix.delay_ms = std::min(input.delay_ms, 2'000u);
  mix.muted = input.muted || settings.audio_master_mute || is_held_off(settings, input, on_program);
  mix.monitor = input.monitor;
  mix.solo = input.solo && !trimmed(settings.audio_phones).empty();
  mix.to_master = input.to_master;
  mix.buses = {input.bus_a, input.bus_b};
  for (size_t bus = 2; bus < master_bus; ++bus) {
    // The first two buses have flags of their own; from there on a letter stands for each, so bus
    // 2 is looked up as 'C'.
    mix.buses[bus] = input.buses_more.find(static_cast<char>('A' + bus)) != std::string::npos;
  }
  return mix;
}

}  // namespace zuno
