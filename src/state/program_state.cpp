#include "state/program_state.h"

#include <mutex>

#include "base/record_table.h"
#include "model/atomic_file.h"
#include "state/data_dir.h"
#include "state/save_queue.h"

namespace zuno {

namespace {
std::mutex lock;
std::vector<ProgramState> wanted;
}  // namespace

const JsonShape& json_shape(const ProgramState*) {
  static const RecordTable<ProgramState> table("ProgramState", {
      field<&ProgramState::cue_id>("cueId"),
      required<&ProgramState::index>("index"),
  });
  return table;
}

void save_program_state(std::vector<ProgramState> channels) {
  {
    std::lock_guard guard(lock);
    if (channels == wanted) return;
    wanted = std::move(channels);
  }
  save_in_background("program.json", [] {
    std::vector<ProgramState> newest;
    {
      std::lock_guard guard(lock);
      newest = wanted;
    }
    return write_file_atomic(data_dir() / "program.json", record_to_text(newest), false, 0600).has_value();
  });
}

std::vector<ProgramState> load_program_state() {
  auto text = read_file(data_dir() / "program.json");
  if (!text) return {};
  if (auto channels = record_from_text<std::vector<ProgramState>>(*text)) return *channels;
  if (auto only = record_from_text<ProgramState>(*text)) return {*only};  // as older versions wrote it
  return {};
}

}  // namespace zuno
