// Several inputs in one picture: a multi view of its own, or layers laid over another input.

import { t } from '../shared/i18n.js';
import { icon } from '../icons/icons.js';
import { $, clamp, el, fillSelect, redraw, S, setDisabled, setHidden } from './core.js';
import { openDialog, toast } from './dialogs.js';
import { call } from './commands.js';
import { clearPicture } from './buses.js';
import { LAYOUT_KINDS } from './input-editor.js';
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
  $('multiTitle').textContent = base ? t('il.title', { name: base.displayName }) : t('ai2.multi');
  setHidden($('multiNameRow'), Boolean(base));
  setHidden($('multiProxyRow'), Boolean(base));
  setHidden($('multiTemplates'), Boolean(base));
  $('multiName').value = cue?.displayName ?? 'Multi View';
  $('multiProxy').checked = !cue?.opts?.noProxy;
  buildMultiPreview();
  drawMultiLayers();
  const answer = await openDialog('dlgMulti');
  clearPicture($('multiPreview'));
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

function newLayer(cue, [zoom, x, y]) { return { cue, layout: { ...defaultLayout(), zoom, x, y } }; }

function buildMultiPreview() {
  const root = $('multiPreview');
  clearPicture(root);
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
  redraw($('multiLayers'), layers.map((layer, i) => {
    const select = el('select', { onchange: () => { layer.cue = select.value; changed(); } });
    fillSelect(select, pool.map(cue => [cue.id, S.show.cues.indexOf(cue) + 1 + ' · ' + cue.displayName]), layer.cue);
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

export function startLayers() {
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
}
