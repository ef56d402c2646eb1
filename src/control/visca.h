#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "model/ptz_cmd.h"

namespace zuno {

// VISCA, the language of remote-controlled cameras: each packet begins with the receiver's address and ends with FF.

using ViscaPacket = std::vector<uint8_t>;

// Stop is two packets, everything else one. Addresses are 1 to 7; others are taken as the nearest.
std::vector<ViscaPacket> visca_packets(uint8_t address, const PtzCmd& cmd);

// The datagram that carries a packet to a camera that counts what it receives.
ViscaPacket frame_visca_over_ip(std::span<const uint8_t> packet, uint32_t number);
// Makes such a camera begin to count anew, and whether it says that a packet had the wrong number.
std::span<const uint8_t> visca_number_reset();
bool is_wrong_number_reply(std::span<const uint8_t> datagram);
// What every camera says first to a packet, numbered or not: that it takes or refuses it. That it has carried it out comes
// later, or never.
bool is_command_reply(std::span<const uint8_t> datagram);

}  // namespace zuno
