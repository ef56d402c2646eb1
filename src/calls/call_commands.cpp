/*
 * Turns the console's call commands into changes of the show, the settings and the mixer. A new
 * call becomes a web page cue whose source carries room, key and screen, followed by a mixer input
 * whose device is "call:" and the room; by that device a later rename finds the voice again. Mixer
 * inputs are changed through change_mixer, while the relay is set under the settings lock and
 * saved after it is released.
 */
#include "calls/call_commands.h"

#include <algorithm>

#include "audio/audio_mixer.h"
#include "audio/change_mixer.h"
#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "calls/call_feed.h"
#include "calls/calls.h"
#include "model/cue_new.h"
#include "platform/secrets.h"
#include "state/app.h"
#include "state/input_check.h"

namespace zuno {
namespace {

std::string guest_name(std::string_view typed) {
  typed = trimmed(typed);
  if (typed.empty()) return std::string(tr("Guest", "Khách mời"));
  constexpr size_t longest = 40;  // characters
  size_t end = 0;
  for (size_t characters = 0; end < typed.size(); ++end) {
    // UTF-8 bytes of the form 10xxxxxx continue a character, all others begin one, so the cut can
    // only fall between characters. With 41 characters, the first byte of the last one finds the
    // count at 40 and stops the loop there; shorter names run to their end.
    const bool begins = (typed[end] & 0xc0) != 0x80;
    if (begins && characters++ == longest) break;
  }
  return std::string(typed.substr(0, end));
}

constexpr std::string_view sound[] = {"audio", "tiếng"};
std::string voice_name(const Cue& cue, std::string_view word = tr(sound[0], sound[1])) {
  return fmt::format("{} ({})", cue.display_name, word);
}

Json call_info(App& app) {
  // A copy, so that the settings are not locked while the answer is built. The password itself
  // stays out: the console learns only whether one is stored.
  const auto settings = app.shared->settings.copy();
  return Json::Object{{"server", call_server_address()},
                      {"turnUrl", settings.call_turn_url},
                      {"turnUser", settings.call_turn_user},
                      {"turnSet", !settings.call_turn_pass.empty()}};
}

// A source that is no call gives an empty Json. A call whose room has no feed is reported as
// waiting, without sound.
Json call_status(std::string_view source) {
  const auto call = parse_call_source(source);
  if (!call) return {};
  const CallStatus status = get_call_status(call->room).value_or(CallStatus{"waiting"});
  return Json::Object{{"state", status.text}, {"audio", status.active}, {"guestUrl", guest_link(call->room)}};
}

}  // namespace

Result<> add_call_voice(App& app, const std::string& room, const Cue& cue) {
  const std::string id = "call-" + room, device = "call:" + room;
  // Also one that the operator has given a microphone instead.
  const auto is_there = [&](const AppSettings& settings) {
    return std::ranges::any_of(settings.audio_inputs, [&](const AudioInputCfg& one) { return one.id == id || one.device_id == device; });
  };
  if (is_there(*app.shared->settings.lock())) return {};
  const bool is_heard = app.audio->is_on_speakers(InputMix{});  // through the Master's own output
  return change_mixer(app, [&](AppSettings& settings) -> Result<> {
    // Asked again because the settings were unlocked after the first look, and another thread may
    // have added the voice meanwhile.
    if (is_there(settings)) return {};
    AudioInputCfg voice;
    voice.id = id;
    voice.device_id = device;
    voice.name = free_input_name(settings, voice_name(cue));
    voice.follow = cue.id;
    voice.monitor = !is_heard;  // the hall hears a guest as it hears a film, and once
    settings.audio_inputs.push_back(std::move(voice));
    return {};
  });
}

void rename_call_voice(App& app, const Cue& before, const Cue& after) {
  const auto call = parse_call_source(after.source);
  if (!call || before.display_name == after.display_name) return;
  // The guest may have been invited in the other language, or be the second of this name.
  const auto is_own = [&](std::string_view name) {
    return std::ranges::any_of(sound, [&](std::string_view word) {
      const std::string own = voice_name(before, word);
      // Behind the made name only a number may follow. For "An (audio)", that name itself and "An
      // (audio) (2)" count as made here, while "An (audio) left" holds letters and is kept as the
      // operator's own.
      return name.starts_with(own) && name.find_first_not_of(" (0123456789)", own.size()) == name.npos;
    });
  };
  (void)change_mixer(app, [&](AppSettings& settings) -> Result<> {
    for (AudioInputCfg& voice : settings.audio_inputs) {
      if (voice.device_id != "call:" + call->room || !is_own(voice.name)) continue;
      voice.name.clear();  // its own old name is free
      voice.name = free_input_name(settings, voice_name(after));
    }
    return {};
  });
}

Result<std::string> create_call(App& app, std::string_view room, std::string_view key, std::string_view name, uint64_t screen) {
  if (!is_call_id(room) || !is_call_id(key)) return fail("bad room");
  // The address only serves to get a cue of the web page kind; the call's own source replaces it
  // below.
  auto made = TRY(new_cue_from_path("https://guest.invalid/"));
  if (!made || made->kind != SourceKind::WebPage) return fail("cue");
  const CallSource source{std::string(room), std::string(key), screen};
  made->source = source.text();
  made->display_name = guest_name(name);
  made->muted = true;  // the guest is heard through the mixer
  const auto cue = std::make_shared<const Cue>(std::move(*made));
  app.shared->show.lock()->cues.push_back(cue);
  TRY(add_call_voice(app, source.room, *cue));
  app.shared->autosave_and_emit_show();
  spawn_input_check(app, {cue});
  begin_call(source, cue->display_name);
  log_message(LogLevel::Info, "zuno::call_ui",
              trf("Video call \"{}\" added", "Đã thêm cuộc gọi \"{}\"", cue->display_name));
  return guest_link(room);
}

Result<> set_call_relay(App& app, std::string_view url, std::string_view user, std::string_view password) {
  url = trimmed(url);
  if (!url.empty() && !url.starts_with("turn:") && !url.starts_with("turns:")) {
    return fail(tr("The TURN address must start with turn: or turns:", "Địa chỉ TURN phải bắt đầu bằng turn: hoặc turns:"));
  }
  // Sealed before the settings are touched, so a failure here leaves address, user and password as
  // they were.
  const std::string sealed = seal_secret(password);
  if (!password.empty() && sealed.empty()) {
    return fail(tr("The password could not be stored - the old one still applies",
                   "Không lưu được mật khẩu - mật khẩu cũ vẫn còn hiệu lực"));
  }
  {
    auto settings = app.shared->settings.lock();
    settings->call_turn_url = url;
    settings->call_turn_user = trimmed(user);
    // A new sealed password replaces the old one, an empty one beside an address leaves it, and an
    // empty one without an address clears it.
    if (!sealed.empty()) settings->call_turn_pass = sealed;
    else if (url.empty()) settings->call_turn_pass.clear();
  }
  app.shared->save_settings();
  return {};
}

void add_call_commands(App& app) {
  const auto add = command_adder(app);
  add("call_create", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    // The arguments are read before create_call runs, so one that is missing ends the command with
    // nothing added.
    const auto room = TRY(args.get<std::string>("room")), key = TRY(args.get<std::string>("key")),
               name = TRY(args.get<std::string>("name"));
    return Json(TRY(create_call(app, room, key, name, TRY(args.get<uint64_t>("screen")))));
  });
  add("call_set_turn", [](App& app, const CommandArgs& args) -> Result<CommandAnswer> {
    const auto url = TRY(args.get<std::string>("url")), user = TRY(args.get<std::string>("user")),
               password = TRY(args.get<std::string>("pass"));
    TRY(set_call_relay(app, url, user, password));
    return Json();
  });
  add("call_info", [](App& app, const CommandArgs&) -> Result<CommandAnswer> { return call_info(app); });
  add("call_status", [](App&, const CommandArgs& args) -> Result<CommandAnswer> {
    return call_status(TRY(args.get<std::string>("source")));
  });
}

}  // namespace zuno
