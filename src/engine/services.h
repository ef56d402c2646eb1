#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/geometry.h"
#include "base/result.h"
#include "engine/session.h"
#include "model/cue.h"
#include "model/screen_id.h"
#include "state/program_state.h"

// How the engine reaches what lies above it. Set-up fills these in; an empty function means that the feature is
// not there, and the sources that need it say so. Unless a line says "may wait", a call comes from the engine
// thread and must answer at once: a slow disk or a busy renderer would hold up every channel. Calls that may
// wait come from the blocking worker pool, several at a time; their results reach the sessions by
// EngineHandle::poll.

namespace zuno {

class OutputChannel;  // output/channels.h
struct EngineSnapshot;  // engine/requests.h
using EngineSnapshotPtr = std::shared_ptr<const EngineSnapshot>;

// One channel's screen.
class OutputScreen : public OutputSink {
 public:
  virtual ScreenId window_number() const = 0;
  virtual bool takes_slide_shows() { return true; }  // whether a window of another program can be put into it
  virtual Size picture_size() = 0;             // pixels of the picture it shows; PDF pages are made for exactly this
  // The design in its Preview page window has reached presentation mode.
  virtual bool canva_preview_ready() = 0;
  // An arrow key for the web page on Program (live) or in the Preview page window.
  virtual Result<> step_web_page(bool live, bool forward) = 0;
};

// One session's view of an open PDF document. Letting it go withdraws what only this session still waited for;
// the wishes of other sessions and the document's pre-rendering stay.
enum class PdfPriority { OnAir, NextOnAir, Preview, NextInPreview };
enum class PdfPageState { Missing, Queued, Ready, Failed };

class PdfView {
 public:
  virtual ~PdfView() = default;
  virtual uint32_t page_count() const = 0;
  // The file has been changed since: a new view shows it as it is now, this one keeps to the old pages.
  virtual bool outdated() { return false; }
  // Asks for a page that fits the box. A page already made, in memory or on disk, is not made again.
  virtual void want_page(uint32_t page, Size box, PdfPriority priority) = 0;
  virtual PdfPageState page_state(uint32_t page, Size box) = 0;
  virtual std::string page_error(uint32_t page, Size box) = 0;    // why it Failed
  virtual std::string page_address(uint32_t page, Size box) = 0;  // "zupage:" and the page's key
  // This page is being shown: it stays in memory until the next call, or until this view goes.
  virtual void keep_page(uint32_t page, Size box) = 0;
  // Brings the document's waiting pre-render jobs of these pages to the front.
  virtual void promote_pages(uint32_t first, uint32_t last) = 0;
  // Asks for the thumbnails that are missing, with the lowest priority.
  virtual void want_thumbnails() = 0;
  virtual std::string thumbnail(uint32_t page) = 0;  // the path of its file; empty until it is there
};

// What is known of a presentation by now. The pictures of its slides come one by one while it is being prepared.
struct DeckContents {
  std::vector<uint32_t> clicks;       // click steps, one entry per slide
  std::vector<uint32_t> hidden;       // numbers of the slides that are not meant for the audience, in order
  std::vector<std::string> pictures;  // a file per slide; empty until it is made
  std::optional<std::string> error;   // why no more pictures come
  bool operator==(const DeckContents&) const = default;

  // The slide after this one, or before it, that the audience is to see; none at the end. After 0 comes the first.
  std::optional<uint32_t> neighbour(uint32_t slide, bool forward) const {
    while (forward ? slide < clicks.size() : slide > 1) {
      forward ? ++slide : --slide;
      if (!std::ranges::binary_search(hidden, slide)) return slide;
    }
    return {};
  }
};
using DeckContentsPtr = std::shared_ptr<const DeckContents>;

struct DeckPlace {
  uint32_t slide = 1, step = 0;
  bool operator==(const DeckPlace&) const = default;
};

class DeckView {
 public:
  virtual ~DeckView() = default;
  virtual DeckContentsPtr contents() = 0;  // never null; another one after every change
  virtual void want_picture(uint32_t slide) = 0;  // before those of the other slides
  virtual bool outdated() = 0;  // the file has been changed since
  // Where its slide show left the air and waits, or failed; none when it begins anew.
  virtual std::optional<DeckPlace> goes_on_at() { return {}; }
};

// A presentation that runs with its animations. Nothing here waits: what is asked is done in its order, and the order's
// `wake` tells when the status is another one. Letting go of it ends the show; taken again, it goes on where it stood.
struct SlideShowStatus {
  SessionState state = SessionState::Loading;
  std::optional<std::string> error;
  int64_t window = 0;  // holds the last picture also when the show has failed
  uint32_t slide = 1, step = 0, steps = 0;
  bool in_transition = false;
  bool past_end = false;  // black: nothing is shown any more
  bool operator==(const SlideShowStatus&) const = default;
};
class SlideShow {
 public:
  virtual ~SlideShow() = default;
  virtual SlideShowStatus status() = 0;
  virtual void step(bool forward) = 0;  // one click on, or back
  virtual void turn(bool forward) = 0;  // a whole slide
  virtual void go_to(DeckPlace place) = 0;
};
struct SlideShowOrder {
  std::string path, name;
  DeckPlace place;      // where it begins
  Size size;  // of the output
  ScreenId screen = no_screen;
  std::function<void()> wake;
};

struct LiveInputStatus {
  std::string text;
  bool receiving = false;  // data arrived during the last 2 s
};

// The film of the cue on Program has come to its end.
struct VideoEnd {
  CuePtr cue;
  ScreenId window = no_screen;
  FilmEnd how = FilmEnd::Over;
  std::chrono::steady_clock::time_point taken;  // when the cue came on air
};

struct EngineServices {
  // Screens.
  std::function<std::shared_ptr<OutputScreen>(const std::shared_ptr<OutputChannel>&)> screen;
  // The screens whose overlay page shows anything.
  std::function<std::vector<ScreenId>()> windows_with_overlays;
  // The name that the operator gave it.
  std::function<std::string(ScreenId window)> screen_name;

  // Files and documents.
  std::function<Result<std::unique_ptr<PdfView>>(const std::string& path)> open_pdf;  // may wait
  // Checks that the file is a readable picture and answers the file to show: itself, or its PNG copy. May wait.
  std::function<Result<std::string>(const std::string& path)> displayable_image;
  // The address by which the pages play it: of the converted copy when there is one, else of the file itself. Fails for
  // what is no video or music. May wait.
  std::function<Result<std::string>(const std::string& path)> playable_video;
  // The 1080p copy for small layers, when the video needs one and it exists. May wait.
  std::function<std::optional<std::string>(const std::string& path)> small_video_copy;
  // The files of a cue's list in the order in which they play.
  std::function<std::vector<std::string>(const Cue& cue)> list_play_order;

  // Presentations.
  std::function<Result<std::unique_ptr<DeckView>>(const std::string& path, uint32_t slide)> open_deck;  // may wait
  std::function<std::unique_ptr<SlideShow>(SlideShowOrder order)> start_slide_show;
  // Whether this screen may run a show: there is one show at a time, and none without the program for it.
  std::function<bool(ScreenId window)> can_run_slide_show;
  std::function<std::optional<ScreenId>()> slide_show_screen;  // the screen that runs one
  std::function<bool()> preparing_decks;
  std::function<std::vector<std::string>()> waiting_slide_shows;  // sources of those that are open and start at once

  // Live inputs.
  std::function<Result<std::string>(const Cue& cue)> start_live_input;  // the address of its picture; may wait
  std::function<LiveInputStatus(const std::string& key)> live_input_status;

  // Web pages.
  std::function<bool()> online;
  // The page that shows a guest call; none when the source is no call.
  std::function<std::optional<std::string>(const std::string& source, const std::string& name)> call_page;
  std::function<bool(const std::string& source)> is_guest_connected;

  // What Program returns to after the replay that this cue is; none when it is no replay.
  std::function<std::optional<ProgramState>(ScreenId window, const Uuid& cue)> beneath_replay;

  // Whether something else comes on this screen's Program when this input's film has ended. Then a film that repeats
  // stands at its last picture: its beginning would flash.
  std::function<bool(const Uuid& cue, ScreenId window)> is_followed_at_end;
  // Who wants to know when a film on Program has come to its end, at its mark, its last picture or that of its list.
  // Called on the engine thread: hand on what takes time.
  std::vector<std::function<void(const VideoEnd& end)>> video_ended;
  // Who follows what is on the channels. Called on the engine thread for every state that it publishes, in their order,
  // with the one before: hand on what takes time. See program_changes (engine/requests.h).
  std::vector<std::function<void(const EngineSnapshotPtr& before, const EngineSnapshotPtr& now)>> published;
};

}  // namespace zuno
