#pragma once

#include <string_view>
#include <utility>

namespace zuno {

// The file that stands in the data directory while the program runs. Found at the start, it means that the previous run
// ended abnormally, and it says what went out then.
struct Outgoing {
  bool recording = false, stream = false;
  bool iso = false;  // recordings of single inputs
  bool ndi = false;  // the send of the console's NDI button
  bool operator==(const Outgoing&) const = default;
};
// The words for them, in this file and for the console.
inline constexpr std::pair<std::string_view, bool Outgoing::*> outgoing_words[] = {
    {"recording", &Outgoing::recording}, {"stream", &Outgoing::stream}, {"iso", &Outgoing::iso}, {"ndi", &Outgoing::ndi}};

bool raise_running_flag();  // whether it stood there already
void remove_running_flag();

// Writes down what goes out now, when it is something else than before.
void note_outgoing(Outgoing now);
// What went out when the previous run ended abnormally; nothing once the operator has answered that.
Outgoing lost_outgoing();
void forget_lost_outgoing();

}  // namespace zuno
