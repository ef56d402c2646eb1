/*
 * Maintains the marker file of a running program and the words in it for what goes out. Raising it
 * first reads what the previous run left, then writes the file anew; later notes rewrite it on a
 * change. One lock covers both the record and the file, so writes do not mix.
 */
#include "state/running_flag.h"

#include <filesystem>
#include <fstream>
#include <string>
#include <utility>

#include "base/guarded.h"
#include "state/data_dir.h"

namespace zuno {

namespace {

std::filesystem::path flag_file() { return data_dir() / "running.flag"; }

struct Flag {
  bool raised = false;
  Outgoing now, lost;

  // What was lost stays written until the operator has read of it: another crash may come first.
  void write() const {
    // Opening empties the file, so raise_running_flag must have read the old words before it calls
    // this.
    std::ofstream file(flag_file());
    file << "1";
    for (const auto& [word, kind] : outgoing_words) {
      if (now.*kind || lost.*kind) file << " " << word;
    }
  }
};
Guarded<Flag>& flag() {
  static auto& only = *new Guarded<Flag>;
  return only;
}

}  // namespace

bool raise_running_flag() {
  auto held = flag().lock();
  std::ifstream before(flag_file());
  const bool stood = before.is_open();
  for (std::string word; before >> word;) {
    // The leading "1" and unknown words match no name and change nothing.
    for (const auto& [name, kind] : outgoing_words) held->lost.*kind |= word == name;
  }
  held->raised = true;
  held->write();
  return stood;
}

void remove_running_flag() {
  auto held = flag().lock();
  held->raised = false;
  std::error_code ignored;
  std::filesystem::remove(flag_file(), ignored);
}

void note_outgoing(Outgoing now) {
  auto held = flag().lock();
  // Before the flag is raised or after it is removed, a note must not create the file again.
  if (!held->raised || now == held->now) return;
  held->now = now;
  held->write();
}

Outgoing lost_outgoing() { return flag().lock()->lost; }

void forget_lost_outgoing() {
  auto held = flag().lock();
  if (std::exchange(held->lost, {}) != Outgoing{} && held->raised) held->write();
}

}  // namespace zuno
