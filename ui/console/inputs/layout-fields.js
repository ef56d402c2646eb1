// How a picture is laid out, keyed and coloured: the limits of its fields, and the sliders that edit them.

import { addTexts, t } from '../../shared/i18n.js';
import { el } from '../common/core.js';
import { sliderRow } from '../common/sliders.js';

// Lowest and highest value and step of the sliders.
let RANGES = {
  zoom: [0.1, 3, 0.01],
  x: [-1.5, 1.5, 0.01],
  y: [-1.5, 1.5, 0.01],
  rotate: [-180, 180, 1],
  cropL: [0, 0.45, 0.005],
  cropR: [0, 0.45, 0.005],
  cropT: [0, 0.45, 0.005],
  cropB: [0, 0.45, 0.005],
  similarity: [0.02, 1, 0.01],
  smoothness: [0, 0.6, 0.01],
  lumaThreshold: [0, 1, 0.01],
  lumaSoft: [0, 0.5, 0.01],
  brightness: [0.2, 2, 0.01],
  contrast: [0.2, 2, 0.01],
  saturation: [0, 2, 0.01],
  hue: [-180, 180, 1],
  lift: [-0.3, 0.3, 0.01],
  gamma: [0.4, 2.5, 0.01],
  gain: [0.4, 2, 0.01],
  temp: [-1, 1, 0.02],
  tint: [-1, 1, 0.02],
  sharpen: [0, 1, 0.02],
  delay: [0, 1500, 10],
  lutMix: [0, 1, 0.05],
  blur: [0, 1, 0.01],
  glow: [0, 1, 0.01],
  vignette: [0, 1, 0.01],
  pixelate: [0, 1, 0.01],
  posterize: [0, 1, 0.01],
  sepia: [0, 1, 0.01],
};

let LAYOUT_TEXT = {
  zoom: 'lay.zoom',
  x: 'lay.x',
  y: 'lay.y',
  cropL: 'lay.cl',
  cropR: 'lay.cr',
  cropT: 'lay.ct',
  cropB: 'lay.cb',
  rotate: 'cc.rotate',
  flipH: 'cc.flipH',
  flipV: 'cc.flipV',
  chroma: 'lay.chroma',
  key: 'lay.key',
  similarity: 'lay.sim',
  smoothness: 'lay.smo',
  luma: 'lay.luma',
  lumaThreshold: 'lay.lumaT',
  lumaSoft: 'lay.lumaS',
  lumaInvert: 'lay.lumaI',
  grayscale: 'efx.gray',
  invert: 'efx.invert',
  deinterlace: 'cc.deint',
  blur: 'efx.blur',
  glow: 'efx.glow',
  vignette: 'efx.vignette',
  pixelate: 'efx.pixelate',
  posterize: 'efx.posterize',
  sepia: 'efx.sepia',
};

export function defaultLayout() { return { ...ZunoKey.DEFAULTS }; }

// A layout that changes nothing is stored as none.
export function storedLayout(layout) { return ZunoKey.changes(layout) ? layout : null; }

// Controls for some fields of `layout`; `changed` runs after every edit.
export function layoutControls(layout, names, changed) {
  return names.map(name => {
    const standard = ZunoKey.DEFAULTS[name], text = t(LAYOUT_TEXT[name] ?? 'cc.' + name);
    if (typeof standard === 'boolean') {
      const box = el('input', {
        type: 'checkbox',
        'data-field': name,
        onchange: () => {
          layout[name] = box.checked;
          changed(name);
        },
      });
      box.checked = layout[name];
      return el('label', { class: 'check' }, box, el('span', {}, text));
    }
    if (name === 'key') {
      return el(
        'label',
        { class: 'slider' },
        el('span', {}, text),
        el('input', {
          type: 'color',
          value: layout.key,
          'data-field': name,
          oninput: event => {
            layout.key = event.target.value;
            changed(name);
          },
        }),
      );
    }
    return sliderRow(layout, name, { text, standard, range: RANGES[name], changed });
  });
}

addTexts({
  'lay.zoom': ['Zoom', 'Phóng'],
  'lay.x': ['Across', 'Ngang'],
  'lay.y': ['Down', 'Dọc'],
  'lay.cl': ['Crop left', 'Cắt trái'],
  'lay.cr': ['Crop right', 'Cắt phải'],
  'lay.ct': ['Crop top', 'Cắt trên'],
  'lay.cb': ['Crop bottom', 'Cắt dưới'],
  'lay.chroma': ['Colour key', 'Tách nền theo màu'],
  'lay.key': ['Key colour', 'Màu nền'],
  'lay.sim': ['Similarity', 'Độ giống'],
  'lay.smo': ['Softness', 'Độ mềm'],
  'lay.luma': ['Luma key', 'Tách theo độ sáng'],
  'lay.lumaT': ['Threshold', 'Ngưỡng'],
  'lay.lumaS': ['Softness', 'Độ mềm'],
  'lay.lumaI': ['Keep the dark parts', 'Giữ phần tối'],
  'cc.brightness': ['Brightness', 'Độ sáng'],
  'cc.contrast': ['Contrast', 'Tương phản'],
  'cc.saturation': ['Saturation', 'Bão hòa'],
  'cc.hue': ['Hue', 'Sắc màu'],
  'cc.flipH': ['Mirror', 'Lật ngang'],
  'cc.flipV': ['Upside down', 'Lật dọc'],
  'cc.lift': ['Lift', 'Vùng tối'],
  'cc.gamma': ['Gamma', 'Gamma'],
  'cc.gain': ['Gain', 'Vùng sáng'],
  'cc.temp': ['Warmth', 'Nhiệt màu'],
  'cc.tint': ['Tint', 'Ám màu'],
  'cc.sharpen': ['Sharpen', 'Làm nét'],
  'cc.rotate': ['Rotate', 'Xoay'],
  'cc.delay': ['Delay (ms)', 'Trễ (ms)'],
  'cc.deint': ['Deinterlace', 'Khử xen kẽ'],
  'cc.lutMix': ['LUT strength', 'Độ mạnh LUT'],
  'efx.blur': ['Blur', 'Làm mờ'],
  'efx.glow': ['Glow', 'Phát sáng'],
  'efx.vignette': ['Vignette', 'Tối góc'],
  'efx.pixelate': ['Pixelate', 'Vỡ ô'],
  'efx.posterize': ['Posterize', 'Giảm màu'],
  'efx.sepia': ['Sepia', 'Nâu cổ'],
  'efx.gray': ['Black and white', 'Đen trắng'],
  'efx.invert': ['Negative', 'Âm bản'],
});
