#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "base/result.h"

namespace zuno {

// Panels and other devices of the class HID, below what the system itself makes of them. Their reports begin with a
// number here, also those of devices that have only one kind: it is 0.

struct HidDevice {
  std::string id;  // of this plugging: when the device comes back it has another one
  std::string file;
  uint16_t vendor = 0, product = 0, usage_page = 0;
  size_t input_length = 0, output_length = 0;  // of its longest reports, with their number
  bool numbers_reports = false;
};

// What is plugged in, without opening any of it.
std::vector<HidDevice> list_hid_devices(const std::filesystem::path& folder = "/sys/class/hidraw");

// What the device says about its reports: fills in usage page, lengths and numbering.
void read_hid_descriptor(std::span<const uint8_t> descriptor, HidDevice& device);

// An open device; closed with its last user. One thread may read while others write.
class HidConnection {
 public:
  virtual ~HidConnection() = default;
  // Waits for the next report; an error once the device is gone.
  virtual Result<std::vector<uint8_t>> read() = 0;
  // These wait for the device.
  virtual Result<> write(std::span<const uint8_t> report) = 0;
  virtual Result<> set_feature(std::span<const uint8_t> report) = 0;
};
Result<std::shared_ptr<HidConnection>> open_hid_device(const HidDevice& device);

}  // namespace zuno
