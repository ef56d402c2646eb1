// The lower area shows whole rows of inputs: as many as there are, while Preview and Program can still be judged. A
// height set by hand holds. Below the last row stands how many more inputs there are.

import { addTexts, t } from '../../shared/i18n.js';
import { $, LS, S, setHidden, setText, when } from '../common/core.js';
import { listRoom, mostRoom, rootSize, tiles, tileSize } from './input-tiles.js';

const countInputs = () => S.show.cues.filter(({ id }) => tiles.has(id) && !tiles.get(id).hidden).length;

// Of the tiles as they are laid out now.
function measureRows() {
  const style = getComputedStyle($('cueList')), pad = parseFloat(style.paddingTop);
  if (tileSize() === 'list') return { columns: 1, row: 2.8 * rootSize(), gap: 0, pad };
  const widths = style.gridTemplateColumns.split(' '), buttons = parseFloat(style.getPropertyValue('--btn'));
  const row = (parseFloat(widths[0]) - 4) * 9 / 16 + 4 + (2.2 + 2 * buttons) * rootSize();
  return { columns: widths.length, row, gap: parseFloat(style.rowGap), pad };
}

let rows = null;  // {columns, row, gap, pad, shown: rows that are seen at once}

export function fitRows() {
  const list = $('cueList'), byHand = LS.get('split.bottom'), line = 1.8 * rootSize();
  if (list.hidden) return;
  rows = measureRows();
  const { columns, row, gap, pad } = rows, needed = Math.ceil(countInputs() / columns);
  const heightOf = count => count * (row + gap) - gap + 2 * pad;
  const fitting = room => Math.max(1, Math.floor((room - 2 * pad + gap) / (row + gap)));

  // The list is chosen to save room.
  const room = mostRoom(), wanted = !needed || tileSize() === 'list' ? 0
    : heightOf(needed) <= room ? heightOf(needed) : heightOf(fitting(room - line)) + line;
  const around = $('inputsPanel').parentNode.offsetHeight + 0.6 * rootSize() - listRoom();
  document.querySelector('.page').style.setProperty('--rows', (wanted ? Math.ceil(around + wanted) : 0) + 'px');

  const all = heightOf(needed) <= listRoom();
  rows.shown = fitting(listRoom() - (all ? 0 : line));
  list.style.maxHeight = byHand ? '' : Math.ceil(heightOf(rows.shown)) + 'px';
  setHidden($('moreInputs'), all);
  countMore();
}

function countMore() {
  if (!rows || $('moreInputs').hidden) return;
  const passed = Math.round($('cueList').scrollTop / (rows.row + rows.gap));
  const more = countInputs() - (passed + rows.shown) * rows.columns;
  setText($('moreInputs'), more > 0 ? t('in.more', { n: more }) : t('in.first'));
}

when('start', () => {
  $('cueList').insertAdjacentHTML('afterend', '<button id="moreInputs" class="more-inputs" hidden></button>');
  $('cueList').addEventListener('scroll', countMore, { passive: true });
  $('moreInputs').onclick = () => {
    const list = $('cueList'), atEnd = list.scrollTop + list.clientHeight >= list.scrollHeight - 2;
    list.scrollTop = atEnd ? 0 : list.scrollTop + rows.shown * (rows.row + rows.gap);
  };
});
when('language', countMore);

addTexts({
  'in.more': ['{n} more inputs ▾', 'Còn {n} input nữa ▾'],
  'in.first': ['Back to the first ▴', 'Về đầu danh sách ▴'],
});
