/*
 * Lists the hardware encoders that this computer seems to have, judged by device files alone; no
 * encoder is opened while the list is made. Each entry pairs a name with a function that opens the
 * encoder for the settings wanted, by way of open_libav_encoder. These functions hold copies of
 * the codec, name and device, so they can outlive the call that made them. Whether an encoder
 * works shows only when its function is called.
 */
#include <algorithm>
#include <filesystem>
#include <fstream>

#include "platform/hardware_encoder.h"
#include "platform/linux/libav_encoder.h"

namespace zuno {

namespace {

namespace fs = std::filesystem;

// "/dev/dri/renderD128": what a graphics card computes with, a screen or not.
std::vector<fs::path> render_devices() {
  std::vector<fs::path> devices;
  std::error_code none;
  // With an error code passed in, a missing /dev/dri gives an empty walk instead of an exception.
  for (const auto& entry : fs::directory_iterator("/dev/dri", none)) {
    if (entry.path().filename().string().starts_with("renderD")) devices.push_back(entry.path());
  }
  // A directory comes in no set order; sorted, the same devices always give the same list.
  std::ranges::sort(devices);
  return devices;
}

// For renderD128 this reads /sys/class/drm/renderD128/device/vendor, which holds the PCI vendor
// number as text. A file that can't be read counts as another maker.
bool is_from_intel(const fs::path& device) {
  std::ifstream file("/sys/class/drm" / device.filename() / "device/vendor");
  std::string maker;
  return file >> maker && maker == "0x8086";
}

HardwareEncoder nvenc(const std::string& codec, const std::string& word) {
  const std::string name = "NVENC " + word;
  return {name, [=](const VideoEncoderSettings& wanted) {
            return open_libav_encoder(wanted, {.codec = codec + "_nvenc",
                                               .name = name,
                                               .options = {{"preset", "p4"},
                                                           {"tune", "ll"},
                                                           {"rc", wanted.vbr ? "vbr" : "cbr"},
                                                           {"delay", "0"},
                                                           {"zerolatency", "1"},
                                                           {"forced-idr", "1"}},
                                               .hardware = true});
          }};
}

// The newest chips have only the encoder that is called the low-power one, older ones only the other.
HardwareEncoder vaapi(const std::string& codec, const std::string& word, const fs::path& device) {
  // The device is part of the name because two cards give two entries for the same codec.
  const std::string name = "VA-API " + word + " (" + device.filename().string() + ")";
  return {name, [=](const VideoEncoderSettings& wanted) {
            LibavEncoderChoice choice{.codec = codec + "_vaapi",
                                      .name = name,
                                      .options = {{"async_depth", "1"}},
                                      .hardware = true,
                                      .render_device = device.string()};
            // HEVC has no baseline profile, so this option is for H.264 only.
            if (wanted.profile == VideoProfile::Baseline && !wanted.hevc) {
              choice.options.emplace_back("profile", "constrained_baseline");
            }
            auto encoder = open_libav_encoder(wanted, choice);
            if (encoder) return encoder;
            choice.options.emplace_back("low_power", "1");
            auto low_power = open_libav_encoder(wanted, choice);
            // If both attempts fail, the error of the first is returned.
            return low_power ? std::move(low_power) : std::move(encoder);
          }};
}

HardwareEncoder quick_sync(const std::string& codec, const std::string& word) {
  const std::string name = "Quick Sync " + word;
  return {name, [=](const VideoEncoderSettings& wanted) {
            return open_libav_encoder(wanted, {.codec = codec + "_qsv",
                                               .name = name,
                                               .options = {{"preset", "veryfast"},
                                                           {"async_depth", "1"},
                                                           {"forced_idr", "1"},
                                                           {"idr_interval", wanted.hevc ? "1" : "0"}},
                                               .hardware = true});
          }};
}

}  // namespace

// NVENC comes first, then VA-API once for each device, then Quick Sync once, however many Intel
// devices there are.
std::vector<HardwareEncoder> find_hardware_encoders(bool hevc) {
  const std::string codec = hevc ? "hevc" : "h264", word = hevc ? "HEVC" : "H.264";
  const std::vector<fs::path> devices = render_devices();
  std::vector<HardwareEncoder> found;
  std::error_code none;
  if (fs::exists("/dev/nvidiactl", none)) found.push_back(nvenc(codec, word));
  for (const fs::path& device : devices) found.push_back(vaapi(codec, word, device));
  if (std::ranges::any_of(devices, is_from_intel)) found.push_back(quick_sync(codec, word));
  return found;
}

}  // namespace zuno
