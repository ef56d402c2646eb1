/*
 * Gathers what the console shows of an output channel into an OutputStatus and sends it as text to
 * the page "main". build_output_status copies the channel's state under its lock, then works out
 * the console's monitor and the warning with the lock released. The status events, for one channel
 * or for the whole list, take their number before they read the state and start over until
 * emit_state returns true. The released flag goes its own way, to the channel's Program page.
 */
#include "output/status.h"

#include <algorithm>

#include "base/record_table.h"
#include "base/text.h"
#include "output/geometry.h"
#include "platform/web_window.h"
#include "state/app.h"
#include "state/events.h"

namespace zuno {

// The pointer picks the overload by its type and is never read.
const JsonShape& json_shape(const OutputStatus::Monitor*) {
  using Monitor = OutputStatus::Monitor;
  static const RecordTable<Monitor> table("MonitorInfo", {
      field<&Monitor::device>("device"),
      field<&Monitor::x>("x"),
      field<&Monitor::y>("y"),
      field<&Monitor::w>("w"),
      field<&Monitor::h>("h"),
      field<&Monitor::primary>("primary"),
  });
  return table;
}

const JsonShape& json_shape(const OutputStatus*) {
  static const RecordTable<OutputStatus> table("OutputStatus", {
      field<&OutputStatus::same_screen>("sameScreen"),
      field<&OutputStatus::in_tile>("inTile"),
      field<&OutputStatus::ch>("ch"),
      field<&OutputStatus::name>("name"),
      field<&OutputStatus::label>("label"),
      field<&OutputStatus::hidden>("hidden"),
      field<&OutputStatus::aside>("aside"),
      field<&OutputStatus::mode>("mode"),
      field<&OutputStatus::device>("device"),
      field<&OutputStatus::rect>("rect"),
      field<&OutputStatus::lost>("lost"),
      field<&OutputStatus::released>("released"),
      field<&OutputStatus::curtain>("curtain"),
      field<&OutputStatus::monitors>("monitors"),
      field<&OutputStatus::console_monitor>("consoleMonitor"),
      field<&OutputStatus::settings>("settings"),
      field<&OutputStatus::warning>("warning"),
      field<&OutputStatus::overlays>("overlays"),
      field<&OutputStatus::overlays_pvw>("overlaysPvw"),
  });
  return table;
}

MonitorInfo find_console_monitor(const std::vector<MonitorInfo>& monitors) {
  auto console = get_window_rect(native_window("main"));
  if (!console) return {};
  MonitorInfo found;
  int64_t most = 0;
  for (const MonitorInfo& monitor : monitors) {
    // How far the two spans overlap, zero or less when they lie apart. A console at x 1800 and 400
    // wide covers 1920 - 1800 = 120 of a monitor from 0 to 1920, and 2200 - 1920 = 280 of the next
    // one, which wins at equal height.
    int64_t w = std::min(console->x + console->w, monitor.rect.x + monitor.rect.w) - std::max(console->x, monitor.rect.x);
    int64_t h = std::min(console->y + console->h, monitor.rect.y + monitor.rect.h) - std::max(console->y, monitor.rect.y);
    // Both sides are tested before they are multiplied, since two negative ones would give a
    // positive area. On equal areas the earlier monitor stays.
    if (w > 0 && h > 0 && w * h > most) {
      most = w * h;
      found = monitor;
    }
  }
  return found;
}

namespace {
// A mirrored monitor shows up as a second device whose area overlaps the chosen one's. Comparing
// devices keeps a monitor from counting as its own mirror; a chosen device that is not in the list
// gives false.
bool mirrors_another_monitor(const OutputStatus& status) {
  const auto rect_of = [](const OutputStatus::Monitor& monitor) { return Rect{monitor.x, monitor.y, monitor.w, monitor.h}; };
  const auto own = std::ranges::find(status.monitors, status.device, &OutputStatus::Monitor::device);
  return own != status.monitors.end() && std::ranges::any_of(status.monitors, [&](const OutputStatus::Monitor& other) {
    return other.device != status.device && rect_of(other).overlaps(rect_of(*own));
  });
}

// The first case that applies wins, so the order of the tests is a ranking. The status must
// already hold lost, device, same_screen and monitors.
std::optional<std::string> warning_for(const OutputStatus& status) {
  if (status.lost) {
    return trf("OUTPUT SCREEN LOST {} - check the HDMI/SDI cable. Program is hidden.",
               "MẤT MÀN HÌNH ĐẦU RA {} - kiểm tra cáp HDMI/SDI. Program đang ẩn.", status.device);
  }
  if (status.device.empty()) {
    return std::string(tr("Single-screen test mode: output is shown inside the Program tile. Connect the LED screen, then "
                          "select it in Settings → Screens.",
                          "Chế độ thử nghiệm 1 màn hình: đầu ra hiển thị ngay trong ô Program. Cắm màn LED rồi chọn trong "
                          "Cài đặt → Màn hình."));
  }
  // Mirroring makes same_screen true as well, so this test has to come before the plain one. Two
  // devices that both start at 0,0 end here; a single monitor shared with the console falls
  // through to the next case.
  if (status.same_screen && mirrors_another_monitor(status)) {
    return std::string(tr("The projector mirrors this screen: extend the desktop",
                          "Máy chiếu đang nhân bản màn hình này: hãy mở rộng màn hình nền"));
  }
  if (status.same_screen) {
    return std::string(tr("The control screen is the same as the output screen!", "Màn hình điều khiển trùng màn hình đầu ra!"));
  }
  return std::nullopt;
}
}  // namespace

OutputStatus build_output_status(OutputChannel& channel) {
  // The lock lasts for this statement only; the loop below walks a copy.
  std::vector<MonitorInfo> monitors = channel.state.lock()->monitors;
  std::optional<Rect> monitor;
  OutputStatus status;
  status.ch = channel.index;
  status.label = window_label("program", channel);
  status.released = channel.released;
  for (const MonitorInfo& monitor : monitors) {
    const Rect& rect = monitor.rect;
    status.monitors.push_back({monitor.device, rect.x, rect.y, rect.w, rect.h, monitor.primary});
  }
  {
    // One lock for all of these, so that the rectangle, the lost flag, the curtain and the
    // overlays belong to the same moment.
    auto state = channel.state.lock();
    status.settings = state->settings;
    const OutputRect output = compute_output_rect(channel, *state);
    status.rect = output.rect;
    status.aside = output.aside;
    status.lost = state->lost;
    status.in_tile = belongs_in_tile(*state);
    monitor = chosen_monitor(*state);
    status.curtain = curtain_mode_name(state->curtain);
    status.overlays.assign(state->program_overlays.begin(), state->program_overlays.end());
    status.overlays_pvw.assign(state->preview_overlays.begin(), state->preview_overlays.end());
  }
  const OutputSettings& settings = status.settings;
  status.name = settings.name;
  status.device = settings.monitor;
  status.mode = settings.monitor.empty() || status.in_tile ? "window" : "monitor";
  const MonitorInfo console = find_console_monitor(monitors);
  status.console_monitor = console.device;
  status.same_screen = monitor && monitor->overlaps(console.rect);  // also a mirrored one
  status.hidden = status.in_tile && !channel.active && !status.aside;
  // Comes last because it reads fields filled in above.
  status.warning = warning_for(status);
  return status;
}

// Each channel is locked in its turn, so the list is not a picture of one single moment.
std::vector<OutputStatus> collect_output_statuses(App& app) {
  std::vector<OutputStatus> statuses;
  for (const ChannelPtr& channel : list_channels(app)) statuses.push_back(build_output_status(*channel));
  return statuses;
}

// The console learns the state of the screens as a whole and screen by screen.
static bool emit_statuses(std::string_view event, uint64_t number, std::string json) {
  return emit_state("main", event, number, std::move(json), "outputs");
}

void emit_output_status(OutputChannel& channel) {
  for (bool sent = false; !sent;) {
    // Taken before the state is read: a change that comes in between gets a higher number for its
    // own event, so older content never carries the newer number. Each new attempt takes a fresh
    // number and builds the status again.
    const uint64_t number = next_state_number();
    const auto channels = list_channels(channel.app);
    // A screen that has been removed would stand in the place of the next one.
    if (std::ranges::find(channels, &channel, &ChannelPtr::get) == channels.end()) return;
    sent = emit_statuses("output-status", number, record_to_text(build_output_status(channel)));
  }
}

void emit_outputs(App& app) {
  for (bool sent = false; !sent;) {
    const uint64_t number = next_state_number();
    sent = emit_statuses("outputs", number, record_to_text(collect_output_statuses(app)));
  }
}

// Sent once, without the repeat of the status events; the result of emit_state is not looked at.
void emit_released(OutputChannel& channel) {
  const uint64_t number = next_state_number();
  emit_state(window_label("program", channel), "released", number, channel.released ? "true" : "false");
}

}  // namespace zuno
