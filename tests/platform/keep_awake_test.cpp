#include "platform/keep_awake.h"

#include <gmock/gmock.h>

#include <memory>
#include <thread>

#include "base/guarded.h"
#include "platform/process.h"

namespace zuno {
namespace {

// Reads what a program writes, for as long as it is needed.
struct Reader {
  explicit Reader(const std::string& command) {
    auto started = Companion::start("/bin/sh", {"-c", "exec " + command + " >&0"},
                                    [text = text](const std::optional<std::string>& line) { *text->lock() += line.value_or(""); });
    if (started) companion = std::move(*started);
  }
  ~Reader() {
    if (companion) companion->kill();
  }
  bool reads(std::string_view part) {
    for (int i = 0; i < 1000 && !text->lock()->contains(part); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    return text->lock()->contains(part);
  }
  const std::shared_ptr<Guarded<std::string>> text = std::make_shared<Guarded<std::string>>();  // the program's end is heard later
  std::unique_ptr<Companion> companion;
};

TEST(KeepAwake, AsksADesktopThatHearsNoXServer) {
  Reader bus("dbus-daemon --session --nofork --nopidfile --print-address");
  ASSERT_TRUE(bus.reads("guid="));
  setenv("DBUS_SESSION_BUS_ADDRESS", bus.text->copy().c_str(), 1);
  Reader calls("dbus-monitor interface=org.freedesktop.ScreenSaver");
  ASSERT_TRUE(calls.reads("NameLost"));  // from now on it hears everything
  keep_awake(true);
  EXPECT_TRUE(calls.reads("member=Inhibit"));
}

}  // namespace
}  // namespace zuno
