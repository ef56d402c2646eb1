// Others drive the show: phones, control programs and lighting desks, each over the network as they would.

#include <algorithm>
#include <array>

#include "base/uuid.h"
#include "commands/inputs.h"
#include "output/channels.h"
#include "platform/secrets.h"
#include "platform/sockets.h"
#include "remote/osc.h"
#include "remote/remote_servers.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/remote_client.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

using namespace std::chrono_literals;

namespace {

// Opens the services on free ports; a program that tests itself listens to this computer only. The settings file is not
// written.
Result<RemoteCfg> open_remote(Step& step) {
  RemoteCfg config;
  config.enabled = true;
  // Port 0 lets the system pick a free port. Just the number is kept here, not the listener, so
  // that the server can open the port itself after the restart.
  config.http_port = TRY(listen_tcp("127.0.0.1", 0))->port();
  config.tcp_port = TRY(listen_tcp("127.0.0.1", 0))->port();
  config.osc_port = TRY(bind_udp("127.0.0.1", 0))->local().port();
  // The lock ends with this statement, so the restart below runs without this thread holding the
  // settings.
  step.app.shared->settings.lock()->remote = config;
  restart_remote_servers(step.app);
  return config;
}

void close_remote(Step& step) {
  // A default RemoteCfg replaces the ports and a password set by a scenario; the restart makes the
  // servers take it over.
  step.app.shared->settings.lock()->remote = {};
  restart_remote_servers(step.app);
}

// Counts matches that do not overlap: "aa" is found twice in "aaaa". The word must not be empty,
// or the search would stay at one place without end.
size_t count_of(std::string_view text, std::string_view word) {
  size_t count = 0;
  for (size_t at = text.find(word); at != text.npos; at = text.find(word, at + word.size())) ++count;
  return count;
}

// A control surface: remembers every line that came.
class ControlClient {
 public:
  explicit ControlClient(ConnectionPtr connection) : connection_(std::move(connection)) {}

  // A failed write is not reported here; it shows when hear() gets no answer.
  void send(std::string_view line) { (void)connection_->write_all(std::string(line) + "\r\n", 5s); }
  // Waits for a line that is, or begins with, this one.
  bool hear(std::string_view wanted, std::chrono::milliseconds limit = 10s) {
    // One deadline for the whole wait, however many reads it takes, so a stream of other lines
    // cannot prolong it.
    const auto end = std::chrono::steady_clock::now() + limit;
    while (true) {
      // An earlier read may have brought more than one line, so what is buffered is looked at
      // before the network is.
      take_lines();
      // The search starts behind the last line that matched. Lines passed over are not looked at
      // again, so calls in a row also check the order in which lines came.
      const auto found = std::find_if(lines.begin() + static_cast<ptrdiff_t>(heard_), lines.end(),
                                      [&](const std::string& line) { return line.starts_with(wanted); });
      if (found != lines.end()) {
        heard_ = static_cast<size_t>(found - lines.begin()) + 1;
        return true;
      }
      // Rounded up, so that a remaining 0.4 ms becomes 1 ms instead of ending the wait early.
      const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
      std::array<uint8_t, 8192> room;
      const auto read = connection_->read(room, std::max(left, 0ms));
      // A timeout, a closed connection and an error all end the same way: the line was not heard.
      if (!read || read->state != ReadState::Data) return false;
      buffer_.append(reinterpret_cast<const char*>(room.data()), read->size);
    }
  }
  // The line that matched last, also after a hear() that failed. Before the first match it is the
  // first line that came, or empty text if none did.
  std::string last() const { return lines.empty() ? "" : lines[heard_ ? heard_ - 1 : 0]; }

  std::vector<std::string> lines;

 private:
  // Moves complete lines from buffer_ to lines, without their line ends. An unfinished line stays
  // in the buffer until more bytes come.
  void take_lines() {
    for (size_t end; (end = buffer_.find("\r\n")) != buffer_.npos;) {
      std::string line = buffer_.substr(0, end);
      size_t used = end + 2;
      // The state document follows its length, without a line's end.
      if (line.starts_with("XML ")) {
        // For "XML 1200" the head takes 8 letters and its line end 2, so used goes from 10 to 1210
        // with the document.
        const size_t size = std::strtoul(line.c_str() + 4, nullptr, 10);
        // The document has not come completely. Nothing is erased, so the head is read again after
        // the next bytes.
        if (buffer_.size() < used + size) return;
        // The document takes the place of its length, so that hear("XML <tazu>") can match its
        // beginning.
        line = "XML " + buffer_.substr(used, size);
        used += size;
      }
      buffer_.erase(0, used);
      lines.push_back(std::move(line));
    }
  }

  ConnectionPtr connection_;
  std::string buffer_;
  // Index of the first line that hear() has not passed yet; it only grows.
  size_t heard_ = 0;
};

// An empty bus counts as not showing the cue. The id is compared, not the pointer, since the state
// may hold another object for the same input.
bool is_on(const std::optional<ShownInput>& bus, const CuePtr& cue) { return bus && bus->cue_id == cue->id; }
bool program_becomes(Step& step, const CuePtr& cue) {
  return wait_until([&] { return is_on(step.app.show_state(Freshness::Published).program, cue); }, 10s);
}
bool preview_becomes(Step& step, const CuePtr& cue) {
  return wait_until([&] { return is_on(step.app.show_state(Freshness::Published).preview, cue); }, 10s);
}

}  // namespace

// Inputs 1 to 3 are cues[0] to cues[2] in the order they are added; the numbers in the requests
// below rely on it. The steps build on each other: the tally texts follow from what was on Preview
// and Program before.
static Result<> remote_control(Step& step) {
  const auto cues = TRY(add_inputs(step, {"selftest_red_green.png", "heavy_photo.jpg", "selftest_transparent.png"}));
  const RemoteCfg config = TRY(open_remote(step));
  // Extra headers must each end with "\r\n", as the Authorization header below does.
  const auto get = [&](std::string_view target, std::string_view headers = "") {
    return ask_remote_control(config.http_port, target, headers);
  };

  const RemoteAnswer state = TRY(get("/api"));
  // The space in "<input " keeps the enclosing <inputs> out of the count.
  step.check(state.status == 200 && count_of(state.body, "<input ") == 3, "GET /api: {}, {} input, co <preview> {}",
             state.status, count_of(state.body, "<input "), state.body.contains("<preview>"));
  const int previewed = TRY(get("/api/?Function=PreviewInput&Input=2")).status;
  // Status 200 says that the request was accepted; whether the show followed is looked up in its
  // state.
  const bool in_preview = preview_becomes(step, cues[1]);
  step.check(previewed == 200 && in_preview, "PreviewInput Input=2: {}, Preview dung input 2 {}", previewed,
             in_preview);

  ControlClient client(TRY(connect_tcp("127.0.0.1", config.tcp_port, 5s)));
  client.send("VERSION");
  // When nothing matches, the text shown is the line that matched before, not the one that was
  // missed.
  const auto check_line = [&](std::string_view wanted, std::string_view what) {
    const bool heard = client.hear(wanted);
    step.check(heard, "TCP {}: {}", what, client.last());
  };
  check_line("VERSION OK", "VERSION");
  client.send("TALLY");
  // One digit for each input, in order: 2 stands for Preview, 1 for Program. Input 2 on Preview
  // gives 020.
  check_line("TALLY OK 020", "TALLY (Preview = input 2)");
  client.send("SUBSCRIBE TALLY");
  check_line("SUBSCRIBE OK TALLY", "SUBSCRIBE TALLY");
  // The answer to TALLY has been passed already, so this has to be a new line, sent after the
  // subscription without being asked for.
  check_line("TALLY OK 020", "day ve");
  const int cut = TRY(get("/api/?Function=CutDirect&Input=3")).status;
  const bool on_air = program_becomes(step, cues[2]);
  step.check(cut == 200 && on_air, "CutDirect Input=3: {}, Program dung input 3 {}", cut, on_air);
  // The third digit is the last one, so a line ending in 1 says that input 3 is on Program.
  const auto shows_third = [&] { return client.hear("TALLY OK") && client.last().ends_with('1'); };
  // Up to three tally lines are read, as an intermediate state may be told before the final one.
  // The first that fits ends the search.
  const bool pushed = shows_third() || shows_third() || shows_third();
  step.check(pushed, "TCP day ve: {}", client.last());
  client.send("FUNCTION PreviewInput Input=1");
  check_line("FUNCTION OK", "FUNCTION PreviewInput Input=1");

  const RemoteAnswer page = TRY(get("/")), json = TRY(get("/state.json"));
  // If the document does not parse or has no list of inputs, the pointer stays null and the check
  // below fails instead of reading through it.
  const auto parsed = parse_json(json.body);
  const Json::Array* inputs = parsed ? (*parsed)["inputs"].as_array() : nullptr;
  const RemoteAnswer thumbnail = TRY(get("/thumb?id=" + cues[0]->id.text()));
  const int unknown = TRY(get("/api/?Function=NoSuchThing")).status;
  step.check(page.status == 200 && page.body.contains("Zuno Remote") && json.status == 200 && inputs &&
                 inputs->size() == 3 && thumbnail.status == 200 && thumbnail.body.size() > 1000 && unknown == 500,
             "Web Controller /: {}; /state.json: {}; /thumb: {} ({} byte); ham sai: {}", page.status, json.status,
             thumbnail.status, thumbnail.body.size(), unknown);

  const std::string password = TRY(new_uuid()).text();
  // No restart follows: the check expects the running server to ask for the new password. The
  // settings hold it sealed, while the client sends the plain one.
  step.app.shared->settings.lock()->remote.password = seal_secret(password);
  std::string credentials;
  constexpr std::string_view letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
  const std::string both = "me:" + password;  // 39 letters: whole groups of three
  // Base64 by hand: three bytes make 24 bits, read as four letters of 6 bits. "me:" becomes
  // "bWU6". The 39 letters give 13 groups and 52 letters, so no padding is needed.
  for (size_t i = 0; i + 2 < both.size(); i += 3) {
    const uint32_t three = static_cast<uint32_t>(both[i]) << 16 | static_cast<uint32_t>(both[i + 1]) << 8 | both[i + 2];
    for (int shift : {18, 12, 6, 0}) credentials += letters[three >> shift & 63];
  }
  const int without = TRY(get("/api")).status;
  const int with = TRY(get("/api", "Authorization: Basic " + credentials + "\r\n")).status;
  step.check(without == 401 && with == 200, "mat khau: khong co -> {}, dung -> {}", without, with);
  // Frees the HTTP port, which the listener below takes before the servers are started again.
  close_remote(step);

  // One port is held by another program: the other server runs, and the operator sees what is wrong.
  const ListenerPtr held = TRY(listen_tcp("127.0.0.1", config.http_port, 2s));
  // This copy was made before the password was set, so the servers come back on the same ports
  // without one.
  step.app.shared->settings.lock()->remote = config;
  restart_remote_servers(step.app);
  const bool told = wait_for_console(
      fmt::format("document.getElementById('banners').textContent.includes('HTTP {}')", config.http_port), 10s);
  const bool other_runs = connect_tcp("127.0.0.1", config.tcp_port, 5s).has_value();
  step.check(told && other_runs, "cong HTTP dang ban: co bao {}, TCP van chay {}", told, other_runs);
  close_remote(step);
  return {};
}

// The order of adding fixes the numbers: the photo is 1, the bars are 2, the colour "Xanh" is 3.
// The ACTS lines and the XMLTEXT queries below count on it.
static Result<> control_surface(Step& step) {
  TRY(add_inputs(step, {"heavy_photo.jpg"}));
  TRY(add_bars(step));
  TRY(add_colour(step, "#1d4ed8", "Xanh"));
  const RemoteCfg config = TRY(open_remote(step));
  ControlClient client(TRY(connect_tcp("127.0.0.1", config.tcp_port, 5s)));
  client.send("SUBSCRIBE TALLY");
  client.send("SUBSCRIBE ACTS");
  client.send("XML");
  // The answer to SUBSCRIBE TALLY and other lines in between are passed over.
  const bool subscribed = client.hear("SUBSCRIBE OK ACTS") && client.hear("XML <tazu>");
  step.check(subscribed, "sau SUBSCRIBE: {} dong", client.lines.size());
  // Taken now, because the next line heard changes what last() gives.
  const std::string xml = client.last();
  std::vector<std::string> missing;
  for (const char* part :
       {"<version>", "<inputs>", "key=\"", "number=\"1\"", "type=\"", "title=\"", "state=\"", "muted=\"", "volume=\"",
        "audiobusses=\"", "<overlays>", "<preview>", "<active>", "<fadeToBlack>", "<transitions>", "<recording>",
        "<streaming>", "<external>", "<audio><master volume=\""}) {
    // Collected rather than stopped at the first, so that one run names every field that is
    // absent.
    if (!xml.contains(part)) missing.push_back(part);
  }
  step.check(missing.empty(), "XML: {} byte, thieu truong: {}", xml.size(), shown(missing));

  client.send("FUNCTION CutDirect Input=2");
  // The last digit is 1 when the input goes on and 0 when it goes off.
  const bool second = client.hear("FUNCTION OK CutDirect") && client.hear("ACTS OK Input 2 1");
  client.send("FUNCTION CutDirect Input=3");
  // The input that left is told first.
  const bool in_order = client.hear("ACTS OK Input 2 0") && client.hear("ACTS OK Input 3 1");
  client.send("FUNCTION OverlayInput1In Input=1");
  const bool overlay = client.hear("ACTS OK Overlay1 1 1");
  step.check(second && in_order && overlay, "ACTS: input 2 bat {}, tat cu truoc khi bat moi {}, overlay {}", second,
             in_order, overlay);
  // Asks for the state of one input. The answer looks like the line pushed earlier, but that one
  // is already passed, so it cannot be taken for the answer.
  client.send("ACTS Input 3");
  client.send("XMLTEXT tazu/inputs/input[2]/@title");
  client.send("XMLTEXT tazu/inputs/input[@title='Xanh']/@number");
  const bool answered =
      client.hear("ACTS OK Input 3 1") && client.hear("XMLTEXT OK Bars") && client.hear("XMLTEXT OK 3");
  step.check(answered, "hoi: {}", client.last());
  close_remote(step);
  return {};
}

static Result<> osc(Step& step) {
  const auto cues = TRY(add_inputs(step, {"heavy_photo.jpg", "selftest_red_green.png"}));
  const RemoteCfg config = TRY(open_remote(step));
  const SocketAddress program = TRY(resolve("127.0.0.1", config.osc_port, 1s)).front();
  const UdpSocketPtr desk = TRY(connect_udp(program));
  // Until the program listens, nothing tells that a message was lost.
  const auto send_until = [&](std::span<const uint8_t> packet, const std::function<bool()>& reached) {
    // Looks first and sends only while the goal is not reached, about once a second. The packet
    // may therefore arrive more than once; this suits PreviewInput, which leaves the same input on
    // Preview.
    return wait_until([&] { return reached() || ((void)desk->send(packet), wait_until(reached, 1s)); }, 15s);
  };
  const auto message = [](std::string_view address) {
    // The value true has its type tag T but no data in OSC, so the packet ends with ",T" and two
    // zeros. Clearing the third byte from the end leaves a message without arguments.
    std::vector<uint8_t> packet = encode_osc_message(address, true);
    packet[packet.size() - 3] = 0;  // the type tags "," alone
    return packet;
  };
  const bool previewed = send_until(message("/zuno/input/2/PreviewInput"),
                                    [&] { return is_on(step.app.show_state(Freshness::Published).preview, cues[1]); });
  (void)desk->send(message("/zuno/Cut"));
  // By now the program has acted on a message, so /zuno/Cut was sent once, outside send_until.
  const bool taken = program_becomes(step, cues[1]);
  step.check(previewed && taken, "/zuno/input/2/PreviewInput + /zuno/Cut -> Program = input 2: {}", taken);

  std::array<uint8_t, 2048> room;
  const auto hears = [&](std::string_view address, std::string_view value) {
    // Reads datagrams until one holds the wanted message or 10 s are over. The others are dropped,
    // so a later call cannot find what an earlier one has read.
    return wait_until(
        [&] {
          const auto datagram = desk->receive(room, 200ms);
          if (!datagram || !*datagram) return false;
          return std::ranges::any_of(parse_osc_packet(std::span(room).first((*datagram)->size)), [&](const OscMessage& each) {
            return each.address == address && !each.args.empty() && osc_arg_to_text(each.args[0]) == value;
          });
        },
        10s);
  };
  const bool program_told = hears("/zuno/tally/program", "2"), tally_told = hears("/zuno/input/2/tally", "1");
  step.check(program_told && tally_told, "phan hoi: program {}, input 2 tally {}", program_told, tally_told);

  const std::vector<uint8_t> inner = encode_osc_message("/tazu/function/PreviewInput", int64_t{1});
  // The length 20 is given because the text contains zeros; it counts the zero that ends the
  // literal. Eight bytes are the name, eight the time tag with value 1, which means at once, and
  // four the size of the message.
  std::string bundle("#bundle\0\0\0\0\0\0\0\0\1\0\0\0", 20);
  // The size is big-endian, so a message below 256 bytes needs just the last of the four. This
  // address takes 28 with its padding, and one number follows.
  bundle[19] = static_cast<char>(inner.size());
  bundle.append(inner.begin(), inner.end());
  (void)desk->send(std::span(reinterpret_cast<const uint8_t*>(bundle.data()), bundle.size()));
  const bool by_bundle = preview_becomes(step, cues[0]);
  step.check(by_bundle, "bundle PreviewInput 1 -> Preview = input 1: {}", by_bundle);

  // What is no OSC makes nobody the receiver of the feedback.
  const UdpSocketPtr stranger = TRY(connect_udp(program));
  const bool told_one = hears("/zuno/tally/preview", "1");
  // These four bytes come from another socket. Preview changes only after that, so the "2" heard
  // next was told to the desk after the stray packet was sent.
  TRY(stranger->send(std::array<uint8_t, 4>{1, 2, 3, 4}));
  TRY(preview(step, cues[1]));
  const bool told_two = hears("/zuno/tally/preview", "2");
  step.check(told_one && told_two, "rac tu may khac: ban dieu khien van nhan phan hoi {}", told_two);
  close_remote(step);
  return {};
}

Scenarios remote_scenarios() {
  // Static, so the table outlives the call.
  static constexpr Scenario all[] = {
      {"remote", "Dieu khien tu xa", remote_control},
      {"companion", "TCP API", control_surface},
      {"osc", "OSC", osc},
  };
  return all;
}

}  // namespace zuno::scenario
