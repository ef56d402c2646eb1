#include <gmock/gmock.h>
#include <stdlib.h>

#include <filesystem>
#include <fstream>

#include "devices/library_search.h"
#include "devices/ndi_library.h"
#include "devices/omt_library.h"
#include "devices/standin.h"
#include "platform/process.h"

// What came of loading a library stays for the rest of the process: each of these tests needs one of its own, as ctest
// gives it.

namespace zuno {
namespace {

using testing::HasSubstr;

class Libraries : public testing::Test {
 protected:
  const StandIn standin_;
};

TEST_F(Libraries, OneThatCrashesWhenItLoadsEndsOnlyItsTrial) {
  standin_.make_fault("crash-load");
  const std::string missing = standin_.file("libnone.so");
  // The places are tried in this order: a missing file and a crash are passed over, and the third
  // is taken. libm stands for any library that loads.
  const std::vector<LibraryPlace> places{{"none", {missing}}, {"crashes", {standin_ndi()}}, {"good", {"libm.so.6"}}};
  const auto found = find_library("NDI", places);
  ASSERT_TRUE(found) << found.error().full();
  EXPECT_EQ(found->label, "good");
  // With no good place left, the crash is the reason given, not the missing file before it.
  const auto refused = find_library("NDI", {places[0], places[1]});
  ASSERT_FALSE(refused);
  EXPECT_THAT(refused.error().text, HasSubstr("crashed"));
  EXPECT_EQ(find_library("NDI", {places[0], {"nowhere", {"libnowhere.so"}}}).error().text, "");
}

TEST_F(Libraries, NdiIsCompleteAndTellsItsVersion) {
  setenv("ZUNO_NDI_DLL", standin_ndi().c_str(), 1);
  EXPECT_FALSE(ndi_send_api());
  EXPECT_FALSE(check_ndi_runtime());  // nothing is known yet
  load_ndi_runtime();
  ASSERT_TRUE(wait_for_ndi(std::chrono::seconds(60)));
  EXPECT_TRUE(ndi_send_api() && ndi_recv_api() && ndi_ptz_api());
  EXPECT_EQ(get_ndi_info(), "ZUNO_NDI_DLL - stand-in 1");
}

TEST_F(Libraries, AnNdiThatCannotSteerStillSendsAndReceives) {
  setenv("ZUNO_NDI_DLL", standin_old_ndi().c_str(), 1);
  load_ndi_runtime();
  ASSERT_TRUE(wait_for_ndi(std::chrono::seconds(60)));
  EXPECT_TRUE(ndi_send_api() && ndi_recv_api());
  EXPECT_EQ(ndi_ptz_api().error().text, "NDI Runtime is too old (missing NDIlib_recv_ptz_auto_focus)");
}

TEST_F(Libraries, NdiThatCannotStartSaysSo) {
  standin_.make_fault("refuse");
  setenv("ZUNO_NDI_DLL", standin_ndi().c_str(), 1);
  load_ndi_runtime();
  // The wait is over when the attempt has ended, even if it failed; success has to be asked for
  // separately.
  ASSERT_TRUE(wait_for_ndi(std::chrono::seconds(60)));
  EXPECT_EQ(check_ndi_runtime(), "NDI could not start on this computer (CPU not supported?)");
  EXPECT_FALSE(get_ndi_info());
}

TEST_F(Libraries, AChosenFileThatIsMissingIsNotReplacedByAnother) {
  setenv("ZUNO_NDI_DLL", "/nowhere/libndi.so.6", 1);
  setenv("NDI_RUNTIME_DIR_V6", std::filesystem::path(standin_ndi()).parent_path().c_str(), 1);
  load_ndi_runtime();
  ASSERT_TRUE(wait_for_ndi(std::chrono::seconds(60)));
  EXPECT_EQ(check_ndi_runtime(), "ZUNO_NDI_DLL: /nowhere/libndi.so.6 not found");
}

TEST_F(Libraries, OmtFindsItsCodecLibraryInTheSameFolder) {
  const std::string folder = standin_.file("data/lib/omt");
  std::filesystem::create_directories(folder);
  std::filesystem::copy(standin_omt(), folder);
  std::filesystem::copy(standin_vmx(), folder);
  // No file is chosen here, so the library has to be found in lib/omt below the data folder.
  setenv("ZUNO_DATA_DIR", standin_.file("data").c_str(), 1);
  load_omt_library();
  ASSERT_TRUE(wait_for_omt(std::chrono::seconds(60)));
  EXPECT_TRUE(omt_api()) << *check_omt_runtime();
  EXPECT_EQ(get_omt_info(), "Zuno - " + folder + "/libomt.so");
}

TEST_F(Libraries, OmtWithoutItsCodecLibrarySaysWhatIsMissingAndWhereItBelongs) {
  // Only one of the two libraries is copied, so the other is missing beside it. The error has to
  // name that path and also the folder where both belong.
  const std::string lonely = standin_.file("libomt.so");
  std::filesystem::copy(standin_omt(), lonely);
  setenv("ZUNO_DATA_DIR", standin_.file("data").c_str(), 1);
  setenv("ZUNO_OMT_DLL", lonely.c_str(), 1);
  load_omt_library();
  ASSERT_TRUE(wait_for_omt(std::chrono::seconds(60)));
  EXPECT_THAT(omt_api().error().text, testing::AllOf(HasSubstr("(" + standin_.file("libvmx.so") + " is missing)"),
                                                     HasSubstr("must be in " + standin_.file("data/lib/omt"))));
}

}  // namespace
}  // namespace zuno
