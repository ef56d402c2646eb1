#pragma once

#include <memory>

#include "containers/container_writer.h"

namespace zuno {

// Motion JPEG and uncompressed sound. Files of any size: every further gigabyte is a part with its own index (OpenDML).
std::unique_ptr<ContainerWriter> make_avi_writer(const ContainerSettings& settings, WriteAt write);

}  // namespace zuno
