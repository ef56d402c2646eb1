/*
 * Questions and alters a design's web page by running JavaScript in its window. A question is made
 * of `common`, which opens a function and collects the visible buttons and whatever lies under the
 * middle of the page, and one further fragment that returns the answer and closes the function;
 * neither half is a complete script alone. Answers come back as plain text. Hiding the controls is
 * different: its script is installed once, remains in the page and repeats itself there.
 */
#include "output/design_page.h"

#include <string_view>

#include "platform/web_window.h"

namespace zuno {

namespace {

// The words that buttons and notices are known by, and what all questions need. `slides` are the parts of the page that
// lie under its middle and hold no button: the design itself, which nobody touches.
constexpr std::string_view common = R"JS((() => {
const words = (...list) => new RegExp('(?<!\\p{L})(?:' + list.join('|') + ')(?!\\p{L})', 'iu');
const exit = /exit|thoát|quitter|salir|beenden|sair|退出|종료|終了/i;
const full = /full ?screen|toàn màn hình|plein écran|pantalla completa|vollbild|tela cheia|全屏|전체 화면|全画面/i;
const help = /help|trợ giúp|aide|ayuda|hilfe|ajuda|帮助|도움말|ヘルプ|^\?$/i;
const joined = words('joined', 'left', 'is viewing', 'đã tham gia', 'đã rời', 'đang xem', 'a rejoint', 'se unió', 'ist beigetreten');
const label = (button) => (button.getAttribute('aria-label') || button.title || button.textContent || '').trim();
const box = (element) => element.getBoundingClientRect();
const buttons = [...document.querySelectorAll('button')].filter((button) => box(button).width && box(button).height);
const inBand = (element) => box(element).top < innerHeight * 0.2 || box(element).bottom > innerHeight * 0.8;
const middle = document.elementsFromPoint(innerWidth / 2, innerHeight / 2)
  .filter((element) => element !== document.body && element !== document.documentElement);
const holdsMiddle = (element) => middle.some((other) => element.contains(other));
const slides = middle.filter((element) => !element.querySelector('button')).map((element) => {
  while (element.parentElement !== document.body && !element.parentElement.querySelector('button')) element = element.parentElement;
  return element;
});
const onSlide = (element) => holdsMiddle(element) || slides.some((slide) => slide.contains(element));
)JS";

// A click of ours may fill the screen only shortly after a key of the user's. While the site changes over, a second
// click could hit the next page's button.
constexpr std::string_view present = R"JS(
if (window.__zunoLeft) return 'left';  // the page before, which may be a presentation itself
if (document.fullscreenElement || buttons.some((button) => exit.test(label(button)) && full.test(label(button)))) return 'fs';
if (Date.now() - (window.__zunoPresentClick || 0) < 5000) return 'wait';
if (!navigator.userActivation.isActive) return 'key';
const click = (button, how) => {
  window.__zunoPresentClick = Date.now();
  button.click();
  return 'clicked:' + how;
};
const named = buttons.find((button) => full.test(label(button)) && !exit.test(label(button)));
if (named) return click(named, 'label');
const low = buttons.filter((button) => box(button).bottom > innerHeight * 0.75 && !help.test(label(button)));
if (low.length < 2) return 'wait';
const corner = (button) => box(button).right + box(button).bottom;
return click(low.reduce((best, button) => corner(button) > corner(best) ? button : best), 'position');
})())JS";

// Once in a page; it goes on by itself, since the site brings its bars back.
constexpr std::string_view hide_again = R"JS(
const hide = (element, property, value) => element.style.setProperty(property, value, 'important');
for (const text of document.querySelectorAll('div, span, p')) {
  if (text.children.length > 3 || text.textContent.trim().length > 60 || !joined.test(text.textContent) || onSlide(text)) continue;
  let notice = null;
  for (let at = text; at && at !== document.body; at = at.parentElement) {
    if (!/fixed|absolute/.test(getComputedStyle(at).position)) continue;
    notice = at;
    if (box(at).width < innerWidth * 0.6) break;
  }
  if (notice && !holdsMiddle(notice)) hide(notice, 'opacity', '0');
}
for (const button of buttons.filter(inBand)) {
  let bar = null;
  for (let at = button; at && at !== document.body && !holdsMiddle(at); at = at.parentElement) {
    if (box(at).width >= innerWidth * 0.6 && box(at).height >= 8 && box(at).height <= innerHeight * 0.25) bar = at;
  }
  const gone = bar || button;
  if (holdsMiddle(gone) || gone.style.opacity === '0') continue;
  hide(gone, 'opacity', '0');
  hide(gone, 'pointer-events', 'none');
}
hide(document.documentElement, 'cursor', 'none');
})())JS";
// Plain statements that neither open nor close a function, so they can stand before the repeated
// step. The id keeps the style sheet from being added twice. As a rule of the page it also covers
// regions that the site adds later, and body is left out because a body marked as a live region
// would make the whole page invisible.
constexpr std::string_view hide_live_regions = R"JS(
if (!document.getElementById('zuno-hide-css')) {
  const style = document.createElement('style');
  style.id = 'zuno-hide-css';
  style.textContent = '[aria-live]:not(body),[role="status"],[role="alert"],[role="log"]{opacity:0!important;pointer-events:none!important}';
  (document.head || document.documentElement).append(style);
}
)JS";

// Only buttons in the top or bottom fifth of the window count. One is hidden when it or any
// ancestor is hidden, not displayed or has an opacity below 0.05, so a bar made transparent by
// hide_again covers the buttons inside it. Without a button in those bands the answer is 'hidden'.
constexpr std::string_view any_seen = R"JS(
const isHidden = (element) => {
  const {visibility, display, opacity} = getComputedStyle(element);
  return visibility === 'hidden' || display === 'none' || opacity < 0.05;
};
return buttons.filter(inBand).some((button) => {
  for (let at = button; at; at = at.parentElement) if (isHidden(at)) return false;
  return true;
}) ? 'visible' : 'hidden';
})())JS";

// "24 / 7" may stand on a slide: the counter lies below it.
constexpr std::string_view counter = R"JS(
const counters = [...document.querySelectorAll('body *')]
  .filter((element) => !element.children.length && /^\d+\s*\/\s*\d+$/.test(element.textContent.trim()) && !onSlide(element))
  .sort((a, b) => box(b).bottom - box(a).bottom);
return counters.length ? counters[0].textContent.split('/')[0].trim() : '';
})())JS";

// Reads the page and changes nothing. An element is told by its tag, the first 30 characters of
// its class, its rounded box, opacity, visibility and stacking order. At most six elements of the
// middle and two counters are listed. The object is turned into a string because ask() passes on
// text only.
constexpr std::string_view probe = R"JS(
const name = (element) => {
  if (!element) return null;
  const {opacity, visibility, zIndex} = getComputedStyle(element), {x, y, width, height} = box(element);
  const place = [x, y, width, height].map(Math.round).join(' ');
  return element.tagName + ' ' + String(element.className).slice(0, 30) + ' ' + place + ' ' + opacity + ' ' + visibility + ' ' + zIndex;
};
const leaves = [...document.querySelectorAll('body *')].filter((element) => !element.children.length);
const dull = ['Download page', 'Copy link to this page', 'Page options'];
return JSON.stringify({
  fullscreen: Boolean(document.fullscreenElement), fsEl: name(document.fullscreenElement), center: middle.slice(0, 6).map(name),
  viewport: innerWidth + 'x' + innerHeight, screen: screen.width + 'x' + screen.height,
  pos: leaves.map((leaf) => leaf.textContent.trim()).filter((text) => /^\d+\s*\/\s*\d+$/.test(text)).slice(0, 2),
  buttons: buttons.map(label).filter((text) => text && !dull.includes(text)),
});
})())JS";

std::string ask(const std::string& label, std::string_view question) {
  // A failed evaluation and a result that is not text both become an empty string, so callers
  // cannot tell a silent page from an empty answer.
  return evaluate_script(label, std::string(common).append(question)).value_or(Json()).text_or("");
}

}  // namespace

// The order of the tests in the script matters: a page being left, a presentation already on, a
// click less than 5 s old, a missing key, and only then a click. It prefers a button labelled as
// full screen. Otherwise it needs two or more buttons reaching into the lowest quarter, help
// aside, and takes the one furthest to the bottom right: right 900 and bottom 980 make 1880 and
// beat 500 and 980.
std::string ask_design_to_present(const std::string& label) { return ask(label, present); }

void hide_design_controls(const std::string& label) {
  // The flag lives in the page's window object. Calling again on the same page does nothing, while
  // a newly loaded page has no flag and gets the script afresh.
  std::string script = "(()=>{if(window.__zunoHide)return;";
  // `common` goes inside the step, so buttons and middle are collected anew on each run. For a
  // button in the bands, the step hides the outermost ancestor shaped like a bar, or the button
  // alone if there is none. In a window of 1920 x 1080 a bar is at least 1152 wide and between 8
  // and 270 high. Whatever contains an element at the middle is spared, since hiding it would take
  // the design away too.
  script.append(hide_live_regions).append("const step=()=>").append(common).append(hide_again);
  // The step runs once at once, then every 300 ms; the timer's number serves as the flag.
  run_script(label, script + ";step();window.__zunoHide=setInterval(step,300)})()");
}

// A page that does not answer counts as still showing controls, so the caller keeps trying and
// does not take silence for success.
bool has_design_controls(const std::string& label) { return ask(label, any_seen) != "hidden"; }

// Of several counters outside the slide the lowest one wins, and the part before the slash is
// answered: "3 / 12" gives "3".
std::string design_page_number(const std::string& label) { return ask(label, counter); }

std::string describe_design_page(const std::string& label) { return ask(label, probe); }

}  // namespace zuno
