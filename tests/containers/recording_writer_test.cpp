/*
 * Records short clips through the recording writer into a temporary folder and reads the files
 * back, by probing or as raw bytes, to see that pictures, sound and times survive. One group of
 * tests runs for each container with H.264 and HEVC; the others take up names, backup copies, and
 * disks that are slow, full or silent, partly by calling the file layer below the writer directly.
 * The functions mkdir and statvfs are replaced for the whole test program and steered through two
 * atomics. Those outlive a single test, so a value left in them reaches the next one.
 */
#include "containers/recording_writer.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <fstream>
#include <future>
#include <thread>

#include "support/encoded_clip.h"
#include "support/media_probe.h"

static std::atomic<bool> network_is_back{false};

// Takes the system's place: a folder "/gone" lies in a network that answers nothing for twenty seconds.
extern "C" int mkdir(const char* path, mode_t mode) noexcept {
  // 2000 waits of 10 ms make the twenty seconds; setting the flag ends them early, after which the
  // folder is really made.
  for (int i = 0; std::string_view(path).ends_with("/gone") && !network_is_back && i < 2000; ++i) {
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  }
  // The system call is made directly, because a call of mkdir would come back to this function.
  return static_cast<int>(syscall(SYS_mkdirat, AT_FDCWD, path, mode));
}

static std::atomic<uint64_t> free_megabytes{100'000};

// Each path gets the same answer. Blocks are 1 MiB, so the number of free blocks is the number of
// free megabytes.
extern "C" int statvfs(const char*, struct statvfs* disk) noexcept {
  *disk = {};
  disk->f_bsize = disk->f_frsize = 1 << 20;
  disk->f_blocks = 200'000;
  disk->f_bfree = disk->f_bavail = free_megabytes;
  return 0;
}

namespace zuno {
namespace {

namespace fs = std::filesystem;

class RecordingWriterTest : public testing::Test {
 protected:
  void SetUp() override {
    char folder[] = "/tmp/zuno-recording-XXXXXX";
    ASSERT_TRUE(mkdtemp(folder));
    folder_ = folder;
  }
  void TearDown() override { fs::remove_all(folder_); }

  // The folder "main" does not exist yet: opening the writer has to create it.
  RecordingTarget target(Container container, bool hevc = false) {
    RecordingTarget target;
    target.container = {.container = container, .width = 320, .height = 180, .hevc = hevc};
    target.folders = {folder_ / "main"};
    target.name = "take";
    return target;
  }
  static std::string contents(const fs::path& file) {
    std::ifstream in(file, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
  }
  static int count(const std::string& text, std::string_view word) {
    int found = 0;
    // The search goes on one byte after the last find. It looks at raw bytes, so a word counts
    // wherever it stands, inside media data too.
    for (size_t at = 0; (at = text.find(word, at)) != std::string::npos; ++at) ++found;
    return found;
  }

  fs::path folder_;
};

// One container and codec with the file name and the codec tag that the probe must show. Matroska
// has no such tag and shows zeros; a transport stream shows its stream type, 27 for H.264 and 36
// for HEVC.
struct Case {
  Container container;
  bool hevc;
  const char* name;
  const char* tag;
};
// GoogleTest finds this by the type of its argument, so it has to stay in the namespace of Case.
void PrintTo(const Case& one, std::ostream* out) { *out << one.name << (one.hevc ? " with HEVC" : " with H.264"); }
class EveryContainer : public RecordingWriterTest, public testing::WithParamInterface<Case> {};

TEST_P(EveryContainer, FileHoldsAllPicturesAndSound) {
  auto [container, hevc, name, tag] = GetParam();
  auto writer = RecordingWriter::open(target(container, hevc), 1).value();
  // 5 s into the engine's time; the file itself starts at 0.
  for (const auto& message : encoded_clip(90, hevc, 50'000'000)) ASSERT_TRUE(writer->write(message));
  ASSERT_TRUE(writer->finish());
  fs::path file = writer->files().paths().front();
  EXPECT_EQ(file.filename(), name);

  auto streams = probe_media(file);
  // One entry each for picture and sound, and a last one that is no track but carries the duration
  // of the whole file.
  ASSERT_EQ(streams.size(), 3u) << decoding_errors(file);
  EXPECT_EQ(streams[0]["codec_name"], hevc ? "hevc" : "h264");
  EXPECT_EQ(streams[0]["codec_tag_string"], tag);
  EXPECT_EQ(streams[0]["width"], "320");
  EXPECT_EQ(streams[0]["color_space"], "bt709");
  EXPECT_EQ(streams[0]["nb_read_packets"], "90");
  EXPECT_EQ(streams[1]["codec_name"], "aac");
  EXPECT_EQ(streams[1]["sample_rate"], "48000");
  // An AAC packet holds 1024 samples: 3 s * 48000 / 1024 = 140.6 packets.
  EXPECT_NEAR(streams[1].number("nb_read_packets"), 140, 2);
  EXPECT_NEAR(streams[2].number("duration"), 3.0, 0.05);
  double start = container == Container::Ts ? 1.0 : 0.0;
  EXPECT_NEAR(streams[0].number("start_time"), start, 0.001);
  // The sound may be off by one packet, which lasts 1024 / 48000 = 0.0213 s.
  EXPECT_NEAR(streams[1].number("start_time"), start, 0.022);
  EXPECT_EQ(decoding_errors(file), "");

  if (container == Container::Ts) return;  // it has no index
  // Jumps to 2.5 s and reads a single packet. With a working index that is the key picture at 2.0
  // s.
  const std::string jumped = run_and_read(
      "ffprobe -v error -select_streams v -read_intervals 2.5%+#1 -show_entries packet=pts_time -of csv=p=0 '" + file.string() + "'");
  EXPECT_NEAR(std::atof(jumped.c_str()), 2.0, 0.001) << "players jump to the key picture before: there is one each second";
}

INSTANTIATE_TEST_SUITE_P(All, EveryContainer,
                         testing::Values(Case{Container::Mp4, false, "take.mp4", "avc1"},
                                         Case{Container::Mp4, true, "take.mp4", "hvc1"},
                                         Case{Container::Mov, false, "take.mov", "avc1"},
                                         Case{Container::Mov, true, "take.mov", "hvc1"},
                                         Case{Container::Mkv, false, "take.mkv", "[0][0][0][0]"},
                                         Case{Container::Mkv, true, "take.mkv", "[0][0][0][0]"},
                                         Case{Container::Ts, false, "take.ts", "[27][0][0][0]"},
                                         Case{Container::Ts, true, "take.ts", "[36][0][0][0]"}));

TEST_P(EveryContainer, SoundThatIsReadyBeforeTheFirstPictureIsKept) {
  auto [container, hevc, name, tag] = GetParam();
  auto writer = RecordingWriter::open(target(container, hevc), 1).value();
  auto clip = encoded_clip(60, hevc);
  // Among the first 60 messages all that is not a picture moves to the front. The partition is
  // stable, so sound and pictures each keep their own order.
  std::stable_partition(clip.begin(), clip.begin() + 60,
                        [](const PipelineMessage& message) { return !std::holds_alternative<EncodedVideoPacket>(message); });
  for (const auto& message : clip) ASSERT_TRUE(writer->write(message));
  ASSERT_TRUE(writer->finish());
  // 60 pictures are 2 s, and 2 * 48000 / 1024 = 93.75 packets: dropping the early sound would fall
  // short of this.
  EXPECT_NEAR(probe_media(writer->files().paths().front())[1].number("nb_read_packets"), 93, 2);
}

TEST_P(EveryContainer, FileOfACrashedRecordingPlaysUpToTheLastSecond) {
  auto [container, hevc, name, tag] = GetParam();
  auto writer = RecordingWriter::open(target(container, hevc), 1).value();
  for (const auto& message : encoded_clip(150, hevc)) ASSERT_TRUE(writer->write(message));
  // The writer is never finished here; a copy of the file as it stands plays the part of what a
  // crash leaves.
  fs::path file = writer->files().paths().front(), left = folder_ / name;
  double pictures = 0;
  for (int i = 0; i < 100 && pictures < 120; ++i) {  // the bytes reach the file on a thread of its own
    fs::copy_file(file, left, fs::copy_options::overwrite_existing);
    auto streams = probe_media(left);
    if (streams.size() == 3) pictures = streams[0].number("nb_read_packets");
  }
  // 150 pictures went in at 30 a second, so 120 means that no more than the last second is
  // missing.
  EXPECT_GE(pictures, 120);
}

// What stands in the middle of a file reaches the disk long before the file's new length.
TEST_P(EveryContainer, FileThatWasFinishedWhenThePowerFailedPlays) {
  auto [container, hevc, name, tag] = GetParam();
  std::string file;
  size_t safe = 0;
  // Keeps the file in memory. An empty piece is the writer's mark that all before it must be on
  // the disk, so the length at that moment counts as safe.
  const auto write = [&](uint64_t offset, std::vector<uint8_t> bytes) -> Result<> {
    if (bytes.empty()) safe = file.size();
    // The file only ever grows: a piece written into the middle changes bytes but not the length.
    file.resize(std::max(file.size(), offset + bytes.size()));
    std::ranges::copy(bytes, file.begin() + static_cast<ptrdiff_t>(offset));
    return {};
  };
  auto writer = make_container_writer(target(container, hevc).container, write).value();
  for (const auto& message : encoded_clip(90, hevc)) ASSERT_TRUE(writer->write(message));
  // All that was written before the end counts as safe. From here on only an empty piece from
  // finish() moves the mark.
  safe = file.size();
  ASSERT_TRUE(writer->finish());
  // Changes in the middle are kept while bytes added after the mark are lost. If finish() pointed
  // the beginning at an index at the end without an empty piece between the two, the pointer would
  // lead to nothing here.
  std::ofstream(folder_ / name, std::ios::binary) << file.substr(0, safe);
  const auto streams = probe_media(folder_ / name);
  ASSERT_EQ(streams.size(), 3u);
  EXPECT_GE(streams[0].number("nb_read_packets"), 70);
}

TEST_P(EveryContainer, TimesThatStepBackEndNoRecording) {
  auto [container, hevc, name, tag] = GetParam();
  auto writer = RecordingWriter::open(target(container, hevc), 1).value();
  int n = 0;
  for (auto message : encoded_clip(60, hevc)) {
    // Times count in units of 100 ns, so this is 50 ms back, more than the 21 ms of a packet: the
    // 50th one comes before its forerunner. The count rises with sound packets only.
    if (auto* sound = std::get_if<AacPacket>(&message); sound && ++n == 50) sound->time -= 500'000;
    // Hits the pictures that arrive between the 60th and the 61st sound packet; 50 ms is more than
    // the 33 ms from one picture to the next.
    if (auto* picture = std::get_if<EncodedVideoPacket>(&message); picture && n == 60) picture->time -= 500'000;
    auto written = writer->write(message);
    ASSERT_TRUE(written) << written.error().full();
  }
  ASSERT_TRUE(writer->finish());
  EXPECT_EQ(probe_media(writer->files().paths().front())[0]["nb_read_packets"], "60");
}

// Signed times of 32 bits end after 6:37:41 h of pictures and 12:25:39 h of sound: there, and at each hour, is a second of it.
TEST_P(EveryContainer, ARecordingOfANightPlaysToItsEnd) {
  auto [container, hevc, name, tag] = GetParam();
  constexpr double second = 10'000'000, last = 44'738.7;
  // The limits are 2^31 / 90000 = 23860.9 s and 2^31 / 48000 = 44739.2 s. The seconds that begin
  // at 23860.4 and 44738.7 run across them.
  std::vector<double> seconds{23'860.4, last};
  for (int hour = 0; hour < 12; ++hour) seconds.push_back(hour * 3600);
  // The two limits were put in before the hours, and the clip has to be written in rising time.
  std::ranges::sort(seconds);
  auto writer = RecordingWriter::open(target(container, hevc), 1).value();
  const auto clip = encoded_clip(30, hevc);
  for (const double begin : seconds) {
    for (PipelineMessage message : clip) {
      const auto later = static_cast<int64_t>(begin * second);
      if (auto* picture = std::get_if<EncodedVideoPacket>(&message)) picture->time += later;
      if (auto* sound = std::get_if<AacPacket>(&message)) sound->time += later;
      ASSERT_TRUE(writer->write(message));
    }
  }
  ASSERT_TRUE(writer->finish());
  const fs::path file = writer->files().paths().front();
  const auto streams = probe_media(file);
  ASSERT_EQ(streams.size(), 3u);
  // Twelve hours and two limits make 14 pieces of 30 pictures, 420 in all.
  EXPECT_EQ(streams[0].number("nb_read_packets"), 30.0 * double(seconds.size()));
  EXPECT_NEAR(streams[2].number("duration"), last + 1, 0.1);
  if (container == Container::Ts) return;  // there, a gap is worth a warning
  EXPECT_EQ(decoding_errors(file), "");
}

TEST_F(RecordingWriterTest, FinishedMp4HasOneIndexAndNamedTracks) {
  RecordingTarget wanted = target(Container::Mp4);
  wanted.container.multitrack = true;
  auto writer = RecordingWriter::open(wanted, 1).value();
  for (const auto& message : encoded_clip(60, false, 0, true)) ASSERT_TRUE(writer->write(message));
  ASSERT_TRUE(writer->finish());
  std::string bytes = contents(writer->files().paths().front());
  // One picture track and three sound tracks. The probe below lists five entries, as the whole
  // file comes last.
  EXPECT_EQ(count(bytes, "trak"), 4);
  EXPECT_EQ(count(bytes, "mp4a"), 3);
  EXPECT_EQ(count(bytes, "moov"), 1);
  EXPECT_EQ(count(bytes, "Microphones"), 1);
  auto streams = probe_media(writer->files().paths().front());
  ASSERT_EQ(streams.size(), 5u);
  EXPECT_EQ(streams[3]["TAG:handler_name"], "Program sound (video, PowerPoint, web)");
}

TEST_F(RecordingWriterTest, NothingIsEverOverwritten) {
  RecordingTarget both = target(Container::Ts);
  both.folders.push_back(folder_ / "backup");
  fs::create_directories(folder_ / "backup");
  std::ofstream(folder_ / "backup" / "take_2.ts") << "older";
  std::vector<std::string> names;
  std::vector<std::unique_ptr<RecordingWriter>> writers;
  // The first take gets the plain name. For the second, "take" is used and "take_2" is occupied in
  // the backup folder alone, yet both copies move on to "take_3" so that their names stay equal.
  // Part 2 starts afresh with "take_002".
  for (uint32_t part : {1, 1, 2, 2}) {
    writers.push_back(RecordingWriter::open(both, part).value());
    auto paths = writers.back()->files().paths();
    ASSERT_EQ(paths.size(), 2u);
    EXPECT_EQ(paths[0].filename(), paths[1].filename());
    names.push_back(paths[0].filename());
    EXPECT_TRUE(writers.back()->finish());  // without a single packet
  }
  EXPECT_EQ(names, (std::vector<std::string>{"take.ts", "take_3.ts", "take_002.ts", "take_002_2.ts"}));
  EXPECT_EQ(contents(folder_ / "backup" / "take_2.ts"), "older");
}

TEST_F(RecordingWriterTest, LostBackupLeavesTheMainFileWhole) {
  RecordingTarget both = target(Container::Mp4);
  both.folders.push_back(folder_ / "backup");
  auto writer = RecordingWriter::open(both, 1).value();
  auto clip = encoded_clip(90, false);
  for (size_t i = 0; i < clip.size(); ++i) {
    // Linux goes on accepting writes to an open file that was deleted, so errors from writing
    // alone would not reveal this loss.
    if (i == clip.size() / 2) fs::remove_all(folder_ / "backup");
    ASSERT_TRUE(writer->write(clip[i]));
  }
  EXPECT_TRUE(writer->finish());
  ASSERT_EQ(writer->files().paths().size(), 1u);
  EXPECT_NE(writer->files().lost_copy()->full().find("backup/take.mp4"), std::string::npos);
  EXPECT_EQ(probe_media(writer->files().paths().front())[0]["nb_read_packets"], "90");
}

// Both copies on one slow disk fall behind in the same moment.
TEST_F(RecordingWriterTest, DisksThatCannotKeepUpCostTheBackupOnly) {
  auto files = RecordingFiles::create({folder_ / "main", folder_ / "backup"}, "take", "bin").value();
  std::vector<std::vector<uint8_t>> pieces(2, std::vector<uint8_t>(size_t{60} << 20, 1));
  // 120 MiB are handed over in two pieces without a pause, and no write may fail for it.
  for (size_t i = 0; i < pieces.size(); ++i) ASSERT_TRUE(files->write(i * (60 << 20), std::move(pieces[i])));
  EXPECT_TRUE(files->close());
  EXPECT_EQ(files->paths().front().parent_path(), folder_ / "main");
  // How far the backup gets depends on the disk, so only the main copy is checked, for its full
  // length.
  EXPECT_EQ(fs::file_size(files->paths().front()), 120u << 20);
}

TEST_F(RecordingWriterTest, ARecordingEndsWhileTheDiskHasRoomForTheShow) {
  auto files = RecordingFiles::create({folder_}, "take", "bin").value();
  ASSERT_TRUE(files->write(0, {1, 2, 3}));
  free_megabytes = 400;
  (void)files->write(3, {});  // after which it looks at the disk
  // The failure comes out at close(), whatever the write before it returned; the three bytes
  // written earlier stay in the file.
  EXPECT_EQ(files->close().error().full(), folder_ / "take.bin: the disk is too full");
  EXPECT_EQ(fs::file_size(folder_ / "take.bin"), 3u);
  // The other tests share this number and would find their disk full.
  free_megabytes = 100'000;
}

TEST_F(RecordingWriterTest, AnIndexThatIsLargerThanTheBacklogIsWrittenAllTheSame) {
  // The last argument limits the waiting bytes to 1000. The second piece has 5000 and could never
  // fit, so waiting for enough room would last forever; it has to be taken as it is.
  auto files = RecordingFiles::create({folder_}, "take", "bin", 1000).value();
  for (uint64_t at : {0, 900}) ASSERT_TRUE(files->write(at, std::vector<uint8_t>(at ? 5000 : 900)));
  EXPECT_TRUE(files->close());
  EXPECT_EQ(fs::file_size(folder_ / "take.bin"), 5900u);
}

TEST_F(RecordingWriterTest, FolderThatNeverAnswersHoldsUpNeitherTheBeginningNorANewPart) {
  RecordingTarget both = target(Container::Mp4), beginning = both;
  beginning.folders = {folder_ / "main", folder_ / "copy" / "gone"};
  // Runs beside the opening of part 2 below, so both meet a silent folder at the same time. Here
  // it is the backup, there the main folder.
  auto first = std::async(std::launch::async, [&] { return RecordingWriter::open(beginning, 1).value(); });
  both.folders = {folder_ / "gone", folder_ / "backup"};
  fs::create_directory(folder_ / "backup");
  auto writer = RecordingWriter::open(both, 2).value();
  // The main folder is silent, so the backup becomes the only copy, and the lost one is reported
  // by its full path.
  EXPECT_EQ(writer->files().paths(), std::vector{folder_ / "backup" / "take_002.mp4"});
  EXPECT_EQ(writer->files().lost_copy()->full(), folder_ / "gone/take_002.mp4: the disk does not answer");
  EXPECT_EQ(first.get()->files().lost_copy().value().full(), folder_ / "copy/gone/take.mp4: the disk does not answer");
  // The calls of mkdir may still be waiting. The test lets them go and stays until both folders
  // exist, as otherwise they could appear while TearDown() is removing the tree.
  network_is_back = true;
  for (const char* folder : {"gone", "copy/gone"}) {
    while (!fs::exists(folder_ / folder)) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

TEST_F(RecordingWriterTest, UnusableFolders) {
  std::ofstream(folder_ / "file") << "in the way";
  RecordingTarget wanted = target(Container::Mp4);
  // A path below a plain file can never become a folder. Beside a good folder that costs one copy;
  // alone, as further down, it makes open() fail with the system's reason.
  wanted.folders = {folder_ / "main", folder_ / "file" / "below"};
  auto writer = RecordingWriter::open(wanted, 1);
  ASSERT_TRUE(writer);
  EXPECT_TRUE((*writer)->files().lost_copy());
  wanted.folders = {folder_ / "main", folder_ / "main" / "."};  // two names of one folder
  EXPECT_EQ(RecordingWriter::open(wanted, 1).value()->files().paths().size(), 1u);
  wanted.folders = {folder_ / "file" / "below"};
  EXPECT_EQ(RecordingWriter::open(wanted, 1).error().full(),
            "Recording folder unusable: " + (folder_ / "file/below: Not a directory").string());
  wanted.folders.clear();
  EXPECT_EQ(RecordingWriter::open(wanted, 1).error().full(), "no recording folder");
}

}  // namespace
}  // namespace zuno
