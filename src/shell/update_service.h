#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "model/update_manifest.h"

namespace zuno {

// Where new versions come from, and how we know that they do. Address and keys are options of the build; the environment
// can name others (ZUNO_UPDATE_ADDRESS, ZUNO_UPDATE_KEY, ZUNO_RELEASE_KEY; keys in hexadecimal digits).
struct UpdateService {
  std::string address;  // empty: none
  std::string update_key, release_key;  // Ed25519, 32 bytes
};
UpdateService find_update_service();

// Only by https, or from this computer.
bool is_allowed_update_url(const std::string& address);

// A signed manifest as the service delivers it. Nothing when it is genuine and offers no newer version than `running`.
Result<std::optional<UpdateManifest>> verify_manifest(std::string_view text, const UpdateService& service, std::string_view running);

// Asks the service; takes up to 20 s.
Result<std::optional<UpdateManifest>> ask_for_update(const UpdateService& service, std::string_view channel);

}  // namespace zuno
