#pragma once

#include "containers/container_writer.h"

namespace zuno {

// MP4 and MOV. The file grows in fragments of half a second, each complete in itself (growing_movie.h).
std::unique_ptr<ContainerWriter> make_mp4_writer(const ContainerSettings& settings, WriteAt write);

}  // namespace zuno
