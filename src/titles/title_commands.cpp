#include "titles/title_commands.h"

#include "base/strings.h"
#include "base/text.h"
#include "media/image_sequence.h"
#include "model/title_pictures.h"
#include "titles/gt_import.h"
#include "titles/image_sequences.h"
#include "titles/ink.h"
#include "titles/title_save.h"

namespace zuno {

namespace {

Result<CommandAnswer> title_save(App& app, const CommandArgs& args) {
  auto draft = std::make_shared<TitleDraft>();
  draft->id = TRY(args.get<std::optional<Uuid>>("id"));
  draft->name = TRY(args.get<std::string>("name"));
  draft->title = args.raw("cfg");
  draft->page = TRY(args.get<std::string>("html"));
  draft->live = args.raw("live");
  draft->only_known = TRY(args.get<std::optional<bool>>("onlyKnown")).value_or(false);
  return Rest{[&app, draft]() -> Result<CommandAnswer> { return Json(TRY(save_title(app, std::move(*draft))).text()); },
              std::string(title_queue)};
}

// `pages`: a list of {id, html}.
Result<CommandAnswer> title_pages(App& app, const CommandArgs& args) {
  auto pages = std::make_shared<std::vector<TitlePage>>();
  if (const Json::Array* list = args.raw("pages").as_array()) {
    for (const Json& each : *list) pages->push_back({TRY(parse_uuid(each["id"].text_or(""))), each["html"].text_or("")});
  }
  return Rest{[&app, pages]() -> Result<CommandAnswer> {
                TRY(write_title_pages(app, std::move(*pages)));
                return Json();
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

// Their pages are made here, from what the show says of them.
Result<CommandAnswer> sequence_pages(App& app, const CommandArgs&) {
  return Rest{[&app]() -> Result<CommandAnswer> {
                TRY(write_sequence_pages(app));
                return Json();
              },
              std::string(title_queue)};
}

Result<CommandAnswer> sequence_count(App&, const CommandArgs& args) {
  const auto folder = TRY(args.get<std::string>("folder"));
  return Json(list_sequence_images(std::string(trimmed(folder))).size());
}

// The picture itself, or with `keep` the short address that a title may carry in its place.
Result<CommandAnswer> title_image(App&, const CommandArgs& args) {
  const auto path = TRY(args.get<std::string>("path"));
  const auto keep = TRY(args.get<std::optional<bool>>("keep")).value_or(false);
  std::string picture = TRY(read_title_image(path));
  return Json(keep ? keep_title_picture(std::move(picture)) : std::move(picture));
}

// For the console's small frames. A dozen photos as they are would keep it busy for seconds.
Result<CommandAnswer> title_picture_of(App&, const CommandArgs& args) {
  const auto address = TRY(args.get<std::string>("address"));
  return Json(small_title_picture(title_picture(address), TRY(args.get<uint32_t>("width"))));
}

Result<CommandAnswer> title_import_gt(App&, const CommandArgs& args) {
  auto title = import_gt_title(TRY(args.get<std::string>("path")));
  if (!title) return fail("GT title: " + title.error().full());
  take_out_title_pictures(*title);
  return std::move(*title);
}

Result<> title_begin_animation(App& app, const FunctionCall& call) {
  return begin_title_animation(app, *TRY(require_input_cue(app, call.input)), call.value);
}

}  // namespace

void add_title_commands(App& app) {
  const auto add = command_adder(app);
  add("title_save", title_save);
  add("title_pages", title_pages);
  add("sequence_save", sequence_save);
  add("sequence_pages", sequence_pages);
  add("sequence_count", sequence_count, Route::Blocking);
  add("title_image", title_image, Route::Blocking);
  add("title_picture", title_picture_of, Route::Blocking);
  add("title_import_gt", title_import_gt, Route::Blocking);
  function_adder(app)("TitleBeginAnimation", title_begin_animation);
  add_ink_commands(app);
}

}  // namespace zuno
