// Pictures put together for the show: a presenter before a green screen in a studio.

#include "platform/picture_files.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

namespace {

// A red disc stands for the presenter.
Result<> write_green_screen(const std::filesystem::path& path) {
  BgraImage image{std::vector<uint8_t>(size_t{1280} * 720 * 4), 1280, 720};
  for (int y = 0; y < 720; ++y) {
    for (int x = 0; x < 1280; ++x) {
      uint8_t* pixel = &image.bytes[(size_t(y) * 1280 + size_t(x)) * 4];
      const bool in_disc = (x - 640) * (x - 640) + (y - 400) * (y - 400) < 40000;
      pixel[0] = in_disc ? 40 : 0;
      pixel[1] = in_disc ? 40 : 255;
      pixel[2] = in_disc ? 220 : 0;
    }
  }
  return write_png(path, image);
}

struct Counts {
  size_t green = 0, presenter = 0;
  bool good() const { return green < 2000 && presenter > 5000; }
};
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

Result<> virtual_set(Step& step) {
  place_output(step);
  const std::filesystem::path file = step.evidence / "greenscreen.png";
  TRY(write_green_screen(file));
  const CuePtr camera = TRY(add_inputs(step, {file.string()}))[0];
  TRY(command(step, "add_generated", {{"kind", "bars"}, {"color", ""}, {"color2", ""}, {"name", "Bars"}}));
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
    if (!shot) continue;
    names.push_back(shot->display_name);
    shots.push_back(shot);
  }
  step.check(shots.size() == 3, "input tao ra: {}", Json(names).dump());
  if (shots.size() < 2) return fail("wide");

  TRY(show_on_program(step, shots[0]));
  const Counts wide = count(TRY(see_program(step, "wide.jpg", [](const Picture& seen) { return count(seen).good(); })));
  step.check(wide.good(), "goc Toan: diem xanh la con lai {}, diem do (nguoi dan) {}", wide.green, wide.presenter);
  TRY(show_on_program(step, shots[1]));
  (void)see_program(step, "close.jpg");
  return {};
}

}  // namespace

Scenarios views_scenarios() {
  static constexpr Scenario all[] = {{"vset", "Virtual set", virtual_set}};
  return all;
}

}  // namespace zuno::scenario
