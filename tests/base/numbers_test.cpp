/*
 * Checks which spellings of numbers are accepted, with blanks and a leading plus allowed, and that
 * the whole text must be a number.
 */
#include "base/numbers.h"

#include <gtest/gtest.h>

#include <cmath>

namespace zuno {
namespace {

TEST(Numbers, AreReadAsPeopleAndDesksWriteThem) {
  EXPECT_EQ(read_unsigned(" +3 "), 3u);
  EXPECT_EQ(read_unsigned("4294967295"), 4294967295u);
  // 4294967296 is one more than 32 bits hold and is refused, not wrapped to 0.
  for (const char* text : {"", "+", "-", "-1", "++1", "3a", "1.0", "4294967296"}) EXPECT_FALSE(read_unsigned(text)) << text;

  struct Case {
    const char* text;
    double number;
  };
  for (const auto& [text, number] : {Case{" 1e2 ", 100}, Case{"+12.5", 12.5}, Case{"-3", -3}, Case{".5", 0.5}, Case{"1.", 1},
                                     Case{"inf", INFINITY}, Case{"-1e999", -INFINITY}, Case{"1e-999", 0}}) {
    EXPECT_EQ(read_decimal(text), number) << text;
  }
  // NaN equals nothing, itself included, so the table above cannot hold it.
  EXPECT_TRUE(std::isnan(*read_decimal("nan")));
  for (const char* text : {"", "+", "+-1", "1,5", "0x10", "1 2", "nan(1)", "loud"}) EXPECT_FALSE(read_decimal(text)) << text;
}

}  // namespace
}  // namespace zuno
