#pragma once

#include "model/show.h"

namespace zuno {

// Lets the pages load the files that a cue or a whole show names: media, fallback videos, stills, stingers,
// lookup tables, the pictures of image sequences. Before a page is told of a new file, call this (the autosave
// does): a page that was refused a lookup table does not ask again.
void allow_cue_files(const Cue& cue);
void allow_show_files(const ShowFile& show);

}  // namespace zuno
