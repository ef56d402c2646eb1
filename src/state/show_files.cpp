/*
 * Walks through a cue or a show and opens to the pages the files it names. A show adds the cache
 * folder, then its cues, then the pictures and stingers of its outputs. Nothing is withdrawn here;
 * calls only add.
 */
#include "state/show_files.h"

#include "base/strings.h"
#include "platform/file_scope.h"
#include "state/data_dir.h"

namespace zuno {

namespace {

void allow_lut(const InputLayout& layout) {
  // Compared in lower case, so "LOOK.CUBE" counts too; a layout naming another kind of file opens
  // nothing.
  if (lower_ascii(path_extension(layout.lut)) == "cube") allow_file(layout.lut);
}

}  // namespace

void allow_cue_files(const Cue& cue) {
  allow_file(cue.source);
  if (cue.fallback_video) allow_file(*cue.fallback_video);
  if (cue.list) {
    for (const std::string& file : cue.list->files) allow_file(file);
  }
  if (cue.layout) allow_lut(*cue.layout);
  if (cue.layers) {
    for (const LayerCfg& layer : *cue.layers) allow_lut(layer.layout);
  }
  for (const LayerCfg& layer : cue.input_layers) allow_lut(layer.layout);
  // Only a sequence title names a folder of pictures; a `folder` that is no text is passed over.
  if (cue.title && (*cue.title)["template"] == Json("sequence")) {
    if (const std::string* folder = (*cue.title)["folder"].as_text()) allow_folder(*folder, false);
  }
}

void allow_show_files(const ShowFile& show) {
  allow_folder(data_subdir("cache").native(), true);
  for (const CuePtr& cue : show.cues) allow_cue_files(*cue);
  for (const OutputSettings& output : show.outputs) {
    for (const auto& file : {output.still_image, output.stinger, output.stinger2}) {
      if (file) allow_file(*file);
    }
  }
}

}  // namespace zuno
