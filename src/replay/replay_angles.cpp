/*
 * Keeps the last seconds of chosen cameras and network streams in memory, and cuts a clip from
 * each on demand. An angle has a thread that subscribes to the input's channel and pushes its
 * pieces into the angle's ring. The list of angles is shared under a lock; readers work on a copy
 * of it, so that a slow cut does not hold up a change. Threads and copies share ownership, so an
 * angle that has left the list lives on until the last of them lets go.
 */
#include "replay/replay_angles.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <cmath>
#include <memory>

#include "base/guarded.h"
#include "base/log.h"
#include "base/thread.h"
#include "model/live_key.h"
#include "replay/angle_ring.h"
#include "replay/camera_pictures.h"
#include "replay/live_recorder.h"
#include "state/app.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;

constexpr size_t most_waiting = 600;  // pieces

// What the operator has marked on Program came earlier: a picture takes that long from its page through the screen into
// Program's pictures, and a network input waits in the page before (ui/shared/live.js).
constexpr auto shown_after = 60ms;
// Stands until a page tells its own delay. Atomic, since clips may be cut while another thread
// notes a new one.
std::atomic<std::chrono::milliseconds> live_delay = 300ms;

struct Angle {
  CuePtr cue;  // as it was when it began
  AngleRing ring;
  // Set when the angle leaves the list and not taken back: an input that is chosen again later
  // gets a new angle with a thread of its own.
  std::atomic<bool> stop{false};
};
using AnglePtr = std::shared_ptr<Angle>;

Guarded<std::vector<AnglePtr>>& present_angles() {
  static auto* all = new Guarded<std::vector<AnglePtr>>;  // threads use it until the process ends
  return *all;
}

LiveChannelPtr find_pictures(const Cue& cue) {
  return cue.kind == SourceKind::Camera ? camera_pictures(cue.id) : find_live_channel(live_key(cue));
}

// Follows one subscription until its channel closes or the angle is stopped; the caller's loop
// then subscribes again. Without a channel it sleeps, so that this loop does not spin.
void follow(Angle& angle) {
  const LiveChannelPtr channel = find_pictures(*angle.cue);
  const auto stream = channel ? channel->subscribe_live_channel(NewFormat::Follow, most_waiting) : std::nullopt;
  if (!stream) return std::this_thread::sleep_for(100ms);
  angle.ring.begin(stream->init, true);
  for (const LivePiece& piece : stream->backlog) angle.ring.push(piece);
  while (!angle.stop) {
    // The wait is bounded so that the stop flag is seen even while the input sends nothing.
    auto piece = stream->pieces.receive_for(300ms);
    if (piece.state == ReceiveState::Closed) return;  // the receiver was started anew, or we were too slow
    if (!piece) continue;
    if (piece->kind == LivePiece::Kind::Format) {
      angle.ring.begin(piece->data, false);
    } else {
      angle.ring.push(std::move(*piece));
    }
  }
}

void run_replay_input_camera(App& app, const AnglePtr& angle) {
  const Cue& cue = *angle->cue;
  // Cameras have no receiver to start here; keep_replay_angles asks for their pictures.
  if (cue.kind == SourceKind::Stream) {
    start_receiver(app, cue, angle->stop, [&cue](const std::string& reason) {
      log_warn("zuno::replay", "Replay {}: {}", cue.display_name, reason);
    });
  }
  while (!angle->stop) follow(*angle);
}

}  // namespace

void keep_replay_angles(App& app, const std::vector<std::string>& inputs, std::chrono::seconds window) {
  std::vector<AnglePtr> begun;
  std::vector<Uuid> cameras, unchanged;
  {
    auto present = present_angles().lock();
    // The old list is taken out whole. An angle that stays is moved over and leaves a null behind,
    // so what is left at the end are those to stop: with A and B before and B and C chosen, B
    // moves, C is made and A ends.
    std::vector<AnglePtr> before = std::exchange(*present, {});
    for (const CuePtr& cue : app.shared->cues()) {
      if (std::ranges::find(inputs, cue->id.text()) == inputs.end()) continue;
      if (cue->kind != SourceKind::Stream && cue->kind != SourceKind::Camera) continue;
      // Source and device must match as well as the id: an input that now shows something else
      // must not go on in the ring of its old pictures.
      const auto same = std::ranges::find_if(before, [&](const AnglePtr& angle) {
        return angle && angle->cue->id == cue->id && angle->cue->source == cue->source &&
               same_camera(angle->cue->camera, cue->camera);
      });
      AnglePtr angle = same == before.end() ? std::make_shared<Angle>() : std::exchange(*same, nullptr);
      if (cue->kind == SourceKind::Camera) {
        cameras.push_back(cue->id);
        // Only an angle taken over has its cue already, so this lists the cameras that go on.
        if (angle->cue) unchanged.push_back(cue->id);
      }
      if (!angle->cue) {
        angle->cue = cue;
        begun.push_back(angle);
      }
      angle->ring.set_window(window);
      present->push_back(std::move(angle));
    }
    for (const AnglePtr& angle : before) {
      if (angle) angle->stop = true;
    }
  }
  if (unchanged != cameras) want_camera_pictures(unchanged);  // one that is another device now is opened anew
  want_camera_pictures(cameras);
  for (const AnglePtr& angle : begun) start_detached("zuno-angle", [&app, angle] { run_replay_input_camera(app, angle); });
}

void note_live_delay(double seconds) {
  // 0.3 becomes 300 ms. Zero, negative values, ten or more and NaN leave the delay as it was.
  if (seconds > 0 && seconds < 10) live_delay = std::chrono::milliseconds(std::lround(seconds * 1000));
}

std::vector<AngleState> replay_angles() {
  std::vector<AngleState> states;
  for (const AnglePtr& angle : present_angles().copy()) states.push_back({angle->cue->display_name, angle->ring.seconds()});
  return states;
}

std::vector<AngleClip> write_camera_angle_clips(uint32_t event, std::chrono::steady_clock::time_point from,
                                                std::chrono::steady_clock::time_point to,
                                                const std::filesystem::path& folder) {
  std::vector<AngleClip> clips;
  const std::vector<AnglePtr> angles = present_angles().copy();
  for (size_t place = 0; place < angles.size(); ++place) {
    const std::string& name = angles[place]->cue->display_name;
    // With a live delay of 300 ms a network stream is cut 360 ms earlier than Program, a camera 60
    // ms.
    const auto delay = shown_after + (angles[place]->cue->kind == SourceKind::Stream ? live_delay.load() : 0ms);
    // The number in the file's name is the place in the list, so it keeps its gaps when an angle
    // gives no film: cam0, cam2.
    auto written = angles[place]->ring.write(from - delay, to - delay, folder / fmt::format("event_{}_cam{}.mp4", event, place));
    // Two layers: an angle that has nothing for this time is passed over silently, one that failed
    // is logged, and the others are cut all the same.
    if (!written) continue;
    if (*written) {
      clips.push_back({name, **written, angles[place]->cue->id});
    } else {
      log_warn("zuno::replay", "Replay {}: {}", name, written->error().full());
    }
  }
  return clips;
}

}  // namespace zuno
