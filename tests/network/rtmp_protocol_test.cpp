/*
 * Checks the RTMP building blocks in memory, without a socket: addresses, AMF0 values, chunks,
 * pings and the handshake. Expected bytes are written out in hex, so writer and reader are each
 * held to the wire format and not merely to one another. Chunk tests mostly go through
 * read_slowly, which gives the reader one byte at a time and collects finished messages. Damaged
 * or greedy input must give a partial result or an error.
 */
#include "network/rtmp_protocol.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "network/hex.h"

namespace zuno {
namespace {

TEST(RtmpAddress, IsReadInAllItsForms) {
  struct Case {
    const char* url;
    RtmpAddress address;
  };
  // A missing port becomes 1935, or 443 with TLS. Spaces and one closing slash go, but a second
  // slash after the host and the query stay part of the app.
  for (const Case& c : {
           Case{"rtmp://a.example/live", {"a.example", 1935, false, "live"}},
           Case{" rtmps://a.example/live/x/ ", {"a.example", 443, true, "live/x"}},
           Case{"rtmps://a.example:+8443/app?backup=1", {"a.example", 8443, true, "app?backup=1"}},
           Case{"rtmp://[::1]:1936/live", {"::1", 1936, false, "live"}},
           Case{"rtmp://[::1]/live", {"::1", 1935, false, "live"}},
           Case{"rtmp://10.0.0.5//cam1", {"10.0.0.5", 1935, false, "/cam1"}},
           Case{"rtmp://host", {"host", 1935, false, ""}},
       }) {
    const auto address = parse_rtmp_url(c.url);
    ASSERT_TRUE(address) << c.url;
    EXPECT_EQ(*address, c.address) << c.url;
  }
  // A colon without a number is an error and does not fall back to the default port, and a port
  // must fit in 16 bits, so 70000 fails.
  for (const auto& [url, problem] : std::initializer_list<std::pair<const char*, const char*>>{
           {"RTMP://host/a", "URL must start with rtmp:// or rtmps://"},
           {"http://host/a", "URL must start with rtmp:// or rtmps://"},
           {"rtmp:///a", "missing host"},
           {"rtmp://:1935/a", "missing host"},
           {"rtmp://host:70000/a", "bad port"},
           {"rtmp://host:/a", "bad port"},
           {"rtmp://host:19x/a", "bad port"},
       }) {
    const auto address = parse_rtmp_url(url);
    ASSERT_FALSE(address) << url;
    EXPECT_EQ(address.error().text, problem) << url;
  }
}

TEST(Amf0, WritesAndReadsEveryValue) {
  const AmfValues values = {"connect", 1, AmfObject{{"app", "live"}, {"x", true}}, AmfNull(), AmfUndefined()};
  Bytes bytes;
  for (const AmfValue& value : values) encode_amf0(value, bytes);
  // Each value starts with its type: 02 text with a length of two bytes, 00 a double (3ff0... is
  // 1.0), 03 an object, 05 null, 06 undefined. Keys inside an object have no type byte, and an
  // empty key followed by 09 closes it.
  EXPECT_EQ(bytes, from_hex("02 0007 636f6e6e656374  00 3ff0000000000000"
                            "03 0003 617070 02 0004 6c697665 0001 78 01 01 0000 09"
                            "05 06"));
  EXPECT_EQ(decode_amf0(bytes), values);
  EXPECT_EQ(find_amf0_text_property(values, "app"), "live");
  // The property exists but is a boolean, so it is not found as text.
  EXPECT_EQ(find_amf0_text_property(values, "x"), std::nullopt);
}

TEST(Amf0, ReadsUpToWhatIsDamaged) {
  // Type 08 is an array with named entries. It carries a count in front, and is read as an object
  // like any other.
  const Bytes array = from_hex("08 00000001 0001 61 02 0001 62 0000 09");
  EXPECT_EQ(decode_amf0(array), (AmfValues{AmfObject{{"a", "b"}}}));
  // The text claims nine bytes and has one. The null before it is kept, the broken value is
  // dropped.
  EXPECT_EQ(decode_amf0(from_hex("05 02 0009 61")), AmfValues{AmfNull()});
  EXPECT_EQ(decode_amf0(from_hex("05 0b 00")), AmfValues{AmfNull()});

  Bytes deep;
  // Each round opens another object inside the last one. A decoder that called itself for every
  // level without a limit would run out of stack here.
  for (int i = 0; i < 100'000; ++i) append(deep, from_hex("03 0001 61"));
  EXPECT_TRUE(decode_amf0(deep).empty());
}

// What `reader` hands out when the bytes come one at a time.
std::vector<RtmpMessage> read_slowly(const Bytes& bytes) {
  RtmpReader reader;
  std::vector<RtmpMessage> messages;
  for (uint8_t byte : bytes) {
    // One byte can complete a message, so the reader is emptied after each. value() throws on a
    // protocol error, which fails the test instead of returning a short list.
    reader.add({&byte, 1});
    while (auto message = reader.next().value()) messages.push_back(std::move(*message));
  }
  return messages;
}

TEST(RtmpChunks, LongTimesStandInEveryChunk) {
  // The time fits in 24 bits and stands in the header itself. The message stream number is the one
  // field with its lowest byte first, so 1 is written 01000000.
  EXPECT_EQ(encode_rtmp_chunks(RtmpChunkStream::Audio, 0x123456, RtmpType::Audio, 1, from_hex("af01")),
            from_hex("04 123456 000002 08 01000000 af01"));

  // Two bytes more than a chunk holds, which forces a second chunk.
  const Bytes payload(rtmp_chunk_size + 2, 7);
  const Bytes bytes = encode_rtmp_chunks(RtmpChunkStream::Video, 0x01000000, RtmpType::Video, 1, payload);
  // The first chunk has a header of 12 bytes, 4 of long time and the full payload; the second has
  // 1 byte of header, the 4 bytes of time again and the last 2.
  ASSERT_EQ(bytes.size(), 12 + 4 + rtmp_chunk_size + 1 + 4 + 2);
  // ffffff says that the real time follows. The two groups 01000000 look alike but differ: the
  // first is stream 1, lowest byte first, the second is the time, highest byte first.
  EXPECT_EQ(to_hex(ByteView(bytes).first(16)),
            "06ffffff00100209"
            "01000000"
            "01000000");
  EXPECT_EQ(to_hex(ByteView(bytes).subspan(16 + rtmp_chunk_size)),
            "c6"
            "01000000"
            "0707");

  // The reader begins with chunks of 128 bytes and would look for the next header too early
  // without this message.
  Bytes stream = rtmp_chunk_size_message();
  append(stream, bytes);
  const auto messages = read_slowly(stream);
  ASSERT_EQ(messages.size(), 1u);  // the chunk size itself is not handed out
  EXPECT_EQ(messages[0].time, 0x01000000u);
  EXPECT_EQ(messages[0].stream, 1u);
  EXPECT_EQ(messages[0].payload, payload);
}

TEST(RtmpChunks, ShortHeadersRepeatWhatCameBefore) {
  // The top two bits of the first byte say how much is left out, from 0 for a full header to c0
  // for none. Low bits of 0 put the stream number in the next byte plus 64, so 06 is 70; 1 uses
  // two bytes, so 06 01 is 64 + 6 + 256 = 326.
  const auto messages =
      read_slowly(from_hex("04 0003e8 000001 08 01000000 aa"  // at 1000 ms
                           "44 000015 000002 08 bbbb"         // 21 ms later, two bytes
                           "84 000014 cccc"                   // 20 ms later
                           "c4 dddd"                          // and 20 ms more
                           "00 06 000001 000000 14 00000000"  // chunk stream 70, nothing in it
                           "01 0601 000001 000000 14 00000000"));
  // The two messages without payload are handed out as well.
  ASSERT_EQ(messages.size(), 6u);
  const uint32_t times[] = {1000, 1021, 1041, 1061, 1, 1};
  for (size_t i = 0; i < messages.size(); ++i) EXPECT_EQ(messages[i].time, times[i]) << i;
  EXPECT_EQ(to_hex(messages[3].payload), "dddd");
}

TEST(RtmpChunks, MessagesOfSeveralStreamsMayAlternate) {
  // Length 0x82 is 130 bytes: 128 fill the first chunk and two are left. The one-byte message in
  // between is finished first and therefore comes out first.
  Bytes stream = from_hex("04 000000 000082 08 01000000");
  append(stream, Bytes(128, 1));
  append(stream, from_hex("06 000000 000001 09 01000000 99  c4 0202"));
  const auto messages = read_slowly(stream);
  ASSERT_EQ(messages.size(), 2u);
  EXPECT_EQ(messages[0].type, RtmpType::Video);
  EXPECT_EQ(messages[1].payload.size(), 130u);
}

TEST(RtmpChunks, WhatWouldEatMemoryEndsTheConnection) {
  Bytes many;
  // Opens 65 chunk streams, each with half of a 256-byte message, so that none is ever finished.
  for (uint8_t id = 0; id < 65; ++id) {
    append(many, Bytes{0, id});
    append(many, from_hex("000000 000100 08 01000000"));
    append(many, Bytes(128, 0));
  }
  // Raises the chunk size to 0xfffffe. Each of the three messages then lacks just its last byte,
  // and together they would hold about 48 MiB.
  Bytes unfinished = from_hex("02 000000 000004 01 00000000 00fffffe");  // chunks that hold all but a message's last byte
  for (uint8_t id = 3; id < 6; ++id) {
    unfinished.push_back(id);
    append(unfinished, from_hex("000000 ffffff 09 01000000"));
    append(unfinished, Bytes(0xfffffe, 0));
  }
  // Only a header, but for a command of nearly 16 MiB: the announced length alone must be refused.
  const Bytes command = from_hex("03 000000 ffffff 14 00000000");
  for (const Bytes& bytes : {from_hex("02 000000 000004 01 00000000 00000000"), many, unfinished, command}) {
    RtmpReader reader;
    reader.add(bytes);
    // False means an error. Merely waiting for more bytes would be a success with an empty message
    // inside.
    EXPECT_FALSE(reader.next());
  }
}

TEST(RtmpControl, PingsAreAnswered) {
  RtmpMessage ping{RtmpType::UserControl, 0, 0, from_hex("0006 01020304")};
  // Event 6 is a ping. The answer is event 7 with the same four bytes, sent on chunk stream 2.
  EXPECT_EQ(answer_user_control(ping), from_hex("02 000000 000006 04 00000000 0007 01020304"));
  ping.payload = from_hex("0000 00000001");
  // Event 0 announces a stream and calls for no reply.
  EXPECT_EQ(answer_user_control(ping), std::nullopt);
}

TEST(RtmpHandshake, BothSidesAgree) {
  const Bytes hello = rtmp_client_hello();
  const Bytes answer = rtmp_server_hello(hello).value();
  ASSERT_EQ(answer.size(), rtmp_server_hello_size);
  // The answer is a version byte, the server's own block and then the client's block repeated,
  // without the client's version byte. The client in turn sends back the server's block.
  EXPECT_TRUE(std::equal(hello.begin() + 1, hello.end(), answer.begin() + 1 + rtmp_block_size));
  EXPECT_EQ(rtmp_client_reply(answer).value(), Bytes(answer.begin() + 1, answer.begin() + 1 + rtmp_block_size));

  // A web request begins with the G of GET, which is 71 when read as a version.
  Bytes web(rtmp_client_hello_size, 'G');
  EXPECT_EQ(rtmp_server_hello(web).error().text, "not an RTMP client (version 71)");
}

}  // namespace
}  // namespace zuno
