#include "output/output_capture.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>
#include <ranges>
#include <thread>
#include <tuple>

#include "output/arrange.h"
#include "output/geometry.h"
#include "output/output_windows.h"
#include "output/page_drawn.h"
#include "output/status.h"
#include "output/window_order.h"
#include "platform/picture_files.h"
#include "platform/window_drawing.h"

namespace zuno {

namespace {
using namespace std::chrono_literals;

using Clock = std::chrono::steady_clock;

// How the windows stand at their place; none while they are on their way.
std::optional<Standing> find_standing(OutputChannel& channel) {
  auto state = channel.state.lock();
  const OutputRect output = compute_output_rect(channel, *state);
  const bool stands = state->standing && state->standing->rect == output.rect && state->arranged && state->arranged->on_screen == output.rect;
  return output.placed && !channel.released && stands ? state->standing : std::nullopt;
}

bool is_aside(OutputChannel& channel) {
  auto state = channel.state.lock();
  return compute_output_rect(channel, *state).aside;
}

// The pages that make up the output's picture, each with its width.
std::vector<std::pair<std::string, int32_t>> list_shown_pages(OutputChannel& channel) {
  const auto arranged = channel.state.lock()->arranged;
  std::vector<std::pair<std::string, int32_t>> pages;
  for (const char* kind : {"program", "canva", "canvapvw", "overlay", "curtain"}) {
    const WindowId window = channel_window_handle(channel, kind);
    for (const WindowOrder::Place& place : arranged ? arranged->shown : std::vector<WindowOrder::Place>{}) {
      if (window && place.window == window) pages.emplace_back(window_label(kind, channel), place.rect.w);
    }
  }
  return pages;
}

// Whether the windows stand at their place and show what their pages have drawn in that size.
bool wait_until_drawn(OutputChannel& channel, std::chrono::milliseconds limit) {
  const auto end = Clock::now() + limit;
  auto standing = find_standing(channel);
  for (; !standing; standing = find_standing(channel)) {
    if (channel.released || Clock::now() >= end) return false;
    std::this_thread::sleep_for(10ms);
  }
  // Pages on a monitor are spared the question once they have been there for a while.
  if (!is_aside(channel) && Clock::now() - standing->since > 2s) return true;
  for (const auto& [label, width] : list_shown_pages(channel)) {
    const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(end - Clock::now());
    if (!wait_until_page_drawn(label, width, left)) return false;
  }
  return true;
}

void change_full_size(OutputChannel& channel, int users, Size size) {
  {
    auto state = channel.state.lock();
    FullSize& full = state->full_size;
    full.users += users;
    full.size = full.users > 0 ? Size{std::max(full.size.w, size.w), std::max(full.size.h, size.h)} : Size{};
  }
  arrange_output_windows(channel);
  emit_output_status(channel);
}
}  // namespace

std::optional<WindowPicture> find_output_picture(OutputChannel& channel, bool clean) {
  const WindowId curtain = channel_window_handle(channel, "curtain"), overlay = channel_window_handle(channel, "overlay");
  auto state = channel.state.lock();
  if (channel.released || !state->arranged || !state->arranged->on_screen) return std::nullopt;
  const Rect picture = fit_aspect(*state->arranged->on_screen, state->settings.aspect);
  WindowPicture found;
  for (const WindowOrder::Place& place : state->arranged->shown | std::views::reverse) {
    if (clean && (place.window == curtain || place.window == overlay)) continue;
    if (place.window == overlay) {
      found.overlay = overlay;
      continue;
    }
    found.window = place.window;
    found.part = Rect{picture.x - place.rect.x, picture.y - place.rect.y, picture.w, picture.h};
    return found;
  }
  return std::nullopt;
}

static std::optional<BgraImage> capture(const WindowPicture& shown, int32_t max_width, int32_t max_height) {
  const double w = std::max(shown.part->w, 1), h = std::max(shown.part->h, 1);
  const double scale = std::min({max_width / w, max_height / h, 1.0});
  auto scaled = [&](double length, int32_t least) { return std::max(static_cast<int32_t>(std::round(length * scale)), least); };
  return grab_window_picture(shown, scaled(w, 16), scaled(h, 9));
}

std::optional<BgraImage> capture_output(OutputChannel& channel, int32_t max_width, int32_t max_height) {
  const auto shown = find_output_picture(channel);
  return shown ? capture(*shown, max_width, max_height) : std::nullopt;
}

// The console and the walls ask many times a second, also while the picture stands.
std::optional<std::vector<uint8_t>> capture_output_jpeg(OutputChannel& channel, int32_t max_width, int32_t max_height) {
  struct Packed {
    WindowPicture shown;
    uint64_t version = 0;
    std::vector<uint8_t> jpeg;
  };
  using Key = std::tuple<ScreenId, int32_t, int32_t>;
  static auto& packed = *new Guarded<std::map<Key, Packed>>;

  const auto shown = find_output_picture(channel);
  if (!shown) return std::nullopt;
  const uint64_t version = count_drawings(*shown);
  const Key key{channel.window_number, max_width, max_height};
  {
    auto all = packed.lock();
    const auto last = all->find(key);
    if (last != all->end() && last->second.shown == *shown && last->second.version == version) return last->second.jpeg;
    if (all->size() > 30) all->clear();  // of windows that had other sizes
  }
  const auto picture = capture(*shown, max_width, max_height);
  if (!picture) return std::nullopt;
  auto jpeg = encode_jpeg(*picture, 85);
  if (!jpeg) return std::nullopt;
  (*packed.lock())[key] = {*shown, version, *jpeg};
  return std::move(*jpeg);
}

std::optional<BgraImage> capture_whole_output(OutputChannel& channel) {
  wait_until_drawn(channel, 500ms);
  const auto shown = find_standing(channel) ? find_output_picture(channel) : std::nullopt;
  if (!shown) return std::nullopt;
  const Rect output = get_output_rect(channel), picture = compute_content_rect(channel);
  auto inner = grab_window_picture(*shown, picture.w, picture.h);
  if (!inner || output == picture) return inner;
  BgraImage whole{{}, static_cast<uint32_t>(output.w), static_cast<uint32_t>(output.h)};
  whole.bytes.resize(size_t{4} * whole.width * whole.height);
  const auto left = static_cast<size_t>(picture.x - output.x), top = static_cast<size_t>(picture.y - output.y);
  for (size_t y = 0; y < inner->height; ++y) {
    std::memcpy(&whole.bytes[((top + y) * whole.width + left) * 4], &inner->bytes[y * inner->width * 4], size_t{4} * inner->width);
  }
  return whole;
}

std::shared_ptr<void> draw_in_full_size(const ChannelPtr& channel, Size size) {
  change_full_size(*channel, 1, size);
  std::shared_ptr<void> held(nullptr, [channel](void*) { change_full_size(*channel, -1, {}); });
  wait_until_drawn(*channel, 5000ms);
  return held;
}

}  // namespace zuno
