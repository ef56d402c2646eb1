/*
 * Checks the XML reader by turning a document into one line of its pieces and comparing that with
 * the expected line. It shows what the reader forgives, such as odd attributes and elements left
 * open, and what stops it with an error.
 */
#include "base/xml.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace zuno {

namespace {

// The document as a line: tags with their attributes, texts in square brackets, CDATA in braces.
std::string pieces(std::string_view document, size_t max_depth = XmlReader::kMaxDepth) {
  XmlReader reader(document, max_depth);
  std::string line;
  for (;;) {
    const Result<XmlReader::Piece> piece = reader.next();
    // The pieces read before the error stay in the line, so a case also shows how far the reader
    // came.
    if (!piece) return line + "! " + piece.error().full();
    switch (*piece) {
      case XmlReader::Piece::Finished: return line;
      case XmlReader::Piece::Text: line += "[" + reader.text() + "]"; break;
      case XmlReader::Piece::CData: line += "{" + reader.text() + "}"; break;
      case XmlReader::Piece::End: line += fmt::format("</{}>", reader.name()); break;
      case XmlReader::Piece::Start:
      case XmlReader::Piece::Empty:
        line += fmt::format("<{}", reader.name());
        for (const XmlAttribute& a : reader.attributes()) line += fmt::format(" {}={}", a.name, a.value);
        line += *piece == XmlReader::Piece::Empty ? "/>" : ">";
    }
  }
}

}  // namespace

TEST(XmlReader, ReadsWhatFeedsWorkbooksAndDesignsHold) {
  struct Case {
    std::string_view document, expected;
  };
  // References are resolved once: &amp;lt; becomes &lt; and not <. An attribute with a reference
  // that cannot be resolved comes out empty as a whole, while text keeps a loose & as it is. Of
  // two attributes with the same name the first counts, and those without a quoted value are left
  // out.
  for (const Case& c : {
           Case{"<?xml version='1.0'?><!DOCTYPE a [<!ENTITY b \"]>\">]><a><!-- <x> --></a>", "<a></a>"},
           Case{"<a> b \r\n</a >", "<a>[ b \r\n]</a>"},
           Case{"<x:row r=\"1\" x:Name='a>b'/>", "<row r=1 x:Name=a>b/>"},
           Case{"<a>1 &lt; 2 &amp;lt; &#x1F525;&nbsp;&copy;&#xD800;R&D &amp</a>", "<a>[1 < 2 &lt; 🔥 R&D &amp]</a>"},
           Case{"<a b='&#10;\t\r\n.' c='x&nbsp;y' d='&amp;amp;' e='R&D'/>", "<a b=\n  . c= d=&amp; e=/>"},
           Case{"<a b='1' b='2' c d=3 e='5' f", "! A tag has no end (line 1)"},
           Case{"<a b='1' b='2' c d=3 e = '5'f='6'/>", "<a b=1 e=5 f=6/>"},
           Case{"<a><![CDATA[<b>&amp;]]></a>", "<a>{<b>&amp;}</a>"},
           Case{"<a><b>left open", "<a><b>[left open]"},
           Case{"<a>\n<b></a>", "<a>[\n]<b>! </a> stands where </b> is expected (line 2)"},
           Case{"</a>", "! </a> closes nothing (line 1)"},
           Case{"<a><!-- ", "<a>! A comment has no end (line 1)"},
           Case{"", ""},
       }) {
    EXPECT_EQ(pieces(c.document), c.expected) << c.document;
  }
}

TEST(XmlReader, StopsAtElementsNestedTooDeep) {
  std::string nested;
  for (int i = 0; i < 63; ++i) nested += "<a>";
  // With 63 elements open an empty one still fits, but a start tag that would open the 64th is
  // refused.
  EXPECT_EQ(pieces(nested + "<b/>"), nested + "<b/>");
  EXPECT_EQ(pieces(nested + "<a>"), nested + "! too deep");
}

TEST(XmlReader, ResolvesReferencesInPlainText) {
  // &#38;amp; gives &amp; and is not resolved again. Unlike in the reader's text, an unknown name
  // such as &nbsp; stays as written here.
  EXPECT_EQ(resolve_references("&lt;b&gt; &#38;amp; &#x+41; &nbsp; A&B; &toolongname; &#0x; &"),
            "<b> &amp; A &nbsp; A&B; &toolongname; &#0x; &");
}

}  // namespace zuno
