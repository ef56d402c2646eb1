// Cameras of this computer that the program wants recorded or sent on, and their microphones: only a page can open them.

import { el } from '../common/core.js';

let PATIENCE_MS = 8000;

// Keeps cameras at work.
//   describe(id)               what to open
//   begin(id, stream, camera)  starts on its pictures and gives the function that ends this, which may answer with a
//                              promise; called again after the camera was unplugged
//   ended(id)                  follows the last work on one that is wanted no more, also when it never opened
//   silent                     what the log says of one that does not open; it is tried on
export function camerasAtWork({ begin, ended = () => {}, silent, describe = id => invoke('multiview_live', { id }) }) {
  let running = new Map();
  return {
    start(ids) {
      for (const id of ids) if (!running.has(id)) running.set(id, keepOpen(id, { begin, silent, describe }));
    },
    // All others stop.
    keep(ids) {
      for (const [id, stop] of running) {
        if (ids.includes(id)) continue;
        running.delete(id);
        stop().then(() => ended(id));
      }
    },
  };
}

function keepOpen(id, { begin, silent, describe }) {
  const player = el('video', { style: 'position: fixed; width: 2px; height: 2px; opacity: .01; pointer-events: none' });
  let end = null, stopped = false, camera = null;
  const endWork = () => {
    const ending = end?.();
    end = null;
    return ending;
  };
  const complaint = setTimeout(() => note(silent + ' ' + id), PATIENCE_MS);
  player.addEventListener('loadeddata', async () => {
    clearTimeout(complaint);
    const stream = player.srcObject;
    await endWork();
    if (stopped || !stream || player.srcObject !== stream) return;
    stream.getVideoTracks()[0].addEventListener('ended', () => player.srcObject === stream && endWork(), { once: true });
    end = begin(id, stream, camera);
  });
  document.body.append(player);
  describe(id)
    .then(answer => {
      camera = answer;
      if (!stopped && camera.type === 'camera') ZunoCam.attach(player, camera);
    })
    .catch(error => note(silent + ' ' + id + ': ' + error));
  return async () => {
    stopped = true;
    clearTimeout(complaint);
    await endWork();
    ZunoCam.detach(player);
    player.remove();
  };
}

// Those that have a name. It is hidden from a page until it has opened a microphone once.
export async function microphones() {
  const list = async () => {
    const devices = await navigator.mediaDevices.enumerateDevices();
    return devices.filter(({ kind, label }) => kind === 'audioinput' && label);
  };
  const known = await list();
  if (known.length) return known;
  const probe = await navigator.mediaDevices.getUserMedia({ audio: true }).catch(() => null);
  for (const track of probe?.getTracks() ?? []) track.stop();
  return probe ? list() : [];
}

// For the program's log.
export function note(msg) { invoke('ui_log', { msg }).catch(() => {}); }
