/*
 * Obeys OSC messages from a UDP port and sends the state of the show back. The loop in
 * run_osc_server repeats one pass: read the settings, open or close the port to match, wait
 * briefly for a datagram, then send feedback. receive() remembers the last sender, and
 * send_feedback() answers it unless the settings name a reply address. The members belong to the
 * thread of the loop and have no lock; function calls are handed on with copies of what they need.
 */
#include <algorithm>
#include <map>
#include <thread>

#include "base/log.h"
#include "base/newest_tasks.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "base/worker_pool.h"
#include "remote/host_port.h"
#include "remote/osc.h"
#include "remote/remote_servers.h"
#include "remote/reported_packets.h"
#include "state/function_calls.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view target = "zuno::osc";
constexpr auto pass_time = 150ms;  // how late feedback can be

// `inputs` are the most that there were: the lights of those that have gone are turned off.
ReportedPackets::Packets feedback_of(const ShowState& state, size_t inputs) {
  constexpr size_t most_inputs = 200;
  ReportedPackets::Packets packets;
  // Taking an int64_t makes the bools below go out as 1 or 0 with the tag ",i", not as ",T" or
  // ",F".
  auto add = [&](std::string_view address, int64_t value) { packets.push_back(encode_osc_message(address, value)); };
  add("/zuno/tally/program", static_cast<int64_t>(state.program_number()));
  add("/zuno/tally/preview", static_cast<int64_t>(state.preview_number()));
  add("/zuno/recording", state.recording);
  add("/zuno/streaming", state.streaming);
  std::string tally = build_tally_text(state);
  // Inputs that have gone get a '0'. With 3 inputs now and 5 at most before, "120" becomes
  // "12000".
  tally.resize(inputs, '0');
  for (size_t i = 0; i < std::min(tally.size(), most_inputs); ++i) {
    add(fmt::format("/zuno/input/{}/tally", i + 1), tally[i] - '0');
  }
  return packets;
}

class OscServer {
 public:
  explicit OscServer(App& app) : app_(app) {}

  void pass() {
    // A copy, read anew in each pass, so changed settings apply without a restart and the lock
    // isn't held while waiting.
    const RemoteCfg config = app_.shared->settings.lock()->remote;
    const uint16_t port = config.enabled ? config.osc_port : 0;
    if (port == 0) {
      socket_.reset();
      return std::this_thread::sleep_for(300ms);
    }
    // After a failed change of port port_ keeps its old number, so the next pass tries again.
    if ((!socket_ || port_ != port) && !open(port)) return std::this_thread::sleep_for(1s);
    receive();
    send_feedback(std::string(trimmed(config.osc_reply)));
  }

 private:
  bool open(uint16_t port) {
    auto opened = bind_udp(remote_bind_address(), port);
    if (!opened) {
      const std::string error = opened.error().full();
      // The same error is logged once, not every second; success clears it, so a later failure is
      // told again.
      if (std::exchange(told_error_, error) != error) {
        log_warn(target, "{}",
                 trf("OSC: cannot open UDP port {}: {}", "OSC: không mở được cổng UDP {}: {}", port, error));
      }
      return false;
    }
    socket_ = std::move(*opened);
    port_ = port;
    told_error_.clear();
    packets_.forget();
    log_info(target, "{}", trf("OSC on UDP port {}", "Bật OSC cổng UDP {}", port));
    return true;
  }

  void receive() {
    // This wait paces the whole loop, and so also decides how often feedback is sent.
    const auto datagram = socket_->receive(room_, pass_time);
    if (!datagram || !*datagram) return;
    const auto messages = parse_osc_packet(std::span(room_).first((*datagram)->size));
    // What is no OSC, forged or by mistake, makes nobody the receiver of our packets.
    if (!messages.empty()) last_sender_ = (*datagram)->sender;
    for (const OscMessage& message : messages) {
      auto function = osc_function(message);
      if (!function) continue;
      // The T-bar knows by its name a fader that has to come back first. A control program, which sends whole numbers, may
      // never send the 0 between two takes.
      const bool is_fader = !message.args.empty() && std::holds_alternative<double>(message.args.back()) &&
                            lower_ascii(function->name) == "setfader";
      if (is_fader) function->input = "osc:" + last_sender_->host();
      // The function and the address are copied because the call may run when this message is
      // gone.
      const auto call = [&app = app_, function = *function, address = message.address, is_fader] {
        const auto done = is_fader ? call_for_fader(app.functions, function.name, function.input, function.value)
                                   : app.functions.run(function.name, function.input, function.value);
        if (!done) log_warn(target, "OSC {}: {}", address, done.error().full());
        return done;
      };
      // try_emplace leaves a sender's existing NewestTasks in place, so its positions go through
      // the same one under the same key. Other functions are queued by host.
      if (is_fader) faders_.try_emplace(function->input, run_blocking).first->second.set("position", call);
      else call_in_turn("osc " + last_sender_->host(), call);
    }
  }

  void send_feedback(const std::string& reply_address) {
    std::optional<SocketAddress> receiver = last_sender_;
    if (!reply_address.empty()) {
      const auto found = reply_to_.look_up(reply_address);
      // While the reply address isn't found nobody gets feedback, not even the last sender.
      receiver = found.state == HostPort::State::Found ? std::optional(found.address) : std::nullopt;
    }
    if (!receiver) return;
    // A reply address may be of the other family than the port.
    if (!reply_socket_ || reply_family_ != *receiver) {
      if (auto opened = open_udp(*receiver)) reply_socket_ = std::move(*opened);
      reply_family_ = *receiver;
    }
    // Without a reply address the answer leaves from the port that the sender wrote to.
    UdpSocket* socket = reply_address.empty() ? socket_.get() : reply_socket_.get();
    if (!socket) return;
    const ShowState state = app_.show_state(Freshness::Published);
    // Only grows, so that feedback_of still covers inputs that were removed.
    most_inputs_ = std::max(most_inputs_, state.cues.size());
    packets_.send(*socket, *receiver, feedback_of(state, most_inputs_));
  }

  App& app_;
  UdpSocketPtr socket_, reply_socket_;
  SocketAddress reply_family_;
  uint16_t port_ = 0;
  // Larger than any UDP payload can be, so no datagram is cut off.
  std::vector<uint8_t> room_ = std::vector<uint8_t>(65536);
  std::optional<SocketAddress> last_sender_;
  std::map<std::string, NewestTasks> faders_;  // by sender
  HostPort reply_to_;
  ReportedPackets packets_;
  size_t most_inputs_ = 0;
  std::string told_error_;
};

}  // namespace

void run_osc_server(App& app) {
  // Made once outside the loop: the sockets, the last sender and the fader tasks have to outlast a
  // single pass.
  OscServer server(app);
  while (!app.exiting) guarded("OSC", [&] { server.pass(); });
}

}  // namespace zuno
