// Shows that go on for hours: nothing grows, nothing slows down, nothing stops.

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <mutex>
#include <span>
#include <thread>

#include "base/numbers.h"
#include "cast/cast_engine.h"
#include "cast/recording_control.h"
#include "cast/streaming_control.h"
#include "commands/inputs.h"
#include "control/playlist.h"
#include "control/shortcuts.h"
#include "model/cast_config.h"
#include "network/rtmp_receiver.h"
#include "output/overlays.h"
#include "platform/sockets.h"
#include "platform/video_decoder.h"
#include "replay/replay_events.h"
#include "replay/replay_state.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/process_usage.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

// Any longer would be no number of minutes.
double minutes_from(const char* variable, double least, double otherwise) {
  const char* text = std::getenv(variable);
  // A variable that is unset or cannot be read gives the default, which is not clamped itself.
  const auto wish = text ? read_decimal(text) : std::nullopt;
  // NaN would pass through the clamp, and as comparisons with it are false, the run would end
  // before its first tick.
  if (!wish || std::isnan(*wish)) return otherwise;
  // With a least of 2, a wish of 0.5 becomes 2.
  return std::clamp(*wish, least, 1e6);
}

// Calls functions as remote controls do, and keeps what went wrong.
class RemoteHand {
 public:
  explicit RemoteHand(Step& step) : step_(step) {}

  // Keeps two kinds of trouble apart: a function that takes more than 2 s to return is slow, and a
  // cut that was accepted but does not reach Program is missed. Either counts as excused if the
  // machine was short of time. No more than 20 errors are kept here.
  void call(std::string_view function, std::string_view input = "", std::string_view value = "") {
    const MachineTime machine;
    const auto start = Clock::now();
    const auto done = step_.app.functions.run(function, input, value);
    // Taken before comes() waits, so the time until Program changes does not make the function
    // itself look slow.
    const auto took = Clock::now() - start;
    if (!done && errors.size() < 20) errors.push_back(fmt::format("{}: {}", function, done.error().full()));
    if (took > 2s) ++(machine.was_short() ? excused : slow);
    // A cut gets 10 s to show. Only if the machine was short of time does it get up to 60 s more,
    // and it is excused if it comes then; otherwise it is missed.
    if (done && function == "CutDirect" && !comes(input, 10s)) ++(machine.was_short() && comes(input, 60s) ? excused : missed);
    if (took <= slowest) return;
    slowest = took;
    slowest_function = function;
  }

  // Call it after the last call(), as later errors would not be reported. The check for errors is
  // added only when there are some.
  void judge(bool records) {
    step_.check(slow == 0 && records, "lenh cham (> 2 s): {}, lau nhat {:.0f} ms ({}), van ghi khi ket thuc: {}", slow,
                std::chrono::duration<double, std::milli>(slowest).count(), slowest_function, records);
    step_.check(missed == 0, "CutDirect ma Program khong doi: {}", missed);
    if (excused) step_.skip(fmt::format("{} lenh cham khi may ban", excused));
    if (!errors.empty()) step_.check(false, "loi lenh: {}", shown(errors));
  }

  std::vector<std::string> errors;
  Clock::duration slowest{};
  std::string slowest_function;
  int slow = 0, missed = 0, excused = 0;  // excused: the machine had no time for us

 private:
  // The function only asks for an input; whether the audience gets it is another matter.
  bool comes(std::string_view number, std::chrono::seconds limit) {
    if (playlist_status().running) return true;  // which goes on to its next input at any moment
    // Inputs are numbered from one, so "3" is index 2. Text that cannot be read as a number is
    // taken as 1.
    const CuePtr cue = step_.app.shared->cues().at(read_unsigned(number).value_or(1) - 1);
    // Compared by id, because an edit puts a new cue object in the place of the old one.
    return wait_for_channel(step_, [&](const ChannelSnapshot& state) { return state.program && state.program->cue->id == cue->id; }, limit).has_value();
  }

  Step& step_;
};

// live_show() and soak() unpack rows by position, so a field added or moved here changes what
// their tables show. Only live_show() fills in the last two fields.
struct Row {
  double minute = 0, processor = 0;  // percent of the whole machine
  ProgramUsage usage;
  uint64_t pictures = 0;  // that arrived since the row before
  uint32_t kbps = 0;
};

// What a figure grows by in a minute, by the line that fits it best.
template <class Figure>
double growth(std::span<const Row> rows, const Figure& figure) {
  // Least squares: the first loop finds the two averages, the second the slope. Figures of 100,
  // 102 and 104 MB at minutes 0, 1 and 2 average 102 at minute 1; rise is 4 and run is 2, so the
  // growth is 2 MB a minute.
  double minutes = 0, sum = 0;
  for (const Row& row : rows) {
    minutes += row.minute / double(rows.size());
    sum += figure(row.usage) / double(rows.size());
  }
  double rise = 0, run = 0;
  for (const Row& row : rows) {
    rise += (row.minute - minutes) * (figure(row.usage) - sum);
    run += (row.minute - minutes) * (row.minute - minutes);
  }
  // No rows, or rows of a single moment, have no slope and count as no growth.
  return run > 0 ? rise / run : 0;
}

// Each in a minute.
struct Growth {
  // Serves both for what was measured and for the limits it is held against.
  double own_mb = 0, children_mb = 0, handles = 0, child_handles = 0, resources = 0;
};

// A row every 30 s.
class Diary {
 public:
  explicit Diary(double minutes) : minutes_(minutes) {}

  double minute() const { return std::chrono::duration<double, std::ratio<60>>(Clock::now() - start_).count(); }
  bool goes_on() const { return minute() < minutes_; }
  // The number of rows is the number of half minutes already noted: the first row is due at once,
  // and with three rows the next is due at minute 1.5. After a delay each call brings one more row
  // until they have caught up.
  bool is_due() const { return minute() * 2 >= double(rows.size()); }
  // Processor time is a running total, so a row's share comes from the difference to the row
  // before; the first row has none and stays at 0. The reference returned holds only until the
  // next write(), which may move the rows.
  Row& write() {
    Row row{.minute = minute(), .usage = sample_process_usage()};
    const double used = row.usage.own.cpu_seconds + row.usage.children.cpu_seconds;
    if (!rows.empty()) {
      // Processor seconds that were available: 30 s on 4 processors are 120, so 12 used are 10%.
      const double seconds = (row.minute - rows.back().minute) * 60 * std::max(1u, std::thread::hardware_concurrency());
      row.processor = 100 * (used - used_) / seconds;
    }
    used_ = used;
    return rows.emplace_back(std::move(row));
  }

  // Those after the time that the program needs to get warm.
  std::span<const Row> warm_rows(double part, double least) {
    // At least the given minutes, but no more than half of the run. With a part of 0.1 and a least
    // of 3, a run of 300 minutes warms up for 30, and one of 2 minutes for 1.
    warm_ = std::min(0.5 * minutes_, std::max(part * minutes_, least));
    const auto first = std::ranges::find_if(rows, [&](const Row& row) { return row.minute >= warm_; });
    // The span looks into rows, so write() must not be called while it is in use.
    return {first, rows.end()};
  }
  // Reports warm_, which warm_rows() sets, so that has to be called first. Each growth must stay
  // below its limit.
  void judge(Step& step, std::span<const Row> warm, const Growth& limits) const {
    const Growth is{.own_mb = growth(warm, [](const ProgramUsage& usage) { return usage.own.private_mb; }),
                    .children_mb = growth(warm, [](const ProgramUsage& usage) { return usage.children.private_mb; }),
                    .handles = growth(warm, [](const ProgramUsage& usage) { return usage.own.handles; }),
                    .child_handles = growth(warm, [](const ProgramUsage& usage) { return usage.children.handles; }),
                    .resources = growth(warm, [](const ProgramUsage& usage) { return usage.display.resources; })};
    // Threads are compared between the first and the last warm row only; as signed numbers, since
    // there may be fewer at the end.
    const int threads = warm.empty() ? 0 : int(warm.back().usage.own.threads) - int(warm.front().usage.own.threads);
    const bool steady = is.own_mb < limits.own_mb && is.children_mb < limits.children_mb && is.handles < limits.handles &&
                        is.child_handles < limits.child_handles && is.resources < limits.resources && threads < 10;
    // The blank line ends the table that the report holds by now.
    step.report += "\n";
    // A few samples tell nothing.
    step.check(warm.size() < 6 || steady,
               "Sau {:.1f} phut khoi dong ({} mau): do doc Zuno rieng {:+.3f} MB/phut ({:+.0f} MB/gio), con rieng {:+.3f} "
               "MB/phut, handle {:+.2f}/phut, con handle {:+.2f}/phut, tai nguyen X {:+.3f}/phut, luong Zuno {:+}",
               warm_, warm.size(), is.own_mb, is.own_mb * 60, is.children_mb, is.handles, is.child_handles, is.resources,
               threads);
  }

  std::vector<Row> rows;

 private:
  // Time runs from construction, so a diary is made after the show has been set up.
  const Clock::time_point start_ = Clock::now();
  double minutes_, warm_ = 0, used_ = 0;
};

// At work, and more arrives in each file.
bool recordings_grow(Step& step, size_t count) {
  // Only recordings that are live count, so one that failed or stopped makes the list shorter than
  // count.
  const auto sizes = [&] {
    std::vector<uint64_t> bytes;
    for (const NamedStatus& output : step.app.cast->status().outputs) {
      const PipelineStatus& status = output.status;
      if (status.kind == PipelineKind::Recording && status.state == PipelineState::Live) bytes.push_back(status.bytes);
    }
    return bytes;
  };
  const std::vector<uint64_t> before = sizes();
  // Two looks within 10 s are compared place by place, and every file must have grown. One file
  // that stands still is enough to fail.
  return before.size() == count && wait_until([&] {
    const std::vector<uint64_t> now = sizes();
    return now.size() == count && std::ranges::equal(now, before, std::greater());
  }, 10s);
}

void remove_files(const fs::path& folder) {
  std::error_code ignored;
  // Only what lies directly in the folder goes. A folder that is not empty cannot be removed this
  // way and stays, without an error.
  for (const auto& entry : fs::directory_iterator(folder, ignored)) fs::remove(entry.path(), ignored);
}

// The disk would be full before the night is over.
void make_room(Step& step, const fs::path& recordings, std::vector<std::string>& errors) {
  // A copy, so the lock is not held while the events are deleted.
  const std::vector<ReplayEvent> events = replay_state().lock()->events;
  for (const ReplayEvent& event : events) delete_replay_event(step.app, event.id);
  (void)run_cast_record(step.app, false);
  // The files are removed between stop and start, when no recording should be writing to them.
  remove_files(recordings);
  // A recording that does not start again goes into the hand's errors and fails its judge().
  if (auto begun = run_cast_record(step.app, true); !begun) errors.push_back("record: " + begun.error().full());
}

// Stops everything and deletes the recordings, so the state of the stream and the growth of the
// files must be read before. It calls through the hand, so it also has to come before
// hand.judge().
void end_show(Step& step, RemoteHand& hand, const fs::path& recordings) {
  (void)run_cast_stream(step.app, false);
  (void)run_cast_record(step.app, false);
  for (const char* function : {"StopPlayList", "ScriptStopAll", "ReplayStopRecording"}) hand.call(function);
  std::error_code ignored;
  fs::remove_all(recordings, ignored);
}

RecorderCfg recorder(const fs::path& folder, std::string name, uint32_t width, uint32_t height, uint32_t kbps) {
  RecorderCfg made;
  made.folder = folder.string();
  made.name_pattern = std::move(name);
  made.quality = {.width = width, .height = height, .fps = 30, .video_kbps = kbps};
  return made;
}

// Only stores the overlay effect, the playlist and the script. They start later, when a tick calls
// StartPlayList or ScriptStart with the name "Loop".
void prepare_show(Step& step, const std::vector<CuePtr>& list, float seconds, std::string script) {
  set_overlay_fx(step.app, {{.kind = "slide", .ms = 400}});
  Playlist playlist{.looped = true};
  for (const CuePtr& cue : list) playlist.items.push_back({cue->id.text(), seconds, "Fade"});
  save_playlist(step.app, playlist);
  set_scripts(step.app, {{"Loop", std::move(script)}});
}

// What the far end of the stream receives. Its callback runs on the receiver's thread.
class FarEnd {
 public:
  void take(FeedPacket packet) {
    auto* frame = std::get_if<VideoFrame>(&packet);
    // Packets that are not video do not count as a sign of life.
    if (!frame) return;
    std::lock_guard held(lock_);
    const auto now = Clock::now();
    // The first picture has none before it, so it ends no gap.
    if (pictures_++) note_gap(now - last_);
    last_ = now;
    // Decoding can begin only at a key picture, so the group starts afresh there and holds what is
    // needed for the newest picture.
    if (frame->key) group_.clear();
    group_.push_back(std::move(frame->data));
  }

  uint64_t pictures() {
    std::lock_guard held(lock_);
    return pictures_;
  }
  // The longest silence in milliseconds, the present one too, and how many were longer than 5 s.
  std::pair<int64_t, int> silences() {
    std::lock_guard held(lock_);
    // Without this, a stream that stops for good would go unnoticed, because a gap is noted only
    // when the next picture comes. If the last picture came 7 s ago and the longest gap was 2 s,
    // the result is 7000 ms and one more loss. Once a picture ends the gap, note_gap() counts it
    // instead, so it is not counted twice.
    const auto present = pictures_ ? Clock::now() - last_ : Clock::duration();
    return {std::chrono::duration_cast<std::chrono::milliseconds>(std::max(longest_, present)).count(), lost_ + (present > 5s)};
  }
  // The newest picture.
  std::optional<Picture> picture() {
    // Copied under the lock and decoded outside it, so the receiver's thread does not wait for the
    // decoder.
    std::vector<std::vector<uint8_t>> group;
    {
      std::lock_guard held(lock_);
      group = group_;
    }
    auto decoder = open_small_picture_decoder();
    if (!decoder) return {};
    bool any = false;
    // Every unit is decoded even after one has succeeded, since later pictures build on earlier
    // ones.
    for (const auto& unit : group) any |= (*decoder)->decode(unit);
    auto image = any ? (*decoder)->picture({640, 360}) : fail("");
    return image ? std::optional(Picture(std::move(*image))) : std::nullopt;
  }

 private:
  // Called by take() with the lock held; the mutex is not recursive, so it must not lock again.
  void note_gap(Clock::duration gap) {
    longest_ = std::max(longest_, gap);
    lost_ += gap > 5s;
  }

  std::mutex lock_;
  uint64_t pictures_ = 0;
  Clock::time_point last_;
  Clock::duration longest_{};
  int lost_ = 0;
  std::vector<std::vector<uint8_t>> group_;  // since the last key picture
};

// Each of sixteen parts has the same colour in both, and not all is black.
bool is_same_picture(const Picture& one, const Picture& other) {
  // Four by four parts, measured in percent, so the two pictures may differ in size.
  for (double top = 0; top < 100; top += 25) {
    for (double left = 0; left < 100; left += 25) {
      const Region part{left, top, left + 25, top + 25};
      if (!is_near(one.average(part), other.average(part).value_or(Rgb()))) return false;
    }
  }
  // Two black pictures would match each other and prove nothing.
  return brightness(one.average({})) > 30;
}

std::optional<PipelineStatus> stream_status(Step& step) {
  for (const NamedStatus& output : step.app.cast->status().outputs) {
    if (output.status.kind == PipelineKind::Stream) return output.status;
  }
  return {};
}

// The position counted from one, as the remote functions expect it. It changes when inputs before
// it are added or removed, so it is taken once the list is complete.
size_t number_of(Step& step, const CuePtr& cue) {
  const auto cues = step.app.shared->cues();
  return size_t(std::ranges::find(cues, cue->id, [](const CuePtr& one) { return one->id; }) - cues.begin()) + 1;
}

}  // namespace

// An evening with a stream, in a round of three minutes.
static Result<> live_show(Step& step) {
  step.quoted_log = {"UI thread not responding", "CRASH", "did not drain"};
  const double minutes = minutes_from("ZUNO_LIVE_MIN", 2, 300);
  step.report = fmt::format("# Gia lap livestream (eval-live) - {} phut\n\n", minutes);
  const fs::path recordings = step.evidence / "rec";
  // Shared with the receiver's callback, which keeps it alive for as long as the callback itself
  // exists.
  const auto far_end = std::make_shared<FarEnd>();
  // Port 0 lets the system choose a free port, which the receiver and the stream's address both
  // use below.
  const uint16_t port = TRY(listen_tcp("127.0.0.1", 0))->port();
  // Declared before the ingest and so destroyed after it, because the callback holds a reference
  // to this counter.
  std::atomic<int> connections = 0;
  const LiveInput ingest = TRY(start_rtmp_ingest(
      fmt::format("rtmp://127.0.0.1:{}/live/qzvx", port), [far_end](FeedPacket packet) { far_end->take(std::move(packet)); },
      [&](const std::string& status) { connections += status.contains("receiv"); }));

  place_output(step);
  std::vector<CuePtr> cues =
      TRY(add_inputs(step, {"heavy_photo.jpg", "video/v1080p30_h264.mp4", "anim_test.pdf", "anim_test.pptx"}));
  cues.push_back(TRY(add_bars(step)));
  cues.push_back(TRY(add_colour(step, "#1d4ed8", "Xanh")));
  wait_until([&] { return std::ranges::none_of(step.app.shared->cues(), [](const CuePtr& cue) { return cue->health == CueHealth::Unknown; }); }, 90s);
  std::vector<std::string> names, numbers;
  // Runs after all inputs have been added, so the numbers stay right. Each edit returns a new
  // pointer, which replaces the old one.
  for (CuePtr& cue : cues) {
    cue = TRY(edit_input(step, cue, [](Cue& edited) { edited.muted = true; }));
    names.push_back(cue->display_name);
    numbers.push_back(std::to_string(number_of(step, cue)));
  }
  step.note("{} input: {}", cues.size(), fmt::join(names, ", "));
  prepare_show(step, {cues[0], cues[4], cues[5]}, 2,
               "let n = 0;\nwhile (true) { n++; const s = await API.State(); if (n % 50 == 0) API.Log('n=' + n); "
               "await API.Sleep(200); }");
  {
    auto settings = step.app.shared->settings.lock();
    settings->cast.audio = "app";
    settings->cast.fps = 30;
    settings->cast.recorders = {recorder(recordings, "live_{part}", 1280, 720, 2500)};
    StreamDest stream;
    stream.name = "Live";
    // Address and key together name the place where the ingest above listens.
    stream.url = fmt::format("rtmp://127.0.0.1:{}/live", port);
    stream.key = "qzvx";
    stream.same_as_record = false;
    stream.quality = {.width = 1280, .height = 720, .video_kbps = 3000};
    settings->cast.streams = {stream};
    migrate_cast_config(settings->cast);
    // The list was just set to one recorder, so index 1 can be used only after the migration. With
    // it disabled a single recording remains, which is what recordings_grow() expects at the end.
    settings->cast.recorders[1].enabled = false;
    settings->replay_secs = 30;
  }
  // Failures up to here end the scenario; from the first tick on they are collected by the hand
  // instead.
  TRY(step.app.functions.run("CutDirect", numbers[0], ""));
  TRY(step.app.functions.run("ReplayStartRecording", "", ""));
  TRY(run_cast_stream(step.app, true));
  TRY(run_cast_record(step.app, true));

  // What happens in which ticks of 3 s.
  const struct {
    // Both ends belong to the range and are compared with the tick modulo 60. {15, 18} calls
    // NextItem four times in a round, and tick 64 cuts to the second input as tick 4 did.
    uint64_t first, last;
    std::string_view function, input, value;
  } evening[] = {
      {0, 0, "CutDirect", numbers[0], ""},  {4, 4, "CutDirect", numbers[1], ""},   {10, 10, "CutDirect", numbers[4], ""},
      {14, 14, "CutDirect", numbers[2], ""}, {15, 18, "NextItem", "", ""},          {20, 20, "CutDirect", numbers[3], ""},
      {22, 28, "NextStep", "", ""},          {30, 30, "StartPlayList", "", ""},     {40, 40, "StopPlayList", "", ""},
      {42, 42, "ScriptStart", "", "Loop"},   {50, 50, "ScriptStop", "", "Loop"},    {55, 55, "ReplayMarkLastSeconds", "", "4"},
  };
  RemoteHand hand(step);
  Diary diary(minutes);
  const MachineTime machine;
  int lost = 0, unexcused = 0;  // silences of the stream, and those for which the machine had time
  MachineTime lately;
  bool was_short = false;  // in the half minute before, in which a silence may have begun
  // Run at every row and once at the end. It takes the silences added since the last time and
  // counts them as unexcused only if the machine had time both in this stretch and in the one
  // before. lately is then started anew, so each stretch is judged by itself.
  const auto count_silences = [&] {
    const int before = std::exchange(lost, far_end->silences().second);
    const bool is_short = lately.was_short();
    if (!is_short && !was_short) unexcused += lost - before;
    was_short = is_short;
    lately = MachineTime();
  };
  uint64_t tick = 0, counted = 0;
  int looks = 0, same = 0, late = 0;  // late: it came, but the machine had no time for us
  std::vector<std::string> stream_errors;
  for (; diary.goes_on(); ++tick) {
    if (diary.is_due()) {
      count_silences();
      Row& row = diary.write();
      row.pictures = far_end->pictures() - std::exchange(counted, far_end->pictures());
      if (const auto stream = stream_status(step)) {
        row.kbps = stream->kbps;
        // Keeps up to ten errors, each text once, so one that repeats for hours does not push out
        // the others.
        if (stream->error && stream_errors.size() < 10 && !std::ranges::count(stream_errors, *stream->error)) stream_errors.push_back(*stream->error);
      }
      const std::string progress = fmt::format("{:.1f} / {} phut, buoc {}, khung nhan {}, khoang trong lon nhat {} ms, loi {}\n",
                                               row.minute, minutes, tick, counted, far_end->silences().first, hand.errors.size());
      step.keep("PROGRESS.txt", std::span(reinterpret_cast<const uint8_t*>(progress.data()), progress.size()));
    }
    for (const auto& act : evening) {
      if (tick % 60 >= act.first && tick % 60 <= act.last) hand.call(act.function, act.input, act.value);
    }
    if (tick % 2 == 0) hand.call("OverlayInput1In", numbers[4]);
    if (tick % 6 == 1) hand.call("OverlayInput1Out");
    if (tick % 20 == 1) {  // a still picture, without the overlay
      std::optional<Picture> there, here;
      const MachineTime during;
      // Both pictures are taken again at each try, because the stream runs behind Program and
      // matches only once it has caught up. The assignments keep the last pair, which is saved
      // below.
      const auto is_there = [&] { return (here = look_at_program(step)) && (there = far_end->picture()) && is_same_picture(*there, *here); };
      // A second wait of up to 60 s is granted only if the machine was short of time during the
      // first.
      const bool in_time = wait_until(is_there, 10s), arrived = in_time || (during.was_short() && wait_until(is_there, 60s));
      ++looks;
      same += arrived;
      // Late pictures are in same as well, so they pass the check and are only mentioned as a
      // skip.
      late += !in_time && arrived;
      if (there) keep_picture(step, arrived ? "stream.jpg" : fmt::format("stream_{}.jpg", looks), *there);
      if (here && !arrived) keep_picture(step, fmt::format("program_{}.jpg", looks), *here);
    }
    // First at tick 599, then every 600 ticks. A tick lasts 3 s plus the time of its calls, so
    // this is half an hour at the least.
    if (tick % 600 == 599) make_room(step, recordings, hand.errors);
    std::this_thread::sleep_for(3s);
  }

  // Written when the time is up, so at least this row lies past the warm-up, and the span below
  // can give up its last row.
  diary.write();
  const auto stream = stream_status(step);
  // Read before end_show(), which stops both the stream and the recording.
  const bool is_live = stream && stream->state == PipelineState::Live, records = recordings_grow(step, 1);
  count_silences();
  const auto longest = far_end->silences().first;
  // Either every silence fell into a time when the machine was short, or the machine was short
  // over the run as a whole.
  const bool excused = lost > 0 && (unexcused == 0 || machine.was_short());
  end_show(step, hand, recordings);

  step.report +=
      "| phut | Zuno rieng MB | handle | luong | tai nguyen X | con rieng MB | con handle | CPU % | khung stream / 30 s | kbps |\n"
      "|---|---|---|---|---|---|---|---|---|---|\n";
  for (size_t i = 0; i < diary.rows.size(); ++i) {
    // A long run prints every twentieth row, one for each ten minutes, and the last. The verdict
    // still uses all warm rows.
    if (diary.rows.size() > 40 && i % 20 != 0 && i + 1 != diary.rows.size()) continue;
    const auto& [minute, processor, usage, pictures, kbps] = diary.rows[i];
    step.report += fmt::format("| {:.1f} | {:.0f} | {} | {} | {} | {:.0f} | {} | {:.0f} | {} | {} |\n", minute, usage.own.private_mb,
                               usage.own.handles, usage.own.threads, usage.display.resources, usage.children.private_mb,
                               usage.children.handles, processor, pictures, kbps);
  }
  const auto warm = diary.warm_rows(0.1, 3);
  diary.judge(step, warm, {.own_mb = 1, .children_mb = 3, .handles = 5, .child_handles = 20, .resources = 1});
  const auto whole = warm.first(warm.size() - 1);  // the last one counted nothing
  // 750 pictures in 30 s are 25 a second. Rows below that are only reported, while a row without
  // any picture fails the check.
  const auto thin = std::ranges::count_if(whole, [](const Row& row) { return row.pictures > 0 && row.pictures < 750; });
  const auto empty = std::ranges::count(whole, 0u, &Row::pictures);
  step.check(is_live && empty == 0 && (lost == 0 || excused),
             "stream: tong khung nhan {}, khoang trong lon nhat {} ms, lan mat luong > 5 s: {}, mau < 25 khung/s: {}, mau 0 khung: "
             "{}, ket noi lai: {}, loi: {}, van live khi ket thuc: {}",
             far_end->pictures(), longest, lost, thin, empty, connections.load(), shown(stream_errors), is_live);
  if (excused) step.skip("stream: khoang trong > 5 s" + Step::busy_machine(machine));
  step.check(same == looks, "hinh trong stream la hinh cua Program: {} / {} lan", same, looks);
  if (late) step.skip(fmt::format("{} hinh trong stream cham khi may ban", late));
  step.note("buoc: {}", tick);
  hand.judge(records);
  return {};
}

// Cuts, overlays, playlist, script and replay without a pause, and two recordings.
static Result<> soak(Step& step) {
  const double minutes = minutes_from("ZUNO_SOAK_MIN", 1, 5);
  step.report = fmt::format("# Chay thu dai (eval-soak) - {} phut\n\n", minutes);
  const char* wish = std::getenv("ZUNO_SOAK_CYCLE");
  // Ticks between two clean-ups: at least 10, and 100 if no number can be read, which makes five
  // minutes or more.
  const uint64_t cycle = std::max<uint64_t>(10, read_unsigned(wish ? wish : "", UINT64_MAX).value_or(100));
  const fs::path recordings = step.evidence / "rec";

  place_output(step);
  std::vector<CuePtr> cues = TRY(add_inputs(step, {"heavy_photo.jpg", "video/v1080p30_h264.mp4"}));
  cues.push_back(TRY(add_bars(step)));
  cues.push_back(TRY(add_colour(step, "#1d4ed8", "Xanh")));
  prepare_show(step, {cues[0], cues[2], cues[3]}, 2,
               "let n = 0;\nwhile (true) { n++; const s = await API.State(); if (n % 10 == 0) API.Log('n=' + n + ' pgm=' + "
               "(s.program && s.program.number)); await API.Sleep(200); }");
  {
    auto settings = step.app.shared->settings.lock();
    settings->cast.audio = "off";
    settings->cast.fps = 30;
    // Two sizes at once; recordings_grow() wants to see both at work at the end.
    settings->cast.recorders = {recorder(recordings, "S1", 1280, 720, 3000), recorder(recordings, "S2", 640, 360, 800)};
  }
  std::vector<std::string> numbers;
  for (const CuePtr& cue : cues) numbers.push_back(std::to_string(number_of(step, cue)));
  TRY(step.app.functions.run("CutDirect", numbers[0], ""));
  TRY(step.app.functions.run("ReplayStartRecording", "", ""));
  TRY(run_cast_record(step.app, true));

  RemoteHand hand(step);
  Diary diary(minutes);
  uint64_t tick = 0;
  for (; diary.goes_on(); ++tick) {
    if (diary.is_due()) diary.write();
    // Takes the four inputs in turn, one in each tick. While the playlist runs, the hand does not
    // wait for the cut to show.
    hand.call("CutDirect", numbers[tick % 4]);
    if (tick % 2 == 0) hand.call("OverlayInput1In", numbers[2]);
    else hand.call("OverlayInput1Out");
    // A round of 40 ticks, two minutes or more: the script runs from tick 5 to 15, the playlist
    // from 20 to 30, and a replay is marked at 35.
    switch (tick % 40) {
      case 5: hand.call("ScriptStart", "", "Loop"); break;
      case 15: hand.call("ScriptStop", "", "Loop"); break;
      case 20: hand.call("StartPlayList"); break;
      case 30: hand.call("StopPlayList"); break;
      case 35: hand.call("ReplayMarkLastSeconds", "", "4"); break;
    }
    // With a cycle of 100 this happens at ticks 99, 199 and so on, not at the very start.
    if (tick % cycle == cycle - 1) make_room(step, recordings, hand.errors);
    std::this_thread::sleep_for(3s);
  }

  diary.write();
  // Has to come before end_show(), which stops the recordings and deletes their files.
  const bool records = recordings_grow(step, 2);
  end_show(step, hand, recordings);
  step.report +=
      "| phut | Zuno rieng MB | Zuno WS MB | handle | luong | tai nguyen X | pixmap MB | con | con rieng MB | con handle | con luong | CPU % |\n"
      "|---|---|---|---|---|---|---|---|---|---|---|---|\n";
  // pictures and kbps are unpacked only because every field needs a name here; no stream runs, so
  // they stay at 0.
  for (const auto& [minute, processor, usage, pictures, kbps] : diary.rows) {
    step.report += fmt::format("| {:.1f} | {:.0f} | {:.0f} | {} | {} | {} | {:.0f} | {} | {:.0f} | {} | {} | {:.0f} |\n", minute,
                               usage.own.private_mb, usage.own.resident_mb, usage.own.handles, usage.own.threads,
                               usage.display.resources, usage.display.pixmap_mb, usage.child_count, usage.children.private_mb,
                               usage.children.handles, usage.children.threads, processor);
  }
  // For the usual 5 minutes the warm-up is 2: a fifth would be 1, the least is 2, and half the run
  // is 2.5. The limits are wider than those of live_show().
  diary.judge(step, diary.warm_rows(0.2, 2), {.own_mb = 2, .children_mb = 4, .handles = 10, .child_handles = 30, .resources = 2});
  step.note("buoc: {}", tick);
  hand.judge(records);
  return {};
}

Scenarios long_runs_scenarios() {
  static constexpr Scenario all[] = {
      {"live", "Gia lap livestream", live_show},
      {"soak", "Chay thu dai", soak},
  };
  return all;
}

}  // namespace zuno::scenario
