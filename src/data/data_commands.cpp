/*
 * Connects the data sources to the app's commands: one loads a source and answers with its table
 * as JSON, the other replaces the sources of the show. It also registers the row functions and the
 * social commands.
 */
#include "data/data_commands.h"

#include "base/strings.h"
#include "data/data_source.h"
#include "data/social_commands.h"
#include "data/title_rows.h"
#include "state/app.h"

namespace zuno {

namespace {

void append_row(std::string& out, const TableRow& row) {
  out += '[';
  for (size_t i = 0; i < row.size(); ++i) {
    if (i) out += ',';
    append_json_string(out, row[i]);
  }
  out += ']';
}

Result<CommandAnswer> data_read(App&, const CommandArgs& args) {
  // A source that fails to load ends the command here with its error, before any JSON is written.
  const DataTable table = TRY(load_data_source(TRY(args.get<DataSource>("source"))));
  std::string text = R"({"columns":)";
  append_row(text, table.columns);
  text += R"(,"rows":[)";
  for (size_t i = 0; i < table.rows.size(); ++i) {
    if (i) text += ',';
    append_row(text, table.rows[i]);
  }
  return JsonText{text + "]}"};
}

Result<CommandAnswer> data_sources_set(App& app, const CommandArgs& args) {
  auto sources = TRY(args.get<std::vector<DataSource>>("sources"));
  std::erase_if(sources, [](const DataSource& source) { return source.id.empty() || is_blank(source.location); });
  // The lock lasts for this statement only and is free again before the show is saved and sent.
  app.shared->show.lock()->data_sources = std::move(sources);
  app.shared->autosave_and_emit_show();
  return Json();
}

}  // namespace

void add_data_commands(App& app) {
  const auto add = command_adder(app);
  // Loading waits for the disk or the network, hence the blocking route.
  add("data_read", data_read, Route::Blocking);
  add("data_sources_set", data_sources_set);
  add_row_functions(app);
  add_social_commands(app);
}

}  // namespace zuno
