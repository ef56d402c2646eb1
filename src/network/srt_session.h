#pragma once

#include <chrono>
#include <functional>
#include <map>
#include <optional>
#include <string>

#include "network/live_media.h"
#include "network/srt_crypto.h"
#include "network/srt_protocol.h"

namespace zuno {

// The receiving side of one SRT connection after its handshake: asks again for what is lost, and hands everything on in
// the order in which it was sent. What has not come within the agreed latency is given up. One thread.
class SrtSession {
 public:
  struct Agreement {
    uint32_t own_socket = 0, peer_socket = 0;
    uint32_t first_number = 0;
    std::chrono::milliseconds latency{200};
    std::optional<SrtCrypto> crypto;
    std::string passphrase;  // for keys that the sender changes meanwhile
  };
  SrtSession(Agreement agreement, const TsSink& sink, std::function<void(const Bytes&)> send);

  // A datagram of the sender's.
  void take(ByteView datagram);
  // What is due: acknowledgements, questions for lost packets. About every 10 ms.
  void look_after_line();

  bool has_ended() const { return ended_; }
  std::chrono::steady_clock::duration silence() const { return Clock::now() - heard_; }
  uint32_t peer_socket() const { return agreement_.peer_socket; }
  bool can_decrypt() const { return undecipherable_ < 50; }

 private:
  using Clock = std::chrono::steady_clock;
  struct Packet {
    Bytes payload;
    Clock::time_point arrived;
  };

  void take_data(ByteView datagram, const SrtData& head);
  void take_control(const SrtControlPacket& packet);
  void hand_on();
  void ask_for_lost();
  void send(SrtControl type, uint32_t info, ByteView content, uint16_t subtype = 0);

  Agreement agreement_;
  const TsSink& sink_;
  const std::function<void(const Bytes&)> send_;
  const Clock::time_point opened_ = Clock::now();

  // Numbers that do not begin again.
  uint64_t next_ = 0, newest_ = 0;  // to be handed on next; the highest that came, and one
  std::map<uint64_t, Packet> waiting_;
  std::map<uint64_t, Clock::time_point> lost_;  // when it was last asked for

  Clock::time_point heard_ = opened_, acknowledged_at_ = opened_, spoken_ = opened_;
  uint64_t acknowledged_ = 0;
  uint32_t acknowledgement_ = 0;
  std::map<uint32_t, Clock::time_point> unanswered_;  // acknowledgements
  std::chrono::microseconds round_trip_{100'000}, variance_{50'000};
  int undecipherable_ = 0;  // one after the other
  bool ended_ = false;
};

}  // namespace zuno
