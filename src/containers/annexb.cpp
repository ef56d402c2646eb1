/*
 * Cuts a byte stream into NAL units at its start codes and builds the rest on that cut: whether
 * decoding can begin here, the parameter sets, and from those the configuration record in its AVC
 * or HEVC form. split_annexb_nals() returns views into the caller's bytes, which must outlive
 * them, while ParameterSets holds copies. The functions share no state; `hevc` decides how the
 * first byte of a unit is read and must fit the stream.
 */
#include "containers/annexb.h"

#include <algorithm>
#include <array>

namespace zuno {

std::vector<ByteSpan> split_annexb_nals(ByteSpan stream) {
  std::vector<ByteSpan> nals;
  constexpr size_t none = SIZE_MAX;
  size_t open = none;
  auto close = [&](size_t end) {
    if (open != none && end > open) nals.push_back(stream.subspan(open, end - open));
  };
  // In 00 00 00 01 67 aa 00 00 01 68 the first code takes 4 bytes and the second, at 6, takes 3:
  // the units are bytes 4 to 5 and byte 9.
  for (size_t i = 0; i + 3 <= stream.size();) {
    if (stream[i] != 0 || stream[i + 1] != 0 || (stream[i + 2] != 1 && stream[i + 2] != 0)) {
      ++i;
      continue;
    }
    size_t code = stream[i + 2] == 1 ? 3 : i + 4 <= stream.size() && stream[i + 3] == 1 ? 4 : 0;
    if (code == 0) {
      ++i;
      continue;
    }
    // Zeros before a start code are padding and not part of the unit. A unit of which nothing is
    // left is not listed, so callers may read nal[0].
    size_t end = i;
    while (open != none && end > open && stream[end - 1] == 0) --end;
    close(end);
    open = i += code;
  }
  close(stream.size());
  return nals;
}

NalKind nal_kind(ByteSpan nal, bool hevc) {
  if (nal.empty()) return NalKind::Other;
  if (hevc) {
    // HEVC keeps the type in the six bits above the lowest, so 0x42 is 33; H.264 keeps it in the
    // lowest five, so 0x67 is 7.
    switch (nal[0] >> 1 & 63) {
      case 32: return NalKind::VideoParameters;
      case 33: return NalKind::SequenceParameters;
      case 34: return NalKind::PictureParameters;
      case 35: return NalKind::Delimiter;
      default: return NalKind::Other;
    }
  }
  switch (nal[0] & 31) {
    case 7: return NalKind::SequenceParameters;
    case 8: return NalKind::PictureParameters;
    case 9: return NalKind::Delimiter;
    default: return NalKind::Other;
  }
}

// The supplement of a picture: messages, each behind its type and size.
static bool names_recovery(ByteSpan nal) {
  for (size_t at = 1; at + 2 < nal.size();) {
    // A number goes on while its bytes are 255: ff 05 is 260. Each call moves `at`, so the type
    // must be read before the size.
    const auto number = [&] {
      size_t value = 0;
      while (at < nal.size() && nal[at] == 0xff) value += nal[at++];
      return at < nal.size() ? value + nal[at++] : value;
    };
    const size_t type = number(), size = number();
    if (type == 6) return true;
    at += size;
  }
  return false;
}

StartPoint find_start_point(ByteSpan stream, bool hevc) {
  StartPoint found = StartPoint::None;
  for (ByteSpan nal : split_annexb_nals(stream)) {
    const int type = hevc ? nal[0] >> 1 & 63 : nal[0] & 31;
    // A clean start ends the search, whereas a recovery point is only remembered, since a clean
    // one may still follow in the same stream.
    if (hevc ? type >= 16 && type <= 21 : type == 5) return StartPoint::Clean;
    if (!hevc && type == 6 && names_recovery(nal)) found = StartPoint::Recovery;
  }
  return found;
}

ParameterSets find_parameter_sets(ByteSpan stream, bool hevc) {
  ParameterSets sets;
  sets.hevc = hevc;
  for (ByteSpan nal : split_annexb_nals(stream)) {
    // A later set of the same kind replaces the earlier one.
    switch (nal_kind(nal, hevc)) {
      case NalKind::VideoParameters: sets.video.assign(nal.begin(), nal.end()); break;
      case NalKind::SequenceParameters: sets.sequence.assign(nal.begin(), nal.end()); break;
      case NalKind::PictureParameters: sets.picture.assign(nal.begin(), nal.end()); break;
      default: break;
    }
  }
  return sets;
}

namespace {

void append_u16(std::vector<uint8_t>& out, size_t value) {
  out.push_back(static_cast<uint8_t>(value >> 8));
  out.push_back(static_cast<uint8_t>(value));
}

void append_set(std::vector<uint8_t>& out, const std::vector<uint8_t>& set) {
  append_u16(out, set.size());
  out.insert(out.end(), set.begin(), set.end());
}

std::vector<uint8_t> avc_configuration(const ParameterSets& sets) {
  const std::vector<uint8_t>& sps = sets.sequence;
  auto at = [&](size_t i) { return i < sps.size() ? sps[i] : uint8_t{0}; };
  std::vector<uint8_t> out{1, at(1), at(2), at(3), 0xff, 0xe1};  // 4-byte lengths, one sequence parameter set
  append_set(out, sps);
  out.push_back(1);
  append_set(out, sets.picture);
  if (at(1) >= 100) out.insert(out.end(), {0xfd, 0xf8, 0xf8, 0});  // High: 4:2:0, 8 bits, no extensions
  return out;
}

std::vector<uint8_t> hevc_configuration(const ParameterSets& sets) {
  // Profile, tier and level are the 12 bytes after the sequence parameter set's first three.
  std::vector<uint8_t> plain;
  for (size_t i = 0; i < sets.sequence.size() && plain.size() < 15; ++i) {
    // Within a unit 00 00 03 stands for two zeros, and the 3 is no content. Left in, it would
    // shift the bytes of profile and level.
    bool escape = i >= 2 && sets.sequence[i] == 3 && sets.sequence[i - 1] == 0 && sets.sequence[i - 2] == 0;
    if (!escape) plain.push_back(sets.sequence[i]);
  }
  plain.resize(15);
  std::vector<uint8_t> out;
  out.reserve(64 + sets.video.size() + sets.sequence.size() + sets.picture.size());
  out.push_back(1);
  out.insert(out.end(), plain.begin() + 3, plain.end());
  out.insert(out.end(), {0xf0, 0, 0xfc, 0xfd, 0xf8, 0xf8, 0, 0, 0x0f, 3});  // 4:2:0, 8 bits, 4-byte lengths, 3 lists
  struct List {
    uint8_t kind;
    const std::vector<uint8_t>& set;
  };
  for (const List& list : {List{32, sets.video}, List{33, sets.sequence}, List{34, sets.picture}}) {
    out.push_back(0x80 | list.kind);  // all of them are here, none in the pictures
    append_u16(out, 1);
    append_set(out, list.set);
  }
  return out;
}

}  // namespace

std::vector<uint8_t> decoder_configuration(const ParameterSets& sets) {
  return sets.hevc ? hevc_configuration(sets) : avc_configuration(sets);
}

}  // namespace zuno
