/*
 * Gathers the font names that Fontconfig knows and tells whether a given font can be shown with
 * them. installed_font_names fills its set through font_names_of on the first call and keeps it.
 * can_show_font trims and lowers only the name it is asked for, so the set it gets must already be
 * in that form.
 */
#include "slides/installed_fonts.h"

#include <fontconfig/fontconfig.h>

#include <map>
#include <string_view>

#include "base/strings.h"

namespace zuno {

std::set<std::string> font_names_of(const std::vector<std::string>& names) {
  std::set<std::string> known;
  for (const std::string& name : names) {
    const std::string lower = lower_case(trimmed(name));
    known.insert(lower);
    // The full name "X Bold Italic" is entered as "x bold italic", "x bold" and "x". The leading
    // space keeps " bold" from cutting "x semibold" in the middle of a word.
    for (std::string_view ending : {" bold italic", " bold", " italic", " light", " semibold", " black", " regular"}) {
      if (lower.ends_with(ending)) known.insert(lower.substr(0, lower.size() - ending.size()));
    }
  }
  return known;
}

bool can_show_font(const std::string& name, const std::set<std::string>& installed) {
  static const std::map<std::string_view, const char*> stand_ins{{"arial", "liberation sans"},
                                                                 {"times new roman", "liberation serif"},
                                                                 {"courier new", "liberation mono"},
                                                                 {"calibri", "carlito"},
                                                                 {"calibri light", "carlito"},
                                                                 {"cambria", "caladea"}};
  const std::string wanted = lower_case(trimmed(name));
  const auto stand_in = stand_ins.find(wanted);
  return installed.contains(wanted) || (stand_in != stand_ins.end() && installed.contains(stand_in->second));
}

const std::set<std::string>& installed_font_names() {
  static const std::set<std::string> names = [] {
    std::vector<std::string> found;
    FcPattern* all = FcPatternCreate();
    FcObjectSet* wanted = FcObjectSetBuild(FC_FAMILY, FC_FULLNAME, nullptr);
    if (FcFontSet* fonts = FcFontList(nullptr, all, wanted)) {
      for (int i = 0; i < fonts->nfont; ++i) {
        for (const char* property : {FC_FAMILY, FC_FULLNAME}) {
          FcChar8* name = nullptr;
          // A font can have several names for one property, so n counts up until there is no
          // match. The text belongs to the pattern and is copied before the set is destroyed.
          for (int n = 0; FcPatternGetString(fonts->fonts[i], property, n, &name) == FcResultMatch; ++n) {
            found.emplace_back(reinterpret_cast<const char*>(name));
          }
        }
      }
      FcFontSetDestroy(fonts);
    }
    FcObjectSetDestroy(wanted);
    FcPatternDestroy(all);
    return font_names_of(found);
  }();
  return names;
}

}  // namespace zuno
