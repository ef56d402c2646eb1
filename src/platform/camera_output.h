#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "base/result.h"
#include "platform/encoded_media.h"

namespace zuno {

// A camera made of our own pictures, which other programs on this computer open like any other: video calls show
// Program by it. It needs PipeWire.
class CameraOutput {
 public:
  // `name` is what the others list. Fails when PipeWire does not run; may wait a moment for it.
  static Result<std::unique_ptr<CameraOutput>> open(const std::string& name, uint32_t width, uint32_t height, uint32_t fps);
  virtual ~CameraOutput() = default;

  // A program looks at present. Pictures shown without one go nowhere.
  virtual bool is_watched() const = 0;
  // PipeWire has ended: open another one.
  virtual bool is_lost() const = 0;
  // NV12 in the camera's size. Never waits for those who look.
  virtual void show(SharedBytes picture) = 0;
};

// Whether there is a PipeWire that would take a camera. May wait a moment.
bool offers_camera_output();

}  // namespace zuno
