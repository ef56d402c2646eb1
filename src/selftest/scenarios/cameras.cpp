// A remote-controlled camera turns as it is told, and goes to the position that an input stands for.

#include <thread>

#include "commands/inputs.h"
#include "control/ptz_cameras.h"
#include "devices/ndi_library.h"
#include "platform/sockets.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

using namespace std::chrono_literals;

namespace {

// Takes one connection and writes down what comes; like many cameras it never answers.
class StandInCamera {
 public:
  // Port 0 lets the system choose a free port, which is known as soon as this returns. The thread
  // holds a share of the camera, so the object lives at least as long as it listens.
  static Result<std::shared_ptr<StandInCamera>> start() {
    auto camera = std::make_shared<StandInCamera>();
    camera->listener_ = TRY(listen_tcp("127.0.0.1", 0));
    std::thread([camera] { camera->listen(); }).detach();
    return camera;
  }
  uint16_t port() const { return listener_->port(); }
  // All that has come since the last call, once there are as many bytes, or late.
  std::string take(size_t count) {
    // After 10 s it goes on with what there is, and the comparison in the story then shows what is
    // missing.
    wait_until([&] { return received_.lock()->size() >= count; }, 10s);
    std::string text;
    // The bytes are taken and an empty list left behind under one lock, so that none is lost or
    // reported twice. 129 and 1 become "81 01".
    for (const uint8_t byte : std::exchange(*received_.lock(), {})) {
      text += fmt::format("{}{:02X}", text.empty() ? "" : " ", byte);
    }
    return text;
  }

 private:
  void listen() {
    const auto connection = listener_->accept(60s);
    if (!connection || !*connection) return;
    std::array<uint8_t, 256> room;
    for (;;) {
      const auto read = (*connection)->read(room, 60s);
      if (!read || read->state != ReadState::Data) return;
      // Locked only after the read, so that take() can look at the bytes while this thread waits
      // for more.
      auto all = received_.lock();
      // Only the first part of the buffer is new; the rest may be left over from an earlier read.
      all->insert(all->end(), room.begin(), room.begin() + read->size);
    }
  }

  ListenerPtr listener_;
  Guarded<std::vector<uint8_t>> received_;
};

Result<> tell(Step& step, Json::Object cmd) {
  TRY(command(step, "ptz_cmd", {{"id", "cam1"}, {"cmd", std::move(cmd)}}));
  return {};
}

}  // namespace

static Result<> ptz(Step& step) {
  const auto camera = TRY(StandInCamera::start());
  TRY(add_generated_cue(step.app, "bars", "", "", "Camera 1"));
  // The new cue is the last in the list. Its id ties the camera to this input.
  const std::string input = step.app.shared->cues().back()->id.text();
  set_ptz_cameras(step.app, {{"cam1", "Cam san khau", "127.0.0.1", camera->port(), "tcp", 1, input}});

  TRY(tell(step, {{"op", "move"}, {"pan", 1}, {"tilt", 0}}));
  TRY(tell(step, {{"op", "stop"}}));
  TRY(step.app.functions.run("PTZRecall", "Cam san khau", "4"));
  // 31 bytes are four commands: 9 for the move, 9 and 6 for the stop, and 7 for the recall, whose
  // last byte but one is the position 4.
  const std::string moves = camera->take(31);
  step.check(moves == "81 01 06 01 18 01 02 03 FF 81 01 06 01 01 01 03 03 FF 81 01 04 07 00 FF 81 01 04 3F 02 04 FF",
             "camera gia nhan: {}", moves);

  // Making the input also stores the camera's present position as number 3; the input's trigger
  // recalls it later.
  const std::string name = TRY(add_ptz_preset_input(step.app, "cam1", 3));
  const auto cues = step.app.shared->cues();
  const auto preset = std::ranges::find(cues, name, &Cue::display_name);
  if (preset == cues.end()) return fail("no preset input");
  std::vector<std::string> triggers;
  for (const Trigger& each : (*preset)->triggers) {
    triggers.push_back(fmt::format("{} {} {} {}", each.event, each.function, each.input, each.value));
  }
  step.note("input preset: {}, trigger {}", (*preset)->id.text(), shown(triggers));
  TRY(step.app.functions.run("PreviewInput", (*preset)->id.text(), ""));
  // Two commands of 7 bytes: 3F 01 03 stores position 3, and 3F 02 03 recalls it once the input is
  // in Preview.
  const std::string recalled = camera->take(14);
  step.check(recalled == "81 01 04 3F 01 03 FF 81 01 04 3F 02 03 FF", "luu + Preview -> camera nhan: {}", recalled);

  // The error for an unknown camera is only written down, not judged.
  const auto unknown = step.app.functions.run("PTZRecall", "Khong co", "1");
  step.note("camera khong co: {}", shown(unknown ? std::nullopt : std::optional(unknown.error().full())));
  const auto began = std::chrono::steady_clock::now();
  // No such source exists, so this has to end with an error that names it, and within 6 s.
  const auto missing = send_ptz_cmd({"n1", "NDI cam", "NO SUCH CAMERA (PTZ)", 0, "ndi", 1, ""}, PtzHome{});
  const auto took = std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - began);
  const std::string reason = missing ? "" : missing.error().full();
  // Without the NDI library the error could not be about the missing source, so the check is
  // skipped.
  if (const auto problem = check_ndi_runtime()) step.skip(*problem);
  else step.check(reason.contains("NO SUCH CAMERA") && took < 6s, "NDI PTZ nguon khong co: {} ({} ms)", reason, took.count());

  // Without a camera the panel opens with its settings, and the button closes them.
  wait_for_console("S.show.ptz?.length");
  // Setting the value from a script doesn't call onchange, so that is done by hand. It switches
  // off the port's field, which the next line waits for.
  in_console("openPtz(); $('ptzEdit').click(); $('ptzProto').value = 'ndi'; $('ptzProto').onchange()");
  const bool open = wait_for_console("$('dlgPtz').open && !$('ptzSetup').hidden && $('ptzPort').disabled");
  step.check(open && photograph_console(step, "ptz.jpg"), "hop thoai: {}", open);
  return {};
}

Scenarios cameras_scenarios() {
  static constexpr Scenario all[] = {
      {"ptz", "PTZ", ptz},
  };
  return all;
}

}  // namespace zuno::scenario
