/*
 * Two stories about calls with a guest. The first sets up a call server, creates a call, puts its
 * input on Program and then opens the guest's page in a window of this same program, so that
 * picture and sound are followed in both directions. Its order matters: Program is looked at
 * before the guest joins, and the returned sound is measured before a microphone is added to the
 * mix. The second makes an invitation in the console's dialog and looks for the input that results
 * from it.
 */
#include <algorithm>
#include <cstdlib>
#include <thread>

#include "audio/audio_mixer.h"
#include "audio/change_mixer.h"
#include "base/thread.h"
#include "calls/call_commands.h"
#include "calls/call_feed.h"
#include "calls/call_server.h"
#include "calls/calls.h"
#include "platform/web_window.h"
#include "platform/window_picture.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"

// A guest joins from the program's own browser, so that the whole way of picture and sound is seen in one run.

namespace zuno::scenario {
namespace {

using namespace std::chrono_literals;

const std::string room = "testcellQ7r8S9t0U1v2", key = "testpinH4g5J6k7L8m9N0p1", voice = "call-" + room;
constexpr std::string_view password = "quibnoze", guest_window = "evalguest";
constexpr Rgb waiting_colour{27, 36, 51};

// A call server of the scenario's own, until the program ends.
Result<std::string> start_server() {
  // A server named in the environment takes the place of the local one, and nothing is started
  // here.
  if (const char* given = std::getenv("ZUNO_CALL_E2E_SERVER"); given && *given) return std::string(given);
  const ListenerPtr listener = TRY(listen_tcp("127.0.0.1", 0));
  // Static, because the detached threads go on using the rooms and the page after this function
  // has returned.
  static CallRooms rooms;
  static const GuestPage page{read_page_file("call/guest.html").value_or(""), read_page_file("call/call.js").value_or("")};
  start_detached("zuno-callrelay-port", [listener] {
    while (true) {
      // An hour without a guest, or a failed accept, only leads to the next round. Each connection
      // gets its own thread, so that one that stays open doesn't hold up the others.
      const auto client = listener->accept(1h);
      if (client && *client) start_detached("zuno-callrelay", [client = *client] { serve_call_connection(client, rooms, page); });
    }
  });
  return fmt::format("http://127.0.0.1:{}", listener->port());
}

// The loudest sample that went to the guest lately.
int returned_peak(std::chrono::milliseconds after) {
  // The pause comes first, so that the samples read below are from after the change that is being
  // judged.
  std::this_thread::sleep_for(after);
  const CallFeedPtr feed = find_call_feed(room);
  int peak = 0;
  // Without a feed or samples the peak stays 0. In an int the lowest sample, -32768, has the
  // absolute value 32768, which int16_t could not hold.
  for (const int16_t sample : feed ? feed->returned() : std::vector<int16_t>()) peak = std::max(peak, std::abs(int{sample}));
  return peak;
}

float voice_level(Step& step) {
  const auto readings = step.app.audio->read_inputs();
  const auto found = std::ranges::find(readings, voice, &InputReading::id);
  // A voice that the mixer doesn't list counts as silence.
  return found == readings.end() ? 0 : found->peak;
}

void check_relay(Step& step) {
  const std::string stored = step.app.shared->settings.lock()->call_turn_pass;
  // The relay's address is looked for in its form for a URL, where the colon is written as %3A.
  const std::string address = build_call_config(step.app, "call:" + room + ":" + key + ":0", "Guest").value_or("");
  const bool sealed = !stored.empty() && stored != password, known = address.contains("turn%3A127.0.0.1");
  step.check(sealed && known, "TURN: luu ma hoa {}, trang host nhan {}", sealed, known);
}

Result<> open_guest(const std::string& link) {
  WebWindowOptions window;
  window.label = guest_window;
  window.page = link + "?autojoin=1&mute=1";
  window.title = "Zuno Call guest (eval)";
  window.rect = Rect{1300, 200, 960, 640};
  window.trusted = true;
  return create_web_window(window);
}

void check_guest_page(Step& step) {
  // The answer reads like "1280x720 audio 1" followed by the page's state text.
  const auto answer = evaluate_script(guest_window,
                                      "(()=>{const v=document.getElementById('ret');const s=v.srcObject;"
                                      "return v.videoWidth+'x'+v.videoHeight+' audio '+(s?s.getAudioTracks().length:0)+' '+"
                                      "document.getElementById('stateTxt').textContent})()", 3s);
  const std::string seen = answer ? answer->text_or("") : "";
  // atoi stops at the "x" and so gives the width, which must be at least 640. A blank at the end
  // means that the state text was empty. A failed script leaves the whole text empty, and the
  // check fails.
  step.check(std::atoi(seen.c_str()) > 639 && seen.contains("audio 1") && !seen.ends_with(' '), "trang khach: Program nhan ve {}", seen);
  // The guest is on Program, and so gets that picture back; before it was the waiting one, which is dark.
  std::optional<Picture> window;
  // The last picture that could be taken is kept even when a later attempt fails, so there is
  // something to store when time runs out.
  const auto has_program = [&] {
    auto image = grab_window_picture({.window = native_window(guest_window)}, 960, 640);
    if (image) window.emplace(std::move(*image));
    return window && brightness(window->average({20, 20, 70, 70})) > 120;
  };
  const bool returned = wait_until(has_program, 20s);
  // The picture is stored before the result is looked at, so that a failure leaves evidence, too.
  step.check(window && keep_picture(step, "guest_window.jpg", *window) && returned, "khach thay Program: {}", returned);
}

// Only with a card of the test's own, which plays a tone.
Result<> check_microphone(Step& step) {
  const auto devices = sound_inputs();
  const auto card = std::ranges::find_if(devices, [](const SoundDevice& one) { return one.channels > 2; });
  // Skipping counts as success, so the rest of the call's story goes on.
  if (!std::getenv("ZUNO_ASIO_TEST") || card == devices.end()) return step.skip("khong co card am thanh de thu"), Result<>();
  TRY(change_mixer(step.app, [&](AppSettings& settings) -> Result<> {
    AudioInputCfg microphone;
    microphone.id = "evalmic";
    microphone.device_id = card->id;
    microphone.name = "Mic";
    settings.audio_inputs.push_back(std::move(microphone));
    return {};
  }, KeepChange::UntilRestart));
  const int peak = returned_peak(1500ms);
  // A tone at 0.25 of full scale peaks near 8192, so 5000 leaves room for some loss and is still
  // far above the limit of 2000 for the mix without a microphone.
  step.check(peak > 5000, "them mic (sin 0.25): dinh tieng tra ve {}", peak);
  return {};
}

Result<> whole_call(Step& step) {
  const std::string server = TRY(start_server());
  if (std::getenv("ZUNO_CALL_E2E_SERVER")) step.note("may chu bao hieu: {}", server);
  set_call_server(server);
  place_output(step);
  TRY(show_on_program(step, TRY(add_inputs(step, {"selftest_red_green.png"}))[0]));

  TRY(set_call_relay(step.app, "turn:127.0.0.1:3478", "dorkmint", password));
  const std::string link = TRY(create_call(step.app, room, key, "Guest", 0));
  check_relay(step);
  step.note("link khach: {}", link);
  const auto cues = step.app.shared->cues();
  const auto call = std::ranges::find_if(cues, [](const CuePtr& cue) { return cue->source.starts_with("call:"); });
  if (call == cues.end()) return fail("call cue");
  const auto inputs = step.app.shared->settings.lock()->audio_inputs;
  // Creating the call is expected to add two things: the cue found above and a sound input that
  // has the room in its device id.
  const bool has_voice = std::ranges::find(inputs, "call:" + room, &AudioInputCfg::device_id) != inputs.end();
  step.check(has_voice, "input cuoc goi + audio input khach: {}", has_voice);

  TRY(preview(step, *call));
  TRY(take(step));
  const auto centre = [](const Picture& seen) { return seen.average({20, 20, 80, 80}); };
  const auto waits = [&](const Picture& seen) { return is_near(centre(seen), waiting_colour); };
  const Picture waiting = TRY(see_program(step, "program_waiting.jpg", waits, 10s));
  step.check(waits(waiting), "Program truoc khi khach vao: {}", shown(centre(waiting)));

  TRY(open_guest(link));
  float loudest = 0;
  const auto is_there = [&] {
    // The highest level of all rounds is kept, so the sound and the connection need not be caught
    // at the same moment.
    loudest = std::max(loudest, voice_level(step));
    const auto status = get_call_status(room);
    return status && status->text == "connected" && loudest > 0.02f;
  };
  wait_until(is_there, 60s);
  const auto status = get_call_status(room);
  step.check(status && status->text == "connected" && loudest > 0.02f,
             "ket noi WebRTC (trang host bao): {}; muc tieng khach cao nhat {:.2f}",
             status ? fmt::format("Some((\"{}\", {}))", status->text, status->active) : "None", loudest);

  // A black Program is no guest either.
  const auto is_guest = [&](const Picture& seen) {
    const auto colour = centre(seen);
    if (!colour || brightness(colour) < 60) return false;
    const auto [red, green, blue] = *colour;
    // The distance from waiting_colour, summed over the three channels. An average of (100, 90,
    // 80) gives 73 + 54 + 29 = 156 and is a guest; (40, 45, 60) would give only 31.
    return std::abs(red - 27) + std::abs(green - 36) + std::abs(blue - 51) >= 41;
  };
  const Picture seen = TRY(see_program(step, "program_guest.jpg", is_guest, 10s));
  step.check(is_guest(seen), "Program = hinh khach (camera gia): trung binh {}", shown(centre(seen)));

  // The returned picture may start out smaller or not be there yet, and check_guest_page asks for
  // its width only once.
  wait_until([] {
    const auto width = evaluate_script(guest_window, "document.getElementById('ret').videoWidth", 1s);
    return width && width->number_or(0) >= 640;
  }, 60s);
  check_guest_page(step);
  step.note("tieng mix-minus dang gui (mau trong hang): {}", find_call_feed(room) ? find_call_feed(room)->returned().size() : 0);
  // So far the guest is the only voice, and a guest must not get their own sound back: the mix has
  // to be nearly silent although the guest is heard here.
  const int peak = returned_peak(600ms);
  step.check(peak < 2000, "mix-minus chi co khach: dinh tieng tra ve {} (tieng khach {:.2f})", peak, loudest);
  TRY(check_microphone(step));
  destroy_web_window(guest_window);
  return {};
}

// By the outside service, whose guests come as a web page.
Result<> invitation(Step& step) {
  in_console("openCallDialog(), 0");
  wait_for_console("document.getElementById('dlgCall').open", 10s);
  step.note("hop thoai: {}", photograph_console(step, "dialog.jpg"));
  // Setting a value from a script raises no change event, so it is sent by hand for the page to
  // react to the chosen service.
  const std::string link = in_console("(()=>{const s=document.getElementById('callSvc');s.value='vdo';s.dispatchEvent(new Event('change'));"
                                      "return document.getElementById('callGuest').value})()").text_or("");
  in_console("document.getElementById('dlgCall').close('ok'), 0");
  // Without "push=" the position becomes the end of the link and the room stays empty. From
  // "push=abc123&x" comes "abc123"; with no "&" after it, the room reaches to the end of the link.
  const size_t begin = std::min(link.find("push="), link.size());
  const std::string guest_room = begin < link.size() ? link.substr(begin + 5, link.find('&', begin) - begin - 5) : "";
  CuePtr input;
  wait_until([&] {
    for (const CuePtr& cue : step.app.shared->cues()) {
      // An empty room is ruled out first, because then "view=" alone would match other inputs.
      if (!guest_room.empty() && cue->source.contains("view=" + guest_room)) input = cue;
    }
    return input != nullptr;
  }, 10s);
  step.note("link khach: {}", link);
  step.check(input && guest_room.size() >= 9 && input->display_name == "Guest", "input: {}",
             input ? fmt::format("Some((\"{}\", \"{}\"))", input->display_name, input->source) : "None");
  return {};
}

}  // namespace

Scenarios calls_scenarios() {
  // Static, since the returned span only points to the table.
  static constexpr Scenario all[] = {{"call2", "Zuno Call", whole_call}, {"call", "Goi video khach moi", invitation}};
  return all;
}

}  // namespace zuno::scenario
