// Gamepads and joysticks: their buttons run the show's shortcuts, or the stick drives the selected camera.

import { addTexts, t } from '../../shared/i18n.js';
import { LS, S, when } from '../common/core.js';
import { toast } from '../common/dialogs.js';
import { call } from '../common/commands.js';
import { learnsKey, offerKey } from './keys.js';
import { ptzCameras, selectCamera, selectedCamera, tellCamera, whenNobodyHolds } from './ptz-cameras.js';

let HOME = 9, PREVIOUS = 4, NEXT = 5, PRESETS = 4;  // numbers of buttons; those below PRESETS recall one each
let DEAD = 0.15;  // a stick at rest is not quite in its middle

let on = LS.get('ptzPad') === '1';
let timer = 0;
let pressed = new Map();  // index of a gamepad -> which of its buttons were down at the last look

export function padDrives() { return on; }
export function connectedPads() { return [...navigator.getGamepads()].filter(pad => pad?.connected); }

const drivesCamera = () => on && ptzCameras().length > 0;
const isCameraButton = button => button <= NEXT || button === HOME;

// --- Buttons ---

function pressCameraButton(button) {
  if (learnsKey()) return;
  const cameras = ptzCameras(), camera = selectedCamera();
  if (button < PRESETS) return tellCamera(camera.id, { op: 'recall', preset: button + 1 }).catch(() => {});
  if (button === HOME) return tellCamera(camera.id, { op: 'home' }).catch(() => {});
  const at = cameras.indexOf(camera) + (button === NEXT ? 1 : -1);
  const next = cameras.at(at % cameras.length);
  selectCamera(next.id);
  toast(t('ptz.padCam', { name: next.name }), true);
}

function runKey(key) {
  if (learnsKey()) return offerKey(key);
  if (S.show.shortcuts?.some(shortcut => shortcut.key === key)) call('shortcut_run', { key }).catch(() => {});
}

function followButtons(pad, isFirst) {
  const before = pressed.get(pad.index) ?? [], now = pad.buttons.map(button => button.pressed);
  pressed.set(pad.index, now);
  now.forEach((down, button) => {
    if (!down || before[button]) return;
    if (!drivesCamera() || !isCameraButton(button)) runKey(`pad:${button + 1}`);
    else if (isFirst) pressCameraButton(button);
  });
}

// --- The stick ---

// What the stick has told which camera. An axis counts once it has been near its middle: the throttle of a flight stick
// rests at its end.
let driven = null, pan = 0, tilt = 0, zoom = 0;
let centred = new Set();

function stopDriving() {
  const moves = driven !== null && (pan || tilt || zoom);
  const id = driven;
  driven = null;
  pan = tilt = zoom = 0;
  centred.clear();
  if (moves) invoke('ptz_cmd', { id, cmd: { op: 'stop' } }).catch(() => {});  // it may be another show's by now
}

function readAxis(pad, axis, direction = 1) {
  const value = (pad.axes[axis] ?? 0) * direction, size = Math.abs(value);
  if (size < DEAD) centred.add(axis);
  if (size < DEAD || !centred.has(axis)) return 0;
  const step = Math.round((size - DEAD) / (1 - DEAD) * 20) / 20;
  return step && Math.sign(value) * Math.min(step, 1);
}

function followStick(pad) {
  const camera = drivesCamera() && !document.hidden ? selectedCamera() : null;
  if (!camera || camera.id !== driven) stopDriving();
  if (!camera) return;
  driven = camera.id;
  const tell = cmd => tellCamera(driven, cmd).catch(() => {});
  const newPan = readAxis(pad, 0), newTilt = readAxis(pad, 1, -1), newZoom = readAxis(pad, 3, -1);
  // Each ends by its own zero: "stop" would end the other as well.
  if (newPan !== pan || newTilt !== tilt) tell({ op: 'move', pan: newPan, tilt: newTilt });
  if (newZoom !== zoom) tell({ op: 'zoom', speed: newZoom });
  [pan, tilt, zoom] = [newPan, newTilt, newZoom];
}

// --- Looking ---

function look() {
  const pads = connectedPads();
  for (const index of pressed.keys()) if (!pads.some(pad => pad.index === index)) pressed.delete(index);
  if (!pads.length) {
    clearInterval(timer);
    timer = 0;
    return stopDriving();
  }
  pads.forEach((pad, i) => followButtons(pad, i === 0));
  followStick(pads[0]);
}

function watchPads() {
  if (timer || !S.ready || !connectedPads().length) return;
  timer = setInterval(look, 40);
  look();
}

export function setPadDrives(drives) {
  on = drives;
  LS.set('ptzPad', on ? '1' : '0');
  if (!on) stopDriving();
}

// From the page's start: the press that makes a gamepad known counts, too.
addEventListener('gamepadconnected', watchPads);
addEventListener('gamepaddisconnected', () => { if (timer) look(); });
when('ready', watchPads);
whenNobodyHolds(stopDriving);

addTexts({
  'ptz.padCam': ['Joystick: camera {name}', 'Joystick: camera {name}'],
});
