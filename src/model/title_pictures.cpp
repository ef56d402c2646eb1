/*
 * Keeps large pictures in one table for the whole process and swaps them in titles for short
 * addresses. keep_title_picture fills the table, and find_picture serves both ways back,
 * title_picture and with_title_pictures, renewing the time of last use.
 * forget_unused_title_pictures goes by that time. The table is reached only under its lock, while
 * JSON and page text are walked through outside it.
 */
#include "model/title_pictures.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <memory>
#include <set>

#include "base/base64.h"
#include "base/guarded.h"
#include "base/uuid.h"

namespace zuno {

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::string_view mark = "data:image/zuno;";
constexpr size_t address_length = mark.size() + 36;
constexpr size_t worth_keeping = 1000;
constexpr size_t roomy = size_t{256} << 20;
constexpr std::chrono::hours lately(1);

struct Kept {
  std::shared_ptr<const std::string> text;
  Clock::time_point used;
};
using Pictures = std::map<std::string, Kept, std::less<>>;

// Never destroyed, so a thread that still runs while the process ends can go on using the table.
Guarded<Pictures>& pictures() {
  static auto& all = *new Guarded<Pictures>;
  return all;
}

// Only such text can take an address's place anywhere: in a page's attribute and in a JSON text.
bool is_base64_picture(std::string_view text) {
  if (text.size() < worth_keeping || !text.starts_with("data:image/")) return false;
  // In "data:image/png;base64,iVBO..." the comma is at 21, right behind ";base64". A header with
  // no comma in its first 100 characters is refused.
  const size_t comma = text.substr(0, 100).find(',');
  if (comma == std::string_view::npos || !text.substr(0, comma).ends_with(";base64")) return false;
  const auto plain = [](char c) {
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '+' || c == '/' ||
           c == '=' || c == '-' || c == '.' || c == ':' || c == ';';
  };
  return std::ranges::all_of(text.substr(0, comma), plain) && std::ranges::all_of(text.substr(comma + 1), plain);
}

// The shared pointer keeps the text alive after the lock is gone, even if the entry is erased
// meanwhile.
std::shared_ptr<const std::string> find_picture(std::string_view address) {
  auto held = pictures().lock();
  const auto found = held->find(address);
  if (found == held->end()) return nullptr;
  found->second.used = Clock::now();
  return found->second.text;
}

void collect_addresses(const Json& value, std::set<std::string, std::less<>>& found) {
  if (const std::string* text = value.as_text(); text && text->starts_with(mark)) found.insert(*text);
  if (const Json::Array* list = value.as_array()) {
    for (const Json& each : *list) collect_addresses(each, found);
  }
  if (const Json::Object* object = value.as_object()) {
    for (const auto& [key, each] : *object) collect_addresses(each, found);
  }
}

}  // namespace

std::string keep_title_picture(std::string text) {
  if (!is_base64_picture(text)) return text;
  // Held from the search to the insertion, so that two threads with the same picture get one
  // address.
  auto held = pictures().lock();
  for (auto& [address, kept] : *held) {
    if (*kept.text != text) continue;
    kept.used = Clock::now();
    return address;
  }
  const auto id = new_uuid();
  if (!id) return text;  // the title works as well, it only travels slowly
  std::string address = std::string(mark) + id->text();
  held->emplace(address, Kept{std::make_shared<const std::string>(std::move(text)), Clock::now()});
  return address;
}

std::string title_picture(std::string_view address) {
  const auto picture = find_picture(address);
  return picture ? *picture : "";
}

void take_out_title_pictures(Json& title) {
  // The argument is a copy, made before the assignment replaces the text it came from. The size
  // test spares short texts that copy.
  if (const std::string* text = title.as_text(); text && text->size() >= worth_keeping) title = keep_title_picture(*text);
  if (Json::Array* list = title.as_array()) {
    for (Json& each : *list) take_out_title_pictures(each);
  }
  if (Json::Object* object = title.as_object()) {
    for (auto& [key, each] : *object) take_out_title_pictures(each);
  }
}

std::string with_title_pictures(std::string text) {
  size_t at = text.find(mark);
  if (at == std::string::npos) return text;
  std::string whole;
  size_t from = 0;
  for (; at != std::string::npos; at = text.find(mark, from)) {
    whole.append(text, from, at - from);
    const std::string_view address = std::string_view(text).substr(at, address_length);
    const auto picture = find_picture(address);
    whole += picture ? std::string_view(*picture) : address;
    // Goes on behind the address in the original text, so an inserted picture is not searched
    // itself. After an address at 10 the search resumes at 62.
    from = at + address.size();
  }
  whole.append(text, from);
  return whole;
}

void forget_unused_title_pictures(const std::vector<CuePtr>& show) {
  std::set<std::string, std::less<>> named;
  for (const CuePtr& cue : show) {
    if (cue->title) collect_addresses(*cue->title, named);
  }
  auto held = pictures().lock();
  size_t size = 0;
  for (const auto& [address, kept] : *held) size += kept.text->size();
  if (size <= roomy) return;
  const auto limit = Clock::now() - lately;
  // Both conditions must hold, so the table may stay above its 256 MiB. A picture last used two
  // hours ago goes unless a cue names it; one used ten minutes ago stays.
  std::erase_if(*held, [&](const auto& each) { return each.second.used < limit && !named.contains(each.first); });
}

std::string picture_data_url(std::string_view mime, std::string_view bytes) {
  std::string url = "data:";
  return url.append(mime).append(";base64,").append(encode_base64(bytes));
}

}  // namespace zuno
