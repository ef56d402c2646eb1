/*
 * Reads back what a screen and the console's page show and judges it. Captured frames become a
 * Picture, whose regions are averaged or compared, and the colour tests take that average, where
 * none counts as no match. see_program() polls look_at_program() until the caller's expectation
 * holds, and see_still_program() adds a condition on time to it. watch_change() times how soon an
 * action shows. A HeldTransition must exist before the action whose transition it is to stop. The
 * console is read another way, with a pixel grabber, after its page reports that it has drawn.
 */
#include "selftest/eyes.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <thread>

#include "media/picture.h"
#include "output/output_capture.h"
#include "platform/picture_files.h"
#include "platform/picture_scaling.h"
#include "platform/screen_capture.h"
#include "platform/web_window.h"

namespace zuno {

using namespace std::chrono_literals;

Rgb Picture::at(uint32_t x, uint32_t y) const {
  // The clamp needs a picture at least one pixel wide and high, since 0 - 1 wraps to the largest
  // number.
  x = std::min(x, image_.width - 1);
  y = std::min(y, image_.height - 1);
  const uint8_t* pixel = &image_.bytes[(size_t{y} * image_.width + x) * 4];
  // The bytes are blue, green, red, alpha, so red is the third of the four.
  return {pixel[2], pixel[1], pixel[0]};
}

// Percent become whole columns and rows, rounded down: 25 to 75 of 1280 takes columns 320 to 959.
// A region that goes past 100 counts edge pixels again through at().
std::optional<Rgb> Picture::average(Region region) const {
  const auto line = [](double percent, uint32_t length) {
    return static_cast<uint32_t>(std::max(percent, 0.0) / 100 * length);
  };
  const uint32_t left = line(region.left, width()), right = line(region.right, width());
  const uint32_t top = line(region.top, height()), bottom = line(region.bottom, height());
  if (left >= right || top >= bottom) return std::nullopt;
  uint64_t red = 0, green = 0, blue = 0;
  for (uint32_t y = top; y < bottom; ++y) {
    for (uint32_t x = left; x < right; ++x) {
      const auto [r, g, b] = at(x, y);
      red += r;
      green += g;
      blue += b;
    }
  }
  const uint64_t pixels = uint64_t{right - left} * (bottom - top);
  return Rgb(red / pixels, green / pixels, blue / pixels);
}

double Picture::difference(const Picture& other, Region region) const {
  uint64_t sum = 0, count = 0;
  const auto line = [](double percent, uint32_t length) { return static_cast<uint32_t>(percent / 100 * length); };
  for (uint32_t y = line(region.top, height()); y < line(region.bottom, height()); ++y) {
    for (uint32_t x = line(region.left, width()); x < line(region.right, width()); ++x) {
      const auto [r, g, b] = at(x, y);
      const auto [r2, g2, b2] = other.at(x, y);
      sum += static_cast<uint64_t>(std::abs(r - r2) + std::abs(g - g2) + std::abs(b - b2));
      // Counts colours, not pixels, so pure red against black gives 255 / 3 = 85.
      count += 3;
    }
  }
  return count ? static_cast<double>(sum) / static_cast<double>(count) : 0;
}

namespace {
// The two other parts are found by counting on in a circle: for blue, part 2, they are 3 % 3 = 0
// and 4 % 3 = 1. White fails, as its other parts are not below 100.
bool is_mostly(const std::optional<Rgb>& colour, size_t part) {
  if (!colour) return false;
  const auto [r, g, b] = *colour;
  const std::array<int, 3> parts{r, g, b};
  return parts[part] > 150 && parts[(part + 1) % 3] < 100 && parts[(part + 2) % 3] < 100;
}
}  // namespace

bool is_red(const std::optional<Rgb>& colour) { return is_mostly(colour, 0); }
bool is_green(const std::optional<Rgb>& colour) { return is_mostly(colour, 1); }
bool is_blue(const std::optional<Rgb>& colour) { return is_mostly(colour, 2); }
unsigned brightness(const std::optional<Rgb>& colour) {
  return colour ? std::get<0>(*colour) + std::get<1>(*colour) + std::get<2>(*colour) : 0;
}
bool is_near(const std::optional<Rgb>& colour, Rgb expected, int tolerance) {
  if (!colour) return false;
  const auto [r, g, b] = *colour;
  const auto [r2, g2, b2] = expected;
  return std::abs(r - r2) <= tolerance && std::abs(g - g2) <= tolerance && std::abs(b - b2) <= tolerance;
}

bool keep_picture(Step& step, std::string_view file, const Picture& picture) {
  // A PNG goes straight into the evidence folder; any other ending gets a JPEG of quality 85
  // through step.keep().
  if (file.ends_with(".png")) return write_png(step.evidence / file, picture.pixels()).has_value();
  const auto jpeg = encode_jpeg(picture.pixels(), 85);
  return jpeg && step.keep(file, *jpeg);
}

std::optional<Picture> look_at_program(Step& step) {
  auto image = capture_output(*get_channel(step.app, step.screen), 1280, 720);
  if (!image) return std::nullopt;
  return Picture(std::move(*image));
}

Result<Picture> see_program(Step& step, std::string_view file, const Expectation& expected,
                            std::chrono::milliseconds limit) {
  const auto end = std::chrono::steady_clock::now() + limit;
  std::optional<Picture> seen;
  for (;;) {
    // A failed capture leaves the earlier picture in place, and the expectation is then asked
    // about that one again.
    if (auto now = look_at_program(step)) seen = std::move(now);
    if (seen && (!expected || expected(*seen))) break;
    // The clock is looked at after the picture, so even a limit of 0 gets one look.
    if (std::chrono::steady_clock::now() > end) break;
    std::this_thread::sleep_for(30ms);
  }
  if (!seen) return fail("frame");
  keep_picture(step, file, *seen);
  return std::move(*seen);
}

// A picture that differs in a single byte restarts the clock, and the caller's expectation is not
// asked before a second without change. The limit must therefore be longer than that second; when
// it runs out, the last picture comes back even if it was still moving.
Result<Picture> see_still_program(Step& step, std::string_view file, const Expectation& expected,
                                  std::chrono::milliseconds limit) {
  std::optional<Picture> last;
  auto since = std::chrono::steady_clock::now();
  return see_program(step, file, [&](const Picture& seen) {
    const auto now = std::chrono::steady_clock::now();
    if (!last || seen.pixels().bytes != last->pixels().bytes) {
      last = seen;
      since = now;
    }
    return now - since > 1s && (!expected || expected(seen));
  }, limit);
}

// The script leaves window.held in the page. Its stop() pauses the page's CSS transitions at the
// given part of their duration, so 0.5 of 800 ms stands at 400 ms. Two of these on one page would
// share that object, so one must end before the next begins. Doubled braces are fmt's way to write
// a single one.
HeldTransition::HeldTransition(std::string page, double part) : page_(std::move(page)) {
  evaluate_script(page_, fmt::format(
      "window.held = {{ms: 0, all: () => document.getAnimations().filter((one) => one instanceof CSSTransition), stop() {{"
      "  for (const one of held.all()) {{ const {{duration}} = one.effect.getTiming(); one.pause(); one.currentTime = duration * {};"
      "    held.ms = duration; }} }}}}; addEventListener('transitionrun', held.stop); 0", part), 20s);
}

HeldTransition::~HeldTransition() {
  // The listener goes first, so that a transition begun while the held ones finish is not held
  // too.
  evaluate_script(page_, "removeEventListener('transitionrun', held.stop); for (const one of held.all()) one.finish(); 0", 20s);
}

double HeldTransition::ms() const { return evaluate_script(page_, "held.ms", 5s).value_or(Json()).number_or(0); }

size_t lit_samples(const BgraImage& image) {
  size_t lit = 0;
  for (size_t y = 0; y < image.height; y += 37) {
    for (size_t x = 0; x < image.width; x += 37) {
      const uint8_t* pixel = &image.bytes[(y * image.width + x) * 4];
      // The three colours must add up to more than 30, so almost black counts as dark. A picture
      // of 240 x 135 has 7 x 4 = 28 samples.
      lit += pixel[0] + pixel[1] + pixel[2] > 30;
    }
  }
  return lit;
}

ScreenChange watch_change(Step& step, const std::function<void()>& act, std::chrono::milliseconds limit) {
  const auto glance = [&]() -> std::optional<BgraImage> {
    const auto shown = find_output_picture(*get_channel(step.app, step.screen));
    return shown ? grab_window_picture(*shown, 240, 135) : std::nullopt;
  };
  const auto before = glance();
  // Taken before act(), so the time that the action itself needs is part of the result.
  const auto start = std::chrono::steady_clock::now();
  const auto passed = [&] {
    return std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start).count();
  };
  act();
  ScreenChange change;
  // Goes on for 150 ms after the first change, to count black pictures that follow it, but not
  // past the limit.
  while (passed() < limit.count() && (!change.ms || passed() < *change.ms + 150)) {
    const auto now = glance();
    if (!now) continue;
    change.black += lit_samples(*now) < 2;
    // Without a picture from before, the first one that can be read counts as the change.
    if (!change.ms && (!before || now->bytes != before->bytes)) change.ms = passed();
  }
  return change;
}

namespace {

std::optional<Picture> look_at_console(PixelGrabber& grabber) {
  const auto pixels = grabber.grab_window(native_window("main"));
  if (!pixels) return std::nullopt;
  // The 1.0 keeps small windows from being enlarged; 5120 x 1440 gets min(1, 0.5, 1) = 0.5 and
  // becomes 2560 x 720.
  const double scale = std::min({1.0, 2560.0 / pixels->width, 1440.0 / pixels->height});
  const Size size{int32_t(pixels->width * scale), int32_t(pixels->height * scale)};
  return Picture(BgraImage{scale_picture(*pixels, size), uint32_t(size.w), uint32_t(size.h)});
}

// A window that has not been drawn yet is one plain colour.
bool is_plain(const Picture& picture) {
  for (uint32_t y = 0; y < picture.height(); y += 9) {
    for (uint32_t x = 0; x < picture.width(); x += 9) {
      if (picture.at(x, y) != picture.at(0, 0)) return false;
    }
  }
  return true;
}

}  // namespace

bool photograph_console(Step& step, std::string_view file) {
  auto grabber = open_pixel_grabber();
  if (!grabber) return false;
  // What the page is now takes two pictures to reach the window, and a moment to be painted.
  wait_for_console(
      "[...document.images].every((image) => image.complete) && "
      "[...document.querySelectorAll('video')].every((video) => video.readyState > 1 || video.error || !video.src)",
      5s);
  // The mark is cleared first, since one left by an earlier photograph would end the wait below at
  // once.
  in_console(
      "{ window.drawn = false;"
      " requestAnimationFrame(() => requestAnimationFrame(() => { window.drawn = true; })); }");
  wait_for_console("window.drawn");
  std::this_thread::sleep_for(300ms);
  std::optional<Picture> seen;
  // A grab that fails or is still plain is tried again. When drawn is true, seen holds a picture,
  // which the next line relies on.
  const bool drawn = wait_until([&] { return (seen = look_at_console(**grabber)) && !is_plain(*seen); }, 10s);
  return drawn && keep_picture(step, file, *seen);
}

Json in_console(std::string_view script) { return evaluate_script("main", script, 5s).value_or(Json()); }

bool wait_for_console(std::string_view script, std::chrono::milliseconds limit) {
  // The script stands inside !!( ), so it must be an expression, and any truthy value counts. A
  // failed evaluation gives null, which reads as false and is tried again.
  return wait_until([&] { return in_console(fmt::format("!!({})", script)).bool_or(false); }, limit);
}

}  // namespace zuno
