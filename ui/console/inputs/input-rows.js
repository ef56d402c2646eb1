// The lower area shows whole rows of inputs: as many as there are, while Preview and Program can still be judged. A
// height set by hand holds. Below the last row stands how many more inputs there are.

import { addTexts, t } from '../../shared/i18n.js';
import { $, LS, S, setClass, setHidden, setText, when } from '../common/core.js';
import { listRoom, rootSize, tiles, tileSize } from './input-tiles.js';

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

// How high the list can be while the pictures of Preview and Program keep a height of 180 pixels. Room for one banner is
// kept besides, or CUT would move under the mouse when it comes; "More room" takes that, too.
function mostRoom(expanded) {
  const stage = document.querySelector('.stage').offsetHeight, banners = $('banners').offsetHeight;
  const margin = parseFloat(getComputedStyle($('banners')).marginTop), banner = 3.2 * rootSize() + margin;
  // With the two lines that a low stage has around a picture; and the page gives it 24rem in any case.
  const least = Math.max(180 + 6.2 * rootSize(), 24 * rootSize() - margin);
  return listRoom() + stage - least - (expanded || banners ? 0 : banner) - 4;  // all these heights are rounded
}

// Everything that makes the area higher or lower in the end asks here.
export function fitRows() {
  const list = $('cueList'), page = document.querySelector('.page'), line = 1.8 * rootSize();
  const byHand = LS.get('split.bottom'), isTiles = !list.hidden && tileSize() !== 'list';
  setClass(page, 'rows', isTiles);
  if (list.hidden) return setHidden($('btnExpand'), false);
  rows = measureRows();
  const { columns, row, gap, pad } = rows;
  const heightOf = count => Math.ceil(count / columns) * (row + gap) - gap + 2 * pad;
  const fitting = room => Math.max(1, Math.floor((room - 2 * pad + gap) / (row + gap)));

  // A filter moves nothing on the stage. The compact list is chosen to save room.
  const count = S.show.cues.length, all = heightOf(count);
  const within = room => all <= room ? all : heightOf(fitting(room - line) * columns) + line;
  const usual = count && isTiles ? within(mostRoom(false)) : 0, most = count && isTiles ? within(mostRoom(true)) : 0;
  const area = $('inputsPanel').parentNode, around = area.offsetHeight + parseFloat(getComputedStyle(area).marginTop) - listRoom();
  const wanted = LS.get('expanded') === '1' ? most : usual;
  page.style.setProperty('--rows', (wanted ? Math.ceil(around + wanted) : 0) + 'px');
  setHidden($('btnExpand'), isTiles && !byHand && most <= usual);

  const room = listRoom(), areAllSeen = heightOf(countInputs()) <= room;
  rows.shown = fitting(room - (areAllSeen ? 0 : line));
  // The tile for adding stands behind the last input.
  const whole = byHand || heightOf(countInputs() + 1) <= room;
  list.style.maxHeight = whole ? '' : Math.ceil(heightOf(rows.shown * columns)) + 'px';
  setHidden($('moreInputs'), areAllSeen);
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
