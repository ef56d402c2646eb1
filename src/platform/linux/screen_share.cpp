#include "platform/screen_share.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <fstream>
#include <map>
#include <mutex>
#include <sstream>
#include <stop_token>

#include "base/json_io.h"
#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "platform/linux/screen_portal.h"
#include "platform/linux/shared_pictures.h"
#include "platform/monitors.h"
#include "platform/secrets.h"
#include "platform/web_window.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;
using Kind = SharedSource::Kind;

// One source's share: its thread writes, everybody reads.
class Sharing final : public ScreenShare {
 public:
  explicit Sharing(SharedSource source) : source(std::move(source)) {}

  std::optional<std::string> problem() const override {
    std::lock_guard held(lock_);
    return problem_;
  }
  uint64_t version() const override {
    std::lock_guard held(lock_);
    return before_ + (pictures_ ? pictures_->version() : 0);
  }
  std::shared_ptr<const PixelView> picture() const override {
    std::lock_guard held(lock_);
    return pictures_ ? pictures_->newest() : nullptr;
  }

  void report(std::optional<std::string> problem) {
    std::lock_guard held(lock_);
    problem_ = std::move(problem);
  }
  void show(std::shared_ptr<SharedPictures> pictures) {
    std::lock_guard held(lock_);
    if (pictures_) before_ += pictures_->version();
    pictures_ = std::move(pictures);
    problem_.reset();
  }

  const SharedSource source;
  std::atomic<bool> is_served{false};  // its thread is at work

 private:
  mutable std::mutex lock_;
  std::optional<std::string> problem_;
  std::shared_ptr<SharedPictures> pictures_;  // the last one stays until others come
  uint64_t before_ = 0;  // versions of earlier connections
};

// What everybody holds who needs the source: with the last one the thread ends, and the desktop shares it no longer.
class Hold final : public ScreenShare {
 public:
  explicit Hold(std::shared_ptr<Sharing> sharing) : sharing(std::move(sharing)) {}
  ~Hold() override { stop.request_stop(); }
  std::optional<std::string> problem() const override { return sharing->problem(); }
  uint64_t version() const override { return sharing->version(); }
  std::shared_ptr<const PixelView> picture() const override { return sharing->picture(); }

  const std::shared_ptr<Sharing> sharing;
  std::stop_source stop;
};
using HoldPtr = std::shared_ptr<Hold>;

struct Answer {
  std::string token;    // brings the source back without a question
  std::string refusal;  // why it can't be had until the operator chooses it again
  std::weak_ptr<Hold> hold;
  HoldPtr kept;         // without a token, for the rest of this run
};

struct Registry {
  std::mutex lock;
  std::map<SharedSource, Answer> answers;
  std::filesystem::path file;
  std::function<void(const std::string&, bool)> tell;
  std::mutex asking;  // held while the operator is asked: the desktop's dialogs get in each other's way
};
Registry& registry() {
  static auto* all = new Registry;  // threads use it until the process ends
  return *all;
}

std::string key_of(const SharedSource& source) { return (source.kind == Kind::Window ? "window " : "monitor ") + source.name; }

void save_answers() {
  Json::Object tokens;
  std::filesystem::path file;
  {
    std::lock_guard held(registry().lock);
    file = registry().file;
    for (const auto& [source, answer] : registry().answers) {
      if (!answer.token.empty()) tokens.emplace(key_of(source), seal_secret(answer.token));
    }
  }
  if (file.empty()) return;
  static std::mutex one_at_a_time;
  std::lock_guard writing(one_at_a_time);
  const std::filesystem::path next = file.string() + ".new";
  std::ofstream(next) << Json(std::move(tokens)).dump();
  std::error_code failed;
  std::filesystem::rename(next, file, failed);
  if (failed) log_warn("zuno::screens", "{}: {}", file.string(), failed.message());
}

void store_answer(const SharedSource& source, const std::string& token, const std::string& refusal) {
  {
    std::lock_guard held(registry().lock);
    Answer& answer = registry().answers[source];
    answer.refusal = refusal;
    if (std::exchange(answer.token, token) == token) return;
  }
  save_answers();
}

std::string stored_token(const SharedSource& source) {
  std::lock_guard held(registry().lock);
  return registry().answers[source].token;
}

struct Place {
  size_t number = 0;  // as the operator knows the monitor
  Rect rect;
};
std::optional<Place> find_monitor(const std::string& device) {
  const auto monitors = list_monitors();
  const auto found = std::ranges::find(monitors, device, &MonitorInfo::device);
  if (found == monitors.end()) return {};
  return Place{static_cast<size_t>(found - monitors.begin()) + 1, found->rect};
}

std::string name_of(const SharedSource& source) {
  if (source.kind == Kind::Window) return trf("the window \"{}\"", "cửa sổ \"{}\"", source.name);
  const auto monitor = find_monitor(source.name);
  if (!monitor) return source.name;
  return trf("screen {} ({}×{})", "màn hình {} ({}×{})", monitor->number, monitor->rect.w, monitor->rect.h);
}

std::string question_text(const SharedSource& source) {
  return trf("Your desktop asks what Zuno may show. Choose {}, leave 'Remember' ticked.",
             "Màn hình nền hỏi Zuno được hiện những gì. Hãy chọn {}, để nguyên dấu chọn 'Remember'.", name_of(source));
}

std::string refusal_text(const SharedSource& source, PortalRefusal refusal) {
  std::string name = name_of(source);
  if (refusal == PortalRefusal::Missing) {
    return trf("This desktop lets no program show {}: install xdg-desktop-portal with the part for this desktop, and PipeWire, or "
               "log in with Xorg",
               "Màn hình nền này không cho chương trình nào hiện {}: hãy cài xdg-desktop-portal cùng phần dành cho nó và PipeWire, "
               "hoặc đăng nhập bằng Xorg", name);
  }
  return trf("Your desktop does not share {} with Zuno: choose it again (for an input, press Check), and allow it when your "
             "desktop asks",
             "Màn hình nền không chia sẻ {} cho Zuno: hãy chọn lại (với input, bấm Kiểm tra) và cho phép khi được hỏi", name);
}

std::string end_text(const SharedSource& source) {
  if (source.kind == Kind::Window) {
    return trf("the window \"{}\" was closed: choose it again", "cửa sổ \"{}\" đã đóng: hãy chọn lại", source.name);
  }
  return trf("{} is no longer shared with Zuno: choose it again", "{} không còn được chia sẻ cho Zuno: hãy chọn lại", name_of(source));
}

void tell(const std::string& text, bool wrong) {
  if (!text.empty()) log_message(wrong ? LogLevel::Warn : LogLevel::Info, "zuno::screens", text);
  std::function<void(const std::string&, bool)> listener;
  {
    std::lock_guard held(registry().lock);
    listener = registry().tell;
  }
  if (listener) listener(text, wrong);
}

bool wait(const std::stop_token& stop, std::chrono::milliseconds time) {
  std::mutex lock;
  std::condition_variable_any never;
  std::unique_lock held(lock);
  never.wait_for(held, stop, time, [] { return false; });
  return !stop.stop_requested();
}

// The desktop tells a monitor's place; when screens have just been plugged in or out, ours may still be the old one.
bool is_monitor_at(const std::string& device, Rect place, const std::stop_token& stop) {
  for (int i = 0; i < 10; ++i) {
    const auto monitor = find_monitor(device);
    if (monitor && monitor->rect.x == place.x && monitor->rect.y == place.y) return true;
    if (!wait(stop, 200ms)) break;
  }
  return false;
}

// Its pictures end a moment before the monitor is gone for us.
bool is_unplugged(const SharedSource& source, const std::stop_token& stop) {
  for (int i = 0; source.kind == Kind::Monitor && i < 20; ++i) {
    if (!find_monitor(source.name)) return true;
    if (!wait(stop, 100ms)) break;
  }
  return false;
}

// Shares one source until `stop`, until its user ends it, or until it is refused. `asker` stands for the operator, who has just
// chosen the source; it is let go soon after he has answered.
void serve(Sharing& sharing, const std::stop_token& stop, HoldPtr asker) {
  const SharedSource& source = sharing.source;
  const auto end = [&](const std::string& token, const std::string& text) {
    store_answer(source, token, text);
    sharing.report(text);
    tell(text, true);
  };
  while (!stop.stop_requested()) {
    if (source.kind == Kind::Monitor && !find_monitor(source.name)) {
      wait(stop, 300ms);  // never a question for what is away
      continue;
    }
    const std::string token = stored_token(source);
    if (token.empty() && !asker) return end("", refusal_text(source, PortalRefusal::Refused));
    std::unique_lock<std::mutex> asking;
    if (token.empty()) {
      asking = std::unique_lock(registry().asking);
      const std::string text = question_text(source);
      sharing.report(text);
      tell(text, false);
    }
    PortalQuestion question{source.kind, token, fmt::format("x11:{:x}", native_window("main")), {}};
    // Where the token is void the desktop asks, and nobody expects that now.
    if (!asker) question.patience = 3s;
    const auto answer = ask_portal(question);
    if (asking) {
      asking.unlock();
      tell("", false);
    }
    if (!answer) return end("", refusal_text(source, answer.error()));
    if (source.kind == Kind::Monitor && !is_monitor_at(source.name, answer->place, stop)) {
      close(answer->pipewire);
      store_answer(source, "", "");
      continue;
    }
    store_answer(source, answer->token, "");
    const auto pictures = SharedPictures::open(answer->pipewire, answer->node);
    if (!pictures) return end("", refusal_text(source, PortalRefusal::Missing));
    sharing.show(*pictures);
    if (asker && answer->token.empty()) {
      std::lock_guard held(registry().lock);
      registry().answers[source].kept = asker;
    }
    // Whoever wants to show it may need a moment to come, and not every window can be had again without a question.
    const auto answered = std::chrono::steady_clock::now();
    while ((*pictures)->state() == SharedPictures::State::Alive && wait(stop, 100ms)) {
      if (std::chrono::steady_clock::now() - answered > 10s) asker.reset();
    }
    asker.reset();
    if ((*pictures)->state() == SharedPictures::State::Broken) {
      sharing.report(trf("no new pictures of {}: PipeWire, which brings them, has ended", "không có hình mới của {}: PipeWire đã dừng",
                         name_of(source)));
      // The token is good for one try, and the desktop needs PipeWire for it.
      while (!SharedPictures::can_come() && wait(stop, 500ms)) continue;
      wait(stop, 3s);
    }
    if ((*pictures)->state() == SharedPictures::State::Ended && !is_unplugged(source, stop) && !stop.stop_requested()) {
      return end(answer->token, end_text(source));
    }
  }
}

// With the registry's lock held.
Result<HoldPtr> start_sharing(const SharedSource& source, Answer& answer, bool ask) {
  HoldPtr hold = answer.hold.lock();  // whoever holds one that has ended gets its pictures again
  if (!hold || hold->sharing->is_served) hold = std::make_shared<Hold>(std::make_shared<Sharing>(source));
  hold->sharing->is_served = true;
  const bool started = start_detached("zuno-share", [sharing = hold->sharing, stop = hold->stop.get_token(),
                                                     asker = ask ? hold : nullptr]() mutable {
    serve(*sharing, stop, std::move(asker));
    sharing->is_served = false;
  });
  if (!started) {
    hold->sharing->is_served = false;
    return fail("no thread for it");
  }
  answer.hold = hold;
  return hold;
}

SharedSource source_of(const std::string& key) {
  const size_t space = key.find(' ');
  return {key.starts_with("window") ? Kind::Window : Kind::Monitor, key.substr(space + 1)};
}

}  // namespace

bool must_screens_be_shared() {
  static std::atomic<int> known{-1};
  if (known >= 0) return known == 1;
  const auto monitors = list_monitors();
  if (monitors.empty()) return false;
  known = monitors.front().device.starts_with("XWAYLAND");
  return known == 1;
}

void ask_for_share(const SharedSource& source) {
  if (!must_screens_be_shared() || (source.kind == Kind::Monitor && !find_monitor(source.name))) return;
  HoldPtr before;  // let go without the lock
  std::lock_guard held(registry().lock);
  Answer& answer = registry().answers[source];
  before = answer.hold.lock();
  if (source.kind == Kind::Window) {
    answer.token.clear();
    answer.kept.reset();
  } else if (!answer.token.empty() && answer.refusal.empty()) {
    return;
  } else if (before && before->sharing->is_served) {
    return;
  }
  answer.refusal.clear();
  (void)start_sharing(source, answer, true);
}

Result<ScreenSharePtr> hold_share(const SharedSource& source) {
  if (!must_screens_be_shared()) return nullptr;  // also with answers from another desktop
  HoldPtr hold;
  std::lock_guard held(registry().lock);
  Answer& answer = registry().answers[source];
  hold = answer.hold.lock();
  if (hold && hold->sharing->is_served) return hold;
  if (!answer.refusal.empty()) return fail(answer.refusal);
  if (answer.token.empty()) return nullptr;
  return TRY(start_sharing(source, answer, false));
}

ScreenSharePtr find_share(const SharedSource& source) {
  std::lock_guard held(registry().lock);
  const auto answer = registry().answers.find(source);
  return answer == registry().answers.end() ? nullptr : answer->second.hold.lock();
}

void set_up_sharing(std::filesystem::path answers, std::function<void(const std::string& text, bool wrong)> tell) {
  std::stringstream text;
  text << std::ifstream(answers).rdbuf();
  const auto tokens = parse_json(text.str());
  std::lock_guard held(registry().lock);
  registry().file = std::move(answers);
  registry().tell = std::move(tell);
  const Json::Object* known = tokens ? tokens->as_object() : nullptr;
  if (!known) return;
  for (const auto& [key, token] : *known) registry().answers[source_of(key)].token = unseal_secret(token.text_or(""));
}

}  // namespace zuno
