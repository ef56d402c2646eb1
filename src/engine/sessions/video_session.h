#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "engine/session.h"
#include "engine/sessions/context.h"
#include "engine/video_reports.h"
#include "platform/file_scope.h"

namespace zuno {

// A video or audio file, or a list of them played one after the other. The page plays; the session says what it
// shall play and reads its reports to obey the marks and to go on to the next file.
class VideoSession : public SourceSession {
 public:
  VideoSession(CuePtr cue, bool live, ContextPtr context);

  Result<> prepare(uint32_t start_index) override;
  SessionInfo status() override;
  RenderSpec output_view() override;
  Result<> next_step() override;
  Result<> prev_step() override;
  Result<> next_item() override;
  Result<> prev_item() override;
  Result<> goto_item(uint32_t item) override;
  Result<> toggle_play() override;
  Result<> video_op(const VideoOp& op) override;
  std::optional<double> position() override;
  void start_at(double seconds) override;
  void start_over() override;
  void play_copy(std::string path) override { copy_ = std::move(path); }
  bool poll() override;
  std::optional<FilmEnd> take_end() override { return std::exchange(end_, {}); }

 protected:
  void cue_updated(const Cue& previous) override;

 private:
  using Clock = std::chrono::steady_clock;
  struct Opened {
    std::vector<std::string> entries;  // of a list: the files that exist
    size_t item = 0;
    std::string file;
    KeptFile kept;
    bool surround = false;
  };

  bool is_list() const { return !entries_.empty(); }
  const std::string& played_file() const { return copy_.empty() ? file_ : copy_; }
  float rate() const;
  bool is_followed() const;
  bool repeats() const { return looped_ && !is_followed(); }
  bool is_looped_by_page() const;
  void end_here();
  void begin_again();
  static Result<Opened> open_on_disk(const EngineServices& services, const std::string& path);
  static Result<Opened> open_first_playable(const EngineServices& services, const std::vector<std::string>& entries,
                                            size_t item, bool around);
  void opened(Result<Opened> result);
  void open_list(size_t item);
  void open_entry(size_t index);
  void open_file(const std::string& path);
  void seek(double seconds);
  void back_to_start();
  void set_playing(bool playing);
  void stand_at(double seconds);
  std::optional<VideoReport> fresh_report() const;
  bool obey_mark_out(const VideoReport& report);
  bool follow_list(const VideoReport& report);
  bool note_end(const VideoReport& report);
  void note_loop(const VideoReport& report);
  std::string run() const;

  ContextPtr context_;
  SessionState state_ = SessionState::Idle;
  std::optional<std::string> error_;
  Opening<Opened> opening_;
  std::optional<double> start_;  // asked for while the file was still opening

  std::vector<std::string> entries_;
  size_t item_ = 0;         // where the operator or the list wants to be
  size_t played_item_ = 0;  // the one that plays until that has opened
  bool went_on_ = false;    // the next one is opened because the last has ended
  std::string file_;  // what the page plays: the path itself or its converted copy
  KeptFile kept_;
  bool surround_ = false;  // more than two channels
  std::string copy_;  // what it plays instead, when not empty
  bool playing_ = false, looped_, muted_;
  bool ended_ = false;  // it stands at its end or its mark
  bool waits_ = false;  // it would begin again, but something else follows
  bool followed_ = false;  // at the last look
  uint8_t volume_;
  uint32_t restart_ = 0, seek_id_ = 0;
  double seek_to_ = 0;

  double position_ = 0;  // where the last command left the video, and when
  Clock::time_point moved_at_ = Clock::now();
  std::optional<Clock::time_point> marked_out_at_;
  std::optional<FilmEnd> end_;  // until it has been told
  bool end_told_ = false;       // of this round, or this failure
  double left_ = 0;             // seconds of a film that the page begins again by itself
  bool armed_ = false;  // the file of the list was seen well before its end
  size_t failed_ = 0;   // files of the list, one after the other, that the page could not play
};

}  // namespace zuno
