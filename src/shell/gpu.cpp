/*
 * Translates the graphics settings into browser switches and reports what is set, what is running
 * and which adapters exist. The switches of this run are kept in one string, from which the
 * running mode is read back, so settings changed since the start show up as a difference. Adapter
 * data comes from the device folders and the system's PCI list.
 */
#include "shell/gpu.h"

#include <algorithm>
#include <fstream>

#include "base/strings.h"

namespace zuno {

namespace fs = std::filesystem;

namespace {

constexpr const char* base_arguments =
    "--disable-features=msWebOOUI,msPdfOOUI,msSmartScreenProtection,HardwareMediaKeyHandling,"
    "CalculateNativeWinOcclusion --autoplay-policy=no-user-gesture-required";

// Has no lock of its own, so it must be set before other threads read it.
std::string arguments_of_this_run = base_arguments;

std::string first_line(const fs::path& path) {
  std::ifstream file(path);
  std::string line;
  std::getline(file, line);
  return std::string(trimmed(line));
}

// The name that the list of PCI devices gives an adapter: lines "10de  Maker", below them "<tab>2484  Model".
std::string adapter_name(const fs::path& device) {
  auto id = [&](const char* file) {
    const std::string text = first_line(device / file);  // "0x10de"
    return text.starts_with("0x") ? text.substr(2) : text;
  };
  const std::string maker = id("vendor"), model = id("device");
  std::ifstream names("/usr/share/misc/pci.ids");
  std::string line, maker_name;
  // First looks for the maker's line, then reads its indented models until the next line without a
  // tab ends the block. For "10de" the maker's name starts at character 6; for "<tab>2484  Model"
  // the model starts at 7, after the tab, the id and two blanks.
  while (std::getline(names, line)) {
    if (maker_name.empty()) {
      if (!maker.empty() && line.starts_with(maker + "  ")) maker_name = line.substr(maker.size() + 2);
    } else if (line.starts_with('#')) {
      continue;
    } else if (!line.starts_with('\t')) {
      break;
    } else if (!model.empty() && line.starts_with("\t" + model + "  ")) {
      return maker_name + " " + line.substr(model.size() + 3);
    }
  }
  // Without a listed maker the name is like "PCI 10de:2484"; with the maker but no such model it
  // is "Maker 2484".
  return maker_name.empty() ? "PCI " + maker + ":" + model : maker_name + " " + model;
}

std::string_view running_mode(std::string_view arguments) {
  auto has = [arguments](std::string_view part) { return arguments.find(part) != std::string_view::npos; };
  // The blank at the end matters: it keeps "--disable-gpu-compositing" from matching.
  // `make_browser_arguments` puts another switch after this one, so the blank is there.
  if (has("--disable-gpu ")) return "software";
  if (has("high-performance")) return "high";
  if (has("low-power")) return "low";
  return "auto";
}

// "card0" is an adapter, "card0-HDMI-A-1" one of its outputs.
Json list_adapters(const fs::path& folder) {
  std::vector<fs::path> entries;
  std::error_code ignored;
  for (const auto& entry : fs::directory_iterator(folder, ignored)) entries.push_back(entry.path());
  // A directory is read in no fixed order; sorting keeps the adapters in the same order from call
  // to call. A folder that cannot be opened gives an empty list.
  std::ranges::sort(entries);
  Json::Array adapters;
  for (const fs::path& card : entries) {
    const std::string name = card.filename();
    const bool is_output = name.find('-') != std::string::npos;
    if (!name.starts_with("card") || is_output || !fs::exists(card / "device", ignored)) continue;
    // The dash belongs to the comparison: for "card1" it counts "card1-DP-1" but not
    // "card10-DP-1".
    const auto outputs = std::ranges::count_if(entries, [&](const fs::path& entry) {
      return entry.filename().string().starts_with(name + "-") && first_line(entry / "status") == "connected";
    });
    // The file holds bytes and the shift makes MiB of them: 8589934592 becomes 8192. An adapter
    // without this file gives an empty text and so 0.
    const std::string memory = first_line(card / "device/mem_info_vram_total");
    adapters.push_back(Json::Object{{"name", adapter_name(card / "device")},
                                    {"vram", std::strtoull(memory.c_str(), nullptr, 10) >> 20},
                                    {"outputs", outputs}});
  }
  return adapters;
}

}  // namespace

std::string make_browser_arguments(const AppSettings& settings, bool fake_camera) {
  std::string arguments = base_arguments;
  // Each addition begins with a blank, as it is joined to the text before it. A mode other than
  // these three adds nothing and is later read back as "auto".
  if (settings.gpu_mode == "low") arguments += " --force-low-power-gpu";
  if (settings.gpu_mode == "software") arguments += " --disable-gpu --disable-gpu-compositing";
  if (settings.gpu_mode == "high") arguments += " --force-high-performance-gpu";
  if (!settings.hw_video_decode) arguments += " --disable-accelerated-video-decode";
  if (fake_camera) arguments += " --use-fake-device-for-media-stream --use-fake-ui-for-media-stream";
  return arguments;
}

void set_browser_arguments(std::string arguments) { arguments_of_this_run = std::move(arguments); }
const std::string& browser_arguments() { return arguments_of_this_run; }

Json build_gpu_info(SharedState& shared, const fs::path& adapters) {
  std::string mode;
  bool decode;
  {
    // The lock covers only the copying, so that nobody waits for the settings while the adapters
    // are read from files.
    auto settings = shared.settings.lock();
    mode = settings->gpu_mode;
    decode = settings->hw_video_decode;
  }
  const std::string& running = browser_arguments();
  return Json::Object{{"mode", mode},
                      {"hwVideoDecode", decode},
                      {"runningMode", running_mode(running)},
                      {"runningHwVideoDecode", running.find("accelerated-video-decode") == std::string::npos},
                      {"adapters", list_adapters(adapters)}};
}

}  // namespace zuno
