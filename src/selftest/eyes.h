#pragma once

#include <chrono>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <tuple>

#include "platform/window_tools.h"
#include "selftest/step.h"

namespace zuno {

// What an operator sees, on the step's screen (the first if it names no other) and in the console.

using Rgb = std::tuple<uint8_t, uint8_t, uint8_t>;

// In percent of a picture.
struct Region {
  double left = 0, top = 0, right = 100, bottom = 100;
};

class Picture {
 public:
  explicit Picture(BgraImage image) : image_(std::move(image)) {}

  uint32_t width() const { return image_.width; }
  uint32_t height() const { return image_.height; }
  // Beyond the edge it is the edge's pixel.
  Rgb at(uint32_t x, uint32_t y) const;
  // None for a region without a pixel.
  std::optional<Rgb> average(Region region) const;
  // The mean difference of the colours, 0 to 255; both have the same size.
  double difference(const Picture& other, Region region = {}) const;
  const BgraImage& pixels() const { return image_; }

 private:
  BgraImage image_;
};

bool is_red(const std::optional<Rgb>& colour);
bool is_green(const std::optional<Rgb>& colour);
bool is_blue(const std::optional<Rgb>& colour);
unsigned brightness(const std::optional<Rgb>& colour);  // the sum of the three
bool is_near(const std::optional<Rgb>& colour, Rgb expected, int tolerance = 29);

// As PNG or JPEG, by the name's ending.
bool keep_picture(Step& step, std::string_view file, const Picture& picture);

// What the audience sees now, up to 1280 x 720.
std::optional<Picture> look_at_program(Step& step);

// Waits until the audience sees what `expected` asks for, at most for `limit`, and keeps the last picture as evidence
// under that name. The answer is that picture, whether or not it is as expected; an error when there is none.
using Expectation = std::function<bool(const Picture&)>;
Result<Picture> see_program(Step& step, std::string_view file, const Expectation& expected = {},
                            std::chrono::milliseconds limit = std::chrono::seconds(30));

// The same, once nothing moves any more: no fade is seen half way.
Result<Picture> see_still_program(Step& step, std::string_view file, const Expectation& expected = {},
                                  std::chrono::milliseconds limit = std::chrono::seconds(30));

// The next transition of a page stands still on its way for as long as this lives, so that it can be looked at however
// slowly the machine draws. A cut has none.
class HeldTransition {
 public:
  explicit HeldTransition(std::string page, double part = 0.5);
  ~HeldTransition();  // it comes to its end at once
  HeldTransition(const HeldTransition&) = delete;
  HeldTransition& operator=(const HeldTransition&) = delete;
  // How long it would take; 0 while there is none.
  double ms() const;

 private:
  const std::string page_;
};

// How many of a picture's pixels, every 37th both ways, are not black.
size_t lit_samples(const BgraImage& image);

// Does something and watches the screen, as fast as it can be read, until the picture has changed, and a little longer.
struct ScreenChange {
  std::optional<int64_t> ms;
  int black = 0;  // pictures without any light
};
ScreenChange watch_change(Step& step, const std::function<void()>& act, std::chrono::milliseconds limit);

// The console's window as it is drawn, whatever covers it; whether a picture was kept.
bool photograph_console(Step& step, std::string_view file);

// Runs a script in the console's page; its value, or null.
Json in_console(std::string_view script);
// Waits until a script answers true.
bool wait_for_console(std::string_view script, std::chrono::milliseconds limit = std::chrono::seconds(30));

}  // namespace zuno
