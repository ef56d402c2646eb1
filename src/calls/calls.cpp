#include "calls/calls.h"

#include <fmt/format.h>

#include <algorithm>
#include <condition_variable>
#include <cstdlib>
#include <fstream>
#include <map>
#include <mutex>
#include <set>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "base/worker_pool.h"
#include "calls/call_commands.h"
#include "calls/call_server.h"
#include "calls/guest_call.h"
#include "engine/services.h"
#include "network/live_server.h"
#include "output/change_input.h"
#include "output/channel_management.h"
#include "output/channels.h"
#include "output/picture_mirror.h"
#include "platform/secrets.h"
#include "platform/web_window.h"
#include "state/app.h"
#include "state/data_dir.h"
#include "state/exit_steps.h"
#include "state/running.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;
constexpr std::string_view log_target = "zuno::calls";

Guarded<std::string> chosen_server;

// The same at every start, so that a link that was sent goes on working, and another one for a second data folder.
uint16_t own_port() {
  return static_cast<uint16_t>(20'000 + std::hash<std::string>()(data_dir().string()) % 12'000);
}

// The show may be open on another computer, too, and the guest stays with the first. That one may be a copy of this one's
// disk, so it's known by when it was switched on.
std::string this_computer() {
  std::string boot;
  std::getline(std::ifstream("/proc/sys/kernel/random/boot_id"), boot);
  return fmt::format("{:x}", std::hash<std::string>()(boot + data_dir().string()));
}

std::string foreign_server() {
  std::string address = chosen_server.copy();
  const char* set = std::getenv("ZUNO_CALL_SERVER");
  if (address.empty() && set && is_valid_utf8(set) && !is_blank(set)) address = set;
  while (address.ends_with('/')) address.pop_back();
  return address.empty() || address.contains("://") ? address : "https://" + address;
}

// As it stands in an address. Of a name, less stays as it is.
std::string encoded(std::string_view text, std::string_view kept) {
  std::string out;
  for (const char each : text) {
    const bool plain = (each >= 'a' && each <= 'z') || (each >= 'A' && each <= 'Z') || (each >= '0' && each <= '9');
    if (plain || kept.find(each) != kept.npos) out += each;
    else out += fmt::format("%{:02X}", static_cast<uint8_t>(each));
  }
  return out;
}

struct Wish {
  CallSource source;
  std::string name;
};

struct Calls {
  explicit Calls(App& app) : app(app) {}

  App& app;
  std::shared_ptr<CallRooms> rooms = std::make_shared<CallRooms>(own_port());
  std::shared_ptr<const GuestPage> page;

  std::mutex lock;  // of what follows
  std::condition_variable changed;
  bool news = false;
  std::map<std::string, Wish> wished;  // to begin
  std::map<std::string, GuestCallPtr, std::less<>> running;

  // Only of the thread that looks after the calls.
  std::unique_ptr<CallServer> server;
  std::string server_problem;

  void ring() {
    std::lock_guard held(lock);
    news = true;
    changed.notify_all();
  }
  GuestCallPtr find(std::string_view room) {
    std::lock_guard held(lock);
    const auto found = running.find(room);
    return found == running.end() ? nullptr : found->second;
  }
  std::map<std::string, GuestCallPtr, std::less<>> all() {
    std::lock_guard held(lock);
    return running;
  }
};
Calls* calls = nullptr;  // from set_up_calls() on, as long as the process

struct SeenPictures {
  std::set<std::string> on_air, in_preview;
};
SeenPictures pictures_on_screens(App& app) {
  SeenPictures seen;
  for (const ChannelPtr& channel : list_all_channels(app)) {
    bool is_leaving = false;
    {
      auto state = channel->state.lock();
      seen.on_air.insert(mirrored_picture(state->program_render));
      seen.in_preview.insert(mirrored_picture(state->preview_render));
      is_leaving = state->leaving && state->leaving->window == PictureWindow::Mirror;
    }
    if (is_leaving) seen.on_air.insert(channel->program_mirror.address());  // until what follows has been drawn
  }
  return seen;
}

void open_wished_calls() {
  // Guests may come at any time, also to a show that was just opened.
  for (const CuePtr& cue : calls->app.shared->cues()) {
    if (const auto source = parse_call_source(cue->source)) begin_call(*source, cue->display_name);
  }
  std::map<std::string, Wish> wished;
  {
    std::lock_guard held(calls->lock);
    wished.swap(calls->wished);
  }
  for (const auto& [room, wish] : wished) {
    if (calls->find(room)) continue;
    auto call = std::make_shared<GuestCall>(calls->app, wish.source, [] { calls->ring(); });
    {
      std::lock_guard held(calls->lock);
      calls->running[room] = call;  // first: the page asks for it
    }
    // Settings of another computer, or a strip that was removed: a guest who is seen has to be heard, too.
    for (const CuePtr& cue : calls->app.shared->cues()) {
      const auto source = parse_call_source(cue->source);
      if (!source || source->room != room) continue;
      (void)add_call_voice(calls->app, room, *cue);
      break;
    }
    const auto opened = call->open_page(build_call_config(calls->app, wish.source.text(), wish.name).value_or(""));
    if (!opened) log_error(log_target, "the page of a video call: {}", opened.error().full());
  }
}

// It listens only while somebody is invited.
void look_after_server(bool needed) {
  if (!needed || !foreign_server().empty()) return calls->server.reset();
  if (calls->server) return;
  const char* address = std::getenv("ZUNO_REMOTE_BIND");
  const auto open = [&]() -> Result<std::unique_ptr<CallServer>> {
    return CallServer::open(address ? address : "0.0.0.0", own_port(), TRY(load_tls_identity(data_dir())), calls->rooms, calls->page);
  };
  auto opened = open();
  const std::string problem = opened ? "" : opened.error().full();
  if (opened) calls->server = std::move(*opened);
  if (std::exchange(calls->server_problem, problem) == problem || problem.empty()) return;
  log_error(log_target, "{}", trf("Guests cannot come in: port {} of this computer: {}",
                                  "Khách không vào được: cổng {} của máy này: {}", own_port(), problem));
}

void look_after_calls() {
  open_wished_calls();
  struct Invited {
    CuePtr cue;
    uint64_t screen;  // that the guest sees
  };
  std::map<std::string, Invited> show;  // its calls, by room
  for (const CuePtr& cue : calls->app.shared->cues()) {
    if (const auto source = parse_call_source(cue->source)) show.emplace(source->room, Invited{cue, source->screen});
  }
  const SeenPictures seen = pictures_on_screens(calls->app);
  const auto running = calls->all();
  bool any = false;
  for (const auto& [room, call] : running) {
    const bool is_on_air = seen.on_air.contains(call_picture(room));
    // Preview keeps a guest whose input was removed: he would go on seeing the show, and perhaps be heard in it.
    const auto invited = show.find(room);
    if (invited == show.end() && !is_on_air && !call->is_new()) {
      {
        std::lock_guard held(calls->lock);
        calls->running.erase(room);
      }
      call->end();
      continue;
    }
    any = true;
    call->set_seen(is_on_air || seen.in_preview.contains(call_picture(room)));
    if (invited == show.end()) continue;
    if (is_on_air) (void)add_call_voice(calls->app, room, *invited->second.cue);  // the strip may have been removed
    run_blocking([call, screen = invited->second.screen] { call->look_after_return_picture(screen); });
  }
  look_after_server(any);
}

void run_calls_thread() {
  while (!calls->app.exiting) {
    guarded("video calls", look_after_calls);
    std::unique_lock held(calls->lock);
    calls->changed.wait_for(held, calls->running.empty() ? 1h : 1s, [] { return calls->news; });
    calls->news = false;
  }
}

void answer(Connection& connection, std::string_view status, std::string_view type, std::string_view body) {
  (void)connection.write_all(fmt::format("HTTP/1.1 {}\r\nContent-Type: {}; charset=utf-8\r\nContent-Length: {}\r\n"
                                         "Cache-Control: no-store\r\nConnection: close\r\n\r\n{}", status, type, body.size(), body), 10s);
  connection.finish();
}

// What a browser needs to know of the relay, as it is set now.
Json::Array relays(App& app, bool with_password) {
  const AppSettings settings = app.shared->settings.copy();
  const std::string_view url = trimmed(settings.call_turn_url);
  if (url.empty()) return {};
  Json::Object relay{{"urls", url}, {"username", trimmed(settings.call_turn_user)}};
  if (with_password) relay.emplace("credential", unseal_secret(settings.call_turn_pass));
  return {Json(std::move(relay))};
}

// The page that meets the guest, which asks for the relay with each connection. Whoever has the key gets the password, too.
void serve_host_page(const ConnectionPtr& connection, const HttpRequest& request) {
  if (request.path == "call.js") return answer(*connection, "200 OK", "text/javascript", calls->page->script);
  const GuestCallPtr call = calls->find(request.path);
  if (!call || !call->has_key(query_value(parse_query(request.query), "k"))) {
    return answer(*connection, "403 Forbidden", "text/plain", "bad key");
  }
  if (!query_value(parse_query(request.query), "relays").empty()) {
    return answer(*connection, "200 OK", "application/json", Json(relays(calls->app, true)).dump());
  }
  std::string page = read_page_file("call/host.html").value_or("");
  replace_all(page, "THIS_COMPUTER", this_computer());
  answer(*connection, "200 OK", "text/html", page);
}

void serve_host_socket(const ConnectionPtr& connection, const HttpRequest& request) {
  const GuestCallPtr call = calls->find(request.path);
  if (!call || !call->has_key(query_value(parse_query(request.query), "k"))) {
    return answer(*connection, "403 Forbidden", "text/plain", "bad key");
  }
  if (auto page = WebSocket::accept(connection, request)) call->serve_page(std::move(*page));
}

// Our own page leaves its messages here: to the server for guests it would need to trust that one's certificate.
void serve_own_messages(const ConnectionPtr& connection, HttpRequest request) {
  request.path = "/api/v1/call/" + request.path;
  if (answer_call_request(connection, request, *calls->rooms, *calls->page)) {
    serve_call_connection(connection, *calls->rooms, *calls->page);
  }
}

// Older versions kept it as it was typed.
void seal_relay_password(App& app) {
  const std::string stored = app.shared->settings.lock()->call_turn_pass;
  if (stored.empty() || unseal_secret(stored) != stored) return;
  const std::string sealed = seal_secret(stored);
  if (sealed.empty()) return;
  app.shared->settings.lock()->call_turn_pass = sealed;
  app.shared->save_settings();
}

}  // namespace

std::string call_server_address() {
  const std::string foreign = foreign_server();
  return foreign.empty() ? fmt::format("https://{}:{}", lan_address(), own_port()) : foreign;
}

void set_call_server(std::string address) { *chosen_server.lock() = std::move(address); }

std::optional<std::string> build_call_config(App& app, std::string_view source, std::string_view name) {
  const auto call = parse_call_source(source);
  if (!call) return {};
  const std::string foreign = foreign_server(), local = fmt::format("http://127.0.0.1:{}", start_live_server());
  constexpr std::string_view kept = "-._~";
  return fmt::format("{}/callhost/{}?k={}&s={}&v={}&ice={}&name={}", local, call->room, call->key,
                     encoded(foreign.empty() ? local : foreign, kept), encoded(live_address(return_channel(call->room)), kept),
                     encoded(Json(relays(app, false)).dump(), kept), encoded(name, ""));
}

void begin_call(const CallSource& source, std::string_view name) {
  {
    std::lock_guard held(calls->lock);
    if (calls->running.contains(source.room)) return;
    calls->wished[source.room] = {source, std::string(name)};
  }
  calls->ring();
}

void add_call_services(EngineServices& services) {
  services.call_page = [](const std::string& source, const std::string& name) -> std::optional<std::string> {
    const auto call = parse_call_source(source);
    if (!call) return {};
    begin_call(*call, name);
    return call_picture(call->room);
  };
  services.is_guest_connected = [](const std::string& source) {
    const auto call = parse_call_source(source);
    const auto status = call ? get_call_status(call->room) : std::nullopt;
    return status && status->text == "connected";
  };
  // A guest who comes into Preview or on air is to be seen in full at once.
  services.published.push_back([](const EngineSnapshotPtr&, const EngineSnapshotPtr&) { calls->ring(); });
}

void set_up_calls(App& app) {
  calls = new Calls(app);
  on_input_change([&app](const Cue& before, const Cue& now) { rename_call_voice(app, before, now); });
  calls->page = std::make_shared<const GuestPage>(
      GuestPage{read_page_file("call/guest.html").value_or(""), read_page_file("call/call.js").value_or("")});
  add_live_route("/callhost/", serve_host_page);
  add_live_route("/callws/", serve_host_socket);
  add_live_route("/api/v1/call/", serve_own_messages);
  set_mirrored_pictures([](std::string_view address) -> WindowId {
    const GuestCallPtr call = calls->find(address.substr(call_picture("").size()));
    return call ? call->picture_window() : 0;
  });
  add_sound_input_kind("call:", [](const std::string& device_id, SoundReceiver receiver) {
    return get_call_feed(device_id.substr(call_picture("").size()))->hear_guest(std::move(receiver));
  });
  app.shared->on_show_changed.push_back([] { calls->ring(); });
  on_outputs_changed([](App&) { calls->ring(); });
}

// Also those who wait for their part.
static std::vector<std::string> connected_guests() {
  std::vector<std::string> names;
  const auto running = calls->all();
  for (const CuePtr& cue : calls->app.shared->cues()) {
    const auto source = parse_call_source(cue->source);
    const auto call = source ? running.find(source->room) : running.end();
    if (call == running.end() || !call->second->has_guest()) continue;
    names.push_back(trf("the call with {}", "cuộc gọi với {}", cue->display_name));
  }
  return names;
}

void start_calls(App& app) {
  seal_relay_password(app);
  add_running(connected_guests);
  start_detached("zuno-calls", run_calls_thread);
  at_exit(ExitStage::Rest, "zuno-end-calls", 2s, [] {
    std::vector<std::thread> goodbyes;  // side by side: where a page hangs, other guests hear of the end all the same
    for (const auto& [room, call] : calls->all()) {
      if (auto one = start_thread("zuno-goodbye", [call] { call->say_goodbye(); })) goodbyes.push_back(std::move(*one));
    }
    for (std::thread& one : goodbyes) one.join();
  });
}

}  // namespace zuno
