// The road from Preview to Program: transitions, the T-bar, and edits of what is being shown.

#include <algorithm>
#include <cstdlib>
#include <thread>

#include "engine/video_reports.h"
#include "engine/video_stats.h"
#include "output/channels.h"
#include "output/overlays.h"
#include "platform/web_window.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

using namespace std::chrono_literals;

namespace {

// One side already shows the new picture and the other still the old one.
bool is_split(const Picture& seen, const Picture& old, const Picture& fresh, Region first, Region second) {
  // A side counts as the same when its average difference stays below 12, which leaves room for
  // scaling and compression noise but not for another picture.
  const auto same = [&](const Picture& picture, Region side) { return seen.difference(picture, side) < 12; };
  // All four tests are needed: the last two refuse a frame whose sides resemble both pictures, as
  // nothing could then be said about where the edge is.
  return same(fresh, first) && same(old, second) && !same(old, first) && !same(fresh, second);
}

// Both distances must exceed a fifth of the whole way. With a span of 100, a frame 15 away from
// the old picture is still the old one, and one 40 from it and 60 from the new one is in between.
bool is_between(const Picture& seen, const Picture& old, const Picture& fresh) {
  const double span = old.difference(fresh);
  return seen.difference(old) > 0.2 * span && seen.difference(fresh) > 0.2 * span;
}

// How much of a picture no mixture of the other two explains, 0 to 255: a mere fade leaves next to nothing.
double distance_from_fade(const Picture& seen, const Picture& old, const Picture& fresh) {
  // What the eye sees minus the old picture, and the whole way from the old one to the new one.
  std::vector<std::pair<int, int>> steps;
  // Every sixth pixel in both directions is enough. Each sample adds three pairs, one for each
  // colour channel, so a frame of 960 x 540 gives 160 * 90 * 3 = 43200 of them.
  for (uint32_t y = 0; y < seen.height(); y += 6) {
    for (uint32_t x = 0; x < seen.width(); x += 6) {
      const auto [r, g, b] = seen.at(x, y);
      const auto [r1, g1, b1] = old.at(x, y);
      const auto [r2, g2, b2] = fresh.at(x, y);
      steps.insert(steps.end(), {{r - r1, r2 - r1}, {g - g1, g2 - g1}, {b - b1, b2 - b1}});
    }
  }
  // A least squares fit: product / square is the one share of the way that explains all samples
  // best. The square starts at 1 so that two equal pictures don't divide by zero.
  double product = 0, square = 1;
  for (const auto& [gone, way] : steps) {
    product += gone * way;
    square += way * way;
  }
  double rest = 0;
  // What remains after taking away that share of each step. A channel on its way from 0 to 100
  // that is seen at 50, with a share of one half, leaves nothing; seen at 80 it leaves 30.
  for (const auto& [gone, way] : steps) rest += std::abs(gone - product / square * way);
  return rest / double(steps.size());
}

// The new picture pushes the old one out, to the left or upwards: some share of both, edge to edge.
bool is_pushed(const Picture& seen, const Picture& old, const Picture& fresh, bool upwards) {
  // Only the axis of the movement matters to the search below; the other coordinate is read
  // unchanged from either picture.
  const int width = int(seen.width()), height = int(seen.height()), length = upwards ? height : width;
  const auto matches = [&](int moved) {
    int64_t sum = 0, count = 0;
    for (int y = 8; y < height; y += 24) {
      for (int x = 8; x < width; x += 24) {
        // Where this pixel came from if everything moved by that much. At a width of 960 and a
        // move of 240, x = 8 shows column 248 of the old picture, while x = 728 gives 968, past
        // the edge, and so column 8 of the new one.
        const int along = (upwards ? y : x) + moved;
        const Picture& from = along < length ? old : fresh;
        const auto place = uint32_t(along % length);
        const auto [r, g, b] = seen.at(uint32_t(x), uint32_t(y));
        const auto [r2, g2, b2] = upwards ? from.at(uint32_t(x), place) : from.at(place, uint32_t(y));
        sum += std::abs(r - r2) + std::abs(g - g2) + std::abs(b - b2);
        count += 3;
      }
    }
    // The average over all channels of the grid must stay below 12. Comparing with 12 * count
    // avoids a division.
    return sum < 12 * count;
  };
  // The progress at the moment of the look is unknown, so each offset from a tenth to nine tenths
  // is tried. Steps of 4 pixels keep the nearest try within 2 pixels of the real one. The outer
  // tenths are left out because there one picture fills nearly everything.
  for (int moved = length / 10; moved < length * 9 / 10; moved += 4) {
    if (matches(moved)) return true;
  }
  return false;
}

}  // namespace

// First keeps a settled frame of each of two inputs, then takes them in turn, once for each
// transition. Every frame caught on the way is judged against those two references, so nothing
// after the first loop works if they are wrong.
static Result<> transitions(Step& step) {
  OutputSettings settings;
  settings.fade_ms = 3000;  // long enough for a busy machine to draw some of it
  settings.stinger = (step.samples / "video/stinger.mp4").string();
  settings.stinger_cut_ms = 500;
  settings.stinger2 = (step.samples / "video/stinger2.mp4").string();
  settings.stinger2_cut_ms = 600;
  place_output(step, settings);
  step.app.shared->autosave_and_emit_show();  // lets the pages load the stingers

  // The order counts: index 0 is the photo and index 1 the red and green picture, and the takes
  // below rely on which of them comes in.
  const auto cues = TRY(add_inputs(step, {"heavy_photo.jpg", "selftest_red_green.png"}));
  constexpr Region bottom{20, 85, 80, 98};  // painted last
  std::vector<Picture> whole;
  for (const CuePtr& cue : cues) {
    TRY(show_on_program(step, cue));
    // Starts empty for each input, so the first look at it can never pass as still.
    std::optional<Picture> last;
    const auto still = [&](const Picture& seen) {
      // Two looks in a row must agree. The second input must also be more than 20 away from the
      // first reference, or the first input, still standing there before the switch, would be kept
      // twice.
      const bool same = last && seen.difference(*last) < 0.5 && (whole.empty() || seen.difference(whole[0]) > 20) &&
                        brightness(seen.average(bottom)) > 150;
      // Stored only after the comparison; earlier, each picture would be compared with itself.
      last = seen;
      return same;
    };
    const Picture seen = TRY(see_program(step, whole.empty() ? "a.jpg" : "b.jpg", still, 60s));
    // The brightness is tested again on the picture that was returned. A half painted reference
    // would spoil every later comparison, so the scenario ends here.
    if (brightness(seen.average(bottom)) <= 150) return fail(cue->display_name);
    whole.push_back(seen);
  }

  // The loop above showed the second input last, so that is the one on Program.
  size_t on_air = 1;
  const auto take_other = [&](std::optional<Transition> transition, const std::string& file,
                              auto half_way) -> Result<> {
    // These refer to the elements of the vector, not to the index, so they stay right when on_air
    // flips at the end. The vector must not grow from here on.
    const Picture &old = whole[on_air], &fresh = whole[1 - on_air];
    // The incoming input has to be in Preview before the take, since the take itself names only
    // the transition.
    TRY(preview(step, cues[1 - on_air]));
    TRY(take(step, transition));
    const Expectation expected = [&](const Picture& seen) { return half_way(seen, old, fresh); };
    // The look for the middle comes straight after the take and before the look for the end. In
    // the other order the transition would be over.
    const Picture middle = TRY(see_program(step, file, expected, 15s));
    const Expectation is_whole = [&](const Picture& seen) { return seen.difference(fresh) < 3; };
    const bool arrived = is_whole(TRY(see_program(step, "after_" + file, is_whole, 15s)));
    step.check(expected(middle) && arrived, "{}: {}{}", file, expected(middle), arrived ? "" : ", khong toi canh moi");
    // Flipped even when the check has failed, so that the following takes still start from the
    // input that was sent last.
    on_air = 1 - on_air;
    return {};
  };
  // Strips of 8 percent at both ends are compared, so any position of the edge between them counts
  // as the middle of the wipe.
  const auto from_left = [](const Picture& seen, const Picture& old, const Picture& fresh) {
    return is_split(seen, old, fresh, {0, 0, 8, 100}, {92, 0, 100, 100});
  };
  const auto from_top = [](const Picture& seen, const Picture& old, const Picture& fresh) {
    return is_split(seen, old, fresh, {0, 0, 100, 8}, {0, 92, 100, 100});
  };

  const auto to_left = [](const Picture& seen, const Picture& old, const Picture& fresh) {
    return is_pushed(seen, old, fresh, false);
  };
  const auto upwards = [](const Picture& seen, const Picture& old, const Picture& fresh) {
    return is_pushed(seen, old, fresh, true);
  };

  // The bounds for a fade and for a movement lie apart on purpose: below 4 is a fade, above 8 a
  // movement, and a frame in between passes as neither.
  const auto moves = [](const Picture& seen, const Picture& old, const Picture& fresh) {
    return is_between(seen, old, fresh) && distance_from_fade(seen, old, fresh) > 8;
  };

  const auto fades = [](const Picture& seen, const Picture& old, const Picture& fresh) {
    return is_between(seen, old, fresh) && distance_from_fade(seen, old, fresh) < 4;
  };

  // The inputs alternate: on_air is 1, so the fade brings the photo, the wipe the red and green
  // picture and the zoom the photo again. One take more or less before a line gives that line the
  // other picture.
  TRY(take_other(Transition::Fade, "fade_mid.jpg", fades));
  TRY(take_other(Transition::Wipe, "wipe_mid.jpg", from_left));
  // To the photo: two plain halves look the same in any size.
  TRY(take_other(Transition::Zoom, "zoom_mid.jpg", moves));
  TRY(take_other(Transition::Slide, "slide_mid.jpg", to_left));
  // Without a transition named, the input's own applies.
  TRY(edit_input(step, cues[1 - on_air], [](Cue& cue) { cue.transition = Transition::Wipe; }));
  // The input edited above is the incoming one, 1 - on_air, because its own setting decides this
  // take. The empty transition is what lets that setting through; the later takes each name
  // theirs.
  TRY(take_other({}, "cue_wipe_mid.jpg", from_left));
  TRY(take_other(Transition::Stinger, "stinger_before_cut.jpg", moves));
  // Beyond the cut point the old picture no longer matters: the frame has to be within 3 of the
  // new one, the limit that also decides whether a take has arrived.
  TRY(take_other(Transition::Stinger, "stinger_after_cut.jpg",
                 [](const Picture& seen, const Picture&, const Picture& fresh) { return seen.difference(fresh) < 3; }));
  TRY(take_other(Transition::WipeDown, "wipedown_mid.jpg", from_top));
  TRY(take_other(Transition::SlideUp, "slideup_mid.jpg", upwards));
  TRY(take_other(Transition::Fly, "fly_mid.jpg", moves));
  TRY(take_other(Transition::CrossZoom, "crosszoom_mid.jpg", moves));
  TRY(take_other(Transition::Cube, "cube_mid.jpg", moves));
  return take_other(Transition::Stinger2, "stinger2_before_cut.jpg", moves);
}

// Takes a single photo to a scene that holds the same photo at half size, collects frames all the
// way and picks the ones to judge afterwards. Merge passes if the frame half way is neither end
// nor a plain blend of both.
static Result<> merge(Step& step) {
  OutputSettings settings;
  settings.fade_ms = 3000;  // long enough for a busy machine
  place_output(step, settings, {20, 40, 960, 540});
  const CuePtr photo = TRY(add_inputs(step, {"heavy_photo.jpg"}))[0];
  TRY(command(step, "add_generated", {{"kind", "bars"}, {"color", ""}, {"color2", ""}, {"name", "Bars"}}));
  // The command's answer isn't used; the new input is the last in the list. This must be read
  // before the next input is added.
  const CuePtr bars = step.app.shared->cues().back();
  const CuePtr blue = TRY(add_colour(step, "#1d4ed8", "Xanh"));
  // Goes through the same record as a stored layer, so that the command gets the layout in the
  // form it expects.
  const auto layer = [](const CuePtr& cue, float zoom, float x, float y) {
    LayerCfg made{cue->id, {}};
    made.layout.zoom = zoom;
    made.layout.x = x;
    made.layout.y = y;
    return record_to_json(made);
  };
  // A null id asks for a new scene, and the answer carries the id it was given. The blue layer at
  // full size leaves the lower left corner blue, which is how the scene is recognised below.
  const Json id = TRY(command(step, "multi_save",
                              {{"id", Json()},
                               {"name", "Canh B"},
                               {"proxy", Json()},
                               {"layers", Json::Array{layer(blue, 1, 0, 0), layer(photo, 0.5f, 0.45f, 0),
                                                      layer(bars, 0.35f, -0.55f, -0.3f)}}}));
  const CuePtr scene = step.app.shared->find_cue(TRY(parse_uuid(id.text_or(""))));
  if (!scene) return fail("scene B");

  TRY(show_on_program(step, photo));
  const Picture start = TRY(see_program(step, "0_start.jpg", [](const Picture& seen) {
    return brightness(seen.average({40, 40, 60, 60})) > 150;
  }));
  TRY(preview(step, scene));
  TRY(take(step, Transition::Merge));
  const auto sent = std::chrono::steady_clock::now();
  std::vector<Picture> seen;
  // The scene stands when its blue corner is there and the newest frame equals the one two looks
  // earlier. The wider gap of at least 60 ms makes a slow last movement show up where two
  // neighbouring frames might look alike.
  const auto stands = [&] {
    return seen.size() > 2 && is_blue(seen.back().average({1, 80, 10, 95})) &&
           seen.back().difference(seen[seen.size() - 3]) < 0.5;
  };
  // Each frame is kept, since which one is half way can only be told once the end is known. A look
  // that brings no picture is skipped, and the time limit ends the loop if the scene never
  // settles.
  while (!stands() && std::chrono::steady_clock::now() < sent + 15s) {
    if (auto picture = look_at_program(step)) seen.push_back(std::move(*picture));
    std::this_thread::sleep_for(30ms);
  }
  const Picture end = TRY(see_program(step, "4_end.jpg", [&](const Picture& now) {
    return is_blue(now.average({1, 80, 10, 95}));
  }));

  const double span = start.difference(end);
  step.note("khac biet dau / cuoi: {:.1f}", span);
  // The search for the nearest frame below takes the result of min_element without asking, which
  // needs at least one element.
  if (seen.empty()) return fail("frame");
  bool mixed = false;
  for (const int percent : {25, 50, 75}) {
    // Dividing by 25 numbers the files 1 to 3, so they sort between 0_start and 4_end.
    const std::string file = fmt::format("{}_{}pct.jpg", percent / 25, percent);
    // The picture that is nearest to that share of the way; a clock would miss it on a busy machine.
    const auto distance = [&](const Picture& picture) {
      // The share of the way is the distance from the start over the sum of both distances: 30
      // from the start and 10 from the end is 30 / 40, exactly 75 percent. The 0.001 keeps the
      // division valid when both are zero.
      const double from_start = picture.difference(start), to_end = picture.difference(end);
      return std::abs(from_start / std::max(from_start + to_end, 0.001) - percent / 100.0);
    };
    const Picture& nearest = *std::ranges::min_element(seen, {}, distance);
    const double from_start = nearest.difference(start), to_end = nearest.difference(end);
    step.note("{}: khac dau {:.1f}, khac cuoi {:.1f}", file, from_start, to_end);
    keep_picture(step, file, nearest);
    // Only the middle frame decides. It must be clearly away from both ends and differ from any
    // blend of them, so a transition that merely fades doesn't pass as Merge.
    if (percent == 50)
      mixed = std::min(from_start, to_end) > 0.2 * span && distance_from_fade(nearest, start, end) > 8;
  }
  // With two ends that hardly differ, the share and the limits above would mean nothing, hence the
  // minimum span of 10.
  step.check(span > 10 && mixed, "khung 50 % la trang thai trung gian: {}", mixed);
  const bool arrived = TRY(read_channel(step)).program->cue->id == scene->id;
  step.check(arrived, "Program cuoi la canh B: {}", arrived);
  return {};
}

// Two gestures on the T-bar: a drag right to the end has to take Preview to Program, and one to 40
// percent and back has to leave Program alone. The mouse stays pressed between the partial drags,
// so the order of the calls is one gesture.
static Result<> tbar(Step& step) {
  const auto cues = TRY(add_inputs(step, {"selftest_red_green.png", "heavy_photo.jpg", "selftest_transparent.png"}));
  TRY(show_on_program(step, cues[0]));
  TRY(preview(step, cues[1]));
  wait_for_console("previewReady()");

  // The page itself tells where the track lies, so the gesture doesn't depend on the size of the
  // window or on the layout of the console.
  const Json track = in_console(
      "(() => { const r = document.querySelector('#tbar .tbar-track').getBoundingClientRect();"
      " return {left: r.left, top: r.top, width: r.width, height: r.height}; })()");
  if (!track.is_object()) return fail("rect");
  const double left = track["left"].number_or(0), width = track["width"].number_or(0);
  const double y = track["top"].number_or(0) + track["height"].number_or(0) / 2;
  step.note("ranh T-Bar: x {:.0f}..{:.0f}, y {:.0f}", left, left + width, y);

  // The pause gives the page time to handle each event, so it sees a movement instead of one jump.
  const auto mouse = [&](MouseEvent event, double x, bool held) {
    send_mouse("main", event, x, y, held);
    std::this_thread::sleep_for(40ms);
  };
  const auto drag = [&](int from, int to, double offset = 0) {  // in twentieths of the track
    // Both ends are included, in either direction: 1 to 10 stops at 10 / 20, half of the track,
    // and 7 to 0 counts down. Equal ends would step away from the target and not stop, so they
    // must differ.
    for (int k = from; k != to + (from < to ? 1 : -1); k += from < to ? 1 : -1)
      mouse(MouseEvent::Move, left + k * width / 20 + offset, true);
  };
  const auto press = [&] {
    // The pointer arrives without a button first, then presses 2 pixels inside the track.
    mouse(MouseEvent::Move, left + 2, false);
    mouse(MouseEvent::Press, left + 2, true);
  };
  const auto value = [] {
    return in_console("document.getElementById('tbar').getAttribute('aria-valuenow')").text_or("");
  };
  const auto on_program = [&] {
    // Asks the engine and not the page, so a T-bar that only looks right can't pass. Nothing on
    // Program gives an empty name.
    const auto state = step.app.engine->query(first_screen(step));
    return state && state->program ? state->program->cue->display_name : std::string();
  };
  const auto at = [&](std::string_view expected) { return wait_until([&] { return value() == expected; }, 5s); };

  press();
  drag(1, 10);
  // The range is wide around 50 because the handle need not follow the pointer exactly. Text that
  // isn't a number reads as 0 and keeps the wait going.
  const bool half = wait_until(
      [&] {
        const int now = std::atoi(value().c_str());
        return now >= 35 && now <= 65;
      },
      5s);
  // Judged with the button still down: half way, the old input must still be the one on Program.
  step.check(half && on_program() == cues[0]->display_name, "keo 50%: T-Bar {}, Program '{}' (phai van la '{}')",
             value(), on_program(), cues[0]->display_name);

  // Continues the same hold and goes one step past the end, to 105 percent, so rounding can't
  // leave the handle just short of it. The release happens at that same spot.
  drag(11, 21);
  mouse(MouseEvent::Release, left + 1.05 * width, false);
  // The take comes first and the return of the handle to 0 after it; both are required.
  const bool taken = wait_until([&] { return on_program() == cues[1]->display_name; }, 10s) && at("0");
  step.check(taken, "keo het: Program '{}' (phai la '{}'), T-Bar ve {}", on_program(), cues[1]->display_name, value());

  TRY(preview(step, cues[2]));
  wait_for_console("previewReady()");
  press();
  drag(1, 8);
  // The pointer is at 8 / 20, 40 percent; 30 is enough to show that the handle really moved before
  // it goes back.
  const bool forty = wait_until([&] { return std::atoi(value().c_str()) >= 30; }, 5s);
  // Read now for the message, since the way back overwrites it.
  const std::string highest = value();
  // The offset ends the movement 4 pixels before the track, so the value reaches 0 and not just a
  // small rest.
  drag(7, 0, -4);
  mouse(MouseEvent::Release, left - 4, false);
  const bool back = at("0");
  std::this_thread::sleep_for(1s);  // long enough for a take that must not come
  step.check(forty && back && on_program() == cues[1]->display_name,
             "keo 40% ({}) roi ve dau: T-Bar {}, Program '{}' (phai van la '{}')", highest, value(), on_program(),
             cues[1]->display_name);
  return {};
}

namespace {

// No layout at all is kept apart from any zoom, so a comparison with a number fails instead of
// matching a default.
std::optional<float> zoom_of(const std::optional<InputLayout>& layout) {
  return layout ? std::optional(layout->zoom) : std::nullopt;
}

// Empty for an empty bus, for anything that isn't a Multi View and for one with fewer than two
// layers, so callers can compare directly with the zoom they expect.
std::optional<float> second_layer_zoom(const std::optional<BusState>& bus) {
  const auto* multi = bus ? std::get_if<RenderMulti>(&bus->render) : nullptr;
  if (!multi || multi->items.size() < 2) return std::nullopt;
  return multi->items[1].layout.zoom;
}

}  // namespace

// Edits inputs while they are in Preview, on Program, inside a Multi View and in an overlay. Each
// edit has to reach the channel's state as well as the picture, without showing the input anew.
// The parts build on each other: what one take leaves on the two buses is what the next part
// edits.
static Result<> stale(Step& step) {
  place_output(step);
  const ChannelPtr channel = get_channel(step.app, 0);
  const auto cues = TRY(add_inputs(step, {"heavy_photo.jpg", "selftest_red_green.png", "video/v1080p30_h264.mp4"}));
  const CuePtr &photo = cues[0], &picture = cues[1], &film = cues[2];
  const auto placed = [](float zoom, float x = 0, float y = 0) {
    // Captured by value, because the edit runs after this call has returned. The whole layout is
    // replaced, so nothing of an earlier position remains.
    return [=](Cue& cue) {
      cue.layout = InputLayout{};
      cue.layout->zoom = zoom;
      cue.layout->x = x;
      cue.layout->y = y;
    };
  };
  // The channel once `reached` holds, or as it is after five seconds.
  const auto settle = [&](auto reached) -> Result<ChannelSnapshot> {
    // Running out of time isn't an error here: the caller gets the state as it is and can report
    // the wrong values in its check.
    if (auto state = wait_for_channel(step, reached, 5s)) return state;
    return read_channel(step);
  };
  const auto output_zoom = [&] { return zoom_of(get_program_layout(*channel)); };
  const auto program_zoom = [&](float zoom) {
    // Both the state and the layout the output works with must carry the zoom. The number is
    // copied since the parameter is gone by the time the wait calls this.
    return [&, zoom](const ChannelSnapshot& state) {
      return state.program && zoom_of(state.program->cue->layout) == zoom && output_zoom() == zoom;
    };
  };

  TRY(show_on_program(step, photo));
  TRY(preview(step, picture));
  // Comes after the preview on purpose: the input is already loaded there, so the change has to
  // reach it in place.
  TRY(edit_input(step, picture, [&](Cue& cue) {
    placed(0.5f, 0.5f)(cue);
    cue.transition = Transition::Wipe;
  }));
  const auto edited = [](const ChannelSnapshot& state) {
    return state.preview && zoom_of(state.preview->cue->layout) == 0.5f &&
           state.preview->cue->transition == Transition::Wipe;
  };
  ChannelSnapshot state = TRY(settle(edited));
  // Two levels of empty: the outer one means nothing in Preview, the inner one an input without a
  // layout. The message can then tell them apart.
  std::optional<std::tuple<std::optional<float>, std::optional<Transition>>> in_preview;
  if (state.preview) in_preview = {zoom_of(state.preview->cue->layout), state.preview->cue->transition};
  step.check(edited(state), "sua khi o Preview -> ban trong may chieu (Preview): {}", shown(in_preview));

  TRY(take(step));
  state = TRY(settle(program_zoom(0.5f)));
  // The lower left quarter is black: the picture stands at the right.
  const auto at_right = [](const Picture& seen) {
    return is_red(seen.average({55, 40, 70, 60})) && brightness(seen.average({5, 10, 40, 90})) < 40;
  };
  const Picture seen = TRY(see_program(step, "program_zoom.jpg", at_right));
  std::optional<std::optional<float>> on_program;
  if (state.program) on_program = zoom_of(state.program->cue->layout);
  step.check(program_zoom(0.5f)(state) && at_right(seen),
             "sau TAKE: Program trong may chieu zoom {}, man chieu nhan zoom {}; chup Some(true)", shown(on_program),
             shown(output_zoom()));

  // No take follows: the edit itself must move the picture that is on air, from the right side to
  // the upper left.
  TRY(edit_input(step, picture, placed(0.33f, -0.61f, -0.61f)));
  state = TRY(settle(program_zoom(0.33f)));
  const auto at_top_left = [](const Picture& now) {
    return is_red(now.average({6, 10, 16, 30})) && brightness(now.average({50, 50, 95, 95})) < 40;
  };
  const bool follows = at_top_left(TRY(see_program(step, "program_edited.jpg", at_top_left)));
  step.check(program_zoom(0.33f)(state) && follows, "sua khi dang tren Program: {}",
             shown(std::tuple(zoom_of(state.program->cue->layout), output_zoom())));

  // The take should have sent the photo back to Preview. This goes into the message, while the
  // check below asks whether the photo is on Program again.
  const bool is_photo = state.preview && state.preview->cue->id == photo->id;
  TRY(edit_input(step, photo, placed(0.5f, -0.5f)));
  // Only a wait; its state isn't needed. The take must not overtake the edit.
  TRY(settle([](const ChannelSnapshot& now) { return now.preview && zoom_of(now.preview->cue->layout) == 0.5f; }));
  TRY(take(step));
  state = TRY(settle(program_zoom(0.5f)));
  const auto at_left = [](const Picture& now) {
    return brightness(now.average({20, 35, 30, 65})) > 150 && brightness(now.average({55, 5, 95, 95})) < 30;
  };
  const bool photo_at_left = at_left(TRY(see_program(step, "program_photo.jpg", at_left)));
  step.check(program_zoom(0.5f)(state) && state.program->cue->id == photo->id && photo_at_left,
             "input tu Program ve Preview (la anh: {}), sua roi TAKE lai: {}", is_photo,
             shown(std::tuple(
                 std::optional(std::tuple(state.program->cue->id == photo->id, zoom_of(state.program->cue->layout))),
                 output_zoom())));

  TRY(edit_input(step, film, [](Cue& cue) { cue.muted = true; }));
  TRY(preview(step, film));
  // The film is already in Preview, so both the sound effect and the new starting point have to
  // reach a loaded video.
  TRY(edit_input(step, film, [](Cue& cue) {
    cue.audio_fx = AudioFx{};
    cue.audio_fx->eq_low = 5;
    cue.mark_in = 6;
  }));
  TRY(take(step));
  const auto has_fx = [](const ChannelSnapshot& now) {
    const auto* video = now.program ? std::get_if<RenderVideo>(&now.program->render) : nullptr;
    return video && video->fx;
  };
  state = TRY(settle(has_fx));
  const auto position = [&] {
    // The time last reported by the player in the Program window, or 0 while there is no report
    // yet.
    const auto stats = get_video_stats(window_label("program", *channel));
    return stats ? stats->last.time : 0;
  };
  // A film started at 0 needs 5.5 seconds to get that far, longer than the first wait of 4, while
  // one started at the mark of 6 is there at once. The second wait gives a slow start time to
  // report any position; the check then asks for 5.5 again.
  const bool from_mark =
      wait_until([&] { return position() >= 5.5; }, 4s) || wait_until([&] { return position() > 0; }, 15s);
  step.check(has_fx(state) && from_mark && position() >= 5.5,
             "video sua khi o Preview: EQ tieng len Program {}; Mark In 6 s -> dang phat o {:.1f} s", has_fx(state),
             position());

  // A null id creates the view and a known one overwrites it, so the same call serves for the
  // first save and both edits. Only the second layer changes.
  const auto save_view = [&](const Json& id, float zoom) -> Result<Json> {
    LayerCfg first{photo->id, {}}, second{picture->id, {}};
    second.layout.zoom = zoom;
    second.layout.x = 0.5f;
    return command(step, "multi_save",
                   {{"id", id},
                    {"name", "Ghep"},
                    {"layers", Json::Array{record_to_json(first), record_to_json(second)}},
                    {"proxy", Json()}});
  };
  const Json id = TRY(save_view(Json(), 0.5f));
  const CuePtr view = step.app.shared->find_cue(TRY(parse_uuid(id.text_or(""))));
  if (!view) return fail("multi");
  TRY(preview(step, view));
  TRY(save_view(id, 0.4f));
  state = TRY(settle([](const ChannelSnapshot& now) { return second_layer_zoom(now.preview) == 0.4f; }));
  const auto preview_layer = second_layer_zoom(state.preview);
  // The edited view has to be ready in Preview before it is taken; otherwise the scenario ends
  // here.
  TRY(wait_for_channel(
      step, [](const ChannelSnapshot& now) { return now.preview && now.preview->info.state == SessionState::Ready; }));
  TRY(take(step));
  TRY(save_view(id, 0.25f));
  state = TRY(settle([](const ChannelSnapshot& now) { return second_layer_zoom(now.program) == 0.25f; }));
  // The picture lies in the right half of the photo, and no longer reaches as far as it did.
  const auto is_small = [](const Picture& now) {
    // At zoom 0.25 the picture spans about 62 to 88 percent of the width, red up to the middle at
    // 75 and green after it. At the former 0.4 it began at 55, so red between 56 and 61 would mean
    // the old size.
    return is_red(now.average({65, 42, 73, 58})) && is_green(now.average({77, 42, 85, 58})) && !is_red(now.average({56, 42, 61, 58}));
  };
  const bool seen_small = is_small(TRY(see_program(step, "program_layers.jpg", is_small)));
  step.check(preview_layer == 0.4f && second_layer_zoom(state.program) == 0.25f && seen_small,
             "Multi View: sua lop khi o Preview -> {}; sua khi dang tren Program -> {}", shown(preview_layer),
             shown(second_layer_zoom(state.program)));

  TRY(overlay_on(step, 1, picture));
  TRY(edit_input(step, picture, placed(0.2f)));
  const auto overlay_zoom = [&]() -> std::optional<float> {
    // Overlay 1 is at index 0. A free slot gives no zoom, which fails the check.
    const auto slot = get_overlay_slots(*channel, false)[0];
    return slot ? zoom_of(slot->layout) : std::nullopt;
  };
  const auto in_the_middle = [](const Picture& now) {
    // At zoom 0.2 and without an offset the picture spans 40 to 60 percent, with the colours
    // meeting at 50. The last test looks at the upper left, where its former layout of 0.33 would
    // have put it.
    return is_red(now.average({42, 42, 48, 58})) && is_green(now.average({52, 42, 58, 58})) && !is_red(now.average({6, 10, 16, 30}));
  };
  const bool moved = in_the_middle(TRY(see_program(step, "program_overlay.jpg", in_the_middle)));
  step.check(overlay_zoom() == 0.2f && moved, "overlay dang bat, sua vi tri: {}", shown(overlay_zoom()));
  overlay_off(step, 1);
  return {};
}

Scenarios switching_scenarios() {
  // Static, so the table outlives the call even if the result only refers to it.
  static constexpr Scenario all[] = {
      {"tbar", "T-Bar", tbar},
      {"trans", "Chuyen canh", transitions},
      {"merge", "Transition Merge", merge},
      {"stale", "Sua input khi dang o Preview / Program", stale},
  };
  return all;
}

}  // namespace zuno::scenario
