/*
 * Connects the commands of the console to the saving, drawing and importing of titles. Each
 * handler reads its arguments, and a bad one ends it with an error before any work starts. The two
 * saves then return the rest of their work for the title queue, while commands that read folders
 * or pictures are registered as blocking. Functions for titles and the ink commands are added from
 * here too.
 */
#include "titles/title_commands.h"

#include "base/strings.h"
#include "base/text.h"
#include "media/image_sequence.h"
#include "model/title_pictures.h"
#include "titles/gt_import.h"
#include "titles/image_sequences.h"
#include "titles/ink.h"
#include "titles/title_change.h"
#include "titles/title_functions.h"
#include "titles/title_save.h"

namespace zuno {

namespace {

// Without `html` the title is drawn here. With `changed`, the keys that were edited, only these are taken from `cfg`.
Result<CommandAnswer> title_save(App& app, const CommandArgs& args) {
  const auto id = TRY(args.get<std::optional<Uuid>>("id"));
  const auto changed = TRY(args.get<std::optional<std::vector<std::string>>>("changed"));
  const auto page = TRY(args.get<std::optional<std::string>>("html"));
  const auto name = TRY(args.get<std::optional<std::string>>("name")).value_or("");
  // The closure owns copies of all it needs, since it runs after this handler has returned.
  return Rest{[&app, id, changed, page, name, title = args.raw("cfg"), live = args.raw("live")]() -> Result<CommandAnswer> {
                // `changed` matters only on this path. A page that came along is saved as it is,
                // together with `live`, which a title drawn here does not use.
                if (!page) return Json(TRY(save_edited_title(app, id, trimmed(name), title, changed)).text());
                return Json(TRY(save_title(app, id, {.title = title, .name = name, .page = *page, .live = live})).text());
              },
              std::string(title_queue)};
}

Result<CommandAnswer> sequence_save(App& app, const CommandArgs& args) {
  auto draft = std::make_shared<SequenceDraft>();
  draft->id = TRY(args.get<std::optional<Uuid>>("id"));
  draft->folder = TRY(args.get<std::string>("folder"));
  draft->fps = TRY(args.get<float>("fps"));
  draft->loop = TRY(args.get<bool>("looped"));
  draft->name = TRY(args.get<std::string>("name"));
  return Rest{[&app, draft]() -> Result<CommandAnswer> { return Json(TRY(save_sequence(app, *draft)).text()); },
              std::string(title_queue)};
}

Result<CommandAnswer> sequence_count(App&, const CommandArgs& args) {
  const auto folder = TRY(args.get<std::string>("folder"));
  // Trimmed and listed just as save_sequence does it, so the count shown beforehand agrees with
  // the frames that are saved.
  return Json(list_sequence_images(std::string(trimmed(folder))).size());
}

// The picture itself, or with `keep` the short address that a title may carry in its place.
Result<CommandAnswer> title_image(App&, const CommandArgs& args) {
  const auto path = TRY(args.get<std::string>("path"));
  const auto keep = TRY(args.get<std::optional<bool>>("keep")).value_or(false);
  std::string picture = TRY(read_title_image(path));
  // Kept, the picture moves into the store and only its address goes into the answer; otherwise
  // the answer carries the whole picture.
  return Json(keep ? keep_title_picture(std::move(picture)) : std::move(picture));
}

// For the console's small frames. A dozen photos as they are would keep it busy for seconds.
Result<CommandAnswer> title_picture_of(App&, const CommandArgs& args) {
  const auto address = TRY(args.get<std::string>("address"));
  // The address is first resolved to its picture, which is then made smaller for the width asked
  // for.
  return Json(small_title_picture(title_picture(address), TRY(args.get<uint32_t>("width"))));
}

Result<CommandAnswer> title_import_gt(App&, const CommandArgs& args) {
  auto title = import_gt_title(TRY(args.get<std::string>("path")));
  // The prefix tells the user which import failed; the cause follows in full.
  if (!title) return fail("GT title: " + title.error().full());
  // Done before the answer is made, so the pictures do not travel to the console inside the title.
  take_out_title_pictures(*title);
  return std::move(*title);
}

}  // namespace

void add_title_commands(App& app) {
  // The saves need no blocking route, as they hand their slow part to the title queue themselves.
  const auto add = command_adder(app);
  add("title_save", title_save);
  add("sequence_save", sequence_save);
  add("sequence_count", sequence_count, Route::Blocking);
  add("title_image", title_image, Route::Blocking);
  add("title_picture", title_picture_of, Route::Blocking);
  add("title_import_gt", title_import_gt, Route::Blocking);
  add_title_functions(app);
  add_ink_commands(app);
}

}  // namespace zuno
