/*
 * Puts a card's encoder on a detached thread and talks to it over two channels. The thread answers
 * each Work with one Done, so in_work_ counts the answers still due; opening and trying the
 * encoder is answered in the same way. encode and drain hand over a Work, then collect what has
 * come back. answered_ tells how long the card has been silent: two seconds with work open make
 * collect fail.
 */
#include "platform/watched_encoder.h"

#include "base/log.h"
#include "base/thread.h"
#include "platform/encoder_trial.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;

constexpr auto patience = 2s;
constexpr auto patience_at_end = 1s;
constexpr size_t most_in_work = 4;  // of a card that is too slow: the pictures between are left out
constexpr std::string_view no_answer = "hardware encoder stopped requesting input";

}  // namespace

Result<std::unique_ptr<WatchedEncoder>> WatchedEncoder::open(const HardwareEncoder& card, const VideoEncoderSettings& settings,
                                                             Clock::time_point deadline) {
  std::unique_ptr<WatchedEncoder> encoder(new WatchedEncoder(card.name, settings.in_time));
  auto [work_sender, work] = make_channel<Work>();
  auto [done, done_receiver] = make_channel<Done>();
  encoder->work_ = std::move(work_sender);
  encoder->done_ = std::move(done_receiver);
  // The thread has its own copies and shares only the flag, so it can outlast this object. Its
  // `done` goes after serve has returned: a closed channel means that the encoder is destroyed or
  // released.
  const bool started = start_detached("zuno-gpu-encode", [card, settings, work = std::move(work), done = std::move(done),
                                                          left_alone = encoder->left_alone_] {
    serve(card, settings, work, done, *left_alone);
  });
  if (!started) return fail("no thread for it");
  encoder->in_work_ = 1;
  const Received<Done> opened = encoder->done_.receive_until(deadline);
  if (opened.state == ReceiveState::TimedOut) return fail(no_answer);
  encoder->in_work_ = 0;
  if (!opened) return fail("it ended");
  if (!opened.item->packets) return std::unexpected(opened.item->packets.error());
  return encoder;
}

// Touches nothing that is not its own: whoever asked for it may long be gone.
void WatchedEncoder::serve(const HardwareEncoder& card, const VideoEncoderSettings& settings, const Receiver<Work>& work,
                           const Sender<Done>& done, const std::atomic<bool>& left_alone) {
  auto encoder = card.open(settings);
  Result<> usable = encoder ? try_encoder(**encoder, settings) : std::unexpected(encoder.error());
  if (!usable) {
    if (encoder && left_alone) encoder->release();
    done.send({std::unexpected(usable.error()), {}});
    return;
  }
  (*encoder)->request_key();
  done.send({});
  while (Received<Work> next = work.receive()) {
    if (next->key) (*encoder)->request_key();
    auto packets = next->nv12.empty() ? (*encoder)->drain() : (*encoder)->encode(next->nv12, next->time);
    // An encoder that holds pictures back may hand out those of the trial together with real ones.
    if (packets) std::erase_if(*packets, [](const EncodedVideoPacket& packet) { return packet.time == trial_time; });
    done.send({std::move(packets), std::move(next->nv12)});
  }
  // After such a pause a driver may crash when it is to clean up.
  if (left_alone) encoder->release();
}

WatchedEncoder::~WatchedEncoder() {
  work_.close();
  // A card with work open that has already been silent for longer than `patience` gets no further
  // wait, others up to a second. Answers that still come are thrown away.
  const auto deadline = Clock::now() + (in_work_ > 0 && Clock::now() - answered_ > patience ? 0s : patience_at_end);
  ReceiveState state;
  while ((state = done_.receive_until(deadline).state) == ReceiveState::Item) continue;
  if (state == ReceiveState::Closed) return;
  *left_alone_ = true;
  log_info("zuno_cast::h264", "{}: encoder did not drain - leaving it alive instead of releasing (avoids a crash)", name_);
}

void WatchedEncoder::give(Work work) {
  // With nothing open, silence counts from this question. Otherwise a pause of ten seconds between
  // two pictures would pass for a card that does not answer.
  if (in_work_++ == 0) answered_ = Clock::now();
  work_.send(std::move(work));
}

Result<std::vector<EncodedVideoPacket>> WatchedEncoder::collect(Clock::time_point until) {
  std::vector<EncodedVideoPacket> packets;
  while (in_work_ > 0) {
    Received<Done> done = done_.receive_until(until);
    if (done.state == ReceiveState::TimedOut) break;
    if (!done) return fail("it ended");
    --in_work_;
    answered_ = Clock::now();
    spare_ = std::move(done->nv12);
    for (EncodedVideoPacket& packet : TRY(std::move(done->packets))) packets.push_back(std::move(packet));
  }
  // `until` may come before the patience is used up, as with in_time_. Then what has come so far
  // is returned, and the rest stays due for a later call.
  if (in_work_ > 0 && Clock::now() - answered_ >= patience) return fail(no_answer);
  return packets;
}

Result<std::vector<EncodedVideoPacket>> WatchedEncoder::encode(std::span<const uint8_t> nv12, int64_t time) {
  // While four are open a fifth picture is dropped; key_wanted_ then stays set for the next one
  // that is taken.
  if (in_work_ < most_in_work) {
    spare_.assign(nv12.begin(), nv12.end());
    give({std::move(spare_), time, std::exchange(key_wanted_, false)});
  }
  return collect(in_time_ ? Clock::now() : answered_ + patience);
}

Result<std::vector<EncodedVideoPacket>> WatchedEncoder::drain() {
  give({});
  return collect(Clock::now() + patience_at_end);
}

}  // namespace zuno
