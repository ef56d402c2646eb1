#pragma once

#include <algorithm>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/strings.h"
#include "base/text.h"
#include "model/show.h"

namespace zuno {

// Keys, lights and triggers name cameras, scripts and the mixer's inputs as people do. Without this, one that gets another
// name would be found no more.

// An old name, in small letters, and the new one.
using NewNames = std::vector<std::pair<std::string, std::string>>;

// Of things with an id and a name. Where several have one name, it means the first of them.
template <class Thing>
NewNames new_names(const std::vector<Thing>& before, const std::vector<Thing>& now) {
  const auto plain_name = [](const Thing& each) { return lower_ascii(trimmed(each.name)); };
  NewNames names;
  for (const Thing& old : before) {
    const auto same = std::ranges::find(now, old.id, &Thing::id);
    if (same == now.end() || same->name == old.name || is_blank(old.name) || is_blank(same->name)) continue;
    if (&*std::ranges::find(before, plain_name(old), plain_name) == &old) names.emplace_back(plain_name(old), same->name);
  }
  return names;
}

enum class NamedAs { Input, Value };  // of a function or an event

// In the keys, lights and triggers whose function or event is `about` such things. False when there are none.
bool follow_new_names(ShowFile& show, const NewNames& names, bool (*about)(std::string_view function),
                      NamedAs named = NamedAs::Input);

}  // namespace zuno
