#pragma once

#include "containers/container_writer.h"

namespace zuno {

// MP4 and MOV. The file grows in fragments of half a second, each complete in itself. At the end the whole stretch of
// fragments is declared to be plain media data and one full index is put behind it: the file then seeks well
// everywhere, and no second pass over it is needed.
std::unique_ptr<ContainerWriter> make_mp4_writer(const ContainerSettings& settings, WriteAt write);

}  // namespace zuno
