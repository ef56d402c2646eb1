#pragma once

#include <string>

#include "output/channels.h"

namespace zuno {

// Designs come with their editor around them. Each one that is loaded into a web window is put into its presentation,
// rid of buttons and notices, and turned to its first page, before it may be seen on air.
void prepare_designs();  // during set-up

// The design on Program in words; empty when there is none.
std::string read_canva_page_state(OutputChannel& channel);

}  // namespace zuno
