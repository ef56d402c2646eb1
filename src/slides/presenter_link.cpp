/*
 * Carries calls to the presenter program as numbered lines and matches the answers to them. The
 * calling thread sends a line and waits, while a callback puts what comes back into the shared
 * inbox and wakes it. A call that runs out of time is remembered, and the next one first waits for
 * that answer, so that calls are worked on one at a time and in order. The free functions build on
 * this to ask about versions, slides and running shows.
 */
#include "slides/presenter_link.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdlib>
#include <filesystem>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "platform/left_windows.h"
#include "state/data_dir.h"

namespace zuno {
namespace {

using namespace std::chrono_literals;

constexpr auto patience = 3100ms;  // with a program that refuses, or is stuck
constexpr auto longest_step = 8s;
constexpr auto long_work = 120s;
constexpr const char* office = "/usr/lib/libreoffice/program/";

}  // namespace

Result<std::unique_ptr<PresenterLink>> PresenterLink::start(Purpose purpose, std::function<void()> news) {
  const std::string program = helper_path("zuno-presenter");
  // In the order of Purpose, whose value is the index: a purpose added or moved there has to be
  // added or moved here.
  constexpr std::string_view profiles[] = {"pictures", "shows", "more-shows"};
  std::vector<std::string> arguments{data_subdir("office") / profiles[static_cast<size_t>(purpose)]};
  if (purpose == Purpose::Pictures) arguments.emplace_back("hidden");
  auto inbox = std::make_shared<Inbox>();
  inbox->news = std::move(news);
  std::unique_ptr<PresenterLink> link(new PresenterLink(purpose, inbox));
  link->companion_ = TRY(Companion::start(program, arguments, [inbox](const auto& line) { inbox->take(line); }));
  return link;
}

// One that still runs takes its windows along.
PresenterLink::~PresenterLink() {
  if (inbox_->ended && window_) destroy_left_windows(static_cast<WindowId>(window_));
}

// A late answer stays in the inbox until the next call fetches it, so `unanswered_` alone does not
// tell whether the program still works on it.
bool PresenterLink::is_behind() const {
  if (!unanswered_ || gone()) return false;
  std::lock_guard held(inbox_->lock);
  return !inbox_->answers.contains(unanswered_);
}

// No line means that the program has ended. Number 0 belongs to no call: with a value it is news,
// with an error the office is gone although the program may still run. Other numbers are answers,
// 7 for instance to the seventh call sent.
void PresenterLink::Inbox::take(const std::optional<std::string>& line) {
  auto answer = line ? read_answer(*line) : Result<PresenterAnswer>(fail(""));
  if (line && !answer) return;
  const bool ended = !line || (answer->id == 0 && !answer->result);
  const bool is_news = ended || answer->id == 0;
  {
    std::lock_guard held(lock);
    if (ended) gone = true;
    if (!line) this->ended = true;
    if (!is_news) answers.insert_or_assign(answer->id, std::move(answer->result));
    changed.notify_all();
  }
  // Called without the lock, so that what it calls may take it.
  if (is_news && news) news();
}

Called<ComValue> PresenterLink::invoke(const Dispatch& object, std::string_view member, std::vector<ComValue> args) {
  return call(object, member, std::move(args), patience);
}

Called<ComValue> PresenterLink::invoke_step(const Dispatch& view, std::string_view member, std::vector<ComValue> args) {
  return call(view, member, std::move(args), longest_step);
}

Called<ComValue> PresenterLink::invoke_long(const Dispatch& object, std::string_view member, std::vector<ComValue> args,
                                            const Wanted& wanted) {
  return call(object, member, std::move(args), long_work, wanted);
}

Called<ComValue> PresenterLink::call(const Dispatch& object, std::string_view member, 
                                     std::vector<ComValue> args, std::chrono::milliseconds limit, const Wanted& wanted) {
  const auto failed = [&](int32_t code) { return std::unexpected(ComError{code, fmt::format("{}: ", member)}); };
  // A step that was given up may still be done: it is not sent twice, and nothing overtakes it. The next one waits as
  // long as for an answer of its own, or a busy office would lose it.
  const auto in_turn = Clock::now() + std::min<std::chrono::milliseconds>(limit, longest_step);
  // A call can thus last longer than its own limit: with `patience` 3.1 s for the old answer and
  // 3.1 s for its own, with `long_work` 8 s and then 120 s.
  if (unanswered_) {
    const auto late = wait_for(unanswered_, in_turn, wanted);
    if (!late && !gone()) return failed(ComError::rejected);
    // Whoever made that call was told `rejected` at the time, so its real failure can go nowhere
    // but into the log.
    if (late && !*late && late->error().hr == ComError::exception) log_warn("zuno::sessions", "{}", late->error().text());
    unanswered_ = 0;
  }
  if (gone() || !companion_->send(call_line({++last_id_, object.object, std::string(member), std::move(args)}))) {
    return failed(ComError::disconnected);
  }
  if (auto answer = wait_for(last_id_, Clock::now() + limit, wanted)) return std::move(*answer);
  if (gone()) return failed(ComError::disconnected);
  unanswered_ = last_id_;
  return failed(ComError::rejected);
}

// Sleeps for 100 ms at most at a time, so that `wanted` is asked about ten times a second. It is
// asked with the inbox locked and must not call what takes that lock, such as is_behind().
std::optional<Called<ComValue>> PresenterLink::wait_for(uint64_t id, Clock::time_point limit, const Wanted& wanted) {
  std::unique_lock held(inbox_->lock);
  const auto is_over = [&] { return inbox_->gone || inbox_->answers.contains(id); };
  while (!inbox_->changed.wait_until(held, std::min(limit, Clock::now() + 100ms), is_over)) {
    if (Clock::now() >= limit || (wanted && !wanted())) break;
  }
  // Looked for whatever ended the wait, as the answer may have come just before the program went
  // or the time ran out. Extracting it keeps the inbox from growing.
  auto answer = inbox_->answers.extract(id);
  if (answer.empty()) return {};
  return std::move(answer.mapped());
}

Result<int32_t> get_int_property(PresenterLink& link, const Dispatch& object, std::string_view name) {
  return com_value_to_int(TRY(link.invoke(object, name)));
}

Result<std::string> get_powerpoint_version(PresenterLink& link) {
  const Dispatch application{"application"};
  // The first call waits until the office is up.
  const auto version = TRY(com_value_to_string(TRY(link.invoke_long(application, "Version", {}))));
  const auto build = TRY(com_value_to_string(TRY(link.invoke_long(application, "Build", {}))));
  return fmt::format("{} build {}", version, build);
}

Result<> export_slide_png(PresenterLink& link, const Dispatch& presentation, uint32_t slide, const std::string& path, Size size) {
  const Dispatch item{fmt::format("{}/slide/{}", presentation.object, slide)};
  TRY(link.invoke_long(item, "Export", {file_address(path), std::string("PNG"), size.w, size.h}));
  return {};
}

// The position is one text of up to five numbers, a single character apart: "3,2,5,1,0" is slide 3
// after 2 of its 5 clicks, running, with no transition. Missing numbers keep their defaults, so an
// empty text reads as slide 1, running.
Called<SlideShowPosition> read_slideshow_position(PresenterLink& link, const Dispatch& view) {
  const ComValue value = TRY(link.invoke(view, "Position"));
  const std::string text = com_value_to_string(value).value_or("");
  std::array<int32_t, 5> numbers{1, 0, 0, 1, 0};
  const char *at = text.data(), *end = at + text.size();
  for (int32_t& number : numbers) {
    at = std::from_chars(at, end, number).ptr;
    if (at < end) ++at;
  }
  return SlideShowPosition{numbers[0], numbers[1], numbers[2], numbers[3], numbers[4] != 0};
}

bool is_powerpoint_installed() {
  if (std::getenv("ZUNO_SIMULATE_NO_PPT")) return false;
  std::error_code ignored;
  const std::filesystem::path folder = office;
  return std::filesystem::exists(folder / "soffice.bin", ignored) && std::filesystem::exists(folder / "libsdlo.so", ignored);
}

Error make_powerpoint_missing_error() {
  return Error(tr("LibreOffice Impress is not installed on this computer, so PPT/PPTX files cannot be shown. Install the "
                  "package libreoffice-impress, or export the file to PDF on another computer and add the PDF to Zuno.",
                  "Máy này chưa cài LibreOffice Impress nên không chiếu được tệp PPT/PPTX. Hãy cài gói "
                  "libreoffice-impress, hoặc xuất tệp sang PDF ở máy khác rồi thêm tệp PDF vào Zuno."));
}

// `exception` is taken as the office turning the file down. Other errors, such as a lost
// connection, say nothing about the file and pass unchanged.
Error why_not_opened(const ComError& error) {
  if (error.hr != ComError::exception) return error;
  return Error(tr("the file is damaged, protected or no presentation", "tệp hỏng, có mật khẩu hoặc không phải bài trình chiếu"));
}

std::string file_address(const std::string& path) {
  return "file://" + percent_encoded(std::filesystem::absolute(path).string());
}

}  // namespace zuno
