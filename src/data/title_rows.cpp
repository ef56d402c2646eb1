#include "data/title_rows.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <set>
#include <thread>

#include "base/numbers.h"
#include "base/text.h"
#include "base/thread.h"
#include "data/data_source.h"
#include "titles/title_change.h"
#include "titles/title_functions.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

std::string source_of(const Cue& cue) { return cue.title ? (*cue.title)["data"]["source"].text_or("") : ""; }

Result<DataTable> read_table(App& app, std::string_view source) {
  const std::vector<DataSource> sources = app.shared->show.lock()->data_sources;
  const auto found = std::ranges::find(sources, source, &DataSource::id);
  if (found == sources.end()) {
    return fail(tr("The data source of this title no longer exists", "Nguồn dữ liệu của title này không còn"));
  }
  return load_data_source(*found);
}

// A table can hold megabytes: the title gets the columns that it shows.
Json used_columns(const DataTable& table, const Json& title) {
  std::set<std::string, std::less<>> names;
  if (const Json::Object* map = title["data"]["map"].as_object()) {
    for (const auto& [field, column] : *map) {
      const std::string name = column.text_or("");
      names.insert(name.starts_with('*') ? name.substr(1) : name);
    }
  }
  Json::Array columns, rows;
  std::vector<size_t> places;
  for (size_t i = 0; i < table.columns.size(); ++i) {
    if (!names.erase(table.columns[i])) continue;
    places.push_back(i);
    columns.emplace_back(table.columns[i]);
  }
  for (const TableRow& row : table.rows) {
    Json::Array cells;
    for (const size_t place : places) cells.emplace_back(row[place]);
    rows.emplace_back(std::move(cells));
  }
  return Json::Object{{"columns", std::move(columns)}, {"rows", std::move(rows)}};
}

// Every title of the source, or only one, goes to that row, or by `delta` further; 0 reads its row again.
Result<> show_rows(App& app, const std::string& source, const CuePtr& only, int delta, const Json& row) {
  const DataTable table = TRY(read_table(app, source));
  Result<> done;
  for (const CuePtr& cue : app.shared->cues()) {
    if (source_of(*cue) != source || (only && cue->id != only->id)) continue;
    const Json given =
        Json::Object{{"source", source}, {"table", used_columns(table, *cue->title)}, {"delta", delta}, {"row", row}};
    if (const auto changed = change_title(app, cue->id, "row", given); !changed) done = changed;
  }
  return done;
}

Result<> change_row(App& app, const CuePtr& cue, int delta, const Json& row) {
  std::set<std::string> sources;
  for (const CuePtr& each : cue ? std::vector{cue} : app.shared->cues()) sources.insert(source_of(*each));
  sources.erase("");
  Result<> done;
  if (sources.empty()) done = fail(tr("No title is filled from a table", "Không có title nào lấy dữ liệu từ bảng"));
  for (const std::string& source : sources) {
    if (const auto shown = show_rows(app, source, cue, delta, row); !shown) done = shown;
  }
  const Json id = cue ? Json(cue->id.text()) : Json();
  return report_title_change("title-row", {{"id", id}, {"delta", delta}, {"row", row}}, done);
}

Result<> step_row(App& app, const FunctionCall& call) {
  return change_row(app, TRY(optional_input_cue(app, call.input)), call.op == "datasourcenextrow" ? 1 : -1, {});
}

Result<> select_row(App& app, const FunctionCall& call) {
  const CuePtr cue = TRY(optional_input_cue(app, call.input));
  const auto row = read_unsigned(call.value);
  if (!row) return fail("Value must be a row number");
  return change_row(app, cue, 0, std::max<uint64_t>(*row, 1));
}

// --- Reading again ---

struct Reading {
  Clock::time_point due;
  bool runs = false, fails = false;
};
Guarded<std::map<std::string, Reading>>& readings() {
  static auto& all = *new Guarded<std::map<std::string, Reading>>;
  return all;
}

// A source that hangs holds up no other. One that fails is reported once, until it works again.
void read_again(App& app, const std::string& source) {
  const auto done = show_rows(app, source, nullptr, 0, {});
  bool was_failing;
  {
    const auto all = readings().lock();
    Reading& reading = (*all)[source];
    reading.runs = false;
    was_failing = std::exchange(reading.fails, !done);
  }
  if (!done && !was_failing) report_title_change("title-row", {{"id", nullptr}, {"delta", 0}, {"row", nullptr}}, done);
}

void read_what_is_due(App& app) {
  std::set<std::string> used;
  for (const CuePtr& cue : app.shared->cues()) used.insert(source_of(*cue));
  const std::vector<DataSource> sources = app.shared->show.lock()->data_sources;
  for (const DataSource& source : sources) {
    if (!(source.refresh_s > 0) || !used.contains(source.id)) continue;
    {
      const auto all = readings().lock();
      Reading& reading = (*all)[source.id];
      const auto now = Clock::now();
      if (reading.runs || now < reading.due) continue;
      reading.due = now + std::chrono::seconds(source.refresh_s) - 500ms;  // a look that comes a little early counts
      reading.runs = true;
    }
    if (!start_detached("zuno-table", [&app, id = source.id] { read_again(app, id); })) readings().lock()->erase(source.id);
  }
}

}  // namespace

void add_row_functions(App& app) {
  const auto add = function_adder(app);
  add("DataSourceNextRow", step_row);
  add("DataSourcePreviousRow", step_row);
  add("DataSourceSelectRow", select_row);
}

void start_reading_tables(App& app) {
  start_detached("zuno-tables", [&app] {
    for (; !app.exiting; std::this_thread::sleep_for(1s)) guarded("reading tables again", [&app] { read_what_is_due(app); });
  });
}

}  // namespace zuno
