/*
 * TCP and UDP over non-blocking sockets, with the waiting done by poll. resolve turns a host into
 * addresses, which are tried in turn, and the socket that opens is handed to an object that owns
 * it. Reading, writing and accepting try the system call first, wait only if it would block, and
 * then try again. stop() may come from another thread: it shuts the socket down to wake the
 * waiting one, while the descriptor stays with the object, so its number can't pass to another
 * socket meanwhile.
 */
#include "platform/sockets.h"

#include <arpa/inet.h>
#include <linux/sockios.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <thread>

#include "base/channel.h"
#include "base/file_descriptor.h"
#include "base/text.h"
#include "base/thread.h"
#include "platform/local_addresses.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds;
using Clock = std::chrono::steady_clock;

std::string_view no_addresses() {
  return tr("no internet, or no such address", "không có internet, hoặc không có địa chỉ này");
}

const sockaddr* system_form(const SocketAddress& address) {
  return reinterpret_cast<const sockaddr*>(address.raw.data());
}

// An empty address has no family; the methods of SocketAddress look at its size first.
int family_of(const SocketAddress& address) { return system_form(address)->sa_family; }

template <class Form>
Form form_of(const SocketAddress& address) {
  Form form;
  static_assert(sizeof(form) <= sizeof(address.raw));
  // Copied out, as the raw bytes need not be aligned for the form.
  std::memcpy(&form, address.raw.data(), sizeof(form));
  return form;
}

SocketAddress address_from(const sockaddr* from, socklen_t size) {
  SocketAddress address;
  // Cut to the room there is, so that the copy can't run past the array.
  address.size = std::min<uint32_t>(size, address.raw.size());
  std::memcpy(address.raw.data(), from, address.size);
  return address;
}

// `ask` is getsockname or getpeername.
template <class Ask>
SocketAddress address_of(int socket, Ask ask) {
  sockaddr_storage form{};
  socklen_t size = sizeof(form);
  // A socket without such an address, for instance one whose peer has gone, gives an empty one.
  if (ask(socket, reinterpret_cast<sockaddr*>(&form), &size) != 0) return {};
  return address_from(reinterpret_cast<const sockaddr*>(&form), size);
}

// With AI_NUMERICHOST only digits are accepted and no name server is asked; with 0 this can block
// for long. Nothing is returned when the look-up fails.
std::optional<std::vector<SocketAddress>> look_up(const std::string& host, uint16_t port, int flags) {
  addrinfo wanted{};
  wanted.ai_socktype = SOCK_STREAM;  // one entry for each address, not one for each kind of socket
  wanted.ai_flags = flags | AI_NUMERICSERV;
  addrinfo* found = nullptr;
  if (getaddrinfo(host.c_str(), std::to_string(port).c_str(), &wanted, &found) != 0) return {};
  std::vector<SocketAddress> addresses;
  for (const addrinfo* each = found; each; each = each->ai_next) {
    addresses.push_back(address_from(each->ai_addr, each->ai_addrlen));
  }
  freeaddrinfo(found);
  return addresses;
}

// True once one of the events is there (an error or the end counts), false after the deadline.
Result<bool> wait_for(int socket, short events, Clock::time_point deadline) {
  while (true) {
    // Rounded up: 0.4 ms left would become 0, and the loop would spin until the deadline.
    auto left = std::chrono::ceil<milliseconds>(deadline - Clock::now()).count();
    pollfd watched{socket, events, 0};
    // A deadline already past still gets one look without waiting. Longer waits go in steps of an
    // hour, which fit an int, and the loop goes on until the real deadline.
    int ready = poll(&watched, 1, static_cast<int>(std::clamp<int64_t>(left, 0, 3'600'000)));
    // Also for an error or hang-up that was not asked for; the caller's next system call finds out
    // which.
    if (ready > 0) return true;
    if (ready < 0 && errno != EINTR) return std::unexpected(system_error(errno));
    if (ready == 0 && Clock::now() >= deadline) return false;
  }
}

// An interrupted call is treated like one that would block: wait, then try again.
bool would_wait(int error) { return error == EAGAIN || error == EWOULDBLOCK || error == EINTR; }

void switch_on(int socket, int level, int option, int value = 1) {
  // The result is not looked at: an option the system refuses leaves the socket as it was.
  setsockopt(socket, level, option, &value, sizeof(value));
}

int error_of(int socket) {
  int error = 0;
  socklen_t size = sizeof(error);
  // Reading SO_ERROR also clears it, so a second call would find no error.
  getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size);
  return error;
}

Result<FileDescriptor> open_socket(int family, int kind) {
  // Non-blocking from the start: a call that blocked would ignore the deadlines that wait_for
  // keeps.
  FileDescriptor socket(::socket(family, kind | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  if (!socket) return std::unexpected(system_error(errno));
  return socket;
}

class TcpConnection final : public Connection {
 public:
  explicit TcpConnection(FileDescriptor socket) : socket_(std::move(socket)) {
    // An answer followed by another line would otherwise wait 40 ms for the first to be confirmed.
    switch_on(socket_.get(), IPPROTO_TCP, TCP_NODELAY);
    // A phone that has left the network says no goodbye: after a minute of silence it is given up.
    switch_on(socket_.get(), SOL_SOCKET, SO_KEEPALIVE);
    // 30 s of silence, then three unanswered probes 10 s apart: 30 + 3 * 10 = 60 s.
    switch_on(socket_.get(), IPPROTO_TCP, TCP_KEEPIDLE, 30);
    switch_on(socket_.get(), IPPROTO_TCP, TCP_KEEPINTVL, 10);
    switch_on(socket_.get(), IPPROTO_TCP, TCP_KEEPCNT, 3);
  }

  // `room` must not be empty, as recv would then give 0, which is read as the end. What has
  // already arrived is returned even with a limit of zero.
  Result<ReadOutcome> read(std::span<uint8_t> room, milliseconds limit) override {
    auto deadline = Clock::now() + limit;
    while (true) {
      ssize_t size = recv(socket_.get(), room.data(), room.size(), 0);
      if (size > 0) return ReadOutcome{ReadState::Data, static_cast<size_t>(size)};
      if (size == 0) return ReadOutcome{ReadState::Ended};
      if (!would_wait(errno)) return std::unexpected(system_error(errno));
      // The deadline was set before the loop, so waking for nothing does not lengthen the wait.
      if (!TRY(wait_for(socket_.get(), POLLIN, deadline))) return ReadOutcome{ReadState::TimedOut};
    }
  }

  // Done when the system has taken the bytes, not when the peer has them; deliver() waits for
  // that. The limit starts anew with each wait, so a slow peer that keeps taking some may need
  // longer in all.
  Result<> write_all(std::span<const uint8_t> bytes, milliseconds limit) override {
    while (!bytes.empty()) {
      // MSG_NOSIGNAL turns a closed connection into an error; otherwise SIGPIPE would end the
      // program.
      ssize_t size = ::send(socket_.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
      if (size >= 0) {
        // The system may take a part only: if 60000 of 100000 bytes went, the next round sends the
        // last 40000.
        bytes = bytes.subspan(static_cast<size_t>(size));
        continue;
      }
      if (!would_wait(errno)) return std::unexpected(system_error(errno));
      if (!TRY(wait_for(socket_.get(), POLLOUT, Clock::now() + limit))) return std::unexpected(system_error(ETIMEDOUT));
    }
    return {};
  }

  Result<> deliver(std::span<const uint8_t> bytes, milliseconds limit) override {
    const auto delivered = deliver_until(bytes, Clock::now() + limit);
    // Else the system would go on sending it for minutes, even behind our back.
    const linger forget{.l_onoff = 1, .l_linger = 0};
    // Works when the socket is closed: what is left is thrown away and the peer gets a reset.
    if (!delivered) setsockopt(socket_.get(), SOL_SOCKET, SO_LINGER, &forget, sizeof(forget));
    return delivered;
  }

  // A read that waits in another thread wakes and reports the end.
  void stop() override { shutdown(socket_.get(), SHUT_RDWR); }

  void finish() override {
    // Tells the peer that no more comes, then reads and drops what it still sends. Closing with
    // unread bytes would send a reset, which can destroy the last answer before the peer has read
    // it.
    if (shutdown(socket_.get(), SHUT_WR) != 0) return;
    auto deadline = Clock::now() + 500ms;
    std::array<uint8_t, 16384> unread;
    while (Clock::now() < deadline) {
      auto rest = read(unread, std::chrono::ceil<milliseconds>(deadline - Clock::now()));
      // The peer's end, a failure or the time running out all finish the wait; only data goes on,
      // and no longer than half a second in total.
      if (!rest || rest->state != ReadState::Data) return;
    }
  }

  void limit_unsent(size_t bytes) override {
    // The socket then counts as writable only while fewer unsent bytes than this are queued, so
    // write_all waits sooner and little old data lies ahead of new.
    switch_on(socket_.get(), IPPROTO_TCP, TCP_NOTSENT_LOWAT, static_cast<int>(bytes));
  }
  SocketAddress peer() const override { return address_of(socket_.get(), getpeername); }
  SocketAddress local() const override { return address_of(socket_.get(), getsockname); }

 private:
  Result<> deliver_until(std::span<const uint8_t> bytes, Clock::time_point deadline) {
    // Gets only the time that is left, since writing and confirming share one deadline.
    TRY(write_all(bytes, std::chrono::ceil<milliseconds>(deadline - Clock::now())));
    while (true) {
      // SIOCOUTQ counts the bytes that the peer has not confirmed, whether already sent or not. It
      // is asked again about every millisecond.
      int unconfirmed = 0;
      if (ioctl(socket_.get(), SIOCOUTQ, &unconfirmed) != 0) return std::unexpected(system_error(errno));
      if (unconfirmed == 0) return {};
      // No event tells of it, only of an error.
      if (TRY(wait_for(socket_.get(), 0, Clock::now() + 1ms))) return std::unexpected(system_error(error_of(socket_.get())));
      if (Clock::now() >= deadline) return std::unexpected(system_error(ETIMEDOUT));
    }
  }

  FileDescriptor socket_;
};

Result<ConnectionPtr> connect_to(const SocketAddress& address, Clock::time_point deadline) {
  FileDescriptor socket = TRY(open_socket(family_of(address), SOCK_STREAM));
  if (connect(socket.get(), system_form(address), address.size) != 0) {
    // The usual answer of a non-blocking socket: the connection is still being made.
    if (errno != EINPROGRESS) return std::unexpected(system_error(errno));
    if (!TRY(wait_for(socket.get(), POLLOUT, deadline))) return std::unexpected(system_error(ETIMEDOUT));
    // Writable only means that the attempt is decided; the socket's error tells whether it
    // succeeded.
    if (const int error = error_of(socket.get())) return std::unexpected(system_error(error));
  }
  return std::make_shared<TcpConnection>(std::move(socket));
}

class Listener final : public TcpListener {
 public:
  explicit Listener(FileDescriptor socket) : socket_(std::move(socket)) {}

  // A null pointer without an error means that nobody came within the limit.
  Result<ConnectionPtr> accept(milliseconds limit) override {
    auto deadline = Clock::now() + limit;
    while (true) {
      // On Linux an accepted socket does not inherit these flags from the listener, and
      // TcpConnection relies on non-blocking calls.
      FileDescriptor client(accept4(socket_.get(), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
      if (client) return std::make_shared<TcpConnection>(std::move(client));
      // One that left again while it was in the queue is no failure of the listener.
      if (errno == ECONNABORTED) continue;
      if (!would_wait(errno)) return std::unexpected(system_error(errno));
      if (!TRY(wait_for(socket_.get(), POLLIN, deadline))) return nullptr;
    }
  }
  // Makes a waiting accept() return with an error.
  void stop() override { shutdown(socket_.get(), SHUT_RDWR); }
  // Asked of the system, so it is the real port also when 0 was requested.
  uint16_t port() const override { return address_of(socket_.get(), getsockname).port(); }

 private:
  FileDescriptor socket_;
};

// The first address that `open` can use; else the last failure that explains something.
template <class Open>
auto first_that_opens(const std::vector<SocketAddress>& addresses, Open open) -> decltype(open(addresses.front())) {
  // Stands if the list is empty.
  decltype(open(addresses.front())) result = fail(no_addresses());
  for (const SocketAddress& address : addresses) {
    auto opened = open(address);
    // The first failure is always kept, a later one only if it is not merely "unreachable".
    // Refused on the first address and no route to the second gives "refused".
    if (opened || &address == &addresses.front() || !is_unreachable(opened.error())) result = std::move(opened);
    if (result) break;
  }
  return result;
}

// Lets listen_tcp tell a busy port, which is worth another try, from failures that waiting won't
// cure.
struct BindFailure {
  bool in_use = false;
  Error error;
};

std::expected<ListenerPtr, BindFailure> listen_on(const SocketAddress& address) {
  auto socket = open_socket(family_of(address), SOCK_STREAM);
  if (!socket) return std::unexpected(BindFailure{false, socket.error()});
  // We close first, so that the port rests for a minute; a second listener is refused all the same.
  switch_on(socket->get(), SOL_SOCKET, SO_REUSEADDR);
  if (bind(socket->get(), system_form(address), address.size) != 0 || listen(socket->get(), 512) != 0) {
    return std::unexpected(BindFailure{errno == EADDRINUSE, system_error(errno)});
  }
  return std::make_shared<Listener>(std::move(*socket));
}

class Udp final : public UdpSocket {
 public:
  explicit Udp(FileDescriptor socket) : socket_(std::move(socket)) {}

  // Nothing without an error means that the limit passed; after stop() it is the error ESHUTDOWN.
  // A datagram longer than `room` loses its end.
  Result<std::optional<Datagram>> receive(std::span<uint8_t> room, milliseconds limit) override {
    auto deadline = Clock::now() + limit;
    while (!stopped_) {
      sockaddr_storage sender{};
      socklen_t sender_size = sizeof(sender);
      ssize_t size =
          recvfrom(socket_.get(), room.data(), room.size(), 0, reinterpret_cast<sockaddr*>(&sender), &sender_size);
      // Asked again because shutdown can make recvfrom return 0, which would look like an empty
      // datagram. Without a stop, 0 bytes is a real one.
      if (stopped_) break;
      if (size >= 0) {
        return Datagram{static_cast<size_t>(size),
                        address_from(reinterpret_cast<const sockaddr*>(&sender), sender_size)};
      }
      if (!would_wait(errno)) return std::unexpected(system_error(errno));
      if (!TRY(wait_for(socket_.get(), POLLIN, deadline))) return std::nullopt;
    }
    return std::unexpected(system_error(ESHUTDOWN));
  }
  // For sockets from connect_udp, which have a fixed receiver; the others need send_to.
  Result<> send(std::span<const uint8_t> bytes) override {
    return sent(::send(socket_.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL));
  }
  Result<> send_to(std::span<const uint8_t> bytes, const SocketAddress& receiver) override {
    return sent(sendto(socket_.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL, system_form(receiver), receiver.size));
  }

  Result<> join_group(std::string_view group, std::string_view interface) override {
    // front() is allowed, as a successful resolve has at least one address.
    const SocketAddress address = TRY(resolve(group, 0, 5s)).front();
    if (!address.is_multicast()) return std::unexpected(system_error(EINVAL));
    int done = 0;
    if (family_of(address) == AF_INET) {
      // Otherwise it hears every group that anyone on this computer has joined, when only the port is the same.
      switch_on(socket_.get(), IPPROTO_IP, IP_MULTICAST_ALL, 0);
      ip_mreqn wanted{};
      wanted.imr_multiaddr = form_of<sockaddr_in>(address).sin_addr;
      // The interface is named by its own IPv4 address. Left at zero, the system chooses one.
      if (!interface.empty()) {
        const SocketAddress own = TRY(resolve(interface, 0, 5s)).front();
        if (family_of(own) != AF_INET) return std::unexpected(system_error(EINVAL));
        wanted.imr_address = form_of<sockaddr_in>(own).sin_addr;
      }
      done = setsockopt(socket_.get(), IPPROTO_IP, IP_ADD_MEMBERSHIP, &wanted, sizeof(wanted));
    } else {
      ipv6_mreq wanted{};
      wanted.ipv6mr_multiaddr = form_of<sockaddr_in6>(address).sin6_addr;
      // For IPv6 the interface comes from the scope in the group's text; the `interface` argument
      // is not used here.
      wanted.ipv6mr_interface = form_of<sockaddr_in6>(address).sin6_scope_id;  // "ff02::1%eth0"
      done = setsockopt(socket_.get(), IPPROTO_IPV6, IPV6_JOIN_GROUP, &wanted, sizeof(wanted));
    }
    if (done != 0) return std::unexpected(system_error(errno));
    return {};
  }
  void want_buffer(size_t bytes) override {
    // The limit of 64 MiB keeps the number within an int. The system may still grant less.
    const int size = static_cast<int>(std::min<size_t>(bytes, 64 << 20));
    switch_on(socket_.get(), SOL_SOCKET, SO_RCVBUF, size);
    switch_on(socket_.get(), SOL_SOCKET, SO_SNDBUF, size);
  }
  void stop() override {
    // Before the shutdown, so that the woken receive() already sees it.
    stopped_ = true;
    shutdown(socket_.get(), SHUT_RDWR);  // says "not connected" for most, and wakes who waits all the same
  }
  SocketAddress local() const override { return address_of(socket_.get(), getsockname); }

 private:
  static Result<> sent(ssize_t size) {
    // A datagram that finds no room in the queue is dropped and counts as sent: the network may
    // lose it just the same, and waiting would hold up the newer ones.
    if (size >= 0 || would_wait(errno) || errno == ENOBUFS) return {};
    return std::unexpected(system_error(errno));
  }

  FileDescriptor socket_;
  std::atomic<bool> stopped_{false};
};

}  // namespace

std::string SocketAddress::host() const {
  char text[INET6_ADDRSTRLEN + 1] = "";
  if (size == 0) return text;
  if (family_of(*this) == AF_INET) {
    const auto form = form_of<sockaddr_in>(*this);
    return inet_ntop(AF_INET, &form.sin_addr, text, sizeof(text)) ? text : "";
  }
  const auto form = form_of<sockaddr_in6>(*this);
  if (IN6_IS_ADDR_V4MAPPED(&form.sin6_addr)) {
    return inet_ntop(AF_INET, form.sin6_addr.s6_addr + 12, text, sizeof(text)) ? text : "";
  }
  return inet_ntop(AF_INET6, &form.sin6_addr, text, sizeof(text)) ? text : "";
}

uint16_t SocketAddress::port() const {
  if (size == 0) return 0;
  // Stored in network byte order.
  return ntohs(family_of(*this) == AF_INET ? form_of<sockaddr_in>(*this).sin_port
                                           : form_of<sockaddr_in6>(*this).sin6_port);
}

std::string SocketAddress::text() const {
  const std::string digits = host();
  const bool has_colons = digits.find(':') != std::string::npos;
  return (has_colons ? "[" + digits + "]:" : digits + ":") + std::to_string(port());
}

bool SocketAddress::is_this_computer() const {
  if (size == 0) return false;
  if (family_of(*this) == AF_INET) return ntohl(form_of<sockaddr_in>(*this).sin_addr.s_addr) >> 24 == 127;
  const auto form = form_of<sockaddr_in6>(*this);
  return IN6_IS_ADDR_LOOPBACK(&form.sin6_addr);
}

bool SocketAddress::is_multicast() const {
  if (size == 0) return false;
  if (family_of(*this) == AF_INET) return IN_MULTICAST(ntohl(form_of<sockaddr_in>(*this).sin_addr.s_addr));
  const auto form = form_of<sockaddr_in6>(*this);
  return IN6_IS_ADDR_MULTICAST(&form.sin6_addr);
}

// On success the list is never empty, and callers take front() without asking.
Result<std::vector<SocketAddress>> resolve(std::string_view host, uint16_t port, milliseconds limit) {
  std::string name(host);
  // "[::1]" becomes "::1", as getaddrinfo knows no brackets.
  if (name.size() > 2 && name.front() == '[' && name.back() == ']') name = name.substr(1, name.size() - 2);
  // An empty name would stand for this computer.
  if (name.empty() || name.find('\0') != std::string::npos) return fail(no_addresses());
  // Digits are answered at once, without a thread and whatever the limit.
  if (auto addresses = look_up(name, port, AI_NUMERICHOST)) return std::move(*addresses);

  // The system's look-up can't be ended: it goes on by itself, and nobody takes its answer.
  auto [answer, found] = make_channel<std::optional<std::vector<SocketAddress>>>();
  // The thread may outlive this call, so it owns copies of name and port and its end of the
  // channel, and refers to nothing here.
  const bool started = start_detached("zuno-resolve", [name, port, answer = std::move(answer)] {
    answer.send(look_up(name, port, 0));
  });
  if (!started) return std::unexpected(system_error(EAGAIN));
  auto received = found.receive_for(limit);
  if (received.state == ReceiveState::TimedOut) return std::unexpected(system_error(ETIMEDOUT));
  // Covers a thread that ended without an answer, a failed look-up and an empty list.
  if (!received || !*received || (*received)->empty()) return fail(no_addresses());
  return std::move(**received);
}

bool is_refused(const Error& error) { return error == system_error(ECONNREFUSED); }

bool is_unreachable(const Error& error) {
  // No route, no own address to send from, or no such address family: each speaks of this
  // computer's network, not of the peer.
  return error == system_error(ENETUNREACH) || error == system_error(EADDRNOTAVAIL) || error == system_error(EAFNOSUPPORT);
}

Result<ConnectionPtr> connect_tcp(std::string_view host, uint16_t port, milliseconds limit) {
  // Set before the look-up, whose time therefore counts as well.
  const auto deadline = Clock::now() + limit;
  const std::vector<SocketAddress> addresses = TRY(resolve(host, port, limit));
  int64_t left = static_cast<int64_t>(addresses.size());
  return first_that_opens(addresses, [&](const SocketAddress& address) {
    // A silent address takes no more than its share from those that follow.
    const auto now = Clock::now();
    // With 9 s and three addresses the first gets 3 s. If it stays silent, the second gets 6 / 2 =
    // 3 s; if it refuses at once, the second gets 9 / 2 = 4.5 s.
    return connect_to(address, now + (deadline - now) / left--);
  });
}

// Tries again only while the port is in use, for as long as `patience` lasts; with zero there is a
// single round.
Result<ListenerPtr> listen_tcp(std::string_view host, uint16_t port, milliseconds patience) {
  const auto deadline = Clock::now() + patience;
  const std::vector<SocketAddress> addresses = TRY(resolve(host, port, 5s));
  while (true) {
    std::expected<ListenerPtr, BindFailure> opened;
    for (const SocketAddress& address : addresses) {
      opened = listen_on(address);
      if (opened) return std::move(*opened);
    }
    // The list is not empty, so after the loop `opened` holds the failure of the last address, and
    // that one decides whether to go on.
    if (!opened.error().in_use || Clock::now() >= deadline) return std::unexpected(std::move(opened.error().error));
    std::this_thread::sleep_for(20ms);
  }
}

Result<UdpSocketPtr> bind_udp(std::string_view host, uint16_t port, PortUse use) {
  return first_that_opens(TRY(resolve(host, port, 5s)), [&](const SocketAddress& address) -> Result<UdpSocketPtr> {
    FileDescriptor socket = TRY(open_socket(family_of(address), SOCK_DGRAM));
    // Has to be set before bind. It lets several sockets share the port, provided that each of
    // them asks for it.
    if (use == PortUse::Shared) switch_on(socket.get(), SOL_SOCKET, SO_REUSEADDR);
    if (bind(socket.get(), system_form(address), address.size) != 0) return std::unexpected(system_error(errno));
    return std::make_shared<Udp>(std::move(socket));
  });
}

Result<UdpSocketPtr> connect_udp(const SocketAddress& address) {
  FileDescriptor socket = TRY(open_socket(family_of(address), SOCK_DGRAM));
  // Sends nothing: it fixes the receiver for send(), and the socket then takes datagrams from that
  // address only.
  if (connect(socket.get(), system_form(address), address.size) != 0) return std::unexpected(system_error(errno));
  return std::make_shared<Udp>(std::move(socket));
}

Result<UdpSocketPtr> open_udp(const SocketAddress& address) {
  // The address gives only the family: the socket is neither bound nor connected, and the system
  // picks its port at the first send_to.
  return std::make_shared<Udp>(TRY(open_socket(family_of(address), SOCK_DGRAM)));
}

std::string lan_address() {
  // Connecting sends nothing: the system only chooses the interface that leads out.
  auto anywhere = resolve("9.9.9.9", 80, 0ms);
  // Its local address is the one that the system would send from.
  auto socket = anywhere ? connect_udp(anywhere->front()) : fail("");
  std::string own = socket ? (*socket)->local().host() : "";
  if (!own.empty()) return own;
  // Nothing leads out of a network without a router.
  for (const std::string& address : local_addresses()) {
    // Leaves out IPv6, recognised by its colons, and this computer's own loopback.
    if (!address.contains(':') && !address.starts_with("127.")) return address;
  }
  // With no network at all, at least programs on this computer can use it.
  return "127.0.0.1";
}

}  // namespace zuno
