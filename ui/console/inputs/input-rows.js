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
  const list = $('cueList'), line = 1.8 * rootSize();
  if (list.hidden) return;
  rows = measureRows();
  const { columns, row, gap, pad } = rows;
  const heightOf = count => Math.ceil(count / columns) * (row + gap) - gap + 2 * pad;
  const fitting = room => Math.max(1, Math.floor((room - 2 * pad + gap) / (row + gap)));

  // A filter moves nothing on the stage. The compact list is chosen to save room.
  const count = S.show.cues.length, most = mostRoom();
  const wanted = !count || tileSize() === 'list' ? 0
    : heightOf(count) <= most ? heightOf(count) : heightOf(fitting(most - line) * columns) + line;
  const around = $('inputsPanel').parentNode.offsetHeight + 0.6 * rootSize() - listRoom();
  document.querySelector('.page').style.setProperty('--rows', (wanted ? Math.ceil(around + wanted) : 0) + 'px');

  // Where the rows take as much as "More room" would give, as in layout.css, it has nothing to do.
  const share = innerHeight * (innerHeight > 950 ? 0.5 : 0.48);
  setHidden($('btnExpand'), !LS.get('split.bottom') && around + wanted >= share);

  const room = listRoom(), all = heightOf(countInputs()) <= room;
  rows.shown = fitting(room - (all ? 0 : line));
  // The tile for adding stands behind the last input.
  const whole = LS.get('split.bottom') || heightOf(countInputs() + 1) <= room;
  list.style.maxHeight = whole ? '' : Math.ceil(heightOf(rows.shown * columns)) + 'px';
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
