/*
 * Checks how text in CSV, JSON, XML and various encodings becomes a table, how rows are recognised
 * again after an edit, and how links to shared sheets turn into CSV links. Most checks go through
 * shown(), which writes a table as one line, so a case is just a pair of strings.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include "data/data_source.h"
#include "data/text_tables.h"

namespace zuno {

namespace {

// Columns, then rows: "a|b/1|2".
std::string shown(const Result<DataTable>& table) {
  // An error comes back as its text, so one comparison covers both outcomes.
  if (!table) return table.error().full();
  std::string text;
  const auto add = [&text](const TableRow& row) {
    for (size_t i = 0; i < row.size(); ++i) text += (i ? "|" : "") + row[i];
  };
  add(table->columns);
  for (const TableRow& row : table->rows) {
    text += '/';
    add(row);
  }
  return text;
}

std::string elements(std::string_view name, int count, std::string_view content) {
  std::string text;
  for (int i = 0; i < count; ++i) text += fmt::format("<{0}>{1}</{0}>", name, content);
  return text;
}

}  // namespace

TEST(TextTables, AreReadAsTheirWritersMeantThem) {
  struct Case {
    std::string text, table;
  };
  // The separator comes from the heading line, outside quotes; a semicolon or tab wins over a
  // comma. Blank lines before the heading are skipped, and missing names become Column 2 and so on
  // up to the widest row. In JSON, nested keys are joined with a dot and inner lists with commas.
  // In XML, the largest group of like elements makes the rows: five cells beat three rows.
  const Case cases[] = {
      // separators
      {"a;b,c\n1;2", "a|b,c/1|2"},
      {"a\tb,c\n1\t2", "a|b,c/1|2"},
      {"\"x;y\",b\n1,2", "x;y|b/1|2"},
      {"Name\nAn", "Name/An"},
      // quotes
      {"a,b\n\"say \"\"hi\"\"\",\"two\nlines\"", "a|b/say \"hi\"|two\nlines"},
      {"a,b\n  \"x\" ,y\nab\"c\"d,e", "a|b/x |y/ab\"c\"d|e"},
      {"a,b\r1,2\r\r3,4", "a|b/1|2/3|4"},
      // shape
      {"\n ,\nName,,\na,b,c,d\n", "Name|Column 2|Column 3|Column 4/a|b|c|d"},
      {"\n\n", ""},
      // JSON
      {R"({"data":{"items":[{"a":1},{"a":2}]},"meta":[{"x":1}]})", "a/1/2"},
      {R"([{"b":1,"a":{"y":null,"x":[1,"t",[2,3]]}}])", "a.x|a.y|b/1, t, 2, 3||1"},
      {R"(["An","Bình"])", "value/An/Bình"},
      {"[]", "value"},
      {R"([{"a":1,"n":1.5},{"b":true}])", "a|n|b/1|1.5|/||true"},
      // feeds
      {"<rss><channel><title>T</title>" + elements("item", 2, "<title>One &amp; two</title><category>x</category><category>y</category>") +
           "</channel></rss>",
       "title|category/One & two|x, y/One & two|x, y"},
      {"<feed><entry><a:link href=\"there\"/><d><![CDATA[<p>A <b>bold</b>&nbsp;word &amp; more</p>]]></d></entry></feed>",
       "link|d/there|A bold word & more"},
      {"<t>" + elements("row", 3, elements("cell", 5, "1")) + "</t>", "cell/1/1/1/1/1"},
      {"<!-- nothing -->", ""},
  };
  for (const Case& each : cases) EXPECT_EQ(shown(parse_text_table(each.text)), each.table) << each.text;
  EXPECT_TRUE(shown(parse_text_table("[1] 2")).starts_with("Invalid JSON: "));
  std::string nested;
  for (int i = 0; i < 64; ++i) nested += "<a>";
  EXPECT_EQ(shown(parse_text_table(nested)), "Invalid XML: too deep");
}

TEST(TextTables, MarkTheirRows) {
  const auto marks = [](std::string_view text) { return mark_rows(*parse_text_table(text)); };
  // The first line is the heading, so index 0 is the row after it. Both refrains share a mark and
  // keep it when a new row pushes them down. Once one of them is rewritten, the other gets a
  // different mark and is not taken for the first.
  const auto before = marks("line\nrefrain\nverse\nrefrain"), moved = marks("line\nnew\nrefrain\nrefrain\nverse");
  EXPECT_EQ(before[0], before[2]);
  EXPECT_EQ(moved[1], before[0]);
  EXPECT_EQ(moved[3], before[1]);
  const auto corrected = marks("line\nREFRAIN\nverse\nrefrain");
  EXPECT_NE(corrected[2], before[0]) << "the first one has not moved there";
}

TEST(TextTables, KeepTheirLimits) {
  std::string rows = "n";
  for (int i = 0; i < 6000; ++i) rows += "\n1";
  EXPECT_EQ(parse_text_table(rows)->rows.size(), 5000u);
  // A heading of over a million fields is not kept; the short line after it gives the columns.
  EXPECT_EQ(parse_text_table(std::string(1 << 20, ',') + "x\na,b")->columns.size(), 2u);
  std::string record = "[{";
  for (int i = 0; i < 250; ++i) record += fmt::format("{}\"k{:03}\":1", i ? "," : "", i);
  EXPECT_EQ(parse_text_table(record + "}]")->columns.size(), 200u);
}

TEST(TextTables, DecodeWhatSpreadsheetsWrite) {
  using namespace std::string_literals;
  EXPECT_EQ(decode_text_bytes("\xEF\xBB\xBFTên"), "Tên");
  // The s suffix keeps the zero bytes, at which a plain literal would end. Without a byte order
  // mark, bytes that are not valid UTF-8 are read as Windows-1252, even if UTF-8 was announced. A
  // charset named by the caller or in the XML declaration is used otherwise.
  EXPECT_EQ(decode_text_bytes("\xFF\xFEt\0\xEA\0n\0"s), "tên");
  EXPECT_EQ(decode_text_bytes("\xFE\xFF\0t\0\xEA\0n\0"s), "tên");
  EXPECT_EQ(decode_text_bytes("M\xFCnchen; 5 \x80"), "München; 5 €");
  EXPECT_EQ(decode_text_bytes("M\xFCnchen", "utf-8"), "München");
  EXPECT_EQ(decode_text_bytes("\xCC\xEE\xF1\xEA\xE2\xE0", "windows-1251"), "Москва");
  EXPECT_EQ(decode_text_bytes("<?xml version='1.0' encoding='ISO-8859-2'?>\xB9"), "<?xml version='1.0' encoding='ISO-8859-2'?>š");
  EXPECT_EQ(decode_text_bytes("PK\x03\x04\0\0"s).error().full(), "This is not a text file - save the table as .xlsx or CSV");
}

TEST(DataSource, AsksSharedSheetsForTheirValues) {
  // A gid is kept only if it is a number, and the part with the account, u/1, is left out.
  // Published links, export links and those to other hosts stay as they are.
  const std::pair<std::string, std::string> cases[] = {
      {"https://host/spreadsheets/d/ID/edit#gid=123", "https://host/spreadsheets/d/ID/export?format=csv&gid=123"},
      {"https://host/spreadsheets/u/1/d/ID/edit", "https://host/spreadsheets/d/ID/export?format=csv"},
      {"host/spreadsheets/d/ID?usp=sharing&gid=x", "https://host/spreadsheets/d/ID/export?format=csv"},
      {"https://host/spreadsheets/d/e/PUB/pub", "https://host/spreadsheets/d/e/PUB/pub"},
      {"https://host/spreadsheets/d/ID/export?format=csv", "https://host/spreadsheets/d/ID/export?format=csv"},
      {"https://other/list.csv", "https://other/list.csv"},
  };
  for (const auto& [link, address] : cases) EXPECT_EQ(make_sheets_csv_url(link, "host"), address);
}

}  // namespace zuno
