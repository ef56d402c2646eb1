#include "output/output_capture.h"

#include <algorithm>
#include <cmath>

#include "output/geometry.h"
#include "output/output_windows.h"
#include "platform/picture_files.h"
#include "platform/web_window.h"

namespace zuno {

static std::atomic<WindowId> multiview_window{0};
void set_multiview_window(WindowId window) { multiview_window = window; }

bool is_output_area_obscured(OutputChannel& channel, Rect area) {
  if (!channel.state.lock()->settings.monitor.empty()) return false;
  std::vector<WindowId> others{native_window("main")};
  if (WindowId multiview = multiview_window) others.push_back(multiview);
  // Rounding may have moved the edges by a pixel or two.
  Rect inner{area.x + 2, area.y + 2, std::max(area.w - 4, 1), std::max(area.h - 4, 1)};
  return !is_rect_covered_by_own_window(inner, others);
}

bool is_on_screen(OutputChannel& channel) {
  // The pages and the compositing manager draw a little after the windows have been placed.
  constexpr std::chrono::milliseconds time_to_draw{150};
  auto state = channel.state.lock();
  const OutputRect output = compute_output_rect(channel, *state);
  return output.placed && !state->lost && !channel.released && state->standing && state->standing->rect == output.rect &&
         std::chrono::steady_clock::now() - state->standing->since >= time_to_draw;
}

std::optional<Rect> get_capturable_program_rect(OutputChannel& channel) {
  if (!is_on_screen(channel)) return std::nullopt;
  Rect picture = compute_content_rect(channel);
  if (is_output_area_obscured(channel, picture)) return std::nullopt;
  return picture;
}

std::optional<std::vector<uint8_t>> capture_output_jpeg(OutputChannel& channel, int32_t max_width, int32_t max_height) {
  OutputRect output;
  {
    auto state = channel.state.lock();
    output = compute_output_rect(channel, *state);
    if (!output.placed || state->lost) return std::nullopt;
  }
  const Rect& area = output.rect;
  if (is_output_area_obscured(channel, area)) return std::nullopt;

  double w = std::max(area.w, 1), h = std::max(area.h, 1);
  double scale = std::min({max_width / w, max_height / h, 1.0});
  auto scaled = [&](double length, int32_t least) { return std::max(static_cast<int32_t>(std::round(length * scale)), least); };
  const int32_t width = scaled(w, 16), height = scaled(h, 9);
  auto picture = grab_screen_rect(area, width, height);
  // An output that has made room for a dialog or a menu of the console lies off the screen. It goes on drawing.
  if (!picture) picture = grab_window_picture(get_output_window_handle(channel), width, height);
  if (!picture) return std::nullopt;
  auto jpeg = encode_jpeg(*picture, 85);
  if (!jpeg) return std::nullopt;
  return std::move(*jpeg);
}

}  // namespace zuno
