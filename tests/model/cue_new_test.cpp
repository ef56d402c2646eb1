#include "model/cue_new.h"

#include <gtest/gtest.h>

#include <fstream>

#include "base/record.h"
#include "temporary_folder.h"

namespace zuno {
namespace {

TEST(NewCues, KindAndNameComeFromThePath) {
  struct Case {
    const char* path;
    const char* kind;  // null: no cue
    const char* name;
  };
  for (const Case& c : std::initializer_list<Case>{{"/a/Intro.MP4", "Video", "Intro"},
                                                   {"C:\\Phim\\Mở màn.flac", "Video", "Mở màn"},
                                                   {"/a/b.tar.pdf", "Pdf", "b.tar"},
                                                   {"/a/x.PPTM", "PowerPoint", "x"},
                                                   {"/a/x.webp", "Image", "x"},
                                                   {"HTTPS://x/film.mp4", "Canva", "Canva"},
                                                   {"/nowhere/menu.html", "Canva", "Canva"},
                                                   {"/a/x.mkv", nullptr, ""},
                                                   {"/a/.png", nullptr, ""},
                                                   {"/a/x.", nullptr, ""},
                                                   {"/a.mp4/x", nullptr, ""},
                                                   {"/a/..", nullptr, ""},
                                                   {"", nullptr, ""}}) {
    const std::optional<Cue> cue = *new_cue_from_path(c.path);
    ASSERT_EQ(cue.has_value(), c.kind != nullptr) << c.path;
    if (!cue) continue;
    EXPECT_EQ(enum_name(cue->kind), c.kind) << c.path;
    EXPECT_EQ(cue->display_name, c.name);
    EXPECT_EQ(cue->source, c.path);
  }
  TemporaryFolder folder;
  std::ofstream(folder / "menu.html") << "x";
  EXPECT_EQ((*new_cue_from_path((folder / "menu.html").native()))->display_name, "menu");
}

TEST(NewCues, IdentifiersAreRandom) {
  const std::string one = (*new_cue_from_path("/a.png"))->id.text(), two = (*new_cue_from_path("/a.png"))->id.text();
  EXPECT_NE(one, two);
  EXPECT_EQ(one[14], '4');
  EXPECT_NE(std::string("89ab").find(one[19]), std::string::npos);
}

TEST(NewCues, CamerasAreMutedAndNamed) {
  const Cue cue = *new_cue_with_source(" Cam ", CameraCfg{.device_id = "x"}, "  ");
  EXPECT_EQ(cue.display_name, " Cam ");
  EXPECT_EQ(cue.source, " Cam ");
  EXPECT_TRUE(cue.muted);
  EXPECT_EQ(cue.camera->device_id, "x");
  EXPECT_EQ(new_cue_with_source("Cam", {}, " Stage ")->display_name, "Stage");
}

TEST(NewCues, StreamNamesShowNoSecrets) {
  auto name = [](const char* address) { return new_stream_cue(address, "")->display_name; };
  EXPECT_EQ(name("ndi://STUDIO (Cam 1)"), "STUDIO (Cam 1)");
  EXPECT_EQ(name("NDI://Cam"), "NDI://Cam");
  EXPECT_EQ(name("srt://host:9000?passphrase=secret"), "srt://host:9000");
  EXPECT_EQ(name("rtmp://:1935/live/secret/key"), "rtmp://:1935/live");
  EXPECT_EQ(name("rtsp://me:p@ss@10.0.0.5/live/a@b"), "rtsp://10.0.0.5/live/a@b");
  EXPECT_EQ(new_stream_cue(" rtsp://me:pass@host/?x=1 ", " Gate ")->source, "rtsp://me:pass@host/?x=1");
}

TEST(CanvaLinks, BecomeTheViewingAddress) {
  const std::string base = "https://www.canva.com/design/";
  for (const auto& [link, expected] : std::initializer_list<std::pair<const char*, std::string>>{
           {" https://www.canva.com/design/DAF1/tOk_n/edit?utm=1#x ", base + "DAF1/tOk_n/view"},
           {"canva.com/design/DAF1/watch", base + "DAF1/watch"},
           {"https://WWW.CANVA.COM/design/DAF1//tOk/Watch/x", base + "DAF1/tOk/watch"},
           {"https://www.canva.com/design/DAF1/Present", base + "DAF1/view"},
           {"https://www.canva.com/design/DAF1", base + "DAF1/view"},
           {" https://www.canva.com/design/ ", "https://www.canva.com/design/"},
           {"https://example.org/design/DAF1/edit", "https://example.org/design/DAF1/edit"},
           {" /design/DAF1 ", "/design/DAF1"},
           {"text", "text"}}) {
    EXPECT_EQ(normalize_canva_link(link), expected);
  }
}

}  // namespace
}  // namespace zuno
