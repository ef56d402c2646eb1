/*
 * Builds a pipeline in a fixed order: try the encoder, end a namesake, start the engine, make the
 * channel and the status, let `make_work` open the destination, start the thread, and hand the
 * entry to the engine. PipelineEntry is the engine's half and PipelineParts the thread's; they
 * share the stop flag and the status, and hold opposite ends of one channel, for packets or for
 * raw frames. A failing step returns its error at once, but a namesake that was stopped before
 * stays stopped.
 */
#include "cast/start_pipeline.h"

#include "base/text.h"
#include "base/thread.h"
#include "cast/cast_engine.h"

namespace zuno {

Result<> start_pipeline(CastEngine& engine, PipelineOrder order, const MakePipelineWork& make_work) {
  // Before there is a file or a viewer that would wait for pictures in vain.
  if (const auto* encoded = std::get_if<VideoEncodeSettings>(&order.picture)) {
    TRY(engine.try_encoding(clamp_video_settings(*encoded, order.fps)));
  }
  // First the old one, then the new: servers and receivers refuse a second sender of the same name.
  if (engine.is_pipeline_alive(order.name)) engine.stop_pipelines({order.name});

  PipelineEntry entry;
  entry.source = std::move(order.source);
  entry.engine = TRY(engine.start(order.fps, order.sound));
  entry.multitrack = order.multitrack;
  entry.before_master = order.before_master;
  entry.end_limit = order.end_limit;

  PipelineParts parts;
  if (const auto* encoded = std::get_if<VideoEncodeSettings>(&order.picture)) {
    // Clamped a second time, because only now is the engine's real rate known: one that ran
    // already may differ from the order.
    entry.encode = parts.video = clamp_video_settings(*encoded, entry.engine->fps);
    auto [sender, receiver] = make_channel<PipelineMessage>(order.queue);
    entry.packets = std::move(sender);
    parts.packets = std::move(receiver);
  } else {
    if (const auto* raw = std::get_if<PictureRequest>(&order.picture)) {
      entry.raw_request = parts.raw_picture = clamp_picture(*raw);
    }
    auto [sender, receiver] = make_channel<RawFrameMessage>(raw_frame_queue);
    entry.raw_frames = std::move(sender);
    parts.raw_frames = std::move(receiver);
  }
  parts.fps = entry.engine->fps;
  parts.sound = entry.engine->mode;
  parts.started = entry.engine->started;
  // Holds its own copy of the pointer, so the wish still arrives after the entry has moved into
  // the engine.
  parts.request_key_frame = [wish = entry.key_wanted] { *wish = true; };
  parts.stop = entry.stop;
  parts.status = entry.status;
  {
    // The lock has to end with this block, since `make_work` may lock the same status, as
    // start_stream_pipeline does.
    auto status = entry.status->lock();
    status->kind = order.kind;
    status->name = order.label;
    status->source = entry.encode ? entry.encode->source : entry.raw_request ? entry.raw_request->source : "";
    status->pictures_complete = !entry.encode;
  }

  auto work = TRY(make_work(std::move(parts)));
  auto [running, ended] = make_channel<int>();
  entry.ended = std::move(ended);
  entry.thread = TRY(start_thread(order.thread, [work = std::move(work), stop = entry.stop, status = entry.status,
                                                 running = std::move(running)] {
    guarded("pipeline", work);
    auto held = status->lock();
    // Work that noted its own end keeps it. Otherwise the stop flag tells a wanted end from a
    // failure.
    if (held->ended()) return;
    held->state = *stop ? PipelineState::Stopped : PipelineState::Error;
    if (!*stop) held->error = tr("ended unexpectedly", "đã kết thúc đột ngột");
  }));
  engine.add_pipeline(order.name, std::move(entry));
  return {};
}

}  // namespace zuno
