/*
 * Takes the addresses of network and desktop inputs apart into hosts, ports and options. Each
 * parser trims its text and then cuts it at marks with split_first and split_last, which return
 * views into the caller's text; what the result keeps is copied into strings. Where percent
 * escapes are decoded, this happens after the cutting, so that an encoded mark cannot split a
 * value.
 */
#include "network/input_address.h"

#include <algorithm>
#include <vector>

#include "base/numbers.h"
#include "base/percent.h"
#include "base/strings.h"
#include "base/text.h"
#include "network/rtmp_protocol.h"
#include "network/srt_crypto.h"

namespace zuno {

namespace {

// found tells "host:" with nothing behind the mark from "host" without a mark; second is empty in
// both cases.
struct Halves {
  std::string_view first, second;
  bool found = false;
};
Halves split_first(std::string_view text, char mark) {
  const size_t at = text.find(mark);
  if (at == std::string_view::npos) return {text, {}, false};
  return {text.substr(0, at), text.substr(at + 1), true};
}
// For ports, where earlier colons may belong to the host: "[::1]:9000" gives "[::1]" and "9000".
Halves split_last(std::string_view text, char mark) {
  const size_t at = text.rfind(mark);
  if (at == std::string_view::npos) return {text, {}, false};
  return {text.substr(0, at), text.substr(at + 1), true};
}

// Unknown names are passed over, and a later option replaces an earlier one of the same name.
Result<> set_srt_option(SrtInputAddress& address, std::string_view name, const std::string& value) {
  if (name == "mode") {
    // Any other value clears the flag, even when the host has already set it.
    address.listener = value == "server" || value == "listener";
  } else if (name == "latency") {
    // No number, or one above 65535, falls back to 200 instead of failing.
    address.latency = read_unsigned(value, UINT16_MAX).value_or(200);
  } else if (name == "streamid") {
    address.stream_id = value;
  } else if (name == "pbkeylen") {
    address.key_length = static_cast<uint64_t>(parse_srt_key_length(value));
  } else if (name == "cryptomode") {
    address.use_gcm = TRY(parse_srt_cryptomode(value));
  } else if (name == "passphrase" && !value.empty()) {
    TRY(check_srt_passphrase(value));
    address.passphrase = value;
  }
  return {};
}

// Of an IPv4 multicast group, 224.0.0.0 to 239.255.255.255.
bool is_group(std::string_view host) {
  std::vector<uint8_t> numbers;
  for (Halves halves = split_first(host, '.');; halves = split_first(halves.second, '.')) {
    const auto number = halves.first.starts_with('+') ? std::nullopt : read_unsigned(halves.first, UINT8_MAX);
    if (!number) return false;
    numbers.push_back(*number);
    if (!halves.found) break;
  }
  return numbers.size() == 4 && numbers[0] >= 224 && numbers[0] <= 239;
}

Result<uint64_t> number_of(std::string_view text, std::string_view what) {
  const auto number = read_unsigned(text, UINT64_MAX);
  if (!number) return fail("bad " + std::string(what) + " number");
  if (*number == 0) return fail(std::string(what) + " numbers start at 1");
  return *number;
}

}  // namespace

Result<SrtInputAddress> parse_srt_address(std::string_view text) {
  text = trimmed(text);
  if (!text.starts_with("srt://")) return fail(tr("URL must start with srt://", "Địa chỉ phải bắt đầu bằng srt://"));
  auto [place, query, has_query] = split_first(text.substr(6), '?');
  while (place.ends_with('/')) place.remove_suffix(1);
  auto [host, port, has_port] = split_last(place, ':');
  if (!has_port) {
    return fail(tr("missing port (srt://:port or srt://host:port)", "thiếu cổng (srt://:cổng hoặc srt://máy-chủ:cổng)"));
  }
  SrtInputAddress address;
  address.port = TRY(parse_port(port));
  // Settled before the query is read, because a mode given there overrules it.
  address.listener = host.empty() || host == "0.0.0.0" || host == "@";
  while (host.starts_with('[')) host.remove_prefix(1);
  while (host.ends_with(']')) host.remove_suffix(1);
  address.host = host;
  while (!query.empty()) {
    const Halves items = split_first(query, '&');
    // Cut at the first "=" only, so "streamid=a=b" gives the value "a=b".
    const Halves option = split_first(items.first, '=');
    TRY(set_srt_option(address, option.first, percent_decoded(option.second)));
    query = items.second;
  }
  return address;
}

Result<UdpInputAddress> parse_udp_address(std::string_view text) {
  text = trimmed(text);
  const size_t scheme = text.find("://");
  if (scheme == std::string_view::npos) return fail(tr("bad address", "địa chỉ sai"));
  std::string_view place = text.substr(scheme + 3);
  place = place.substr(0, place.find_first_of("/?"));
  while (place.starts_with('@')) place.remove_prefix(1);
  const auto [host, port, has_port] = split_last(place, ':');
  if (!has_port) {
    return fail(tr("the address needs a port, e.g. udp://@239.1.1.1:5000", "địa chỉ cần có cổng, ví dụ udp://@239.1.1.1:5000"));
  }
  UdpInputAddress address;
  address.port = TRY(parse_port(port));
  address.multicast = is_group(host);
  if (address.multicast) address.group = host;
  // A group goes into its own field, and the host to bind becomes 0.0.0.0. Any other host is bound
  // as it stands.
  address.bind_host = host.empty() || address.multicast ? "0.0.0.0" : host;
  return address;
}

Result<RtspInputAddress> parse_rtsp_address(std::string_view text) {
  text = trimmed(text);
  if (!text.starts_with("rtsp://")) return fail(tr("URL must start with rtsp://", "Địa chỉ phải bắt đầu bằng rtsp://"));
  std::string_view rest = text.substr(7);
  RtspInputAddress address;
  const size_t at = rest.rfind('@');
  // The last "@" is taken, so that a password may hold others, but one behind a slash belongs to
  // the path.
  if (at != std::string_view::npos && rest.substr(0, at).find('/') == std::string_view::npos) {
    // The first colon ends the user's name, so the password may contain colons.
    const Halves person = split_first(rest.substr(0, at), ':');
    address.user = percent_decoded(person.first);
    address.password = percent_decoded(person.second);
    rest.remove_prefix(at + 1);
  }
  const Halves place = split_first(rest, '/');
  address.host = place.first;
  const auto [host, port, has_port] = split_last(place.first, ':');
  // Anything but digits means that the colon is part of the host: "[::1]" would be cut into "[:"
  // and "1]". The host then stays whole and the port remains 554.
  if (has_port && std::ranges::all_of(port, [](char digit) { return digit >= '0' && digit <= '9'; })) {
    address.host = host;
    address.port = read_unsigned(port, UINT16_MAX).value_or(554);
  }
  if (address.host.empty()) return fail(tr("missing host", "thiếu tên máy chủ"));
  // Built anew to keep the user and password out. A written port stays in, and a slash always
  // follows the host, so "cam:8554" ends up as "cam:8554/" behind the scheme.
  address.url = "rtsp://" + std::string(place.first) + "/" + std::string(place.second);
  return address;
}

Result<RtmpIngestAddress> parse_rtmp_ingest_address(std::string_view text) {
  text = trimmed(text);
  if (!text.starts_with("rtmp://") && !text.starts_with("RTMP://")) 
    return fail(tr("the address must start with rtmp://", "địa chỉ phải bắt đầu bằng rtmp://"));
  const Halves place = split_first(text.substr(7), '/');
  const auto [host, port, has_port] = split_last(place.first, ':');
  RtmpIngestAddress address;
  if (has_port) address.port = TRY(parse_port(port));
  address.host = host.empty() || host == "@" ? "0.0.0.0" : host;
  // Only the first slash divides: "live/a/b/" gives the app "live" and the key "a/b", once the
  // loop below has taken off the last slash.
  const Halves path = split_first(place.second, '/');
  // A blank app leaves the default in place.
  if (!is_blank(path.first)) address.app = trimmed(path.first);
  address.key = trimmed(path.second);
  while (address.key.ends_with('/')) address.key.pop_back();
  return address;
}

Result<DesktopTarget> parse_desk_address(std::string_view text) {
  text = trimmed(text);
  const std::string_view form = tr("the address must be desk://monitor/<n> or desk://window/<title>",
                                   "địa chỉ phải có dạng desk://monitor/<n> hoặc desk://window/<tiêu đề>");
  if (!text.starts_with("desk://") && !text.starts_with("DESK://")) return fail(form);
  // The first slash ends the kind, so a window title may contain more of them. It is not
  // percent-decoded.
  const auto [kind, rest, has_rest] = split_first(text.substr(7), '/');
  if (!has_rest) return fail(form);
  if (kind == "monitor") return DesktopTarget{DesktopTarget::Kind::Monitor, TRY(number_of(rest, "monitor")), {}};
  if (kind == "output") return DesktopTarget{DesktopTarget::Kind::Output, TRY(number_of(rest, "screen")), {}};
  if (kind != "window") return fail(form);
  if (is_blank(rest)) return fail(tr("missing window title", "thiếu tiêu đề cửa sổ"));
  return DesktopTarget{DesktopTarget::Kind::Window, 1, std::string(trimmed(rest))};
}

// Cuts off as many characters as the scheme has, without comparing them. The caller must have made
// sure that it is there, because substr throws when the text is shorter.
std::string parse_omt_address(std::string_view text) {
  constexpr std::string_view scheme = "omt://";
  const std::string rest(trimmed(trimmed(text).substr(scheme.size())));
  const bool is_name = rest.find(" (") != rest.npos;  // as in "HOST (Camera 1)"
  return is_name || lower_ascii(rest).starts_with(scheme) ? rest : std::string(scheme) + rest;
}

}  // namespace zuno
