#pragma once

#include <filesystem>
#include <set>
#include <vector>

#include "model/cue.h"

namespace zuno {

struct App;
struct EngineServices;

// How set-up brings files and documents into the program, in this order:

// What the engine's sessions need of them, and the input check. Before the engine starts.
void add_media_services(App& app, EngineServices& services);
// The page commands cue_thumbs and list_folder.
void add_media_commands(App& app);
// The threads, and the pictures that pages load from memory. Once the engine runs.
void start_media(App& app);

// The folders of the media cache with what was made for the files of these cues. Looks at the disk.
std::set<std::filesystem::path> cache_folders_in_use(const std::vector<CuePtr>& cues);

}  // namespace zuno
