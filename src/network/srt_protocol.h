#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/result.h"
#include "network/bytes.h"

namespace zuno {

// SRT as bytes, for sender and receiver and without a socket: the handshake and its extensions, control packets, the
// head of data packets, loss lists, and the words for a refusal. How it is encrypted stands in srt_crypto.h.

inline constexpr size_t srt_header_size = 16;
inline constexpr size_t srt_payload_size = 1316;  // seven packets of a transport stream
inline constexpr size_t srt_largest_packet = 1500;

// Packets are numbered with 31 bits and begin again at 0.
inline constexpr uint32_t srt_number_mask = 0x7FFFFFFF;
inline uint32_t next_srt_number(uint32_t number) { return (number + 1) & srt_number_mask; }
// How far `to` lies after `from`; negative when before.
inline int32_t srt_distance(uint32_t from, uint32_t to) { return static_cast<int32_t>((to - from) << 1) >> 1; }

// --- Handshake ---

inline constexpr uint16_t srt_marker = 0x4A17;  // in the extension field of a listener's first answer
inline constexpr uint32_t srt_induction = 1;
inline constexpr uint32_t srt_conclusion = 0xFFFFFFFF;

struct SrtHandshake {
  uint32_t version = 5;
  uint16_t encryption = 0;  // key length / 8
  uint16_t extension = 0;   // which extensions follow: SrtExtensionFlag
  uint32_t first_number = 0;
  uint32_t type = srt_conclusion;  // or the code of a refusal, from 1000 on
  uint32_t socket = 0;
  uint32_t cookie = 0;
  Bytes extensions;
};
enum SrtExtensionFlag : uint16_t { SrtHasHandshake = 1, SrtHasKey = 2, SrtHasConfig = 4 };

// The content of a handshake packet (see build_srt_control).
Bytes build_srt_handshake(const SrtHandshake& handshake);
// Of a whole datagram; nothing when it is something else.
std::optional<SrtHandshake> read_srt_handshake(ByteView datagram);

enum class SrtExtensionType : uint16_t { Request = 1, Response = 2, KeyRequest = 3, KeyResponse = 4, StreamId = 5 };
struct SrtExtension {
  SrtExtensionType type;
  Bytes content;  // whole words of 4 bytes
};
void append_srt_extension(SrtExtensionType type, ByteView content, Bytes& out);
std::vector<SrtExtension> read_srt_extensions(ByteView extensions);
const SrtExtension* find_srt_extension(const std::vector<SrtExtension>& extensions, SrtExtensionType type);

// What both sides say of themselves in Request and Response.
inline constexpr uint32_t srt_version = 0x00010501;
inline constexpr uint32_t srt_version_with_gcm = 0x00010505;
struct SrtAbilities {
  uint32_t version = srt_version;
  uint32_t flags = 0x3F;
  uint16_t receiver_delay = 0, sender_delay = 0;  // ms
};
Bytes build_srt_abilities(const SrtAbilities& abilities);
std::optional<SrtAbilities> read_srt_abilities(ByteView content);

// A text as the stream id carries it: whole words, each with its bytes in reverse order.
Bytes encode_srt_words(std::string_view text);
std::string decode_srt_words(ByteView words);

// A single word in place of a key message answers a KeyRequest that failed. Receivers in use write it low byte first.
enum class SrtKeyState : uint32_t { NoSecret = 3, BadSecret = 4, BadCipher = 5 };
Bytes build_srt_key_state(SrtKeyState state);
// Nothing for a key message.
std::optional<SrtKeyState> read_srt_key_state(ByteView key_response);

// Why a handshake was refused, in a sentence with the code behind it.
inline constexpr uint32_t srt_refused_secret = 1010, srt_refused_unencrypted = 1011, srt_refused_cipher = 1017;
std::string describe_srt_rejection(uint32_t code);

// --- Control packets ---

enum class SrtControl : uint16_t {
  Handshake = 0,
  KeepAlive = 1,
  Ack = 2,
  LossReport = 3,
  Shutdown = 5,
  AckAck = 6,
  DropRequest = 7,
  User = 0x7FFF,  // its subtype is an SrtExtensionType: a new key during the connection
};
Bytes build_srt_control(SrtControl type, uint32_t info, uint32_t time, uint32_t destination, ByteView content,
                        uint16_t subtype = 0);

struct SrtControlPacket {
  SrtControl type;
  uint16_t subtype;
  uint32_t info;  // of an Ack its own number, which the AckAck returns
  ByteView content;
};
// Nothing for a data packet or one that is cut off.
std::optional<SrtControlPacket> read_srt_control(ByteView datagram);

struct SrtAck {
  uint32_t next_number = 0;  // everything before it has arrived
  // Only a full acknowledgement has more than that, and only that one is answered with an AckAck.
  uint32_t round_trip = 100'000, round_trip_variance = 50'000;  // µs
  uint32_t free_packets = 8192;
  uint32_t packets_per_second = 0, link_packets_per_second = 0, bytes_per_second = 0;
};
Bytes build_srt_ack(const SrtAck& ack);
std::optional<SrtAck> read_srt_ack(ByteView content);

// Lost packets as ranges, first and last included.
using SrtLosses = std::vector<std::pair<uint32_t, uint32_t>>;
Bytes build_srt_loss_report(const SrtLosses& losses);
SrtLosses read_srt_loss_report(ByteView content);

// --- Data packets ---

enum class SrtKey : uint8_t { None = 0, Even = 1, Odd = 2 };
struct SrtData {
  uint32_t number = 0;
  uint32_t message = 1;  // 26 bits, never 0
  SrtKey key = SrtKey::None;
  bool again = false;  // sent once more after a loss
  uint32_t time = 0;   // µs since the sender's socket was opened
  uint32_t destination = 0;
};
// Every payload is one message of its own, delivered in any order.
Bytes build_srt_data_header(const SrtData& data);
// Nothing for a control packet or one that is cut off. The payload follows the header.
std::optional<SrtData> read_srt_data_header(ByteView datagram);
// Marks a packet that was built before as sent again.
void mark_srt_repeat(Bytes& packet);

// --- Options of an address ---

// Whether AES-GCM is asked for.
Result<bool> parse_srt_cryptomode(std::string_view value);
// 24, 32, or 16 for everything else.
int parse_srt_key_length(std::string_view value);

}  // namespace zuno
