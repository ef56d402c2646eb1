#include "remote/tsl.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <set>
#include <thread>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "remote/host_port.h"
#include "remote/reported_packets.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

// Each group: the base letter, then what becomes it.
constexpr std::string_view folded[] = {
    "aàáạảãâầấậẩẫăằắặẳẵ", "AÀÁẠẢÃÂẦẤẬẨẪĂẰẮẶẲẴ", "eèéẹẻẽêềếệểễ", "EÈÉẸẺẼÊỀẾỆỂỄ", "iìíịỉĩ", "IÌÍỊỈĨ",
    "oòóọỏõôồốộổỗơờớợởỡ", "OÒÓỌỎÕÔỒỐỘỔỖƠỜỚỢỞỠ", "uùúụủũưừứựửữ", "UÙÚỤỦŨƯỪỨỰỬỮ", "yỳýỵỷỹ", "YỲÝỴỶỸ", "dđ", "DĐ"};

size_t length_of_letter(std::string_view text) {
  const auto first = static_cast<unsigned char>(text.front());
  return std::min<size_t>(text.size(), first < 0xc0 ? 1 : first < 0xe0 ? 2 : first < 0xf0 ? 3 : 4);
}

// 0 when displays have nothing for it.
char base_letter(std::string_view letter) {
  if (letter.size() == 1) return letter[0] >= ' ' && letter[0] <= '~' ? letter[0] : '\0';
  for (std::string_view group : folded) {
    if (group.contains(letter)) return group[0];
  }
  return '\0';
}

}  // namespace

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

std::vector<std::vector<uint8_t>> tsl_messages(const ShowState& state) {
  constexpr size_t most = 126;
  const std::string tally = build_tally_text(state);
  std::vector<std::vector<uint8_t>> messages;
  const auto chosen_address = [&](const CuePtr& cue) { return std::min<size_t>(cue->opts.tally_addr, most); };
  std::set<size_t> chosen;
  for (const CuePtr& cue : state.cues | std::views::take(most)) chosen.insert(chosen_address(cue));
  std::map<size_t, size_t> message_of;  // by address
  for (size_t i = 0; i < std::min(state.cues.size(), most); ++i) {
    const Cue& cue = *state.cues[i];
    size_t address = chosen_address(state.cues[i]);
    if (address == 0 && chosen.contains(i + 1)) continue;  // the lamp with its number is another input's
    if (address == 0) address = i + 1;
    constexpr uint8_t full_brightness = 0x30, on_air = full_brightness | 1;
    const auto lamp = static_cast<uint8_t>(full_brightness | (tally[i] - '0'));
    // The inputs of one camera share its lamp.
    if (const auto [earlier, is_new] = message_of.emplace(address, messages.size()); !is_new) {
      uint8_t& shared = messages[earlier->second][1];
      if (shared != on_air) shared = lamp == on_air ? on_air : std::max(shared, lamp);
      continue;
    }
    const std::string label = fold_tally_label(cue.display_name);
    std::vector<uint8_t> message{static_cast<uint8_t>(0x80 + address), lamp};
    message.insert(message.end(), label.begin(), label.end());
    messages.push_back(std::move(message));
  }
  return messages;
}

void run_tsl_tally(App& app) {
  HostPort display;
  ReportedPackets packets;
  UdpSocketPtr socket;
  SocketAddress receiver;
  std::string told;
  auto pass = [&] {
    const std::string address(trimmed(app.shared->settings.lock()->remote.tsl));
    if (address.empty()) return packets.forget();
    const auto found = display.look_up(address);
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
    packets.send(*socket, receiver, tsl_messages(app.show_state(Freshness::Published)));
  };
  while (!app.exiting) {
    std::this_thread::sleep_for(150ms);
    guarded("TSL tally", pass);
  }
}

}  // namespace zuno
