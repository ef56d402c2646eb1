#pragma once

#include "state/app.h"

namespace zuno {

// Titles that are filled from tables: enters DataSourceNextRow and its neighbours.
void add_row_functions(App& app);

// Reads tables again as often as the show says, so that a correction in one reaches the titles on air.
void start_reading_tables(App& app);

}  // namespace zuno
