/*
 * Checks how cells of a workbook are shown as text and how whole .xlsx files, built here from XML
 * parts, become tables. It also checks the limits of loading: size, files still being written, and
 * paths that are no ordinary files. Each test writes into its own temporary folder and reads back
 * through load_data_source or read_xlsx_table.
 */
#include "data/workbook.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <chrono>
#include <fstream>
#include <thread>

#include "data/cell_format.h"
#include "data/data_source.h"
#include "support/zip_maker.h"
#include "temporary_folder.h"

namespace zuno {

TEST(CellFormat, ShowsNumbersAsTheSheetDoes) {
  struct Case {
    const char *value, *code, *text;
  };
  // The whole part counts days and the fraction is the time: 45292.75 is 1 January 2024 and 0.75
  // of 24 hours, 18:00. Day 60 is a 29 February 1900 that the sheet's calendar has and the real
  // one has not, so it shows as the 28th. Hours in brackets run past 24: 1.10416 days are 26:30.
  // Letters in quotes, as in days, make no date.
  const Case cases[] = {
      {"45292", "dd/mm/yyyy", "01/01/2024"},
      {"45292.75", "d/m/yy h:mm", "01/01/2024 18:00"},
      {"45292", "mmm", "01/01/2024"},
      {"59", "yyyy", "28/02/1900"},
      {"60", "yyyy", "28/02/1900"},
      {"61", "yyyy", "01/03/1900"},
      {"0.99999999", "h:mm", "00:00"},
      {"0.5", "h:mm:ss", "12:00:00"},
      {"1.1041666666666667", "[h]:mm", "26:30"},
      {"1.1041666666666667", "[hh]:mm:ss", "26:30:00"},
      {"0.0010480324074074", "mm:ss.00", "01:30.55"},
      {"0.5", "0.0%", "0.5"},
      {"0.30000000000000004", "General", "0.3"},
      {"1E+20", "General", "100000000000000000000"},
      {"007", "General", "007"},
      {"-1", "h:mm", "-1"},
      {"3", "\"days\" 0", "3"},
      {"n/a", "h:mm", "n/a"},
  };
  for (const Case& each : cases) {
    EXPECT_EQ(format_cell(each.value, cell_format_of_code(each.code), false), each.text) << each.value << ' ' << each.code;
  }
  // The last argument chooses the calendar that begins in 1904.
  EXPECT_EQ(format_cell("0", builtin_cell_format(14), true), "01/01/1904");
}

// Of this process so far, in kB.
static long most_memory() {
  rusage usage{};
  getrusage(RUSAGE_SELF, &usage);
  return usage.ru_maxrss;
}

// As one writer's prefixes, another's Japanese readings and a third one's gaps have it.
TEST(Workbook, ReadsWhatDifferentProgramsWrite) {
  TemporaryFolder folder;
  const std::string path = (folder.path() / "names.XLSX").string();
  // The chart comes first in the workbook but has no cells, so First is the sheet read by default.
  // Targets may be relative or begin at the root. Style 1 counts within cellXfs only; with the
  // entry of cellStyleXfs counted too, it would miss the format with hours.
  const std::string bytes = make_zip({
      {"xl/workbook.xml",
       "<x:workbook xmlns:x='m'><x:sheets><x:sheet name='Chart' sheetId='3' r:id='r3'/><x:sheet name='First' sheetId='1' r:id='r1'/>"
       "<x:sheet name='S &amp; T' sheetId='2' r:id='r2'/></x:sheets></x:workbook>"},
      {"xl/_rels/workbook.xml.rels",
       "<Relationships><Relationship Id='r1' Target='worksheets/one.xml'/>"
       "<Relationship Id='r3' Type='http://x/relationships/chartsheet' Target='chartsheets/sheet1.xml'/>"
       "<Relationship Id='r2' Target='/xl/two.xml'/></Relationships>"},
      {"xl/sharedStrings.xml",
       "<sst><si><t>Name</t></si><si><r><t>東</t></r><r><t>京</t></r><rPh sb='0'><t>トウ</t></rPh></si><si/>"
       "<si><t>two_x000D_\nlines</t></si></sst>"},
      {"xl/styles.xml",
       "<styleSheet><numFmts><numFmt numFmtId='164' formatCode='[h]:mm'/></numFmts><cellStyleXfs><xf numFmtId='14'/></cellStyleXfs>"
       "<cellXfs><xf numFmtId='0'/><xf numFmtId='164'/></cellXfs></styleSheet>"},
      {"xl/worksheets/one.xml",
       "<x:worksheet><x:sheetData><x:row r='1'><x:c r='A1' t='s'><x:v>0</x:v></x:c><x:c r='D1' t='inlineStr'><x:is><x:t>Time</x:t></x:is></x:c></x:row>"
       "<x:row r='2'><x:c r='A2' t='s'><x:v>1</x:v></x:c><x:c r='B2' t='b'><x:v>1</x:v></x:c><x:c r='D2' s='1'><x:v>1.1041666666666667</x:v></x:c>"
       "<x:c r='ALN2'><x:v>9</x:v></x:c></x:row><x:row r='3'><x:c/><x:c t='s'><x:v>3</x:v></x:c><x:c t='s'><x:v>99</x:v></x:c></x:row></x:sheetData></x:worksheet>"},
      {"xl/two.xml", "<worksheet><sheetData><row><c><v>Only</v></c></row></sheetData></worksheet>"},
  });
  std::ofstream(path, std::ios::binary) << bytes;

  const auto table = load_data_source({"1", "", "file", path, "", 0});
  ASSERT_TRUE(table) << table.error().full();
  // Columns 2 and 3 have no heading cell and get names. The reading aid in rPh is left out of the
  // name, and the cell in ALN, column 1002, is dropped. In the last row the cells have no
  // references and count on from the left; text 99 does not exist and stays empty.
  EXPECT_EQ(table->columns, (TableRow{"Name", "Column 2", "Column 3", "Time"}));
  EXPECT_EQ(table->rows, (std::vector<TableRow>{{"東京", "TRUE", "", "26:30"}, {"", "two\nlines", "", ""}}));
  EXPECT_EQ(read_xlsx_table(path, "s & t")->columns, TableRow{"Only"});
  EXPECT_EQ(read_xlsx_table(path, "Third").error().full(), "Sheet \"Third\" not found (sheets: First, S & T)");

  // A small file can ask for gigabytes.
  std::string cells;
  // A thousand cells share one text of 1 MB, so copying it for each would take about 1 GB.
  for (int i = 0; i < 1000; ++i) cells += "<c t='s'><v>0</v></c>";
  std::ofstream(path, std::ios::binary) << make_zip({
      {"xl/workbook.xml", "<workbook><sheets><sheet name='One' sheetId='1' r:id='r1'/></sheets></workbook>"},
      {"xl/_rels/workbook.xml.rels", "<Relationships><Relationship Id='r1' Target='one.xml'/></Relationships>"},
      {"xl/sharedStrings.xml", "<sst><si><t>" + std::string(1 << 20, 'a') + "</t></si></sst>"},
      {"xl/one.xml", "<worksheet><sheetData><row>" + cells + "</row></sheetData></worksheet>"},
  });
  // The system reports the highest use so far, which only grows, so the difference is what this
  // reading added at its peak. The limit is 300 MB, in kB.
  const long before = most_memory();
  EXPECT_EQ(read_xlsx_table(path, "").error().full(), "The file is too large (over 8 MB)");
  EXPECT_LT(most_memory() - before, 300 << 10);

  std::ofstream(path, std::ios::binary) << "no archive";
  EXPECT_EQ(read_xlsx_table(path, "").error().full(), "Cannot read the Excel file (is it a valid .xlsx?)");
}

TEST(DataSource, WaitsUntilAFileIsWritten) {
  TemporaryFolder folder;
  const std::string path = folder.path() / "guests.csv";
  std::ofstream file(path);
  // The flush puts half a name on the disk, and the rest comes 200 ms later. A reader that did not
  // wait for the file to settle would return An Ngu.
  file << "Name\nAn Ngu" << std::flush;
  std::thread writer([&file] {
    std::this_thread::sleep_for(std::chrono::milliseconds(200));
    file << "yen\n" << std::flush;
  });
  EXPECT_EQ(load_data_source({"1", "", "file", path, "", 0})->rows, std::vector<TableRow>{{"An Nguyen"}});
  writer.join();
}

TEST(DataSource, RefusesWhatWouldNeverEnd) {
  // The device exists and could be read without end, so existing is not enough. Blanks around the
  // path are removed first, as the message shows.
  EXPECT_EQ(load_data_source({"1", "", "file", " /dev/zero ", "", 0}).error().full(), "File not found: /dev/zero");
  EXPECT_EQ(load_data_source({"1", "", "file", "/tmp", "", 0}).error().full(), "File not found: /tmp");
}

}  // namespace zuno
