#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <vector>

#include "base/record.h"
#include "engine/services.h"
#include "model/show.h"
#include "output/channels.h"

namespace zuno {

// The show's playlist plays by itself, like an operator who sits beside ours: each entry goes into Preview and from
// there to Program, with its own transition. It stays on the screen where it began, whatever our operator works on, and
// ends when that is removed. Any thread may call these.
void start_playlist(const ChannelPtr& screen, uint64_t index);
void stop_playlist();  // what is on air stays there
// The next entry (1) or the one before (-1), round the list; while stopped, the first or the last one, on this screen.
void jump_playlist(const ChannelPtr& screen, int offset);

// What the event `playlist` tells the console after every change. `remaining`: seconds of the present entry, below 0
// until its end. `left`: how long that takes, while the operator has something else on air.
struct PlaylistStatus {
  bool running = false;
  uint64_t index = 0, count = 0;
  float remaining = 0, left = 0;
};
const JsonShape& json_shape(const PlaylistStatus*);
PlaylistStatus playlist_status();

// Stores the edited list; a running one goes on behind the entry that is on air.
PlaylistStatus save_playlist(App& app, Playlist playlist);
// Where the entry at `at` stands after an edit; none when it was removed, and then `next` takes its place.
struct PlaceAfterEdit {
  std::optional<size_t> place;
  size_t next = 0;
  bool operator==(const PlaceAfterEdit&) const = default;
};
PlaceAfterEdit place_after_edit(const std::vector<PlaylistItem>& before, const std::vector<PlaylistItem>& after, size_t at);

// During set-up: hears from the engine when films end.
void follow_films(EngineServices& services);
// The commands playlist_set and playlist_cmd, and the functions that start, stop and move it.
void add_playlist_commands(App& app);

}  // namespace zuno
