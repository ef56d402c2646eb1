#include "control/ptz_cameras.h"

#include <algorithm>
#include <array>
#include <map>

#include "base/strings.h"
#include "base/text.h"
#include "base/worker_pool.h"
#include "control/visca.h"
#include "devices/ndi_ptz.h"
#include "model/ptz_inputs.h"
#include "platform/sockets.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr auto reach_limit = 1500ms;  // to connect, and to write
constexpr auto lookup_limit = 3s;
// A Stop that was refused for its number must come again, and no later command may bring that out.
constexpr auto reply_limit = 100ms, reply_limit_of_stop = 1000ms;

bool ends_movement(const PtzCmd& cmd) {
  const auto* move = std::get_if<PtzMove>(&cmd);
  const auto* zoom = std::get_if<PtzZoom>(&cmd);
  return std::holds_alternative<PtzStop>(cmd) || (move && move->pan == 0 && move->tilt == 0) || (zoom && zoom->speed == 0);
}

bool speaks_udp(const PtzCam& camera) { return camera.protocol == "udp" || camera.protocol == "sony"; }

uint16_t port_of(const PtzCam& camera) {
  if (camera.port) return camera.port;
  return camera.protocol == "sony" ? 52381 : 5678;
}

// The last number that each camera has had. They go on for as long as the program runs: the camera counts as well.
Guarded<std::map<std::string, uint32_t>>& sent_numbers() {
  static auto& numbers = *new Guarded<std::map<std::string, uint32_t>>;
  return numbers;
}

// The road to one camera, as long as its address stays the same. Only the tasks of its queue use the sockets.
class CameraLink : public std::enable_shared_from_this<CameraLink> {
 public:
  explicit CameraLink(PtzCam camera) : camera_(std::move(camera)) {}

  bool leads_to(const PtzCam& camera) const {
    return camera.protocol == camera_.protocol && camera.host == camera_.host && camera.port == camera_.port;
  }

  NewestTasks::Outcome queue(const PtzCam& camera, const PtzCmd& cmd, std::string_view holder) {
    follow(camera, cmd, holder);
    auto send = [self = shared_from_this(), camera, cmd] { return self->send(camera, cmd); };
    if (std::holds_alternative<PtzMove>(cmd)) return queue_.set("move", std::move(send));
    if (std::holds_alternative<PtzZoom>(cmd)) return queue_.set("zoom", std::move(send));
    if (std::holds_alternative<PtzStop>(cmd)) return queue_.run_instead_of_values(std::move(send));
    return queue_.run(std::move(send));
  }

  bool moves() const { return turns_ || zooms_; }
  const std::string& holder() const { return holder_; }
  NewestTasks::Outcome stop() { return queue(PtzCam(told_), PtzStop{}, {}); }

 private:
  void follow(const PtzCam& camera, const PtzCmd& cmd, std::string_view holder) {
    const auto* move = std::get_if<PtzMove>(&cmd);
    const auto* zoom = std::get_if<PtzZoom>(&cmd);
    if (move) turns_ = move->pan != 0 || move->tilt != 0;
    if (zoom) zooms_ = zoom->speed != 0;
    if (std::holds_alternative<PtzStop>(cmd)) turns_ = zooms_ = false;
    if (!move && !zoom) return;
    told_ = camera;
    holder_ = holder;
  }

  Result<> send(const PtzCam& camera, const PtzCmd& cmd) {
    if (camera.protocol == "ndi") return send_ndi_ptz_cmd(camera, cmd);
    if (addresses_.empty()) {
      auto found = resolve(trimmed(camera.host), port_of(camera), lookup_limit);
      if (!found) {
        return fail(trf("Cannot resolve the camera address {}", "Không phân giải được địa chỉ camera {}", camera.host));
      }
      addresses_ = std::move(*found);
    }
    const auto packets = visca_packets(camera.address, cmd);
    auto sent = camera.protocol == "sony" ? send_numbered(packets, camera.id, ends_movement(cmd))
                : speaks_udp(camera)      ? send_datagrams(packets)
                                          : send_by_tcp(packets);
    if (sent) return {};
    addresses_.clear();  // the name may lead elsewhere by now
    udp_ = nullptr;
    return fail(trf("Camera {} does not answer: {}", "Camera {} không trả lời: {}", camera.name, sent.error().full()));
  }

  // The camera may have closed the connection long ago, and the first write after that would seem to succeed. Its
  // replies are of no use; unread, they would fill the connection.
  bool is_open() {
    std::array<uint8_t, 512> replies;
    for (int i = 0; tcp_ && i < 100; ++i) {
      const auto read = tcp_->read(replies, 0ms);
      if (read && read->state == ReadState::TimedOut) return true;
      if (!read || read->state == ReadState::Ended) tcp_ = nullptr;
    }
    return tcp_ != nullptr;
  }

  Result<> connect() {
    Result<ConnectionPtr> connected = fail("");
    for (const SocketAddress& address : addresses_) {
      connected = connect_tcp(address.host(), address.port(), reach_limit / addresses_.size());
      if (connected) break;
    }
    tcp_ = TRY(std::move(connected));
    return {};
  }

  Result<> send_by_tcp(const std::vector<ViscaPacket>& packets) {
    ViscaPacket all;
    for (const ViscaPacket& packet : packets) all.insert(all.end(), packet.begin(), packet.end());
    Result<> written;
    for (int attempt = 0; attempt < 2; ++attempt) {
      if (!is_open()) TRY(connect());
      written = tcp_->write_all(all, reach_limit);
      if (written) break;
      tcp_ = nullptr;
    }
    return written;
  }

  // Not by a connected socket: that one answers with the refusal of an earlier datagram, and sends nothing.
  Result<> open_datagrams() {
    if (udp_) return {};
    // Cameras that are known by name mostly speak IPv4 alone.
    const auto is_v4 = [](const SocketAddress& each) { return each.host().find(':') == std::string::npos; };
    const auto found = std::ranges::find_if(addresses_, is_v4);
    receiver_ = found == addresses_.end() ? addresses_.front() : *found;
    udp_ = TRY(open_udp(receiver_));
    return {};
  }

  Result<> send_datagrams(const std::vector<ViscaPacket>& packets) {
    TRY(open_datagrams());
    for (const ViscaPacket& packet : packets) TRY(udp_->send_to(packet, receiver_));
    return {};
  }

  Result<> send_numbered(const std::vector<ViscaPacket>& packets, const std::string& camera, bool stops) {
    TRY(open_datagrams());
    while (const auto late = next_reply(0ms)) {
      replies_ = true;
      if (*late == Reply::WrongNumber) TRY(count_anew(camera));
    }
    for (int attempt = 0; attempt < 2; ++attempt) {
      for (const ViscaPacket& packet : packets) {
        TRY(udp_->send_to(frame_visca_over_ip(packet, ++(*sent_numbers().lock())[camera]), receiver_));
      }
      if (!replies_) break;
      const auto reply = next_reply(stops ? reply_limit_of_stop : reply_limit);
      replies_ = reply || !stops;
      if (reply != Reply::WrongNumber) break;
      TRY(count_anew(camera));
    }
    return {};
  }

  // A camera that was in use before this program started, or has started anew, expects another number.
  enum class Reply { Taken, WrongNumber };
  std::optional<Reply> next_reply(std::chrono::milliseconds limit) {
    std::array<uint8_t, 64> room;
    const auto datagram = udp_->receive(room, limit).value_or(std::nullopt);
    if (!datagram) return {};
    const auto text = std::span(room).first(std::min(datagram->size, room.size()));
    return is_wrong_number_reply(text) ? Reply::WrongNumber : Reply::Taken;
  }
  Result<> count_anew(const std::string& camera) {
    (*sent_numbers().lock())[camera] = 0;
    return udp_->send_to(visca_number_reset(), receiver_);
  }

  const PtzCam camera_;  // as it was when the link was made

  // Under the lock of the links.
  bool turns_ = false, zooms_ = false;
  PtzCam told_;
  std::string holder_;

  // The queue's.
  NewestTasks queue_{run_blocking};
  std::vector<SocketAddress> addresses_;
  ConnectionPtr tcp_;
  UdpSocketPtr udp_;
  SocketAddress receiver_;
  bool replies_ = true;  // until a Stop gets none: then no command waits for them any more
};

using Links = std::map<std::string, std::shared_ptr<CameraLink>>;  // by the camera's id
Guarded<Links>& links() {
  static auto& only = *new Guarded<Links>;
  return only;
}

template <class Test>
std::vector<NewestTasks::Outcome> stop_cameras_if(Test test) {
  std::vector<NewestTasks::Outcome> stopped;
  const auto open = links().lock();  // in the loop's head it would be gone before the first round
  for (const auto& [id, link] : *open) {
    if (link->moves() && test(id, *link)) stopped.push_back(link->stop());
  }
  return stopped;
}

}  // namespace

Result<PtzCam> find_ptz_camera(App& app, std::string_view key) {
  auto show = app.shared->show.lock();
  if (const PtzCam* found = find_ptz_camera(show->ptz, key)) return *found;
  return fail(trf("PTZ camera not found: {}", "Không tìm thấy camera PTZ: {}", trimmed(key)));
}

bool is_camera_on_air(App& app, std::string_view key, std::optional<ScreenId> except) {
  const std::set<Uuid> seen = app.seen_by_audience(except);
  auto show = app.shared->show.lock();
  const PtzCam* camera = find_ptz_camera(show->ptz, key);
  if (!camera) return false;
  const std::set<Uuid> inputs = inputs_of_camera(*show, *camera);
  return std::ranges::any_of(seen, [&](const Uuid& id) { return id.text() == camera->input || inputs.contains(id); });
}

NewestTasks::Outcome queue_ptz_cmd(const PtzCam& camera, const PtzCmd& cmd, std::string_view holder) {
  auto open = links().lock();
  auto& link = (*open)[camera.id];
  if (link && !link->leads_to(camera)) {
    if (link->moves()) link->stop();
    link = nullptr;
  }
  if (!link) link = std::make_shared<CameraLink>(camera);
  return link->queue(camera, cmd, holder);
}

Result<> send_ptz_cmd(const PtzCam& camera, const PtzCmd& cmd) { return queue_ptz_cmd(camera, cmd).get(); }

std::vector<NewestTasks::Outcome> stop_cameras(std::string_view holder) {
  return stop_cameras_if(
      [&](const std::string&, const CameraLink& link) { return holder.empty() || link.holder() == holder; });
}

void stop_cameras_not_in(const ShowFile& show) {
  stop_cameras_if([&](const std::string& id, const CameraLink& link) {
    return std::ranges::none_of(show.ptz, [&](const PtzCam& each) { return each.id == id && link.leads_to(each); });
  });
}

void close_ptz_links() {
  stop_cameras();
  links().lock()->clear();
  close_all_ndi_ptz_links();
}

}  // namespace zuno
