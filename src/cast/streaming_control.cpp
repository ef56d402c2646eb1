/*
 * Starts and stops the streams to the destinations in the settings, and answers with the cast
 * state. Both entry points hold one mutex while they start or stop, and look at `app.exiting`
 * under it, so a call that had to wait sees it too. start_stream turns a destination into a
 * StreamStart for start_stream_pipeline, with the URL from stream_address. Recording follows: it
 * is asked for after a start, with the mutex released, and ended once no stream runs.
 */
#include "cast/streaming_control.h"

#include <fmt/format.h>

#include <algorithm>
#include <mutex>
#include <vector>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/worker_pool.h"
#include "cast/capture_sources.h"
#include "cast/cast_settings.h"
#include "cast/cast_state.h"
#include "cast/recording_control.h"
#include "cast/recording_plan.h"
#include "cast/stream_pipeline.h"
#include "cast/stream_thread.h"
#include "platform/secrets.h"
#include "state/app.h"

namespace zuno {

namespace {

constexpr std::string_view log_target = "zuno::cast_ui";
// The stop list in run_cast_stream names the same indexes 0 to 2 and has to change together with
// this.
constexpr size_t destination_count = 3;

// One start or stop at a time: two starts at once would publish the same stream twice.
std::mutex starting_or_stopping;

// Must equal the name that start_stream_pipeline makes of "stream:" and the id, which is the index
// here. Otherwise running streams are neither found nor stopped.
std::string pipeline_name(size_t index) { return fmt::format("stream:{}", index); }

std::string label_of(const StreamDest& destination, size_t index) {
  const std::string_view name = trimmed(destination.name);
  return name.empty() ? fmt::format("Stream {}", index + 1) : std::string(name);
}

bool is_usable(const StreamDest& destination) {
  return destination.enabled && (!is_blank(destination.url) || !service_address(destination.service).empty());
}

// Does not ask for `enabled`, so a single destination can be started while it is disabled. One
// that runs under this index is ended by start_pipeline, after the checks here, so a missing URL
// or a lost passphrase does not cost the running stream.
Result<> start_stream(App& app, const CastConfig& config, size_t index) {
  if (index >= config.streams.size()) return fail("no such destination");
  const StreamDest& destination = config.streams[index];
  StreamStart start;
  start.id = std::to_string(index);
  start.label = label_of(destination, index);
  if (is_blank(destination.url) && service_address(destination.service).empty()) {
    return fail(trf("\"{}\": no URL", "\"{}\": chưa có URL", start.label));
  }
  // Comes before the secrets are checked, because the address decides which of them matters: the
  // passphrase for SRT, the key for the rest.
  start.url = stream_address(destination, unseal_secret(destination.passphrase));
  // Better no stream than one that everybody can read. A secret that the address has no use for may stay lost: the
  // dialog does not even show it.
  const bool srt = is_srt_address(start.url);
  if (srt && is_secret_lost(destination.passphrase)) {
    return fail(trf("\"{}\": the passphrase can no longer be read - enter it again",
                    "\"{}\": không đọc được mật khẩu đã lưu - hãy nhập lại", start.label));
  }
  if (!srt && is_secret_lost(destination.key)) {
    log_message(LogLevel::Warn, log_target,
                trf("\"{}\": the stream key can no longer be read - enter it again, the server will refuse the stream",
                    "\"{}\": không đọc được khóa luồng đã lưu - hãy nhập lại, máy chủ sẽ từ chối luồng", start.label));
  }
  start.key = unseal_secret(destination.key);

  if (config.recorders.empty()) return fail("no recorder");
  // The first recorder lends its quality when the destination is to look like the recording, and
  // its source when the destination names none.
  const RecorderCfg& recorder = config.recorders.front();
  const EncodeQuality& quality = destination.same_as_record ? recorder.quality : destination.quality;
  start.video =
      encoder_profile_from_quality(is_blank(destination.source) ? recorder.source : destination.source, quality);
  // Done before the source is prepared, so that the source held open and the one the encoder asks
  // for are the same.
  start.video.source = keep_to_screen(app, start.video.source);
  start.filler = !start.video.vbr;
  start.source = TRY(prepare_capture_source(app, start.video.source, start.video.width, start.video.height));
  return start_stream_pipeline(*app.cast, config.fps, audio_mode(config), std::move(start));
}

// Without the lock, and only for a moment: a disk that hangs must not keep anybody from stopping the stream.
void record_if_wanted(App& app) {
  // The lock on the settings ends with this condition and is not held during the wait below.
  if (!app.shared->settings.lock()->cast.auto_record) return;
  // The wait ends after 3 seconds, but the work may go on and uses `app` by reference, so `app`
  // has to outlive it.
  start_blocking([&app] { start_recording_with_stream(app); }).wait_for(std::chrono::seconds(3));
}

// Called with the mutex held. While another stream still runs, the recording goes on.
void stop_streams(App& app, const std::vector<std::string>& names) {
  app.cast->stop_pipelines(names);
  if (!is_any_stream_running(app)) stop_recording_with_stream(app);
}

}  // namespace

// Addresses other than SRT come back without options. For SRT, an option the URL already contains
// wins over the setting, and a latency of 0 adds none. With latency 5 and GCM on, a URL without
// "?" collects "&latency=20&cryptomode=2", whose first character then becomes "?".
std::string stream_address(const StreamDest& destination, std::string_view passphrase) {
  std::string url(trimmed(destination.url));
  if (url.empty()) url = service_address(destination.service);
  if (!is_srt_address(url)) return url;

  std::string options;
  const auto add = [&](std::string_view name, std::string_view value) {
    if (url.find(fmt::format("{}=", name)) == std::string::npos) options += fmt::format("&{}={}", name, value);
  };
  if (destination.srt_latency != 0) add("latency", std::to_string(std::clamp(destination.srt_latency, 20u, 8000u)));
  if (!passphrase.empty()) {
    std::string encoded = percent_encoded(passphrase);
    replace_all(encoded, "/", "%2F");
    add("passphrase", encoded);
  }
  if (destination.srt_gcm) add("cryptomode", "2");
  if (!options.empty() && url.find('?') == std::string::npos) options.front() = '?';
  return url + options;
}

bool is_any_stream_running(App& app) {
  for (size_t i = 0; i < destination_count; ++i) {
    if (app.cast->is_pipeline_running(pipeline_name(i))) return true;
  }
  return false;
}

Result<Json> run_cast_stream(App& app, bool on) {
  Result<> started;
  {
    std::lock_guard one_at_a_time(starting_or_stopping);
    if (app.exiting) return fail("not ready");
    if (!on) {
      stop_streams(app, {pipeline_name(0), pipeline_name(1), pipeline_name(2)});
      log_message(LogLevel::Info, log_target, tr("Streaming stopped", "Đã dừng stream"));
      return build_cast_state(app);
    }
    // A copy, so that the settings are not locked while the streams are started.
    const CastConfig config = app.shared->settings.lock()->cast;
    if (std::ranges::none_of(config.streams, is_usable)) {
      return fail(
          tr("No stream destination set - open ⚙ next to STREAM", "Chưa có đích stream - mở nút ⚙ cạnh STREAM"));
    }
    for (size_t i = 0; i < config.streams.size() && started; ++i) {
      if (!is_usable(config.streams[i]) || app.cast->is_pipeline_running(pipeline_name(i))) continue;
      started = start_stream(app, config, i);
    }
  }
  // Comes before the failure is answered, because destinations ahead of the failed one may be
  // running and want their recording.
  record_if_wanted(app);
  if (!started) return fail(started.error().full());
  return build_cast_state(app);
}

Result<Json> run_cast_stream_one(App& app, size_t index, bool on) {
  {
    std::lock_guard one_at_a_time(starting_or_stopping);
    if (app.exiting) return fail("not ready");
    if (!on) {
      stop_streams(app, {pipeline_name(index)});
      return build_cast_state(app);
    }
    const CastConfig config = app.shared->settings.lock()->cast;
    // A failure returns here, before any recording is asked for, since no other destination was
    // started by this call.
    if (auto started = start_stream(app, config, index); !started) return fail(started.error().full());
  }
  record_if_wanted(app);
  return build_cast_state(app);
}

}  // namespace zuno
