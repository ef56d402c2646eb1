// Titles on air: designed and saved by the console's page, shown on Program and over it, changed in place.

#include <algorithm>
#include <cstdio>
#include <thread>

#include "engine/video_reports.h"
#include "model/atomic_file.h"
#include "output/overlays.h"
#include "platform/web_window.h"
#include "platform/window_tools.h"
#include "selftest/eyes.h"
#include "selftest/hands.h"
#include "selftest/notation.h"
#include "selftest/scenarios.h"

namespace zuno::scenario {

using namespace std::chrono_literals;

namespace {

constexpr std::string_view first_name = "Nguyễn Thị An", second_name = "Trần Văn Bình", third_name = "Lê Thu Hà";

CuePtr find_title(Step& step, std::string_view name) {
  for (const CuePtr& cue : step.app.shared->cues()) {
    if (cue->title && cue->display_name == name) return cue;
  }
  return nullptr;
}

// Titles that are saved from now on run this script as well. In an overlay they stand in a frame that only they
// themselves can look into: what they tell(...) is then window.told of the overlays' page.
void let_titles_tell(Step& step, std::string_view script) {
  in_console(fmt::format("window.__evalMore = `<script>(()=>{{const tell=(told)=>parent.postMessage({{told}},'*');{}}})()</script>`, 0", script));
  const std::string overlays = window_label("overlay", *get_channel(step.app, 0));
  wait_until([&] { return evaluate_script(overlays, "typeof slots === 'object'").value_or(Json()).bool_or(false); }, 20s);
  evaluate_script(overlays, "addEventListener('message',({data})=>{if(data&&data.told)window.told=data.told}), 0");
}

// Saves a title by the console's page, as its dialog does. `design` is what differs from a new one.
Result<CuePtr> add_title(Step& step, std::string_view name, std::string_view design) {
  in_console(fmt::format("(async()=>{{const c={{...ZunoTitle.DEFAULTS,...{}}};window.__evalCfg=c;await invoke('title_save',"
                         "{{id:null,name:'{}',cfg:c,html:ZunoTitle.html(c)+(window.__evalMore||'')}});}})()", design, name));
  if (!wait_until([&] { return find_title(step, name) != nullptr; }, 10s)) return fail(name);
  return find_title(step, name);
}

// Changes the title that was saved last; what the page sends on air goes to the log as "LIVE".
void change_title(const CuePtr& cue, std::string_view changes) {
  in_console(fmt::format(
      "(async()=>{{const c={{...window.__evalCfg,...{}}};const cue=S.show.cues.find((x)=>x.id==='{}');"
      "const live=ZunoTitle.shape(c)===ZunoTitle.shape(cue.title)?ZunoTitle.values(c):null;window.__evalCfg=c;"
      "invoke('ui_log',{{msg:'LIVE '+JSON.stringify(live)}});await invoke('title_save',"
      "{{id:cue.id,name:cue.displayName,cfg:c,html:ZunoTitle.html(c)+(window.__evalMore||''),live}});}})()",
      changes, cue->id.text()));
}

std::string title_text(Step& step, const CuePtr& cue, std::string_view key) {
  const CuePtr stored = step.app.shared->find_cue(cue->id);
  return stored && stored->title ? (*stored->title)[key].text_or("") : "";
}

bool has_text(Step& step, const CuePtr& cue, std::string_view key, std::string_view text) {
  return wait_until([&] { return title_text(step, cue, key) == text; }, 5s);
}

std::string page_of(const CuePtr& cue) { return read_file(cue->source).value_or(""); }

size_t count_of(std::string_view text, std::string_view word) {
  size_t count = 0;
  for (size_t at = 0; (at = text.find(word, at)) != std::string_view::npos; at += word.size()) ++count;
  return count;
}

// Seen in a page that shows the title, whether in a window or in a frame of the overlays.
bool page_shows(std::string_view label, std::string_view text) {
  return wait_until([&] { return evaluate_script(label, "document.body.innerText").value_or(Json()).text_or("").contains(text); }, 5s);
}

bool open_title_dialog(Step& step, const CuePtr& cue, std::string_view more, std::string_view file) {
  in_console(fmt::format("openTitleDialog(S.show.cues.find((c) => c.id === '{}'))", cue->id.text()));
  const bool open = wait_for_console("document.getElementById('dlgTitle').open", 5s);
  if (!more.empty()) in_console(more);
  std::this_thread::sleep_for(1s);  // its picture is drawn with an animation
  return photograph_console(step, file) && open;
}

}  // namespace

Result<> title_templates(Step& step) {
  place_output(step);
  TRY(show_on_program(step, TRY(add_inputs(step, {"heavy_photo.jpg"}))[0]));
  const CuePtr lower = TRY(add_title(step, "Lower", fmt::format("{{template:'lower3',title:'{}',subtitle:'Người dẫn chương trình'}}", first_name)));
  const CuePtr countdown = TRY(add_title(step, "Countdown", "{template:'countdown',title:'Chương trình bắt đầu sau',minutes:5,seconds:0,bg:'#000000'}"));
  const CuePtr ticker = TRY(add_title(step, "Ticker", "{template:'ticker',label:'TIN MỚI',text:'Chào mừng quý vị đến với chương trình · Hội nghị sẽ bắt đầu lúc 19:30'}"));
  std::vector<std::string> names;
  size_t files = 0;
  for (const CuePtr& cue : step.app.shared->cues()) {
    if (!cue->title) continue;
    names.push_back(cue->display_name);
    files += !page_of(cue).empty();
  }
  step.check(names.size() == 3 && files == 3, "title tao ra: {} (tep HTML co: {}) - {}", names.size(), files, fmt::join(names, ", "));

  // The title's colours at a place where there is no letter: its left edge.
  constexpr Region edge{6.4, 80, 7.4, 84};
  const auto is_crimson = [&](const Picture& seen) { return is_near(seen.average(edge), {225, 29, 72}); };
  const auto is_royal = [&](const Picture& seen) { return is_near(seen.average(edge), {37, 99, 235}); };
  TRY(overlay_on(step, 1, lower));
  Picture seen = TRY(see_program(step, "lower3_overlay.jpg", is_crimson, 10s));
  step.check(is_crimson(seen), "lower third tren Overlay 1: {}", shown(seen.average(edge)));

  change_title(lower, fmt::format("{{...ZunoTitle.DEFAULTS,template:'lower3',title:'{}',subtitle:'Diễn giả khách mời',accent:'#2563eb'}}", second_name));
  seen = TRY(see_program(step, "lower3_edited.jpg", is_royal, 5s));
  step.check(is_royal(seen) && has_text(step, lower, "title", second_name), "sua title -> '{}': {}",
             title_text(step, lower, "title"), shown(seen.average(edge)));

  overlay_off(step, 1);
  TRY(show_on_program(step, countdown));
  constexpr Region digits{30, 35, 70, 65}, corner{2, 2, 10, 10};
  const auto counts = [&](const Picture& now) { return brightness(now.average(corner)) < 30 && brightness(now.average(digits)) > 90; };
  seen = TRY(see_program(step, "countdown_program.jpg", counts, 10s));
  step.check(counts(seen), "dem nguoc tren Program: so {}, goc {}", shown(seen.average(digits)), shown(seen.average(corner)));

  // Its label stands at the left, the text runs beside it.
  constexpr Region label{0.3, 94, 1, 99}, band{40, 94, 100, 99};
  const auto has_label = [&](const Picture& now) { return is_near(now.average(label), {225, 29, 72}); };
  TRY(overlay_on(step, 1, ticker));
  seen = TRY(see_program(step, "ticker.jpg", has_label, 10s));
  std::optional<Picture> later;
  const bool runs = wait_until([&] { return (later = look_at_program(step)) && later->difference(seen, band) > 3; }, 20s);
  step.check(has_label(seen) && runs, "chu chay: nhan {}, chay {}", shown(seen.average(label)), runs);
  return {};
}

Result<> title_designer(Step& step) {
  place_output(step);
  const CuePtr photo = TRY(add_inputs(step, {"heavy_photo.jpg"}))[0];
  const CuePtr title = TRY(add_title(step, "Thiet ke", fmt::format(
      "{{template:'custom',bg:'#000000',outAnim:'down',items:[{{type:'rect',x:6,y:70,w:50,h:18,bg:'#1d4ed8',fill:true,anim:'left',"
      "rotate:-3,shadow:true,shadowColor:'#000000'}},{{type:'text',key:'text1',x:6,y:70,w:50,h:10,size:3.4,bold:true,fill:false,"
      "anim:'left',shadow:true}},{{type:'text',key:'text2',x:6,y:80,w:50,h:8,size:1.8,bold:false,fill:false,anim:'left',"
      "font:'Georgia',italic:true,out:'left'}}],text1:'{}',text2:'Giám đốc điều hành'}}", first_name)));
  const std::string page = page_of(title);
  const size_t fields = count_of(page, "data-f=\"text");
  step.check(fields == 2 && page.contains(first_name), "title tu thiet ke: tep HTML co {} o chu data-f", fields);
  constexpr std::string_view effects[] = {"rotate:-3deg", "box-shadow", "text-shadow", "Georgia", "zunoOutMs", "outDown", "outLeft"};
  const bool all = std::ranges::all_of(effects, [&](std::string_view effect) { return page.contains(effect); });
  step.check(all, "xoay / bong / phong rieng / hieu ung ra trong HTML: {}", all);

  TRY(show_on_program(step, title));
  constexpr Region box{30, 86, 45, 87};
  const auto is_on = [&](const Picture& seen) { return is_blue(seen.average(box)); };
  step.check(is_on(TRY(see_program(step, "program.jpg", is_on, 10s))), "len Program");

  // A mark that a page loaded anew would not have.
  const std::string window = web_window_label(*get_channel(step.app, 0), false);
  run_script(window, "document.body.style.outline='12px solid yellow';document.body.style.outlineOffset='-12px'");
  change_title(title, fmt::format("{{text1:'{}',text2:'Diễn giả khách mời'}}", second_name));
  const bool changed = page_shows(window, second_name) && has_text(step, title, "text1", second_name);
  const bool kept = evaluate_script(window, "document.body.style.outline !== ''").value_or(Json()).bool_or(false);
  step.check(changed && kept, "doi chu tai cho tren Program: doi {}, khong nap lai {}", changed, kept);
  TRY(see_program(step, "program_live.jpg"));
  step.quoted_log = {"LIVE "};

  TRY(show_on_program(step, photo));
  TRY(see_program(step, "photo.jpg", [&](const Picture& seen) { return !is_on(seen); }, 10s));
  let_titles_tell(step, "addEventListener('message',({data})=>{if(data&&data.zunoOut)tell(document.getAnimations().map((one)=>one.animationName).join())})");
  change_title(title, "{bg:'transparent'}");
  if (!wait_until([&] { return title_text(step, title, "bg") == "transparent"; }, 5s)) return fail("title");
  TRY(overlay_on(step, 1, step.app.shared->find_cue(title->id)));
  step.check(is_on(TRY(see_program(step, "overlay.jpg", is_on, 10s))), "phu len Program");
  change_title(title, fmt::format("{{text1:'{}',text2:'Trưởng ban tổ chức'}}", third_name));
  step.check(has_text(step, title, "text1", third_name), "overlay doi chu tai cho: {}", title_text(step, title, "text1"));
  TRY(see_still_program(step, "overlay_live.jpg", {}, 10s));

  const std::string overlays = window_label("overlay", *get_channel(step.app, 0));
  const WindowId overlay = native_window(overlays);
  // How long its layer stays whole. The window stands a while longer, whether anything moves in it or not.
  evaluate_script(overlays, "(()=>{const {layer}=slots[0],start=performance.now();new MutationObserver(()=>{"
                        "if(!layer.classList.contains('on'))window.stayed=window.stayed||performance.now()-start}).observe(layer,{attributes:true})})(), 0");
  overlay_off(step, 1);
  see_program(step, "overlay_out.jpg", [&](const Picture& seen) { return !is_on(seen); }, 2s);
  const bool gone = wait_until([&] { return !is_window_shown(overlay); }, 10s);
  const std::string ways = evaluate_script(overlays, "window.told").value_or(Json()).text_or("");
  const double stayed = evaluate_script(overlays, "window.stayed").value_or(Json()).number_or(0);
  step.check(gone && stayed >= 450 && ways.contains("outDown") && ways.contains("outLeft"),
             "hieu ung ra (480 ms): {}, lop phu con {:.0f} ms, roi cua so overlay an {}", ways, stayed, gone);
  step.check(open_title_dialog(step, title, "", "designer.jpg"), "hop thoai thiet ke");
  return {};
}

Result<> title_keyframes(Step& step) {
  place_output(step);
  TRY(show_on_program(step, TRY(add_colour(step, "#000000", "Den"))));
  const CuePtr title = TRY(add_title(step, "KF",
      "{template:'custom',bg:'transparent',outAnim:'none',items:[{type:'rect',x:0,y:40,w:20,h:20,bg:'#2563eb',fill:true,anim:'none',"
      "kf:[{t:0,x:-25,y:40,w:20,h:20,opacity:100,rotate:0,ease:'linear'},{t:3,x:75,y:40,w:20,h:20,opacity:100,rotate:0}]}]}"));
  const std::string page = page_of(title);
  const bool animated = page.contains("@keyframes kf0") && page.contains("animation:kf0 3s 1 both");
  step.check(animated, "HTML co @keyframes: {}", animated);

  // Its time runs from when it is shown: the overlays' page must be there.
  const std::string overlays = window_label("overlay", *get_channel(step.app, 0));
  wait_until([&] { return evaluate_script(overlays, "typeof slots === 'object'").value_or(Json()).bool_or(false); }, 20s);
  // The left edge of the blue square on the middle row.
  const auto edge = [](const std::optional<Picture>& seen) -> std::optional<uint32_t> {
    for (uint32_t x = 0; seen && x < seen->width(); x += 4) {
      if (is_blue(Rgb(seen->at(x, 360)))) return x;
    }
    return std::nullopt;
  };
  std::optional<uint32_t> before, after;
  bool moves = false;
  // It is over in three seconds: who sees only its end shows it again.
  for (int i = 0; i < 3 && !moves; ++i) {
    overlay_off(step, 1);
    wait_until([&] { return !edge(look_at_program(step)); }, 10s);
    TRY(overlay_on(step, 1, title));
    wait_until([&] { return (before = edge(look_at_program(step))).has_value(); }, 20s);
    moves = wait_until([&] { return (after = edge(look_at_program(step))) && before && *after > *before + 100; }, 4s);
  }
  step.check(moves, "mep trai o xanh: {} -> {} (di sang phai)", shown(before), shown(after));
  const bool open = open_title_dialog(step, title, "document.getElementById('tdKfBox').open=true", "designer.jpg");
  step.note("trinh thiet ke: {}", open);
  return {};
}

Result<> scoreboard(Step& step) {
  place_output(step);
  TRY(show_on_program(step, TRY(add_inputs(step, {"heavy_photo.jpg"}))[0]));
  const CuePtr title = TRY(add_title(step, "Score",
      "{template:'scoreboard',team1:'HÀ NỘI',team2:'SÀI GÒN',position:'top',minutes:10,seconds:0,bg:'transparent'}"));
  TRY(overlay_on(step, 1, title));
  // Whether the audience sees the board change within 1.5 s.
  const auto ticks = [&] {
    const auto before = look_at_program(step);
    const auto changes = [&] {
      const auto now = look_at_program(step);
      return before && now && now->difference(*before, {3, 5, 45, 12}) > 0.2;
    };
    return wait_until(changes, 1500ms);
  };
  using Clock = std::chrono::steady_clock;
  const auto call = [&](std::string_view name, std::string_view value = "") { return step.app.functions.run(name, "", value); };
  for (std::string_view team : {"1", "1", "2"}) TRY(call("ScoreUp", team));
  TRY(call("ScoreDown", "2"));
  TRY(call("SetCountdown", "00:30"));
  const auto asked = Clock::now();
  TRY(call("StartCountdown"));
  const auto started = Clock::now();
  std::this_thread::sleep_for(2s);
  const bool runs = wait_until(ticks, 10s);
  TRY(see_program(step, "running.jpg"));
  const auto stopping = Clock::now();
  TRY(call("PauseCountdown"));
  const std::chrono::duration<double> longest = Clock::now() - asked, shortest = stopping - started;
  const bool stands = wait_until([&] { return !ticks(); }, 10s);
  step.check(runs && stands, "dong ho tren Program: chay {}, dung lai {}", runs, stands);
  const CuePtr stored = step.app.shared->find_cue(title->id);
  if (!stored || !stored->title) return fail("title");
  const Json &score1 = (*stored->title)["score1"], &score2 = (*stored->title)["score2"], &timer = (*stored->title)["timer"];
  const double ran = 30 - timer["ms"].number_or(-1) / 1000;
  step.check(score1 == Json("2") && score2 == Json("0") && timer["running"] == Json(false) && ran > shortest.count() - 0.1 &&
                 ran < longest.count() + 0.1,
             "diem: {} - {}; dong ho: dang chay {}, da chay {:.2f} s ({:.2f} den {:.2f} s)", score1.dump(), score2.dump(),
             timer["running"].dump(), ran, shortest.count(), longest.count());
  TRY(see_program(step, "paused.jpg"));
  step.note("hop thoai: {}", open_title_dialog(step, title, "", "dialog.jpg"));
  return {};
}

Result<> video_countdown(Step& step) {
  place_output(step);
  const CuePtr film = TRY(add_inputs(step, {"video/v1080p30_h264.mp4"}))[0];
  let_titles_tell(step, "setInterval(()=>tell(document.getElementById('c').textContent),50)");
  const CuePtr title = TRY(add_title(step, "Video time", "{template:'videotime',title:'Còn lại',bg:'transparent'}"));
  TRY(show_on_program(step, film));
  TRY(overlay_on(step, 1, title));
  constexpr Region digits{84, 84, 95, 93};  // the film stands still there
  const auto shows_time = [&](const Picture& seen) { return brightness(seen.average(digits)) > 130; };
  TRY(see_program(step, "coming.jpg", shows_time, 10s));

  // Three seconds one after the other, each as many before the film's end as the title says.
  const std::string page = window_label("overlay", *get_channel(step.app, 0));
  std::vector<int> seconds;
  std::optional<VideoTime> time;
  const auto counts_down = [&] {
    int minute = 0, second = 0;
    const std::string text = evaluate_script(page, "window.told").value_or(Json()).text_or("");
    if (std::sscanf(text.c_str(), "-%d:%d", &minute, &second) != 2 || !(time = program_video(step))) return false;
    const int left = minute * 60 + second;
    if (std::abs(left - (time->duration - time->position)) > 2 || (!seconds.empty() && left > seconds.back())) seconds.clear();
    if (seconds.empty() || left < seconds.back()) seconds.push_back(left);
    return seconds.size() == 3;
  };
  const bool right = wait_until(counts_down, 20s);
  step.check(right, "dong ho video tren Program: {}, title dem {}",
             time ? fmt::format("Some(({:.1f}, {:.1f}, {}))", time->position, time->duration, time->playing) : "None", shown(seconds));

  const MachineTime machine;
  const auto start = std::chrono::steady_clock::now();
  const Picture first = TRY(see_program(step, "a.jpg"));
  const auto change = [&](const Picture& seen) { return first.difference(seen, digits) * 3; };
  const double difference = change(TRY(see_program(step, "b.jpg", [&](const Picture& seen) { return change(seen) > 1; }, 10s)));
  const std::chrono::duration<double> took = std::chrono::steady_clock::now() - start;
  step.check(difference > 1, "o dong ho doi giua hai anh: lech trung binh {:.1f}", difference);
  step.check_time(machine, took, 1200ms, "sau {:.1f} s", took.count());
  return {};
}

Scenarios titles_scenarios() {
  static constexpr Scenario all[] = {
      {"titles", "Title", title_templates},
      {"designer", "Title tu thiet ke + doi chu tai cho", title_designer},
      {"kf", "Title timeline keyframe", title_keyframes},
      {"score", "Scoreboard", scoreboard},
      {"vtime", "Dem nguoc video", video_countdown},
  };
  return all;
}

}  // namespace zuno::scenario
