/*
 * Asks the update service for a newer version and lets only an answer with two valid signatures
 * through. ask_for_update checks address and keys, fetches the answer and hands the text in it to
 * verify_manifest, which checks the service's signature, reads the manifest, checks the release
 * signature and compares versions. An empty optional means that there is nothing to offer; an
 * error means that no valid answer was had.
 */
#include "shell/update_service.h"

#include <cstdlib>

#include "base/hex.h"
#include "base/record_table.h"
#include "base/strings.h"
#include "base/text.h"
#include "platform/http.h"
#include "platform/signatures.h"

namespace zuno {

namespace {
// What each signature covers first, its last zero included: one never stands for the other.
constexpr std::string_view update_label("zuno-update-v1\0", 15), release_label("zuno-release-v1\0", 16);

struct ManifestAnswer {
  std::string manifest;
};
// The pointer is never read; its type picks the shape.
const JsonShape& json_shape(const ManifestAnswer*) {
  static const RecordTable<ManifestAnswer> table("ManifestAnswer", {required<&ManifestAnswer::manifest>("manifest")});
  return table;
}

std::string setting(const char* variable, const char* built_in) {
  const char* given = std::getenv(variable);
  // A variable that is set but empty still replaces the built-in value.
  return given ? given : built_in;
}

std::string key_from(const char* variable, const char* built_in) {
  // Unreadable hex becomes an empty key, which ask_for_update refuses by its length.
  const auto bytes = from_hex(setting(variable, built_in)).value_or(std::vector<uint8_t>());
  return {bytes.begin(), bytes.end()};
}
}  // namespace

UpdateService find_update_service() {
  return {setting("ZUNO_UPDATE_ADDRESS", ZUNO_BUILT_UPDATE_ADDRESS), key_from("ZUNO_UPDATE_KEY", ZUNO_BUILT_UPDATE_KEY),
          key_from("ZUNO_RELEASE_KEY", ZUNO_BUILT_RELEASE_KEY)};
}

bool is_allowed_update_url(const std::string& address) {
  const auto parts = read_web_address(address);
  if (!parts || parts->names_user) return false;
  const std::string& host = parts->host;
  // Without https only this computer itself may be asked, where nothing crosses a network.
  return parts->scheme == "https" || host == "localhost" || host == "127.0.0.1" || host == "[::1]";
}

Result<std::optional<UpdateManifest>> verify_manifest(std::string_view text, const UpdateService& service, std::string_view running) {
  const auto invalid = [] {
    return fail(tr("The update service's answer is not genuine", "Câu trả lời của dịch vụ cập nhật không hợp lệ"));
  };
  text = trimmed(text);
  const size_t point = text.find('.');
  if (point == std::string_view::npos) return invalid();
  const std::string_view payload = text.substr(0, point);
  const auto signature = decode_base64url(text.substr(point + 1));
  // The signature covers the payload as it came, so it is checked before read_update_manifest sees
  // any of it.
  if (!signature || !is_signed_by(service.update_key, *signature, std::string(update_label).append(payload))) return invalid();
  auto manifest = read_update_manifest(payload);
  if (!manifest) return invalid();

  const auto release = decode_base64url(trimmed(manifest->release_sig));
  // A second key signs the release itself, so the service's key alone is not enough to offer a
  // program.
  if (!release || !is_signed_by(service.release_key, *release, std::string(release_label) + release_record(*manifest))) {
    return fail(tr("The new version is not signed by its makers", "Phiên bản mới không có chữ ký hợp lệ của nhà phát hành"));
  }
  const auto offered = parse_version_triple(manifest->version), present = parse_version_triple(running);
  // Correctly signed but older manifests end here too, so an old answer cannot lead back to an old
  // version.
  if (!offered || !present || *offered <= *present) return std::nullopt;
  // A demand made for 0.8.79 does not bind a program that runs 0.8.80.
  manifest->mandatory = manifest->mandatory && manifest->for_version == running;
  return std::move(*manifest);
}

Result<std::optional<UpdateManifest>> ask_for_update(const UpdateService& service, std::string_view channel) {
  std::string address = service.address;
  // Drops slashes at the end, since the path below brings its own. An address of nothing but
  // slashes becomes empty: npos + 1 is 0.
  address.resize(address.find_last_not_of('/') + 1);
  if (address.empty()) return fail(tr("This Zuno has no update service", "Bản Zuno này không có dịch vụ cập nhật"));
  if (!is_allowed_update_url(address)) {
    return fail(tr("The address of the update service is not secure", "Địa chỉ dịch vụ cập nhật không an toàn"));
  }
  if (service.update_key.size() != 32 || service.release_key.size() != 32) return fail("update keys");
  address += fmt::format("/update/manifest?version={}&channel={}", percent_encoded(ZUNO_VERSION), percent_encoded(channel));

  HttpSession session;
  HttpLimits limits;
  limits.bytes = 4 << 20;
  limits.connect = limits.silence = limits.whole = std::chrono::seconds(20);
  limits.redirects = 5;
  limits.direct = true;
  limits.may_ask = is_allowed_update_url;
  const auto answer = http_get(session, address, limits);
  if (!answer || answer->status >= 400) {
    return fail(tr("The update service does not answer", "Dịch vụ cập nhật không trả lời"));
  }
  // A JSON list goes through parse_json, anything else through record_from_text; both give the
  // same record.
  const bool is_list = trimmed(answer->body).starts_with('[');
  const auto read = [&]() -> Result<ManifestAnswer> {
    if (!is_list) return record_from_text<ManifestAnswer>(answer->body);
    return record_from_json<ManifestAnswer>(TRY(parse_json(answer->body)));
  }();
  if (!read) return fail(tr("The update service's answer cannot be read", "Không đọc được câu trả lời của dịch vụ cập nhật"));
  return verify_manifest(read->manifest, service, ZUNO_VERSION);
}

}  // namespace zuno
