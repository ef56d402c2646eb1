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

// scenarios/playback.cpp
Result<> video_quality(Step& step);
Result<> picture_delay(Step& step);

// scenarios/pictures.cpp
Result<> lut(Step& step);
Result<> effects(Step& step);
Result<> luma(Step& step);
Result<> input_layers(Step& step);
Result<> layout(Step& step);
Result<> advanced(Step& step);

// scenarios/overlays.cpp
Result<> overlay(Step& step);
Result<> overlay_with_layers(Step& step);
Result<> overlay_transition(Step& step);

// scenarios/switching.cpp
Result<> transitions(Step& step);
Result<> merge(Step& step);
Result<> tbar(Step& step);
Result<> stale(Step& step);

// scenarios/recording.cpp
Result<> mkv(Step& step);
Result<> hevc(Step& step);
Result<> two_qualities(Step& step);
Result<> clean_feed(Step& step);
Result<> hidden_sources(Step& step);
Result<> several_sounds(Step& step);

// scenarios/documents.cpp
Result<> pdf(Step& step);
Result<> pdf_benchmark(Step& step);
Result<> next_key(Step& step);
Result<> error_page(Step& step);

// scenarios/console.cpp
Result<> views(Step& step);
Result<> general_options(Step& step);
Result<> leave_full_screen(Step& step);
Result<> new_monitor(Step& step);
Result<> file_lists(Step& step);
Result<> multi_layer(Step& step);
Result<> quit(Step& step);

// scenarios/network_inputs.cpp
Result<> network_inputs(Step& step);
Result<> rtmp_input(Step& step);
Result<> camera_input(Step& step);
Result<> stream_input(Step& step);

// scenarios/full_run.cpp
Result<> full_run(Step& step);

}  // namespace zuno::scenario
