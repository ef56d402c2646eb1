/*
 * Checks how a name pattern, a part number and a moment become a file name, and how an Annex B
 * byte stream is cut into its units.
 */
#include <gtest/gtest.h>

#include "containers/annexb.h"
#include "containers/file_names.h"

namespace zuno {
namespace {

TEST(FileNames, TemplatesBecomeSafeNames) {
  // Months count from 0 and years from 1900, so this is 7 March 2026, in local time whatever the
  // zone.
  std::tm day{.tm_sec = 9, .tm_min = 5, .tm_hour = 18, .tm_mday = 7, .tm_mon = 2, .tm_year = 126, .tm_isdst = -1};
  std::time_t now = std::mktime(&day);
  std::string long_name = "a", cut_name = "a";
  // Each "ễ" is three bytes in UTF-8: 301 bytes go in and 1 + 79 * 3 = 238 come out, with no
  // character cut in half.
  for (int i = 0; i < 100; ++i) long_name += "ễ";
  for (int i = 0; i < 79; ++i) cut_name += "ễ";
  struct Case {
    std::string pattern, name;
  };
  for (const auto& [pattern, name] : {
           Case{"", "Zuno_2026-03-07_18-05-09"},
           Case{"  Show_{part}  ", "Show_012"},
           Case{"../../etc/{date}", ".._.._etc_2026-03-07"},
           Case{"a\"b*c:d<e>f?g\\h|i\x01j\x7fk\xc2\x85l", "a_b_c_d_e_f_g_h_i_j_k_l"},
           Case{"Lễ khai mạc {part}{part}", "Lễ khai mạc 012012"},
           Case{long_name, cut_name},  // no file system takes it whole
       }) {
    EXPECT_EQ(expand_name_template(pattern, 12, now), name);
  }
}

TEST(FileNames, FollowACorrectedTimeZone) {
  setenv("TZ", "UTC", 1);
  EXPECT_EQ(expand_name_template("{time}", 0, 0), "00-00-00");
  // POSIX counts the offset westwards, so UTC-7 lies seven hours east of UTC.
  setenv("TZ", "UTC-7", 1);
  EXPECT_EQ(expand_name_template("{time}", 0, 0), "07-00-00");
  unsetenv("TZ");
}

TEST(AnnexB, SplitsAtBothStartCodes) {
  auto split = [](std::vector<uint8_t> bytes) {
    std::vector<std::vector<uint8_t>> out;
    for (ByteSpan nal : split_annexb_nals(bytes)) out.emplace_back(nal.begin(), nal.end());
    return out;
  };
  using Nals = std::vector<std::vector<uint8_t>>;
  EXPECT_EQ(split({0, 0, 0, 1, 0x67, 0xaa, 0, 0, 1, 0x68, 0xbb, 0, 0}), (Nals{{0x67, 0xaa}, {0x68, 0xbb, 0, 0}}));
  // Bytes before the first start code are dropped, and so are surplus zeros before a later one.
  EXPECT_EQ(split({9, 0, 0, 1, 0x65, 1, 0, 0, 0, 0, 1, 0x41}), (Nals{{0x65, 1}, {0x41}}));
  EXPECT_EQ(split({0, 0, 1}), Nals{});
  EXPECT_EQ(split({1, 2}), Nals{});
}

}  // namespace
}  // namespace zuno
