'use strict';
// Applies a cue's picture layout to an image or video: place, crop, fit and plain colour by style rules, everything
// else (keys, grading, LUT, effects, delay) through a canvas laid over the source. The canvas is drawn with WebGL
// or, on a machine without it, by a worker (chroma-worker.js), films at up to 1280 x 720.
const ZunoKey = (() => {
  const WORKER_ADDRESS = new URL('chroma-worker.js', document.currentScript.src).href;
  const WORKER_PICTURE = { width: 1280, height: 720 };
  const WORKER_STILL = { width: 3840, height: 2160 };
  const MAX_DELAY_MS = 1500;
  const MAX_DELAYED_FRAMES = 120;

  // Every field of a layout, as it is in an unchanged picture, in the group that says how it is drawn.
  const STYLED = {
    zoom: 1, x: 0, y: 0, rotate: 0, flipH: false, flipV: false,
    cropL: 0, cropT: 0, cropR: 0, cropB: 0, fit: '',
    brightness: 1, contrast: 1, saturation: 1, hue: 0, blur: 0, grayscale: false, sepia: 0, invert: false,
  };
  const COMPUTED = {
    chroma: false, luma: false, lift: 0, gamma: 1, gain: 1, temp: 0, tint: 0, sharpen: 0, deinterlace: false,
    lut: '', glow: 0, vignette: 0, pixelate: 0, posterize: 0,
  };
  // Settings of those computed, which do nothing by themselves.
  const DETAILS = {
    key: '#00ff00', similarity: 0.4, smoothness: 0.08, lumaThreshold: 0.15, lumaSoft: 0.1, lumaInvert: false, lutMix: 1,
  };
  const DEFAULTS = { ...STYLED, ...COMPUTED, ...DETAILS, delay: 0 };
  const LIMITS = {
    cropL: [0, 0.45], cropT: [0, 0.45], cropR: [0, 0.45], cropB: [0, 0.45], lutMix: [0, 1], delay: [0, MAX_DELAY_MS],
    sharpen: [0, Infinity], glow: [0, Infinity], vignette: [0, Infinity], pixelate: [0, Infinity], posterize: [0, Infinity],
  };

  const PRESETS = {
    full: { zoom: 1, x: 0, y: 0 },
    tr: { zoom: 0.33, x: 0.61, y: -0.61 },
    br: { zoom: 0.33, x: 0.61, y: 0.61 },
    bl: { zoom: 0.33, x: -0.61, y: 0.61 },
    tl: { zoom: 0.33, x: -0.61, y: -0.61 },
    left: { zoom: 0.5, x: -0.5, y: 0 },
    right: { zoom: 0.5, x: 0.5, y: 0 },
  };

  const clamp = (value, low, high) => Math.min(high, Math.max(low, value));

  function complete(layout) {
    const full = {};
    for (const [name, fallback] of Object.entries(DEFAULTS)) {
      const value = layout?.[name];
      if (typeof fallback === 'boolean') full[name] = !!value;
      else if (typeof fallback === 'string') full[name] = typeof value === 'string' ? value : fallback;
      else full[name] = value === null || value === '' || !Number.isFinite(+value) ? fallback : +value;
    }
    full.zoom ||= 1;
    full.gamma ||= 1;
    for (const [name, [low, high]] of Object.entries(LIMITS)) full[name] = clamp(full[name], low, high);
    return full;
  }

  const differs = (layout, fields) => Object.entries(fields).some(([name, value]) => layout[name] !== value);

  // Whether anything has to be computed pixel by pixel; a delay alone only needs the canvas.
  const changesPixels = (layout) => differs(layout, COMPUTED);

  function colourOf(text) {
    const digits = /^#?([0-9a-f]{6})$/i.exec(text)?.[1] ?? '00ff00';
    return [0, 2, 4].map((at) => parseInt(digits.slice(at, at + 2), 16) / 255);
  }

  // How far the key reaches among the colours, and its soft edge. Grey always stays: a real cloth lies much nearer to it
  // than pure green does, and suits, shirts and hair are grey.
  function keyReach({ key, similarity, smoothness }) {
    const [r, g, b] = colourOf(key);
    const fromGrey = Math.hypot(-0.169 * r - 0.331 * g + 0.5 * b, 0.5 * r - 0.419 * g - 0.081 * b);
    return {
      similarity: Math.max(0.01, Math.min(similarity * 0.6, fromGrey * 0.65)),
      smoothness: Math.max(0.001, Math.min(smoothness * 0.6, fromGrey * 0.2)),
    };
  }

  // The numbers that both ways of drawing work with. The table comes by a road of its own.
  function pixelSettings(layout) {
    const { lut, ...settings } = { ...COMPUTED, ...DETAILS };
    for (const name of Object.keys(settings)) settings[name] = layout[name];
    return {
      ...settings, key: colourOf(layout.key), gamma: Math.max(layout.gamma, 0.05), lumaSoft: Math.max(layout.lumaSoft, 0.001),
      ...keyReach(layout),
    };
  }

  // --- LUT files

  const luts = new Map(); // path -> promise of {size, pixels} or null

  function parseCube(text) {
    let size = 0;
    let low = [0, 0, 0];
    let high = [1, 1, 1];
    const values = [];
    for (const raw of text.split(/\r?\n/)) {
      const line = raw.trim();
      if (!line || line.startsWith('#')) continue;
      const words = line.split(/\s+/);
      const numbers = words.slice(1, 4).map(Number);
      switch (words[0].toUpperCase()) {
        case 'LUT_3D_SIZE': size = numbers[0]; continue;
        case 'DOMAIN_MIN': low = numbers; continue;
        case 'DOMAIN_MAX': high = numbers; continue;
      }
      if (/^[a-z_]/i.test(line)) continue;
      const triple = words.slice(0, 3).map(Number);
      if (triple.length === 3 && triple.every(Number.isFinite)) values.push(triple);
    }
    if (!Number.isInteger(size) || size < 2 || size > 128 || values.length < size ** 3) return null;
    // Slices of constant blue lie side by side: red runs right within a slice, green runs down.
    const pixels = new Uint8Array(size ** 3 * 4);
    for (let i = 0; i < size ** 3; i++) {
      const r = i % size;
      const g = Math.floor(i / size) % size;
      const b = Math.floor(i / size ** 2);
      const at = (g * size * size + b * size + r) * 4;
      for (let c = 0; c < 3; c++) {
        pixels[at + c] = Math.round(clamp((values[i][c] - low[c]) / (high[c] - low[c] || 1), 0, 1) * 255);
      }
      pixels[at + 3] = 255;
    }
    return { size, pixels };
  }

  const LARGEST_LUT = 100e6; // bytes; reading a file that is no table would keep the page busy for minutes

  function loadLut(path) {
    if (!luts.has(path)) {
      luts.set(path, new Promise((resolve) => {
        const request = new XMLHttpRequest(); // fetch() does not read our own address scheme
        request.open('GET', typeof fileAddress === 'function' ? fileAddress(path) : path);
        request.responseType = 'text';
        request.onload = () => resolve(request.status < 400 ? parseCube(request.responseText) : null);
        request.onerror = request.onabort = () => resolve(null);
        request.onprogress = ({ loaded }) => loaded > LARGEST_LUT && request.abort();
        request.send();
      }));
    }
    return luts.get(path);
  }

  // --- drawing with WebGL

  const VERTEX = `
    attribute vec2 corner;
    varying vec2 uv;
    void main() { uv = vec2(corner.x, 1.0 - corner.y); gl_Position = vec4(corner * 2.0 - 1.0, 0.0, 1.0); }`;

  const FRAGMENT = `
    precision highp float;
    varying vec2 uv;
    uniform sampler2D picture, lut;
    uniform vec2 px;
    uniform vec3 key;
    uniform float chroma, similarity, smoothness, luma, lumaThreshold, lumaSoft, lumaInvert;
    uniform float lift, gamma, gain, temp, tint, sharpen, deinterlace, lutSize, lutMix;
    uniform float glow, vignette, pixelate, posterize;
    const vec3 LUMA = vec3(0.299, 0.587, 0.114);
    vec2 chromaOf(vec3 c) {
      return vec2(dot(c, vec3(-0.169, -0.331, 0.5)), dot(c, vec3(0.5, -0.419, -0.081)));
    }
    vec3 lutSlice(vec3 c, float slice) {
      float n = lutSize;
      return texture2D(lut, vec2((slice * n + c.r * (n - 1.0) + 0.5) / (n * n), (c.g * (n - 1.0) + 0.5) / n)).rgb;
    }
    vec3 graded(vec3 c) {
      float at = c.b * (lutSize - 1.0);
      float below = floor(at);
      return mix(lutSlice(c, below), lutSlice(c, min(below + 1.0, lutSize - 1.0)), at - below);
    }
    void main() {
      vec2 at = uv;
      if (pixelate > 0.0) {
        vec2 cells = 1.0 / px / (1.0 + pixelate * 60.0);
        at = (floor(uv * cells) + 0.5) / cells;
      }
      vec4 source = texture2D(picture, at);
      if (deinterlace > 0.5) source = (source + texture2D(picture, at + vec2(0.0, px.y))) * 0.5;
      vec3 c = source.rgb;
      vec3 col = c;
      if (sharpen > 0.0) {
        vec3 b = (texture2D(picture, uv - vec2(px.x, 0.0)).rgb + texture2D(picture, uv + vec2(px.x, 0.0)).rgb +
                  texture2D(picture, uv - vec2(0.0, px.y)).rgb + texture2D(picture, uv + vec2(0.0, px.y)).rgb) * 0.25;
        col = clamp(col + (col - b) * sharpen * 2.5, 0.0, 1.0);
      }
      if (lutSize > 1.0) col = mix(col, graded(clamp(col, 0.0, 1.0)), lutMix);
      col = col * gain + lift * (1.0 - col);
      col = pow(max(col, 0.0), vec3(1.0 / gamma));
      col = clamp(col * vec3(1.0 + temp * 0.25, 1.0 - tint * 0.2, 1.0 - temp * 0.25), 0.0, 1.0);
      if (glow > 0.0) {
        vec3 g = vec3(0.0);
        for (int i = -2; i <= 2; i++)
          for (int j = -2; j <= 2; j++) g += texture2D(picture, uv + vec2(float(i), float(j)) * 4.0 * px).rgb;
        col = clamp(col + max(g / 25.0 - 0.5, 0.0) * glow * 2.2, 0.0, 1.0);
      }
      if (posterize > 0.0) {
        float levels = mix(24.0, 3.0, posterize);
        col = floor(col * levels + 0.5) / levels;
      }
      if (vignette > 0.0) col *= 1.0 - smoothstep(0.25, 0.8, distance(uv, vec2(0.5))) * vignette;
      float a = source.a;
      if (luma > 0.5) {
        float k = smoothstep(lumaThreshold, lumaThreshold + lumaSoft, dot(c, LUMA));
        a *= lumaInvert > 0.5 ? 1.0 - k : k;
      }
      if (chroma > 0.5) {
        float d = distance(chromaOf(c), chromaOf(key));
        a *= smoothstep(similarity, similarity + smoothness, d);
        float spill = clamp(1.0 - d / (similarity + smoothness + 0.12), 0.0, 1.0);
        col = mix(col, vec3(dot(col, LUMA)), spill * 0.9);
      }
      gl_FragColor = vec4(col * a, a);
    }`;

  // The browser gives a page sixteen contexts and takes the oldest away for the next one: some tile would go blank.
  const MAX_CONTEXTS = 12;
  let contexts = 0;

  class GlPainter {
    static open(canvas) {
      if (contexts >= MAX_CONTEXTS) return null;
      const gl = canvas.getContext('webgl', { alpha: true, premultipliedAlpha: true, antialias: false });
      return gl && new GlPainter(canvas, gl);
    }

    constructor(canvas, gl) {
      this.canvas = canvas;
      this.gl = gl;
      this.lutSize = 0;
      contexts++;
      const program = gl.createProgram();
      for (const [kind, text] of [[gl.VERTEX_SHADER, VERTEX], [gl.FRAGMENT_SHADER, FRAGMENT]]) {
        const shader = gl.createShader(kind);
        gl.shaderSource(shader, text);
        gl.compileShader(shader);
        gl.attachShader(program, shader);
      }
      gl.linkProgram(program);
      gl.useProgram(program);
      gl.bindBuffer(gl.ARRAY_BUFFER, gl.createBuffer());
      gl.bufferData(gl.ARRAY_BUFFER, new Float32Array([0, 0, 1, 0, 0, 1, 1, 1]), gl.STATIC_DRAW);
      const corner = gl.getAttribLocation(program, 'corner');
      gl.enableVertexAttribArray(corner);
      gl.vertexAttribPointer(corner, 2, gl.FLOAT, false, 0, 0);
      for (const unit of [1, 0]) {
        gl.activeTexture(gl.TEXTURE0 + unit);
        gl.bindTexture(gl.TEXTURE_2D, gl.createTexture());
        for (const [name, value] of [[gl.TEXTURE_MIN_FILTER, gl.LINEAR], [gl.TEXTURE_MAG_FILTER, gl.LINEAR],
          [gl.TEXTURE_WRAP_S, gl.CLAMP_TO_EDGE], [gl.TEXTURE_WRAP_T, gl.CLAMP_TO_EDGE]]) {
          gl.texParameteri(gl.TEXTURE_2D, name, value);
        }
      }
      this.place = (name) => gl.getUniformLocation(program, name);
      gl.uniform1i(this.place('picture'), 0);
      gl.uniform1i(this.place('lut'), 1);
    }

    pictureSize(width, height) {
      return { width, height };
    }

    configure(settings) {
      for (const [name, value] of Object.entries(settings)) {
        if (name === 'key') this.gl.uniform3fv(this.place('key'), value);
        else this.gl.uniform1f(this.place(name), +value);
      }
    }

    setLut(lut) {
      const { gl } = this;
      this.lutSize = lut ? lut.size : 0;
      if (!lut) return;
      gl.activeTexture(gl.TEXTURE1);
      gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, lut.size ** 2, lut.size, 0, gl.RGBA, gl.UNSIGNED_BYTE, lut.pixels);
      gl.activeTexture(gl.TEXTURE0);
    }

    async capture(video) {
      const picture = await createImageBitmap(video);
      const turned = picture.width !== video.videoWidth;
      if (!turned) return picture;
      picture.close();
      return drawn(video, { width: video.videoWidth, height: video.videoHeight });
    }

    // Draws at once: no promise. Without a picture it draws the last one again.
    paint(picture, { width, height }) {
      const { gl, canvas } = this;
      if (canvas.width !== width) canvas.width = width;
      if (canvas.height !== height) canvas.height = height;
      gl.viewport(0, 0, width, height);
      if (picture) gl.texImage2D(gl.TEXTURE_2D, 0, gl.RGBA, gl.RGBA, gl.UNSIGNED_BYTE, picture);
      gl.uniform2f(this.place('px'), 1 / width, 1 / height);
      gl.uniform1f(this.place('lutSize'), this.lutSize);
      gl.drawArrays(gl.TRIANGLE_STRIP, 0, 4);
    }

    release() {
      contexts--;
      this.gl.getExtension('WEBGL_lose_context')?.loseContext();
    }
  }

  // The picture as it is seen. createImageBitmap forgets how the camera was held when it changes the size.
  function drawn(picture, { width, height }) {
    const pen = new OffscreenCanvas(width, height).getContext('2d');
    pen.imageSmoothingQuality = 'medium';
    pen.drawImage(picture, 0, 0, width, height);
    return pen.canvas.transferToImageBitmap();
  }

  // Whether a frame's bytes lie upside down, as the camera was held: drawing turns them, and nothing else tells. Null when
  // both ways up look the same, as in a black beginning.
  function isUpsideDown(frame, { bytes, planes, across, down }) {
    const pen = new OffscreenCanvas(16, 9).getContext('2d');
    pen.drawImage(frame, 0, 0, 16, 9);
    const seen = pen.getImageData(0, 0, 16, 9).data;
    const brightness = (x, y) =>
      bytes[planes[0].offset + Math.floor(((y + 0.5) * down) / 9) * planes[0].stride + Math.floor(((x + 0.5) * across) / 16)];
    let upright = 0;
    let turned = 0;
    for (let y = 0, i = 0; y < 9; y++) {
      for (let x = 0; x < 16; x++, i += 4) {
        const there = seen[i] * 0.2 + seen[i + 1] * 0.7 + seen[i + 2] * 0.1;
        upright += Math.abs(there - brightness(x, y));
        turned += Math.abs(there - brightness(15 - x, 8 - y));
      }
    }
    return Math.abs(upright - turned) < 300 ? null : turned < upright;
  }

  // --- drawing without WebGL

  // Workers are used again: one that is ended in the middle of a picture leaves its memory behind.
  const idleWorkers = [];

  class WorkerPainter {
    constructor(canvas) {
      this.canvas = canvas;
      this.context = canvas.getContext('bitmaprenderer');
      this.worker = idleWorkers.pop() ?? new Worker(WORKER_ADDRESS);
      this.answer = null; // the picture being computed
      this.upsideDown = null; // whether the video's frames are; not known yet
      this.released = false;
    }

    // A still needs one drawing and keeps its own size, so that small text stays readable.
    pictureSize(width, height, moves = true) {
      const largest = moves ? WORKER_PICTURE : WORKER_STILL;
      const scale = Math.min(1, largest.width / width, largest.height / height);
      return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)), scale };
    }

    configure(settings, changes) {
      this.worker.postMessage({ settings: { ...settings, changes } });
    }

    setLut(lut) {
      this.worker.postMessage({ lut });
    }

    // A frame's own bytes. Drawn on a canvas instead, every frame would stay in a cache of half a gigabyte. There is no
    // other way with films of phones held upright, of more than 8 bits a colour and of odd sizes.
    async capture(video) {
      const frame = new VideoFrame(video);
      const { format, visibleRect, colorSpace, displayWidth, displayHeight } = frame;
      try {
        const turned = visibleRect.width < visibleRect.height !== displayWidth < displayHeight;
        const size = this.pictureSize(video.videoWidth, video.videoHeight);
        if (!format || turned || this.upsideDown || visibleRect.width % 2 || visibleRect.height % 2) return drawn(frame, size);
        const { worker } = this;
        const bytes = worker.spare?.length === frame.allocationSize() ? worker.spare : new Uint8Array(frame.allocationSize());
        worker.spare = null;
        const planes = await frame.copyTo(bytes);
        const copy = { bytes, planes, format, across: visibleRect.width, down: visibleRect.height,
                       matrix: colorSpace.matrix, fullRange: colorSpace.fullRange };
        if (planes.length > 1) this.upsideDown ??= isUpsideDown(frame, copy);
        return this.upsideDown ? drawn(frame, size) : copy;
      } finally {
        frame.close();
      }
    }

    async paint(picture, size) {
      const message = { ...size };
      const given = [];
      if (picture instanceof HTMLImageElement) picture = drawn(picture, size);
      if (picture instanceof HTMLVideoElement) picture = await this.capture(picture);
      if (picture instanceof ImageBitmap) {
        message.bitmap = picture;
        given.push(picture);
      } else if (picture) {
        message.frame = picture;
        given.push(picture.bytes.buffer);
      }
      if (this.released) return;
      this.answer = new Promise((resolve, reject) => {
        this.worker.onmessage = ({ data }) => resolve(data);
        this.worker.onerror = (event) => reject(new Error(event.message));
      });
      this.worker.postMessage(message, given);
      const { result, spare } = await this.answer;
      this.worker.spare = spare; // the frame's memory, for the next one
      if (this.released) {
        result.close();
        return;
      }
      if (this.canvas.width !== size.width) this.canvas.width = size.width;
      if (this.canvas.height !== size.height) this.canvas.height = size.height;
      this.context.transferFromImageBitmap(result);
    }

    release() {
      this.released = true;
      this.context.transferFromImageBitmap(null);
      Promise.resolve(this.answer).then(() => idleWorkers.push(this.worker), () => this.worker.terminate());
    }
  }

  // --- the canvas over one source

  const keyers = new WeakMap(); // canvas -> Keyer
  const SOURCE_EVENTS = ['load', 'loadeddata', 'error'];

  class Keyer {
    constructor(source, canvas, painter, onFirstPicture) {
      this.canvas = canvas;
      this.painter = painter;
      this.isVideo = source.tagName === 'VIDEO';
      this.delayed = []; // {at, frame}, oldest first
      this.shownAt = 0; // when the delayed frame on the canvas was captured
      this.painted = false;
      this.stopped = false;
      this.firstPicture = new Promise((resolve) => {
        this.settle = resolve;
      });
      this.onFirstPicture = onFirstPicture;
      this.redraw = () => this.draw();
      this.follow(source);
      let outside = 0;
      let seen = false;
      this.check = setInterval(() => {
        seen ||= canvas.isConnected;
        outside = seen && !canvas.isConnected ? outside + 1 : 0;
        if (outside === 2) this.stop();
      }, 1000);
    }

    // Draws what this element shows from now on. The last picture stays until then.
    follow(source) {
      if (this.source) this.leave();
      this.source = source;
      for (const event of SOURCE_EVENTS) source.addEventListener(event, this.redraw);
      if (this.isVideo) this.watchFrames();
    }

    leave() {
      for (const event of SOURCE_EVENTS) this.source.removeEventListener(event, this.redraw);
      if (this.isVideo) this.source.cancelVideoFrameCallback(this.nextFrame);
    }

    configure(layout) {
      this.delay = this.isVideo ? layout.delay : 0;
      if (!this.delay) this.forgetDelayed();
      this.painter.configure(pixelSettings(layout), changesPixels(layout));
      if (this.lutPath !== layout.lut) {
        this.lutPath = layout.lut;
        this.painter.setLut(null);
        if (layout.lut) this.fetchLut(layout.lut);
      }
      this.reconfigured = true;
      this.draw();
      if (this.delay) this.animate();
    }

    async fetchLut(path) {
      const lut = await loadLut(path);
      if (this.stopped || this.lutPath !== path) return;
      this.painter.setLut(lut);
      this.draw();
    }

    watchFrames() {
      this.nextFrame = this.source.requestVideoFrameCallback(async () => {
        if (this.stopped) return;
        this.watchFrames();
        if (this.delay) await this.keepFrame();
        this.draw();
      });
    }

    async keepFrame() {
      const at = performance.now();
      let frame;
      try {
        frame = await this.painter.capture(this.source);
      } catch {
        return; // the source was emptied meanwhile
      }
      if (this.stopped || !this.delay) return frame.close?.();
      this.delayed.push({ at, frame });
      while (this.delayed.length > MAX_DELAYED_FRAMES) this.delayed.shift().frame.close?.();
    }

    // A delayed picture keeps moving when the source sends no new frames.
    animate() {
      if (this.animating) return;
      this.animating = true;
      const step = () => {
        this.animating = !this.stopped && this.delay > 0;
        if (!this.animating) return;
        this.draw();
        requestAnimationFrame(step);
      };
      requestAnimationFrame(step);
    }

    // The newest frame that is old enough, or nothing while the picture on the canvas is still the right one.
    takeDelayed() {
      const due = performance.now() - this.delay;
      let found = null;
      while (this.delayed.length && this.delayed[0].at <= due) {
        found?.frame.close?.();
        found = this.delayed.shift();
      }
      return found;
    }

    forgetDelayed() {
      for (const { frame } of this.delayed) frame.close?.();
      this.delayed = [];
      this.shownAt = 0;
      delete this.canvas._shownAt;
    }

    async draw() {
      if (this.stopped) return;
      if (this.busy) {
        this.again = true;
        return;
      }
      const { source } = this;
      const width = this.isVideo ? source.videoWidth : source.naturalWidth;
      const height = this.isVideo ? source.videoHeight : source.naturalHeight;
      const loaded = this.isVideo ? source.readyState >= 2 : source.complete;
      if (!loaded || !width || !height) {
        // It has failed or is only heard: nobody shall wait for its picture.
        if (loaded || source.error || source.dataset.camError) this.settle();
        return;
      }
      let picture = source;
      // The first picture is drawn at once and stands until a delayed one is due, so that nothing starts black.
      if (this.delay && this.painted) {
        const due = this.takeDelayed();
        if (!due && !this.reconfigured) return;
        picture = due?.frame;
        if (due) this.shownAt = due.at;
      }
      this.busy = true;
      this.again = this.reconfigured = false;
      try {
        const work = this.painter.paint(picture, this.painter.pictureSize(width, height, this.isVideo));
        if (work) await work;
      } catch (error) {
        // A video between two sources or places has no frame; any other failure stays one.
        if (!this.stopped && error.name !== 'InvalidStateError') {
          console.warn('picture effects: ' + error);
          this.stop();
          this.onFirstPicture();
        }
        return;
      } finally {
        this.busy = false;
        if (picture !== source) picture?.close?.();
      }
      if (this.stopped) return;
      if (this.shownAt) this.canvas._shownAt = this.shownAt;
      if (!this.painted) {
        this.painted = true;
        this.settle();
        this.onFirstPicture();
      }
      if (this.again) this.draw();
    }

    stop() {
      if (this.stopped) return;
      this.stopped = true;
      clearInterval(this.check);
      this.leave();
      this.forgetDelayed();
      this.painter.release();
      this.canvas.remove();
      this.settle();
    }
  }

  function openPainter(canvas) {
    return GlPainter.open(canvas) ?? new WorkerPainter(canvas);
  }

  // --- layout

  // One target gets the style rules: the canvas once it holds a picture, until then the source.
  function style(source, canvas, l) {
    const onCanvas = !!keyers.get(canvas)?.painted && canvas.isConnected;
    const target = onCanvas ? canvas : source;
    const fx = l.flipH ? -1 : 1;
    const fy = l.flipV ? -1 : 1;
    const moved = l.x !== 0 || l.y !== 0 || l.zoom !== 1 || l.flipH || l.flipV || l.rotate !== 0;
    const filters = [];
    if (l.brightness !== 1 || l.contrast !== 1 || l.saturation !== 1 || l.hue !== 0) {
      filters.push(`brightness(${l.brightness}) contrast(${l.contrast}) saturate(${l.saturation}) hue-rotate(${l.hue}deg)`);
    }
    // Relative to the picture's width: the whole page, or the small screen that a console shows it on.
    const screen = source.closest('.screen');
    const blur = screen ? `${(l.blur * 0.015 * screen.clientWidth).toFixed(2)}px` : `${(l.blur * 1.5).toFixed(2)}vw`;
    if (l.blur > 0) filters.push(`blur(${blur})`);
    if (l.grayscale) filters.push('grayscale(1)');
    if (l.sepia > 0) filters.push(`sepia(${l.sepia})`);
    if (l.invert) filters.push('invert(1)');
    const cropped = l.cropL > 0 || l.cropT > 0 || l.cropR > 0 || l.cropB > 0;
    const insets = [l.cropT, l.cropR, l.cropB, l.cropL].map((part) => `${part * 100}%`).join(' ');
    const rules = {
      transform: moved ?
        `translate(${l.x * 50}%, ${l.y * 50}%) rotate(${l.rotate}deg) scale(${l.zoom * fx}, ${l.zoom * fy})` : '',
      filter: filters.join(' '),
      clipPath: cropped ? `inset(${insets})` : '',
      objectFit: l.fit === 'fill' || l.fit === 'cover' ? l.fit : '',
    };
    const none = { transform: '', filter: '', clipPath: '', objectFit: '' };
    Object.assign(source.style, onCanvas ? none : rules, { visibility: onCanvas ? 'hidden' : '' });
    if (canvas) Object.assign(canvas.style, onCanvas ? rules : none, { visibility: onCanvas ? '' : 'hidden' });
  }

  const layouts = new WeakMap(); // source -> the layout it has

  function apply(container, layout) {
    const source = container.querySelector(':scope > img, :scope > video, :scope > canvas.live');
    if (!source) return;
    const l = complete(layout);
    layouts.set(source, l);
    let canvas = container.querySelector(':scope > canvas.key');
    let keyer = keyers.get(canvas);
    const wanted = source.tagName !== 'CANVAS' && (changesPixels(l) || (source.tagName === 'VIDEO' && l.delay > 0));
    if (canvas && (!wanted || keyer?.source !== source)) {
      keyer?.stop();
      canvas.remove();
      canvas = keyer = null;
    }
    if (wanted) {
      if (!canvas) {
        canvas = document.createElement('canvas');
        canvas.className = 'key';
        const restyle = () => style(keyer.source, canvas, layouts.get(keyer.source));
        keyer = new Keyer(source, canvas, openPainter(canvas), restyle);
        keyers.set(canvas, keyer);
        container.append(canvas);
        // The graphics driver was reset: without a new canvas the picture would stay away.
        canvas.addEventListener('webglcontextlost', () => {
          if (keyer.stopped) return;
          keyer.stop();
          if (keyer.source.parentNode === container) apply(container, layouts.get(keyer.source));
        });
      }
      keyer.configure(l);
    }
    style(source, canvas, l);
  }

  const canvasesIn = (root) => [...root.querySelectorAll('canvas.key')];

  return {
    PRESETS,
    DEFAULTS,
    keyReach,
    // Whether a layout changes the picture.
    changes: (layout) => differs(layout, { ...STYLED, ...COMPUTED, delay: 0 }),
    // Whether it takes a video or an image: on the canvas of a live input the rest is left out.
    changesPixels: (layout) => changesPixels(complete(layout)),
    apply,
    // Another element has taken a video's place in the page.
    follow(video, fresh) {
      layouts.set(fresh, layouts.get(video));
      keyers.get(fresh.parentNode.querySelector(':scope > canvas.key'))?.follow(fresh);
    },
    // Resolves when every canvas under the element holds its first picture (or has given up).
    ready: (root) => Promise.all(canvasesIn(root).map((canvas) => keyers.get(canvas)?.firstPicture)),
    // Frees the canvases under an element that leaves the page for good, without waiting for the next check.
    release: (root) => canvasesIn(root).forEach((canvas) => keyers.get(canvas)?.stop()),
  };
})();
