/*
 * Forks a child process that draws numbered pictures straight to the X display until the
 * destructor ends it. The static count later reads a recording through ffmpeg and turns the strip
 * along the top of each picture back into its number. Both sides share the strip's measures, and
 * count scales to 1920 by 1080 first, so the fields line up when that was the size played.
 */
#pragma once

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>
#include <xcb/xcb.h>

#include <chrono>
#include <cmath>
#include <cstdint>
#include <cstdio>
#include <cstring>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "base/geometry.h"

namespace zuno {

// A program of its own that plays something like a video over the whole display: a textured picture that pans, with
// the number of each picture in black and white fields along its top, so that a recording tells which ones it has.
class MovingPicture {
 public:
  // The strip is 16 * 60 = 960 pixels wide, which the played size must have room for. Sixteen bits
  // repeat after 65536 pictures, about 18 minutes at 60 a second.
  static constexpr int fields = 16, field_size = 60;

  MovingPicture(Size size, int fps) : child_(fork()) {
    // play never returns, so the child cannot run on into the caller's code.
    if (child_ == 0) play(size, fps);
  }
  ~MovingPicture() {
    // After a failed fork child_ is -1, and kill with -1 would signal every process it may reach.
    if (child_ <= 0) return;
    kill(child_, SIGTERM);
    waitpid(child_, nullptr, 0);
  }
  MovingPicture(const MovingPicture&) = delete;
  MovingPicture& operator=(const MovingPicture&) = delete;

  // How many different pictures a recording holds, and how many pictures in all.
  struct Count {
    size_t different = 0, all = 0;
  };
  static Count count(const std::string& file) {
    // Cuts out the strip and averages each field to one grey byte, so a picture becomes 16 bytes.
    // Passthrough keeps ffmpeg from repeating or dropping pictures, which would falsify the count.
    std::string command = "ffmpeg -v error -i '" + file + "' -vf 'scale=1920:1080:flags=neighbor,crop=" +
                          std::to_string(fields * field_size) + ":" + std::to_string(field_size) + ":0:0,scale=" + std::to_string(fields) +
                          ":1:flags=area' -fps_mode passthrough -f rawvideo -pix_fmt gray - 2>/dev/null";
    Count count;
    std::set<uint32_t> seen;
    FILE* pipe = popen(command.c_str(), "r");
    if (!pipe) return count;
    for (uint8_t row[fields]; fread(row, 1, fields, pipe) == fields; ++count.all) {
      uint32_t number = 0;
      // The leftmost field is bit 0: for picture 5 fields 0 and 2 are white, giving 1 + 4.
      for (int i = 0; i < fields; ++i) number |= static_cast<uint32_t>(row[i] > 127) << i;
      seen.insert(number);
    }
    pclose(pipe);
    count.different = seen.size();
    return count;
  }

 private:
  [[noreturn]] static void play(Size size, int fps) {
    xcb_connection_t* c = xcb_connect(nullptr, nullptr);
    if (xcb_connection_has_error(c)) _exit(1);
    const xcb_screen_t* screen = xcb_setup_roots_iterator(xcb_get_setup(c)).data;
    xcb_window_t window = xcb_generate_id(c);
    // Override-redirect keeps a window manager from moving or framing the window.
    uint32_t unmanaged = 1;
    auto width = static_cast<uint16_t>(size.w), height = static_cast<uint16_t>(size.h);
    xcb_create_window(c, XCB_COPY_FROM_PARENT, window, screen->root, 0, 0, width, height, 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, XCB_CW_OVERRIDE_REDIRECT, &unmanaged);
    xcb_map_window(c, window);
    xcb_gcontext_t pen = xcb_generate_id(c);
    xcb_create_gc(c, pen, window, 0, nullptr);

    // Soft shapes under fine grain, wider and higher than the screen so that it can pan.
    constexpr int margin = 256;
    size_t pitch = width + margin;
    std::vector<uint32_t> scene(pitch * (height + margin));
    uint32_t seed = 7;
    for (size_t i = 0; i < scene.size(); ++i) {
      double x = static_cast<double>(i % pitch), y = static_cast<double>(i / pitch);
      auto shade = [&](double a, double b) { return static_cast<uint32_t>(110 + 100 * std::sin(x / a) * std::cos(y / b)); };
      // The fixed seed gives the same grain in every run. Its top four bits add at most 15 to a
      // shade of at most 210, so no colour spills into the next.
      seed = seed * 1664525 + 1013904223;
      uint32_t grain = seed >> 28;
      scene[i] = (shade(90, 70) + grain) << 16 | (shade(61, 110) + grain) << 8 | (shade(150, 47) + grain);
    }
    std::vector<uint32_t> picture(static_cast<size_t>(width) * height);
    auto start = std::chrono::steady_clock::now();
    for (uint32_t n = 0;; ++n) {
      // Each time is reckoned from the start, so a late picture does not delay those after it.
      std::this_thread::sleep_until(start + std::chrono::nanoseconds(1'000'000'000ull * n / static_cast<uint32_t>(fps)));
      // Both offsets stay within 1 to 255, below the margin of 256, so the copied rows never leave
      // the scene.
      size_t dx = static_cast<size_t>(128 + 127 * std::sin(n / 40.0)), dy = static_cast<size_t>(128 + 127 * std::cos(n / 55.0));
      for (size_t y = 0; y < height; ++y) {
        std::memcpy(&picture[y * width], &scene[(y + dy) * pitch + dx], size_t{width} * 4);
        if (y >= field_size) continue;
        for (int i = 0; i < fields * field_size; ++i) {
          picture[y * width + static_cast<size_t>(i)] = n >> (i / field_size) & 1 ? 0xffffff : 0;
        }
      }
      // The picture goes out in bands because an X request has a size limit.
      constexpr uint16_t rows = 120;
      for (uint16_t y = 0; y < height; y = static_cast<uint16_t>(y + rows)) {
        uint16_t count = std::min<uint16_t>(rows, static_cast<uint16_t>(height - y));
        xcb_put_image(c, XCB_IMAGE_FORMAT_Z_PIXMAP, window, pen, width, count, 0, static_cast<int16_t>(y), 0, screen->root_depth,
                      uint32_t{width} * count * 4, reinterpret_cast<const uint8_t*>(&picture[size_t{y} * width]));
      }
      // Waiting for any reply means the server has dealt with the bands before it, so pictures
      // cannot pile up unseen.
      free(xcb_get_input_focus_reply(c, xcb_get_input_focus(c), nullptr));
      if (xcb_connection_has_error(c)) _exit(0);
    }
  }

  pid_t child_;
};

}  // namespace zuno
