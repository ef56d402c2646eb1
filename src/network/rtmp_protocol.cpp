/*
 * Turns RTMP into bytes and back: addresses, AMF0 values, chunked messages and the handshake
 * blocks. Received bytes wait in the reader's input; next() calls read_chunk() for one chunk at a
 * time, which adds its piece to the message of its chunk stream and puts that in complete_ once it
 * is whole. next() then hands it out, or applies it itself if it sets the chunk size. Call next()
 * until it yields nothing, since only then are the used bytes removed. Outgoing commands take the
 * other way, from values through encode_amf0 to encode_rtmp_chunks.
 */
#include "network/rtmp_protocol.h"

#include <algorithm>
#include <bit>
#include <charconv>

#include "base/strings.h"
#include "base/text.h"

namespace zuno {

namespace {

constexpr size_t most_chunk_streams = 64;
constexpr size_t most_unfinished = 32 << 20;  // bytes, of all messages that have begun
constexpr int deepest_value = 16;
constexpr uint32_t extended_time = 0xFFFFFF;
constexpr uint8_t protocol_version = 3;

// The bytes on the wire: those without a number count on from the one before, so Undefined is 6
// and End is 9.
enum class Marker : uint8_t { Number, Boolean, String, Object, Null = 5, Undefined, Array = 8, End };

void append_text(Bytes& out, std::string_view text) {
  text = text.substr(0, 0xFFFF);
  append_number<2>(out, text.size());
  out.insert(out.end(), text.begin(), text.end());
}

// Reads values from front to back. place_ never passes the end, which keeps the subtraction in
// has() from wrapping, so check with has() before each step forward. After a failed read the place
// may be in the middle of a value, and reading must not go on.
class AmfReader {
 public:
  explicit AmfReader(ByteView bytes) : bytes_(bytes) {}

  bool at_end() const { return place_ == bytes_.size(); }

  std::optional<AmfValue> value(int depth = 0) {
    // The depth bounds the recursion through object(), which a payload could otherwise drive as
    // deep as its length allows. The outermost value has depth 0.
    if (!has(1) || depth > deepest_value) return {};
    switch (static_cast<Marker>(bytes_[place_++])) {
      case Marker::Number:
        if (!has(8)) return {};
        place_ += 8;
        return std::bit_cast<double>(number_at<8>(bytes_, place_ - 8));
      case Marker::Boolean:
        if (!has(1)) return {};
        return bytes_[place_++] != 0;
      case Marker::String: {
        auto read = text();
        if (!read) return {};
        return AmfValue(std::move(*read));
      }
      case Marker::Array:
        // The announced count is skipped: like an object, an array goes on until its end mark.
        if (!has(4)) return {};
        place_ += 4;
        return object(depth);
      case Marker::Object: return object(depth);
      case Marker::Null: return AmfNull();
      case Marker::Undefined: return AmfUndefined();
      default: return {};
    }
  }

 private:
  bool has(size_t count) const { return bytes_.size() - place_ >= count; }

  std::optional<std::string> text() {
    if (!has(2)) return {};
    const size_t length = u16_at(bytes_, place_);
    if (!has(2 + length)) return {};
    const auto begin = bytes_.begin() + static_cast<ptrdiff_t>(place_ + 2);
    place_ += 2 + length;
    return std::string(begin, begin + static_cast<ptrdiff_t>(length));
  }

  std::optional<AmfValue> object(int depth) {
    AmfObject properties;
    while (true) {
      auto name = text();
      if (!name || !has(1)) return {};
      // An empty name alone does not end the object; the end mark must follow it. With another
      // marker it is a property like the rest.
      if (name->empty() && bytes_[place_] == static_cast<uint8_t>(Marker::End)) {
        ++place_;
        return AmfValue(std::move(properties));
      }
      auto read = value(depth + 1);
      if (!read) return {};
      properties.emplace_back(std::move(*name), std::move(*read));
    }
  }

  ByteView bytes_;
  size_t place_ = 0;
};

struct AmfWriter {
  Bytes& out;

  void mark(Marker marker) const { out.push_back(static_cast<uint8_t>(marker)); }
  void operator()(AmfNull) const { mark(Marker::Null); }
  void operator()(AmfUndefined) const { mark(Marker::Undefined); }
  void operator()(double number) const {
    mark(Marker::Number);
    append_number<8>(out, std::bit_cast<uint64_t>(number));
  }
  void operator()(bool yes) const {
    mark(Marker::Boolean);
    out.push_back(yes);
  }
  void operator()(const std::string& text) const {
    mark(Marker::String);
    append_text(out, text);
  }
  void operator()(const AmfObject& properties) const {
    mark(Marker::Object);
    for (const auto& [name, value] : properties) {
      append_text(out, name);
      encode_amf0(value, out);
    }
    append_text(out, "");
    mark(Marker::End);
  }
};

}  // namespace

Result<uint16_t> parse_port(std::string_view text) {
  if (text.starts_with('+')) text.remove_prefix(1);
  uint16_t port = 0;
  const auto [end, problem] = std::from_chars(text.data(), text.data() + text.size(), port);
  // from_chars stops at the first character that is no digit, so the end is compared to refuse
  // "80x"; 65536 does not fit and is refused too.
  if (text.empty() || problem != std::errc() || end != text.data() + text.size()) {
    return fail(tr("bad port", "cổng sai"));
  }
  return port;
}

Result<RtmpAddress> parse_rtmp_url(std::string_view url) {
  url = trimmed(url);
  RtmpAddress address;
  address.tls = url.starts_with("rtmps://");
  if (!address.tls && !url.starts_with("rtmp://")) {
    return fail(tr("URL must start with rtmp:// or rtmps://", "Địa chỉ phải bắt đầu bằng rtmp:// hoặc rtmps://"));
  }
  url.remove_prefix(address.tls ? 8 : 7);

  const size_t slash = std::min(url.find('/'), url.size());
  std::string_view host = url.substr(0, slash);
  std::string_view path = url.substr(std::min(slash + 1, url.size()));
  while (path.ends_with('/')) path.remove_suffix(1);
  address.path = path;

  address.port = address.tls ? 443 : 1935;
  // The last colon separates the port: [::1]:1936 gives the host ::1 and the port 1936.
  const size_t colon = host.rfind(':');
  if (colon != std::string_view::npos && !host.ends_with(']')) {  // not the colons of a bare IPv6 address in brackets
    address.port = TRY(parse_port(host.substr(colon + 1)));
    host = host.substr(0, colon);
  }
  if (host.starts_with('[') && host.ends_with(']')) host = host.substr(1, host.size() - 2);
  if (host.empty()) return fail(tr("missing host", "thiếu tên máy chủ"));
  address.host = host;
  return address;
}

void encode_amf0(const AmfValue& value, Bytes& out) {
  std::visit(AmfWriter{out}, static_cast<const AmfValue::variant&>(value));
}

AmfValues decode_amf0(ByteView payload) {
  AmfValues values;
  AmfReader reader(payload);
  while (!reader.at_end()) {
    auto value = reader.value();
    if (!value) break;
    values.push_back(std::move(*value));
  }
  return values;
}

std::optional<std::string> find_amf0_text_property(const AmfValues& values, std::string_view name) {
  for (const AmfValue& value : values) {
    const auto* properties = std::get_if<AmfObject>(&value);
    if (!properties) continue;
    const auto found = std::ranges::find(*properties, name, &AmfObject::value_type::first);
    if (found == properties->end()) continue;
    // A property of that name that is not a text does not end the search: later objects are still
    // looked at.
    if (const auto* text = std::get_if<std::string>(&found->second)) return *text;
  }
  return {};
}

std::string amf0_text(const AmfValues& values, size_t place) {
  const auto* text = place < values.size() ? std::get_if<std::string>(&values[place]) : nullptr;
  return text ? *text : std::string();
}

double amf0_number(const AmfValues& values, size_t place) {
  const auto* number = place < values.size() ? std::get_if<double>(&values[place]) : nullptr;
  return number ? *number : 0;
}

Bytes encode_rtmp_chunks(RtmpChunkStream chunk_stream, uint32_t time, RtmpType type, uint32_t stream,
                         ByteView payload) {
  const bool extended = time >= extended_time;
  Bytes out;
  // Room for the longest first header, 1 + 11 + 4 bytes, and for up to 5 bytes before each further
  // chunk, so that out need not grow.
  out.reserve(payload.size() + 16 + payload.size() / rtmp_chunk_size * 5);
  out.push_back(static_cast<uint8_t>(chunk_stream));
  append_number<3>(out, extended ? extended_time : time);
  append_number<3>(out, payload.size());
  out.push_back(static_cast<uint8_t>(type));
  for (int i = 0; i < 4; ++i) out.push_back(static_cast<uint8_t>(stream >> (8 * i)));  // the one number low byte first
  if (extended) append_number<4>(out, time);
  // 10,000 bytes go out as 4096, 4096 and 1808. Exactly 4096 stay one chunk, without an empty one
  // behind it.
  while (payload.size() > rtmp_chunk_size) {
    append(out, payload.first(rtmp_chunk_size));
    payload = payload.subspan(rtmp_chunk_size);
    out.push_back(static_cast<uint8_t>(0xC0 | static_cast<uint8_t>(chunk_stream)));
    if (extended) append_number<4>(out, time);
  }
  append(out, payload);
  return out;
}

Bytes rtmp_chunk_size_message() {
  Bytes size;
  append_number<4>(size, rtmp_chunk_size);
  return encode_rtmp_chunks(RtmpChunkStream::Control, 0, RtmpType::ChunkSize, 0, size);
}

Bytes encode_rtmp_command(uint32_t stream, const AmfValues& values) {
  Bytes payload;
  for (const AmfValue& value : values) encode_amf0(value, payload);
  return encode_rtmp_chunks(RtmpChunkStream::Command, 0, RtmpType::Command, stream, payload);
}

std::optional<Bytes> answer_user_control(const RtmpMessage& message) {
  constexpr uint16_t ping = 6, pong = 7;
  if (message.type != RtmpType::UserControl || message.payload.size() < 6 || u16_at(message.payload, 0) != ping) {
    return {};
  }
  Bytes reply;
  append_number<2>(reply, pong);
  append(reply, ByteView(message.payload).subspan(2, 4));
  return encode_rtmp_chunks(RtmpChunkStream::Control, 0, RtmpType::UserControl, 0, reply);
}

Result<std::optional<RtmpMessage>> RtmpReader::next() {
  while (TRY(read_chunk())) {
    if (!complete_) continue;
    RtmpMessage message = *std::exchange(complete_, std::nullopt);
    if (message.type != RtmpType::ChunkSize || message.payload.size() < 4) return message;
    // Holds from the next chunk on, which is why read_chunk() must not run ahead of a completed
    // message. Size 0 would let no payload through at all.
    chunk_size_ = u32_at(message.payload, 0) & 0x7FFFFFFF;
    if (chunk_size_ == 0) return fail("chunks of size 0");
  }
  input_.erase(input_.begin(), input_.begin() + static_cast<ptrdiff_t>(std::exchange(used_, 0)));
  return std::nullopt;
}

// One chunk of the input; false when it is not there in full yet: then nothing is used up.
Result<bool> RtmpReader::read_chunk() {
  const ByteView in = ByteView(input_).subspan(used_);
  if (in.empty()) return false;
  const int format = in[0] >> 6;
  uint32_t id = in[0] & 0x3F;
  size_t place = 1;
  if (id < 2) {  // the number follows, in one byte or in two
    place += id + 1;
    if (in.size() < place) return false;
    // Both forms count from 64, low byte first: the bytes 1, 5, 1 give 64 + 5 + 256 = 325.
    id = id == 0 ? 64 + in[1] : 64 + in[1] + 256u * in[2];
  }
  constexpr size_t header_sizes[] = {11, 7, 3, 0};
  const size_t header = place;
  place += header_sizes[format];
  if (in.size() < place) return false;

  const auto known = streams_.find(id);
  if (known == streams_.end() && streams_.size() >= most_chunk_streams) return fail("too many chunk streams");
  ChunkStream stream;  // what this chunk's header makes of it, without the payload
  if (known != streams_.end()) {
    stream.message = {known->second.message.type, known->second.message.stream, known->second.message.time, {}};
    stream.length = known->second.length;
    stream.step = known->second.step;
    stream.extended = known->second.extended;
  }
  // A chunk of format 3 goes on with a message only if part of it has been gathered. The other
  // formats start afresh, and what was gathered is dropped.
  const bool begins = known == streams_.end() || known->second.message.payload.empty() || format != 3;

  uint32_t time = stream.step;
  if (format < 3) {
    time = static_cast<uint32_t>(number_at<3>(in, header));
    stream.extended = time == extended_time;
  }
  if (format < 2) {
    stream.length = static_cast<uint32_t>(number_at<3>(in, header + 3));
    stream.message.type = static_cast<RtmpType>(in[header + 6]);
  }
  if (format == 0) {
    stream.message.stream = 0;
    for (size_t i = 0; i < 4; ++i) stream.message.stream |= uint32_t{in[header + 7 + i]} << (8 * i);
  }
  if (stream.extended) {
    if (in.size() < place + 4) return false;
    const uint32_t full = u32_at(in, place);
    // Some senders leave the long time out where a message goes on.
    if (begins || full == stream.step) place += 4;
    if (begins) time = full;
  }

  if (begins) {
    stream.step = time;
    // Format 0 sets the time, the others add to it: after 1000, a step of 40 gives 1040, and a
    // format 3 chunk that begins a message adds the same 40 again.
    stream.message.time = format == 0 ? time : stream.message.time + time;
  }
  // Decoded, a command takes forty times its length.
  const bool is_short = !trusted_ || stream.message.type == RtmpType::Command;
  if (is_short && stream.length > largest_rtmp_command) return fail("too long a command");
  // Counts this message with its announced length and the others with what they have gathered, so
  // that it is refused before its bytes are stored.
  size_t unfinished = stream.length;
  for (const auto& [other, waiting] : streams_) unfinished += other == id ? 0 : waiting.message.payload.size();
  if (unfinished > most_unfinished) return fail("too many long messages at once");

  const size_t gathered = begins ? 0 : known->second.message.payload.size();
  // The subtraction cannot go below zero: a message that goes on keeps its length, and a full one
  // has already been moved out. With chunks of 128, a length of 300 comes as 128, 128 and 44.
  const size_t piece = std::min<size_t>(chunk_size_, stream.length - gathered);
  if (in.size() < place + piece) return false;

  // Nothing in the reader was changed up to here, so a chunk that is not all there can be read
  // again from its first byte. A check that may return must stay above this line.
  if (!begins) stream.message.payload = std::move(known->second.message.payload);
  append(stream.message.payload, in.subspan(place, piece));
  used_ += place + piece;
  if (stream.message.payload.size() == stream.length) {
    complete_ = std::move(stream.message);
    // The empty payload marks that the next chunk begins a message; type, stream and time stay for
    // headers that leave them out.
    stream.message = {complete_->type, complete_->stream, complete_->time, {}};
  }
  streams_[id] = std::move(stream);
  return true;
}

Bytes rtmp_client_hello() {
  Bytes hello(rtmp_client_hello_size, 0);
  hello[0] = protocol_version;
  // Time and a zero word first; what fills the rest is looked at by nobody.
  for (size_t i = 9; i < hello.size(); ++i) hello[i] = static_cast<uint8_t>(i * 167 + 13);
  return hello;
}

Result<Bytes> rtmp_server_hello(ByteView client_hello) {
  if (client_hello.size() != rtmp_client_hello_size) return fail("an RTMP hello of a wrong size");
  if (client_hello[0] != protocol_version) {
    return fail(trf("not an RTMP client (version {})", "không phải bên gửi RTMP (phiên bản {})", client_hello[0]));
  }
  Bytes hello = rtmp_client_hello();
  // Version, our own block, then the client's block returned: 1 + 1536 + 1536 = 3073 bytes.
  append(hello, client_hello.subspan(1));
  return hello;
}

Result<Bytes> rtmp_client_reply(ByteView server_hello) {
  if (server_hello.size() != rtmp_server_hello_size || server_hello[0] != protocol_version) {
    return fail(tr("the server does not speak RTMP", "máy chủ không dùng giao thức RTMP"));
  }
  // The first block after the version is the server's own; the one behind it is where
  // rtmp_server_hello() puts the client's.
  const ByteView block = server_hello.subspan(1, rtmp_block_size);
  return Bytes(block.begin(), block.end());
}

}  // namespace zuno
