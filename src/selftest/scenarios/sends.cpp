// What screens and inputs send by themselves.

#include <algorithm>
#include <atomic>
#include <thread>

#include "cast/cast_engine.h"
#include "commands/stream_inputs.h"
#include "devices/decklink.h"
#include "devices/network_sources.h"
#include "devices/omt_library.h"
#include "devices/screen_sends.h"
#include "live/live_inputs.h"
#include "model/cue_new.h"
#include "model/live_key.h"
#include "network/srt_input.h"
#include "output/channels.h"
#include "output/geometry.h"
#include "output/output_capture.h"
#include "output/walls.h"
#include "platform/sockets.h"
#include "platform/web_window.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

using namespace std::chrono_literals;

namespace {

using Clock = std::chrono::steady_clock;
double secs_since(Clock::time_point begun) { return std::chrono::duration<double>(Clock::now() - begun).count(); }

// Searches a fresh status snapshot by pipeline id. The result is empty when the engine lists no
// such output, so callers can tell a pipeline that isn't there from one that is there but has
// stopped.
std::optional<PipelineStatus> status_of(Step& step, const std::string& pipeline) {
  for (const NamedStatus& output : step.app.cast->status().outputs) {
    if (output.id == pipeline) return output.status;
  }
  return {};
}

// As on Apply in the settings; returns when the sends are in line.
Result<> change_screen(Step& step, const std::function<void(OutputSettings&)>& change) {
  // The whole record is read first and sent back whole, so the change function need only touch the
  // fields it cares about and the rest keep their values.
  OutputSettings settings = get_output_settings(*get_channel(step.app, 0));
  change(settings);
  // If the command fails, TRY returns here and the sync is skipped.
  TRY(command(step, "set_output", {{"ch", 0}, {"settings", record_to_json(settings)}}));
  sync_output_sends(step.app);
  return {};
}

// Matches on part of the name, because NDI announces a source with the computer's name around it:
// "Zuno Output Test" is found inside "STUDIO (Zuno Output Test)". Gives back the full announced
// name of the first match, or an empty string when nothing matches.
std::string source_with(const std::vector<std::string>& sources, std::string_view name) {
  const auto found = std::ranges::find_if(sources, [&](const std::string& source) { return source.contains(name); });
  return found == sources.end() ? "" : *found;
}

// Leaves NDI switched on when it returns. sends_of_a_screen counts on that: it changes the output
// size while this pipeline runs and switches it off afterwards.
Result<> ndi_of_screen(Step& step, const std::string& pipeline) {
  TRY(change_screen(step, [](OutputSettings& screen) {
    screen.ndi = true;
    screen.ndi_name = "Zuno Output Test";
  }));
  const bool runs = step.app.cast->is_pipeline_alive(pipeline);
  // An error while listing becomes an empty list, so it ends in a failed check with its message
  // and the scenario goes on.
  const auto sources = list_ndi_sources(3s).value_or(std::vector<std::string>());
  const bool found = !source_with(sources, "Zuno Output Test").empty();
  step.check(runs && found, "NDI man 1: dau ra {} chay {}, nguon tim thay tren mang {}", pipeline, runs, found);
  return {};
}

// Sends the screen over SRT to a receiver in this same process and counts the bytes that come in.
Result<> srt_of_screen(Step& step, const std::string& pipeline) {
  // Port 0 lets the system choose a free port. Only the number is kept, for the receiver and the
  // sender below.
  const uint16_t port = TRY(bind_udp("127.0.0.1", 0))->local().port();
  // The receiver's callback holds its own share of the counter, so the counter lives as long as
  // the callback does. It is atomic because it is read here while data may be coming in.
  const auto bytes = std::make_shared<std::atomic<uint64_t>>(0);
  {
    // The receiver must exist before the screen starts to send. Its address has no host, so it is
    // the listening side and the screen calls it. The inner block ends its life only after SRT has
    // been switched off.
    const LiveInput receiver = TRY(start_srt_input(fmt::format("srt://:{}", port), [bytes](auto payload) { *bytes += payload.size(); }, [](auto&&...) {}));
    TRY(change_screen(step, [port](OutputSettings& screen) {
      screen.srt = true;
      screen.srt_url = fmt::format("srt://127.0.0.1:{}", port);
    }));
    // Asks for more than 50,000 bytes of payload, so a mere connection is not enough to pass.
    const bool receives = wait_until([&] { return *bytes > 50'000; }, 20s);
    const bool runs = step.app.cast->is_pipeline_alive(pipeline);
    step.check(runs && receives, "SRT man 1: dau ra chay {}, bo nhan nhan {} KB", runs, *bytes / 1024);
    TRY(change_screen(step, [](OutputSettings& screen) { screen.srt = false; }));
  }
  // A note without a verdict: this value can't fail the scenario.
  step.note("tat SRT: con chay {}", step.app.cast->is_pipeline_running(pipeline));
  return {};
}

// With Multiview as its source, a screen's output steps aside and the wall's own window takes over
// its monitor area. Both directions are checked, going there and coming back.
Result<> wall_on_screen(Step& step) {
  const ChannelPtr screen = get_channel(step.app, 0);
  TRY(change_screen(step, [](OutputSettings& settings) { settings.multiview = true; }));
  // The area is read once, after the change, and the wall's window must match it exactly. Without
  // a monitor it is an empty rectangle.
  const Rect area = get_output_monitor_rect(*screen).value_or(Rect{});
  const std::string wall(walls[0].label);
  // Takes the state lock anew at each call and lets it go when the expression ends, so the lock
  // isn't held between two polls.
  const auto is_aside = [&] { return compute_output_rect(*screen, *screen->state.lock()).aside; };
  auto begun = Clock::now();
  wait_until([&] { return is_aside() && web_window_rect(wall) == area; }, 10s);
  // Read again after the wait, so that the message can say which of the two conditions was missing
  // when time ran out.
  const bool aside = is_aside(), lies_there = web_window_rect(wall) == area;
  step.check(lies_there && aside,
             "nguon Multiview: dau ra an {}, vung dau ra ({}, {}, {}x{}), cua so Multiview {}, sau {:.1f} s", aside, area.x,
             area.y, area.w, area.h, lies_there, secs_since(begun));
  TRY(change_screen(step, [](OutputSettings& settings) { settings.multiview = false; }));
  begun = Clock::now();
  // Coming back means two things: the output is no longer aside, and the wall's window is gone
  // altogether, not just moved.
  wait_until([&] { return !is_aside() && !has_web_window(wall); }, 10s);
  const bool shown_again = !is_aside(), closed = !has_web_window(wall);
  step.check(closed && shown_again, "bo Multiview: dau ra hien lai {}, cua so Multiview dong {}, sau {:.1f} s", shown_again,
             closed, secs_since(begun));
  return {};
}

// The order matters: NDI goes on first and stays on during the SRT part and the size change, then
// goes off before the wall is tried.
Result<> sends_of_a_screen(Step& step) {
  place_output(step);
  TRY(show_on_program(step, TRY(add_inputs(step, {"selftest_red_green.png"}))[0]));
  // The script alters the dialog's draft for the photograph, and the dialog is then closed with
  // 'cancel'. The real switch comes later, in ndi_of_screen. The ending ",0" makes the whole
  // expression give a plain number.
  in_console("openSettings(),setTab('outputs'),outDraft[0].open=true,outDraft[0].settings.ndi=true,renderOutRows(),0");
  photograph_console(step, "outputs_tab.jpg");
  in_console("document.getElementById('dlgSettings').close('cancel'), 0");

  const ScreenId number = first_screen(step);
  // Pipeline ids are a prefix and the screen's number: screen 1 gives "ndiout:1" and, below,
  // "stream:srtout:1".
  const std::string ndi = fmt::format("ndiout:{}", number);
  TRY(ndi_of_screen(step, ndi));
  TRY(srt_of_screen(step, fmt::format("stream:srtout:{}", number)));

  TRY(command(step, "set_output_size", {{"width", 1280}, {"height", 720}, {"fps", 30}}));
  // The size command doesn't pass through change_screen, so the sends are synced here before their
  // status is read.
  sync_output_sends(step.app);
  const auto resized = status_of(step, ndi);
  step.note("kich thuoc output 1280x720: NDI {} chay {}", resized ? resized->name : "", step.app.cast->is_pipeline_alive(ndi));
  TRY(change_screen(step, [](OutputSettings& screen) { screen.ndi = false; }));
  const bool runs = step.app.cast->is_pipeline_running(ndi);
  step.check(!runs, "tat NDI: con chay {}", runs);
  return wall_on_screen(step);
}

// Takes the photo alone as a baseline, then lays the red and green picture over it and compares
// three states: shown, hidden on this screen, shown again.
Result<> hidden_overlay(Step& step) {
  place_output(step);
  const auto cues = TRY(add_inputs(step, {"heavy_photo.jpg", "selftest_red_green.png"}));
  TRY(show_on_program(step, cues[0]));
  // Must be taken before the overlay goes on. The brightness limit makes sure the photo has really
  // arrived, as a black frame would be a useless baseline.
  const Picture alone = TRY(see_still_program(step, "photo.jpg", [](const Picture& seen) { return brightness(seen.average({})) > 150; }));
  TRY(step.app.functions.run("OverlayInput1In", cues[1]->id.text(), ""));
  // Regions are left, top, right and bottom in percent. On a 1920x1080 picture this patch is x 384
  // to 576 and y 486 to 594, where the overlay shows its red half.
  const auto colour = [](const Picture& seen) { return seen.average({20, 45, 30, 55}); };
  const auto shows = [&](const Picture& seen) { return is_red(colour(seen)); };
  // Compares with the baseline instead of asking for "not red", so an overlay that is only partly
  // gone still fails.
  const auto hides = [&](const Picture& seen) { return seen.difference(alone) < 1; };
  const auto show_overlay = [&](bool shown) {
    return change_screen(step, [&](OutputSettings& screen) { screen.hide_overlays = shown ? 0 : 1; });
  };

  const Picture before = TRY(see_still_program(step, "overlay_shown.jpg", shows));
  TRY(show_overlay(false));
  const Picture hidden = TRY(see_still_program(step, "overlay_hidden.jpg", hides));
  TRY(show_overlay(true));
  const Picture again = TRY(see_still_program(step, "overlay_again.jpg", shows));
  step.check(shows(before) && hides(hidden) && shows(again), "overlay 1 (anh do / xanh): hien {}; an tren man nay {} (khac anh nen {:.1f}); bat lai {}",
             shown(colour(before)), shown(colour(hidden)), hidden.difference(alone), shown(colour(again)));
  return {};
}

// After the overlay part, gives the show a camera input and checks that it gets an NDI send of its
// own, named after the input.
Result<> overlays_and_inputs(Step& step) {
  TRY(hidden_overlay(step));
  CameraCfg camera;
  camera.width = 1280;
  camera.height = 720;
  camera.fps = 30;
  const auto cue = std::make_shared<const Cue>(TRY(new_cue_with_source("Cam NDI", camera, "")));
  // The lock lasts for this one statement, so it is free again before the show is saved and
  // announced.
  step.app.shared->show.lock()->cues.push_back(cue);
  step.app.shared->autosave_and_emit_show();

  const std::string pipeline = "ndiin:" + cue->id.text();
  TRY(command(step, "ndi_inputs_set", {{"on", true}}));
  // Waits for running time above zero, not just for the pipeline to be listed, since the check
  // below wants it Live.
  wait_until([&] { return status_of(step, pipeline).value_or(PipelineStatus{}).secs > 0; }, 20s);
  const auto status = status_of(step, pipeline);
  // The expected name is "Zuno - " followed by the name of the cue made above, "Cam NDI". Change
  // one and the other must follow.
  step.check(status && status->state == PipelineState::Live && status->name == "Zuno - Cam NDI",
             "NDI cho camera: {} {}", status ? shown(status->name) : "None",
             status ? pipeline_state_name(status->state) : "");
  TRY(command(step, "ndi_inputs_set", {{"on", false}}));
  const bool runs = step.app.cast->is_pipeline_running(pipeline);
  step.check(!runs, "tat: con chay {}", runs);
  return {};
}

// The first screen sends what the second receives.
Result<> omt_there_and_back(Step& step) {
  wait_for_omt(60s);
  step.note("thu vien: {}", shown(get_omt_info()));
  // Ends the scenario instead of recording a failed check, because everything below needs the OMT
  // runtime.
  if (const auto problem = check_omt_runtime()) return fail(*problem);
  TRY(place_two_outputs(step, {320, 160, 480, 270}, {840, 160, 960, 540}));
  TRY(show_on_program(step, TRY(add_inputs(step, {"selftest_red_green.png"}))[0]));

  TRY(change_screen(step, [](OutputSettings& screen) {
    screen.omt = true;
    screen.omt_name = "Zuno OMT Test";
  }));
  const std::string pipeline = fmt::format("omtout:{}", get_channel(step.app, 0)->window_number);
  // Looks up the full status, because the message also reports the name. A pipeline that is listed
  // but has ended doesn't count as sending.
  const auto sends = status_of(step, pipeline);
  step.check(sends && !sends->ended(), "man 1 dau ra {}: chay {}, {}", pipeline, sends && !sends->ended(),
             sends ? shown(sends->name) : "None");
  const auto sources = list_omt_sources(6s).value_or(std::vector<std::string>());
  const std::string source = source_with(sources, "Zuno OMT Test");
  step.check(!source.empty(), "discovery: {}", shown(sources));

  // When discovery found nothing, the input uses an address on this computer, so the receiving
  // half is still tried. The missing source has already been recorded by the check above.
  TRY(add_stream_cue(step.app, "omt://" + (source.empty() ? "127.0.0.1:6400" : source), "OMT In"));
  // The new cue is taken from the end of the list, so nothing may add another cue between these
  // two lines.
  const CuePtr input = step.app.shared->cues().back();
  TRY(command(step, "select_preview", {{"ch", 1}, {"id", input->id.text()}}));
  // Take waits until the input receives, or the time is up, so that Program doesn't switch to an
  // input without a picture.
  wait_until([&] { return get_live_input_status(live_key(*input)).receiving; }, 20s);
  TRY(command(step, "command", {{"ch", 1}, {"cmd", "Take"}}));

  std::optional<Rgb> left, right;
  std::optional<Picture> seen;
  // Each poll keeps the latest frame even if its colours are wrong, so there is a picture to store
  // after a failure. At 1280 wide, left is x 128 to 512 and right is x 768 to 1152; both stay
  // clear of the middle, where red meets green.
  const bool arrived = wait_until([&] {
    auto image = capture_output(*get_channel(step.app, 1), 1280, 720);
    if (!image) return false;
    seen.emplace(std::move(*image));
    left = seen->average({10, 30, 40, 70});
    right = seen->average({60, 30, 90, 70});
    return is_red(left) && is_green(right);
  }, 10s);
  // Reached with nothing only if no capture succeeded in the whole time; wrong colours go on to
  // the check.
  if (!seen) return fail("frame");
  keep_picture(step, "omt_in_program.jpg", *seen);
  const LiveInputStatus status = get_live_input_status(live_key(*input));
  step.check(arrived && status.receiving, "man 2 Program = input OMT: trai {}, phai {}; trang thai ({}, {})", shown(left),
             shown(right), shown(status.text), status.receiving);
  return {};
}

// A card plays exactly when there is one; without it the show doesn't notice.
Result<> to_a_card(Step& step) {
  const auto cards = list_decklink_devices();
  // An error while listing and an empty list both count as having no card.
  const bool has_card = cards && !cards->empty();
  step.note("card DeckLink: {}", cards ? "Ok(" + shown(*cards) + ")" : "Err(" + shown(cards.error().full()) + ")");
  TRY(change_screen(step, [&](OutputSettings& screen) {
    // Without a card a fixed device name is still set, so the output is asked to start and has to
    // cope with a missing device.
    screen.decklink = has_card ? cards->front() : "DeckLink Mini Monitor";
    screen.decklink_mode = "1080p30";
  }));
  const bool plays = step.app.cast->is_pipeline_alive(fmt::format("dlout:{}", get_channel(step.app, 0)->window_number));
  // Passes when both are true or both are false. A pipeline that claims to play without a card
  // fails just like a card that doesn't play.
  step.check(plays == has_card, "bat DeckLink man 1: dau ra chay {} (co card {})", plays, has_card);

  const CuePtr picture = TRY(add_inputs(step, {"selftest_red_green.png"}))[0];
  TRY(preview(step, picture));
  TRY(take(step));
  const ChannelSnapshot state = TRY(read_channel(step));
  // Compares cue ids, and an empty Program counts as not changed.
  const bool changed = state.program && state.program->cue->id == picture->id;
  step.check(changed, "van dieu khien duoc (Program doi): {}", changed);

  in_console("openSettings();setTab('outputs');outDraft[0].open=true;renderOutRows();0");
  // The dialog must be open before it is photographed.
  wait_for_console("$('dlgSettings').open");
  step.note("giao dien Dau ra (muc DeckLink): {}", photograph_console(step, "outputs.jpg"));
  in_console("document.getElementById('dlgSettings')?.close('cancel')");
  return {};
}

}  // namespace

// The table is static, so it outlives this call and the result may refer to it.
Scenarios sends_scenarios() {
  static constexpr Scenario all[] = {
      {"outputs", "Outputs", sends_of_a_screen},
      {"outputs2", "Overlay theo man + NDI tung input", overlays_and_inputs},
      {"omt", "OMT - Open Media Transport", omt_there_and_back},
      {"decklink", "DeckLink", to_a_card},
  };
  return all;
}

}  // namespace zuno::scenario
