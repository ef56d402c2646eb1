'use strict';
// Computes the picture effects of chroma.js where there is no WebGL: the same steps as its shader, in the same order.

let settings = null;
let lut = null;
let tone = null; // three tables of 256: lift, gain, gamma, temperature and tint (and posterize when no glow comes between)
let shade = { width: 0, height: 0 }; // vignette factors of the current size
let pixels = new Uint8Array(0); // the picture that came in, as RGBA
let image = new ImageData(1, 1);
const canvas = new OffscreenCanvas(1, 1);
const context = canvas.getContext('2d');

const clamp = (value) => (value < 0 ? 0 : value > 1 ? 1 : value);

function smoothstep(low, high, value) {
  const t = clamp((value - low) / (high - low));
  return t * t * (3 - 2 * t);
}

function posterized(value) {
  const levels = 24 + (3 - 24) * settings.posterize;
  return Math.min(1, Math.floor(value * levels + 0.5) / levels);
}

function makeToneTables() {
  const { lift, gain, gamma, temp, tint, glow, posterize } = settings;
  tone = [1 + temp * 0.25, 1 - tint * 0.2, 1 - temp * 0.25].map((balance) => Float32Array.from({ length: 256 }, (_, i) => {
    const lifted = (i / 255) * gain + lift * (1 - i / 255);
    const value = clamp(Math.max(lifted, 0) ** (1 / gamma) * balance);
    return (posterize > 0 && !(glow > 0) ? posterized(value) : value) * 255;
  }));
}

function makeShade(width, height) {
  if (shade.width === width && shade.height === height && shade.amount === settings.vignette) return shade.factors;
  const factors = new Float32Array(width * height);
  for (let y = 0, i = 0; y < height; y++) {
    for (let x = 0; x < width; x++, i++) {
      const distance = Math.hypot((x + 0.5) / width - 0.5, (y + 0.5) / height - 0.5);
      factors[i] = 1 - smoothstep(0.25, 0.8, distance) * settings.vignette;
    }
  }
  shade = { width, height, amount: settings.vignette, factors };
  return factors;
}

// The place of each column (or row) in the picture, snapped to the middle of its cell when pixelating.
function places(length, scale) {
  const cell = settings.pixelate > 0 ? (1 + settings.pixelate * 60) * scale : 0;
  return Int32Array.from({ length }, (_, i) =>
    cell > 1 ? Math.min(length - 1, Math.floor((Math.floor((i + 0.5) / cell) + 0.5) * cell)) : i);
}

// Sums of 5 by 5 samples spaced 4 source pixels, for every second column and row: it is a blur, nobody sees the
// difference. Two passes of 5, three values a point.
function blurred(input, width, height, scale) {
  const step = Math.max(1, Math.round(4 * scale));
  const half = (width + 1) >> 1;
  const across = new Uint16Array(half * height * 3);
  const sums = new Uint16Array(half * ((height + 1) >> 1) * 3);
  const near = (at, length) => (at < 0 ? 0 : at >= length ? length - 1 : at);
  const [a, b, c, d, e] = [-2, -1, 0, 1, 2].map((n) => Int32Array.from({ length: half }, (_, x) => near(2 * x + n * step, width) * 4));
  for (let y = 0, i = 0; y < height; y++) {
    const row = y * width * 4;
    for (let x = 0; x < half; x++) {
      for (let part = row; part < row + 3; part++, i++) {
        across[i] = input[part + a[x]] + input[part + b[x]] + input[part + c[x]] + input[part + d[x]] + input[part + e[x]];
      }
    }
  }
  for (let y = 0, i = 0; y < height; y += 2) {
    const [up2, up, here, down, down2] = [-2, -1, 0, 1, 2].map((n) => near(y + n * step, height) * half * 3);
    for (let x = 0; x < half * 3; x++, i++) {
      sums[i] = across[up2 + x] + across[up + x] + across[here + x] + across[down + x] + across[down2 + x];
    }
  }
  return sums;
}

// The LUT's colour, interpolated between its entries. Neighbouring pixels are alike: each colour is computed once, in
// steps of two.
let known = null; // 7 bits a colour -> packed result, 0 when not computed yet
const graded = new Float32Array(3);
function lookUp(r, g, b) {
  const key = ((r >> 1) << 14) | ((g >> 1) << 7) | (b >> 1);
  if (known[key] === 0) {
    interpolate(Math.min(255, (r & 254) * 1.004), Math.min(255, (g & 254) * 1.004), Math.min(255, (b & 254) * 1.004));
    known[key] = 0xff000000 | ((graded[2] + 0.5) << 16) | ((graded[1] + 0.5) << 8) | (graded[0] + 0.5);
  }
  return known[key];
}

function interpolate(r, g, b) {
  const { size, pixels: table } = lut;
  const scale = (size - 1) / 255;
  const r0 = (r * scale) | 0;
  const g0 = (g * scale) | 0;
  const b0 = (b * scale) | 0;
  const tr = r * scale - r0;
  const tg = g * scale - g0;
  const tb = b * scale - b0;
  const dr = r0 < size - 1 ? 4 : 0;
  const dg = g0 < size - 1 ? size * size * 4 : 0;
  const db = b0 < size - 1 ? size * 4 : 0;
  for (let c = 0, i = (g0 * size * size + b0 * size + r0) * 4; c < 3; c++, i++) {
    const above = table[i] + (table[i + dr] - table[i]) * tr;
    const below = table[i + dg] + (table[i + dg + dr] - table[i + dg]) * tr;
    const near = above + (below - above) * tg;
    const farAbove = table[i + db] + (table[i + db + dr] - table[i + db]) * tr;
    const farBelow = table[i + db + dg] + (table[i + db + dg + dr] - table[i + db + dg]) * tr;
    graded[c] = near + (farAbove + (farBelow - farAbove) * tg - near) * tb;
  }
}

// input: RGBA bytes; out: the same as 32-bit words. One long loop, since calls per pixel would cost too much.
function compute(input, out, width, height, scale) {
  const s = settings;
  const { deinterlace, luma, lumaInvert, chroma, posterize } = s;
  const columns = places(width, scale);
  const rows = places(height, scale);
  const glow = s.glow > 0 ? blurred(input, width, height, scale) : null;
  const vignette = s.vignette > 0 ? makeShade(width, height) : null;
  const [toneR, toneG, toneB] = tone;
  const line = width * 4;
  const sharpen = s.sharpen * 2.5;
  const lutMix = lut ? s.lutMix : 0;
  const glowGain = s.glow * 2.2;
  const [keyR, keyG, keyB] = s.key.map((part) => part * 255);
  const keyU = -0.169 * keyR - 0.331 * keyG + 0.5 * keyB;
  const keyV = 0.5 * keyR - 0.419 * keyG - 0.081 * keyB;
  const similarity = s.similarity * 255;
  const smoothness = s.smoothness * 255;
  const spillRange = similarity + smoothness + 0.12 * 255;
  const lumaLow = s.lumaThreshold * 255;
  const lumaSoft = s.lumaSoft * 255;

  for (let y = 0, i = 0; y < height; y++) {
    const row = rows[y] * line;
    const rowBelow = Math.min(rows[y] + 1, height - 1) * line;
    const up = y > 0 ? -line : 0;
    const down = y < height - 1 ? line : 0;
    for (let x = 0; x < width; x++, i += 4) {
      const at = row + columns[x] * 4;
      let r = input[at];
      let g = input[at + 1];
      let b = input[at + 2];
      let a = input[at + 3];
      if (deinterlace) {
        const below = rowBelow + columns[x] * 4;
        r = (r + input[below]) * 0.5;
        g = (g + input[below + 1]) * 0.5;
        b = (b + input[below + 2]) * 0.5;
        a = (a + input[below + 3]) * 0.5;
      }
      let red = r;
      let green = g;
      let blue = b;
      if (sharpen > 0) {
        const left = x > 0 ? i - 4 : i;
        const right = x < width - 1 ? i + 4 : i;
        const above = i + up;
        const below = i + down;
        red += (red - (input[left] + input[right] + input[above] + input[below]) * 0.25) * sharpen;
        green += (green - (input[left + 1] + input[right + 1] + input[above + 1] + input[below + 1]) * 0.25) * sharpen;
        blue += (blue - (input[left + 2] + input[right + 2] + input[above + 2] + input[below + 2]) * 0.25) * sharpen;
        red = red < 0 ? 0 : red > 255 ? 255 : red;
        green = green < 0 ? 0 : green > 255 ? 255 : green;
        blue = blue < 0 ? 0 : blue > 255 ? 255 : blue;
      }
      if (lutMix > 0) {
        const there = lookUp(red, green, blue);
        red += ((there & 255) - red) * lutMix;
        green += (((there >> 8) & 255) - green) * lutMix;
        blue += (((there >> 16) & 255) - blue) * lutMix;
      }
      red = toneR[(red + 0.5) | 0];
      green = toneG[(green + 0.5) | 0];
      blue = toneB[(blue + 0.5) | 0];
      if (glow) {
        const near = ((y >> 1) * ((width + 1) >> 1) + (x >> 1)) * 3;
        red = Math.min(255, red + Math.max(glow[near] / 25 - 127.5, 0) * glowGain);
        green = Math.min(255, green + Math.max(glow[near + 1] / 25 - 127.5, 0) * glowGain);
        blue = Math.min(255, blue + Math.max(glow[near + 2] / 25 - 127.5, 0) * glowGain);
        if (posterize > 0) {
          red = posterized(red / 255) * 255;
          green = posterized(green / 255) * 255;
          blue = posterized(blue / 255) * 255;
        }
      }
      if (vignette) {
        const factor = vignette[i >> 2];
        red *= factor;
        green *= factor;
        blue *= factor;
      }
      if (luma) {
        let t = (0.299 * r + 0.587 * g + 0.114 * b - lumaLow) / lumaSoft;
        t = t < 0 ? 0 : t > 1 ? 1 : t;
        const k = t * t * (3 - 2 * t);
        a *= lumaInvert ? 1 - k : k;
      }
      if (chroma) {
        const u = -0.169 * r - 0.331 * g + 0.5 * b - keyU;
        const v = 0.5 * r - 0.419 * g - 0.081 * b - keyV;
        const d = Math.sqrt(u * u + v * v);
        let t = (d - similarity) / smoothness;
        t = t < 0 ? 0 : t > 1 ? 1 : t;
        a *= t * t * (3 - 2 * t);
        if (d < spillRange) {
          const spill = (1 - d / spillRange) * 0.9;
          const grey = 0.299 * red + 0.587 * green + 0.114 * blue;
          red += (grey - red) * spill;
          green += (grey - green) * spill;
          blue += (grey - blue) * spill;
        }
      }
      out[i >> 2] = ((a + 0.5) << 24) | ((blue + 0.5) << 16) | ((green + 0.5) << 8) | (red + 0.5);
    }
  }
}

// --- pictures in

// RGBA bytes of a bitmap, with plain instead of premultiplied colours.
async function readBitmap(bitmap) {
  const frame = new VideoFrame(bitmap, { timestamp: 0 });
  await frame.copyTo(pixels);
  const blueFirst = frame.format.startsWith('BGR');
  frame.close();
  bitmap.close();
  const words = new Uint32Array(pixels.buffer);
  for (let i = 0; i < words.length; i++) {
    let word = words[i];
    if (blueFirst) word = (word & 0xff00ff00) | ((word >>> 16) & 0xff) | ((word & 0xff) << 16);
    const alpha = word >>> 24;
    if (alpha > 0 && alpha < 255) {
      const plain = (part) => Math.min(255, Math.round((part * 255) / alpha));
      word = (alpha << 24) | (plain((word >>> 16) & 0xff) << 16) | (plain((word >>> 8) & 0xff) << 8) | plain(word & 0xff);
    }
    words[i] = word;
  }
}

// How many pixels share one colour sample, across and down.
const SHARED = { I420: [1, 1], I420A: [1, 1], NV12: [1, 1], I422: [1, 0], I444: [0, 0] };

// A video frame's planes, sized to width x height.
function readFrame({ bytes, planes, format, across, down, matrix, fullRange }, width, height) {
  const words = new Uint32Array(pixels.buffer);
  const columns = Int32Array.from({ length: width }, (_, x) => ((x + 0.5) * across) / width);
  const shared = SHARED[format];
  if (!shared) {
    const [r, b] = format.startsWith('BGR') ? [2, 0] : [0, 2];
    const opaque = format.endsWith('X') ? 255 : 0;
    for (let y = 0, i = 0; y < height; y++) {
      const row = planes[0].offset + Math.floor(((y + 0.5) * down) / height) * planes[0].stride;
      for (let x = 0; x < width; x++, i++) {
        const at = row + columns[x] * 4;
        words[i] = ((bytes[at + 3] | opaque) << 24) | (bytes[at + b] << 16) | (bytes[at + 1] << 8) | bytes[at + r];
      }
    }
    return;
  }
  const old = matrix ? matrix !== 'bt709' : down < 720;
  const range = fullRange ? 1 : 255 / 224;
  const [redV, greenU, greenV, blueU] = (old ? [1.402, -0.344, -0.714, 1.772] : [1.5748, -0.1873, -0.4681, 1.8556])
    .map((part) => part * range);
  const lumaScale = fullRange ? 1 : 255 / 219;
  const black = fullRange ? 0 : 16;
  const [luma, first, second, alpha] = planes;
  const step = format === 'NV12' ? 2 : 1;
  const secondPlane = format === 'NV12' ? { offset: first.offset + 1, stride: first.stride } : second;
  const smaller = across > width; // then the mean of two by two keeps edges calm
  const clamp8 = (value) => (value < 0 ? 0 : value > 255 ? 255 : value);
  for (let y = 0, i = 0; y < height; y++) {
    const line = Math.floor(((y + 0.5) * down) / height);
    const row = luma.offset + line * luma.stride;
    const next = line < down - 1 ? luma.stride : 0;
    const rowU = first.offset + (line >> shared[1]) * first.stride;
    const rowV = secondPlane.offset + (line >> shared[1]) * secondPlane.stride;
    const rowA = alpha ? alpha.offset + line * alpha.stride : 0;
    for (let x = 0; x < width; x++, i++) {
      const column = columns[x];
      const at = row + column;
      const value = smaller ? (bytes[at] + bytes[at + 1] + bytes[at + next] + bytes[at + next + 1]) * 0.25 : bytes[at];
      const light = (value - black) * lumaScale + 0.5;
      const colour = (column >> shared[0]) * step;
      const u = bytes[rowU + colour] - 128;
      const v = bytes[rowV + colour] - 128;
      const a = alpha ? bytes[rowA + column] : 255;
      words[i] = (a << 24) | (clamp8(light + blueU * u) << 16) | (clamp8(light + greenU * u + greenV * v) << 8) |
        clamp8(light + redV * v);
    }
  }
}

onmessage = async ({ data }) => {
  if (data.settings) {
    settings = data.settings;
    makeToneTables();
    return;
  }
  if ('lut' in data) {
    lut = data.lut;
    known = lut && new Uint32Array(1 << 21);
    return;
  }
  // Without a new picture the last one is computed again.
  const { bitmap, frame, width, height, scale } = data;
  if (image.width !== width || image.height !== height) {
    image = new ImageData(width, height);
    pixels = new Uint8Array(width * height * 4);
    canvas.width = width;
    canvas.height = height;
  }
  if (bitmap) await readBitmap(bitmap);
  else if (frame) readFrame(frame, width, height);
  if (settings.changes) compute(pixels, new Uint32Array(image.data.buffer), width, height, scale);
  else image.data.set(pixels);
  context.putImageData(image, 0, 0);
  const result = canvas.transferToImageBitmap();
  const spare = frame?.bytes;
  postMessage({ result, spare }, spare ? [result, spare.buffer] : [result]);
};
