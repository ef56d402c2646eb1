/*
 * Chooses the encoder for a video and changes it while pictures flow. Opening goes through the
 * cards in order under a time limit and ends at the processor, unless only a card will do. When
 * the choice is a card, it is wrapped so that a failed encode marks the card in the shared fault
 * list and starts another opening with the same settings. That opening hands its result over
 * through a channel, which a later encode call, or the same one, picks up. Since the fault list
 * outlives each encoder, later openings pass over cards that failed while encoding, or try them
 * last.
 */
#include "platform/hardware_encoder.h"

#include <algorithm>
#include <map>

#include "base/guarded.h"
#include "base/log.h"
#include "base/thread.h"
#include "base/worker_pool.h"
#include "platform/watched_encoder.h"

namespace zuno {

namespace {

using namespace std::chrono_literals;
using Clock = WatchedEncoder::Clock;
using Encoder = std::unique_ptr<VideoEncoder>;

constexpr std::string_view log_target = "zuno_cast::h264";
// How long the cards may take to show what they can, before the processor does the work; less while a picture that goes out
// stands still.
constexpr std::chrono::milliseconds patience = 2s, patience_on_air = 700ms;

struct Fault {
  std::string text;
  bool untrusted = false;  // it gave no answer, or failed in the middle: no trial tells when it will do so again
};
Guarded<std::map<std::string, Fault>> faults;  // the last one of each card, in this run

// The untrusted mark is only ever added here, so a later harmless fault cannot clear it. The lock
// ends before the logging, which would otherwise hold up the others that ask for faults.
void note_fault(const std::string& card, const std::string& text, bool untrusted) {
  {
    auto known = faults.lock();
    Fault& fault = (*known)[card];
    fault.untrusted |= untrusted;
    // Stores the new text and compares it with the old one in one step: the same reason twice in a
    // row is logged once.
    if (std::exchange(fault.text, text) == text) return;  // everybody who encodes asks the same cards
  }
  log_warn(log_target, "H.264 hardware encoder {} unusable: {}", card, text);
}

// A card with a noted fault still counts as trusted when it merely refused to open in time; it is
// asked again at the next opening.
bool is_trusted(const HardwareEncoder& card) {
  auto known = faults.lock();
  const auto fault = known->find(card.name);
  return fault == known->end() || !fault->second.untrusted;
}

Result<Encoder> open_first_usable(const VideoEncoderSettings& wanted, std::vector<HardwareEncoder> cards, Clock::duration limit) {
  const bool card_only = wanted.device == EncoderDevice::Gpu;
  // The trusted cards move to the front in their old order, and what is returned is the range of
  // the others behind them. With the order A, B, C and B untrusted, this gives A, C, B; unless
  // only a card will do, B is then dropped.
  const auto untrusted = std::ranges::stable_partition(cards, is_trusted);
  if (!card_only) cards.erase(untrusted.begin(), untrusted.end());
  std::string reasons;
  const auto add_reason = [&](const std::string& text) { reasons += (reasons.empty() ? "" : "; ") + text; };
  // All cards share this one limit: if the first takes 1.5 s of 2 s, 0.5 s is left for the rest.
  auto deadline = Clock::now() + limit;
  Encoder encoder;
  for (const HardwareEncoder& card : cards) {
    // No processor stands behind the cards here, so each one gets the full time anew, even on air.
    if (card_only) deadline = Clock::now() + patience;
    auto opened = WatchedEncoder::open(card, wanted, deadline);
    if (opened) {
      encoder = std::move(*opened);
      break;
    }
    const std::string reason = opened.error().full();
    // Missing the shorter limit on air does not make a card untrusted; it may just have been slow
    // to open.
    note_fault(card.name, reason, limit >= patience && Clock::now() >= deadline);
    add_reason(card.name + ": " + reason);
  }
  if (!encoder && card_only) return fail("no usable hardware H.264 encoder (" + (reasons.empty() ? "none found" : reasons) + ")");
  if (!encoder) {
    auto opened = open_software_encoder(wanted);
    if (!opened) {
      add_reason(opened.error().full());
      return fail("no usable H.264 encoder (" + reasons + ")");
    }
    encoder = std::move(*opened);
  }
  log_info(log_target, "{} encoder: {} ({}x{} {} fps {} kbps{})", wanted.hevc ? "HEVC" : "H.264", encoder->name(), wanted.width,
           wanted.height, wanted.fps, wanted.kbps, encoder->hardware() ? ", async" : "");
  return encoder;
}

// Begins with a card's encoder and goes on with another one when that fails.
class ReplacedEncoder final : public VideoEncoder {
 public:
  ReplacedEncoder(Encoder first, const VideoEncoderSettings& settings, std::vector<HardwareEncoder> cards)
      : encoder_(std::move(first)), settings_(settings), cards_(std::move(cards)) {}

  Result<std::vector<EncodedVideoPacket>> encode(std::span<const uint8_t> nv12, int64_t time) override {
    while (true) {
      // While the next encoder is still being opened, this picture is dropped and the caller gets
      // an empty list, not an error. Once it is there, the picture goes to it in the same call.
      if (next_) TRY(take_next());
      if (next_) return {};
      auto packets = encoder_->encode(nv12, time);
      // An error of the processor's encoder goes to the caller, since nothing is left to replace
      // it.
      if (packets || !encoder_->hardware()) return packets;
      note_fault(encoder_->name(), packets.error().full(), true);
      open_next();
    }
  }

  void request_key() override { encoder_->request_key(); }
  Result<std::vector<EncodedVideoPacket>> drain() override {
    if (next_) return {};
    return encoder_->drain();
  }
  const std::string& name() const override { return encoder_->name(); }
  bool hardware() const override { return encoder_->hardware(); }

 private:
  using Opened = Result<Encoder>;

  // The failed card must already be noted as untrusted, or the search would begin with it again.
  // The closure holds copies of all it needs and does not touch this object, which may be gone
  // before the opening ends.
  void open_next() {
    auto [opened, next] = make_channel<Opened>();
    next_ = std::move(next);
    const auto open = [settings = settings_, cards = cards_, opened = std::move(opened)] {
      opened.send(open_first_usable(settings, cards, patience_on_air));
    };
    // Without the need to keep time, or when no thread can be started, the opening runs right here
    // and its result waits in the channel.
    if (!settings_.in_time || !start_detached("zuno-encode", open)) open();
  }

  Result<> take_next() {
    auto opened = settings_.in_time ? next_.try_receive() : next_.receive();
    if (opened.state == ReceiveState::TimedOut) return {};
    next_.close();
    if (!opened) return fail("no other encoder");
    // When the opening failed, TRY returns before the exchange, so encoder_ keeps the failed one
    // and is never null; the next picture then fails there again and starts a new search.
    std::shared_ptr<VideoEncoder> failed = std::exchange(encoder_, TRY(std::move(*opened)));
    run_task([failed = std::move(failed)]() mutable { failed.reset(); });  // a driver may take its time for that
    return {};
  }

  Encoder encoder_;
  const VideoEncoderSettings settings_;
  const std::vector<HardwareEncoder> cards_;
  Receiver<Opened> next_;  // being opened
};

}  // namespace

Result<Encoder> open_video_encoder(const VideoEncoderSettings& wanted, std::vector<HardwareEncoder> cards) {
  if (wanted.fps == 0 || wanted.width < 2 || wanted.height < 2) return fail("the video encoder needs a size and a rate");
  if (wanted.device == EncoderDevice::Cpu) cards.clear();
  // The cards are passed as a copy, because the wrapper needs the whole list for later searches.
  Encoder encoder = TRY(open_first_usable(wanted, cards, patience));
  if (!encoder->hardware()) return encoder;
  return std::make_unique<ReplacedEncoder>(std::move(encoder), wanted, std::move(cards));
}

Result<Encoder> open_video_encoder(const VideoEncoderSettings& wanted) {
  return open_video_encoder(wanted, wanted.device == EncoderDevice::Cpu ? std::vector<HardwareEncoder>() : find_hardware_encoders(wanted.hevc));
}

}  // namespace zuno
