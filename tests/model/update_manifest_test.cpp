/*
 * Checks the strict readings on which an update depends: version numbers, Base64url text and the
 * exact text of a release that gets signed.
 */
#include "model/update_manifest.h"

#include <gtest/gtest.h>

namespace zuno {
namespace {

TEST(UpdateManifest, VersionsAreComparedByTheirThreeNumbers) {
  using Triple = std::optional<VersionTriple>;
  // Blanks, leading v's and whatever follows a minus or plus are dropped. Exactly three numbers
  // must remain, and one too large to hold gives no version.
  const std::pair<const char*, Triple> cases[] = {
      {" v0.8.81 ", Triple({0, 8, 81})}, {"0.9.0-beta.2", Triple({0, 9, 0})}, {"VV1.0.0+7", Triple({1, 0, 0})}, {"0.9", {}},
      {"0.9.0.1", {}},                   {"0..1", {}},                        {"0.8.99999999999999999999", {}}, {"", {}}};
  for (const auto& [text, triple] : cases) EXPECT_EQ(parse_version_triple(text), triple) << text;
}

TEST(UpdateManifest, PackedTextHasOnlyOneForm) {
  EXPECT_EQ(decode_base64url("-_8"), "\xfb\xff");
  // Three characters carry 18 bits for 16 bits of data. The last two must be zero: they are in "8"
  // (111100) but not in "9" (111101).
  for (const char* wrong : {"-_8=", "+/8", "-_9", "-_8\n", "-", "a.b"}) EXPECT_EQ(decode_base64url(wrong), std::nullopt) << wrong;
}

TEST(UpdateManifest, WhatTheMakersSignIsWrittenInOneWay) {
  UpdateManifest manifest;
  manifest.version = " 0.8.81";
  manifest.channel = "Stable ";
  manifest.url = "https://example.org/a b.zip";
  manifest.sha256 = "AB";
  manifest.size = 7;
  manifest.notes_en = "a\"\\\n\x01/é";
  EXPECT_EQ(release_record(manifest), "{\"v\":1,\"product\":\"zuno\",\"version\":\"0.8.81\",\"channel\":\"stable\","
                                      "\"url\":\"https://example.org/a b.zip\",\"sha256\":\"ab\",\"size\":7,"
                                      "\"notesEn\":\"a\\\"\\\\\\n\\u0001/é\",\"notesVi\":\"\"}");
}

}  // namespace
}  // namespace zuno
