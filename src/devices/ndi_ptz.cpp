/*
 * Steers cameras through NDI receivers that ask for commands only. A command's source name leads
 * to a link in a shared map, opened when there is none yet; the link waits until the source can be
 * steered, and the command's type then picks the library call. Beside each link a detached thread
 * keeps reading from the receiver until the link is gone. The map's lock is held for lookups and
 * changes, not while the library is at work.
 */
#include "devices/ndi_ptz.h"

#include <algorithm>
#include <map>
#include <thread>

#include "base/guarded.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "devices/ndi_library.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr auto patience = 3s;  // with a source that can't be steered yet
constexpr uint8_t last_preset = 99;

// A connection that carries commands and no pictures.
class NdiPtzLink {
 public:
  // The thread shares the receiver but holds the link only weakly: a strong pointer would keep its
  // own loop running for ever. Once the link is gone, it ends after the capture under way, and
  // whoever lets go last destroys the receiver. The tables may be captured by reference because
  // they stay until the process ends.
  static Result<std::shared_ptr<NdiPtzLink>> open(const std::string& source) {
    auto link = std::make_shared<NdiPtzLink>(source, *TRY(ndi_recv_api()), *TRY(ndi_ptz_api()));
    if (!link->receiver_) return fail(trf("cannot connect to '{}'", "không kết nối được tới '{}'", source));
    // The keeper has the receiver for itself as long as it needs it, whoever else has left.
    TRY(start_thread("zuno-ndi-ptz", [receiver = link->receiver_, left = std::weak_ptr(link), &receive = link->receive_,
                                      &ptz = link->ptz_] {
      while (!left.expired()) keep_alive(receiver.get(), receive, ptz);
    })).detach();
    return link;
  }

  NdiPtzLink(std::string source, const NdiRecvApi& receive, const NdiPtzApi& ptz)
      : source_(std::move(source)), receive_(receive), ptz_(ptz) {
    constexpr int32_t uyvy_or_bgra = 1, commands_only = -10;
    const NdiReceiverSettings settings{{source_.c_str(), nullptr}, uyvy_or_bgra, commands_only, false, "Zuno PTZ"};
    // A shared_ptr with its own deleter calls it even for a null pointer, hence the test. The
    // function pointer is copied, as the receiver may outlive the link.
    receiver_ = {receive_.create(&settings), [destroy = receive_.destroy](NdiReceiver* receiver) {
                   if (receiver) destroy(receiver);
                 }};
  }

  Result<> send(const PtzCmd& cmd) {
    TRY(wait_for_camera());
    if (std::visit([this](const auto& each) { return carry_out(each); }, cmd)) return {};
    return fail(trf("'{}' refused the PTZ command", "'{}' từ chối lệnh PTZ", source_));
  }

 private:
  // The wait of 200 ms is the loop's only pause, and so about the longest that the thread outlives
  // its link. The metadata isn't looked at, but has to be handed back.
  static void keep_alive(NdiReceiver* receiver, const NdiRecvApi& receive, const NdiPtzApi& ptz) {
    NdiMetadata metadata{};
    if (receive.capture(receiver, nullptr, nullptr, &metadata, 200) == ndi_got_metadata) ptz.free_metadata(receiver, &metadata);
  }

  // Asks every 50 ms and returns at once when the camera is ready, so only a source that can't be
  // steered costs the full time. The count of connections then tells a source without PTZ from one
  // that isn't there.
  Result<> wait_for_camera() {
    const auto end = std::chrono::steady_clock::now() + patience;
    while (!ptz_.is_supported(receiver_.get())) {
      if (std::chrono::steady_clock::now() < end) {
        std::this_thread::sleep_for(50ms);
        continue;
      }
      if (ptz_.connections(receiver_.get()) > 0) {
        return fail(trf("'{}' does not support NDI PTZ", "'{}' không hỗ trợ PTZ qua NDI", source_));
      }
      return fail(trf("NDI source '{}' is not reachable", "Không kết nối được nguồn NDI '{}'", source_));
    }
    return {};
  }

  // A pan of 1.5 becomes 1 here, and goes out as -1 once its sign is turned.
  static float limited(float speed) { return std::clamp(speed, -1.0f, 1.0f); }

  // To the right is negative for these cameras.
  bool carry_out(const PtzMove& cmd) { return ptz_.pan_tilt_speed(receiver_.get(), -limited(cmd.pan), limited(cmd.tilt)); }
  bool carry_out(const PtzZoom& cmd) { return ptz_.zoom_speed(receiver_.get(), limited(cmd.speed)); }
  bool carry_out(const PtzStop&) {
    const bool stopped = ptz_.pan_tilt_speed(receiver_.get(), 0, 0);
    ptz_.zoom_speed(receiver_.get(), 0);  // many cameras have none to stop
    return stopped;
  }
  bool carry_out(const PtzHome&) { return ptz_.pan_tilt(receiver_.get(), 0, 0); }
  // Presets above the last one end up on it: 120 recalls 99. Saving does the same, so both reach
  // the same preset.
  bool carry_out(const PtzRecall& cmd) {
    return ptz_.recall_preset(receiver_.get(), std::min(cmd.preset, last_preset), 1);
  }
  bool carry_out(const PtzSave& cmd) { return ptz_.store_preset(receiver_.get(), std::min(cmd.preset, last_preset)); }
  bool carry_out(const PtzAutoFocus&) { return ptz_.auto_focus(receiver_.get()); }

  const std::string source_;
  const NdiRecvApi& receive_;
  const NdiPtzApi& ptz_;
  std::shared_ptr<NdiReceiver> receiver_;
};

using Links = std::map<std::string, std::shared_ptr<NdiPtzLink>>;  // by source
// Made at the first use and never destroyed, so that a thread still sending while the process ends
// finds it intact.
Guarded<Links>& links() {
  static auto& only = *new Guarded<Links>;
  return only;
}

// Two threads may open the same source at once; `try_emplace` then keeps the link that came first,
// both use that one, and the other is dropped. A failed opening isn't stored, so the next command
// tries again.
Result<std::shared_ptr<NdiPtzLink>> link_to(const std::string& source) {
  if (const auto open = links().lock(); open->contains(source)) return open->at(source);
  auto made = TRY(NdiPtzLink::open(source));  // without the lock: a library may hang
  return links().lock()->try_emplace(source, std::move(made)).first->second;
}

Result<> send(const PtzCam& camera, const PtzCmd& cmd) {
  std::string source(trimmed(camera.host));
  // The library gets the name as a C string, which a null character would cut short: two different
  // keys could then mean one source.
  std::erase(source, '\0');
  // The answer can be ignored: if loading takes longer, opening the link fails with the message
  // that says so.
  wait_for_ndi(2s);
  return TRY(link_to(source))->send(cmd);
}

}  // namespace

Result<> send_ndi_ptz_cmd(const PtzCam& camera, const PtzCmd& cmd) {
  const auto sent = send(camera, cmd);
  if (sent) return {};
  return fail(fmt::format("Camera {}: {}", camera.name, sent.error().full()));
}

void close_all_ndi_ptz_links() {
  const Links closed = std::exchange(*links().lock(), {});  // ended without the lock
}

}  // namespace zuno
