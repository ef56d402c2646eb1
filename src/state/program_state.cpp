/*
 * Keeps program.json in step with what the channels show, without making the engine wait. Each
 * change is made under one lock, merged with what a crash took away, and handed to the save queue
 * only if the merged list differs from the last one handed over. At the start the old file is read
 * back, and its content can be entered as lost.
 */
#include "state/program_state.h"

#include <algorithm>
#include <filesystem>
#include <functional>

#include "base/guarded.h"
#include "base/record_table.h"
#include "model/atomic_file.h"
#include "state/data_dir.h"
#include "state/save_queue.h"

namespace zuno {

namespace {

struct Kept {
  std::vector<ProgramState> now, lost;
  std::vector<ProgramState> written;  // what the file is to hold

  // A channel that shows something again gives up its lost entry. With lost [A, B] and now [none,
  // C], B is dropped and merged() gives [A, C].
  void note(std::vector<ProgramState> channels) {
    now = std::move(channels);
    for (size_t ch = 0; ch < std::min(now.size(), lost.size()); ++ch) {
      if (now[ch].cue_id) lost[ch] = {};
    }
  }
  std::vector<ProgramState> merged() const {
    std::vector<ProgramState> all = now;
    // The lists may differ in length, and `lost` is empty after it was forgotten; channels beyond
    // the shorter one keep what `now` says.
    for (size_t ch = 0; ch < std::min(now.size(), lost.size()); ++ch) {
      if (lost[ch].cue_id) all[ch] = lost[ch];
    }
    return all;
  }
};
Guarded<Kept> kept;

void change(const std::function<void(Kept&)>& act) {
  {
    auto held = kept.lock();
    act(*held);
    if (held->merged() == held->written) return;
    held->written = held->merged();
  }
  // Outside the lock, since the queue may run the write on this very thread, and the write locks
  // `kept` again.
  save_in_background("program.json", [] {
    const std::string text = record_to_text(kept.copy().written);  // the engine never waits for this disk
    return write_file_atomic(data_dir() / "program.json", text, false, 0600).has_value();
  });
}

}  // namespace

const JsonShape& json_shape(const ProgramState*) {
  static const RecordTable<ProgramState> table("ProgramState", {
      field<&ProgramState::cue_id>("cueId"),
      required<&ProgramState::index>("index"),
  });
  return table;
}

void save_program_state(std::vector<ProgramState> channels) {
  change([&](Kept& all) { all.note(std::move(channels)); });
}

// Queues no write by itself; the entries reach the file again through the next change.
void keep_lost_program(std::vector<ProgramState> channels) { kept.lock()->lost = std::move(channels); }

void forget_lost_program() {
  change([](Kept& all) { all.lost.clear(); });
}

void forget_program_state() {
  std::error_code ignored;
  std::filesystem::remove(data_dir() / "program.json", ignored);
}

std::vector<ProgramState> load_program_state() {
  auto text = read_file(data_dir() / "program.json");
  if (!text) return {};
  if (auto channels = record_from_text<std::vector<ProgramState>>(*text)) return *channels;
  if (auto only = record_from_text<ProgramState>(*text)) return {*only};  // as older versions wrote it
  return {};
}

}  // namespace zuno
