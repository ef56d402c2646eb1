/*
 * Keeps the pipelines in one locked map and links them with the encoders of an engine run.
 * `picture_demand` and `sound_demand` gather what the run's pipelines want; the deliver methods
 * then offer each result to the pipelines whose settings match it. These go through `for_each`,
 * which holds the lock on the map while a pipeline is served; a pipeline's status has its own
 * lock, taken inside that one. `put` and `take` hand entries back to the caller, so that no thread
 * is joined under the lock.
 */
#include "cast/pipeline_registry.h"

#include <algorithm>

namespace zuno {

namespace {

bool accepts_packets(PipelineEntry& entry) { return entry.packets && entry.encode && !entry.status->lock()->ended(); }

// Sound is cut right at the end: with an end of 5000, a block at 4999 passes and one at 5000 does
// not.
bool accepts_sound(PipelineEntry& entry, int64_t time) {
  if (!accepts_packets(entry)) return false;
  const std::optional<int64_t> end = entry.status->lock()->end;
  return !end || time < *end;
}

void send(PipelineEntry& entry, PipelineMessage message) {
  if (entry.packets.send(std::move(message)) == SendResult::Full) ++entry.status->lock()->dropped;
}

template <class Value>
void sort_and_unite(std::vector<Value>& values) {
  // `unique` removes only equal neighbours, hence the sorting first: 320, 192, 320 becomes 192,
  // 320.
  std::sort(values.begin(), values.end());
  values.erase(std::unique(values.begin(), values.end()), values.end());
}

}  // namespace

std::string_view pipeline_kind_name(PipelineKind kind) {
  switch (kind) {
    case PipelineKind::Recording: return "recording";
    case PipelineKind::Stream: return "stream";
    case PipelineKind::ScreenStream: return "screenStream";
    case PipelineKind::Ndi: return "ndi";
    case PipelineKind::NdiSend: return "ndiSend";
    case PipelineKind::ScreenSend: return "screenSend";
    case PipelineKind::Replay: return "replay";
    case PipelineKind::LiveInput: return "liveInput";
    case PipelineKind::Camera: return "camera";
  }
  return "";
}

std::string_view pipeline_state_name(PipelineState state) {
  switch (state) {
    case PipelineState::Connecting: return "connecting";
    case PipelineState::Live: return "live";
    case PipelineState::Reconnecting: return "reconnecting";
    case PipelineState::Stopped: return "stopped";
    case PipelineState::Error: return "error";
  }
  return "error";
}

std::optional<PipelineEntry> PipelineRegistry::put(const std::string& name, PipelineEntry entry) {
  auto entries = entries_.lock();
  std::optional<PipelineEntry> previous;
  auto found = entries->find(name);
  if (found != entries->end()) {
    // The old entry may still hold a running thread. A joinable std::thread must not be destroyed,
    // so the caller has to join it.
    previous = std::move(found->second);
    found->second = std::move(entry);
  } else {
    entries->emplace(name, std::move(entry));
  }
  return previous;
}

std::optional<PipelineEntry> PipelineRegistry::take(const std::string& name) {
  auto entries = entries_.lock();
  auto found = entries->find(name);
  if (found == entries->end()) return {};
  std::optional<PipelineEntry> entry = std::move(found->second);
  entries->erase(found);
  return entry;
}

std::vector<std::string> PipelineRegistry::names() {
  std::vector<std::string> names;
  auto entries = entries_.lock();
  for (auto& [name, entry] : *entries) names.push_back(name);
  return names;
}

// The shared pointer outlives the entry: whoever holds it can still read the status after `take`.
SharedStatus PipelineRegistry::status_of(const std::string& name) {
  auto entries = entries_.lock();
  auto found = entries->find(name);
  return found == entries->end() ? nullptr : found->second.status;
}

std::vector<NamedStatus> PipelineRegistry::statuses() {
  std::vector<NamedStatus> statuses;
  auto entries = entries_.lock();
  for (auto& [name, entry] : *entries) statuses.push_back({name, entry.status->copy()});
  return statuses;
}

// `body` runs with the map locked, so it must neither wait nor call the registry again. Comparing
// addresses is enough: an entry keeps its run alive, so the address cannot pass to another run
// meanwhile.
void PipelineRegistry::for_each(const CastRun& run, const std::function<void(PipelineEntry&)>& body) {
  auto entries = entries_.lock();
  for (auto& [name, entry] : *entries) {
    if (entry.engine.get() == &run) body(entry);
  }
}

PictureDemand PipelineRegistry::picture_demand(const CastRun& run) {
  PictureDemand demand;
  for_each(run, [&](PipelineEntry& entry) {
    if (entry.encode && !entry.status->lock()->ended()) {
      VideoEncodeSettings key = entry.encode->encoder_key();
      // Reading and clearing in one step uses the wish up and loses none that is set meanwhile.
      // The key is copied, as it may be moved away below.
      if (entry.key_wanted->exchange(false)) demand.begin_anew.push_back(key);
      if (std::find(demand.encodings.begin(), demand.encodings.end(), key) == demand.encodings.end()) {
        demand.encodings.push_back(std::move(key));
      }
    }
    // Resting stops only the raw pictures; `sound_demand` does not look at it.
    if (entry.raw_request && !entry.status->lock()->resting) demand.raw.push_back(*entry.raw_request);
  });
  sort_and_unite(demand.raw);
  return demand;
}

SoundDemand PipelineRegistry::sound_demand(const CastRun& run) {
  SoundDemand demand;
  for_each(run, [&](PipelineEntry& entry) {
    demand.raw |= static_cast<bool>(entry.raw_frames);
    if (!entry.encode) return;
    demand.pcm |= entry.encode->is_for_editing();
    // A pipeline with `mjpeg` set adds to neither of these two lists. Equal bitrates are united
    // below, so 192, 320 and 192 ask for two encodings.
    if (!entry.encode->mjpeg) (entry.before_master ? demand.before_master_kbps : demand.aac_kbps).push_back(entry.encode->audio_kbps);
    if (entry.multitrack) demand.track_kbps.push_back(entry.encode->audio_kbps);
  });
  sort_and_unite(demand.aac_kbps);
  sort_and_unite(demand.track_kbps);
  sort_and_unite(demand.before_master_kbps);
  return demand;
}

void PipelineRegistry::deliver_picture(const CastRun& run, const VideoEncodeSettings& encoder_key,
                                       const EncodedVideoPacket& packet) {
  for_each(run, [&](PipelineEntry& entry) {
    if (!accepts_packets(entry) || entry.encode->encoder_key() != encoder_key) return;
    {
      // Locked only within this block, because `send` takes the same lock to count a lost packet.
      auto status = entry.status->lock();
      if (status->end && packet.time >= *status->end) {
        // This relies on packets arriving in order of time: the first one at or after the end
        // shows that no earlier picture is still to come. It is not passed on itself.
        status->pictures_complete = true;
        return;
      }
      status->encoder_problem.reset();
    }
    send(entry, packet);
  });
}

void PipelineRegistry::report_encoder_problem(const CastRun& run, const VideoEncodeSettings& encoder_key,
                                              const std::string& problem) {
  for_each(run, [&](PipelineEntry& entry) {
    if (entry.encode && entry.encode->encoder_key() == encoder_key) entry.status->lock()->encoder_problem = problem;
  });
}

void PipelineRegistry::deliver_raw_picture(const CastRun& run, const PictureRequest& request, const RawPicture& picture) {
  for_each(run, [&](PipelineEntry& entry) {
    // An entry without a `raw_request` equals no request and gets no picture, though it may still
    // get raw sound.
    if (entry.raw_frames && entry.raw_request == request) entry.raw_frames.send(picture);
  });
}

void PipelineRegistry::deliver_raw_sound(const CastRun& run, const std::vector<int16_t>& samples, int64_t time) {
  for_each(run, [&](PipelineEntry& entry) {
    if (entry.raw_frames) entry.raw_frames.send(RawSound{samples, time});
  });
}

void PipelineRegistry::deliver_pcm(const CastRun& run, const PcmBlock& block) {
  for_each(run, [&](PipelineEntry& entry) {
    // `accepts_sound` goes first, for it makes sure that `encode` is set before it is read.
    if (accepts_sound(entry, block.time) && entry.encode->is_for_editing()) send(entry, block);
  });
}

void PipelineRegistry::deliver_aac(const CastRun& run, uint32_t kbps, const AacPacket& packet, bool before_master) {
  for_each(run, [&](PipelineEntry& entry) {
    if (entry.before_master != before_master || !accepts_sound(entry, packet.time)) return;
    if (entry.encode->audio_kbps == kbps) send(entry, packet);
  });
}

void PipelineRegistry::deliver_track(const CastRun& run, uint32_t kbps, const TrackAacPacket& packet) {
  for_each(run, [&](PipelineEntry& entry) {
    if (!entry.multitrack || !accepts_sound(entry, packet.packet.time)) return;
    if (entry.encode->audio_kbps == kbps) entry.packets.send(packet);
  });
}

}  // namespace zuno
