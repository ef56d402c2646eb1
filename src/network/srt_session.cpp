/*
 * Puts the datagrams of one SRT sender back into order and answers them. Each datagram enters
 * through take: data is decrypted and parked in waiting_, numbers skipped on the way go into
 * lost_, and hand_on passes payloads to the sink from next_ upwards. look_after_line has to be
 * called regularly as well, because a gap can run out of time while nothing arrives, and because
 * acknowledgements and keep-alives leave only from there. All numbers are kept in 64 bits and cut
 * to the protocol's width only when compared or sent.
 */
#include "network/srt_session.h"

#include <algorithm>

namespace zuno {

namespace {

using namespace std::chrono_literals;
using std::chrono::microseconds;
constexpr uint64_t most_ahead = 16'384;  // packets
constexpr std::chrono::milliseconds acknowledge_every = 10ms, keep_alive_every = 1s;

}  // namespace

// The sink is kept by reference and must outlive the session.
SrtSession::SrtSession(Agreement agreement, const TsSink& sink, std::function<void(const Bytes&)> send)
    : agreement_(std::move(agreement)), sink_(sink), send_(std::move(send)) {
  // Starting one whole round up leaves room below without changing the low 31 bits: first number 5
  // becomes 2147483653, which goes out as 5 again.
  next_ = newest_ = acknowledged_ = (uint64_t{1} << 31) + agreement_.first_number;
}

void SrtSession::send(SrtControl type, uint32_t info, ByteView content, uint16_t subtype) {
  // Whatever is sent puts off the next keep-alive.
  spoken_ = Clock::now();
  const auto time = std::chrono::duration_cast<microseconds>(spoken_ - opened_).count();
  send_(build_srt_control(type, info, static_cast<uint32_t>(time), agreement_.peer_socket, content, subtype));
}

void SrtSession::take(ByteView datagram) {
  // Set before the datagram is looked at: silence(), the arrival time of a packet and the round
  // trip all use it.
  heard_ = Clock::now();
  if (const auto head = read_srt_data_header(datagram)) return take_data(datagram, *head);
  if (const auto packet = read_srt_control(datagram)) take_control(*packet);
}

void SrtSession::take_data(ByteView datagram, const SrtData& head) {
  const int32_t distance = srt_distance(static_cast<uint32_t>(next_) & srt_number_mask, head.number);
  if (distance < 0) return;  // came after all, too late
  const uint64_t number = next_ + static_cast<uint64_t>(distance);
  if (number >= next_ + most_ahead) {  // the line was down: what was sent meanwhile is lost
    // Packets still waiting go out in order, without their gaps; counting then starts afresh at
    // this number.
    for (const auto& [earlier, packet] : waiting_) sink_(packet.payload);
    waiting_.clear();
    lost_.clear();
    next_ = newest_ = number;
  }
  if (waiting_.contains(number)) return;

  Bytes payload;
  if (head.key == SrtKey::None) {
    payload.assign(datagram.begin() + srt_header_size, datagram.end());
  } else {
    auto decrypted = agreement_.crypto ? agreement_.crypto->decrypt(datagram) : fail("no passphrase");
    // Counts failures in a row; a single success sets it back, and at 50 can_decrypt() turns
    // false.
    undecipherable_ = decrypted ? 0 : undecipherable_ + 1;
    if (decrypted) payload = std::move(*decrypted);  // else it counts as received: it would not get better
  }
  waiting_.emplace(number, Packet{std::move(payload), heard_});
  lost_.erase(number);
  // If newest_ is 10 and 13 arrives, then 10, 11 and 12 become lost and newest_ becomes 14. The
  // empty time means never asked for, so ask_for_lost asks at once.
  for (; newest_ < number; ++newest_) lost_.emplace(newest_, Clock::time_point());
  newest_ = std::max(newest_, number + 1);
  hand_on();
  ask_for_lost();
}

void SrtSession::hand_on() {
  while (!waiting_.empty()) {
    auto& [number, packet] = *waiting_.begin();
    // Behind a gap the first waiting packet is held until it has been here for the agreed latency.
    // Then the missing numbers before it are given up, and next_ moves past them, so that
    // latecomers are dropped.
    if (number != next_ && Clock::now() - packet.arrived < agreement_.latency) return;
    lost_.erase(lost_.begin(), lost_.lower_bound(number));
    next_ = number + 1;
    if (!packet.payload.empty()) sink_(packet.payload);
    waiting_.erase(waiting_.begin());
  }
}

void SrtSession::ask_for_lost() {
  const auto now = Clock::now();
  // A repeated question waits until an answer could have come: 100 ms + 4 * 50 ms = 300 ms with
  // the starting values, and never under 20 ms.
  const auto again = std::max<microseconds>(round_trip_ + 4 * variance_, 20ms);
  SrtLosses losses;
  for (auto& [number, asked] : lost_) {
    if (asked != Clock::time_point() && now - asked < again) continue;
    asked = now;
    const uint32_t short_number = static_cast<uint32_t>(number) & srt_number_mask;
    // Neighbours merge into one range: 10, 11 and 12 are reported as the pair 10 to 12.
    if (!losses.empty() && next_srt_number(losses.back().second) == short_number) {
      losses.back().second = short_number;
    } else if (losses.size() < 150) {  // what fits into a datagram
      losses.emplace_back(short_number, short_number);
    }
  }
  if (!losses.empty()) send(SrtControl::LossReport, 0, build_srt_loss_report(losses));
}

void SrtSession::take_control(const SrtControlPacket& packet) {
  switch (packet.type) {
    case SrtControl::Shutdown: ended_ = true; break;
    case SrtControl::AckAck:
      if (const auto sent = unanswered_.find(packet.info); sent != unanswered_.end()) {
        const auto took = std::chrono::duration_cast<microseconds>(heard_ - sent->second);
        // The variance comes first, as it needs the old round trip. From 100 ms and 50 ms, an
        // answer after 20 ms gives a variance of 57.5 ms and a round trip of 90 ms.
        variance_ = (3 * variance_ + std::chrono::abs(took - round_trip_)) / 4;
        round_trip_ = (7 * round_trip_ + took) / 8;
        unanswered_.erase(unanswered_.begin(), std::next(sent));
      }
      break;
    case SrtControl::DropRequest:  // the sender no longer has them
      if (packet.content.size() >= 8) {
        const int32_t last = srt_distance(static_cast<uint32_t>(next_) & srt_number_mask, u32_at(packet.content, 4) & srt_number_mask);
        if (last >= 0 && static_cast<uint64_t>(last) < most_ahead) {
          const uint64_t end = next_ + static_cast<uint64_t>(last) + 1;
          const int32_t first = srt_distance(static_cast<uint32_t>(next_) & srt_number_mask, u32_at(packet.content, 0) & srt_number_mask);
          // Only numbers from next_ on are taken out. They are no longer asked for or held against
          // the acknowledgement, but hand_on still waits out the latency at the gap.
          lost_.erase(lost_.lower_bound(next_ + static_cast<uint64_t>(std::max(first, 0))), lost_.lower_bound(end));
        }
      }
      break;
    case SrtControl::User:
      if (packet.subtype == static_cast<uint16_t>(SrtExtensionType::KeyRequest) && agreement_.crypto &&
          agreement_.crypto->take_key_message(agreement_.passphrase, packet.content)) {
        // The sender's message goes back unchanged as the answer, and only if the key was
        // accepted.
        send(SrtControl::User, 0, packet.content, static_cast<uint16_t>(SrtExtensionType::KeyResponse));
      }
      break;
    default: break;
  }
}

void SrtSession::look_after_line() {
  hand_on();
  ask_for_lost();
  const auto now = Clock::now();
  // The first number still missing; everything before it has come or been given up.
  const uint64_t complete = lost_.empty() ? newest_ : lost_.begin()->first;
  // An unchanged number is acknowledged again only while an earlier acknowledgement stays
  // unanswered for too long.
  const bool due = complete != acknowledged_ || (complete != 0 && !unanswered_.empty() && now - acknowledged_at_ > round_trip_ + 4 * variance_);
  if (due && now - acknowledged_at_ >= acknowledge_every) {
    acknowledged_ = complete;
    acknowledged_at_ = now;
    if (unanswered_.size() > 100) unanswered_.clear();
    unanswered_.emplace(++acknowledgement_, now);
    SrtAck ack;
    ack.next_number = static_cast<uint32_t>(complete) & srt_number_mask;
    ack.round_trip = static_cast<uint32_t>(round_trip_.count());
    ack.round_trip_variance = static_cast<uint32_t>(variance_.count());
    // Never less than 2: with 10,000 packets waiting it is 8192 - 8190.
    ack.free_packets = static_cast<uint32_t>(most_ahead / 2 - std::min<uint64_t>(waiting_.size(), most_ahead / 2 - 2));
    send(SrtControl::Ack, acknowledgement_, build_srt_ack(ack));
  }
  if (now - spoken_ > keep_alive_every) send(SrtControl::KeepAlive, 0, Bytes(4, 0));
}

}  // namespace zuno
