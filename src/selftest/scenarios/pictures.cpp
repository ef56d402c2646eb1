// What an input's layout does to its picture: colour tables, effects, keys, place.

#include <cstdlib>

#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

namespace {

// A colour table that exchanges red and blue.
std::string exchange_table() {
  constexpr int size = 17;
  std::string text = "TITLE \"swap RB\"\nLUT_3D_SIZE 17\n";
  for (int b = 0; b < size; ++b) {
    for (int g = 0; g < size; ++g) {
      for (int r = 0; r < size; ++r) text += fmt::format("{:.6f} {:.6f} {:.6f}\n", b / 16.0, g / 16.0, r / 16.0);
    }
  }
  return text;
}

}  // namespace

Result<> lut(Step& step) {
  place_output(step);
  const std::string table = exchange_table();
  step.keep("swap.cube", std::span(reinterpret_cast<const uint8_t*>(table.data()), table.size()));
  const std::string file = (step.evidence / "swap.cube").string();
  CuePtr cue = TRY(add_inputs(step, {"selftest_red_green.png"}))[0];
  TRY(command(step, "allow_lut", {{"path", file}}));
  cue = TRY(edit_input(step, cue, [&](Cue& edited) {
    edited.layout = InputLayout{};
    edited.layout->lut = file;
  }));
  TRY(show_on_program(step, cue));

  const auto in_red_half = [](const Picture& seen) { return seen.at(320, 360); };
  const auto is_blue_now = [&](const Picture& seen) {
    const auto [r, g, b] = in_red_half(seen);
    return r < 80 && b > 170;
  };
  const Picture full = TRY(see_program(step, "lut_full.jpg", is_blue_now));
  step.check(is_blue_now(full), "phan do (goc ~ (220,30,36)) qua LUT doi do / xanh lam: {}", shown(in_red_half(full)));

  TRY(edit_input(step, cue, [](Cue& edited) { edited.layout->lut_mix = 0.5f; }));
  const auto is_purple = [&](const Picture& seen) {
    const auto [r, g, b] = in_red_half(seen);
    return r > 90 && r < 180 && b > 90;
  };
  const Picture half = TRY(see_program(step, "lut_half.jpg", is_purple));
  step.check(is_purple(half), "do manh 50 %: {} (tim)", shown(in_red_half(half)));
  return {};
}

Result<> effects(Step& step) {
  place_output(step);
  const CuePtr cue = TRY(add_inputs(step, {"selftest_red_green.png"}))[0];
  const auto apply = [&](std::string_view file, const Expectation& expected, auto change) -> Result<Picture> {
    TRY(edit_input(step, cue, [&](Cue& edited) {
      edited.layout = InputLayout{};
      change(*edited.layout);
    }));
    TRY(show_on_program(step, cue));
    return see_program(step, file, expected);
  };
  constexpr Region middle_left{20, 45, 30, 55}, corner{0.5, 0.5, 4, 6}, centre{40, 40, 48, 60};
  // Beside the border between red and green, not across it: across it they mix without any blur.
  constexpr Region beside_border{49.5, 45, 49.9, 55};

  const Picture plain = TRY(apply("plain.jpg", [&](const Picture& seen) { return is_red(seen.average(middle_left)); }, [](InputLayout&) {}));

  const auto grey_with_dark_corners = [&](const Picture& seen) {
    const auto colour = seen.average(middle_left);
    if (!colour) return false;
    const auto [r, g, b] = *colour;
    return std::abs(r - g) <= 11 && std::abs(g - b) <= 11 && brightness(seen.average(corner)) + 60 < brightness(seen.average(centre));
  };
  const Picture grey = TRY(apply("gray_vignette.jpg", grey_with_dark_corners, [](InputLayout& layout) {
    layout.grayscale = true;
    layout.vignette = 1;
  }));
  step.check(grey_with_dark_corners(grey), "goc: do {}; den trang + toi goc: giua trai {}, goc {}, tam {}",
             shown(plain.average(middle_left)), shown(grey.average(middle_left)), shown(grey.average(corner)), shown(grey.average(centre)));

  const auto green_beside_border = [&](const Picture& seen) {
    const auto colour = seen.average(beside_border), sharp = plain.average(beside_border);
    return is_red(seen.average(middle_left)) && colour && sharp && std::get<0>(*colour) > 50 && std::get<1>(*colour) > std::get<1>(*sharp) + 25;
  };
  const Picture blurred = TRY(apply("blur.jpg", green_beside_border, [](InputLayout& layout) { layout.blur = 0.6f; }));
  step.check(green_beside_border(blurred), "lam mo: bien giua {} (khong mo: {})", shown(blurred.average(beside_border)),
             shown(plain.average(beside_border)));

  const auto glows = [&](const Picture& seen) {
    const auto colour = seen.average(middle_left);
    return colour && std::get<0>(*colour) > 120 && seen.difference(plain, middle_left) > 5;
  };
  const Picture glowing = TRY(apply("pixel_glow.jpg", glows, [](InputLayout& layout) { layout.pixelate = layout.posterize = layout.glow = 0.5f; }));
  step.check(glows(glowing), "vo diem + giam mau + phat sang: {}", shown(glowing.average(middle_left)));
  return {};
}

}  // namespace zuno::scenario
