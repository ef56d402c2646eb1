#pragma once

namespace zuno {

struct App;

// social_get (comments and settings), social_set (which chats are read), social_show (a comment on air, or off).
void add_social_commands(App& app);

// Starts the readers for the chats that the settings name, in place of those that run.
void start_social_readers(App& app);

}  // namespace zuno
