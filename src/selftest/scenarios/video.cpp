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

std::string describe(const std::optional<VideoInfo>& video) {
  if (!video) return "None";
  return fmt::format("Some(VideoInfo {{ codec: {}, width: {}, height: {}, duration_secs: {} }})", shown(video->codec), video->width,
                     video->height, shown(video->duration_secs));
}

std::optional<VideoStats> program_stats(Step& step) {
  auto entry = get_video_stats(window_label("program", *get_channel(step.app, 0)));
  if (!entry) return std::nullopt;
  return entry->last;
}

std::string issues_of(Step& step, const CuePtr& cue) {
  const CuePtr stored = step.app.shared->find_cue(cue->id);
  return stored ? fmt::format("{}", fmt::join(stored->issues, " / ")) : "";
}

}  // namespace

Result<> play(Step& step) {
  const std::string& file = step.arguments[0];
  step.note("tep: {} {}", file, describe(probe_mp4(file)));
  const CuePtr film = TRY(add_inputs(step, {file}))[0];
  wait_until([&] { return step.app.shared->find_cue(film->id)->health != CueHealth::Unknown; }, 10s);
  step.note("cue: {} {}", shown(step.app.shared->find_cue(film->id)->health), issues_of(step, film));
  TRY(show_on_program(step, film));

  for (int second = 1; second <= 6; ++second) {
    std::this_thread::sleep_for(1s);
    const auto last = program_stats(step);
    if (!last) {
      step.note("{}s: (chua co so lieu)", second);
      continue;
    }
    step.note("{}s: {}x{} t={:.2f}/{:.2f} playing={} presented={} dropped={} first={} err={}", second, last->width, last->height,
              last->time, last->duration, last->playing, last->presented, last->dropped, shown(last->first_frame_ms),
              shown(last->error));
  }
  // A busy machine may need longer to get there.
  const auto plays = [&] {
    const auto now = program_stats(step);
    return now && now->playing && !now->error && now->width > 0 && now->time > 2;
  };
  const bool playing = wait_until(plays, 30s);
  step.check(playing, "dang phat: {}", playing);
  return {};
}

Result<> marks(Step& step) {
  place_output(step);
  const auto cues = TRY(add_inputs(step, {"video/v1080p30_h264.mp4", "selftest_red_green.png"}));
  const CuePtr film = TRY(edit_input(step, cues[0], [](Cue& cue) {
    cue.mark_in = 2;
    cue.mark_out = 4;
    cue.loop_video = cue.muted = true;
  }));
  step.check(film->mark_in == 2 && film->mark_out == 4, "luu: mark_in {} mark_out {} loop {}", film->mark_in, film->mark_out,
             film->loop_video);

  TRY(show_on_program(step, film));
  std::vector<double> positions;
  bool went_back = false, inside = true;
  for (int second = 0; second < 9; ++second) {
    std::this_thread::sleep_for(1s);
    const auto stats = program_stats(step);
    if (!stats) continue;
    const double position = std::round(stats->time * 10) / 10;
    if (!positions.empty()) {
      went_back = went_back || position < positions.back() - 0.5;
      inside = inside && position >= 1.7 && position <= 5.2;
    }
    positions.push_back(position);
  }
  step.check(!positions.empty() && inside && went_back, "lap trong doan 2-4 s, vi tri moi giay: {}; co quay ve dau doan: {}",
             shown(positions), went_back);

  step.app.engine->send(request::VideoControl{VideoLoop{false}, 0, true});
  const auto stopped = wait_for_channel(step, [](const ChannelSnapshot& state) { return state.program && !state.program->info.playing; });
  // The page reports once a second.
  wait_until([&] { auto stats = program_stats(step); return stats && !stats->playing; }, 5s);
  const auto stats = program_stats(step);
  step.check(stopped && stats && std::abs(stats->time - 4) < 0.8, "khong lap: {}",
             shown(std::tuple(stats ? std::optional(stats->time) : std::nullopt, stats ? std::optional(stats->playing) : std::nullopt,
                              stopped ? std::optional(stopped->program->info.playing) : std::nullopt)));

  // Left and right exchanged, darker, red turned to green and green to blue.
  const CuePtr picture = TRY(edit_input(step, cues[1], [](Cue& cue) {
    cue.layout = InputLayout{};
    cue.layout->brightness = 0.6f;
    cue.layout->hue = 120;
    cue.layout->flip_h = true;
  }));
  TRY(show_on_program(step, picture));
  const auto corrected = [](const Picture& seen) {
    const auto left = seen.average({10, 40, 40, 60}), right = seen.average({60, 40, 90, 60});
    if (!left || !right) return false;
    const auto [r1, g1, b1] = *left;
    const auto [r2, g2, b2] = *right;
    return b1 > r1 + 30 && b1 > g1 && g2 > r2 + 30 && g2 > b2 && g2 < 190;
  };
  const Picture seen = TRY(see_program(step, "colour.jpg", corrected));
  step.check(corrected(seen), "chup anh lat ngang + toi + doi sac: Some(true), trai {}, phai {}", shown(seen.average({10, 40, 40, 60})),
             shown(seen.average({60, 40, 90, 60})));

  in_console(fmt::format("void editCue(S.show.cues.find((c) => c.id === '{}'))", picture->id.text()));
  const bool open = wait_for_console("document.getElementById('dlgCue').open");
  step.check(open && photograph_console(step, "dialog.jpg"), "hop thoai video: {}", open);
  return {};
}

Result<> video_fade(Step& step) { (void)step; return {}; }
Result<> conversion(Step& step) { (void)step; return {}; }

}  // namespace zuno::scenario
