/*
 * Pins down how JSON text is read and written: parse_json turns text into a value or into an error
 * with a reason and a place, while dump and append_json_float turn values back into text. The
 * number cases pass through both directions, so one line checks reader and writer together.
 * Expected strings are exact, down to key order, escapes and the wording of errors.
 */
#include "base/json.h"

#include <gtest/gtest.h>

#include <cmath>
#include <limits>

namespace zuno {
namespace {

TEST(Json, KeepsKindAndValueOfNumbers) {
  struct Case {
    const char* text;
    const char* written;
  };
  // An integer keeps its kind up to both ends of the 64-bit range, and a number with a point or an
  // exponent stays a float: 100 and 100.0 come back different, 1e5 as 100000.0. What is too large
  // for a double becomes the largest finite one with its sign, what is too small becomes 0.0.
  for (const Case& c : std::initializer_list<Case>{{"100", "100"},
                                                   {"100.0", "100.0"},
                                                   {"-1", "-1"},
                                                   {"18446744073709551615", "18446744073709551615"},
                                                   {"-9223372036854775808", "-9223372036854775808"},
                                                   {"0.1", "0.1"},
                                                   {"1e5", "100000.0"},
                                                   {"1E+20", "1e20"},
                                                   {"12345678.5", "12345678.5"},
                                                   {"1.5e-7", "1.5e-7"},
                                                   {"0.00012", "0.00012"},
                                                   {"-0.5", "-0.5"},
                                                   {"1e999", "1.7976931348623157e308"},
                                                   {"-0.001e999", "-1.7976931348623157e308"},
                                                   {"1e-999", "0.0"},
                                                   {"0e99999999999999999999", "0.0"}}) {
    auto value = parse_json(c.text);
    ASSERT_TRUE(value) << c.text << ": " << value.error().text;
    EXPECT_EQ(value->dump(), c.written);
  }
}

TEST(Json, WritesShortestFloatsOfTheirWidth) {
  auto written = [](auto value) {
    std::string out;
    append_json_float(out, value);
    return out;
  };
  EXPECT_EQ(written(0.1f), "0.1");
  EXPECT_EQ(written(static_cast<double>(0.1f)), "0.10000000149011612");
  EXPECT_EQ(written(-3.2f), "-3.2");
  EXPECT_EQ(written(16777216.0f), "16777216.0");
  EXPECT_EQ(written(1e15), "1000000000000000.0");
  EXPECT_EQ(written(1e20f), "1e20");
  EXPECT_EQ(written(-0.0), "-0.0");
  EXPECT_EQ(written(std::nan("")), "null");
  EXPECT_EQ(written(-std::numeric_limits<float>::infinity()), "null");
  // Steps through about 37 powers of ten; each value must come back exactly. The fallback 0 equals
  // none of them, so a value that is no number fails too.
  for (double value = 1.2345678901234567e-12; value < 1e25; value *= 7.3) {
    EXPECT_EQ(parse_json(written(value))->number_or(0), value);
  }
}

TEST(Json, EscapesOnlyWhatMustBe) {
  EXPECT_EQ(Json("Tiếng Việt / \"a\" \\ \b\f\n\r\t\x01\x7f").dump(),
            "\"Tiếng Việt / \\\"a\\\" \\\\ \\b\\f\\n\\r\\t\\u0001\x7f\"");
  // The byte 0xff cannot occur in UTF-8; U+FFFD, three bytes long, takes its place.
  EXPECT_EQ(Json("broken \xff name").dump(), "\"broken \xEF\xBF\xBD name\"");
  EXPECT_EQ(*parse_json(R"("\u00e9\ud83c\udfac\/")")->as_text(), "é🎬/");
}

TEST(Json, SortsKeysAndKeepsTheLaterOfTwo) {
  // Keys sort by their bytes: after the common `loop`, `V` (0x56) comes before `e` (0x65), which
  // an order that ignores case would turn round.
  EXPECT_EQ(parse_json(R"({"looped":1,"loopVideo":[],"a":{"z":null,"b":true},"looped":2})")->dump(),
            R"({"a":{"b":true,"z":null},"loopVideo":[],"looped":2})");
}

TEST(Json, SaysWhyAndWhereReadingStopped) {
  struct Case {
    const char* text;
    const char* reason;
  };
  // Lines count from 1 and columns count bytes: the closing quote after \xc0\x80 is column 4.
  // Column 0 means that nothing of the line was read yet.
  for (const Case& c : std::initializer_list<Case>{
           {"", "the text ends where a value should stand at line 1 column 0"},
           {"{\n \"a\": 1,\n}", "trailing comma at line 3 column 1"},
           {"[1 2]", "expected `,` or `]` at line 1 column 4"},
           {"{} x", "trailing characters at line 1 column 4"},
           {"[01]", "invalid number at line 1 column 2"},
           {"[1.]", "invalid number at line 1 column 3"},
           {"[nan]", "expected a value at line 1 column 2"},
           {"\"\\ud800\"", "half a surrogate pair stands alone at line 1 column 7"},
           {"\"a\nb\"", "a control character stands in a string at line 2 column 0"},
           {"\"\xc0\x80\"", "a string is not valid UTF-8 at line 1 column 4"},
           {"{\"a\":1", "the text ends inside an object at line 1 column 6"}}) {
    auto value = parse_json(c.text);
    ASSERT_FALSE(value) << c.text;
    EXPECT_EQ(value.error().text, c.reason) << c.text;
  }
}

TEST(Json, RefusesDeepNestingWithoutHarm) {
  auto nested = [](size_t depth) { return std::string(depth, '[') + std::string(depth, ']'); };
  EXPECT_TRUE(parse_json(nested(128)));
  EXPECT_FALSE(parse_json(nested(129)));
  // Unclosed brackets are an error anyway; what counts is that the reader returns instead of
  // exhausting the stack.
  EXPECT_FALSE(parse_json(std::string(10'000'000, '[')));
}

}  // namespace
}  // namespace zuno
