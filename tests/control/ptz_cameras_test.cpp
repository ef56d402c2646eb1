/*
 * Checks the way from a PTZ command to the bytes a camera receives, with local sockets in place of
 * cameras. visca_packets turns a command into packets; queue_ptz_cmd queues it for its camera and
 * returns a future that tells whether it got through, while the tests read, answer or drop what
 * arrives. Many cases are about the Stop, which has to reach a camera even where other commands
 * are left out. The last ones cover preset inputs and the values that functions take as text. The
 * links are not part of the fixture, so it closes them after each test.
 */
#include "control/ptz_cameras.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <linux/filter.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <thread>

#include "control/visca.h"
#include "model/live_key.h"
#include "platform/sockets.h"
#include "temporary_folder.h"

namespace zuno {
namespace {

using testing::ElementsAre;
using namespace std::chrono_literals;

std::string hex(std::span<const uint8_t> bytes) {
  std::string text;
  for (const uint8_t byte : bytes) text += fmt::format("{}{:02X}", text.empty() ? "" : " ", byte);
  return text;
}
std::string sent_for(uint8_t address, const PtzCmd& cmd) {
  std::string text;
  for (const ViscaPacket& packet : visca_packets(address, cmd)) text += (text.empty() ? "" : ", ") + hex(packet);
  return text;
}

// Speeds are scaled to 24 = 0x18 for pan and 20 = 0x14 for tilt: 0.5 becomes 12 = 0x0C, and 3 is
// cut to full speed. An axis that stands still has speed 01 and direction 03.
TEST(Visca, WritesEachCommandAsCamerasReadIt) {
  // Zoom has steps up to 7 beside its direction: 0.4 * 7 = 2.8 gives 3, thus 0x23. 0.05 gives the
  // slowest step, 0x20, while 0.005 counts as standing still. Address 0 is sent as 1 and 9 as 7,
  // and preset 200 is cut to 127 = 0x7F.
  const std::vector<std::tuple<int, PtzCmd, std::string>> cases{
      {1, PtzMove{0.5f, 0}, "81 01 06 01 0C 01 02 03 FF"},
      {1, PtzMove{-1, 1}, "81 01 06 01 18 14 01 01 FF"},
      {1, PtzMove{3, -0.5f}, "81 01 06 01 18 0A 02 02 FF"},
      {1, PtzZoom{0.4f}, "81 01 04 07 23 FF"},
      {1, PtzZoom{-1}, "81 01 04 07 37 FF"},
      {1, PtzZoom{0.05f}, "81 01 04 07 20 FF"},
      {1, PtzZoom{0.005f}, "81 01 04 07 00 FF"},
      {1, PtzStop{}, "81 01 06 01 01 01 03 03 FF, 81 01 04 07 00 FF"},
      {0, PtzHome{}, "81 01 06 04 FF"},
      {9, PtzRecall{200}, "87 01 04 3F 02 7F FF"},
      {2, PtzSave{7}, "82 01 04 3F 01 07 FF"},
      {1, PtzAutoFocus{}, "81 01 04 38 02 FF"},
  };
  for (const auto& [address, cmd, wanted] : cases) EXPECT_EQ(sent_for(address, cmd), wanted);
}

class PtzCameras : public testing::Test {
 protected:
  void SetUp() override { setenv("ZUNO_DATA_DIR", folder_.path().c_str(), 1); }
  void TearDown() override { close_ptz_links(); }

  // TCP keeps no borders between packets, so this collects until count bytes are there. On a
  // timeout or a closed connection it returns what it has, and the comparison then fails.
  static std::string read_bytes(Connection& connection, size_t count) {
    std::vector<uint8_t> all;
    std::array<uint8_t, 256> room;
    while (all.size() < count) {
      const auto read = connection.read(room, 10s);
      if (!read || read->state != ReadState::Data) break;
      all.insert(all.end(), room.begin(), room.begin() + read->size);
    }
    return hex(all);
  }

  App& app_ = *new App;
  TemporaryFolder folder_;
};

TEST_F(PtzCameras, ACameraThatHasStartedAnewStillGetsTheStop) {
  const auto listener = *listen_tcp("127.0.0.1", 0);
  const PtzCam camera{"a", "Stage", "127.0.0.1", listener->port(), "tcp", 1, ""};
  const auto moved = queue_ptz_cmd(camera, PtzMove{1, 0});
  auto connection = *listener->accept(10s);
  EXPECT_EQ(read_bytes(*connection, 9), "81 01 06 01 18 01 02 03 FF");
  ASSERT_TRUE(moved.get());
  connection->finish();  // the camera ends; the first write to it would seem to succeed
  connection = nullptr;
  const auto stopped = queue_ptz_cmd(camera, PtzStop{});
  // The Stop has to open a second connection. Its 15 bytes are 9 that end the turning and 6 that
  // end the zoom.
  connection = *listener->accept(10s);
  EXPECT_EQ(read_bytes(*connection, 15), "81 01 06 01 01 01 03 03 FF 81 01 04 07 00 FF");
  EXPECT_TRUE(stopped.get());
}

// What was pressed while the cable was out must not come on air when it is back, but for the Stop.
TEST_F(PtzCameras, ACameraOutOfReachIsOnlyStoppedWhenItIsBack) {
  const int door = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address{.sin_family = AF_INET, .sin_port = 0, .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
  socklen_t size = sizeof address;
  ASSERT_EQ(bind(door, reinterpret_cast<sockaddr*>(&address), size), 0);
  ASSERT_EQ(listen(door, 8), 0);
  getsockname(door, reinterpret_cast<sockaddr*>(&address), &size);
  const PtzCam camera{"c", "Stage", "127.0.0.1", ntohs(address.sin_port), "tcp", 1, ""};
  const auto moved = queue_ptz_cmd(camera, PtzMove{1, 0});
  const int link = accept(door, nullptr, nullptr);
  ASSERT_TRUE(moved.get());

  // A filter that returns 0 drops each packet. Unlike a closed socket this gives the sender no
  // sign, as with a cable pulled out. The listening socket gets it too, so no new connection can
  // be made either.
  sock_filter nothing{BPF_RET, 0, 0, 0};
  const sock_fprog cable{1, &nothing};
  for (const int end : {door, link}) setsockopt(end, SOL_SOCKET, SO_ATTACH_FILTER, &cable, sizeof cable);
  const auto recalled = queue_ptz_cmd(camera, PtzRecall{2}), stopped = queue_ptz_cmd(camera, PtzStop{});
  EXPECT_FALSE(recalled.get());
  EXPECT_FALSE(stopped.get());
  for (const int end : {door, link}) setsockopt(end, SOL_SOCKET, SO_DETACH_FILTER, &cable, sizeof cable);

  // Nothing is queued after the filter is gone: the Stop that failed has to come by itself on a
  // new connection, and the recall must not come with it.
  const int next = accept(door, nullptr, nullptr);
  std::array<uint8_t, 64> room;
  ASSERT_EQ(recv(next, room.data(), 15, MSG_WAITALL), 15);
  EXPECT_EQ(hex(std::span(room).first(15)), "81 01 06 01 01 01 03 03 FF 81 01 04 07 00 FF");
  EXPECT_EQ(recv(link, room.data(), room.size(), MSG_DONTWAIT), 9) << "only the move from before";
  for (const int end : {door, link, next}) close(end);
}

TEST_F(PtzCameras, AStopThatGetsLostComesAgain) {
  for (const char* protocol : {"udp", "sony"}) {
    const auto socket = *bind_udp("127.0.0.1", 0);
    const PtzCam camera{std::string("l") + protocol, "Stage", "127.0.0.1", socket->local().port(), protocol, 1, ""};
    std::array<uint8_t, 64> room;
    const auto take = [&](bool answers) {
      const auto datagram = *socket->receive(room, 10s);
      if (!datagram) return std::string();
      const uint8_t taken[]{0x90, 0x41, 0xFF};
      if (answers) (void)socket->send_to(taken, datagram->sender);
      return hex(std::span(room).first(datagram->size));
    };
    queue_ptz_cmd(camera, PtzMove{1, 0});
    take(true);
    const auto stopped = queue_ptz_cmd(camera, PtzStop{});
    // A stop is two packets. The first, for the turning, gets no answer, as if it were lost; the
    // second, for the zoom, gets one. That answer must not count for both, so the turning has to
    // be stopped again.
    for (int i = 0; i < 2; ++i) take(i == 1);  // the camera goes on turning, and only its zoom stops
    // "sony" puts a head of 8 bytes before the same command, so only the end is compared.
    EXPECT_THAT(take(true), testing::EndsWith("81 01 06 01 01 01 03 03 FF")) << protocol;
    take(true);
    EXPECT_TRUE(stopped.get()) << protocol;
  }
}

TEST_F(PtzCameras, ACameraThatCountsDifferentlyIsMadeToCountAnew) {
  const auto socket = *bind_udp("127.0.0.1", 0);
  const PtzCam camera{"b", "Stage", "127.0.0.1", socket->local().port(), "sony", 1, ""};
  const auto sent = queue_ptz_cmd(camera, PtzMove{});  // it ends a movement
  std::array<uint8_t, 64> room;
  std::vector<std::string> received;
  for (int i = 0; i < 3; ++i) {
    const auto datagram = *socket->receive(room, 10s);
    ASSERT_TRUE(datagram);
    received.push_back(hex(std::span(room).first(datagram->size)));
    // The refusal carries number 1, that of the command it answers. The link then sends a packet
    // that sets the count back and repeats the command under number 1.
    const uint8_t refusal[]{0x02, 0x01, 0x00, 0x02, 0x00, 0x00, 0x00, 0x01, 0x0F, 0x01};
    if (i == 0) {
      std::this_thread::sleep_for(250ms);  // a busy camera, or a wireless way
      ASSERT_TRUE(socket->send_to(refusal, datagram->sender));
    }
  }
  // It counts as sent although neither the reset nor the repeated command is answered here.
  EXPECT_TRUE(sent.get());
  EXPECT_THAT(received, ElementsAre("01 00 00 09 00 00 00 01 81 01 06 01 01 01 03 03 FF", "02 00 00 01 00 00 00 01 01",
                                    "01 00 00 09 00 00 00 01 81 01 06 01 01 01 03 03 FF"));
}

TEST_F(PtzCameras, AStopLeavesOutTheMovesThatWait) {
  const auto socket = *bind_udp("127.0.0.1", 0);
  const PtzCam camera{"s", "Stage", "127.0.0.1", socket->local().port(), "sony", 1, ""};
  std::array<uint8_t, 64> room;
  queue_ptz_cmd(camera, PtzMove{});
  const auto first = *socket->receive(room, 10s);
  ASSERT_TRUE(first);
  // The first command has no answer yet, so the zoom and the Stop wait behind it.
  queue_ptz_cmd(camera, PtzZoom{1});
  const auto stopped = queue_ptz_cmd(camera, PtzStop{});
  const uint8_t taken[]{0x01, 0x11, 0x00, 0x03, 0x00, 0x00, 0x00, 0x01, 0x90, 0x41, 0xFF};
  ASSERT_TRUE(socket->send_to(taken, first->sender));
  const auto second = *socket->receive(room, 10s);
  ASSERT_TRUE(second);
  // Number 2 follows directly on 1, so the waiting zoom was dropped and not sent ahead of the
  // Stop.
  EXPECT_EQ(hex(std::span(room).first(second->size)), "01 00 00 09 00 00 00 02 81 01 06 01 01 01 03 03 FF");
  ASSERT_TRUE(socket->send_to(taken, first->sender));
  EXPECT_TRUE(stopped.get());
}

TEST_F(PtzCameras, StandStillWhenWhoeverMovesThemIsGone) {
  const auto socket = *bind_udp("127.0.0.1", 0);
  const PtzCam camera{"h", "Stage", "127.0.0.1", socket->local().port(), "udp", 1, ""};
  std::array<uint8_t, 64> room;
  const auto receives = [&] {
    std::string all;
    while (!all.ends_with("07 00 FF;")) {  // the end of a stop
      const auto datagram = *socket->receive(room, 10s);
      if (!datagram) break;
      all += hex(std::span(room).first(datagram->size)) + ";";
    }
    return all;
  };
  const std::string stop = "81 01 06 01 01 01 03 03 FF;81 01 04 07 00 FF;";
  const std::string turns = "81 01 06 01 18 01 02 03 FF;";
  ShowFile show;
  show.ptz = {camera};
  PtzCam moved_away = camera;
  // The id stays the same and only the address changes, so the stop has to go to the old address,
  // where the camera still turns.
  moved_away.port = 9;
  ShowFile other_show;
  other_show.ptz = {moved_away};
  const std::vector<std::pair<const char*, std::function<void()>>> ends{
      {"its page is gone", [] { stop_cameras("main"); }},
      {"another show is open", [&] { stop_cameras_not_in(other_show); }},
      {"the list is stored", [] { close_ptz_links(); }},
      {"the program ends", [] { stop_cameras(); }},
      {"the address is another one", [&] { queue_ptz_cmd(moved_away, PtzMove{}).wait(); }},
  };
  for (const auto& [what, end] : ends) {
    // The wait is needed: a move that is still queued when the stop comes would be left out, and
    // nothing would be seen turning.
    queue_ptz_cmd(camera, PtzMove{1, 0}, "main").wait();
    stop_cameras("phone");
    stop_cameras_not_in(show);
    end();
    EXPECT_EQ(receives(), turns + stop) << what;
    // Nobody answers on this socket, so a stop may be sent again; what is left is read off before
    // the next case.
    while (*socket->receive(room, 50ms)) {}
  }
  // What stands still is told nothing.
  queue_ptz_cmd(camera, PtzMove{1, 0}, "main").wait();
  // A move with both speeds 0 ends the turning, so no stop is due. It does not end a zoom, as the
  // next pair shows.
  queue_ptz_cmd(camera, PtzMove{}, "main").wait();
  EXPECT_TRUE(stop_cameras().empty());
  queue_ptz_cmd(camera, PtzZoom{1}, "main").wait();
  queue_ptz_cmd(camera, PtzMove{}, "main").wait();
  EXPECT_EQ(stop_cameras().size(), 1u) << "it still zooms";
}

TEST_F(PtzCameras, APresetInputStandsBehindItsCameraAndFollowsItsName) {
  const auto socket = *bind_udp("127.0.0.1", 0);
  auto input = std::make_shared<Cue>();
  input->id = *new_uuid();
  input->kind = SourceKind::Stream;
  input->iso = true;
  input->triggers = {{"pvw", "ptzrecall", "Stage", "1", 0}, {"in", "Cut", "", "", 0}};
  auto other = std::make_shared<Cue>();
  other->id = *new_uuid();
  app_.shared->show.lock()->cues = {input, other};
  PtzCam camera{"d", "Stage", "127.0.0.1", socket->local().port(), "udp", 1, "nothing"};
  // A camera whose address is blank is not kept.
  set_ptz_cameras(app_, {camera, {"e", "No address", " ", 0, "", 1, ""}});
  EXPECT_EQ(app_.shared->show.lock()->ptz.size(), 1u);

  std::array<uint8_t, 64> room;
  // The camera names "nothing" as its input, which is no cue of the show, so this has to fail
  // before the preset is stored.
  EXPECT_FALSE(add_ptz_preset_input(app_, "stage", 3));
  EXPECT_FALSE(*socket->receive(room, 50ms)) << "without an input nothing is stored in the camera";

  camera.input = input->id.text();
  set_ptz_cameras(app_, {camera});
  EXPECT_EQ(*add_ptz_preset_input(app_, "stage", 3), "Stage · Preset 3");
  EXPECT_EQ(hex(std::span(room).first((*socket->receive(room, 10s))->size)), "81 01 04 3F 01 03 FF");
  EXPECT_EQ(*add_ptz_preset_input(app_, "", 4), "Stage · Preset 4");
  camera.name = "Balcony";
  set_ptz_cameras(app_, {camera});

  // The order is now the camera's input, preset 3, preset 4, other: a new preset goes behind those
  // made before it.
  const auto cues = app_.shared->cues();
  ASSERT_EQ(cues.size(), 4u);
  EXPECT_EQ(cues[3]->id, other->id);
  // The copied recall of preset 1 gives way to the input's own, the other trigger stays, and the
  // camera's new name is taken over.
  const std::vector<Trigger> wanted{{"in", "Cut", "", "", 0}, {"pvw", "PTZRecall", "Balcony", "4", 0}};
  EXPECT_EQ(cues[2]->triggers, wanted);
  EXPECT_FALSE(cues[2]->iso);
  EXPECT_EQ(live_key(*cues[2]), live_key(*input)) << "the camera's port can be opened only once";
}

TEST_F(PtzCameras, FunctionsReadTheirValueAsPeopleTypeIt) {
  const auto socket = *bind_udp("127.0.0.1", 0);
  app_.shared->show.lock()->ptz = {{"f", "Stage", "127.0.0.1", socket->local().port(), "udp", 1, ""}};
  add_ptz_functions(app_);
  // Spaces, a plus sign and leading zeros are accepted in a preset number. A speed of 2 is cut to
  // full, 0x18; -0.3 is sent as 0x0C, the same as 0.5; and 0.25 * 7 = 1.75 gives zoom step 2.
  const std::vector<std::tuple<std::string, std::string, std::string>> cases{
      {"PTZRecall", " +7 ", "81 01 04 3F 02 07 FF"},   {"PTZPreset", "007", "81 01 04 3F 02 07 FF"},
      {"PTZMoveLeft", "2", "81 01 06 01 18 01 01 03 FF"}, {"PTZMoveLeft", "-0.3", "81 01 06 01 0C 01 01 03 FF"},
      {"PTZZoomOut", "0.25", "81 01 04 07 32 FF"},
  };
  std::array<uint8_t, 64> room;
  for (const auto& [name, value, wanted] : cases) {
    ASSERT_TRUE(app_.functions.run(name, "", value)) << name;
    EXPECT_EQ(hex(std::span(room).first((*socket->receive(room, 10s))->size)), wanted) << name << value;
  }
  // Here 300 is refused, whereas visca_packets cuts a number that is too high, such as 200, down
  // to 127.
  for (const char* value : {"7.0", "-1", "300", ""}) {
    EXPECT_EQ(app_.functions.run("PTZRecall", "", value).error().text, "Value must be a preset number");
  }
  EXPECT_EQ(app_.functions.run("PTZHome", "Roof", "").error().text, "PTZ camera not found: Roof");
}

}  // namespace
}  // namespace zuno
