#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "model/cue.h"
#include "model/render.h"

namespace zuno {

enum class SessionState { Idle, Loading, Ready, Error };

struct VideoFlags {
  bool looped = false, muted = false;
  uint8_t volume = 100;
  bool ended = false;  // play starts it again
  bool operator==(const VideoFlags&) const = default;
};

// How a film, or a list of them, has come to its end.
enum class FilmEnd {
  Over,    // it stands at its last picture or its mark
  Again,   // it begins again by itself, unless something else follows
  Failed,  // it cannot be played
};

// What a session tells the console and the engine about itself.
struct SessionInfo {
  SessionState state = SessionState::Idle;
  std::optional<std::string> error, warning;
  uint32_t item_index = 1, item_count = 1;  // items count from 1
  uint32_t step = 0, steps = 0;
  bool supports_steps = false, supports_play = false, playing = false;
  bool live_preview = true;
  bool position_known = true;  // item_index is exact
  bool in_transition = false;
  std::vector<std::string> thumbnails;
  std::vector<uint32_t> step_counts;
  std::optional<VideoFlags> video;
  bool operator==(const SessionInfo&) const = default;
};

const JsonShape& json_shape(const SessionState*);
const JsonShape& json_shape(const VideoFlags*);
const JsonShape& json_shape(const SessionInfo*);

// Plays one cue in Preview, on Program or as a screen's input: owns the source, knows the position, says what
// the page must draw. Sessions live on the engine thread alone. The engine prepares a session right after
// making it; destroying it gives back whatever it holds.
//
// No operation waits: a source that takes long opens elsewhere while the session is Loading, and poll() finds
// it open. Only a Ready session is acted on, except that start_at may come earlier.
class SourceSession {
 public:
  SourceSession(CuePtr cue, bool live) : cue_(cue), opened_(std::move(cue)), live_(live) {}
  virtual ~SourceSession() = default;
  SourceSession(const SourceSession&) = delete;
  SourceSession& operator=(const SourceSession&) = delete;

  const CuePtr& cue() const { return cue_; }
  // The cue as it was when the session was made: what its source was opened from.
  const CuePtr& opened() const { return opened_; }
  bool is_live() const { return live_; }
  // Puts an edited cue in place; the session adapts without loading its source again.
  void update_cue(CuePtr edited) {
    CuePtr previous = std::exchange(cue_, std::move(edited));
    cue_updated(*previous);
  }

  // Items count from 1. A presentation takes 0 for its own beginning, as its goto_item() does: where its show waits, or
  // the first slide that is not hidden.
  virtual Result<> prepare(uint32_t start_index) = 0;
  virtual SessionInfo status() = 0;
  virtual RenderSpec output_view() = 0;  // none unless Ready

  virtual Result<> next_step() { return {}; }
  virtual Result<> prev_step() { return {}; }
  virtual Result<> next_item() { return {}; }
  virtual Result<> prev_item() { return {}; }
  virtual Result<> goto_item(uint32_t) { return {}; }
  // Where it stands within its item: the click steps done on a slide, or the item of each source that a picture is made
  // of. Nothing for other sources. Set before the prepare() or goto_item() that it belongs to.
  virtual std::vector<uint32_t> inner_place() { return {}; }
  virtual void set_inner_place(const std::vector<uint32_t>&) {}
  // The second at which each source of such a picture stands, but for the picture's own; nothing for others. Set before
  // prepare().
  virtual std::vector<double> layer_positions() { return {}; }
  virtual void set_layer_positions(std::vector<double>) {}
  virtual Result<> toggle_play() { return {}; }
  virtual Result<> video_op(const VideoOp& op);
  // What plays this input here: the session itself, or those of its layers that show it.
  virtual std::vector<SourceSession*> players(const Uuid& input) {
    if (cue_->id != input) return {};
    return {this};
  }
  virtual std::optional<double> position() { return {}; }
  virtual void start_at(double) {}
  virtual void start_over() {}  // at the film's mark, also where the screen shows this film already and would go on
  virtual void play_copy(std::string) {}  // of its video: another file with the same pictures, lighter to show
  virtual bool outdated() { return false; }  // its file has been changed since: only a new session shows that
  virtual bool lags() { return false; }  // the picture of the last goto_item is on its way; the one before stands in
  virtual bool poll() { return false; }  // true when status or output_view may have changed
  // Once for each time that its film has played through on Program.
  virtual std::optional<FilmEnd> take_end() { return {}; }
  virtual void on_air() {}               // the output has accepted this session's view on Program

 protected:
  virtual void cue_updated(const Cue& /*previous*/) {}
  // For what the operator changes through the session itself (loop, volume).
  template <class Edit>
  void edit_cue(Edit edit) {
    auto copy = std::make_shared<Cue>(*cue_);
    edit(*copy);
    cue_ = std::move(copy);
  }

 private:
  CuePtr cue_, opened_;
  bool live_;
};
using SessionPtr = std::unique_ptr<SourceSession>;

class SessionFactory {
 public:
  virtual ~SessionFactory() = default;
  // `live`: for Program, else for Preview.
  virtual SessionPtr create(CuePtr cue, bool live) = 0;
  // For an input that the screen shows directly.
  virtual SessionPtr create_for_input(CuePtr cue) = 0;
  // The cue as the operator has made it by now; null when the show has none with this id.
  virtual CuePtr find_in_show(const Uuid&) { return nullptr; }
};

// The road by which the engine hands views to a channel's screen.
class OutputSink {
 public:
  virtual ~OutputSink() = default;
  // With the transition of the take that brings the view; without one, with the screen's own. An error means that the
  // screen refused the view and still shows what it showed before.
  virtual Result<> show_program(const RenderSpec& view, const CuePtr& cue, std::optional<Transition> transition) = 0;
  virtual void show_preview(const RenderSpec& view) = 0;
};

}  // namespace zuno
