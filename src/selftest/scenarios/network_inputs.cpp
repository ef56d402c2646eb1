// Live inputs, with senders on this machine.

#include <cmath>
#include <cstdlib>
#include <thread>

#include "base/thread.h"
#include "commands/stream_inputs.h"
#include "containers/ts_muxer.h"
#include "live/live_inputs.h"
#include "model/cue_new.h"
#include "model/live_key.h"
#include "network/aes_cbc.h"
#include "network/live_muxer.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/network_senders.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

// The threads that send to us, ended with the scenario.
class Senders {
 public:
  // The threads are detached and nobody joins them; this flag is what tells them to end, on an
  // early return through TRY as well. They may outlive the scenario for a moment.
  ~Senders() { stop.set(); }
  StopFlag stop;

  // As the thread can outlast its caller, the body has to own all it uses. The callers capture
  // clips, listeners and the flag by value, never by reference.
  void start(std::function<void()> body) { start_detached("zuno-sender", std::move(body)); }
};

double seconds_since(Clock::time_point start) { return std::chrono::duration<double>(Clock::now() - start).count(); }

std::string shown_status(const LiveInputStatus& status) { return fmt::format("({}, {})", shown(status.text), status.receiving); }

// Inputs are looked up by the name they were given when added. With equal names the first in the
// show wins.
Result<CuePtr> find_input(Step& step, std::string_view name) {
  for (const CuePtr& cue : step.app.shared->cues()) {
    if (cue->display_name == name) return cue;
  }
  return fail(fmt::format("cue {}", name));
}

// The bright bar that runs through the test clips.
int bar_of(const Picture& seen) {
  // Looks along the middle row at each fourth column, so the result is a multiple of 4. Of equally
  // bright columns the leftmost wins. A row that is black throughout never exceeds the starting 0
  // and gives -1, which callers read as no bar.
  int best = -1;
  unsigned brightest = 0;
  for (uint32_t x = 0; x < seen.width(); x += 4) {
    const unsigned light = brightness(Rgb(seen.at(x, seen.height() / 2)));
    if (light > brightest) {
      brightest = light;
      best = static_cast<int>(x);
    }
  }
  return best;
}

// One clip is packed twice: as plain TS segments, and as fragmented MP4 whose segments are
// encrypted while the init part stays in the clear. Both use the same division into three
// segments, and any failure ends the whole set.
Result<HlsTestFiles> make_hls_files(bool hevc) {
  HlsTestFiles files;
  files.ts_segments.resize(3);
  files.mp4_segments.resize(3);
  // A time of 9,999,999 falls into segment 0, and 25,000,000 into segment 2. The clamp sends later
  // pictures to segment 2 too, which keeps the index inside the three prepared entries.
  const auto segment_of = [](const EncodedVideoPacket& picture) { return std::min<size_t>(static_cast<size_t>(picture.time / 10'000'000), 2); };
  const TestClip clip = TRY(encode_test_clip(hevc, 120, 3));
  // One muxer writes all three segments, so whatever it counts from packet to packet runs on
  // across their borders instead of starting anew.
  TsMuxer ts(hevc, false);
  for (const EncodedVideoPacket& picture : clip) ts.write_video(picture, files.ts_segments[segment_of(picture)]);

  LiveMuxer muxer;
  for (const EncodedVideoPacket& picture : clip) {
    // The picture's time fills both time fields. A call may yield no fragment, and then nothing is
    // appended for that picture.
    const auto fragment = muxer.mux_live_sample({*picture.data, picture.time, picture.time, picture.key, hevc});
    if (fragment) append(files.mp4_segments[segment_of(picture)], fragment->data);
  }
  // Asked for after the loop: the muxer was made without any word of the codec, so what the init
  // part says of the video can come only from the samples already passed in.
  files.init = muxer.init_segment();
  constexpr AesBlock key{7, 1, 8, 2, 8, 1, 8, 2, 8, 4, 5, 9, 0, 4, 5, 2};
  files.key.assign(key.begin(), key.end());
  for (uint8_t k = 0; k < 3; ++k) {
    // The IV is the segment's number in the last byte, so segment 2 gets fifteen zeros and a 2. In
    // HLS this is the IV a player assumes for a segment when the playlist names none, given that
    // its numbering starts at 0. Encrypting in another order or with other numbers would make the
    // segments unreadable.
    AesBlock iv{};
    iv[15] = k;
    files.mp4_segments[k] = TRY(encrypt_aes_cbc(key, iv, files.mp4_segments[k]));
  }
  return files;
}

struct Light {
  double mean = 0, spread = 0;  // a lively picture has a spread; black and plain colours have none
  // The spread is a variance, not a deviation: 31 stands for a deviation of about 5.6 levels.
  bool lively() const { return spread >= 31; }
};
// Samples every fourth pixel both ways and takes the mean of the squares less the square of the
// mean. Half the samples at 0 and half at 20 give a mean of 10 and a spread of 200 - 100 = 100,
// which is lively; levels of 0 and 10 give 25, which is not.
Light light_of(const Picture& seen) {
  double sum = 0, squares = 0, count = 0;
  for (uint32_t y = 0; y < seen.height(); y += 4) {
    for (uint32_t x = 0; x < seen.width(); x += 4) {
      const double light = brightness(Rgb(seen.at(x, y))) / 3.0;
      sum += light;
      squares += light * light;
      ++count;
    }
  }
  const double mean = sum / count;
  return {mean, squares / count - mean * mean};
}

// The picture that comes back is measured again rather than taken as proof that the wait
// succeeded. What is asked is only whether something varied is on Program, not which picture it
// is, since the camera or stream is chosen by the caller.
Result<> judge_program(Step& step) {
  const Light light = light_of(TRY(see_program(step, "program.jpg", [](const Picture& seen) { return light_of(seen).lively(); })));
  // Rounding can leave the spread of a plain picture a little below zero, and its root would not
  // be a number; hence the max.
  step.check(light.lively(), "Program (chup cua so): Y trung binh {:.0f}, do lech {:.0f} -> {}", light.mean,
             std::sqrt(std::max(light.spread, 0.0)), light.lively() ? "CO HINH" : "DEN / TRONG");
  const auto state = TRY(read_channel(step));
  step.note("Program render: {}", state.program ? record_to_json(state.program->render).dump() : "None");
  return {};
}

// Writes the size of the Preview video, or its absence, to the log. The PVWCAM mark must stay the
// same as in the quoted_log of the scenarios that call this.
void log_preview_video() {
  in_console("(() => { const video = document.querySelector('#pvwScreen video');"
             "invoke('ui_log', {msg: 'PVWCAM ' + (video ? video.videoWidth + 'x' + video.videoHeight +"
             "' err=' + (video.dataset.camError ?? '') : 'no video')}); return true; })()");
}

}  // namespace

// Runs four senders on this machine, adds an input for each and takes them to Program one after
// another. Every source must name its size and codec in the status, and then keep moving on the
// screen.
static Result<> network_inputs(Step& step) {
  place_output(step, {}, {320, 160, 960, 540});
  const char* choice = std::getenv("ZUNO_NETIN_HEVC");
  // Only the exact value 1 chooses H.265; an unset variable or any other value means H.264.
  const bool hevc = choice && std::string_view(choice) == "1";
  const std::string_view codec = hevc ? "H.265" : "H.264";
  Senders senders;
  const StopFlag stop = senders.stop;

  const uint16_t udp_port = TRY(bind_udp("127.0.0.1", 0))->local().port();
  // The clip is encoded here, before the thread exists, so a failure ends the scenario through TRY
  // and the thread starts with a clip of its own.
  senders.start([clip = TRY(encode_test_clip(hevc, 60, 4)), stop, udp_port, hevc] { run_rtp_ts_sender(clip, stop, udp_port, hevc); });
  // Unlike the UDP port, these listeners stay open and are shared with the server threads. An
  // input can therefore connect even before its server gets round to accepting.
  ListenerPtr web = TRY(listen_tcp("127.0.0.1", 0)), rtmp = TRY(listen_tcp("127.0.0.1", 0));
  const uint16_t web_port = web->port(), rtmp_port = rtmp->port();
  senders.start([web, files = TRY(make_hls_files(hevc)), stop] { run_hls_test_server(web, files, stop); });
  senders.start([rtmp, clip = std::make_shared<const TestClip>(TRY(encode_test_clip(hevc, 180, 4))), stop] {
    run_rtmp_play_server(rtmp, clip, stop);
  });

  struct Source {
    std::string name, address;
  };
  // HLS appears twice on the same server: the two paths tell the plain TS form from the encrypted
  // MP4 form.
  const Source sources[] = {
      {"UDP", fmt::format("udp://127.0.0.1:{}", udp_port)},
      {"HLS", fmt::format("http://127.0.0.1:{}/live/index.m3u8", web_port)},
      {"HLS-fMP4-AES", fmt::format("http://127.0.0.1:{}/cmaf/index.m3u8", web_port)},
      {"RTMP", fmt::format("rtmp://127.0.0.1:{}/live/cam1", rtmp_port)},
  };
  for (const Source& source : sources) TRY(add_stream_cue(step.app, source.address, "Net " + source.name));
  const uint16_t free_port = TRY(listen_tcp("127.0.0.1", 0))->port();
  // No sender is started for this one. What counts is that such an input can be added, so a
  // failure is recorded by the check instead of ending the scenario.
  const bool added = add_stream_cue(step.app, fmt::format("rtmp://127.0.0.1:{}/live", free_port), "RTMP in").has_value();
  step.check(added, "them input \"RTMP - Zuno nhan\" qua hop thoai: {}", added);

  for (const Source& source : sources) {
    const CuePtr cue = TRY(find_input(step, "Net " + source.name));
    TRY(start_live_input(step.app, *cue));
    const auto begun = Clock::now();
    LiveInputStatus status;
    // The size in the status text shows that the video has been recognised. The codec is left to
    // the next line, so a stream with the wrong codec fails at once rather than after 15 s.
    wait_until([&] { return (status = get_live_input_status(live_key(*cue))).text.find("640x360") != std::string::npos; }, 15s);
    const bool good = status.text.find("640x360") != std::string::npos && status.text.find(codec) != std::string::npos;
    step.check(good, "{}: trang thai {} sau {:.1f} s -> {}", source.name, shown(status.text), seconds_since(begun), good);
    TRY(show_on_program(step, cue));

    // The clip begins anew every few seconds; the picture must go on over that.
    const auto has_bar = [](const Picture& seen) { return bar_of(seen) >= 0 && brightness(seen.average({})) > 60; };
    TRY(see_program(step, "program_" + source.name + ".jpg", has_bar));
    // A before of -1 means no bar seen yet, so the first bar at, say, 40 already counts as a move.
    int moves = 0, before = -1;
    const auto until = Clock::now() + 6s;
    // Ends after 6 s, or sooner once 4 s have passed without a move, so a frozen picture does not
    // cost the full time.
    for (auto last_move = Clock::now(); Clock::now() < until && Clock::now() - last_move < 4s;) {
      const auto seen = look_at_program(step);
      // A failed look or a dark picture keeps the old position and so counts as no move, which
      // stops flicker from passing for motion.
      const int bar = seen && has_bar(*seen) ? bar_of(*seen) : before;
      // Positions come in steps of 4, so more than 8 means at least 12 pixels.
      if (std::abs(bar - before) > 8) {
        ++moves;
        last_move = Clock::now();
      }
      before = bar;
      std::this_thread::sleep_for(200ms);
    }
    const bool kept = photograph_console(step, "pgm_" + source.name + ".jpg");
    step.check(moves >= 4, "len Program: hinh doi {} lan trong 6 s, chup: {}", moves, kept);
  }
  return {};
}

// Here the program is the receiving end: the input waits on a free port and a sender pushes to it
// later. The input must therefore stand a while without a picture and then come alive by itself.
static Result<> rtmp_input(Step& step) {
  const uint16_t port = TRY(listen_tcp("127.0.0.1", 0))->port();
  TRY(add_stream_cue(step.app, fmt::format("rtmp://127.0.0.1:{}/live/cam1", port), "OBS"));
  const CuePtr cue = TRY(find_input(step, "OBS"));
  TRY(preview(step, cue));
  const std::string key = live_key(*cue);
  std::this_thread::sleep_for(2s);  // the sender comes later than the input
  step.note("truoc khi day: {}", shown_status(get_live_input_status(key)));

  StopFlag stop;
  Result<> pushed;
  // The thread works on pushed, port and stop by reference, so it has to be joined before any of
  // them goes out of scope. For that reason nothing between here and the join may return early; a
  // TRY in that stretch would break this.
  auto camera = TRY(start_thread("zuno-sender", [&] { pushed = run_fake_camera(port, stop); }));
  const auto begun = Clock::now();
  LiveInputStatus status;
  const auto has = [&](std::string_view word) { return status.text.find(word) != std::string::npos; };
  // All four signs must hold in one and the same reading, as status is replaced on every round and
  // has() looks at the latest.
  const bool received = wait_until([&] {
    status = get_live_input_status(key);
    return status.receiving && has("RTMP") && has("1280x720") && has("AAC");
  }, 12s);
  step.check(received, "khi dang day: {} sau {:.1f} s", shown_status(status), seconds_since(begun));
  // The width of 1280 ties the video to the sender's picture; readyState alone would accept any
  // video that stands in Preview.
  const bool seen = wait_for_console("(() => { const video = document.querySelector('#pvwScreen video');"
                                     "return !!video && video.videoWidth === 1280 && video.readyState >= 2; })()", 10s);
  const bool main = photograph_console(step, "main.jpg");
  step.check(seen, "cua so (Preview = RTMP): {}, chup: {}", seen, main);
  // The order matters: stop lets the sender finish, join waits for it, and only then may pushed be
  // read, since the thread writes it last.
  stop.set();
  camera.join();
  step.note("bo day: {}", shown(pushed ? std::optional<std::string>() : std::optional(pushed.error().full())));

  // Setting a value from a script fires no change event, so the handler is called by hand to make
  // the dialog follow the new type.
  in_console("(() => { openStreamDialog(); document.getElementById('stType').value='rtmpl';"
             "document.getElementById('stType').onchange(); return true; })()");
  const bool open = wait_for_console("document.getElementById('stType').closest('dialog').open && "
                                     "document.getElementById('stType').value === 'rtmpl'", 10s);
  step.check(open, "hop thoai: {}, chup: {}", open, photograph_console(step, "dialog.jpg"));
  return {};
}

// The first argument names the camera to open. The picture is logged while it is still in Preview
// and judged after Take has brought it to Program.
static Result<> camera_input(Step& step) {
  // The shortened word matches both Camera and camera.
  step.quoted_log = {"PVWCAM", "amera"};
  CameraCfg camera;
  camera.width = 1280;
  camera.height = 720;
  camera.fps = 30;
  const auto cue = std::make_shared<const Cue>(TRY(new_cue_with_source(step.arguments[0], camera, "")));
  step.app.shared->show.lock()->cues.push_back(cue);
  TRY(preview(step, cue));
  wait_for_console("document.querySelector('#pvwScreen video')?.readyState >= 2", 10s);
  log_preview_video();
  TRY(take(step));
  return judge_program(step);
}

// Takes any stream address as its argument, so neither size nor codec can be foretold. It checks
// only that the input receives and that Program then shows something varied.
static Result<> stream_input(Step& step) {
  step.quoted_log = {"PVWCAM", "SRT", "RTSP", "NDI"};
  const auto cue = std::make_shared<const Cue>(TRY(new_stream_cue(step.arguments[0], "")));
  step.app.shared->show.lock()->cues.push_back(cue);
  // The request is sent straight to the engine; the status is then polled for up to 20 s to learn
  // whether the stream came.
  step.app.engine->send(request::LoadPreview{.cue = cue, .screen = first_screen(step)});
  const auto begun = Clock::now();
  LiveInputStatus status;
  wait_until([&] { return (status = get_live_input_status(cue->id.text())).receiving; }, 20s);
  step.check(status.receiving, "Input: {} (co hinh: {}, sau {:.1f} s)", status.text, status.receiving, seconds_since(begun));
  wait_for_console("document.querySelector('#pvwScreen video')?.readyState >= 2", 10s);
  log_preview_video();
  TRY(take(step));
  return judge_program(step);
}

Scenarios network_inputs_scenarios() {
  // The trailing 1 stands at the two scenarios that read step.arguments[0]; the others take no
  // argument. Being static, the array outlives the call that returns it.
  static constexpr Scenario all[] = {
      {"netin", "Input mang", network_inputs},
      {"rtmpin", "Input RTMP", rtmp_input},
      {"cam", "Camera input", camera_input, 1},
      {"stream", "Input mang", stream_input, 1},
  };
  return all;
}

}  // namespace zuno::scenario
