// Floating menus: an input's own, and any other list of choices. A menu stays inside the window, opens submenus
// on hover, and can be used with the keyboard.

import { icon } from '../../icons/icons.js';
import { clamp, el, when } from './core.js';
import { tabbed } from './dialogs.js';
import { reportTiles } from './tile-places.js';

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

when('start', () => {
  document.addEventListener('pointerdown', event => { if (!event.target.closest?.('.ctxmenu')) closeCueMenu(); }, true);
  addEventListener('blur', closeCueMenu);
  addEventListener('resize', closeCueMenu);
});
