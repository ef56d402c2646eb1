/*
 * Turns the pictures of a tick into packets, with one slot per distinct setting. `encode` opens
 * missing encoders in the background over several ticks, lets the ready ones work in parallel, and
 * then passes packets and problems to the registry one slot after the other on the calling thread.
 * The slots are in a `std::list` because jobs keep pointers to them while new ones are added.
 * `finish` comes last and delivers what the encoders still hold.
 */
#include "cast/encoder_set.h"

#include <algorithm>

#include "base/log.h"
#include "base/text.h"
#include "base/thread.h"
#include "base/worker_pool.h"
#include "cast/mjpeg_encoder.h"
#include "cast/prores_encoder.h"

namespace zuno {

namespace {

constexpr std::string_view log_target = "zuno_cast::cast";
constexpr std::chrono::seconds pause_after_failure{5};

Result<std::unique_ptr<VideoEncoder>> open_encoder(const VideoEncoderFactory& factory, const VideoEncodeSettings& key) {
  // ProRes goes before Motion JPEG when both are set, and `coding_name` must keep the same order;
  // the factory serves the rest.
  if (key.prores != ProResProfile::None) return open_prores_encoder(key.width, key.height, key.prores);
  if (key.mjpeg) return open_mjpeg_encoder(key.width, key.height, key.video_kbps);
  return factory(encoder_settings(key));
}

std::string_view coding_name(const VideoEncodeSettings& key) {
  if (key.prores != ProResProfile::None) return "ProRes";
  if (key.mjpeg) return "Motion JPEG";
  return key.hevc ? "HEVC" : "H.264";
}

void close_elsewhere(std::unique_ptr<VideoEncoder> encoder) {
  // The `shared_ptr` makes the lambda copyable, which a captured `unique_ptr` would not. Resetting
  // it inside the task makes the encoder's destructor run there.
  if (encoder) run_task([held = std::shared_ptr<VideoEncoder>(std::move(encoder))]() mutable { held.reset(); });
}

}  // namespace

EncoderSet::Slot& EncoderSet::slot(const VideoEncodeSettings& key) {
  for (Slot& slot : slots_) {
    if (slot.key == key) return slot;
  }
  slots_.emplace_back();
  slots_.back().key = key;
  return slots_.back();
}

void EncoderSet::keep_only(const std::vector<VideoEncodeSettings>& wanted) {
  std::erase_if(slots_, [&](Slot& slot) {
    bool unused = std::find(wanted.begin(), wanted.end(), slot.key) == wanted.end();
    // The encoder is not drained, so pictures still inside it are lost. If one is still being
    // opened, its thread holds the result too and destroys it when done.
    if (unused) close_elsewhere(std::move(slot.encoder));
    return unused;
  });
}

void EncoderSet::request_keys(const std::vector<VideoEncodeSettings>& of) {
  // Only ever sets the wish; `work` clears it when the slot next encodes.
  for (Slot& one : slots_) one.key_wanted |= std::ranges::find(of, one.key) != of.end();
}

void EncoderSet::encode(const std::vector<VideoEncodeSettings>& due, const SourcePictures& pictures, int64_t time,
                        bool key) {
  // One whose turn it is not remembers the wish: a recording that joins it would else begin seconds late.
  for (Slot& one : slots_) one.key_wanted |= key;
  std::vector<ParallelWork::Job> jobs;
  std::vector<Slot*> busy;
  // The settings in `due` must be distinct, as two jobs on one slot would run at the same time.
  for (const VideoEncodeSettings& settings : due) {
    const std::vector<uint8_t>* picture = pictures.find(settings.picture());
    Slot& one = slot(settings);
    // Without a picture `is_ready` is not even asked, so no encoder is opened until its source has
    // one.
    if (!picture || !is_ready(one)) continue;
    busy.push_back(&one);
    jobs.push_back([&one, picture, time] { work(one, *picture, time); });
  }
  side_by_side_.run(jobs);
  for (Slot* one : busy) hand_out(*one);
}

// Never waits for an encoder to open: the first call starts a thread and returns false, later ones
// look for its result, and the one that finds an encoder returns true.
bool EncoderSet::is_ready(Slot& one) {
  if (one.encoder) return true;
  if (!one.opening) {
    if (std::chrono::steady_clock::now() < one.next_try) return false;
    // The thread gets this shared result and copies of the key and the factory, not the slot or
    // the run, so it may outlive both.
    one.opening = std::make_shared<Guarded<Opened>>();
    // The encoder's own threads take the name and the precedence of the one that opens it.
    bool started = start_detached("zuno-encode", [result = one.opening, key = one.key, factory = run_.parts.video_encoder] {
      prefer_this_thread();
      // Opened before the result is locked, so the video thread's look at it does not wait for a
      // slow opening.
      auto encoder = open_encoder(factory, key);
      *result->lock() = std::move(encoder);
    });
    if (!started) {
      // Without this the slot would wait for ever for a result that no thread is making.
      one.opening.reset();
      one.next_try = std::chrono::steady_clock::now() + pause_after_failure;
    }
    return false;
  }
  // Still empty while the thread is at work; once filled, the result is taken out.
  Opened opened = std::exchange(*one.opening->lock(), std::nullopt);
  if (!opened) return false;
  one.opening.reset();
  if (*opened) {
    one.encoder = std::move(**opened);
    return true;
  }
  one.problem = opened->error();
  one.next_try = std::chrono::steady_clock::now() + pause_after_failure;
  // There is no encoder in the slot yet, so this logs and reports that none could be made.
  hand_out(one);
  return false;
}

// Runs beside the other encoders' work and touches nothing but its slot.
void EncoderSet::work(Slot& one, const std::vector<uint8_t>& picture, int64_t time) {
  // Clears the wish as it is passed on, so one request gives one key picture.
  if (std::exchange(one.key_wanted, false)) one.encoder->request_key();
  auto packets = one.encoder->encode(picture, time);
  if (packets) {
    one.packets = std::move(*packets);
  } else {
    one.problem = packets.error();
  }
}

// Packets go out before the problem is dealt with. Whether the slot has an encoder tells a failure
// while encoding from one while opening; in the first case the encoder is dropped, and `is_ready`
// opens another at once, since `next_try` is not moved.
void EncoderSet::hand_out(Slot& one) {
  for (const EncodedVideoPacket& packet : one.packets) run_.parts.registry->deliver_picture(run_, one.key, packet);
  one.packets.clear();
  if (!one.problem) return;
  std::string reason = one.problem->full();
  one.problem.reset();
  if (one.encoder) {
    close_elsewhere(std::move(one.encoder));
    log_message(LogLevel::Warn, log_target,
                trf("{} encoder error, restarting it: {}", "Bộ mã hóa {} lỗi, khởi động lại: {}", coding_name(one.key),
                    reason));
  } else {
    log_message(LogLevel::Error, log_target,
                trf("No {} encoder for {}: {}", "Không có bộ mã hóa {} cho {}: {}", coding_name(one.key),
                    format_video_label(one.key), reason));
  }
  run_.parts.registry->report_encoder_problem(run_, one.key, reason);
}

void EncoderSet::finish() {
  for (Slot& one : slots_) {
    if (!one.encoder) continue;
    auto rest = one.encoder->drain();
    // One that fails to drain is passed over, so that the others still deliver their rest.
    if (!rest) continue;
    for (const EncodedVideoPacket& packet : *rest) run_.parts.registry->deliver_picture(run_, one.key, packet);
  }
  slots_.clear();
}

std::vector<std::string> EncoderSet::labels(const std::vector<VideoEncodeSettings>& wanted) const {
  std::vector<std::string> labels;
  for (const VideoEncodeSettings& settings : wanted) {
    for (const Slot& one : slots_) {
      // A setting whose encoder is not open gets no label, so the result can be shorter than
      // `wanted`.
      if (one.encoder && one.key == settings) labels.push_back(format_video_label(settings) + ": " + one.encoder->name());
    }
  }
  return labels;
}

std::string EncoderSet::any_name() const {
  for (const Slot& one : slots_) {
    if (one.encoder) return one.encoder->name();
  }
  return {};
}

bool EncoderSet::all_hardware() const {
  bool any = false;
  for (const Slot& one : slots_) {
    if (!one.encoder) continue;
    if (!one.encoder->hardware()) return false;
    any = true;
  }
  // False when no encoder is open.
  return any;
}

}  // namespace zuno
