// How well films play on Program, and whether they follow the operator's hand; the delay of a picture; the playlist.

#include <algorithm>
#include <cmath>
#include <numeric>
#include <span>
#include <thread>

#include "base/log.h"
#include "containers/probe_mp4.h"
#include "control/playlist.h"
#include "engine/video_reports.h"
#include "engine/video_stats.h"
#include "output/channels.h"
#include "output/output_capture.h"
#include "platform/desktop.h"
#include "platform/picture_files.h"
#include "platform/web_window.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"
#include "state/log_ring.h"

namespace zuno::scenario {

namespace fs = std::filesystem;
using namespace std::chrono_literals;

namespace {

// The entry for Program's window on channel 0. It is looked up afresh on each call, so a caller
// that compares two moments must call twice.
std::optional<VideoStatsEntry> reports(Step& step) {
  return get_video_stats(window_label("program", *get_channel(step.app, 0)));
}

// Gives 0 when no film stands on Program, so a wait for a small position cannot tell that from a
// film at its start. Where it matters, ask is_playing as well.
double position(Step& step) {
  const auto time = program_video(step);
  return time ? time->position : 0;
}
bool is_playing(Step& step) {
  const auto time = program_video(step);
  return time && time->playing;
}

// One row of the table, and its details; an error becomes a row too.
Result<> measure_film(Step& step, const std::string& path, int number, std::string& details) {
  const std::string file = fs::path(path).filename().string();
  // Cues left from an earlier measurement of this path go first. try_controls later finds its cue
  // by path and takes the first match, which should be the one added here.
  for (const CuePtr& earlier : step.app.shared->cues()) {
    if (earlier->source == path) TRY(command(step, "remove_cue", {{"id", earlier->id.text()}}));
  }
  const CuePtr cue = TRY(add_inputs(step, {path}))[0];
  TRY(preview(step, cue));
  size_t earlier = 0;  // reports of the same film, from the last time that it was measured
  // True once the page has reported on this film since the last measurement. With 15 old seconds
  // in the history, a size of 15 does not count and 16 does.
  const auto here = [&](const std::optional<VideoStatsEntry>& entry) {
    return entry && entry->last.src.ends_with(file) && entry->history.size() > earlier;
  };
  // While earlier is still 0, any history of this film counts as here. The lambda holds earlier by
  // reference, so from now on it asks for reports beyond these.
  if (const auto before = reports(step); here(before)) earlier = before->history.size();
  // The clock starts before TAKE and stops at the first report. As the page reports once a second,
  // the figure holds the wait for that report too, not just the time to the first frame.
  const auto start = std::chrono::steady_clock::now();
  TRY(take(step));
  wait_until([&] { return here(reports(step)); }, 7s);
  const auto take_ms =
      std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start).count();
  // A film that the page cannot play gets its row here and the function returns success. An error
  // would make video_quality write a second row for the same film.
  if (const auto entry = reports(step); here(entry) && entry->last.error) {
    step.passed = false;
    step.report +=
        fmt::format("| {} | | | | | | | | **KHÔNG PHÁT ĐƯỢC** (MediaError {}) |\n", file, *entry->last.error);
    return {};
  }

  const MachineTime machine;
  // Long enough for about twelve reports. The machine is watched over this stretch alone and asked
  // straight after it, so the work before and after does not count.
  std::this_thread::sleep_for(12300ms);
  const bool had_time = !machine.was_short();
  const std::string waited = Step::busy_machine(machine);
  const auto entry = reports(step);
  if (!here(entry)) return fail("chua co so lieu");
  std::vector<uint32_t> rates, gaps, drawn;
  // Skips the seconds of earlier measurements. The check of here above guarantees that at least
  // one element stands at this place.
  const auto first = entry->history.begin() + static_cast<ptrdiff_t>(earlier);
  for (const VideoStats& second : std::ranges::subrange(first, entry->history.end())) {
    // Seconds in which the film stood still would pull the mean down without saying anything about
    // smoothness.
    if (!second.playing) continue;
    rates.push_back(second.presented);
    gaps.push_back(second.max_gap_ms);
    drawn.push_back(second.raf);
  }
  // The first second is left out of both the mean and the longest gap below. With a single report
  // nothing would remain, and the mean would divide by zero.
  if (rates.size() < 2) return fail("chua co so lieu");
  const VideoStats& last = entry->last;
  // Both counters run on in the page, so the first report of this run is subtracted: 30 frames
  // then and 390 now make 360 counted. The min keeps the difference from going below zero if a
  // counter began anew, and counted is at least 1.
  const uint64_t counted = std::max<uint64_t>(last.total - std::min(first->total, last.total), 1),
                 dropped = last.dropped - std::min(first->dropped, last.dropped);
  const std::span whole = std::span(rates).subspan(1);  // the film began within the first second
  const double mean = std::accumulate(whole.begin(), whole.end(), 0.0) / double(whole.size());
  const uint32_t longest = *std::ranges::max_element(gaps.begin() + 1, gaps.end());
  // The film's own rate is worked out from what the page counted: 360 frames at 12.0 s give 30. It
  // stays 0 when frames or duration are unknown, and then the film cannot be judged smooth.
  const int own_rate =
      last.total && last.duration > 0 ? int(std::lround(double(last.total) / std::max(last.time, 0.001))) : 0;
  see_program(step, fmt::format("v{}_playing.png", number));

  // Pause, on again, back to the start, and from there once more. The page's reports come once a second.
  TRY(press(step, Action::PlayPause));
  // Only after the page has reported a standstill are the two positions compared. They lie 1.2 s
  // apart, more than the interval between reports, so the second does not simply repeat the first.
  const bool stands = wait_until([&] { return !is_playing(step); }, 10s);
  const double p1 = position(step);
  std::this_thread::sleep_for(1200ms);
  const double p2 = position(step);
  const bool paused = stands && std::abs(p2 - p1) < 0.05;
  TRY(press(step, Action::PlayPause));
  // Measured from where the film stood, not from zero, so that only real progress after the second
  // press counts.
  const bool resumed = wait_until([&] { return position(step) > p2 + 0.8; }, 10s);
  const double p3 = position(step);
  TRY(press(step, Action::PrevStep));
  const bool at_start = wait_until([&] { return position(step) < 0.5; }, 10s);
  const double p4 = position(step);
  TRY(press(step, Action::NextStep));
  const bool again = wait_until([&] { return position(step) > 0.8 && is_playing(step); }, 10s);
  const double p5 = position(step);
  // A black picture after the replay would mean that the film runs without being seen. The
  // brightness is tested again on the picture handed back, so the verdict does not depend on how
  // the wait ended.
  const Picture after = TRY(see_program(step, fmt::format("v{}_after_replay.png", number),
                                        [](const Picture& seen) { return brightness(seen.average({})) > 30; }));
  const bool picture = brightness(after.average({})) > 30;

  // Three limits together: 95 % of the own rate, at most 1 % of frames dropped, and no gap longer
  // than three frames plus 20 ms. For 30 frames a second that is a mean of 28.5 and a gap below
  // 120 ms; for 60 it is 57 and 70 ms.
  const bool smooth = own_rate > 0 && mean >= 0.95 * own_rate && dropped * 100 <= counted &&
                      longest < 20u + 3000u / uint32_t(std::max(own_rate, 1));
  const bool controls = picture && paused && resumed && at_start && again;
  // Processors alone draw no 60 full pictures a second.
  const bool needs_card = !has_render_device() && own_rate > 30;
  // One failed film keeps the whole step failed. A jerky film is excused on a busy machine or
  // without a graphics card above 30 frames a second; faulty controls are never excused. The row
  // says that it jerked either way, and the details give the reason.
  step.passed = step.passed && controls && (smooth || !had_time || needs_card);
  if (!smooth && (!had_time || needs_card))
    details += fmt::format("- BO QUA: {}: GIẬT{}\n\n", file, had_time ? " (may khong co card do hoa)" : waited);
  // With an error code, file_size does not throw when the file cannot be read, so the row is still
  // written.
  std::error_code ignored;
  const double megabytes = double(fs::file_size(path, ignored)) / (1 << 20);
  const auto ok = [](bool good) { return good ? "OK" : "LỖI"; };
  step.report +=
      fmt::format("| {} ({:.1f} MB) | {}×{} | {} ms | {:.1f} / {} (gốc {}) | {}/{} | {} ms | {} | {} | {} |\n", file,
                  megabytes, last.width, last.height, take_ms, mean, *std::ranges::min_element(whole), own_rate,
                  dropped, counted, longest, ok(paused && resumed), ok(at_start && again),
                  !smooth    ? "**GIẬT**"
                  : controls ? "**MƯỢT**"
                             : "mượt, lỗi điều khiển");
  details += fmt::format(
      "### {}\n\n- TAKE → Program: {} ms; lên hình sau khi cửa sổ nhận lệnh {} ms\n- FPS từng giây: {}\n- rAF/s: {}\n- "
      "Hở dài nhất từng giây (ms): {}\n"
      "- Pause: {:.2f}s → {:.2f}s ({}); Resume: {:.2f}s ({}); Về đầu: {:.2f}s ({}); Phát lại: {:.2f}s ({})\n- Ảnh: "
      "`v{}_playing.png`, `v{}_after_replay.png`\n\n",
      file, take_ms, last.first_frame_ms.value_or(0), fmt::join(rates, ", "), fmt::join(drawn, ", "),
      fmt::join(gaps, ", "), p1, p2, paused ? "dừng" : "KHÔNG dừng", p3, resumed ? "chạy tiếp" : "KHÔNG chạy", p4,
      at_start ? "ok" : "sai", p5, again ? "ok" : "sai", number, number);
  step.app.engine->send(request::EndProgram{first_screen(step)});
  return {};
}

// The transport under Program, on one of the films.
Result<> try_controls(Step& step, const std::string& path) {
  // Relies on measure_film having added the cue, under exactly the same path string. The vector
  // must outlive cue, which is a reference into it.
  const std::vector<CuePtr> cues = step.app.shared->cues();
  const auto found = std::ranges::find(cues, path, &Cue::source);
  if (found == cues.end()) return fail("chua co cue");
  const CuePtr& cue = *found;
  // A failed row marks the step as failed but does not end it, so the remaining controls are still
  // tried.
  const auto row = [&](bool good, std::string_view label, const std::string& detail) {
    step.passed = step.passed && good;
    step.report += fmt::format("| {} | {} | {} |\n", label, good ? "PASS" : "**FAIL**", detail);
  };
  // The command's own result is dropped on purpose: whether it worked is seen in the wait that
  // follows it. With program false the order goes to Preview.
  const auto control = [&](VideoOp op, bool program = true) {
    const Json value = record_to_json(op);
    (void)command(step, "video_ctl", {{"ch", 0}, {"program", program}, {"op", value}, {"cue", cue->id.text()}});
  };
  // The page's reports come once a second: what holds then is waited for, a little longer on a busy machine.
  const auto plays_from = [&](double from, double to) {
    return wait_until([&] { return is_playing(step) && position(step) >= from && position(step) < to; }, 10s);
  };

  TRY(preview(step, cue));
  control(VideoSeek{8}, false);
  // Gives the seek in Preview a moment to arrive before TAKE carries the film over.
  std::this_thread::sleep_for(300ms);
  TRY(take(step));
  const bool from_choice = plays_from(8, 11);
  row(from_choice, "TAKE bắt đầu từ vị trí chọn ở Preview (8 s)", fmt::format("Program ở {:.2f} s", position(step)));
  control(VideoSeek{3});
  const bool sought = plays_from(3, 6);
  row(sought, "Tua Program tới 3 s (đang phát tiếp)", fmt::format("{:.2f} s", position(step)));

  control(VideoLoop{true});
  const double duration = program_video(step)->duration;
  // One second before the end, or the start if the film is shorter than that.
  control(VideoSeek{std::max(duration - 1, 0.0)});
  // The film must be seen near its end first, so that a position below 3 s afterwards means that
  // it came round. In a film of 30 s the jump goes to 29 s and this wait ends beyond 28.5 s.
  wait_until([&] { return position(step) > duration - 1.5; }, 10s);
  const bool looped = plays_from(0, 3);
  row(looped, "Bật Lặp: hết video tự quay về đầu",
      fmt::format("loop={} t={:.2f}/{:.1f} s", reports(step)->last.looped, position(step), duration));
  control(VideoLoop{false});
  control(VideoSeek{std::max(duration - 1, 0.0)});
  // Both halves are needed: a film stopped midway is not playing either, and a film still running
  // passes through the last half second too.
  const bool stopped = wait_until([&] { return !is_playing(step) && position(step) > duration - 0.5; }, 15s);
  row(stopped, "Tắt Lặp: hết video dừng ở khung cuối",
      fmt::format("loop={} playing={} t={:.2f} s", reports(step)->last.looped, is_playing(step), position(step)));

  // Returns a copy, since reports hands back a temporary; a reference into it would not outlive
  // the call.
  const auto sound = [&] { return reports(step)->last; };
  const auto has_volume = [&](double volume) { return std::abs(sound().volume - volume) < 0.02; };
  // The film must still stand at its end from the row before. The order of these rows is part of
  // the test: here the volume must not wake it, and the seek to 2 s after that must.
  control(VideoVolume{40});
  const bool quieter = wait_until([&] { return has_volume(0.4); }, 10s);
  row(quieter && !is_playing(step), "Đổi âm lượng khi video đã hết: không tự phát lại",
      fmt::format("playing={} volume={:.2f}", is_playing(step), sound().volume));
  control(VideoSeek{2});
  const bool plays_again = plays_from(2, 5);
  row(plays_again, "Tua lại sau khi hết: phát tiếp từ điểm tua", fmt::format("{:.2f} s", position(step)));
  control(VideoMute{true});
  // Seen as muted before the sound is switched on again. Both orders within one second could fall
  // between two reports, and the muted state would never show.
  const bool muted = wait_until([&] { return sound().muted; }, 10s);
  control(VideoMute{false});
  control(VideoVolume{100});
  const bool heard = wait_until([&] { return !sound().muted && has_volume(1); }, 10s);
  row(muted && heard, "Tắt tiếng / bật lại, âm lượng 100%",
      fmt::format("muted khi tắt={}, sau={}, volume={:.2f}", muted, sound().muted, sound().volume));
  // Looked up again by its id, because cue was fetched before the loop was switched on and off. A
  // cue that is gone fails the row.
  const CuePtr stored = step.app.shared->find_cue(cue->id);
  row(stored && !stored->loop_video, "Trạng thái Lặp giữ theo cue (đã tắt ở trên)",
      shown(stored ? std::optional(stored->loop_video) : std::nullopt));
  return {};
}

}  // namespace

// Measures each film in turn, then tries the transport on the first one, then times the Program
// pane. A film that fails becomes a row and the next one follows, while an error from the
// transport ends the scenario. At least one path is needed.
static Result<> video_quality(Step& step) {
  const ShowBefore before(step);
  const Rect window = place_measured_output(step);
  step.report = fmt::format(
      "# Video eval\n\n{}  \nOutput: {}x{} @ {},{}\n\n"
      "| Tệp | Độ phân giải | Lên hình sau TAKE | FPS thực (TB / thấp nhất) | Khung rơi | Hở dài nhất | Pause/Resume | "
      "Về đầu | Kết quả |\n"
      "|---|---|---|---|---|---|---|---|---|\n",
      local_time(), window.w, window.h, window.x, window.y);
  log_info("zuno::selftest", "EVALVIDEO dau ra {},{} {}x{}", window.x, window.y, window.w, window.h);
  std::string details;
  int number = 0;
  std::vector<std::string> paths;
  // Made absolute once, here, because both measure_film and try_controls compare the path with a
  // cue's source as plain text.
  for (const std::string& path : step.arguments) paths.push_back(fs::absolute(path).string());
  for (const std::string& path : paths) {
    log_info("zuno::selftest", "EVALVIDEO bat dau {}", path);
    if (auto done = measure_film(step, path, ++number, details); !done) {
      step.passed = false;
      step.report +=
          fmt::format("| {} | | | | | | | | LỖI: {} |\n", fs::path(path).filename().string(), done.error().full());
    }
    log_info("zuno::selftest", "EVALVIDEO xong {}", path);
  }
  // The details were gathered apart and follow only now, since text between the rows would break
  // the table.
  step.report += "\n" + details + "## Điều khiển\n\n| Kiểm thử | Kết quả | Chi tiết |\n|---|---|---|\n";
  TRY(try_controls(step, paths.front()));

  std::vector<int64_t> times;
  for (int i = 0; i < 20; ++i) {
    const auto start = std::chrono::steady_clock::now();
    // Not capture_output_jpeg: it packs a picture that stands only once.
    const auto seen = capture_output(*get_channel(step.app, 0), 860, 484);
    const auto pane = seen ? encode_jpeg(*seen, 85) : fail("frame");
    // The first round is also timed while it keeps its picture. The median gives such a single
    // slow round no weight.
    if (i == 0 && pane) step.keep("o_program_pane.jpg", *pane);
    times.push_back(
        std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start).count());
  }
  std::ranges::sort(times);
  // After sorting, element 10 of 20 is the upper of the two middle values.
  step.report += fmt::format(
      "\n**Ô Program trên màn điều khiển**: mỗi khung chụp + nén mất ~{} ms (trung vị 20 lần, 860×484)\n", times[10]);
  log_info("zuno::selftest", "EVAL VIDEO xong: {}", (step.evidence / "REPORT.md").string());
  return {};
}

static Result<> picture_delay(Step& step) {
  place_output(step);
  const CuePtr film = TRY(edit_input(step, TRY(add_inputs(step, {"video/v1080p30_h264.mp4"}))[0], [](Cue& cue) {
    // Looped, so that fresh frames keep coming however long the waits below take. The layout has
    // to be assigned before its delay can be set.
    cue.loop_video = cue.muted = true;
    cue.layout = InputLayout{};
    cue.layout->delay = 700;
  }));
  TRY(show_on_program(step, film));

  // The age of the frame on the page's canvas; what else there is to say in words.
  const std::string label = window_label("program", *get_channel(step.app, 0));
  // Yields a number of milliseconds, or a word: nocanvas without the canvas, nodelay when the
  // canvas carries no time of its frame. A script that fails gives an empty Json, which counts as
  // no reading below.
  const auto age = [&] {
    return evaluate_script(
               label,
               "(() => { const canvas = document.querySelector('canvas.key'); if (!canvas) return 'nocanvas';"
               " return canvas._shownAt ? Math.round(performance.now() - canvas._shownAt) : 'nodelay'; })()")
        .value_or(Json());
  };
  std::vector<int> ages;
  // From 50 ms under to 120 ms over the 700 ms that were set.
  const auto in_time = [](int ms) { return ms >= 650 && ms <= 820; };
  wait_until(
      [&] {
        const double now = age().number_or(-1);
        if (now >= 0) ages.push_back(int(now));
        // Ends at three good readings in a row: 900, 710, 705, 720 stops after the fourth. The
        // size is asked first, as end() - 3 would otherwise lie before the beginning.
        return ages.size() >= 3 && std::all_of(ages.end() - 3, ages.end(), in_time);
      },
      30s);
  step.note("do: {}", fmt::join(ages, " | "));
  // Taken over all readings, so it must come before the older ones are erased. A picture that is
  // late at first is forgiven, but one younger than 650 ms means that the delay did not hold.
  const bool too_early = std::ranges::any_of(ages, [](int ms) { return ms < 650; });
  if (ages.size() > 3) ages.erase(ages.begin(), ages.end() - 3);
  step.check(ages.size() == 3 && std::ranges::all_of(ages, in_time) && !too_early,
             "tuoi khung dang hien khi tre 700 ms: {}", shown(ages));
  TRY(see_program(step, "delay.jpg"));

  // A new layout replaces the old one, which also removes the 700 ms. After the wait the state is
  // read once more and returned whatever it is, so that the message can show what stood there
  // instead.
  const auto becomes = [&](std::string_view expected, bool deinterlace) -> Result<std::string> {
    TRY(edit_input(step, film, [&](Cue& cue) {
      cue.layout = InputLayout{};
      cue.layout->deinterlace = deinterlace;
    }));
    wait_until([&] { return age().text_or("") == expected; }, 10s);
    return age().text_or("");
  };
  // Delay off comes first, while the canvas of the delayed picture is still there to disappear.
  // Deinterlacing must then bring a canvas back, this time without a time on it.
  const std::string off = TRY(becomes("nocanvas", false)), deinterlaced = TRY(becomes("nodelay", true));
  step.check(off == "nocanvas" && deinterlaced == "nodelay", "tat tre: {}; khu xen ke: {}", off, deinterlaced);
  return {};
}

// What stands on Program, each with the seconds since the playlist was started.
struct Shown {
  float time;
  std::string name;
};

// A dash stands for an empty Program and also for a cue that is no longer in the list.
static std::string name_on_program(Step& step) {
  const auto state = read_channel(step);
  const CuePtr cue = state && state->program ? step.app.shared->find_cue(state->program->cue->id) : nullptr;
  return cue ? cue->display_name : "-";
}

// Until the playlist has ended. The film is moved to its last second.
static std::vector<Shown> watch_playlist(Step& step, const CuePtr& film) {
  // Gives up after 40 s even if the playlist still runs, so the caller has to ask for its state
  // again.
  const auto start = std::chrono::steady_clock::now();
  std::vector<Shown> log;
  bool moved = false;
  wait_until(
      [&] {
        const std::string name = name_on_program(step);
        const float time = std::chrono::duration<float>(std::chrono::steady_clock::now() - start).count();
        // Only changes are logged, with the time at which a name was first seen. An item that came
        // back later would get a second entry and so upset the expected order.
        if (log.empty() || log.back().name != name) log.push_back({time, name});
        // The jump waits until the film has really begun. moved becomes true only if the order
        // succeeded, so a failed one is tried again at the next look.
        if (name == film->display_name && !moved && is_playing(step) && position(step) > 0.5) {
          const auto info = probe_mp4(film->source);
          // An unknown duration counts as 0, and the max turns that into a jump to the start.
          const double last_second = std::max((info ? info->duration_secs : 0) - 1, 0.0);
          moved = step.app.functions.run("SetPosition", "", fmt::format("{:.1f}", last_second)).has_value();
        }
        return !playlist_status().running;
      },
      40s);
  return log;
}

static Result<> playlist_runs_the_show(Step& step) {
  place_output(step);
  const auto files = TRY(add_inputs(step, {"heavy_photo.jpg", "video/v1080p30_h264.mp4"}));
  const CuePtr photo = files[0], film = files[1];
  TRY(command(step, "add_generated", {{"kind", "bars"}, {"color", ""}, {"color2", ""}, {"name", "Bars"}}));
  // The command does not hand back its cue, so the newest one is taken from the end of the list.
  // This has to happen before the next input is added.
  const CuePtr bars = step.app.shared->cues().back();
  const CuePtr blue = TRY(add_colour(step, "#1d4ed8", "Xanh"));

  Playlist playlist;
  // The times differ so that each item ends in its own way: the photo is held for 2 s and checked
  // below, while the film carries 0 and is followed to its end. Only the second item fades, and
  // the second run looks at that.
  playlist.items = {{photo->id.text(), 2, "Cut"}, {bars->id.text(), 1.5, "Fade"}, {film->id.text(), 0, "Cut"}, {blue->id.text(), 1, "Cut"}};
  TRY(command(step, "playlist_set", {{"playlist", record_to_json(playlist)}}));

  const MachineTime machine;
  TRY(step.app.functions.run("StartPlayList", "", ""));
  // Read at once, because the playlist should have ended by the time watch_playlist returns.
  const bool started = playlist_status().running;
  const std::vector<Shown> log = watch_playlist(step, film);
  std::vector<std::string> told, names;
  for (const Shown& entry : log) {
    told.push_back(fmt::format("{:.1f}s {}", entry.time, entry.name));
    // Gaps with nothing on Program stay in the message but do not count in the order.
    if (entry.name != "-") names.push_back(entry.name);
  }
  step.check(names == std::vector<std::string>{"heavy_photo", "Bars", "v1080p30_h264", "Xanh"}, "thu tu len Program: {}", shown(told));
  const bool stopped = !playlist_status().running;
  step.check(started && stopped, "dang chay: {}, tu dung khi het: {}", started, stopped);
  const auto since = [&log](std::string_view name) { return std::ranges::find(log, name, &Shown::name); };
  if (since("heavy_photo") != log.end() && since("Bars") != log.end()) {
    // From the first sight of the photo to the first sight of Bars: 0.3 s and 2.4 s give 2.1 s,
    // within the limits of 1.6 and 3.2.
    const float held = since("Bars")->time - since("heavy_photo")->time;
    step.check_speed(machine, held >= 1.6 && held < 3.2, "anh giu {:.1f} s (dat 2 s)", held);
  }

  OutputSettings settings;
  // A fade this long leaves time to stop the playlist and photograph the picture halfway.
  settings.fade_ms = 10000;
  place_output(step, settings);
  // What the first run left on Program serves as the reference by which the photo is recognised
  // when it arrives.
  const Picture last = TRY(see_program(step, "last.jpg"));
  TRY(step.app.functions.run("StartPlayList", "", ""));
  wait_until([&] { return name_on_program(step) == "heavy_photo"; }, 10s);
  const Picture first = TRY(see_program(step, "first.jpg", [&](const Picture& seen) { return seen.difference(last) > 20; }));
  std::optional<Picture> half;
  {
    // Lives until the picture halfway has been taken; the closing brace ends it before the full
    // picture of Bars is awaited.
    const HeldTransition fade(window_label("program", *get_channel(step.app, 0)));
    TRY(step.app.functions.run("NextPlayListEntry", "", ""));
    const bool next = wait_until([&] { return name_on_program(step) == "Bars"; }, 10s);
    // Counted from 0, so 1 is the second item and the message adds one. It is read before Stop,
    // while the playlist still stands on that item.
    const uint64_t index = playlist_status().index;
    const std::string name = name_on_program(step);
    // Bars has only 1.5 s in the playlist. Stopping here keeps the film from taking its place
    // while the fade is being photographed.
    TRY(step.app.functions.run("StopPlayList", "", ""));
    const bool running = playlist_status().running;
    step.check(next && index == 1 && !running, "Next -> {} (muc {}), Stop -> dang chay {}", name, index + 1, running);
    // The low limit of 5 asks only that the picture has begun to leave the photo; how far it went
    // is judged below.
    half = TRY(see_still_program(step, "fade.jpg", [&](const Picture& seen) { return seen.difference(first) > 5; }, 8s));
  }
  const Picture second = TRY(see_still_program(step, "bars.jpg", [&](const Picture& seen) { return seen.difference(first) > 20; }));
  // The picture halfway must be more than a fifth of the whole distance from both ends. With 100
  // between photo and Bars, 45 and 55 pass; a plain cut would put it at nearly 0 from Bars and
  // fail.
  const double way = second.difference(first), from = half->difference(first), to = half->difference(second);
  step.check(from > way / 5 && to > way / 5, "chuyen canh Fade cua muc 2: giua chung cach hinh truoc {:.0f}, hinh sau {:.0f}", from, to);

  in_console("void openPlaylist()");
  const bool open = wait_for_console("document.getElementById('dlgPlaylist').open", 5s);
  // The photograph comes first in the condition, so it is taken even when the dialog did not open.
  step.note("hop thoai: {}", photograph_console(step, "playlist.jpg") && open);
  return {};
}

Scenarios playback_scenarios() {
  static constexpr Scenario all[] = {
      {.id = "video", .title = "Video eval", .run = video_quality, .arguments = 1, .any_number = true},
      {"vdelay", "Tre hinh / khu xen ke", picture_delay},
      {"playlist", "Playlist", playlist_runs_the_show},
  };
  return all;
}

}  // namespace zuno::scenario
