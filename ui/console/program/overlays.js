// The eight overlay channels: their buttons, their pictures over Preview, and how they come and go.

import { addTexts, t } from '../../shared/i18n.js';
import { $, clampInt, el, fillSelect, S, setClass, setDisabled, setTitle, when } from '../common/core.js';
import { addDialog, openDialog, toast } from '../common/dialogs.js';
import { call } from '../common/commands.js';
import { followTitle } from '../titles/titles.js';

export function toggleOverlay(slot, preview, cueId) {
  return call('overlay_toggle', { ch: S.active, slot, preview, cueId });
}

// The input's item among the overlays on Program.
export function overlayOf(id) { return S.output?.overlays?.find(item => item?.cueId === id); }

export function overlayTip(slot) {
  const program = S.output?.overlays?.[slot], preview = S.output?.overlaysPvw?.[slot];
  let tip = t('ovl.btn.title', { n: slot + 1 }) + (program ? t('ovl.btn.lit') : '');
  if (program) tip += '\nPGM: ' + program.name;
  if (preview) tip += '\nPVW: ' + preview.name;
  return tip;
}

function drawOverlayGrid() {
  [...$('ovlGrid').children].forEach((button, slot) => {
    setClass(button, 'pgm', S.output?.overlays?.[slot]);
    setClass(button, 'pvw', S.output?.overlaysPvw?.[slot]);
    setTitle(button, overlayTip(slot));
  });
  setDisabled($('ovlOff'), !(S.output?.overlays ?? []).some(Boolean));
}
when('outputs', drawOverlayGrid);

when('start', () => {
  const press = (event, slot, preview) => {
    event.preventDefault();
    const used = S.output?.[preview ? 'overlaysPvw' : 'overlays']?.[slot];
    const cue = event.shiftKey ? null : S.engine?.preview?.cue.id ?? null;
    if (!cue && !used) return toast(t('ovl.pick'), true);
    toggleOverlay(slot, preview, cue);
  };
  $('ovlGrid').append(...Array.from({ length: 8 }, (_, slot) => el('button', {
    onclick: event => press(event, slot, false),
    oncontextmenu: event => press(event, slot, true),
  }, String(slot + 1))));
  $('ovlOff').onclick = () => call('overlay_clear', { ch: S.active });
  $('ovlFx').onclick = openOverlayFx;
});

// --- Overlays over the Preview picture ---

let previewOverlayKey = '[]';
function drawPreviewOverlays() {
  const slots = S.output?.overlaysPvw ?? [];
  const key = JSON.stringify(slots.map(item => item && [item.kind, item.src, item.layout, item.subs]));
  if (key === previewOverlayKey) return;
  previewOverlayKey = key;
  const root = $('pvwOverlays');
  ZunoPicture.clear(root);
  slots.forEach((item, slot) => {
    if (!item) return;
    const layer = el('div', { class: 'layer', style: 'z-index:' + (10 + slot) });
    root.append(layer);
    // A page from outside: it may run its scripts, but not reach into this page.
    // Without a colour scheme of its own, one that is see-through would lie on white.
    const frame = { sandbox: 'allow-scripts', tabindex: '-1', style: 'color-scheme:light' };
    ZunoPicture.show(layer, ZunoPicture.ofOverlay(item), { muted: true, frame });
    followTitle(layer.querySelector('iframe'), item.cueId);
    ZunoKey.apply(layer, item.layout ?? null);
  });
}

when('outputs', drawPreviewOverlays);

// --- Transitions of the overlay channels ---

let OVERLAY_KINDS = ['fade', 'cut', 'slide', 'slideup', 'zoom', 'wipe'];

export async function openOverlayFx() {
  const stored = S.show.overlayFx ?? [];
  $('ovlFxRows').replaceChildren(...Array.from({ length: 8 }, (_, slot) => {
    const { kind, ms } = stored[slot] ?? { kind: 'fade', ms: 300 };
    const select = el('select', { 'data-kind': slot });
    fillSelect(select, OVERLAY_KINDS.map(name => [name, t('ofx.' + name)]), kind);
    return el(
      'div',
      { class: 'ovl-row' },
      el('span', { class: 'dim' }, t('ctx.ovlSlot', { n: slot + 1 })),
      select,
      el('input', { type: 'number', min: 0, max: 3000, step: 50, value: ms, 'data-ms': slot }),
      el('span', { class: 'dim' }, 'ms'),
    );
  }));
  if (await openDialog('dlgOvlFx') !== 'ok') return;
  const rows = [...$('ovlFxRows').children];
  const fx = rows.map(row => ({
    kind: row.querySelector('select').value,
    ms: clampInt(row.querySelector('input').value, 0, 3000, 300),
  }));
  await call('overlay_fx_set', { fx });
  S.show.overlayFx = fx;
}

addDialog('dlgOvlFx', { title: 'ofx.title' }, `
  <div class="body form">
    <div id="ovlFxRows" class="form"></div>
    <p class="note" data-i18n="ofx.note"></p>
  </div>
`);

addTexts({
  'ovl.title': ['Overlays', 'Lớp phủ'],
  'ovl.off': ['OFF', 'TẮT'],
  'ovl.off.title': ['Take every overlay off Program', 'Gỡ mọi lớp phủ khỏi Program'],
  'ovl.pick': [
    'Select an image, video or web page in Preview first',
    'Hãy chọn ảnh, video hoặc trang web trong Preview trước',
  ],
  'ovl.btn.title': [
    'Preview input as overlay {n} on Program (right-click: on Preview, Shift: off)',
    'Phủ input ở Preview làm lớp {n} lên Program (chuột phải: lên Preview, Shift: gỡ)',
  ],
  'ovl.btn.lit': [
    '. A click puts the Preview input in its place: to take it off, hold Shift, or press the same number on its input',
    '. Nhấp sẽ thay bằng input ở Preview: để gỡ, giữ Shift khi nhấp, hoặc nhấn cùng số đó trên input của nó',
  ],
  'ofx.title': ['Overlay transitions', 'Chuyển cảnh của lớp phủ'],
  'ofx.note': [
    'How each overlay comes on and goes off, and how long it takes (0 to 3000 ms).',
    'Cách mỗi lớp phủ xuất hiện và biến mất, và thời gian của nó (0 đến 3000 ms).',
  ],
  'ofx.fade': ['Fade', 'Mờ dần'],
  'ofx.cut': ['Cut', 'Cắt'],
  'ofx.slide': ['Slide', 'Trượt ngang'],
  'ofx.slideup': ['Slide up', 'Trượt lên'],
  'ofx.zoom': ['Zoom', 'Phóng'],
  'ofx.wipe': ['Wipe', 'Quét'],
});
