#include "containers/recording_writer.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/strings.h"
#include "containers/annexb.h"
#include "containers/file_names.h"

namespace zuno {

namespace {

// The pipeline's queue takes what is recorded meanwhile: three seconds of it at the highest rates.
constexpr std::chrono::seconds next_part_patience{2};

// Ten seconds of pictures that are coded one by one, also when they are full of detail.
size_t backlog_for(const ContainerSettings& container) {
  if (container.container != Container::Avi && container.container != Container::MovProRes) {
    return RecordingFiles::usual_backlog;
  }
  const size_t one_picture = size_t{container.width} * container.height / 2;
  return std::clamp<size_t>(one_picture * container.fps * 10, RecordingFiles::usual_backlog, 1u << 30);
}

}  // namespace

Result<std::unique_ptr<RecordingWriter>> RecordingWriter::open(const RecordingTarget& target, uint32_t part) {
  std::string pattern = target.name;
  if (part > 1 && pattern.find("{part}") == std::string::npos) {
    // Numbered before the writer's own "_2" for taken names, so that the parts sort in their order.
    pattern = std::string(is_blank(pattern) ? usual_name : pattern) + "_{part}";
  }
  std::unique_ptr<RecordingWriter> writer(new RecordingWriter);
  WriteAt write = [out = writer.get()](uint64_t offset, std::vector<uint8_t> bytes) {
    return out->files_->write(offset, std::move(bytes));
  };
  writer->hevc_ = target.container.hevc;
  writer->for_editing_ = target.container.container == Container::Avi || target.container.container == Container::MovProRes;
  writer->container_ = TRY(make_container_writer(target.container, std::move(write)));
  writer->files_ = TRY(RecordingFiles::create(target.folders, expand_name_template(pattern, part),
                                              std::string(container_extension(target.container.container)),
                                              backlog_for(target.container),
                                              part == 1 ? disk_patience : next_part_patience));
  return writer;
}

// The container drops what is older than its first picture.
Result<> RecordingWriter::write(const PipelineMessage& message) {
  if (begun_) return container_->write(message);
  const auto* picture = std::get_if<EncodedVideoPacket>(&message);
  if (!picture) {
    constexpr size_t most = 3000;  // 20 s of three tracks
    if (early_.size() == most) early_.pop_front();
    early_.push_back(message);
    return {};
  }
  begun_ = picture->key && (for_editing_ || find_parameter_sets(*picture->data, hevc_).complete());
  TRY(container_->write(message));
  if (!begun_) return {};
  for (const PipelineMessage& sound : std::exchange(early_, {})) TRY(container_->write(sound));
  return {};
}

void RecordingWriter::end() {
  if (indexed_) return;
  indexed_ = container_->finish();
  files_->end();
}

Result<> RecordingWriter::finish() {
  end();
  Result<> closed = files_->close();
  return *indexed_ ? closed : *indexed_;
}

}  // namespace zuno
