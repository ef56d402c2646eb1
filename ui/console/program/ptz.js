// The panel of the remote-controlled cameras: arrows, zoom and presets, and the list of the show's cameras. It stands
// beside the show's controls, so that the operator sees the camera's picture in Preview while he turns it.

import { addTexts, t } from '../../shared/i18n.js';
import {
  $, choose, clampInt, el, fillSelect, paintRange, S, setClass, setDisabled, setHidden, setText, when,
} from '../common/core.js';
import { openBeside, toast } from '../common/dialogs.js';
import { call, errorText } from '../common/commands.js';
import { connectedPads, padDrives, setPadDrives } from './gamepad.js';
import { ptzCameras, selectCamera, selectedCamera, tellCamera, whenNobodyHolds } from './ptz-cameras.js';

let UDP_PORT = 1259;  // where cameras listen that speak it
let ARROWS = [
  ['↖', -1, 1], ['↑', 0, 1], ['↗', 1, 1],
  ['←', -1, 0], null, ['→', 1, 0],
  ['↙', -1, -1], ['↓', 0, -1], ['↘', 1, -1],
];

// --- Moving ---

let held = null;  // { id, button, key }: the camera that a held button moves, and the key if it is held by one
// On a busy machine a held key that repeats arrives now and then as a release and a new press: it holds on.
let KEY_BACK_MS = 30;
let released = null;  // { key, timer } of a key that may come back

function hold(button, cmd, key = null) {
  letGo();
  held = { id: current.id, button, key };
  tellCamera(held.id, cmd).catch(() => {});
}

function pressKey({ key, repeat }, button, cmd) {
  if (released?.key === key) forgetRelease();
  else if (!repeat) hold(button, cmd, key);
}

function releaseKey({ key }) {
  if (held?.key !== key) return;
  forgetRelease();
  released = { key, timer: setTimeout(letGo, KEY_BACK_MS) };
}

function forgetRelease() {
  clearTimeout(released?.timer);
  released = null;
}

function letGo() {
  forgetRelease();
  if (held === null) return;
  const { id } = held;
  held = null;
  tellCamera(id, { op: 'stop' }).catch(() => {});
}

// Moves the camera while the button is down, by the mouse or by a key.
function holdButton(text, title, cmd) {
  const speed = () => Number($('ptzSpeed').value);
  const isKey = event => [' ', 'Enter'].includes(event.key);
  const button = el('button', {
    'data-i18n-title': title,
    onpointerdown: event => {
      if (event.button !== 0) return;
      button.setPointerCapture(event.pointerId);
      hold(button, cmd(speed()));
    },
    onpointerup: letGo,
    onpointercancel: letGo,
    onlostpointercapture: letGo,
    onkeydown: event => { if (isKey(event)) pressKey(event, button, cmd(speed())); },
    onkeyup: event => { if (isKey(event)) releaseKey(event); },
    onblur: () => { if (held?.button === button) letGo(); },  // the next one may be held already
  }, text);
  return button;
}

const tell = cmd => () => tellCamera(current.id, cmd).catch(() => {});

async function pressPreset(preset) {
  const { id } = current, mode = $('ptzMode').value;
  if (mode === 'input') {
    const name = await call('ptz_preset_input', { id, preset });
    toast(t('ptz.made', { name }), true);
  } else {
    await tellCamera(id, { op: mode, preset });
    if (mode === 'save') toast(t('ptz.saved', { n: preset }), true);
  }
  $('ptzMode').value = 'recall';  // the next press must not write over a position
}

// --- The list of cameras, edited in a copy until Save ---

let cameras = [];
let current = null;  // the one that the panel shows and moves
const isSaved = camera => ptzCameras().some(({ id }) => id === camera?.id);

function draw() {
  fillSelect($('ptzCam'), cameras.map(({ id, name, host }) => [id, name || host || '…']), current?.id);
  setDisabled($('ptzCam'), !cameras.length);
  const off = !isSaved(current);
  setClass($('ptzMoves'), 'off', off);
  for (const control of $('ptzMoves').querySelectorAll('button, select, input')) setDisabled(control, off);
  drawPad();
}

function drawPad() {
  $('ptzPadOn').checked = padDrives();
  const [pad] = connectedPads();
  const note = pad ? t('ptz.padOn', { name: pad.id.split('(')[0].trim() }) : t('ptz.padNone');
  setText($('ptzPadNote'), padDrives() ? note : '');
}

function drawFields() {
  setDisabled($('ptzRemove'), !current);
  setHidden($('ptzFields'), !current);
  if (!current) return;
  $('ptzName').value = current.name;
  $('ptzHost').value = current.host;
  $('ptzPort').value = current.port;
  setText($('ptzHostNote'), '');
  choose($('ptzProto'), current.protocol || 'tcp');
  const inputs = S.show.cues.map(cue => [cue.id, cue.displayName]);
  fillSelect($('ptzInput'), [['', t('ptz.noInput')], ...inputs], current.input);
  drawProtocol();
}

function drawProtocol() {
  const isNdi = $('ptzProto').value === 'ndi';
  setText($('ptzHostText'), t(isNdi ? 'ptz.ndiHost' : 'ptz.host'));
  $('ptzHost').placeholder = isNdi ? 'CAMERA (Channel 1)' : '192.168.1.88';
  setDisabled($('ptzPort'), isNdi);
  setHidden($('ptzNdi'), !isNdi);
  setText($('ptzNdiNote'), '');
}

function changeProtocol() {
  const port = Number($('ptzPort').value);
  if ($('ptzProto').value === 'udp') $('ptzPort').value = port || UDP_PORT;
  else if (port === UDP_PORT) $('ptzPort').value = 0;
  drawProtocol();
  readFields();
}

function readFields() {
  if (!current || $('ptzSetup').hidden) return;
  Object.assign(current, {
    name: $('ptzName').value.trim(), host: $('ptzHost').value.trim(), port: clampInt($('ptzPort').value, 0, 65535, 0),
    protocol: $('ptzProto').value, input: $('ptzInput').value,
  });
}

function edit(camera) {
  current = camera ?? null;
  draw();
  drawFields();
}

function addCamera() {
  readFields();
  let n = cameras.length + 1;
  while (cameras.some(({ name }) => name === `PTZ ${n}`)) n++;
  const usual = { host: '', port: 0, protocol: 'tcp', address: 1, input: '' };
  cameras.push({ id: crypto.randomUUID(), name: `PTZ ${n}`, ...usual });
  edit(cameras.at(-1));
  $('ptzHost').focus();
}

function removeCamera() {
  const at = cameras.indexOf(current);
  cameras.splice(at, 1);
  edit(cameras[Math.min(at, cameras.length - 1)]);
}

async function save() {
  readFields();
  const kept = cameras.filter(({ host }) => host).map(camera => ({ ...camera, name: camera.name || camera.host }));
  await call('ptz_set', { cams: kept });
  S.show.ptz = kept;
  if (isSaved(current)) selectCamera(current.id);
  const left = [current, ...cameras].find(camera => camera && !camera.host);
  if (!left) return showSetup(false);
  edit(left);
  setText($('ptzHostNote'), t('ptz.noHost', { field: $('ptzHostText').textContent }));
  $('ptzHost').focus();
}

async function findNdi() {
  try {
    const names = await invoke('ndi_sources');
    $('ptzNdiNames').replaceChildren(...names.map(name => el('option', { value: name })));
    setText($('ptzNdiNote'), t('ptz.ndiFound', { n: names.length }));
  } catch (problem) {
    setText($('ptzNdiNote'), errorText(problem));
  }
}

function showSetup(open) {
  setHidden($('ptzSetup'), !open);
  setClass($('ptzEdit'), 'on', open);
  copyCameras();
  if (open && !cameras.length) addCamera();
}

function copyCameras() {
  cameras = structuredClone(ptzCameras());
  edit(cameras.find(({ id }) => id === selectedCamera()?.id));
}

// A second call closes the panel.
export function openPtz() {
  if ($('dlgPtz').open) return $('dlgPtz').close();
  openBeside($('dlgPtz'));
  $('ptzMode').value = 'recall';
  showSetup(!ptzCameras().length);
}

$('castInfo').insertAdjacentHTML('beforebegin', '<button id="btnPtz" data-i18n-title="ptz.btn.title">PTZ</button>');
document.querySelector('.bottom').insertAdjacentHTML('beforeend', `
  <dialog id="dlgPtz" class="beside">
    <header><b data-i18n="ptz.title"></b><select id="ptzCam" class="grow" data-i18n-title="ptz.title"></select>
      <button id="ptzEdit" class="mini" data-i18n="ptz.cams"></button>
      <button id="ptzClose" class="mini square" data-icon="close" data-i18n-title="common.close"></button></header>
    <div class="ptz">
      <div id="ptzSetup" class="form" hidden>
        <div class="toolbar"><button id="ptzNew" data-icon="plus" data-i18n="ptz.new"></button>
          <button id="ptzRemove" data-i18n="ptz.remove"></button><span class="grow"></span>
          <button id="ptzSave" class="accent" data-i18n="common.save"></button></div>
        <div id="ptzFields" class="form">
          <label class="field"><span data-i18n="field.displayName"></span><input id="ptzName" type="text" maxlength="40"
              spellcheck="false"></label>
          <label class="field"><span data-i18n="ptz.proto"></span><select id="ptzProto">
            <option value="tcp" data-i18n="ptz.proto.tcp"></option><option value="udp" data-i18n="ptz.proto.udp"></option>
            <option value="sony" data-i18n="ptz.proto.sony"></option>
            <option value="ndi" data-i18n="ptz.proto.ndi"></option></select></label>
          <label class="field"><span id="ptzHostText"></span><input id="ptzHost" type="text" list="ptzNdiNames"
              spellcheck="false"><span id="ptzHostNote" class="note warn-text" role="status"></span></label>
          <datalist id="ptzNdiNames"></datalist>
          <div id="ptzNdi" class="toolbar"><button id="ptzFind" data-i18n="ptz.ndiFind"></button>
            <span id="ptzNdiNote" class="note" role="status"></span></div>
          <label class="field"><span data-i18n="ptz.port"></span><input id="ptzPort" type="number" min="0"
              max="65535"></label>
          <label class="field"><span data-i18n="ptz.input"></span><select id="ptzInput"></select></label>
        </div>
        <p class="note" data-i18n="ptz.note"></p>
      </div>
      <div id="ptzMoves">
        <div id="ptzArrows"></div>
        <div class="form">
          <div id="ptzLens" class="row"></div>
          <label class="row"><span class="dim" data-i18n="ptz.speed"></span>
            <input id="ptzSpeed" type="range" min="0.05" max="1" step="0.05" value="0.4"></label>
          <label class="row"><span class="dim" data-i18n="ptz.mode"></span><select id="ptzMode">
            <option value="recall" data-i18n="ptz.mode.recall"></option>
            <option value="save" data-i18n="ptz.mode.save"></option>
            <option value="input" data-i18n="ptz.mode.input"></option></select></label>
          <div id="ptzPresets" role="group" data-i18n-title="ptz.presets"></div>
        </div>
      </div>
      <label class="check"><input id="ptzPadOn" type="checkbox"><span data-i18n="ptz.pad"></span></label>
      <p id="ptzPadNote" class="note" role="status"></p>
    </div>
  </dialog>
`);

when('start', () => {
  const home = el('button', { 'data-i18n-title': 'ptz.home', onclick: tell({ op: 'home' }) }, '⌂');
  $('ptzArrows').append(...ARROWS.map(arrow => {
    if (!arrow) return home;
    const [sign, pan, tilt] = arrow;
    return holdButton(sign, 'ptz.move', speed => ({ op: 'move', pan: pan * speed, tilt: tilt * speed }));
  }));
  const zoom = (sign, text, title) => holdButton(text, title, speed => ({ op: 'zoom', speed: sign * speed }));
  $('ptzLens').append(
    zoom(-1, 'Zoom −', 'ptz.wide'), zoom(1, 'Zoom +', 'ptz.tele'),
    el('button', { 'data-i18n': 'ptz.af', onclick: tell({ op: 'autoFocus' }) }),
  );
  $('ptzPresets').append(...Array.from({ length: 10 }, (_, i) =>
    el('button', { onclick: () => pressPreset(i + 1).catch(() => {}) }, i + 1)));
  paintRange($('ptzSpeed'));
  $('ptzSpeed').oninput = () => paintRange($('ptzSpeed'));

  $('btnPtz').onclick = openPtz;
  $('ptzClose').onclick = () => $('dlgPtz').close();
  $('dlgPtz').addEventListener('close', letGo);
  $('ptzCam').onchange = () => {
    readFields();
    const camera = cameras.find(({ id }) => id === $('ptzCam').value);
    if (isSaved(camera)) selectCamera(camera.id);
    edit(camera);
  };
  $('ptzEdit').onclick = () => showSetup($('ptzSetup').hidden);
  $('ptzNew').onclick = addCamera;
  $('ptzRemove').onclick = removeCamera;
  $('ptzSave').onclick = save;
  $('ptzProto').onchange = changeProtocol;
  $('ptzHost').oninput = () => setText($('ptzHostNote'), '');
  $('ptzFind').onclick = findNdi;
  $('ptzPadOn').onchange = () => {
    setPadDrives($('ptzPadOn').checked);
    drawPad();
  };
  addEventListener('gamepadconnected', drawPad);
  addEventListener('gamepaddisconnected', drawPad);
  addEventListener('blur', letGo);  // a key's release would go to the other window
});
whenNobodyHolds(letGo);

let showPath = null;
when('show', () => {
  const another = S.showPath !== showPath;
  showPath = S.showPath;
  if (!$('dlgPtz').open) return;
  if (another || $('ptzSetup').hidden) copyCameras();
});
when('camera', () => { if ($('dlgPtz').open && $('ptzSetup').hidden) copyCameras(); });
when('language', () => {
  drawPad();
  if ($('dlgPtz').open) drawFields();
});

addTexts({
  'ptz.btn.title': ['Turn and zoom the cameras, go to stored positions', 'Xoay, zoom camera và gọi vị trí đã lưu'],
  'ptz.title': ['PTZ camera', 'Camera PTZ'],
  'ptz.cams': ['Cameras…', 'Camera…'],
  'ptz.new': ['New', 'Mới'],
  'ptz.remove': ['Remove', 'Xóa'],
  'ptz.host': ['IP address', 'Địa chỉ IP'],
  'ptz.noHost': ['{field} is missing: this camera is not saved', '{field} còn thiếu: camera này chưa được lưu'],
  'ptz.port': ['Port (0: the usual one)', 'Cổng (0: cổng thường dùng)'],
  'ptz.proto': ['Control', 'Điều khiển'],
  'ptz.proto.tcp': [
    'VISCA over TCP (PTZOptics and most cameras - port 5678)', 'VISCA qua TCP (PTZOptics và đa số camera - cổng 5678)',
  ],
  'ptz.proto.udp': ['VISCA over UDP (port 1259)', 'VISCA qua UDP (cổng 1259)'],
  'ptz.proto.sony': ['Sony VISCA over IP (UDP 52381)', 'Sony VISCA over IP (UDP 52381)'],
  'ptz.proto.ndi': ['NDI PTZ (NDI camera - pick its NDI source)', 'NDI PTZ (camera NDI - chọn nguồn NDI của nó)'],
  'ptz.ndiFind': ['Find NDI sources', 'Tìm nguồn NDI'],
  'ptz.ndiHost': ['NDI source', 'Nguồn NDI'],
  'ptz.ndiFound': ['{n} NDI source(s) - pick one in the box above', '{n} nguồn NDI - chọn ở ô phía trên'],
  'ptz.input': ['Its input', 'Input của nó'],
  'ptz.noInput': ['(none)', '(không có)'],
  'ptz.mode': ['Press a preset to', 'Bấm preset để'],
  'ptz.mode.recall': ['recall it', 'gọi lại'],
  'ptz.mode.save': ['save the current position', 'lưu vị trí hiện tại'],
  'ptz.mode.input': ['save + create a preset input', 'lưu + tạo input preset'],
  'ptz.made': [
    'Added input {name} - putting it in Preview moves the camera to the preset',
    'Đã thêm input {name} - đưa vào Preview là camera chạy tới preset',
  ],
  'ptz.pad': ['Joystick / gamepad controls the selected camera', 'Joystick / tay cầm điều khiển camera đang chọn'],
  'ptz.padOn': [
    '{name}: stick turns, right stick zooms, A B X Y presets 1 to 4, LB RB camera, Start home',
    '{name}: cần xoay, cần phải zoom, A B X Y preset 1 đến 4, LB RB đổi camera, Start về gốc',
  ],
  'ptz.padNone': [
    'Connect a gamepad / joystick and press any button on it.', 'Hãy cắm tay cầm / joystick rồi bấm một nút bất kỳ.',
  ],
  'ptz.move': ['Turns while it is held', 'Xoay trong khi giữ'],
  'ptz.home': ['Home position', 'Về vị trí gốc'],
  'ptz.wide': ['Wider while it is held', 'Rộng hơn trong khi giữ'],
  'ptz.tele': ['Closer while it is held', 'Gần hơn trong khi giữ'],
  'ptz.af': ['Auto focus', 'Tự lấy nét'],
  'ptz.speed': ['Speed', 'Tốc độ'],
  'ptz.presets': ['Presets', 'Preset'],
  'ptz.saved': ['Position saved to preset {n}', 'Đã lưu vị trí vào preset {n}'],
  'ptz.note': [
    'With its input chosen, a stored position can become an input of its own.',
    'Khi đã chọn input, một vị trí đã lưu có thể thành input riêng.',
  ],
});
