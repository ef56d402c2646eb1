/*
 * Answers the console's dialogs with one JSON view and stores the settings they send back. On the
 * way out, secrets are replaced by the flags `keySet` and `passSet`; on the way in, typed secrets
 * are sealed before the settings lock is taken, then untouched ones are filled in from the stored
 * streams under it. Streams are paired by index in both directions. The hook lists have no lock of
 * their own, so they must be filled before other threads read them.
 */
#include "cast/cast_settings.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/record.h"
#include "base/strings.h"
#include "base/text.h"
#include "cast/capture_sources.h"
#include "cast/cast_state.h"
#include "cast/recording_plan.h"
#include "model/cast_config.h"
#include "output/channels.h"
#include "platform/monitors.h"
#include "platform/secrets.h"
#include "state/app.h"
#include "state/page_forms.h"

namespace zuno {

namespace {

struct Service {
  std::string_view id, address;
};
constexpr Service services[] = {
    {"youtube", "rtmp://a.rtmp.youtube.com/live2"},
    {"youtube_backup", "rtmp://b.rtmp.youtube.com/live2?backup=1"},
    {"youtube_rtmps", "rtmps://a.rtmps.youtube.com:443/live2"},
    {"facebook", "rtmps://live-api-s.facebook.com:443/rtmp/"},
    {"twitch", "rtmp://live.twitch.tv/app"},
    {"tiktok", ""},  // every account has its own
};

// What other features have given.
struct Hooks {
  std::vector<std::function<void(Json&)>> view;
  std::vector<std::function<void()>> changed;
};
Hooks& hooks() {
  static Hooks all;
  return all;
}

Json::Array service_entries() {
  Json::Array entries;
  for (const Service& service : services) {
    entries.push_back(Json::Object{{"id", service.id}, {"url", service.address.empty() ? Json() : Json(service.address)}});
  }
  return entries;
}

// The id is the channel's position counted from 0, while the substitute name counts from 1: a
// nameless first channel is "pgm:0", "Screen 1".
Json::Array screen_entries(App& app) {
  Json::Array entries;
  for (const ChannelPtr& channel : list_channels(app)) {
    std::string name = get_output_settings(*channel).name;
    if (is_blank(name)) name = fmt::format("Screen {}", entries.size() + 1);
    entries.push_back(Json::Object{{"id", fmt::format("pgm:{}", entries.size())}, {"name", name}});
  }
  return entries;
}

Json::Array monitor_entries() {
  Json::Array entries;
  for (const MonitorInfo& monitor : list_monitors()) {
    entries.push_back(Json::Object{{"id", "mon:" + monitor.device},
                                   {"n", entries.size() + 1},
                                   {"w", monitor.rect.w},
                                   {"h", monitor.rect.h},
                                   {"primary", monitor.primary}});
  }
  return entries;
}

Json::Array cue_entries(App& app) {
  Json::Array entries;
  for (const CuePtr& cue : app.shared->cues()) {
    entries.push_back(Json::Object{{"id", "in:" + cue->id.text()}, {"name", cue->display_name}, {"kind", enum_name(cue->kind)}});
  }
  return entries;
}

// What the hosts of one site have in common: "youtube.com" for "rtmp://a.rtmp.youtube.com/live2".
std::string site_of(std::string_view address) {
  const size_t scheme = address.find("://");
  if (scheme == address.npos) return "";
  std::string_view place = address.substr(scheme + 3);
  // The path goes first, so that an '@' or ':' in it is not taken for the end of a user name or
  // the start of a port.
  place = place.substr(0, place.find_first_of("/?#"));
  place = place.substr(place.rfind('@') + 1);  // all of it without one
  // A bracketed IPv6 host may hold colons, so it is cut at its bracket: "[::1]:1935" gives "[::1",
  // which is enough for comparing.
  if (place.starts_with('[')) return std::string(place.substr(0, place.find(']')));
  const std::string host = lower_ascii(place.substr(0, place.find(':')));
  // A numeric address has no site above it and counts as a whole; an empty host also ends here.
  if (host.find_first_not_of("0123456789.") == host.npos) return host;
  // Steps back one dot per label: for "a.rtmp.youtube.com" and 2 it passes the dots at 14 and 6
  // and returns "youtube.com". A `dot` of 0 means that the host has no more labels; going on from
  // there would wrap `dot - 1` round and search from the end again.
  const auto last_labels = [&](int count) {
    size_t dot = host.npos;
    while (count-- > 0 && dot != 0) dot = (dot = host.rfind('.', dot - 1)) == host.npos ? 0 : dot;
    return host.substr(dot == 0 ? 0 : dot + 1);
  };
  // Two labels of at most 6 characters are taken for a shared suffix and get a third:
  // "live.example.co.uk" gives "example.co.uk", as "co.uk" has 5, while "youtube.com" has 11 and
  // stays.
  return last_labels(last_labels(2).size() <= 6 ? 3 : 2);  // of "co.uk" there are many
}

std::string site_of(const StreamDest& destination) {
  return site_of(is_blank(destination.url) ? service_address(destination.service) : destination.url);
}

std::vector<std::string> chosen_sources(const CastConfig& config) {
  std::vector<std::string> sources{config.ndi_source};
  for (const RecorderCfg& recorder : config.recorders) sources.push_back(recorder.source);
  for (const StreamDest& stream : config.streams) sources.push_back(stream.source);
  return sources;
}

// A key is for the site for which it was typed. One that was typed before there was an address waits for it.
bool keeps_secrets(const StreamDest& stored, const StreamDest& changed) {
  const std::string site = site_of(stored);
  // Going from "youtube" to "youtube_backup" stays on "youtube.com" and keeps the key; going to
  // "twitch" gives "twitch.tv" and does not.
  return site.empty() || site == site_of(changed);
}

// The text to store for a secret that the operator typed.
Result<std::string> sealed(std::string_view secret) {
  std::string text = seal_secret(secret);
  // An empty result for a secret that was not empty means that sealing failed. Storing it would
  // look like a key left untouched.
  if (text.empty() && !secret.empty()) {
    return fail(tr("The stream key could not be stored safely; nothing was changed",
                   "Không lưu được khóa luồng một cách an toàn; chưa thay đổi gì"));
  }
  return text;
}

}  // namespace

void add_to_cast_settings(std::function<void(Json& view)> add) { hooks().view.push_back(std::move(add)); }
void on_cast_settings_changed(std::function<void()> listener) { hooks().changed.push_back(std::move(listener)); }
void cast_settings_changed() {
  for (const auto& listener : hooks().changed) listener();
}

std::string_view service_address(std::string_view service) {
  const auto found = std::ranges::find(services, service, &Service::id);
  // An unknown service gives the same empty address as one without a fixed address.
  return found == std::end(services) ? std::string_view() : found->address;
}

Json run_cast_get(App& app) {
  // Works on a copy, so the lock is released at once and the migration does not alter the stored
  // settings.
  CastConfig config = app.shared->settings.lock()->cast;
  migrate_cast_config(config);
  Json::Array key_set, pass_set;
  for (const StreamDest& stream : config.streams) {
    key_set.push_back(!stream.key.empty());
    pass_set.push_back(!stream.passphrase.empty());
  }
  Json view;
  // Moves `config` away, so the flags above have to be taken first.
  view["config"] = record_to_json(without_secrets(std::move(config)));
  view["keySet"] = std::move(key_set);
  view["passSet"] = std::move(pass_set);
  view["recordDir"] = valid_utf8(default_recording_folder().string());
  view["status"] = build_cast_state(app);
  view["screens"] = screen_entries(app);
  view["monitors"] = monitor_entries();
  view["cues"] = cue_entries(app);
  view["services"] = service_entries();
  // Comes last, so an addition finds the finished view and can replace entries in it.
  for (const auto& add : hooks().view) add(view);
  return view;
}

Result<> store_cast_settings(App& app, CastConfig config, const std::vector<bool>& clear_keys) {
  migrate_cast_config(config);
  std::vector<bool> new_key, new_phrase;
  for (size_t i = 0; i < config.streams.size(); ++i) {
    StreamDest& stream = config.streams[i];
    // `clear_keys` may be shorter than the list of streams; those beyond its end are not cleared.
    bool clear = i < clear_keys.size() && clear_keys[i];
    // The key loses surrounding blanks, so one of blanks alone counts as not typed. The pass
    // phrase is sealed exactly as given.
    stream.key = clear ? "" : TRY(sealed(trimmed(stream.key)));
    stream.passphrase = clear ? "" : TRY(sealed(stream.passphrase));
    // A cleared secret counts as new although it is empty; otherwise the loop below would bring
    // the stored one back.
    new_key.push_back(clear || !stream.key.empty());
    new_phrase.push_back(clear || !stream.passphrase.empty());
  }
  // Taken now because `config` is moved into the settings below.
  const std::vector<std::string> chosen = chosen_sources(config);
  {
    // Held only for merging and replacing, so that saving and asking for monitors happen after its
    // release.
    auto settings = app.shared->settings.lock();
    const std::vector<StreamDest>& stored = settings->cast.streams;
    for (size_t i = 0; i < config.streams.size() && i < stored.size(); ++i) {
      // The stored secret is not carried to another site; a newly typed one in `config` stays as
      // it is.
      if (!keeps_secrets(stored[i], config.streams[i])) continue;
      if (!new_key[i]) config.streams[i].key = stored[i].key;
      if (!new_phrase[i]) config.streams[i].passphrase = stored[i].passphrase;
    }
    settings->cast = std::move(config);
  }
  app.shared->save_settings();
  for (const std::string& source : chosen) ask_for_monitor(source);
  return {};
}

}  // namespace zuno
