#include "output/program.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "base/worker_pool.h"
#include "model/layers.h"
#include "output/arrange.h"
#include "output/design_preparation.h"
#include "output/geometry.h"
#include "output/page_drawn.h"
#include "output/page_events.h"
#include "output/status.h"
#include "output/web_pages.h"
#include "output/window_order.h"
#include "platform/web_window.h"
#include "platform/window_tools.h"
#include "state/app.h"
#include "state/events.h"

namespace zuno {

namespace {
using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

// A virtual output is recorded, not heard: its sound comes from elsewhere.
RenderSpec mute_for_recording(RenderSpec render) {
  if (auto* video = std::get_if<RenderVideo>(&render)) video->muted = true;
  if (auto* stream = std::get_if<RenderStream>(&render)) stream->muted = true;
  if (auto* multi = std::get_if<RenderMulti>(&render)) {
    for (MultiItem& item : multi->items) item.render = mute_for_recording(std::move(item.render));
  }
  return render;
}

// What the Program page is told of the channel's state; the page uses the transition when the picture is new to it.
RenderEvent render_event(const ChannelState& state) {
  RenderEvent event{state.program_render, state.settings, std::nullopt, std::nullopt, state.render_number};
  if (state.program_cue) {
    event.layout = clone_input_layout(*state.program_cue);
    event.cue = state.program_cue->id;
  }
  if (state.take_transition) event.settings.transition = *state.take_transition;
  return event;
}

void emit_render(OutputChannel& channel, uint64_t number, RenderEvent event) {
  if (channel.is_virtual) event.render = mute_for_recording(std::move(event.render));
  emit_state(window_label("program", channel), "render", number, record_to_text(event));
}

PictureWindow program_web_window(const WebPair& web) { return web.swapped ? PictureWindow::WebB : PictureWindow::WebA; }

PictureWindow picture_window(const OutputChannel& channel, const ChannelState& state) {
  if (!mirrored_picture(state.program_render).empty()) return PictureWindow::Mirror;
  if (state.web.on_air) return program_web_window(state.web);
  if (std::holds_alternative<RenderNative>(state.program_render) && channel.host_window) return PictureWindow::SlideShow;
  return PictureWindow::Page;
}

// A show that has just come on Program still draws below the page, or on a busy machine has no place at all.
bool is_slide_show_seen(const OutputChannel& channel, const ChannelState& state) {
  if (state.slide_show_from > Clock::now() || !state.arranged) return false;
  const auto& shown = state.arranged->shown;
  return std::ranges::find(shown, channel.host_window, &WindowOrder::Place::window) != shown.end();
}

// What the audience sees above the Program page before a change.
PictureWindow visible_window(const OutputChannel& channel, const ChannelState& state) {
  if (state.leaving) return state.leaving->window;
  if (state.web.on_air && !(state.web.painted && state.web.program().ready())) return PictureWindow::Page;
  if (!mirrored_picture(state.program_render).empty() && !state.mirror_drawn) return PictureWindow::Page;
  const PictureWindow window = picture_window(channel, state);
  return window == PictureWindow::SlideShow && !is_slide_show_seen(channel, state) ? PictureWindow::Page : window;
}

// How long the old window may stay when nobody says that the new picture has been drawn.
Clock::duration longest_leave(const RenderSpec& next) {
  if (std::holds_alternative<RenderBrowser>(next)) return 24h;  // however long it takes: whoever waits for the page says so
  if (std::holds_alternative<RenderNative>(next)) return 300ms;  // the slide show draws by itself
  if (std::holds_alternative<RenderNone>(next)) return 1600ms;
  return 30s;  // longer than the page waits for a film and its effects
}

// All that can go wrong is tried before anything changes: a refused view leaves the one on air alone.
Result<> prepare_windows(OutputChannel& channel, const RenderSpec& render) {
  if (!mirrored_picture(render).empty()) return {};
  if (auto* page = std::get_if<RenderBrowser>(&render)) {
    if (!has_web_window(web_window_label(channel, false))) return fail(tr("no Canva window", "không có cửa sổ Canva"));
    if (auto valid = check_web_address(page->url); !valid) {
      return fail(trf("Invalid web address: {}", "Địa chỉ web sai: {}", valid.error().full()));
    }
  }
  if (auto* native = std::get_if<RenderNative>(&render); native && channel.host_window) {
    request_host_placement(channel.host_window, compute_content_rect(channel), Placement::MoveOnly);
    TRY(embed_in_host_window(channel.host_window, static_cast<WindowId>(native->window)));
  }
  return {};
}
}  // namespace

Result<> set_program_render(OutputChannel& channel, const RenderSpec& render, const CuePtr& cue,
                            std::optional<Transition> transition) {
  TRY(prepare_windows(channel, render));
  const auto* page = mirrored_picture(render).empty() ? std::get_if<RenderBrowser>(&render) : nullptr;
  const bool has_preview_window = has_web_window(web_window_label(channel, true));

  RenderEvent event;
  bool windows_change = false, instant = false, show_ends = false;
  {
    auto state = channel.state.lock();
    const PictureWindow before = visible_window(channel, *state);
    windows_change = before != PictureWindow::Page || picture_window(channel, *state) != PictureWindow::Page;
    state->program_render = render;
    state->program_cue = cue;
    state->take_transition = transition;
    state->render_number = next_state_number();
    state->render_moment = Clock::now();
    if (page) {
      instant = state->web.put_on_air(page->url, has_preview_window && before == program_web_window(state->web));
    } else {
      state->web.take_off_air();
    }
    const PictureWindow after = picture_window(channel, *state);
    if (before == after) {
      state->leaving.reset();
      if (page) state->web.painted = true;  // it never stopped being seen
    } else if (before != PictureWindow::Page) {
      state->leaving = LeavingWindow{before, Clock::now() + longest_leave(render)};
    }
    state->mirror_drawn = before == PictureWindow::Mirror && after == PictureWindow::Mirror;
    state->slide_show_from = state->render_moment + (before == PictureWindow::SlideShow ? 0ms : 150ms);
    show_ends = before == PictureWindow::SlideShow && after != PictureWindow::SlideShow;
    windows_change |= after != PictureWindow::Page;
    event = render_event(*state);
  }
  emit_render(channel, event.id, std::move(event));
  // The engine ends the show as soon as this returns, and its last picture is still needed.
  if (show_ends) freeze_host_window(channel.host_window);
  if (instant) {
    log_info("zuno::output", "{}", tr("Web / Canva: the preview window went on air instantly",
                                      "Web / Canva: cửa sổ xem trước lên màn chiếu ngay"));
  }
  if (windows_change) arrange_output_windows(channel);
  if (page) set_web_page_volume(channel);
  return {};
}

void resend_program_render(OutputChannel& channel) {
  RenderEvent event;
  uint64_t number = 0;
  {
    auto state = channel.state.lock();
    number = next_state_number();
    event = render_event(*state);
  }
  emit_render(channel, number, std::move(event));
}

void resend_program_state(OutputChannel& channel) {
  emit_released(channel);
  resend_program_render(channel);
  resend_preview_render(channel);
}

void program_page_shown(OutputChannel& channel, uint64_t id) {
  uint64_t number = 0;
  {
    auto state = channel.state.lock();
    // Under a window of its own the page keeps its old picture: that is no reason to let another window go.
    if (!state->leaving || id < state->render_number || picture_window(channel, *state) != PictureWindow::Page) return;
    number = state->render_number;
  }
  // What the page has drawn reaches its window later, on a busy machine by a second: that would be black for the audience.
  run_blocking([channel = channel.shared_from_this(), number, label = window_label("program", channel)] {
    if (const auto rect = get_window_rect(native_window(label))) wait_until_page_drawn(label, rect->w, 2s);
    {
      auto state = channel->state.lock();
      if (state->render_number != number) return;
      state->leaving.reset();
    }
    arrange_output_windows(*channel);
  });
}

namespace {
class ChannelScreen final : public OutputScreen {
 public:
  explicit ChannelScreen(ChannelPtr channel) : channel_(std::move(channel)) {}

  Result<> show_program(const RenderSpec& view, const CuePtr& cue, std::optional<Transition> transition) override {
    return set_program_render(*channel_, view, cue, transition);
  }
  void show_preview(const RenderSpec& view) override { set_preview_web_page(*channel_, view); }
  ScreenId window_number() const override { return channel_->window_number; }
  bool takes_slide_shows() override { return channel_->host_window != 0 && !channel_->is_virtual; }
  Size picture_size() override { return compute_output_size(*channel_); }
  bool canva_preview_ready() override {
    auto state = channel_->state.lock();
    return is_canva_design(state->web.preview().url) && state->web.preview().ready();
  }
  Result<> step_web_page(bool live, bool forward) override {
    return send_arrow_key(web_window_label(*channel_, !live), forward);
  }

 private:
  ChannelPtr channel_;
};
}  // namespace

void add_output_services(App& app, EngineServices& services) {
  prepare_designs();
  services.screen = [](const ChannelPtr& channel) { return std::make_shared<ChannelScreen>(channel); };
  services.windows_with_overlays = [&app] {
    std::vector<ScreenId> windows;
    for (const ChannelPtr& channel : list_channels(app)) {
      if (is_overlay_window_needed(*channel)) windows.push_back(channel->window_number);
    }
    return windows;
  };
  services.screen_name = [&app](ScreenId window) {
    const ChannelPtr channel = find_channel(app, window);
    return channel ? get_output_settings(*channel).name : "";
  };
}

}  // namespace zuno
