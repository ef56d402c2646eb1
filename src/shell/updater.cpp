#include "shell/updater.h"

#include <fmt/ranges.h>
#include <unistd.h>

#include <chrono>
#include <ctime>
#include <thread>
#include <utility>

#include "base/log.h"
#include "base/record_table.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/thread.h"
#include "model/atomic_file.h"
#include "platform/process.h"
#include "shell/lifecycle.h"
#include "shell/start_guard.h"
#include "shell/update_install.h"
#include "shell/update_package.h"
#include "shell/update_service.h"
#include "state/data_dir.h"
#include "state/events.h"
#include "state/running.h"

namespace zuno {

using namespace std::chrono_literals;
using Answer = Result<CommandAnswer>;

enum class UpdatePhase { None, Available, Downloading, Ready, Installing, Error };
const JsonShape& json_shape(const UpdatePhase*) {
  static const EnumTable table{"none", "available", "downloading", "ready", "installing", "error"};
  return table;
}

// What the console is told.
struct UpdateStatus {
  std::string current = ZUNO_VERSION;
  std::optional<std::string> version;
  bool mandatory = false;
  std::string notes_en, notes_vi;
  UpdatePhase phase = UpdatePhase::None;
  float progress = 0;
  std::optional<std::string> error;
  bool live = false;
  bool wanted = false;
  uint64_t checked_at = 0;
  std::optional<std::string> url;
  std::vector<std::string> runs;  // why it is `live`
};
static const JsonShape& json_shape(const UpdateStatus*) {
  static const RecordTable<UpdateStatus> table("UpdateStatus", {
      field<&UpdateStatus::current>("current"),
      field<&UpdateStatus::version>("version"),
      field<&UpdateStatus::mandatory>("mandatory"),
      field<&UpdateStatus::notes_en>("notesEn"),
      field<&UpdateStatus::notes_vi>("notesVi"),
      field<&UpdateStatus::phase>("phase"),
      field<&UpdateStatus::progress>("progress"),
      field<&UpdateStatus::error>("error"),
      field<&UpdateStatus::live>("live"),
      field<&UpdateStatus::wanted>("wanted"),
      field<&UpdateStatus::checked_at>("checkedAt"),
      field<&UpdateStatus::url>("url"),
      field<&UpdateStatus::runs>("runs"),
  });
  return table;
}

namespace {
constexpr const char* target = "zuno::updater";

struct UpdateState {
  std::optional<UpdateManifest> available_manifest;
  std::optional<std::string> error;
  std::optional<NewProgram> downloaded;
  uint64_t checked_at = 0;
  float progress = 0;
  bool wanted = false;
  UpdatePhase phase = UpdatePhase::None;
  uint64_t download = 0;     // number of the newest one; what an older one brings is dropped
  std::string refused;       // the version that could not start here: it is not installed unasked
  bool cleaned = false;
  std::vector<std::string> told;  // what runs, as the console knows it
};

std::filesystem::path updates_folder() { return data_dir() / "updates"; }
std::filesystem::path refused_file() { return data_dir() / "refused_update.txt"; }

// One for the program's life; any thread.
class Updater {
 public:
  Updater(App& app, std::string_view channel) : app_(app), channel_(channel) {}

  UpdateStatus run_update_get() {
    UpdateStatus status;
    status.runs = what_runs();
    status.live = !status.runs.empty();
    const auto state = state_.lock();
    state->told = status.runs;
    if (const auto& manifest = state->available_manifest) {
      status.version = manifest->version;
      status.mandatory = manifest->mandatory;
      status.notes_en = manifest->notes_en;
      status.notes_vi = manifest->notes_vi;
      status.url = manifest->url;
    } else if (!state->refused.empty()) {
      status.version = state->refused;
    }
    status.phase = state->phase;
    status.progress = state->progress;
    status.error = state->error;
    status.wanted = state->wanted;
    status.checked_at = state->checked_at;
    return status;
  }

  void emit_update() {
    const uint64_t number = next_state_number();
    emit_state("main", "update", number, record_to_text(run_update_get()));
  }

  Result<UpdateStatus> check_for_update() {
    auto found = ask_for_update(service_, channel_);
    bool start = false;
    {
      const auto state = state_.lock();
      state->checked_at = static_cast<uint64_t>(std::max<time_t>(time(nullptr), 0));
      if (found) start = take_offer(*state, std::move(*found));
    }
    if (start) run_update_want();
    emit_update();
    if (!found) return std::unexpected(std::move(found.error()));
    return run_update_get();
  }

  void want() {
    {
      const auto state = state_.lock();
      if (!state->available_manifest) return;
      state->wanted = true;
    }
    if (!run_update_want()) emit_update();
  }

  Result<> install();

  // The console asks when it opens: from then on nobody needs the version before this one.
  void console_is_open() {
    end_start_guard();
    if (std::exchange(state_.lock()->cleaned, true) || !has_previous_program()) return;
    start_detached("zuno-update-old", remove_old_exe_loop);
  }

  void note_failure(std::string version, std::string why) {
    (void)write_file_atomic(refused_file(), version, false);
    const auto state = state_.lock();
    state->phase = UpdatePhase::Error;
    state->error = std::move(why);
    state->refused = std::move(version);
  }

  // Body of the thread "zuno-update".
  void update_check_thread() {
    using Clock = std::chrono::steady_clock;
    for (auto next_check = Clock::now() + 15s; !app_.exiting;) {
      std::this_thread::sleep_for(3s);
      if (Clock::now() >= next_check) {
        check_for_update();
        next_check = Clock::now() + 6h;
      }
      // Something may have come and gone since the last look: what counts is what the console was told.
      const std::vector<std::string> runs = what_runs();
      const bool is_news = [&] {
        const auto state = state_.lock();
        return state->available_manifest && state->told != runs;
      }();
      if (is_news) emit_update();
    }
  }

 private:
  // True when the download should begin.
  bool take_offer(UpdateState& state, std::optional<UpdateManifest> found) const {
    if (state.phase == UpdatePhase::Installing) return false;
    if (!found) {
      state.available_manifest.reset();
      if (state.refused.empty()) state.phase = UpdatePhase::None;  // what failed is still to be read
      state.wanted = false;
      return false;
    }
    if (found->version == state.refused || found->version == refused_before_) found->mandatory = false;
    const auto& known = state.available_manifest;
    if (known && known->version == found->version && known->sha256 == found->sha256) {
      state.wanted = state.wanted || found->mandatory;
    } else {
      log_info(target, "{}", trf("New version available: {} ({})", "Có phiên bản mới: {} ({})", found->version,
                                 found->mandatory ? tr("mandatory", "bắt buộc") : tr("recommended", "khuyến nghị")));
      const bool failed_here = found->version == state.refused;
      state.phase = failed_here ? UpdatePhase::Error : UpdatePhase::Available;
      if (!failed_here) state.error.reset();
      state.downloaded.reset();
      state.progress = 0;
      state.wanted = found->mandatory;
      ++state.download;
    }
    state.available_manifest = std::move(found);
    return state.wanted && state.phase == UpdatePhase::Available;
  }

  // False when there is nothing to fetch.
  bool run_update_want() {
    UpdateManifest manifest;
    uint64_t number = 0;
    {
      const auto state = state_.lock();
      const bool waits = state->phase == UpdatePhase::None || state->phase == UpdatePhase::Available || state->phase == UpdatePhase::Error;
      if (!state->available_manifest || !waits) return false;
      state->phase = UpdatePhase::Downloading;
      state->progress = 0;
      state->error.reset();
      manifest = *state->available_manifest;
      number = ++state->download;
    }
    emit_update();
    const bool runs = start_detached("zuno-update-dl", [this, manifest, number] { fetch(manifest, number); });
    if (!runs) end_download(number, manifest.version, fail("thread"));
    return true;
  }

  void fetch(const UpdateManifest& manifest, uint64_t number) {
    const auto folder = updates_folder() / fmt::format("Zuno-{}-{}", trimmed(manifest.version), number);
    end_download(number, manifest.version, download_update(manifest, folder, [&](float part) {
      {
        const auto state = state_.lock();
        if (state->download != number) return;
        state->progress = part;
      }
      emit_update();
    }));
  }

  void end_download(uint64_t number, const std::string& version, Result<NewProgram> fresh) {
    {
      const auto state = state_.lock();
      if (state->download != number) return;  // another version has been offered meanwhile
      if (fresh) {
        state->phase = UpdatePhase::Ready;
        state->progress = 1;
        state->downloaded = std::move(*fresh);
      } else {
        state->phase = UpdatePhase::Error;
        state->error = fresh.error().full();
      }
    }
    if (fresh) {
      log_info(target, "{}", trf("Update {} downloaded and verified", "Đã tải và kiểm tra bản cập nhật {}", version));
    } else {
      log_error(target, "{}", trf("Update download failed: {}", "Tải bản cập nhật thất bại: {}", fresh.error().full()));
    }
    emit_update();
  }

  void set_phase(UpdatePhase phase, std::optional<std::string> error = {}) {
    {
      const auto state = state_.lock();
      state->phase = phase;
      state->error = std::move(error);
    }
    emit_update();
  }

  App& app_;
  const UpdateService service_ = find_update_service();
  const std::string channel_;
  const std::string refused_before_ = read_file(refused_file()).value_or("");  // as `refused`, in an earlier run
  Guarded<UpdateState> state_;
};

Result<> wait_for_end() {
  return fail(trf("End this before updating: {}", "Hãy kết thúc trước khi cập nhật: {}", fmt::join(what_runs(), ", ")));
}

// The new version waits for this one to end. An error when it ends first, or when something has come on air meanwhile.
Result<> start_successor() {
  const int successor = TRY(start_program(program_path(), {"--updated-from", ZUNO_VERSION, "--wait-pid", std::to_string(getpid())}));
  for (int i = 0; i < 20; ++i) {
    if (wait_for_process(successor, 100ms)) return fail(tr("it ended at once", "chương trình kết thúc ngay"));
    if (what_runs().empty()) continue;
    end_program(successor);
    return wait_for_end();
  }
  return {};
}

Result<> Updater::install() {
  if (!what_runs().empty()) return wait_for_end();
  NewProgram fresh;
  {
    const auto state = state_.lock();
    if (state->phase != UpdatePhase::Ready || !state->wanted || !state->downloaded) {
      return fail(tr("The update is not ready", "Bản cập nhật chưa sẵn sàng"));
    }
    fresh = *state->downloaded;
    state->phase = UpdatePhase::Installing;
  }
  emit_update();
  if (auto installed = install_program(fresh); !installed) {
    const std::string why = installed.error().full();
    log_error(target, "{}", trf("Cannot install the update: {}", "Không cài được bản cập nhật: {}", why));
    set_phase(UpdatePhase::Error, why);
    return fail(why);
  }
  log_info("zuno", "{}", tr("Installing the update and restarting", "Đang cài bản cập nhật và khởi động lại"));
  if (auto started = start_successor(); !started) {
    restore_previous_program();
    if (!what_runs().empty()) {  // it waits for the end of the show again
      set_phase(UpdatePhase::Ready);
      return started;
    }
    const std::string why = trf("Cannot start the new version: {}", "Không mở được bản mới: {}", started.error().full());
    log_error(target, "{}", why);
    set_phase(UpdatePhase::Error, why);
    return fail(why);
  }
  return quit_app(app_);
}

Updater& updater(App& app) {
  static Updater& only = *[&app] {
    const std::string channel = lower_case(trimmed(app.shared->settings.lock()->update_channel));
    return new Updater(app, channel.empty() ? "stable" : channel);
  }();
  return only;
}
}  // namespace

void add_update_commands(App& app) {
  CommandTable& commands = app.commands;
  commands.add("update_get", Route::Worker, [&app](const CommandArgs&) -> Answer {
    updater(app).console_is_open();
    return record_to_json(updater(app).run_update_get());
  });
  commands.add("update_check", Route::Blocking, [&app](const CommandArgs&) -> Answer {
    return record_to_json(TRY(updater(app).check_for_update()));
  });
  commands.add("update_want", Route::Worker, [&app](const CommandArgs&) -> Answer {
    updater(app).want();
    return Json();
  });
  commands.add("update_install", Route::Blocking, [&app](const CommandArgs&) -> Answer {
    TRY(updater(app).install());
    return Json();
  });
}

void start_updater(App& app, const Arguments& arguments) {
  std::error_code ignored;
  std::filesystem::remove_all(updates_folder(), ignored);  // nothing there is used again
  if (const auto version = option_value(arguments, "--update-failed")) {
    std::string why = option_value(arguments, "--update-error").value_or("");
    if (why.empty()) why = tr("it crashed while it started", "bị lỗi khi khởi động");
    log_error(target, "{}", trf("Version {} could not start, {} is back: {}", "Phiên bản {} không khởi động được, đã quay lại {}: {}",
                                *version, std::string_view(ZUNO_VERSION), why));
    updater(app).note_failure(*version, why);
  }
  if (!is_self_test(arguments)) start_detached("zuno-update", [&app] { updater(app).update_check_thread(); });
}

bool hand_back_to_previous_version(const std::string& why) {
  const std::vector<std::string> words{"--update-failed", ZUNO_VERSION, "--update-error", why, "--wait-pid", std::to_string(getpid())};
  return restore_previous_program() && start_program(program_path(), words).has_value();
}

}  // namespace zuno
