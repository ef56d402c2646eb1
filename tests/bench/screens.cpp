// rooms: shell
// What an audience sees when Program changes: real pages in real windows, photographed as fast as the X server
// gives pictures. Run it with ZUNO_UI_DIR=ui from the root of the project.
#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cstring>
#include <fstream>
#include <iterator>
#include <sstream>
#include <thread>

#include "output/arrange.h"
#include "output/channel_management.h"
#include "output/curtain.h"
#include "output/output_capture.h"
#include "output/output_windows.h"
#include "output/overlays.h"
#include "output/page_commands.h"
#include "output/placing.h"
#include "output/program.h"
#include "output/status.h"
#include "output/web_pages.h"
#include "platform/desktop.h"
#include "platform/file_scope.h"
#include "platform/page_bridge.h"
#include "platform/picture_files.h"
#include "platform/screen_capture.h"
#include "platform/web_window.h"
#include "shell/dispatch.h"
#include "state/events.h"
#include "../support/own_display.h"
#include "../temporary_folder.h"

using namespace zuno;
using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

namespace {

// Puts real output windows on a private X display, changes Program in many ways and reads the
// screen back to see when the new colour arrives and what shows in between. main sets up the
// application and the desktop loop, then starts a thread that goes through Screens::run, as the
// measurements sleep and wait while the windows must go on drawing. take() times one change; Film
// watches the same pixel on a thread of its own, and report() counts the colours that nobody asked
// for. Processor time and memory are summed from /proc over this process and its descendants.
constexpr Rect place{100, 100, 1280, 720};
double milliseconds(Clock::duration time) { return std::chrono::duration<double, std::milli>(time).count(); }

struct Companion {  // a program that lives as long as this one
  pid_t process;
  // After fork both processes run this body: the parent keeps the child's number and returns, the
  // child sees 0 and goes on to become the program.
  explicit Companion(std::vector<const char*> command) : process(fork()) {
    if (process != 0) return;
    // execvp finds the end of the arguments by a null pointer.
    command.push_back(nullptr);
    int null = open("/dev/null", O_WRONLY);
    // Output and errors go to /dev/null, so they do not mix with the figures.
    dup2(null, 1);
    dup2(null, 2);
    execvp(command[0], const_cast<char**>(command.data()));
    // Reached only when execvp fails. _exit leaves the parent's exit handlers and its copied
    // output buffers alone; 127 is the shell's status for a command not found.
    _exit(127);
  }
  ~Companion() {
    kill(process, SIGTERM);
    // Collects the ended child, so that no zombie stays behind.
    waitpid(process, nullptr, 0);
  }
};

// By default reads one pixel in the middle of the output, at 740, 460 on the screen. The bytes
// come as blue, green, red and are packed as 0xRRGGBB; a failed grab reads as white.
uint32_t seen(Rect area = {place.x + 640, place.y + 360, 1, 1}) {
  auto pixel = grab_screen_rect(area, 1, 1);
  return pixel ? pixel->bytes[2] << 16 | pixel->bytes[1] << 8 | pixel->bytes[0] : 0xffffff;
}
// Compares red, green and blue one by one and lets each differ by up to 8, as drawing and decoding
// may shift a colour slightly. 0xf80000 passes for 0xff0000, 0xf60000 does not.
bool near(uint32_t a, uint32_t b) {
  for (int shift : {0, 8, 16}) {
    if (std::abs(int(a >> shift & 255) - int(b >> shift & 255)) > 8) return false;
  }
  return true;
}

// Every colour that the middle of the output shows, with its time.
struct Film {
  struct Change {
    Clock::time_point moment;
    uint32_t color;
  };
  std::vector<Change> changes;
  size_t pictures = 0;
  std::atomic<bool> running{true};
  // Declared last on purpose: members are built in order, and the thread uses the others as soon
  // as it starts.
  std::thread camera{[this] {
    while (running) {
      uint32_t color = seen();
      ++pictures;
      // Keeps an entry only when the colour differs from the last one, so a colour lasts until the
      // next entry's moment.
      if (changes.empty() || changes.back().color != color) changes.push_back({Clock::now(), color});
    }
  }};
  // changes and pictures have no lock, so they may be read only after this join. It must also run
  // before the Film goes, since destroying a thread that is not joined ends the program.
  void stop() {
    running = false;
    camera.join();
  }
};

// This program and all that it started: the browser engine has processes of its own.
std::vector<std::string> own_processes() {
  std::vector<std::string> found{std::to_string(getpid())};
  // The list grows while it is walked, so children of children are found too. It goes by index
  // because push_back may move the elements.
  for (size_t i = 0; i < found.size(); ++i) {
    // The kernel lists children for each thread that started them, so every thread of a process is
    // looked at.
    for (const auto& thread : std::filesystem::directory_iterator("/proc/" + found[i] + "/task")) {
      std::ifstream children(thread.path() / "children");
      for (std::string child; children >> child;) found.push_back(child);
    }
  }
  return found;
}
double processor_seconds(const std::string& process) {
  std::ifstream file("/proc/" + process + "/stat");
  std::string text((std::istreambuf_iterator<char>(file)), {});
  // The process name stands in brackets and may itself hold spaces or brackets, so the fields are
  // split only after the last closing one.
  std::istringstream fields(text.substr(text.rfind(')') + 1));
  std::vector<std::string> all{std::istream_iterator<std::string>(fields), {}};
  // The list starts at the third field of stat, so entries 11 and 12 are user and system time in
  // clock ticks. At 100 ticks a second, 250 and 50 make 3 s. A process that has gone leaves too
  // few fields and counts as 0.
  return all.size() < 13 ? 0 : (std::stod(all[11]) + std::stod(all[12])) / double(sysconf(_SC_CLK_TCK));
}
// The display server, window manager and compositor are also started from here, but their cost is
// not the application's.
bool is_ours(const std::string& process) {
  std::ifstream file("/proc/" + process + "/comm");
  std::string name;
  file >> name;
  return name != "Xvfb" && name != "openbox" && name != "picom";
}
double own_processor_seconds() {
  double sum = 0;
  for (const auto& process : own_processes()) sum += is_ours(process) ? processor_seconds(process) : 0;
  return sum;
}
// Pss divides each shared page among the processes that use it, so the sum over the browser's
// processes does not count shared libraries several times.
double own_megabytes() {
  double sum = 0;
  for (const auto& process : own_processes()) {
    if (!is_ours(process)) continue;
    std::ifstream file("/proc/" + process + "/smaps_rollup");
    for (std::string line; std::getline(file, line);) {
      // The colon keeps out the more detailed lines such as Pss_Anon, which would count the same
      // memory again.
      if (line.starts_with("Pss:")) sum += std::stod(line.substr(4)) / 1024;
    }
  }
  return sum;
}

struct Screens {
  App& app;
  OutputChannel& channel;
  TemporaryFolder folder{};

  CuePtr cue(SourceKind kind, const std::string& source) {
    auto made = std::make_shared<Cue>();
    made->id = *new_uuid();
    made->kind = kind;
    made->source = source;
    return made;
  }
  std::string picture(const std::string& name, uint32_t color) {
    BgraImage image{std::vector<uint8_t>(4 * 1280 * 720), 1280, 720};
    // On a little-endian machine 0x00RRGGBB lies in memory as blue, green, red, 0, which is the
    // order of the image.
    for (size_t i = 0; i < image.bytes.size(); i += 4) std::memcpy(&image.bytes[i], &color, 4);
    std::string path = folder / name;
    if (!write_png(path, image)) std::abort();
    allow_file(path);
    return path;
  }
  std::string page(const std::string& name, const std::string& color) {
    // The heading stands at the top left, so the middle pixel shows the plain background. The file
    // is closed at the end of the statement, before its address is given out.
    std::ofstream(folder / name) << "<body style='margin:0;background:" << color << "'><h1>" << name << "</h1>";
    return "file://" + (folder / name).string();
  }
  void show(const RenderSpec& render) {
    if (auto done = set_program_render(channel, render, cue(SourceKind::Image, "")); !done) fmt::print("refused: {}\n", done.error().full());
  }
  // Takes `render` and measures until its colour is seen.
  double take(const RenderSpec& render, uint32_t color) {
    auto begin = Clock::now();
    show(render);
    while (!near(seen(), color)) {
      // -1 means that the colour did not come within 5 s.
      if (Clock::now() - begin > 5s) return -1;
    }
    return milliseconds(Clock::now() - begin);
  }

  void report(const std::string& what, std::vector<double> times, const Film& film, std::initializer_list<uint32_t> expected) {
    // Sorts its own copy; the last entry is then the worst. The list must not be empty.
    std::ranges::sort(times);
    size_t wrong = 0;
    std::string colors;
    for (size_t i = 0; i < film.changes.size(); ++i) {
      const auto& change = film.changes[i];
      if (std::ranges::any_of(expected, [&](uint32_t color) { return near(color, change.color); })) continue;
      ++wrong;
      // The last colour has no successor, so it is reported as 0 ms.
      auto end = i + 1 < film.changes.size() ? film.changes[i + 1].moment : change.moment;
      // Stops adding once the text has reached 60 characters; the count of unwanted colours still
      // goes on.
      if (colors.size() < 60) colors += fmt::format(" {:06x} for {:.1f} ms", change.color, milliseconds(end - change.moment));
    }
    fmt::print("{:38} median {:6.1f} ms  worst {:6.1f} ms  {} pictures, {} unwanted{}\n", what, times[times.size() / 2], times.back(),
               film.pictures, wrong, colors);
  }

  template <class Take>
  void measure(const std::string& what, int count, std::initializer_list<uint32_t> expected, Take take_one) {
    std::vector<double> times;
    // Take 0 only sets the starting state and is not timed. It gets 300 ms to settle before the
    // camera starts, so that its own change is not filmed.
    take_one(0);
    std::this_thread::sleep_for(300ms);
    Film film;
    for (int i = 1; i <= count; ++i) {
      times.push_back(take_one(i));
      // Keeps the camera on the result for a while, so that a late flash after the change is
      // caught too.
      std::this_thread::sleep_for(120ms);
    }
    film.stop();
    report(what, times, film, expected);
  }

  // Full high definition with an overlay above it.
  void play_video() {
    const std::string clip = folder / "clip.mp4", logo = folder / "logo.png";
    const std::string make = "ffmpeg -v error -f lavfi -i testsrc2=s=1920x1080:r=30:d=20 -c:v libx264 -preset veryfast -b:v 8M -pix_fmt yuv420p " + clip +
                             " && ffmpeg -v error -f lavfi -i color=red@0.5:s=600x150,format=rgba -frames:v 1 " + logo;
    if (std::system(make.c_str()) != 0) return fmt::print("no ffmpeg: no figures for video\n");
    allow_file(clip);
    allow_file(logo);
    OutputSettings settings = get_output_settings(channel);
    // Enlarges the output to the whole screen, the size of the clip.
    std::tie(settings.window_x, settings.window_y, settings.window_w, settings.window_h) = std::tuple(0, 0, 1920, 1080);
    apply_output_settings(channel, settings);
    set_overlay_slot(channel, 0, false, OverlayItem{*new_uuid(), "Logo", "image", logo, false, false, {}, 100, {}});
    show(RenderVideo{clip, true, true});
    // Lets playback get going, so that loading and the first frames stay out of the figures.
    std::this_thread::sleep_for(3s);
    const std::string label = window_label("program", channel);
    auto count = [&](const char* what) {
      // Asks the page's own video element for its counters; -1 stands for no answer.
      auto value = evaluate_script(label, fmt::format("document.querySelector('video').getVideoPlaybackQuality().{}", what));
      return value ? value->number_or(-1) : -1;
    };
    // The counters run from the start of playback, so they are read before and after the wait and
    // subtracted: 300 more frames in 10 s print as 30.0 a second.
    const double frames = count("totalVideoFrames"), dropped = count("droppedVideoFrames"), busy = own_processor_seconds();
    const auto begin = Clock::now();
    std::this_thread::sleep_for(10s);
    const double time = milliseconds(Clock::now() - begin) / 1000;
    fmt::print("1080p30 with an overlay: {:.1f} frames a second, {:.0f} dropped of {:.0f}, {:.2f} of a core\n",
               (count("totalVideoFrames") - frames) / time, count("droppedVideoFrames") - dropped, count("totalVideoFrames") - frames,
               (own_processor_seconds() - busy) / time);
    // An empty item clears the slot again.
    set_overlay_slot(channel, 0, false, std::nullopt);
  }

  // A virtual output is never on the screen, and is recorded from its window.
  void record_virtual_output(const std::string& red_picture, const std::string& green_picture) {
    ChannelPtr recorded = new_virtual_channel_state(app, 640, 360);
    register_virtual_channel(recorded);
    if (!create_output_windows_when_ready(recorded->window_number)) return;
    arrange_output_windows(*recorded);
    auto grabber = open_pixel_grabber();
    std::vector<double> times;
    for (int i = 0; i < 21; ++i) {
      auto begin = Clock::now();
      (void)set_program_render(*recorded, RenderImage{i % 2 ? green_picture : red_picture}, nullptr);
      // color starts as black, which is neither picture, so the window is looked at at least once.
      // After 10 s the wait is given up.
      for (uint32_t color = 0; !near(color, i % 2 ? 0x00ff00 : 0xff0000) && Clock::now() - begin < 10s;) {
        auto view = (*grabber)->grab_window(native_window(format_program_label(recorded->window_number)));
        // Takes the pixel in row 100, column 100: 400 bytes along the row at four bytes a pixel.
        if (view) std::memcpy(&color, view->pixels + view->pitch * 100 + 400, 4);
        // Drops the fourth byte, which is not part of the colour.
        color &= 0xffffff;
      }
      // The first change also pays for starting up and is left out, so 20 times remain and entry
      // 10 serves as the median.
      if (i > 0) times.push_back(milliseconds(Clock::now() - begin));
    }
    std::ranges::sort(times);
    fmt::print("virtual output, off every screen       median {:6.1f} ms  worst {:6.1f} ms\n", times[10], times.back());
    close_output_windows(recorded->window_number);
  }

  void run() {
    constexpr uint32_t red = 0xff0000, green = 0x00ff00, blue = 0x0000ff, white = 0xffffff;
    std::string pictures[] = {picture("red.png", red), picture("green.png", green)};
    std::string pages[] = {page("blue.html", "#0000ff"), page("white.html", "#ffffff")};
    while (take(RenderImage{pictures[0]}, red) < 0) fmt::print("the Program page does not draw\n");

    // Odd takes show green and even ones red. As take 0 has shown red, each timed take really
    // changes the colour.
    measure("picture to picture", 50, {red, green}, [&](int i) { return take(RenderImage{pictures[i % 2]}, i % 2 ? green : red); });
    const std::string clip = folder / "blue.mp4";
    const std::string make = "ffmpeg -v error -f lavfi -i color=blue:s=1280x720:r=30:d=30 -c:v libx264 -pix_fmt yuv420p " + clip;
    if (std::system(make.c_str()) == 0) {
      allow_file(clip);
      // The blue as it comes back from the encoded film. Its green part of 14 is more than the 8
      // that near() allows, so plain blue would not match.
      constexpr uint32_t decoded_blue = 0x000efd;
      measure("picture to video and back", 20, {red, decoded_blue}, [&](int i) {
        return i % 2 ? take(RenderVideo{clip, true}, decoded_blue) : take(RenderImage{pictures[0]}, red);
      });
    }
    OutputSettings fading = get_output_settings(channel);
    fading.transition = Transition::Fade;
    apply_output_settings(channel, fading);
    size_t dark = 0;
    {
      Film film;
      for (int i = 0; i < 20; ++i) {
        take(RenderImage{pictures[i % 2]}, i % 2 ? green : red);
        std::this_thread::sleep_for(100ms);
      }
      film.stop();
      // Between red and green every mixture is as bright as the two.
      for (const auto& change : film.changes) dark += (change.color >> 16 & 255) + (change.color >> 8 & 255) < 200;
      fmt::print("20 fades: {} colours seen, {} too dark\n", film.changes.size(), dark);
    }
    // Back to hard cuts: the measurements below would count each mixture of a fade as unwanted.
    fading.transition = Transition::Cut;
    apply_output_settings(channel, fading);
    measure("picture to web page (from Preview)", 10, {red, blue}, [&](int i) {
      if (i % 2) return take(RenderBrowser{pages[0]}, blue);
      double time = take(RenderImage{pictures[0]}, red);
      // The even take prepares the next odd one: the page goes to Preview and has half a second to
      // load. Its time was taken before that, so the wait is not in it.
      set_preview_web_page(channel, RenderBrowser{pages[0]});
      std::this_thread::sleep_for(500ms);
      return time;
    });
    measure("web page to web page (not loaded)", 10, {white, blue}, [&](int i) {
      return take(RenderBrowser{pages[i % 2]}, i % 2 ? white : blue);
    });
    const std::pair<RenderSpec, uint32_t> anything[] = {{RenderImage{pictures[0]}, red}, {RenderBrowser{pages[0]}, blue},
                                                        {RenderImage{pictures[1]}, green}, {RenderBrowser{pages[1]}, white}};
    // A fixed start gives the same sequence of changes in every run.
    uint32_t dice = 1;
    measure("anything to anything", 60, {red, green, blue, white}, [&](int) {
      dice = dice * 1664525 + 1013904223;
      // The top two bits choose one of the four. If that is what already shows, take() finds its
      // colour at the first look.
      const auto& [render, color] = anything[dice >> 30];
      // Bit 20 decides whether Preview gets something first, and bits 28 and 29 decide what. It is
      // often not what Program takes next, so a page prepared in vain is tried as well.
      if (dice >> 20 & 1) set_preview_web_page(channel, anything[dice >> 28 & 3].first);
      return take(render, color);
    });
    // Puts a known picture under the curtain, as the even takes wait for red.
    take(RenderImage{pictures[0]}, red);
    measure("curtain up and down", 20, {red, 0}, [&](int i) {
      auto begin = Clock::now();
      (void)set_curtain(channel, i % 2 ? CurtainMode::Black : CurtainMode::None);
      while (!near(seen(), i % 2 ? 0 : red) && Clock::now() - begin < 5s) continue;
      // After 5 s without the colour, the time waited so far is returned, not -1.
      return milliseconds(Clock::now() - begin);
    });
    // Works in threes: take 1 holds the picture, take 2 changes Program beneath it, take 3 lifts
    // the hold. i grows by 3 between changes, so red and green take turns. Only the calls are
    // timed; what the audience sees is judged from the film.
    measure("hold, change beneath, restore", 45, {red, green}, [&](int i) {
      auto begin = Clock::now();
      if (i % 3 == 1) (void)set_curtain(channel, CurtainMode::Hold);
      if (i % 3 == 2) show(RenderImage{pictures[i % 2]});
      if (i % 3 == 0) (void)set_curtain(channel, CurtainMode::None);
      return milliseconds(Clock::now() - begin);
    });

    record_virtual_output(pictures[0], pictures[1]);
    double after_twenty = 0;
    for (int i = 1; i <= 200; ++i) {
      take(RenderImage{pictures[i % 2]}, i % 2 ? green : red);
      // The first 20 changes fill what is kept once; growth from there to 200 is what the changes
      // leave behind.
      if (i == 20) after_twenty = own_megabytes();
    }
    fmt::print("memory: {:.0f} MB after 20 changes, {:.0f} MB after 200\n", after_twenty, own_megabytes());

    int wrong = 0;
    for (int i = 0; i < 20; ++i) {
      // Each change comes 30 ms after the one before, perhaps before that one is on the screen. If
      // an earlier change finished last, the middle would be green and not red.
      for (int which : {0, 1, 0}) {
        show(RenderImage{pictures[which]});
        std::this_thread::sleep_for(30ms);
      }
      std::this_thread::sleep_for(250ms);
      wrong += !near(seen(), red);
    }
    fmt::print("A, B, A within 100 ms: {} of 20 ended wrong\n", wrong);

    for (Size size : {Size{480, 270}, Size{640, 360}, Size{1280, 720}}) {
      auto begin = Clock::now();
      int taken = 0;
      for (; Clock::now() - begin < 1s; ++taken) {
        if (!capture_output_jpeg(channel, size.w, size.h)) fmt::print("no picture\n");
      }
      fmt::print("Program tile {}x{}: {} pictures a second\n", size.w, size.h, taken);
    }
    auto begin = Clock::now();
    for (int i = 0; i < 200; ++i) {
      arrange_output_windows(channel);
      // Waits out each arrangement before the next, so the average is that of finished ones.
      wait_until_arranged();
    }
    fmt::print("arranging one output: {:.2f} ms\n", milliseconds(Clock::now() - begin) / 200);
    // Comes last because it enlarges the Program window and leaves it so; the other measurements
    // rely on the size in place.
    play_video();
  }
};

}  // namespace

int main() {
  // The display comes before the companions, which need it to start; they also end before it,
  // since locals go in reverse order.
  OwnDisplay display("1920x1080x24");
  TemporaryFolder data;
  setenv("ZUNO_DATA_DIR", data.path().c_str(), 1);
  setenv("QTWEBENGINE_DISABLE_SANDBOX", "1", 1);
  // The empty configuration keeps a user's own picom settings, such as fades, out of the pictures.
  Companion manager({"openbox"}), compositor({"picom", "--backend", "xrender", "--config", "/dev/null"});

  // Never deleted: the handlers and the detached thread hold references to it and may outlast
  // main's locals.
  App& app = *new App;
  app.outputs = std::make_shared<OutputChannels>();
  start_placing_windows();
  WebWindowEvents events;
  events.navigation_ended = [&app](const NavigationEnd& end) {
    // A cancelled navigation has not loaded its page and must not be announced as loaded.
    if (!end.cancelled) web_page_loaded(app, end.label);
  };
  set_web_window_events(std::move(events));
  set_event_sink(send_page_event);
  add_output_page_commands(app);
  // These commands get an empty answer, so that a page calling them finds a handler though nothing
  // is done with the report.
  for (const char* ignored : {"frame_shown", "video_stats", "ui_log", "ink_report"}) {
    app.commands.add(ignored, Route::Worker, [](const CommandArgs&) { return Json(); });
  }
  set_page_call_handler([&app](PageCall call) { dispatch_command(app, std::move(call)); });

  DesktopOptions desktop;
  desktop.browser_data = data / "browser";
  // Together with the argument below, this has the processor do the drawing, so the figures do not
  // depend on a graphics card.
  desktop.software_drawing = true;
  desktop.browser_arguments = "--disable-gpu";
  auto ended = run_desktop(desktop, [&app]() -> Result<> {
    // A blank page over the whole screen gives the output a still background.
    TRY(create_web_window({.label = "main", .page = "about:blank", .rect = Rect{0, 0, 1920, 1080}, .frame = false}));
    OutputSettings settings;
    std::tie(settings.window_x, settings.window_y, settings.window_w, settings.window_h) = std::tuple(place.x, place.y, place.w, place.h);
    ChannelPtr channel = new_output_channel_state(app, 0, settings);
    TRY(create_output_windows(channel->window_number));
    app.outputs->append(channel);
    set_initial_outputs_ready();
    arrange_output_windows(*channel);
    // The channel is captured by value, so it lives as long as the thread. end_desktop lets
    // run_desktop return once all measurements are done.
    std::thread([&app, channel] {
      create_extra_windows(*channel);
      Screens{app, *channel}.run();
      end_desktop(0);
    }).detach();
    return {};
  });
  if (!ended) fmt::print("{}\n", ended.error().full());
  // If the desktop failed to start or a TRY in the callback gave up, the status is 1.
  return ended.value_or(1);
}
