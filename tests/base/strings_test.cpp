/*
 * Checks the trimming, lowering, repairing and splitting of text, including Unicode blanks, bytes
 * that are not UTF-8 and unusual file names.
 */
#include "base/strings.h"

#include <gtest/gtest.h>

namespace zuno {

TEST(Strings, TrimsEveryKindOfWhiteSpace) {
  EXPECT_EQ(trimmed(" \t\u00a0Màn 1\u3000\n"), "Màn 1");
  EXPECT_TRUE(is_blank("\u2003\u2028"));
  EXPECT_EQ(trimmed("\xff x "), "\xff x");  // a file name that is no text stays as it is
}

TEST(Strings, LowersVietnameseAndKeepsWhatIsNoText) {
  // A capital sigma at the end of a word becomes ς, elsewhere σ.
  EXPECT_EQ(lower_case("CHƯƠNG TRÌNH ΣΑΣ"), "chương trình σας");
  EXPECT_EQ(valid_utf8("a\xff\xe2\x82z"), "a\uFFFD\uFFFDz");
}

TEST(Strings, SplitsFileNames) {
  struct Case {
    std::string_view path, stem, extension;
  };
  // A leading dot belongs to the stem, and a backslash separates folders too.
  for (const Case& c : {Case{"/a.b/show.v2.zushow", "show.v2", "zushow"}, Case{"C:\\x\\deck.PPTX", "deck", "PPTX"},
                        Case{"/x/.mp4", ".mp4", ""}, Case{"/x/..", "..", ""}, Case{"name", "name", ""},
                        Case{"/x/end.", "end", ""}}) {
    EXPECT_EQ(path_stem(c.path), c.stem) << c.path;
    EXPECT_EQ(path_extension(c.path), c.extension) << c.path;
  }
}

}  // namespace zuno
