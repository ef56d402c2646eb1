#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/record.h"

namespace zuno {

// What the update service says of the newest version of a channel.
struct UpdateManifest {
  uint32_t v = 0;  // the manifest's own form
  std::string product;
  std::string version;
  std::string channel;
  std::string url;  // of the package
  std::string sha256;
  uint64_t size = 0;
  bool mandatory = false;   // for those who run `for_version`
  std::string for_version;
  std::string notes_en, notes_vi;
  uint64_t published_at = 0, issued_at = 0;
  std::string release_sig;
};
const JsonShape& json_shape(const UpdateManifest*);

// The payload of a signed manifest, still packed as base64url. It comes from the network: anything but a manifest of this
// program, in its exact form, is an error. A version that could be more than a part of a file's name is none.
Result<UpdateManifest> read_update_manifest(std::string_view packed);

// What the signature of a release covers, byte for byte.
std::string release_record(const UpdateManifest& manifest);

// Base64url without padding, as RFC 4648 has it; nothing when a single bit is not as it must be.
std::optional<std::string> decode_base64url(std::string_view text);

// "v0.8.81-beta" is {0, 8, 81}: what is compared of two versions.
using VersionTriple = std::array<uint64_t, 3>;
std::optional<VersionTriple> parse_version_triple(std::string_view text);

}  // namespace zuno
