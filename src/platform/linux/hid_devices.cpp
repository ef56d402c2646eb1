/*
 * Finds HID devices in a folder of hidraw entries and talks to them through their files in /dev.
 * list_hid_devices reads each device's numbers and hands its report descriptor to
 * read_hid_descriptor, which works out the report lengths and whether reports are numbered.
 * open_hid_device passes that last answer to the connection, whose read needs it to place the
 * bytes. So a device has to be opened with the record that the listing filled in.
 */
#include "platform/hid_devices.h"

#include <fcntl.h>
#include <linux/hidraw.h>
#include <sys/ioctl.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <map>

#include "base/file_descriptor.h"
#include "base/text.h"
#include "model/atomic_file.h"

namespace zuno {
namespace {

constexpr size_t longest_report = 16384;  // that the system hands on

class HidrawConnection : public HidConnection {
 public:
  HidrawConnection(FileDescriptor file, bool numbered) : file_(std::move(file)), numbered_(numbered) {}

  // Waits for a report and returns it with the report number first, whichever kind of device sent
  // it: an unnumbered report of 8 bytes comes back as 9, with a leading 0. Reading nothing is
  // taken as the device being gone.
  Result<std::vector<uint8_t>> read() override {
    std::vector<uint8_t> report(1 + longest_report);
    const size_t number = numbered_ ? 0 : 1;  // the system leaves out a number that says nothing
    ssize_t length = 0;
    do {
      length = ::read(file_.get(), report.data() + number, longest_report);
    } while (length < 0 && errno == EINTR);
    if (length <= 0) return std::unexpected(system_error(length < 0 ? errno : ENODEV));
    report.resize(number + static_cast<size_t>(length));
    return report;
  }

  // The first byte is the report number, 0 for a device without numbers, as hidraw expects.
  Result<> write(std::span<const uint8_t> report) override {
    return outcome(::write(file_.get(), report.data(), report.size()));
  }

  Result<> set_feature(std::span<const uint8_t> report) override {
    std::vector<uint8_t> sent(report.begin(), report.end());  // the system may write into it
    return outcome(ioctl(file_.get(), HIDIOCSFEATURE(sent.size()), sent.data()));
  }

 private:
  // Has to get the system call's result directly, while errno still belongs to it.
  static Result<> outcome(ssize_t sent) {
    if (sent < 0) return std::unexpected(system_error(errno));
    return {};
  }

  const FileDescriptor file_;
  const bool numbered_;
};

}  // namespace

// Items of one byte, which says kind and size, and up to four bytes of data.
void read_hid_descriptor(std::span<const uint8_t> descriptor, HidDevice& device) {
  // Heads of items with the two size bits cleared, except Long, which is compared as a whole byte.
  enum Item : uint8_t {
    UsagePage = 0x04,
    ReportSize = 0x74,
    Input = 0x80,
    ReportId = 0x84,
    Output = 0x90,
    ReportCount = 0x94,
    Long = 0xFE
  };
  constexpr uint8_t kind_bits = 0xFC, longest = 0xFF;
  // Size and count hold until another item replaces them. Example: 75 08, 95 40, 81 02 sets size 8
  // and count 64 and adds 512 bits to input report 0, which makes an input length of 1 + 64 = 65.
  uint64_t size = 0, count = 0;
  uint32_t number = 0;
  std::map<uint32_t, uint64_t> inputs, outputs;  // bits by report number
  for (size_t at = 0; at < descriptor.size();) {
    const uint8_t head = descriptor[at++];
    // Comes before the size bits are read, which don't give the length of such an item. A length
    // byte and a tag byte follow, then the data, hence 2 plus the length.
    if (head == Long) {
      if (at < descriptor.size()) at += size_t{2} + descriptor[at];
      continue;
    }
    const size_t length = (head & 3) == 3 ? 4 : head & 3;
    // An item cut off at the end stops the walk; what was counted before it still holds.
    if (at + length > descriptor.size()) break;
    uint32_t value = 0;
    // Lowest byte first: 06 00 FF gives the usage page 0xFF00.
    for (size_t i = 0; i < length; ++i) value |= uint32_t{descriptor[at + i]} << (8 * i);
    at += length;
    switch (head & kind_bits) {
      case UsagePage:
        // The first page that isn't 0 stays; later ones don't replace it.
        if (!device.usage_page) device.usage_page = static_cast<uint16_t>(value);
        break;
      case ReportSize: size = std::min<uint64_t>(value, longest); break;
      case ReportCount: count = std::min<uint64_t>(value, longest_report); break;
      case ReportId:
        number = value;
        device.numbers_reports = true;
        break;
      case Input: inputs[number] += size * count; break;
      case Output: outputs[number] += size * count; break;
      default: break;
    }
  }
  // Rounds the bits up to whole bytes and adds one for the number, even where the device sends
  // none. Without reports the length is 0.
  const auto longest_of = [](const std::map<uint32_t, uint64_t>& reports) {
    uint64_t bits = 0;
    for (const auto& [_, length] : reports) bits = std::max(bits, length);
    return bits ? static_cast<size_t>(1 + (bits + 7) / 8) : 0;
  };
  device.input_length = longest_of(inputs);
  device.output_length = longest_of(outputs);
}

std::vector<HidDevice> list_hid_devices(const std::filesystem::path& folder) {
  std::vector<HidDevice> devices;
  std::error_code failed;
  // An error ends the walk, and the devices found so far are returned.
  for (std::filesystem::directory_iterator entry(folder, failed), end; !failed && entry != end; entry.increment(failed)) {
    const auto about = entry->path() / "device";
    std::error_code gone;
    HidDevice device;
    device.id = std::filesystem::canonical(about, gone).filename();
    device.file = "/dev/" + entry->path().filename().native();
    const auto names = read_file(about / "uevent");
    const auto descriptor = read_file(about / "report_descriptor");
    if (gone || !names || !descriptor) continue;  // pulled out just now
    unsigned bus = 0, vendor = 0, product = 0;
    const size_t line = names->find("HID_ID=");
    if (line == std::string::npos) continue;
    // The numbers are hexadecimal: HID_ID=0003:00001234:0000ABCD gives vendor 0x1234 and product
    // 0xABCD.
    if (std::sscanf(names->c_str() + line, "HID_ID=%x:%x:%x", &bus, &vendor, &product) != 3) continue;
    device.vendor = static_cast<uint16_t>(vendor);
    device.product = static_cast<uint16_t>(product);
    read_hid_descriptor({reinterpret_cast<const uint8_t*>(descriptor->data()), descriptor->size()}, device);
    devices.push_back(std::move(device));
  }
  std::ranges::sort(devices, {}, &HidDevice::id);
  return devices;
}

Result<std::shared_ptr<HidConnection>> open_hid_device(const HidDevice& device) {
  FileDescriptor file(open(device.file.c_str(), O_RDWR | O_CLOEXEC));
  if (!file && errno == EACCES) {
    return fail(tr("no permission (run tools/install-packages, then plug it in again)",
                   "không có quyền (hãy chạy tools/install-packages rồi cắm lại)"));
  }
  if (!file) return std::unexpected(system_error(errno));
  return std::make_shared<HidrawConnection>(std::move(file), device.numbers_reports);
}

}  // namespace zuno
