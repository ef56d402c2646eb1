#include "base/text.h"
#include "network/input_address.h"
#include "network/live_feed.h"
#include "network/receivers.h"
#include "platform/sockets.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;
constexpr size_t receive_buffer = 4 << 20;  // a key frame comes in one burst
constexpr auto longest_silence = 5s;        // of a multicast group that is believed to reach this computer
constexpr uint8_t ts_sync = 0x47;
constexpr size_t ts_packet = 188;
constexpr int most_foreign = 50;

// Whether transport packets fill the datagram. The first may be cut off, then several must follow.
bool holds_ts(std::span<const uint8_t> datagram) {
  for (size_t first = 0; first < ts_packet; ++first) {
    size_t at = first;
    while (at < datagram.size() && datagram[at] == ts_sync) at += ts_packet;
    if (at >= datagram.size() && at >= first + ts_packet * (first == 0 ? 1 : 3)) return true;
  }
  return false;
}

// Without the RTP header; empty when neither stands there.
std::span<const uint8_t> ts_payload(std::span<const uint8_t> datagram) {
  if (!datagram.empty() && datagram[0] == ts_sync) return datagram;
  if (datagram.size() < 12 || datagram[0] >> 6 != 2) return {};
  size_t head = 12 + size_t{4} * (datagram[0] & 15);
  if (datagram[0] & 0x10) {
    if (datagram.size() < head + 4) return {};
    head += 4 + size_t{4} * (size_t(datagram[head + 2]) << 8 | datagram[head + 3]);
  }
  const size_t padding = datagram[0] & 0x20 ? datagram.back() : 0;
  if (datagram.size() <= head + padding || datagram[head] != ts_sync) return {};
  return datagram.subspan(head, datagram.size() - head - padding);
}

Result<UdpSocketPtr> open_socket(const UdpInputAddress& address) {
  auto bound = bind_udp(address.bind_host, address.port, address.multicast ? PortUse::Shared : PortUse::Alone);
  if (!bound) {
    return fail(trf("cannot listen on UDP port {} ({})", "không nghe được ở cổng UDP {} ({})", address.port,
                    bound.error().full()));
  }
  if (address.multicast) {
    auto joined = (*bound)->join_group(address.group);
    // The system joins where its way to the group leads. Without a router there is none.
    if (const std::string own = lan_address(); !joined && own != "127.0.0.1") joined = (*bound)->join_group(address.group, own);
    if (!joined) {
      return fail(trf("cannot join multicast {} ({})", "không vào được nhóm multicast {} ({})", address.group,
                      joined.error().full()));
    }
  }
  (*bound)->want_buffer(receive_buffer);
  return bound;
}

void run_udp_ts_receiver(const StopFlag& stop, const UdpInputAddress& address, UdpSocketPtr socket, const StatusCallback& report,
                         const TsSink& sink) {
  std::vector<uint8_t> room(64 << 10);
  auto last = std::chrono::steady_clock::now();
  bool receiving = false, plain = false;
  int foreign = 0;
  while (!stop.is_set()) {
    const auto datagram = socket->receive(room, 200ms);
    if (!datagram) {
      report("UDP: " + datagram.error().full());
      stop.wait(500ms);
      continue;
    }
    const auto now = std::chrono::steady_clock::now();
    if (!*datagram) {
      if (receiving && now - last > 2s) {
        receiving = plain = false;
        report(std::string(tr("UDP: no data - waiting", "UDP: không có dữ liệu - đang chờ")));
      }
      if (address.multicast && now - last > longest_silence) {
        // Its network adapter may have been away, and with it the group. First the old socket goes: the network is asked
        // only for groups that nobody here is in.
        socket = nullptr;
        while (!stop.is_set() && !(socket = open_socket(address).value_or(nullptr))) stop.wait(1s);
        last = std::chrono::steady_clock::now();
      }
      continue;
    }
    const auto data = std::span(room).first((*datagram)->size);
    auto payload = ts_payload(data);
    // Some senders fill each datagram and cut packets apart, so that the next one begins with any byte. RTP never does that.
    const bool is_whole_rtp = !payload.empty() && payload.size() < data.size() && payload.size() % ts_packet == 0;
    plain |= !is_whole_rtp && holds_ts(data);
    if (plain && !is_whole_rtp) payload = data;
    if (payload.empty()) {
      if (++foreign == most_foreign) {
        report(std::string(tr("UDP: the data is not MPEG-TS", "UDP: dữ liệu không phải MPEG-TS")));
      }
      continue;
    }
    if (!std::exchange(receiving, true)) report(std::string(tr("UDP: receiving", "UDP: đang nhận")));
    foreign = 0;
    last = now;
    sink(payload);
  }
}

}  // namespace

Result<LiveInput> open_udp_input(const LiveChannelPtr& channel, const std::string& text) {
  const UdpInputAddress address = TRY(parse_udp_address(text));
  UdpSocketPtr socket = TRY(open_socket(address));
  channel->set_live_status(
      address.multicast
          ? trf("UDP: waiting for multicast {}:{}", "UDP: đang chờ multicast {}:{}", address.group, address.port)
          : trf("UDP: waiting on port {}", "UDP: đang chờ ở cổng {}", address.port));
  LiveInput input;
  TRY(input.run("zuno-udp-in", [stop = input.stop_flag(), address, socket = std::move(socket), report = new_status_callback(channel),
                                sink = new_ts_sink(channel, "UDP")]() mutable {
    run_udp_ts_receiver(stop, address, std::move(socket), report, sink);
  }));
  return input;
}

}  // namespace zuno
