#pragma once

#include <string>
#include <string_view>

#include "data/table.h"
#include "model/show.h"

namespace zuno {

// Reads a source anew: a workbook, a text file, a shared sheet, whatever a web address answers. Waits for the disk or
// the network. An error is a complete text for the operator, and there is no half table.
Result<DataTable> load_data_source(const DataSource& source);

// The address under which a shared Google sheet gives its values; any other address stays. `host` is where they lie.
std::string make_sheets_csv_url(std::string_view address, std::string_view host = "docs.google.com");

}  // namespace zuno
