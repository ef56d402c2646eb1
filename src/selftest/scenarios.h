#pragma once

#include "base/result.h"
#include "selftest/step.h"

// The operator's stories, one function each; the table in self_test.cpp names their switches. An error ends a story.
namespace zuno::scenario {

// scenarios/video.cpp
Result<> play(Step& step);
Result<> video_fade(Step& step);
Result<> marks(Step& step);
Result<> conversion(Step& step);

// scenarios/pictures.cpp
Result<> lut(Step& step);
Result<> effects(Step& step);

}  // namespace zuno::scenario
