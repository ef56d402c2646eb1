#include "state/running_flag.h"

#include <filesystem>
#include <fstream>
#include <string>

#include "base/guarded.h"
#include "state/data_dir.h"

namespace zuno {

namespace {

struct Flag {
  bool raised = false;
  Outgoing written, lost;
};
Guarded<Flag>& flag() {
  static auto& only = *new Guarded<Flag>;
  return only;
}

std::filesystem::path flag_file() { return data_dir() / "running.flag"; }

void write_flag(const Outgoing& now) {
  std::ofstream(flag_file()) << "1" << (now.recording ? " recording" : "") << (now.stream ? " stream" : "");
}

}  // namespace

bool raise_running_flag() {
  auto held = flag().lock();
  std::ifstream before(flag_file());
  const bool stood = before.is_open();
  for (std::string word; before >> word;) {
    held->lost.recording |= word == "recording";
    held->lost.stream |= word == "stream";
  }
  held->raised = true;
  // What was lost stays written until this run has got as far as to say otherwise.
  held->written = held->lost;
  write_flag(held->written);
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
  if (!held->raised || now == held->written) return;
  held->written = now;
  write_flag(now);
}

Outgoing lost_outgoing() { return flag().lock()->lost; }

void forget_lost_outgoing() { flag().lock()->lost = {}; }

}  // namespace zuno
