/*
 * Seals texts under a key file in the configuration folder and checks what comes back when the
 * sealed text, the key or the folder is not as it was. The fixture points XDG_CONFIG_HOME at an
 * empty temporary folder. Two tests point it elsewhere midway, which works only if the place is
 * looked up again after the change.
 */
#include "platform/secrets.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "base/log.h"
#include "temporary_folder.h"

namespace zuno {
namespace {

class Secrets : public testing::Test {
 protected:
  Secrets() { setenv("XDG_CONFIG_HOME", config.path().c_str(), 1); }
  ~Secrets() override {
    unsetenv("XDG_CONFIG_HOME");
    // A test's sink may refer to a local string of that test, which is gone by now.
    set_log_sink({});
  }
  TemporaryFolder config;
};

TEST_F(Secrets, OpenOnlyWhole) {
  const std::string secret = "khóa luồng 🎬 live_123";
  const std::string sealed = seal_secret(secret);
  ASSERT_TRUE(sealed.starts_with("dpapi:"));
  EXPECT_EQ(unseal_secret(sealed), secret);
  EXPECT_NE(seal_secret(secret), sealed);  // equal secrets do not show

  std::string upper = sealed;
  // The prefix "dpapi:" takes up 0 to 5, so only the digits behind it change case.
  for (size_t i = 6; i < upper.size(); ++i) upper[i] = static_cast<char>(toupper(upper[i]));
  EXPECT_EQ(unseal_secret(upper), secret);

  std::string changed = sealed;
  changed[40] = changed[40] == '0' ? '1' : '0';
  for (const std::string& broken : {changed, sealed.substr(0, sealed.size() - 1), sealed.substr(0, 20), std::string("dpapi:"),
                                    std::string("dpapi:zz")}) {
    EXPECT_EQ(unseal_secret(broken), "") << broken;
    EXPECT_TRUE(is_secret_lost(broken));
  }
}

TEST_F(Secrets, EmptyAndPlainTextsStayWhatTheyAre) {
  EXPECT_EQ(seal_secret(""), "");
  EXPECT_EQ(unseal_secret(""), "");
  EXPECT_EQ(unseal_secret("plain key of an older version"), "plain key of an older version");
  EXPECT_FALSE(is_secret_lost(""));
  // With nothing to seal, no key is made, and not even its folder.
  EXPECT_FALSE(std::filesystem::exists(config / "Zuno"));
}

TEST_F(Secrets, KeyIsThisUsersAlone) {
  const std::string sealed = seal_secret("x");
  struct stat info {};
  ASSERT_EQ(stat((config / "Zuno/sealing.key").c_str(), &info), 0);
  EXPECT_EQ(info.st_mode & 0777, 0600u);
  EXPECT_EQ(info.st_size, 32);
  // The key is the one entry: no half-written file stays beside it.
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(config / "Zuno"), {}), 1);

  TemporaryFolder another_user;
  setenv("XDG_CONFIG_HOME", another_user.path().c_str(), 1);
  EXPECT_TRUE(is_secret_lost(sealed));
  EXPECT_FALSE(std::filesystem::exists(another_user / "Zuno"));  // looking makes no key
}

TEST_F(Secrets, SealingWithoutAKeyGivesNothingAndSaysSo) {
  // Nothing can be created under /proc, even by root, so no key can be made here.
  setenv("XDG_CONFIG_HOME", "/proc/nowhere", 1);
  std::string logged;
  set_log_sink([&](LogLevel, std::string_view, std::string_view message) { logged = message; });
  EXPECT_EQ(seal_secret("x"), "");
  EXPECT_NE(logged.find("cannot seal"), std::string::npos);
}

}  // namespace
}  // namespace zuno
