#pragma once

namespace zuno {

struct App;

// data_read (a source as a table) and data_sources_set (the sources of the show).
void add_data_commands(App& app);

}  // namespace zuno
