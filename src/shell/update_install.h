#pragma once

#include "base/result.h"
#include "shell/update_package.h"

namespace zuno {

// Puts a new version into the place of the running program, after trying whether it runs here. At no moment is there no
// program: the files that work for it come first, then one renaming switches all. The running file stays as "zuno.old".
// When this fails, everything is as before.
Result<> install_program(const NewProgram& fresh);

// The previous version gets its place back; false when there is none.
bool restore_previous_program();

// Whether a previous version lies beside the program.
bool has_previous_program();
// Body of a thread: deletes it, and the programs that worked for other versions. Tries for 30 s.
void remove_old_exe_loop();

}  // namespace zuno
