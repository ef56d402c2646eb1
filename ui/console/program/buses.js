// The Preview and Program buses: names, states, messages, and the Preview picture.

import { addTexts, I18N, t } from '../../shared/i18n.js';
import { positionText } from '../../shared/position.js';
import { icon } from '../../icons/icons.js';
import {
  $, chName, clampInt, el, findCue, isCall, S, setClass, setDisabled, setHidden, setText, setTitle, showActions, shownSource,
  when,
} from '../common/core.js';
import { confirmBox } from '../common/dialogs.js';
import { call, cmd } from '../common/commands.js';
import { reportTiles } from '../common/tile-places.js';
import { emptyNote, noteWhileAway, remedyOf } from '../inputs/input-look.js';
import { cuePicture } from '../inputs/input-pictures.js';
import { drawMediaBars } from './media-bars.js';
import { isAtEnd, previewPlayer } from './preview-player.js';
import { animateTimes } from './video-times.js';

// The engine keeps a channel's last error for good. It is settled once something else went on air after it, and what failed
// in Preview is said there.
let lastErrors = {};  // channel -> the error, and what was on Program when it came
function openError() {
  const { ch, lastError, program, preview } = S.engine ?? {};
  if (!lastError) return null;
  const cue = program?.cue.id, ofPreview = preview?.info.error;
  if (lastErrors[ch]?.text !== lastError) {
    lastErrors[ch] = { text: lastError, cue, settled: Boolean(ofPreview && lastError.includes(ofPreview)) };
  }
  lastErrors[ch].settled ||= lastErrors[ch].cue !== cue;
  return lastErrors[ch].settled ? null : lastError;
}

function drawBus(side, bus) {
  const many = S.outputs.length > 1;
  setText($(side + 'Tag'), (side === 'pvw' ? 'PREVIEW' : 'PROGRAM') + (many ? ' · ' + chName(S.active) : ''));
  setText($(side + 'Name'), bus?.cue.displayName || '—');
  setTitle($(side + 'Name'), bus?.cue.displayName ?? '');
  const lastError = side === 'pgm' && !bus?.info.error ? openError() : null;
  const message = $(side + 'Msg');
  const lent = side === 'pvw' && S.engine?.cutBrings && t('pvw.lent', { name: findCue(S.engine.cutBrings)?.displayName ?? '' });
  const text = bus?.info.error || lastError || lent || (bus?.replaced && t('cue.replaced')) || bus?.info.warning || '';
  const position = bus ? positionText(bus) : '';
  setText($(side + 'Pos'), position === text ? '' : position);
  setText(message, text);
  setTitle(message, text);
  setClass(message, 'err', bus?.info.error || lastError);
}

function drawBuses() {
  const preview = S.engine?.preview, program = S.engine?.program;
  drawBus('pvw', preview);
  drawBus('pgm', program);

  const live = preview && preview.cue.kind !== 'PowerPoint';
  setText($('pvwCap'), !preview ? '' : t(live ? 'cap.dynamic' : 'cap.static'));
  setClass($('pvwCap'), 'live', live);
  const away = S.output?.lost || S.output?.released;
  setText($('pgmCap'), program ? t(away ? 'cap.away' : 'cap.live') : '');
  setClass($('pgmCap'), 'live', program && !away);
  setClass($('pgmBus'), 'live', program && !away);
  if (S.lastNextMs !== null && program?.render?.type === 'image' && program.render.path === S.lastNextPicture) {
    setText($('pgmPos'), positionText(program) + '  ·  ⏱ ' + S.lastNextMs + ' ms');
    setTitle($('pgmPos'), t('pos.nextTimer.title'));
  } else {
    setTitle($('pgmPos'), '');
  }

  const output = S.output, curtain = output?.curtain ?? 'None';
  const badges = [];
  if (output?.lost) badges.push(['lost', t('badge.lost')]);
  if (program?.info.inTransition) badges.push(['transition', t('badge.transition')]);
  if (curtain !== 'None') badges.push([curtain.toLowerCase(), curtain.toUpperCase()]);
  const box = $('pgmOverlay'), key = JSON.stringify(badges);
  if (box.drawn !== key) {
    box.drawn = key;
    box.className = 'badges';
    box.replaceChildren(...badges.map(([name, text]) => el('b', { class: name }, text)));
  }

  setHidden($('pgmEmpty'), program && !away);
  setText($('pgmEmpty'), t(!program ? 'pgm.empty' : output?.lost ? 'pgm.lost' : 'pgm.released'));
  setHidden($('chipPrep'), !S.preparing);
  setDisabled($('btnPlay'), !program?.info.supportsPlay);
  setHidden($('btnFallback'), !(program ?? preview)?.cue.fallbackVideo);
  setDisabled($('btnEnd'), !program);
  for (const id of ['pvwPrevItem', 'pvwNextItem']) setHidden($(id), !(preview?.info.itemCount > 1));
  const steps = preview?.info.supportsSteps && !preview.cue.title;
  for (const id of ['pvwPrevStep', 'pvwNextStep']) setHidden($(id), !steps);
  for (const button of document.querySelectorAll('.controls [data-cmd$=Step], .controls [data-cmd$=Item]')) {
    setDisabled(button, !program);
  }
  drawPreview();
  drawMediaBars();
}

// --- The Preview picture ---

// The layout as it stands in the show: the bus holds the copy made when the cue was loaded.
function currentLayout(cue) { return (findCue(cue.id) ?? cue).layout ?? null; }

let previewKey = '';
let previewRender = null;
export function dropPreviewPicture() { previewKey = ''; }

function drawPreview() {
  const root = $('pvwScreen'), bus = S.engine?.preview;
  setClass(root, 'slides', bus?.cue.kind === 'PowerPoint');
  const render = bus?.render ?? { type: 'none' };
  const key = bus
    ? ZunoPicture.keyOf(render) + bus.cue.id + bus.info.state + (bus.info.error ?? '') + conversionOf(bus)
    : 'none ' + I18N.lang;
  if (key !== previewKey) {
    previewKey = key;
    buildPreview(root, bus, render);
  } else if (render.type === 'multi' && JSON.stringify(render) !== JSON.stringify(previewRender)) {
    ZunoPicture.sync(root, render, previewRender);
  } else if (render.restart !== previewRender.restart) {
    startOver(bus.cue);
  }
  previewRender = render;
  if (bus) ZunoKey.apply(root, currentLayout(bus.cue));
}

// How far the copy is that Preview waits for.
function conversionOf(bus) {
  if (bus.info.state !== 'Error') return '';
  return (findCue(bus.cue.id)?.issues ?? []).map(remedyOf).find(text => text.endsWith('%')) ?? '';
}

// A click on the input in Preview starts it over. The player follows from its end only: elsewhere it may stand where
// the operator is about to set a mark.
function startOver(cue) {
  const player = previewPlayer();
  if (!isAtEnd(player, cue)) return;
  player.currentTime = cue.markIn || 0;
  animateTimes();
}

function buildPreview(root, bus, render) {
  const failed = bus?.info.state === 'Error';
  const seen = ZunoPicture.show(root, failed ? { type: 'none' } : render, { muted: true });
  if (!bus) return root.append(emptyNote(t('pvw.placeholder'), t('pvw.placeholder.more')));
  const conversion = conversionOf(bus);
  if (conversion) return root.append(emptyNote(t('pvw.converting'), conversion));
  if (failed) return root.append(emptyNote(t('pvw.loadFailed'), bus.info.error ?? '', true));
  // Its own window lies over this, but for when a menu or a dialog is open.
  if (isCall(bus.cue)) return root.append(emptyNote(bus.cue.displayName, t('pos.call')));
  if (findCue(bus.cue.id)?.title) return root.append(cuePicture(findCue(bus.cue.id)));
  if (render.type === 'browser') {
    return root.append(
      el(
        'div',
        { class: 'empty' },
        icon('web'),
        el('b', {}, t('kind.web')),
        el('span', { class: 'path' }, shownSource(render.url)),
        el('button', { onclick: () => call('open_canva_preview', { url: render.url }) }, t('pvw.openCanva')),
      ),
    );
  }
  if (!seen) {
    const loading = ['Loading', 'Idle'].includes(bus.info.state);
    return root.append(emptyNote(t(loading ? 'pos.loading' : 'pvw.rendering')));
  }
  const video = ZunoPicture.videoOf(root);
  if (render.type === 'video') video.addEventListener('loadedmetadata', () => animateTimes());
  if (render.type === 'camera') noteWhileAway(video, () => emptyNote(t('cam.failed'), video.dataset.camError ?? '', true));
}

// --- The places of both pictures ---

let screenRatio = 16 / 9;  // of the chosen screen's picture, and so of Preview

// Both are as large as the room around them allows.
function fitScreens() {
  for (const room of document.querySelectorAll('.screen-room')) {
    const box = room.getBoundingClientRect(), ratio = room.contains($('pvwScreen')) ? screenRatio : 16 / 9;
    const width = Math.floor(Math.min(box.width, box.height * ratio));
    room.style.setProperty('--fit-w', width + 'px');
    room.style.setProperty('--fit-scale', Math.max(width, width / ratio) / 1920);
  }
  if (S.ready) reportTiles();
}

// What is arranged for the audience is seen as the chosen screen shows it.
function followScreen() {
  if (!S.output) return;
  const { settings: { aspect, fit }, rect: [, , width, height] } = S.output, { style } = document.documentElement;
  const ratio = { R4x3: 4 / 3, R9x16: 9 / 16, Full: width / height }[aspect] || 16 / 9;
  style.setProperty('--screen-fit', fit === 'Fill' ? 'cover' : 'contain');
  if (ratio === screenRatio) return;
  screenRatio = ratio;
  style.setProperty('--screen-ratio', ratio);
  fitScreens();
}
when('outputs', followScreen);

// --- Step buttons of Preview ---

when('start', () => {
  listen('frame-shown', ({ label, key }) => {
    if (S.nextPress?.label !== label) return;
    const elapsed = Math.round(performance.now() - S.nextPress.at);
    S.nextPress = null;
    if (elapsed > 10000) return;  // the press turned no page, as on the last one: this picture is a later take
    S.lastNextMs = elapsed;
    S.lastNextPicture = key;
    drawBuses();
  });

  $('pvwPrevStep').onclick = () => cmd('preview_step', { forward: false });
  $('pvwNextStep').onclick = () => cmd('preview_step', { forward: true });

  const jump = program => {
    const index = clampInt($('jumpInput').value, 1, 100000, 0);
    if (!index || (program && !S.engine?.program)) return;
    cmd(program ? 'program_goto' : 'preview_goto', { index });
    $('jumpInput').blur();
  };
  $('jumpInput').onclick = () => $('jumpInput').select();  // typing replaces the last number
  $('jumpPvw').onclick = () => jump(false);
  $('jumpPgm').onclick = () => jump(true);
  $('jumpInput').onkeydown = event => {
    if (event.key === 'Enter') jump(event.ctrlKey);
  };

  const fit = new ResizeObserver(() => requestAnimationFrame(fitScreens));
  for (const room of document.querySelectorAll('.screen-room')) fit.observe(room);

  const stage = document.querySelector('.stage');
  new ResizeObserver(() => requestAnimationFrame(() => {
    const height = stage.clientHeight / parseFloat(getComputedStyle(document.documentElement).fontSize);
    setClass(stage, 'low', height < 37.8);
    setClass(stage, 'lower', height < 32);
    setClass(stage, 'lowest', height < 27);
  })).observe(stage);
});

when('engine', drawBuses);
when('show', drawPreview);

export async function endProgram() {
  const program = S.engine?.program;
  if (!program) return;
  const where = S.outputs.length > 1 ? t('end.where', { screen: chName(S.active) }) : '';
  const ch = S.active;
  if (await confirmBox(t('ctl.endProgram'), t('end.text', { name: program.cue.displayName, where }), t('end.ok'))) {
    await call('end_program', { ch });
  }
}
showActions.endProgram = endProgram;

addTexts({
  'chip.prep': ['Analyzing PowerPoint…', 'Đang phân tích PowerPoint…'],
  'pvw.lent': ['Goes on air by itself. CUT brings: {name}', 'Tự lên hình. CUT sẽ đưa: {name}'],
  'pvw.placeholder': ['Select a cue to preview', 'Chọn một cue để xem trước'],
  'pvw.placeholder.more': ['The audience does not see Preview', 'Khán giả không thấy Preview'],
  'pvw.loadFailed': ['Failed to load', 'Không nạp được'],
  'pvw.converting': ['Not ready yet: it appears here by itself', 'Chưa sẵn sàng: sẽ tự hiện ở đây'],
  'pvw.openCanva': ['Open Canva (preview / sign in)', 'Mở Canva (xem trước / đăng nhập)'],
  'pvw.rendering': ['Generating preview…', 'Đang tạo hình xem trước…'],
  'pgm.empty': ['Nothing on air', 'Chưa phát gì'],
  'pgm.lost': ['No monitor - Program keeps running', 'Không có màn hình - Program vẫn chạy'],
  'pgm.released': ['Fullscreen is off - Program keeps running', 'Fullscreen đang tắt - Program vẫn chạy'],
  'cap.live': ['LIVE', 'ĐANG PHÁT'],
  'cap.away': ['Off the screen', 'Không lên màn'],
  'cap.static': ['Static preview (thumbnail)', 'Xem trước tĩnh (ảnh nhỏ)'],
  'cap.dynamic': ['Live preview', 'Xem trước trực tiếp'],
  'badge.lost': ['SCREEN LOST', 'MẤT MÀN'],
  'badge.transition': ['TRANSITION', 'CHUYỂN CẢNH'],
  'pos.nextTimer.title': [
    '⏱ = time from pressing Next until the new page actually appeared on the output',
    '⏱ = thời gian từ lúc nhấn Tiếp đến khi trang mới thật sự hiện trên đầu ra',
  ],
  'nav.pvwPrevItem.title': ['Previous page in Preview', 'Trang trước trong Preview'],
  'nav.pvwNextItem.title': ['Next page in Preview', 'Trang sau trong Preview'],
  'nav.pvwPrevStep.title': ['Previous step in Preview', 'Bước trước trong Preview'],
  'nav.pvwNextStep.title': ['Next step in Preview', 'Bước tiếp trong Preview'],
  'ctl.prevItem': ['◀◀ Previous', '◀◀ Mục trước'],
  'ctl.prevStep': ['◀ Step back', '◀ Lùi bước'],
  'ctl.nextStep': ['Next step ▶', 'Bước tiếp ▶'],
  'ctl.nextItem': ['Next ▶▶', 'Mục sau ▶▶'],
  'ctl.jump.placeholder': ['Page', 'Trang'],
  'ctl.jump.title': [
    'Page to go to: Enter in Preview, Ctrl+Enter on Program',
    'Trang cần tới: Enter cho Preview, Ctrl+Enter cho Program',
  ],
  'ctl.jump.pvw': ['PVW', 'PVW'],
  'ctl.jump.pgm': ['PGM', 'PGM'],
  'ctl.play': ['Play / Pause', 'Phát / Dừng'],
  'ctl.fallback': ['Backup video', 'Video dự phòng'],
  'ctl.fallback.title': ['Play the backup video of the web page', 'Phát video dự phòng của trang web'],
  'ctl.endProgram': ['End Program', 'Kết thúc Program'],
  'end.text': ['End "{name}"{where} and go to black?', 'Kết thúc "{name}"{where} và chuyển sang màn đen?'],
  'end.where': [' on {screen}', ' trên {screen}'],
  'end.ok': ['End', 'Kết thúc'],
  'kind.web': ['Web page', 'Trang web'],
});
