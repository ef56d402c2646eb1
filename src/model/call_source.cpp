/*
 * Joins the source text of a call cue from its parts and splits it again. CallSource::text writes
 * the prefix, room, key and screen with colons between them; parse_call_source takes the pieces
 * off in the same order. Colons can't occur in an id that is_call_id accepts, so a text that
 * parses splits in one way only.
 */
#include "model/call_source.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>

namespace zuno {
namespace {

constexpr std::string_view beginning = "call:";

// Up to the next ":"; the rest stays.
std::string_view take_piece(std::string_view& rest) {
  const std::string_view piece = rest.substr(0, rest.find(':'));
  // Without a ":" the piece is the whole rest; the min keeps the cut inside the text, and the next
  // call yields an empty piece.
  rest.remove_prefix(std::min(rest.size(), piece.size() + 1));
  return piece;
}

// "7" and "+7" give 7; empty text, "7x" and a number too large for 64 bits give 0.
uint64_t read_screen(std::string_view text) {
  if (text.starts_with('+')) text.remove_prefix(1);
  uint64_t screen = 0;
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), screen);
  return error == std::errc() && end == text.data() + text.size() ? screen : 0;
}

}  // namespace

std::string CallSource::text() const { return fmt::format("{}{}:{}:{}", beginning, room, key, screen); }

bool is_call_id(std::string_view text) {
  constexpr std::string_view allowed = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";
  return text.size() >= 12 && text.size() <= 64 && text.find_first_not_of(allowed) == text.npos;
}

std::optional<CallSource> parse_call_source(std::string_view source) {
  if (!source.starts_with(beginning)) return {};
  source.remove_prefix(beginning.size());
  // One declaration initialises from left to right, so the room is taken before the key.
  const std::string_view room = take_piece(source), key = take_piece(source);
  if (!is_call_id(room) || !is_call_id(key)) return {};
  return CallSource{std::string(room), std::string(key), read_screen(take_piece(source))};
}

std::string call_picture(std::string_view room) { return std::string(beginning).append(room); }
bool is_call_picture(std::string_view address) { return address.starts_with(beginning); }

}  // namespace zuno
