/*
 * Runs the servers for remote control against real sockets on the loopback address or against a
 * Caller, a connection that plays back a fixed text and keeps the answer. Tests register their own
 * functions in an App, and these note that they were called, so both the answer and the effect can
 * be checked. Settings, show and password are put into the same App before a server reads them.
 * Long time limits only bound a failure; a test goes on as soon as the expected thing happens.
 */
#include "remote/remote_servers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <future>
#include <set>
#include <thread>

#include "network/accept_clients.h"
#include "network/line_reader.h"
#include "platform/picture_files.h"
#include "platform/secrets.h"
#include "remote/osc.h"
#include "state/ask_console.h"
#include "temporary_folder.h"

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
    // The thread is joined at the end of the block, so called is read only after the server has
    // finished. The QUIT is what lets it finish.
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
  // A page can make a browser send such a request to any port, with functions in its body. The
  // first line must therefore end the connection before the later ones are carried out.
  ASSERT_TRUE(client->write_all("POST / HTTP/1.1\r\n\r\nFUNCTION PreviewInput Input=3\r\nQUIT\r\n", 20s));
  serve(server);
  EXPECT_THAT(called, IsEmpty());
}

// A camera that is off answers after seconds, a drive that has gone away never.
TEST(RemoteServers, AFunctionThatWaitsHoldsUpTheNextForAMomentOnly) {
  auto& app = *new App;  // functions may outlast this test
  // Static like the other things the functions touch, because a call that is still running may
  // outlive the local variables of the test.
  static std::atomic<bool> cut = false;
  std::promise<void> camera;
  // A shared future is held by value, so several calls can wait for the same camera, and all of
  // them go on with the one set_value below.
  app.functions.add("PTZPreset", [answer = camera.get_future().share()](const FunctionCall&) -> Result<> {
    answer.wait();
    return {};
  });
  app.functions.add("Cut", [](const FunctionCall&) -> Result<> {
    cut = true;
    return {};
  });
  static Guarded<std::set<std::string>> faders;
  static std::atomic<bool> back = false;
  app.functions.add("SetFader", [](const FunctionCall& call) -> Result<> {
    static std::atomic<bool> missed = false;
    // The exchange lets exactly one call with a zero fail, even if two arrive together. As the
    // test sends the zero once, back can only become true if the server tries again by itself.
    if (call.value == "0" && !missed.exchange(true)) return fail(console_is_silent());
    if (call.value == "0") back = true;
    faders.lock()->insert(call.input);
    return {};
  });

  const UdpSocketPtr tablet = *bind_udp("127.0.0.1", 0);
  // Port 0 lets the system choose a free one. The socket is closed at the end of this line, so
  // that the server can bind the same port.
  const uint16_t port = (*bind_udp("127.0.0.1", 0))->local().port();
  app.shared->settings.lock()->remote.enabled = true;
  app.shared->settings.lock()->remote.osc_port = port;
  std::jthread osc([&] { run_osc_server(app); });
  // Datagrams sent before the server listens are lost, so all four are repeated for up to 100 *
  // 100 ms. The loop ends once Cut and both faders got through, although PTZPreset is still
  // waiting.
  for (int i = 0; i < 100 && !(cut && faders.lock()->size() == 2); ++i) {  // the port may not be open yet
    for (const auto& [address, arg] : {std::pair<const char*, OscArg>("/zuno/PTZPreset", int64_t{1}),
                                       {"/zuno/input/tablet/SetFader", 255.0},
                                       {"/zuno/input/program/SetFader", int64_t{255}},
                                       {"/zuno/Cut", int64_t{1}}}) {
      EXPECT_TRUE(tablet->send_to(encode_osc_message(address, arg), resolve("127.0.0.1", port, {})->front()));
    }
    std::this_thread::sleep_for(100ms);
  }
  EXPECT_TRUE(cut);
  // The input "tablet" arrives as the address of its sender, while "program" is passed on
  // unchanged.
  EXPECT_THAT(faders.copy(), ElementsAre("osc:127.0.0.1", "program")) << "the T-bar has to know the tablet's again";
  // The last position outlasts a busy console.
  EXPECT_TRUE(tablet->send_to(encode_osc_message("/zuno/input/tablet/SetFader", 0.0), resolve("127.0.0.1", port, {})->front()));
  for (int i = 0; i < 1000 && !back; ++i) std::this_thread::sleep_for(10ms);
  EXPECT_TRUE(back);

  const ListenerPtr listener = *listen_tcp("127.0.0.1", 0);
  const ConnectionPtr client = *connect_tcp("127.0.0.1", listener->port(), 20s);
  // The connection is accepted on this thread, while the capture is made, and only then does the
  // new thread start with it.
  std::jthread api([&, server = *listener->accept(20s)] { serve_tcp_api_connection(app, server, [] { return true; }); });
  ASSERT_TRUE(client->write_all("FUNCTION PTZPreset\r\nFUNCTION Cut\r\nQUIT\r\n", 20s));
  LineReader answers(client);
  std::string line;
  // Cut was asked for second and answers first, since the camera is released only after this line
  // has come. Answers follow the order in which functions finish, so each one names its function.
  answers.next(line, 10s);
  EXPECT_EQ(line, "FUNCTION OK Cut\r\n");
  camera.set_value();
  answers.next(line, 20s);
  EXPECT_EQ(line, "FUNCTION OK PTZPreset\r\n");
  // Lets the OSC server return; without it the join in the destructor of osc would wait for ever.
  app.exiting = true;
}

// Somebody who says one thing and leaves.
class Caller : public Connection {
 public:
  Caller(std::string text, const char* address) : text_(std::move(text)), address_(resolve(address, 1, {})->front()) {}
  std::string heard;

  // Gives out as much of the text as fits and keeps the rest for the next call. Once all is read,
  // the connection counts as ended, so a server never waits here.
  Result<ReadOutcome> read(std::span<uint8_t> room, std::chrono::milliseconds) override {
    const size_t size = std::min(text_.size(), room.size());
    std::copy_n(text_.begin(), size, room.begin());
    text_.erase(0, size);
    return size ? ReadOutcome{ReadState::Data, size} : ReadOutcome{ReadState::Ended};
  }
  Result<> write_all(std::span<const uint8_t> bytes, std::chrono::milliseconds) override {
    heard.append(bytes.begin(), bytes.end());
    return {};
  }
  void stop() override {}
  void finish() override {}
  void limit_unsent(size_t) override {}
  SocketAddress peer() const override { return address_; }
  // A caller whose own address is this one counts as the same computer; the tests below use that.
  SocketAddress local() const override { return resolve("192.0.2.200", 8088, {})->front(); }

 private:
  std::string text_;
  const SocketAddress address_;
};

TEST(RemoteServers, RunFunctionsForThoseWhoMeanItOnly) {
  App app;
  int called = 0;
  app.functions.add("Cut", [&](const FunctionCall&) -> Result<> {
    ++called;
    return {};
  });
  struct Case {
    const char *method, *header, *from, *status;
    bool runs;
  };
  // A request from this computer, by loopback or by its own address, runs only if its Host names
  // this computer. From another device a different name will do. OPTIONS and HEAD are answered
  // without calling the function.
  for (const Case& each : {Case{"POST", "Host: localhost:8088", "127.0.0.1", "200", true},
                           {"OPTIONS", "Host: localhost:8088", "127.0.0.1", "204", false},
                           {"HEAD", "Host: localhost:8088", "127.0.0.1", "200", false},
                           // The server of a table has led its reader here.
                           {"GET", "User-Agent: Mozilla/5.0 (compatible; Zuno)", "127.0.0.1", "403", false},
                           // A page has its own name led to this computer.
                           {"GET", "Host: page.example:8088", "127.0.0.1", "403", false},
                           {"GET", "Host: page.example:8088", "192.0.2.200", "403", false},
                           {"GET", "Host: studio.example:8088", "192.0.2.1", "200", true}}) {
    const auto caller = std::make_shared<Caller>(
        std::string(each.method) + " /api/?Function=Cut HTTP/1.1\r\n" + each.header + "\r\n\r\n", each.from);
    serve_http_connection(app, caller);
    // The status follows the nine characters of "HTTP/1.1 ".
    EXPECT_EQ(caller->heard.substr(9, 3), each.status) << each.method << " " << each.header;
    // The exchange also sets the count back for the next case. A function that runs must run
    // exactly once.
    EXPECT_EQ(std::exchange(called, 0), int{each.runs}) << each.method << " " << each.header;
  }
}

TEST(RemoteServers, APhoneGetsItsAnswerWhenADriveHasGoneAway) {
  const TemporaryFolder folder;
  const std::string photo = folder / "photo.png";
  // Two by two pixels of four bytes each make the 16.
  ASSERT_TRUE(write_png(photo, {std::vector<uint8_t>(16), 2, 2}));
  App app;
  const Uuid id = *new_uuid();
  app.shared->show.lock()->cues.push_back(std::make_shared<const Cue>(Cue{.id = id, .source = photo}));
  const auto status = [&] {
    const auto phone = std::make_shared<Caller>("GET /thumb?id=" + id.text() + " HTTP/1.1\r\n\r\n", "192.0.2.1");
    serve_http_connection(app, phone);
    return phone->heard.substr(9, 3);
  };
  for (int i = 0; i < 100 && status() != "200"; ++i) std::this_thread::sleep_for(100ms);  // on a busy machine not at once
  EXPECT_EQ(status(), "200");
  std::filesystem::remove(photo);
  // The pipe takes the path of the picture, so the cue stays the same. Nobody ever writes to it,
  // and an answer can come only if the request doesn't wait for the file to open.
  ASSERT_EQ(mkfifo(photo.c_str(), 0600), 0);  // whoever opens it waits for ever
  EXPECT_EQ(status(), "404");
}

TEST(RemoteServers, APasswordKeepsOutWhoeverHasNone) {
  App app;
  EXPECT_EQ(check_remote_password(app, {}), PasswordAnswer::NotNeeded);
  app.shared->settings.lock()->remote.password = "dpapi:00";  // one that can't be read counts, too
  // No password at all and an empty one are different inputs, and both must be refused as soon as
  // something is set.
  for (const auto& given : {std::optional<std::string_view>(), std::optional<std::string_view>("")}) {
    EXPECT_EQ(check_remote_password(app, given), PasswordAnswer::Wrong);
  }
  for (const auto& [address, answer] : {std::pair("192.0.2.1", "ERROR Zuno: a password is set"),
                                        {"192.0.2.200", "VERSION OK"}}) {  // this computer's own
    // The same command from two addresses: the other device is told about the password, while this
    // computer's own address gets its answer without one.
    const auto caller = std::make_shared<Caller>("VERSION\r\n", address);
    serve_tcp_api_connection(app, caller, [] { return true; });
    EXPECT_TRUE(caller->heard.starts_with(answer)) << caller->heard;
  }
}

TEST(RemoteServers, TheWholePasswordOpensAndNothingElse) {
  const TemporaryFolder config;
  // Has to come before seal_secret, so that the key is made in the temporary folder and not among
  // the user's own settings.
  setenv("XDG_CONFIG_HOME", config.path().c_str(), 1);  // where the key of all secrets lies
  App app;
  app.shared->settings.lock()->remote.password = seal_secret("sésame");
  // Each is close to the right one: empty, a beginning of it, another case, one letter more, or
  // the whole twice. A comparison that stops at the shorter length would let some of them pass.
  for (const char* given : {"", "s", "sésam", "sésamE", "sésames", "sésamesésame"}) {
    EXPECT_EQ(check_remote_password(app, given), PasswordAnswer::Wrong) << given;
  }
  EXPECT_EQ(check_remote_password(app, "sésame"), PasswordAnswer::Right);
  // The folder is deleted at the end of the test, so later tests must not look for a key there.
  unsetenv("XDG_CONFIG_HOME");
}

// Four connections of one phone that never leaves, then one of another.
TEST(RemoteServers, OneDeviceLeavesPlacesToOthers) {
  // Hands out a new caller at once, without waiting: the first four from one address, the fifth
  // from another.
  struct Door : TcpListener {
    int come = 0;
    Result<ConnectionPtr> accept(std::chrono::milliseconds) override {
      return std::make_shared<Caller>("", ++come < 5 ? "192.0.2.1" : "192.0.2.2");
    }
    void stop() override {}
    uint16_t port() const override { return 0; }
  };
  const auto door = std::make_shared<Door>();
  // Shared with the function that serves, which may still be running on another thread when this
  // one goes on.
  const auto served = std::make_shared<std::promise<void>>();
  std::promise<void> end;
  // Connections of the first phone wait until end is destroyed with the test. That makes the
  // future ready even though no value was ever set, and wait doesn't throw.
  const auto serve = [served, ended = end.get_future().share()](const ConnectionPtr& caller) {
    caller->peer().host() == "192.0.2.2" ? served->set_value() : ended.wait();
  };
  // Accepting stops after the fifth caller. With four places the first phone alone could fill them
  // all, and the promise would then never be fulfilled.
  accept_clients(door, "test", [&] { return door->come < 5; }, serve, 4);
  EXPECT_EQ(served->get_future().wait_for(20s), std::future_status::ready);
}

}  // namespace
}  // namespace zuno
