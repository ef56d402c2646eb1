/*
 * Checks how title packages and their XML are turned into the program's own titles. The import
 * tests write a file or hand over XML with a map of pictures, then look at the resulting JSON, its
 * warnings or the error text. The document tests stop one step earlier: object_lines prints the
 * parsed objects as short text, so that a whole case is one string comparison.
 */
#include "titles/gt_import.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <fstream>

#include "support/zip_maker.h"
#include "temporary_folder.h"
#include "titles/gt_document.h"

namespace zuno {

namespace {

// Positions and sizes are in pixels of a 1920x1080 composition, which the expectations below turn
// into percentages.
constexpr std::string_view lower_third = R"(<?xml version="1.0" encoding="utf-16"?>
<Composition Width="1920" Height="1080"><Layer Name="Layer 1" Dimensions="1920,1080,0"><Layer.Composition>
<Composition Width="1920" Height="1080">
<Rectangle Name="Bar" Dimensions="10,10,0" Location="0,0,0"><Rectangle.Bounding><Bounding Object="Headline" Padding="30,15,30,15"/></Rectangle.Bounding><Rectangle.Fill><Brush Color="#FFE11D48"/></Rectangle.Fill></Rectangle>
<TextBlock Name="Headline" Dimensions="900,110,0" Location="120,820,0" Text="GT HEADLINE" FontFamily="Segoe UI" FontSize="80" FontWeight="Bold"><TextBlock.Fill><Brush Color="#FFFFFFFF"/></TextBlock.Fill></TextBlock>
<Image Name="Logo" Dimensions="320,180,0" Location="1520,60,0" Source="C:\GT\Images\logo.png"/>
<Ticker Name="News" Dimensions="1920,60,0" Location="0,1000,0" Text="TIN NHANH" FontSize="40" Speed="200"/>
</Composition></Layer.Composition></Layer>
<Storyboard Type="TransitionIn"><Storyboard.Animations><Reveal Object="Bar" Duration="0.5" Direction="Right"/></Storyboard.Animations></Storyboard>
<Storyboard Name="Hide" Type="Custom"><FadeOut Object="Bar" Duration="0.4"/></Storyboard>
</Composition>)";

// Little-endian UTF-16 with its byte order mark: "A" becomes FF FE 41 00. Good for ASCII input, as
// the upper byte is a plain zero.
std::string utf16(std::string_view ascii) {
  std::string bytes = "\xFF\xFE";
  for (char c : ascii) bytes.append({c, '\0'});
  return bytes;
}

// Gives one entry per object, and prints fill, gradient, shadow and text where the object has
// them. A document that cannot be read gives its error text instead, so a case can expect either.
std::string object_lines(std::string_view objects) {
  const auto document = read_gt_document("<Composition Width='1000' Height='500'>" + std::string(objects) + "</Composition>");
  if (!document) return document.error().full();
  std::string lines;
  for (const GtObject& o : document->objects) {
    lines += fmt::format("{} {},{} {}x{}", o.name, o.x, o.y, o.w, o.h);
    if (o.fill) lines += fmt::format(" fill {} {:.2f}", o.fill->hex, o.fill->alpha);
    if (o.gradient) lines += fmt::format(" to {} at {}", o.gradient->to, o.gradient->angle);
    if (o.shadow) lines += fmt::format(" shadow {} {:.2f},{:.2f} {}", o.shadow->color, o.shadow->dx, o.shadow->dy, o.shadow->blur);
    if (!o.text.empty()) lines += fmt::format(" '{}' {}", o.text, o.font_size);
    lines += o.hidden ? " hidden;" : ";";
  }
  return lines;
}

Json item(const Json& title, size_t i) { return title["items"].as_array()->at(i); }

}  // namespace

// Follows one package from the file to the title. The picture is stored as Images/Logo.PNG but
// named C:\GT\Images\logo.png in the XML, so the match has to bridge a foreign folder and a
// difference in case.
TEST(GtImport, TakesOverAPackageWithItsPicturesAndStoryboards) {
  TemporaryFolder folder;
  const auto path = folder.path() / "Lower Third.gtzip";
  // The stream is a temporary and closes at the end of this statement, so the file is complete
  // before the import reads it.
  std::ofstream(path) << make_zip({{"document.xml", utf16(lower_third)}, {"Images/Logo.PNG", "pixels"}, {"resources.xml", "<resources />"}});
  const auto title = import_gt_title(path);
  ASSERT_TRUE(title) << title.error().full();
  EXPECT_EQ((*title)["title"], Json("Lower Third"));
  EXPECT_EQ((*title)["Headline"], Json("GT HEADLINE"));
  EXPECT_EQ((*title)["gtSb"].dump(), R"({"Hide":[{"d":0.0,"k":"out-fade","s":"Bar","t":0.4}]})");
  ASSERT_EQ((*title)["items"].as_array()->size(), 4u);
  const Json bar = item(*title, 0), headline = item(*title, 1), logo = item(*title, 2), news = item(*title, 3);
  // The bar's own place and size give way to the headline's with padding: (120 - 30) / 1920 is 4.7
  // %, and (820 - 15) / 1080 is 74.5 %.
  EXPECT_EQ(bar["x"].number_or(0), 4.7);  // it frames the headline
  EXPECT_EQ(bar["y"].number_or(0), 74.5);
  // A reveal with the direction Right becomes "left" here.
  EXPECT_EQ(bar["anim"], Json("left"));
  // 900 of 1920 pixels are 46.9 %; the font size is measured against the width too, 80 / 1920
  // being 4.17 %.
  EXPECT_EQ(headline["w"].number_or(0), 46.9);
  EXPECT_EQ(headline["size"].number_or(0), 4.17);
  EXPECT_EQ(headline["anim"], Json("none"));
  EXPECT_EQ(logo["src"], Json("data:image/png;base64,cGl4ZWxz"));
  EXPECT_EQ(news["scroll"], Json(true));
  // 200 pixels of 1920, as a percentage that is not rounded.
  EXPECT_DOUBLE_EQ(news["speed"].number_or(0), 10.416666666666668);
}

// A file of some kilobytes: one picture of zeros, and many objects that show it.
TEST(GtImport, ManyObjectsShareAPicture) {
  std::string objects;
  for (int i = 0; i < 300; ++i) objects += fmt::format("<Image Name='Image{}' Source='a.png'/>", i);
  const auto title = convert_gt_document("<Composition>" + objects + "</Composition>", {{"a.png", std::string(3 << 20, '\0')}}, "T");
  ASSERT_TRUE(title) << title.error().full();
  // The picture has 3,145,728 bytes, so a title this short cannot hold it even once as plain
  // base64.
  EXPECT_LT(title->dump().size(), 100'000u);
  EXPECT_EQ(item(*title, 0)["src"], item(*title, 1)["src"]);
  EXPECT_EQ((*title)["items"].as_array()->size(), 15u);  // the title's page holds it for each
  // Image0 to Image14 are the 15 that were taken; Image15 is the first one refused.
  EXPECT_EQ((*title)["gtWarnings"].as_array()->front(), Json("image Image15 is too large"));
}

TEST(GtImport, SaysWhatIsWrong) {
  TemporaryFolder folder;
  std::string many = "<Composition>";
  // Runs up to and including 10,000, which makes 10,001 objects, one more than allowed.
  for (int i = 0; i <= 10'000; ++i) many += "<Ellipse/>";
  struct Case {
    std::string bytes, reason;
  };
  // Apart from the first case the bytes are no ZIP at all: bare XML is read as a document even
  // under the name .gtzip. The last case has a rectangle, but a hidden one with an unreadable fill
  // does not count as something to show.
  for (const Case& c : {Case{make_zip({{"a.png", "x"}}), "document.xml is missing - not a GT Designer title"},
                        Case{"", "not a GT title (no Composition)"},
                        Case{"<Composition Width='0'/>", "not a GT title (no Composition)"},
                        Case{many + "</Composition>", "the GT title has more than 10000 objects and animations"},
                        Case{"<Composition><Rectangle Fill='red' Visible='False'/></Composition>",
                             "the GT title has no supported objects (text, shapes, images)"}}) {
    // Opening the stream empties the file, so the cases can share one name.
    std::ofstream(folder.path() / "a.gtzip") << c.bytes;
    const auto title = import_gt_title(folder.path() / "a.gtzip");
    ASSERT_FALSE(title) << c.reason;
    EXPECT_EQ(title.error().full(), c.reason);
  }
  EXPECT_FALSE(import_gt_title(folder.path() / "missing.gtzip"));
}

// Object names become keys of the title, next to keys with a meaning of their own such as
// "template" and "data". A clash must leave those as they are.
TEST(GtImport, NamesOfObjectsNeverReplaceTheDesign) {
  const auto title = convert_gt_document(
      "<Composition><TextBlock Name='template' Text='a'/><TextBlock Name='data.Text' Text='b'/><Image Name='Logo' Source='x.png'/></Composition>", {}, "T");
  ASSERT_TRUE(title);
  EXPECT_EQ((*title)["template"], Json("custom"));
  EXPECT_TRUE((*title)["data"].is_null());
  // The key is looked up in the item, because the import may choose another one than the object's
  // name.
  EXPECT_EQ((*title)[item(*title, 1)["key"].text_or("")], Json("b"));
  // A missing picture is a warning and does not make the import fail.
  EXPECT_EQ((*title)["gtWarnings"].dump(), R"(["image Logo not found in the package"])");
}

TEST(GtDocument, ReadsObjectsWithTheirBrushesAndEffects) {
  struct Case {
    std::string_view objects, expected;
  };
  // Nested layers add up: 10 + 100 + 5 = 115 across and 10 + 50 + 5 = 65 down. Objects without
  // dimensions get 300x50, and an unreadable colour leaves no fill. In ##80FF0000 the first byte
  // is the opacity, 128 / 255 = 0.50. Gradient stops are ordered by offset, so #222222 comes first
  // although it is written last. The plain shadow lies 2.83 across and down, a distance of 4. Text
  // loses its outer blanks, and a wrongly closed element gives an error with its line.
  for (const Case& c : {
           Case{"<Layer Location='10,10'><Layer Location='100,50'><Rectangle Location='5,5' Dimensions='3,4'/></Layer></Layer>",
                "Rectangle1 115,65 3x4;"},
           Case{"<Rectangle Fill='nonsense' Color='red'/>", "Rectangle1 0,0 300x50;"},
           Case{"<x:Rectangle x:Name='A' Fill='##80FF0000' Visibility='Collapsed'/>", "A 0,0 300x50 fill #FF0000 0.50 hidden;"},
           Case{"<Rectangle Name='G'><Rectangle.Fill><LinearGradientBrush StartPoint='0,0' EndPoint='1,0'><GradientStop Color='#111111' "
                "Offset='1'/><GradientStop Color='#222222' Offset='0'/></LinearGradientBrush></Rectangle.Fill></Rectangle>",
                "G 0,0 300x50 fill #222222 1.00 to #111111 at 90;"},
           Case{"<TextBlock Name='T' FontSize=' 9'><TextBlock.Text> A &amp; B </TextBlock.Text><TextBlock.Effect><DropShadowEffect/>"
                "</TextBlock.Effect></TextBlock>",
                "T 0,0 300x50 shadow #000000 2.83,2.83 6 'A & B' 30;"},
           Case{"<Rectangle><Ellipse></Rectangle>", "</Rectangle> stands where </Ellipse> is expected (line 1)"},
       }) {
    EXPECT_EQ(object_lines(c.objects), c.expected) << c.objects;
  }
}

}  // namespace zuno
