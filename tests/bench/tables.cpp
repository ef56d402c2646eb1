// rooms: data
//
// How long tables take to read that are as large as they may be, and how much memory, each in a process of its own. The
// first are what people have, the others what a hostile server could send. Beside the CSV: Python's reader.
#include <fmt/format.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>

#include "data/text_tables.h"

using namespace zuno;

namespace {

constexpr size_t largest = 8 << 20;

std::string repeated(std::string text, std::string_view piece, std::string_view end = "") {
  while (text.size() + piece.size() + end.size() <= largest) text += piece;
  return text.append(end);
}

void measure(const char* name, const std::string& text) {
  fflush(stdout);
  if (fork() == 0) {
    const auto start = std::chrono::steady_clock::now();
    const auto table = parse_text_table(text);
    const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
    rusage usage{};
    getrusage(RUSAGE_SELF, &usage);
    fmt::print("{:32} {:>7.0f} ms {:>5} MB  {}\n", name, time.count(), usage.ru_maxrss / 1024,
               table ? fmt::format("{} x {}", table->columns.size(), table->rows.size()) : table.error().full());
    fflush(stdout);
    _exit(0);
  }
  wait(nullptr);
}

}  // namespace

int main() {
  const std::string csv = repeated("Name,Role,Score\n", "\"Nguyễn Thị An\",\"Giám đốc, TP\",12\n");
  const auto file = std::filesystem::temp_directory_path() / fmt::format("zuno-tables-{}.csv", getpid());
  std::ofstream(file) << csv;
  const std::string python = fmt::format(
      "python3 -c 'import csv,time;t=time.time();n=len(list(csv.reader(open(\"{}\"))));"
      "print(\"%-32s %7.0f ms\" % (\"CSV, read by Python\", (time.time()-t)*1000))'", file.string());
  for (int i = 0; i < 3; ++i) {
    measure("CSV", csv);
    if (std::system(python.c_str()) != 0) return 1;
  }
  std::filesystem::remove(file);
  measure("JSON", repeated(R"([{"name":"An","score":1})", R"(,{"name":"Bình","score":2})", "]"));
  measure("feed", repeated("<rss><channel>", "<item><title>An</title><link>x</link></item>", "</channel></rss>"));
  measure("one long line, many short ones", repeated(std::string(1 << 20, ',') + "\n", "a\n"));
  measure("JSON in tiny pieces", repeated("[0", ",0", "]"));
  measure("JSON in tiny objects", repeated("[{}", ",{}", "]"));
  measure("XML in tiny pieces", repeated("<a>", "<b/>", "</a>"));
  measure("quotes", repeated("", "\""));
}
