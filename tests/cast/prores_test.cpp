/*
 * Checks the ProRes and MJPEG encoders with exact bytes of small inputs, as encoders that answer
 * late, and through whole recordings. The recording tests draw pictures, send them through an
 * encoder into a RecordingWriter and read the file back with ffmpeg and the media probe, so ffmpeg
 * has to be installed. Packets may come out later than their pictures went in, so callers gather
 * what each encode() returns and end with drain(). A complete file also needs finish(); the crash
 * test leaves that out.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <thread>

#include "cast/mjpeg_encoder.h"
#include "cast/prores_encoder.h"
#include "cast/prores_frames.h"
#include "containers/recording_writer.h"
#include "support/media_probe.h"
#include "temporary_folder.h"

namespace zuno {
namespace {

TEST(ProRes, CodewordsOfAllKinds) {
  const auto coded = [](uint8_t codebook, std::initializer_list<uint32_t> values) {
    ProResBits bits;
    for (uint32_t value : values) bits.put_value(codebook, value);
    return bits.take();
  };
  // Ten bits, three zeros and then 108 in seven, and take() fills up the second byte with zeros.
  EXPECT_EQ(coded(0x70, {100}), (std::vector<uint8_t>{0b0001'1011, 0b0000'0000}));
  // Codewords follow each other without a gap: 0 is 1, 1 is 010, 2 is 011 and 5 is 00110, twelve
  // bits in all.
  EXPECT_EQ(coded(0x04, {0, 1, 2, 5}), (std::vector<uint8_t>{0b1'010'011'0, 0b0110'0000}));
}

TEST(ProRes, AGreyPictureByteForByte) {
  ProResFrames frames(16, 16, ProResProfile::Standard);
  const auto frame = frames.encode(std::vector<uint8_t>(16 * 16 * 3 / 2, 128)).value();
  ASSERT_EQ(frame.size(), 178u);
  EXPECT_EQ(frame[160], 22);  // the picture's size
  const std::vector<uint8_t> slice(frame.end() - 12, frame.end());
  EXPECT_EQ(slice, (std::vector<uint8_t>{0x30, 4, 0, 2, 0, 2, 0xA2, 0x30, 0xA2, 0, 0xA2, 0}));
  EXPECT_FALSE(frames.encode(std::vector<uint8_t>(16 * 16 * 3 / 2 - 1)));
}

TEST(ProRes, LargeFramesAreFollowedByCoarserOnes) {
  std::vector<uint8_t> noise(320 * 240 * 3 / 2);
  uint32_t state = 1;
  // The fixed seed gives the same noise in each run. The top byte is taken because the low bits of
  // such a generator repeat after a few steps.
  for (uint8_t& value : noise) value = static_cast<uint8_t>((state = state * 1664525 + 1013904223) >> 24);
  ProResFrames frames(320, 240, ProResProfile::Proxy);
  const size_t first = frames.encode(noise)->size();
  size_t size = first;
  // The input stays the same, so a smaller frame comes from what the encoder remembers of earlier
  // ones. No frame may be larger than the one before it.
  for (int i = 0; i < 30; ++i) {
    const size_t next = frames.encode(noise)->size();
    EXPECT_LE(next, size);
    size = next;
  }
  EXPECT_LT(size, first / 3);
}

// Both encoders hand out later what they were given, complete and in order.
TEST(CpuEncoders, EveryPictureComesOutInOrder) {
  constexpr uint32_t width = 640, height = 360;
  // The plus turns each lambda into a plain function pointer; two lambdas of different types could
  // not share one braced list.
  for (const auto& open : {+[] { return open_prores_encoder(width, height, ProResProfile::Lt); },
                           +[] { return open_mjpeg_encoder(width, height, 6000); }}) {
    auto encoder = open().value();
    std::vector<int64_t> times;
    const auto take = [&](const Result<std::vector<EncodedVideoPacket>>& packets) {
      ASSERT_TRUE(packets) << packets.error().full();
      for (const EncodedVideoPacket& packet : *packets) {
        EXPECT_TRUE(packet.key);
        EXPECT_FALSE(packet.data->empty());
        times.push_back(packet.time);
      }
    };
    const std::vector<uint8_t> picture(width * height * 3 / 2, 100);
    for (int i = 0; i < 100; ++i) take(encoder->encode(picture, i));
    take(encoder->drain());
    ASSERT_EQ(times.size(), 100u) << encoder->name();
    for (int i = 0; i < 100; ++i) EXPECT_EQ(times[static_cast<size_t>(i)], i);
  }
}

TEST(CpuEncoders, AFailureIsTheEncodersOwn) {
  for (const auto& open : {+[] { return open_prores_encoder(64, 64, ProResProfile::Lt); },
                           +[] { return open_mjpeg_encoder(64, 64, 6000); }}) {
    auto encoder = open().value();
    const std::vector<uint8_t> short_picture(100);
    // The work may happen after encode() has returned, so the first calls can succeed although 100
    // bytes are far from the 6144 of a 64 by 64 picture. A later call then hands the error back.
    auto result = encoder->encode(short_picture, 0);
    for (int i = 0; i < 1000 && result; ++i) result = encoder->encode(short_picture, i);
    EXPECT_EQ(result.error().text, "short frame");
  }
}

struct EditingFormat {
  Container container;
  ProResProfile profile;
  const char* codec;
  const char* tag;
  const char* pixels;
  const char* name;  // for the operator
};
void PrintTo(const EditingFormat& one, std::ostream* out) { *out << one.codec << " " << one.tag; }
class EditingFormats : public testing::TestWithParam<EditingFormat> {
 protected:
  static constexpr uint32_t width = 360, height = 200;  // no whole macroblocks

  // A slope with a bright square that moves on with each picture.
  static std::vector<uint8_t> picture(uint32_t n) {
    std::vector<uint8_t> nv12(width * height * 3 / 2);
    for (uint32_t i = 0; i < width * height; ++i) {
      const uint32_t x = i % width, y = i / width;
      // The square covers rows 64 to 95, moves 32 to the right each time and starts again after
      // ten pictures, so 19 and 24 differ but 14 and 24 are equal. The slope ends at 16 + 558 / 4
      // = 155, well below 235.
      nv12[i] = static_cast<uint8_t>(x / 32 == n % 10 && y / 32 == 2 ? 235 : 16 + (x + y) / 4);
    }
    for (uint32_t i = width * height; i < nv12.size(); ++i) nv12[i] = static_cast<uint8_t>(i % 2 ? 90 : 160);
    return nv12;
  }

  // A busy machine leaves out some pictures and a block of sound.
  std::unique_ptr<RecordingWriter> record(uint32_t pictures, const std::vector<uint32_t>& lost_pictures = {},
                                          uint32_t lost_sound = ~0u) {
    const EditingFormat& format = GetParam();
    RecordingTarget target;
    target.container = {.container = format.container, .width = width, .height = height, .prores = format.profile};
    target.folders = {folder_.path()};
    target.name = "take";
    auto writer = RecordingWriter::open(target, 1).value();
    auto encoder = (format.profile == ProResProfile::None ? open_mjpeg_encoder(width, height, 50'000)
                                                          : open_prores_encoder(width, height, format.profile))
                       .value();
    EXPECT_EQ(encoder->name(), format.name);
    const auto time_of = [](uint32_t n) { return int64_t{n} * 10'000'000 / 30; };
    const auto write = [&](const std::vector<EncodedVideoPacket>& packets) {
      for (const auto& packet : packets) {
        // Goes by the packet's time, as a packet can belong to an earlier picture than the one
        // just encoded. Each lost number is turned into its time with the same rounding, so equal
        // pictures match exactly.
        if (std::ranges::count(lost_pictures, packet.time, time_of)) continue;
        EXPECT_TRUE(writer->write(packet));
      }
    };
    const AacPacket foreign{std::make_shared<std::vector<uint8_t>>(100), 0};  // belongs to another recording
    for (uint32_t n = 0; n < pictures; ++n) {
      std::vector<int16_t> samples(1600 * 2, 1000);
      const int64_t time = time_of(n);
      write(encoder->encode(picture(n), time).value());
      // Pictures come a little after their sound.
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
      if (n != lost_sound) {
        EXPECT_TRUE(writer->write(PcmBlock{std::make_shared<std::vector<int16_t>>(std::move(samples)), time}));
      }
      // The writer takes these two without an error, yet they must not reach the file: the probe
      // later finds three streams and no more.
      EXPECT_TRUE(writer->write(foreign));
      EXPECT_TRUE(writer->write(TrackAacPacket{SoundTrack::Program, foreign}));
    }
    write(encoder->drain().value());
    return writer;
  }

  // Of each value on average, between the picture shown at that second and the original.
  double difference(const std::filesystem::path& file, double second, const std::vector<uint8_t>& original) {
    const std::string raw = folder_ / "raw";
    // Declares both sides full range, so that ffmpeg does not squeeze the MJPEG values into the
    // limited range on the way to nv12.
    const std::string range = GetParam().profile == ProResProfile::None ? "-vf scale=in_range=full:out_range=full" : "";
    const std::string command = fmt::format("ffmpeg -v error -y -ss {} -i '{}' -frames:v 1 {} -pix_fmt nv12 -f rawvideo '{}'",
                                            second, file.string(), range, raw);
    // A failure gives 255, the largest possible mean, so the caller's limit is missed and not met
    // by accident.
    if (std::system(command.c_str()) != 0) return 255;
    std::ifstream in(raw, std::ios::binary);
    const std::vector<uint8_t> decoded(std::istreambuf_iterator<char>(in), {});
    if (decoded.size() != original.size()) return 255;
    double sum = 0;
    for (size_t i = 0; i < decoded.size(); ++i) sum += std::abs(decoded[i] - original[i]);
    return sum / static_cast<double>(decoded.size());
  }

  TemporaryFolder folder_;
};

TEST_P(EditingFormats, FileHoldsThePicturesAsTheyWere) {
  auto writer = record(90, {20, 21, 22, 23, 45}, 40);
  ASSERT_TRUE(writer->finish());
  const auto file = writer->files().paths().front();
  EXPECT_EQ(run_and_read("ffmpeg -v error -xerror -i '" + file.string() + "' -f null - 2>&1"), "");
  auto streams = probe_media(file);
  ASSERT_EQ(streams.size(), 3u);
  EXPECT_EQ(streams[0]["codec_name"], GetParam().codec);
  EXPECT_EQ(streams[0]["codec_tag_string"], GetParam().tag);
  EXPECT_EQ(streams[0]["pix_fmt"], GetParam().pixels);
  // Editing programs want a picture at every moment: where none came, the one before stays.
  const bool is_avi = GetParam().container == Container::Avi;  // FFmpeg passes over what only repeats
  EXPECT_EQ(streams[0]["nb_read_packets"], is_avi ? "85" : "90");
  EXPECT_EQ(streams[0]["r_frame_rate"], "30/1");
  EXPECT_EQ(streams[0]["avg_frame_rate"], "30/1");
  EXPECT_EQ(streams[1]["codec_name"], "pcm_s16le");
  // The lost block is there, as silence. Each moment is a packet in one of the containers, a block in the other.
  EXPECT_NEAR(streams[1].number("nb_frames"), 3 * 48'000, 1600);
  EXPECT_NEAR(streams[2].number("duration"), 3.0, 0.05);

  // Pictures with the square in different columns differ by more than 2 on average, so a limit of
  // 1 tells them apart and leaves room for coding loss.
  EXPECT_LT(difference(file, 2.0, picture(60)), 1.0);
  // 0.7 seconds is picture 21, which was lost: picture 19 is held there, or ffmpeg goes on to 24,
  // the next real one in the AVI.
  EXPECT_LT(difference(file, 0.7, picture(is_avi ? 24 : 19)), 1.0);
}

TEST_P(EditingFormats, FileOfACrashedRecordingPlaysUpToTheLastSecond) {
  auto writer = record(120);
  const auto file = writer->files().paths().front(), left = folder_.path() / ("left" + file.extension().string());
  double pictures = 0;
  // The writer is still open, so each copy is what a crash would leave at that moment. 90 pictures
  // are three of the four seconds. A copy without three readable streams is left aside and another
  // one made.
  for (int i = 0; i < 100 && pictures < 90; ++i) {  // the bytes reach the file on a thread of its own
    std::filesystem::copy_file(file, left, std::filesystem::copy_options::overwrite_existing);
    auto streams = probe_media(left);
    if (streams.size() == 3) pictures = streams[0].number("nb_read_packets");
  }
  EXPECT_GE(pictures, 90);
}

INSTANTIATE_TEST_SUITE_P(
    All, EditingFormats,
    testing::Values(EditingFormat{Container::Avi, ProResProfile::None, "mjpeg", "MJPG", "yuv420p", "MJPEG (CPU)"},
                    EditingFormat{Container::MovProRes, ProResProfile::Proxy, "prores", "apco", "yuv422p10le", "ProRes 422 Proxy"},
                    EditingFormat{Container::MovProRes, ProResProfile::Hq, "prores", "apch", "yuv422p10le", "ProRes 422 HQ"}));

}  // namespace
}  // namespace zuno
