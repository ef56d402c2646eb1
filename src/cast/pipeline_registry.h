#pragma once

#include <functional>
#include <map>
#include <string>
#include <vector>

#include "cast/pipeline.h"

namespace zuno {

// What the pipelines of one engine run ask for at one tick, without repetitions.
struct PictureDemand {
  std::vector<VideoEncodeSettings> encodings;  // encoder keys
  std::vector<VideoEncodeSettings> begin_anew;  // those that are to make a key picture
  std::vector<PictureRequest> raw;             // sorted
};
struct SoundDemand {
  std::vector<uint32_t> aac_kbps, track_kbps, before_master_kbps;  // ascending
  bool raw = false, pcm = false;
};

struct NamedStatus {
  std::string id;
  PipelineStatus status;
};

// The running pipelines by name. The encoder threads hand out through it what they make: nothing here waits, and a
// pipeline whose queue is full loses the packet and counts it. A run of the engine serves only its own pipelines.
class PipelineRegistry {
 public:
  // Puts the entry in; what was there under that name comes back and is the caller's to end.
  std::optional<PipelineEntry> put(const std::string& name, PipelineEntry entry);
  std::optional<PipelineEntry> take(const std::string& name);
  std::vector<std::string> names();
  // Null when there is none of that name.
  SharedStatus status_of(const std::string& name);
  std::vector<NamedStatus> statuses();  // sorted by name

  PictureDemand picture_demand(const CastRun& run);
  SoundDemand sound_demand(const CastRun& run);

  void deliver_picture(const CastRun& run, const VideoEncodeSettings& encoder_key, const EncodedVideoPacket& packet);
  void report_encoder_problem(const CastRun& run, const VideoEncodeSettings& encoder_key, const std::string& problem);
  void deliver_raw_picture(const CastRun& run, const PictureRequest& request, const RawPicture& picture);
  void deliver_raw_sound(const CastRun& run, const std::vector<int16_t>& samples, int64_t time);
  void deliver_pcm(const CastRun& run, const PcmBlock& block);
  void deliver_aac(const CastRun& run, uint32_t kbps, const AacPacket& packet, bool before_master = false);
  void deliver_track(const CastRun& run, uint32_t kbps, const TrackAacPacket& packet);

 private:
  void for_each(const CastRun& run, const std::function<void(PipelineEntry&)>& body);

  Guarded<std::map<std::string, PipelineEntry>> entries_;
};

}  // namespace zuno
