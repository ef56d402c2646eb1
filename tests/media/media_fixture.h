/*
 * Gives a test a folder of its own and the means to fill it with plain files, PDFs and clips, and
 * to wait for work on other threads. The constructor sets the data directory before the members of
 * a derived fixture are made, and the folder goes last, after the derived destructor has run.
 */
#pragma once

#include <cairo-pdf.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>
#include <string_view>
#include <thread>

// A folder of its own for each test, with a data directory in it.
class MediaTest : public testing::Test {
 protected:
  MediaTest() {
    const auto* test = testing::UnitTest::GetInstance()->current_test_info();
    // The process number keeps test programs that run at the same time out of each other's
    // folders.
    folder = std::filesystem::temp_directory_path() /
             ("zuno-" + std::string(test->test_suite_name()) + "-" + test->name() + "-" + std::to_string(getpid()));
    std::filesystem::create_directories(folder);
    setenv("ZUNO_DATA_DIR", (folder / "data").c_str(), 1);
  }
  ~MediaTest() override {
    // The form with an error code does not throw, which a destructor must not do.
    std::error_code ignored;
    std::filesystem::remove_all(folder, ignored);
  }

  std::string write(const std::string& name, std::string_view bytes) {
    // The stream lives for this statement only, so the bytes are written and the file is closed
    // before the path is handed out.
    std::ofstream(folder / name, std::ios::binary) << bytes;
    return (folder / name).string();
  }

  // Pages of one grey each, the darker the later.
  std::string make_pdf(const std::string& name, int pages, double width = 960, double height = 540, double darkest = 0) {
    const std::string path = (folder / name).string();
    cairo_surface_t* surface = cairo_pdf_surface_create(path.c_str(), width, height);
    cairo_t* cairo = cairo_create(surface);
    for (int page = 0; page < pages; ++page) {
      // Three pages give 2/3, 1/3 and 0, or about 170, 85 and 0 of 255. The last page has exactly
      // the value of darkest.
      const double grey = 1 - (1 - darkest) * (page + 1) / pages;
      cairo_set_source_rgb(cairo, grey, grey, grey);
      cairo_paint(cairo);
      cairo_show_page(cairo);
    }
    cairo_destroy(cairo);
    // Releasing the surface completes the file; before that it is no readable PDF.
    cairo_surface_destroy(surface);
    return path;
  }

  // A short clip made by the ffmpeg program.
  std::string make_clip(const std::string& name, const std::string& options) {
    const std::string path = (folder / name).string();
    const std::string command = "ffmpeg -nostdin -v error -y -f lavfi -i testsrc2=s=320x240:r=25:d=1 "
                                "-f lavfi -i sine=440:d=1 " + options + " '" + path + "'";
    EXPECT_EQ(std::system(command.c_str()), 0) << command;
    return path;
  }

  // Asks before it looks at the clock, so what is already reached succeeds even with a limit of
  // zero.
  static bool wait_until(const std::function<bool()>& reached, std::chrono::seconds limit = std::chrono::seconds(60)) {
    const auto end = std::chrono::steady_clock::now() + limit;
    while (!reached()) {
      if (std::chrono::steady_clock::now() > end) return false;
      std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
    return true;
  }

  std::filesystem::path folder;
};
