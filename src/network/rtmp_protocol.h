#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "base/result.h"
#include "network/bytes.h"

namespace zuno {

// RTMP as bytes, for both sides of a connection and without a socket: the address, the handshake, messages cut into
// chunks and put together again, and the values of commands. Everything read comes from a stranger and is bounded.

struct RtmpAddress {
  std::string host;
  uint16_t port = 1935;
  bool tls = false;
  std::string path;  // what follows the host's "/", with its query, without "/" at the end

  bool operator==(const RtmpAddress&) const = default;
};
Result<RtmpAddress> parse_rtmp_url(std::string_view url);

// A port as addresses write it: decimal, perhaps with a "+". "bad port" for everything else.
Result<uint16_t> parse_port(std::string_view text);

// --- Values (AMF0) ---

struct AmfValue;
struct AmfNull {
  bool operator==(const AmfNull&) const = default;
};
struct AmfUndefined {
  bool operator==(const AmfUndefined&) const = default;
};
using AmfObject = std::vector<std::pair<std::string, AmfValue>>;

// An array with names (ECMA array) is read as an object.
struct AmfValue : std::variant<AmfNull, AmfUndefined, double, bool, std::string, AmfObject> {
  using variant::variant;
  AmfValue(const char* text) : variant(std::string(text)) {}
  AmfValue(int number) : variant(static_cast<double>(number)) {}
  AmfValue(uint32_t number) : variant(static_cast<double>(number)) {}
};
using AmfValues = std::vector<AmfValue>;

void encode_amf0(const AmfValue& value, Bytes& out);
// The values from the beginning up to the first that is unknown, cut off or nested deeper than 16.
AmfValues decode_amf0(ByteView payload);

// Of the first object that has such a text.
std::optional<std::string> find_amf0_text_property(const AmfValues& values, std::string_view name);
// The text or the number at a place among the values; empty or 0 when something else stands there.
std::string amf0_text(const AmfValues& values, size_t place);
double amf0_number(const AmfValues& values, size_t place);

// --- Messages ---

enum class RtmpType : uint8_t {
  ChunkSize = 1,
  Acknowledgement = 3,
  UserControl = 4,
  WindowSize = 5,
  PeerBandwidth = 6,
  Audio = 8,
  Video = 9,
  Data = 18,
  Command = 20,
};
enum class RtmpChunkStream : uint8_t { Control = 2, Command = 3, Audio = 4, Video = 6 };

inline constexpr size_t largest_rtmp_command = 64 << 10;
inline constexpr uint32_t rtmp_chunk_size = 4096;  // of everything we send; say so with rtmp_chunk_size_message first

struct RtmpMessage {
  RtmpType type{};
  uint32_t stream = 0;
  uint32_t time = 0;  // ms
  Bytes payload;
};

Bytes encode_rtmp_chunks(RtmpChunkStream chunk_stream, uint32_t time, RtmpType type, uint32_t stream, ByteView payload);
Bytes rtmp_chunk_size_message();
// A command with its name, its transaction number and what else belongs to it.
Bytes encode_rtmp_command(uint32_t stream, const AmfValues& values);
// The pong for a ping; nothing for every other message.
std::optional<Bytes> answer_user_control(const RtmpMessage& message);

// Puts messages together from what arrives. The sender's chunk size is applied, not handed out.
class RtmpReader {
 public:
  void add(ByteView received) { append(input_, received); }

  // The next whole message (never above 16 MiB), or nothing until more has arrived. After an error the connection is of
  // no use: chunks of size 0, or more than anybody sends who means well.
  Result<std::optional<RtmpMessage>> next();
  // From a stranger nothing longer than a command is taken.
  void trust(bool trusted) { trusted_ = trusted; }

 private:
  struct ChunkStream {
    RtmpMessage message;  // its payload grows
    uint32_t length = 0;
    uint32_t step = 0;      // added to the time when a message has no time of its own
    bool extended = false;  // the time did not fit into 24 bits
  };
  Result<bool> read_chunk();

  Bytes input_;
  size_t used_ = 0;  // bytes of input_ that are read
  std::map<uint32_t, ChunkStream> streams_;
  uint32_t chunk_size_ = 128;
  bool trusted_ = true;
  std::optional<RtmpMessage> complete_;
};

// --- Handshake ---
// The client sends its hello (1537 bytes), the server answers with 3073, the client returns the server's block (1536).

inline constexpr size_t rtmp_block_size = 1536;
inline constexpr size_t rtmp_client_hello_size = 1 + rtmp_block_size;
inline constexpr size_t rtmp_server_hello_size = 1 + 2 * rtmp_block_size;

Bytes rtmp_client_hello();
// To a client's hello. "not an RTMP client (version N)" when it speaks something else.
Result<Bytes> rtmp_server_hello(ByteView client_hello);
// What the client returns to the server's hello.
Result<Bytes> rtmp_client_reply(ByteView server_hello);

}  // namespace zuno
