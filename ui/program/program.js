'use strict';
// The Program page of one output: shows what `render` events describe. New content is built beneath the picture on
// air and takes its place once it is ready, so that nothing ever flashes black.

const stage = document.getElementById('stage');

let settings = { aspect: 'R16x9', fit: 'Fit', transition: 'Cut', fadeMs: 300 };
let curLayout = null;
let curCue = null; // whose picture the newest description is
let current = null; // {key, layer, spec, cue}: what is on air
let coming = null; // {key, layer, spec, effect, ms, beneath}: new content that is not ready yet
let ahead = null; // {key, layer, spec, whole}: a film that is likely to follow, unseen with its first picture
let tbar = null; // {key, layer, spec, pos, ready, before}: Preview's content while the operator fades by hand
let covered = false; // a web page or a slide show lies over this page
let blackTimer = 0;

// --- place

// In whole device pixels and rounded like the program's own size of an output: a page drawn for this size must not be
// resampled.
function layout() {
  const ratio = { R4x3: 4 / 3, R16x9: 16 / 9, R9x16: 9 / 16 }[settings.aspect];
  const d = devicePixelRatio || 1;
  const full = { width: Math.round(innerWidth * d), height: Math.round(innerHeight * d) };
  let { width, height } = full;
  if (ratio && width / height > ratio) width = Math.round(height * ratio);
  else if (ratio) height = Math.round(width / ratio);
  stage.style.left = Math.floor((full.width - width) / 2) / d + 'px';
  stage.style.top = Math.floor((full.height - height) / 2) / d + 'px';
  stage.style.width = width / d + 'px';
  stage.style.height = height / d + 'px';
  stage.classList.toggle('fill', settings.fit === 'Fill');
}

// --- order of the layers: content that waits lies at the bottom, covered by the opaque picture on air

const layers = () => [...stage.querySelectorAll(':scope > .layer')].sort((a, b) => a.style.zIndex - b.style.zIndex);

function restack(order) {
  order.forEach((layer, i) => {
    layer.style.zIndex = i + 1;
  });
}

function putBeneath(layer) {
  const order = layers();
  stage.append(layer);
  restack([layer, ...order]);
}

function putOnTop(layer) {
  if (!layer.isConnected) stage.append(layer);
  const order = [...layers().filter((other) => other !== layer), layer];
  if (tbar && tbar.layer !== layer) order.push(...order.splice(order.indexOf(tbar.layer), 1)); // stays above Program
  restack(order);
}

function discardBeneath(layer) {
  for (const other of layers()) {
    if (other === layer) return;
    // What is on air by now may still lie beneath: a stinger brings it up later.
    if (other !== coming?.layer && other !== current.layer && other !== ahead?.layer) discard(other);
  }
}

// --- a new description

function apply(spec, id) {
  const key = contentKey(spec);
  const isSame = current?.key === key && !covered;
  const isEdit = isSame && current.cue === curCue;
  clearTimeout(blackTimer);
  if (tbar && spec.type !== 'browser' && finishTbar(key, spec)) return reportShown(id);
  if (coming && (coming.key !== key || isEdit)) {
    discard(coming.layer);
    coming = null;
  }

  if (spec.type === 'browser' || spec.type === 'native') {
    cover(spec);
  } else if (coming) {
    Object.assign(coming, { spec, id, cue: curCue, beneath: false });
    ZunoKey.apply(coming.layer, curLayout);
    return;
  } else if (isEdit || (isSame && !isAnimated(transition()))) { // another input with the same sources has its transition
    update(spec);
  } else if (isTurned(spec)) {
    turnParts(key, spec);
  } else {
    prepare(key, spec, id);
    return;
  }
  reportShown(id);
}

// The last picture stays, without sound, while another window comes up over it. A slide show's place is black in the
// end: should its window go away, the old cue must not reappear.
function cover(spec) {
  covered = true;
  layers().filter((layer) => layer !== tbar?.layer).forEach(still);
  if (spec.type === 'native' && current && current.key !== 'black') {
    blackTimer = setTimeout(() => prepare('black', { type: 'none' }, null, true), 1000);
  }
}

function update(spec) {
  ZunoKey.apply(current.layer, curLayout);
  for (const film of current.layer.querySelectorAll('video[src]:not([data-live])')) {
    if (film.error) loadAgain(film); // its drive may be back
  }
  sync(current.layer, spec, current.spec);
  for (const picture of current.layer.querySelectorAll('.back')) {
    if (picture.nextSibling.style.cssText !== picture.videoStyle) picture.remove(); // laid out anew
  }
  Object.assign(current, { spec, cue: curCue });
  preload(spec.preload);
}

// Whether the same cue goes on with another page or file in a part of its picture.
function isTurned(spec) {
  return !covered && spec.type === 'multi' && current?.spec.type === 'multi' && curCue && current.cue === curCue &&
    spec.items.length === current.spec.items.length;
}

// Only those parts are made anew, so that a film beside them plays on.
function turnParts(key, spec) {
  const parts = subLayers(current.layer);
  const before = current.spec;
  Object.assign(current, { key, spec });
  spec.items.forEach(({ render, layout }, i) => {
    if (contentKey(render) === contentKey(before.items[i].render)) {
      ZunoKey.apply(parts[i], layout);
      sync(parts[i], render, before.items[i].render);
    } else {
      turnPart(parts[i], i);
    }
  });
}

// Whoever clears up a folder takes photos out of a list that runs: the one before them stays.
const isGone = (box) => box.querySelector(':scope > img')?.naturalWidth === 0;

async function turnPart(old, i) {
  const { render, layout } = current.spec.items[i];
  const { layer } = current;
  const ms = settings.transition === 'Cut' ? 0 : Math.max(0, settings.fadeMs || 0);
  const fresh = build(render);
  const waiting = paused(render);
  fresh.className = 'sub';
  fresh.style.opacity = '0';
  fresh.replaced = [old, ...(old.replaced ?? [])]; // one that was never seen has left others standing
  old.className = 'turned';
  old.after(fresh);
  ZunoKey.apply(fresh, layout);
  sync(fresh, waiting, null);
  await ZunoPicture.ready(fresh);
  if (fresh.className !== 'sub' || !fresh.isConnected) return; // turned again, or off the air
  if (isGone(fresh) && old.querySelector(':scope > img')) return;
  // Under a web page or a slide show it waits on, unheard.
  if (current.layer === layer && !covered) sync(fresh, current.spec.items[i].render, waiting);
  for (const part of fresh.replaced) hush(part, ms);
  Object.assign(fresh.style, { transition: ms ? `opacity ${ms}ms linear` : '', opacity: '' });
  setTimeout(() => {
    fresh.replaced.forEach(discard);
    fresh.replaced = [];
    fresh.style.transition = '';
  }, ms && ms + 60);
}

// Opening a film takes longer than all the rest of a take.
function openAhead(spec) {
  const key = contentKey(spec);
  if (ahead?.key === key) return;
  if (ahead) discard(ahead.layer);
  ahead = null;
  if (spec.type !== 'video' || current?.key === key || coming?.key === key) return;
  const layer = build(spec);
  layer.style.opacity = '0';
  putBeneath(layer);
  sync(layer, spec, null);
  ahead = { key, layer, spec, whole: ZunoPicture.ready(layer) };
}

function takeAhead(key) {
  if (ahead?.key !== key) return null;
  const opened = ahead;
  ahead = null;
  opened.layer.style.opacity = '';
  return opened;
}

const transition = () => ({ effect: settings.transition || 'Cut', ms: Math.max(0, settings.fadeMs || 0) });

// `beneath`: the window that lies over this page stays there.
async function prepare(key, spec, id, beneath = false) {
  const opened = takeAhead(key);
  const layer = opened?.layer ?? build(spec);
  // The transition belongs to this change: a description that follows while the content loads brings another one.
  const next = { key, layer, spec, id, beneath, cue: curCue, ...transition() };
  const waiting = paused(spec);
  coming = next;
  if (!opened) putBeneath(layer);
  ZunoKey.apply(layer, curLayout);
  const align = () => alignVideos(layer, current.layer, current.spec, spec, OPENING_MS);
  if (current?.key === key && !covered) align(); // before `sync`: the description may ask for another place
  sync(layer, waiting, opened?.spec);
  if (current && next.effect === 'Merge') align();
  await (opened ? opened.whole.then(() => ZunoKey.ready(layer)).then(nextPaint) : ZunoPicture.ready(layer));
  if (current) await pause(msUntilAligned(layer, current.layer, current.spec, spec));
  if (coming !== next) return;
  coming = null;
  if (isGone(layer) && current?.spec.type === 'image' && next.cue && next.cue === current.cue && !covered) {
    discard(layer);
    preload(next.spec.preload);
    reportShown(next.id);
    return;
  }
  backVideos(layer);
  show(next, waiting);
}

const nextPaint = () => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve)));

function isAnimated({ effect, ms }) {
  if (!current || covered) return false;
  if (effect === 'Stinger') return !!stingers[0];
  if (effect === 'Stinger2') return !!stingers[1];
  return effect !== 'Cut' && ms > 0;
}

function show(next, prepared) {
  const { key, layer, spec, cue, ms } = next;
  const old = current;
  const animated = isAnimated(next);
  const stinger = animated ? ['Stinger', 'Stinger2'].indexOf(next.effect) : -1;
  if (old) {
    retireFromReports(old.layer);
    if (animated && stinger < 0) hush(old.layer, ms);
  }
  if (spec.type === 'video') delete videoOf(layer).dataset.quiet;
  current = { key, layer, spec, cue };
  covered = next.beneath;
  if (stinger < 0) putOnTop(layer);
  sync(layer, spec, prepared);
  if (old) handOverSound(old, current);

  if (stinger >= 0) {
    runStinger(stinger, () => {
      if (!layer.isConnected) return;
      if (current.layer === layer) putOnTop(layer);
      discardBeneath(layer);
    });
  } else if (animated) {
    animate(next, old);
  } else {
    discardBeneath(layer);
  }

  if (spec.type === 'image') {
    requestAnimationFrame(() => invoke('frame_shown', { key: spec.path }).catch(() => {}));
  }
  if (spec.type !== 'video' && positionVideo) reportPosition(null);
  preload(spec.preload);
  reportShown(next.id);
}

// What both pictures show is heard once. A stream's new player takes a moment to begin.
function handOverSound(old, { layer, spec }) {
  for (const { part, match } of pairParts(layer, old.layer, old.spec, spec)) {
    const video = match && videoOf(part.box);
    if (video?.paused) video.addEventListener('play', () => hush(match.box), { once: true });
    else if (video) hush(match.box);
  }
}

function animate({ layer, spec, effect, ms }, old) {
  const merge = effect === 'Merge' ? prepMerge(layer, old.layer, old.spec, spec) : null;
  if (!merge) prepEffect(layer, old.layer, effect);
  requestAnimationFrame(() => requestAnimationFrame(() => {
    if (merge) runMerge(merge, old.layer, ms);
    else runEffect(layer, old.layer, effect, ms);
    setTimeout(() => {
      if (merge) endMerge(merge);
      if (!layer.isConnected) return;
      discardBeneath(layer);
      // A newer transition may already move this layer away, and need the perspective.
      if (current.layer !== layer) return;
      clearEffect(layer);
      stage.style.perspective = '';
    }, ms + 60);
  }));
}

// Its videos play on during the transition, but the position display follows the new content.
function retireFromReports(layer) {
  for (const video of layer.querySelectorAll('video')) video.dataset.quiet = '1';
}

// Tells the program that the picture of an event is painted, when it asked for that.
function reportShown(id) {
  if (id === undefined || id === null) return;
  requestAnimationFrame(() => requestAnimationFrame(() => invoke('program_shown', { id }).catch(() => {})));
}

// --- T-bar

function moveTbar({ phase, render, layout: place, pos }) {
  if (phase === 'pos') {
    if (!tbar) return;
    tbar.pos = Math.min(1, Math.max(0, pos));
    if (tbar.ready) tbar.layer.style.opacity = tbar.pos;
    return;
  }
  const before = tbar;
  tbar = null;
  if (phase !== 'begin' || !['image', 'video', 'camera', 'stream', 'multi'].includes(render?.type)) {
    dropTbar(before);
    return;
  }
  const layer = build(render);
  Object.assign(layer.style, { transition: 'none', opacity: '0' });
  putOnTop(layer);
  ZunoKey.apply(layer, place);
  sync(layer, silent(render), null);
  const next = { key: contentKey(render), layer, spec: render, pos: 0, ready: false, before };
  tbar = next;
  // Until it has a picture it would only darken Program; what was mixed in before it stands so long.
  ZunoPicture.ready(layer).then(() => {
    dropTbar(next.before);
    next.before = null;
    if (tbar !== next) return;
    next.ready = true;
    backVideos(layer);
    layer.style.opacity = next.pos;
  });
}

function dropTbar(mix) {
  if (!mix) return;
  discard(mix.layer);
  dropTbar(mix.before);
  mix.before = null;
}

function silent(spec) {
  if (spec.type !== 'multi') return { ...spec, muted: true };
  return { ...spec, items: spec.items.map((item) => ({ ...item, render: silent(item.render) })) };
}

// The first description after a T-bar move ends it: true when the T-bar's layer has become Program.
function finishTbar(key, spec) {
  // Not an end: the picture on air was only edited, or a part of it turned, while the bar is half way.
  if (tbar.pos < 1 && (current?.key === key || isTurned(spec))) return false;
  const { layer, spec: before } = tbar;
  const isSame = tbar.key === key && tbar.ready;
  dropTbar(tbar.before);
  tbar = null;
  if (!isSame) {
    // Other content takes over (a page drawn at full size): this picture stands until that is there.
    retire(layer);
    if (current?.key === key) setTimeout(() => discard(layer), 400);
    return false;
  }
  if (coming) discard(coming.layer);
  coming = null;
  Object.assign(layer.style, { transition: '', opacity: '' });
  if (current) retireFromReports(current.layer);
  current = { key, layer, spec, cue: curCue };
  covered = false;
  discardBeneath(layer);
  if (spec.type === 'video') delete videoOf(layer).dataset.quiet;
  ZunoKey.apply(layer, curLayout);
  sync(layer, spec, before);
  preload(spec.preload);
  return true;
}

// --- events

listen('render', (payload) => {
  settings = payload.settings;
  curLayout = payload.layout;
  curCue = payload.cue ?? null;
  layout();
  stingerVideo(0);
  stingerVideo(1);
  apply(payload.render, payload.id);
});
listen('preview-render', preloadPreview);
listen('open-ahead', openAhead);
listen('tbar', moveTbar);
listen('released', (payload) => ZunoPicture.silence(!!payload)); // the output belongs to another application
addEventListener('resize', layout);
layout();
invoke('program_ready').catch(() => {});
