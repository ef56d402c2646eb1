/*
 * Runs a CueEngine against a recording screen and scripted sources, so that tests can check what
 * it does, and in what order, as lines of text. A test sets behaviours by cue name, drives the
 * engine with loads and commands, and takes the journal with a read that also empties it. The
 * factory makes the sessions, which look their behaviour up anew whenever they need it, so a test
 * may change it between two commands. Screen and sessions write into the same journal, which gives
 * one order across both. They refer back to the stage and must not outlive it.
 */
#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "base/record.h"
#include "engine/cue_engine.h"
#include "recorder.h"

namespace zuno {

// A CueEngine between a screen and sources that do as a test tells them. Everything it does is written into one
// journal, so that a test reads as what the operator does and what comes of it.
using Journal = std::vector<std::string>;

// An image gives its path, which for a scripted source is name and item, such as "a#2".
inline std::string describe(const RenderSpec& view) {
  if (auto* image = std::get_if<RenderImage>(&view)) return image->path;
  return view == RenderSpec{} ? "black" : "other";
}

// How the sources of a cue behave, by the cue's name; with a "!" behind it, only the one on Program.
struct Behaviour {
  // While this is set, prepare fails with it and status says Error whatever the state below; the
  // text itself does not get into the status.
  std::string prepare_error;
  SessionState state = SessionState::Ready;  // after prepare
  std::string error;                         // in the status
  std::string step_error;
  std::optional<double> position;
  bool position_known = true;
  bool playing = false;
  bool ended = false;        // a film that has played to its end
  bool lags = false;         // shows the item before
  bool changed = false;      // what poll answers
  std::string poll_error;    // poll finds that the source has failed
};

// Declared ahead because a session keeps a reference to it; the session methods that look inside
// are defined after the stage.
struct Stage;

class ScriptedSession : public SourceSession {
 public:
  ScriptedSession(CuePtr cue, bool live, Stage& stage);
  ~ScriptedSession() override { note("gone"); }
  Result<> prepare(uint32_t item) override;
  SessionInfo status() override;
  RenderSpec output_view() override;
  Result<> next_step() override { return step("next step"); }
  Result<> prev_step() override { return step("previous step"); }
  // The item number changes before the step is noted and may fail, so with a step_error the
  // session still stands at the new item.
  Result<> next_item() override { return ++item_, step("next item"); }
  Result<> prev_item() override { return --item_, step("previous item"); }
  Result<> goto_item(uint32_t item) override { return item_ = item, step("item " + std::to_string(item)); }
  Result<> toggle_play() override { return step("play"); }
  Result<> video_op(const VideoOp&) override { return step("video"); }
  std::optional<double> position() override { return how().position; }
  void start_at(double seconds) override { note(fmt::format("from {} s", seconds)); }
  void start_over() override { note("anew"); }
  bool lags() override { return how().lags; }
  bool poll() override;
  void on_air() override { note("on air"); }

 protected:
  void cue_updated(const Cue& previous) override { note("was " + previous.display_name); }

 private:
  Behaviour& how();
  void note(const std::string& what);
  Result<> step(const std::string& what);

  Stage& stage_;
  // Fixed when the session is made, so its journal lines keep one name even if the cue is renamed;
  // how() goes by the present name.
  std::string name_;
  uint32_t item_ = 1, shown_ = 1;
};

struct Stage {
  Journal journal;
  std::map<std::string, Behaviour> sources;
  bool refuse = false;  // the screen takes no view
  CuePtr edited;        // as the show has it by now; the others are as they were loaded

  class Screen : public OutputSink {
   public:
    explicit Screen(Stage& stage) : stage_(stage) {}
    // A refused view is journalled as well, as in "screen: a#1 refused", so a test sees the
    // attempt and not just the failure.
    Result<> show_program(const RenderSpec& view, const CuePtr&, std::optional<Transition> transition) override {
      const std::string by = transition ? fmt::format(" by {}", enum_name(*transition)) : "";
      stage_.journal.push_back("screen: " + describe(view) + by + (stage_.refuse ? " refused" : ""));
      if (stage_.refuse) return fail("no window");
      return {};
    }
    void show_preview(const RenderSpec& view) override { stage_.journal.push_back("tile: " + describe(view)); }

   private:
    Stage& stage_;
  };

  class Factory : public SessionFactory {
   public:
    explicit Factory(Stage& stage) : stage_(stage) {}
    SessionPtr create(CuePtr cue, bool live) override {
      return std::make_unique<ScriptedSession>(std::move(cue), live, stage_);
    }
    SessionPtr create_for_input(CuePtr cue) override { return create(std::move(cue), true); }
    // Knows the one edited cue by its id; for another id the answer is null.
    CuePtr find_in_show(const Uuid& id) override { return stage_.edited && stage_.edited->id == id ? stage_.edited : nullptr; }

   private:
    Stage& stage_;
  };

  Stage() { recorder().clear(); }

  // The id comes from the first letter alone: "a" and "b" are different cues, "a" and "a2" are the
  // same one. A test uses this to make an edited cue, and must avoid it for separate ones.
  static CuePtr cue(const std::string& name, const std::string& source = "file") {
    auto made = std::make_shared<Cue>();
    made->id.bytes[0] = static_cast<uint8_t>(name[0]);
    made->display_name = name;
    made->source = source;
    return made;
  }
  void load(const std::string& name) { engine.load_preview(cue(name), {}); }
  // Time moves by a second after each command, so the engine sees commands apart without the test
  // having to wait.
  void command(Action action, std::optional<Transition> transition = {}) {
    engine.program_command(action, now, transition);
    now += std::chrono::seconds(1);
  }
  void on_program(const std::string& name) {
    load(name);
    command(Action::TakeNow);
  }
  // What has been written since the last call.
  Journal read() { return std::exchange(journal, {}); }

  // The engine stays the last member: it is built when all it refers to exists, and destroyed
  // first, while the journal can still take the "gone" of its sessions.
  CueEngine::Clock::time_point now = CueEngine::Clock::now();
  CueEngine engine{std::make_shared<Screen>(*this), std::make_unique<Factory>(*this)};
};

// The name is read through cue(), since the pointer passed in has been moved into the base by
// then.
inline ScriptedSession::ScriptedSession(CuePtr played, bool live, Stage& stage)
    : SourceSession(std::move(played), live), stage_(stage), name_(cue()->display_name + (live ? "!" : "")) {}
// A live session takes the entry with "!" if there is one, else the plain entry like any other. A
// missing plain entry is created with the defaults, so a test names just the cues that behave
// unusually.
inline Behaviour& ScriptedSession::how() {
  auto own = is_live() ? stage_.sources.find(cue()->display_name + "!") : stage_.sources.end();
  return own != stage_.sources.end() ? own->second : stage_.sources[cue()->display_name];
}
inline void ScriptedSession::note(const std::string& what) { stage_.journal.push_back(name_ + ": " + what); }
inline Result<> ScriptedSession::prepare(uint32_t item) {
  note("open at " + std::to_string(item));
  item_ = item;
  if (!how().prepare_error.empty()) return fail(how().prepare_error);
  return {};
}
inline SessionInfo ScriptedSession::status() {
  SessionInfo info;
  info.state = !how().prepare_error.empty() ? SessionState::Error : how().state;
  if (!how().error.empty()) info.error = how().error;
  info.item_index = item_;
  info.item_count = 9;
  info.position_known = how().position_known;
  info.playing = how().playing;
  if (how().ended) info.video = VideoFlags{.ended = true};
  return info;
}
// The failure is written into the entry found by how(), so it lasts beyond this call and also
// shows in other sessions that use the same entry.
inline bool ScriptedSession::poll() {
  if (!how().poll_error.empty()) {
    how().state = SessionState::Error;
    how().error = how().poll_error;
  }
  return how().changed;
}
// With lags, shown_ stays behind: after a step from item 1 to 2 the view of "a" is still "a#1",
// and becomes "a#2" at the first call after lags is cleared.
inline RenderSpec ScriptedSession::output_view() {
  if (status().state != SessionState::Ready) return RenderNone{};
  if (!how().lags) shown_ = item_;
  return RenderImage{fmt::format("{}#{}", cue()->display_name, shown_), {}};
}
inline Result<> ScriptedSession::step(const std::string& what) {
  note(what);
  if (!how().step_error.empty()) return fail(how().step_error);
  return {};
}

}  // namespace zuno
