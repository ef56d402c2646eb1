#pragma once

#include <functional>
#include <memory>

#include "cast/start_pipeline.h"
#include "containers/recording_writer.h"

namespace zuno {

// When a recording goes on in a new file; 0 = never.
struct SplitLimits {
  uint64_t secs = 0, bytes = 0;
};

// One recording, from its packets to its files.
struct RecordingJob {
  Receiver<PipelineMessage> packets;
  std::unique_ptr<RecordingWriter> writer;  // of part 1
  RecordingTarget target;
  SplitLimits split;
  std::shared_ptr<std::atomic<bool>> stop;
  SharedStatus status;
};

// Makes the first file, in the encoding that the pipeline has, and answers the work that fills it and those after it. For
// start_pipeline.
Result<std::function<void()>> open_recording(RecordingTarget target, SplitLimits split, PipelineParts parts);

// The body of the thread "zuno-rec". Ends when the recording is stopped, or when no file can be written any more; the
// status then says which.
void run_recording_thread(RecordingJob job);

}  // namespace zuno
