/*
 * Tells whether a host name means this computer, and slows down callers who guess passwords.
 * note_password() counts the wrong ones for each address, and wait_for_guesser() goes by that
 * count to hand out turns a second apart. One lock guards the map; both the wait and the log line
 * come after its release.
 */
#include "remote/http_callers.h"

#include <unistd.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <map>
#include <thread>

#include "base/guarded.h"
#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr int free_guesses = 10;
constexpr std::chrono::seconds forgotten_after = 1min, told_every = 1min, pause = 1s;

struct Guesser {
  int wrong = 0;
  Clock::time_point last;  // wrong one
  Clock::time_point turn;  // when the next one is answered
  Clock::time_point told;
};
Guarded<std::map<std::string, Guesser>> guessers;

}  // namespace

bool is_name_of_this_computer(std::string_view host) {
  if (host.starts_with('[')) return true;  // digits of the longer kind
  const std::string name = lower_ascii(host.substr(0, host.find(':')));
  // Digits and dots alone are an IPv4 address; an empty name passes here, too.
  if (name.find_first_not_of("0123456789.") == name.npos || name == "localhost") return true;
  std::array<char, 256> computer{};
  gethostname(computer.data(), computer.size() - 1);
  const std::string own = lower_ascii(computer.data());
  return name == own || name == own + ".local";
}

void wait_for_guesser(const std::string& address) {
  Clock::time_point turn;
  {
    auto all = guessers.lock();
    const auto found = all->find(address);
    if (found == all->end() || found->second.wrong < free_guesses) return;
    // Each caller books the next free second: three at once wait 0, 1 and 2 s.
    turn = std::max(Clock::now(), found->second.turn);
    found->second.turn = turn + pause;
  }
  std::this_thread::sleep_until(turn);
}

void note_password(const std::string& address, bool right) {
  const auto now = Clock::now();
  {
    auto all = guessers.lock();
    // Drops every address that has been quiet for a minute, whoever calls, so the map does not
    // keep growing.
    std::erase_if(*all, [&](const auto& entry) { return now - entry.second.last > forgotten_after; });
    if (right) {
      all->erase(address);
      return;
    }
    Guesser& guesser = (*all)[address];
    guesser.last = now;
    // Nothing is logged before the tenth wrong one, and then once a minute at most.
    if (++guesser.wrong < free_guesses || now - guesser.told < told_every) return;
    guesser.told = now;
  }
  log_warn("zuno::remote", "{}",
           trf("Remote control: {} keeps giving wrong passwords. It is heard once a second",
               "Điều khiển từ xa: {} liên tục nhập sai mật khẩu. Mỗi giây chỉ nhận một lần thử", address));
}

}  // namespace zuno
