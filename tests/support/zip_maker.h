/*
 * Builds the bytes of a ZIP file in memory. Each member adds its header, name and content to the
 * file and a line to a separate directory, which is put behind the members and followed by the
 * closing record.
 */
#pragma once

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace zuno {

// A ZIP archive of members that are stored as they are, as test data.
inline std::string make_zip(const std::vector<std::pair<std::string, std::string>>& members) {
  // Writes the lowest byte first, as ZIP wants it: 0x800 in 2 bytes becomes 00 08.
  const auto number = [](std::string& out, uint64_t value, int bytes) {
    for (int i = 0; i < bytes; ++i) out += static_cast<char>(value >> (8 * i));
  };
  // CRC-32, worked out bit by bit without a table.
  const auto checksum = [](const std::string& bytes) {
    uint32_t crc = ~0u;
    for (unsigned char byte : bytes) {
      crc ^= byte;
      for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? 0xEDB88320 : 0);
    }
    return ~crc;
  };
  std::string file, directory;
  for (const auto& [name, bytes] : members) {
    std::string common;  // what the member's header and its line in the directory share
    number(common, 20, 2);
    number(common, 0x800, 2);  // the name is UTF-8
    // Method 0 means stored, which is why the two sizes below are equal.
    number(common, 0, 2);
    number(common, 0, 4);
    number(common, checksum(bytes), 4);
    number(common, static_cast<uint32_t>(bytes.size()), 4);
    number(common, static_cast<uint32_t>(bytes.size()), 4);
    number(common, static_cast<uint32_t>(name.size()), 2);
    number(common, 0, 2);
    directory += std::string("PK\1\2", 4);
    number(directory, 20, 2);
    directory += common;
    number(directory, 0, 2 + 2 + 2);
    number(directory, 0, 4);
    // Where the member's header starts, so it must be taken before the member is appended. After a
    // first member "a.png" with content "x" the second starts at 30 + 5 + 1 = 36.
    number(directory, static_cast<uint32_t>(file.size()), 4);
    directory += name;
    file += std::string("PK\3\4", 4) + common + name + bytes;
  }
  // Taken before the directory is appended, since the closing record has to point at its
  // beginning.
  const auto start = static_cast<uint32_t>(file.size());
  file += directory + std::string("PK\5\6", 4);
  number(file, 0, 4);
  number(file, static_cast<uint32_t>(members.size()), 2);
  number(file, static_cast<uint32_t>(members.size()), 2);
  number(file, static_cast<uint32_t>(directory.size()), 4);
  number(file, start, 4);
  number(file, 0, 2);
  return file;
}

}  // namespace zuno
