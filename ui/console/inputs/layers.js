// Several inputs in one picture: a multi view of its own, or layers laid over another input.

import { addTexts, t } from '../../shared/i18n.js';
import { icon } from '../../icons/icons.js';
import { $, clamp, el, fillSelect, menuEntries, redraw, S, setDisabled, setHidden, when } from '../common/core.js';
import { addDialog, openDialog, toast } from '../common/dialogs.js';
import { call } from '../common/commands.js';
import { LAYOUT_KINDS } from './input-look.js';
import { composeLayers } from './input-pictures.js';
import { defaultLayout, layoutControls } from './layout-fields.js';

let MULTI_TEMPLATES = {
  side: [[0.5, -0.5, 0], [0.5, 0.5, 0]],
  pip: [[1, 0, 0], [0.33, 0.61, 0.61]],
  grid: [[0.5, -0.5, -0.5], [0.5, 0.5, -0.5], [0.5, -0.5, 0.5], [0.5, 0.5, 0.5]],
  pip2: [[1, 0, 0], [0.3, 0.65, -0.62], [0.3, 0.65, 0.62]],
  stack: [[1, 0, -0.5], [1, 0, 0.5]],
};
let MAX_LAYERS = 10;

let multi = null;  // {cue, base, pool, layers: [{cue, layout}], selected} while the dialog is open

function canBeLayer(cue) {
  return LAYOUT_KINDS.includes(cue.kind) && !cue.layers && !cue.title && !cue.inputLayers?.length;
}

// A new multi view without arguments; an existing one with `cue`; the layers over an input with `base`.
export async function openMultiDialog(cue = null, base = null) {
  const pool = S.show.cues.filter(other => canBeLayer(other) && other.id !== (base ?? cue)?.id);
  if (!pool.length) return toast(t('ml.noInputs'), true);
  const stored = base ? base.inputLayers ?? [] : cue?.layers ?? [];
  multi = {
    cue,
    base,
    pool,
    selected: 0,
    layers: stored
      .filter(layer => pool.some(other => other.id === layer.cue))
      .map(layer => ({ cue: layer.cue, layout: { ...defaultLayout(), ...layer.layout } })),
  };
  if (!cue && !base) {
    const spots = pool.length > 1 ? MULTI_TEMPLATES.side : [[1, 0, 0]];
    multi.layers = spots.map((spot, i) => newLayer(pool[i].id, spot));
  }
  $('dlgMultiTitle').textContent = base ? t('il.title', { name: base.displayName }) : t('ai2.multi');
  setHidden($('multiNameRow'), Boolean(base));
  setHidden($('multiProxyRow'), Boolean(base));
  setHidden($('multiTemplates'), Boolean(base));
  $('multiName').value = cue?.displayName ?? 'Multi View';
  $('multiProxy').checked = !cue?.opts?.noProxy;
  buildMultiPreview();
  drawMultiLayers();
  const answer = await openDialog('dlgMulti');
  ZunoPicture.clear($('multiPreview'));
  const { layers } = multi;
  if (answer !== 'ok') return;
  if (base) return call('cue_layers_save', { id: base.id, layers });
  if (!layers.length) return toast(t('ml.none'), true);
  await call('multi_save', {
    id: cue?.id ?? null,
    name: $('multiName').value.trim(),
    layers,
    proxy: $('multiProxy').checked,
  });
}

// As the input itself is shown: a camera that hangs upside down is turned here, too. The dialog has no controls for that.
function newLayer(cue, [zoom, x, y]) {
  const own = multi.pool.find(({ id }) => id === cue)?.layout;
  return { cue, layout: { ...defaultLayout(), ...own, zoom, x, y } };
}

function buildMultiPreview() {
  const root = $('multiPreview');
  ZunoPicture.clear(root);
  if (multi.base) composeLayers(root, [{ cue: multi.base.id, layout: multi.base.layout }], true);
  composeLayers(root, multi.layers, true);
}

// While a slider moves only the layouts are put on again; the pictures stay as they are.
function applyMultiLayouts() {
  const nodes = [...$('multiPreview').children].slice(multi.base ? 1 : 0);
  multi.layers.forEach(({ layout }, i) => {
    if (!nodes[i]) return;
    if (nodes[i].querySelector('.fallback'))
      nodes[i].style.transform = `translate(${layout.x * 50}%, ${layout.y * 50}%) scale(${layout.zoom})`;
    else ZunoKey.apply(nodes[i], layout);
  });
}

function drawMultiLayers(moved = 0) {
  const { layers, pool } = multi;
  multi.selected = clamp(multi.selected, 0, Math.max(0, layers.length - 1));
  const changed = (moved = 0) => {
    buildMultiPreview();
    drawMultiLayers(moved);
  };
  const move = (from, to) => {
    [layers[from], layers[to]] = [layers[to], layers[from]];
    multi.selected = to;
    changed((to - from) * 5);
  };
  // As the tiles count them now: the show may have changed since the dialog was opened.
  const numberOf = ({ id }) => S.show.cues.findIndex(cue => cue.id === id) + 1;
  const nameOf = cue => [numberOf(cue) || [], cue.displayName].flat().join(' · ');
  redraw($('multiLayers'), layers.map((layer, i) => {
    const select = el('select', {
      onchange: () => {
        const { zoom, x, y, cropL, cropR, cropT, cropB } = layer.layout;
        layers[i] = newLayer(select.value, [zoom, x, y]);
        Object.assign(layers[i].layout, { cropL, cropR, cropT, cropB });  // the new one takes its place
        changed();
      },
    });
    fillSelect(select, pool.map(cue => [cue.id, nameOf(cue)]), layer.cue);
    const choose = () => {
      if (multi.selected === i) return;
      multi.selected = i;
      drawMultiLayers();
    };
    return el(
      'li',
      {
        class: i === multi.selected && 'on',
        onclick: event => {
          if (event.target.tagName !== 'SELECT' && !event.target.closest('button')) choose();
        },
      },
      el('button', { title: t('ml.select'), onclick: choose }, String(i + 1)),
      select,
      el('button', { title: t('ml.up'), disabled: i === 0, onclick: () => move(i, i - 1) }, icon('up')),
      el(
        'button',
        { title: t('ml.down'), disabled: i === layers.length - 1, onclick: () => move(i, i + 1) },
        icon('down'),
      ),
      el(
        'button',
        {
          title: t('ml.remove'),
          onclick: () => {
            layers.splice(i, 1);
            changed();
          },
        },
        icon('close'),
      ),
    );
  }), moved);
  if (!layers.length) $('multiLayers').append(el('li', { class: 'empty' }, t('ml.empty')));
  setDisabled($('multiAdd'), layers.length >= MAX_LAYERS);
  const layer = layers[multi.selected];
  redraw($('multiSliders'), layer ? layoutControls(layer.layout,
    ['zoom', 'x', 'y', 'cropL', 'cropR', 'cropT', 'cropB', 'chroma', ...layer.layout.chroma ? ['key'] : []],
    name => { applyMultiLayouts(); if (name === 'chroma') drawMultiLayers(); }) : []);
}

function unusedLayerCue() {
  const { pool, layers } = multi;
  return (pool.find(cue => !layers.some(layer => layer.cue === cue.id)) ?? pool[0]).id;
}

when('start', () => {
  $('multiAdd').onclick = () => {
    multi.layers.push(newLayer(unusedLayerCue(), [0.33, 0.61, 0.61]));
    multi.selected = multi.layers.length - 1;
    buildMultiPreview();
    drawMultiLayers();
  };
  for (const button of $('multiTemplates').querySelectorAll('[data-template]')) {
    button.onclick = () => {
      const { layers, pool } = multi;
      MULTI_TEMPLATES[button.dataset.template].forEach((spot, i) => {
        if (!layers[i]) {
          const free = pool.find(cue => !layers.some(layer => layer.cue === cue.id));
          layers.push(newLayer((free ?? pool[i % pool.length]).id, spot));
        }
        const [zoom, x, y] = spot;
        Object.assign(layers[i].layout, { zoom, x, y, cropL: 0, cropR: 0, cropT: 0, cropB: 0 });
      });
      buildMultiPreview();
      drawMultiLayers();
    };
  }
});

menuEntries.push(cue => cue.layers && { text: t('ml.edit'), action: () => openMultiDialog(cue) });

addDialog('dlgMulti', { size: 'wide' }, `
  <div class="body columns">
    <div class="form">
      <div class="screen aired"><div id="multiPreview" class="picture"></div></div>
      <div class="toolbar" id="multiTemplates"><span class="dim" data-i18n="ml.templates"></span>
        <button type="button" data-template="side" data-i18n="ml.side"></button>
        <button type="button" data-template="pip" data-i18n="ml.pip"></button>
        <button type="button" data-template="pip2" data-i18n="ml.pip2"></button>
        <button type="button" data-template="grid" data-i18n="ml.grid"></button>
        <button type="button" data-template="stack" data-i18n="ml.stack"></button></div>
      <p class="note" data-i18n="ml.note"></p>
      <p class="note" data-i18n="ml.kinds"></p>
    </div>
    <div class="form">
      <label class="field" id="multiNameRow"><span data-i18n="field.displayName"></span><input id="multiName"
          type="text" autofocus></label>
      <div class="toolbar"><b data-i18n="ml.layers"></b><span class="grow"></span><button type="button" id="multiAdd"
          data-i18n="ml.add"></button></div>
      <ol id="multiLayers" class="layer-rows"></ol>
      <div id="multiSliders" class="sliders"></div>
      <label class="check" id="multiProxyRow" data-i18n-title="ml.proxyTip"><input id="multiProxy"
          type="checkbox"><span data-i18n="ml.proxy"></span></label>
    </div>
  </div>
`);

addTexts({
  'ai2.multi': ['Multi View (layers)', 'Multi View (nhiều lớp)'],
  'ml.templates': ['Templates', 'Mẫu'],
  'ml.side': ['Side by side', 'Cạnh nhau'],
  'ml.pip': ['Picture in picture', 'Hình trong hình'],
  'ml.pip2': ['Two small pictures', 'Hai hình nhỏ'],
  'ml.grid': ['Grid of four', 'Lưới bốn ô'],
  'ml.stack': ['Stacked (9:16)', 'Xếp dọc (9:16)'],
  'ml.layers': ['Layers', 'Các lớp'],
  'ml.add': ['+ Layer', '+ Lớp'],
  'ml.edit': ['Edit layers…', 'Sửa các lớp…'],
  'ml.select': ['Select this layer', 'Chọn lớp này'],
  'ml.up': ['Up', 'Lên'],
  'ml.down': ['Down', 'Xuống'],
  'ml.remove': ['Remove', 'Xóa'],
  'ml.empty': ['No layer yet', 'Chưa có lớp nào'],
  'ml.none': ['No layer - nothing saved', 'Không có lớp nào - chưa lưu gì'],
  'ml.noInputs': [
    'Add an image, PDF, video, camera or network input first - those are what a Multi View combines',
    'Hãy thêm ảnh, PDF, video, camera hoặc input mạng trước - Multi View ghép từ những input đó',
  ],
  'ml.note': [
    'The first layer lies at the bottom. Select a layer to place it with the sliders.',
    'Lớp đầu tiên nằm dưới cùng. Chọn một lớp rồi đặt vị trí bằng thanh trượt.',
  ],
  'ml.kinds': [
    'Images, PDFs, videos, cameras and network inputs can be layers. Presentations, web pages and guests cannot.',
    'Ảnh, PDF, video, camera và input mạng có thể làm lớp. Bài trình chiếu, trang web và khách mời thì không.',
  ],
  'ml.proxy': ['Lighter 4K layers (1080p proxy)', 'Lớp 4K nhẹ hơn (bản 1080p)'],
  'ml.proxyTip': [
    'Large videos play from a smaller copy inside this picture',
    'Video lớn được phát từ bản nhỏ hơn trong hình này',
  ],
  'il.title': ['Layers over "{name}"', 'Các lớp trên "{name}"'],
});
