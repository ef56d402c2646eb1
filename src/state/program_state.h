#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "base/json.h"
#include "base/uuid.h"

namespace zuno {

// What one channel has on Program; kept in program.json, so that after a crash the next start can offer it again.
struct ProgramState {
  std::optional<Uuid> cue_id;
  uint32_t index = 0;
  bool operator==(const ProgramState&) const = default;
};
const JsonShape& json_shape(const ProgramState*);

// One entry for each channel, in their order. Never waits, and does nothing when nothing has changed.
void save_program_state(std::vector<ProgramState> channels);
// What the previous run left; empty when it cannot be read. Call it before the engine starts.
std::vector<ProgramState> load_program_state();
void forget_program_state();

// What a crash took off Program and the operator has not brought back: until something else is on that channel it stays
// written, for another crash may follow. Before the engine starts.
void keep_lost_program(std::vector<ProgramState> channels);
void forget_lost_program();  // he does not want it

}  // namespace zuno
