/*
 * Puts a question to the console's page and blocks the caller until the answer or the end of its
 * patience. Each question leaves a reply slot in a shared map under its number;
 * take_console_answer takes that slot out and fills it.
 */
#include "state/ask_console.h"

#include <atomic>
#include <chrono>
#include <map>

#include "base/channel.h"
#include "base/guarded.h"
#include "base/text.h"
#include "state/events.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;

std::atomic<bool> silent = false;  // since a question without an answer
using Waiting = std::map<uint64_t, ReplySlot<Result<>>>;
Guarded<Waiting>& waiting() {
  static auto& all = *new Guarded<Waiting>;
  return all;
}

}  // namespace

Result<> ask_console(std::string_view event, Json::Object payload) {
  static std::atomic<uint64_t> last = 0;
  const uint64_t number = ++last;
  auto [slot, answer] = make_channel<Result<>>();
  // Stored before the event goes out, so that even an instant answer finds its slot.
  waiting().lock()->emplace(number, std::move(slot));
  const auto patience = silent ? 0ms : 1000ms;
  const auto too_late = std::chrono::system_clock::now() + patience;
  payload.insert_or_assign("ask", number);
  payload.insert_or_assign("until", std::chrono::duration_cast<std::chrono::milliseconds>(too_late.time_since_epoch()).count());
  emit_event("main", event, Json(std::move(payload)).dump());
  auto done = answer.receive_for(patience);
  if (done) return std::move(*done);
  waiting().lock()->erase(number);
  silent = true;
  return fail(console_is_silent());
}

std::string_view console_is_silent() { return tr("The console does not answer", "Bảng điều khiển không trả lời"); }

void take_console_answer(const Json& answer) {
  silent = false;
  // Numbers start at 1, so answer 0 finds no slot, nor does one whose asker gave up. Both still
  // end the silence.
  const auto slot = waiting().lock()->extract(static_cast<uint64_t>(answer["ask"].number_or(0)));
  if (!slot) return;
  const std::string* error = answer["error"].as_text();
  slot.mapped().send(error ? fail(*error) : Result<>());
}

}  // namespace zuno
