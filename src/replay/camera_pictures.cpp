/*
 * Turns encoded pictures posted by the console's page into live channels, one for each wanted
 * camera. want_camera_pictures sets the list and tells the page, which then sends its pictures to
 * replay_cam_frame; there they pass through the camera's muxer into its channel. The list has one
 * lock and each muxer another, so that muxing for one camera does not block the others.
 */
#include "replay/camera_pictures.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <map>

#include "base/guarded.h"
#include "network/live_muxer.h"
#include "replay/page_bytes.h"
#include "state/app.h"
#include "state/events.h"

namespace zuno {

namespace {

struct Camera {
  LiveChannelPtr channel;
  Guarded<LiveMuxer> muxer = {};
};
struct Cameras {
  std::map<Uuid, std::shared_ptr<Camera>> all;
  uint64_t number = 0;  // of this state, for its event
};
Guarded<Cameras>& cameras() {
  static auto* wanted = new Guarded<Cameras>;  // threads use it until the process ends
  return *wanted;
}

void tell_page() {
  Json::Array ids;
  uint64_t number = 0;
  {
    // The ids and their number are read under one lock, so that the event describes a single
    // state; it is sent after the lock is released.
    auto wanted = cameras().lock();
    number = wanted->number;
    for (const auto& [input, camera] : wanted->all) ids.emplace_back(input.text());
  }
  Json event;
  event["on"] = !ids.empty();
  event["ids"] = std::move(ids);
  emit_state("main", "replay-cams", number, event.dump());
}

// In units of 100 ns. The page's clock counts microseconds.
int64_t picture_time(std::string_view text) {
  constexpr int64_t longest = 1'000'000'000'000'000;
  // from_chars does not accept a leading plus sign.
  if (text.starts_with('+')) text.remove_prefix(1);
  int64_t time = 0;
  const auto read = std::from_chars(text.data(), text.data() + text.size(), time);
  const bool whole = read.ec == std::errc() && read.ptr == text.data() + text.size();
  // The limit keeps the product within 64 bits. "1500" gives 15000, while "12a" or a time beyond
  // the limit gives 0.
  return whole && std::abs(time) <= longest ? time * 10 : 0;
}

Result<CommandAnswer> replay_cam_frame(const CommandArgs& args) {
  const PageBytes picture = TRY(read_page_bytes(args));
  std::shared_ptr<Camera> camera;
  {
    auto wanted = cameras().lock();
    const auto found = wanted->all.find(picture.input);
    if (found == wanted->all.end()) return Json();  // the page has not heard yet that it ended
    // This reference keeps the camera alive after the list is unlocked, even if it is taken off
    // the list meanwhile.
    camera = found->second;
  }
  const int64_t time = picture_time(page_header(args, "x-ts"));
  // Held until the fragment is pushed, so that fragments reach the channel in the order in which
  // they were muxed.
  auto muxer = camera->muxer.lock();
  const uint32_t formats = muxer->formats();
  auto fragment = muxer->mux_live_sample({picture.bytes, time, time, page_header(args, "x-key") == "1"});
  if (!fragment) return Json();
  // The muxer has met a new format with this picture. The channel needs the new init segment
  // before the first fragment that relies on it.
  if (formats != muxer->formats()) {
    camera->channel->set_live_init(muxer->init_segment(), muxer->codecs());
    camera->channel->set_live_status(fmt::format("{}x{}", muxer->width(), muxer->height()));
  }
  camera->channel->push_live_fragment(std::move(fragment->data), fragment->key, fragment->after_pause);
  return Json();
}

}  // namespace

void want_camera_pictures(const std::vector<Uuid>& inputs) {
  std::map<Uuid, std::shared_ptr<Camera>> ended;
  {
    auto wanted = cameras().lock();
    std::swap(ended, wanted->all);
    for (const Uuid& input : inputs) {
      std::shared_ptr<Camera>& place = wanted->all[input];
      // An input that is named twice has its camera already.
      if (place) continue;
      // Moves the running camera back into the list with its muxer and channel; what is left in
      // `ended` is wanted no more.
      if (const auto running = ended.extract(input)) {
        place = running.mapped();
      } else {
        place = std::make_shared<Camera>(std::make_shared<LiveChannel>("camera-" + input.text()));
      }
    }
    wanted->number = next_state_number();
  }
  // Done without the list's lock, which tell_page takes again.
  for (const auto& [input, camera] : ended) camera->channel->close();
  tell_page();
}

LiveChannelPtr camera_pictures(const Uuid& input) {
  auto wanted = cameras().lock();
  const auto found = wanted->all.find(input);
  return found == wanted->all.end() ? nullptr : found->second->channel;
}

void add_camera_picture_commands(App& app) {
  app.commands.add("replay_cam_frame", Route::Worker, replay_cam_frame);
  // A page that has just loaded asks what is wanted of it.
  app.commands.add("replay_cams", Route::Worker, [](const CommandArgs&) -> Result<CommandAnswer> {
    tell_page();
    return Json();
  });
}

}  // namespace zuno
