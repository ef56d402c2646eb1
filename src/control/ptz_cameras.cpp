#include "control/ptz_cameras.h"

#include <algorithm>
#include <array>
#include <map>

#include "base/strings.h"
#include "base/text.h"
#include "base/worker_pool.h"
#include "control/visca.h"
#include "platform/sockets.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr auto reach_limit = 1500ms;  // to connect, and to write
constexpr auto lookup_limit = 3s;
constexpr auto reply_limit = 100ms;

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

  NewestTasks::Outcome queue(const PtzCam& camera, const PtzCmd& cmd) {
    auto send = [self = shared_from_this(), camera, cmd] { return self->send(camera, cmd); };
    if (std::holds_alternative<PtzMove>(cmd)) return queue_.set("move", std::move(send));
    if (std::holds_alternative<PtzZoom>(cmd)) return queue_.set("zoom", std::move(send));
    if (std::holds_alternative<PtzStop>(cmd)) return queue_.run_instead_of_values(std::move(send));
    return queue_.run(std::move(send));
  }

 private:
  Result<> send(const PtzCam& camera, const PtzCmd& cmd) {
    if (addresses_.empty()) {
      auto found = resolve(trimmed(camera.host), port_of(camera), lookup_limit);
      if (!found) {
        return fail(trf("Cannot resolve the camera address {}", "Không phân giải được địa chỉ camera {}", camera.host));
      }
      addresses_ = std::move(*found);
    }
    const auto packets = visca_packets(camera.address, cmd);
    auto sent = camera.protocol == "sony" ? send_numbered(packets, camera.id)
                : speaks_udp(camera)      ? send_datagrams(packets)
                                          : send_by_tcp(packets);
    if (sent) return {};
    addresses_.clear();  // the name may lead elsewhere by now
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

  Result<> send_numbered(const std::vector<ViscaPacket>& packets, const std::string& camera) {
    TRY(open_datagrams());
    std::array<uint8_t, 64> room;
    while (const auto old = udp_->receive(room, 0ms).value_or(std::nullopt)) {}
    for (int attempt = 0; attempt < 2; ++attempt) {
      for (const ViscaPacket& packet : packets) {
        TRY(udp_->send_to(frame_visca_over_ip(packet, ++(*sent_numbers().lock())[camera]), receiver_));
      }
      if (!replies_) break;
      // A camera that was in use before this program started, or has started anew, expects another number.
      const auto reply = udp_->receive(room, reply_limit).value_or(std::nullopt);
      replies_ = reply.has_value();
      if (!reply || !is_wrong_number_reply(std::span(room).first(std::min(reply->size, room.size())))) break;
      TRY(udp_->send_to(visca_number_reset(), receiver_));
      (*sent_numbers().lock())[camera] = 0;
    }
    return {};
  }

  const PtzCam camera_;  // as it was when the link was made
  NewestTasks queue_{run_blocking};
  std::vector<SocketAddress> addresses_;
  ConnectionPtr tcp_;
  UdpSocketPtr udp_;
  SocketAddress receiver_;
  bool replies_ = true;  // until one is missing: then no command waits for them any more
};

using Links = std::map<std::string, std::shared_ptr<CameraLink>>;
Guarded<Links>& links() {
  static auto& only = *new Guarded<Links>;
  return only;
}

bool is_named(std::string_view text, const PtzCam& camera) {
  return text == camera.id || lower_ascii(text) == lower_ascii(camera.name);
}

}  // namespace

Result<PtzCam> find_ptz_camera(App& app, std::string_view key) {
  const std::string_view wanted = trimmed(key);
  auto show = app.shared->show.lock();
  const auto found = std::ranges::find_if(show->ptz, [&](const PtzCam& each) { return is_named(wanted, each); });
  if (found != show->ptz.end()) return *found;
  if (wanted.empty() && !show->ptz.empty()) return show->ptz.front();
  return fail(trf("PTZ camera not found: {}", "Không tìm thấy camera PTZ: {}", wanted));
}

NewestTasks::Outcome queue_ptz_cmd(const PtzCam& camera, const PtzCmd& cmd) {
  auto open = links().lock();
  auto& link = (*open)[camera.id];
  if (!link || !link->leads_to(camera)) link = std::make_shared<CameraLink>(camera);
  return link->queue(camera, cmd);
}

Result<> send_ptz_cmd(const PtzCam& camera, const PtzCmd& cmd) { return queue_ptz_cmd(camera, cmd).get(); }

void close_ptz_links() { links().lock()->clear(); }

}  // namespace zuno
