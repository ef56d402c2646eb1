/*
 * Runs saving and restoring against real files in a temporary data folder. A test changes a
 * SharedState or calls save_program_state, waits with wait_until_saved, and then looks at the
 * files, the "show" events sent to the main window and the log. Damaged, blocked and unreadable
 * files are put in place beforehand to see what is kept. Reading a file before the wait would race
 * with its writing.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <fstream>
#include <mutex>
#include <set>
#include <thread>

#include "base/log.h"
#include "base/text.h"
#include "model/cue_new.h"
#include "model/settings_file.h"
#include "model/show_file.h"
#include "platform/file_scope.h"
#include "state/data_dir.h"
#include "state/events.h"
#include "state/program_state.h"
#include "state/save_queue.h"
#include "state/startup.h"
#include "temporary_folder.h"

namespace zuno {
namespace {

// Each test gets a folder of its own through ZUNO_DATA_DIR. The sinks may be called from several
// threads, so they add to events and logs under lock. The folder is declared first and so outlives
// the other members.
class Saving : public testing::Test {
 protected:
  Saving() {
    setenv("ZUNO_DATA_DIR", folder.path().c_str(), 1);
    set_event_sink([this](std::string window, std::string event, std::string json) {
      std::lock_guard guard(lock);
      if (window == "main" && event == "show") events.push_back(std::move(json));
    });
    set_log_sink([this](LogLevel, std::string_view, std::string_view message) {
      std::lock_guard guard(lock);
      logs.emplace_back(message);
    });
  }
  ~Saving() override {
    // Waiting comes first: writes still under way need the folder and may log through a sink that
    // holds this.
    wait_until_saved();
    set_event_sink({});
    set_log_sink({});
    unsetenv("ZUNO_DATA_DIR");
  }
  std::string last_log() {
    std::lock_guard guard(lock);
    return logs.empty() ? "" : logs.back();
  }
  void write(const char* name, std::string_view text) { std::ofstream(folder / name) << text; }
  // A missing file reads as "(none)", so its absence can be compared like any content.
  std::string read(const std::string& name) { return read_file(folder / name).value_or("(none)"); }

  TemporaryFolder folder;
  std::mutex lock;
  std::vector<std::string> events;
  std::vector<std::string> logs;
};

TEST_F(Saving, EveryEditIsOnDiskAndOnTheConsole) {
  SharedState state;
  *state.show.lock() = new_empty_show();
  state.autosave_and_emit_show();
  ASSERT_TRUE(wait_until_saved());
  // Kept because the second save has to turn exactly this text into the backup.
  const std::string first = read("autosave.zushow");
  state.show.lock()->name = "Second";
  *state.show_path.lock() = "/shows/S\xff.zushow";
  state.autosave_and_emit_show();
  ASSERT_TRUE(wait_until_saved());

  EXPECT_EQ(load_show_file(folder / "autosave.zushow")->name, "Second");
  EXPECT_EQ(read("autosave.zushow.bak"), first);
  ASSERT_EQ(events.size(), 2u);
  EXPECT_TRUE(events[0].ends_with(R"(,"path":null,"dirty":false})")) << events[0];
  EXPECT_TRUE(events[1].starts_with(R"({"show":{"version":2,"name":"Second","cues":[],"outputs":[{"name":"Screen 1")"));
  // The byte FF in the path is not valid UTF-8, so the event carries U+FFFD, the bytes EF BF BD,
  // in its place.
  EXPECT_TRUE(events[1].ends_with("\"path\":\"/shows/S\xEF\xBF\xBD.zushow\",\"dirty\":false}")) << events[1];
}

TEST_F(Saving, EightThreadsLeaveTheNewestShow) {
  SharedState state;
  *state.show.lock() = new_empty_show();
  std::vector<std::thread> editors;
  for (int t = 0; t < 8; ++t) {
    editors.emplace_back([&] {
      for (int i = 0; i < 50; ++i) {
        {
          auto show = state.show.lock();
          // The number is taken under the same lock that covers the push_back, so 8 threads with
          // 50 edits each name /media/0.mp4 to /media/399.mp4 once each.
          auto cue = std::make_shared<Cue>(**new_cue_from_path("/media/" + std::to_string(show->cues.size()) + ".mp4"));
          show->cues.push_back(std::move(cue));
        }
        state.autosave_and_emit_show();
        // The temporary lock lasts to the end of the statement and covers the whole increment;
        // otherwise the total of 400 could come out lower.
        state.settings.lock()->audio_master_delay_ms++;
        state.save_settings();
      }
    });
  }
  for (std::thread& editor : editors) editor.join();
  ASSERT_TRUE(wait_until_saved(std::chrono::seconds(60)));

  auto saved = load_show_file(folder / "autosave.zushow");
  ASSERT_TRUE(saved) << saved.error().full();
  EXPECT_EQ(saved->cues.size(), 400u);
  EXPECT_EQ(load_settings_file(folder / "settings.json")->audio_master_delay_ms, 400u);
  EXPECT_NE(events.back().find("/media/399.mp4"), std::string::npos);
  size_t length = 0;
  for (const std::string& event : events) {  // never an older show after a newer one
    // Cues are only added here, so a shorter event would have to be an older show.
    EXPECT_GE(event.size(), length);
    length = event.size();
  }
}

TEST_F(Saving, FailuresAreLoggedInTheOperatorsLanguage) {
  SharedState state;
  // A directory under the file's name makes the write fail, even for a user whom file permissions
  // would not stop.
  std::filesystem::create_directory(folder / "settings.json");
  state.save_settings();
  wait_until_saved();
  EXPECT_EQ(last_log(), "Saving settings failed: Is a directory");
  std::filesystem::create_directory(folder / "autosave.zushow");
  set_ui_language(Language::Vietnamese);
  state.autosave_and_emit_show();
  wait_until_saved();
  // The language holds for the whole process, so it is put back before anything can end the test.
  set_ui_language(Language::English);
  EXPECT_EQ(last_log(), "Autosave lỗi: Is a directory");
  EXPECT_EQ(events.size(), 1u);  // the console shows what is in memory
}

TEST_F(Saving, WhatAFullDiskRefusedIsWrittenOnceThereIsRoom) {
  SharedState state;
  std::filesystem::create_directory(folder / "autosave.zushow");  // in the way
  state.show.lock()->name = "Gala";
  state.autosave_and_emit_show();
  // The wait returns false since the show could not be written, but the show is not dropped.
  EXPECT_FALSE(wait_until_saved());
  std::filesystem::remove(folder / "autosave.zushow");
  // No new autosave is asked for: this wait alone gets the refused show written.
  EXPECT_TRUE(wait_until_saved());  // as the exit does
  EXPECT_EQ(load_show_file(folder / "autosave.zushow")->name, "Gala");
}

TEST_F(Saving, PagesMayLoadWhatTheShowNames) {
  SharedState state;
  // One cue names a file in each way tried here: its own path, a fallback, a list, a lut, a
  // layer's lut and a title's picture folder.
  Cue cue = **new_cue_from_path("/media/a.mp4");
  cue.fallback_video = "/media/b.mp4";
  cue.list = ListCfg{.files = {"/media/c.png"}};
  cue.layout = InputLayout{.lut = "/luts/Film.CUBE"};
  // Being named by the show is not enough: this lut ends in .cub and is refused below, while
  // Film.CUBE passes.
  cue.layers = {LayerCfg{.cue = cue.id, .layout = {.lut = "/luts/not.cub"}}};
  cue.title = Json::Object{{"template", "sequence"}, {"folder", "/frames"}};
  state.show.lock()->cues.push_back(std::make_shared<Cue>(cue));
  state.autosave_and_emit_show();
  for (const char* allowed : {"/media/a.mp4", "/media/b.mp4", "/media/c.png", "/luts/Film.CUBE", "/frames/0001.png"}) {
    EXPECT_TRUE(is_file_allowed(allowed)) << allowed;
  }
  // No cue names this one; files under the data folder's cache are allowed anyway, whether or not
  // they exist.
  EXPECT_TRUE(is_file_allowed((folder / "cache/pdf/x/1.png").native()));
  // A picture folder opens only the files directly in it: not deeper ones, not the folder itself,
  // and nothing reached through "..". A relative path is refused even when the same path with a
  // leading slash is allowed.
  for (const char* refused : {"/luts/not.cub", "/frames/deeper/1.png", "/frames/../etc/passwd", "/frames", "media/a.mp4"}) {
    EXPECT_FALSE(is_file_allowed(refused)) << refused;
  }
  EXPECT_FALSE(is_file_allowed((folder / "cache/../settings.json").native()));
}

TEST_F(Saving, ADamagedAutosaveIsKeptAsideAndItsBackupStays) {
  ShowFile good = new_empty_show();
  good.name = "Good";
  ASSERT_TRUE(write_show_file(good, folder / "autosave.zushow.bak"));
  // Cut off after 20 characters, which is the column the log message names.
  write("autosave.zushow", "{\"version\":2,\"name\":");
  const std::string backup = read("autosave.zushow.bak");

  SharedState state;
  *state.show.lock() = restore_show();
  EXPECT_EQ(state.show.lock()->name, "Good");
  EXPECT_EQ(last_log(),
            "Autosave unreadable (show file is corrupt or has an invalid format: the text ends where a value should "
            "stand at line 1 column 20) - restored the previous autosave");
  // The first save after a restore is the delicate one: if it turned the damaged autosave into the
  // backup as usual, the only good copy would be lost.
  state.show.lock()->name = "Edited";
  state.autosave_and_emit_show();
  wait_until_saved();
  EXPECT_EQ(read("autosave.zushow.damaged"), "{\"version\":2,\"name\":");
  EXPECT_EQ(read("autosave.zushow.bak"), backup);
  EXPECT_EQ(load_show_file(folder / "autosave.zushow")->name, "Edited");
  state.autosave_and_emit_show();
  wait_until_saved();
  // The file replaced this time is a good one, so it becomes the backup again.
  EXPECT_EQ(load_show_file(folder / "autosave.zushow.bak")->name, "Edited");  // and on as ever
}

TEST_F(Saving, WhenBothShowsAreDamagedBothAreKept) {
  write("autosave.zushow", "one");
  write("autosave.zushow.bak", "two");
  SharedState state;
  *state.show.lock() = restore_show();
  EXPECT_EQ(state.show.lock()->name, "New show");
  // One save would not be enough: the backup is replaced only once there is a good autosave to put
  // there, and its damaged text must survive that as well.
  for (int i = 0; i < 3; ++i) {
    state.autosave_and_emit_show();
    wait_until_saved();
  }
  EXPECT_EQ(read("autosave.zushow.damaged"), "one");
  EXPECT_EQ(read("autosave.zushow.bak.damaged"), "two");
}

TEST_F(Saving, UnreadableSettingsGiveDefaultsAndAreKeptAside) {
  // 256 is one more than a u8 holds. A single bad value rejects the whole file, so the readable
  // language and user name are not taken over either.
  const std::string text = R"({"language":"VI","audioMaster":256,"callTurnUser":"me"})";
  write("settings.json", text);
  AppSettings settings = load_settings();
  EXPECT_EQ(settings, default_app_settings());
  EXPECT_NE(last_log().find("invalid value: integer `256`, expected u8 at line 1 column"), std::string::npos);
  // Loading leaves the file as it is; only the next save moves it aside.
  EXPECT_EQ(read("settings.json"), text);
  SharedState state;
  *state.settings.lock() = settings;
  state.save_settings();
  // The second save must not put the new, good file over the damaged one that was set aside.
  state.save_settings();
  wait_until_saved();
  EXPECT_EQ(read("settings.json.damaged"), text);
  EXPECT_EQ(read("settings.json.bak"), "(none)");
  // Only the owner may read or write the settings.
  EXPECT_EQ(std::filesystem::status(folder / "settings.json").permissions(), std::filesystem::perms(0600));
}

TEST_F(Saving, WhatTheDiskDoesNotGiveBackIsKeptAside) {
  for (const char* name : {"settings.json", "autosave.zushow"}) {
    std::filesystem::create_symlink("/proc/self/mem", folder / name);  // an ordinary file, which fails to read
  }
  SharedState state;
  *state.settings.lock() = load_settings();
  *state.show.lock() = restore_show();
  state.save_settings();
  state.autosave_and_emit_show();
  wait_until_saved();
  for (const char* name : {"settings.json", "autosave.zushow"}) {
    // The link itself was renamed, not what it points to, and a file of its own now stands under
    // the old name.
    EXPECT_TRUE(std::filesystem::is_symlink(folder / (std::string(name) + ".damaged"))) << name;
    EXPECT_FALSE(std::filesystem::is_symlink(folder / name)) << name;
  }
}

TEST_F(Saving, SettingsAreCompletedAndMigratedAtTheStart) {
  // The language is read in any case. Actions that are absent get their default keys, but one
  // listed with no keys stays without. The single cast channel becomes the source of the first
  // recorder, "pgm:2".
  write("settings.json", R"({"language":"vI","hotkeys":{"TakeNow":["KeyX"],"Take":[]},"cast":{"width":1280,"height":720,"channel":2}})");
  const AppSettings settings = load_settings();
  EXPECT_EQ(ui_language(), Language::Vietnamese);
  // load_settings has switched the language of the whole process, which later tests would notice.
  set_ui_language(Language::English);
  EXPECT_EQ(settings.hotkeys.size(), 15u);
  EXPECT_TRUE(settings.hotkeys.at(Action::Take).empty());
  EXPECT_EQ(settings.cast.recorders[0].source, "pgm:2");
}

TEST_F(Saving, ProgramStateComesBackAfterACrash) {
  ShowFile show = new_empty_show();
  Cue cue = **new_cue_from_path("/media/Tin \"tức\".mp4");
  show.cues.push_back(std::make_shared<Cue>(cue));
  const Uuid gone = *new_uuid();
  // Three channels: one with a cue of the show, one with nothing on air, and one whose cue the
  // show does not have.
  save_program_state({{cue.id, 3}, {}, {gone, 7}});
  wait_until_saved();
  EXPECT_EQ(read("program.json"), R"([{"cueId":")" + cue.id.text() + R"(","index":3},{"cueId":null,"index":0},{"cueId":")" +
                                      gone.text() + R"(","index":7}])");
  // With the file gone, saving the same state again shows whether anything is written at all.
  std::filesystem::remove(folder / "program.json");
  save_program_state({{cue.id, 3}, {}, {gone, 7}});
  wait_until_saved();
  EXPECT_EQ(read("program.json"), "(none)");  // unchanged, so not written

  save_program_state({{cue.id, 4}, {}, {gone, 7}});
  wait_until_saved();
  const auto offer = recovery_offer(show);
  ASSERT_TRUE(offer);
  // The empty channel is left out. ch counts from 0, so the third channel is 2 here, but 3 in the
  // log line, where the cue missing from the show appears as None.
  ASSERT_EQ(offer->size(), 2u);
  EXPECT_EQ((*offer)[0].cue_name, "Tin \"tức\"");
  EXPECT_EQ((*offer)[1].ch, 2u);
  EXPECT_EQ(last_log(),
            "The previous run ended abnormally. Program at that time: [(1, Some(\"Tin \\\"tức\\\"\"), 4), (3, None, 7)]");

  // Saves the given channels and reads them back as the next start would.
  const auto after_another_crash = [&](std::vector<ProgramState> channels) {
    save_program_state(std::move(channels));
    wait_until_saved();
    return load_program_state();
  };
  EXPECT_EQ(after_another_crash({{}, {}, {}}), (std::vector<ProgramState>{{cue.id, 4}, {}, {gone, 7}})) << "nobody has answered";
  // The first channel now has something new on air, so its lost cue is given up; the third keeps
  // its own until it is replaced or forgotten.
  after_another_crash({{gone, 1}, {}, {}});
  EXPECT_EQ(after_another_crash({{}, {}, {}}), (std::vector<ProgramState>{{}, {}, {gone, 7}})) << "something else was on air";
  forget_lost_program();
  // Once the lost program is forgotten, empty channels are written as empty.
  EXPECT_EQ(after_another_crash({{}, {}, {}}), (std::vector<ProgramState>{{}, {}, {}}));

  // A single object instead of an array is read as one channel.
  write("program.json", R"({"cueId":")" + gone.text() + R"(","index":2})");
  EXPECT_EQ(load_program_state(), (std::vector<ProgramState>{{gone, 2}}));
  write("program.json", R"([{"cueId":null}])");
  EXPECT_FALSE(recovery_offer(show));
}

TEST_F(Saving, TheUsersFolderTakesOverTheOlderAutosave) {
  std::filesystem::create_directory(folder / "Zuno");
  write("Zuno/autosave.vyshow", "old");
  write("Zuno/autosave.vyshow.bak", "older");
  // The folder is found once in a process, so this needs one of its own.
  EXPECT_EXIT(
      {
        unsetenv("ZUNO_DATA_DIR");
        unsetenv("LOCALAPPDATA");
        setenv("XDG_DATA_HOME", folder.path().c_str(), 1);
        _exit(data_dir() == folder / "Zuno" && webview_data_dir().parent_path().parent_path() == folder.path() ? 0 : 1);
      },
      testing::ExitedWithCode(0), "");
  // The child process did this on disk, so its results can be read here.
  EXPECT_EQ(read("Zuno/autosave.zushow"), "old");
  EXPECT_EQ(read("Zuno/autosave.zushow.bak"), "older");
}

TEST_F(Saving, DataFolderIsMadeAgainWhenItIsGone) {
  const auto chosen = folder / "a/b";
  setenv("ZUNO_DATA_DIR", chosen.c_str(), 1);
  EXPECT_EQ(data_dir(), chosen);
  // The folder was already made and returned once, so data_subdir has to create the missing
  // parents anew.
  std::filesystem::remove_all(folder / "a");
  EXPECT_TRUE(std::filesystem::is_directory(data_subdir("logs")));
  EXPECT_TRUE(open_log_file("20240305"));
  EXPECT_TRUE(std::filesystem::exists(chosen / "logs/zuno-20240305.log"));
  EXPECT_EQ(webview_data_dir(), chosen / "EBWebView");
  // The variable is read again on each change, and a relative path is made absolute.
  setenv("ZUNO_DATA_DIR", std::filesystem::relative(chosen).c_str(), 1);
  EXPECT_TRUE(data_dir().is_absolute());
}

}  // namespace
}  // namespace zuno
