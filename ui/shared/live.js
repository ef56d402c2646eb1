'use strict';
// Plays a network input in a video element: fragmented MP4 from the program's live server, about 0.3 s behind. A
// stream that breaks is fetched again every second for as long as the element is attached.
const ZunoLive = (() => {
  const BEHIND_S = 0.3;
  const MAX_BEHIND_S = 1.0;
  const JUMP_BEHIND_S = 5.0;
  const CATCH_UP_RATE = 1.5;
  const ENOUGH_S = 0.35;
  const SPARE_S = 0.1;
  const SPARE_RATE = 1.05; // hardly heard
  const LEAST_BEHIND_S = 0.04; // a browser begins only where it has pictures
  const START_S = 0.1; // until the clock runs after play()
  const LOOK_MS = 500;
  const LOOKS = 10;
  const RETRY_MS = 1000;
  const SILENT_MS = 200;
  const states = new WeakMap(); // video element -> State
  let decodeSeconds = 0.02; // for a second of pictures, as it was last time

  // The browser opens six connections per host for all windows together, and a live stream holds one for ever.
  function hostOfItsOwn(address) {
    const url = new URL(address, location.href);
    if (url.hostname === '127.0.0.1' || url.hostname === 'localhost') {
      url.hostname = `live-${Math.random().toString(36).slice(2, 10)}.localhost`;
    }
    return url.href;
  }

  // The last picture stands in while a new source has none yet.
  function keepPicture(video) {
    if (video.readyState < 2 || !video.videoWidth) return;
    const canvas = document.createElement('canvas');
    canvas.width = video.videoWidth;
    canvas.height = video.videoHeight;
    canvas.getContext('2d').drawImage(video, 0, 0);
    video.poster = canvas.toDataURL('image/jpeg', 0.9);
    canvas.width = canvas.height = 0;
  }

  // By how many seconds the picture is later than its data; null without data.
  function behind({ buffered, currentTime }) {
    return buffered.length ? buffered.end(buffered.length - 1) - currentTime : null;
  }

  class State {
    constructor(video, address) {
      this.video = video;
      this.address = hostOfItsOwn(address);
      this.alive = true;
      this.connect();
      this.askForSender();
    }

    // On a busy machine the first data can take seconds, also when it comes all the time.
    async askForSender() {
      this.mayCome = true;
      const answer = await fetch(`${this.address}?active`, { cache: 'no-store' }).catch(() => null);
      this.mayCome = (await answer?.text().catch(() => '')) === '1';
    }

    connect() {
      const { video } = this;
      const source = new MediaSource();
      keepPicture(video);
      if (this.objectAddress) URL.revokeObjectURL(this.objectAddress);
      this.objectAddress = URL.createObjectURL(source);
      const abort = new AbortController();
      this.abort = abort;
      source.addEventListener('sourceopen', async () => {
        try {
          await this.receive(source, abort.signal);
        } catch (error) {
          if (this.alive) console.warn('live stream: ' + error);
        }
        clearInterval(this.catchUpTimer);
        abort.abort();
        if (this.alive) this.retryTimer = setTimeout(() => this.connect(), RETRY_MS);
      }, { once: true });
      video.src = this.objectAddress;
    }

    // Runs until the stream ends; throws when it fails.
    async receive(source, signal) {
      const response = await fetch(this.address, { signal, cache: 'no-store' });
      if (!response.ok) throw new Error('HTTP ' + response.status);
      const codecs = response.headers.get('X-Codecs') || 'avc1.640028';
      const buffer = source.addSourceBuffer(`video/mp4; codecs="${codecs}"`);
      const queue = [];
      // What came before this moment arrives first. Played as it comes, it would show the past.
      let past = Number(response.headers.get('X-Backlog')) || 0;
      let started = false;
      this.reserves = []; // the least of each time between two looks, newest first
      this.reserve = Infinity;
      let fail;
      const failed = new Promise((_, reject) => {
        fail = reject;
      });

      const pump = () => {
        if (!queue.length || buffer.updating || source.readyState !== 'open') return;
        if (started) this.reserve = Math.min(this.reserve, behind(this.video) ?? Infinity);
        try {
          buffer.appendBuffer(queue[0]);
          past -= queue.shift().byteLength;
        } catch (error) {
          // Full: the browser makes room by itself, by whole groups of pictures that have been played. What it is asked to
          // remove takes the rest of its group along, the picture on air included. Only when a single group fills all does
          // it come to an end, and then a new beginning helps.
          const { buffered } = buffer;
          const isAtEnd = started && this.video.currentTime > buffered.end(buffered.length - 1) - 0.1;
          if (error.name !== 'QuotaExceededError' || isAtEnd) fail(error);
        }
      };
      buffer.addEventListener('updateend', () => {
        if (source.readyState !== 'open') return;  // the picture has left meanwhile
        // While this event was on its way, the next part may have begun to go in.
        if (!started && past <= 0 && !buffer.updating && buffer.buffered.length) {
          started = true;
          this.begin(buffer);
        }
        pump();
      });
      buffer.addEventListener('error', () => fail(new Error('unreadable data')));
      this.catchUpTimer = setInterval(() => {
        if (source.readyState !== 'open') return;
        if (started) this.catchUp();
        pump();
      }, LOOK_MS);

      const reader = response.body.getReader();
      for (;;) {
        const { done, value } = await Promise.race([reader.read(), failed]);
        if (done) return;
        this.arrived = performance.now();
        queue.push(value);
        pump();
      }
    }

    // The browser decodes everything from the key picture on first, ten seconds perhaps, while more comes in. So it begins
    // nearer to the end, and the first picture stands for a moment when that was quick.
    begin(buffer) {
      const { video } = this;
      const { buffered } = buffer;
      const last = buffered.length - 1;
      const end = buffered.end(last);
      const length = end - buffered.start(last);
      const since = performance.now();
      this.begins = true;
      video.addEventListener('seeked', () => {
        this.took = (performance.now() - since) / 1000;
        decodeSeconds = Math.min(0.1, this.took / Math.max(length, 1));
        const early = BEHIND_S - START_S - (behind(video) ?? BEHIND_S);
        setTimeout(() => {
          this.begins = false;
          if (this.alive) video.play().catch(() => {}); // tried again by the catch-up timer
        }, early * 1000);
      }, { once: true });
      const startBehind = (seconds) => { video.currentTime = Math.max(buffered.start(last), end - seconds); };
      startBehind(Math.max(LEAST_BEHIND_S, BEHIND_S - START_S - length * decodeSeconds));
      // When the sender has stopped, the browser holds back the last pictures.
      const { arrived } = this;
      setTimeout(() => this.alive && this.begins && this.arrived === arrived && startBehind(BEHIND_S), SILENT_MS);
    }

    // What has lain unused for some seconds: a busy moment leaves it behind, and the picture would stay late for good.
    spare(late) {
      this.reserves = [Math.min(this.reserve, late), ...this.reserves].slice(0, LOOKS);
      this.reserve = Infinity;
      return this.reserves.length < LOOKS ? 0 : Math.min(...this.reserves) - BEHIND_S;
    }

    catchUp() {
      const { video } = this;
      const late = behind(video);
      if (late === null) return;
      const spare = this.spare(late);
      // A jump decodes everything anew from the last key picture on, ten seconds perhaps: by the time it is done, the next
      // one would be due. So the picture runs a little faster for a moment.
      if (late > Math.max(JUMP_BEHIND_S, 2 * (this.took ?? 0)) && !video.seeking) video.currentTime += late - BEHIND_S;
      const hurries = late > MAX_BEHIND_S || (video.playbackRate === CATCH_UP_RATE && late > 2 * BEHIND_S);
      const idle = spare > (video.playbackRate === SPARE_RATE ? 0 : SPARE_S);
      video.playbackRate = hurries ? CATCH_UP_RATE : idle ? SPARE_RATE : 1;
      if (video.paused && !this.begins) video.play().catch(() => {});
      // After its sound ran dry, the browser waits for more data each time, seconds in the end. A new beginning has no past.
      if (video.readyState === 2 && late > ENOUGH_S && !video.seeking && !this.begins) video.currentTime += 0.001;
    }

    // Nothing more comes, the last picture stays.
    freeze() {
      this.alive = false;
      clearInterval(this.catchUpTimer);
      clearTimeout(this.retryTimer);
      this.abort.abort();
      this.video.pause();
    }

    stop() {
      this.freeze();
      this.video.removeAttribute('src');
      this.video.removeAttribute('poster');
      this.video.load();
      URL.revokeObjectURL(this.objectAddress);
    }
  }

  function detach(video) {
    states.get(video)?.stop();
    states.delete(video);
    delete video.dataset.live;
  }

  return {
    attach(video, address, { muted = false, volume } = {}) {
      detach(video);
      video.dataset.live = '1';
      video.playsInline = true;
      video.muted = !!muted;
      if (volume !== undefined) video.volume = Math.min(1, Math.max(0, volume / 100));
      states.set(video, new State(video, address));
    },
    detach,
    freeze: (video) => states.get(video)?.freeze(),
    behind,
    // Data comes or will come, whether or not there is a picture yet.
    isArriving(video) {
      const state = states.get(video);
      return Boolean(state) && (state.mayCome || performance.now() - state.arrived < 1000);
    },
    detachAll: (root) => root?.querySelectorAll('video[data-live]').forEach(detach),
  };
})();
