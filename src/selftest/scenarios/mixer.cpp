// The mixer: microphones, buses, ducking, loudness and the Master's effects.

#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <numbers>
#include <thread>

#include "audio/audio_mixer.h"
#include "base/thread.h"
#include "engine/video_reports.h"
#include "model/atomic_file.h"
#include "output/channels.h"
#include "platform/web_window.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/recorded_inputs.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

using namespace std::chrono_literals;

namespace {

// Skip reason shared by advanced_sound and buses. Both carry on afterwards with the steps that
// need no microphone.
constexpr std::string_view no_microphone = "may khong co thiet bi thu am";

// Makes interleaved 16-bit stereo at 48 kHz with the same sine in both channels. The amplitude is
// in sample units and must stay within 32,767 for the cast to hold. Passing the number of frames
// already made as from lets the next block continue the wave without a jump in phase.
std::vector<int16_t> tone(size_t frames, double hertz, double amplitude, size_t from = 0) {
  std::vector<int16_t> samples(frames * 2);
  for (size_t i = 0; i < frames; ++i) {
    const double value = amplitude * std::sin(2 * std::numbers::pi * hertz * double(from + i) / 48'000);
    samples[2 * i] = samples[2 * i + 1] = static_cast<int16_t>(value);
  }
  return samples;
}

// Takes the last entry of the inputs array as the newest, and gives an empty Json when the array
// is absent or has no entries.
Json newest_input(const Json& state) {
  const Json::Array* inputs = state["inputs"].as_array();
  return inputs && !inputs->empty() ? inputs->back() : Json();
}

// Asks the mixer afresh on each call, which is what lets the polling lambdas below see heldOff
// change.
Result<Json> read_newest_input(Step& step) { return newest_input(TRY(command(step, "mixer_get"))); }

// A new input on the first microphone.
Result<Json> add_microphone(Step& step, std::string_view name) {
  // Needs at least one recording device, so callers test sound_inputs() first.
  const Json state = TRY(command(step, "audio_input_add", {{"deviceId", sound_inputs().at(0).id}, {"name", name}}));
  return newest_input(state);
}

// The script runs after the mixer state has arrived and been drawn, inside an async function.
// Callers that open a dialog therefore wait for it before they take a picture.
void show_mixer_with(std::string_view script) {
  in_console(fmt::format("(async()=>{{mixState=await invoke('mixer_get');renderMixer();{}}})()", script));
}

bool is(const Json& value, bool expected) { return value == Json(expected); }

}  // namespace

// Sends ducking settings through the command, then compares both the reply and the stored settings
// with what was asked, and finally sends default settings again.
static Result<> ducking(Step& step) {
  const auto put_back = [&] { return command(step, "mixer_duck", {{"duck", record_to_json(DuckSettings())}}); };
  // The amount of -99 lies beyond the limit on purpose: the check below expects it to be stored as
  // -60.
  DuckSettings wanted{.enabled = true, .triggers = {"mic-test"}, .amount_db = -99, .threshold_db = -30, .release_ms = 900};
  wanted.duck_inputs = false;
  const Json state = TRY(command(step, "mixer_duck", {{"duck", record_to_json(wanted)}}));
  // Copies the settings, since the lock is held just for this statement.
  const DuckSettings stored = step.app.shared->settings.lock()->audio_duck;
  step.note("tra ve: duck {} / ducking {}", state["duck"].dump(), state["ducking"].dump());
  step.check(is(state["duck"]["enabled"], true) && stored.amount_db == -60 && is(state["ducking"], false),
             "da luu: amount {} (gioi han -60), triggers {}", stored.amount_db, shown(stored.triggers));
  show_mixer_with("openDuck();");
  wait_for_console("dlgDuck.open");
  step.note("hop thoai: {}", photograph_console(step, "duck.jpg"));
  in_console("dlgDuck.close('cancel')");
  TRY(put_back());
  return {};
}

// Feeds the meter a tone from a second thread and reads it in stages: steady at -20, raised to
// -11, after a reset, and after the tone has stopped. The stages build on each other, because the
// integrated value remembers what came before.
static Result<> loudness(Step& step) {
  AudioMixer& mixer = *step.app.audio;
  // Both values are shared with the feeding thread, hence atomic. The level is the tone's peak in
  // dB below full scale.
  std::atomic<float> level{-20};
  std::atomic<bool> stop{false};
  std::thread feeding = TRY(start_thread("zuno-test-tone", [&] {
    const auto start = std::chrono::steady_clock::now();
    for (size_t made = 0; !stop; std::this_thread::sleep_for(20ms)) {
      const auto passed = std::chrono::duration_cast<std::chrono::microseconds>(std::chrono::steady_clock::now() - start);
      // Frames owed since the start, less those already made: 20,000 microseconds * 48 / 1,000 =
      // 960 frames. Counting from the clock rather than from the sleeps keeps late wake-ups from
      // slowing the tone.
      const size_t due = static_cast<size_t>(passed.count() * 48 / 1'000) - made;
      // Less than 10 ms of sound is left to add up. As made does not change, those frames come
      // with a later block.
      if (due < 480) continue;
      // At level -20 the amplitude is 32,767 * 0.1, about 3,277. A 1 kHz sine at that peak in both
      // channels reads about -20 LUFS by the usual loudness standard, so level and expected
      // reading can be compared directly.
      mixer.measure_instead(tone(due, 1'000, 32'767 * std::pow(10, level / 20), made));
      made += due;
    }
  }));
  // Has to run before the function returns: the thread refers to local variables, and destroying a
  // std::thread that has not been joined ends the program.
  const auto silence = [&] {
    stop = true;
    if (feeding.joinable()) feeding.join();
  };
  const auto read = [&] { return mixer.read_loudness(AudioCaptureMode::Off); };
  const auto near = [](float value, float expected, float within) { return std::abs(value - expected) < within; };
  // Reads the loudness cell as its number, a bar and its data-z value, such as "-20.0|low". The
  // rest argument is a piece of script that appends more to the text, and a missing cell gives
  // "none".
  const auto cell = [](std::string_view rest = "") {
    return in_console(fmt::format("(()=>{{const l=document.querySelector('.mix-lufs');"
                                  "return l?(l.querySelector('b').textContent+'|'+l.dataset.z{}):'none'}})()", rest))
        .text_or("");
  };

  // Starts the measurement afresh. The 5 s that follow outlast the 3 s window that short-term
  // loudness has by the usual standard.
  mixer.reset_loudness();
  std::this_thread::sleep_for(5s);
  LoudnessReadout now = read();
  step.check(near(now.momentary, -20, 0.3f) && near(now.short_term, -20, 0.3f) && near(now.integrated, -20, 0.3f) && now.active,
             "sin -20 dBFS sau 5 s: M {:.1f} S {:.1f} I {:.1f} LRA {:.1f} dinh {:.1f} dBFS, dang do {}", now.momentary,
             now.short_term, now.integrated, now.range, now.peak, now.active);
  std::this_thread::sleep_for(2s);
  const std::string first = cell("+'|'+l.classList.contains('off')");
  // Accepts a tenth either way in the displayed number. The last field is false when the cell does
  // not carry the class "off".
  step.check(first == "-20.0|low|false" || first == "-19.9|low|false" || first == "-20.1|low|false",
             "o LUFS tren dai Master: {}", first);
  step.note("anh man hinh: {}", photograph_console(step, "mixer.jpg"));

  // Four seconds replace the whole short-term window, while the integrated value still holds the
  // earlier part. Roughly 7 s at -20 and 4 s at -11 average by energy to about -14.5, which is why
  // the check asks for a value strictly between the two.
  level = -11;
  std::this_thread::sleep_for(4s);
  now = read();
  const std::string second = cell();
  step.check(near(now.short_term, -11, 0.5f) && now.integrated > -20 && now.integrated < -11 && second.ends_with("|hot"),
             "-11 dBFS: S {:.1f} I {:.1f} (Integrated gom ca doan truoc), o: {}", now.short_term, now.integrated, second);
  in_console("document.querySelector('.mix-lufs')?.click()");
  std::this_thread::sleep_for(2s);
  now = read();
  // Below -90 stands for no integrated value yet. Otherwise it must be near -11, which it could
  // not be if the -20 part still counted.
  step.check(now.integrated < -90 || near(now.integrated, -11, 0.5f), "sau Reset (bam o LUFS): I {:.1f}", now.integrated);

  silence();
  std::this_thread::sleep_for(5s);
  // This first App reading is just reported. The check rests on the second one, 4 s later, and
  // passes if the level has dropped or measuring has stopped.
  const LoudnessReadout after = mixer.read_loudness(AudioCaptureMode::App);
  std::this_thread::sleep_for(4s);
  now = mixer.read_loudness(AudioCaptureMode::App);
  step.check(now.short_term < -50 || !now.active, "het khoi Master: do rieng (tieng app) dang do {} S {:.1f} -> {} S {:.1f}",
             after.active, after.short_term, now.active, now.short_term);
  return {};
}

namespace {

// Adds a microphone that follows the picture and checks that it is held off until the picture is
// on Program. It leaves the picture there and the microphone as the newest input, which
// advanced_sound relies on when it later checks the closing.
Result<> follow_a_picture(Step& step, const CuePtr& picture) {
  const Json added = TRY(add_microphone(step, "Mic test"));
  AudioFx fx{.gain_db = 3, .eq_low = -6, .eq_high = 4, .gate = true, .gate_db = -50, .comp = true, .comp_db = -24, .comp_ratio = 3};
  const Json state = TRY(command(step, "audio_input_fx", {{"id", added["id"]}, {"fx", record_to_json(fx)},
                                                          {"follow", picture->id.text()}, {"save", true}}));
  const Json input = newest_input(state);
  step.check(input["fx"]["eqLow"].number_or(0) == -6 && is(input["heldOff"], true),
             "fx luu: eqLow {} comp {} follow {} | heldOff (anh chua len Program) {}", input["fx"]["eqLow"].dump(),
             input["fx"]["comp"].dump(), input["follow"].dump(), input["heldOff"].dump());
  // Must come after the heldOff check above, which needs the picture to be off Program.
  TRY(show_on_program(step, picture));
  // A failed read becomes an empty Json, so the wait goes on instead of ending the scenario.
  const auto open = [&] { return is(read_newest_input(step).value_or(Json())["heldOff"], false); };
  const bool opened = wait_until(open, 1800ms);
  const Json now = TRY(read_newest_input(step));
  step.check(opened, "anh len Program: heldOff {} present {} peak {}", now["heldOff"].dump(), now["present"].dump(),
             now["peak"].dump());
  return {};
}

// Builds a whole WAVE file in memory: a 44-byte header and then zero samples. The byte count
// should be a multiple of 4, the size of one stereo frame.
std::string silent_wave(uint32_t bytes) {
  std::string file = "RIFF";
  // Appends the lowest size bytes of the value, least significant first, as RIFF requires: 48,000
  // in 4 bytes becomes 80 BB 00 00 in hex.
  const auto number = [&](uint32_t value, int size) {
    for (int i = 0; i < size; ++i) file += static_cast<char>(value >> (8 * i));
  };
  // The RIFF size leaves out the 8 bytes up to and including itself, so 36 header bytes remain to
  // be counted with the data.
  number(bytes + 36, 4);
  file += "WAVEfmt ";
  // The format chunk has 16 bytes: PCM, 2 channels, 48,000 frames a second, 192,000 bytes a
  // second, 4 bytes a frame and 16 bits a sample.
  number(16, 4);
  number(1, 2);
  number(2, 2);
  number(48'000, 4);
  number(192'000, 4);
  number(4, 2);
  number(16, 2);
  file += "data";
  number(bytes, 4);
  return file + std::string(bytes, '\0');
}

}  // namespace

static Result<> advanced_sound(Step& step) {
  // 576,000 bytes at 192,000 a second make 3 s, the duration that the playing check below looks
  // for.
  const std::string wave = silent_wave(576'000);
  step.keep("silence.wav", std::span(reinterpret_cast<const uint8_t*>(wave.data()), wave.size()));
  const auto cues = TRY(add_inputs(step, {(step.evidence / "silence.wav").string(), "heavy_photo.jpg"}));
  const CuePtr sound = cues[0], picture = cues[1];
  // A file with sound alone is expected to be handled as a Video source.
  step.check(sound->kind == SourceKind::Video, "tep am thanh: kind {}, {} {}", shown(sound->kind), shown(sound->health),
             fmt::join(sound->issues, " / "));
  // Counted once, so that the opening and the closing check of the microphone are either both run
  // or both left out.
  const size_t microphones = sound_inputs().size();
  step.note("thiet bi thu am: {}", microphones);
  if (microphones > 0) {
    TRY(follow_a_picture(step, picture));
  } else {
    step.skip(no_microphone);
  }

  // Serves two checks: the sound has to play, and it takes the picture off Program, which should
  // hold the microphone off again.
  TRY(show_on_program(step, sound));
  const auto plays = [&] {
    const auto time = program_video(step);
    // A position beyond 0.3 s shows that playback moves, not just that the file has loaded.
    return time && std::abs(time->duration - 3) < 0.3 && time->position > 0.3;
  };
  const bool played = wait_until(plays, 10s);
  const auto time = program_video(step);
  step.check(played, "phat tep am thanh: {}",
             shown(time ? std::optional(std::tuple(time->position, time->duration, time->playing)) : std::nullopt));
  if (microphones > 0) {
    const auto closed = [&] { return is(read_newest_input(step).value_or(Json())["heldOff"], true); };
    step.check(wait_until(closed, 1800ms), "anh roi Program: heldOff {}", TRY(read_newest_input(step))["heldOff"].dump());
  }
  // Opens the first input in the list, if there is one. With no inputs the mixer is just drawn.
  show_mixer_with("const a=(mixState.inputs||[])[0];if(a)openAudioInput(a);");
  std::this_thread::sleep_for(1s);
  step.note("hop thoai: {}", photograph_console(step, "dialog.jpg"));
  in_console("document.getElementById('dlgAudioIn').close('cancel')");
  step.note("ban tron: {}", photograph_console(step, "mixer.jpg"));
  return {};
}

// The Master's effects and fader, and a video's effects on the page that plays it.
static Result<> finished_sound(Step& step) {
  // Sends a complete set of effects in which everything but the gain has its default value, so
  // each call replaces the Master's earlier effects.
  const auto set_gain = [&](float db) {
    return command(step, "mixer_master_fx", {{"fx", record_to_json(AudioFx{.gain_db = db})}, {"phones", ""}, {"save", false}});
  };
  TRY(set_gain(-12));
  std::vector<int16_t> block = tone(9'600, 440, 16'000);
  // Runs the block through a separate MasterOutput with the effects read from the shared settings,
  // so the gain must have been set first.
  MasterOutput().process(block, {.effects = effect_settings(step.app.shared->settings.lock()->audio_master_fx)});
  const int peak = std::ranges::max(block);
  // The level relative to the input's amplitude: -12 dB should leave a peak near 16,000 * 0.251 =
  // 4,019.
  const double db = 20 * std::log10(peak / 16'000.0);
  step.check(std::abs(db + 12) < 0.5, "Master gain -12 dB tren PCM: dinh {} ({:.1f} dB)", peak, db);
  TRY(set_gain(0));

  // Runs SetVolume and reads the Master level back from the settings. A refused value comes back
  // as an error, which the "abc" call below reports.
  const auto master_after = [&](std::string_view input, std::string_view value) -> Result<int> {
    TRY(step.app.functions.run("SetVolume", input, value));
    return step.app.shared->settings.lock()->audio_master;
  };
  // The first call names the Master and the second leaves the input empty; both are expected to
  // change the Master. The order also leaves it at 100.
  const int low = TRY(master_after("master", "40")), full = TRY(master_after("", "100"));
  step.check(low == 40 && full == 100, "SetVolume Master 40 -> {}, 100 -> {}; gia tri sai bi tu choi: {}", low, full,
             !master_after("master", "abc"));
  step.note("thiet bi phat (chon tai nghe): {}", sound_outputs().size());

  const CuePtr film = TRY(edit_input(step, TRY(add_inputs(step, {"video/v1080p30_h264.mp4"}))[0], [](Cue& cue) {
    cue.muted = true;
    cue.audio_fx = AudioFx{.eq_low = 6, .eq_high = -4, .gate = true, .gate_db = -50, .comp = true, .comp_db = -20,
                           .pan = 0.3f, .channels = "mono"};
  }));
  step.check(film->audio_fx && film->audio_fx->eq_low == 6 && film->audio_fx->comp, "da luu hieu ung cua video");
  TRY(show_on_program(step, film));
  const ChannelSnapshot now = TRY(read_channel(step));
  // Points into now, which must outlive it. It is null when Program is empty or shows something
  // other than a video.
  const auto* view = now.program ? std::get_if<RenderVideo>(&now.program->render) : nullptr;
  const bool in_view = view && view->fx;
  // Describes the page's audio chain and player in one line of text. The typeof test keeps the
  // script from throwing on a page that has no actx.
  constexpr std::string_view chain =
      "(()=>{const v=document.querySelector('video'),f=v&&v._fx;"
      "return 'ctx='+(typeof actx==='object'&&actx?actx.state:'none')+' chain='+!!f+"
      "(f?' low='+!!f.settings.filters[0]+' comp='+f.settings.compressor.slope+' gate='+(f.settings.gate>0)+"
      "' sides='+f.settings.matrix.map(x=>x.toFixed(2)):'')+"
      "(v?' t='+v.currentTime.toFixed(1)+' paused='+v.paused:'')})()";
  std::string seen;
  const bool plays_so = wait_until(
      [&] {
        seen = evaluate_script(window_label("program", *get_channel(step.app, 0)), chain, 5s).value_or(Json()).text_or("");
        // Every fragment must appear in the same reading. The sides come from mono with pan 0.3:
        // each input channel counts half, and the left output is scaled by 1 - 0.3, giving 0.35,
        // 0.35 for the left and 0.50, 0.50 for the right. A failed script gives empty text and is
        // tried again.
        return std::ranges::all_of(
            std::array{"chain=true", "ctx=running", "paused=false", "low=true", "gate=true", "sides=0.35,0.35,0.50,0.50"},
            [&](const char* word) { return seen.find(word) != std::string::npos; });
      },
      15s);
  step.check(in_view && plays_so, "video co fx trong render: {}; trinh phat: {}", in_view, seen);
  show_mixer_with("openMasterFx();");
  wait_for_console("dlgFx.open");
  step.note("hop thoai Master: {}", photograph_console(step, "master.jpg"));
  in_console("dlgFx.close('cancel')");
  return {};
}

// Where the inputs go, and what the outputs are.
static Result<> buses(Step& step) {
  step.note("thiet bi thu: {}, thiet bi phat: {}", sound_inputs().size(), sound_outputs().size());
  if (sound_inputs().empty()) {
    step.skip(no_microphone);
  } else {
    const Json before = TRY(add_microphone(step, "Mic"));
    // Adds the id of the new microphone, so that each change below goes to the same input.
    const auto set = [&](Json::Object values) {
      values["id"] = before["id"];
      return command(step, "audio_input_set", std::move(values));
    };
    const Json after = newest_input(TRY(set({{"toMaster", false}, {"busA", true}})));
    step.check(is(before["toMaster"], true) && is(before["busA"], false) && is(after["toMaster"], false) &&
                   is(after["busA"], true) && is(after["busB"], false),
               "mac dinh: M {} A {} B {}; sau khi doi: M {} A {} B {}", before["toMaster"].dump(), before["busA"].dump(),
               before["busB"].dump(), after["toMaster"].dump(), after["busA"].dump(), after["busB"].dump());
    // Each call toggles one bus: C on, E on, C off. That leaves "E" as the text of further buses.
    for (const char* bus : {"C", "E", "C"}) TRY(set({{"bus", bus}}));
    const Json more = TRY(read_newest_input(step))["busesMore"];
    step.check(more.text_or("") == "E", "bus C - G sau khi bat C, E, tat C: {}", more.dump());
    const Json state =
        TRY(command(step, "mixer_buses", {{"busA", ""}, {"busB", ""}, {"masterPhones", ""}, {"masterDelayMs", 120}}));
    const uint64_t* delay = state["masterDelayMs"].as_unsigned();
    // The delay pointer is tested before use, as it is null for a value that is not an unsigned
    // number. The "?" fallback keeps a missing field from passing as an empty one.
    step.check(delay && *delay == 120 && state["busADevice"].text_or("?").empty() && state["masterPhones"].text_or("?").empty(),
               "tre Master: {}", state["masterDelayMs"].dump());
  }
  // Runs with or without a microphone, unlike the steps above.
  TRY(record_inputs_alone_and_tied(step));
  show_mixer_with("");
  step.note("ban tron: {}", photograph_console(step, "mixer.jpg"));
  in_console("openMasterFx()");
  wait_for_console("dlgFx.open");
  step.note("hop thoai Master: {}", photograph_console(step, "master.jpg"));
  in_console("dlgFx.close('cancel')");
  return {};
}

Scenarios mixer_scenarios() {
  // The scenario functions are local to this file and are reached through these rows, so a new one
  // needs a row here. Static storage keeps the rows alive after the return.
  static constexpr Scenario all[] = {
      {"duck", "Auto ducking", ducking},
      {"lufs", "Dong ho LUFS Master", loudness},
      {"audio", "Am thanh nang cao", advanced_sound},
      {"audio2", "Hoan thien audio", finished_sound},
      {"bus", "Bus am thanh + ISO doc lap", buses},
  };
  return all;
}

}  // namespace zuno::scenario
