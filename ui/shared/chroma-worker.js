'use strict';
// Computes the picture effects of chroma.js where there is no WebGL: the same steps as its shader, in the same order.

let settings = null;
let lut = null;
let tone = null; // three tables of 256: lift, gain, gamma, temperature and tint (and posterize when no glow comes between)
let shade = { width: 0, height: 0 }; // vignette factors of the current size
let bytes = new Uint8Array(0); // kept from picture to picture, as is the image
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
  return Math.floor(value * levels + 0.5) / levels;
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

// The mean of 5 by 5 samples spaced 4 source pixels, as two passes of 5.
function blurred(pixels, width, height, scale) {
  const step = Math.max(1, Math.round(4 * scale));
  const across = new Uint16Array(width * height * 4);
  const mean = new Float32Array(width * height * 4);
  const near = (at, length) => (at < 0 ? 0 : at >= length ? length - 1 : at);
  for (let x = 0; x < width; x++) {
    const [a, b, d, e] = [-2, -1, 1, 2].map((n) => near(x + n * step, width) * 4);
    for (let y = 0; y < height; y++) {
      const row = y * width * 4;
      const i = row + x * 4;
      for (let c = 0; c < 3; c++) {
        across[i + c] = pixels[row + a + c] + pixels[row + b + c] + pixels[i + c] + pixels[row + d + c] + pixels[row + e + c];
      }
    }
  }
  for (let y = 0; y < height; y++) {
    const [a, b, d, e] = [-2, -1, 1, 2].map((n) => (near(y + n * step, height) - y) * width * 4);
    for (let i = y * width * 4, end = i + width * 4; i < end; i++) {
      mean[i] = (across[i + a] + across[i + b] + across[i] + across[i + d] + across[i + e]) / 25;
    }
  }
  return mean;
}

const graded = new Float32Array(3);
function lookUp(r, g, b) {
  const { size, pixels } = lut;
  const scale = (size - 1) / 255;
  const [fr, fg, fb] = [r * scale, g * scale, b * scale];
  const [r0, g0, b0] = [fr | 0, fg | 0, fb | 0];
  const dr = r0 < size - 1 ? 4 : 0;
  const dg = g0 < size - 1 ? size * size * 4 : 0;
  const db = b0 < size - 1 ? size * 4 : 0;
  const [tr, tg, tb] = [fr - r0, fg - g0, fb - b0];
  const at = (g0 * size * size + b0 * size + r0) * 4;
  for (let c = 0; c < 3; c++) {
    const i = at + c;
    const near = (pixels[i] * (1 - tr) + pixels[i + dr] * tr) * (1 - tg) +
      (pixels[i + dg] * (1 - tr) + pixels[i + dg + dr] * tr) * tg;
    const far = (pixels[i + db] * (1 - tr) + pixels[i + db + dr] * tr) * (1 - tg) +
      (pixels[i + db + dg] * (1 - tr) + pixels[i + db + dg + dr] * tr) * tg;
    graded[c] = near * (1 - tb) + far * tb;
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
        lookUp(red, green, blue);
        red += (graded[0] - red) * lutMix;
        green += (graded[1] - green) * lutMix;
        blue += (graded[2] - blue) * lutMix;
      }
      red = toneR[(red + 0.5) | 0];
      green = toneG[(green + 0.5) | 0];
      blue = toneB[(blue + 0.5) | 0];
      if (glow) {
        red = Math.min(255, red + Math.max(glow[i] - 127.5, 0) * glowGain);
        green = Math.min(255, green + Math.max(glow[i + 1] - 127.5, 0) * glowGain);
        blue = Math.min(255, blue + Math.max(glow[i + 2] - 127.5, 0) * glowGain);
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

// The picture's bytes as RGBA with plain colours. Far quicker than drawing it on a canvas and reading that.
async function bytesOf(bitmap) {
  const frame = new VideoFrame(bitmap, { timestamp: 0 });
  if (bytes.length !== frame.allocationSize()) bytes = new Uint8Array(frame.allocationSize());
  await frame.copyTo(bytes);
  const words = new Uint32Array(bytes.buffer);
  const blueFirst = frame.format.startsWith('BGR');
  frame.close();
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
  return bytes;
}

onmessage = async ({ data }) => {
  if (data.settings) {
    settings = data.settings;
    makeToneTables();
    return;
  }
  if ('lut' in data) {
    lut = data.lut;
    return;
  }
  const { frame, width, height, scale } = data;
  const isSized = frame instanceof ImageBitmap;
  const bitmap = isSized ? frame : await createImageBitmap(frame, { resizeWidth: width, resizeHeight: height, resizeQuality: 'low' });
  const input = await bytesOf(bitmap);
  frame.close();
  bitmap.close();
  if (image.width !== width || image.height !== height) image = new ImageData(width, height);
  compute(input, new Uint32Array(image.data.buffer), width, height, scale);
  if (canvas.width !== width) canvas.width = width;
  if (canvas.height !== height) canvas.height = height;
  context.putImageData(image, 0, 0);
  const result = canvas.transferToImageBitmap();
  postMessage(result, [result]);
};
