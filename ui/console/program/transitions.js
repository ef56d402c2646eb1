// CUT, FADE, the four effect buttons, the curtains and the T-bar.

import { addTexts, t } from '../../shared/i18n.js';
import { $, clamp, el, LS, S, setClass, setDisabled, setText, setTitle, when } from '../common/core.js';
import { toast } from '../common/dialogs.js';
import { answering, cmd } from '../common/commands.js';
import { keyHint } from '../common/key-names.js';
import { openMenu } from '../common/menus.js';
import { pausePreviewPlayer } from './takes.js';

let EFFECTS = [
  ['Wipe', 'WIPE'],
  ['WipeDown', 'WIPE ↓'],
  ['Slide', 'SLIDE'],
  ['SlideUp', 'SLIDE ↑'],
  ['Zoom', 'ZOOM'],
  ['Fly', 'FLY'],
  ['CrossZoom', 'X-ZOOM'],
  ['Cube', 'CUBE'],
  ['Merge', 'MERGE'],
  ['Stinger', 'STINGER 1'],
  ['Stinger2', 'STINGER 2'],
];
export let TRANSITIONS = [['Cut', 'CUT'], ['Fade', 'FADE'], ...EFFECTS];

// The transitions behind the four effect buttons, as the operator chose them on this machine.
function effectChoice() {
  const standard = ['Wipe', 'Slide', 'Zoom', 'Stinger'];
  let stored = null;
  try { stored = JSON.parse(LS.get('tEff', 'null')); } catch { /* the standard four */ }
  if (!Array.isArray(stored) || stored.length !== 4) return standard;
  return stored.map((code, i) => EFFECTS.some(([known]) => known === code) ? code : EFFECTS[i][0]);
}

function take(transition) { return cmd('command', { cmd: 'Take', transition }); }

function buildEffects() {
  $('effects').replaceChildren(...effectChoice().map((code, i) => {
    const label = EFFECTS.find(([known]) => known === code)[1];
    return el('button', {
      'data-effect': code,
      onclick: () => take(code),
      oncontextmenu: event => chooseEffect(event, i),
    }, label);
  }));
  drawTransitions();
}

function chooseEffect(event, position) {
  event.preventDefault();
  const chosen = effectChoice();
  openMenu(event.clientX, event.clientY, EFFECTS.map(([code, label]) => ({
    text: label, ticked: chosen[position] === code,
    action: () => {
      chosen[position] = code;
      LS.set('tEff', JSON.stringify(chosen));
      buildEffects();
    },
  })));
}

export function previewReady() { return S.engine?.preview?.info.state === 'Ready'; }

export function drawTransitions() {
  // Requests under way only change the pointer: the engine takes everything in order, and a click on CUT must not be
  // lost because some other request happens to run.
  const busy = S.pending > 0, off = !previewReady(), settings = S.output?.settings ?? {};
  for (const button of [$('btnCut'), $('btnFade')]) {
    setDisabled(button, off);
    setClass(button, 'busy', busy);
  }
  const fades = settings.transition === 'Fade';
  setClass($('btnCut'), 'def', !fades);
  setClass($('btnFade'), 'def', fades);
  setTitle($('btnCut'), t('trans.cut.title') + (fades ? '' : keyHint('Take')));
  setTitle($('btnFade'), t('trans.fade.title') + (fades ? keyHint('Take') : ''));
  setText($('fadeMs'), (settings.fadeMs ?? 300) + ' ms');
  for (const button of $('effects').children) {
    const code = button.dataset.effect;
    const missing = (code === 'Stinger' && !settings.stinger) || (code === 'Stinger2' && !settings.stinger2);
    setDisabled(button, off || missing);
    setTitle(button, missing ? t('trans.noStinger') : t('trans.btn.title', { name: button.textContent }));
    setClass(button, 'busy', busy);
  }
  const curtain = S.output?.curtain ?? 'None';
  for (const name of ['Black', 'Hold', 'Still']) setClass($('btn' + name), 'on', curtain === name);
  setDisabled($('btnRestore'), curtain === 'None');
  followTbar();
}

when('engine', drawTransitions);

// --- T-bar ---

export let tbar = {
  value: 0,
  active: false,  // a manual transition is running
  done: false,    // it reached the end; the bar must come back to 0 first
  drag: false,
  grab: 0,        // from the pointer to the middle of the handle
  lent: false,    // something else is moved by it, see useTbar
  fader: '',      // the fader of a controller that moved it last
  label: '',      // the channel it stands for, by its window, and what the mix was begun with
  program: '',
  preview: '',
};
let leftMixes = {};  // window label -> {value, program, preview, fader} of channels that were left half way
let begun = {};      // window label -> how many mixes so far

function drawTbar(animate = false) {
  const node = $('tbar');
  setClass(node, 'anim', animate);
  setClass(node, 'live', tbar.value > 0);
  node.style.setProperty('--value', tbar.value + '%');
  node.style.setProperty('--at', tbar.value / 100);
  node.setAttribute('aria-valuenow', Math.round(tbar.value));
}

function sendTbar(phase, pos, ch = S.active) {
  return invoke('tbar', { ch, phase, pos }).catch(() => {});
}

// The newest position, as soon as the one before has arrived: a fader brings hundreds a second, also while the console is
// minimised and draws nothing.
let sending = false, sent = 0;
async function sendPosition() {
  if (sending) return;
  sending = true;
  while (tbar.active && sent !== tbar.value) await sendTbar('pos', (sent = tbar.value) / 100);
  sending = false;
}

// A fader cannot spring back as the bar does. Pulled back for the next picture, it moves nothing until it has been at 0,
// or the old picture would be on air again.
let spentFaders = new Map();  // fader -> whether it is, or the channel that was left with its mix half way, by its window

function springBack() {
  if (tbar.fader) spentFaders.set(tbar.fader, true);
  tbar.fader = '';
  tbar.value = 0;
  tbar.active = false;
  drawTbar(true);
}

function shownBy(bus) { return bus ? bus.cue.id + '|' + (bus.render?.path ?? '') : ''; }

function beginMix() {
  tbar.active = true;
  begun[tbar.label] = (begun[tbar.label] ?? 0) + 1;
  sent = 0;
  tbar.program = shownBy(S.engine.program);
  tbar.preview = shownBy(S.engine.preview);
  sendTbar('begin', 0);
}

// What happens to the channel while the bar stands half way. Another Program ends the mix; another Preview, or another
// page of Program, is mixed in its place. A channel that is left keeps its mix, and the bar finds it again.
function followTbar() {
  const label = S.output?.label ?? '';
  if (label !== tbar.label) {
    if (tbar.active) {
      leftMixes[tbar.label] = { value: tbar.value, program: tbar.program, preview: tbar.preview, fader: tbar.fader };
    }
    if (tbar.fader) spentFaders.set(tbar.fader, tbar.label);
    const { value = 0, program = '', preview = '', fader = '' } = leftMixes[label] ?? {};
    delete leftMixes[label];
    const goesOn = spentFaders.get(fader) === label;  // it has moved nothing else since
    if (goesOn) spentFaders.set(fader, false);
    Object.assign(tbar, { label, value, program, preview, fader: goesOn ? fader : '', active: value > 0, drag: false });
    drawTbar();
  }
  if (tbar.lent && !otherUse(null)) {
    tbar.lent = false;
    springBack();
  }
  if (!tbar.active) return;
  const program = shownBy(S.engine?.program);
  if (program.split('|')[0] !== tbar.program.split('|')[0]) {
    tbar.drag = false;
    sendTbar('cancel', 0);  // begun while the take was under way, the mix would stay on air
    return springBack();
  }
  if (!previewReady() || (program === tbar.program && shownBy(S.engine.preview) === tbar.preview)) return;
  beginMix();
  sendPosition();
}

// While something on air has another use for the bar, it mixes nothing. `use` gets the bar's value, or null when it is only
// asked, and says whether it wants the bar now.
let otherUse = () => false;
export function useTbar(use) { otherUse = use; }

function moveTbar(value) {
  if (!tbar.active && otherUse(value)) {
    tbar.value = value;
    tbar.lent = true;
    return drawTbar();
  }
  if (tbar.done) return;
  if (value > 0 && !tbar.active) {
    if (!previewReady()) {
      toast(t('tbar.noPreview'));
      tbar.drag = false;
      return springBack();
    }
    pausePreviewPlayer();  // the picture that is mixed in stands, and the take goes on from there
    beginMix();
  }
  if (!tbar.active) return;
  tbar.value = value;
  drawTbar();
  if (value >= 100) return finishTbar();
  if (value <= 0) {
    tbar.active = false;
    sendTbar('cancel', 0);
    return;
  }
  sendPosition();
}

async function finishTbar() {
  const ch = S.active, wanted = S.engine?.preview?.cue.id, { label } = tbar, mix = begun[label];
  tbar.active = false;
  tbar.done = true;
  setTimeout(() => {
    if (tbar.active) return;  // the bar has begun its next way already
    springBack();
    if (!tbar.drag) tbar.done = false;
  }, 250);
  sendTbar('pos', 1);
  // The take may be refused because Preview changed meanwhile. The mixed-in picture would then stay on air over
  // the old Program, so it is taken off again; not while its source still opens.
  const screen = () => S.chans.find(channel => channel.ch === ch);
  const onAir = () => screen()?.program?.cue.id === wanted;
  const taken = await cmd('command', { ch, cmd: 'Take', transition: 'Cut' }).then(() => true, () => false);
  for (let waited = 0; taken && !onAir() && (waited < 2000 || screen()?.coming === wanted); waited += 50)
    await new Promise(done => setTimeout(done, 50));
  if (!onAir() && mix === begun[label]) sendTbar('cancel', 0, ch);  // a newer mix is not this take's
}

// `fader` names the controller's fader that stands there; a function called from elsewhere has none.
export function onTbarSet({ pos, fader = '' }) {
  if (tbar.drag) throw new Error(t('tbar.held'));
  const value = clamp(Number(pos) || 0, 0, 100);
  // Touched for the first time, it may stand anywhere.
  const spent = spentFaders.get(fader) ?? (fader !== '' && value > 25);
  spentFaders.set(fader, value > 0 && spent);
  if (spent && !otherUse(null)) return;
  tbar.fader = value > 0 ? fader : '';
  if (value === 0 || tbar.value === 0) tbar.done = false;
  moveTbar(value);
  if (value > 0 && !tbar.active && !tbar.done && !tbar.lent) throw new Error(t('tbar.noPreview'));
}

function startTbar() {
  const node = $('tbar'), track = node.querySelector('.tbar-track');
  const valueAt = x => {
    const box = track.getBoundingClientRect();
    return clamp((x - box.left) / box.width * 100, 0, 100);
  };
  const follow = event => {
    const box = track.getBoundingClientRect();
    // Beyond either end the value is exactly the end's, wherever the handle was taken.
    moveTbar(event.clientX <= box.left ? 0 : event.clientX >= box.right ? 100 : valueAt(event.clientX - tbar.grab));
  };
  node.addEventListener('pointerdown', event => {
    if (event.button !== 0) return;
    node.setPointerCapture(event.pointerId);
    tbar.drag = true;
    tbar.done = false;
    const onHandle = event.target.classList.contains('tbar-handle');
    const handle = node.querySelector('.tbar-handle').getBoundingClientRect();
    tbar.grab = onHandle ? event.clientX - (handle.left + handle.width / 2) : 0;
    if (!onHandle) follow(event);
  });
  node.addEventListener('pointermove', event => { if (tbar.drag) follow(event); });
  for (const end of ['pointerup', 'pointercancel']) {
    node.addEventListener(end, () => {
      tbar.drag = false;
      if (tbar.value === 0) tbar.done = false;
      node.blur();  // End and the arrows belong to the show again
    });
  }
  node.addEventListener('transitionend', () => setClass(node, 'anim', false));
  node.addEventListener('keydown', event => {
    const steps = {
      ArrowRight: 5,
      ArrowUp: 5,
      ArrowLeft: -5,
      ArrowDown: -5,
      PageUp: 20,
      PageDown: -20,
      Home: -100,
      End: 100,
    };
    if (!steps[event.key]) return;
    event.preventDefault();
    if (event.repeat && !tbar.active && !tbar.lent) return;  // a held key begins no second mix
    moveTbar(clamp(tbar.value + steps[event.key], 0, 100));
  });
}

when('start', () => {
  $('btnCut').onclick = () => take('Cut');
  $('btnFade').onclick = () => take('Fade');
  buildEffects();
  startTbar();
  answering('tbar-set', onTbarSet);
});

// A mix that was half way when the console's page ended would stay on air with no bar to move it.
when('ready', () => S.outputs.forEach((output, ch) => sendTbar('cancel', 0, ch)));

addTexts({
  'trans.cut.title': ['Preview to Program at once', 'Đưa Preview lên Program ngay'],
  'trans.fade.title': ['Preview to Program with a fade', 'Đưa Preview lên Program với hiệu ứng mờ'],
  'trans.btn.title': [
    'Preview to Program with {name} (right-click: choose another)',
    'Đưa Preview lên Program với {name} (chuột phải: chọn hiệu ứng khác)',
  ],
  'trans.noStinger': [
    'Choose its video first: Settings, Screens, the button beside the screen',
    'Hãy chọn video trước: Cài đặt, Màn hình, nút bên cạnh màn',
  ],
  'tbar.title': ['T-bar: mix Preview into Program by hand', 'T-bar: trộn Preview vào Program bằng tay'],
  'tbar.held': ['The operator is moving the T-bar', 'Người điều khiển đang kéo T-bar'],
  'tbar.noPreview': ['Nothing ready in Preview', 'Preview chưa có gì sẵn sàng'],
  'curtain.black.title': ['Black on the screen; Program keeps running', 'Màn đen; Program vẫn chạy'],
  'curtain.hold.title': ['Freeze the picture the audience sees', 'Giữ nguyên hình khán giả đang thấy'],
  'curtain.still.title': [
    'Show the still image chosen in Settings; black when there is none',
    'Hiện ảnh tĩnh đã chọn trong Cài đặt; chưa chọn thì màn đen',
  ],
  'curtain.restore': ['RESTORE', 'TRỞ LẠI'],
  'curtain.restore.title': ['Back to Program', 'Trở lại Program'],
});
