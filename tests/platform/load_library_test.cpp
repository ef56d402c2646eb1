/*
 * Gives load_library lists in which some names are empty, missing or damaged, and checks which one
 * it settles on and how it words a refusal.
 */
#include "platform/load_library.h"

#include <gmock/gmock.h>

#include <fstream>

#include "temporary_folder.h"

namespace zuno {

TEST(LoadLibrary, TakesTheFirstThatLoadsAndSaysWhatIsWrongWithTheOthers) {
  const TemporaryFolder folder;
  const std::string damaged = folder / "libdamaged.so", missing = folder / "libmissing.so";
  std::ofstream(damaged) << "this is no library, and long enough to be looked at as one by the system's loader......";

  const auto library = load_library({"", missing, damaged, "libm.so.6"});
  ASSERT_TRUE(library) << library.error().full();
  EXPECT_EQ(library->name(), "libm.so.6");
  EXPECT_EQ(library->function<double(double)>("sqrt")(9), 3);
  EXPECT_EQ(library->function<void()>("no_such_function"), nullptr);

  const auto refused = load_library({missing, damaged});
  ASSERT_FALSE(refused);
  // A missing candidate goes unmentioned as soon as another was found and would not load; "not
  // found" is the answer when there was nothing to load at all.
  EXPECT_THAT(refused.error().full(), testing::AllOf(testing::HasSubstr(damaged + ": "), testing::Not(testing::HasSubstr(missing))));
  EXPECT_EQ(load_library({missing}).error().full(), "not found: " + missing);
}

}  // namespace zuno
