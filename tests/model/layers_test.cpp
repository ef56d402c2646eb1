/*
 * Checks which cues of a show may serve as layers of another cue, and when clone_input_layout says
 * yes. The helpers build cues whose identifier is told by one small number and turn resolved
 * layers back into such numbers, so an expectation is a short list. Cues are held by shared
 * pointer, which lets a test ask for the very object that is in the show.
 */
#include "model/layers.h"

#include <gmock/gmock.h>

namespace zuno {
namespace {

Uuid id(uint8_t number) {
  Uuid made;
  made.bytes[15] = number;
  return made;
}
CuePtr cue(uint8_t number, SourceKind kind = SourceKind::Image) {
  auto made = std::make_shared<Cue>();
  made->id = id(number);
  made->kind = kind;
  return made;
}
std::vector<int> shown(const std::vector<ResolvedLayer>& layers) {
  std::vector<int> numbers;
  for (const auto& layer : layers) numbers.push_back(layer.cue->id.bytes[15]);
  return numbers;
}

TEST(Layers, OnlySimplePicturesOfTheShowCanBeLayers) {
  Cue view, title, layered;
  view.id = id(5);
  view.layers = std::vector<LayerCfg>{{id(1)}};
  title.id = id(6);
  title.title = Json("any");
  layered.id = id(7);
  layered.input_layers = {{id(1)}};
  std::vector<CuePtr> show{cue(1), cue(2, SourceKind::Video), cue(3, SourceKind::PowerPoint), cue(4, SourceKind::WebPage),
                           std::make_shared<Cue>(view), std::make_shared<Cue>(title), std::make_shared<Cue>(layered), cue(1, SourceKind::Pdf)};
  Cue owner;
  owner.id = id(2);
  owner.layers.emplace();
  // Number 8 belongs to no cue of the show, so an identifier that cannot be found has to be
  // skipped as well.
  for (uint8_t number = 1; number <= 8; ++number) owner.layers->push_back({id(number)});
  EXPECT_THAT(shown(resolve_multi_layers(show, owner)), testing::ElementsAre(1));  // the owner itself is left out, too
  EXPECT_EQ(resolve_multi_layers(show, owner)[0].cue, show[0]);  // of two with one identifier, the first
  // Two that show each other end there.
  EXPECT_TRUE(resolve_input_layers(show, *show[4]).empty());
}

TEST(Layers, TheEleventhIsNeverLookedAt) {
  std::vector<CuePtr> show;
  Cue owner;
  owner.layers.emplace();
  // It resolves to nothing but still uses up a place: 99 and 1 to 9 fill the ten, so 10 is the
  // eleventh and is missing below although its cue exists.
  owner.layers->push_back({id(99)});  // removed from the show meanwhile
  for (uint8_t number = 1; number <= 10; ++number) {
    show.push_back(cue(number));
    owner.layers->push_back({id(number)});
  }
  EXPECT_THAT(shown(resolve_multi_layers(show, owner)), testing::ElementsAre(1, 2, 3, 4, 5, 6, 7, 8, 9));
}

TEST(Layers, APictureUnderLayersKeepsItsLayoutToItself) {
  Cue owner;
  EXPECT_FALSE(clone_input_layout(owner));
  owner.layout = InputLayout{.zoom = 2};
  EXPECT_TRUE(clone_input_layout(owner));
  owner.input_layers = {{id(1)}};
  EXPECT_FALSE(clone_input_layout(owner));
  owner.kind = SourceKind::WebPage;  // its own window: no layers are drawn over it
  EXPECT_TRUE(clone_input_layout(owner));
  owner.kind = SourceKind::Image;
  // Layers of the owner outweigh its input layers, which are still set here.
  owner.layers.emplace();
  EXPECT_TRUE(clone_input_layout(owner));
}

}  // namespace
}  // namespace zuno
