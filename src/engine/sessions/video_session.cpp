#include "engine/sessions/video_session.h"

#include <algorithm>
#include <atomic>
#include <cmath>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "containers/sound_channels.h"
#include "engine/media_file.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

// A page needs a moment to obey; what it reports before that is still about the time before the command.
constexpr auto page_delay = 150ms;
constexpr auto mark_out_pause = 1500ms;
constexpr double last_moment = 0.35;  // a film that stands still within these seconds has ended

// Unique in the whole program, so that no page takes one session's seek for another's. 0 means none.
uint32_t next_seek_id() {
  static std::atomic<uint32_t> last{0};
  uint32_t id = ++last;
  return id != 0 ? id : ++last;
}

}  // namespace

VideoSession::VideoSession(CuePtr played, bool live, ContextPtr context)
    : SourceSession(std::move(played), live),
      context_(std::move(context)),
      looped_(cue()->loop_video),
      muted_(cue()->muted),
      volume_(std::min<uint8_t>(cue()->volume, 100)) {}

Result<VideoSession::Opened> VideoSession::open_on_disk(const EngineServices& services, const std::string& path) {
  std::string file = TRY(services.playable_video(path));
  KeptFile kept = keep_file(file);
  const bool surround = count_sound_channels(path_on_disk(file)) > 2;
  return Opened{{}, 0, std::move(file), std::move(kept), surround};
}

// A list leaves out what would be black, such as a film whose copy is still being made.
Result<VideoSession::Opened> VideoSession::open_first_playable(const EngineServices& services,
                                                               const std::vector<std::string>& entries, size_t item,
                                                               bool around) {
  std::optional<Error> first;
  for (size_t left = around ? entries.size() : entries.size() - item; left > 0; --left, item = (item + 1) % entries.size()) {
    auto opened = open_on_disk(services, entries[item]);
    if (opened) {
      opened->item = item;
      return opened;
    }
    log_warn("zuno::sessions", "{}", trf("The list leaves out '{}': {}", "Danh sách bỏ qua '{}': {}",
                                       valid_utf8(path_file_name(entries[item])), opened.error().full()));
    if (!first) first = opened.error();
  }
  return std::unexpected(*first);
}

Result<> VideoSession::prepare(uint32_t start_index) {
  state_ = SessionState::Loading;
  if (cue()->list) {
    open_list(start_index > 0 ? start_index - 1 : 0);
    return {};
  }
  opening_.start(*context_, [path = cue()->source, services = context_->services]() -> Result<Opened> {
    TRY(check_media_file(path));
    return open_on_disk(*services, path);
  });
  return {};
}

void VideoSession::open_list(size_t item) {
  opening_.start(*context_, [cue = cue(), services = context_->services, item]() -> Result<Opened> {
    std::vector<std::string> entries = services->list_play_order(*cue);
    std::erase_if(entries, [](const std::string& path) { return !is_file(path); });
    if (entries.empty()) {
      return fail(tr("no file of the list was found", "không tìm thấy tệp nào của danh sách"));
    }
    Opened opened = TRY(open_first_playable(*services, entries, std::min(item, entries.size() - 1), true));
    opened.entries = std::move(entries);
    return opened;
  });
}

void VideoSession::opened(Result<Opened> result) {
  if (!result) {
    if (state_ == SessionState::Ready) {  // it stays with what it plays
      item_ = played_item_;
      if (std::exchange(went_on_, false)) {  // nothing behind it can be played
        armed_ = false;
        end_here();
      }
      return;
    }
    state_ = SessionState::Error;
    error_ = result.error().full();
    return;
  }
  bool same_file = file_ == result->file;
  file_ = std::move(result->file);
  kept_ = std::move(result->kept);
  surround_ = result->surround;
  const bool left_out_the_last = went_on_ && played_item_ + 1 < entries_.size() && result->item <= played_item_;
  if (left_out_the_last) end_ = FilmEnd::Again;
  item_ = played_item_ = result->item;
  if (!result->entries.empty()) entries_ = std::move(result->entries);
  went_on_ = false;
  if (state_ == SessionState::Ready) {
    if (!is_list() && same_file) return;
    ended_ = false;
    ++restart_;
    armed_ = false;
    seek_to_ = 0;
    stand_at(0);
    if (!is_list() && cue()->mark_in > 0) seek(cue()->mark_in);
    return;
  }
  state_ = SessionState::Ready;
  playing_ = is_live() && cue()->auto_play;
  stand_at(0);
  if (!is_list() && cue()->mark_in > 0) seek(cue()->mark_in);
  if (start_) start_at(*std::exchange(start_, {}));
}

void VideoSession::open_entry(size_t index) {
  item_ = std::min(index, entries_.size() - 1);
  opening_.start(*context_, [entries = entries_, item = item_, around = repeats(), services = context_->services] {
    return open_first_playable(*services, entries, item, around);
  });
}

void VideoSession::open_file(const std::string& path) {
  opening_.start(*context_, [path, services = context_->services]() -> Result<Opened> {
    return open_on_disk(*services, path);
  });
}

SessionInfo VideoSession::status() {
  SessionInfo info;
  info.state = state_;
  info.error = error_;
  if (is_list()) {
    info.item_index = static_cast<uint32_t>(item_) + 1;
    info.item_count = static_cast<uint32_t>(entries_.size());
  }
  info.supports_play = true;
  info.playing = playing_;
  info.video = VideoFlags{looped_, muted_, volume_, ended_};
  return info;
}

float VideoSession::rate() const {
  float speed = cue()->speed;
  return std::isfinite(speed) ? std::clamp(speed, 0.1f, 4.0f) : 1.0f;
}

bool VideoSession::is_followed() const {
  const auto& services = *context_->services;
  return is_live() && looped_ && services.is_followed_at_end &&
         services.is_followed_at_end(cue()->id, context_->screen->window_number());
}

// The page begins again at the first picture, which an In mark may have cut off.
bool VideoSession::is_looped_by_page() const {
  const bool has_mark = is_live() && !is_list() && cue()->mark_in > 0;
  return repeats() && entries_.size() < 2 && !has_mark;
}

RenderSpec VideoSession::output_view() {
  if (state_ != SessionState::Ready) return RenderNone{};
  RenderVideo view;
  view.path = played_file();
  view.playing = playing_;
  view.looped = is_looped_by_page();
  view.muted = muted_ || !is_live();
  view.restart = restart_;
  view.volume = volume_;
  view.seek = seek_id_;
  view.seek_to = seek_to_;
  if (is_live()) view.fx = cue()->audio_fx;
  // A sound server makes two channels of six by rules of its own, and some nearly lose the speech. The page's effects make
  // them well, also when there is no other effect.
  if (is_live() && surround_ && !view.fx) view.fx = AudioFx{};
  view.rate = rate();
  return view;
}

// As the page names it in its reports: they change with every command that moves the film.
std::string VideoSession::run() const { return fmt::format("{}/{}", restart_, seek_id_); }

// Notes where the video stands now, so that its position is known until the page reports again.
void VideoSession::stand_at(double seconds) {
  position_ = seconds;
  moved_at_ = Clock::now();
  end_told_ = false;
  left_ = 0;
  waits_ = false;
}

void VideoSession::end_here() {
  playing_ = false;
  waits_ = looped_;
  end_ = looped_ ? FilmEnd::Again : FilmEnd::Over;
}

// What was to follow does not come.
void VideoSession::begin_again() {
  playing_ = true;
  if (entries_.size() >= 2) open_entry(0);
  else seek(is_list() ? 0 : cue()->mark_in);
  waits_ = false;
}

void VideoSession::seek(double seconds) {
  ended_ = false;
  seek_id_ = next_seek_id();
  seek_to_ = seconds > 0 ? seconds : 0;  // not a number: 0
  stand_at(seek_to_);
}

void VideoSession::back_to_start() {
  ended_ = false;
  ++restart_;
  playing_ = false;
  stand_at(0);
  if (!is_list() && cue()->mark_in > 0) seek(cue()->mark_in);
}

void VideoSession::set_playing(bool playing) {
  if (playing && ended_) {
    back_to_start();
  } else if (auto now = position()) {
    const auto report = fresh_report();
    // Whoever stops a film at its last pictures has let it end.
    const bool at_end = report && report->duration > 0 && *now >= report->duration - last_moment;
    if (playing_ && !playing && at_end && !looped_ && entries_.size() < 2) end_ = FilmEnd::Over;
    stand_at(*now);
  }
  playing_ = playing;
}

Result<> VideoSession::next_step() {
  set_playing(true);
  return {};
}

Result<> VideoSession::prev_step() {
  back_to_start();
  return {};
}

Result<> VideoSession::next_item() {
  if (entries_.size() >= 2) open_entry((item_ + 1) % entries_.size());
  return {};
}

Result<> VideoSession::prev_item() {
  if (entries_.size() >= 2) {
    open_entry(item_ > 0 ? item_ - 1 : 0);
  } else {
    back_to_start();
  }
  return {};
}

Result<> VideoSession::goto_item(uint32_t item) {
  const size_t wanted = item > 0 ? item - 1 : 0;
  if (is_list() && !is_live()) {
    item_ = std::min(wanted, entries_.size() - 1);
    open_list(wanted);  // chosen again: files may have come since
  } else if (entries_.size() >= 2) {
    open_entry(wanted);
  } else {
    back_to_start();
    if (!is_live()) open_file(cue()->source);  // a converted copy may have been made since
  }
  return {};
}

Result<> VideoSession::toggle_play() {
  set_playing(!playing_);
  return {};
}

Result<> VideoSession::video_op(const VideoOp& op) {
  if (auto* to = std::get_if<VideoSeek>(&op)) {
    playing_ |= ended_;  // it would play on had it not come to its end
    seek(to->t);
  } else if (auto* loop = std::get_if<VideoLoop>(&op)) {
    looped_ = loop->on;
    edit_cue([&](Cue& cue) { cue.loop_video = loop->on; });
  } else if (auto* mute = std::get_if<VideoMute>(&op)) {
    muted_ = mute->on;
    edit_cue([&](Cue& cue) { cue.muted = mute->on; });
  } else if (auto* volume = std::get_if<VideoVolume>(&op)) {
    if (std::isnan(volume->v)) return {};
    volume_ = static_cast<uint8_t>(std::clamp(volume->v, 0.0f, 100.0f));
    edit_cue([&](Cue& cue) { cue.volume = volume_; });
  } else if (auto* speed = std::get_if<VideoSpeed>(&op); speed && std::isfinite(speed->rate)) {
    if (auto now = position()) stand_at(*now);
    edit_cue([&](Cue& cue) { cue.speed = std::clamp(speed->rate, 0.1f, 4.0f); });
  }
  return {};
}

void VideoSession::start_at(double seconds) {
  if (state_ == SessionState::Loading) {
    start_ = seconds;
  } else if (cue()->opts.restart) {
    start_over();
  } else if (seconds > 0.05) {
    seek(seconds);
  }
}

void VideoSession::start_over() { seek(is_list() ? 0 : cue()->mark_in); }

void VideoSession::cue_updated(const Cue& previous) {
  if (cue()->mark_in != previous.mark_in && !is_list() && !playing_) seek(cue()->mark_in);
}

// What the page says of this very file, unless it has not obeyed the last command yet.
std::optional<VideoReport> VideoSession::fresh_report() const {
  // On a busy machine a page still tells of the end of a film when it has been taken again.
  auto report = find_video_report(context_->report_key, played_file(), run());
  if (!report) return {};
  if (report->arrived < moved_at_ + (report->failed ? 0ms : page_delay)) return {};  // a failure is reported only once
  return report;
}

std::optional<double> VideoSession::position() {
  if (state_ != SessionState::Ready) return {};
  if (!is_live()) return position_;
  if (ended_) return cue()->mark_in;  // where it begins again
  if (auto report = fresh_report()) {
    double now = report->position_now();
    return report->duration > 0 ? std::min(now, report->duration) : now;
  }
  std::chrono::duration<double> since = Clock::now() - moved_at_;
  return playing_ ? position_ + since.count() * rate() : position_;
}

bool VideoSession::obey_mark_out(const VideoReport& report) {
  double mark_out = cue()->mark_out;
  auto now = Clock::now();
  if (is_list() || !(mark_out > 0) || report.position_now() < mark_out) return false;
  if (marked_out_at_ && now - *marked_out_at_ <= mark_out_pause) return false;
  marked_out_at_ = now;
  if (repeats()) {
    seek(cue()->mark_in);
    end_ = FilmEnd::Again;
  } else {
    seek(mark_out);
    ended_ = true;
    end_here();
  }
  return true;
}

// A single film that the page begins again by itself: it comes near its end, or has just been there.
void VideoSession::note_loop(const VideoReport& report) {
  if (!(report.duration > 0)) return;
  const double left = (report.duration - report.position_now()) / report.rate;
  const double before = std::exchange(left_, left);
  const bool began_again = before > 0 && before < 0.5 && left > before + 0.5;
  if (!end_told_ && (left <= 0.06 || began_again)) end_ = FilmEnd::Again;
  end_told_ = left <= 0.5 && (end_told_ || end_);
}

bool VideoSession::note_end(const VideoReport& report) {
  if (entries_.size() >= 2) return false;
  if (report.failed) {
    if (!std::exchange(end_told_, true)) end_ = FilmEnd::Failed;
    return false;
  }
  const bool at_end = report.duration > 0 && report.position >= report.duration - last_moment;
  const bool stands_there = at_end && !report.playing;  // also when the page was told too late that it repeats
  if (is_looped_by_page() && !stands_there) return note_loop(report), false;
  if (!stands_there) return false;
  if (repeats()) {
    seek(cue()->mark_in < report.duration ? cue()->mark_in : 0);  // a shorter file may have taken its place
    end_ = FilmEnd::Again;
    return true;
  }
  ended_ = true;
  end_here();
  return true;
}

bool VideoSession::follow_list(const VideoReport& report) {
  if (entries_.size() < 2) return false;
  if (report.failed) {
    ++failed_;  // a list that plays by itself goes on with its next file, unless none can be played
  } else {
    if (!std::isfinite(report.duration) || report.duration <= 0) return false;
    double left = report.duration - report.position_now();
    if (left > 0.6) armed_ = true;
    // A file too short to be seen before its end says itself that it has ended.
    bool ended = left <= 0.08 && (armed_ || !report.playing);
    if (!ended) return false;
    failed_ = 0;
  }
  const bool is_last = item_ + 1 == entries_.size();
  if ((!is_last || repeats()) && failed_ < entries_.size()) {
    if (is_last) end_ = FilmEnd::Again;
    went_on_ = true;
    open_entry((item_ + 1) % entries_.size());
  } else {
    armed_ = false;
    end_here();
    if (report.failed) end_ = FilmEnd::Failed;
  }
  return true;
}

bool VideoSession::poll() {
  if (auto result = opening_.take()) {
    opened(std::move(*result));
    return true;
  }
  if (!is_live() || state_ != SessionState::Ready || opening_.running()) return false;
  const bool before = std::exchange(followed_, is_followed()), changed = before != followed_;
  if (waits_ && !followed_) return begin_again(), true;
  if (!playing_) return changed;
  auto report = fresh_report();
  return (report && (obey_mark_out(*report) || follow_list(*report) || note_end(*report))) || changed;
}

}  // namespace zuno
