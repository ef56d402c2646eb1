/*
 * Checks how SRT packets are read, built and encrypted, without opening a socket. Bytes sent by
 * another implementation are taken apart, compared field by field and built again, so that reader
 * and builder are not merely tested against each other. The encryption tests first open a foreign
 * packet with the key message from the foreign handshake, then let a sender and a receiver of our
 * own exchange packets in both ciphers and with three key lengths.
 */
#include "network/srt_protocol.h"

#include <gtest/gtest.h>

#include "network/hex.h"
#include "network/srt_crypto.h"

namespace zuno {
namespace {

// Sent by another implementation: its conclusion with latency 300 ms, stream id and key, the head of its first data
// packet, and a full acknowledgement.
const Bytes conclusion = from_hex(
    "800000000000000000001c9c0000000000000005000200076d7844e2000005dc00002000ffffffff346eb0498836f93c0100"
    "007f0000000000000000000000000001000300010501000000bf012c012c000500026576696c6d61632f0003000e12202901"
    "0000000002000200000004047e2f94bd31400278625382c10dfaf974a703e57557fe2f62b711b9f0cc7ed5e9f9055e9fa9f8"
    "ff9d");
const Bytes first_data = from_hex("6d7844e2e8000001000091792c41c68ebca7514c104689de260188a1e5065f386b1bfac2a6685f2b");
const Bytes full_ack =
    from_hex("800200000000000100008f8b346eb0496d7844e4000186a00000c35000001ffd00000001000003e8000005dc");
// Belongs to the recorded bytes above: it unwraps the key message inside the conclusion, and that
// key opens the first data packet. None of the three can be replaced alone.
constexpr const char* passphrase = "correct-horse";

TEST(SrtHandshake, IsReadAndBuiltAsOthersDo) {
  const SrtHandshake handshake = read_srt_handshake(conclusion).value();
  EXPECT_EQ(handshake.version, 5u);
  EXPECT_EQ(handshake.encryption, 2);
  EXPECT_EQ(handshake.extension, SrtHasHandshake | SrtHasKey | SrtHasConfig);
  EXPECT_EQ(handshake.type, srt_conclusion);

  const auto extensions = read_srt_extensions(handshake.extensions);
  ASSERT_EQ(extensions.size(), 3u);
  const SrtAbilities abilities = read_srt_abilities(extensions[0].content).value();
  EXPECT_EQ(abilities.version, srt_version);
  EXPECT_EQ(abilities.receiver_delay, 300);
  EXPECT_EQ(decode_srt_words(find_srt_extension(extensions, SrtExtensionType::StreamId)->content), "live/cam");

  Bytes again;
  append_srt_extension(SrtExtensionType::Request, build_srt_abilities(abilities), again);
  append_srt_extension(SrtExtensionType::StreamId, encode_srt_words("live/cam"), again);
  // The extensions are appended in the order in which they were received, or the bytes would
  // differ. The key message goes in as it came, because a newly created one would hold another
  // key.
  append_srt_extension(SrtExtensionType::KeyRequest, extensions[2].content, again);
  EXPECT_EQ(again, handshake.extensions);
  Bytes body = build_srt_handshake(handshake);
  Bytes expected(conclusion.begin() + srt_header_size, conclusion.end());
  // The address takes bytes 32 to 47 of the body, and our builder writes zeros there.
  std::fill_n(expected.begin() + 32, 16, 0);  // they write their address, which nobody reads
  EXPECT_EQ(body, expected);

  // The lengths are nothing, one byte less than a header, a header alone, and one byte less than
  // the 16 + 48 that header and fixed fields need.
  for (size_t cut : {0, 15, 16, 63}) EXPECT_FALSE(read_srt_handshake(ByteView(conclusion).first(cut))) << cut;
  // A data packet has its top bit clear, so it must not pass for a handshake.
  EXPECT_FALSE(read_srt_handshake(first_data));
}

TEST(SrtHandshake, TextsFillWholeWords) {
  // Lengths count in bytes, not characters: the last text has 11 bytes, because ê takes two, and
  // is filled up to 12. Decoding has to drop the zeros again.
  for (const char* text : {"", "a", "abcd", "live/cam?x", "#!::r=kênh"}) {
    const Bytes words = encode_srt_words(text);
    EXPECT_EQ(words.size() % 4, 0u);
    EXPECT_EQ(decode_srt_words(words), text);
  }
  // Each word holds its four letters in reverse: abcd becomes 64 63 62 61, and the lone e ends up
  // behind three zeros.
  EXPECT_EQ(to_hex(encode_srt_words("abcde")),
            "64636261"
            "00000065");
}

TEST(SrtHandshake, KeyStatesComeInEitherOrder) {
  // The state may stand in the first or the last byte of the four. An answer of 56 bytes has the
  // length of a whole key message, so no state is read from it.
  EXPECT_EQ(read_srt_key_state(from_hex("04000000")), SrtKeyState::BadSecret);  // as measured
  EXPECT_EQ(read_srt_key_state(from_hex("00000003")), SrtKeyState::NoSecret);
  EXPECT_EQ(read_srt_key_state(Bytes(56, 0)), std::nullopt);
}

TEST(SrtControl, AcknowledgementsAndLosses) {
  const SrtControlPacket packet = read_srt_control(full_ack).value();
  EXPECT_EQ(packet.type, SrtControl::Ack);
  EXPECT_EQ(packet.info, 1u);
  const SrtAck ack = read_srt_ack(packet.content).value();
  EXPECT_EQ(ack.next_number, 0x6d7844e4u);
  EXPECT_EQ(ack.round_trip, 100'000u);
  EXPECT_EQ(build_srt_ack(ack), Bytes(packet.content.begin(), packet.content.end()));

  // A single loss takes one word; a range takes two, the first with its top bit set. The middle
  // range passes the end of the 31-bit numbers: from 0x7FFFFFFE over 0x7FFFFFFF and 0 to 3, six
  // packets in all.
  const SrtLosses losses = {{5, 5}, {0x7FFFFFFE, 3}, {9, 10}};
  const Bytes report = build_srt_loss_report(losses);
  EXPECT_EQ(to_hex(report),
            "00000005"
            "fffffffe"
            "00000003"
            "80000009"
            "0000000a");
  EXPECT_EQ(read_srt_loss_report(report), losses);
  // The first two words claim the numbers 0 to 0x7fffffff, which is all there are, and the last
  // word begins a range that has no end. Both must be dropped, not expanded.
  EXPECT_TRUE(read_srt_loss_report(from_hex("80000000 7fffffff 80000001")).empty());  // no range is that long

  // Numbers have 31 bits, so 0 follows 0x7FFFFFFF. From 2 it is three steps back to 0x7FFFFFFF, by
  // way of 1 and 0.
  EXPECT_EQ(srt_distance(0x7FFFFFFF, 0), 1);
  EXPECT_EQ(srt_distance(2, 0x7FFFFFFF), -3);
}

TEST(SrtData, HeadIsReadAndBuilt) {
  const SrtData data = read_srt_data_header(first_data).value();
  EXPECT_EQ(data.number, read_srt_handshake(conclusion)->first_number);
  EXPECT_EQ(data.message, 1u);
  EXPECT_EQ(data.key, SrtKey::Even);
  EXPECT_FALSE(data.again);
  Bytes packet = build_srt_data_header({.number = 7, .message = 8, .key = SrtKey::Odd, .time = 9, .destination = 10});
  // The d of the second word has both position bits set, for a message that fits in one packet;
  // its last bit, with the zero after it, names the odd key. The message number fills the low
  // bits.
  EXPECT_EQ(to_hex(packet),
            "00000007"
            "d0000008"
            "00000009"
            "0000000a");
  mark_srt_repeat(packet);
  EXPECT_TRUE(read_srt_data_header(packet)->again);
}

TEST(SrtCrypto, OpensWhatOthersSend) {
  const auto extensions = read_srt_extensions(read_srt_handshake(conclusion)->extensions);
  const Bytes& message = find_srt_extension(extensions, SrtExtensionType::KeyRequest)->content;
  const SrtCrypto crypto = SrtCrypto::open(passphrase, message).value();
  EXPECT_EQ(to_hex(crypto.decrypt(first_data).value()), "474011100042f0250001c10000ff01ff0001fc8014481201");

  EXPECT_EQ(SrtCrypto::open("wrong passphrase", message).error().text, "wrong SRT passphrase");
  // The cuts leave nothing, end inside the salt, end just before the wrapped key, and lack a
  // single byte of the 56.
  for (size_t cut : {0, 20, 32, 55}) EXPECT_FALSE(SrtCrypto::open(passphrase, ByteView(message).first(cut))) << cut;
}

TEST(SrtCrypto, ReceiverOpensEveryCipher) {
  for (bool gcm : {false, true}) {
    for (bool older : {false, true}) {
      for (int length : {16, 24, 32}) {
        SrtCrypto sender = SrtCrypto::create(passphrase, length, gcm).value();
        // The receiver learns cipher and key length from the key message alone, which the two
        // checks below confirm. The older form of GCM is switched on by hand at both ends.
        SrtCrypto receiver = SrtCrypto::open(passphrase, sender.key_message()).value();
        sender.use_older_gcm(older);
        receiver.use_older_gcm(older);
        EXPECT_EQ(receiver.key_length(), length);
        EXPECT_EQ(receiver.gcm(), gcm);

        Bytes packet = build_srt_data_header({.number = 0x12345678, .key = sender.key()});
        const Bytes payload(srt_payload_size, 0x47);
        append(packet, payload);
        ASSERT_TRUE(sender.encrypt(packet));
        EXPECT_EQ(packet.size(), srt_header_size + srt_payload_size + (gcm ? 16 : 0));
        // The mark alters the header after encryption, so the GCM tag must not depend on that bit.
        mark_srt_repeat(packet);  // a repeat is opened like the first
        EXPECT_EQ(receiver.decrypt(packet).value(), payload);

        // Byte 500 lies in the payload. AES-CTR has no tag and turns the damage into one wrong bit
        // without an error.
        packet[500] ^= 1;
        EXPECT_EQ(receiver.decrypt(packet).has_value(), !gcm);  // only AES-GCM notices
        packet[4] = 0xD0;                                       // the odd key, which nobody has sent
        EXPECT_FALSE(receiver.decrypt(packet));
      }
    }
  }
}

TEST(SrtCrypto, ASenderMayChangeItsKey) {
  const SrtCrypto first = SrtCrypto::create(passphrase, 16, false).value();
  const SrtCrypto second = SrtCrypto::create(passphrase, 16, false).value();
  Bytes change = second.key_message();
  // Byte 3 tells which of the two keys the message carries, 1 for even and 2 for odd.
  change[3] = 2;  // as the odd key
  SrtCrypto receiver = SrtCrypto::open(passphrase, first.key_message()).value();
  ASSERT_TRUE(receiver.take_key_message(passphrase, change));

  for (const SrtCrypto* sender : {&first, &second}) {
    Bytes packet = build_srt_data_header({.number = 1, .key = SrtKey::Even});
    append(packet, from_hex("47112233"));
    ASSERT_TRUE(sender->encrypt(packet));
    // The second sender knows its key as the even one, so its packet is encrypted under that name
    // and relabelled afterwards. The first packet shows that the even key still works after the
    // odd one was taken.
    if (sender == &second) packet[4] = 0xD0;
    EXPECT_EQ(to_hex(receiver.decrypt(packet).value()), "47112233");
  }
}

TEST(SrtCrypto, OptionsAreChecked) {
  // This text has 9 characters, one less than allowed.
  EXPECT_EQ(SrtCrypto::create("too short", 16, false).error().text, "the SRT passphrase must be 10 to 79 characters");
  EXPECT_EQ(SrtCrypto::create(passphrase, 20, false).error().text, "SRT key length must be 16, 24 or 32 bytes");
  EXPECT_TRUE(parse_srt_cryptomode("AES-GCM").value());
  EXPECT_FALSE(parse_srt_cryptomode("auto").value());
  EXPECT_FALSE(parse_srt_cryptomode("3"));
  // Parsing turns the unusable length 20 into 16, whereas create refuses it.
  EXPECT_EQ(parse_srt_key_length("20"), 16);
  EXPECT_EQ(describe_srt_rejection(srt_refused_secret), "wrong passphrase, code 1010");
  EXPECT_EQ(describe_srt_rejection(2403), "rejected by the application (code 2403)");
}

}  // namespace
}  // namespace zuno
