'use strict';
// Shows cameras and capture cards in video elements. All elements of a page that show one device at one format share
// a single capture; the device stops when the last of them lets go.
const ZunoCam = (() => {
  const shared = new Map(); // device and format -> {stream: promise, users}
  const attached = new WeakMap(); // video element -> {token, release}

  const RETRY_MS = 1000;

  const complete = (cam) => ({
    deviceId: cam.deviceId || '',
    label: cam.label || '',
    width: +cam.width || 1920,
    height: +cam.height || 1080,
    fps: +cam.fps || 30,
  });

  function capture(cam, deviceId) {
    const video = { width: { ideal: cam.width }, height: { ideal: cam.height }, frameRate: { ideal: cam.fps } };
    if (deviceId) video.deviceId = { exact: deviceId };
    return navigator.mediaDevices.getUserMedia({ video, audio: false });
  }

  const names = new Map(); // device id and label -> name

  // Of several devices with one name, the second bears "(2)", and so on: two cards of one model are two cameras. It keeps
  // that name when the first is unplugged, or it would take its place on air.
  async function devices() {
    const all = (await navigator.mediaDevices.enumerateDevices()).filter(({ kind }) => kind === 'videoinput');
    const taken = new Set(all.map(({ deviceId, label }) => names.get(deviceId + label)));
    return all.map(({ deviceId, label }) => {
      const key = deviceId + label;
      if (label && !names.has(key)) {
        let name = label;
        for (let number = 2; taken.has(name); number++) name = `${label} (${number})`;
        taken.add(name);
        names.set(key, name);
      }
      return { deviceId, label: names.get(key) ?? '' };
    });
  }

  // Ids are new in every page that is loaded; only names last.
  async function captureByIdOrName(cam) {
    try {
      const stream = await capture(cam, cam.deviceId);
      devices().catch(() => {}); // names them while all are there
      return stream;
    } catch (error) {
      const found = await devices().catch(() => []);
      const moved = cam.label && found.find(({ deviceId, label }) => label === cam.label && deviceId !== cam.deviceId);
      if (!moved) throw error;
      return capture(cam, moved.deviceId);
    }
  }

  // Shares one capture among all who show this device at this format.
  async function open(cam) {
    const key = `${cam.deviceId}|${cam.label}|${cam.width}x${cam.height}@${cam.fps}`;
    let entry = shared.get(key);
    if (!entry) {
      entry = { stream: captureByIdOrName(cam), users: 0 };
      shared.set(key, entry);
    }
    entry.users++;
    const forget = () => {
      if (shared.get(key) === entry) shared.delete(key);
    };
    let stream;
    try {
      stream = await entry.stream;
    } catch (error) {
      forget();
      throw error;
    }
    for (const track of stream.getTracks()) track.addEventListener('ended', forget); // unplugged
    let held = true;
    const release = () => {
      if (!held) return;
      held = false;
      if (--entry.users > 0) return;
      forget();
      for (const track of stream.getTracks()) track.stop();
    };
    return { stream, release };
  }

  // The operator hears of it when a camera on air stays away, and when it is back.
  const tell = (cam, problem) => invoke('camera_problem', { name: cam.label || cam.deviceId, problem }).catch(() => {});

  async function attach(video, description) {
    video.muted = video.playsInline = video.autoplay = true;
    video.dataset.camera = '1';
    delete video.dataset.camGone;
    delete video.dataset.camError;
    const token = {};
    const before = attached.get(video);
    attached.set(video, { token, release: before?.release });
    await connect(video, complete(description), token);
  }

  // Tries again and again: another program may hold the device for a while, and a cable comes loose.
  async function connect(video, cam, token) {
    const isCurrent = () => attached.get(video)?.token === token;
    try {
      const { stream, release } = await open(cam);
      if (!isCurrent()) return release();
      attached.get(video).release?.();
      attached.set(video, { token, release });
      video.srcObject = stream;
      stream.getVideoTracks()[0]?.addEventListener('ended', () => isCurrent() && connect(video, cam, token), { once: true });
      if (video.dataset.camError) tell(cam, null);
      delete video.dataset.camError;
      await video.play().catch(() => {}); // interrupted by a newer source
    } catch (error) {
      if (!isCurrent()) return;
      const problem = error?.name ? `${error.name}: ${error.message}` : String(error);
      if (!video.dataset.camError) tell(cam, problem);
      video.dataset.camError = problem;
      video.dispatchEvent(new Event('error'));
      setTimeout(() => isCurrent() && video.isConnected && connect(video, cam, token), RETRY_MS);
    }
  }

  function detach(video) {
    if (!video.dataset.camera) return;
    video.dataset.camGone = '1';
    attached.get(video)?.release?.();
    attached.delete(video);
    video.srcObject = null;
  }

  return {
    attach,
    detach,
    detachAll: (root) => root?.querySelectorAll('video[data-camera]').forEach(detach),
    // "device id|name|width|height|frames per second"
    parse(text) {
      const [deviceId, label, width, height, fps] = String(text ?? '').split('|');
      return complete({ deviceId, label, width, height, fps });
    },
    // Names are hidden from a page until it has opened a camera once.
    async list() {
      try {
        const probe = await navigator.mediaDevices.getUserMedia({ video: true });
        for (const track of probe.getTracks()) track.stop();
      } catch {
        // a machine without a camera
      }
      return devices();
    },
  };
})();
