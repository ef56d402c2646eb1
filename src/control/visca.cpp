/*
 * Builds the bytes of VISCA camera commands and recognises replies to them. visca_packets() turns
 * one command into one or more packets, led by the camera's address; for VISCA over IP,
 * frame_visca_over_ip() puts a header with a running number before each. The functions keep no
 * state, so the caller counts the numbers and sends the packets.
 */
#include "control/visca.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace zuno {
namespace {

constexpr float standing = 0.01f;  // slower than this is a stick at rest

// Drops the sign, which direction() handles, and caps the speed at 1: -0.5 of 24 gives 12, and 3
// gives 24.
uint8_t speed_step(float speed, int fastest) {
  return static_cast<uint8_t>(std::lround(std::min(1.0f, std::abs(speed)) * static_cast<float>(fastest)));
}

// 3 is "stand still".
uint8_t direction(float speed, uint8_t when_positive, uint8_t when_negative) {
  return speed > standing ? when_positive : speed < -standing ? when_negative : 3;
}

// Visitor for PtzCmd: std::visit compiles only if every kind of command has an overload here.
struct PacketWriter {
  uint8_t head;

  std::vector<ViscaPacket> operator()(const PtzMove& move) const {
    // Speeds start at 1 in VISCA, while 0.02 of 24 rounds to 0. An axis at rest also sends 1 and
    // stands still through its direction: pan 0.5 with tilt 0 gives speeds 12 and 1, directions 2
    // and 3.
    const uint8_t pan = std::max<uint8_t>(speed_step(move.pan, 24), 1);
    const uint8_t tilt = std::max<uint8_t>(speed_step(move.tilt, 20), 1);
    return {{head, 0x01, 0x06, 0x01, pan, tilt, direction(move.pan, 2, 1), direction(move.tilt, 1, 2), 0xFF}};
  }
  std::vector<ViscaPacket> operator()(const PtzZoom& zoom) const {
    // The high digit is the way and the low one the speed from 0 to 7, so 0.5 gives 0x24 and -0.5
    // gives 0x34. Speed 0 still zooms, at its slowest; only a whole byte of 0 stops.
    const uint8_t way = zoom.speed > standing ? 0x20 : zoom.speed < -standing ? 0x30 : 0;
    return {{head, 0x01, 0x04, 0x07, static_cast<uint8_t>(way ? way + speed_step(zoom.speed, 7) : 0), 0xFF}};
  }
  std::vector<ViscaPacket> operator()(const PtzStop&) const {
    // Pan and tilt stop with one packet, zoom with another.
    return {{head, 0x01, 0x06, 0x01, 0x01, 0x01, 0x03, 0x03, 0xFF}, {head, 0x01, 0x04, 0x07, 0x00, 0xFF}};
  }
  std::vector<ViscaPacket> operator()(const PtzHome&) const { return {{head, 0x01, 0x06, 0x04, 0xFF}}; }
  std::vector<ViscaPacket> operator()(const PtzRecall& recall) const { return {memory(0x02, recall.preset)}; }
  std::vector<ViscaPacket> operator()(const PtzSave& save) const { return {memory(0x01, save.preset)}; }
  std::vector<ViscaPacket> operator()(const PtzAutoFocus&) const { return {{head, 0x01, 0x04, 0x38, 0x02, 0xFF}}; }

  ViscaPacket memory(uint8_t what, uint8_t preset) const {
    // Presets above 127 all become 127, for saving and recalling alike.
    return {head, 0x01, 0x04, 0x3F, what, std::min<uint8_t>(preset, 127), 0xFF};
  }
};

}  // namespace

std::vector<ViscaPacket> visca_packets(uint8_t address, const PtzCmd& cmd) {
  // Addresses run from 1 to 7, giving 0x81 to 0x87; 0 is sent as 1, and 9 as 7.
  const auto head = static_cast<uint8_t>(0x80 + std::clamp<int>(address, 1, 7));
  return std::visit(PacketWriter{head}, cmd);
}

ViscaPacket frame_visca_over_ip(std::span<const uint8_t> packet, uint32_t number) {
  const auto byte = [](size_t value, int shift) { return static_cast<uint8_t>(value >> shift); };
  // Length and number go highest byte first: 6 bytes with number 258 give 01 00 00 06 00 00 01 02.
  const std::array<uint8_t, 8> head{0x01, 0x00, byte(packet.size(), 8), byte(packet.size(), 0),
                                    byte(number, 24), byte(number, 16), byte(number, 8), byte(number, 0)};
  ViscaPacket framed(head.size() + packet.size());
  std::ranges::copy(packet, std::ranges::copy(head, framed.begin()).out);
  return framed;
}

std::span<const uint8_t> visca_number_reset() {
  // Static, so the returned span stays valid.
  static constexpr std::array<uint8_t, 9> reset{0x02, 0x00, 0x00, 0x01, 0x00, 0x00, 0x00, 0x01, 0x01};
  return reset;
}

bool is_wrong_number_reply(std::span<const uint8_t> datagram) {
  return datagram.size() >= 10 && datagram[0] == 0x02 && datagram[1] == 0x01 && datagram[8] == 0x0F &&
         datagram[9] == 0x01;
}

bool is_command_reply(std::span<const uint8_t> datagram) {
  // A reply over IP has eight header bytes to skip; a bare one starts at 0x90 or above, so a first
  // byte of 0x01 tells them apart.
  const auto reply = datagram.size() > 8 && datagram[0] == 0x01 ? datagram.subspan(8) : datagram;
  // 4 is an acknowledgement and 6 an error, so a refused command counts as answered too. A
  // completion, 5, does not.
  return reply.size() >= 3 && reply[0] >= 0x90 && (reply[1] >> 4 == 4 || reply[1] >> 4 == 6);
}

}  // namespace zuno
