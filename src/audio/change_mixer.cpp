#include "audio/change_mixer.h"

#include "audio/audio_mixer.h"

namespace zuno {

Result<> change_mixer(App& app, const std::function<Result<>(AppSettings&)>& change, KeepChange keep) {
  TRY(change(*app.shared->settings.lock()));
  if (keep == KeepChange::Saved) app.shared->save_settings();
  app.audio->apply();
  return {};
}

}  // namespace zuno
