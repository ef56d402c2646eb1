/*
 * Builds the JSON that pages receive about settings and the whole state. Each path out goes
 * through a copy whose secrets are emptied, while the caller's record keeps them. Settings exist
 * in two forms, a Json value and compact text, and both add `passwordSet`, read from the original
 * record because the copy no longer knows. The state answer gathers copies from the shared state,
 * the log and the running flag.
 */
#include "state/page_forms.h"

#include "base/record_table.h"
#include "state/log_ring.h"
#include "state/running_flag.h"

namespace zuno {

namespace {

AppSettings without_secrets(AppSettings settings) {
  settings.cast = without_secrets(std::move(settings.cast));
  settings.social = without_secrets(std::move(settings.social));
  settings.call_turn_pass.clear();
  settings.remote.password.clear();
  return settings;
}

}  // namespace

const JsonShape& json_shape(const RecoveryItem*) {
  static const RecordTable<RecoveryItem> table("RecoveryItem", {
      field<&RecoveryItem::ch>("ch"),
      field<&RecoveryItem::cue_id>("cueId"),
      field<&RecoveryItem::cue_name>("cueName"),
      field<&RecoveryItem::index>("index"),
  });
  return table;
}

CastConfig without_secrets(CastConfig config) {
  for (StreamDest& stream : config.streams) {
    stream.key.clear();
    stream.passphrase.clear();
  }
  return config;
}

SocialSettings without_secrets(SocialSettings settings) {
  settings.youtube_key.clear();
  return settings;
}

Json remote_cfg_for_page(const RemoteCfg& config) {
  Json value = record_to_json(config);
  value["password"] = "";
  value["passwordSet"] = !config.password.empty();
  return value;
}

Json settings_for_page(const AppSettings& settings) {
  Json value = record_to_json(without_secrets(settings));
  // Replaces the whole remote record: the one from the emptied copy could not tell whether a
  // password is set.
  value["remote"] = remote_cfg_for_page(settings.remote);
  return value;
}

std::string settings_text_for_page(const AppSettings& settings) {
  std::string text = record_to_text(without_secrets(settings));
  // A quotation mark inside a text is escaped, so these can only be the keys themselves.
  constexpr std::string_view password = R"("password":"")";
  // The search starts at the remote record, so that an empty password in an earlier record is not
  // taken for it. It relies on the password having been emptied just above and on compact text
  // without spaces; `at` is then the place right behind the empty value.
  const size_t at = text.find(password, text.find(R"("remote":{)")) + password.size();
  return text.insert(at, settings.remote.password.empty() ? R"(,"passwordSet":false)" : R"(,"passwordSet":true)");
}

// One lock at a time; the parts need not be of the same moment, since every change is followed by its own event.
Json build_app_state(App& app, Json outputs) {
  const ShowFile show = app.shared->show.copy();
  const auto path = app.shared->show_path.copy();
  const auto recovery = app.shared->recovery.copy();
  const Outgoing lost = lost_outgoing();
  Json before_crash;
  // Either source is enough. With no recovery list but a lost recording, the page gets an empty
  // `items` and `recording` true; with neither, the default Json goes out.
  if (recovery || lost != Outgoing{}) {
    before_crash = Json::Object{{"items", record_to_json(recovery.value_or(std::vector<RecoveryItem>()))}};
    for (const auto& [word, kind] : outgoing_words) {
      if (lost.*kind) before_crash[std::string(word)] = true;
    }
  }
  return Json::Object{
      {"show", Json::Object{{"show", record_to_json(show)},
                            {"path", path ? record_to_json(path->native()) : Json()},
                            {"dirty", false}}},
      {"settings", settings_for_page(app.shared->settings.copy())},
      {"outputs", std::move(outputs)},
      {"active", app.active_channel.load()},
      {"logs", record_to_json(recent_logs())},
      {"recovery", std::move(before_crash)},
  };
}

}  // namespace zuno
