'use strict';
// The eight overlay layers above Program. New content loads unseen in its layer and takes the old content's place when
// it is ready; what leaves plays its way out first and then gives back its media.

const MAX_LEAVE_MS = 3000;
const FRAME = { allow: 'autoplay', allowtransparency: 'true' }; // of a web page

const slots = Array.from({ length: 8 }, (_, i) => {
  const layer = document.createElement('div');
  layer.className = 'layer';
  layer.style.zIndex = 10 + i;
  layer.dataset.fx = 'fade';
  document.body.append(layer);
  // turn: counts what was asked of the slot, so that a late step of an earlier wish does nothing
  return { layer, item: null, key: null, turn: 0, coming: null, content: null, leaveMs: 300 };
});

// Place, crop, keying and sound. Nobody sees what is coming yet: its videos stand at their beginning.
function adjust({ coming, content, item }) {
  const target = coming ?? content;
  const spec = ZunoPicture.ofOverlay(item);
  const wanted = coming ? ZunoPicture.paused(spec) : spec;
  ZunoKey.apply(target.box, item.layout);
  ZunoPicture.sync(target.box, wanted, target.spec);
  target.spec = wanted;
}

const pictureDrawn = () => new Promise(requestAnimationFrame);
const discard = (content) => content && ZunoPicture.discard(content.box);

async function enter(slot) {
  const { turn, item: { src } } = slot;
  const box = ZunoPicture.build(ZunoPicture.ofOverlay(slot.item), { frame: FRAME });
  box.className = 'content';
  box.style.opacity = '0';
  slot.layer.append(box);
  slot.coming = { box, spec: null };
  adjust(slot);
  await ZunoPicture.ready(box);
  if (slot.turn !== turn) return;
  if (lastValues.has(src)) tellFrame(slot.coming, { zunoTitle: lastValues.get(src) });
  // A busy page hears it late: the title would be seen half way in, and then coming in again.
  tellFrame(slot.coming, { zunoBegin: 'wait' });
  await pictureDrawn();
  await pictureDrawn();
  if (slot.turn !== turn) return;
  tellFrame(slot.coming, { zunoBegin: 1 });
  discard(slot.content);
  slot.content = slot.coming;
  slot.coming = null;
  adjust(slot);
  box.style.opacity = '';
  requestAnimationFrame(() => slot.turn === turn && slot.layer.classList.add('on'));
}

function leave(slot) {
  const turn = slot.turn;
  const { content } = slot;
  const frame = content?.box.querySelector('iframe');
  const outMs = (frame && content.outMs) || 0;
  if (outMs) frame.contentWindow.postMessage({ zunoOut: 1 }, '*');
  const after = (ms, step) => setTimeout(() => slot.turn === turn && step(), ms);
  const fadeOut = () => {
    slot.layer.classList.remove('on');
    if (content) ZunoPicture.hush(content.box, slot.leaveMs);
  };
  if (outMs) after(outMs, fadeOut);
  else fadeOut();
  after(outMs + slot.leaveMs + 40, () => {
    discard(content);
    slot.content = null;
  });
}

listen('overlays', (payload) => {
  for (const src of lastValues.keys()) if (!payload.some((item) => item?.src === src)) lastValues.delete(src);
  slots.forEach((slot, i) => fillSlot(slot, payload[i] ?? null));
});

function fillSlot(slot, item) {
  const key = item && ZunoPicture.keyOf(ZunoPicture.ofOverlay(item));
  slot.item = item;
  if (key === slot.key) return item && adjust(slot);
  slot.key = key;
  slot.turn++;
  discard(slot.coming);
  slot.coming = null;
  if (item) enter(slot);
  else leave(slot);
}

listen('overlay-fx', (payload) => slots.forEach((slot, i) => {
  const { kind = 'fade', ms = 300 } = payload[i] ?? {};
  const { layer } = slot;
  // A layer that is off takes its new starting place at once: moving there, the next overlay would begin half way.
  const jumps = layer.dataset.fx !== kind && !layer.classList.contains('on');
  if (jumps) layer.style.transition = 'none';
  layer.dataset.fx = kind;
  layer.style.setProperty('--d', `${ms}ms`);
  if (jumps) {
    layer.getBoundingClientRect();
    layer.style.transition = '';
  }
  slot.leaveMs = kind === 'cut' ? 0 : Math.min(ms, MAX_LEAVE_MS);
}));

// --- titles, which run in frames

function tellFrame(content, message) {
  for (const frame of content?.box.querySelectorAll('iframe') ?? []) frame.contentWindow?.postMessage(message, '*');
}
function tellTitle(slot, message) {
  tellFrame(slot.content, message);
  tellFrame(slot.coming, message);
}

// A page that is still loading has read its file already, but cannot listen yet: it gets the newest texts afterwards.
const lastValues = new Map(); // by address, of the titles that are shown now
listen('title-values', ({ src, values }) => {
  const { __anim, ...texts } = values;
  if (Object.keys(texts).length) lastValues.set(src, texts);
  for (const slot of slots) if (slot.item?.src === src) tellTitle(slot, { zunoTitle: values });
});
listen('video-time', (payload) => slots.forEach((slot) => tellTitle(slot, { zunoVideo: payload ?? null })));

// A title announces how long its way out takes.
addEventListener('message', ({ source, data }) => {
  if (!(data?.zunoOutMs > 0)) return;
  for (const content of slots.flatMap((slot) => [slot.content, slot.coming])) {
    const frames = content ? [...content.box.querySelectorAll('iframe')] : [];
    if (frames.some((frame) => frame.contentWindow === source)) content.outMs = Math.min(data.zunoOutMs, MAX_LEAVE_MS);
  }
});
