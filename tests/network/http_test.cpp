/*
 * Runs the HTTP reader and the WebSocket over real connections on the local machine, with the test
 * playing the browser. It writes raw bytes at the client end and looks at what the server end
 * makes of them.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "network/http_request.h"
#include "network/websocket.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

struct Ends {
  ConnectionPtr client, server;
};
Ends connect() {
  // Port 0 lets the system pick a free one, so test runs do not collide. The client can connect
  // before accept is called because the system completes the connection in the listener's queue;
  // one thread is enough.
  const ListenerPtr listener = *listen_tcp("127.0.0.1", 0);
  const ConnectionPtr client = *connect_tcp("127.0.0.1", listener->port(), 20s);
  return {client, *listener->accept(20s)};
}

TEST(HttpReader, reads_requests_in_a_row_and_no_long_ones) {
  const auto [client, server] = connect();
  HttpReader reader(server);
  const RequestLimits limits{.time = 20s, .body = 5};
  // The requests go out in one write, so the reader has to keep what lies behind "hello" for the
  // next call. The third announces 6 bytes where the limit is 5 and is refused.
  ASSERT_TRUE(client->write_all("POST /a%20b?x=1 HTTP/1.1\r\nContent-Length: 5\r\nX-Name:  some thing \r\n\r\nhelloGET / HTTP/1.1\r\n\r\n"
                                "POST / HTTP/1.1\r\nContent-Length: 6\r\n\r\nlonger", 20s));
  const auto first = reader.next(limits);
  ASSERT_TRUE(first && first->whole);
  EXPECT_EQ(first->method + " " + first->path + " " + first->query + " " + first->body, "POST /a%20b x=1 hello");
  EXPECT_EQ(first->header("x-name"), "some thing");
  EXPECT_EQ(reader.next(limits)->method, "GET");
  EXPECT_FALSE(reader.next(limits));
}

// What a browser sends: masked, in one frame or several.
std::string masked(uint8_t first, std::string_view payload) {
  // The length has to fit into seven bits beside the mask flag, and 126 and 127 announce a longer
  // form, so a payload may have at most 125 bytes. The mask is 1, 2, 3, 4, repeated.
  std::string frame{static_cast<char>(first), static_cast<char>(0x80 | payload.size()), 1, 2, 3, 4};
  for (size_t i = 0; i < payload.size(); ++i) frame += static_cast<char>(payload[i] ^ (i % 4 + 1));
  return frame;
}

TEST(WebSocket, exchanges_messages) {
  EXPECT_EQ(websocket_accept_value(" dGhlIHNhbXBsZSBub25jZQ== "), "s3pPLMBiTxaQ9kYGzzhZRbK+xOo=");
  // Up to 125 the length fits into the second byte; 126 needs two bytes more, and 65,536 no longer
  // fits into those and needs eight.
  for (const auto& [length, head] : {std::pair(125, 2), {126, 4}, {65'536, 10}}) {
    EXPECT_EQ(websocket_frame(2, std::vector<uint8_t>(static_cast<size_t>(length))).size(), static_cast<size_t>(length + head));
  }
  const auto [client, server] = connect();
  ASSERT_FALSE(WebSocket::accept(server, HttpRequest{}));
  const auto socket = WebSocket::accept(server, {.headers = {{"upgrade", "websocket"}, {"sec-websocket-key", "a"}}});
  ASSERT_TRUE(socket);
  // 0x01 opens a text that goes on, 0x89 is a ping between its parts, 0x80 ends the text and 0x82
  // is a complete binary message. The ping must neither split the text nor show up as a message.
  ASSERT_TRUE(client->write_all(masked(0x01, "two ") + masked(0x89, "ping") + masked(0x80, "parts") + masked(0x82, "bytes"), 20s));
  const auto text = (*socket)->receive(20s), bytes = (*socket)->receive(20s);
  ASSERT_TRUE(text && *text && bytes && *bytes);
  EXPECT_TRUE((*text)->is_text);
  EXPECT_EQ((*text)->bytes, "two parts");
  EXPECT_FALSE((*bytes)->is_text);
  EXPECT_EQ((*bytes)->bytes, "bytes");
  // Running out of time is no failure: the outer result holds, and the message inside it is
  // missing. After the unmasked frame the outer result itself fails.
  EXPECT_FALSE(*(*socket)->receive(1ms));
  ASSERT_TRUE(client->write_all("\x81\x01x", 20s));  // no browser sends that
  EXPECT_FALSE((*socket)->receive(20s));
}

}  // namespace
}  // namespace zuno
