/*
 * Chooses the writer for a container and contains the one for transport streams. TsWriter has its
 * muxer turn a message into packets and appends them at `position_`; it goes back to no earlier
 * place, so finish() has nothing to do. The first suitable picture sets `zero_`, which opens the
 * way for later pictures and for sound.
 */
#include "containers/container_writer.h"

#include <optional>

#include "containers/annexb.h"
#include "containers/avi_writer.h"
#include "containers/mkv_writer.h"
#include "containers/mp4_writer.h"
#include "containers/ts_muxer.h"

namespace zuno {

namespace {

class TsWriter final : public ContainerWriter {
 public:
  TsWriter(const ContainerSettings& settings, WriteAt write)
      : hevc_(settings.hevc), muxer_(settings.hevc, settings.sound), write_(std::move(write)) {}

  Result<> write(const PipelineMessage& message) override {
    std::vector<uint8_t> packets;
    if (auto* picture = std::get_if<EncodedVideoPacket>(&message)) {
      if (!zero_) {
        // A decoder could do nothing with pictures before this one. As long as they are dropped
        // `zero_` stays empty, which keeps the sound out as well.
        if (!picture->key || !find_parameter_sets(*picture->data, hevc_).complete()) return {};
        zero_ = picture->time;
      }
      muxer_.write_video(*picture, packets);
    } else if (auto* sound = std::get_if<AacPacket>(&message); sound && zero_ && sound->time >= *zero_) {
      muxer_.write_sound(*sound, packets);
    }
    // A write without bytes has a meaning of its own, a request to bring the disk up to date, so a
    // dropped message must not cause one.
    if (packets.empty()) return {};
    uint64_t at = position_;
    position_ += packets.size();
    return write_(at, std::move(packets));
  }

  Result<> finish() override { return {}; }

 private:
  bool hevc_;
  TsMuxer muxer_;
  WriteAt write_;
  std::optional<int64_t> zero_;
  uint64_t position_ = 0;
};

}  // namespace

std::string_view container_extension(Container container) {
  switch (container) {
    case Container::Mp4: return "mp4";
    case Container::Ts: return "ts";
    case Container::Avi: return "avi";
    case Container::Mkv: return "mkv";
    case Container::Mov:
    case Container::MovProRes: return "mov";
  }
  // Reached for a value outside the enumeration.
  return "mp4";
}

Result<std::unique_ptr<ContainerWriter>> make_container_writer(const ContainerSettings& settings, WriteAt write) {
  switch (settings.container) {
    case Container::Mp4:
    case Container::Mov:
    case Container::MovProRes: return make_mp4_writer(settings, std::move(write));
    case Container::Avi: return make_avi_writer(settings, std::move(write));
    case Container::Mkv: return make_mkv_writer(settings, std::move(write));
    case Container::Ts: return std::make_unique<TsWriter>(settings, std::move(write));
  }
  return fail("unknown container");
}

}  // namespace zuno
