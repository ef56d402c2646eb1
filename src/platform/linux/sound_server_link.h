#pragma once

#include <string>

namespace zuno {

// A film in a page whose process waits for a sound server that hangs shows no picture either; one that finds no server
// plays without sound. So the pages reach the server by a link of ours, which is taken away while it hangs.

// Once, before the web engine starts. `name` is this program's own. A server on another machine gets no link.
void link_sound_server(const std::string& name);
void show_sound_server_to_pages(bool shown);
void unlink_sound_server();  // at the program's end

// Where the server really is, for the sound library; null: where that looks by itself.
const char* real_sound_server();
// The environment's PULSE_SERVER=… as it was before, for programs that are not ours; null when there was none.
char* original_sound_server_variable();

}  // namespace zuno
