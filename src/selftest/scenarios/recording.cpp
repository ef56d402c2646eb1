// Recordings, and the files they leave.

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <thread>

#include "cast/capture_sources.h"
#include "cast/cast_engine.h"
#include "cast/recording_control.h"
#include "containers/probe_mp4.h"
#include "engine/video_reports.h"
#include "media/video_copies.h"
#include "media/video_reader.h"
#include "model/atomic_file.h"
#include "output/channels.h"
#include "output/output_capture.h"
#include "platform/picture_reading.h"
#include "platform/picture_scaling.h"
#include "platform/process.h"
#include "platform/screen_capture.h"
#include "platform/sound.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

using Recorders = std::vector<RecorderCfg>;

// Two recorders of Program into the evidence folder; `change` says what differs.
void set_recorders(Step& step, const std::string& sound, const std::function<void(Recorders&)>& change) {
  // Always two, so that the callbacks can index 0 and 1; one that wants a single recorder disables
  // the second.
  Recorders recorders(2);
  for (RecorderCfg& recorder : recorders) {
    recorder.source = "pgm:0";
    recorder.folder = step.evidence.string();
  }
  // Runs after the defaults, so it may override source and folder, and before the settings are
  // locked, so the callback never runs under that lock.
  change(recorders);
  auto settings = step.app.shared->settings.lock();
  settings->cast.audio = sound;
  settings->cast.fps = 30;
  // Replaces the whole list, so no recorder of an earlier scenario stays on.
  settings->cast.recorders = std::move(recorders);
}

void set_size(RecorderCfg& recorder, uint32_t width, uint32_t height, uint32_t kbps) {
  recorder.quality.width = width;
  recorder.quality.height = height;
  recorder.quality.video_kbps = kbps;
}

Result<> start_recording(Step& step) {
  TRY(run_cast_record(step.app, true));
  return {};
}
Result<> stop_recording(Step& step) {
  TRY(run_cast_record(step.app, false));
  return {};
}

// Returns the first match in directory order, which is unspecified, so the prefix and ending have
// to single out one file. A folder that cannot be read yields no entries and ends in the same
// failure as a missing file.
Result<fs::path> recorded_file(Step& step, std::string_view prefix, std::string_view ending = "") {
  std::error_code problem;
  for (const auto& entry : fs::directory_iterator(step.evidence, problem)) {
    const std::string name = entry.path().filename().string();
    if (name.starts_with(prefix) && name.ends_with(ending)) return entry.path();
  }
  return fail(fmt::format("no {}{}", prefix, ending));
}

// A missing or unreadable file counts as 0 bytes, which lets the minimum sizes in the checks fail
// instead of throwing.
uint64_t size_of(const fs::path& file) {
  std::error_code ignored;
  const auto size = fs::file_size(file, ignored);
  return ignored ? 0 : size;
}

// Plays a recording on Program, after something green.
Result<Picture> play_back(Step& step, const fs::path& file, std::string_view picture, const Expectation& expected) {
  // The scenarios that play back here expect red, blue, or red beside green. Seeing Program wholly
  // green first shows that the earlier content has gone, so a later match must come from the
  // recording.
  TRY(show_on_program(step, TRY(add_colour(step, "#16a34a", "La"))));
  TRY(see_program(step, "between.jpg", [](const Picture& seen) { return is_green(seen.average({})); }));
  TRY(show_on_program(step, TRY(add_inputs(step, {file.string()}))[0]));
  return see_program(step, picture, expected);
}

// How light the first and the last picture of a recording are, and how red (above 128) the left and the right half of
// the last one.
struct Tint {
  // first and light are brightness values at one point in the left half; left and right are the
  // red-difference values of NV12, where 128 means no colour, more leans to red and less to green.
  int first = 0, light = 0, left = 0, right = 0;
};
// Decodes the file from start to end without using Program. Every frame is copied over the last in
// nv12, so after the loop the buffer holds the final picture, while the brightness of the first
// was set aside.
Result<Tint> tint_of(const fs::path& file) {
  VideoReader reader = TRY(VideoReader::open(file, {}));
  const auto width = static_cast<size_t>(reader.size().w), height = static_cast<size_t>(reader.size().h);
  // The brightness sample at half the height and a quarter of the width. For 1280x720 that is row
  // 360, column 320: 360 * 1280 + 320 = 461,120. The sum takes rows to be exactly width bytes
  // long.
  const size_t side = height / 2 * width + width / 4;
  std::vector<uint8_t> nv12;
  std::optional<int> first;
  while (const auto item = TRY(reader.next())) {
    // The reader hands out sound and pictures in one sequence; sound items carry nothing to
    // measure here.
    if (item->sound) continue;
    copy_nv12(*item->frame, nv12);
    if (!first) first = nv12[side];
  }
  // A file that opens but holds no picture is an error, not a black picture.
  if (!first) return fail("frame");
  // The colour plane follows width * height bytes of brightness and has half as many rows, so its
  // row height / 4 is the middle of the picture.
  const uint8_t* middle = &nv12[width * height + height / 4 * width];  // blue and red by turns
  // Each colour pair covers two columns, and its second byte is the red one. For a width of 1280
  // the left sample is pair 160, byte 321, above column 320; the right one is pair 480, byte 961,
  // above column 960.
  return Tint{*first, nv12[side], middle[width / 8 * 2 + 1], middle[width * 3 / 8 * 2 + 1]};
}

// A recording of Program in full size, made since `machine` was.
Result<> check_film(Step& step, const MachineTime& machine, const fs::path& file) {
  const VideoFacts facts = TRY(open_nv12_source_reader(file));
  // The lower bound of 0.1 s keeps a film of no length from dividing by zero.
  const double rate = static_cast<double>(facts.frames) / std::max(facts.seconds, 0.1);
  const std::string seen = fmt::format("{}: {:.1f} MB, {}x{} {:.2f} s, {} khung ({:.1f} khung/s), co tieng {}",
                                       file.filename().string(), double(size_of(file)) / 1e6, facts.width, facts.height,
                                       facts.seconds, facts.frames, rate, facts.has_audio);
  // Size, sound and length are facts the load of the machine does not excuse, so a miss there
  // fails outright. Only the frame rate goes to check_speed. The callers record for 8 s, so more
  // than 6 s leaves room for a slow start and end.
  if (facts.width == 1920 && facts.height == 1080 && facts.has_audio && facts.seconds > 6)
    step.check_speed(machine, rate > 28, "{}", seen);
  else
    step.check(false, "{}", seen);
  return {};
}

Result<> show_playing(Step& step, const CuePtr& film) {
  TRY(show_on_program(step, film));
  // Waits for a position above 0, because playing alone may be reported before the film has moved.
  // A timeout is not an error here; the checks of the calling scenario will show it.
  wait_until(
      [&] {
        const auto time = program_video(step);
        return time && time->playing && time->position > 0;
      },
      20s);
  return {};
}

Result<> play_sample(Step& step) {
  place_output(step);
  // The film loops so that it cannot run out during a recording, and is muted because these
  // scenarios need only the presence of a sound track, not its content.
  const CuePtr film = TRY(edit_input(step, TRY(add_inputs(step, {"video/v1080p30_h264.mp4"}))[0],
                                     [](Cue& cue) { cue.loop_video = cue.muted = true; }));
  return show_playing(step, film);
}

}  // namespace

// Records the same film as MKV and MP4 at once. The MKV is examined in full by check_film, the MP4
// only for its length, and the two together must have used a single encoder.
static Result<> mkv(Step& step) {
  TRY(play_sample(step));
  set_recorders(step, "app", [](Recorders& recorders) {
    recorders[0].format = "mkv";
    recorders[0].name_pattern = "MKV_{time}";
    recorders[0].quality.fps = 30;  // what the other one has without saying so: one encoder serves both
    recorders[1].name_pattern = "MP4_{time}";
  });
  const MachineTime machine;
  TRY(start_recording(step));
  std::this_thread::sleep_for(8s);
  // Asked while the recording is still running, since the list describes the encoders at work at
  // that moment.
  const auto encoders = step.app.cast->status().engine.encoders;
  TRY(stop_recording(step));

  step.check(encoders.size() == 1, "bo ma hoa: {}", fmt::join(encoders, " | "));
  const fs::path file = TRY(recorded_file(step, "MKV_", ".mkv"));
  TRY(check_film(step, machine, file));
  const auto second = probe_mp4(TRY(recorded_file(step, "MP4_", ".mp4")));
  std::optional<std::tuple<uint32_t, uint32_t, double>> summary;
  // Rounded to a tenth for the message, so 7.968 is shown as 8; the check below uses the exact
  // value.
  if (second) summary = {second->width, second->height, std::round(second->duration_secs * 10) / 10};
  step.check(second && second->duration_secs > 6, "ban ghi MP4 song song: {}", shown(summary));
  return {};
}

// Records HEVC into MP4 and into a transport stream, reads the codec out of each container by its
// own means, then plays the MP4 in the program itself.
static Result<> hevc(Step& step) {
  TRY(play_sample(step));
  set_recorders(step, "off", [](Recorders& recorders) {
    for (RecorderCfg& recorder : recorders) {
      set_size(recorder, 1280, 720, 4000);
      recorder.quality.codec = "hevc";
      // Comparing addresses tells the first recorder from the second. The format is set before the
      // name, because the name is built from it: HEVC_mp4 and HEVC_ts, the prefixes searched for
      // below.
      recorder.format = &recorder == &recorders[0] ? "mp4" : "ts";
      recorder.name_pattern = "HEVC_" + recorder.format;
    }
  });
  TRY(start_recording(step));
  std::this_thread::sleep_for(6s);
  const std::string encoders = fmt::format("{}", fmt::join(step.app.cast->status().engine.encoders, " | "));
  TRY(stop_recording(step));
  step.check(encoders.find("HEVC") != std::string::npos, "bo ma hoa: {}", encoders);

  const fs::path mp4 = TRY(recorded_file(step, "HEVC_mp4")), ts = TRY(recorded_file(step, "HEVC_ts"));
  const auto video = probe_mp4(mp4);
  std::optional<std::tuple<std::optional<std::string>, uint32_t, uint32_t, double>> summary;
  if (video) summary = {video->codec, video->width, video->height, video->duration_secs};
  step.check(video && video->codec == "hvc1" && video->width == 1280 && video->duration_secs > 4, "MP4: {} byte, {}",
             size_of(mp4), shown(summary));

  // The program map names stream 0x100 as HEVC.
  const std::string bytes = TRY(read_file(ts));
  // Plain char may be signed, and then a byte such as 0xE1 would be negative and never reach 0xE0
  // in the comparison.
  const auto byte = [&](size_t at) { return static_cast<uint8_t>(bytes[at]); };
  bool found = false;
  // Transport packets are 188 bytes long, and the walk relies on the file starting at a packet
  // boundary. An incomplete packet at the end is left out.
  for (size_t packet = 0; packet + 188 <= bytes.size() && !found; packet += 188) {
    // The bound keeps all three bytes inside one packet, so a chance match across two packets
    // cannot count.
    for (size_t at = packet; at + 2 < packet + 188 && !found; ++at) {
      // Stream type 0x24 is HEVC. Then come three reserved bits, all set, and a 13-bit stream
      // number: for the bytes 24 E1 00, E1 & 1F is 1, and 1 * 256 + 0 = 0x100.
      found = byte(at) == 0x24 && byte(at + 1) >= 0xE0 && (byte(at + 1) & 0x1F) * 256 + byte(at + 2) == 0x100;
    }
  }
  step.check(found && bytes.size() > 100000, "TS: {} byte, PMT HEVC (0x24): {}", bytes.size(), found);

  // The pages play a copy of it, once that is made.
  const CuePtr recording = TRY(add_inputs(step, {mp4.string()}))[0];
  // While the answer is the recording's own path there is no copy yet. Waiting before the cue goes
  // on air keeps the making of the copy out of the playback wait.
  const bool has_copy = wait_until([&] { return resolve_playable_video(mp4.string()) != mp4; }, 60s);
  TRY(show_on_program(step, recording));
  std::optional<VideoTime> time;
  const auto plays = [&] {
    // Kept outside the lambda so that the message can show the last position even when the wait
    // ran out.
    time = program_video(step);
    return time && time->position > 0.5 && time->duration < 15;  // the film before it is longer
  };
  const bool played = wait_until(plays, 30s);
  TRY(see_program(step, "playback.jpg"));
  step.check(has_copy && played, "phat lai trong Zuno: {}",
             shown(time ? std::optional(std::tuple(time->position, time->duration, time->playing)) : std::nullopt));
  return {};
}

// Records one still photo at two sizes at once and checks that each file has its own size, not
// that of the other.
static Result<> two_qualities(Step& step) {
  TRY(show_on_program(step, TRY(add_inputs(step, {"heavy_photo.jpg"}))[0]));
  // A busy machine needs seconds to unpack it, and so long the audience sees black.
  TRY(see_program(step, "start.jpg", [](const Picture& seen) { return brightness(seen.average({})) > 150; }));
  set_recorders(step, "off", [](Recorders& recorders) {
    // Both sizes differ from each other in width, height and bit rate, while the frame rate is the
    // same for both.
    set_size(recorders[0], 1280, 720, 4000);
    set_size(recorders[1], 640, 360, 800);
    recorders[0].name_pattern = "Q1_1280x720";
    recorders[1].name_pattern = "Q2_640x360";
    for (RecorderCfg& recorder : recorders) recorder.quality.fps = 30;
  });
  TRY(start_recording(step));
  std::this_thread::sleep_for(7s);
  TRY(stop_recording(step));
  for (const auto& [name, width, height] :
       {std::tuple("Q1_1280x720", 1280u, 720u), std::tuple("Q2_640x360", 640u, 360u)}) {
    const fs::path file = TRY(recorded_file(step, name));
    const auto video = probe_mp4(file);
    // 7 s were recorded, so more than 4 s must remain; the 20,000 bytes rule out a file with
    // little more than headers.
    step.check(
        video && video->width == width && video->height == height && video->duration_secs > 4 && size_of(file) > 20000,
        "{}: {} byte, {}", name, size_of(file), shown(video));
  }
  return {};
}

// Program shows blue with a red overlay on top. The recording of pgm:0 must therefore be red and
// that of clean:0 blue, which proves that the clean source leaves the overlay out.
static Result<> clean_feed(Step& step) {
  place_output(step);
  const CuePtr blue = TRY(add_colour(step, "#1d4ed8", "Xanh")), red = TRY(add_colour(step, "#dc2626", "Do"));
  TRY(show_on_program(step, blue));
  TRY(see_program(step, "start.jpg", [](const Picture& seen) { return is_blue(seen.average({})); }));
  TRY(overlay_on(step, 1, red));
  // The overlay must be visible before recording starts, or the first pictures of the Program file
  // would still be blue.
  TRY(see_program(step, "overlay.jpg", [](const Picture& seen) { return is_red(seen.average({})); }));
  set_recorders(step, "off", [](Recorders& recorders) {
    for (RecorderCfg& recorder : recorders) set_size(recorder, 1280, 720, 6000);
    recorders[0].name_pattern = "PGM";
    recorders[1].name_pattern = "CLEAN";
    recorders[1].source = "clean:0";
  });
  TRY(start_recording(step));
  std::this_thread::sleep_for(4s);
  TRY(stop_recording(step));
  // Has to go before the playback: left on, the overlay would cover both recordings on Program and
  // make each look red.
  overlay_off(step, 1);

  std::string colours;
  bool as_recorded = true;
  for (const std::string prefix : {"PGM", "CLEAN"}) {
    const auto expected = [&](const Picture& seen) {
      const Rgb middle = seen.at(640, 360);
      return prefix == "PGM" ? is_red(middle) : is_blue(middle);
    };
    const Picture seen = TRY(play_back(step, TRY(recorded_file(step, prefix)), prefix + ".jpg", expected));
    // Judged once more on the picture returned, and gathered over both files, so that a single
    // check reports the two colours side by side.
    as_recorded = as_recorded && expected(seen);
    colours += (colours.empty() ? "" : ", ") + shown(std::tuple(prefix, seen.at(640, 360)));
  }
  step.check(as_recorded, "phat lai (giua khung): [{}]", colours);
  return {};
}

namespace {

// The mean brightness of a picture, and how far its pixels are from that; an empty screen has one colour.
std::pair<int, int> mean_and_spread(const Picture& picture) {
  // One pass is enough, as the variance is the mean of the squares less the square of the mean.
  // Half the pixels at 0 and half at 100 give mean 50 and variance 5,000 - 2,500, so a spread of
  // 50.
  double sum = 0, squares = 0;
  for (uint32_t y = 0; y < picture.height(); ++y) {
    for (uint32_t x = 0; x < picture.width(); ++x) {
      const auto [r, g, b] = picture.at(x, y);
      const double value = 0.2126 * r + 0.7152 * g + 0.0722 * b;
      sum += value;
      squares += value * value;
    }
  }
  const double pixels = double(picture.width()) * picture.height(), mean = sum / pixels;
  // Rounding can bring the variance of an even picture slightly below zero, where the root would
  // not be a number. Both results are cut to whole numbers.
  return {int(mean), int(std::sqrt(std::max(squares / pixels - mean * mean, 0.0)))};
}

}  // namespace

// Preview, and an input that is on no screen, are played on hidden screens while they are recorded.
static Result<> hidden_sources(Step& step) {
  step.quoted_log = {"ao", "irtual", "ecord", "ghi", "apture", "chụp"};
  // Arguments of the scenario name further inputs; the last of them is the one recorded as an
  // input. Without arguments front() and back() are the same cue, which the check on the second
  // file takes into account.
  std::vector<std::string> files{"selftest_red_green.png"};
  files.insert(files.end(), step.arguments.begin(), step.arguments.end());
  const auto cues = TRY(add_inputs(step, files));
  const CuePtr &picture = cues.front(), &input = cues.back();
  TRY(preview(step, picture));
  // The input is named by its id and needs no screen, whereas pvw:0 follows whatever preview() has
  // put there.
  const std::string source = "in:" + input->id.text();
  set_recorders(step, "off", [&](Recorders& recorders) {
    recorders[0].source = "pvw:0";
    recorders[0].name_pattern = "pvw_{source}";
    set_size(recorders[0], 1280, 720, 3000);
    recorders[1].source = source;
    recorders[1].format = "ts";
    recorders[1].name_pattern = "input_{source}";
    set_size(recorders[1], 854, 480, 1500);
  });
  const MachineTime machine;
  TRY(start_recording(step));

  // Resolves the name afresh at every call, because the hidden window may only come into being
  // some time after the recording starts. Gives nothing until there is a window and a picture of
  // it.
  const auto look = [&](const std::string& name) -> std::optional<Picture> {
    const CaptureTarget target = resolve_capture_target(step.app, name);
    const auto* window = std::get_if<WindowPicture>(&target);
    auto grabber = open_pixel_grabber();
    if (!window || !grabber) return std::nullopt;
    const auto pixels = (*grabber)->grab_window(window->window);
    if (!pixels) return std::nullopt;
    return Picture(BgraImage{scale_picture(*pixels, {640, 360}), 640, 360});
  };
  // Percentages of the picture: the middle quarter of each half, well away from the border between
  // red and green at 50.
  constexpr Region left{12.5, 25, 37.5, 75}, right{62.5, 25, 87.5, 75};
  std::optional<Picture> hidden;
  const bool in_preview = wait_until(
      [&] { return (hidden = look("pvw:0")) && is_red(hidden->average(left)) && is_green(hidden->average(right)); },
      15s);
  step.check(in_preview, "mau cua so ao pvw:0: trai={} phai={} -> {}",
             shown(hidden ? hidden->average(left) : std::nullopt),
             shown(hidden ? hidden->average(right) : std::nullopt), in_preview ? "DUNG (trai do, phai xanh)" : "SAI");
  std::pair<int, int> light;
  const auto is_lit = [&] {
    const auto seen = look(source);
    if (seen) light = mean_and_spread(*seen);
    // Both must hold: a picture of one plain colour has a spread of 0 and is refused however
    // bright it is. When a look yields nothing, the values of the last successful one remain.
    return light.first > 20 && light.second > 7;
  };
  const bool has_picture = wait_until(is_lit, 15s);
  step.check(has_picture, "khung input {}: do sang trung binh {}, do lech {} -> {}", input->display_name, light.first,
             light.second, has_picture ? "CO HINH" : "DEN / TRONG");

  std::this_thread::sleep_for(3s);  // some seconds of recording
  std::string pipelines;
  bool live = true;
  for (const NamedStatus& output : step.app.cast->status().outputs) {
    // One output that is not live, or has sent no bytes, spoils the result for all of them.
    live = live && output.status.state == PipelineState::Live && output.status.bytes > 0;
    pipelines +=
        fmt::format("{}{}={} {}kbps {}", pipelines.empty() ? "" : ", ", output.status.name,
                    pipeline_state_name(output.status.state), output.status.kbps, output.status.error.value_or(""));
  }
  // live starts out true, so without the second condition an empty list of outputs would pass.
  step.check(live && !pipelines.empty(), "dau ra: {}", pipelines);
  step.note("bo ma hoa: {}", fmt::join(step.app.cast->status().engine.encoders, "; "));
  TRY(stop_recording(step));
  // The hidden screens exist for the recording alone and must go away when it stops; otherwise
  // they would pile up from one recording to the next.
  const bool gone = wait_until([&] { return list_virtual_channels(step.app).empty(); }, 5s);
  step.check(gone, "dau ra ao con lai sau khi dung: {}", list_virtual_channels(step.app).size());
  const fs::path first_file = TRY(recorded_file(step, "pvw_", ".mp4")),
                 second_file = TRY(recorded_file(step, "input_", ".ts"));
  const auto video = probe_mp4(first_file);
  // probe_mp4 is used for the MP4 only; the transport stream is judged here by its size and
  // further down by its decoded pictures.
  step.check(video && video->width == 1280 && video->duration_secs > 2 && size_of(second_file) > 10000,
             "tep: {} ({} KB), {} ({} KB)", first_file.filename().string(), size_of(first_file) / 1024,
             second_file.filename().string(), size_of(second_file) / 1024);
  const auto shows_picture = [&](const Picture& seen) { return is_red(seen.average(left)) && is_green(seen.average(right)); };
  const bool first_good = shows_picture(TRY(play_back(step, first_file, "pvw.jpg", shows_picture)));
  // The second file is decoded directly instead of being shown on Program, which gives numbers for
  // its first and last picture.
  const Tint second = TRY(tint_of(second_file));
  // The darker of the two openings decides. Black has brightness 16 in usual video levels, so more
  // than 30 means that a picture was there from the start.
  const int begins = std::min(TRY(tint_of(first_file)).first, second.first);
  step.check_speed(machine, begins > 30, "hinh dau tien cua hai tep khong den: sang {}", begins);
  // Colours can be expected only when the input is the red and green picture itself; an input
  // given as an argument just has to be bright enough. Red lies well above 128 and green well
  // below, hence 170 and 100.
  const bool second_good = second.light > 30 && (input != picture || (second.left > 170 && second.right < 100));
  step.check(first_good && second_good, "phat lai: Preview {}, input {} (sang {}, do {} | {})", first_good, second_good, second.light, second.left,
             second.right);
  return {};
}

// A tone on Program, and whatever a microphone hears.
static Result<> several_sounds(Step& step) {
  place_output(step);
  const auto inputs = sound_inputs();
  // Compares by device name. Should none match, the first device is taken, which is possible only
  // inside the block below, where the list is not empty.
  const auto microphone = std::ranges::find(inputs, std::string("Microphone"), &SoundDevice::name);
  // Without any the file has the same tracks, and silence in that of the microphones.
  if (!inputs.empty()) {
    const std::string device = (microphone == inputs.end() ? inputs.begin() : microphone)->id;
    TRY(command(step, "audio_input_add", {{"deviceId", device}, {"name", "Micro"}}));
  }
  // Not muted, unlike in play_sample, since the sound of the film is what has to reach the tracks.
  const CuePtr film = TRY(edit_input(step, TRY(add_inputs(step, {"video/v360p30_h264.mp4"}))[0], [](Cue& cue) { cue.loop_video = true; }));
  TRY(show_playing(step, film));
  set_recorders(step, "app", [](Recorders& recorders) {
    recorders[0].name_pattern = "MT_{time}";
    recorders[0].multitrack = true;
    set_size(recorders[0], 1280, 720, 3000);
    // The second recorder is of no use here; only the multitrack file is looked at.
    recorders[1].enabled = false;
  });
  TRY(start_recording(step));
  std::this_thread::sleep_for(5s);
  TRY(stop_recording(step));

  // The tracks stand in the movie header; elsewhere the same letters may be pictures.
  const fs::path file = TRY(recorded_file(step, "MT_", ".mp4"));
  const std::string bytes = TRY(read_file(file));
  std::string header;
  // Walks the top-level boxes of the file. Each begins with a 4-byte size, highest byte first, and
  // a 4-byte type, and the size counts these 8 bytes too, so adding it leads to the next box.
  for (size_t at = 0; at + 8 <= bytes.size();) {
    const auto byte = [&](size_t i) { return uint64_t{static_cast<uint8_t>(bytes[at + i])}; };
    uint64_t size = byte(0) << 24 | byte(1) << 16 | byte(2) << 8 | byte(3);
    // Size 1 means that the true size follows the type as 8 bytes, at 8 to 15. The lower four are
    // read, which suffices for boxes below 4 GB.
    if (size == 1 && at + 16 <= bytes.size()) size = byte(12) << 24 | byte(13) << 16 | byte(14) << 8 | byte(15);
    // A size below 8 cannot cover the box's own head; going on with 0 would never move forward.
    if (size < 8) break;
    if (bytes.compare(at + 4, 4, "moov") == 0) header = bytes.substr(at, size);
    at += size;
  }
  const auto count = [&](std::string_view name) {
    int found = 0;
    // Moves on by one character after each hit, so the search starts again just behind the last
    // beginning.
    for (size_t at = 0; (at = header.find(name, at)) != std::string::npos; ++at) ++found;
    return found;
  };
  const auto video = probe_mp4(file);
  std::optional<std::tuple<uint32_t, uint32_t, double>> summary;
  if (video) summary = {video->width, video->height, video->duration_secs};
  // Four tracks, three of them AAC sound, which leaves one for the picture. The name Microphones
  // must be in the header even when no device was found.
  step.check(count("trak") == 4 && count("mp4a") == 3 && count("Microphones") > 0, "tep: {} byte, trak {}, mp4a {}, {}",
             bytes.size(), count("trak"), count("mp4a"), shown(summary));

  TRY(show_on_program(step, TRY(add_inputs(step, {file.string()}))[0]));
  const bool plays = wait_until(
      [&] {
        const auto time = program_video(step);
        return time && time->position > 0.5 && time->duration < 30;  // the film before it is longer
      },
      15s);
  const auto time = program_video(step);
  step.check(plays, "phat lai tep nhieu track: {}",
             shown(time ? std::optional(std::tuple(time->position, time->duration, time->playing)) : std::nullopt));
  return {};
}

// The upright slice of Program that phones want: recorded, on a screen of that shape, chosen with the service, and marked
// in the console.
static Result<> upright(Step& step) {
  place_output(step);
  const CuePtr picture = TRY(add_inputs(step, {"selftest_red_green.png"}))[0];
  TRY(show_on_program(step, picture));
  // The outer 31 percent on each side, leaving out the middle where red meets green.
  constexpr Region left{0, 5, 31, 95}, right{69, 5, 100, 95};
  const auto is_whole = [&](const Picture& seen) { return is_red(seen.average(left)) && is_green(seen.average(right)); };
  const Picture whole = TRY(see_program(step, "program.jpg", is_whole));
  // The columns named in the message come from a picture 1280 wide and 720 high: 720 * 9 / 16 =
  // 405, taken as 404. The middle one starts at (1280 - 404) / 2 = 438, the right one at 1280 -
  // 404 = 876.
  step.check(is_whole(whole), "cot 9:16: trai x=0 w=404, giua x=438, phai x=876; mau trai {} phai {}", shown(whole.average(left)),
             shown(whole.average(right)));

  set_recorders(step, "off", [](Recorders& recorders) {
    recorders[0].source = "vpgm:0:50";
    recorders[0].name_pattern = "DOC_{time}";
    set_size(recorders[0], 720, 1280, 3000);
    recorders[0].quality.fps = 30;
    recorders[1].enabled = false;
  });
  TRY(start_recording(step));
  std::this_thread::sleep_for(4s);
  TRY(stop_recording(step));
  const fs::path file = TRY(recorded_file(step, "DOC_", ".mp4"));
  const auto video = probe_mp4(file);
  // The middle of Program: the border between red and green stands in its middle, and black is beside it.
  const auto is_slice = [](const Picture& seen) {
    // An upright film on a 16:9 Program fills 81/256, about 32 percent, of the width, from 34 to
    // 66. So 36 to 48 must be red, 52 to 64 green, and the areas outside dark.
    return is_red(seen.average({36, 5, 48, 95})) && is_green(seen.average({52, 5, 64, 95})) && brightness(seen.average({2, 5, 30, 95})) < 60 &&
           brightness(seen.average({70, 5, 98, 95})) < 60;
  };
  const bool plays = is_slice(TRY(play_back(step, file, "recorded.jpg", is_slice)));
  step.check(video && video->width == 720 && video->height == 1280 && plays, "ghi hinh nguon doc: {} -> {}, phat lai {}",
             file.filename().string(), shown(video), plays);

  TRY(show_on_program(step, picture));
  TRY(see_program(step, "again.jpg", is_whole));  // the recording before it has black sides as well
  OutputSettings settings;
  settings.aspect = Aspect::R9x16;
  place_output(step, settings);
  std::optional<Picture> screen;
  const auto has_bars = [&] {
    auto image = capture_whole_output(*get_channel(step.app, 0));
    if (image) screen = Picture(std::move(*image));
    // On a 16:9 screen the 9:16 area also spans about 34 to 66 percent of the width. The wide
    // picture fitted into it is just as small in height, so the centre is lit while the sides and
    // the strip near the top are dark.
    return screen && brightness(screen->average({5, 45, 10, 55})) < 60 && brightness(screen->average({48, 45, 52, 55})) > 60 &&
           brightness(screen->average({90, 45, 95, 55})) < 60 && brightness(screen->average({48, 5, 52, 15})) < 60;
  };
  const bool narrow = wait_until(has_bars, 10s);
  if (screen) keep_picture(step, "screen_9x16.jpg", *screen);
  step.check(narrow, "man chieu 9:16: vien trai den, giua co hinh, vien phai den: {}", narrow);
  // Restores the default output, since the guide is measured against the ordinary Program picture.
  place_output(step);

  in_console("void openCast('stream')");
  const bool open = wait_for_console("$('dlgCastStream').open");
  // Setting a value from a script raises no change event, so the handler has to be called by hand.
  in_console("{ $('dstService').value = 'tiktok'; serviceChanged(true); }");
  const std::string chosen = in_console("'src=' + $('dstSource').value + ' preset=' + $('dstPreset').value").text_or("");
  // Nothing but the service was chosen, so source and preset must have been filled in by
  // serviceChanged.
  step.check(open && chosen == "src=vpgm:0:50 preset=v720p30", "chon TikTok: {}", chosen);
  step.note("hop thoai: {}", photograph_console(step, "tiktok_dialog.jpg"));
  // The dialog is closed with cancel and the stream entry is then changed in the page's own
  // castInfo, which gives renderVerticalGuide an upright stream to draw.
  in_console(
      "{ $('dlgCastStream').close('cancel'); Object.assign(castInfo.config.streams[0], {enabled: true, source: 'vpgm:0:50'}); "
      "renderVerticalGuide(); }");
  // The guide's share of the width is (9/16) / (16/9) = 81/256, about 0.316, and may be off by
  // 0.03; its centre may lie up to 4 pixels from that of the Program picture.
  const bool guided = wait_for_console(
      "(() => { const guide = $('verticalGuide')?.getBoundingClientRect(), all = $('pgmScreen').getBoundingClientRect();"
      " return guide && Math.abs(guide.width / all.width - 81 / 256) < 0.03 &&"
      "   Math.abs(guide.x + guide.width / 2 - all.x - all.width / 2) < 4; })()", 5s);
  step.check(guided && photograph_console(step, "guide.jpg"), "khung 9:16 tren o Program: {}", guided);
  return {};
}

// Motion JPEG in AVI, and an MP4 of the same Program beside it.
static Result<> avi(Step& step) {
  TRY(play_sample(step));
  set_recorders(step, "app", [](Recorders& recorders) {
    recorders[0].format = "avi";
    recorders[0].name_pattern = "AVI_{time}";
    recorders[0].quality.fps = 30;
    recorders[1].name_pattern = "MP4_{time}";
  });
  const MachineTime machine;
  TRY(start_recording(step));
  std::this_thread::sleep_for(8s);
  TRY(stop_recording(step));

  const fs::path file = TRY(recorded_file(step, "AVI_", ".avi"));
  // The same demands as on the MKV: full size, sound, more than 6 s and over 28 pictures a second.
  TRY(check_film(step, machine, file));
  const auto second = probe_mp4(TRY(recorded_file(step, "MP4_", ".mp4")));
  std::optional<std::tuple<uint32_t, uint32_t, double>> summary;
  if (second) summary = {second->width, second->height, std::round(second->duration_secs * 10) / 10};
  step.check(second.has_value(), "ban ghi MP4 song song: {}", shown(summary));
  return {};
}

namespace {

std::string line_with(const std::string& text, std::string_view word) {
  const size_t at = text.find(word);
  if (at == std::string::npos) return "";
  // With no line break before the word, rfind gives npos, and adding 1 wraps it to 0, the start of
  // the text.
  const size_t begin = text.rfind('\n', at) + 1;
  // In the last line the second find gives npos; the length is then far too large, and substr
  // stops at the end of the text.
  return text.substr(begin, text.find('\n', at) - begin);
}

// Takes the last occurrence, because ffmpeg repeats its progress as it goes and only the final
// figures cover the whole file. From "frame=  243 fps=60" it returns 243.
std::string last_value_after(const std::string& text, std::string_view key) {
  const size_t at = text.rfind(key);
  if (at == std::string::npos) return "";
  const size_t begin = text.find_first_not_of(' ', at + key.size());
  // A progress line ends in a carriage return instead of a line break, so that ends a value as
  // well.
  return begin == std::string::npos ? "" : text.substr(begin, text.find_first_of(" \n\r", begin) - begin);
}

// Text that does not fit leaves the zeros in place, so a missing time counts as 0 s and fails the
// minimum length. 00:00:08.03 gives 8.03.
double seconds_of(const std::string& clock) {  // 00:00:08.03
  int hours = 0, minutes = 0;
  double seconds = 0;
  std::sscanf(clock.c_str(), "%d:%d:%lf", &hours, &minutes, &seconds);
  return hours * 3600 + minutes * 60 + seconds;
}

}  // namespace

// ProRes in MOV, judged by another decoder.
static Result<> prores(Step& step) {
  TRY(play_sample(step));
  set_recorders(step, "app", [](Recorders& recorders) {
    recorders[0].format = "proreshq";
    recorders[0].name_pattern = "PRORES_{time}";
    recorders[0].quality.fps = 30;
    recorders[1].name_pattern = "MP4_{time}";
  });
  TRY(start_recording(step));
  std::this_thread::sleep_for(8s);
  // Taken before the stop, as running would be false afterwards.
  const CastStatus status = step.app.cast->status();
  step.check(status.running, "dang ghi: {}; bo ma hoa {}", status.running, fmt::join(status.engine.encoders, " | "));
  TRY(stop_recording(step));
  const fs::path file = TRY(recorded_file(step, "PRORES_", ".mov"));
  step.note("{}: {:.1f} MB", file.filename().string(), double(size_of(file)) / 1e6);

  const char* const decoder = std::getenv("ZUNO_REF_FFMPEG");
  // The recording itself has been tested by now; without the other decoder only the judgement of
  // its content is left out.
  if (!decoder) {
    step.skip("khong co ZUNO_REF_FFMPEG: bo qua kiem tra bang ffmpeg");
    return {};
  }
  // Given an input and no output, ffmpeg prints what it found and ends with an error code, so only
  // the text is used here.
  const std::string facts = TRY(run_process_capture(decoder, {"-hide_banner", "-i", file.string()})).output;
  const auto says = [&](std::string_view word) { return facts.find(word) != std::string::npos; };
  step.check(says("prores (HQ)") && says("1920x1080") && says("pcm_s16le"), "ffmpeg: {} | {} | {}",
             line_with(facts, "Duration"), line_with(facts, "Video:"), line_with(facts, "Audio:"));
  const auto decode = [&](const char* track) {
    // Decodes one track completely and throws the result away. With -v error and -stats the output
    // holds nothing but errors and progress, which is what makes the search for error words below
    // meaningful.
    return run_process_capture(decoder, {"-v", "error", "-stats", "-i", file.string(), "-map", track, "-f", "null", "-"});
  };
  const std::string pictures = TRY(decode("0:v")).output, sound = TRY(decode("0:a")).output;
  const int frames = std::atoi(last_value_after(pictures, "frame=").c_str());
  const double seen = seconds_of(last_value_after(pictures, "time=")), heard = seconds_of(last_value_after(sound, "time="));
  // Leaving off the first letter finds both Error and error.
  const bool errors = pictures.find("rror") != std::string::npos || sound.find("rror") != std::string::npos;
  // 8 s at 30 pictures a second make about 240, so more than 200 allows for a slow start. Picture
  // and sound may differ by less than half a second.
  step.check(frames > 200 && seen > 7 && std::abs(seen - heard) < 0.5 && !errors,
             "giai ma: {} khung, hinh {:.2f} s, tieng {:.2f} s, loi giai ma {}", frames, seen, heard, errors);
  const fs::path picture = step.evidence / "prores_frame.jpg";
  // Takes a single picture from 3 s into the film, past the beginning; -y lets it replace one left
  // from an earlier run.
  TRY(run_process_capture(decoder, {"-v", "error", "-y", "-ss", "3", "-i", file.string(), "-frames:v", "1", picture.string()}));
  // The film's corner that stands still.
  const auto corner = Picture(TRY(read_picture(picture))).average({75, 75, 95, 95});
  step.check(is_near(corner, {48, 80, 112}), "khung giai ma giay 3: goc {}", shown(corner));
  return {};
}

Scenarios recording_scenarios() {
  static constexpr Scenario all[] = {
      {"multiq", "Nhieu chat luong cung luc", two_qualities},
      {"hevc", "Ghi HEVC", hevc},
      {"clean", "Clean feed", clean_feed},
      {"mkv", "Ghi MKV", mkv},
      {"mtrack", "Ghi nhieu track tieng", several_sounds},
      {"vsrc", "Nguon Preview / Input", hidden_sources},
      {"avi", "Ghi AVI MJPEG", avi},
      {"prores", "Ghi MOV ProRes", prores},
      {"vertical", "Khung doc 9:16 / TikTok", upright},
  };
  return all;
}

}  // namespace zuno::scenario
