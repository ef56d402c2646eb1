// Streams, over good and bad lines.

#include <algorithm>
#include <cstdlib>
#include <mutex>
#include <thread>

#include "base/strings.h"
#include "base/thread.h"
#include "cast/cast_engine.h"
#include "cast/recording_control.h"
#include "cast/streaming_control.h"
#include "model/cast_config.h"
#include "network/rtmp_receiver.h"
#include "platform/picture_scaling.h"
#include "platform/screen_capture.h"
#include "platform/web_window.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/network_senders.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"
#include "state/log_ring.h"

namespace zuno::scenario {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

// The receiver's address ends in this key and the sender is given the same one, so the two meet.
constexpr const char* key = "abc";

// Passes everything on to a port of this computer, until told to be a bad line.
class BadLine {
 public:
  // The thread starts in the body, when the listener and the switches already exist, since serve()
  // uses them at once.
  explicit BadLine(uint16_t target) : target_(target) {
    thread_ = std::thread([this] { serve(); });
  }
  // stop() must come before join(): it makes accept fail, which is how serve() returns. Otherwise
  // join could wait for as long as accept does. The raised count is for the pumps, which run
  // detached and aren't joined.
  ~BadLine() {
    ++*cuts;
    listener_->stop();
    thread_.join();
  }
  uint16_t port() const { return listener_->port(); }

  // Shared, because the detached pumps hold it too and may outlive this object.
  std::shared_ptr<std::atomic<bool>> stalled = std::make_shared<std::atomic<bool>>(false);
  // Counts the breaks of the line. Each pump is given the count from its own start, so a raise
  // sets apart the connections made before it from the ones made after.
  std::shared_ptr<std::atomic<uint64_t>> cuts = std::make_shared<std::atomic<uint64_t>>(0);
  // Not shared like the other two, because only serve() reads it, and the destructor joins that
  // thread.
  std::atomic<bool> refuses{false};

 private:
  void serve() {
    while (true) {
      // An error means the listener was stopped and ends the loop. Success without a connection
      // means the hour passed, and the loop goes on.
      auto sender = listener_->accept(1h);
      if (!sender) return;
      if (!*sender || refuses) continue;
      // Each accepted sender gets its own connection to the target. If the target can't be
      // reached, this sender is dropped and the next one is awaited.
      auto receiver = connect_tcp("127.0.0.1", target_, 2s);
      if (!receiver) continue;
      const auto pump = [&](ConnectionPtr from, ConnectionPtr to) {
        // Copies what the thread needs and captures no reference to this object, because the
        // thread is detached.
        start_detached("zuno-relay", [from, to, cuts = cuts, stalled = stalled, before = cuts->load()] {
          run_relay_pump(from, cuts, to, stalled, before);
        });
      };
      // One pump for each direction, since RTMP needs answers from the server as well as data to
      // it.
      pump(*sender, *receiver);
      pump(*receiver, *sender);
    }
  }

  uint16_t target_;
  ListenerPtr listener_ = *listen_tcp("127.0.0.1", 0);
  std::thread thread_;
};

// One received picture: when it came in, and the show time it carried.
struct Seen {
  double at;  // seconds of the stream
  int64_t time;
};

// Reports the first output whose id starts with "stream:", or "-" when there is none, which is
// also how a stream that has vanished shows up in the messages.
std::string stream_state(Step& step) {
  for (const NamedStatus& output : step.app.cast->status().outputs) {
    if (output.id.starts_with("stream:")) return std::string(pipeline_state_name(output.status.state));
  }
  return "-";
}

// Replaces all destinations and also sets sound and frame rate, so a caller who wants other sound
// must set it after this call. The migration runs last, on the finished settings and under the
// same lock.
void set_streams(Step& step, std::vector<StreamDest> streams) {
  auto settings = step.app.shared->settings.lock();
  settings->cast.audio = "app";
  settings->cast.fps = 30;
  settings->cast.streams = std::move(streams);
  migrate_cast_config(settings->cast);
}

// Turns same_as_record off so that the size and bit rate given here apply to the stream.
StreamDest destination(std::string name, std::string url, uint32_t width, uint32_t height, uint32_t kbps) {
  StreamDest stream;
  stream.name = std::move(name);
  stream.url = std::move(url);
  stream.same_as_record = false;
  stream.quality.width = width;
  stream.quality.height = height;
  stream.quality.video_kbps = kbps;
  return stream;
}

}  // namespace

// Our own RTMP server receives what comes over a line that stalls, breaks and comes back.
static Result<> bad_network(Step& step) {
  step.quoted_log = {"Stream \"Net\""};
  uint16_t port = 0;
  {
    // Opened only to learn a free port. The block closes it again so that the RTMP server can take
    // that port.
    const ListenerPtr free = TRY(listen_tcp("127.0.0.1", 0));
    port = free->port();
  }
  Clock::time_point start;
  std::mutex lock;
  std::vector<std::pair<Clock::time_point, int64_t>> received;
  std::atomic<int> publishers{0};
  // The callbacks refer to the variables above, so those must be declared first: destruction runs
  // in reverse and ends the server before them. Only video frames are recorded, each with its time
  // of arrival.
  const LiveInput ingest = TRY(start_rtmp_ingest(
      fmt::format("rtmp://127.0.0.1:{}/live/{}", port, key),
      [&](FeedPacket packet) {
        const auto* frame = std::get_if<VideoFrame>(&packet);
        if (!frame) return;
        std::lock_guard held(lock);
        received.emplace_back(Clock::now(), frame->show_time);
      },
      [&](const std::string& status) { publishers += status.find("receiv") != std::string::npos; }));
  BadLine line(port);

  place_output(step, {}, {320, 160, 960, 540});
  // Looped because the run lasts 170 s and needs moving pictures to the end.
  const CuePtr film = TRY(edit_input(step, TRY(add_inputs(step, {"video/v1080p30_h264.mp4"}))[0],
                                     [](Cue& cue) { cue.loop_video = cue.muted = true; }));
  TRY(show_on_program(step, film));
  // Points at the bad line's port, not the server's, so everything sent passes through the relay.
  StreamDest net = destination("Net", fmt::format("rtmp://127.0.0.1:{}/live", line.port()), 1280, 720, 2500);
  net.key = key;
  set_streams(step, {net});
  TRY(run_cast_stream(step.app, true));
  // Every second in the timetable below, and in the evaluation, counts from here.
  start = Clock::now();

  // Sleeps until a fixed moment instead of for a duration, so time spent between steps doesn't
  // push the later incidents back.
  const auto until = [&](int second) { std::this_thread::sleep_until(start + std::chrono::seconds(second)); };
  struct Incident {
    const char* name;
    int begin, end;
  };
  // From 20 to 26 s the line stalls while its connections stay open, unlike the breaks further
  // down.
  until(20);
  *line.stalled = true;
  until(26);
  *line.stalled = false;
  step.note("sau mang kem 6 s: trang thai {}", stream_state(step));
  until(50);
  // Refusal must be on before the cut. The other way round, a quick reconnect could slip through
  // with the new count and survive the outage.
  line.refuses = true;
  ++*line.cuts;
  until(58);
  line.refuses = false;
  step.note("trong luc rot mang: trang thai {}", stream_state(step));
  // Three breaks three seconds apart with the line open in between, so a sender that has just
  // reconnected is thrown out again.
  for (int second : {85, 88, 91}) {
    until(second);
    ++*line.cuts;
  }
  until(120);
  *line.stalled = true;
  until(140);
  *line.stalled = false;
  until(170);
  // Read before the stream is switched off, because the last check demands "live".
  const std::string last_state = stream_state(step);
  TRY(run_cast_stream(step.app, false));

  std::vector<Seen> seen;
  {
    // The server is still running here, so its callback may yet add to the list.
    std::lock_guard held(lock);
    for (const auto& [when, time] : received) {
      seen.push_back({std::chrono::duration<double>(when - start).count(), time});
    }
  }
  int backwards = 0;
  // Counts a frame only if it lies more than 1,000,000 units before its neighbour. After
  // 5,000,000, a time of 4,500,000 passes and 3,900,000 counts as a step back.
  for (size_t i = 1; i < seen.size(); ++i) backwards += seen[i].time < seen[i - 1].time - 1'000'000;
  step.check(backwards == 0, "tong khung nhan: {}, so phien RTMP: {}, timestamp lui: {} lan", seen.size(),
             publishers.load(), backwards);
  // These times repeat the timetable above by hand; change both together.
  for (const Incident& incident : {Incident{"mang kem 6 s", 20, 26},
                                   {"rot mang 8 s", 50, 58},
                                   {"rot 3 lan (85 / 88 / 91 s)", 85, 91},
                                   {"mang kem 20 s", 120, 140}}) {
    // Recovery is measured from the end of the incident to the first frame after it. For the first
    // one, a frame at 27.4 s gives 27.4 - 26 = 1.4 s. If none ever came, 1e9 makes the check fail.
    const auto back = std::ranges::find_if(seen, [&](const Seen& one) { return one.at > incident.end; });
    // Skips the first half second, when frames already on their way may still arrive. The count is
    // reported, not judged.
    const auto during = std::ranges::count_if(
        seen, [&](const Seen& one) { return one.at > incident.begin + 0.5 && one.at < incident.end; });
    const double after = back == seen.end() ? 1e9 : back->at - incident.end;
    step.check(after < 8, "{}: hinh toi lai sau {:.1f} s ke tu khi mang tot, khung nhan trong luc su co {}",
               incident.name, after, during);
  }
  // The last 10 s at 30 frames per second would bring about 300 frames; more than half of them are
  // asked for.
  const auto final_pictures = std::ranges::count_if(seen, [](const Seen& one) { return one.at > 160; });
  step.check(final_pictures > 150 && last_state == "live",
             "10 s cuoi van nhan ~30 khung/s: {} khung; trang thai cuoi: {}", final_pictures, last_state);
  return {};
}

// Two recorders and two destinations at once; whoever starts this provides the receivers.
static Result<> record_and_stream(Step& step) {
  step.quoted_log = {"tream", "ghi", "ecord", "ipeline", "H.264"};
  place_output(step);
  // The first two arguments are the RTMP and SRT addresses; a third one, if given, names the film
  // to play.
  const bool has_film = step.arguments.size() > 2;
  TRY(show_on_program(step, TRY(add_inputs(step, {has_film ? step.arguments[2] : "selftest_red_green.png"}))[0]));

  const fs::path backup = step.evidence / "backup";
  std::vector<RecorderCfg> recorders(2);
  for (RecorderCfg& recorder : recorders) recorder.folder = step.evidence.string();
  // Only the first recorder has a second folder, so one file is enough for the backup check at the
  // end.
  recorders[0].folder2 = backup.string();
  recorders[0].name_pattern = "eval{rec}_{date}_{time}";
  recorders[0].quality = {.width = 1280, .height = 720, .video_kbps = 3000};
  recorders[1].format = "ts";
  recorders[1].name_pattern = "eval2_{part}";
  // The 1 MB limit makes the second recording split within this short run, and {part} in its name
  // tells the pieces apart.
  recorders[1].split_mb = 1;
  recorders[1].quality = {.width = 854, .height = 480, .fps = 15, .video_kbps = 1200, .profile = "main", .rate = "vbr"};
  // This lock ends with the statement; set_streams takes the same lock itself further down.
  step.app.shared->settings.lock()->cast.recorders = std::move(recorders);
  StreamDest srt = destination("SRT test", step.arguments[1], 1920, 1080, 6000);
  srt.service = "srt";
  // Set after destination(), which turns it off.
  srt.same_as_record = true;
  if (const char* passphrase = std::getenv("ZUNO_EVAL_SRT_PASS")) srt.passphrase = passphrase;
  set_streams(step, {destination("RTMP test", step.arguments[0], 854, 480, 1500), srt});
  // Must follow set_streams, which sets the sound to "app" and would overwrite this choice.
  if (const char* sound = std::getenv("ZUNO_EVAL_AUDIO")) step.app.shared->settings.lock()->cast.audio = sound;

  TRY(run_cast_record(step.app, true));
  TRY(run_cast_stream(step.app, true));
  const auto is_live = [](const NamedStatus& output) { return output.status.state == PipelineState::Live; };
  const bool began = wait_until(
      [&] {
        const CastStatus status = step.app.cast->status();
        // Two recordings and two streams make four. The size test is needed because all_of is also
        // true for an empty list.
        return status.outputs.size() == 4 && std::ranges::all_of(status.outputs, is_live);
      },
      60s);
  // Looks once a second for 8 s. Five good seconds suffice, so up to three may show an output that
  // isn't live.
  int all_live = 0;
  for (int second = 1; second <= 8; ++second) {
    std::this_thread::sleep_for(1s);
    const CastStatus status = step.app.cast->status();
    std::vector<std::string> outputs;
    const bool live = status.outputs.size() == 4 && std::ranges::all_of(status.outputs, is_live);
    for (const auto& [id, output] : status.outputs) {
      outputs.push_back(fmt::format("{}={} {}kbps drop={}{}", id, pipeline_state_name(output.state), output.kbps,
                                    output.dropped, output.error ? " (" + *output.error + ")" : ""));
    }
    all_live += live;
    step.note("{}s: encoders=[{}] hw={} fps={:.1f} audio={} {:.0f} dBFS | {}", second,
              fmt::join(status.engine.encoders, "; "), status.engine.all_hardware, status.engine.fps,
              status.engine.audio_mode, status.engine.audio_db, fmt::join(outputs, ", "));
  }
  step.check(began && all_live >= 5, "moi dau ra deu live: {} / 8 giay", all_live);
  // Taken while everything still runs, since the recording's path comes from its live status. The
  // file's size is measured after the stop.
  const CastStatus status = step.app.cast->status();
  const auto first = std::ranges::find(status.outputs, "record:1", &NamedStatus::id);
  const fs::path file = first == status.outputs.end() ? "" : first->status.path.value_or("");
  TRY(run_cast_stream(step.app, false));
  TRY(run_cast_record(step.app, false));
  std::error_code missing;
  // If the recording wasn't listed the path is empty, file_size reports an error and the check
  // fails without an exception.
  const auto bytes = fs::file_size(file, missing);
  step.check(!missing && bytes > 0, "tep ghi: {} ({} KB)", file.string(), missing ? 0 : bytes / 1024);
  for (const fs::path& folder : {step.evidence, backup}) {
    std::vector<std::string> files;
    std::error_code ignored;
    // With the error code, a folder that can't be opened gives no entries, and the check fails on
    // the count instead of throwing.
    for (const auto& entry : fs::directory_iterator(folder, ignored)) {
      if (!entry.is_regular_file(ignored) || entry.file_size(ignored) < 1024) continue;
      files.push_back(fmt::format("{} ({} KB)", entry.path().filename().string(), entry.file_size(ignored) / 1024));
    }
    std::ranges::sort(files);
    step.check(files.size() >= (folder == backup ? 1u : 2u), "{}: {}", folder.filename().string(),
               fmt::join(files, ", "));
  }
  return {};
}

namespace {

// How long the console takes to answer, by way of the log.
std::optional<int64_t> ping_console(const std::string& tag) {
  const auto begun = Clock::now();
  run_script("main", fmt::format("invoke('ui_log', {{msg: 'CASTPING {}'}})", tag));
  const bool answered = wait_until(
      [&] {
        return std::ranges::any_of(recent_logs(),
                                   [&](const LogEntry& entry) { return entry.msg.ends_with("CASTPING " + tag); });
      },
      5s);
  if (!answered) return {};
  return std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - begun).count();
}

// Finds the first entry containing the words, or gives an empty string. Earlier entries match too,
// so the words must be particular to the event that is awaited.
std::string first_log_with(std::string_view words) {
  for (const LogEntry& entry : recent_logs()) {
    if (entry.msg.find(words) != std::string::npos) return entry.msg;
  }
  return "";
}

}  // namespace

// Whether the operator sees the whole open dialog of the console: outputs that stay on top must make way for it.
static Result<bool> sees_dialog(Step& step, std::string_view file) {
  // Compares what the console window draws with what the screen shows at the same place. If
  // something lies over the dialog, the two differ.
  const auto grabber = TRY(open_pixel_grabber());
  const Rect console = web_window_rect("main").value_or(Rect{});
  const Size size{console.w, console.h};
  // Gives the dialog's edges in percent of the window, the measure Region uses: a dialog from x
  // 320 to 960 in a window 1280 wide becomes 25 to 75. With no dialog open the answer isn't an
  // array and the result is false.
  const Json place = in_console("(()=>{const r=document.querySelector('dialog[open]')?.getBoundingClientRect();return r&&"
                                "[r.left/innerWidth,r.top/innerHeight,r.right/innerWidth,r.bottom/innerHeight].map((n)=>n*100)})()");
  if (!place.as_array()) return false;
  const auto edge = [&](size_t i) { return (*place.as_array())[i].number_or(0); };
  const Region dialog{edge(0), edge(1), edge(2), edge(3)};
  // Both pictures are brought to the console's size, so they can be compared even if the two grabs
  // differ in size.
  const auto picture = [&](const PixelView& pixels) {
    return Picture(BgraImage{scale_picture(pixels, size), uint32_t(size.w), uint32_t(size.h)});
  };
  std::optional<Picture> screen;
  // Grabs both anew at each try, so a dialog that is still being drawn gets up to 5 s to settle.
  // Only the dialog's region is compared; an output beside it does no harm.
  const bool whole = wait_until([&] {
    const auto own = grabber->grab_window(native_window("main"));
    if (!own) return false;
    const Picture drawn = picture(*own);
    const auto seen = grabber->grab_screen(console);
    if (!seen) return false;
    screen = picture(*seen);
    return screen->difference(drawn, dialog) < 1;
  }, 5s);
  // The picture is kept before the verdict is applied, so a covered dialog leaves its evidence
  // too.
  return screen && keep_picture(step, file, *screen) && whole;
}

// The settings of recordings, streams and sends open at once, and the console goes on answering.
static Result<> settings_dialogs(Step& step) {
  step.note("ping truoc: {} ms", shown(ping_console("pre")));
  // Blocks the UI thread on purpose to see whether the log reports it. The 6 s wait is longer than
  // the 4.5 s block, so the log is read when the thread is free again.
  run_on_ui([] { std::this_thread::sleep_for(4500ms); });
  std::this_thread::sleep_for(6s);
  std::string hang = first_log_with("UI thread not responding");
  // The entry must also mention a sleep or a wait, which is what the thread was doing. Without an
  // entry the string is empty and the check fails.
  const bool sampled = lower_ascii(hang).find("sleep") != std::string::npos || hang.find("Wait") != std::string::npos;
  step.check(sampled, "phat hien treo giao dien: {}", sampled);

  // The script is asynchronous, so its timings come back through the log, as in ping_console.
  run_script("main",
             "(async()=>{const T0=performance.now();await invoke('cast_get');const T1=performance.now();"
             "await loadCastInfo();const T2=performance.now();openStreamDlg();const T3=performance.now();"
             "invoke('ui_log',{msg:'CASTTIME get='+Math.round(T1-T0)+' load='+Math.round(T2-T1)+"
             "' dlg='+Math.round(T3-T2)});})()");
  wait_until([] { return !first_log_with("CASTTIME").empty(); }, 6s);
  step.note("{}", first_log_with("CASTTIME"));

  for (const std::string kind : {"stream", "rec", "ndi"}) {
    const auto begun = Clock::now();
    run_script("main", fmt::format("openCast('{0}').then(()=>invoke('ui_log',{{msg:'CASTOPEN {0} '+"
                                   "(document.querySelector('dialog[open]')?.id||'-')}}))",
                                   kind));
    // The log line is written once openCast has finished, and names the open dialog or "-".
    // Whether a dialog can really be seen is decided by sees_dialog below.
    const bool open = wait_until([&] { return !first_log_with("CASTOPEN " + kind).empty(); }, 10s);
    const auto took = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - begun).count();
    const auto ping = ping_console("after-" + kind);
    // The ping is sent with the dialog still open, so it shows whether the console answers in that
    // state. No answer fails just like one of 1500 ms or more.
    step.check(open && ping && *ping < 1500, "{}: mo {} ({} ms), ping sau {} ms", kind,
               first_log_with("CASTOPEN " + kind), took, shown(ping));
    const bool seen = TRY(sees_dialog(step, "dlg_" + kind + ".jpg"));
    step.check(seen, "{}: thay ca hop thoai tren man hinh {}", kind, seen);
    // sees_dialog looks at the first open dialog it finds, so this one must be closed before the
    // next kind is opened.
    run_script("main", "document.querySelectorAll('dialog[open]').forEach((d)=>d.close())");
    std::this_thread::sleep_for(500ms);
  }
  return {};
}

// The 2 in the "cast" entry matches the two arguments that record_and_stream reads without testing
// for them.
Scenarios streaming_scenarios() {
  static constexpr Scenario all[] = {
      {"netdrop", "Mang kem / rot mang khi stream", bad_network},
      {"cast", "Ghi hinh / stream", record_and_stream, 2},
      {"castdlg", "Hop thoai cai dat REC / STREAM / NDI", settings_dialogs},
  };
  return all;
}

}  // namespace zuno::scenario
