#include "cast/capture_sources.h"

#include <fmt/format.h>

#include <chrono>
#include <map>
#include <mutex>
#include <thread>

#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "capture/nv12.h"
#include "engine/requests.h"
#include "output/arrange.h"
#include "output/channel_management.h"
#include "output/channels.h"
#include "output/geometry.h"
#include "output/output_capture.h"
#include "output/output_windows.h"
#include "output/page_drawn.h"
#include "output/program.h"
#include "output/walls.h"
#include "platform/monitors.h"
#include "platform/screen_capture.h"
#include "platform/screen_share.h"
#include "platform/web_window.h"
#include "state/app.h"

namespace zuno {

namespace {

constexpr std::string_view log_target = "zuno::cast_ui";

// The hidden screens by the source they play, and how many hold each.
struct HiddenScreen {
  ChannelPtr channel;
  int32_t width = 0;
  std::chrono::steady_clock::time_point made;
  int users = 0;
};
Guarded<std::map<std::string, HiddenScreen>> hidden_screens;
// Held while a hidden screen is made or taken down, which waits for windows; never together with another lock.
std::mutex making;

ScreenId screen_of_preview(App& app, const CaptureSource& source) {
  return source.window.value_or(source.screen ? screen_at(app, *source.screen) : no_screen);
}

// By what a hidden screen is found. Two texts can mean one Preview, and one text another Preview than before.
std::string key_of(App& app, std::string_view text) {
  const CaptureSource source = parse_capture_source(text);
  return source.form == SourceForm::Preview ? fmt::format("pvw:@{}", screen_of_preview(app, source)) : normal_source(text);
}

ChannelPtr find_hidden_screen(const std::string& source) {
  auto screens = hidden_screens.lock();
  auto found = screens->find(source);
  return found == screens->end() ? nullptr : found->second.channel;
}

void take_down(App& app, const std::string& source) {
  std::lock_guard one_at_a_time(making);
  ChannelPtr channel;
  {
    auto screens = hidden_screens.lock();
    auto found = screens->find(source);
    if (found == screens->end() || --found->second.users > 0) return;
    channel = std::move(found->second.channel);
    screens->erase(found);
  }
  app.engine->send(request::RemoveVirtualOutput{source});
  app.outputs->remove_virtual(channel->window_number);
  close_output_windows(channel->window_number);
}

// A page that loads slowly may miss the first picture it is sent.
void resend_picture(const ChannelPtr& channel) {
  start_detached("zuno-hidden-screen", [channel] {
    for (int wait : {300, 900, 2000, 4000}) {
      std::this_thread::sleep_for(std::chrono::milliseconds(wait));
      resend_program_render(*channel);
    }
  });
}

// Until its page has the first picture a new hidden screen is black, and a recording must not begin with that.
void wait_for_first_picture(App& app, const CaptureSource& source, const HiddenScreen& screen) {
  if (source.form == SourceForm::Preview) {
    const auto previewed = app.engine->query(screen_of_preview(app, source), std::chrono::seconds(1));
    if (previewed && !previewed->preview) return;
  }
  const std::string page = window_label("program", *screen.channel);
  const auto end = screen.made + std::chrono::seconds(5);
  while (std::chrono::steady_clock::now() < end) {
    // Web pages, titles and guests have a window of their own: this page stays empty beneath it.
    const auto shows = evaluate_script(page, "covered || current !== null", std::chrono::milliseconds(200));
    if (shows && shows->bool_or(false)) {
      wait_until_page_drawn(page, screen.width, std::chrono::seconds(1));
      return;
    }
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
}

Result<request::SetVirtualOutput> hidden_screen_request(App& app, const CaptureSource& source, const std::string& text) {
  request::SetVirtualOutput wanted{};
  wanted.key = text;
  if (source.form == SourceForm::Preview) {
    if (!source.screen) return fail("bad source");
    wanted.kind = VirtualOutputKind::PreviewMirror;
    wanted.screen = screen_of_preview(app, source);
    if (!find_channel(app, wanted.screen)) return fail(tr("That screen no longer exists", "Màn hình đó không còn"));
    return wanted;
  }
  wanted.kind = VirtualOutputKind::Input;
  for (const CuePtr& cue : app.shared->cues()) {
    if (cue->id.text() == source.id) wanted.cue = cue;
  }
  if (wanted.cue) return wanted;
  return fail(tr("The input used as the source was removed from the list",
                 "Input dùng làm nguồn đã bị xóa khỏi danh sách"));
}

Result<ChannelPtr> make_hidden_screen(App& app, request::SetVirtualOutput wanted, uint32_t width, uint32_t height) {
  ChannelPtr channel = new_virtual_channel_state(app, width, height);
  register_virtual_channel(channel);  // the windows find their channel through this list
  auto created = create_output_windows_when_ready(channel->window_number);
  if (!created) {
    app.outputs->remove_virtual(channel->window_number);
    return std::unexpected(created.error());
  }
  arrange_output_windows(*channel);
  wanted.output = channel;
  const std::string source = wanted.key;
  app.engine->send(std::move(wanted));
  resend_picture(channel);
  log_message(LogLevel::Info, log_target,
              trf("Virtual output for source {} ({}x{})", "Đầu ra ảo cho nguồn {} ({}x{})", source, width, height));
  return channel;
}

// The first screen stands in for one that has been removed: in its place is another now, which may not be for the public.
// Null when only the window number of the removed one is known.
ChannelPtr find_screen(App& app, const CaptureSource& source) {
  if (!source.window) return get_channel(app, source.screen.value_or(0));
  const ChannelPtr screen = find_channel(app, *source.window);
  return screen || !source.screen ? screen : get_channel(app, 0);
}

// A slice is cut out of the usual wide picture, and a picture that fills whatever shape it is given is a wide one, too.
Size drawing_size(OutputChannel& channel, SourceForm form, Size wanted) {
  if (form == SourceForm::UprightSlice) return {1920, 1080};
  const Size size{std::clamp(wanted.w, 320, 3840), std::clamp(wanted.h, 180, 2160)};
  if (get_output_settings(channel).aspect != Aspect::Full) return size;
  const Rect wide = fit_aspect({0, 0, size.w, size.h}, Aspect::R16x9);
  return {wide.w, wide.h};
}

// On a Wayland desktop its user must have allowed it, which takes him a while: that is asked when he chooses the source.
Result<SourceHold> hold_monitor(const std::string& device) {
  if (!must_screens_be_shared()) return SourceHold{};
  const ScreenSharePtr share = TRY(hold_share({SharedSource::Kind::Monitor, device}));
  if (share) return share;
  return fail(tr("Your desktop has not been asked yet whether Zuno may show this monitor: choose it again as source",
                 "Chưa hỏi màn hình nền xem Zuno có được hiện màn hình này không: hãy chọn lại nguồn"));
}

}  // namespace

void ask_for_monitor(std::string_view text) {
  const CaptureSource source = parse_capture_source(text);
  if (source.form == SourceForm::Monitor) ask_for_share({SharedSource::Kind::Monitor, source.id});
}

std::optional<std::string> source_problem(std::string_view text) {
  const CaptureSource source = parse_capture_source(text);
  if (source.form != SourceForm::Monitor) return {};
  const ScreenSharePtr share = find_share({SharedSource::Kind::Monitor, source.id});
  return share ? share->problem() : std::nullopt;
}

std::string keep_to_screen(App& app, std::string_view text) {
  const std::string kept = normal_source(text);
  const CaptureSource source = parse_capture_source(kept);
  if (!source.screen || source.window) return kept;
  // The first screen's Program stands in for a missing one, its Preview never does.
  const uint64_t place = *source.screen;
  const ChannelPtr screen = source.form == SourceForm::Preview ? find_channel(app, screen_at(app, place)) : get_channel(app, place);
  if (!screen) return kept;
  if (source.form == SourceForm::Program) return program_source(screen->window_number);
  return kept + fmt::format("@{}", screen->window_number);
}

Result<SourceHold> prepare_capture_source(App& app, std::string_view text, uint32_t width, uint32_t height,
                                          Beginning beginning) {
  CaptureSource source = parse_capture_source(text);
  if (source.form == SourceForm::Multiview) {
    if (is_window_capture_supported()) return hold_first_wall(app);
    return fail(tr("The Multiview source needs a display that can capture single windows",
                   "Nguồn Multiview cần màn hình có thể chụp từng cửa sổ"));
  }
  if (source.form == SourceForm::Monitor) return hold_monitor(source.id);
  if (source.form != SourceForm::Preview && source.form != SourceForm::Input) {
    const ChannelPtr channel = find_screen(app, source);
    if (!channel) return SourceHold{};
    const Size size{static_cast<int32_t>(width), static_cast<int32_t>(height)};
    return draw_in_full_size(channel, drawing_size(*channel, source.form, size));
  }

  const std::string key = key_of(app, text);
  std::unique_lock one_at_a_time(making);
  if (!find_hidden_screen(key)) {
    if (!is_window_capture_supported()) {
      return fail(tr("Preview / Input sources need a display that can capture single windows",
                     "Nguồn Preview / Input cần màn hình có thể chụp từng cửa sổ"));
    }
    if (!app.engine) return fail("not ready");
    auto wanted = TRY(hidden_screen_request(app, source, key));
    const ChannelPtr made = TRY(make_hidden_screen(app, std::move(wanted), width, height));
    hidden_screens.lock()->emplace(key, HiddenScreen{made, static_cast<int32_t>(width), std::chrono::steady_clock::now()});
  }
  HiddenScreen screen;
  {
    auto all = hidden_screens.lock();
    ++(*all)[key].users;
    screen = (*all)[key];
  }
  one_at_a_time.unlock();
  SourceHold hold(nullptr, [&app, key](void*) { take_down(app, key); });
  if (beginning == Beginning::WithPicture) wait_for_first_picture(app, source, screen);
  return hold;
}

CaptureTarget resolve_capture_target(App& app, std::string_view text) {
  CaptureSource source = parse_capture_source(text);
  if (source.form == SourceForm::Monitor) {
    for (const MonitorInfo& monitor : list_monitors()) {
      if (monitor.device != source.id) continue;
      if (!must_screens_be_shared()) return monitor.rect;
      if (ScreenSharePtr share = find_share({SharedSource::Kind::Monitor, source.id})) return share;
    }
    return {};
  }
  if (source.form == SourceForm::Multiview) return WindowPicture{.window = first_wall_window()};
  const bool is_hidden = source.form == SourceForm::Preview || source.form == SourceForm::Input;
  const ChannelPtr channel = is_hidden ? find_hidden_screen(key_of(app, text)) : find_screen(app, source);
  auto picture = channel ? find_output_picture(*channel, source.form == SourceForm::Clean) : std::nullopt;
  if (!picture) return {};
  if (source.form == SourceForm::UprightSlice) picture->upright = source.position;
  return *picture;
}

std::vector<std::string> hidden_inputs() {
  std::vector<std::string> inputs;
  auto screens = hidden_screens.lock();
  for (auto& [source, screen] : *screens) {
    if (source.starts_with("in:")) inputs.push_back(source);
  }
  return inputs;
}

}  // namespace zuno
