// Pictures put together: a presenter before a green screen in a studio, and the monitor walls.

#include "output/walls.h"
#include "platform/picture_files.h"
#include "platform/web_window.h"
#include "platform/window_picture.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

namespace {
using namespace std::chrono_literals;

// A red disc stands for the presenter.
Result<> write_green_screen(const std::filesystem::path& path) {
  // Sized at four bytes for each pixel and filled with zeros; the loop writes blue, green and red
  // in that order.
  BgraImage image{std::vector<uint8_t>(size_t{1280} * 720 * 4), 1280, 720};
  for (int y = 0; y < 720; ++y) {
    for (int x = 0; x < 1280; ++x) {
      uint8_t* pixel = &image.bytes[(size_t(y) * 1280 + size_t(x)) * 4];
      // Compares squared distances, so no root is needed: 40000 is 200 squared, a disc of radius
      // 200 around (640, 400). Its red, (220, 40, 40), lies within the limits that count() sets
      // for the presenter.
      const bool in_disc = (x - 640) * (x - 640) + (y - 400) * (y - 400) < 40000;
      pixel[0] = in_disc ? 40 : 0;
      pixel[1] = in_disc ? 40 : 255;
      pixel[2] = in_disc ? 220 : 0;
    }
  }
  return write_png(path, image);
}

// The key has worked when hardly any green is left and the presenter is still there. Either number
// alone would mislead: an empty picture has no green, and an unkeyed one has the whole disc.
struct Counts {
  size_t green = 0, presenter = 0;
  bool good() const { return green < 2000 && presenter > 5000; }
};
// Walks over every pixel, adding each comparison as 0 or 1. The numbers therefore grow with the
// size of the picture, and the limits in good() are absolute.
Counts count(const Picture& seen) {
  Counts counts;
  for (uint32_t y = 0; y < seen.height(); ++y) {
    for (uint32_t x = 0; x < seen.width(); ++x) {
      const auto [r, g, b] = seen.at(x, y);
      counts.green += g > 200 && r < 60 && b < 60;
      // The colour bars on the screen behind, in the right half, are red, too.
      counts.presenter += x < seen.width() / 2 && r > 180 && g < 80 && b < 80;
    }
  }
  return counts;
}

// Builds a virtual set from the drawn green screen and generated colour bars, then takes its shots
// to Program one after another. Each shot has its own proof: a clean key, a larger presenter,
// large bars.
Result<> virtual_set(Step& step) {
  place_output(step);
  const std::filesystem::path file = step.evidence / "greenscreen.png";
  TRY(write_green_screen(file));
  const CuePtr camera = TRY(add_inputs(step, {file.string()}))[0];
  TRY(command(step, "add_generated", {{"kind", "bars"}, {"color", ""}, {"color2", ""}, {"name", "Bars"}}));
  // Relies on the command putting its new cue at the end of the list; nothing may add another cue
  // in between.
  const CuePtr screen = step.app.shared->cues().back();

  const Json made = TRY(command(step, "vset_create", {{"camera", camera->id.text()},
                                                      {"screen", screen->id.text()},
                                                      {"background", nullptr},
                                                      {"name", "Studio test"},
                                                      {"key", nullptr}}));
  std::vector<CuePtr> shots;
  Json::Array names;
  for (const Json& id : *made.as_array()) {
    const CuePtr shot = step.app.shared->find_cue(TRY(parse_uuid(id.text_or(""))));
    // An id without a cue is left out here, so it shows up as a wrong count in the check below.
    if (!shot) continue;
    names.push_back(shot->display_name);
    shots.push_back(shot);
  }
  step.check(shots.size() == 3, "input tao ra: {}", Json(names).dump());
  // Three shots are expected, but two suffice to go on. The third is asked for again before it is
  // used.
  if (shots.size() < 2) return fail("wide");

  TRY(show_on_program(step, shots[0]));
  const Counts wide = count(TRY(see_program(step, "wide.jpg", [](const Picture& seen) { return count(seen).good(); })));
  step.check(wide.good(), "goc Toan: diem xanh la con lai {}, diem do (nguoi dan) {}", wide.green, wide.presenter);

  // Nearer is relative: more red pixels than the wide shot had, with the key still good. The wide
  // shot must therefore be counted first.
  const auto is_nearer = [&](const Picture& seen) { return count(seen).good() && count(seen).presenter > wide.presenter; };
  TRY(show_on_program(step, shots[1]));
  const Picture close = TRY(see_program(step, "close.jpg", is_nearer));
  step.check(is_nearer(close), "goc Gan: nguoi dan lon hon, {} diem do", count(close).presenter);
  if (shots.size() < 3) return {};

  // Two patches far apart must match at once, light grey towards the left and blue near the right
  // edge. Bars that are small or shifted would miss at least one.
  const auto shows_bars = [](const Picture& seen) {
    return is_near(seen.average({29, 20, 33, 45}), {191, 191, 191}) && is_near(seen.average({85, 20, 91, 45}), {0, 0, 191});
  };
  TRY(show_on_program(step, shots[2]));
  const bool large = shows_bars(TRY(see_program(step, "screen.jpg", shows_bars)));
  step.check(large, "goc Man hinh: dai mau lon {}", large);
  return {};
}

// Looks at each fourth pixel of each fourth row, one in sixteen, and multiplies by 16 to make up
// for it. At 1920x1080 that is 480 x 270 = 129600 samples, and if all are red the result is 1.
double share_of_red(const Picture& seen) {
  size_t red = 0;
  for (uint32_t y = 0; y < seen.height(); y += 4) {
    for (uint32_t x = 0; x < seen.width(); x += 4) red += is_red(seen.at(x, y));
  }
  return 16.0 * double(red) / (double(seen.width()) * seen.height());
}

// Goes through the console's command, whereas wall_as_source writes the settings and applies them
// itself. A default configuration turns the wall off, which second_wall uses at its end.
Result<> set_wall(Step& step, uint64_t idx, const MultiviewCfg& settings) {
  TRY(command(step, "multiview_set", {{"idx", idx}, {"config", record_to_json(settings)}}));
  return {};
}

// Two walls at once; the second has a layout of its own, Program left and Preview right.
Result<> second_wall(Step& step) {
  place_output(step);
  const auto cues = TRY(add_inputs(step, {"selftest_red_green.png", "heavy_photo.jpg"}));
  TRY(show_on_program(step, cues[0]));
  TRY(preview(step, cues[1]));
  TRY(set_wall(step, 0, {.mode = "window", .win_x = 40, .win_y = 60, .win_w = 640, .win_h = 360}));
  MultiviewCfg own{.mode = "window", .layout = "custom", .win_x = 720, .win_y = 60, .win_w = 960, .win_h = 540};
  // The extras are switched off, leaving the two boxes to fill the wall.
  own.labels = own.clock = own.meters = own.status = false;
  // Each box is a source with left, top, width and height as fractions of the wall, so at 960
  // pixels Preview starts at 480.
  own.boxes = {{"pgm", 0, 0, 0.5f, 1}, {"pvw", 0.5f, 0, 0.5f, 1}};
  TRY(set_wall(step, 1, own));

  const auto left = [](const Picture& seen) { return seen.average({5, 30, 12, 70}); };
  const auto right = [](const Picture& seen) { return seen.average({60, 30, 90, 70}); };
  // The right must be bright as well as not red, otherwise a Preview box that is still black would
  // pass.
  const auto is_right = [&](const Picture& seen) {
    return is_red(left(seen)) && !is_red(right(seen)) && brightness(right(seen)) > 60;
  };
  std::optional<Picture> wall;
  // Asks for the window anew each time, since it may not be open yet. A failed grab leaves the
  // previous picture in place, so the last one is there to keep and report even if the wait runs
  // out.
  const auto is_drawn = [&] {
    auto image = grab_window_picture({.window = native_window("multiview2")}, 960, 540);
    if (image) wall.emplace(std::move(*image));
    return wall && is_right(*wall);
  };
  const bool drawn = wait_until(is_drawn, 30s);
  if (!wall) return fail("multiview2 window");
  step.check(keep_picture(step, "mv2.jpg", *wall) && has_web_window("multiview"),
             "cua so Multiview 1 {}, Multiview 2 {}x{}", has_web_window("multiview"), wall->width(), wall->height());
  step.check(drawn, "bo cuc tu chinh: trai (Program) {}, phai (Preview) {}", shown(left(*wall)), shown(right(*wall)));

  // The trailing 0 becomes the script's value in place of whatever the call returns.
  in_console("openMultiview(1), 0");
  wait_for_console("document.getElementById('dlgMultiview').open", 5s);
  step.check(photograph_console(step, "dialog.jpg"), "hop thoai Multiview 2");
  in_console("document.getElementById('dlgMultiview').close('cancel')");
  for (uint64_t idx : {0, 1}) TRY(set_wall(step, idx, {}));
  // Both windows must be gone, as closing only one would leave a wall on the screen.
  const bool closed = wait_until([] { return !has_web_window("multiview") && !has_web_window("multiview2"); }, 5s);
  step.check(closed, "tat Multiview 2: dong cua so {}", closed);
  return {};
}

// The first wall with all that it meets as the source of a recording, in the shapes of LED walls.
Result<> wall_as_source(Step& step) {
  const auto cues = TRY(add_inputs(step, {"heavy_photo.jpg", "anim_test.pdf", "selftest_red_green.png",
                                          "video/v1080p30_h264.mp4", "heavy_60p.pdf", "selftest_transparent.png",
                                          "video/v1080p60_h264.mp4", "selftest_red_green.tiff"}));
  TRY(show_on_program(step, cues[2]));
  TRY(preview(step, cues[1]));
  // While this handle is held the first wall counts as in use and keeps its window even when
  // switched off. Releasing it near the end is what lets the window close.
  std::shared_ptr<void> recording = hold_first_wall(step.app);
  // Taken once and kept, so that the check near the end can tell the same window from one that was
  // closed and opened again.
  const WindowId window = native_window(walls[0].label);
  if (!window) return fail("khong co cua so multiview");
  const auto where = [&] { return get_window_rect(window).value_or(Rect{}); };
  const auto stands = [&](const Rect& wanted) { return wait_until([&] { return where() == wanted; }, 5s); };
  // Program shows a picture that is red on its left.
  const auto keep = [&](const std::string& file, int32_t w, int32_t h) {
    // Waits until the images on the page have loaded. Running out of time is not an error here;
    // the share of red decides whether Program was drawn.
    constexpr auto loaded = "[...document.images].every(image => image.src && image.complete)";
    wait_until([&] { return evaluate_script(walls[0].label, loaded) == Json(true); }, 15s);
    std::optional<Picture> seen;
    const auto has_program = [&] {
      auto image = grab_window_picture({.window = window}, w, h);
      if (image) seen.emplace(std::move(*image));
      return seen && share_of_red(*seen) > 0.03;
    };
    const bool drawn = wait_until(has_program, 30s);
    // The picture is saved before the verdict is looked at, so a wall that was not drawn properly
    // still leaves its photograph.
    return seen && keep_picture(step, file, *seen) && drawn;
  };
  const auto set = [&](const MultiviewCfg& settings) {
    // The lock lasts for this statement only and is released before the walls are applied.
    step.app.shared->settings.lock()->multiview = settings;
    for (const Wall& wall : walls) apply_wall(step.app, wall);
  };
  // The place of the hidden window, noted before any shape is set; a wall whose monitor is absent
  // must return to exactly this rectangle.
  const Rect parked = where();
  step.check(parked.x < -9999 && keep("mv.jpg", 1920, 1080), "Cua so an: vi tri ({}, {}), kich thuoc {}x{} -> mv.jpg",
             parked.x, parked.y, parked.w, parked.h);

  struct Shape {
    std::string_view layout, fit;
    int32_t w, h;
    std::string_view file;
  };
  // The first entry names its type so that the type of the list can be deduced for the rest. The
  // shapes run from 16:9 over 4:1 and 6:1 to an upright wall.
  for (const auto& [layout, fit, w, h, file] : {Shape{"pp8", "fit", 1280, 720, "mv_window.jpg"},
                                                {"pp8", "stretch", 2560, 640, "mv_led_stretch.jpg"},
                                                {"auto", "fit", 2560, 640, "mv_led_auto_4x1.jpg"},
                                                {"widepgm", "fit", 3840, 640, "mv_led_widepgm_6x1.jpg"},
                                                {"wide", "fit", 3840, 640, "mv_led_wide_6x1.jpg"},
                                                {"tall", "fit", 1080, 1920, "mv_led_tall.jpg"}}) {
    // The far negative position keeps the window off the screen while it has the full size of the
    // LED wall.
    MultiviewCfg settings{.mode = "window", .layout = std::string(layout), .win_x = -30000, .win_y = -30000};
    settings.win_w = static_cast<uint32_t>(w);
    settings.win_h = static_cast<uint32_t>(h);
    settings.fit = fit;
    set(settings);
    // Both are worked out before they are combined, so a misplaced window is photographed too.
    const bool placed = stands({-30000, -30000, w, h}), drawn = keep(std::string(file), w, h);
    step.check(placed && drawn, "LED {}x{} {} ({}): dung cho {}, chup {} -> {}", w, h, layout, fit, placed, drawn, file);
  }
  set({.mode = "fullscreen", .monitor = "NOPE_MONITOR"});
  step.check(stands(parked), "Toan man hinh, man LED khong co: vi tri ({}, {})", where().x, where().y);
  set({});
  // The wall has just been switched off, yet the recording still holds it: the window must be the
  // very same one.
  const bool kept = native_window(walls[0].label) == window;
  step.check(kept, "Tat nhung dang lam nguon: con cua so {}", kept);
  recording.reset();
  const bool closed = wait_until([] { return !has_web_window(walls[0].label); }, 5s);
  step.check(closed, "Het nguon ghi: con cua so {}", !closed);
  return {};
}

}  // namespace

Scenarios views_scenarios() {
  // Static, as the returned value refers to the table after the call. None of these scenarios
  // reads arguments.
  static constexpr Scenario all[] = {{"vset", "Virtual set", virtual_set},
                                     {"mv2", "Multiview 2 + bo cuc tu chinh", second_wall},
                                     {"multiview", "Multiview", wall_as_source, 0, "", "eval_mv"}};
  return all;
}

}  // namespace zuno::scenario
