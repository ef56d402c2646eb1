// rooms: state
// How fast a show reads, is written and reaches the console, and what memory it takes; beside it what the same
// bytes cost to look at once (a sum over them), which no reader can beat.
#include <fmt/format.h>
#include <malloc.h>
#include <time.h>

#include <algorithm>
#include <numeric>
#include <vector>

#include "base/record.h"
#include "model/cue_new.h"
#include "model/show_file.h"
#include "state/shared_state.h"

namespace {

using namespace zuno;

ShowFile show_with(int count) {
  ShowFile show = new_empty_show();
  for (int i = 0; i < count; ++i) {
    Cue cue = **new_cue_from_path(fmt::format("/media/Chương trình/{}.mp4", i));
    cue.layout = InputLayout{.x = 0.1f * static_cast<float>(i), .hue = 12.5f, .lut = "/luts/film.cube"};
    cue.audio_fx = AudioFx{};
    show.cues.push_back(std::make_shared<Cue>(std::move(cue)));
  }
  return show;
}

double processor_ms() {
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return static_cast<double>(time.tv_sec) * 1e3 + static_cast<double>(time.tv_nsec) / 1e6;
}

// The best of several runs, in milliseconds of processor time: others share the machine. Nothing is in the
// processor's caches at the beginning and no memory is left from the run before, as when an operator opens a file.
template <class Work>
double best_of(int runs, Work work) {
  static std::vector<char> other_work(64 << 20);
  double best = 1e9;
  for (int i = 0; i < runs; ++i) {
    for (size_t at = 0; at < other_work.size(); at += 64) ++other_work[at];
    malloc_trim(0);
    const double start = processor_ms();
    work();
    best = std::min(best, processor_ms() - start);
  }
  return best;
}

double megabytes_in_use() { return static_cast<double>(mallinfo2().uordblks + mallinfo2().hblkhd) / 1e6; }

}  // namespace

int main() {
  fmt::print("{:>7} {:>9} {:>9} {:>9} {:>9} {:>9} {:>12} {:>12}\n", "cues", "file MB", "read ms", "write ms", "page ms",
             "copy ms", "bytes sum ms", "show/file");
  for (int count : {1000, 10000}) {
    const ShowFile show = show_with(count);
    const std::string text = record_to_file_text(show);
    const double megabytes = static_cast<double>(text.size()) / 1e6;
    const int runs = count == 1000 ? 20 : 5;
    volatile size_t sink = 0;
    const double read = best_of(runs, [&] { sink = parse_show_file(text)->cues.size(); });
    const double write = best_of(runs, [&] { sink = record_to_file_text(show).size(); });
    const double page = best_of(runs, [&] { sink = show_event(show, {}).size(); });
    const double copy = best_of(runs, [&] { sink = ShowFile(show).cues.size(); });
    const double sum = best_of(runs, [&] { sink = std::accumulate(text.begin(), text.end(), size_t{0}); });
    const double before = megabytes_in_use();
    const auto again = parse_show_file(text);
    const double memory = (megabytes_in_use() - before) / megabytes;
    fmt::print("{:>7} {:>9.2f} {:>9.1f} {:>9.1f} {:>9.1f} {:>9.3f} {:>12.2f} {:>12.2f}\n", count, megabytes, read, write, page,
               copy, sum, memory);
  }
}
