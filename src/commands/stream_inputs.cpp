/*
 * Adds live sources to the show by address and answers requests for their picture. An address is
 * trimmed, checked and turned into a cue before anything is appended, so a refused one leaves the
 * show's list as it was. For viewing there are two ways: a render description found by the input's
 * id, or a single small picture found by its live key.
 */
#include "commands/stream_inputs.h"

#include <algorithm>

#include "base/strings.h"
#include "base/text.h"
#include "commands/commands.h"
#include "commands/cue_edit.h"
#include "live/desktop_capture.h"
#include "live/live_inputs.h"
#include "live/live_pictures.h"
#include "model/cue_new.h"
#include "model/render.h"
#include "network/input_address.h"

namespace zuno {

namespace {

Result<> check_address(std::string_view address) {
  const std::string lower = lower_ascii(address);
  constexpr std::string_view schemes[] = {"mix:",    "desk://",  "srt://", "rtsp://", "ndi://",  "omt://",
                                          "rtmp://", "rtmps://", "udp://", "rtp://",  "http://", "https://"};
  const auto begins = [&](std::string_view scheme) { return lower.starts_with(scheme); };
  if (std::ranges::none_of(schemes, begins)) {
    return fail(tr("The address must start with srt://, rtsp://, rtmp://, udp://, rtp://, http(s)://, ndi:// or omt://",
                   "Địa chỉ phải bắt đầu bằng srt://, rtsp://, rtmp://, udp://, rtp://, http(s)://, ndi:// hoặc omt://"));
  }
  if (begins("desk://")) TRY(parse_desk_address(address));
  if (begins("srt://")) TRY(parse_srt_address(address));
  if (begins("udp://") || begins("rtp://")) TRY(parse_udp_address(address));
  return {};
}

Result<CommandAnswer> add_stream(App& app, const CommandArgs& args) {
  const auto url = TRY(args.get<std::string>("url"));
  const auto name = TRY(args.get<std::string>("name"));
  if (const auto added = add_stream_cue(app, url, name); !added) return fail(added.error().full());
  return Json();
}

// What a tile needs to show a camera or a network input live.
Result<CommandAnswer> multiview_live(App& app, const CommandArgs& args) {
  const CuePtr cue = app.shared->find_cue(TRY(args.get<Uuid>("id")));
  if (!cue) return fail("cue");
  if (cue->kind != SourceKind::Camera && cue->kind != SourceKind::Stream) return fail("not live");
  // The cue is captured as a shared pointer, so it stays valid even if the input leaves the show
  // before this runs.
  return Rest{[&app, cue]() -> Result<CommandAnswer> {
    std::string address;
    // Only a network input has to be started to get an address; a camera is described without one.
    // If the start fails, its error is the answer.
    if (cue->kind == SourceKind::Stream) address = TRY(start_live_input(app, *cue));
    RenderSpec picture = describe_source(*cue, std::move(address));
    // Silences this description only. The cue keeps its own mute and volume, so watching a tile
    // changes nothing on the air.
    if (auto* stream = std::get_if<RenderStream>(&picture)) {
      stream->muted = true;
      stream->volume = 0;
    }
    return JsonText{record_to_text(picture)};
  }};
}

// The same as one small picture, by the input's live key.
Result<CommandAnswer> live_frame(App&, const CommandArgs& args) {
  const auto key = TRY(args.get<std::string>("key"));
  const auto width = TRY(args.get<uint32_t>("w")), height = TRY(args.get<uint32_t>("h"));
  // Each side is limited separately, so proportions may change: 4000 by 3000 becomes 1920 by 1080,
  // and 0 becomes 16. Clamping comes before the cast, which keeps the value within the signed
  // range.
  const auto limited = [](uint32_t side, uint32_t most) { return static_cast<int32_t>(std::clamp(side, 16u, most)); };
  return live_picture(key, {limited(width, 1920), limited(height, 1080)});
}

}  // namespace

Result<> add_stream_cue(App& app, std::string_view address, std::string_view name) {
  address = trimmed(address);
  TRY(check_address(address));
  const auto cue = std::make_shared<const Cue>(TRY(new_stream_cue(address, name)));
  if (cue->source.starts_with("desk://")) ask_for_desktop_source(cue->source);
  append_cues(app, {cue});
  return {};
}

void add_stream_commands(App& app) {
  const auto add = command_adder(app);
  add("add_stream", add_stream);
  add("multiview_live", multiview_live);
  add("live_frame", live_frame, Route::Blocking);
}

}  // namespace zuno
