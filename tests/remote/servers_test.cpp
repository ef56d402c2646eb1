#include "remote/remote_servers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "remote/line_reader.h"

namespace zuno {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using namespace std::chrono_literals;

TEST(RemoteServers, TakeFunctionsInPiecesAndNeverFromAWebPage) {
  App app;
  std::vector<std::string> called;
  app.functions.add("PreviewInput", [&](const FunctionCall& call) -> Result<> {
    called.push_back(call.input);
    return {};
  });
  const ListenerPtr listener = *listen_tcp("127.0.0.1", 0);
  const auto connect = [&] {
    const ConnectionPtr client = *connect_tcp("127.0.0.1", listener->port(), 20s);
    return std::pair(client, *listener->accept(20s));
  };
  const auto serve = [&](const ConnectionPtr& server) { serve_tcp_api_connection(app, server, [] { return true; }); };
  {
    const auto [client, server] = connect();
    std::jthread serving([&] { serve(server); });
    ASSERT_TRUE(client->write_all("FUNCTION Previ", 20s));
    std::this_thread::sleep_for(300ms);  // a bad line; the server looks for news meanwhile
    ASSERT_TRUE(client->write_all("ewInput Input=2\r\nQUIT\r\n", 20s));
    std::string line;
    EXPECT_EQ(LineReader(client).next(line, 20s), LineReader::State::Line);
    EXPECT_EQ(line, "FUNCTION OK PreviewInput\r\n");
  }
  EXPECT_THAT(std::exchange(called, {}), ElementsAre("2"));
  const auto [client, server] = connect();
  ASSERT_TRUE(client->write_all("POST / HTTP/1.1\r\n\r\nFUNCTION PreviewInput Input=3\r\nQUIT\r\n", 20s));
  serve(server);
  EXPECT_THAT(called, IsEmpty());
}

TEST(RemoteServers, APasswordThatCannotBeReadLetsNobodyIn) {
  App app;
  EXPECT_EQ(check_remote_password(app, {}), PasswordAnswer::NotNeeded);
  app.shared->settings.lock()->remote.password = "dpapi:00";
  for (const auto& given : {std::optional<std::string_view>(), std::optional<std::string_view>("")}) {
    EXPECT_EQ(check_remote_password(app, given), PasswordAnswer::Wrong);
  }
}

}  // namespace
}  // namespace zuno
