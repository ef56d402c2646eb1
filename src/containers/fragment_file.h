#pragma once

#include <chrono>
#include <optional>

#include "containers/growing_movie.h"
#include "containers/mp4_boxes.h"

namespace zuno {

// Some encoders number their parameter sets anew with every key picture. That is no other format: the pictures bring them.
bool have_same_tracks(ByteSpan init, ByteSpan next);

// A file made of the fragments of a live input: their pictures and sound are copied as they came, but their times begin at
// 0 with the file. While the sender was away, the last picture lasts until the next one came, so that the files of several
// inputs stay in step. What is written so far can be played at any moment; finish() adds the index.
// It takes the fragments that the program's own live muxer makes (network/live_muxer.h). One thread at a time.
class FragmentFile {
 public:
  using Time = std::chrono::steady_clock::time_point;

  explicit FragmentFile(WriteAt write) : file_(std::move(write)) {}

  // How the stream begins: the description of its tracks.
  Result<> begin(ByteSpan init);
  // One that is damaged, or stands before the first key picture, is left out. `after_pause`: only the moment at which it
  // came says how long the sender was away.
  Result<> add(ByteSpan fragment, Time came, bool after_pause);
  // The film begins with the picture that is added next. Those before it are only there to decode what follows.
  void show_from_here() { shown_from_here_ = true; }
  // Nothing is written when no picture ever came.
  Result<> finish();

  // How long the film is so far.
  double seconds() const { return static_cast<double>(end_ - shown_from_) / 10'000'000; }

 private:
  struct Track {
    uint32_t id = 0;
    uint32_t channels = 0;  // of sound
    Mp4Track index;
    uint64_t end = 0;  // of the newest sound; of pictures where the newest begins
  };
  struct Run;
  static std::optional<Track> read_track(ByteSpan track);
  std::vector<Run> read_runs(ByteSpan fragment);
  Result<> write(ByteSpan fragment, Time came);
  Result<> write_held();
  void follow_arrival(int64_t time, int64_t arrival);
  static void add_picture(Track& track, const Run& run, uint64_t at, uint64_t offset);
  void add_sound(Track& track, const Run& run, uint64_t at, uint64_t offset) const;
  static void cut_sound(Track& track, int64_t before);

  GrowingMovie file_;
  std::vector<Track> tracks_;
  // The first moments after a pause. How long it was shows only when the quickest of their pictures has come: a new
  // connection often begins with some that were held up.
  struct Held {
    std::vector<uint8_t> fragment;
    Time came;
    bool shown_from_here;
  };
  std::vector<Held> held_;
  uint64_t silence_at_ = 0;  // one silent frame of sound, for the pauses

  // In units of 100 ns.
  std::optional<int64_t> zero_;  // what on the stream's line is the file's 0
  int64_t last_pause_ = 0, zero_before_pause_ = 0;  // for the sound that belongs before it
  int64_t usual_delay_ = 0;  // from a picture's time in the file to the moment at which it comes
  int64_t last_ = 0, end_ = 0;  // when the newest picture begins and ends
  bool shown_from_here_ = false;
  int64_t shown_from_ = 0;
};

}  // namespace zuno
