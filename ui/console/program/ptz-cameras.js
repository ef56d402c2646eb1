// The show's remote-controlled cameras as the console drives them, by buttons and by a gamepad. One is selected for both.

import { happened, S, when } from '../common/core.js';
import { call } from '../common/commands.js';

let selected = '';  // its id

export function ptzCameras() { return S.show.ptz ?? []; }

// The first one as long as none was chosen; undefined without any.
export function selectedCamera() {
  return ptzCameras().find(({ id }) => id === selected) ?? ptzCameras()[0];
}

export function selectCamera(id) {
  selected = id;
  happened('camera');
}

// A failure has been shown to the operator.
export function tellCamera(id, cmd) { return call('ptz_cmd', { id, cmd }); }

// Whoever moves a camera by holding something: it stands still as soon as that is let go, however that comes about.
let letGo = [];
export function whenNobodyHolds(stop) { letGo.push(stop); }
const stopAll = () => letGo.forEach(stop => stop());

when('start', () => {
  // Minimised or gone, the page hears of no release any more.
  document.addEventListener('visibilitychange', () => { if (document.hidden) stopAll(); });
  addEventListener('pagehide', stopAll);
});
