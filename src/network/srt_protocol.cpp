/*
 * Turns SRT packets and their contents into bytes and back: handshakes with their extensions,
 * acknowledgements, loss reports and the headers of control and data packets. Numbers go out high
 * byte first, and the top bit of the first byte tells control packets from data packets. The
 * builders return new byte buffers; the readers check the length before they read and return an
 * empty optional, or the entries found so far, when the input is too short. There is no state
 * here, so calls need no order, but a control packet's content is a view into the datagram it was
 * read from.
 */
#include "network/srt_protocol.h"

#include <algorithm>

#include "base/strings.h"
#include "base/text.h"

namespace zuno {

namespace {

constexpr uint32_t control_bit = 0x80000000;
constexpr size_t handshake_size = 48;
constexpr uint32_t packet_limit = 1500, flow_window = 8192;

// Second word of a data packet: one whole message (C...), its key, whether it is sent again, its message number.
constexpr uint32_t whole_message = 0xC0000000, sent_again = 0x04000000, message_mask = 0x03FFFFFF;
constexpr int key_shift = 27;
// The limit for one range in a received report: it may span at most 65536 numbers.
constexpr size_t largest_loss_range = 0x10000;

}  // namespace

// The offsets here must match read_srt_handshake: the type ends up at 20, the socket at 24 and the
// cookie at 28. The packet limit and flow window at 12 and 16 are sent but not read back.
Bytes build_srt_handshake(const SrtHandshake& handshake) {
  Bytes out;
  append_number<4>(out, handshake.version);
  append_number<2>(out, handshake.encryption);
  append_number<2>(out, handshake.extension);
  append_number<4>(out, handshake.first_number);
  append_number<4>(out, packet_limit);
  append_number<4>(out, flow_window);
  append_number<4>(out, handshake.type);
  append_number<4>(out, handshake.socket);
  append_number<4>(out, handshake.cookie);
  out.resize(handshake_size, 0);  // the peer's address, which nobody reads
  append(out, handshake.extensions);
  return out;
}

std::optional<SrtHandshake> read_srt_handshake(ByteView datagram) {
  const auto packet = read_srt_control(datagram);
  // Other packets end here too, which is how the receivers use this function to tell handshakes
  // from the rest.
  if (!packet || packet->type != SrtControl::Handshake || packet->content.size() < handshake_size) return {};
  const ByteView body = packet->content;
  SrtHandshake handshake;
  handshake.version = u32_at(body, 0);
  handshake.encryption = u16_at(body, 4);
  handshake.extension = u16_at(body, 6);
  handshake.first_number = u32_at(body, 8) & srt_number_mask;
  handshake.type = u32_at(body, 20);
  handshake.socket = u32_at(body, 24);
  handshake.cookie = u32_at(body, 28);
  // Copied, so the result stays good when the receive buffer is written over.
  handshake.extensions.assign(body.begin() + handshake_size, body.end());
  return handshake;
}

// The size is given in words of 4 bytes: 12 bytes of abilities get the size 3 and take 16 bytes
// with the head. Bytes beyond the last whole word are dropped, so text has to be padded first, as
// encode_srt_words does.
void append_srt_extension(SrtExtensionType type, ByteView content, Bytes& out) {
  append_number<2>(out, static_cast<uint16_t>(type));
  append_number<2>(out, content.size() / 4);
  append(out, content.first(content.size() / 4 * 4));
}

std::vector<SrtExtension> read_srt_extensions(ByteView extensions) {
  std::vector<SrtExtension> found;
  while (extensions.size() >= 4) {
    const size_t size = size_t{u16_at(extensions, 2)} * 4;
    // A block that claims more than is left ends the reading; those before it are kept.
    if (extensions.size() < 4 + size) break;
    const ByteView content = extensions.subspan(4, size);
    found.push_back({static_cast<SrtExtensionType>(u16_at(extensions, 0)), Bytes(content.begin(), content.end())});
    extensions = extensions.subspan(4 + size);
  }
  return found;
}

// Returns the first match as a pointer into the vector, or null; it must not outlive the vector.
const SrtExtension* find_srt_extension(const std::vector<SrtExtension>& extensions, SrtExtensionType type) {
  const auto found = std::ranges::find(extensions, type, &SrtExtension::type);
  return found == extensions.end() ? nullptr : &*found;
}

Bytes build_srt_abilities(const SrtAbilities& abilities) {
  Bytes out;
  append_number<4>(out, abilities.version);
  append_number<4>(out, abilities.flags);
  append_number<2>(out, abilities.receiver_delay);
  append_number<2>(out, abilities.sender_delay);
  return out;
}

std::optional<SrtAbilities> read_srt_abilities(ByteView content) {
  // Longer content is accepted, and what follows the first 12 bytes is ignored.
  if (content.size() < 12) return {};
  return SrtAbilities{u32_at(content, 0), u32_at(content, 4), u16_at(content, 8), u16_at(content, 10)};
}

// Text travels with the bytes of each word reversed and zeros filling the last word: "abcde"
// becomes "dcba", three zero bytes and "e".
Bytes encode_srt_words(std::string_view text) {
  Bytes words(text.begin(), text.end());
  words.resize((words.size() + 3) / 4 * 4, 0);
  for (size_t i = 0; i < words.size(); i += 4) std::reverse(words.begin() + i, words.begin() + i + 4);
  return words;
}

// Reads each word backwards, which undoes encode_srt_words, and cuts at the first zero to drop the
// padding. A rest shorter than a word is ignored.
std::string decode_srt_words(ByteView words) {
  std::string text;
  for (size_t i = 0; i + 4 <= words.size(); i += 4) {
    for (size_t k = 4; k-- > 0;) text += static_cast<char>(words[i + k]);
  }
  return text.substr(0, text.find('\0'));
}

Bytes build_srt_key_state(SrtKeyState state) { return {static_cast<uint8_t>(state), 0, 0, 0}; }

std::optional<SrtKeyState> read_srt_key_state(ByteView key_response) {
  if (key_response.size() != 4) return {};
  // All states are small: whichever end holds one is the low one.
  const uint32_t word = u32_at(key_response, 0);
  // The bytes 03 00 00 00 read as 0x03000000, which is above 0xFFFF and is swapped to 3; 00 00 00
  // 03 is 3 already.
  return static_cast<SrtKeyState>(word > 0xFFFF ? __builtin_bswap32(word) : word);
}

std::string describe_srt_rejection(uint32_t code) {
  // Codes from 2000 up belong to the application, so they have no fixed text and are told by
  // number.
  if (code >= 2000) return trf("rejected by the application (code {})", "ứng dụng bên nhận từ chối (mã {})", code);
  struct Reason {
    uint32_t code;
    std::string_view english, vietnamese;
  };
  static constexpr Reason reasons[] = {
      {1001, "the receiver has a system error", "bên nhận gặp lỗi hệ thống"},
      {1002, "rejected by the receiver", "bên nhận từ chối"},
      {1003, "the receiver is out of resources", "bên nhận hết tài nguyên"},
      {1004, "the receiver did not understand the request", "bên nhận không hiểu yêu cầu"},
      {1005, "too many senders are waiting", "quá nhiều bên gửi đang chờ"},
      {1007, "the receiver is closing", "bên nhận đang đóng"},
      {1008, "the receiver wants another SRT version", "bên nhận cần phiên bản SRT khác"},
      {srt_refused_secret, "wrong passphrase", "sai mật khẩu"},
      {srt_refused_unencrypted, "only one side has a passphrase", "chỉ một bên có mật khẩu"},
      {1012, "the receiver wants another transmission mode", "bên nhận cần chế độ truyền khác"},
      {1013, "the receiver wants another congestion control", "bên nhận cần cách điều tiết khác"},
      {1014, "the receiver wants a packet filter", "bên nhận cần bộ lọc gói tin"},
      {1015, "the receiver wants a group connection", "bên nhận cần kết nối nhóm"},
      {1016, "the receiver ran out of time", "bên nhận hết thời gian chờ"},
      {srt_refused_cipher, "the receiver uses another cipher", "bên nhận dùng kiểu mã hóa khác"},
  };
  const auto reason = std::ranges::find(reasons, code, &Reason::code);
  if (reason == std::end(reasons)) return trf("unknown reason, code {}", "không rõ lý do, mã {}", code);
  return trf("{}, code {}", "{}, mã {}", tr(reason->english, reason->vietnamese), code);
}

Bytes build_srt_control(SrtControl type, uint32_t info, uint32_t time, uint32_t destination, ByteView content,
                        uint16_t subtype) {
  Bytes out;
  out.reserve(srt_header_size + content.size());
  // The type sits in the upper half below the control bit and the subtype in the lower half: type
  // 3 with subtype 0 gives 0x80030000.
  append_number<4>(out, control_bit | static_cast<uint32_t>(type) << 16 | subtype);
  append_number<4>(out, info);
  append_number<4>(out, time);
  append_number<4>(out, destination);
  append(out, content);
  return out;
}

std::optional<SrtControlPacket> read_srt_control(ByteView datagram) {
  if (datagram.size() < srt_header_size || !(datagram[0] & 0x80)) return {};
  // The mask takes the control bit off the type again. Time and destination are not returned; a
  // caller that needs the destination reads it at offset 12.
  return SrtControlPacket{static_cast<SrtControl>(u16_at(datagram, 0) & 0x7FFF), u16_at(datagram, 2),
                          u32_at(datagram, 4), datagram.subspan(srt_header_size)};
}

Bytes build_srt_ack(const SrtAck& ack) {
  Bytes out;
  for (uint32_t word : {ack.next_number, ack.round_trip, ack.round_trip_variance, ack.free_packets,
                        ack.packets_per_second, ack.link_packets_per_second, ack.bytes_per_second}) {
    append_number<4>(out, word);
  }
  return out;
}

std::optional<SrtAck> read_srt_ack(ByteView content) {
  // Only the number is required; an acknowledgement may end after any of the later fields.
  if (content.size() < 4) return {};
  SrtAck ack{.next_number = u32_at(content, 0) & srt_number_mask};
  uint32_t* fields[] = {&ack.round_trip,         &ack.round_trip_variance,     &ack.free_packets,
                        &ack.packets_per_second, &ack.link_packets_per_second, &ack.bytes_per_second};
  // Field i lies at 4 + 4 * i and needs 8 + 4 * i bytes: content of 16 bytes fills the first
  // three, and the others keep their defaults.
  for (size_t i = 0; i < std::size(fields) && content.size() >= 8 + 4 * i; ++i) *fields[i] = u32_at(content, 4 + 4 * i);
  return ack;
}

// A single number takes one word and a range two: the losses 5 to 5 and 8 to 10 become 00000005,
// 80000008, 0000000A.
Bytes build_srt_loss_report(const SrtLosses& losses) {
  Bytes out;
  for (const auto& [first, last] : losses) {
    if (first != last) append_number<4>(out, control_bit | first);  // a range: the last one follows
    append_number<4>(out, last);
  }
  return out;
}

SrtLosses read_srt_loss_report(ByteView content) {
  SrtLosses losses;
  for (size_t i = 0; i + 4 <= content.size(); i += 4) {
    const uint32_t first = u32_at(content, i);
    // Without the top bit the word is a single number, stored as a range with equal ends.
    if (!(first & control_bit)) {
      losses.emplace_back(first, first);
      continue;
    }
    // Steps on to the end of the range, which the loop must not read again as a number of its own;
    // a range cut off before it is dropped.
    i += 4;
    if (i + 4 > content.size()) break;
    const uint32_t begin = first & srt_number_mask, end = u32_at(content, i) & srt_number_mask;
    const int32_t distance = srt_distance(begin, end);
    // Ranges that run backwards or are too long are skipped, and the reading goes on with the next
    // entry.
    if (distance >= 0 && distance < static_cast<int32_t>(largest_loss_range)) losses.emplace_back(begin, end);
  }
  return losses;
}

Bytes build_srt_data_header(const SrtData& data) {
  Bytes out;
  // Room for a whole packet, so the payload can be appended without another allocation.
  out.reserve(srt_largest_packet);
  // The mask also keeps the top bit clear, by which read_srt_data_header knows a data packet. The
  // message number below is cut to 26 bits, so it starts again at 0 after 0x03FFFFFF.
  append_number<4>(out, data.number & srt_number_mask);
  append_number<4>(out, whole_message | static_cast<uint32_t>(data.key) << key_shift | (data.again ? sent_again : 0) |
                            (data.message & message_mask));
  append_number<4>(out, data.time);
  append_number<4>(out, data.destination);
  return out;
}

std::optional<SrtData> read_srt_data_header(ByteView datagram) {
  if (datagram.size() < srt_header_size || (datagram[0] & 0x80)) return {};
  const uint32_t word = u32_at(datagram, 4);
  return SrtData{.number = u32_at(datagram, 0),
                 .message = word & message_mask,
                 .key = static_cast<SrtKey>(word >> key_shift & 3),
                 .again = (word & sent_again) != 0,
                 .time = u32_at(datagram, 8),
                 .destination = u32_at(datagram, 12)};
}

// Byte 4 is the high byte of the second word, so the bit can be set in a finished packet. This
// works after encryption too, because SrtCrypto clears it before it authenticates the header.
void mark_srt_repeat(Bytes& packet) { packet[4] |= sent_again >> 24; }

// True means AES-GCM. An empty value and "auto" choose AES-CTR, upper and lower case are the same,
// and anything unknown is an error.
Result<bool> parse_srt_cryptomode(std::string_view value) {
  const std::string mode = lower_ascii(value);
  if (mode == "2" || mode == "gcm" || mode == "aes-gcm") return true;
  if (mode.empty() || mode == "0" || mode == "1" || mode == "auto" || mode == "ctr" || mode == "aes-ctr") return false;
  return fail(tr("cryptomode must be 1 (AES-CTR) or 2 (AES-GCM)", "cryptomode phải là 1 (AES-CTR) hoặc 2 (AES-GCM)"));
}

// Anything but exactly "24" or "32" gives 16, without an error.
int parse_srt_key_length(std::string_view value) { return value == "24" ? 24 : value == "32" ? 32 : 16; }

}  // namespace zuno
