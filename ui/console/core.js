// What every panel of the console uses: the page's state, calls to the program, notices and dialogs. The scripts
// of this page share one global scope, and other parts of the program drive the page by these names.

function $(id) { return document.getElementById(id); }

// Layout choices, kept on this machine. Without storage the defaults hold.
let LS = {
  get(key, fallback = '') {
    try { return localStorage.getItem('zuno.' + key) || fallback; } catch { return fallback; }
  },
  set(key, value) {
    try { localStorage.setItem('zuno.' + key, value); } catch { /* the choice lasts until the page closes */ }
  },
};

let S = {
  ready: false,
  show: { cues: [], outputs: [], overlayFx: [] },
  showPath: null,
  settings: { hotkeys: {}, language: 'en', swapOnTake: true },
  chans: [], pending: 0, preparing: false,
  engine: null,              // the selected channel's snapshot with `pending` and `preparing`
  outputs: [], output: null, // every channel's status, and the selected one's
  active: 0,
  thumbTab: 'pvw',
  recovery: null,
  vpos: {},                  // Program window label -> last position report of its video
  thumbs: {},                // cue id -> {thumb, video}
  prerender: [],
  nativeMonitor: false,      // an output window covers the Program tile
  nextPress: null, lastNextMs: null,
  logUnseen: 0, logBad: false,
  webInteract: false,
  lastAnchor: '', anchorPending: null,
};

// Builds an element. "on..." attributes are handlers; false, null and undefined leave an attribute or child out.
function el(tag, attributes = {}, ...children) {
  const node = document.createElement(tag);
  if (tag === 'button') node.type = 'button';
  for (const [name, value] of Object.entries(attributes)) {
    if (value === false || value === null || value === undefined) continue;
    if (name.startsWith('on')) node[name] = value;
    else if (name === 'class') node.className = value;
    else node.setAttribute(name, value === true ? '' : value);
  }
  node.append(...children.flat().filter(child => child !== false && child !== null && child !== undefined));
  return node;
}

// These touch the page only when something changes: they run on every event.
function setText(node, text) { if (node.textContent !== text) node.textContent = text; }
function setTitle(node, text) { if (node.title !== text) node.title = text; }
function setClass(node, name, on) {
  if (node.classList.contains(name) !== Boolean(on)) node.classList.toggle(name, Boolean(on));
}
function setHidden(node, hidden) { if (node.hidden !== Boolean(hidden)) node.hidden = Boolean(hidden); }
function setDisabled(node, off) { if (node.disabled !== Boolean(off)) node.disabled = Boolean(off); }

// New children in place of the old ones. The keyboard stays where it was, or goes `moved` controls further with a row
// that changes its place.
function redraw(root, children, moved = 0) {
  const controls = () => [...root.querySelectorAll('button, input, select')];
  const at = controls().indexOf(document.activeElement);
  root.replaceChildren(...children);
  if (at >= 0) controls().slice(at + moved).find(control => !control.disabled)?.focus({ preventScroll: true });
}

function clamp(value, low, high) { return Math.min(high, Math.max(low, value)); }
function clampInt(text, low, high, fallback) {
  const value = Math.round(Number(text));
  return String(text).trim() === '' || !Number.isFinite(value) ? fallback : clamp(value, low, high);
}

function errorText(error) { return typeof error === 'string' ? error : error?.message ?? String(error); }

// Calls a command; a failure is shown to the operator and handed on, marked as shown.
async function call(name, args = {}) {
  try {
    return await invoke(name, args);
  } catch (error) {
    const text = errorText(error);
    toast(text);
    throw Object.assign(new Error(text), { shown: true });
  }
}

// A command for the selected channel.
async function cmd(name, args = {}) {
  const ch = S.active;
  if (name === 'command' && args.cmd === 'Take') {
    // Program starts where the operator left the Preview player, so the seek must be in place before the take.
    const player = previewPlayer();
    if (player) await call('video_ctl', { ch, program: false, op: { op: 'seek', t: player.currentTime }, cue: null });
  }
  const turnsPage = name === 'program_goto' ||
      (name === 'command' && ['NextStep', 'PrevStep', 'NextItem', 'PrevItem'].includes(args.cmd));
  if (turnsPage && S.output) S.nextPress = { at: performance.now(), label: S.output.label };
  return call(name, { ch, ...args });
}

let toastTimer = 0;
function toast(text, info = false) {
  const box = $('toast');
  box.textContent = text;
  box.className = info ? 'toast info show' : 'toast show';
  // Above an open dialog only what lies inside it can be seen.
  (openDialogs().pop() ?? document.body).append(box);
  clearTimeout(toastTimer);
  toastTimer = setTimeout(() => box.classList.remove('show'), 3500);
}

function openDialogs() { return [...document.querySelectorAll('dialog[open]')].sort((a, b) => a.order - b.order); }

let dialogOrder = 0;
let openedByKeyboard = false;

// The browser puts the focus back on the button that opened a dialog. After a click there it would take the show keys.
function releaseFocus() {
  tabbed = openedByKeyboard;
  if (!tabbed && !takesText(document.activeElement)) document.activeElement?.blur();
}

// Opens a dialog and gives its return value once it is closed, by a button or by a script's close('ok').
function openDialog(id) {
  const dialog = $(id);
  if (dialog.open) dialog.close('cancel');
  const order = dialog.order = ++dialogOrder;
  if (!openDialogs().length) openedByKeyboard = tabbed;
  dialog.returnValue = '';
  dialog.showModal();
  if ($('toast').classList.contains('show')) dialog.append($('toast'));
  dialog.querySelector('.body').scrollTop = 0;
  return new Promise(resolve => {
    dialog.addEventListener('close', function closed() {
      if (dialog.order === order && dialog.open) return;  // the late event of an earlier opening
      dialog.removeEventListener('close', closed);
      if (!openDialogs().length) releaseFocus();
      resolve(dialog.order === order ? dialog.returnValue : 'cancel');
    });
  });
}

// The keyboard rests on Cancel: Enter and Space are show keys, and a question may come up while they are pressed.
async function confirmBox(title, text, okLabel = t('common.ok')) {
  $('confirmTitle').textContent = title;
  $('confirmText').textContent = text;
  $('confirmOk').textContent = okLabel;
  return await openDialog('dlgConfirm') === 'ok';
}

function chName(ch) {
  return S.outputs[ch]?.name?.trim() || t('screen.n', { n: ch + 1 });
}

function findCue(id) { return S.show.cues.find(cue => cue.id === id); }

function onProgramAnywhere(id) { return S.chans.some(channel => channel.program?.cue.id === id); }

function fileName(path) { return path.slice(path.lastIndexOf('/') + 1); }

// Minutes and seconds, with hours when there are any.
function clockText(seconds) {
  const all = Math.max(0, Math.floor(seconds || 0));
  const two = value => String(value).padStart(2, '0');
  const rest = two(Math.floor(all / 60) % 60) + ':' + two(all % 60);
  return all >= 3600 ? Math.floor(all / 3600) + ':' + rest : rest;
}

// A source as it may be seen: a pass phrase or password inside an address is masked.
function shownSource(source) {
  return String(source ?? '')
    .replace(/([?&]passphrase=)[^&#]*/gi, '$1***')
    .replace(/^([a-z][a-z0-9+.-]*:\/\/[^/:@]*):[^/]*@/i, '$1:***@');
}

function fillSelect(select, options, value) {
  select.replaceChildren(...options.map(([key, text]) => el('option', { value: key }, text)));
  if (value !== undefined) select.value = value;
}

// The filled part of a slider follows its value.
function paintRange(input) {
  const low = Number(input.min), high = Number(input.max);
  const part = high > low ? (Number(input.value) - low) / (high - low) * 100 : 0;
  input.style.setProperty('--pct', part.toFixed(2) + '%');
}

// Runs `work` once, after `quiet` milliseconds without another call.
function debounce(quiet, work) {
  let timer = 0;
  return (...args) => {
    clearTimeout(timer);
    timer = setTimeout(() => work(...args), quiet);
  };
}
