#include "control/ptz_cameras.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <map>
#include <thread>

#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "base/worker_pool.h"
#include "control/visca.h"
#include "devices/ndi_ptz.h"
#include "model/ptz_inputs.h"
#include "platform/sockets.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr auto reach_limit = 1500ms;  // to connect, and to have what was written
constexpr auto lookup_limit = 3s;
// Datagrams get lost, or are refused for their number. What starts a movement is soon followed by another.
constexpr auto reply_limit = 500ms, short_reply_limit = 100ms;
constexpr int attempts = 3;
constexpr auto pause_between_stops = 20ms;  // to a camera that never answers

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

class CameraLink;
using Links = std::map<std::string, std::shared_ptr<CameraLink>>;  // by the camera's id
Guarded<Links>& links() {
  static auto& only = *new Guarded<Links>;
  return only;
}

// The road to one camera, as long as its address stays the same. Only the tasks of its queue use the sockets.
class CameraLink : public std::enable_shared_from_this<CameraLink> {
  using Clock = std::chrono::steady_clock;

 public:
  explicit CameraLink(PtzCam camera) : camera_(std::move(camera)) {}

  bool leads_to(const PtzCam& camera) const {
    return camera.protocol == camera_.protocol && camera.host == camera_.host && camera.port == camera_.port;
  }

  NewestTasks::Outcome queue(const PtzCam& camera, const PtzCmd& cmd, std::string_view holder) {
    follow(camera, cmd, holder);
    auto send = [self = shared_from_this(), camera, cmd, order = ++last_order_] {
      self->present_order_ = order;
      return self->send(camera, cmd);
    };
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
    const bool stops = std::holds_alternative<PtzStop>(cmd);
    if (owes_stop_ && !stops) TRY(send(camera, PtzStop{}));
    const auto sent = camera.protocol == "ndi" ? send_ndi_ptz_cmd(camera, cmd) : send_visca(camera, cmd);
    reached_ |= sent.has_value();
    if (sent && stops) owes_stop_ = false;
    if (!sent && ends_movement(cmd) && reached_ && !owes_stop_.exchange(true)) keep_stopping(camera);
    return sent;
  }

  // A camera that turned when it went out of reach shall stand still as soon as it is back.
  void keep_stopping(const PtzCam& camera) {
    start_detached("zuno-ptz-stop", [self = shared_from_this(), camera] {
      const auto stop = [self, camera]() -> Result<> { return self->owes_stop_ ? self->send(camera, PtzStop{}) : Result<>(); };
      while (self->owes_stop_ && !self->has_successor()) {
        std::this_thread::sleep_for(1s);
        self->queue_.set("owed stop", stop).wait();
      }
    });
  }
  bool has_successor() {
    const auto open = links().lock();
    const auto now = open->find(camera_.id);
    return now != open->end() && now->second.get() != this;
  }

  Result<> send_visca(const PtzCam& camera, const PtzCmd& cmd) {
    if (addresses_.empty()) {
      auto found = resolve(trimmed(camera.host), port_of(camera), lookup_limit);
      if (!found) {
        return fail(trf("Cannot resolve the camera address {}", "Không phân giải được địa chỉ camera {}", camera.host));
      }
      addresses_ = std::move(*found);
    }
    const auto packets = visca_packets(camera.address, cmd);
    const auto sent = speaks_udp(camera) ? send_datagrams(packets, camera, cmd) : send_by_tcp(packets);
    if (sent) return {};
    addresses_.clear();  // the name may lead elsewhere by now
    udp_ = nullptr;
    return fail(trf("Camera {} does not answer: {}", "Camera {} không trả lời: {}", camera.name, sent.error().full()));
  }

  // The camera may have closed the connection long ago. Its replies are of no use; unread, they would fill the connection.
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
    reached_ = true;
    return {};
  }

  // What doesn't arrive in time must not arrive at all: nobody expects the camera to turn half a minute later.
  Result<> send_by_tcp(const std::vector<ViscaPacket>& packets) {
    ViscaPacket all;
    for (const ViscaPacket& packet : packets) all.insert(all.end(), packet.begin(), packet.end());
    const auto end = Clock::now() + reach_limit;
    Result<> delivered;
    do {
      if (!is_open()) TRY(connect());
      delivered = tcp_->deliver(all, reach_limit);
      if (delivered) break;
      tcp_ = nullptr;
    } while (Clock::now() < end);  // it has started anew, and knows nothing of the connection
    return delivered;
  }

  // Not by a connected socket: that one answers with the refusal of an earlier datagram, and sends nothing.
  Result<> open_datagrams() {
    // Cameras that are known by name mostly speak IPv4 alone.
    const auto is_v4 = [](const SocketAddress& each) { return each.host().find(':') == std::string::npos; };
    const auto found = std::ranges::find_if(addresses_, is_v4);
    const SocketAddress receiver = found == addresses_.end() ? addresses_.front() : *found;
    if (udp_ && receiver == receiver_) return {};
    receiver_ = receiver;
    udp_ = TRY(open_udp(receiver_));
    return {};
  }

  // A lost Stop would leave the camera turning on air, so a camera that answers is asked until it has taken all.
  Result<> send_datagrams(const std::vector<ViscaPacket>& packets, const PtzCam& camera, const PtzCmd& cmd) {
    TRY(open_datagrams());
    const bool counts = camera.protocol == "sony";
    const bool starts = (std::holds_alternative<PtzMove>(cmd) || std::holds_alternative<PtzZoom>(cmd)) && !ends_movement(cmd);
    const auto send_all = [&]() -> Result<> {
      for (const ViscaPacket& packet : packets) {
        const auto numbered = [&] { return frame_visca_over_ip(packet, ++(*sent_numbers().lock())[camera.id]); };
        TRY(udp_->send_to(counts ? numbered() : packet, receiver_));
      }
      return {};
    };
    while (const auto late = next_reply(0ms)) {
      if (*late == Reply::WrongNumber) TRY(count_anew(camera.id));
      else answers_ = true;
    }
    bool heard = false;
    for (int attempt = 0; attempt < attempts; ++attempt) {
      TRY(send_all());
      if (answers_ == false || (starts && !counts)) break;  // nobody waits for a reply
      size_t missing = packets.size();
      std::optional<Reply> reply;
      while (missing > 0 && (reply = next_reply(starts || heard ? short_reply_limit : reply_limit)) == Reply::Taken) {
        answers_ = heard = true;
        --missing;
      }
      if (missing == 0 || (starts && !reply)) return {};
      if (reply) TRY(count_anew(camera.id));
      else if (!answers_) answers_ = false;
      if (answers_ == false) break;
    }
    if (answers_ == true && !heard && !starts) return fail(tr("no reply", "không có phản hồi"));
    if (answers_ != false || !ends_movement(cmd)) return {};
    // This one never answers. One of several will arrive, unless the name leads elsewhere by now.
    for (int i = 1; i < attempts && present_order_ == last_order_; ++i) {
      std::this_thread::sleep_for(pause_between_stops);
      TRY(send_all());
    }
    look_up_again(camera);
    return {};
  }

  // Nothing waits for it: a name server that doesn't answer must not hold up the camera.
  void look_up_again(const PtzCam& camera) {
    run_blocking([self = shared_from_this(), camera] {
      auto found = resolve(trimmed(camera.host), port_of(camera), lookup_limit);
      if (!found) return;
      self->queue_.run([self, found = std::move(*found)]() -> Result<> {
        self->addresses_ = found;
        return {};
      });
    });
  }

  // A camera that was in use before this program started, or has started anew, expects another number.
  enum class Reply { Taken, WrongNumber };
  std::optional<Reply> next_reply(std::chrono::milliseconds limit) {
    std::array<uint8_t, 64> room;
    for (const auto end = Clock::now() + limit;;) {
      const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - Clock::now());
      const auto datagram = udp_->receive(room, std::max(left, 0ms)).value_or(std::nullopt);
      if (!datagram) return {};
      const auto text = std::span(room).first(std::min(datagram->size, room.size()));
      if (is_wrong_number_reply(text)) return Reply::WrongNumber;
      if (is_command_reply(text)) return Reply::Taken;
    }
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
  std::atomic<uint32_t> last_order_{0};
  uint32_t present_order_ = 0;
  std::optional<bool> answers_;  // by datagrams; once it's known that it doesn't, no command waits for that
  bool reached_ = false;
  std::atomic<bool> owes_stop_{false};  // the last one has not got through
};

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
