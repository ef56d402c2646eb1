// The list of inputs, as tiles with pictures and buttons or as a compact list. A show can hold hundreds: only the
// tiles that changed are built anew, and those out of sight are laid out once there is time.

import { addTexts, I18N, t } from '../../shared/i18n.js';
import { icon } from '../../icons/icons.js';
import { $, el, LS, S, setClass, setHidden, setText, showActions, when } from '../common/core.js';
import { isTitle } from '../titles/titles.js';
import { CATEGORY_COLOURS, kindTag } from './input-look.js';
import { markCues } from './input-marks.js';
import { fillPicture } from './input-pictures.js';
import { fitRows } from './input-rows.js';
import { automaticSize, setTiles, tiles, tileSize } from './input-tiles.js';

let tileForms = {};
function tileForm(list) {
  const name = list ? 'list' : 'tile';
  if (tileForms[name]) return tileForms[name].cloneNode(true);
  const button = (kind, content, slot) => el('button', { class: kind, tabindex: -1, 'data-slot': slot }, content);
  const overlays = first => [0, 1, 2, 3].map(i => button('tovl', String(first + i + 1), first + i));
  const part = name => el('span', { class: name });
  tileForms[name] = list
    ? el(
        'div',
        { class: 'tile', draggable: 'true', tabindex: -1 },
        part('num'),
        part('kind'),
        part('name'),
        part('sub'),
        part('onair'),
        el('i', { class: 'health' }),
        button('tset', icon('settings')),
      )
    : el(
        'div',
        { class: 'tile', draggable: 'true', tabindex: -1 },
        el('header', {}, part('num'), part('name'), part('onair'), part('kind'), button('tdel', icon('close'))),
        el(
          'div',
          { class: 'screen' },
          el('div', { class: 'picture' }),
          el('div', { class: 'status' }, el('i', { class: 'health' }), part('sub')),
        ),
        el(
          'div',
          { class: 'keys' },
          overlays(0),
          button('tgo wide', 'GO'),
          button('tcut wide', 'CUT'),
          overlays(4),
          button('tplay', icon('play')),
          button('tloop', icon('loop')),
          button('taudio', icon('sound')),
          button('tview', icon('view')),
          button('tset', icon('settings')),
        ),
      );
  return tileForms[name].cloneNode(true);
}

// Everything a tile shows that comes from the show.
function tileKey(cue, index, list) {
  const { thumb, video } = S.thumbs[cue.id] ?? {};
  const layerPictures = [...cue.layers ?? [], ...cue.inputLayers ?? []].map(layer => S.thumbs[layer.cue]);
  return JSON.stringify([
    list,
    I18N.lang,
    index,
    cue.displayName,
    cue.kind,
    cue.source,
    cue.pageVersion,
    cue.health,
    cue.issues,
    cue.loopVideo,
    cue.muted,
    cue.opts,
    cue.list?.files.length,
    cue.layers,
    cue.inputLayers,
    cue.layout,
    cue.camera,
    cue.iso,
    thumb,
    video,
    layerPictures,
  ]);
}

// Names of a series differ in their last letters: a long one is shortened before them.
function nameParts(name) {
  const letters = [...name], end = letters.length > 14 ? 5 : 0;
  return [el('span', {}, letters.slice(0, letters.length - end).join('')), end > 0 && el('b', {}, letters.slice(-end).join(''))]
    .filter(Boolean);
}

function buildTile(cue, index, list, withPicture = true) {
  const tile = tileForm(list), find = name => tile.querySelector('.' + name);
  tile.dataset.id = cue.id;
  if (cue.opts?.color) {
    tile.classList.add('cat');
    tile.style.setProperty('--cat', cue.opts.color);
  }
  find('num').textContent = index + 1;
  find('name').replaceChildren(...nameParts(cue.displayName));
  find('name').title = cue.displayName;
  find('kind').textContent = kindTag(cue);
  const health = find('health');
  health.classList.add(cue.health ?? 'Unknown');
  health.title = (cue.issues ?? []).join('\n');
  find('tset').title = t('ctx.settings');
  if (!list) {
    const sounds = ['Video', 'Stream'].includes(cue.kind), video = cue.kind === 'Video';
    find('tdel').title = t('tile.remove.title');
    find('tcut').title = t('in.cut.title');
    find('tplay').title = t('tile.play.title');
    find('tloop').title = t('vbar.loopCue.title');
    find('taudio').title = t('tile.audio.title');
    find('tview').title = t('tile.view.title');
    find('tloop').classList.toggle('on', Boolean(cue.loopVideo));
    find('taudio').classList.toggle('on', !cue.muted);
    if (cue.muted) find('taudio').replaceChildren(icon('muted'));
    for (const [name, shown] of [
      ['tplay', video],
      ['tloop', video],
      ['taudio', sounds],
    ])
      find(name).classList.toggle('none', !shown);
    if (withPicture) fillPicture(find('picture'), cue);
  }
  return tile;
}

// A frame loads anew when it is moved. So the tile of a title whose look is the same keeps its picture, whose texts
// follow by themselves, and takes over all that stands around it.
function titleLook(cue, list) {
  return list || !isTitle(cue) ? '' : JSON.stringify([cue.inputLayers, cue.layout]) + ZunoTitle.shape(cue.title);
}

function renewAroundPicture(tile, next) {
  for (const part of ['header', '.status', '.keys']) tile.querySelector(part).replaceWith(next.querySelector(part));
  tile.className = next.className;
  tile.style.cssText = next.style.cssText;
  return tile;
}

let rowsFor = '';
export function renderCues() {
  automaticSize(true);
  const root = $('cueList'), size = tileSize(), list = size === 'list', cues = S.show.cues;
  const name = 'cuelist ' + (list ? 'list' : 'tiles size-' + size);
  if (root.className !== name) root.className = name;
  setText($('cueCount'), cues.length ? `(${cues.length})` : '');
  // Another show comes with inputs of its own: none of those before is left.
  const added = cues.some(cue => tiles.has(cue.id)) ? cues.filter(cue => !tiles.has(cue.id)) : [];
  let filter = drawCategories();
  if (filter && added.some(cue => cue.opts?.color !== filter)) {
    LS.set('catFilter', '');
    filter = drawCategories();
  }

  const focused = document.activeElement?.dataset?.id, next = new Map(), order = [], built = new Set();
  cues.forEach((cue, index) => {
    const key = tileKey(cue, index, list);
    let tile = tiles.get(cue.id);
    if (tile?.drawnFor !== key) {
      const settled = tile?.classList.contains('settled'), look = titleLook(cue, list);
      tile = look && tile?.look === look
        ? renewAroundPicture(tile, buildTile(cue, index, list, false))
        : buildTile(cue, index, list);
      tile.drawnFor = key;
      tile.look = look;
      setClass(tile, 'settled', settled);
      built.add(cue.id);
    }
    setHidden(tile, filter && cue.opts?.color !== filter);
    next.set(cue.id, tile);
    order.push(tile);
  });
  for (const [id, tile] of tiles) {
    if (next.get(id) === tile) continue;
    ZunoPicture.clear(tile.querySelector('.picture') ?? tile);
    tile.remove();
  }
  setTiles(next);
  if (!cues.length) order.push(firstSteps());
  else if (!list) order.push(addTile());

  // Only what changed its place or is new is touched.
  let at = root.firstChild;
  for (const node of order) {
    if (at && at !== node && at.nextSibling === node) {  // the tile before it has moved away
      at.remove();
      at = node;
    }
    if (node === at) at = at.nextSibling;
    else root.insertBefore(node, at);
  }
  while (at) {
    const gone = at;
    at = at.nextSibling;
    gone.remove();
  }
  if (!root.querySelector('.tile[tabindex="0"]')) {
    const first = order.find(tile => tile.dataset.id && !tile.hidden);
    if (first) first.tabIndex = 0;
  }
  if (focused) tiles.get(focused)?.focus({ preventScroll: true });
  // Laying out the page costs: the size of the list and of the window are watched where they change.
  const shown = [size, order.filter(tile => !tile.hidden).length].join();
  if (shown !== rowsFor) fitRows();
  rowsFor = shown;
  // The operator sees what was just added: of many the first, and as many more as there is room for.
  if (added.length) for (const cue of [added.at(-1), added[0]]) tiles.get(cue.id).scrollIntoView({ block: 'nearest' });
  drawSizes(size);
  markCues(built);
  settling ||= requestIdleCallback(settleTiles, { timeout: 1000 });
}

// Tiles that are laid out and painted beforehand scroll smoothly. A few at a time: the operator comes first.
export let settling = 0;
function settleTiles(idle) {
  const waiting = $('cueList').querySelectorAll('.tile:not(.settled)');
  let done = 0;
  while (done < waiting.length && done < 12 && (done === 0 || idle.timeRemaining() > 4))
    waiting[done++].classList.add('settled');
  settling = done < waiting.length ? requestIdleCallback(settleTiles, { timeout: 1000 }) : 0;
}

// --- Pictures arrive in the background ---

let thumbRun = 0;
async function pollThumbs() {
  const run = ++thumbRun;
  for (let tries = 0; tries < 60 && run === thumbRun; tries++) {
    const answer = await invoke('cue_thumbs', {}).catch(() => null);
    if (run !== thumbRun) return;
    if (answer) {
      const before = JSON.stringify(S.thumbs);
      S.thumbs = Object.fromEntries(answer.map(({ id, thumb, video }) => [id, { thumb, video }]));
      if (JSON.stringify(S.thumbs) !== before) renderCues();
    }
    const hasPicture = ({ kind, title, list }) =>
      ['Image', 'PowerPoint', 'Pdf'].includes(kind) || (kind === 'Video' && !list) || title?.template === 'sequence';
    const isMissing = cue => cue.source && hasPicture(cue) && !S.thumbs[cue.id]?.thumb && !S.thumbs[cue.id]?.video;
    if (!S.show.cues.some(isMissing)) return;
    await new Promise(done => setTimeout(done, 3000));
  }
}

when('show', renderCues);
when('show', pollThumbs);

// --- Around the tiles ---

let addTileNode = null;
function addTile() {
  addTileNode ??= el(
    'button',
    {
      class: 'tile add',
      onclick: event => {
        event.stopPropagation();
        showActions.addInput();
      },
    },
    icon('plus'),
    el('span'),
  );
  setText(addTileNode.lastChild, t('ai2.title'));
  return addTileNode;
}

function firstSteps() {
  const step = (number, text) => el('li', {}, el('b', {}, number), text);
  return el('div', { class: 'first-steps' },
    el('ol', {}, step('1', t('in.empty.add')), step('2', t('in.empty.preview')), step('3', t('in.empty.take'))),
    el('div', { class: 'actions' }, el('button', { class: 'accent', onclick: () => showActions.addInput() }, t('in.add')),
      el('button', { onclick: () => showActions.open() }, t('top.open.title'))));
}

function drawSizes(size) {
  const wanted = LS.get('tileSize', 'auto');
  for (const button of $('tileSize').children) {
    setClass(button, 'on', button.dataset.size === wanted);
    setClass(button, 'eff', button.dataset.size === size);
  }
}

// Draws the category filter and gives the colour that is chosen.
function drawCategories() {
  const used = CATEGORY_COLOURS.filter(colour => S.show.cues.some(cue => cue.opts?.color === colour));
  let filter = LS.get('catFilter');
  if (filter && !used.includes(filter)) LS.set('catFilter', filter = '');
  const choose = colour => {
    LS.set('catFilter', colour);
    renderCues();
  };
  const bar = $('catFilter'), key = filter + used + I18N.lang;
  if (bar.drawnFor !== key) {
    bar.drawnFor = key;
    bar.replaceChildren(
      ...(!used.length
        ? []
        : [
            el('button', { class: 'cat-all' + (filter ? '' : ' on'), onclick: () => choose('') }, t('gen.all')),
            ...used.map((colour, i) =>
              el('button', {
                class: 'cat-chip' + (filter === colour ? ' on' : ''),
                style: '--cat:' + colour,
                'aria-label': t('gen.color') + ' ' + (i + 1),
                onclick: () => choose(colour),
              }),
            ),
          ]),
    );
  }
  return filter;
}

addTexts({
  'vbar.loopCue.title': ['Loop this input', 'Lặp lại input này'],
  'in.tab': ['INPUTS', 'INPUT'],
  'in.slides': ['SLIDES', 'SLIDE'],
  'in.add': ['+ Add Input', '+ Thêm input'],
  'in.add.title': ['Add files, a camera, a web page and more', 'Thêm tệp, camera, trang web và các loại khác'],
  'in.size.title': ['Size of the tiles', 'Cỡ ô'],
  'in.auto.title': ['Choose the size by the window', 'Tự chọn cỡ theo cửa sổ'],
  'in.list.title': ['List', 'Danh sách'],
  'in.expand': ['More room', 'Rộng hơn'],
  'in.expand.title': ['More room for the inputs', 'Mở rộng vùng input'],
  'in.cut.title': ['Straight to Program with a cut', 'Cắt thẳng lên Program'],
  'in.empty.add': ['Add inputs, or drop files anywhere in this window', 'Thêm input, hoặc thả tệp vào cửa sổ này'],
  'in.empty.preview': [
    'Click an input: it loads into Preview, only you see it',
    'Nhấp một input: nó vào Preview, chỉ bạn thấy',
  ],
  'in.empty.take': [
    'CUT or FADE sends it to Program, for the audience',
    'CUT hoặc FADE đưa nó lên Program cho khán giả',
  ],
  'tile.play.title': ['Play or pause', 'Phát hoặc dừng'],
  'tile.audio.title': ['Sound on or off', 'Bật hoặc tắt tiếng'],
  'tile.view.title': ['Show it large; a click closes it', 'Xem lớn; nhấp để đóng'],
  'tile.remove.title': ['Remove input', 'Xóa input'],
  'gen.all': ['All', 'Tất cả'],
});
