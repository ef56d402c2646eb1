/*
 * Checks how HID panels are recognised, read and written, with a FakeDevice in place of the
 * hardware: reports put into hands are what Panel reads, and what it writes comes out of eyes.
 * read() runs until the device fails, and its end lets write() return as well. show() hands over
 * the wanted faces, and the thread in write() sends only what differs from the faces written
 * before.
 */
#include "control/panel.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "base/channel.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::IsEmpty;
using Report = std::vector<uint8_t>;

// The usage page and length are there for X-keys, which are not recognised with page 0x01 or with
// reports of 15 bytes. Decks are found without them.
PanelModel model(uint16_t vendor, uint16_t product) {
  return find_panel_model({.vendor = vendor, .product = product, .usage_page = 0x0C, .input_length = 33}).value();
}

// A report with these bytes set, the others 0.
Report report(size_t length, std::map<size_t, uint8_t> bytes) {
  Report all(length);
  for (const auto& [at, value] : bytes) all[at] = value;
  return all;
}

// What the tests do in place of a device's hands and eyes.
struct FakeDevice : HidConnection {
  Result<Report> read() override {
    auto next = hands.receiver.receive();
    if (!next) return fail("gone");
    return std::move(*next);
  }
  Result<> write(std::span<const uint8_t> report) override {
    if (refuses.exchange(false)) return fail("busy");
    eyes.sender.send(Report(report.begin(), report.end()));
    return {};
  }
  Result<> set_feature(std::span<const uint8_t>) override { return {}; }

  Channel<Report> hands = make_channel<Report>(), eyes = make_channel<Report>();
  std::atomic<bool> refuses = false;
};

TEST(Panels, AreKnownByTheirNumbers) {
  const auto name = [](HidDevice device) {
    const auto found = find_panel_model(device);
    return found ? found->name : "";
  };
  EXPECT_EQ(name({.vendor = 0x0FD9, .product = 0x00A5}), "Stream Deck MK.2");
  EXPECT_EQ(name({.vendor = 0x0FD9, .product = 0x0061}), "");
  EXPECT_EQ(name({.vendor = 0x05F3, .product = 0x0405, .usage_page = 0x0C, .input_length = 16}), "X-keys (PID 0405)");
  EXPECT_EQ(name({.vendor = 0x05F3, .product = 0x0405, .usage_page = 0x0C, .input_length = 15}), "");
  EXPECT_EQ(name({.vendor = 0x05F3, .product = 0x0405, .usage_page = 0x01, .input_length = 33}), "");
}

struct Press {
  std::string_view what;
  uint16_t vendor, product;
  std::vector<Report> reports;
  std::vector<std::string> keys;
};

TEST(Panels, AKeyIsPressedWhenItGoesDown) {
  constexpr uint16_t deck = 0x0FD9, x_keys = 0x05F3;
  // Deck keys begin at byte 4, one byte each, so byte 11 is sd:8. The first model begins at byte 1
  // with its rows of five reversed, so byte 5 is sd:1 and byte 10 is sd:6. X-keys begin at byte 3
  // with one bit per key: a 5 has bits 0 and 2 set, thus xk:1 and xk:3, and 0x80 in byte 6 is key
  // 3 * 8 + 8 = 32.
  const Press cases[] = {
      {"held, then a second one, both released", deck, 0x0080,
       {report(512, {{0, 1}, {4, 1}}), report(512, {{0, 1}, {4, 1}, {5, 1}}), report(512, {{0, 1}})}, {"sd:1", "sd:2"}},
      {"the first model tells its rows from right to left", deck, 0x0060,
       {report(17, {{0, 1}, {5, 1}}), report(17, {{0, 1}, {1, 1}}), report(17, {{0, 1}, {10, 1}})}, {"sd:1", "sd:5", "sd:6"}},
      {"reports of unknown kind, and too short ones", deck, 0x0080, {report(512, {{0, 2}, {4, 1}}), {1}, {}, {1, 0, 15, 0}}, {}},
      {"a dial or the strip is no key", deck, 0x0084,
       {report(14, {{0, 1}, {1, 3}, {4, 1}, {5, 1}}), report(14, {{0, 1}, {1, 2}, {4, 1}}), report(14, {{0, 1}, {11, 1}})}, {"sd:8"}},
      {"two keys of one column", x_keys, 0x0400, {report(33, {{3, 5}})}, {"xk:1", "xk:3"}},
      {"behind four bytes of keys lies a clock", x_keys, 0x0405, {report(33, {{6, 0x80}, {7, 0xff}})}, {"xk:32"}},
      {"behind three lies a joystick", x_keys, 1399, {report(33, {{5, 1}, {6, 1}})}, {"xk:17"}},
      {"others have up to eighty keys", x_keys, 0x0400, {report(33, {{12, 0x80}, {13, 1}})}, {"xk:80"}},
      {"about something else than keys", x_keys, 0x0405, {report(33, {{2, 4}, {3, 1}}), report(3, {})}, {}},
  };
  for (const Press& each : cases) {
    auto device = std::make_shared<FakeDevice>();
    for (const Report& sent : each.reports) device->hands.sender.send(sent);
    // This must come before read(), which runs on the test's own thread and returns only when the
    // device fails.
    device->hands.sender.close();
    std::vector<std::string> keys;
    Panel({}, model(each.vendor, each.product), device).read([&](const std::string& key) { keys.push_back(key); });
    EXPECT_EQ(keys, each.keys) << each.what;
  }
}

TEST(Panels, OnlyWhatChangesIsWritten) {
  const auto light = [](uint8_t key, uint8_t lit) { return report(36, {{1, 0xB5}, {2, key}, {3, lit}}); };
  const DeckKeyFace lit{"", {200, 30, 30}}, dark;
  auto device = std::make_shared<FakeDevice>();
  Panel panel({}, model(0x05F3, 0x0405), device);
  // Both calls block, so each has its own thread. They use locals by reference and must be joined;
  // an ASSERT that left the test early would destroy joinable threads, which ends the whole
  // program.
  std::thread writer([&] { panel.write(); }), reader([&] { panel.read([](const std::string&) {}); });
  const auto written = [&] { return device->eyes.receiver.receive_for(10s).item.value_or(Report()); };

  panel.show({{1, lit}, {5, dark}});
  EXPECT_EQ(written(), light(0, 1));
  EXPECT_EQ(written(), light(4, 0));
  // The same faces again write nothing, so the next report to arrive is the one for key 5 below.
  panel.show({{1, lit}, {5, dark}});
  device->refuses = true;
  panel.show({{1, lit}, {5, lit}});
  EXPECT_EQ(written(), light(4, 1)) << "tried again";
  panel.show({{5, lit}});
  EXPECT_EQ(written(), light(0, 0)) << "a light that nobody names goes out";

  device->hands.sender.close();  // pulled out
  writer.join();
  reader.join();
  EXPECT_FALSE(device->eyes.receiver.try_receive());
}

TEST(Panels, APictureIsSentInPieces) {
  const Report image(2500, 7);
  const auto reports = key_image_reports(3, image);
  ASSERT_EQ(reports.size(), 3);
  const auto head = [&](size_t piece) { return Report(reports[piece].begin(), reports[piece].begin() + 8); };
  // Key 3 is sent as 2, counted from 0. Of 1024 bytes 8 are head, which leaves 1016 = 0x03F8 for
  // the picture, low byte first; after two such pieces 2500 - 2032 = 468 = 0x01D4 remain. Byte 3
  // marks the last piece, and byte 6 numbers the pieces from 0.
  EXPECT_EQ(head(0), (Report{2, 7, 2, 0, 0xF8, 3, 0, 0}));
  EXPECT_EQ(head(2), (Report{2, 7, 2, 1, 0xD4, 1, 2, 0}));
  for (const Report& each : reports) EXPECT_EQ(each.size(), 1024);
  EXPECT_EQ(reports[2][8 + 467], 7);
  EXPECT_EQ(reports[2][8 + 468], 0);
  // An empty picture still makes one report.
  EXPECT_EQ(key_image_reports(1, {}).size(), 1);
}

}  // namespace
}  // namespace zuno
