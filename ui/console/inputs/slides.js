// The pages of the document in Preview or on Program, and which of the two views the panel shows.

import { addTexts, I18N, t } from '../../shared/i18n.js';
import { $, clamp, el, LS, S, setClass, setHidden, setText, setTitle, when } from '../common/core.js';
import { cmd } from '../common/commands.js';
import { reportTiles } from '../common/tile-places.js';
import { emptyNote } from './input-look.js';
import { showSmall } from './input-pictures.js';
import { fitRows } from './input-rows.js';
import { tileSize } from './input-tiles.js';

export function applyView() {
  const slides = LS.get('view', 'inputs') === 'slides', expanded = LS.get('expanded') === '1';
  for (const button of document.querySelectorAll('[data-view]')) {
    setClass(button, 'on', (button.dataset.view === 'slides') === slides);
    button.setAttribute('aria-selected', (button.dataset.view === 'slides') === slides);
  }
  for (const button of document.querySelectorAll('[data-thumbs]'))
    setClass(button, 'on', button.dataset.thumbs === S.thumbTab);
  setHidden($('cueList'), slides);
  setHidden($('thumbGrid'), !slides);
  setHidden($('slideTabs'), !slides);
  setHidden($('catFilter'), slides);
  setHidden($('tileSize').querySelector('[data-size=list]'), slides);
  setText($('thumbHint'), t(!slides ? 'in.hint' : S.thumbTab === 'pvw' ? 'thumbs.hintPvw' : 'thumbs.hintPgm'));
  setTitle($('thumbHint'), $('thumbHint').textContent);
  const size = tileSize(), name = 'thumb-grid size-' + (size === 'list' ? 'm' : size);
  if ($('thumbGrid').className !== name) $('thumbGrid').className = name;
  setClass(document.body, 'expanded', expanded);
  setClass($('btnExpand'), 'on', expanded);
  fitRows();
  drawSlides();
}
when('language', applyView);

let slidesKey = '', listKey = '', shownPages = [], shownPage = 0;
function drawSlides() {
  const grid = $('thumbGrid');
  if (grid.hidden) return;
  const preview = S.engine?.preview,
    program = S.engine?.program,
    tab = S.thumbTab,
    bus = tab === 'pvw' ? preview : program;
  const same = preview && program && preview.cue.id === program.cue.id;
  const onProgram = program && (tab === 'pgm' || same) ? program.info.itemIndex : 0;
  const onPreview = preview && tab === 'pvw' ? preview.info.itemIndex : 0;
  const pages = bus?.info.thumbnails ?? [], steps = bus?.info.stepCounts ?? [];
  const list = JSON.stringify([I18N.lang, tab, bus?.cue.id, pages.length, steps]);
  const key = list + JSON.stringify([pages, onProgram, onPreview]);
  if (key === slidesKey) return;
  slidesKey = key;
  // While pictures are being made they come one by one. The tiles stay: a click on one that goes would be lost.
  const isNew = list !== listKey;
  if (isNew) {
    listKey = list;
    shownPages = [];
    grid.replaceChildren(...pages.map((_, i) => slideTile(i + 1, steps[i] ?? 0)));
  }
  if (!pages.length) {
    return grid.replaceChildren(emptyNote(t(bus ? 'thumbs.noList' : 'thumbs.noSource'), t('thumbs.inputs')));
  }
  pages.forEach((page, i) => {
    const thumb = grid.children[i];
    if (page !== shownPages[i]) showPage(thumb.querySelector('.picture'), page, bus.cue);
    setClass(thumb, 'cur-pvw', i + 1 === onPreview);
    setClass(thumb, 'cur-pgm', i + 1 === onProgram);
  });
  shownPages = pages;
  const current = tab === 'pvw' ? onPreview : onProgram;
  if (isNew || current !== shownPage) grid.children[current - 1]?.scrollIntoView({ block: 'nearest' });
  shownPage = current;
}

function slideTile(index, steps) {
  return el(
    'button',
    { class: 'thumb', 'data-index': index },
    el('div', { class: 'screen' }, el('div', { class: 'picture' })),
    el('span', { class: 'num' }, String(index)),
    steps > 0 && el('span', { class: 'steps', title: t('thumbs.stepsTitle') }, t('thumbs.steps', { n: steps })),
  );
}

function showPage(picture, page, cue) {
  picture.replaceChildren(
    page
      ? el('img', { src: fileAddress(page), alt: '', loading: 'lazy', draggable: 'false' })
      : el('div', { class: 'empty' }, t('thumbs.generating')),
  );
  // The pages of a photo list are the photos themselves.
  if (page && cue.kind === 'Image') showSmall(picture.firstChild);
}
when('engine', drawSlides);

when('start', () => {
  for (const button of document.querySelectorAll('[data-view]')) {
    button.onclick = () => {
      LS.set('view', button.dataset.view);
      const hasPages = bus => bus?.info.thumbnails?.length > 0;
      if (!hasPages(S.engine?.preview) && hasPages(S.engine?.program)) S.thumbTab = 'pgm';
      applyView();
    };
  }
  for (const button of document.querySelectorAll('[data-thumbs]')) {
    button.onclick = () => {
      S.thumbTab = button.dataset.thumbs;
      applyView();
    };
  }
  const indexAt = event => Number(event.target.closest('.thumb')?.dataset.index ?? 0);
  $('thumbGrid').addEventListener('click', event => {
    const index = indexAt(event);
    if (index && S.thumbTab === 'pvw') cmd('preview_goto', { index });
  });
  $('thumbGrid').addEventListener('dblclick', event => {
    const index = indexAt(event);
    if (!index) return;
    if (S.thumbTab === 'pgm') return cmd('program_goto', { index });
    cmd('preview_goto', { index });
    cmd('command', { cmd: 'Take' });
  });
  $('btnExpand').onclick = () => {
    LS.set('expanded', LS.get('expanded') === '1' ? '0' : '1');
    LS.set('split.bottom', '');
    restoreSplitter();
    applyView();
    setTimeout(reportTiles, 50);
  };
});

// --- The edge between stage and inputs ---

function restoreSplitter() {
  const height = LS.get('split.bottom'), page = document.querySelector('.page');
  setClass(page, 'split', height);
  page.style.setProperty('--bottom-h', height || null);
  fitRows();
}

when('start', () => {
  const splitter = $('splitBottom');
  let frame = 0;
  splitter.addEventListener('pointerdown', event => {
    if (event.button !== 0) return;
    const bottom = document.querySelector('.bottom').getBoundingClientRect().bottom;
    splitter.setPointerCapture(event.pointerId);
    document.body.classList.add('splitting', 'ns');
    let height = null;
    const move = at => {
      height = Math.round(clamp(bottom - at.clientY, 140, innerHeight * 0.78)) + 'px';
      document.querySelector('.page').classList.add('split');
      document.querySelector('.page').style.setProperty('--bottom-h', height);
      frame ||= requestAnimationFrame(() => { frame = 0; reportTiles(); });
    };
    const end = () => {
      splitter.removeEventListener('pointermove', move);
      document.body.classList.remove('splitting', 'ns');
      if (height) LS.set('split.bottom', height);
      setTimeout(reportTiles, 50);
    };
    splitter.addEventListener('pointermove', move);
    splitter.addEventListener('lostpointercapture', end, { once: true });
  });
  splitter.addEventListener('dblclick', () => {
    LS.set('split.bottom', '');
    restoreSplitter();
    setTimeout(reportTiles, 50);
  });
  restoreSplitter();
});

addTexts({
  'in.hint': [
    'Click: Preview · Double-click: settings · CUT: straight to Program · drag to reorder',
    'Nhấp: Preview · Nhấp đúp: cài đặt · CUT: lên thẳng Program · kéo để sắp xếp',
  ],
  'thumbs.tabPvw': ['Preview slides', 'Slide Preview'],
  'thumbs.tabPgm': ['Program slides', 'Slide Program'],
  'thumbs.hintPvw': [
    'Click: preview · Double-click: preview + to Program (default transition)',
    'Nhấp: xem trước · Nhấp đúp: xem trước + lên Program (hiệu ứng mặc định)',
  ],
  'thumbs.hintPgm': [
    'Double-click to jump Program to the slide (live)',
    'Nhấp đúp để Program nhảy tới slide (trực tiếp)',
  ],
  'thumbs.noList': ['This source has no slide/page list', 'Nguồn này không có danh sách slide/trang'],
  'thumbs.noSource': ['No source', 'Chưa có nguồn'],
  'thumbs.inputs': ['All inputs are under INPUTS', 'Mọi input nằm ở thẻ INPUT'],
  'thumbs.generating': ['generating…', 'đang tạo…'],
  'thumbs.steps': ['{n} steps', '{n} bước'],
  'thumbs.stepsTitle': ['Animation steps of this slide', 'Số bước hiệu ứng của slide'],
  'split.bottom': [
    'Drag to resize, double-click for the standard height',
    'Kéo để đổi cỡ, nhấp đúp để về chiều cao chuẩn',
  ],
});
