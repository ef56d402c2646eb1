#pragma once

#include "platform/sockets.h"
#include "state/app.h"

namespace zuno {

// The HTTP server and the TCP API, as the settings say: their ports are opened anew, the old connections end. Returns
// when both ports are open or have failed for a second. Any thread but the UI thread.
void restart_remote_servers(App& app);

// Enters `remote_get` and `remote_set`.
void add_remote_commands(App& app);

// True until the next restart: those who keep a connection open end it then.
using StillServing = std::function<bool()>;
// One request, one answer.
void serve_http_connection(App& app, const ConnectionPtr& connection);
// Lines of commands, as long as the client wants.
void serve_tcp_api_connection(App& app, const ConnectionPtr& connection, const StillServing& still_serving);

// Whether whoever asks may control the show.
enum class PasswordAnswer { NotNeeded, Right, Wrong };
// Wrong for everyone when the stored password can't be read: it must never count as none.
PasswordAnswer check_remote_password(App& app, std::optional<std::string_view> given);

// Whichever of this computer's addresses it calls.
bool comes_from_this_computer(const Connection& connection);

// Where remote controls listen: every interface, or where ZUNO_REMOTE_BIND says.
std::string remote_bind_address();

}  // namespace zuno
