// zuno-card devices: says which SDI cards there are. zuno-card send CARD MODE: plays what comes through the pipe at
// descriptor 3 to that card. Zuno speaks to it over its standard input, a socket, and it ends with that.

#include <dlfcn.h>
#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <map>
#include <thread>

#include "card/card_player.h"

namespace zuno {
namespace {

constexpr int frames = 3;
constexpr size_t most_devices = 16;

void say(std::string_view word, std::string_view rest = {}) {
  std::string line = fmt::format("{}{}{}", word, rest.empty() ? "" : " ", rest);
  std::ranges::replace(line, '\n', ' ');
  line += '\n';
  (void)!write(STDIN_FILENO, line.data(), line.size());
}

bool read_all(int file, void* to, size_t bytes) {
  for (auto* at = static_cast<uint8_t*>(to); bytes > 0;) {
    const ssize_t count = read(file, at, bytes);
    if (count < 0 && errno == EINTR) continue;
    if (count <= 0) return false;
    at += count;
    bytes -= size_t(count);
  }
  return true;
}

// A driver that hangs must not keep this program.
void end_with_zuno() {
  std::thread([] {
    char ignored;
    while (read_all(STDIN_FILENO, &ignored, 1)) {}
    _exit(0);
  }).detach();
}

// The plug-ins that are needed and no others: looking through all of them takes seconds and runs their code.
bool load_plugin(const char* name) {
  GError* error = nullptr;
  GstPlugin* plugin = gst_plugin_load_file(fmt::format(GSTREAMER_PLUGINS "/lib{}.so", name).c_str(), &error);
  if (plugin) {
    gst_object_unref(plugin);
    return true;
  }
  say(card_answer::no_plugin, error->message);
  g_error_free(error);
  return false;
}

struct Card {
  std::string name;
  bool has_output = false;
};
using Cards = std::map<unsigned, Card>;  // by the number that the plug-in gives them

// Tests have a card that writes what it would play into files of this folder, "picture" and "sound". It's there once the
// folder is.
const char* standin_folder() { return getenv("ZUNO_CARD_STANDIN"); }

// False when there can't be any; then the reason has been said.
bool enumerate_decklink_devices(Cards& cards) {
  if (const char* folder = standin_folder()) {
    if (access(folder, F_OK) == 0) cards[0] = {"Stand-in", true};
    return true;
  }
  void* driver = dlopen("libDeckLinkAPI.so", RTLD_NOW | RTLD_GLOBAL);
  if (!driver) {
    say(card_answer::no_driver);
    return false;
  }
  if (!dlsym(driver, "CreateDeckLinkIteratorInstance_0004")) {
    say(card_answer::old_driver);
    return false;
  }
  if (!load_plugin("gstdecklink")) return false;
  GstDeviceProvider* provider = gst_device_provider_factory_get_by_name("decklinkdeviceprovider");
  GList* found = provider ? gst_device_provider_get_devices(provider) : nullptr;
  for (GList* each = found; each; each = each->next) {
    auto* device = GST_DEVICE(each->data);
    GstStructure* properties = gst_device_get_properties(device);
    unsigned number = 0;
    if (properties && gst_structure_get_uint(properties, "device-number", &number) && number < most_devices) {
      Card& card = cards[number];
      const char* name = gst_structure_get_string(properties, "display-name");
      card.name = name && *name ? name : fmt::format("DeckLink {}", number + 1);
      card.has_output |= gst_device_has_classes(device, "Video/Sink");
    }
    if (properties) gst_structure_free(properties);
  }
  g_list_free_full(found, gst_object_unref);
  if (provider) gst_object_unref(provider);
  return true;
}

CardPlayer::Sinks sinks_for(unsigned number, const DecklinkMode& mode) {
  if (const char* folder = standin_folder()) {
    const auto file = [&](const char* name) { return fmt::format("filesink sync=true location=\"{}/{}\"", folder, name); };
    return {file("picture"), file("sound")};
  }
  return {fmt::format("decklinkvideosink device-number={} mode={}", number, mode.plugin),
          fmt::format("decklinkaudiosink device-number={}", number)};
}

void send(const std::string& name, const DecklinkMode& mode) {
  Cards cards;
  if (!enumerate_decklink_devices(cards)) return;
  const auto card = std::ranges::find_if(cards, [&](const auto& each) { return each.second.name == name; });
  if (card == cards.end()) return say(card_answer::no_card);
  if (!card->second.has_output) return say(card_answer::no_output);
  CardPlayer player(mode, sinks_for(card->first, mode));
  if (!player.problem()) say(card_answer::ready);
  CardFrameHead head;
  std::vector<uint8_t> data;
  while (!player.problem() && read_all(frames, &head, sizeof head)) {
    data.resize(head.bytes);
    if (!read_all(frames, data.data(), data.size())) return;
    if (head.kind == CardFrameHead::Kind::Picture) player.take_picture(data, head.time);
    if (head.kind == CardFrameHead::Kind::Sound) player.take_sound(data, head.time);
  }
  if (const auto problem = player.problem()) say(card_answer::refused, *problem);
}

void list() {
  Cards cards;
  if (!enumerate_decklink_devices(cards)) return;
  for (const auto& [number, card] : cards) say(card_answer::device, card.name);
  say(card_answer::end);
}

}  // namespace
}  // namespace zuno

int main(int count, char** words) {
  using namespace zuno;
  const std::string_view order = count > 1 ? words[1] : "";
  const auto mode = decklink_mode_from_name(count == 4 ? words[3] : "");
  if (order != "devices" && !(order == "send" && mode)) return 2;
  end_with_zuno();
  setenv("GST_REGISTRY_DISABLE", "yes", 1);
  gst_init(nullptr, nullptr);
  if (load_plugin("gstcoreelements") && load_plugin("gstapp")) order == "send" ? send(words[2], *mode) : list();
  _exit(0);  // the driver's threads may still run
}
