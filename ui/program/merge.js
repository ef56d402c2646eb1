'use strict';
// Merge: pictures that both contents share move from their old place to the new one, the rest cross-fades.

function partsOf(layer, spec) {
  if (spec.type !== 'multi') return [{ key: contentKey(spec), box: layer }];
  const boxes = subLayers(layer);
  return spec.items.flatMap((item, i) => (boxes[i] ? [{ key: contentKey(item.render), box: boxes[i] }] : []));
}

function pictureOf(box) {
  const canvas = box.querySelector(':scope > canvas.key');
  if (canvas && canvas.style.visibility !== 'hidden') return canvas;
  return box.querySelector(':scope > img, :scope > video') ?? box;
}

// Each new part with the old part that shows the same thing, or none.
function pairParts(fresh, old, oldSpec, newSpec) {
  const pool = partsOf(old, oldSpec);
  return partsOf(fresh, newSpec).map((part) => {
    const at = pool.findIndex((candidate) => candidate.key === part.key);
    return { part, match: at < 0 ? null : pool.splice(at, 1)[0] };
  });
}

// The films that both contents show. One that has ended begins anew.
function sharedFilms(fresh, old, oldSpec, newSpec) {
  return pairParts(fresh, old, oldSpec, newSpec)
    .map(({ part, match }) => ({ film: videoOf(part.box), before: match && videoOf(match.box) }))
    .filter(({ film, before }) => film?.src && film.src === before?.src && !before.ended);
}

const OPENING_MS = 400; // most films have their first picture sooner

// A film goes on where it was. Done while the new content still waits, so that its first picture is the right one: the one
// that the film on air comes to `ahead` milliseconds later.
function alignVideos(fresh, old, oldSpec, newSpec, ahead = 0) {
  for (const { film, before } of sharedFilms(fresh, old, oldSpec, newSpec)) {
    const place = before.currentTime + (before.paused ? 0 : ahead / 1000 * before.playbackRate);
    if (Math.abs(film.currentTime - place) > 0.25) film.currentTime = place;
  }
}

// Shown sooner, the film would be ahead of itself, and a word would be missing.
function msUntilAligned(fresh, old, oldSpec, newSpec) {
  const left = sharedFilms(fresh, old, oldSpec, newSpec)
    .map(({ film, before }) => (before.paused ? 0 : (film.currentTime - before.currentTime) / before.playbackRate * 1000));
  return Math.max(0, ...left.filter((ms) => ms <= OPENING_MS));
}

// The start state of a Merge, or null when the contents share no picture.
function prepMerge(fresh, old, oldSpec, newSpec) {
  const merge = { moved: [], faded: [], fresh };
  const hidden = [];
  for (const { part, match } of pairParts(fresh, old, oldSpec, newSpec)) {
    const picture = pictureOf(part.box);
    const oldPicture = match && pictureOf(match.box);
    const to = picture.getBoundingClientRect();
    const from = oldPicture?.getBoundingClientRect();
    if (!from || from.width < 1 || from.height < 1 || to.width < 1 || to.height < 1) {
      if (part.box !== fresh) merge.faded.push(part.box);
      continue;
    }
    const box = part.box.getBoundingClientRect();
    const sx = from.width / to.width;
    const sy = from.height / to.height;
    const middle = (rect) => [rect.left + rect.width / 2, rect.top + rect.height / 2];
    const [originX, originY] = middle(box);
    const [fromX, fromY] = middle(from);
    const [toX, toY] = middle(to);
    const x = fromX - originX - sx * (toX - originX);
    const y = fromY - originY - sy * (toY - originY);
    // The box moves, not the picture, whose own transform places it and may be edited meanwhile.
    merge.moved.push({ box: part.box, start: `translate(${x}px, ${y}px) scale(${sx}, ${sy})` });
    hidden.push(match.box === old ? oldPicture : match.box);
  }
  if (!merge.moved.length) return null;
  alignVideos(fresh, old, oldSpec, newSpec);
  for (const { box, start } of merge.moved) Object.assign(box.style, { transition: 'none', transform: start });
  for (const box of merge.faded) Object.assign(box.style, { transition: 'none', opacity: '0' });
  for (const element of hidden) element.style.opacity = '0'; // only one copy moves
  fresh.style.background = 'transparent'; // the old content fades beneath
  old.style.transition = 'none';
  stage.getBoundingClientRect(); // draws the start state
  return merge;
}

function runMerge(merge, old, ms) {
  for (const { box } of merge.moved) {
    Object.assign(box.style, { transition: `transform ${ms}ms ${EASED}`, transform: 'translate(0px, 0px) scale(1, 1)' });
  }
  for (const box of merge.faded) Object.assign(box.style, { transition: `opacity ${ms}ms linear`, opacity: '' });
  Object.assign(old.style, { transition: `opacity ${ms}ms linear`, opacity: '0' });
}

function endMerge(merge) {
  for (const { box } of merge.moved) Object.assign(box.style, { transition: '', transform: '' });
  for (const box of merge.faded) Object.assign(box.style, { transition: '', opacity: '' });
  merge.fresh.style.background = '';
}
