#pragma once

#include <string>
#include <string_view>

#include "base/json.h"
#include "base/result.h"

namespace zuno {

// Every record of the model has one field table (name, member, when it is left out), and all of its JSON forms
// come from that table. The five forms:

// Indented, keys in declared order: the text of a file. Floats that are not finite are written as finite ones,
// so that every file reads back.
template <class Record>
std::string record_to_file_text(const Record& record);

// Compact, keys in declared order: what the pages get.
template <class Record>
std::string record_to_text(const Record& record);

// A value whose objects have sorted keys; 32-bit floats are widened.
template <class Record>
Json record_to_json(const Record& record);

// Reads the text of a file: objects only, exact reasons with line and column.
template <class Record>
Result<Record> record_from_text(std::string_view text);

// Reads an argument of a page command: an object, or an array in field order.
template <class Record>
Result<Record> record_from_json(const Json& value);

}  // namespace zuno
