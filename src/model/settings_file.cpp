/*
 * Builds the default settings and moves settings between memory and their file. Loading and
 * writing work together through marks kept by path: a failed load marks the file as damaged, a
 * later write calls keep_damaged() before replacing it, and a success on either side clears the
 * mark.
 */
#include "model/settings_file.h"

#include "base/record.h"
#include "model/atomic_file.h"
#include "model/cast_config.h"
#include "model/damaged_files.h"

namespace zuno {

Hotkeys default_hotkeys() {
  return {
      {Action::Take, {"Enter", "F12"}},
      {Action::NextStep, {"ArrowRight", "Space", "PageDown"}},
      {Action::PrevStep, {"ArrowLeft", "PageUp"}},
      {Action::NextItem, {"Ctrl+ArrowRight"}},
      {Action::PrevItem, {"Ctrl+ArrowLeft"}},
      {Action::PreviewNext, {"ArrowDown"}},
      {Action::PreviewPrev, {"ArrowUp"}},
      {Action::PlayPause, {"KeyP"}},
      {Action::Black, {"KeyB", "Period"}},
      {Action::Hold, {"KeyH"}},
      {Action::Still, {"KeyS"}},
      {Action::Restore, {"Escape"}},
      {Action::Jump, {"Ctrl+KeyG"}},
      {Action::Fallback, {"Ctrl+KeyF"}},
  };
}

// merge() moves in just the keys that are absent: a map with Take and an empty list keeps that
// empty list, while a missing Hold gets KeyH.
void complete_hotkeys(Hotkeys& hotkeys) { hotkeys.merge(default_hotkeys()); }

AppSettings default_app_settings() {
  AppSettings settings;
  settings.hotkeys = default_hotkeys();
  settings.cast = default_cast_config();
  return settings;
}

Result<AppSettings> deserialize_app_settings(std::string_view text) { return record_from_text<AppSettings>(text); }

Result<AppSettings> load_settings_file(const std::filesystem::path& path) {
  const auto text = read_file(path);
  auto settings = text ? deserialize_app_settings(*text) : std::unexpected(text.error());
  settings ? forget_damaged(path) : remember_damaged(path);
  return settings;
}

Result<> write_settings_file(const AppSettings& settings, const std::filesystem::path& path) {
  // Must come before the write, which replaces the content that is to be kept.
  keep_damaged(path);
  auto written = write_file_atomic(path, record_to_file_text(settings), false, private_file);
  if (written) forget_damaged(path);
  return written;
}

}  // namespace zuno
