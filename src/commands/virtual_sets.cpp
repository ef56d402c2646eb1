/*
 * Builds one multi view input per shot from a camera, a background and, if given, a further input
 * as the screen. The arguments are read first and the work is left to the returned Rest. There the
 * background becomes an input of its own before any view is made, because layers refer to inputs
 * by id. Each view then stacks background, screen and camera with positions from a fixed table.
 */
#include <fmt/format.h>

#include <filesystem>
#include <ranges>

#include "base/strings.h"
#include "commands/commands.h"
#include "commands/cue_edit.h"
#include "commands/generated_picture.h"
#include "commands/inputs.h"
#include "model/atomic_file.h"
#include "model/cue_new.h"
#include "platform/picture_files.h"
#include "state/data_dir.h"

// A presenter before a green screen, put into a studio: multi views of one scene in several shots, which the operator
// adjusts like any other.

namespace zuno {

namespace fs = std::filesystem;

namespace {

// A missing or blank background stands for the drawn studio, a blank name for "Virtual set", and a
// missing key for green.
struct VirtualSet {
  Uuid camera;
  std::optional<Uuid> screen;  // hangs behind the presenter
  std::optional<std::string> background;
  std::string name;
  std::optional<std::string> key;
};

struct Place {
  float zoom, x, y;
};
struct Shot {
  std::string_view name;
  Place background, screen, camera;
  bool needs_screen = false;
};
// Each row lists the places in the order background, screen, camera, each as zoom, x, y. Without a
// screen input the last shot is left out and two views are made; with one there are three.
constexpr Shot shots[] = {
    {"Wide", {1, 0, 0}, {0.36f, 0.42f, -0.3f}, {0.85f, -0.22f, 0.15f}},
    {"Close", {1.7f, 0.25f, 0.1f}, {0.6f, 0.9f, -0.45f}, {1.5f, -0.05f, 0.35f}},
    {"Screen", {1, 0, 0}, {0.68f, 0.18f, -0.08f}, {0.6f, -0.62f, 0.3f}, true},
};

Result<Uuid> add_background(App& app, const std::string& path) {
  std::error_code problem;
  if (fs::is_directory(path, problem)) return fail("background");  // all its files would be added
  add_source_files(app, {path});
  // add_source_files gives no id to use here, so the new input is found by its source. The search
  // runs from the end, so if the same path is in the show twice, the later entry is taken.
  for (const CuePtr& cue : app.shared->cues() | std::views::reverse) {
    if (cue->source == path) return cue->id;
  }
  return fail("background");
}

Result<Uuid> add_studio(App& app) {
  const fs::path folder = data_subdir("cache") / "generated";
  std::error_code problem;
  fs::create_directories(folder, problem);
  if (problem) return fail(problem.message());
  // A fresh id in the file name keeps a new studio from overwriting the picture that an earlier
  // set still shows.
  const std::string path = (folder / ("studio_" + TRY(new_uuid()).text() + ".png")).string();
  TRY(write_png(path, draw_studio()));
  // Written out before a cue names the file, so the show doesn't refer to a picture that is not
  // yet on disk.
  TRY(sync_file(path));
  auto cue = TRY(new_cue_from_path(path));
  if (!cue) return fail("image");
  cue->display_name = "Studio";
  // Copied now, because the next line moves the cue's contents away.
  const Uuid id = cue->id;
  append_cues(app, {std::make_shared<const Cue>(std::move(*cue))});
  return id;
}

// "#" and six digits; anything else is green.
std::string key_colour(const std::optional<std::string>& text) {
  // Only length and "#" are tested here; green is also handed to the parser as its fallback.
  // "#00B140" comes back as "#00b140", while "00B140" lacks the "#" and gives "#00ff00".
  const bool has_form = text && text->size() == 7 && text->starts_with('#');
  const Colour colour = has_form ? parse_hex_colour(*text, {0, 255, 0}) : Colour{0, 255, 0};
  return fmt::format("#{:02x}{:02x}{:02x}", colour.r, colour.g, colour.b);
}

LayerCfg layer(const Uuid& cue, const Place& place) {
  LayerCfg layer{cue, {}};
  layer.layout.zoom = place.zoom;
  layer.layout.x = place.x;
  layer.layout.y = place.y;
  return layer;
}

// Answers the inputs it made, one for each shot.
Result<std::vector<Uuid>> create_virtual_set(App& app, const VirtualSet& set) {
  const bool own_background = set.background && !is_blank(*set.background);
  const Uuid background = TRY(own_background ? add_background(app, *set.background) : add_studio(app));
  const std::string name(is_blank(set.name) ? "Virtual set" : trimmed(set.name));
  std::vector<Uuid> made;
  for (const Shot& shot : shots) {
    if (shot.needs_screen && !set.screen) continue;
    // The order of pushing is the stacking order, from the back to the front.
    std::vector<LayerCfg> layers{layer(background, shot.background)};
    if (set.screen) layers.push_back(layer(*set.screen, shot.screen));
    layers.push_back(layer(set.camera, shot.camera));
    // back() is the camera only because it was pushed last; a layer added after it would get the
    // keying instead.
    layers.back().layout.chroma = true;
    layers.back().layout.key = key_colour(set.key);
    made.push_back(TRY(save_multi_view_cue(app, {}, fmt::format("{} · {}", name, shot.name), layers, true)));
  }
  return made;
}

Result<CommandAnswer> create(App& app, const CommandArgs& args) {
  VirtualSet set;
  set.camera = TRY(args.get<Uuid>("camera"));
  set.screen = TRY(args.get<std::optional<Uuid>>("screen"));
  set.background = TRY(args.get<std::optional<std::string>>("background"));
  set.name = TRY(args.get<std::string>("name"));
  set.key = TRY(args.get<std::optional<std::string>>("key"));
  // `set` is captured by value, since the lambda may run after this function has returned.
  return Rest{[&app, set]() -> Result<CommandAnswer> {
    return record_to_json(TRY(create_virtual_set(app, set)));
  }, "new inputs"};
}

}  // namespace

void add_virtual_set_commands(App& app) { command_adder(app)("vset_create", create); }

}  // namespace zuno
