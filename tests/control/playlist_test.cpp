#include "control/playlist.h"

#include <gtest/gtest.h>

#include "control/entry_end.h"

namespace zuno {

using namespace std::chrono_literals;

TEST(Playlist, FollowsTheEntryOnAirThroughAnEdit) {
  const auto list = [](std::string_view cues) {
    std::vector<PlaylistItem> items;
    for (char cue : cues) items.push_back({std::string(1, cue), 0, ""});
    return items;
  };
  struct Case {
    const char *before, *after;
    size_t at;
    PlaceAfterEdit expected;
  };
  const Case cases[] = {
      {"ABC", "ABC", 1, {1, 2}},
      {"ABC", "BC", 1, {0, 1}},      // one that has been played is gone
      {"ABC", "AC", 1, {{}, 1}},     // the one on air is: C comes next
      {"ABC", "XABC", 1, {2, 3}},
      {"ABC", "ACB", 1, {2, 3}},     // moved down
      {"ABAB", "ABA", 3, {{}, 3}},
      {"ABC", "", 1, {{}, 0}},
  };
  for (const Case& each : cases) {
    EXPECT_EQ(place_after_edit(list(each.before), list(each.after), each.at), each.expected) << each.before << " -> " << each.after;
  }
}

namespace {

struct Film {
  explicit Film(Cue cue, EntryEnd::Clock::duration ago = 1s)
      : start(EntryEnd::Clock::now() - ago), cue(std::make_shared<const Cue>(std::move(cue))), end(this->cue, start) {
    program.emplace();
    program->cue = this->cue;
  }
  bool at(EntryEnd::Clock::duration time, double position, bool playing = true) {
    VideoReport report{"", 10, position, playing, 1};
    return end.is_over(program, report, start + time);
  }

  EntryEnd::Clock::time_point start;
  CuePtr cue;
  EntryEnd end;
  std::optional<BusState> program;
};

Cue film_cue() {
  Cue cue;
  cue.id = new_uuid().value();
  cue.kind = SourceKind::Video;
  return cue;
}

}  // namespace

TEST(EntryEnd, OfAFilmThatWasReplacedGoesByTheClock) {
  Film film(film_cue(), 60s);
  EXPECT_FALSE(film.at(1s, 5));
  EXPECT_FALSE(film.at(50s, 5, false)) << "a pause does not count";
  film.program.reset();
  EXPECT_FALSE(film.end.is_over({}, {}, film.start + 53s));
  EXPECT_TRUE(film.end.is_over({}, {}, film.start + 56s));

  Film never_begun(film_cue());
  EXPECT_FALSE(never_begun.end.is_over(never_begun.program, {}, never_begun.start + 14s));
  EXPECT_TRUE(never_begun.end.is_over(never_begun.program, {}, never_begun.start + 16s));
}

TEST(EntryEnd, GivesEachPhotoItsTime) {
  Cue photos = film_cue();
  photos.kind = SourceKind::Image;
  photos.list = ListCfg{{"a", "b", "c"}, 5, false};
  EntryEnd end(std::make_shared<const Cue>(photos), {});
  EXPECT_FALSE(end.is_over({}, {}, EntryEnd::Clock::time_point(14s)));
  EXPECT_TRUE(end.is_over({}, {}, EntryEnd::Clock::time_point(15s)));
}

}  // namespace zuno
