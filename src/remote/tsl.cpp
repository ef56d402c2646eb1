/*
 * Keeps the lamps and labels of tally displays up to date over UDP until the app exits. About
 * every 150 ms run_tsl_tally reads the address from the settings, has tsl_messages build one
 * message for each display, and leaves it to ReportedPackets to skip the unchanged ones. It
 * remembers the displays it has used, so that those without an input are turned off, and on exit
 * all of them.
 */
#include "remote/tsl.h"

#include <algorithm>
#include <future>
#include <map>
#include <ranges>
#include <thread>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "remote/host_port.h"
#include "remote/reported_packets.h"
#include "state/exit_steps.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

// Each group: the base letter, then what becomes it.
constexpr std::string_view folded[] = {
    "aàáạảãâầấậẩẫăằắặẳẵ", "AÀÁẠẢÃÂẦẤẬẨẪĂẰẮẶẲẴ", "eèéẹẻẽêềếệểễ", "EÈÉẸẺẼÊỀẾỆỂỄ", "iìíịỉĩ", "IÌÍỊỈĨ",
    "oòóọỏõôồốộổỗơờớợởỡ", "OÒÓỌỎÕÔỒỐỘỔỖƠỜỚỢỞỠ", "uùúụủũưừứựửữ", "UÙÚỤỦŨƯỪỨỰỬỮ", "yỳýỵỷỹ", "YỲÝỴỶỸ", "dđ", "DĐ"};

// The first byte of a UTF-8 character tells its length: "ạ" begins with 0xe1 and has 3. The text
// must not be empty; the minimum keeps a cut-off character within it.
size_t length_of_letter(std::string_view text) {
  const auto first = static_cast<unsigned char>(text.front());
  return std::min<size_t>(text.size(), first < 0xc0 ? 1 : first < 0xe0 ? 2 : first < 0xf0 ? 3 : 4);
}

// 0 when displays have nothing for it.
char base_letter(std::string_view letter) {
  if (letter.size() == 1) return letter[0] >= ' ' && letter[0] <= '~' ? letter[0] : '\0';
  for (std::string_view group : folded) {
    // A search by bytes will do, since a first byte never occurs inside another character.
    if (group.contains(letter)) return group[0];
  }
  return '\0';
}

}  // namespace

// The label is always 16 bytes: "Đài 2" becomes "Dai 2" and 11 blanks. Characters without a base
// letter are left out.
std::string fold_tally_label(std::string_view name) {
  constexpr size_t width = 16;
  const std::string valid = valid_utf8(name);
  std::string label;
  for (std::string_view rest = valid; !rest.empty() && label.size() < width;) {
    const std::string_view letter = rest.substr(0, length_of_letter(rest));
    rest.remove_prefix(letter.size());
    if (const char base = base_letter(letter)) label += base;
  }
  label.resize(width, ' ');
  return label;
}

std::vector<std::vector<uint8_t>> tsl_messages(const ShowState& state, const std::set<uint8_t>& used) {
  constexpr size_t most = 126;
  constexpr uint8_t full_brightness = 0x30, on_air = full_brightness | 1;
  const std::string tally = build_tally_text(state);
  std::vector<std::vector<uint8_t>> messages;
  const auto add = [&messages](uint8_t display, uint8_t lamp, std::string_view name) {
    const std::string label = fold_tally_label(name);
    std::vector<uint8_t> message{display, lamp};
    message.insert(message.end(), label.begin(), label.end());
    messages.push_back(std::move(message));
  };
  const auto chosen_address = [&](const CuePtr& cue) { return std::min<size_t>(cue->opts.tally_addr, most); };
  std::set<size_t> chosen;
  // All chosen addresses must be known before numbers are given out: if input 5 has chosen 2,
  // input 2 without an address of its own gets no lamp.
  for (const CuePtr& cue : state.cues | std::views::take(most)) chosen.insert(chosen_address(cue));
  std::map<uint8_t, size_t> message_of;  // by display
  for (size_t i = 0; i < std::min(state.cues.size(), most); ++i) {
    const Cue& cue = *state.cues[i];
    size_t address = chosen_address(state.cues[i]);
    if (address == 0 && chosen.contains(i + 1)) continue;  // the lamp with its number is another input's
    if (address == 0) address = i + 1;
    // The address is 1 to 126 here, so the sum stays within a byte: 0x81 to 0xfe.
    const auto display = static_cast<uint8_t>(0x80 + address);
    const auto lamp = static_cast<uint8_t>(full_brightness | (tally[i] - '0'));
    // The inputs of one camera share its lamp.
    if (const auto [earlier, is_new] = message_of.emplace(display, messages.size()); !is_new) {
      uint8_t& shared = messages[earlier->second][1];
      // On air has to be tested first, as its 0x31 is less than the 0x32 of Preview. Otherwise the
      // greater wins, Preview over off.
      if (shared != on_air) shared = lamp == on_air ? on_air : std::max(shared, lamp);
      continue;
    }
    add(display, lamp, cue.display_name);
  }
  for (uint8_t display : used) {
    if (!message_of.contains(display)) add(display, full_brightness, "");
  }
  return messages;
}

void run_tsl_tally(App& app) {
  HostPort display;
  ReportedPackets packets;
  UdpSocketPtr socket;
  SocketAddress receiver;
  std::set<uint8_t> used;
  std::optional<std::promise<void>> all_off;  // once there is a display
  std::string told;
  auto report = [&](const ShowState& state) {
    auto messages = tsl_messages(state, used);
    for (const auto& message : messages) used.insert(message[0]);
    packets.send(*socket, receiver, std::move(messages));
  };
  auto pass = [&] {
    const std::string address(trimmed(app.shared->settings.lock()->remote.tsl));
    if (address.empty()) return packets.forget();
    const auto found = display.look_up(address);
    // The exchange remembers the address, so a bad one is logged once and not on every pass.
    if (found.state == HostPort::State::Bad && std::exchange(told, address) != address) {
      log_warn("zuno::tally", "{}",
               trf("TSL tally: bad address {} (host:port)", "Tally TSL: địa chỉ sai {} (host:cổng)", address));
    }
    if (found.state != HostPort::State::Found) return;
    if (!socket || receiver != found.address) {
      auto opened = open_udp(found.address);  // of the address's family
      if (!opened) return;
      socket = std::move(*opened);
      receiver = found.address;
    }
    if (!all_off) {
      // Done once, as emplace fills all_off: the exit step waits for the promise that is kept
      // after the last report.
      at_exit(ExitStage::Files, "zuno-tally-off", 1s, [done = all_off.emplace().get_future().share()] { done.wait(); });
    }
    report(app.show_state(Freshness::Published));
  };
  while (!app.exiting) {
    std::this_thread::sleep_for(150ms);
    guarded("TSL tally", pass);
  }
  // Without it no report was ever sent, and there may be no socket to send one.
  if (!all_off) return;
  guarded("TSL tally", [&] { report({}); });  // nobody would turn them off afterwards
  all_off->set_value();
}

}  // namespace zuno
