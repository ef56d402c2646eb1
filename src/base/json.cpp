/*
 * Reads, changes and compares JSON values in memory, and leaves the text form to the sink and
 * source classes. Lookups that find nothing end in one shared null, so they can be chained without
 * checks.
 */
#include "base/json.h"

#include "base/json_io.h"

namespace zuno {

namespace {
const Json null_value;
constexpr size_t depth_limit = 128;
}  // namespace

Json::Json() noexcept = default;
Json::~Json() = default;
Json::Json(const Json& other) = default;
Json::Json(Json&& other) noexcept = default;
Json& Json::operator=(const Json& other) = default;
Json& Json::operator=(Json&& other) noexcept = default;
// The variant compares the kind first, so an unsigned 1 and a float 1.0 are unequal.
bool Json::operator==(const Json& other) const { return value_ == other.value_; }

const Json* Json::find(std::string_view key) const {
  const Object* object = as_object();
  if (!object) return nullptr;
  auto found = object->find(key);
  return found == object->end() ? nullptr : &found->second;
}

const Json& Json::operator[](std::string_view key) const {
  const Json* found = find(key);
  return found ? *found : null_value;
}

Json& Json::operator[](std::string_view key) {
  // Whatever else stood here, an array or a text, is lost.
  if (!is_object()) value_ = Object{};
  Object& object = std::get<Object>(value_);
  // Finds the member or the place where it belongs, which then serves as the hint, so the map
  // isn't searched twice.
  auto found = object.lower_bound(key);
  if (found == object.end() || found->first != key) found = object.emplace_hint(found, key, Json());
  return found->second;
}

double Json::number_or(double other) const {
  if (const double* number = as_float()) return *number;
  // Whole numbers beyond 2^53 may be rounded here.
  if (const uint64_t* number = as_unsigned()) return static_cast<double>(*number);
  if (const int64_t* number = as_negative()) return static_cast<double>(*number);
  return other;
}

bool Json::bool_or(bool other) const {
  const bool* value = as_bool();
  return value ? *value : other;
}

std::string Json::text_or(std::string_view other) const {
  const std::string* text = as_text();
  return text ? *text : std::string(other);
}

std::string Json::dump() const {
  std::string out;
  JsonTextSink(out, JsonTextSink::Style::Compact).value(*this);
  return out;
}

static Result<Json> read_whole(JsonTextSource source) {
  Json value;
  // Without finish(), text after the first complete value would go unnoticed.
  if (!source.take_value(value) || !source.finish()) return fail(source.reason());
  return value;
}

Result<Json> parse_json(std::string_view text) { return read_whole({text, depth_limit}); }
Result<Json> parse_arguments(std::string_view text) { return read_whole({text, depth_limit, true}); }

}  // namespace zuno
