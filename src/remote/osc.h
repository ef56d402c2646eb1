#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "state/app.h"

namespace zuno {

// Open Sound Control, as lighting desks and tablets speak it.

using OscArg = std::variant<int64_t, double, std::string, bool>;
struct OscMessage {
  std::string address;
  std::vector<OscArg> args;
  bool operator==(const OscMessage&) const = default;
};

// The messages of a packet, those in bundles included; nothing of what is no OSC.
std::vector<OscMessage> parse_osc_packet(std::span<const uint8_t> packet);
// As the functions read it: "2" for 2.0, "1" for true.
std::string osc_arg_to_text(const OscArg& arg);
std::vector<uint8_t> encode_osc_message(std::string_view address, const OscArg& arg);

// The function that a message calls; none for an address that means nothing here.
struct OscFunction {
  std::string name, input, value;
  bool operator==(const OscFunction&) const = default;
};
std::optional<OscFunction> osc_function(const OscMessage& message);

// The thread that obeys OSC messages and sends back tally and more. It follows the settings by itself.
void run_osc_server(App& app);

}  // namespace zuno
