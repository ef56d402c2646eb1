// What has just happened comes back in slow motion, from one camera after the other, and the show goes on where it was.

#include <algorithm>
#include <cmath>
#include <fstream>
#include <thread>

#include "containers/probe_mp4.h"
#include "engine/video_reports.h"
#include "media/video_reader.h"
#include "model/cue_new.h"
#include "output/channels.h"
#include "replay/replay_state.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

// The clip that begin() puts on Program for all scenarios here; the replays are expected to return
// to it.
constexpr const char* film = "video/v1080p30_h264.mp4";

// Runs a function as a shortcut would, with no input named; the value carries its argument, such
// as seconds or a speed.
Result<> call(Step& step, std::string_view function, std::string_view value = "") {
  return step.app.functions.run(function, "", value);
}

double seconds_since(Clock::time_point start) { return std::chrono::duration<double>(Clock::now() - start).count(); }

// A looping film on Program, and the buffer with this much in it.
Result<CuePtr> begin(Step& step) {
  // Makes the film loop, so that the picture keeps moving however long the buffer takes to fill.
  // The cue returned is the edited one.
  place_output(step);
  const CuePtr added = TRY(add_inputs(step, {film}))[0];
  const CuePtr cue = TRY(edit_input(step, added, [](Cue& edited) { edited.loop_video = edited.muted = true; }));
  TRY(show_on_program(step, cue));
  // This lock is held until the return, so it is taken last, after the steps that work with the
  // show.
  auto settings = step.app.shared->settings.lock();
  settings->cast.audio = "off";
  settings->replay_secs = 30;
  return cue;
}
Result<> fill_buffer(Step& step, double seconds) {
  TRY(call(step, "ReplayStartRecording"));
  // A missing field counts as 0 seconds, so the wait goes on until the recorder tells a real
  // number or 60 s have passed.
  if (wait_until([&] { return run_replay_get(step.app)["buffered"].number_or(0) >= seconds; }, 60s)) return {};
  return fail("the buffer does not fill");
}

std::vector<Json> events(Step& step) {
  const Json state = run_replay_get(step.app);
  const Json::Array* list = state["events"].as_array();
  // The list lies inside the local state, so it is copied out before that goes. No list gives no
  // events.
  return list ? *list : std::vector<Json>();
}

// What a bus shows at one moment; used for Preview as well as for Program.
struct OnProgram {
  std::string name;
  float speed = 0;
  std::string file;
};
// The member pointer picks the bus. The channel gives only the id; name, speed and file are read
// from the cue in the show, so a speed changed during playback is seen. Empty if the bus is empty
// or the cue is no longer in the show.
std::optional<OnProgram> shown_on(Step& step, std::optional<BusState> ChannelSnapshot::* bus) {
  const auto state = read_channel(step);
  if (!state || !((*state).*bus)) return {};
  const CuePtr cue = step.app.shared->find_cue(((*state).*bus)->cue->id);
  if (!cue) return {};
  return OnProgram{cue->display_name, cue->speed, fs::path(cue->source).filename().string()};
}
std::optional<OnProgram> on_program(Step& step) { return shown_on(step, &ChannelSnapshot::program); }
// Goes by the exact name "Replay", the input of channel A. "Replay B" on Preview does not count.
bool plays_replay(Step& step) {
  const auto shown = on_program(step);
  return shown && shown->name == "Replay";
}
std::string shown_pair(const std::optional<OnProgram>& shown) {
  return shown ? fmt::format("Some((\"{}\", {:.2f}))", shown->name, shown->speed) : "None";
}

// What the page of the first channel's Program window last told about this file. Channel 0 must
// exist.
std::optional<VideoReport> clip_report(Step& step, const std::string& path) {
  return find_video_report(window_label("program", *get_channel(step.app, 0)), path);
}

// Until its pictures move.
void wait_for_clip(Step& step, const std::string& path) {
  // Only reports that arrive after this moment count, since one from an earlier playback of the
  // same file may still be there. A timeout is not returned; the checks that follow show it.
  const auto start = Clock::now();
  wait_until([&] {
    const auto report = clip_report(step, path);
    return plays_replay(step) && report && report->arrived > start && report->playing;
  }, 10s);
}

// How fast the clip on Program runs, by two reports of its page from now on.
std::optional<double> measured_speed(Step& step, double wanted) {
  // The cue's file name is joined to the replay folder to get the path under which the page
  // reports.
  const auto cue = on_program(step);
  if (!cue) return {};
  const std::string path = (replay_folder() / cue->file).string();
  const auto report_after = [&](Clock::time_point moment) {
    std::optional<VideoReport> report;
    const bool came = wait_until([&] {
      // The rate must be within 0.02 of the wanted one, so a report from before a change of speed
      // is not measured.
      report = clip_report(step, path);
      return report && report->arrived > moment && report->playing && std::abs(report->rate - wanted) < 0.02;
    }, 8s);
    return came ? report : std::nullopt;
  };
  const auto first = report_after(Clock::now());
  // At least 0.7 s lie between the two reports, which keeps small delays in their arrival from
  // weighing much.
  const auto second = first ? report_after(first->arrived + 700ms) : std::nullopt;
  if (!second) return {};
  // Film time over real time: a position that moves 0.175 s in 0.7 s gives 0.25. The clip must not
  // end or start over in between.
  return (second->position - first->position) / std::chrono::duration<double>(second->arrived - first->arrived).count();
}

// Which of the clips Program shows one after the other, until something else than a replay is there.
struct Playback {
  // Names in the order in which the clips were first seen playing; a clip that goes on playing is
  // not added again.
  std::vector<std::string> order;
  // Seconds until Program left the replay; empty if the time limit came first.
  std::optional<double> back;
};
Playback watch_clips(Step& step, const std::vector<std::pair<std::string, std::string>>& clips, size_t at_least, double limit) {
  Playback seen;
  // The pause stands in the loop's step, so that continue waits 50 ms, too.
  for (const auto start = Clock::now(); seconds_since(start) < limit; std::this_thread::sleep_for(50ms)) {
    for (const auto& [name, path] : clips) {
      const auto report = clip_report(step, path);
      if (report && report->playing && (seen.order.empty() || seen.order.back() != name)) seen.order.push_back(name);
    }
    // Before the first clip is on air, Program shows no replay either. Without at_least this would
    // be taken for the end at once.
    if (seen.order.size() < at_least || plays_replay(step)) continue;
    seen.back = seconds_since(start);
    break;
  }
  return seen;
}

void photograph_dialog(Step& step) {
  // In the page's script, void drops the promise, so nothing waits for the dialog here; the next
  // line does.
  in_console("void openReplay()");
  const bool open = wait_for_console("document.getElementById('dlgReplay').open", 5s);
  std::this_thread::sleep_for(1500ms);  // it has asked for the state once more
  // The picture is taken before open is looked at, so there is one to look at even when the dialog
  // did not open.
  step.check(photograph_console(step, "dialog.jpg") && open, "hop thoai: {}", open);
}

Result<> replay_returns(Step& step) {
  TRY(begin(step));
  TRY(fill_buffer(step, 3));
  // Two ways to mark: an in and an out point 3 s apart, then the last 4 s counted back from now.
  TRY(call(step, "ReplayMarkIn"));
  std::this_thread::sleep_for(3s);
  TRY(call(step, "ReplayMarkOut"));
  std::this_thread::sleep_for(1s);
  TRY(call(step, "ReplayMarkLastSeconds", "4"));
  const Json state = run_replay_get(step.app);
  step.note("bo dem: dang ghi {}, {:.1f} s", state["running"].dump(), state["buffered"].number_or(0));
  const std::vector<Json> marked = events(step);
  // An event that does not exist has length 0, so the check below fails without reading past the
  // end.
  const auto length = [&](size_t i) { return i < marked.size() ? marked[i]["secs"].number_or(0) : 0; };
  for (const Json& event : marked) {
    step.note("{}: {:.1f} s, tep {}", event["name"].text_or(""), event["secs"].number_or(0), shown(probe_mp4(event["path"].text_or(""))));
  }
  // Lengths may be up to 1 s shorter and almost 2 s longer than asked for: 2 to 5 s for the 3 s
  // event, 3 to 6 s for the 4 s one.
  step.check(marked.size() == 2 && length(0) >= 2 && length(0) < 5 && length(1) >= 3 && length(1) < 6, "{} su kien", marked.size());

  // The clock starts before the command, so both times below contain the delay until the clip is
  // on air.
  const auto start = Clock::now();
  TRY(call(step, "ReplayPlayLastEvent", "0.5"));
  wait_until([&] { return plays_replay(step); }, 10s);
  const double on_air = seconds_since(start);
  if (!marked.empty()) wait_for_clip(step, marked.back()["path"].text_or(""));
  // Kept while the clip plays, because by the time of the check below the film is back.
  const auto playing = on_program(step);
  // The film's corner that stands still.
  const auto corner = [](const Picture& seen) { return seen.average({75, 75, 95, 95}); };
  const auto shows_film = [&](const Picture& seen) { return is_near(corner(seen), {48, 80, 112}); };
  const Picture seen = TRY(see_program(step, "replay.jpg", shows_film, 2s));
  step.check(shows_film(seen) && plays_replay(step), "hinh replay tren Program: goc {}", shown(corner(seen)));
  wait_until([&] { return !plays_replay(step); }, 25s);
  const double back = seconds_since(start);
  step.note("len hinh sau {:.2f} s", on_air);
  // A clip of 3 to 6 s takes 6 to 12 s at half speed. The lower limit shows that it was slowed and
  // not cut off; the upper one leaves room for a slow start.
  step.check(playing && playing->name == "Replay" && std::abs(playing->speed - 0.5) < 0.01 && back > 5 && back < 22.5,
             "dang phat: {}; quay ve video sau {:.1f} s (clip {:.1f} s o 50 %)", shown_pair(playing), back, length(1));
  TRY(call(step, "ReplayStopRecording"));
  photograph_dialog(step);
  return {};
}

Result<> highlights_and_speed(Step& step) {
  TRY(begin(step));
  TRY(fill_buffer(step, 4));
  // Events of 2, 2 and 4 s. The pause of 2.5 s lets the second cover other film than the first;
  // the last reaches back over the second.
  for (const char* seconds : {"2", "2", "4"}) {
    TRY(call(step, "ReplayMarkLastSeconds", seconds));
    std::this_thread::sleep_for(2500ms);
  }
  std::vector<Json> marked = events(step);
  if (marked.size() != 3) return fail("expected 3 events");
  // Stars the first and the third, so that the one in between shows whether playback leaves out
  // what is not starred.
  for (const size_t i : {0, 2}) TRY(call(step, "ReplayToggleHighlight", marked[i]["id"].dump()));
  std::vector<bool> stars;
  // Read again, as marked was copied before the stars were set.
  for (const Json& event : events(step)) stars.push_back(event["star"].bool_or(false));
  step.check(stars == std::vector<bool>{true, false, true}, "highlight: [{}]", fmt::join(stars, ", "));

  std::vector<std::pair<std::string, std::string>> clips;
  // The name is made before the pair is added, so the first clip is ev1.
  for (const Json& event : marked) clips.emplace_back(fmt::format("ev{}", clips.size() + 1), event["path"].text_or(""));
  TRY(call(step, "ReplayPlayHighlights", "1"));
  const Playback played = watch_clips(step, clips, 1, 25);
  // The order must fit exactly: ev2 in between, or a clip that comes a second time, fails the
  // check.
  step.check(played.order == std::vector<std::string>{"ev1", "ev3"} && played.back, "phat highlight: thu tu {}, quay ve video sau {} s",
             shown(played.order), shown(played.back));

  TRY(call(step, "ReplayPlayLastEvent", "0.5"));
  wait_for_clip(step, clips.back().second);
  TRY(call(step, "ReplaySpeed", "0.25"));
  const MachineTime machine;
  const auto slow = measured_speed(step, 0.25);
  // Two questions apart: whether the page reports the rate at all, and below, how fast the picture
  // really moves.
  step.check(slow.has_value(), "ReplaySpeed 0.25: trang phat o toc do nay {}", slow.has_value());
  step.check_speed(machine, slow && *slow >= 0.12 && *slow < 0.4, "toc do sau ReplaySpeed 0.25: {}", shown(slow));
  // At full speed the rest of the clip is over sooner; the next part needs Program free of the
  // replay.
  TRY(call(step, "ReplaySpeed", "1"));
  wait_until([&] { return !plays_replay(step); }, 30s);

  // Lets the T-bar set the replay speed; removed again at the end, since the page's storage would
  // keep it.
  in_console("localStorage.setItem('zuno.rpTbar', '1')");
  TRY(call(step, "ReplayPlayLastEvent", "0.25"));
  wait_for_clip(step, clips.back().second);
  // The console keeps its own copy of the state. It has to show the replay before the T-bar is
  // moved.
  if (!wait_for_console("!!S.engine?.program && S.engine.program.cue.displayName === 'Replay'", 5s)) return fail("the console does not follow");
  in_console("onTbarSet({ pos: 60 })");
  // Position 60 stands for speed 0.6. The cue is looked at first, then the movement of the picture
  // is measured.
  const bool set = wait_until([&] {
    const auto shown = on_program(step);
    return shown && shown->name == "Replay" && std::abs(shown->speed - 0.6) < 0.02;
  }, 5s);
  const auto moved = measured_speed(step, 0.6);
  step.check(set && moved && *moved >= 0.4 && *moved < 0.8, "can gat T-bar 60: {} -> {}", shown_pair(on_program(step)), shown(moved));
  // Taken as evidence; the result is not checked.
  see_program(step, "replay.jpg", [](const Picture& seen) { return brightness(seen.average({})) > 30; });
  in_console("localStorage.removeItem('zuno.rpTbar')");
  TRY(call(step, "ReplayStopRecording"));
  photograph_dialog(step);
  return {};
}

// Name and path of the angles of the first event, in the form that watch_clips takes. Empty if
// there is no event or it has no list of angles.
std::vector<std::pair<std::string, std::string>> angles_of(const std::vector<Json>& marked) {
  std::vector<std::pair<std::string, std::string>> angles;
  if (marked.empty() || !marked[0]["angles"].as_array()) return angles;
  for (const Json& angle : *marked[0]["angles"].as_array()) angles.emplace_back(angle["name"].text_or(""), angle["path"].text_or(""));
  return angles;
}

Result<> keep_as_angle(Step& step, const CuePtr& cue, double seconds) {
  // The camera is chosen before fill_buffer starts the recording, so that its pictures are kept
  // from the beginning.
  step.app.shared->settings.lock()->replay_inputs = {cue->id.text()};
  TRY(fill_buffer(step, seconds));
  const auto held = [&] {
    const Json state = run_replay_get(step.app);
    const Json::Array* cams = state["cams"].as_array();
    return cams && !cams->empty() ? (*cams)[0]["buffered"].number_or(0) : 0;
  };
  // The camera has a buffer of its own, which may fill later than the one fill_buffer waits for.
  // An event marked too early could lack part of this angle.
  wait_until([&] { return held() > seconds; }, 30s);
  step.check(held() > seconds, "bo dem camera: {}", run_replay_get(step.app)["cams"].dump());
  return {};
}

// How many pictures of a clip differ from the one before.
Result<int> moving_pictures(const fs::path& file) {
  VideoReader reader = TRY(VideoReader::open(file, {}));
  std::vector<uint8_t> before, now;
  int moving = 0;
  while (const auto item = TRY(reader.next())) {
    copy_nv12(*item->frame, now);
    // What an encoder makes of a still picture differs a little, too.
    size_t changed = 0;
    // Compares every seventh byte of two neighbouring pictures; a change from 40 to 50 does not
    // count, one from 40 to 60 does. For the first picture before is empty, so nothing is compared
    // and it does not count as moving.
    for (size_t i = 0; i < before.size(); i += 7) changed += std::abs(int{now[i]} - int{before[i]}) > 16;
    moving += changed > 100;
    // The present picture becomes the one before, and the old memory is used again for the next.
    before.swap(now);
  }
  return moving;
}

Result<> cameras_and_channels(Step& step) {
  TRY(begin(step));
  auto camera = std::make_shared<Cue>(TRY(new_cue_with_source("", {.width = 1280, .height = 720, .fps = 30}, "Cam 1")));
  // This lock ends with the statement, before the show is saved and told to the others.
  step.app.shared->show.lock()->cues.push_back(camera);
  step.app.shared->autosave_and_emit_show();
  {
    // The braces end the lock before keep_as_angle, which locks the settings itself.
    auto settings = step.app.shared->settings.lock();
    if (!settings->cast.recorders.empty()) settings->cast.recorders[0].folder = step.evidence.string();
  }
  TRY(keep_as_angle(step, camera, 4));
  TRY(call(step, "ReplayMarkLastSeconds", "3"));
  const std::vector<Json> marked = events(step);
  const auto angles = angles_of(marked);
  std::optional<VideoInfo> last;
  for (const auto& [name, path] : angles) {
    // After the loop, last describes the file of the last angle, the camera's.
    last = probe_mp4(path);
    step.note("goc {}: {}", name, shown(last));
  }
  std::error_code missing;
  // The number of angles is tested first, since angles[1] exists only then.
  const bool playable = angles.size() == 2 && last && last->width >= 320 && fs::file_size(angles[1].second, missing) > 100'000;
  step.check(playable, "{} goc may", angles.size());

  TRY(call(step, "ReplaySelectChannelAB"));
  TRY(call(step, "ReplayPlayLastEvent", "0.5"));
  std::optional<OnProgram> program, preview;
  // Both buses have to show their replay in the same look, not one after the other.
  const bool both = wait_until([&] {
    program = on_program(step);
    preview = shown_on(step, &ChannelSnapshot::preview);
    return program && program->name == "Replay" && preview && preview->name == "Replay B";
  }, 5s);
  // Camera angles are told apart by "cam" in the file name. Channel A is expected to show the
  // Program angle and B the camera.
  const auto is_camera = [](const std::optional<OnProgram>& shown) { return shown && shown->file.find("cam") != std::string::npos; };
  step.check(both && !is_camera(program) && is_camera(preview), "kenh A+B: Program {}, Preview {}", shown_pair(program), shown_pair(preview));
  see_program(step, "ab_program.jpg", [](const Picture& seen) { return brightness(seen.average({})) > 30; });
  wait_until([&] { return !plays_replay(step); }, 15s);

  TRY(call(step, "ReplaySelectChannelAll"));
  TRY(call(step, "ReplayPlayLastEvent", "1"));
  // Channels C and D are on neither bus, so they are looked for among the inputs of the show.
  const auto has_input = [&](std::string_view name) {
    return std::ranges::any_of(step.app.shared->cues(), [&](const CuePtr& cue) { return cue->display_name == name; });
  };
  step.check(has_input("Replay C") && has_input("Replay D"), "kenh ALL: Replay C {}, Replay D {}", has_input("Replay C"), has_input("Replay D"));
  // The replay must be seen on Program first; otherwise the wait for its end could be over before
  // it began.
  wait_until([&] { return plays_replay(step); }, 10s);
  wait_until([&] { return !plays_replay(step); }, 15s);

  TRY(call(step, "ReplaySelectChannelA"));
  TRY(call(step, "ReplayPlayAllAngles"));
  // Asking for two clips keeps a gap between the angles from being taken for the end.
  const Playback played = watch_clips(step, angles, 2, 20);
  step.check(played.order.size() == 2 && played.back, "moi goc may: {}, ve video sau {} s", shown(played.order), shown(played.back));

  TRY(call(step, "ReplayToggleHighlight"));
  TRY(call(step, "ReplayExportHighlights", "0.5"));
  // A missing field counts as still running, so the wait does not end before the state tells of an
  // export.
  wait_until([&] { return !run_replay_get(step.app)["export"]["running"].bool_or(true); }, 60s);
  const Json exported = run_replay_get(step.app)["export"];
  const auto made = probe_mp4(exported["path"].text_or(""));
  const double length = marked.empty() ? 0 : marked[0]["secs"].number_or(0);
  // Half speed doubles the length: a 3 s event should give a file of about 6 s, with less than 1 s
  // between them.
  step.check(exported["error"].is_null() && made && std::abs(made->duration_secs - 2 * length) < 1,
             "xuat highlight: {} -> {} (su kien {:.1f} s o 50 %)", exported.dump(), shown(made), length);
  // A file of the right length could still hold one frozen picture, so the pictures themselves are
  // compared.
  const int moving = TRY(moving_pictures(exported["path"].text_or("")));
  step.check(moving > 3, "hinh trong tep xuat chuyen dong: {} khung khac khung truoc", moving);
  TRY(call(step, "ReplayStopRecording"));
  photograph_dialog(step);
  return {};
}

Result<> window_as_camera(Step& step) {
  // Kept to recognise the film by its id when the clip is over.
  const CuePtr live = TRY(begin(step));
  auto camera = std::make_shared<Cue>(TRY(new_stream_cue("desk://window/Presentation Control", "Cam Zuno")));
  step.app.shared->show.lock()->cues.push_back(camera);
  step.app.shared->autosave_and_emit_show();
  const MachineTime machine;
  TRY(keep_as_angle(step, camera, 5));
  TRY(call(step, "ReplayMarkLastSeconds", "4"));
  const std::vector<Json> marked = events(step);
  const auto angles = angles_of(marked);
  step.check(angles.size() == 2, "{} goc may", angles.size());
  if (angles.size() < 2) return fail("no angle");
  const std::string& path = angles[1].second;
  std::ifstream file(path, std::ios::binary);
  const std::string bytes(std::istreambuf_iterator<char>(file), {});
  size_t fragments = 0;
  // In a fragmented MP4 each fragment begins with a box named "moof". The name is counted in the
  // raw bytes, without parsing the file.
  for (size_t at = 0; (at = bytes.find("moof", at)) != std::string::npos; ++at) ++fragments;
  // 61 fragments over an event of 4 s are a little more than 15 a second.
  step.check_speed(machine, fragments >= 61, "clip camera: {} byte, manh {}, {}", bytes.size(), fragments, shown(probe_mp4(path)));

  // Angles count from 0 here, so 1 is the camera, the same as angles[1].
  TRY(command(step, "replay_cmd", {{"cmd", "play"}, {"id", marked[0]["id"]}, {"speed", 1}, {"angle", 1}}));
  const bool plays = wait_until([&] {
    const auto report = clip_report(step, path);
    // Being on Program is not enough: the picture must have moved past 0.3 s.
    return plays_replay(step) && report && report->position_now() > 0.3 && report->playing;
  }, 5s);
  step.check(plays, "dang phat goc camera: {}", shown_pair(on_program(step)));
  see_program(step, "cam_angle.jpg");
  const auto start = Clock::now();
  const bool back = wait_until([&] {
    const auto state = read_channel(step);
    // Stricter than finding no replay: the very input from before has to be back.
    return state && state->program && state->program->cue->id == live->id;
  }, 12s);
  step.check(back, "het clip quay ve video: {} ({:.1f} s)", back, seconds_since(start));
  TRY(call(step, "ReplayStopRecording"));
  return {};
}

}  // namespace

Scenarios replay_scenarios() {
  static constexpr Scenario all[] = {
      {"replay", "Instant Replay", replay_returns},
      {"replay2", "Instant Replay mo rong", highlights_and_speed},
      {"replay3", "Replay: camera cuc bo, kenh A / B, moi goc, xuat MP4", cameras_and_channels},
      {"camreplay", "Replay theo goc may", window_as_camera},
  };
  return all;
}

}  // namespace zuno::scenario
