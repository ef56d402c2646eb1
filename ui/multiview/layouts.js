// Where the cells of a monitor wall lie. A cell is {t, x, y, w, h}: 'pgm', 'pvw', 'clock' or 'in' for an input.

// Row by row.
function grid(columns, rows, x, y, w, h) {
  return Array.from({ length: columns * rows }, (_, i) => ({
    t: 'in',
    x: x + (i % columns) * w / columns,
    y: y + Math.floor(i / columns) * h / rows,
    w: w / columns,
    h: h / rows,
  }));
}
let cell = (t, x, y, w, h) => ({ t, x, y, w, h });
let previewFirst = cells => cells.map((one, i) => ({ ...one, t: ['pvw', 'pgm'][i] ?? one.t }));
let halves = y => [cell('pvw', 0, y, 960, 540), cell('pgm', 960, y, 960, 540)];

// In a frame of 1920 by 1080.
let FIXED = {
  pp8: [...halves(0), ...grid(4, 2, 0, 540, 1920, 540)],
  pp18: [...halves(0), ...grid(6, 3, 0, 540, 1920, 540)],
  pp32: [...halves(0), ...grid(8, 4, 0, 540, 1920, 540)],
  pgmbig: [
    cell('pgm', 0, 0, 1440, 810), cell('pvw', 1440, 0, 480, 270),
    ...grid(1, 2, 1440, 270, 480, 540), ...grid(4, 1, 0, 810, 1920, 270),
  ],
  grid9: previewFirst(grid(3, 3, 0, 0, 1920, 1080)),
  grid16: previewFirst(grid(4, 4, 0, 0, 1920, 1080)),
  pp: [...halves(200), cell('clock', 0, 760, 1920, 320)],
};

// --- Walls of unusual shape: every cell keeps 16:9 ---

let whole = value => Math.floor(value + 1e-6);

// Rows of inputs beside a picture that is as high as the wall.
function besides(width, H) {
  for (const rows of [2, 3, 4]) {
    const h = H / rows, w = h * 16 / 9, columns = whole(width / w);
    if (columns > 0) return { columns, rows, w: columns * w };
  }
  return null;
}

let ADAPTIVE = {
  strip(W, H) {
    const big = H * 16 / 9, count = Math.max(2, whole(W / big));
    const w = Math.min(big, W / count), h = w * 9 / 16;
    return { unit: h / 1080, cells: previewFirst(grid(count, 1, (W - count * w) / 2, (H - h) / 2, count * w, h)) };
  },
  wide(W, H) {
    const big = H * 16 / 9, side = besides(W - 2 * big, H);
    if (!side) return ADAPTIVE.strip(W, H);
    const x = (W - 2 * big - side.w) / 2;
    return {
      unit: H / 1080,
      cells: [
        cell('pvw', x, 0, big, H), cell('pgm', x + big, 0, big, H),
        ...grid(side.columns, side.rows, x + 2 * big, 0, side.w, H),
      ],
    };
  },
  widepgm(W, H) {
    const big = H * 16 / 9, side = 2 * big > W + 1e-6 ? null : besides((W - big) / 2, H);
    if (!side) return ADAPTIVE.wide(W, H);
    const x = (W - big) / 2, left = grid(side.columns, side.rows, x - side.w, 0, side.w, H);
    const [preview] = left.splice(side.columns - 1, 1);
    return {
      unit: H / 1080,
      cells: [
        cell('pgm', x, 0, big, H), { ...preview, t: 'pvw' }, ...left, ...grid(side.columns, side.rows, x + big, 0, side.w, H),
      ],
    };
  },
  tall(W, H) {
    const h = Math.min(W * 9 / 16, H / 2), w = h * 16 / 9, x = (W - w) / 2;
    const cells = [cell('pgm', x, 0, w, h), cell('pvw', x, h, w, h)];
    for (const columns of [2, 3, 4]) {
      const high = w / columns * 9 / 16, rows = whole((H - 2 * h) / high);
      if (rows > 0) return { unit: w / 1920, cells: [...cells, ...grid(columns, rows, x, 2 * h, w, rows * high)] };
    }
    return { unit: w / 1920, cells };
  },
};

function shapeOf(layout, W, H) {
  if (layout !== 'auto') return layout;
  return W / H >= 2.4 ? 'widepgm' : H / W >= 1.2 ? 'tall' : 'pp8';
}

// Neighbours meet, however their common edge was worked out.
let pixel = value => Math.round(Math.round(value * 1000) / 1000);

// The cells on whole pixels of a window of that size, and how many pixels a unit of text has.
export function layOut({ layout, boxes, fit }, W, H) {
  const shape = shapeOf(layout, W, H);
  let { unit, cells } = ADAPTIVE[shape]?.(W, H) ?? {};
  if (!cells) {
    const scale = Math.min(W / 1920, H / 1080), stretched = fit === 'stretch';
    const across = stretched ? W / 1920 : scale, down = stretched ? H / 1080 : scale;
    const left = (W - 1920 * across) / 2, top = (H - 1080 * down) / 2;
    const own = shape === 'custom' && boxes?.length &&
      boxes.slice(0, 100).map(box => cell(box.t || 'in', box.x * 1920, box.y * 1080, box.w * 1920, box.h * 1080));
    unit = scale;
    cells = (own || FIXED[shape] || FIXED.pp8).map(({ t, x, y, w, h }) =>
      cell(t, left + x * across, top + y * down, w * across, h * down));
  }
  return {
    unit,
    cells: cells.map(({ t, x, y, w, h }) => {
      const left = pixel(x), top = pixel(y);
      return cell(t, left, top, pixel(x + w) - left, pixel(y + h) - top);
    }),
  };
}
