/*
 * Writes a ShowState in three forms: the XML document, the JSON for the remote page, and single
 * values found by a path. All values come from the given state, except the screen names in the
 * JSON, which are read from the app's channels. Inputs are numbered from 1 and 0 stands for none,
 * so an index into cues is the number less 1. The path lookup doesn't parse the XML but has its
 * own table and functions; a field that changes in one has to change in the other.
 */
#include "remote/state_documents.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/numbers.h"
#include "base/strings.h"
#include "output/channels.h"

namespace zuno {
namespace {

constexpr std::string_view version = "27.0.0.1";

std::string_view word(bool value) { return value ? "True" : "False"; }

std::string escaped(std::string text) {
  // The ampersand goes first: replaced last, it would turn the "&lt;" just written into
  // "&amp;lt;".
  replace_all(text, "&", "&amp;");
  replace_all(text, "<", "&lt;");
  replace_all(text, ">", "&gt;");
  replace_all(text, "\"", "&quot;");
  return text;
}

// Names may hold line feeds, and protocols count lines.
std::string shown_name(const Cue& cue) {
  std::string name = valid_utf8(cue.display_name);
  for (char& each : name) {
    // Without the cast, bytes of multibyte characters would be negative where char is signed, and
    // become blanks as well.
    if (static_cast<unsigned char>(each) < ' ' || each == '\x7f') each = ' ';
  }
  return name;
}

// What switchers of other makers call this kind of source.
std::string_view input_type(SourceKind kind) {
  switch (kind) {
    case SourceKind::Image: return "Image";
    case SourceKind::Pdf: return "Photos";
    case SourceKind::PowerPoint: return "PowerPoint";
    case SourceKind::WebPage: return "Browser";
    case SourceKind::Video: return "Video";
    case SourceKind::Camera: return "Capture";
    case SourceKind::Stream: return "NDI";
  }
  return "";
}

// The number must lie between 1 and the count of cues; it isn't checked here.
void append_input(std::string& xml, const ShowState& state, size_t number) {
  const Cue& cue = *state.cues[number - 1];
  const bool on_program = state.program && state.program->cue_id == cue.id;
  const bool in_preview = state.preview && state.preview->cue_id == cue.id;
  // Off Program an input is always paused. On it, only a video can be: a picture there counts as
  // running.
  const bool paused = !on_program || (cue.kind == SourceKind::Video && !state.program_playing);
  // Program wins when the input is on both buses. On neither, the item fields are ShownInput's
  // defaults.
  const ShownInput bus = on_program ? *state.program : in_preview ? *state.preview : ShownInput{cue.id};
  const std::string title = escaped(shown_name(cue));
  xml += fmt::format(
      R"(<input key="{}" number="{}" type="{}" title="{}" shortTitle="{}" state="{}" position="0" duration="0" loop="{}" )"
      R"(muted="{}" volume="{}" balance="0" solo="False" audiobusses="M" meterF1="0" meterF2="0" gainDb="0" )"
      R"(selectedIndex="{}" items="{}">{}</input>)",
      cue.id.text(), number, input_type(cue.kind), title, title, paused ? "Paused" : "Running", word(cue.loop_video),
      word(cue.muted), cue.volume, bus.item_index, bus.item_count, title);
}

Json bus_to_json(const ShowState& state, const std::optional<ShownInput>& bus) {
  if (!bus) return {};
  const size_t number = state.number_of(bus->cue_id);
  // The bus may still show a cue that has left the show: then n is 0, and kind and name stay
  // empty, while the item counts are still told.
  const Cue* cue = number ? state.cues[number - 1].get() : nullptr;
  return Json::Object{{"item", bus->item_index},
                      {"items", bus->item_count},
                      {"kind", cue ? record_to_json(cue->kind) : Json()},
                      {"n", number},
                      {"name", cue ? Json(shown_name(*cue)) : Json()}};
}

// "[2]" or "[title='Camera']": the input's number, 0 when there is none.
size_t select_input(const ShowState& state, std::string_view selector) {
  // What reads as a number is settled here and never compared with titles: with 3 inputs, "3"
  // gives 3 and "4" gives 0.
  if (const auto number = read_unsigned(selector, UINT64_MAX)) return *number <= state.cues.size() ? *number : 0;
  selector = trimmed(selector);
  while (selector.starts_with('@')) selector.remove_prefix(1);
  // "@title='Camera'" has lost its "@" by now; it splits into the name title and the value
  // 'Camera', whose quotes the loops below take off.
  const auto condition = split_field_value(selector);
  if (!condition) return 0;
  std::string_view wanted = condition->second;
  auto is_quote = [](char each) { return each == '\'' || each == '"'; };
  while (!wanted.empty() && is_quote(wanted.front())) wanted.remove_prefix(1);
  while (!wanted.empty() && is_quote(wanted.back())) wanted.remove_suffix(1);

  const std::string& name = condition->first;
  const bool by_key = name == "key";
  if (!by_key && name != "title" && name != "shortTitle") return 0;
  // The first match wins when titles repeat. A title may also be given in its shown form, so a
  // client can send back a name as it has read it here.
  auto found = std::ranges::find_if(state.cues, [&](const CuePtr& cue) {
    return by_key ? cue->id.text() == wanted : cue->display_name == wanted || shown_name(*cue) == wanted;
  });
  return found == state.cues.end() ? 0 : static_cast<size_t>(found - state.cues.begin()) + 1;
}

// The rest begins behind "input[": of "2]/@title", the part before the bracket selects input 2,
// and "title" is the attribute.
std::optional<std::string> input_value(const ShowState& state, std::string_view rest) {
  const size_t end = rest.find(']');
  if (end == rest.npos) return {};
  const size_t number = select_input(state, rest.substr(0, end));
  if (number == 0) return {};
  const Cue& cue = *state.cues[number - 1];
  std::string_view attribute = rest.substr(end + 1);
  // A path that ends at the bracket means the element's own text, which is the title.
  attribute = attribute.starts_with("/@") ? attribute.substr(2) : "title";

  if (attribute == "title" || attribute == "shortTitle") return shown_name(cue);
  if (attribute == "key") return cue.id.text();
  if (attribute == "number") return std::to_string(number);
  if (attribute == "type") return std::string(input_type(cue.kind));
  if (attribute == "loop") return std::string(word(cue.loop_video));
  if (attribute == "muted") return std::string(word(cue.muted));
  if (attribute == "volume") return std::to_string(cue.volume);
  if (attribute == "state") {
    // Unlike the document, this says of a picture on Program that it doesn't run.
    return state.program && state.program->cue_id == cue.id && state.program_playing ? "Running" : "Paused";
  }
  return {};
}

std::optional<std::string> overlay_value(const ShowState& state, std::string_view rest) {
  const auto slot = read_unsigned(rest.substr(0, rest.find(']')), UINT64_MAX);
  if (!slot || *slot == 0) return {};
  // No value and an empty one differ: slot 0 is no place at all, while a slot that is empty or
  // past the last has an empty text.
  if (*slot > state.overlays.size() || !state.overlays[*slot - 1]) return "";
  return std::to_string(state.number_of(*state.overlays[*slot - 1]));
}

}  // namespace

std::string build_state_xml(const ShowState& state) {
  std::string xml =
      fmt::format("<tazu><version>{}</version><edition>Zuno</edition><preset>Zuno</preset><inputs>", version);
  for (size_t number = 1; number <= state.cues.size(); ++number) append_input(xml, state, number);
  xml += "</inputs><overlays>";
  // The document has eight overlays however many slots the state holds; the unused ones are
  // written as empty elements.
  for (size_t slot = 0; slot < 8; ++slot) {
    const bool used = slot < state.overlays.size() && state.overlays[slot];
    xml += used ? fmt::format(R"(<overlay number="{}">{}</overlay>)", slot + 1, state.number_of(*state.overlays[slot]))
                : fmt::format(R"(<overlay number="{}" />)", slot + 1);
  }
  xml += fmt::format("</overlays><preview>{}</preview><active>{}</active><fadeToBlack>{}</fadeToBlack><transitions>",
                     state.preview_number(), state.program_number(), word(state.curtain == CurtainMode::Black));
  // All four effects carry the same fade time, and number runs from 1 to 4 along with them.
  for (int number = 1; const char* effect : {"Fade", "Wipe", "Slide", "Merge"}) {
    xml += fmt::format(R"(<transition number="{}" effect="{}" duration="{}" />)", number++, effect, state.fade_ms);
  }
  xml += fmt::format("</transitions><recording>{}</recording><external>{}</external><streaming>{}</streaming>",
                     word(state.recording), word(state.external), word(state.streaming));
  xml += fmt::format("<playList>{}</playList><multiCorder>{}</multiCorder><fullscreen>True</fullscreen>",
                     word(state.playlist_running), word(state.iso_recording));
  xml += fmt::format(
      R"(<audio><master volume="{}" muted="{}" meterF1="0" meterF2="0" headphonesVolume="100" /></audio></tazu>)",
      state.master_volume, word(state.master_muted));
  return xml;
}

Json build_state_json(const ShowState& state, App& app) {
  // The loop below takes character i for cue i, so the tally must have one character for each
  // input, in the order of the cues.
  const std::string tally = build_tally_text(state);
  Json::Array inputs, overlays, screens;
  for (size_t i = 0; i < state.cues.size(); ++i) {
    const Cue& cue = *state.cues[i];
    inputs.push_back(Json::Object{{"id", cue.id.text()},
                                  {"kind", record_to_json(cue.kind)},
                                  {"n", i + 1},
                                  {"name", shown_name(cue)},
                                  {"tally", tally.substr(i, 1)}});
  }
  for (size_t slot = 0; slot < 8; ++slot) {
    const bool used = slot < state.overlays.size() && state.overlays[slot];
    // An unused slot is written as an empty value and not left out, so a place in the array stays
    // the slot's number less 1.
    overlays.push_back(used ? Json(state.number_of(*state.overlays[slot])) : Json());
  }
  for (const ChannelPtr& channel : list_channels(app)) {
    const std::string name = get_output_settings(*channel).name;
    // A screen without a name is called by its place. The size is the count of those already
    // added, so the second screen becomes "2".
    screens.push_back(name.empty() ? std::to_string(screens.size() + 1) : name);
  }
  return Json::Object{{"black", state.curtain == CurtainMode::Black},
                      {"ch", state.ch},
                      {"inputs", std::move(inputs)},
                      {"ndi", state.external},
                      {"overlays", std::move(overlays)},
                      {"preview", bus_to_json(state, state.preview)},
                      {"program", bus_to_json(state, state.program)},
                      {"rec", state.recording},
                      {"screens", std::move(screens)},
                      {"stream", state.streaming}};
}

// "/tazu/inputs/input[2]/@title" loses its slash, then "tazu/" and "inputs/input[", and
// input_value gets "2]/@title".
std::optional<std::string> evaluate_xmltext_path(const ShowState& state, std::string_view path) {
  path = trimmed(path);
  while (path.starts_with('/')) path.remove_prefix(1);
  // Cuts the beginning off only if it matches, so after a failed try the path is still whole for
  // the next one.
  auto goes_on_with = [&](std::string_view beginning) {
    if (!path.starts_with(beginning)) return false;
    path.remove_prefix(beginning.size());
    return true;
  };
  if (!goes_on_with("tazu/")) return {};
  if (goes_on_with("inputs/input[")) return input_value(state, path);
  if (goes_on_with("overlays/overlay[")) return overlay_value(state, path);

  // These need the whole remaining path to match: "active" is found, "active/" is not. The "@"
  // names are attributes in the document, the others elements.
  const std::pair<std::string_view, std::string> values[] = {
      {"version", std::string(version)},
      {"edition", "Zuno"},
      {"preset", "Zuno"},
      {"active", std::to_string(state.program_number())},
      {"preview", std::to_string(state.preview_number())},
      {"fadeToBlack", std::string(word(state.curtain == CurtainMode::Black))},
      {"recording", std::string(word(state.recording))},
      {"streaming", std::string(word(state.streaming))},
      {"external", std::string(word(state.external))},
      {"multiCorder", std::string(word(state.iso_recording))},
      {"playList", std::string(word(state.playlist_running))},
      {"fullscreen", "True"},
      {"audio/master/@volume", std::to_string(state.master_volume)},
      {"audio/master/@muted", std::string(word(state.master_muted))},
  };
  auto found = std::ranges::find(values, path, &std::pair<std::string_view, std::string>::first);
  if (found == std::end(values)) return {};
  return found->second;
}

}  // namespace zuno
