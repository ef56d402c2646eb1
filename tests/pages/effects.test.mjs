// Picture effects exist twice: as a shader, and as a worker for machines without a graphics processor. Both give the same picture.
import assert from 'node:assert/strict';
import {execFileSync} from 'node:child_process';
import fs from 'node:fs';
import {after, before, test} from 'node:test';
import {until} from '../e2e/zuno.mjs';
import {startOutput} from './output.mjs';

let output;
before(async () => {
  output = await startOutput({settings: {gpuMode: 'high'}, env: {QTWEBENGINE_CHROMIUM_FLAGS: '--ignore-gpu-blocklist'}});
  execFileSync('convert', ['-seed', '7', '-size', '640x360', 'plasma:lime-red', '-fill', 'lime', '-draw', 'rectangle 0,0 99,359',
                           '-fill', 'gray(50%)', '-draw', 'rectangle 540,0 639,359', `${output.media}/colours.png`]);
  const steps = [0, 0.5, 1], points = steps.flatMap((b) => steps.flatMap((g) => steps.map((r) => `${r} ${g * 0.8} ${1 - b}`)));
  fs.writeFileSync(`${output.media}/warm.cube`, `LUT_3D_SIZE 3\n${points.join('\n')}\n`);
  // Of the two pictures that stand side by side, the second one's canvas gets no WebGL.
  await output.program(`{
    const open = HTMLCanvasElement.prototype.getContext;
    let asked = 0;
    HTMLCanvasElement.prototype.getContext = function (kind, options) {
      return kind === 'webgl' && asked++ % 2 ? null : open.call(this, kind, {...options, preserveDrawingBuffer: true});
    };
  }
  // The share of pixels, in percent, that differ by more than rounding.
  function difference() {
    const [shader, worker] = [...document.querySelectorAll('canvas.key')].map((canvas) => {
      const copy = new OffscreenCanvas(640, 360).getContext('2d');
      copy.drawImage(canvas, 0, 0);
      const {data} = copy.getImageData(0, 0, 640, 360);
      return data.map((value, i) => (i % 4 === 3 ? value : value * data[i | 3] / 255));  // what is see-through has no colour
    });
    if (!worker) return 100;
    let different = 0;
    for (let i = 0; i < shader.length; i += 4) different += [0, 1, 2, 3].some((part) => Math.abs(shader[i + part] - worker[i + part]) > 4);
    return different / shader.length * 400;
  } 0`);
});
after(() => output?.stop());

const layouts = {
  'a key': {chroma: true}, 'a key of another colour': {chroma: true, key: '#ff0000', similarity: 0.2, smoothness: 0.3},
  'a luma key': {luma: true}, 'its opposite': {luma: true, lumaInvert: true, lumaThreshold: 0.4, lumaSoft: 0.3},
  lift: {lift: 0.2}, gamma: {gamma: 1.8}, gain: {gain: 0.7}, temperature: {temp: 0.8}, tint: {tint: -0.7}, sharpen: {sharpen: 0.6},
  deinterlace: {deinterlace: true}, glow: {glow: 0.8}, vignette: {vignette: 0.9}, pixelate: {pixelate: 0.3}, posterize: {posterize: 0.7},
  'a table': {lut: 'warm.cube'}, 'half a table': {lut: 'warm.cube', lutMix: 0.5},
  'grades together': {lift: 0.1, gamma: 1.3, gain: 1.2, temp: -0.4, tint: 0.3, lut: 'warm.cube'},
  'effects together': {sharpen: 0.4, glow: 0.5, posterize: 0.3, vignette: 0.5, chroma: true},
};
for (const [name, layout] of Object.entries(layouts)) {
  test(`shader and worker agree: ${name}`, async () => {
    const item = {render: output.image('colours'), layout: {...layout, lut: layout.lut ? `${output.media}/${layout.lut}` : ''}};
    await output.show(output.image('red'));
    await output.show({type: 'multi', items: [item, item]});
    // At the edges of Pixelate's cells, and at hard edges beside a glow, which the worker works out in half the size.
    const allowed = layout.pixelate ? 12 : layout.glow ? 6 : 1;
    let last;
    await until(async () => (last = await output.program('difference()')) <= allowed, name, 10000).catch(() => {});
    assert.ok(last <= allowed, `${last.toFixed(1)} % of the pixels differ`);
  });
}
