'use strict';
// The eight overlay layers above Program. New content loads unseen in its layer and takes the old content's place when
// it is ready; what leaves plays its way out first and then gives back its media.

const MAX_LEAVE_MS = 3000;

const slots = Array.from({ length: 8 }, (_, i) => {
  const layer = document.createElement('div');
  layer.className = 'layer';
  layer.style.zIndex = 10 + i;
  layer.dataset.fx = 'fade';
  document.body.append(layer);
  // turn: counts what was asked of the slot, so that a late step of an earlier wish does nothing
  return { layer, key: null, src: '', turn: 0, content: null, leaveMs: 300 };
});

const keyOf = (item) => item &&
  `${item.kind}|${item.src}|${(item.subs || []).map((sub) => `${sub.kind}:${sub.src}`).join(',')}`;

const volumeOf = (item) => Math.min(1, (item.volume ?? 100) / 100);

// --- content

function makeElement(item) {
  if (item.kind === 'image') {
    const image = new Image();
    image.decoding = 'sync';
    image.crossOrigin = 'anonymous';
    image.src = fileAddress(item.src);
    return image;
  }
  if (item.kind === 'camera' || item.kind === 'stream' || item.kind === 'video') {
    const video = document.createElement('video');
    video.playsInline = true;
    if (item.kind === 'camera') ZunoCam.attach(video, ZunoCam.parse(item.src));
    if (item.kind === 'stream') ZunoLive.attach(video, item.src, { muted: item.muted, volume: item.volume });
    if (item.kind === 'video') {
      video.crossOrigin = 'anonymous';
      video.autoplay = true;
      video.loop = !!item.loop;
      video.src = fileAddress(item.src);
    }
    return video;
  }
  const frame = document.createElement('iframe');
  frame.allow = 'autoplay';
  frame.setAttribute('allowtransparency', 'true');
  frame.src = /^https?:/i.test(item.src) ? item.src : fileAddress(item.src);
  return frame;
}

function makeContent(item) {
  const box = document.createElement('div');
  box.className = 'content';
  if (item.kind !== 'multi') {
    box.append(makeElement(item));
    return box;
  }
  for (const sub of item.subs || []) {
    const part = document.createElement('div');
    part.className = 'sub';
    part.append(makeElement(sub));
    box.append(part);
  }
  return box;
}

// Place, crop and keying, and a video's sound; a web page fills its layer as it is.
function adjust(box, item) {
  if (item.kind === 'multi') [...box.children].forEach((part, i) => adjust(part, item.subs[i]));
  else if (item.kind !== 'web') ZunoKey.apply(box, item.layout);
  if (item.kind !== 'video') return;
  const video = box.querySelector('video');
  video.muted = !!item.muted;
  video.volume = volumeOf(item);
}

function loaded(element) {
  if (element.tagName === 'IMG') return element.decode().catch(() => {});
  const isFrame = element.tagName === 'IFRAME';
  const events = isFrame ? ['load'] : ['loadeddata', 'error'];
  return new Promise((resolve) => {
    for (const event of events) element.addEventListener(event, resolve, { once: true });
    setTimeout(resolve, isFrame ? 2500 : 1500);
  });
}

function discard(box) {
  if (!box) return;
  ZunoCam.detachAll(box);
  ZunoLive.detachAll(box);
  ZunoKey.release(box);
  box.remove();
  for (const video of box.querySelectorAll('video')) {
    video.pause();
    video.removeAttribute('src');
    video.load();
  }
}

// --- slots

async function enter(slot, item) {
  const turn = slot.turn;
  const box = makeContent(item);
  box.style.opacity = '0';
  const waiting = [...box.querySelectorAll('img, video, iframe')].map(loaded);
  slot.layer.append(box);
  adjust(box, item);
  slot.coming = { box, item };
  await Promise.all(waiting);
  await Promise.race([ZunoKey.ready(box), new Promise((resolve) => setTimeout(resolve, 1500))]);
  if (slot.turn !== turn) return;
  discard(slot.content?.box);
  slot.content = slot.coming;
  slot.coming = null;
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
  const fadeOut = () => slot.layer.classList.remove('on');
  if (outMs) after(outMs, fadeOut);
  else fadeOut();
  after(outMs + slot.leaveMs + 40, () => {
    discard(content?.box);
    slot.content = null;
  });
}

listen('overlays', (payload) => slots.forEach((slot, i) => {
  const item = payload[i] ?? null;
  const key = keyOf(item);
  if (key === slot.key) return item && adjust((slot.coming ?? slot.content).box, item);
  slot.key = key;
  slot.src = item?.src ?? '';
  slot.turn++;
  discard(slot.coming?.box);
  slot.coming = null;
  if (item) enter(slot, item);
  else leave(slot);
}));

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

function tellTitle(slot, message) {
  for (const content of [slot.content, slot.coming]) {
    content?.box.querySelector('iframe')?.contentWindow?.postMessage(message, '*');
  }
}

listen('title-values', ({ src, values }) => {
  for (const slot of slots) if (slot.src === src) tellTitle(slot, { zunoTitle: values });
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
