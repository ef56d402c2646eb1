// The list of inputs, as tiles with pictures and buttons or as a compact list. A show can hold hundreds: only the
// tiles that changed are built anew, and those out of sight are laid out once there is time.

let CATEGORY_COLOURS = ['#c0392b', '#2e7d32', '#ef8c00', '#8e24aa', '#1e88e5', '#283593'];
let AUDIO_FILE = /\.(mp3|wav|m4a|aac|ogg|oga|opus|flac)$/i;

function isAudioFile(cue) { return cue.kind === 'Video' && !cue.list && AUDIO_FILE.test(cue.source); }

function kindTag(cue) {
  let tag = t('kind.' + cue.kind);
  if (cue.layers) tag = 'MULTI ' + cue.layers.length;
  else if (cue.list) tag = (cue.kind === 'Image' ? 'PHOTOS ' : 'LIST ') + cue.list.files.length;
  else if (isAudioFile(cue)) tag = 'AUDIO';
  return (cue.opts?.virtualOf ? 'VIRT ' : '') + tag + (cue.inputLayers?.length ? ' +' + cue.inputLayers.length : '');
}

function kindIcon(cue) {
  if (cue.layers) return 'layers';
  if (cue.list) return cue.kind === 'Image' ? 'photos' : 'list';
  if (isAudioFile(cue)) return 'sound';
  return { Image: 'image', Pdf: 'file', PowerPoint: 'file', Video: 'film', Canva: 'web', Camera: 'camera', Stream: 'monitor' }[cue.kind];
}

// --- Pictures of inputs ---

// What an input looks like when it is not playing. `live` opens cameras; without it they show an icon.
function cuePicture(cue, live) {
  if (cue.kind === 'Camera' && live) {
    const video = el('video', {});
    ZunoCam.attach(video, { deviceId: cue.camera?.deviceId, label: cue.source, width: cue.camera?.width, height: cue.camera?.height, fps: cue.camera?.fps });
    video.addEventListener('error', () => video.replaceWith(pictureFallback(cue)), { once: true });
    return video;
  }
  const { thumb, video } = S.thumbs[cue.id] ?? {};
  if (thumb) return el('img', { src: fileAddress(thumb), alt: '', draggable: 'false', decoding: 'async' });
  if (video) {
    const still = el('video', { src: fileAddress(video) + '#t=0.5', preload: 'metadata', tabindex: -1 });
    still.muted = true;
    return still;
  }
  return pictureFallback(cue);
}

function pictureFallback(cue) {
  const waiting = ['PowerPoint', 'Pdf'].includes(cue.kind);
  return el('div', { class: 'fallback' }, icon(kindIcon(cue)), waiting && el('span', {}, t('thumbs.generating')));
}

// Layers of a multi view, or of an input with others laid over it, composed into `root`.
function composeLayers(root, layers, live) {
  for (const { cue: id, layout } of layers) {
    const cue = findCue(id);
    if (!cue) continue;
    const layer = el('div', { class: 'layer' }, cuePicture(cue, live));
    if (layer.querySelector('.fallback') && layout) {
      layer.style.transform = `translate(${layout.x * 50}%, ${layout.y * 50}%) scale(${layout.zoom})`;
    }
    root.append(layer);
    ZunoKey.apply(layer, layout ?? null);
  }
}

function fillPicture(root, cue) {
  clearPicture(root);
  if (cue.layers) return composeLayers(root, cue.layers, false);
  if (cue.inputLayers?.length) return composeLayers(root, [{ cue: cue.id, layout: cue.layout }, ...cue.inputLayers], false);
  const picture = cuePicture(cue, true);
  root.append(picture);
  if (cue.layout && !picture.classList.contains('fallback')) ZunoKey.apply(root, cue.layout);
}

// --- Building the list ---

function automaticSize() { return innerHeight < 900 || innerWidth < 1500 ? 's' : 'm'; }
function tileSize() {
  const wanted = LS.get('tileSize', 'auto');
  return wanted === 'auto' ? automaticSize() : wanted;
}

let tileForms = {};
function tileForm(list) {
  const name = list ? 'list' : 'tile';
  if (tileForms[name]) return tileForms[name].cloneNode(true);
  const button = (kind, content, slot) => el('button', { class: kind, tabindex: -1, 'data-slot': slot }, content);
  const overlays = first => [0, 1, 2, 3].map(i => button('tovl', String(first + i + 1), first + i));
  const part = name => el('span', { class: name });
  tileForms[name] = list
    ? el('div', { class: 'tile', draggable: 'true', tabindex: -1 }, part('num'), part('kind'), part('name'), part('sub'), part('onair'), el('i', { class: 'health' }), button('tset', icon('settings')))
    : el('div', { class: 'tile', draggable: 'true', tabindex: -1 },
      el('header', {}, part('num'), part('name'), part('onair'), part('kind'), button('tdel', icon('close'))),
      el('div', { class: 'screen' }, el('div', { class: 'picture' }), el('div', { class: 'status' }, el('i', { class: 'health' }), part('sub'))),
      el('div', { class: 'keys' }, overlays(0), button('tgo wide', 'GO'), button('tcut wide', 'CUT'),
        overlays(4), button('tplay', icon('play')), button('tloop', icon('loop')), button('taudio', icon('sound')), button('tset', icon('settings'))));
  return tileForms[name].cloneNode(true);
}

// Everything a tile shows that comes from the show.
function tileKey(cue, index, list) {
  const { thumb, video } = S.thumbs[cue.id] ?? {};
  const layerPictures = [...cue.layers ?? [], ...cue.inputLayers ?? []].map(layer => S.thumbs[layer.cue]?.thumb);
  return JSON.stringify([list, I18N.lang, index, cue.displayName, cue.kind, cue.source, cue.health, cue.issues, cue.loopVideo, cue.muted,
    cue.opts, cue.list?.files.length, cue.layers, cue.inputLayers, cue.layout, cue.camera, thumb, video, layerPictures]);
}

function buildTile(cue, index, list) {
  const tile = tileForm(list), find = name => tile.querySelector('.' + name);
  tile.dataset.id = cue.id;
  if (cue.opts?.color) {
    tile.classList.add('cat');
    tile.style.setProperty('--cat', cue.opts.color);
  }
  find('num').textContent = index + 1;
  find('name').textContent = cue.displayName;
  find('name').title = cue.displayName;
  find('kind').textContent = kindTag(cue);
  const health = find('health');
  health.classList.add(cue.health ?? 'Unknown');
  health.title = (cue.issues ?? []).join('\n');
  find('tset').title = t('ctx.settings');
  if (!list) {
    const sounds = ['Video', 'Camera', 'Stream'].includes(cue.kind), video = cue.kind === 'Video';
    find('tdel').title = t('tile.remove.title');
    find('tgo').title = t('tile.go.title');
    find('tcut').title = t('in.cut.title');
    find('tplay').title = t('tile.play.title');
    find('tloop').title = t('vbar.loopCue.title');
    find('taudio').title = t('tile.audio.title');
    find('tloop').classList.toggle('on', Boolean(cue.loopVideo));
    find('taudio').classList.toggle('on', !cue.muted);
    if (cue.muted) find('taudio').replaceChildren(icon('muted'));
    for (const [name, shown] of [['tplay', video], ['tloop', video], ['taudio', sounds]]) find(name).classList.toggle('none', !shown);
    fillPicture(find('picture'), cue);
  }
  return tile;
}

let tiles = new Map();  // cue id -> its element, which keeps the key it was drawn for

function renderCues() {
  const root = $('cueList'), size = tileSize(), list = size === 'list', cues = S.show.cues;
  const name = 'cuelist ' + (list ? 'list' : 'tiles size-' + size);
  if (root.className !== name) root.className = name;
  setText($('cueCount'), cues.length ? `(${cues.length})` : '');
  const filter = drawCategories();

  const focused = document.activeElement?.dataset?.id, next = new Map(), order = [], built = new Set();
  cues.forEach((cue, index) => {
    const key = tileKey(cue, index, list);
    let tile = tiles.get(cue.id);
    if (tile?.drawnFor !== key) {
      const settled = tile?.classList.contains('settled');
      tile = buildTile(cue, index, list);
      tile.drawnFor = key;
      setClass(tile, 'settled', settled);
      built.add(cue.id);
    }
    setHidden(tile, filter && cue.opts?.color !== filter);
    next.set(cue.id, tile);
    order.push(tile);
  });
  for (const [id, tile] of tiles) {
    if (next.get(id) === tile) continue;
    clearPicture(tile.querySelector('.picture') ?? tile);
    tile.remove();
  }
  tiles = next;
  if (!cues.length) order.push(firstSteps());
  else if (!list) order.push(addTile());

  // Only what changed its place or is new is touched.
  let at = root.firstChild;
  for (const node of order) {
    if (at && at !== node && at.nextSibling === node) {  // the tile before it has moved away
      at.remove();
      at = node;
    }
    if (node === at) at = at.nextSibling;
    else root.insertBefore(node, at);
  }
  while (at) {
    const gone = at;
    at = at.nextSibling;
    gone.remove();
  }
  if (!root.querySelector('.tile[tabindex="0"]')) {
    const first = order.find(tile => tile.dataset.id && !tile.hidden);
    if (first) first.tabIndex = 0;
  }
  if (focused) tiles.get(focused)?.focus({ preventScroll: true });
  drawSizes(size);
  markCues(built);
  settling ||= requestIdleCallback(settleTiles, { timeout: 1000 });
}

// Tiles that are laid out and painted beforehand scroll smoothly. A few at a time: the operator comes first.
let settling = 0;
function settleTiles(idle) {
  const waiting = $('cueList').querySelectorAll('.tile:not(.settled)');
  let done = 0;
  while (done < waiting.length && done < 12 && (done === 0 || idle.timeRemaining() > 4)) waiting[done++].classList.add('settled');
  settling = done < waiting.length ? requestIdleCallback(settleTiles, { timeout: 1000 }) : 0;
}

let addTileNode = null;
function addTile() {
  addTileNode ??= el('button', { class: 'tile add', onclick: event => { event.stopPropagation(); openAddInput(); } }, icon('plus'), el('span'));
  setText(addTileNode.lastChild, t('ai2.title'));
  return addTileNode;
}

function firstSteps() {
  const step = (number, text) => el('li', {}, el('b', {}, number), text);
  return el('div', { class: 'first-steps' },
    el('ol', {}, step('1', t('in.empty.add')), step('2', t('in.empty.preview')), step('3', t('in.empty.take'))),
    el('div', { class: 'actions' }, el('button', { class: 'accent', onclick: openAddInput }, t('in.add')),
      el('button', { onclick: showActions.open }, t('top.open.title'))));
}

function drawSizes(size) {
  const wanted = LS.get('tileSize', 'auto');
  for (const button of $('tileSize').children) {
    setClass(button, 'on', button.dataset.size === wanted);
    setClass(button, 'eff', button.dataset.size === size);
  }
}

// Draws the category filter and gives the colour that is chosen.
function drawCategories() {
  const used = CATEGORY_COLOURS.filter(colour => S.show.cues.some(cue => cue.opts?.color === colour));
  let filter = LS.get('catFilter');
  if (filter && !used.includes(filter)) LS.set('catFilter', filter = '');
  const choose = colour => {
    LS.set('catFilter', colour);
    renderCues();
  };
  const bar = $('catFilter'), key = filter + used + I18N.lang;
  if (bar.drawnFor !== key) {
    bar.drawnFor = key;
    bar.replaceChildren(...!used.length ? [] : [
      el('button', { class: 'cat-all' + (filter ? '' : ' on'), onclick: () => choose('') }, t('gen.all')),
      ...used.map((colour, i) => el('button', {
        class: 'cat-chip' + (filter === colour ? ' on' : ''), style: '--cat:' + colour, 'aria-label': t('gen.color') + ' ' + (i + 1), onclick: () => choose(colour),
      })),
    ]);
  }
  return filter;
}

// --- Marks: what is in Preview, on Program and on the overlays ---

let markedCues = new Set(), overlayMarks = '';

// Only what was or is marked is touched, and the tiles just built.
function markCues(built = []) {
  const preview = S.engine?.preview, program = S.engine?.program;
  const onAir = {};
  S.chans.forEach(channel => { if (channel.program) (onAir[channel.program.cue.id] ??= []).push(channel.ch); });
  const marked = new Set([preview?.cue.id, ...Object.keys(onAir)].filter(Boolean));
  for (const id of new Set([...marked, ...markedCues, ...built])) {
    const tile = tiles.get(id);
    if (!tile) continue;
    const bus = program?.cue.id === id ? program : preview?.cue.id === id ? preview : null;
    setClass(tile, 'pvw', preview?.cue.id === id);
    setClass(tile, 'pgm', program?.cue.id === id);
    markOnAir(tile, onAir[id] ?? []);
    drawSubLine(tile, findCue(id), bus);
    const play = tile.querySelector('.tplay');
    if (play) setClass(play, 'on', bus && (bus === program ? bus.info.playing : previewPlayer() && !previewPlayer().paused));
    showCurrentPage(tile, bus);
  }
  markedCues = marked;

  const slots = [S.output?.overlays ?? [], S.output?.overlaysPvw ?? []].map(side => Array.from({ length: 8 }, (_, i) => side[i]?.cueId ?? ''));
  const key = JSON.stringify(slots);
  const changed = key === overlayMarks ? built : tiles.keys();
  overlayMarks = key;
  for (const id of changed) {
    const tile = tiles.get(id);
    for (const button of tile.querySelectorAll('.tovl')) {
      const slot = Number(button.dataset.slot), on = slots[0][slot], next = slots[1][slot];
      setClass(button, 'pgm', on === id);
      setClass(button, 'pvw', next === id);
      setClass(button, 'used', (on && on !== id) || (next && next !== id));
    }
  }
}

function markOnAir(tile, channels) {
  const box = tile.querySelector('.onair'), many = S.outputs.length > 1;
  const text = many ? channels.map(ch => t('cue.onAirTag', { n: ch + 1 })).join(' ') : '';
  if (box.textContent === text.replaceAll(' ', '')) return;
  box.replaceChildren(...text ? text.split(' ').map(tag => el('b', {}, tag)) : []);
  box.title = text ? t('cue.onAir.title', { list: channels.map(chName).join(', ') }) : '';
}

function prerenderText(cue) {
  const entry = cue.kind === 'Pdf' && S.prerender.find(item => item.path === cue.source);
  if (!entry?.total) return '';
  if (entry.done >= entry.total) return cue.issues?.length ? '' : t('cue.prReady', { n: entry.pages || entry.total });
  return t('cue.prProgress', { done: entry.done, total: entry.total });
}

function drawSubLine(tile, cue, bus) {
  if (!cue) return;
  const position = bus && ['PowerPoint', 'Pdf'].includes(cue.kind) ? positionText(bus) : '';
  const remarks = position && cue.health === 'Ok' ? [] : cue.issues ?? [];
  const notes = [position || prerenderText(cue), ...remarks].filter(Boolean).join(' · ');
  const text = notes || (tileSize() === 'list' ? shownSource(cue.list ? t('ls.count', { n: cue.list.files.length }) : cue.source) : '');
  const line = tile.querySelector('.sub');
  setText(line, text);
  setTitle(line, text);
}

// A document on a bus shows the page it stands on.
function showCurrentPage(tile, bus) {
  const picture = tile.querySelector('.picture > img');
  if (!picture) return;
  picture.first ??= picture.src;
  const page = bus?.info.thumbnails?.[bus.info.itemIndex - 1];
  const wanted = page ? fileAddress(page) : picture.first;
  if (picture.src !== wanted) picture.src = wanted;
}

function onPrerender(entries) {
  S.prerender = Array.isArray(entries) ? entries : entries?.items ?? [];
  for (const cue of S.show.cues) {
    if (cue.kind !== 'Pdf') continue;
    const bus = [S.engine?.program, S.engine?.preview].find(entry => entry?.cue.id === cue.id);
    const tile = tiles.get(cue.id);
    if (tile) drawSubLine(tile, cue, bus);
  }
}

// --- Pictures arrive in the background ---

let thumbRun = 0;
async function pollThumbs() {
  const run = ++thumbRun;
  for (let tries = 0; tries < 60 && run === thumbRun; tries++) {
    const answer = await invoke('cue_thumbs', {}).catch(() => null);
    if (run !== thumbRun) return;
    if (answer) {
      const before = JSON.stringify(S.thumbs);
      S.thumbs = Object.fromEntries(answer.map(({ id, thumb, video }) => [id, { thumb, video }]));
      if (JSON.stringify(S.thumbs) !== before) renderCues();
    }
    if (!S.show.cues.some(cue => ['PowerPoint', 'Pdf'].includes(cue.kind) && !S.thumbs[cue.id]?.thumb)) return;
    await new Promise(done => setTimeout(done, 3000));
  }
}

// --- What the operator does with an input ---

let previewWish = 0;  // grows with every request for another Preview

function selectPreview(id) {
  previewWish++;
  return call('select_preview', { ch: S.active, id, index: null });
}

// Loads the input into Preview and takes it as soon as it is ready. Gives up when the operator asks for another
// Preview, when it fails, or after 8 seconds.
async function quickCut(id, transition) {
  const ch = S.active, loading = selectPreview(id), wish = previewWish;
  await loading;
  let arrived = false;
  for (const end = performance.now() + 8000; performance.now() < end; await new Promise(done => setTimeout(done, 60))) {
    if (wish !== previewWish || ch !== S.active) return;
    const bus = S.engine?.preview;
    if (bus?.cue.id !== id) {
      if (arrived) return;
      continue;
    }
    arrived = true;
    if (bus.info.state === 'Error') return;
    if (bus.info.state === 'Ready' && S.pending === 0) {
      await cmd('command', { cmd: 'Take', transition });
      return;
    }
  }
}

function clickCue(cue) {
  const action = cue.opts?.click;
  if (action === 'none') return;
  if (action === 'cut') quickCut(cue.id, 'Cut');
  else if (action === 'fade') quickCut(cue.id, 'Fade');
  else selectPreview(cue.id);
}

async function removeCue(cue) {
  if (onProgramAnywhere(cue.id)) return toast(t('cue.liveNoRemove'));
  if (await confirmBox(t('ctx.remove'), t('ctx.removeConfirm', { name: cue.displayName }), t('ctx.remove'))) {
    await call('remove_cue', { id: cue.id });
  }
}

// The newest copy of a cue with some fields changed, so that an edit never undoes another.
function updateCue(id, fields) { return call('update_cue', { cue: { ...findCue(id), ...fields } }); }

function playCue(cue) {
  if (S.engine?.program?.cue.id === cue.id) cmd('command', { cmd: 'PlayPause' });
  else if (S.engine?.preview?.cue.id === cue.id) togglePreviewPlayer();
  else toast(t('tile.play.notLive'), true);
}

function tileButton(button, cue, second) {
  const is = name => button.classList.contains(name);
  if (is('tovl')) return toggleOverlay(Number(button.dataset.slot), second, cue.id);
  if (second) return openCueMenu(cue, S.show.cues.indexOf(cue), ...menuPlace(button));
  if (is('tgo')) return quickCut(cue.id, cue.opts?.go || null);
  if (is('tcut')) return quickCut(cue.id, 'Cut');
  if (is('tplay')) return playCue(cue);
  if (is('tloop')) return updateCue(cue.id, { loopVideo: !cue.loopVideo });
  if (is('taudio')) return updateCue(cue.id, { muted: !cue.muted });
  if (is('tset')) return editCue(cue);
  if (is('tdel')) return removeCue(cue);
}

function menuPlace(node) {
  const box = node.getBoundingClientRect();
  return [box.left, box.bottom];
}

function startInputs() {
  const root = $('cueList');
  const cueAt = event => {
    const tile = event.target.closest?.('.tile[data-id]');
    return tile ? { tile, cue: findCue(tile.dataset.id), button: event.target.closest('button') } : {};
  };
  root.addEventListener('click', event => {
    const { cue, button } = cueAt(event);
    if (cue) button ? tileButton(button, cue, false) : clickCue(cue);
  });
  root.addEventListener('dblclick', event => {
    const { cue, button } = cueAt(event);
    if (cue && !button) editCue(cue);
  });
  root.addEventListener('contextmenu', event => {
    const { tile, cue, button } = cueAt(event);
    if (!cue) return;
    event.preventDefault();
    if (button) return tileButton(button, cue, true);
    const place = event.clientX || event.clientY ? [event.clientX, event.clientY] : menuPlace(tile.querySelector('.name'));
    openCueMenu(cue, S.show.cues.indexOf(cue), ...place);
  });
  root.addEventListener('mouseover', event => {
    const button = event.target.closest?.('.tovl');
    if (button) setTitle(button, t('tile.ovl.title', { n: Number(button.dataset.slot) + 1 }) + overlayTip(Number(button.dataset.slot)).replace(/^[^\n]*/, ''));
  });

  // One stop for the tabulator; the arrows go from tile to tile.
  root.addEventListener('keydown', event => {
    const tile = event.target;
    if (!tile.classList.contains('tile') || !tile.dataset.id) return;
    if (event.key === 'Enter' || event.key === ' ') return clickCue(findCue(tile.dataset.id));
    if (event.key === 'Delete') return removeCue(findCue(tile.dataset.id));
    if (event.key === 'F2') return editCue(findCue(tile.dataset.id));
    const all = [...root.querySelectorAll('.tile[data-id]:not([hidden])')], at = all.indexOf(tile);
    const columns = getComputedStyle(root).gridTemplateColumns.split(' ').length;
    const across = root.classList.contains('list') ? 1 : columns;
    const step = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -across, ArrowDown: across, Home: -at, End: all.length - 1 - at }[event.key];
    const next = all[at + step];
    if (!next) return;
    event.preventDefault();
    tile.tabIndex = -1;
    next.tabIndex = 0;
    next.focus();
  });

  let dragged = null;
  const mark = tile => { for (const old of root.querySelectorAll('.drag-over')) if (old !== tile) old.classList.remove('drag-over'); tile?.classList.add('drag-over'); };
  root.addEventListener('dragstart', event => {
    dragged = event.target.dataset?.id ?? null;
    if (dragged) event.dataTransfer.setData('text/cue', dragged);
  });
  root.addEventListener('dragover', event => {
    const { tile } = cueAt(event);
    if (!dragged || !tile || tile.dataset.id === dragged) return mark(null);
    event.preventDefault();
    mark(tile);
  });
  root.addEventListener('drop', event => {
    const { tile } = cueAt(event);
    if (!dragged || !tile || tile.dataset.id === dragged) return;
    event.preventDefault();
    call('move_cue', { id: dragged, to: S.show.cues.findIndex(cue => cue.id === tile.dataset.id) });
  });
  root.addEventListener('dragend', () => { dragged = null; mark(null); });

  for (const button of $('tileSize').children) {
    button.onclick = () => {
      LS.set('tileSize', button.dataset.size);
      renderCues();
      applyView();
    };
  }
  let drawnSize = automaticSize();
  addEventListener('resize', debounce(200, () => {
    if (LS.get('tileSize', 'auto') !== 'auto' || drawnSize === automaticSize()) return;
    drawnSize = automaticSize();
    renderCues();
    applyView();
  }));
}
