/*
 * Moves titles through the rows of their tables and keeps their texts up to date. An operator's
 * step takes the table from table_for_step and hands each title its columns through change_title,
 * while a background loop reads used sources again and corrects titles without moving them. Both
 * ways keep the last good table in last_tables; readings holds the timing of the loop alone. Work
 * runs on several threads, so sources are copied and compared again after a reading, and locks are
 * not held while a source is loaded.
 */
#include "data/title_rows.h"

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <thread>

#include "base/numbers.h"
#include "base/text.h"
#include "base/thread.h"
#include "base/worker_pool.h"
#include "data/data_source.h"
#include "titles/title_change.h"
#include "titles/title_functions.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

std::string source_of(const Cue& cue) { return cue.title ? (*cue.title)["data"]["source"].text_or("") : ""; }

using TablePtr = std::shared_ptr<const DataTable>;

// The tables as last read, by the id of their source.
struct LastTable {
  DataSource source;
  TablePtr table;
  bool is_awaited = false;  // a step has gone on without the present reading
};
Guarded<std::map<std::string, LastTable>>& last_tables() {
  // Left allocated on purpose: detached threads may still use it while the program's statics are
  // being destroyed.
  static auto& all = *new Guarded<std::map<std::string, LastTable>>;
  return all;
}

Result<DataSource> find_source(App& app, std::string_view id) {
  const std::vector<DataSource> sources = app.shared->show.lock()->data_sources;
  const auto found = std::ranges::find(sources, id, &DataSource::id);
  if (found != sources.end()) return *found;
  return fail(tr("The data source of this title no longer exists", "Nguồn dữ liệu của title này không còn"));
}

Result<TablePtr> read_table(const DataSource& source) {
  // A failed reading returns here and leaves the former table in place. A good one replaces the
  // whole entry, which also clears is_awaited.
  auto table = std::make_shared<const DataTable>(TRY(load_data_source(source)));
  (*last_tables().lock())[source.id] = {source, table};
  return table;
}

std::set<std::string> column_names(const Json& title) {
  std::set<std::string> names;
  if (const Json::Object* map = title["data"]["map"].as_object()) {
    for (const auto& [field, column] : *map) {
      const std::string name = column.text_or("");
      // A leading '*' is not part of the column's name: "*Score" refers to "Score".
      names.insert(name.starts_with('*') ? name.substr(1) : name);
    }
  }
  return names;
}

// Under a heading that was renamed, the title keeps the text of the row before. A feed may have none of a kind just now.
Result<> check_columns(const DataTable& table, const Json& title) {
  if (table.by_place || table.rows.empty()) return {};
  for (const std::string& name : column_names(title)) {
    if (name.empty() || std::ranges::find(table.columns, name) != table.columns.end()) continue;
    return fail(trf("The table no longer has the column \"{}\"", "Bảng không còn cột \"{}\"", name));
  }
  return {};
}

// A table can hold megabytes: the title gets the columns that it shows.
Json used_columns(const DataTable& table, const Json& title) {
  std::set<std::string> names = column_names(title);
  DataTable used;
  used.by_place = table.by_place;
  std::vector<size_t> places;
  for (size_t i = 0; i < table.columns.size(); ++i) {
    // Erasing the name makes the first of two columns with the same heading the one that counts:
    // for Name, Score, Name and a title that shows Name, places holds just 0.
    if (!names.erase(table.columns[i])) continue;
    places.push_back(i);
    used.columns.push_back(table.columns[i]);
  }
  for (const TableRow& row : table.rows) {
    TableRow& cells = used.rows.emplace_back();
    for (const size_t place : places) cells.push_back(row[place]);
  }
  // The marks are made from the shown columns, so a change in another column leaves a row's mark
  // as it was.
  return Json::Object{{"columns", used.columns}, {"rows", used.rows}, {"marks", mark_rows(used)}};
}

// Every title of the source, or only one, goes to that row, or by `delta` further; 0 reads its row again.
Result<> show_rows(App& app, const DataTable& table, const std::string& source, const CuePtr& only, int delta, const Json& row) {
  Result<> done;
  for (const CuePtr& cue : app.shared->cues()) {
    if (source_of(*cue) != source || (only && cue->id != only->id)) continue;
    const Json given =
        Json::Object{{"source", source}, {"table", used_columns(table, *cue->title)}, {"delta", delta}, {"row", row}};
    // A title that fails does not hold back the others; the last error is the one returned. The
    // columns are checked after the change, so a missing one is reported although the rest of the
    // title has moved.
    if (const auto changed = change_title(app, cue->id, "row", given); !changed) done = changed;
    if (const auto complete = check_columns(table, *cue->title); !complete) done = complete;
  }
  return done;
}

// Corrects all titles of a source, unless the operator has replaced it while it was being read.
Result<> show_corrections(App& app, const DataSource& source, const Result<TablePtr>& table) {
  // Dropping an outdated reading counts as success: the source has been edited or removed, and its
  // error would no longer concern anyone.
  if (const auto newest = find_source(app, source.id); !newest || *newest != source) return {};
  if (!table) return std::unexpected(table.error());
  return show_rows(app, **table, source.id, nullptr, 0, {});
}

// Whoever steps does not wait for a server: a file is read within this moment; else the table as last read will do, and the
// new one corrects the titles when it comes.
Result<TablePtr> table_for_step(App& app, const std::string& id) {
  const DataSource source = TRY(find_source(app, id));
  // A copy, which keeps the old table alive while a new one takes its place. A source not read
  // before gets an empty entry here.
  LastTable last = (*last_tables().lock())[id];
  if (last.source != source) last = {};
  // A late reading is still under way, so quick steps use the old table and don't start one
  // reading each.
  if (last.table && last.is_awaited) return last.table;
  // With nothing to show in the meantime, this step has to wait for the source.
  if (!last.table) return read_table(source);

  struct Answer {
    std::mutex lock;
    std::condition_variable ended;
    std::optional<Result<TablePtr>> table;
    bool is_late = false;
  };
  // Shared, because a late reading ends after this call has returned.
  auto reading = std::make_shared<Answer>();
  run_blocking([&app, source, reading] {
    auto table = read_table(source);
    {
      std::lock_guard held(reading->lock);
      // Exactly one side deals with the result: in time it goes to the waiting step, and when late
      // it is shown from here as a correction.
      if (!reading->is_late) {
        reading->table = std::move(table);
        return reading->ended.notify_all();
      }
    }
    (*last_tables().lock())[source.id].is_awaited = false;
    report_title_change("title-row", {{"id", nullptr}, {"delta", 0}, {"row", nullptr}}, show_corrections(app, source, table));
  });
  std::unique_lock held(reading->lock);
  // The condition is looked at once more under the lock when the time is up, so a result that came
  // at the last moment is still taken.
  if (reading->ended.wait_for(held, 200ms, [&] { return reading->table.has_value(); })) {
    if (*reading->table) return *reading->table;
    // The step goes on with the old table, and the failure is reported separately.
    report_title_change("title-row", {{"id", nullptr}, {"delta", 0}, {"row", nullptr}},
                        std::unexpected(reading->table->error()));
    return last.table;
  }
  // Both flags are set while reading->lock is held. The worker can't see is_late before that lock
  // is free, so its clearing of is_awaited comes after the setting, and the flag can't stay on.
  reading->is_late = true;
  (*last_tables().lock())[id].is_awaited = true;
  return last.table;
}

Result<> step_titles(App& app, const std::string& source, const CuePtr& only, int delta, const Json& row) {
  const TablePtr table = TRY(table_for_step(app, source));
  return show_rows(app, *table, source, only, delta, row);
}

Result<> change_row(App& app, const CuePtr& cue, int delta, const Json& row) {
  std::set<std::string> sources;
  // A set, so that a source shared by several titles is read once and its titles move together.
  // Titles without a table add "", which is taken out again.
  for (const CuePtr& each : cue ? std::vector{cue} : app.shared->cues()) sources.insert(source_of(*each));
  sources.erase("");
  Result<> done;
  if (sources.empty()) done = fail(tr("No title is filled from a table", "Không có title nào lấy dữ liệu từ bảng"));
  for (const std::string& source : sources) {
    if (const auto shown = step_titles(app, source, cue, delta, row); !shown) done = shown;
  }
  const Json id = cue ? Json(cue->id.text()) : Json();
  return report_title_change("title-row", {{"id", id}, {"delta", delta}, {"row", row}}, done);
}

Result<> step_row(App& app, const FunctionCall& call) {
  // Two functions are entered with this handler, so what isn't "next" is "previous".
  return change_row(app, TRY(optional_input_cue(app, call.input)), call.op == "datasourcenextrow" ? 1 : -1, {});
}

Result<> select_row(App& app, const FunctionCall& call) {
  const CuePtr cue = TRY(optional_input_cue(app, call.input));
  const auto row = read_unsigned(call.value);
  if (!row) return fail("Value must be a row number");
  // A delta of 0 with a row given goes to that row; 0 is taken as 1.
  return change_row(app, cue, 0, std::max<uint64_t>(*row, 1));
}

// --- Reading again ---

struct Reading {
  DataSource source;
  Clock::time_point due;
  bool runs = false, fails = false;
};
Guarded<std::map<std::string, Reading>>& readings() {
  static auto& all = *new Guarded<std::map<std::string, Reading>>;
  return all;
}

// A source that hangs holds up no other. One that fails is reported once, until it works again.
void read_again(App& app, const DataSource& source) {
  const auto done = show_corrections(app, source, read_table(source));
  bool was_failing;
  {
    const auto all = readings().lock();
    Reading& reading = (*all)[source.id];
    // The source was changed meanwhile and the entry belongs to a newer reading, whose flags must
    // stay.
    if (reading.source != source) return;
    reading.runs = false;
    // Of fail, fail, success, fail, the first and the last are reported.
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
      if (reading.source != source) reading = {.source = source};  // one that was changed waits for nothing
      const auto now = Clock::now();
      if (reading.runs || now < reading.due) continue;
      // Counted from the start of the reading. With a refresh of 10 s it is due after 9.5 s, so a
      // look at 9.9 s reads it instead of leaving it to the next, about a second later.
      reading.due = now + std::chrono::seconds(source.refresh_s) - 500ms;  // a look that comes a little early counts
      reading.runs = true;
    }
    // If no thread could be started, nobody would clear `runs`; without its entry the source is
    // due again at the next look.
    if (!start_detached("zuno-table", [&app, source] { read_again(app, source); })) readings().lock()->erase(source.id);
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
