/*
 * Checks how a list of cues is widened by the inputs that belong to the cameras they steer, and
 * how a camera is looked up by a key. The first test builds a small show in which cues refer to
 * each other by virtual_of or by a trigger, the second tries keys on a bare list.
 */
#include "model/ptz_inputs.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace zuno {
namespace {

using testing::ElementsAre;

TEST(PtzInputs, AMicrophoneFollowsItsCameraWhereverItLooks) {
  ShowFile show;
  const auto add = [&](uint8_t id, std::vector<Trigger> triggers = {}, std::optional<Uuid> virtual_of = {}) {
    auto cue = std::make_shared<Cue>();
    cue->id = Uuid{{id}};
    cue->source = id < 10 ? "camera" : "slides.pdf";
    cue->triggers = std::move(triggers);
    cue->opts.virtual_of = virtual_of;
    show.cues.push_back(cue);
    return cue->id;
  };
  // The trigger says "stage" and the camera "Stage": capitals make no difference, and that
  // camera's last field names `own`.
  const Uuid own = add(1), preset = add(2, {{"pvw", "ptzrecall", "stage", "1", 0}});
  const Uuid copy = add(3, {}, preset), other = add(4, {{"pvw", "PTZRecall", "Roof", "1", 0}});
  const Uuid slides = add(10, {{"pvw", "PTZHome", "a", "", 0}});  // send the camera somewhere, and do not show it
  show.ptz = {{"a", "Stage", "host", 0, "", 1, own.text()}, {"b", "Roof", "host", 0, "", 1, ""}};

  EXPECT_THAT(with_own_inputs_of_cameras(show, {own}), ElementsAre(own));
  EXPECT_THAT(with_own_inputs_of_cameras(show, {preset}), ElementsAre(preset, own));
  // Two steps are followed: the copy leads to its preset, and the trigger of the preset to the
  // camera's own input.
  EXPECT_THAT(with_own_inputs_of_cameras(show, {copy}), ElementsAre(copy, preset, own));
  for (const Uuid& each : {other, slides}) EXPECT_THAT(with_own_inputs_of_cameras(show, {each}), ElementsAre(each));
}

TEST(PtzInputs, CamerasAreFoundInTheOrderOfTheList) {
  const std::vector<PtzCam> cameras{{"a", "b", "", 0, "", 1, ""}, {"b", "Stage", "", 0, "", 1, ""}};
  // "b" is the second field of the first camera and the first field of the second, and list order
  // decides. "A" finds nothing because the first field is compared with its capitals.
  const std::vector<std::pair<const char*, const PtzCam*>> cases{
      {"b", &cameras[0]}, {" STAGE ", &cameras[1]}, {"", &cameras[0]}, {"A", nullptr}, {"roof", nullptr}};
  for (const auto& [key, wanted] : cases) EXPECT_EQ(find_ptz_camera(cameras, key), wanted) << key;
  EXPECT_EQ(find_ptz_camera({}, ""), nullptr);
}

}  // namespace
}  // namespace zuno
