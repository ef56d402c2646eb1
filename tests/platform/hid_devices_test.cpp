/*
 * Lists HID devices from a copy of the system's folders, made in a temporary place, and reads
 * report descriptors. Each entry of the class folder links to a device folder, whose uevent file
 * gives the numbers and whose descriptor gives the report lengths. Entries that cannot be
 * understood are left out of the list, and a descriptor that is cut short must do no harm.
 */
#include "platform/hid_devices.h"

#include <gtest/gtest.h>

#include <fstream>

#include "temporary_folder.h"

namespace zuno {
namespace {

// As the panels themselves say it: the page of consumer controls, then reports of so many bytes.
constexpr uint8_t numbered[] = {0x05, 0x0c, 0x09, 0x01, 0xa1, 0x01, 0x15, 0x00, 0x26, 0xff, 0x00, 0x75, 0x08, 0x85, 0x01,
                                0x0a, 0x00, 0xff, 0x96, 0xff, 0x01, 0x81, 0x02, 0x85, 0x02, 0x0a, 0x00, 0xff, 0x96, 0xff,
                                0x03, 0x91, 0x02, 0x85, 0x03, 0x0a, 0x00, 0xff, 0x95, 0x1f, 0xb1, 0x04, 0xc0};
constexpr uint8_t plain[] = {0x05, 0x0c, 0x09, 0x01, 0xa1, 0x01, 0x75, 0x08, 0x95, 0x20, 0x81, 0x02,
                             0x95, 0x23, 0x91, 0x02, 0x05, 0x08, 0xc0};

TEST(HidDevices, AreListedAsTheSystemDescribesThem) {
  const TemporaryFolder folder;
  // Makes one device the way sysfs shows it: the files lie in the device's folder, and the class
  // entry reaches them through a link named "device".
  const auto add = [&](const std::string& name, const std::string& id, const std::string& numbers, std::span<const uint8_t> descriptor) {
    std::filesystem::create_directories(folder / "devices" / id);
    std::filesystem::create_directories(folder / "class" / name);
    std::filesystem::create_directory_symlink(folder / "devices" / id, folder / "class" / name / "device");
    std::ofstream(folder / "devices" / id / "uevent") << "DRIVER=hid-generic\nHID_ID=" << numbers << "\nHID_NAME=Panel\n";
    std::ofstream(folder / "devices" / id / "report_descriptor")
        .write(reinterpret_cast<const char*>(descriptor.data()), static_cast<std::streamsize>(descriptor.size()));
  };
  add("hidraw1", "0003:0FD9:0080.0002", "0003:00000FD9:00000080", numbered);
  add("hidraw0", "0003:05F3:0405.0007", "0003:000005F3:00000405", plain);
  // This entry has no readable numbers and the next has no device behind it, so two of the four
  // remain.
  add("hidraw2", "0003:05F3:0405.0008", "no numbers", plain);
  std::filesystem::create_directories(folder / "class" / "hidraw3");  // being pulled out

  const auto devices = list_hid_devices(folder / "class");
  ASSERT_EQ(devices.size(), 2);
  // hidraw1 was made before hidraw0 but is expected after it: the list goes by name, not by the
  // order of creation.
  const HidDevice &keys = devices[0], &deck = devices[1];
  EXPECT_EQ(deck.id, "0003:0FD9:0080.0002");
  EXPECT_EQ(deck.file, "/dev/hidraw1");
  // The numbers in uevent are hexadecimal with leading zeros: 00000FD9 becomes 0x0FD9.
  EXPECT_EQ(std::tuple(deck.vendor, deck.product, deck.usage_page), std::tuple(0x0FD9, 0x0080, 0x0C));
  EXPECT_EQ(std::tuple(deck.input_length, deck.output_length, deck.numbers_reports), std::tuple(512, 1024, true));
  EXPECT_EQ(std::tuple(keys.vendor, keys.product, keys.usage_page), std::tuple(0x05F3, 0x0405, 0x0C));
  EXPECT_EQ(std::tuple(keys.input_length, keys.output_length, keys.numbers_reports), std::tuple(33, 36, false));
  EXPECT_TRUE(list_hid_devices(folder / "missing").empty());
}

TEST(HidDevices, ADescriptorMayEndAnywhere) {
  const std::vector<uint8_t> whole(std::begin(numbered), std::end(numbered));
  for (size_t length = 0; length < whole.size(); ++length) {
    // A fresh vector of just this length, instead of a view into the whole, lets a memory checker
    // notice a read past the end.
    const std::vector<uint8_t> cut(whole.begin(), whole.begin() + static_cast<ptrdiff_t>(length));  // its end is the memory's
    HidDevice device;
    read_hid_descriptor(cut, device);
    // 512 is what the whole descriptor gives; no shortened one, from 0 bytes up to one byte less
    // than the whole, may claim more.
    EXPECT_LE(device.input_length, 512);
  }
}

}  // namespace
}  // namespace zuno
