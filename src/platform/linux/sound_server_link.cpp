/*
 * Puts a symbolic link between the local sound server's socket and whoever reads PULSE_SERVER
 * after link_sound_server has run, so that the way to the server can be taken away and given back.
 * That call fills the one Link of the process; the other functions only read it, and do nothing or
 * give null while it is empty.
 */
#include "platform/linux/sound_server_link.h"

#include <sys/un.h>
#include <unistd.h>

#include <cstdlib>
#include <optional>
#include <string_view>

namespace zuno {
namespace {

struct Link {
  std::string path, server, variable;  // all empty without a link
};
Link& link_of_pages() {
  // Never destroyed, so the pointers handed out below hold until the process is gone.
  static auto& only = *new Link;
  return only;
}

// The socket's path; none for a server that is reached in another way.
std::optional<std::string> find_socket() {
  if (const char* chosen = getenv("PULSE_SERVER")) {
    std::string_view server = chosen;
    // "unix:/run/a" gives "/run/a"; "tcp:host" gives none, and so does a list of servers, which
    // has spaces.
    if (server.starts_with("unix:")) server.remove_prefix(5);
    if (server.starts_with('/') && !server.contains(' ')) return std::string(server);
    return {};
  }
  if (const char* folder = getenv("PULSE_RUNTIME_PATH")) return std::string(folder) + "/native";
  if (const char* folder = getenv("XDG_RUNTIME_DIR")) return std::string(folder) + "/pulse/native";
  return {};
}

}  // namespace

void link_sound_server(const std::string& name) {
  const auto socket = find_socket();
  const char* folder = getenv("XDG_RUNTIME_DIR");
  if (!socket || !folder) return;
  const std::string path = std::string(folder) + "/" + name + ".sound";
  // The closing zero needs a byte too: of 108 bytes, 107 are left for the path.
  if (path.size() >= sizeof(sockaddr_un::sun_path)) return;
  unlink(path.c_str());  // a crash has left it
  if (symlink(socket->c_str(), path.c_str()) != 0) return;
  Link& link = link_of_pages();
  // Must come before the setenv below, which replaces this value.
  if (const char* chosen = getenv("PULSE_SERVER")) link.variable = std::string("PULSE_SERVER=") + chosen;
  link.server = "unix:" + *socket;
  link.path = path;
  setenv("PULSE_SERVER", ("unix:" + path).c_str(), 1);
}

void show_sound_server_to_pages(bool shown) {
  const Link& link = link_of_pages();
  if (link.path.empty()) return;
  if (!shown) unlink(link.path.c_str());
  else (void)!symlink(link.server.c_str() + 5, link.path.c_str());  // it may be there
}

void unlink_sound_server() { show_sound_server_to_pages(false); }

const char* real_sound_server() {
  const Link& link = link_of_pages();
  return link.server.empty() ? nullptr : link.server.c_str();
}

char* original_sound_server_variable() {
  Link& link = link_of_pages();
  return link.variable.empty() ? nullptr : link.variable.data();
}

}  // namespace zuno
