#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace zuno {

// How a workbook's cells of one style show a number: as it is, as a date, a time of the day or a duration.
struct CellFormat {
  bool date = false;                     // 31/12/2024
  bool hours = false, minutes = false, seconds = false;
  char counts_on = 0;                    // 'h', 'm' or 's': this unit goes on beyond its next larger one (26:30)
  int decimals = 0;                      // of the seconds
  bool operator==(const CellFormat&) const = default;
};

// Of the formats that every workbook knows by number, and of the codes it brings itself.
CellFormat builtin_cell_format(uint32_t id);
bool is_builtin_cell_format(uint32_t id);
CellFormat cell_format_of_code(std::string_view code);

// Numbers lose what computers add to them (0.30000000000000004); what is no number stays.
std::string format_number_text(std::string_view text);
std::string format_cell(std::string_view value, const CellFormat& format, bool from_1904);

}  // namespace zuno
