#include "shell/language.h"

#include "base/json.h"
#include "base/text.h"
#include "engine/requests.h"
#include "output/status.h"
#include "platform/web_window.h"
#include "state/events.h"

namespace zuno {

std::string format_main_window_title() {
  return fmt::format("Zuno " ZUNO_VERSION " - {}", tr("Presentation Control", "Điều khiển trình chiếu"));
}

std::string apply_language(App& app, std::string_view code) {
  const Language language = language_from_code(code);
  const std::string applied(language_code(language));
  uint64_t number = 0;
  {
    auto settings = app.shared->settings.lock();
    set_ui_language(language);  // first: all texts made below are in the new language
    settings->language = applied;
    number = next_state_number();
  }
  set_web_window_title("main", format_main_window_title());
  app.shared->save_settings();
  emit_state_to_all("lang", number, Json(applied).dump());
  // The engine's and the outputs' states hold texts: both are sent anew.
  if (app.engine) app.engine->send(request::Refresh{});
  emit_outputs(app);
  return applied;
}

}  // namespace zuno
