#include "state/program_state.h"

#include <filesystem>

#include "base/guarded.h"
#include "base/record_table.h"
#include "model/atomic_file.h"
#include "state/data_dir.h"
#include "state/save_queue.h"

namespace zuno {

namespace {
Guarded<std::vector<ProgramState>> wanted;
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
    auto held = wanted.lock();
    if (channels == *held) return;
    *held = std::move(channels);
  }
  save_in_background("program.json", [] {
    return write_file_atomic(data_dir() / "program.json", record_to_text(wanted.copy()), false, 0600).has_value();
  });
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
