/*
 * Carries requests and sound to the plug-ins' program in two separate ways. ask() sends a numbered
 * line and waits until Inbox::take hands over the answer with that number. process() goes through
 * the shared PluginBlock instead and gives up when its time is spent. The Inbox is shared with the
 * callback that hears the lines, so it can outlive the PluginProgram.
 */
#include "audio/plugin_program.h"

#include <algorithm>

namespace zuno {

using namespace std::chrono_literals;

namespace {
constexpr auto patience = 20ms;  // later sound leaves gaps on the buses
constexpr auto longest_silence = 2s;
}  // namespace

Result<std::shared_ptr<PluginProgram>> PluginProgram::start(Events events) {
  auto inbox = std::make_shared<Inbox>();
  inbox->events = std::move(events);
  std::shared_ptr<PluginProgram> program(new PluginProgram(inbox, TRY(SharedMemory::create(sizeof(PluginBlock)))));
  const auto hear = [inbox](const std::optional<std::string>& line) { inbox->take(line); };
  program->companion_ = TRY(Companion::start(helper_path("zuno-plugins"), {}, hear, {program->memory_.file()}));
  return program;
}

PluginProgram::~PluginProgram() {
  if (companion_) companion_->kill();
}

// Stuck means that a sound block did not come back, so then the mark of the sound counts even if
// the other is set.
uint64_t PluginProgram::culprit() const {
  const auto& block = memory_.as<PluginBlock>();
  const uint64_t at_sound = block.at_sound, at_other = block.at_other;
  return stuck_ || !at_other ? at_sound : at_other;  // many are at the sound half of the time, without fault
}

void PluginProgram::Inbox::take(const std::optional<std::string>& line) {
  if (!line) {
    // Set before the clear: ask() adds its slot and then looks at this flag, so either it sees the
    // end or its slot is dropped here.
    ended = true;
    waiting.lock()->clear();
    return events.ended();
  }
  auto answer = record_from_text<PluginAnswer>(*line);
  if (!answer) return;
  if (answer->number == 0) return events.news(std::move(answer->plugins));
  auto asked = waiting.lock()->extract(answer->number);
  if (!asked.empty()) asked.mapped().send(std::move(*answer));
}

Result<PluginAnswer> PluginProgram::ask(PluginRequest request, std::chrono::milliseconds limit,
                                        const std::function<bool()>& is_wanted) {
  constexpr std::string_view stopped = "VST host stopped";
  auto [slot, reply] = make_channel<PluginAnswer>();
  request.number = ++last_number_;
  // In place before the request goes out, or a quick answer would find nobody waiting.
  inbox_->waiting.lock()->emplace(request.number, std::move(slot));
  if (!inbox_->ended && !companion_->send(record_to_text(request))) inbox_->ended = true;
  if (inbox_->ended) return fail(stopped);
  const auto end = Clock::now() + limit;
  Received<PluginAnswer> answer{ReceiveState::TimedOut, {}};
  while (answer.state == ReceiveState::TimedOut && Clock::now() < end && is_wanted()) {
    answer = reply.receive_until(std::min(end, Clock::now() + 100ms));
  }
  if (answer.state == ReceiveState::Closed) return fail(stopped);
  if (!answer) {
    // An answer that still comes finds no slot and is dropped.
    inbox_->waiting.lock()->erase(request.number);
    return fail("the VST plugin is not responding");
  }
  if (!answer->error.empty()) return fail(answer->error);
  return std::move(*answer);
}

void PluginProgram::process(int16_t* samples, size_t frames) {
  const auto begun = Clock::now();
  const std::unique_lock turn(turn_, begun + patience);
  if (!turn || inbox_->ended) return;
  // 480 frames add 10 ms, with 20 ms at most in store. If each such block takes 12 ms, 8 are left
  // after the first, then 6, 4, 2 and 0, and the sixth waits only 10 ms and fails.
  spare_ = std::min<Clock::duration>(spare_ + std::chrono::microseconds(frames * 1'000 / 48), patience);
  const auto limit = begun + spare_;
  while (frames > 0) {
    const auto piece = static_cast<uint32_t>(std::min<size_t>(frames, PluginBlock::most_frames));
    if (!process_piece(samples, piece, limit)) break;
    samples += 2 * piece;
    frames -= piece;
  }
  spare_ = std::max<Clock::duration>(spare_ - (Clock::now() - begun), 0ms);
}

// A block that comes back late belongs to the past: the next one takes its place.
bool PluginProgram::process_piece(int16_t* samples, uint32_t frames, Clock::time_point limit) {
  auto& block = memory_.as<PluginBlock>();
  const auto now = Clock::now();
  if (block.answered != asked_) {
    if (now - given_ >= longest_silence && !stuck_.exchange(true)) companion_->kill();
    return false;
  }
  std::copy_n(samples, 2 * frames, block.samples.data());
  block.frames = frames;
  given_ = now;
  // Counted up last, when samples and frames are written, since this gives the block away.
  block.asked = ++asked_;
  wake_waiting(block.asked);
  const auto left = std::chrono::duration_cast<std::chrono::microseconds>(limit - now);
  // Until now `answered` was asked_ - 1, as checked above. On a timeout the caller's samples are
  // untouched.
  if (left <= 0us || !wait_for_change(block.answered, asked_ - 1, left)) return false;
  std::copy_n(block.samples.data(), 2 * frames, samples);
  return true;
}

}  // namespace zuno
