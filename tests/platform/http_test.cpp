/*
 * Sends requests to a small server in the same process, which picks its answer by the path:
 * redirects, long, silent or endless bodies, or a 404. The tests check where a request ends up,
 * which addresses are refused, and how limits on size and time end a transfer. A session carries
 * the cookies and may bring a condition for stopping.
 */
#include "platform/http.h"

#include <gtest/gtest.h>

#include "support/http_server.h"

namespace zuno {
namespace {
using namespace std::chrono_literals;

std::string redirect(const std::string& to) {
  return "HTTP/1.1 302 Found\r\nSet-Cookie: token=7; Path=/\r\nLocation: " + to + "\r\nContent-Length: 4\r\n\r\nmove";
}

class Http : public testing::Test {
 protected:
  HttpServer server{[this](const std::string& head, const HttpServer::Writer& write) {
    // Takes what stands between "GET " and the next space: in "GET /round HTTP/1.1" the space is
    // at 10, so 6 characters from 4 on give "/round".
    const std::string path = head.substr(4, head.find(' ', 4) - 4);
    // The path must arrive as it was given, with its dots unresolved and only the space escaped.
    if (path == "/live/../old%20list") write(redirect("/list?token=a"));
    else if (path == "/list?token=a") write(HttpServer::page(head));
    else if (path == "/round") write(redirect("/round"));
    else if (path == "/file") write(redirect("file:///etc/passwd"));
    else if (path == "/long") write(HttpServer::page(std::string(100'000, 'x')));
    else if (path == "/silent") while (write("")) std::this_thread::sleep_for(5ms);
    else if (path == "/endless") {
      // No length is announced, so the body ends only with the connection. The loop runs until
      // write reports failure, which is how the client's leaving ends it.
      write("HTTP/1.1 200 OK\r\n\r\n");
      while (write("piece")) std::this_thread::sleep_for(1ms);
    } else write("HTTP/1.1 404 Not Found\r\nContent-Length: 4\r\n\r\ngone");
  }};
  HttpSession session;
};

TEST_F(Http, FollowsRedirectsWithCookiesAndSaysWhoAnswered) {
  const auto answer = http_get(session, server.address("/live/../old list"), {.range = "5-9"});
  ASSERT_TRUE(answer) << answer.error().full();
  EXPECT_EQ(answer->status, 200);
  EXPECT_EQ(answer->address, server.address("/list?token=a"));
  // The last page sends the request head back as its body, which shows that the cookie from the
  // redirect and the range both reached the second request.
  EXPECT_NE(answer->body.find("Cookie: token=7"), std::string::npos) << answer->body;
  EXPECT_NE(answer->body.find("Range: bytes=5-9"), std::string::npos) << answer->body;
}

TEST_F(Http, RefusesWhatIsNoWebAddress) {
  for (const char* address : {"file:///etc/passwd", "ftp://127.0.0.1/x", "", "http://"}) {
    EXPECT_EQ(http_get(session, address).error().full(), "not an http(s) address") << address;
  }
  EXPECT_EQ(http_get(session, "http://127.0.0.1:0x50/").error().full(), "bad port");
  // The target of a redirect has to pass the same check as a first address.
  EXPECT_EQ(http_get(session, server.address("/file")).error().full(), "not an http(s) address");
  EXPECT_EQ(http_get(session, server.address("/round")).error().full(), "127.0.0.1: too many redirects");
  EXPECT_EQ(http_get(session, "http://127.0.0.1:1/key").error().full(), "cannot reach 127.0.0.1");
}

TEST_F(Http, CutsWhatIsTooLong) {
  const auto answer = http_get(session, server.address("/long"), {.bytes = 1000});
  ASSERT_TRUE(answer) << answer.error().full();
  // Too long a body is cut at the limit and still counts as success.
  EXPECT_EQ(answer->body, std::string(1000, 'x'));
}

TEST_F(Http, EndsSoonWhenStoppedOrLeftWithoutAnswer) {
  const auto begun = std::chrono::steady_clock::now();
  // The silent server never sends a byte, so the condition has to be asked while waiting, not just
  // when data comes in.
  HttpSession stopping([&] { return std::chrono::steady_clock::now() - begun > 50ms; });
  EXPECT_EQ(http_get(stopping, server.address("/silent")).error().full(), "stopped");
  EXPECT_FALSE(http_get(session, server.address("/silent"), {.whole = 100ms}));
  EXPECT_FALSE(http_get(session, server.address("/silent"), {.silence = 1s}));
  // The three waits are meant to take about 50 ms, 100 ms and 1 s; the rest is room for a slow
  // machine.
  EXPECT_LT(std::chrono::steady_clock::now() - begun, 9s);
}

TEST_F(Http, StreamsUntilTheReceiverHasEnough) {
  std::string received;
  const auto answer = http_stream(session, server.address("/endless"), [&](std::string_view piece) {
    received += piece;
    // Returning false ends the transfer, which is still a success. Pieces may arrive joined, so
    // the total can go beyond 500.
    return received.size() < 500;
  });
  ASSERT_TRUE(answer) << answer.error().full();
  EXPECT_GE(received.size(), 500u);
  EXPECT_EQ(received.substr(0, 10), "piecepiece");

  received.clear();
  const auto missing = http_stream(session, server.address("/none"), [&](std::string_view piece) {
    received += piece;
    return true;
  });
  ASSERT_TRUE(missing);
  EXPECT_EQ(missing->status, 404);
  // The body of the 404, "gone", is kept from the receiver; only the status tells of it.
  EXPECT_EQ(received, "");
}

}  // namespace
}  // namespace zuno
