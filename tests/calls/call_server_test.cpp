/*
 * Checks how host and guest of a call find each other through the server. Both post messages to a
 * room and fetch what the other side left, from a number onwards that the answer to a hello gives.
 * The rooms are tested directly, with the time handed in, so that places running out after many
 * seconds need no waiting. The server tests use real connections on this machine, and the last one
 * compares the bytes of a STUN answer.
 */
#include "calls/call_server.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "calls/stun.h"
#include "temporary_folder.h"

namespace zuno {
namespace {

using testing::HasSubstr;
using namespace std::chrono_literals;

constexpr std::string_view room = "testroomAAAA", host_key = "hostkeyAAAAAA", guest_key = "guestkeyAAAAA";

// Posts one message as a page would. The data goes in as it is, without quotes, so it has to be
// valid JSON itself; doubled braces are fmt's way to write one.
CallRooms::Answer say(CallRooms& rooms, CallSide side, std::string_view type, std::string_view key, std::string_view data = "null",
                      CallRooms::Clock::time_point now = CallRooms::Clock::now()) {
  return rooms.post(room, side, fmt::format(R"({{"type":"{}","key":"{}","data":{}}})", type, key, data), now);
}

// The number to fetch from: given to waiting() as after, it leaves out what came before that
// hello.
uint64_t since(const CallRooms::Answer& answer) { return *(*parse_json(answer.body))["since"].as_unsigned(); }

// The types of what waits for a side, without waiting.
std::string waiting(CallRooms& rooms, CallSide side, std::string_view key, uint64_t after = 0) {
  const auto answer = rooms.get(room, side, key, "", after, [] { return true; }, 0ms);
  // A refusal returns its text in place of the types, so it can't pass for an empty queue.
  if (answer.status != 200) return answer.body;
  std::string types;
  const Json read = *parse_json(answer.body);
  for (const Json& message : *read["messages"].as_array()) types += message["type"].text_or("") + " ";
  return types;
}

TEST(CallRooms, let_host_and_guest_find_each_other) {
  CallRooms rooms;
  EXPECT_EQ(say(rooms, CallSide::Guest, "hello", guest_key).body, "no such call - ask the producer for a new link");
  // The number is taken before the guest arrives, so the guest's hello is the one message behind
  // it.
  const uint64_t host_since = since(say(rooms, CallSide::Host, "hello", host_key));
  say(rooms, CallSide::Guest, "hello", guest_key);
  EXPECT_EQ(waiting(rooms, CallSide::Host, host_key, host_since), "hello ");
  say(rooms, CallSide::Host, "offer", host_key, R"({"sdp":"x"})");
  say(rooms, CallSide::Host, "ice", host_key);
  EXPECT_EQ(waiting(rooms, CallSide::Guest, guest_key), "offer ice ");
  // A page that was loaded again hears nothing of what was meant for the one before.
  const uint64_t again = since(say(rooms, CallSide::Guest, "hello", guest_key));
  EXPECT_EQ(waiting(rooms, CallSide::Guest, guest_key, again), "");
  // A host that begins anew learns of the guest, who hears of it.
  say(rooms, CallSide::Host, "hello", host_key);
  // The number from before the host's new beginning still works: the counting goes on and doesn't
  // start over.
  EXPECT_EQ(waiting(rooms, CallSide::Guest, guest_key, again), "hello ");
}

TEST(CallRooms, answer_as_soon_as_a_message_comes) {
  CallRooms rooms;
  say(rooms, CallSide::Host, "hello", host_key);
  // Speaks up while the main thread waits in get, which may take up to 60 seconds. The thread is
  // declared after the rooms and so joined before they go.
  std::jthread guest([&] {
    std::this_thread::sleep_for(50ms);
    say(rooms, CallSide::Guest, "hello", guest_key);
  });
  const auto answer = rooms.get(room, CallSide::Host, host_key, "", 0, [] { return true; }, 60s);
  EXPECT_THAT(answer.body, HasSubstr("hello"));
}

TEST(CallRooms, keep_the_guest_s_place_for_the_guest) {
  CallRooms rooms;
  // One start for the whole test; later moments are added to it and nothing sleeps.
  const auto start = CallRooms::Clock::now();
  say(rooms, CallSide::Host, "hello", host_key, "null", start);
  say(rooms, CallSide::Guest, "hello", guest_key, "null", start);
  const auto second = [&](std::chrono::seconds later) {
    return say(rooms, CallSide::Guest, "hello", "secondkeyAAAA", "null", start + later).body;
  };
  EXPECT_EQ(second(1s), "server busy");
  // Anything but a hello from a strange key is refused with a status of its own.
  EXPECT_EQ(say(rooms, CallSide::Guest, "ice", "secondkeyAAAA").status, 409);
  // A new hello from the guest renews the place: at 20 s only five seconds have passed since then,
  // so the second guest still waits.
  EXPECT_EQ(say(rooms, CallSide::Guest, "hello", guest_key, "null", start + 15s).status, 200);
  EXPECT_EQ(second(20s), "server busy");
  say(rooms, CallSide::Guest, "bye", guest_key, "null", start + 21s);
  EXPECT_EQ(second(22s), "server busy") << "the guest may only load the page again";
  // Five seconds after the bye the place is free. From here on the parts are changed, and the
  // first guest is the one refused.
  EXPECT_THAT(second(26s), HasSubstr("since"));
  EXPECT_EQ(say(rooms, CallSide::Guest, "hello", guest_key, "null", start + 27s).body, "server busy");
}

TEST(CallRooms, leave_the_guest_where_the_show_was_opened_first) {
  CallRooms rooms;
  // Set back by 40 seconds because the last call goes by the real clock; the latest hello, at 37
  // s, then still lies in the past.
  const auto start = CallRooms::Clock::now() - 40s;
  const auto hello = [&](std::string_view computer, std::chrono::seconds later) {
    // Both computers opened the same show and have the same key, so "who" alone tells them apart.
    return rooms.post(room, CallSide::Host, fmt::format(R"({{"type":"hello","key":"{}","who":"{}"}})", host_key, computer), start + later).status;
  };
  EXPECT_EQ(hello("first", 0s), 200);
  EXPECT_EQ(hello("second", 15s), 409);
  EXPECT_EQ(hello("first", 16s), 200) << "it may begin anew";
  // 21 seconds after the first one's last hello. In the next test 19 seconds are not enough, so
  // the limit lies between the two.
  EXPECT_EQ(hello("second", 37s), 200) << "the first one is gone";
  // The computer that lost the room learns of it when it next fetches.
  EXPECT_EQ(rooms.get(room, CallSide::Host, host_key, "first", 0, [] { return true; }, 0ms).status, 409);
}

TEST(CallRooms, let_those_in_first_who_were_there_before_the_server_began_anew) {
  CallRooms rooms;
  const auto start = CallRooms::Clock::now();
  const auto hello = [&](std::string_view computer, bool waits, std::chrono::seconds later) {
    // fmt writes a bool as true or false, which is what JSON wants without quotes.
    return rooms.post(room, CallSide::Host, fmt::format(R"({{"type":"hello","key":"{}","who":"{}","waits":{}}})", host_key, computer, waits),
                      start + later).status;
  };
  // Refused although nobody is in the room: who says that it was waiting leaves the first chance
  // to the one that was connected.
  EXPECT_EQ(hello("second", true, 0s), 409);
  EXPECT_EQ(hello("first", false, 1s), 200);
  // The hello at 1 s counts: 19 seconds later the room is still taken, 21 seconds later it is
  // free.
  EXPECT_EQ(hello("second", true, 20s), 409);
  EXPECT_EQ(hello("second", true, 22s), 200) << "the first one is gone";
}

TEST(CallRooms, refuse_nonsense) {
  CallRooms rooms;
  say(rooms, CallSide::Host, "hello", host_key);
  struct Case {
    std::string_view room, message, answer;
  };
  // One fault in each case. The last two keys have the right form but are not the host's, and even
  // a hello doesn't replace the key that the room was opened with.
  for (const Case& each : {Case{room, "{", "bad message"},
                           {room, R"({"type":"run","key":"hostkeyAAAAAA"})", "bad message"},
                           {"short", R"({"type":"hello","key":"hostkeyAAAAAA"})", "bad room"},
                           {room, R"({"type":"hello","key":"x"})", "bad key"},
                           {room, R"({"type":"offer","key":"wrongkeyAAAAA"})", "bad key"},
                           {room, R"({"type":"hello","key":"wrongkeyAAAAA"})", "bad key"}}) {
    EXPECT_EQ(rooms.post(each.room, CallSide::Host, each.message).body, each.answer) << each.message;
  }
  // Nobody fetches these, so they pile up; after 200 the room takes no more.
  for (int i = 0; i < 200; ++i) say(rooms, CallSide::Host, "ice", host_key);
  EXPECT_EQ(say(rooms, CallSide::Host, "ice", host_key).body, "server busy");
}

TEST(CallRooms, end_when_the_host_stays_away) {
  CallRooms rooms;
  const auto start = CallRooms::Clock::now();
  say(rooms, CallSide::Host, "hello", host_key, "null", start);
  // The guest's hello does not keep the room alive: two seconds later, 61 after the host's last
  // message, the room is gone.
  EXPECT_EQ(say(rooms, CallSide::Guest, "hello", guest_key, "null", start + 59s).status, 200);
  EXPECT_EQ(say(rooms, CallSide::Guest, "ice", guest_key, "null", start + 61s).status, 404);
}

// Lets the system choose a port and gives it back at once, for the tests that must know the number
// before they open the server.
uint16_t free_port() {
  const ListenerPtr free = *listen_tcp("127.0.0.1", 0);
  const uint16_t port = free->port();
  free->stop();
  return port;
}

// A visitor takes the certificate as it is, which start_tls never would: this only looks at what comes in the clear.
TEST(CallServer, serves_guests_encrypted_and_keeps_its_certificate) {
  const TemporaryFolder folder;
  const auto identity = load_tls_identity(folder.path());
  ASSERT_TRUE(identity) << identity.error().full();
  const auto file = folder.path() / "certificate.pem";
  EXPECT_EQ(std::filesystem::status(file).permissions(), std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);
  const auto made = std::filesystem::last_write_time(file);
  // Loading again must read the certificate and not make a new one; the file's time of change, the
  // same as before, shows it.
  ASSERT_TRUE(load_tls_identity(folder.path()));
  EXPECT_EQ(std::filesystem::last_write_time(file), made);

  const auto page = std::make_shared<const GuestPage>(GuestPage{"the page", "the script"});
  const uint16_t port = free_port();
  const auto server = CallServer::open("127.0.0.1", port, *identity, std::make_shared<CallRooms>(), page);
  ASSERT_TRUE(server) << server.error().full();
  // The refusal names the certificate, so the server had answered the TLS handshake.
  const auto secured = start_tls(*connect_tcp("127.0.0.1", port, 20s), "127.0.0.1", 20s);
  ASSERT_FALSE(secured);
  EXPECT_THAT(secured.error().full(), HasSubstr("self-signed"));
}

TEST(CallServer, has_places_for_all_who_come_through_one_web_server) {
  const uint16_t port = free_port();
  const auto page = std::make_shared<const GuestPage>(GuestPage{"the page", "the script"});
  // Without an identity the server speaks plain HTTP, as behind a web server that does the
  // encryption.
  const auto server = CallServer::open("127.0.0.1", port, nullptr, std::make_shared<CallRooms>(), page);
  ASSERT_TRUE(server) << server.error().full();
  std::vector<ConnectionPtr> visitors;
  std::array<uint8_t, 4096> answer;
  for (int i = 0; i < 200; ++i) {
    // Kept in the list so that the connections stay open: at the end 200 from one address are
    // there at once.
    const ConnectionPtr visitor = visitors.emplace_back(*connect_tcp("127.0.0.1", port, 20s));
    ASSERT_TRUE(visitor->write_all("GET /call/testroomAAAA HTTP/1.1\r\n\r\n", 20s));
    const auto read = visitor->read(answer, 20s);
    ASSERT_TRUE(read && read->state == ReadState::Data) << "visitor " << i;
  }
}

TEST(CallServer, answers_requests_one_after_the_other) {
  const GuestPage page{"the page", "the script"};
  CallRooms rooms(3478);
  const ListenerPtr listener = *listen_tcp("127.0.0.1", 0);
  // The client connects before accept is called; the system holds the connection until then, so
  // one thread can do both, in this order.
  const ConnectionPtr client = *connect_tcp("127.0.0.1", listener->port(), 20s), connection = *listener->accept(20s);
  // Returns after the request with "Connection: close"; otherwise the thread's join at the end of
  // the test would wait for it.
  std::jthread serving([&] { serve_call_connection(connection, rooms, page); });
  const std::string hello = R"({"type":"hello","key":"hostkeyAAAAAA"})";
  // Three requests in one piece: what was read beyond the first must be kept for the next, and
  // Content-Length alone tells where the body ends and the third begins.
  ASSERT_TRUE(client->write_all("GET /call/testroomAAAA?autojoin=1 HTTP/1.1\r\n\r\n"
                                "POST /api/v1/call/testroomAAAA/host HTTP/1.1\r\nContent-Length: " + std::to_string(hello.size()) +
                                "\r\n\r\n" + hello + "GET /elsewhere HTTP/1.1\r\nConnection: close\r\n\r\n", 20s));
  std::string heard;
  std::array<uint8_t, 4096> part;
  while (true) {
    // A read may bring a part or several answers, so everything up to the closing is gathered
    // before it is compared.
    const auto read = client->read(part, 20s);
    if (!read || read->state != ReadState::Data) break;
    heard.append(part.begin(), part.begin() + static_cast<std::ptrdiff_t>(read->size));
  }
  // The three answers in the order of their requests. The port in the middle is the one given to
  // the rooms above.
  EXPECT_THAT(heard, testing::ContainsRegex("the page.*\"stun\":3478.*404 Not Found")) << heard;
}

TEST(Stun, tells_a_browser_its_own_address) {
  const std::vector<uint8_t> request = {0, 1, 0, 0, 0x21, 0x12, 0xa4, 0x42, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
  const SocketAddress sender = resolve("192.0.2.1", 32853, {})->front();
  // Bytes 5 to 20 are those of the request, by which a browser knows its answer; the sender's
  // address follows behind them.
  const std::vector<uint8_t> answer = {1, 1, 0, 12, 0x21, 0x12, 0xa4, 0x42, 1,    2,    3,    4,    5,    6,    7,    8,
                                       9, 10, 11, 12, 0, 0x20, 0, 8, 0, 1, 0xa1, 0x47, 0xe1, 0x12, 0xa6, 0x43};
  EXPECT_EQ(answer_stun(request, sender), answer);
  // One byte short of a whole request gets no answer, and neither does a request with a changed
  // byte in the fixed part.
  EXPECT_TRUE(answer_stun(std::span(request).first(19), sender).empty());
  std::vector<uint8_t> other = request;
  other[5] = 0;
  EXPECT_TRUE(answer_stun(other, sender).empty());
}

}  // namespace
}  // namespace zuno
