#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdio>

// Ends like the program does: at once, without taking apart what its long-lived threads still use.
int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  const int result = RUN_ALL_TESTS();
  std::fflush(nullptr);
  _exit(result);
}
