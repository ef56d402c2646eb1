/*
 * Picks the form of a function's value: "field=value" for three title functions, in whatever case
 * they are written, when the selected name isn't blank, otherwise the value unchanged.
 */
#include "remote/http_text.h"

#include "base/strings.h"
#include "model/title_field.h"

namespace zuno {

std::string compose_function_value(std::string_view function, std::string_view selected_name,
                                   const std::string& value) {
  const std::string name = lower_ascii(function);
  const bool titled = name == "settext" || name == "setimage" || name == "setcolor";
  return titled && !is_blank(selected_name) ? split_title_field(selected_name) + "=" + value : value;
}

}  // namespace zuno
