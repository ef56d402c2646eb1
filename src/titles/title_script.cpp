#include "titles/title_script.h"

#include "base/text.h"
#include "platform/script_engine.h"
#include "platform/web_window.h"

namespace zuno {

namespace {

Result<Json> call(std::string_view function, Json::Object request) {
  static const auto& engine = *new ScriptEngine([] {
    std::string script = "const document = {documentElement: {}};\n";  // where the language stands in a page
    for (const char* file : {"shared/titles.js", "shared/title-changes.js"}) script += read_page_file(file).value_or("");
    return script;
  }());
  request.emplace("lang", language_code(ui_language()));
  return engine.call(std::string("ZunoTitleChanges.").append(function), Json(std::move(request)));
}

DrawnTitle drawn_title(Json made) {
  return {.title = std::move(made["title"]),
          .name = made["name"].text_or(""),
          .page = made["html"].text_or(""),
          .live = std::move(made["live"])};
}

}  // namespace

Result<DrawnTitle> draw_title(const Json& title, std::string_view name, const Json& before) {
  return drawn_title(TRY(call("draw", {{"title", title}, {"name", name}, {"before", before}})));
}

Result<DrawnTitle> draw_changed_title(const Json& title, std::string_view name, std::string_view change, Json given) {
  return drawn_title(
      TRY(call("change", {{"title", title}, {"name", name}, {"change", change}, {"given", std::move(given)}})));
}

Result<size_t> find_commanded_title(const std::vector<Json>& titles, std::string_view op) {
  Json::Array looks;
  for (const Json& title : titles) {
    Json::Object& look = *looks.emplace_back(Json::Object{}).as_object();
    for (const char* key : {"template", "mode", "sbClock"}) {
      if (const Json* value = title.find(key)) look.emplace(key, *value);
    }
  }
  return static_cast<size_t>(TRY(call("takes", {{"titles", std::move(looks)}, {"op", op}})).number_or(0));
}

}  // namespace zuno
