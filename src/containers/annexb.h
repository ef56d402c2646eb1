#pragma once

#include <cstdint>
#include <span>
#include <vector>

namespace zuno {

using ByteSpan = std::span<const uint8_t>;

// The NAL units of an H.264 or HEVC byte stream, without their start codes, in order. They point into `stream`.
std::vector<ByteSpan> split_annexb_nals(ByteSpan stream);

enum class NalKind { Delimiter, VideoParameters, SequenceParameters, PictureParameters, Other };
NalKind nal_kind(ByteSpan nal, bool hevc);

// Whether decoders can begin at this access unit: anywhere anew, or at a point from which on the picture comes right, while
// pictures before it may still be needed for those that are shown first (an open group). Browsers begin only at the former.
enum class StartPoint { None, Recovery, Clean };
StartPoint find_start_point(ByteSpan stream, bool hevc);

// The parameter sets that a decoder needs before the first picture.
struct ParameterSets {
  bool hevc = false;
  std::vector<uint8_t> video, sequence, picture;  // `video` only for HEVC

  bool complete() const { return !sequence.empty() && !picture.empty() && (!hevc || !video.empty()); }
  bool operator==(const ParameterSets&) const = default;
};
ParameterSets find_parameter_sets(ByteSpan stream, bool hevc);

// The decoder configuration record (avcC or hvcC) of complete parameter sets.
std::vector<uint8_t> decoder_configuration(const ParameterSets& sets);

}  // namespace zuno
