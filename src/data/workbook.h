#pragma once

#include <string>
#include <string_view>

#include "data/table.h"

namespace zuno {

// Reads one sheet of an .xlsx workbook, the first when no name is given, with its cells as the operator sees them.
Result<DataTable> read_xlsx_table(const std::string& path, std::string_view sheet);

}  // namespace zuno
