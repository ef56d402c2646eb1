#pragma once

#include <cstdint>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "state/app.h"

namespace zuno {

// The TSL UMD protocol 3.1 of tally lights and under-monitor displays: for each of the first 126 inputs 18 bytes with
// its address, its tally and 16 letters of its name. Those with the same address share a message; one without an address
// has its number, unless that is another one's address. The displays `used` before that no input has now are turned off;
// they are known by the first byte of their messages.
std::vector<std::vector<uint8_t>> tsl_messages(const ShowState& state, const std::set<uint8_t>& used = {});
// Displays know plain ASCII: Vietnamese letters lose their marks, other signs are left out.
std::string fold_tally_label(std::string_view name);

// The thread that sends them to the address of the settings.
void run_tsl_tally(App& app);

}  // namespace zuno
