/*
 * Offers the show's picture as a camera through PipeWire, by running a send pipeline without
 * sound. Commands lead to one switch, which starts or stops the pipeline and answers with its
 * present state. The pipeline's fixed name ties these together: starting, stopping and asking for
 * the status all find it by that name, while the name that people see comes from the settings.
 */
#include "replay/virtual_camera.h"

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "cast/capture_sources.h"
#include "devices/start_send.h"
#include "platform/camera_output.h"
#include "state/app.h"

namespace zuno {

namespace {

constexpr std::string_view log_target = "zuno::iso", pipeline = "vcam";

std::string camera_name(const CastConfig& config) { return is_blank(config.ndi_name) ? "Zuno" : config.ndi_name; }

class CameraSend final : public FrameOutput {
 public:
  explicit CameraSend(std::unique_ptr<CameraOutput> camera) : camera_(std::move(camera)) {}

  // A lost camera is reported as a failed send. That is why is_wanted also says yes for a lost
  // one: without a picture to send, the failure would not come up.
  Result<> send_picture(const RawPicture& picture) override {
    if (camera_->is_lost()) return fail("PipeWire");
    camera_->show(picture.nv12);
    return {};
  }
  Result<> send_sound(const RawSound&) override { return {}; }
  bool is_wanted() override { return camera_->is_watched() || camera_->is_lost(); }  // a lost one hears of it with a picture
  // Tells only whether somebody watches, as 1 or 0, not how many do.
  uint32_t connections() override { return camera_->is_watched(); }

 private:
  const std::unique_ptr<CameraOutput> camera_;
};

// On the engine of what runs all day: it does not hold the frame rate and the sound of recordings.
Result<> start_camera(App& app) {
  // A copy, so the settings are not locked during the slow part and the whole order is built from
  // the same values.
  const CastConfig config = app.shared->settings.lock()->cast;
  SendOrder order;
  order.pipeline = pipeline;
  order.kind = PipelineKind::Camera;
  order.label = camera_name(config);
  order.thread = "zuno-vcam";
  order.picture = clamp_picture({keep_to_screen(app, config.ndi_source), config.ndi_width, config.ndi_height});
  // Uses the size after clamp_picture, not the one in the settings, so that the source and the
  // order agree.
  order.source = TRY(prepare_capture_source(app, order.picture.source, order.picture.width, order.picture.height,
                                            Beginning::AtOnce));
  order.with_sound = false;
  order.fps = config.fps;
  order.sound = AudioCaptureMode::Off;
  // Holds its own copy of the name, because `order` is moved away in the call below. The camera
  // opens with the format it is handed.
  const auto open = [name = order.label](const FrameFormat& format) -> Result<std::unique_ptr<FrameOutput>> {
    return std::make_unique<CameraSend>(TRY(CameraOutput::open(name, format.width, format.height, format.fps)));
  };
  return start_send(*app.mix_cast, std::move(order), open);
}

// Without `on` the command switches the camera on. The work left for later copies the flag rather
// than referring to `args`, but it refers to `app`, which must outlive it.
Result<CommandAnswer> vcam_start(App& app, const CommandArgs& args) {
  const bool on = TRY(args.get<std::optional<bool>>("on")).value_or(true);
  return Rest{[&app, on]() -> Result<CommandAnswer> { return TRY(switch_virtual_camera(app, on)); }, "vcam"};
}

}  // namespace

Json get_vcam_info(App& app) {
  std::string name = camera_name(app.shared->settings.lock()->cast);
  const SharedStatus status = app.mix_cast->status_of(std::string(pipeline));
  const bool runs = status && !status->lock()->ended();
  if (runs) name = status->copy().name;  // the settings may name the next one by now
  Json info;
  info["ndiName"] = name;
  info["ndiOn"] = runs;
  // While the camera runs, its name is given without asking whether the computer offers one. Null
  // needs both: not running and not offered.
  info["webcam"] = runs || offers_camera_output() ? Json(name) : Json();
  return info;
}

// Asking for the state it is already in changes nothing and still gets the current answer. A
// failed start returns its error before anything is logged.
Result<Json> switch_virtual_camera(App& app, bool on) {
  const std::string name(pipeline);
  if (!on) {
    if (app.mix_cast->is_pipeline_running(name)) {
      app.mix_cast->stop_pipelines({name});
      log_info(log_target, "{}", tr("Virtual camera off", "Đã tắt camera ảo"));
    }
  } else if (!app.mix_cast->is_pipeline_alive(name) && offers_camera_output()) {
    TRY(start_camera(app));
    log_info(log_target, "{}", trf("Virtual camera on: {}", "Bật camera ảo: {}", camera_name(app.shared->settings.lock()->cast)));
  }
  return get_vcam_info(app);
}

void add_virtual_camera_commands(App& app) {
  const auto add = command_adder(app);
  add("vcam_info", [](App& app, const CommandArgs&) -> Result<CommandAnswer> { return get_vcam_info(app); }, Route::Blocking);
  add("vcam_start", vcam_start);
}

}  // namespace zuno
