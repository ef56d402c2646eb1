'use strict';
// The pen, marker and laser pointer drawn over the output. Points are kept as fractions of the window, so that strokes
// stay in place when it changes size.

const ink = { on: false, tool: 'pen', color: '#ef4444', width: 4 };
const TRAIL_MS = 350;
const LASER_MS = 2500;

// Finished strokes lie on a canvas of their own, so that a move draws only the stroke it belongs to.
const [doneCanvas, inkCanvas] = ['inkDone', 'ink'].map((id) => {
  const canvas = document.createElement('canvas');
  canvas.id = id;
  document.body.append(canvas);
  return canvas;
});
const [donePen, pen] = [doneCanvas, inkCanvas].map((canvas) => canvas.getContext('2d'));

let strokes = [];
let drawing = null; // the stroke being drawn
let laser = null; // {x, y, trail: [{x, y, at}]}
let laserTimer = 0;

function resizeInk() {
  const d = devicePixelRatio || 1;
  for (const canvas of [doneCanvas, inkCanvas]) {
    canvas.width = Math.round(innerWidth * d);
    canvas.height = Math.round(innerHeight * d);
  }
  redrawFinished();
  redraw();
}

function drawStroke(pen, { tool, color, width, points }) {
  const { width: w, height: h } = inkCanvas;
  const marker = tool === 'marker';
  const at = (point) => [point.x * w, point.y * h];
  pen.save();
  pen.lineCap = pen.lineJoin = 'round';
  pen.strokeStyle = color;
  pen.lineWidth = Math.max(1, (width / 1000) * w * (marker ? 4 : 1));
  if (marker) {
    pen.globalAlpha = 0.38;
  } else {
    pen.shadowColor = 'rgba(0,0,0,.35)';
    pen.shadowBlur = pen.lineWidth * 0.6;
  }
  const [startX, startY] = at(points[0]);
  pen.beginPath();
  pen.moveTo(startX, startY);
  if (points.length === 1) pen.lineTo(startX + 0.1, startY);
  for (let i = 1; i < points.length; i++) {
    const [fromX, fromY] = at(points[i - 1]);
    const [toX, toY] = at(points[i]);
    pen.quadraticCurveTo(fromX, fromY, (fromX + toX) / 2, (fromY + toY) / 2);
  }
  if (points.length > 1) pen.lineTo(...at(points.at(-1)));
  pen.stroke();
  pen.restore();
}

function drawLaser() {
  const { width: w, height: h } = inkCanvas;
  laser.trail.forEach((point, i) => {
    pen.fillStyle = `rgba(239,68,68,${(0.25 * (i + 1)) / laser.trail.length})`;
    pen.beginPath();
    pen.arc(point.x * w, point.y * h, 0.006 * w, 0, 2 * Math.PI);
    pen.fill();
  });
  const [x, y, r] = [laser.x * w, laser.y * h, 0.009 * w * 2.4];
  const glow = pen.createRadialGradient(x, y, 0, x, y, r);
  glow.addColorStop(0, '#fff');
  glow.addColorStop(0.25, 'rgba(255,40,40,1)');
  glow.addColorStop(1, 'rgba(255,40,40,0)');
  pen.fillStyle = glow;
  pen.beginPath();
  pen.arc(x, y, r, 0, 2 * Math.PI);
  pen.fill();
}

function redrawFinished() {
  donePen.clearRect(0, 0, doneCanvas.width, doneCanvas.height);
  for (const stroke of strokes) drawStroke(donePen, stroke);
}

function redraw() {
  pen.clearRect(0, 0, inkCanvas.width, inkCanvas.height);
  if (drawing) drawStroke(pen, drawing);
  if (!laser) return;
  laser.trail = laser.trail.filter((point) => performance.now() - point.at < TRAIL_MS);
  drawLaser();
}

// The trail fades although the pointer rests.
function animateLaser() {
  if (!laser?.trail.length) return;
  redraw();
  requestAnimationFrame(animateLaser);
}

function hideLaser() {
  clearTimeout(laserTimer);
  if (!laser) return;
  laser = null;
  redraw();
}

function moveLaser(x, y) {
  const wasStill = !laser?.trail.length;
  laser = { x, y, trail: [...(laser?.trail ?? []), { x, y, at: performance.now() }] };
  clearTimeout(laserTimer);
  laserTimer = setTimeout(hideLaser, LASER_MS);
  if (wasStill) animateLaser();
}

// A stroke counts from its beginning: the picture beneath may change before it ends.
const reportStrokes = () => invoke('ink_report', { strokes: strokes.length + (drawing ? 1 : 0) }).catch(() => {});

function finishStroke() {
  strokes.push(drawing);
  drawStroke(donePen, drawing);
  drawing = null;
  reportStrokes();
}

function pointer({ kind, x, y }) {
  if (!Number.isFinite(x) || !Number.isFinite(y)) return;
  if (ink.tool === 'laser') {
    if (kind === 'leave') hideLaser();
    else moveLaser(x, y);
    return;
  }
  if (kind === 'down') {
    drawing = { tool: ink.tool, color: ink.color, width: ink.width, points: [{ x, y }] };
    reportStrokes();
  } else if (kind === 'move' && drawing) {
    drawing.points.push({ x, y });
  } else if (kind === 'up' && drawing) {
    finishStroke();
  } else {
    return;
  }
  redraw();
}

function takePen(state) {
  Object.assign(ink, state);
  document.body.classList.toggle('ink-on', ink.on);
  document.body.classList.toggle('ink-laser', ink.on && ink.tool === 'laser');
  if (!ink.on || ink.tool !== 'laser') hideLaser();
  if (drawing && (!ink.on || ink.tool === 'laser')) {
    finishStroke(); // its end would not be heard
    redraw();
  }
}

listen('ink', (payload) => {
  switch (payload.op) {
    case 'state':
      takePen(payload.state);
      break;
    case 'ptr':
      pointer(payload);
      break;
    case 'undo':
    case 'clear':
      if (payload.op === 'clear') strokes = [];
      else strokes.pop();
      if (payload.op === 'clear') drawing = null;
      redrawFinished();
      redraw();
      reportStrokes();
      break;
  }
});

// Drawing on this window itself: a touch screen, or the output shown within the console.
function drawHere(kind, event) {
  if (ink.on) pointer({ kind, x: event.clientX / innerWidth, y: event.clientY / innerHeight });
}
inkCanvas.addEventListener('pointerdown', (event) => {
  inkCanvas.setPointerCapture(event.pointerId);
  drawHere('down', event);
});
inkCanvas.addEventListener('pointermove', (event) => drawHere(event.buttons & 1 ? 'move' : 'hover', event));
inkCanvas.addEventListener('pointerup', (event) => drawHere('up', event));
inkCanvas.addEventListener('pointerleave', (event) => ink.tool === 'laser' && drawHere('leave', event));
addEventListener('resize', resizeInk);
resizeInk();
invoke('ink_get').then(takePen, () => {});
