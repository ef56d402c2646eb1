// Films on Program: playing, marks, fading from one to the other, copies of what the pages cannot play.

#include <cmath>
#include <thread>

#include "containers/probe_mp4.h"
#include "engine/video_reports.h"
#include "engine/video_stats.h"
#include "media/video_copies.h"
#include "output/channels.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

using namespace std::chrono_literals;

namespace {

// Gives the latest report of the film in channel 0's Program window, or nothing while no report
// exists for that window. Callers poll it, so an empty result means "not yet" and not a failure.
// Channel 0 must exist, since its pointer is followed without a test.
std::optional<VideoStats> program_stats(Step& step) {
  auto entry = get_video_stats(window_label("program", *get_channel(step.app, 0)));
  if (!entry) return std::nullopt;
  return entry->last;
}

// Sums the differences of the three colour parts, so (10, 20, 30) and (20, 10, 60) are 10 + 10 +
// 30 = 50 apart. The fade scenario measures both stillness and mixture with it.
int distance(const Rgb& one, const Rgb& other) {
  const auto [r, g, b] = one;
  const auto [r2, g2, b2] = other;
  return std::abs(r - r2) + std::abs(g - g2) + std::abs(b - b2);
}

// The lower right corner, where the films stand still.
Rgb corner_of(const Picture& seen) { return seen.average({80, 80, 95, 95}).value_or(Rgb()); }

// The player's word that it plays is not yet a picture.
Result<> check_screen(Step& step) {
  // The same test serves for the wait and for the verdict: the picture that comes back is judged
  // once more, so the check rests on what was really photographed.
  const auto has_light = [](const Picture& seen) { return lit_samples(seen.pixels()) > 5; };
  const bool lit = has_light(TRY(see_program(step, "program.jpg", has_light)));
  step.check(lit, "man chieu co hinh: {}", lit);
  return {};
}

// Looks the cue up anew by its id, because the caller's pointer dates from when the film was
// added. The text is empty both for a cue without issues and for one that is gone; conversion()
// waits for it to become non-empty.
std::string issues_of(Step& step, const CuePtr& cue) {
  const CuePtr stored = step.app.shared->find_cue(cue->id);
  return stored ? fmt::format("{}", fmt::join(stored->issues, " / ")) : "";
}

}  // namespace

// Follows one film from file to screen: the probe's facts, the cue's health, six seconds of
// reports, then two verdicts, one from the player's numbers and one from a photograph.
static Result<> play(Step& step) {
  step.quoted_log = {"ideo", "codec"};
  const std::string& file = step.arguments[0];
  step.note("tep: {} {}", file, shown(probe_mp4(file)));
  const CuePtr film = TRY(add_inputs(step, {file}))[0];
  // The result of this wait is ignored: after 10 s the scenario goes on with whatever health the
  // cue has, and the note below records it.
  wait_until([&] { return step.app.shared->find_cue(film->id)->health != CueHealth::Unknown; }, 10s);
  step.note("cue: {} {}", shown(step.app.shared->find_cue(film->id)->health), issues_of(step, film));
  TRY(show_on_program(step, film));

  // These six samples are only noted for the reader. A second without a report is no failure; the
  // verdict is left to the wait after the loop.
  for (int second = 1; second <= 6; ++second) {
    std::this_thread::sleep_for(1s);
    const auto last = program_stats(step);
    if (!last) {
      step.note("{}s: (chua co so lieu)", second);
      continue;
    }
    step.note("{}s: {}x{} t={:.2f}/{:.2f} playing={} presented={} dropped={} first={} err={}", second, last->width,
              last->height, last->time, last->duration, last->playing, last->presented, last->dropped,
              shown(last->first_frame_ms), shown(last->error));
  }
  // A busy machine may need longer to get there.
  const auto plays = [&] {
    // All conditions must hold in one and the same report. A time above 2 s shows that the film
    // has moved on from its start, which the playing flag alone would not.
    const auto now = program_stats(step);
    return now && now->playing && !now->error && now->width > 0 && now->time > 2;
  };
  const bool playing = wait_until(plays, 30s);
  step.check(playing, "dang phat: {}", playing);
  return check_screen(step);
}

// Tests a film looping between its marks, then the same film stopping at mark out once the loop is
// off, then the colour correction of a still picture, and last the dialog of that picture's cue.
static Result<> marks(Step& step) {
  place_output(step);
  const auto cues = TRY(add_inputs(step, {"video/v1080p30_h264.mp4", "selftest_red_green.png"}));
  // The marks are set before the film goes to Program, so that it is played with them from the
  // beginning.
  const CuePtr film = TRY(edit_input(step, cues[0], [](Cue& cue) {
    cue.mark_in = 2;
    cue.mark_out = 4;
    cue.loop_video = cue.muted = true;
  }));
  step.check(film->mark_in == 2 && film->mark_out == 4, "luu: mark_in {} mark_out {} loop {}", film->mark_in,
             film->mark_out, film->loop_video);

  TRY(show_on_program(step, film));
  std::vector<double> positions;
  bool went_back = false, inside = true, in_time = true;
  const MachineTime machine;
  // The section is 2 s long, so nine samples a second apart span about four laps with some two
  // samples in each.
  for (int second = 0; second < 9; ++second) {
    std::this_thread::sleep_for(1s);
    const auto stats = program_stats(step);
    if (!stats) continue;
    const double position = std::round(stats->time * 10) / 10;
    // The first sample has none before it to compare with, and it is exempt from the bounds too. A
    // lap shows as a fall of more than 0.5 s: 3.4 followed by 2.4 counts, while 3.4 followed by
    // 3.0 does not.
    if (!positions.empty()) {
      went_back = went_back || position < positions.back() - 0.5;
      // The bounds are looser than the marks: 0.3 s before mark in, and below 1.2 s after mark
      // out.
      inside = inside && position >= 1.7;
      in_time = in_time && position <= 5.2;
    }
    positions.push_back(position);
  }
  step.check(inside && went_back, "lap trong doan 2-4 s, vi tri moi giay: {}; co quay ve dau doan: {}", shown(positions),
             went_back);
  // Overrunning mark out is judged apart from the looping itself, together with the machine's
  // timing, because a late jump back depends on speed.
  step.check_speed(machine, in_time, "quay ve dung luc: {}", in_time);

  step.app.engine->send(request::VideoControl{VideoLoop{false}, first_screen(step), true});
  // Two waits are needed: first the channel's own state must say that playback ended, then the
  // page's report, which trails it. Reading the statistics after the first alone could give a
  // position from before the stop.
  const auto stopped = wait_for_channel(
      step, [](const ChannelSnapshot& state) { return state.program && !state.program->info.playing; });
  // The page reports once a second.
  wait_until(
      [&] {
        auto stats = program_stats(step);
        return stats && !stats->playing;
      },
      5s);
  const auto stats = program_stats(step);
  // Stopping at mark out means a position between 3.2 and 4.8 s. The tuple keeps the absent values
  // apart, so the message shows which of the sources was missing.
  step.check(stopped && stats && std::abs(stats->time - 4) < 0.8, "khong lap: {}",
             shown(std::tuple(stats ? std::optional(stats->time) : std::nullopt,
                              stats ? std::optional(stats->playing) : std::nullopt,
                              stopped ? std::optional(stopped->program->info.playing) : std::nullopt)));

  // Left and right exchanged, darker, red turned to green and green to blue.
  const CuePtr picture = TRY(edit_input(step, cues[1], [](Cue& cue) {
    cue.layout = InputLayout{};
    cue.layout->brightness = 0.6f;
    cue.layout->hue = 120;
    cue.layout->flip_h = true;
  }));
  TRY(show_on_program(step, picture));
  // The left now has to be mostly blue and the right mostly green, which takes both the flip and
  // the turn of hue. The upper limit of 190 on the right's green tests the dimming. An area
  // without an average counts as not corrected yet.
  const auto corrected = [](const Picture& seen) {
    const auto left = seen.average({10, 40, 40, 60}), right = seen.average({60, 40, 90, 60});
    if (!left || !right) return false;
    const auto [r1, g1, b1] = *left;
    const auto [r2, g2, b2] = *right;
    return b1 > r1 + 30 && b1 > g1 && g2 > r2 + 30 && g2 > b2 && g2 < 190;
  };
  const Picture seen = TRY(see_program(step, "colour.jpg", corrected));
  step.check(corrected(seen), "chup anh lat ngang + toi + doi sac: Some(true), trai {}, phai {}",
             shown(seen.average({10, 40, 40, 60})), shown(seen.average({60, 40, 90, 60})));

  // The void drops the value of the call, so the script yields nothing to wait for; the open
  // dialog is awaited separately.
  in_console(fmt::format("void editCue(S.show.cues.find((c) => c.id === '{}'))", picture->id.text()));
  const bool open = wait_for_console("document.getElementById('dlgCue').open");
  step.check(open && photograph_console(step, "dialog.jpg"), "hop thoai video: {}", open);
  return {};
}

// Fades from film A to film B and slowly back again. The first fade must leave A paused on Preview
// with its position and loop; the second must show a mixture midway and let A run on from that
// position. Takes two films as arguments.
static Result<> video_fade(Step& step) {
  place_output(step);
  auto films = TRY(add_inputs(step, step.arguments));
  // In other colours, so that a mixture of the two can be told from either.
  films[1] = TRY(edit_input(step, films[1], [](Cue& cue) {
    cue.layout = InputLayout{};
    cue.layout->hue = 180;
  }));
  // With the swap on, the film that leaves Program lands on Preview. The wait for is_back below
  // depends on it.
  step.app.shared->settings.lock()->swap_on_take = true;
  TRY(show_on_program(step, films[0]));
  // The colour of A's corner is taken only once it is brighter than 60, so a black screen before
  // the first frame cannot become the reference.
  const Rgb first = corner_of(TRY(see_program(step, "first.jpg", [](const Picture& seen) { return brightness(corner_of(seen)) > 60; })));
  step.app.engine->send(request::VideoControl{VideoLoop{true}, first_screen(step), true});
  // The inner function outlives this call, so it copies the position and holds only the step by
  // reference.
  const auto running = [&](double from) {
    return [&step, from] {
      const auto time = program_video(step);
      return time && time->playing && time->position > from;
    };
  };
  // A must be past 4 s before the fade, so that the mark kept on Preview can be told from a film
  // put back to its start; the check below wants more than 3 s.
  if (!wait_until(running(4), 40s)) return fail("video A khong chay");

  TRY(preview(step, films[1]));
  TRY(take(step, Transition::Fade));
  const auto is_back = [&](const ChannelSnapshot& state) {
    return state.preview && state.preview->cue->id == films[0]->id && state.preview->info.state == SessionState::Ready;
  };
  const auto faded = TRY(wait_for_channel(step, is_back));
  const BusState& left = *faded.preview;
  const auto* film = std::get_if<RenderVideo>(&left.render);
  // If Preview does not render a video the mark is -1, which fails the check instead of breaking
  // it.
  const double mark = film ? film->seek_to : -1;
  const bool looped = left.info.video && left.info.video->looped;
  const bool kept = looped && mark > 3 && !left.info.playing;
  step.check(kept, "sau FADE: Program={}, Preview={}, moc video Preview={:.1f} s, lap={}, dang phat={} -> {}",
             faded.program->cue->display_name, left.cue->display_name, mark, looped, left.info.playing,
             kept ? "DUNG (giu moc, giu lap, tam dung)" : "SAI");

  // The console's bar shows the time of the film that is on Program now, and it runs on.
  const std::string position =
      fmt::format("videoPosition('{}')?.t ?? -1", window_label("program", *get_channel(step.app, 0)));
  // Here -1 stands for a bar without a reading. With a mark of 5.0, a reading of 4.5 is still
  // taken for A's; 0.8 is accepted as B's, and the bar must then pass 1.8. If no such reading
  // comes, the second wait is skipped.
  double before = -1, after = -1;
  // It begins at its start; until then the bar shows where the first film was.
  const bool shows =
      wait_until([&] { return (before = in_console(position).number_or(-1)) >= 0 && before < mark - 1; }, 20s);
  const bool runs = shows && wait_until([&] { return (after = in_console(position).number_or(-1)) > before + 1; }, 20s);
  step.check(runs, "thanh thoi gian Program sau FADE: {:.1f} roi {:.1f}", before, after);
  step.note("ket luan thanh thoi gian: {}", runs ? "DUNG (hien va dang chay)" : "SAI (mat / dung)");

  OutputSettings settings;
  // Ten seconds leave time to photograph the fade while it is under way.
  settings.fade_ms = 10000;
  place_output(step, settings);
  // Taken before the second fade is asked for, so the time that passes since then is an upper
  // limit for how far A can have played on.
  const auto sent = std::chrono::steady_clock::now();
  Rgb second = first;
  auto since = sent;
  TRY(see_program(step, "second.jpg", [&](const Picture& seen) {  // the first fade may not be drawn to its end yet
    const auto now = std::chrono::steady_clock::now();
    // B's colour counts as settled when it is more than 40 from A's and has not moved by more than
    // 3 between pictures for over a second. Any larger step starts that second again.
    if (distance(second, corner_of(seen)) > 3) since = now;
    second = corner_of(seen);
    return distance(second, first) > 40 && now - since > 1s;
  }));
  // Sets the scale for the mixture: with the films 100 apart, a mixed corner must be more than 20
  // away from both.
  const int way = distance(first, second);
  step.check(way > 40, "hai video khac mau: {} va {}", shown(second), shown(first));
  {
    // Lives only in this block, so it is gone before the channel is read and A's progress is
    // judged.
    const HeldTransition fade(window_label("program", *get_channel(step.app, 0)));
    TRY(press(step, Action::Take, Transition::Fade));
    const auto is_mixed = [&](const Picture& seen) {
      return distance(corner_of(seen), first) > way / 5 && distance(corner_of(seen), second) > way / 5;
    };
    const Picture half = TRY(see_program(step, "fade.jpg", is_mixed, 15s));
    step.check(is_mixed(half) && fade.ms() == 10000, "giua chung FADE ({} ms) la hinh tron cua hai video: {}", fade.ms(), shown(corner_of(half)));
  }
  const auto back = TRY(read_channel(step));
  // The file name is compared as well, since the last report may still be about B.
  const auto is_first_film = [&] {
    const auto stats = program_stats(step);
    return stats && stats->playing && stats->src.ends_with(std::filesystem::path(films[0]->source).filename().string());
  };
  wait_until(is_first_film, 15s);
  const auto time = program_video(step);
  const double passed = std::chrono::duration<double>(std::chrono::steady_clock::now() - sent).count();
  const bool loops = back.program->info.video && back.program->info.video->looped;
  // A must have continued from its mark. With a mark of 5 s and 20 s passed, a position between
  // 4.5 and 25.5 s is accepted. The film has to be long enough not to start over by then, as that
  // would put it below the mark.
  const bool went_on = back.program->cue->id == films[0]->id && loops && time && time->playing &&
                       time->position > mark - 0.5 && time->position < mark + passed + 0.5;
  step.check(went_on, "FADE lai: Program={}, moc={:.1f} s, lap={}, dang phat={} -> {}", back.program->cue->display_name,
             time ? time->position : -1, loops, time && time->playing, went_on ? "DUNG (phat tiep, van lap)" : "SAI");
  return {};
}

// Adds a film that needs a copy, waits for the copy, and then checks that Program gets a picture
// from it.
static Result<> conversion(Step& step) {
  step.quoted_log = {"H.264", "codec", "Video"};
  const std::string& file = step.arguments[0];
  const auto video = probe_mp4(file);
  if (!video) return fail("khong doc duoc");
  step.note("tep: {} codec={} {:.1f} s", file, shown(video->codec), video->duration_secs);
  const CuePtr film = TRY(add_inputs(step, {file}))[0];
  wait_until([&] { return !issues_of(step, film).empty(); }, 10s);
  step.note("cue sau khi them: {}", issues_of(step, film));

  const auto start = std::chrono::steady_clock::now();
  const std::string& path = film->source;
  // The copy counts as ready when the resolver names a path other than the source. A film that
  // needs no copy would therefore use up the whole 240 s and fail.
  const bool converted = wait_until([&] { return resolve_playable_video(path) != path; }, 240s);
  step.check(converted, "chuyen ma: {} sau {:.0f} s -> {}", converted ? "XONG" : "CHUA XONG",
             std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count(),
             resolve_playable_video(path));
  // Waits for the cue to turn healthy before it is shown, as the finished copy and the cue's state
  // are separate signs.
  wait_until([&] { return step.app.shared->find_cue(film->id)->health == CueHealth::Ok; }, 10s);
  step.note("cue sau khi xong: {}", issues_of(step, film));

  TRY(show_on_program(step, film));
  // Size and time are both wanted: a size alone could come from a film that has not advanced.
  const auto has_picture = [&] {
    const auto stats = program_stats(step);
    return stats && stats->width > 0 && stats->height > 0 && stats->time > 0;
  };
  const bool seen = wait_until(has_picture, 20s);
  const auto stats = program_stats(step);
  std::optional<std::tuple<uint32_t, uint32_t, double, double>> facts;
  if (stats) facts = {stats->width, stats->height, stats->time, stats->duration};
  step.check(seen, "Program sau TAKE: {} -> {}", shown(facts), seen ? "CO HINH" : "KHONG CO HINH");
  return check_screen(step);
}

// Which codecs the pages can play: as streams, and picture by picture.
static Result<> codecs(Step& step) {
  // The answers come later, so the script itself yields 0 and leaves its text in window.codecs for
  // the wait below. A rejected query becomes "err" and does not stop the remaining ones.
  in_console(R"((async () => {
    const names = ['hvc1.1.6.L93.B0', 'hev1.1.6.L93.B0', 'hvc1.1.6.L120.90', 'avc1.640028'], decoders = [];
    for (const codec of names) {
      const config = {codec, codedWidth: 1920, codedHeight: 1080, hardwareAcceleration: 'prefer-hardware'};
      const answer = await VideoDecoder.isConfigSupported(config).catch(() => ({supported: 'err'}));
      decoders.push(codec + ':' + answer.supported);
    }
    const streams = names.map(codec => codec + ':' + MediaSource.isTypeSupported(`video/mp4; codecs="${codec}"`));
    window.codecs = 'HEVCPROBE MSE ' + streams.join(' ') + ' | WC ' + decoders.join(' ');
    invoke('ui_log', {msg: window.codecs});
  })(), 0)");
  wait_for_console("window.codecs", 10s);
  const std::string answer = in_console("window.codecs").text_or("");
  // Only H.264 is required, and a yes from either list is enough. The HEVC answers are merely
  // reported, as they differ between machines.
  step.check(answer.contains("avc1.640028:true"), "{}", answer);
  return {};
}

Scenarios video_scenarios() {
  // Static, so that the table outlives the call. The number after the function matches the
  // arguments it reads: two films for vfade, one file for vconv and play. The probe stands here
  // twice, the second time with an option and a folder of its own.
  static constexpr Scenario all[] = {
      {"vfade", "FADE video", video_fade, 2},
      {"vconv", "Chuyen ma video", conversion, 1},
      {"play", "Phat video", play, 1},
      {"marks", "Mark In / Out + chinh mau", marks},
      {.id = "probe", .title = "HEVC probe", .run = codecs, .keeps_files = true},
      {.id = "probe", .title = "HEVC probe", .run = codecs, .option = "--eval-probe-hevc", .folder = "eval_probe", .keeps_files = true},
  };
  return all;
}

}  // namespace zuno::scenario
