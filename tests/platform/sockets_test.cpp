/*
 * Runs TCP and UDP sockets against each other on the loopback address and checks how data,
 * silence, the end of a connection and failures are told apart. Most tests take both ends from
 * connect_pair and drive them from one thread, relying on the kernel to buffer what the other end
 * has not read yet. Waits that should succeed get 20 seconds, while those that should run out get
 * a few milliseconds.
 */
#include "platform/sockets.h"

#include <gtest/gtest.h>

#include <thread>

namespace zuno {
namespace {

using namespace std::chrono_literals;

// Views the characters where they lie, without a copy, so the text has to outlive the span.
std::span<const uint8_t> bytes_of(std::string_view text) {
  return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

struct Pair {
  ConnectionPtr client, server;
};
// Port 0 lets the system pick a free one. Connecting succeeds before accept is called, because the
// kernel completes the handshake and queues the connection, so one thread can do both.
Pair connect_pair() {
  ListenerPtr listener = *listen_tcp("127.0.0.1", 0);
  ConnectionPtr client = *connect_tcp("127.0.0.1", listener->port(), 20s);
  return {client, *listener->accept(20s)};
}

TEST(Sockets, ReadTellsDataSilenceAndTheEndApart) {
  auto [client, server] = connect_pair();
  std::array<uint8_t, 16> room;
  // Silence is a successful read with a state of its own, not an error.
  EXPECT_EQ(server->read(room, 10ms)->state, ReadState::TimedOut);
  ASSERT_TRUE(client->write_all("cut", 20s));
  auto read = server->read(room, 20s);
  ASSERT_EQ(read->state, ReadState::Data);
  EXPECT_EQ(std::string(room.begin(), room.begin() + read->size), "cut");
  // This was the last reference, so the connection closes and the server reads its end.
  client.reset();
  EXPECT_EQ(server->read(room, 20s)->state, ReadState::Ended);
  EXPECT_TRUE(server->peer().is_this_computer());
}

TEST(Sockets, AnswerArrivesThoughTheRequestWasNotRead) {
  for (int round = 0; round < 3; ++round) {
    auto [client, server] = connect_pair();
    // Closing a TCP socket with unread bytes makes the kernel send a reset, which can discard an
    // answer still on its way. The server leaves these 50,000 bytes unread, so finish has to see
    // the answer through before the last reference goes.
    ASSERT_TRUE(client->write_all(std::string(50'000, 'x'), 20s));
    ASSERT_TRUE(server->write_all("answer", 20s));
    server->finish();
    server.reset();
    std::array<uint8_t, 16> room;
    auto read = client->read(room, 20s);
    ASSERT_TRUE(read) << read.error().text;
    EXPECT_EQ(read->size, 6u);
  }
}

TEST(Sockets, WriteGivesUpOnWhoStoppedReading) {
  auto [client, server] = connect_pair();
  // 64 MiB is far more than the socket buffers take, so the write has to wait for a reader that
  // never comes.
  const std::vector<uint8_t> much(64 << 20);
  EXPECT_FALSE(server->write_all(much, 50ms));
  client.reset();
  EXPECT_FALSE(server->write_all(much, 20s));  // and no signal ends the program
}

TEST(Sockets, StopEndsTheWaiting) {
  auto [client, server] = connect_pair();
  ListenerPtr listener = *listen_tcp("127.0.0.1", 0);
  UdpSocketPtr udp = *bind_udp("127.0.0.1", 0);
  // The stops may come before the waits below begin or while they last; either way an hour's wait
  // has to end at once. Declared after the sockets, the thread is joined before they go.
  std::jthread stopper([&] {
    server->stop();
    listener->stop();
    udp->stop();
  });
  std::array<uint8_t, 16> room;
  auto read = server->read(room, 1h);
  EXPECT_TRUE(!read || read->state == ReadState::Ended);
  EXPECT_FALSE(listener->accept(1h));
  EXPECT_FALSE(udp->receive(room, 1h));
}

TEST(Sockets, PortOpensAgainAtOnceButNeverTwice) {
  ListenerPtr first = *listen_tcp("127.0.0.1", 0);
  const uint16_t port = first->port();
  EXPECT_FALSE(listen_tcp("127.0.0.1", port, 30ms));
  ConnectionPtr client = *connect_tcp("127.0.0.1", port, 20s);
  first->accept(20s)->reset();  // closed by us first: the port would rest for a minute
  // The listener goes while the next one may already be waiting for its port.
  std::jthread closer([&] { first.reset(); });
  auto second = listen_tcp("127.0.0.1", port, 20s);
  EXPECT_TRUE(second) << second.error().text;
}

TEST(Sockets, EveryAddressOfANameIsTried) {
  // "localhost" is often ::1 first, where nobody listens here.
  ListenerPtr listener = *listen_tcp("127.0.0.1", 0);
  EXPECT_TRUE(connect_tcp("localhost", listener->port(), 20s));
  // Names under .invalid are reserved and never resolve.
  EXPECT_EQ(listen_tcp("no-such-host.invalid", 0).error().text, "no internet, or no such address");
  EXPECT_EQ(listen_tcp("", 0).error().text, "no internet, or no such address");
}

TEST(Sockets, DatagramsTellTheirSender) {
  UdpSocketPtr server = *bind_udp("127.0.0.1", 0);
  EXPECT_FALSE(bind_udp("127.0.0.1", server->local().port()));
  UdpSocketPtr client = *connect_udp(server->local());
  std::array<uint8_t, 16> room;
  // The outer result says that nothing failed, the empty one inside that nothing came.
  EXPECT_FALSE(server->receive(room, 10ms)->has_value());
  ASSERT_TRUE(client->send(bytes_of("tally")));
  auto datagram = *server->receive(room, 20s);
  ASSERT_TRUE(datagram);
  EXPECT_EQ(datagram->size, 5u);
  EXPECT_EQ(datagram->sender, client->local());
  ASSERT_TRUE(server->send_to(bytes_of("ok"), datagram->sender));
  EXPECT_EQ((*client->receive(room, 20s))->size, 2u);
}

TEST(Sockets, ReceiversOfGroupsShareAPortAndHearTheirOwn) {
  UdpSocketPtr one = *bind_udp("0.0.0.0", 0, PortUse::Shared);
  const uint16_t port = one->local().port();
  auto two = bind_udp("0.0.0.0", port, PortUse::Shared);
  ASSERT_TRUE(two) << two.error().text;
  ASSERT_TRUE(one->join_group("239.77.3.1", "127.0.0.1"));
  ASSERT_TRUE((*two)->join_group("239.77.3.1", "127.0.0.1"));
  // Not a multicast address, which would start with 224 to 239.
  EXPECT_FALSE(one->join_group("192.168.0.1"));

  ASSERT_TRUE((*two)->join_group("239.77.3.2", "127.0.0.1"));
  const UdpSocketPtr sender = *bind_udp("127.0.0.1", 0);
  ASSERT_TRUE(sender->send_to(bytes_of("for the other"), resolve("239.77.3.2", port, 0ms)->front()));
  ASSERT_TRUE(sender->send_to(bytes_of("for both"), resolve("239.77.3.1", port, 0ms)->front()));
  std::array<uint8_t, 16> room;
  const auto heard = one->receive(room, 20s);
  ASSERT_TRUE(heard && *heard);
  EXPECT_EQ(std::string(room.begin(), room.begin() + (*heard)->size), "for both");
  // "two" is in both groups and reads the first datagram first: "for the other" has 13 bytes, "for
  // both" only 8.
  EXPECT_EQ((*(*two)->receive(room, 20s))->size, 13u);
}

TEST(Sockets, AddressesReadAsPeopleWriteThem) {
  struct Case {
    const char* host;
    const char* text;
    bool this_computer;
  };
  for (const Case& each : {Case{"127.0.0.9", "127.0.0.9:80", true}, Case{"::1", "[::1]:80", true},
                           Case{"[fe80::1]", "[fe80::1]:80", false}, Case{"::ffff:127.0.0.1", "127.0.0.1:80", false},
                           Case{"10.1.2.3", "10.1.2.3:80", false}}) {
    auto address = resolve(each.host, 80, 0ms);
    ASSERT_TRUE(address) << each.host;
    EXPECT_EQ(address->front().text(), each.text);
    EXPECT_EQ(address->front().is_this_computer(), each.this_computer) << each.host;
  }
}

}  // namespace
}  // namespace zuno
