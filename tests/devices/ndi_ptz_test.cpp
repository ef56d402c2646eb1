#include "devices/ndi_ptz.h"

#include <gmock/gmock.h>
#include <stdlib.h>

#include <sstream>

#include "devices/ndi_library.h"
#include "devices/network_outputs.h"
#include "devices/standin.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

class NdiPtz : public testing::Test {
 protected:
  void SetUp() override {
    setenv("ZUNO_NDI_DLL", standin_ndi().c_str(), 1);
    load_ndi_runtime();
    ASSERT_TRUE(wait_for_ndi(60s));
    char host[128] = "";
    gethostname(host, sizeof host - 1);
    source_ = std::string(host) + " (Stage)";
    for (char& letter : source_) {
      // Only the host's part becomes upper case, as NDI names its sources; "(Stage)" stays as it
      // is.
      if (&letter < &source_[strlen(host)]) letter = char(toupper(letter));
    }
    camera_.name = "Left";
    // The spaces around the name must not keep the source from being found.
    camera_.host = "  " + source_ + " ";
    camera_.protocol = "ndi";
  }
  std::string steered() const {
    std::ifstream file(standin_.file("ptz"));
    std::stringstream text;
    text << file.rdbuf();
    return text.str();
  }

  const StandIn standin_;
  std::string source_;
  PtzCam camera_;
};

TEST_F(NdiPtz, CommandsBecomeThoseOfTheLibrary) {
  // Held until the end of the test, since the camera can be reached only while this output exists.
  const auto stage = *open_ndi_output("Stage", {320, 180, 25});
  // Moving sideways changes its sign, and values are held to their range: -2 becomes -1, and place
  // 150 becomes 99. Stopping takes two calls, one for moving and one for zooming.
  const struct {
    PtzCmd cmd;
    std::vector<std::string> lines;
  } cases[] = {
      {PtzMove{1, -2}, {"move -1.000000 -1.000000"}},
      {PtzZoom{0.5}, {"zoom 0.500000"}},
      {PtzStop{}, {"move 0.000000 0.000000", "zoom 0.000000"}},
      {PtzHome{}, {"look 0.000000 0.000000"}},
      {PtzRecall{150}, {"recall 99 1.000000"}},
      {PtzSave{7}, {"store 7"}},
      {PtzAutoFocus{}, {"focus"}},
  };
  std::string expected;
  for (const auto& [cmd, lines] : cases) {
    const auto sent = send_ndi_ptz_cmd(camera_, cmd);
    ASSERT_TRUE(sent) << sent.error().full();
    for (const std::string& line : lines) expected += source_ + ": " + line + "\n";
  }
  EXPECT_EQ(steered(), expected);
  // A command after this has to open a new link by itself.
  close_all_ndi_ptz_links();
  EXPECT_TRUE(send_ndi_ptz_cmd(camera_, PtzHome{}));
}

TEST_F(NdiPtz, SaysWhyACameraCannotBeSteered) {
  const std::string begin = "Camera Left: ";
  // Nothing sends under this name yet, so this has to come before the output is opened.
  EXPECT_EQ(send_ndi_ptz_cmd(camera_, PtzHome{}).error().text, begin + "NDI source '" + source_ + "' is not reachable");
  const auto stage = *open_ndi_output("Stage", {320, 180, 25});
  standin_.make_fault("no-ptz");
  EXPECT_EQ(send_ndi_ptz_cmd(camera_, PtzHome{}).error().text, begin + "'" + source_ + "' does not support NDI PTZ");
}

}  // namespace
}  // namespace zuno
