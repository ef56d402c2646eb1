// Floating menus: an input's own, and any other list of choices. A menu stays inside the window, opens submenus
// on hover, and can be used with the keyboard.

import { addTexts, t } from '../shared/i18n.js';
import { icon } from '../icons/icons.js';
import { clamp, el, menuEntries, onProgramAnywhere, S, when } from './core.js';
import { tabbed } from './dialogs.js';
import { call } from './commands.js';
import { quickCut, removeCue, selectPreview, updateCue } from './input-actions.js';
import { editCue } from './input-editor.js';
import { toggleOverlay } from './overlays.js';
import { reportTiles } from './program-picture.js';

// entries: {text, key, ticked, off, red, action, sub: [entries]} or null for a line.
let menuOpener = null;  // gets the keyboard back: without a focus, Enter would be the show's key for a take

export function openMenu(x, y, entries, head = '') {
  closeCueMenu();
  menuOpener = tabbed ? document.activeElement : null;
  buildMenu(entries, head, x, y, null);
  document.querySelector('.ctxmenu .ctx-item:not(:disabled)')?.focus({ preventScroll: true });
  reportTiles();
}

function buildMenu(entries, head, x, y, parent) {
  const menu = el('div', { class: 'ctxmenu', role: 'menu' }, head && el('div', { class: 'ctx-head' }, head));
  for (const entry of entries) {
    if (!entry) {
      menu.append(el('div', { class: 'ctx-line' }));
      continue;
    }
    const item = el(
      'button',
      {
        class: 'ctx-item' + (entry.sub ? ' has-sub' : '') + (entry.red ? ' red' : ''),
        role: 'menuitem',
        disabled: entry.off,
      },
      el('span', { class: 'tick' }, entry.ticked && icon('check')),
      el('span', { class: 'text' }, entry.text),
      entry.key && el('span', { class: 'key' }, entry.key),
      entry.sub && icon('right'),
    );
    const openSub = () => {
      closeBelow(menu);
      if (!entry.sub) return;
      item.classList.add('open');
      const box = item.getBoundingClientRect();
      menu.sub = buildMenu(entry.sub, '', box.right - 2, box.top - 5, item);
    };
    item.addEventListener('mouseenter', openSub);
    item.onclick = () => {
      if (entry.sub) {
        openSub();
        return menu.sub.querySelector('.ctx-item').focus();
      }
      closeCueMenu();
      entry.action();
    };
    menu.append(item);
  }
  menu.parentItem = parent;
  document.body.append(menu);
  const box = menu.getBoundingClientRect();
  let left = x;
  if (left + box.width > innerWidth - 4)
    left = parent ? parent.getBoundingClientRect().left - box.width + 2 : innerWidth - box.width - 4;
  menu.style.left = Math.max(4, left) + 'px';
  menu.style.top = clamp(y, 4, Math.max(4, innerHeight - box.height - 4)) + 'px';
  return menu;
}

function closeBelow(menu) {
  menu.querySelector('.open')?.classList.remove('open');
  if (!menu.sub) return;
  closeBelow(menu.sub);
  menu.sub.remove();
  menu.sub = null;
}

export function closeCueMenu() {
  const menus = document.querySelectorAll('.ctxmenu');
  if (!menus.length) return;
  for (const menu of menus) menu.remove();
  menuOpener?.focus({ preventScroll: true });
  menuOpener = null;
  reportTiles();
}

export function menuKey(event) {
  const menu = [...document.querySelectorAll('.ctxmenu')].pop();
  if (!menu) return false;
  const items = [...menu.querySelectorAll('.ctx-item:not(:disabled)')], at = items.indexOf(document.activeElement);
  if (event.key === 'Escape' || (event.key === 'ArrowLeft' && menu.parentItem)) {
    const parent = menu.parentItem;
    if (!parent) closeCueMenu();
    else {
      closeBelow(parent.closest('.ctxmenu'));
      parent.focus();
    }
  } else if (event.key === 'ArrowDown') items[(at + 1) % items.length]?.focus();
  else if (event.key === 'ArrowUp') items[(at - 1 + items.length) % items.length]?.focus();
  else if (event.key === 'ArrowRight' && items[at]?.classList.contains('has-sub')) items[at].click();
  else if (event.key === 'Enter' || event.key === ' ') items[at]?.click();
  else if (event.key === 'Tab') closeCueMenu();
  return true;
}

export function openCueMenu(cue, index, x, y) {
  const last = S.show.cues.length - 1, live = onProgramAnywhere(cue.id);
  const overlays = preview => Array.from({ length: 8 }, (_, slot) => {
    const held = S.output?.[preview ? 'overlaysPvw' : 'overlays']?.[slot];
    return {
      text: t('ctx.ovlSlot', { n: slot + 1 }) + (held && held.cueId !== cue.id ? ' · ' + held.name : ''),
      ticked: held?.cueId === cue.id, action: () => toggleOverlay(slot, preview, cue.id),
    };
  });
  const entries = [
    { text: t('ctx.preview'), action: () => selectPreview(cue.id) },
    { text: t('ctx.cut'), key: 'CUT', action: () => quickCut(cue.id, 'Cut') },
    { text: t('ctx.fade'), key: 'FADE', action: () => quickCut(cue.id, 'Fade') },
    null,
    { text: t('ctx.ovlPgm'), sub: overlays(false) },
    { text: t('ctx.ovlPvw'), sub: overlays(true) },
  ];
  if (cue.kind === 'Video')
    entries.push(null, {
      text: t('ctx.loop'),
      ticked: cue.loopVideo,
      action: () => updateCue(cue.id, { loopVideo: !cue.loopVideo }),
    });
  if (['Video', 'Stream', 'Canva'].includes(cue.kind))
    entries.push({ text: t('ctx.mute'), ticked: cue.muted, action: () => updateCue(cue.id, { muted: !cue.muted }) });
  entries.push(null,
    { text: t('ctx.moveTop'), off: index <= 0, action: () => call('move_cue', { id: cue.id, to: 0 }) },
    { text: t('ctx.moveBottom'), off: index >= last, action: () => call('move_cue', { id: cue.id, to: last }) },
    null,
    ...menuEntries.map(entryOf => entryOf(cue)).filter(Boolean),
    { text: t('ctx.settings'), key: t('ctx.dbl'), action: () => editCue(cue) },
    null,
    { text: t(live ? 'ctx.removeLive' : 'ctx.remove'), off: live, red: true, action: () => removeCue(cue) });
  openMenu(x, y, entries, index + 1 + '. ' + cue.displayName);
}

when('start', () => {
  document.addEventListener('pointerdown', event => { if (!event.target.closest?.('.ctxmenu')) closeCueMenu(); }, true);
  addEventListener('blur', closeCueMenu);
  addEventListener('resize', closeCueMenu);
});

addTexts({
  'ctx.preview': ['Preview', 'Preview'],
  'ctx.cut': ['Cut to Program', 'Cắt lên Program'],
  'ctx.fade': ['Fade to Program', 'Mờ dần lên Program'],
  'ctx.ovlPgm': ['Overlay on Program', 'Phủ lên Program'],
  'ctx.ovlPvw': ['Overlay on Preview', 'Phủ lên Preview'],
  'ctx.ovlSlot': ['Overlay {n}', 'Lớp phủ {n}'],
  'ctx.loop': ['Loop', 'Lặp lại'],
  'ctx.mute': ['Mute', 'Tắt tiếng'],
  'ctx.moveTop': ['Move to first', 'Đưa lên đầu'],
  'ctx.moveBottom': ['Move to last', 'Đưa xuống cuối'],
  'ctx.settings': ['Settings…', 'Cài đặt…'],
  'ctx.dbl': ['double-click', 'nhấp đúp'],
  'ctx.remove': ['Remove input', 'Xóa input'],
  'ctx.removeLive': ['Remove input (on Program - cannot remove)', 'Xóa input (đang trên Program - không thể xóa)'],
  'cam.menu': ['Camera and resolution…', 'Camera và độ phân giải…'],
});
