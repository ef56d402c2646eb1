/*
 * Carries out the title functions of keys and remote controls. Each one finds its input, splits
 * the value into a field and its content where needed, and passes a named change to change_title.
 * The outcome, good or bad, then goes through report_title_change, which tells the console and
 * returns the same result to the caller. Only the start of an animation goes past that report.
 */
#include "titles/title_functions.h"

#include <algorithm>

#include "base/strings.h"
#include "base/text.h"
#include "model/title_pictures.h"
#include "state/events.h"
#include "titles/title_change.h"
#include "titles/title_save.h"

namespace zuno {

namespace {

// In characters: names of fields may hold 40 of them, whatever bytes they need.
size_t length_of(std::string_view text) {
  // In UTF-8 the bytes after the first of a character have the form 10xxxxxx and are skipped: "é"
  // has two bytes and counts as 1.
  return static_cast<size_t>(std::ranges::count_if(text, [](char each) { return (each & 0xc0) != 0x80; }));
}

Result<> set_text(App& app, const FunctionCall& call) {
  const CuePtr cue = TRY(require_input_cue(app, call.input));
  std::string_view field, text = call.value;
  // The first sign decides: "Home=2=1" sets the field Home to "2=1". In "Final score=3" the part
  // before it has a space, so the whole value is text and no field is named; the same holds for
  // "=3" and for names of more than 40 characters.
  if (const size_t sign = text.find('='); sign != text.npos) {
    const std::string_view name = text.substr(0, sign);
    if (length_of(name) <= 40 && !is_blank(name) && !name.contains(' ')) {
      field = trimmed(name);
      text = text.substr(sign + 1);
    }
  }
  const Json::Object change{{"id", cue->id.text()}, {"field", field}, {"value", text}};
  return report_title_change("title-text", change, change_title(app, cue->id, "text", change));
}

Result<std::pair<std::string, std::string>> item_and_value(const FunctionCall& call) {
  if (auto pair = split_field_value(call.value)) return std::move(*pair);
  return fail("Value: item=value (or use SelectedName)");
}

Result<> set_image(App& app, const FunctionCall& call) {
  const CuePtr cue = TRY(require_input_cue(app, call.input));
  const auto [item, path] = TRY(item_and_value(call));
  // A function of its own, so that a picture that cannot be read ends only this step and the error
  // still reaches the report below.
  const auto change = [&]() -> Result<> {
    std::string picture = keep_title_picture(TRY(read_title_image(path)));
    return change_title(app, cue->id, "image", Json::Object{{"field", item}, {"src", std::move(picture)}});
  };
  // The event carries the path, not the picture, which may be large.
  return report_title_change("title-image", {{"id", cue->id.text()}, {"field", item}, {"value", path}}, change());
}

Result<> set_colour(App& app, const FunctionCall& call) {
  const CuePtr cue = TRY(require_input_cue(app, call.input));
  const auto [item, colour] = TRY(item_and_value(call));
  const Json::Object change{{"id", cue->id.text()}, {"field", item}, {"value", colour}};
  return report_title_change("title-color", change, change_title(app, cue->id, "colour", change));
}

// Without an input, the first title that has what the command changes.
Result<Uuid> commanded_title(App& app, const CuePtr& named, std::string_view op) {
  // Both lists grow together and skip cues without a title, so the index found in `titles` is
  // valid in `ids`. If no title fits, the error of the search is returned.
  if (named) return named->id;
  std::vector<Uuid> ids;
  std::vector<Json> titles;
  for (const CuePtr& cue : app.shared->cues()) {
    if (!cue->title) continue;
    ids.push_back(cue->id);
    titles.push_back(*cue->title);
  }
  return ids[TRY(find_commanded_title(titles, op))];
}

Result<> command_title(App& app, const FunctionCall& call) {
  const CuePtr cue = TRY(optional_input_cue(app, call.input));
  // The id stays null when no input was named, also in the event, even if a title is found
  // afterwards.
  const Json::Object change{{"id", cue ? Json(cue->id.text()) : Json()}, {"op", call.op}, {"value", call.value}};
  // The search for a title runs inside, so its failure is reported like that of the change.
  const auto run = [&]() -> Result<> {
    return change_title(app, TRY(commanded_title(app, cue, call.op)), "command", change);
  };
  return report_title_change("title-cmd", change, run());
}

Result<> begin_animation(App& app, const FunctionCall& call) {
  return begin_title_animation(app, *TRY(require_input_cue(app, call.input)), call.value);
}

}  // namespace

Result<> report_title_change(std::string_view event, Json::Object change, Result<> done) {
  // `change` is a copy, so the error is added to the event alone.
  if (!done) change.insert_or_assign("error", done.error().full());
  emit_event("main", event, Json(std::move(change)).dump());
  return done;
}

void add_title_functions(App& app) {
  const auto add = function_adder(app);
  add("SetText", set_text);
  add("SetImage", set_image);
  add("SetColor", set_colour);
  // These share one handler, as the name itself arrives in `op` and is passed on with the change.
  for (std::string_view name :
       {"StartCountdown", "PauseCountdown", "StopCountdown", "StartStopCountdown", "SetCountdown", "AdjustCountdown",
        "ResetCountdown", "ScoreUp", "ScoreDown", "SetScore", "ScoreReset"}) {
    add(name, command_title);
  }
  add("TitleBeginAnimation", begin_animation);
}

}  // namespace zuno
