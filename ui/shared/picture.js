'use strict';
// Draws what a render description says, the same for Program, overlays, Preview, tiles and walls: a new kind of picture
// is written here, once.
//
//   show(root, spec, options)  puts the picture into an element of the page; -> whether there is anything to see
//   sync(root, spec, before)   takes over a description of the same content (same `keyOf`); `before` is the last one or null
//   clear(root)                empties the element and gives back decoders, cameras and streams at once
//
// Content that waits unseen for its turn:
//   build(spec, options)       -> an element with the picture; once it stands in the page, `sync` sets it going
//   ready(box)                 -> promise: the first picture is there, or will not come; to be asked right after `build`
//   hush(box, ms)              its sound fades for good
//   discard(box)               takes it out of sight and, once it is silent, off the page, with all that `clear` does
//
// Options, where the pages differ:
//   muted: true              no sound, whatever the description says
//   frame: {name: value}     shows a web page in a frame with these attributes; without it a page has its own window
//   image: (path) => image   hands over an image that was loaded ahead
//   stream: (url) => element  shows a live input in its own way
//   onFileVideo: (video)     is told of each element that plays a file; these get the event "synced" after every `sync`
//   soundEffects: (video, fx)  runs a video's sound through the cue's effects
const ZunoPicture = (() => {
  // A stream whose sender is silent may never deliver. All else comes or fails, however busy the machine is.
  const SILENT_LIMIT_MS = 1500;
  const CAMERA_LIMIT_MS = 4000; // a capture card without a signal may send nothing
  const LIMIT_MS = 8000;
  const PAGE_LIMIT_MS = 2500;

  const optionsOf = new WeakMap(); // video -> the options of its picture
  const wholeImages = new WeakMap(); // image -> promise: all of it is there and decoded
  let silent = false; // the whole page

  const pause = (ms) => new Promise((resolve) => setTimeout(resolve, ms));

  // Same key: the same thing is shown, and a new description only changes it in place.
  function keyOf(spec) {
    switch (spec.type) {
      case 'image':
      case 'video':
        return `${spec.type}:${spec.path}`;
      case 'camera':
        return `camera:${spec.deviceId}|${spec.label}|${spec.width}x${spec.height}@${spec.fps}`;
      case 'stream':
      case 'browser':
        return `${spec.type}:${spec.url}`;
      case 'multi':
        return 'multi:' + spec.items.map((item) => keyOf(item.render)).join('|');
      default:
        return 'black';
    }
  }

  // An overlay item as a description; its layout stays with the item.
  function ofOverlay({ kind, src, loop, muted, volume, paused: stands, subs = [] }) {
    switch (kind) {
      case 'image':
        return { type: 'image', path: src };
      case 'video':
        return { type: 'video', path: src, playing: !stands, looped: loop, muted, volume };
      case 'camera':
        return { type: 'camera', ...ZunoCam.parse(src) };
      case 'stream':
        return { type: 'stream', url: src, muted, volume };
      case 'multi':
        return { type: 'multi', items: subs.map((sub) => ({ render: ofOverlay({ ...sub, paused: stands }), layout: sub.layout })) };
      default:
        return { type: 'browser', url: src };
    }
  }

  // --- building

  function makeImage(path) {
    const image = new Image();
    image.crossOrigin = 'anonymous'; // the picture effects read its pixels
    image.draggable = false;
    image.addEventListener('error', () => {
      image.style.display = 'none'; // the browser would draw its sign for broken pictures
      invoke('ui_log', { msg: `the picture could not be loaded: ${path}` }).catch(() => {});
    });
    image.src = fileAddress(path);
    wholeImages.set(image, showOnceWhole(image));
    return image;
  }

  // The browser would decode what has come of a large photo again and again, and hold up the picture on air meanwhile.
  async function showOnceWhole(image) {
    image.style.display = 'none';
    await image.decode().catch(() => {});
    if (image.naturalWidth) image.style.display = '';
  }

  function makeVideo(options) {
    const video = document.createElement('video');
    video.playsInline = true;
    optionsOf.set(video, options);
    return video;
  }

  function makeFileVideo(address, options) {
    const video = makeVideo(options);
    video.crossOrigin = 'anonymous';
    video.preload = 'auto';
    // Loading a source resets the speed.
    for (const event of ['loadedmetadata', 'playing']) {
      video.addEventListener(event, () => {
        const rate = +video.dataset.rate || 1;
        if (video.playbackRate !== rate) video.playbackRate = rate;
      }, { once: true });
    }
    video.src = address;
    options.onFileVideo?.(video);
    return video;
  }

  function makeFrame(url, attributes) {
    const frame = document.createElement('iframe');
    for (const [name, value] of Object.entries(attributes)) frame.setAttribute(name, value);
    const [, path, version = ''] = /^(.*?)(\?v=\d+)?$/.exec(url); // of a page file that was written anew
    frame.src = /^https?:/i.test(url) ? url : fileAddress(path) + version;
    return frame;
  }

  // The element of each type. What is missing here is black, or a window of its own that lies over the page.
  const ELEMENTS = {
    image: ({ path }, { image = makeImage }) => path && image(path),
    video: ({ path }, options) => makeFileVideo(fileAddress(path), options),
    stream(spec, options) {
      if (options.stream) return options.stream(spec.url);
      const video = makeVideo(options);
      ZunoLive.attach(video, spec.url);
      setSound(video, spec);
      return video;
    },
    camera(spec, options) {
      const video = makeVideo(options);
      ZunoCam.attach(video, spec);
      return video;
    },
    browser: ({ url }, { frame }) => frame && makeFrame(url, frame),
  };

  const element = (spec, options = {}) => ELEMENTS[spec.type]?.(spec, options) || null;

  function fill(box, spec, options) {
    const own = element(spec, options);
    if (own) box.append(own);
    for (const { render, layout } of (spec.type === 'multi' && spec.items) || []) {
      const sub = build(render, options);
      sub.className = 'sub';
      ZunoKey.apply(sub, layout);
      box.append(sub);
    }
  }

  function build(spec, options) {
    const box = document.createElement('div');
    box.className = 'layer';
    fill(box, spec, options);
    return box;
  }

  function show(root, spec, options) {
    clear(root);
    fill(root, spec, options);
    sync(root, spec, null);
    return root.hasChildNodes();
  }

  // --- the first picture

  // Decoded is not enough: a video that takes the screen before its frame has reached the compositor flashes black.
  function firstPicture(video) {
    return new Promise((resolve) => {
      const isSilentPicture = () => video.readyState >= 2 && !video.videoWidth; // sound only
      const check = () => (video.error || video.dataset.camError || isSilentPicture()) && resolve();
      for (const event of ['loadeddata', 'error']) video.addEventListener(event, check, { once: true });
      const onFrame = (now, { mediaTime }) => {
        // The wanted frame may be there before the seek reports its end, and a video that stands still sends no other.
        if (video.seeking && Math.abs(mediaTime - video.currentTime) > 0.1) video.requestVideoFrameCallback(onFrame);
        else requestAnimationFrame(() => requestAnimationFrame(resolve));
      };
      video.requestVideoFrameCallback(onFrame);
      video.addEventListener('seeked', () => setTimeout(resolve, 300), { once: true });
      check();
    });
  }

  function wholeImage(image) {
    image.decoding = 'sync'; // shown with its picture or not at all
    return Promise.all([wholeImages.get(image), image.decode().catch(() => {})]);
  }

  const loadedFrame = (frame) =>
    Promise.race([new Promise((resolve) => frame.addEventListener('load', resolve, { once: true })), pause(PAGE_LIMIT_MS)]);

  // -> whether all of them came
  async function firstPictures(videos) {
    const missing = new Set(videos);
    const all = Promise.all(videos.map((video) => firstPicture(video).then(() => missing.delete(video))));
    await Promise.race([all, pause(SILENT_LIMIT_MS)]);
    let waited = SILENT_LIMIT_MS;
    const isSilent = (video) =>
      video.dataset.camera ? waited >= CAMERA_LIMIT_MS : video.dataset.live && !ZunoLive.isArriving(video);
    for (; waited < LIMIT_MS && ![...missing].every(isSilent); waited += 50) await pause(50);
    return !missing.size;
  }

  // Every image decoded, every video at its first frame, every picture effect drawn, every page loaded.
  async function ready(box) {
    const all = (kind) => [...box.querySelectorAll(kind)];
    const pictures = [...all('img').map(wholeImage), ...all('iframe').map(loadedFrame)];
    const whole = await firstPictures(all('video'));
    await Promise.all(pictures); // without the limit: what has come of an image so far is its upper part, the rest black
    await Promise.race([ZunoKey.ready(box), pause(whole ? LIMIT_MS : SILENT_LIMIT_MS)]);
  }

  // --- keeping in step

  const subLayers = (box) => [...box.children].filter((child) => child.classList.contains('sub'));
  const videoOf = (box) => box.querySelector(':scope > video');

  function setSound(video, spec) {
    video.dataset.muted = spec.muted || optionsOf.get(video).muted ? '1' : '';
    video.dataset.volume = Math.min(1, Math.max(0, (spec.volume ?? 100) / 100));
    moveFader(video);
  }

  // Up and down in steps: sound that is cut off within a wave clicks. The browser takes a new level every 20 ms.
  const FADE_STEP_MS = 20;
  const FADE_STEP = 0.2;
  const FADE_MS = FADE_STEP_MS / FADE_STEP;
  const faders = new WeakMap(); // video -> the timer of its next step
  const levelOf = (video) => (video.muted ? 0 : video.fader?.level ?? video.volume);
  function moveFader(video) {
    const muted = silent || video.dataset.muted === '1';
    const volume = +(video.dataset.volume ?? 1);
    const wanted = muted ? 0 : volume;
    const now = levelOf(video);
    const step = +video.dataset.fadeStep || FADE_STEP;
    const next = video.paused ? wanted : Math.min(now + step, Math.max(now - step, wanted));
    const isThere = next === wanted;
    if (video.fader) { // a chain of effects has its own
      video.volume = 1;
      video.fader.level = next;
      video.fader(next);
    } else {
      video.volume = isThere ? volume : next;
    }
    video.muted = isThere && muted;
    clearTimeout(faders.get(video));
    if (!isThere) faders.set(video, setTimeout(moveFader, FADE_STEP_MS, video));
  }

  // Seeking to where it stands would decode the same picture once more.
  const standsAt = (video, seconds) =>
    video.paused && !video.seeking && video.readyState >= 2 && Math.abs(video.currentTime - seconds) < 0.001;

  function syncVideo(video, spec, before) {
    if (!video || (spec.type !== 'video' && spec.type !== 'stream')) return;
    setSound(video, spec);
    if (spec.type === 'stream') return;
    optionsOf.get(video).soundEffects?.(video, spec.fx ?? null);
    video.loop = !!spec.looped;
    const rate = spec.rate || 1;
    video.dataset.rate = rate;
    video.defaultPlaybackRate = rate;
    if (video.playbackRate !== rate) video.playbackRate = rate;

    const restarted = !!before && before.restart !== spec.restart;
    const sought = !!spec.seek && spec.seek !== before?.seek;
    if (restarted) video.currentTime = 0;
    if (sought && !standsAt(video, spec.seekTo || 0)) video.currentTime = spec.seekTo || 0;
    video.dataset.run = `${spec.restart || 0}/${spec.seek || 0}`;

    // Only the operator starts an ended video again, never a change of volume.
    const asked = !before?.playing || restarted || sought;
    if (spec.playing && video.paused && (!video.ended || asked)) {
      video.play().catch((error) => console.warn(`video does not play: ${error}`));
    } else if (!spec.playing && !video.paused) {
      video.pause();
    }
    video.dispatchEvent(new Event('synced'));
  }

  function sync(box, spec, before) {
    if (spec.type !== 'multi') return syncVideo(videoOf(box), spec, before);
    subLayers(box).forEach((sub, i) => {
      const { render, layout } = spec.items[i];
      ZunoKey.apply(sub, layout);
      sync(sub, render, before?.items?.[i]?.render);
    });
  }

  // The same description with its videos standing still at the right place: how content waits for its turn. A stream
  // cannot stand, but nobody hears what nobody sees yet.
  function paused(spec) {
    if (spec.type === 'multi') {
      return { ...spec, items: spec.items.map((item) => ({ ...item, render: paused(item.render) })) };
    }
    if (spec.type === 'stream') return { ...spec, muted: true };
    return spec.type === 'video' ? { ...spec, playing: false } : spec;
  }

  // Silences the whole page, or gives every video its own sound back.
  function silence(on) {
    silent = on;
    document.querySelectorAll('video').forEach(moveFader);
  }

  // Puts a new element in the place of a video that is stuck, as soon as it has the same picture. Null when the video
  // left the page meanwhile.
  async function renew(video) {
    const fresh = makeFileVideo(video.src, optionsOf.get(video));
    for (const mark of Object.keys(fresh.dataset)) delete fresh.dataset[mark];
    Object.assign(fresh.dataset, video.dataset);
    fresh.style.cssText = video.style.cssText;
    for (const name of ['loop', 'defaultPlaybackRate', 'currentTime']) fresh[name] = video[name];
    moveFader(fresh);
    await firstPicture(fresh);
    if (!video.isConnected) {
      fresh.removeAttribute('src');
      return null;
    }
    video.replaceWith(fresh);
    ZunoKey.follow(video, fresh);
    if (!video.paused) fresh.play().catch((error) => console.warn(`video does not play on: ${error}`));
    return fresh;
  }

  // --- leaving

  // Silences all that plays, at any depth, for good. Of two wishes the quicker one counts.
  function hush(box, ms = 0) {
    for (const video of box.querySelectorAll('video')) {
      const step = levelOf(video) * FADE_STEP_MS / Math.max(ms, FADE_MS);
      video.dataset.fadeStep = Math.max(step, +video.dataset.fadeStep || 0);
      video.dataset.muted = '1';
      moveFader(video);
    }
  }

  // Stops it as well. The last picture stays.
  function still(box) {
    hush(box);
    for (const video of box.querySelectorAll('video')) {
      setTimeout(() => (video.dataset.live ? ZunoLive.freeze(video) : video.pause()), FADE_MS);
    }
  }

  // Stops all that plays and lets cameras and streams go, while the last picture stays.
  function retire(box) {
    for (const video of box.querySelectorAll('video')) {
      video.pause();
      ZunoCam.detach(video);
      if (video.dataset.live) ZunoLive.detach(video);
    }
  }

  // Empties an element that pictures stand in. Decoders are given back at once, not when the browser next collects.
  function clear(root) {
    retire(root);
    ZunoKey.release(root);
    for (const video of root.querySelectorAll('video')) {
      video.removeAttribute('src');
      video.load();
      video.remove(); // the browser keeps a video that had audio effects, and with it whatever it stands in
    }
    root.replaceChildren();
  }

  function discard(box) {
    const isHeard = (video) => !video.paused && !video.muted && !video.dataset.camera;
    if ([...box.querySelectorAll('video')].some(isHeard)) {
      Object.assign(box.style, { transition: 'none', opacity: '0' });
      hush(box);
      setTimeout(remove, FADE_MS, box);
    } else {
      remove(box);
    }
  }

  function remove(box) {
    box.remove();
    clear(box);
  }

  return {
    keyOf, ofOverlay, makeImage, element, show, build, ready, sync, paused, moveFader, silence, renew, hush, retire, still, clear,
    discard, subLayers, videoOf,
    get silent() {
      return silent;
    },
  };
})();
