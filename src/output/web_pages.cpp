/*
 * Keeps the two web windows of a channel in line with its state: which page each holds, its mute,
 * volume and zoom, and when the page on air may be seen. A change is first noted in the state,
 * then arranging is asked for; update_web_windows compares the wanted address with the loaded one
 * and navigates, web_page_loaded notes the end of the load, and watch_web_page_appear marks the
 * page as painted once it has been drawn. The state lock is let go before scripts run or windows
 * are arranged, as those steps can take long or lock it again.
 */
#include "output/web_pages.h"

#include <cmath>
#include <map>
#include <thread>
#include <utility>

#include "base/log.h"
#include "base/strings.h"
#include "base/text.h"
#include "base/worker_pool.h"
#include "output/arrange.h"
#include "output/design_page.h"
#include "output/geometry.h"
#include "output/output_windows.h"
#include "output/page_drawn.h"
#include "platform/web_window.h"
#include "state/app.h"
#include "state/events.h"

namespace zuno {

namespace {
using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

// Empty until set_design_preparation is called, and then no page waits for a preparation. No lock
// guards it, so it has to be set before other threads read it.
DesignPreparation& design_preparation() {
  static DesignPreparation preparation;
  return preparation;
}

struct Sound {
  float volume = 1;
  bool muted = false;
};
// Reads the state by reference, so the caller holds its lock. Without a cue the volume is full;
// with one, 80 becomes 0.8 and anything above 100 becomes 1.
Sound program_sound(const OutputChannel& channel, const ChannelState& state) {
  // What is only recorded is not heard, and a page that still loads is not seen yet.
  const bool silent = channel.released || channel.is_virtual || !state.web.painted;
  if (!state.program_cue) return {1, silent};
  const Cue& cue = *state.program_cue;
  return {static_cast<float>(std::min<uint8_t>(cue.volume, 100)) / 100, cue.muted || silent};
}

// The label belongs to the window and not to its role: the two trade places between Program and
// Preview, and `swapped` is the index of the one on Program.
std::string web_label(const OutputChannel& channel, size_t window) {
  return window_label(window == 0 ? "canva" : "canvapvw", channel);
}

// While the audience still looks at one of the two windows, it keeps its page; the placing thread comes back to it.
bool is_web_page_leaving(const ChannelState& state) {
  return state.leaving && (state.leaving->window == PictureWindow::WebA || state.leaving->window == PictureWindow::WebB);
}

// An image sequence that only the operator sees leaves the machine to what is on air, until it begins there.
void show_fewer_pictures(const std::string& label) { run_script(label, "window.__zunoSpare&&__zunoSpare()"); }
}  // namespace

// "/design/" has to come after "canva.", so the address of another page of that site is treated as
// an ordinary page.
bool is_canva_design(std::string_view address) {
  size_t host = address.find("canva.");
  return host != std::string_view::npos && address.find("/design/", host) != std::string_view::npos;
}

void set_design_preparation(DesignPreparation preparation) { design_preparation() = std::move(preparation); }

// Finds faults in the text alone and asks no network. Without a colon the scheme is the whole
// text, and the address is refused as relative.
Result<> check_web_address(std::string_view address) {
  size_t colon = address.find(':');
  std::string scheme = lower_ascii(address.substr(0, colon));
  if (colon == std::string_view::npos || scheme.empty() ||
      scheme.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789+-.") != std::string::npos) {
    return fail("relative URL without a base");
  }
  // Other schemes need not have a host, so the checks below do not concern them.
  if (scheme != "http" && scheme != "https") return {};
  std::string_view rest = address.substr(colon + 1);
  // Any number of slashes or backslashes may precede the host. The minimum covers a rest of
  // nothing but slashes, where the search finds no end and the prefix would be longer than the
  // text.
  rest.remove_prefix(std::min(rest.find_first_not_of("/\\"), rest.size()));
  std::string_view host = rest.substr(0, rest.find_first_of("/\\?#"));
  host = host.substr(host.rfind('@') + 1);  // the whole text without an "@"
  size_t port = host.rfind(':');
  // A colon with a "]" behind it is part of an IPv6 address: "[::1]" has no port, while "[::1]:80"
  // has port 80.
  if (port != std::string_view::npos && host.find(']', port) == std::string_view::npos) {
    std::string_view digits = host.substr(port + 1);
    if (digits.size() > 5 || digits.find_first_not_of("0123456789") != std::string_view::npos) return fail("invalid port number");
    host = host.substr(0, port);
  }
  if (host.empty()) return fail("empty host");
  if (host.find_first_of(" <>^|%\"{}`") != std::string_view::npos) return fail("invalid domain character");
  return {};
}

void set_preview_web_page(OutputChannel& channel, const RenderSpec& render) {
  // A view that mirrors another picture gets no page of its own, even when it is a browser view.
  auto* page = mirrored_picture(render).empty() ? std::get_if<RenderBrowser>(&render) : nullptr;
  bool came_back = false;
  {
    auto state = channel.state.lock();
    state->preview_render = render;
    // An address that fails the check leaves the wanted page empty, while preview_render keeps the
    // view as it was given.
    state->web.wanted = page && check_web_address(page->url) ? page->url : "";
    // If the window is still being left by the audience, the wish stays in `wanted`, and
    // update_web_windows tries again later.
    if (!is_web_page_leaving(*state)) came_back = state->web.update_preview();
  }
  resend_preview_render(channel);
  if (came_back) {
    show_fewer_pictures(web_window_label(channel, true));
    log_info("zuno::output", "{}", tr("Web / Canva: back in Preview on the same page (not reloaded)",
                                      "Web / Canva: lùi về Preview đúng trang đang chiếu (không tải lại)"));
  }
  if (page) hurry_extra_windows(channel, "canvapvw");
  arrange_output_windows(channel);
}

bool has_preview_page(const ChannelState& state) {
  const auto* page = std::get_if<RenderBrowser>(&state.preview_render);
  return page && page->url == state.web.preview().url;
}

// True means that loading was asked for, so navigate_web_page stops there: its "back" or "reload"
// would hit whatever the window held before.
bool load_preview_page(OutputChannel& channel) {
  RenderSpec render;
  {
    auto state = channel.state.lock();
    if (has_preview_page(*state)) return false;
    render = state->preview_render;
  }
  if (!std::holds_alternative<RenderBrowser>(render)) return false;
  set_preview_web_page(channel, render);
  return true;
}

void resend_preview_render(OutputChannel& channel) {
  RenderSpec render;
  uint64_t number = 0;
  {
    auto state = channel.state.lock();
    // Number and view are taken under one lock, so that they belong together when they are sent
    // after it.
    number = next_state_number();
    render = state->preview_render;
  }
  emit_state(window_label("program", channel), "preview-render", number, record_to_text(render));
}

// Runs over both windows and can be repeated at will: mute, focus and address are each acted on
// when they differ from what was noted last time.
void update_web_windows(OutputChannel& channel) {
  for (size_t i = 0; i < 2; ++i) {
    const std::string label = web_label(channel, i);
    if (!has_web_window(label)) continue;
    std::string url;
    bool load = false, came_back = false, leaves_operator = false;
    {
      auto state = channel.state.lock();
      WebPair& web = state->web;
      if (!is_web_page_leaving(*state)) came_back = web.update_preview();
      WebPage& page = web.windows[i];
      // Sound comes from the window on Program alone, and from that one only while a web page is
      // on air and its cue, channel and painting allow it.
      const bool mute = !web.on_air || &page != &web.program() || program_sound(channel, *state).muted;
      // Under the lock, here and below: an older wish that came later would leave a page on air silent.
      if (std::exchange(page.muted, mute) != mute) set_page_muted(label, mute);
      // The order matters: the mark is taken back only once the page is on Program, so typing in
      // Preview goes on undisturbed.
      leaves_operator = &page == &web.program() && std::exchange(page.typed_into, false);
      load = page.loaded != page.url;
      if (load) {
        // Noted before the navigation itself, so that a second run does not load the same page
        // again. An empty address shows a blank page and counts as not loading.
        url = page.loaded = page.url;
        page.loading = !url.empty();
        page.began = Clock::now();
        page.late_values = Json();
        page.failed = false;
        // Only a design with somebody to prepare it has to wait; mark_web_page_ready ends that.
        // Any other page is ready at once.
        page.prepared = !(design_preparation() && is_canva_design(url));
      }
    }
    if (leaves_operator) {  // the console takes the keyboard back: nobody types before the audience
      set_web_window_focusable(label, false);
      emit_event("main", "web-interact-ended", Json(window_label("program", channel)).dump());
    }
    if (came_back) show_fewer_pictures(web_window_label(channel, true));
    if (!load) continue;
    // Counted up before the navigation, so that work still going on for the old page sees that its
    // page is over.
    uint64_t generation = web_page_generation(label, true);
    // The mark lives in the old document. A new one does not have it, by which has_page_begun
    // tells them apart; a jump within the same page keeps the document, so the listener clears the
    // mark.
    run_script(label, "window.__zunoLeft=1;addEventListener('hashchange',()=>window.__zunoLeft=0)");  // a part of the same page
    navigate(label, url.empty() ? "about:blank" : url);
    if (design_preparation() && is_canva_design(url)) design_preparation()(channel.app, label, generation);
  }
}

void zoom_web_windows(OutputChannel& channel, int32_t preview_width) {
  const double width = compute_content_rect(channel).w;
  for (size_t i = 0; i < 2; ++i) {
    double zoom = 1;
    {
      auto state = channel.state.lock();
      WebPage& page = state->web.windows[i];
      // The page is shrunk to the tile but laid out as on air: a tile of 960 over a content width
      // of 1920 gives 0.5. A tile of 384 would give 0.2 and is held at 0.25.
      if (preview_width > 0 && &page == &state->web.preview()) zoom = std::clamp(preview_width / width, 0.25, 5.0);
      // The new zoom is stored in any case, but the window is told only of a change that can be
      // seen.
      if (std::abs(std::exchange(page.zoom, zoom) - zoom) < 0.001) continue;
    }
    set_page_zoom(web_label(channel, i), zoom);
  }
}

void mark_web_page_ready(App& app, std::string_view label) {
  ChannelPtr channel = find_channel_by_web_label(app, label);
  if (!channel) return;
  {
    auto state = channel->state.lock();
    // The channel was found by this label, so one that is not the first window's is the second's.
    state->web.windows[label == web_label(*channel, 0) ? 0 : 1].prepared = true;
  }
  arrange_output_windows(*channel);
  set_web_page_volume(*channel);
}

// A page without the hook is loaded anew instead.
static void run_title_script(const std::string& label, const Json& values) {
  run_script(label, fmt::format("window.__zunoTitle ? __zunoTitle({}) : location.reload()", values.dump()));
}

void web_page_loaded(App& app, std::string_view label, bool ok) {
  ChannelPtr channel = find_channel_by_web_label(app, label);
  if (!channel) return;
  Json late;
  bool only_previewed = false, fails = false, is_design = false;
  {
    auto state = channel->state.lock();
    WebPage& page = state->web.windows[label == web_label(*channel, 0) ? 0 : 1];
    page.loading = false;
    // True for the first failure of a row alone, so the error is logged once. The exchange stands
    // first because the outcome must be stored each time.
    fails = !std::exchange(page.failed, !ok) && !ok;  // our own pages try again and again
    // Taken out under the lock, so that texts which came during the load are handed over once.
    late = std::exchange(page.late_values, Json());
    is_design = page.prepared && design_preparation() && is_canva_design(page.loaded);
    // With nothing on air, both windows count as seen by the operator alone.
    only_previewed = !state->web.on_air || &page == &state->web.preview();
  }
  // Its site has led on or begun anew; where the operator signs in, all buttons stay.
  if (is_design && is_canva_design(page_address(label))) hide_design_controls(std::string(label));
  if (only_previewed) {
    show_fewer_pictures(std::string(label));
  } else if (fails && !channel->is_virtual) {
    log_error("zuno::output", "{}", tr("The web page on Program could not be loaded. TAKE it again once its address answers",
                                       "Không tải được trang web trên Program. Hãy TAKE lại khi địa chỉ trả lời"));
  }
  if (!late.is_null()) run_title_script(std::string(label), late);
  arrange_output_windows(*channel);
  set_web_page_volume(*channel);  // the players of the page before are gone
}

// Until something of a page has come, its window holds the one before; shown, it would be white. A page that is too busy
// to answer is there.
static bool has_page_begun(const std::string& label) {
  const auto answer = evaluate_script(label, "window.__zunoLeft||0", 1s);
  return !answer || answer->number_or(0) != 1;
}

void tell_that_page_is_late() {
  log_error("zuno::output", "{}", tr("The web page does not answer yet. The audience keeps the last picture until it does",
                                     "Trang web chưa trả lời. Khán giả vẫn thấy hình trước cho tới khi có trang"));
}

// The audience keeps its picture while an address does not answer. False when something else was taken meanwhile.
static bool wait_until_page_begins(OutputChannel& channel, uint64_t number, const std::string& label) {
  for (bool told = false;; std::this_thread::sleep_for(100ms)) {
    {
      auto state = channel.state.lock();
      // Another render number means that something else was taken: this wait is then void and must
      // not touch the newer page.
      if (state->render_number != number || channel.app.exiting) return false;
      if (!state->web.program().loading) return true;
    }
    // Asked without the lock, as the answer may take up to a second.
    if (has_page_begun(label)) return true;
    if (!std::exchange(told, true)) tell_that_page_is_late();
  }
}

// Called again and again while the windows are placed; it starts the waiting at most once for each
// render number. A page that still loads is let through after longest_page_load.
void watch_web_page_appear(OutputChannel& channel) {
  uint64_t number = 0;
  {
    auto state = channel.state.lock();
    const WebPair& web = state->web;
    const bool loaded = !web.program().loading || Clock::now() >= web.program().began + longest_page_load;
    if (!web.on_air || web.painted || !web.program().ready() || !loaded || state->web_watch == state->render_number) return;
    number = state->web_watch = state->render_number;
  }
  // Holds the channel by a shared pointer, since the work may outlast the caller.
  run_blocking([channel = channel.shared_from_this(), number, label = web_window_label(channel, false)] {
    if (!wait_until_page_begins(*channel, number, label)) return;
    // A title waits at its beginning meanwhile: its way in and its countdown are for the audience.
    run_script(label, "window.__zunoBegin&&__zunoBegin(true)");
    // If no complete drawing is confirmed in time, it settles for the page being seen at all, so a
    // page that never comes to rest still gets on air.
    if (!wait_until_page_drawn(label, compute_content_rect(*channel).w, 3s, 900ms)) wait_until_page_seen(label, 5s);
    run_script(label, "window.__zunoBegin&&__zunoBegin()");
    {
      auto state = channel->state.lock();
      // The waits above took seconds. Without this second look, a page taken meanwhile would be
      // marked as painted before it was.
      if (state->render_number != number) return;
      // From here program_sound no longer silences the page, and with `leaving` empty the other
      // window may take its next Preview page.
      state->web.painted = true;
      state->leaving.reset();
    }
    arrange_output_windows(*channel);
  });
}

void set_web_page_volume(OutputChannel& channel) {
  Sound sound;
  std::string label;
  {
    auto state = channel.state.lock();
    if (!state->web.on_air) return;
    sound = program_sound(channel, *state);
    label = web_label(channel, state->web.swapped);
    // Kept in step with the window, because update_web_windows sends a mute only when it differs
    // from this value.
    state->web.program().muted = sound.muted;
    set_page_muted(label, sound.muted);
  }
  // The page may make new players at any time: they get the volume within a second.
  run_script(label, fmt::format("(()=>{{window.__zunoVol={};const f=()=>document.querySelectorAll('video,audio').forEach(m=>"
                                "{{m.volume=window.__zunoVol}});f();if(!window.__zunoVolT)window.__zunoVolT=setInterval(f,1000)}})()",
                                sound.volume));
}

Result<> navigate_web_page(OutputChannel& channel, bool preview, std::string_view action) {
  // Preview may show a view whose page is not in its window; the first press of any button loads
  // it and does nothing more.
  if (preview && load_preview_page(channel)) return {};
  const std::string label = web_window_label(channel, preview);
  if (!has_web_window(label)) return fail(tr("no web window", "không có cửa sổ web"));
  if (action == "back") {
    go_back(label);
  } else if (action == "forward") {
    go_forward(label);
  } else if (action == "reload") {
    bool is_design = false;
    {
      auto state = channel.state.lock();
      WebPage& page = preview ? state->web.preview() : state->web.program();
      is_design = is_canva_design(page.loaded);
      // An empty `loaded` differs from `url`, so update_web_windows navigates afresh and the
      // design waits for its preparation. A plain reload would skip both.
      if (is_design) page.loaded.clear();
    }
    if (is_design) arrange_output_windows(channel);  // which also prepares it again
    else reload_page(label);
  } else {
    return fail("unknown action");
  }
  return {};
}

Result<> step_canva_page(OutputChannel& channel, bool forward) {
  return send_arrow_key(web_window_label(channel, false), forward);
}

Result<> send_arrow_key(std::string_view label, bool forward) {
  if (!has_web_window(label)) return fail(tr("no Canva window", "không có cửa sổ Canva"));
  press_key(label, forward ? "ArrowRight" : "ArrowLeft");
  return {};
}

// Both windows are looked at, since both can hold the same title. `values` has to be a JSON
// object.
void update_title_page(OutputChannel& channel, std::string_view address, const Json& values) {
  for (size_t i = 0; i < 2; ++i) {
    {
      auto state = channel.state.lock();
      WebPage& page = state->web.windows[i];
      if (page.loaded != address) continue;
      if (page.loading) {  // it may have read its file before the texts changed
        // Merged key by key: of two changes to one text during the load the later wins, and other
        // texts are kept. web_page_loaded sends them on.
        for (const auto& [key, value] : *values.as_object()) page.late_values[key] = value;
        continue;
      }
    }
    run_title_script(web_label(channel, i), values);
  }
}

void send_title_values(OutputChannel& channel, std::string_view src, const Json& values) {
  Json payload(Json::Object{{"src", src}, {"values", values}});
  emit_event(window_label("overlay", channel), "title-values", payload.dump());
}

// A label not asked for before starts at 0, so its first call with `bump` answers 1, and calls
// without it repeat that until the next page.
uint64_t web_page_generation(std::string_view label, bool bump) {
  // The transparent comparison finds a string_view without making a string of it.
  static Guarded<std::map<std::string, uint64_t, std::less<>>> generations;
  auto all = generations.lock();
  auto found = all->find(label);
  if (found == all->end()) found = all->emplace(label, 0).first;
  if (bump) ++found->second;
  return found->second;
}

}  // namespace zuno
