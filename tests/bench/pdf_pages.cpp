// rooms: media
// PDF pages at 1920 × 1080 as JPEG, beside pdftoppm on the same pages. From the source folder:
//   build/release/tests/bench_pdf_pages [document.pdf]
#include <fmt/format.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <functional>
#include <thread>
#include <vector>

#include "media/pdf_document.h"
#include "media/picture.h"

using namespace zuno;

namespace {

// Times whole-document rendering to JPEG and prints total seconds and milliseconds a page. main
// settles which document to use, opens it once for its page count, then runs render_all on one and
// on two threads and pdftoppm after that, each inside seconds(). The round is run twice, so a
// first run that finds the caches cold stands beside a later one. The render threads write to
// nothing in common but a page counter and a byte sum.
double seconds(const std::function<void()>& work) {
  const auto start = std::chrono::steady_clock::now();
  work();
  return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Each thread opens the document for itself, as the renderer's do.
void render_all(const std::string& path, int threads, std::atomic<uint64_t>& bytes) {
  // Pages count from 1, and next++ gives each number to one thread only, so a slow page does not
  // hold up the other thread. With 60 pages, two threads leave on 61 and 62.
  std::atomic<uint32_t> next{1};
  std::vector<std::thread> all;
  for (int i = 0; i < threads; ++i) {
    all.emplace_back([&] {
      const auto pdf = open_pdf_document(path);
      // Prints the error and ends the whole process with status 1, as a thread has no caller to
      // hand the error to.
      if (!pdf) std::exit((fmt::print("{}\n", pdf.error().full()), 1));
      for (uint32_t page; (page = next++) <= pdf->page_count;) {
        bytes += encode_page_jpeg(*render_pdf_page(*pdf, page, {1920, 1080}))->size();
      }
    });
  }
  for (std::thread& thread : all) thread.join();
}

}  // namespace

int main(int count, char** arguments) {
  std::string path = "build/samples/heavy_60p.pdf";
  if (count > 1) {
    path = arguments[1];
  } else if (std::system("tests/samples/make-samples build/samples heavy_60p.pdf") != 0) {
    return 1;
  }
  const auto opened = open_pdf_document(path);
  if (!opened) return fmt::print("{}\n", opened.error().full()), 1;
  // 60 pages in 3 s print as 50.0 ms a page.
  const double pages = opened->page_count;
  const auto line = [&](std::string_view who, double time) {
    fmt::print("{:<24}{:7.2f} s {:7.1f} ms a page\n", who, time, 1000 * time / pages);
  };
  for (int round = 0; round < 2; ++round) {
    for (const int threads : {1, 2}) {
      std::atomic<uint64_t> bytes{0};
      line(fmt::format("Zuno, {} thread(s)", threads), seconds([&] { render_all(path, threads, bytes); }));
    }
    const std::string folder = "build/pdftoppm-pages";
    // Making and removing the folder falls within the measured time.
    const std::string command = fmt::format(
        "mkdir -p {0} && pdftoppm -jpeg -jpegopt quality=92 -scale-to-x 1920 -scale-to-y 1080 '{1}' {0}/p && rm -r {0}", folder, path);
    line("pdftoppm", seconds([&] { (void)!std::system(command.c_str()); }));
  }
}
