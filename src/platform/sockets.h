#pragma once

#include <array>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

// Network sockets, for servers and clients alike. Everything that can wait has a limit, nothing raises a signal, and no
// program that we start inherits a port. Any thread may use these; one thread may read a connection while another
// writes to it, and `stop` ends the waiting of both.

namespace zuno {

// An address and port of the network, of either family.
class SocketAddress {
 public:
  std::string host() const;  // in digits; an IPv4 address that came mapped into IPv6 as the IPv4 address
  uint16_t port() const;
  std::string text() const;  // "192.168.1.5:8099", "[fe80::1]:8099"
  bool is_this_computer() const;  // 127.x.x.x or ::1, not one mapped into the other
  bool is_multicast() const;
  auto operator<=>(const SocketAddress&) const = default;

  // The system's own form.
  alignas(8) std::array<std::byte, 28> raw{};
  uint32_t size = 0;
};

// All addresses of a name, in the order in which the system would try them. Never empty. Digits are read at once;
// for a name a server may be asked, and `limit` ends the waiting.
Result<std::vector<SocketAddress>> resolve(std::string_view host, uint16_t port, std::chrono::milliseconds limit);

enum class ReadState { Data, TimedOut, Ended };
struct ReadOutcome {
  ReadState state = ReadState::TimedOut;
  size_t size = 0;  // bytes, for Data
};

// A stream of bytes to and from one other side.
class Connection {
 public:
  virtual ~Connection() = default;

  // What there is, as soon as there is any.
  virtual Result<ReadOutcome> read(std::span<uint8_t> room, std::chrono::milliseconds limit) = 0;
  // All of it. The limit is the time without any progress: an other side that has stopped reading fails.
  virtual Result<> write_all(std::span<const uint8_t> bytes, std::chrono::milliseconds limit) = 0;
  Result<> write_all(std::string_view text, std::chrono::milliseconds limit) {
    return write_all(std::span(reinterpret_cast<const uint8_t*>(text.data()), text.size()), limit);
  }
  // The same, and waits until the other side's system has it. What it doesn't get within the limit it never gets: the
  // connection is of no use then.
  virtual Result<> deliver(std::span<const uint8_t> bytes, std::chrono::milliseconds limit) { return write_all(bytes, limit); }
  // Ends every reading and writing, now and from now on.
  virtual void stop() = 0;
  // After the last answer, before letting go: tells the other side that nothing follows, and swallows for a moment what
  // it still sends. Closing with unread bytes would make it lose the answer.
  virtual void finish() = 0;
  // How much the system takes before the other side has: with a live stream, what waits must be seen to wait.
  virtual void limit_unsent(size_t bytes) = 0;
  virtual SocketAddress peer() const = 0;
  virtual SocketAddress local() const = 0;
};
using ConnectionPtr = std::shared_ptr<Connection>;

// Tries every address of the name in turn; `limit` is for all of it.
Result<ConnectionPtr> connect_tcp(std::string_view host, uint16_t port, std::chrono::milliseconds limit);
// The same connection, encrypted from now on. The other side must prove that it is `host`, by a certificate that this
// system trusts; otherwise the error says "certificate" and why.
Result<ConnectionPtr> start_tls(ConnectionPtr connection, std::string_view host, std::chrono::milliseconds limit);

// Nobody listens on that port.
bool is_refused(const Error& error);
// No way leads to that address from here, as to those of IPv6 in many networks. What became of the other addresses of
// the same name says more.
bool is_unreachable(const Error& error);

class TcpListener {
 public:
  virtual ~TcpListener() = default;
  // Null when nobody has come within the limit; an error once it is stopped.
  virtual Result<ConnectionPtr> accept(std::chrono::milliseconds limit) = 0;
  virtual void stop() = 0;
  virtual uint16_t port() const = 0;
};
using ListenerPtr = std::shared_ptr<TcpListener>;

// Port 0 takes a free one. While another still holds the port it tries again, up to `patience`: so a server that was
// stopped a moment ago makes room for its successor.
Result<ListenerPtr> listen_tcp(std::string_view host, uint16_t port, std::chrono::milliseconds patience = {});

struct Datagram {
  size_t size = 0;  // what did not fit in the room is lost
  SocketAddress sender;
};

class UdpSocket {
 public:
  virtual ~UdpSocket() = default;
  // None when nothing has come within the limit.
  virtual Result<std::optional<Datagram>> receive(std::span<uint8_t> room, std::chrono::milliseconds limit) = 0;
  // Never wait: what the system cannot take is dropped, as on the way. `send` is for a connected socket.
  virtual Result<> send(std::span<const uint8_t> bytes) = 0;
  virtual Result<> send_to(std::span<const uint8_t> bytes, const SocketAddress& receiver) = 0;
  // Receives what is sent to a multicast group, on the interface with this address (empty: the system's choice).
  virtual Result<> join_group(std::string_view group, std::string_view interface = {}) = 0;
  // Room for bursts in both directions; the system may give less.
  virtual void want_buffer(size_t bytes) = 0;
  virtual void stop() = 0;
  virtual SocketAddress local() const = 0;
};
using UdpSocketPtr = std::shared_ptr<UdpSocket>;

// Fails while another program receives on the port; `shared` lets several do so, as receivers of one multicast group
// must. Port 0 takes a free one.
enum class PortUse { Alone, Shared };
Result<UdpSocketPtr> bind_udp(std::string_view host, uint16_t port, PortUse use = PortUse::Alone);
// Sends to and hears from this address only.
Result<UdpSocketPtr> connect_udp(const SocketAddress& address);
// One that can send to addresses of this one's family.
Result<UdpSocketPtr> open_udp(const SocketAddress& family_of);

// This computer's address in the local network, in digits; "127.0.0.1" without a network.
std::string lan_address();

}  // namespace zuno
