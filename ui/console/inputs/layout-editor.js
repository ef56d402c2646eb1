// The picture's part of the input editor: place, crop, colour, effects and keying, with a live picture.

import { addTexts, t } from '../../shared/i18n.js';
import { $, el, fileName, redraw, S, setClass, setDisabled, when } from '../common/core.js';
import { call } from '../common/commands.js';
import { cuePicture } from './input-pictures.js';
import { defaultLayout, layoutControls } from './layout-fields.js';

let LAYOUT_TABS = {
  place: ['zoom', 'x', 'y', 'rotate', 'flipH', 'flipV'],
  crop: ['cropL', 'cropR', 'cropT', 'cropB'],
  colour: ['brightness', 'contrast', 'saturation', 'hue'],
  effects: ['blur', 'glow', 'vignette', 'pixelate', 'posterize', 'sepia', 'grayscale', 'invert'],
  chroma: ['chroma', 'key', 'similarity', 'smoothness', 'luma', 'lumaThreshold', 'lumaSoft', 'lumaInvert'],
};
let GRADING = ['lift', 'gamma', 'gain', 'temp', 'tint', 'sharpen', 'delay', 'lutMix', 'deinterlace'];

let layoutTab = 'place';
let edited = null;  // the editor's working copy

export function startLayoutBox(cue, copy) {
  edited = copy;
  const root = $('layPrev');
  const { thumb, video } = S.thumbs[cue.id] ?? {};
  if (video && !thumb) {
    ZunoPicture.show(root, { type: 'video', path: video, playing: true, looped: true }, { muted: true });
  } else {
    ZunoPicture.clear(root);
    const picture = cuePicture(cue, true);
    if (picture.tagName === 'IMG') picture.crossOrigin = 'anonymous';
    root.append(picture);
  }
  drawLayoutFields();
}

export function endLayoutBox() {
  clearInterval(scopeTimer);
  document.querySelector('.cc-adv').open = false;
  ZunoPicture.clear($('layPrev'));
}

export function applyEditedLayout() {
  ZunoKey.apply($('layPrev'), { ...edited.layout, fit: $('genFit').value });
  setClass($('layPrev'), 'keyed', edited.layout.chroma || edited.layout.luma);
}

export function drawLayoutFields() {
  redraw(
    $('layTabs'),
    Object.keys(LAYOUT_TABS).map(name =>
      el(
        'button',
        {
          role: 'tab',
          'data-l': name,
          class: name === layoutTab && 'on',
          onclick: () => {
            layoutTab = name;
            drawLayoutFields();
          },
        },
        t('lay.tab.' + name),
      ),
    ),
  );
  const changed = name => {
    applyEditedLayout();
    if (['chroma', 'luma'].includes(name)) drawLayoutFields();
  };
  // What a key needs shows only while the key is on.
  const shown = LAYOUT_TABS[layoutTab].filter(
    name =>
      (edited.layout.chroma || !['key', 'similarity', 'smoothness'].includes(name)) &&
      (edited.layout.luma || !/^luma./.test(name)),
  );
  redraw($('layFields'), layoutControls(edited.layout, shown, changed));
  $('layAdvanced').replaceChildren(...layoutControls(edited.layout, GRADING, applyEditedLayout));
  $('layLut').textContent = edited.layout.lut ? fileName(edited.layout.lut) : t('cc.lutNone');
  setDisabled($('layLutNone'), !edited.layout.lut);
  applyEditedLayout();
}

let scopeTimer = 0;
// Brightness of the picture from left to right, as video engineers read it.
function drawScope() {
  const scope = $('layScope').getContext('2d'), root = $('layPrev');
  const picture = root.querySelector('canvas') ?? root.querySelector('img, video');
  scope.fillStyle = '#000';
  scope.fillRect(0, 0, 300, 90);
  scope.fillStyle = '#2e3035';
  for (const part of [0.25, 0.5, 0.75]) scope.fillRect(0, Math.round(90 * part), 300, 1);
  if (!picture) return;
  const small = (drawScope.canvas ??= el('canvas', { width: 150, height: 60 })),
    pen = small.getContext('2d', { willReadFrequently: true });
  pen.clearRect(0, 0, 150, 60);
  pen.filter = picture.style.filter || 'none';
  let samples;
  try {
    pen.drawImage(picture, 0, 0, 150, 60);
    samples = pen.getImageData(0, 0, 150, 60).data;
  } catch {
    drawScope.canvas = null;  // a picture that may not be read spoils its canvas for good
    return;
  }
  scope.fillStyle = 'rgb(80, 220, 120)';
  for (let i = 0; i < samples.length; i += 4) {
    if (!samples[i + 3]) continue;
    const luma = (0.2126 * samples[i] + 0.7152 * samples[i + 1] + 0.0722 * samples[i + 2]) / 255;
    scope.fillRect((i / 4 % 150) * 2, Math.round((1 - luma) * 89), 2, 1);
  }
}

when('start', () => {
  for (const button of $('layPresets').querySelectorAll('[data-preset]')) {
    button.onclick = () => {
      Object.assign(edited.layout, ZunoKey.PRESETS[button.dataset.preset], { cropL: 0, cropR: 0, cropT: 0, cropB: 0 });
      drawLayoutFields();
    };
  }
  $('layReset').onclick = () => {
    const keep = [
      'zoom',
      'x',
      'y',
      'cropL',
      'cropR',
      'cropT',
      'cropB',
      'chroma',
      'key',
      'similarity',
      'smoothness',
      'luma',
      'lumaThreshold',
      'lumaSoft',
      'lumaInvert',
      'delay',
      'deinterlace',
      'fit',
    ];
    for (const [name, value] of Object.entries(defaultLayout())) if (!keep.includes(name)) edited.layout[name] = value;
    drawLayoutFields();
  };
  $('layLutPick').onclick = async () => {
    const files = await pickFiles({ filters: [{ name: 'LUT', extensions: ['cube'] }], multiple: false });
    if (!files.length) return;
    await call('allow_lut', { path: files[0] });
    edited.layout.lut = files[0];
    drawLayoutFields();
  };
  $('layLutNone').onclick = () => {
    edited.layout.lut = '';
    drawLayoutFields();
  };
  document.querySelector('.cc-adv').addEventListener('toggle', event => {
    clearInterval(scopeTimer);
    if (event.target.open) scopeTimer = setInterval(drawScope, 250);
  });
});

addTexts({
  'lay.tab.place': ['Position', 'Vị trí'],
  'lay.tab.crop': ['Crop', 'Cắt'],
  'lay.tab.colour': ['Colour', 'Màu'],
  'lay.tab.effects': ['Effects', 'Hiệu ứng'],
  'lay.tab.chroma': ['Key', 'Tách nền'],
});
