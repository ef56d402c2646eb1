/*
 * Answers the console's commands for social comments: reading and changing the chat settings, and
 * putting a comment on air or taking it off. Changed settings are saved first and then start new
 * readers, which fill the list of messages from threads of their own. A shown comment is looked up
 * in that list by its id, written into the one title marked "social", and brought on through an
 * overlay function.
 */
#include "data/social_commands.h"

#include <algorithm>
#include <charconv>
#include <cstdlib>

#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "data/chat.h"
#include "data/chat_readers.h"
#include "output/overlays.h"
#include "platform/secrets.h"
#include "state/app.h"
#include "titles/title_change.h"
#include "titles/title_save.h"

namespace zuno {

namespace {

// A test has servers of its own: ZUNO_YOUTUBE_API as "http://127.0.0.1:8080", ZUNO_TWITCH_CHAT as "127.0.0.1:6667".
ChatServers chat_servers() {
  ChatServers servers;
  if (const char* youtube = std::getenv("ZUNO_YOUTUBE_API")) servers.youtube = youtube;
  if (const char* twitch = std::getenv("ZUNO_TWITCH_CHAT")) {
    const std::string_view address = twitch;
    const size_t colon = std::min(address.rfind(':'), address.size());
    servers.twitch = address.substr(0, colon);
    std::from_chars(address.data() + std::min(colon + 1, address.size()), address.data() + address.size(), servers.twitch_port);
  }
  return servers;
}

void start_youtube(const ChatFeed& feed, const SocialSettings& settings) {
  const std::string key(trimmed(unseal_secret(settings.youtube_key)));
  if (!key.empty()) {
    // The thread outlives this call, so it gets copies of the feed, the address and the key.
    start_detached("zuno-chat-youtube", [feed, address = settings.youtube, key] {
      read_youtube_chat(chat_servers(), feed, address, key);
    });
  } else if (is_secret_lost(settings.youtube_key)) {
    feed.set_status(tr("YouTube: the API key was saved on another computer - enter it again",
                       "YouTube: khóa API được lưu trên máy khác - hãy nhập lại"));
  } else {
    feed.set_status(tr("YouTube: enter an API key", "YouTube: hãy nhập khóa API"));
  }
}

Result<CommandAnswer> social_get(App& app, const CommandArgs&) {
  Json::Array comments, status;
  for (const ChatMessage& each : chat_messages()) {
    comments.push_back(Json::Object{{"id", each.id}, {"source", each.source}, {"author", each.author}, {"text", each.text}});
  }
  for (const auto& [source, text] : chat_status()) status.push_back(Json::Array{source, text});
  // A copy, so that the lock is held for this statement and not while the answer is built.
  const SocialSettings settings = app.shared->settings.lock()->social;
  // The key itself stays here: the console gets an empty text in its place, and hasKey to tell
  // whether one is stored.
  return Json(Json::Object{{"cfg", Json::Object{{"twitch", settings.twitch}, {"youtube", settings.youtube}, {"youtubeKey", ""}}},
                           {"comments", std::move(comments)},
                           {"hasKey", !settings.youtube_key.empty()},
                           {"status", std::move(status)}});
}

// An empty key keeps the stored one.
Result<CommandAnswer> social_set(App& app, const CommandArgs& args) {
  const auto given = TRY(args.get<SocialSettings>("cfg"));
  const bool forget_key = TRY(args.get<std::optional<bool>>("clearKey")).value_or(false);
  const std::string typed(trimmed(given.youtube_key));
  // A clearKey of true wins over a key typed in the same call. An empty result for a key that was
  // typed means that sealing failed, which is found out before any setting is touched.
  const std::string sealed = forget_key ? "" : seal_secret(typed);
  if (!forget_key && !typed.empty() && sealed.empty()) {
    return fail(tr("The API key could not be stored safely; nothing was changed",
                   "Không lưu được khóa API một cách an toàn; chưa thay đổi gì"));
  }
  {
    // The lock ends with this block, because start_social_readers takes it again below.
    auto settings = app.shared->settings.lock();
    settings->social.twitch = trimmed(given.twitch);
    settings->social.youtube = trimmed(given.youtube);
    if (forget_key || !typed.empty()) settings->social.youtube_key = sealed;
  }
  app.shared->save_settings();
  start_social_readers(app);
  return Json();
}

// The show's title for comments; null before the first one.
CuePtr comment_title(App& app) {
  for (const CuePtr& cue : app.shared->cues()) {
    if (cue->title && (*cue->title)["social"] == Json(true)) return cue;
  }
  return nullptr;
}

// The title keeps its look and place; only the words are new. `page` is made from it by the console; without one it is
// drawn here.
Result<Uuid> save_comment(App& app, const ChatMessage& comment, const std::optional<std::string>& page) {
  // There are three ways from here. A title that exists, without a page, has just its words
  // changed; no title and no page makes a new one from the "lower3" template; with a page, the
  // title is saved together with it, under the old id and name if there are any.
  const CuePtr cue = comment_title(app);
  if (cue && !page) {
    TRY(change_title(app, cue->id, "comment", Json::Object{{"author", comment.author}, {"words", comment.text}}));
    return cue->id;
  }
  // A copy of the cue's title, so that the one in the show stays as it is until the save.
  Json title = cue ? *cue->title : Json(Json::Object{{"template", "lower3"}, {"social", true}, {"bg", "transparent"}});
  title["title"] = comment.author;
  title["subtitle"] = comment.text;
  if (!page) return save_edited_title(app, {}, "Social", title, {});
  const std::optional<Uuid> id = cue ? std::optional(cue->id) : std::nullopt;
  const std::string name = cue ? cue->display_name : "Social";
  return save_title(app, id, {.title = std::move(title), .name = name, .page = *page, .live = {}});
}

// Wherever the comment stands: another overlay or screen may have been chosen since.
Result<> hide_comment(App& app, uint64_t chosen_slot) {
  bool was_shown = false;
  if (const CuePtr title = comment_title(app)) {
    for (const ChannelPtr& channel : list_all_channels(app)) {
      const OverlaySlots slots = get_overlay_slots(*channel, false);
      for (size_t slot = 0; slot < slots.size(); ++slot) {
        if (!slots[slot] || slots[slot]->cue_id != title->id) continue;
        set_overlay_slot(*channel, slot, false, {});
        was_shown = true;
      }
    }
  }
  // When no slot holds the title, the Off function of the chosen slot is run instead, and its
  // result is the answer.
  return was_shown ? Result<>() : app.functions.run(fmt::format("OverlayInput{}Off", chosen_slot), "", "");
}

Result<CommandAnswer> social_show(App& app, const CommandArgs& args) {
  const auto id = TRY(args.get<std::optional<uint64_t>>("id"));
  // Without a slot it is 1; 0 becomes 1 and 12 becomes 8.
  const uint64_t slot = std::clamp<uint64_t>(TRY(args.get<std::optional<uint64_t>>("slot")).value_or(1), 1, 8);
  auto page = TRY(args.get<std::optional<std::string>>("html"));
  // The arguments are read before this point, so a bad one fails at once. The work itself is
  // handed back under the name of the title queue, and captures its values by copy because `args`
  // is gone by then. No id means that the comment is to be taken off.
  return Rest{[&app, id, slot, page]() -> Result<CommandAnswer> {
                if (!id) {
                  TRY(hide_comment(app, slot));
                  return Json();
                }
                const auto comment = find_chat_message(*id);
                if (!comment) return fail(tr("This comment is no longer in the list", "Bình luận này không còn trong danh sách"));
                // Saved first: the overlay comes on with the new words, not with those of the last comment.
                const Uuid title = TRY(save_comment(app, *comment, page));
                TRY(app.functions.run(fmt::format("OverlayInput{}In", slot), title.text(), ""));
                return Json();
              },
              std::string(title_queue)};
}

}  // namespace

void start_social_readers(App& app) {
  const SocialSettings settings = app.shared->settings.lock()->social;
  // The old feeds end before new ones begin, and the new ones carry the generation that this
  // returns. A chat whose setting is blank gets no reader, so clearing the name is how it is
  // turned off.
  const uint64_t generation = end_chat_feeds();
  if (!is_blank(settings.twitch)) {
    start_detached("zuno-chat-twitch", [feed = ChatFeed(generation, "Twitch"), channel = settings.twitch] {
      read_twitch_chat(chat_servers(), feed, channel);
    });
  }
  if (!is_blank(settings.youtube)) start_youtube(ChatFeed(generation, "YouTube"), settings);
}

void add_social_commands(App& app) {
  const auto add = command_adder(app);
  add("social_get", social_get);
  add("social_set", social_set);
  add("social_show", social_show);
}

}  // namespace zuno
