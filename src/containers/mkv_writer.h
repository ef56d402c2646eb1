#pragma once

#include "containers/container_writer.h"

namespace zuno {

// Matroska, in clusters of half a second.
std::unique_ptr<ContainerWriter> make_mkv_writer(const ContainerSettings& settings, WriteAt write);

}  // namespace zuno
