// What an input's layout does to its picture: colour tables, effects, keys, place.

#include <cstdlib>
#include <random>
#include <thread>

#include "commands/inputs.h"
#include "engine/video_reports.h"
#include "output/channels.h"
#include "platform/picture_files.h"
#include "platform/web_window.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

using namespace std::chrono_literals;

namespace {

// A colour table that exchanges red and blue.
std::string exchange_table() {
  // The size must agree with the LUT_3D_SIZE written below. Its 17 steps run from 0/16 to 16/16,
  // so both ends are hit exactly, and the table has 17 * 17 * 17 = 4913 rows.
  constexpr int size = 17;
  std::string text = "TITLE \"swap RB\"\nLUT_3D_SIZE 17\n";
  for (int b = 0; b < size; ++b) {
    for (int g = 0; g < size; ++g) {
      // A .cube file lists its rows with red changing fastest, hence red in the innermost loop.
      // Each row is written in the order blue, green, red: the entry for pure red reads 0 0 1,
      // which is blue.
      for (int r = 0; r < size; ++r) text += fmt::format("{:.6f} {:.6f} {:.6f}\n", b / 16.0, g / 16.0, r / 16.0);
    }
  }
  return text;
}

// Whatever is not named here keeps its default. The scenario below passes 0.25, 0.75, -0.75 and
// looks for the layer in the top right corner; with 0.25, -0.75, 0.75 it looks at the bottom left.
LayerCfg layer(const CuePtr& cue, float zoom, float x, float y) {
  LayerCfg made{cue->id, {}};
  made.layout.zoom = zoom;
  made.layout.x = x;
  made.layout.y = y;
  return made;
}

// Sends a list of one layer. A second call for the same cue is used to move the layer, so the new
// list has to replace the old one rather than add to it.
Result<> put_layer_over(Step& step, const CuePtr& cue, LayerCfg over) {
  TRY(command(step, "cue_layers_save", {{"id", cue->id.text()}, {"layers", Json::Array{record_to_json(over)}}}));
  return {};
}

// Small squares of chance, the same each time.
Result<> write_grain(const std::filesystem::path& path) {
  BgraImage image{std::vector<uint8_t>(size_t{1920} * 1080 * 4), 1920, 1080};
  // The seed is fixed and the standard defines this generator's sequence exactly, so every run
  // draws the same picture.
  std::minstd_rand chance(7);
  for (size_t y = 0; y < 1080; y += 6) {
    for (size_t x = 0; x < 1920; x += 6) {
      const auto light = static_cast<uint8_t>(chance() % 256);
      // The 24 bytes are six pixels of four bytes. As 6 divides both 1920 and 1080, no square runs
      // past the end of a row or of the picture.
      for (size_t row = y; row < y + 6; ++row) std::fill_n(&image.bytes[(row * 1920 + x) * 4], 24, light);
    }
  }
  return write_png(path, image);
}

// How much of a line has the colour of its neighbour to the left, and how often another colour begins.
struct Evenness {
  double even = 0;
  int edges = 0;
};
// Compares each pixel of row y with the one to its left, allowing a difference of 3. Several
// changing pixels in a row count as one edge, so a soft border is not counted twice. Levels 10,
// 10, 50, 90, 90 give an even share of 2 / 4 and one edge. With fewer than two columns both
// results stay 0.
Evenness evenness_of(const Picture& seen, uint32_t y) {
  Evenness found;
  bool in_edge = false;
  for (uint32_t x = 1; x < seen.width(); ++x) {
    const bool same = is_near(Rgb(seen.at(x, y)), seen.at(x - 1, y), 3);
    found.even += same ? 1.0 / (seen.width() - 1) : 0;
    found.edges += !same && !in_edge;
    in_edge = !same;
  }
  return found;
}

// Black but for a white block in its right half.
Result<> write_white_block(const std::filesystem::path& path) {
  BgraImage image{std::vector<uint8_t>(size_t{1920} * 1080 * 4), 1920, 1080};
  for (size_t y = 301; y < 780; ++y) {
    // The block covers about 57 to 88 per cent of the width and 28 to 72 of the height. The luma
    // scenario reads its white area inside these bounds and its black one far to the left, so a
    // change here must fit both.
    for (size_t x = 1101; x < 1700; ++x) std::fill_n(&image.bytes[(y * 1920 + x) * 4], 3, uint8_t{255});
  }
  return write_png(path, image);
}

}  // namespace

// The table that exchanges red and blue is applied at full strength and then at half, and both
// times the same point in the red half is read.
static Result<> lut(Step& step) {
  place_output(step);
  const std::string table = exchange_table();
  step.keep("swap.cube", std::span(reinterpret_cast<const uint8_t*>(table.data()), table.size()));
  const std::string file = (step.evidence / "swap.cube").string();
  CuePtr cue = TRY(add_inputs(step, {"selftest_red_green.png"}))[0];
  // The table is written first, then its path is allowed, and only then does the layout name it.
  TRY(command(step, "allow_lut", {{"path", file}}));
  cue = TRY(edit_input(step, cue, [&](Cue& edited) {
    edited.layout = InputLayout{};
    edited.layout->lut = file;
  }));
  TRY(show_on_program(step, cue));

  const auto in_red_half = [](const Picture& seen) { return seen.at(320, 360); };
  const auto is_blue_now = [&](const Picture& seen) {
    const auto [r, g, b] = in_red_half(seen);
    // Red of about (220, 30, 36) should turn into about (36, 30, 220). The untouched colour fails
    // both limits.
    return r < 80 && b > 170;
  };
  const Picture full = TRY(see_program(step, "lut_full.jpg", is_blue_now));
  step.check(is_blue_now(full), "phan do (goc ~ (220,30,36)) qua LUT doi do / xanh lam: {}", shown(in_red_half(full)));

  // Reads through the layout that the edit above has set; on a cue without one this would have
  // nothing to write to. The table itself stays as it was.
  TRY(edit_input(step, cue, [](Cue& edited) { edited.layout->lut_mix = 0.5f; }));
  const auto is_purple = [&](const Picture& seen) {
    const auto [r, g, b] = in_red_half(seen);
    // Half strength lies between (220, 30, 36) and (36, 30, 220), at about (128, 30, 128). The
    // upper limit rules out the original red and the lower one the full exchange.
    return r > 90 && r < 180 && b > 90;
  };
  const Picture half = TRY(see_program(step, "lut_half.jpg", is_purple));
  step.check(is_purple(half), "do manh 50 %: {} (tim)", shown(in_red_half(half)));
  return {};
}

static Result<> effects(Step& step) {
  place_output(step);
  const CuePtr cue = TRY(add_inputs(step, {"selftest_red_green.png"}))[0];
  // Each call starts from a fresh layout, so effects never add up from one picture to the next.
  // The changed input is then shown and awaited with the test that belongs to it.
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

  // Must come first: the blur below is judged against this untouched picture.
  const Picture plain = TRY(apply(
      "plain.jpg", [&](const Picture& seen) { return is_red(seen.average(middle_left)); }, [](InputLayout&) {}));

  // Grey means that neighbouring channels lie within 11 of each other. The vignette shows in the
  // corner, which has to be at least 60 darker than the area near the centre.
  const auto grey_with_dark_corners = [&](const Picture& seen) {
    const auto colour = seen.average(middle_left);
    if (!colour) return false;
    const auto [r, g, b] = *colour;
    return std::abs(r - g) <= 11 && std::abs(g - b) <= 11 &&
           brightness(seen.average(corner)) + 60 < brightness(seen.average(centre));
  };
  const Picture grey = TRY(apply("gray_vignette.jpg", grey_with_dark_corners, [](InputLayout& layout) {
    layout.grayscale = true;
    layout.vignette = 1;
  }));
  step.check(grey_with_dark_corners(grey), "goc: do {}; den trang + toi goc: giua trai {}, goc {}, tam {}",
             shown(plain.average(middle_left)), shown(grey.average(middle_left)), shown(grey.average(corner)),
             shown(grey.average(centre)));

  // The strip is a handful of pixels just on the red side of the border. Blur carries green into
  // it, so green must rise by more than 25 over the sharp picture while some red remains, and the
  // middle of the red half must stay red.
  const auto green_beside_border = [&](const Picture& seen) {
    const auto colour = seen.average(beside_border), sharp = plain.average(beside_border);
    return is_red(seen.average(middle_left)) && colour && sharp && std::get<0>(*colour) > 50 &&
           std::get<1>(*colour) > std::get<1>(*sharp) + 25;
  };
  const Picture blurred = TRY(apply("blur.jpg", green_beside_border, [](InputLayout& layout) { layout.blur = 0.6f; }));
  step.check(green_beside_border(blurred), "lam mo: bien giua {} (khong mo: {})", shown(blurred.average(beside_border)),
             shown(plain.average(beside_border)));

  const auto glows = [&](const Picture& seen) {
    const auto colour = seen.average(middle_left);
    // Glowing makes the red full, fewer steps make the green in it darker.
    return colour && std::get<0>(*colour) > 240 && std::get<1>(*colour) < 22;
  };
  const Picture glowing = TRY(apply(
      "pixel_glow.jpg", glows, [](InputLayout& layout) { layout.pixelate = layout.posterize = layout.glow = 0.5f; }));
  step.check(glows(glowing), "vo diem + giam mau + phat sang: {}", shown(glowing.average(middle_left)));

  // On a picture whose halves are plain, larger pixels cannot be seen.
  const std::filesystem::path grain = step.evidence / "grain.png";
  TRY(write_grain(grain));
  const CuePtr fine = TRY(edit_input(step, TRY(add_inputs(step, {grain.string()}))[0], [](Cue& edited) {
    edited.layout = InputLayout{};
    edited.layout->pixelate = 0.5f;
  }));
  TRY(show_on_program(step, fine));
  // In a picture 1280 wide the grain's 320 squares are 4 pixels each, so about three pixels in
  // four equal their left neighbour. That 0.75 is below the 0.8 asked for, so untouched grain
  // fails. Fewer than 130 edges means blocks nearly 10 pixels wide or more on average, and more
  // than 20 rules out a plain picture.
  const auto in_blocks = [](const Picture& seen) {
    const Evenness line = evenness_of(seen, 350);
    return line.even > 0.8 && line.edges > 20 && line.edges < 130;
  };
  const Picture blocks = TRY(see_program(step, "pixelate.png", in_blocks));
  // The number of blocks is one more than the number of edges between them.
  step.check(in_blocks(blocks), "vo diem: {:.0f} % diem anh bang diem ben trai, {} o", evenness_of(blocks, 350).even * 100,
             evenness_of(blocks, 350).edges + 1);
  return {};
}

// The white block lies over Program's green half and the black area over its red half, so each
// colour tells which part of the overlay was let through.
static Result<> luma(Step& step) {
  place_output(step);
  const std::filesystem::path source = step.evidence / "luma_src.png";
  TRY(write_white_block(source));
  const auto cues = TRY(add_inputs(step, {"selftest_red_green.png", source.string()}));
  TRY(show_on_program(step, cues[0]));

  constexpr Region black_area{10, 40, 30, 60}, white_block{65, 40, 85, 60};
  const auto with_key = [&](bool inverted, std::string_view file, const Expectation& expected) -> Result<Picture> {
    const CuePtr over = TRY(edit_input(step, cues[1], [&](Cue& edited) {
      edited.layout = InputLayout{};
      edited.layout->luma = true;
      // Black and white lie far on either side of this threshold, and the soft edge is narrow, so
      // neither area is half transparent.
      edited.layout->luma_threshold = 0.3f;
      edited.layout->luma_soft = 0.05f;
      edited.layout->luma_invert = inverted;
    }));
    // The overlay is taken off and laid on again so that the second round shows the inverted key
    // and not what was left of the first.
    overlay_off(step, 1);
    TRY(overlay_on(step, 1, over));
    return see_still_program(step, file, expected);
  };

  // The black falls out and shows Program's red; the white block stays, within 54 of full white.
  const auto keyed = [&](const Picture& seen) {
    return is_red(seen.average(black_area)) && is_near(seen.average(white_block), {255, 255, 255}, 54);
  };
  const Picture plain = TRY(with_key(false, "luma.jpg", keyed));
  step.check(keyed(plain), "luma key: vung den -> thay Program {}, khoi trang giu {}", shown(plain.average(black_area)),
             shown(plain.average(white_block)));

  // The reverse: black stays black, and the white block gives way to Program's green.
  const auto inverted = [&](const Picture& seen) {
    return brightness(seen.average(black_area)) < 40 && is_green(seen.average(white_block));
  };
  const Picture other = TRY(with_key(true, "luma_invert.jpg", inverted));
  step.check(inverted(other), "dao: vung den giu {}, khoi trang -> thay Program {}", shown(other.average(black_area)),
             shown(other.average(white_block)));
  return {};
}

// Follows one running film with a layer on it: the layer is seen, the film is moved to another
// time, and the layer then changes place without stopping the film.
static Result<> input_layers(Step& step) {
  place_output(step);
  const auto cues = TRY(add_inputs(step, {"video/v1080p30_h264.mp4", "selftest_red_green.png"}));
  // The loop keeps the film running however long the waits below take.
  const CuePtr film = TRY(edit_input(step, cues[0], [](Cue& cue) { cue.loop_video = cue.muted = true; }));
  TRY(put_layer_over(step, film, layer(cues[1], 0.25f, 0.75f, -0.75f)));
  TRY(show_on_program(step, film));

  constexpr Region red{77, 2, 85, 20}, green{90, 2, 98, 20}, middle{30, 40, 60, 70}, moved_red{2, 80, 10, 98};
  // Red and green prove the whole layer, not just one half of it, and the bright middle proves
  // that the film is still visible beside it.
  const auto has_layer = [&](const Picture& seen) {
    return is_red(seen.average(red)) && is_green(seen.average(green)) && brightness(seen.average(middle)) > 60;
  };
  const Picture with_layer = TRY(see_program(step, "program_layer.jpg", has_layer, 20s));
  step.check(has_layer(with_layer), "video + lop PIP: do {}, xanh {}, giua (video) {}", shown(with_layer.average(red)),
             shown(with_layer.average(green)), shown(with_layer.average(middle)));

  // Empty if no video is reported for Program; position() turns that into 0.
  const auto time = [&]() -> std::optional<std::tuple<double, double, bool>> {
    const auto video = program_video(step);
    if (!video) return std::nullopt;
    return std::tuple(video->position, video->duration, video->playing);
  };
  const auto position = [&] { return time() ? std::get<0>(*time()) : 0; };
  // The seek should start from well below its target of 10 s, or playing on would look like a
  // jump.
  wait_until([&] { return position() > 0 && position() < 6; }, 30s);
  const double before = position();
  const auto sent = std::chrono::steady_clock::now();
  step.app.engine->send(request::VideoControl{VideoSeek{10}, first_screen(step), true});
  wait_until([&] { return position() > 9.5; }, 20s);
  const auto sought = time();
  const double played = std::chrono::duration<double>(std::chrono::steady_clock::now() - sent).count();
  // The position must be more than a second ahead of where playing alone would have brought it.
  // From 3 s, with 0.5 s gone by, 10 passes, being above 4.5; had 7 s gone by, the limit would be
  // 11 and 10 would not count. The upper bound of 13 catches a jump too far.
  const bool jumped =
      sought && std::get<0>(*sought) > 9.5 && std::get<0>(*sought) < 13 && std::get<0>(*sought) > before + played + 1;
  step.check(jumped, "tua video toi 10 s: {} (truoc do {:.1f} s, sau {:.1f} s)", shown(sought), before, played);

  TRY(put_layer_over(step, film, layer(cues[1], 0.25f, -0.75f, 0.75f)));
  // Red at the new place is not enough; it must also have left the old one.
  const auto has_moved = [&](const Picture& seen) {
    return is_red(seen.average(moved_red)) && !is_red(seen.average(red));
  };
  const Picture moved = TRY(see_program(step, "program_moved.jpg", has_moved));
  // The film has to pass the position read after the seek. One that started anew with the changed
  // layer would begin far below it.
  const bool runs = wait_until([&] { return position() > std::get<0>(*sought); }, 10s);
  step.check(has_moved(moved) && runs, "doi vi tri lop (trai duoi) dang Program: do {}, video van chay {}",
             shown(moved.average(moved_red)), shown(time()));

  in_console(fmt::format("void openMultiDialog(null, S.show.cues.find(c => c.id === '{}'))", film->id.text()));
  const bool open = wait_for_console("document.getElementById('dlgMulti').open");
  step.check(open && photograph_console(step, "dialog.jpg"), "hop thoai Cac lop: {}", open);
  return {};
}

static Result<> layout(Step& step) {
  place_output(step);
  const auto cues = TRY(add_inputs(step, {"heavy_photo.jpg", "selftest_red_green.png", "video/v1080p30_h264.mp4"}));
  // These are references into cues, which therefore has to live and stay unchanged to the end of
  // the scenario.
  const CuePtr &photo = cues[0], &red_green = cues[1], &film = cues[2];
  TRY(show_on_program(step, photo));
  constexpr Region left{10, 20, 40, 80}, right{60, 10, 90, 50}, corner{70, 70, 95, 95};
  // The bare photo is the measure for both overlays below, so it is taken before either of them
  // goes on.
  const Picture plain =
      TRY(see_program(step, "photo.jpg", [&](const Picture& seen) { return brightness(seen.average(left)) > 150; }));

  // The green half of the overlay lets the photo through.
  TRY(overlay_on(step, 1, TRY(edit_input(step, red_green, [](Cue& cue) {
                   cue.layout = InputLayout{};
                   // No key colour is set here, so the layout's default has to be one that removes
                   // the green half.
                   cue.layout->chroma = true;
                 }))));
  // The left must show the overlay's red, while the right must be nearly the same as the bare
  // photo, which proves that the key lets Program through.
  const auto keyed = [&](const Picture& seen) {
    return is_red(seen.average(left)) && seen.difference(plain, right) < 6;
  };
  const Picture chroma = TRY(see_program(step, "chroma_overlay.jpg", keyed));
  step.check(keyed(chroma), "chroma overlay: {}", keyed(chroma));
  overlay_off(step, 1);

  TRY(overlay_on(step, 2, TRY(edit_input(step, film, [](Cue& cue) {
                   cue.muted = true;
                   cue.layout = InputLayout{};
                   cue.layout->zoom = 0.33f;
                   cue.layout->x = cue.layout->y = 0.61f;
                   cue.layout->crop_l = cue.layout->crop_t = cue.layout->crop_r = cue.layout->crop_b = 0.05f;
                 }))));
  // The corner must differ clearly from the bare photo and the left hardly at all: the small film
  // is there, and it covers only its own place.
  const auto in_corner = [&](const Picture& seen) {
    return seen.difference(plain, corner) > 20 && seen.difference(plain, left) < 6;
  };
  const Picture pip = TRY(see_program(step, "pip_overlay.jpg", in_corner, 20s));
  step.check(in_corner(pip), "pip overlay: {}", in_corner(pip));
  overlay_off(step, 2);

  // The photo is already on Program and is not shown again, so the edit itself has to reach the
  // running picture.
  const CuePtr stored = TRY(edit_input(step, photo, [](Cue& cue) {
    cue.layout = InputLayout{};
    cue.layout->zoom = 0.5f;
    cue.layout->x = -0.5f;
    cue.layout->crop_t = cue.layout->crop_b = 0.1f;
  }));
  const auto at_left = [&](const Picture& seen) {
    // At half size the picture fills 50 per cent of the height, from 25 to 75. Cropping a tenth at
    // top and bottom takes 5 from each, leaving 30 to 70. So 32 to 68 is bright, and the strip
    // from 26 to 29, which would be picture without the crop, is dark.
    return brightness(seen.average({15, 32, 35, 68})) > 150 && brightness(seen.average({55, 5, 95, 95})) < 30 &&
           brightness(seen.average({15, 26, 35, 29})) < 30;  // cut off
  };
  const Picture small = TRY(see_program(step, "program_left.jpg", at_left));
  // Read from the cue that the edit returned, to show that the value was stored as well as drawn.
  // A cue without a layout gives an empty value, which fails the comparison.
  const std::optional<float> zoom = stored->layout ? std::optional(stored->layout->zoom) : std::nullopt;
  step.check(at_left(small) && zoom == 0.5f, "program layout sau update_cue: {} (luu zoom {})", at_left(small),
             shown(zoom));

  in_console(fmt::format("void editCue(S.show.cues.find((c) => c.id === '{}'))", red_green->id.text()));
  // The dialog fills itself after editCue has been called, so the button must exist before the
  // next line can click it.
  wait_for_console("document.querySelector('#cueLayout [data-l=chroma]') !== null");
  in_console("document.querySelector('#cueLayout [data-l=chroma]').click()");
  const bool open = wait_for_console(
      "document.getElementById('dlgCue').open && document.querySelector('#cueLayout "
      "[data-l=chroma]').classList.contains('on')");
  step.check(open && photograph_console(step, "dialog.jpg"), "hop thoai: {}", open);
  return {};
}

static Result<> advanced(Step& step) {
  place_output(step);
  TRY(add_generated_cue(step.app, "bars", "", "", ""));
  // The new cue was added last, so it stands at the end of the list. It has to be fetched before
  // anything else is added.
  const CuePtr bars = step.app.shared->cues().back();
  const CuePtr blue = TRY(add_colour(step, "#1d4ed8", "Xanh"));
  // A small film: what is tried here is the speed, not the machine.
  const auto cues = TRY(add_inputs(step, {"selftest_red_green.png", "video/v360p30_h264.mp4"}));
  const CuePtr &red_green = cues[0], &film = cues[1];

  TRY(show_on_program(step, bars));
  // Seven bars across 1280 pixels are about 183 wide each. Bar 1 is read at 89 and bar 7 at 89 + 6
  // * 183 = 1187, both near the middle of their bar. Numbers start at 1.
  const auto bar = [](const Picture& seen, uint32_t number) { return seen.at(89 + (number - 1) * 183, 215); };
  const auto shows_bars = [&](const Picture& seen) {
    // The level 191 is three quarters of 255, so the bars expected here are grey, yellow and blue
    // at 75 per cent.
    return is_near(bar(seen, 1), {191, 191, 191}) && is_near(bar(seen, 2), {191, 191, 0}) &&
           is_near(bar(seen, 7), {0, 0, 191});
  };
  const Picture coloured = TRY(see_program(step, "bars.jpg", shows_bars));
  step.check(shows_bars(coloured), "dai mau: soc 1 {}, soc 2 {}, soc 7 {}", shown(bar(coloured, 1)),
             shown(bar(coloured, 2)), shown(bar(coloured, 7)));

  TRY(show_on_program(step, blue));
  // The three numbers are #1d4ed8 written in decimal.
  const auto shows_blue = [](const Picture& seen) { return is_near(seen.at(639, 359), {29, 78, 216}); };
  const Picture plain = TRY(see_program(step, "blue.jpg", shows_blue));
  step.check(shows_blue(plain), "mau don #1d4ed8: {}", shown(plain.at(639, 359)));

  TRY(edit_input(step, red_green, [](Cue& cue) {
    cue.layout = InputLayout{};
    cue.layout->gain = 0.5f;
  }));
  TRY(show_on_program(step, red_green));
  const auto half_as_bright = [](const Picture& seen) {
    const auto [r, g, b] = seen.at(319, 359);
    // Half of (220, 30, 36) is (110, 15, 18). The upper limit of 150 keeps out the red without any
    // gain.
    return r > 70 && r < 150 && g < 40;
  };
  const Picture darker = TRY(see_program(step, "gain.jpg", half_as_bright));
  step.check(half_as_bright(darker), "gain 0.5 tren phan do (goc ~ (220,30,36)): {}", shown(darker.at(319, 359)));

  TRY(edit_input(step, red_green, [](Cue& cue) {
    // A fresh layout also drops the gain, so the colours are at full strength again for is_red and
    // is_green.
    cue.layout = InputLayout{};
    cue.layout->zoom = 0.5f;
    cue.layout->rotate = 90;
  }));
  // A clockwise quarter turn brings the left half, the red one, to the top. The points lie 72
  // pixels above and below the middle.
  const auto red_on_top = [](const Picture& seen) { return is_red(seen.at(639, 287)) && is_green(seen.at(639, 431)); };
  const Picture turned = TRY(see_program(step, "rotate.jpg", red_on_top));
  step.check(red_on_top(turned), "xoay 90 do: tren {}, duoi {}", shown(turned.at(639, 287)),
             shown(turned.at(639, 431)));

  TRY(edit_input(step, film, [](Cue& cue) {
    cue.speed = 2;
    // The loop keeps the film from ending during the repeated measurements below.
    cue.muted = cue.loop_video = true;
  }));
  TRY(show_on_program(step, film));
  const auto position = [&] {
    const auto time = program_video(step);
    return time ? time->position : 0;
  };
  // A busy machine may need a while until it can play that fast.
  double advanced = 0;
  // In 3 s the film covers 3 s at normal speed and 6 s at double, and 4.5 lies halfway between. If
  // the loop wraps during a measurement the difference comes out too small, and another round
  // follows. After 20 rounds, about a minute, it gives up.
  for (int i = 0; i < 20 && advanced <= 4.5; ++i) {
    const double before = position();
    std::this_thread::sleep_for(3s);
    advanced = position() - before;
  }
  // The page's own rate is only reported beside the result; the check rests on the measured
  // progress.
  const Json rate = evaluate_script(window_label("program", *get_channel(step.app, 0)),
                                    "document.querySelector('video').playbackRate")
                        .value_or(Json());
  step.check(advanced > 4.5, "toc do 2x: trong 3 s video chay {:.1f} s (trang chieu: {}x)", advanced,
             rate.number_or(0));

  in_console(
      fmt::format("void editCue(S.show.cues.find((c) => c.id === '{}')); document.querySelector('.cc-adv').open = true",
                  red_green->id.text()));
  // Counts the pixels of the 300 by 90 canvas whose green exceeds 40. The data holds four bytes
  // for each pixel, so i steps by 4 and i + 1 is green.
  const std::string count =
      "(() => { const d = document.getElementById('layScope').getContext('2d').getImageData(0, 0, 300, 90).data;"
      " let n = 0; for (let i = 0; i < d.length; i += 4) if (d[i + 1] > 40) n++; return n; })()";
  double pixels = 0;
  // The canvas is read again on each round, and pixels keeps the last count for the check. A
  // script that fails counts as 0.
  wait_until([&] { return (pixels = in_console(count).number_or(0)) > 50; }, 10s);
  step.check(pixels > 50, "waveform: {}", pixels);
  step.note("hop thoai: {}", photograph_console(step, "dialog.jpg"));
  return {};
}

Scenarios pictures_scenarios() {
  static constexpr Scenario all[] = {
      {"layout", "Vi tri / khoa mau", layout},
      {"lut", "LUT", lut},
      {"ilayers", "Lop chong len input", input_layers},
      {"effects", "Hieu ung input", effects},
      {"luma", "Luma key", luma},
      {"video2", "Video / input nang cao", advanced},
  };
  return all;
}

}  // namespace zuno::scenario
