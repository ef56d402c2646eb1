/*
 * Turns OSC packets into messages and messages into function calls, and encodes messages to send.
 * parse_osc_packet walks through bundles down to single messages and reads them with an OscReader,
 * whose position moves on with each successful read. osc_function then takes the address apart and
 * weighs the last argument, so that letting go of a button calls nothing or stops a camera. Bad
 * input raises no error: a message without a proper address is dropped, and missing data ends the
 * argument list early. Nothing is remembered between calls.
 */
#include "remote/osc.h"

#include <algorithm>
#include <bit>
#include <charconv>
#include <cmath>

#include "base/strings.h"

namespace zuno {
namespace {

// Fields begin at multiples of 4 from the start of the message they stand in.
class OscReader {
 public:
  explicit OscReader(std::span<const uint8_t> bytes) : bytes_(bytes) {}

  bool at(char byte) const { return position_ < bytes_.size() && bytes_[position_] == static_cast<uint8_t>(byte); }

  // Takes the text up to its zero byte and moves past the padding: 3 characters take (3 + 4) & ~3
  // = 4 bytes, 4 characters take 8. Without a zero byte it gives nothing and position_ stays. If
  // the last padding is cut off, position_ ends up behind the data, which is why std::min stands
  // here.
  std::optional<std::string> text() {
    const auto rest = bytes_.subspan(std::min(position_, bytes_.size()));
    const auto end = std::ranges::find(rest, 0);
    if (end == rest.end()) return {};
    const auto length = static_cast<size_t>(end - rest.begin());
    position_ += (length + 4) & ~size_t{3};
    return valid_utf8({reinterpret_cast<const char*>(rest.data()), length});
  }

  template <class Number>
  std::optional<Number> number() {
    // The first test must come first: the subtraction is unsigned and would wrap with position_
    // behind the end.
    if (position_ > bytes_.size() || bytes_.size() - position_ < sizeof(Number)) return {};
    uint64_t bits = 0;
    // The high byte comes first: 00 00 01 02 gives 258.
    for (size_t i = 0; i < sizeof(Number); ++i) bits = bits << 8 | bytes_[position_ + i];
    position_ += sizeof(Number);
    if constexpr (sizeof(Number) == 4) return std::bit_cast<Number>(static_cast<uint32_t>(bits));
    if constexpr (sizeof(Number) == 8) return std::bit_cast<Number>(bits);
  }

  bool skip_blob() {
    const auto size = number<uint32_t>();
    // After a successful number() position_ is at most the size, so this subtraction can't wrap.
    if (!size || *size > bytes_.size() - position_) return false;
    // A blob of 5 bytes moves position_ by 8, padding included.
    position_ += (size_t{*size} + 3) & ~size_t{3};
    return true;
  }

 private:
  std::span<const uint8_t> bytes_;
  size_t position_ = 0;
};

// Widens the number to int64_t or double, so that later code has only whole numbers and fractions
// to tell apart.
template <class Number>
bool append(std::vector<OscArg>& args, std::optional<Number> read) {
  if (!read) return false;
  if constexpr (std::is_floating_point_v<Number>) {
    args.emplace_back(static_cast<double>(*read));
  } else {
    args.emplace_back(static_cast<int64_t>(*read));
  }
  return true;
}

// False when its data is missing.
bool read_arg(OscReader& reader, char tag, std::vector<OscArg>& args) {
  switch (tag) {
    case 'i': return append(args, reader.number<int32_t>());
    case 'h': return append(args, reader.number<int64_t>());
    case 'f': return append(args, reader.number<float>());
    case 'd': return append(args, reader.number<double>());
    case 's':
    case 'S': {
      auto text = reader.text();
      if (text) args.emplace_back(std::move(*text));
      return text.has_value();
    }
    case 'T':
    case 'F': args.emplace_back(tag == 'T'); return true;
    case 'b': return reader.skip_blob();
    default: return true;
  }
}

// Adds messages in the order they stand in the packet and calls itself for the elements of a
// bundle, which may be bundles again.
void read_packet(std::span<const uint8_t> packet, int depth, std::vector<OscMessage>& messages) {
  // The length is given because the closing zero byte is part of what is compared.
  constexpr std::string_view bundle("#bundle\0", 8);
  // The name and the 8-byte time tag behind it. The tag isn't read, so a bundle counts at once.
  constexpr size_t bundle_head = 16;
  if (packet.size() >= bundle.size() && std::equal(bundle.begin(), bundle.end(), packet.begin())) {
    constexpr int deepest = 8;
    if (depth == deepest) return;
    for (size_t at = bundle_head; at + 4 <= packet.size();) {
      // The loop condition leaves at least 4 bytes here, so there is a value to take.
      const size_t size = *OscReader(packet.subspan(at)).number<uint32_t>();
      at += 4;
      // A size that reaches beyond the packet ends this bundle; the messages read before it stay.
      if (size > packet.size() - at) return;
      read_packet(packet.subspan(at, size), depth + 1, messages);
      at += size;
    }
    return;
  }
  OscReader reader(packet);
  auto address = reader.text();
  if (!address || !address->starts_with('/')) return;
  OscMessage message{std::move(*address), {}};
  if (reader.at(',')) {
    // The comma goes through read_arg too and adds nothing. When data is missing, the message is
    // still kept with the arguments read so far.
    for (char tag : reader.text().value_or("")) {
      if (!read_arg(reader, tag, message.args)) break;
    }
  }
  messages.push_back(std::move(message));
}

// Adds one to four zero bytes: ",i" fills 4 bytes, a text of 4 characters fills 8. The bytes
// before it must already end at a multiple of 4.
void append_text(std::vector<uint8_t>& bytes, std::string_view text) {
  bytes.insert(bytes.end(), text.begin(), text.end());
  bytes.resize((bytes.size() + 4) & ~size_t{3});
}

void append_number(std::vector<uint8_t>& bytes, uint32_t bits) {
  for (int shift = 24; shift >= 0; shift -= 8) bytes.push_back(static_cast<uint8_t>(bits >> shift));
}

std::string text_of(double number) {
  if (std::isnan(number)) return "NaN";
  if (std::isinf(number)) return number > 0 ? "inf" : "-inf";
  // 2.0 becomes "2" and -0.0 becomes "0", the text that is_button_let_go looks for. The limit
  // keeps the cast well within int64_t.
  if (std::abs(number) < 1e12 && number == std::trunc(number)) return std::to_string(static_cast<int64_t>(number));
  std::array<char, 400> room;  // the smallest number has 324 places
  const auto end = std::to_chars(room.data(), room.data() + room.size(), number, std::chars_format::fixed).ptr;
  return {room.data(), end};
}

}  // namespace

std::vector<OscMessage> parse_osc_packet(std::span<const uint8_t> packet) {
  std::vector<OscMessage> messages;
  read_packet(packet, 0, messages);
  return messages;
}

std::string osc_arg_to_text(const OscArg& arg) {
  if (const auto* number = std::get_if<int64_t>(&arg)) return std::to_string(*number);
  if (const auto* number = std::get_if<double>(&arg)) return text_of(*number);
  if (const auto* on = std::get_if<bool>(&arg)) return *on ? "1" : "0";
  return std::get<std::string>(arg);
}

// "/a" with a whole 1 makes 12 bytes: 4 of address, 4 of ",i" and 4 of number. For a bool the tag
// is the whole value, so no data follows.
std::vector<uint8_t> encode_osc_message(std::string_view address, const OscArg& arg) {
  std::vector<uint8_t> bytes;
  append_text(bytes, address);
  if (const auto* number = std::get_if<int64_t>(&arg)) {
    append_text(bytes, ",i");
    append_number(bytes, static_cast<uint32_t>(*number));
  } else if (const auto* fraction = std::get_if<double>(&arg)) {
    append_text(bytes, ",f");
    append_number(bytes, std::bit_cast<uint32_t>(static_cast<float>(*fraction)));
  } else if (const auto* on = std::get_if<bool>(&arg)) {
    append_text(bytes, *on ? ",T" : ",F");
  } else {
    append_text(bytes, ",s");
    append_text(bytes, std::get<std::string>(arg));
  }
  return bytes;
}

// A camera turns until it is told to stop.
static bool turns_camera(std::string_view name) {
  return (name.starts_with("ptzmove") || name.starts_with("ptzzoom")) && !name.ends_with("stop");
}

// A button of a tablet sends 1 when it is pressed and 0 when it is let go, which is no second press, behind what else it
// sends. Levels and places may be 0; so may a preset, and what a control program puts behind an input: it sends whole
// numbers, a tablet fractions.
static bool is_button_let_go(const OscMessage& message, const OscFunction& function) {
  if (message.args.empty() || std::holds_alternative<std::string>(message.args.back())) return false;
  // Catches a whole 0, 0.0 and false alike.
  if (osc_arg_to_text(message.args.back()) != "0") return false;
  const std::string name = lower_ascii(function.name);
  // An empty value means that the 0 was taken as the input or not at all, so it is no level to
  // set.
  if (function.value.empty() || turns_camera(name)) return true;
  if (name.starts_with("ptz") && name.ends_with("stop")) return false;
  const bool may_be_number = message.args.size() > 1 || name == "ptzrecall" || name == "ptzpreset";
  // "/PTZRecall 3 0" with a whole 0 is a real call; with 0.0 it is a button let go.
  if (may_be_number && std::holds_alternative<int64_t>(message.args.back())) return false;
  return !name.starts_with("set") || name == "setzoom";
}

// "/zuno/input/2/Cut" gives Cut on input "2" with the first argument as value.
// "/zuno/function/Cut" and "/Cut" take the input from the first argument and the value from the
// second.
static std::optional<OscFunction> called_function(const OscMessage& message) {
  std::vector<std::string_view> parts;
  std::string_view rest = message.address;
  while (!rest.empty()) {
    const std::string_view part = rest.substr(0, rest.find('/'));
    // The last part has no slash behind it, so one more than its size would go beyond the end.
    rest.remove_prefix(std::min(rest.size(), part.size() + 1));
    if (!part.empty()) parts.push_back(part);
  }
  if (!parts.empty() && (parts[0] == "zuno" || parts[0] == "tazu")) parts.erase(parts.begin());
  auto argument = [&](size_t place) { return place < message.args.size() ? osc_arg_to_text(message.args[place]) : ""; };

  if (parts.size() == 3 && parts[0] == "input") {
    return OscFunction{std::string(trimmed(parts[2])), std::string(parts[1]), argument(0)};
  }
  if (parts.size() == 2 && parts[0] == "function") parts.erase(parts.begin());
  else if (parts.size() == 1 && lower_ascii(parts[0]) == "tally") return {};  // only asks for feedback
  if (parts.size() != 1) return {};
  return OscFunction{std::string(trimmed(parts[0])), argument(0), argument(1)};
}

std::optional<OscFunction> osc_function(const OscMessage& message) {
  auto function = called_function(message);
  if (!function || !is_button_let_go(message, *function)) return function;
  // "/PTZMoveUp 3 0" becomes PTZStop on input "3". With "/PTZMoveUp 0" the 0 stands in the input's
  // place and the value is empty, so nothing is called.
  const bool turns = !function->value.empty() && turns_camera(lower_ascii(function->name));
  return turns ? std::optional(OscFunction{"PTZStop", function->input, ""}) : std::nullopt;
}

}  // namespace zuno
