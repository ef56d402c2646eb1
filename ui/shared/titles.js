'use strict';
// Makes the page that shows a title: a name, a score, a clock, a ticker, or a free design. The page stands alone, so it
// runs on Program, in a frame over it, in the console's tiles and in the designer alike.
//
//   html(title)      the whole page as text
//   fields(title)    keys of the texts that an operator fills in
//   values(title)    what a shown page can change in place: texts by key, and the clock as `__timer`
//   shape(title)     all the rest, as text: titles of one shape differ in their values only
//   itemKey(item, i), itemSid(item, i)   by which a text and its storyboard steps name an item of a free design
//   timerOf(title), hasTimer(title)      the clock of a scoreboard or a countdown that is started by hand
//   tell(box, title)                     brings the title's page that stands in a frame of the box up to date
//
// A page listens to window messages: {zunoTitle: values}, {zunoVideo: time} of the film on Program, {zunoBegin: 1} when
// it comes on air, {zunoOut: 1} to play its way out. A program window calls __zunoTitle(values), and __zunoBegin(): with
// `true`, as with the message {zunoBegin: 'wait'}, the title waits at its beginning for the next one, at most 1.5 s.
const ZunoTitle = (() => {
  const TEMPLATES = [
    'lower3', 'lower3c', 'name', 'text', 'countdown', 'scoreboard', 'videotime', 'clock', 'ticker', 'custom',
  ];
  const DEFAULTS = {
    template: 'lower3', title: 'Nguyễn Văn A', subtitle: 'Chức danh / đơn vị', label: 'TIN MỚI',
    text: 'Nội dung chữ chạy ở đây · Thêm nội dung thứ hai · Nội dung thứ ba',
    accent: '#e11d48', color: '#ffffff', panel: '#111827', bg: 'transparent', position: 'bottom', scale: 100,
    mode: 'duration', minutes: 5, seconds: 0, target: '19:30', doneText: 'Bắt đầu!', showDate: true, speed: 120,
    font: 'Segoe UI', outAnim: 'fade', team1: 'HOME', team2: 'AWAY', score1: '0', score2: '0', period: '1',
    accent2: '#2563eb', sbClock: true, clockDir: 'down',
  };
  const ITEM0 = {
    type: 'text', x: 8, y: 70, w: 40, h: 9, text: 'Text', size: 3, bold: true, italic: false, color: '#ffffff',
    bg: '#e11d48', fill: true, align: 'left', radius: 0, opacity: 100, anim: 'fade', pad: 1.2, src: '', rotate: 0,
    shadow: false, shadowColor: '#000000', font: '', out: 'auto', stroke: false, strokeColor: '#000000', strokeW: 0.15,
    grad: false, bg2: '#000000', gradAngle: 90, textGrad: false, color2: '#ffd400', depth: 0, depthColor: '#5a0f1f',
    rotX: 0, rotY: 0,
  };

  // Ways in and out: an animation's name, its seconds and its timing.
  const SWIFT = 'cubic-bezier(.2,.8,.2,1)', LEAVING = 'cubic-bezier(.6,0,.8,.2)';
  const SB_ANIMS = {
    fade: ['fadeIn', 0.5, 'ease'], up: ['fadeUp', 0.55, SWIFT], left: ['slideL', 0.55, SWIFT], grow: ['grow', 0.45, 'ease'],
    'out-fade': ['fadeOut', 0.45, 'ease'], 'out-down': ['outDown', 0.45, LEAVING],
    'out-left': ['outLeft', 0.45, LEAVING], 'out-shrink': ['shrink', 0.4, 'ease'],
  };
  const seconds = (value) => `${+value.toFixed(3)}s`.replace(/^0\./, '.');
  const OUTS = { none: '' };
  for (const name of ['fade', 'down', 'left', 'shrink']) {
    const [animation, time, timing] = SB_ANIMS['out-' + name];
    OUTS[name] = `${animation} ${seconds(time)} ${timing} both`;
  }
  const OUT_MS = 480;

  // --- values that come from outside

  const isObject = (value) => value !== null && typeof value === 'object' && !Array.isArray(value);
  const merged = (title) => Object.assign({}, DEFAULTS, title);
  const text = (value) => String(value ?? '');
  const escape = (value) =>
    text(value).replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/>/g, '&gt;').replace(/"/g, '&quot;');
  // Inside a script: the texts of strangers must not end it.
  const json = (value) => JSON.stringify(value ?? null).replace(/</g, '\\u003c');
  const colour = (value, other) => (/^#[0-9a-f]{3,8}$/i.test(value) ? value : other);
  function number(value, low, high, other) {
    const read = typeof value === 'string' && !value.trim() ? NaN : Number(value ?? NaN);
    return Number.isFinite(read) ? Math.min(high, Math.max(low, read)) : other;
  }
  const short = (value) => +value.toFixed(3);

  const GENERIC = /^(serif|sans-serif|monospace|cursive|fantasy|system-ui)$/;
  const fonts = (value) =>
    text(value).replace(/["'<>&\\;{}]/g, '').split(',').map((name) => name.trim()).filter(Boolean)
      .map((name) => (GENERIC.test(name) ? name : `"${name}"`));

  // --- what a title consists of

  const itemsOf = (title) => (Array.isArray(title.items) ? title.items.filter(isObject) : []);
  const itemKey = (item, i) => text(item.key || 'text' + (i + 1));
  const plainId = (value) => text(value).replace(/["'<>&\\]/g, '').slice(0, 60);
  const itemSid = (item, i) => plainId(item.sid || item.key || item.name || 'i' + (i + 1));
  const isText = (item) => item.type !== 'rect' && item.type !== 'image';

  const FIELDS = {
    lower3: ['title', 'subtitle'], lower3c: ['title', 'subtitle'], name: ['title', 'subtitle'],
    text: ['title', 'subtitle'], countdown: ['title', 'doneText'],
    scoreboard: ['team1', 'team2', 'score1', 'score2', 'period'], videotime: ['title'], clock: ['title'],
    ticker: ['label', 'text'],
  };
  function fields(title) {
    const { template } = merged(title);
    if (template !== 'custom') return [...(Object.hasOwn(FIELDS, template) ? FIELDS[template] : [])];
    return itemsOf(title).map((item, i) => isText(item) && itemKey(item, i)).filter(Boolean);
  }

  function timerOf(title) {
    if (isObject(title.timer)) return title.timer;
    const { template, clockDir, minutes, seconds: rest } = merged(title);
    const dir = template !== 'countdown' && clockDir === 'up' ? 'up' : 'down';
    const start = (number(minutes, 0, 1e6, 0) * 60 + number(rest, 0, 1e6, 0)) * 1000;
    return { running: false, ms: dir === 'up' ? 0 : start, at: 0, dir };
  }
  function hasTimer(title) {
    const { template, mode, sbClock } = merged(title);
    return template === 'scoreboard' ? sbClock !== false : template === 'countdown' && mode === 'manual';
  }

  const LIVE = ['title', 'subtitle', 'label', 'team1', 'team2', 'score1', 'score2', 'period'];
  function values(title) {
    const all = merged(title), live = {};
    if (all.template === 'custom') {
      itemsOf(title).forEach((item, i) => {
        if (isText(item)) live[itemKey(item, i)] = text(all[itemKey(item, i)] ?? item.text);
      });
    } else {
      for (const key of fields(title)) if (LIVE.includes(key)) live[key] = text(all[key]);
    }
    if (hasTimer(title)) live.__timer = timerOf(title);
    return live;
  }

  function shape(title) {
    const rest = merged(title), { template } = rest;
    for (const key of Object.keys(values(title))) delete rest[key];
    delete rest.timer;
    // A table may fill texts of other templates, too, which nobody sees.
    const shown = fields(title), filled = isObject(rest.data) && isObject(rest.data.map) ? Object.keys(rest.data.map) : [];
    for (const key of filled) if (!shown.includes(key)) delete rest[key];
    const moving = { row: undefined, mark: undefined, after: undefined, said: undefined };
    if (isObject(rest.data)) rest.data = Object.assign({}, rest.data, moving);
    const sorted = (key, value) => {
      if (value === undefined) return null;
      return isObject(value) ? Object.fromEntries(Object.keys(value).sort().map((name) => [name, value[name]])) : value;
    };
    const fixed = template === 'ticker' || template === 'countdown' ? ['text', 'title', 'label'] : [];
    return JSON.stringify(rest, sorted) + fixed.map((key) => JSON.stringify(text(title[key]))).join('');
  }

  // --- the fixed templates

  // Sizes are hundredths of the page's width, times the size that the operator chose.
  const size = (...all) => all.map((each) => (each ? `calc(var(--k)*${each}vw)` : '0')).join(' ');
  const field = (key, value, name = '') => `<div class="${name}" data-f="${escape(key)}">${escape(value)}</div>`;
  const ONE_LINE = 'white-space:nowrap;';
  const secondLine = ({ social }) => (social ? `max-width:${size(70)};overflow-wrap:anywhere;` : ONE_LINE);  // comments are long
  const DIGITS = 'font-variant-numeric:tabular-nums;';

  const clockScript = (title) => `
let timer=${json(timerOf(title))};
window.__setTimer=t=>{timer=t};
const clock=s=>{s=Math.max(0,s);const p=n=>String(n).padStart(2,'0'),h=Math.floor(s/3600),r=p(Math.floor(s/60)%60)+':'+p(s%60);return h?h+':'+r:r};
const ms=()=>{const gone=timer.running?Date.now()-timer.at:0;return timer.dir==='up'?timer.ms+gone:Math.max(0,timer.ms-gone)};
const shown=v=>clock(timer.dir==='up'?Math.floor(v/1000):Math.ceil(v/1000));
const over=v=>timer.dir!=='up'&&v<=0&&timer.ms>0;`;
  const CLOCK_TEXT = `
const clock=s=>{s=Math.max(0,Math.ceil(s));const p=n=>String(n).padStart(2,'0'),h=Math.floor(s/3600),r=p(Math.floor(s/60)%60)+':'+p(s%60);return h?h+':'+r:r};`;

  // A corner plate, or the whole page when the title has a background.
  const plate = (look, more = '') => look.full
    ? `#t{position:absolute;inset:0;display:flex;flex-direction:column;align-items:center;justify-content:center;text-align:center}`
    : `#t{position:absolute;right:${size(4)};${look.edge}:${size(4)};text-align:right;background:${look.panel}d9;` +
      `padding:${size(0.8, 1.6)};border-left:${size(0.4)} solid ${look.accent};${more}}`;

  const DRAWN = {
    lower3: (title, look) => ({
      style: `#t{position:absolute;left:${size(6)};${look.edge}:${size(6)};overflow:hidden}
#t>div{animation:slideL .55s ${SWIFT} both}
.a{display:inline-block;background:${look.accent};padding:${size(0.7, 2)};font-size:${size(2.8)};font-weight:800;${ONE_LINE}}
.b{width:fit-content;background:${look.panel}e6;padding:${size(0.45, 2)};font-size:${size(1.5)};${secondLine(title)}}`,
      body: `<div id="t"><div>${field('title', title.title, 'a')}${field('subtitle', title.subtitle, 'b')}</div></div>`,
    }),

    lower3c: (title, look) => ({
      style: `#t{position:absolute;left:0;right:0;${look.edge}:${size(6)};text-align:center;animation:fadeUp .6s ${SWIFT} both}
.a,.b{display:inline-block}
.a{background:${look.panel};padding:${size(0.8, 2.4)};font-size:${size(3)};font-weight:800;${ONE_LINE}border-bottom:${size(0.35)} solid ${look.accent}}
.b{background:${look.accent};margin-top:${size(0.4)};padding:${size(0.4, 1.6)};font-size:${size(1.6)};font-weight:600;${secondLine(title)}}`,
      body: `<div id="t">${field('title', title.title, 'a')}<br>${field('subtitle', title.subtitle, 'b')}</div>`,
    }),

    name: (title, look) => ({
      style: `#t{position:absolute;left:${size(6)};${look.edge}:${size(6)};display:flex;align-items:stretch;animation:fadeUp .55s ${SWIFT} both}
.bar{width:${size(0.7)};background:${look.accent};transform-origin:bottom;animation:grow .4s ease both}
.box{padding:${size(0.6, 1.8, 0.7)};background:linear-gradient(90deg,${look.panel}f2,${look.panel}c0)}
.a{font-size:${size(2.8)};font-weight:800;letter-spacing:.01em;${ONE_LINE}}
.b{font-size:${size(1.4)};opacity:.85;text-transform:uppercase;letter-spacing:.12em;margin-top:${size(0.2)};${secondLine(title)}}`,
      body: `<div id="t"><div class="bar"></div><div class="box">${field('title', title.title, 'a')}${field('subtitle', title.subtitle, 'b')}</div></div>`,
    }),

    text: (title, look) => ({
      style: `#t{position:absolute;inset:0;display:flex;flex-direction:column;align-items:center;justify-content:center;text-align:center;padding:0 8vw;animation:fadeUp .7s ease both}
.a{font-size:${size(6)};font-weight:800;line-height:1.1;text-shadow:0 .3vw 1.2vw rgba(0,0,0,.5)}
.line{width:${size(10)};height:${size(0.4)};margin-top:${size(1.5)};background:${look.accent};animation:grow .6s ease .2s both}
.b{margin-top:${size(1.5)};font-size:${size(2.4)};opacity:.9}`,
      body: `<div id="t">${field('title', title.title, 'a')}<div class="line"></div>${field('subtitle', title.subtitle, 'b')}</div>`,
    }),

    scoreboard(title, look) {
      const timed = hasTimer(title), cell = (key, name) => field(key, title[key], name);
      return {
        style: `#t{position:absolute;left:${size(3)};${look.edge}:${size(3)};display:flex;font-weight:800;font-size:${size(1.8)};line-height:1;box-shadow:0 .3vw 1vw rgba(0,0,0,.4);animation:fadeUp .5s ease both}
#t>div{display:flex;align-items:center;justify-content:center;padding:${size(0.6, 1)};${ONE_LINE}}
.one,.two{min-width:${size(9)};background:${look.accent}}
.two{background:${look.accent2}}
.score{min-width:${size(3.2)};background:${look.panel};font-size:${size(2.2)};${DIGITS}}
.period{min-width:${size(2.6)};background:#000;opacity:.85;font-size:${size(1.3)}}
#c{min-width:${size(6)};background:${look.panel};border-left:${size(0.2)} solid rgba(255,255,255,.15);${DIGITS}}
#c.over{color:${look.accent}}`,
        body: `<div id="t">${cell('team1', 'one')}${cell('score1', 'score')}${cell('score2', 'score')}${cell('team2', 'two')}${cell('period', 'period')}${timed ? '<div id="c">--:--</div>' : ''}</div>`,
        script: timed && `${clockScript(title)}
(function draw(){const v=ms();put(c,shown(v));c.classList.toggle('over',over(v));requestAnimationFrame(draw)})();`,
      };
    },

    countdown(title, look) {
      const total = Math.max(1, number(title.minutes, 0, 1e6, 0) * 60 + number(title.seconds, 0, 1e6, 0));
      const done = text(title.doneText);
      let script;
      if (title.mode === 'manual') {
        script = `${clockScript(title)}
(function draw(){const v=ms(),end=over(v);put(c,end&&${json(done)}||shown(v));c.classList.toggle('over',end);f.style.transform='scaleX('+Math.min(1,v/${total * 1000})+')';requestAnimationFrame(draw)})();`;
      } else {
        const [hour, minute] = text(title.target || '00:00').split(':').map((part) => number(part, 0, 59, 0));
        script = `${CLOCK_TEXT}
let end,total=${total};const now=()=>${title.mode === 'target' ? 'Date' : 'performance'}.now();` + (title.mode === 'target'
          ? `{const t=new Date();t.setHours(${hour},${minute},0,0);if(t<=now())t.setDate(t.getDate()+1);end=+t;total=Math.max(1,(end-now())/1000)}`
          : `end=now()+total*1000;begins.push(()=>{end=now()+total*1000;draw()});`) + `
function draw(){const left=(end-now())/1000,over=left<=0;put(c,over?${json(done || '00:00')}:clock(left));c.classList.toggle('over',over);f.style.transform='scaleX('+(over?0:Math.min(1,left/total))+')'}
draw();setInterval(draw,200);`;
      }
      return {
        style: `#t{position:absolute;inset:0;display:flex;flex-direction:column;align-items:center;justify-content:center;text-align:center;animation:fadeUp .6s ease both}
.a{font-size:${size(2.2)};letter-spacing:.2em;text-transform:uppercase;opacity:.85;margin-bottom:${size(1)}}
#c{font-size:${size(14)};font-weight:800;line-height:1;text-shadow:0 .4vw 1.5vw rgba(0,0,0,.45);${DIGITS}}
#c.over{color:${look.accent}}
.bar{width:${size(40)};height:${size(0.5)};margin-top:${size(2)};border-radius:1vw;background:rgba(255,255,255,.15);overflow:hidden}
#f{height:100%;background:${look.accent};transform-origin:left}`,
        body: `<div id="t">${text(title.title) && `<div class="a">${escape(title.title)}</div>`}<div id="c">--:--</div><div class="bar"><div id="f"></div></div></div>`,
        script,
      };
    },

    videotime: (title, look) => ({
      style: `${plate(look, `min-width:${size(14)}`)}
#t{animation:fadeUp .5s ease both}
#t>div{transition:opacity .2s}
#t.none>div{opacity:.35}
.a{font-size:${size(look.full ? 2.6 : 1.3)};opacity:.85;letter-spacing:.1em;text-transform:uppercase}
#c{font-size:${size(look.full ? 14 : 4)};font-weight:800;line-height:1.1;${DIGITS}}
#c.over{color:${look.accent}}
.bar{${look.full ? `width:${size(40)};` : ''}height:${size(0.35)};margin:${size(0.5)} auto 0;background:rgba(255,255,255,.18)}
#f{height:100%;width:0;background:${look.accent}}`,
      body: `<div id="t" class="none"><div>${field('title', title.title, 'a')}<div id="c">--:--</div><div class="bar"><div id="f"></div></div></div></div>`,
      script: `${CLOCK_TEXT}
let video=null,came=0;
addEventListener('message',({data})=>{if(data&&typeof data==='object'&&'zunoVideo' in data){video=data.zunoVideo;came=performance.now()}});
(function draw(){const age=performance.now()-came,known=!!video&&age<=2000;
t.classList.toggle('none',!known);
if(known){const pos=video.pos+(video.playing?age/1000:0),left=Math.max(0,video.dur-pos);put(c,'-'+clock(left));c.classList.toggle('over',left<=10);f.style.width=Math.min(100,pos/video.dur*100)+'%'}
else{put(c,'--:--');c.classList.remove('over');f.style.width='0'}
requestAnimationFrame(draw)})();`,
    }),

    clock: (title, look) => ({
      style: `${plate(look)}
#t{animation:fadeUp .5s ease both}
#c{font-size:${size(look.full ? 14 : 4)};font-weight:800;line-height:1;${DIGITS}}
#d{font-size:${size(look.full ? 2.6 : 1.3)};opacity:.85;margin-top:${size(0.3)}}`,
      body: `<div id="t"><div id="c"></div>${title.showDate ? '<div id="d"></div>' : ''}</div>`,
      // Vietnamese also on an English desktop, when the operator works in it.
      script: `
const form=${document.documentElement.lang === 'vi'}||(navigator.language||'vi').startsWith('vi')?'vi-VN':'en-GB',two='2-digit';
function draw(){const now=new Date();put(c,now.toLocaleTimeString(form,{hour:two,minute:two,second:two,hourCycle:'h23'}));
${title.showDate ? `put(d,now.toLocaleDateString(form,{weekday:'long',day:two,month:two,year:'numeric'}));` : ''}}
draw();setInterval(draw,250);`,
    }),

    ticker: (title, look) => ({
      style: `#t{position:absolute;left:0;right:0;${look.edge}:0;height:${size(4.4)};display:flex;background:${look.panel}f0;animation:fadeUp .5s ease both}
.a{position:relative;z-index:1;display:flex;align-items:center;flex:none;padding:${size(0, 1.6)};background:${look.accent};font-weight:800;font-size:${size(1.7)};letter-spacing:.08em}
#b{flex:1;position:relative;overflow:hidden;font-size:${size(1.9)};font-weight:600}
#r{position:absolute;left:0;top:0;height:100%;display:flex;align-items:center;white-space:pre;will-change:transform}`,
      body: `<div id="t">${text(title.label) && `<div class="a">${escape(title.label)}</div>`}<div id="b"><div id="r"></div></div></div>`,
      // Each line is a headline. They stand there as often as fills the band, plus once, so that no gap ever comes along.
      // The browser forgets the way in once it has ended: it begins anew by itself.
      script: `
const run=${json([...text(title.text).split(/\s*[\r\n]+\s*/).filter(Boolean), ''].join('\u00a0\u00a0•\u00a0\u00a0'))};
let moves=[];
function roll(){
  const at=moves[0]?moves[0].currentTime:0;
  for(const m of moves)m.cancel();
  r.textContent=run;
  const band=b.clientWidth,one=r.getBoundingClientRect().width;
  if(!band||!one)return;
  r.textContent=run.repeat(Math.ceil(band/one)+1);
  const speed=${number(title.speed, 20, 600, 120)}*innerWidth/1920,x=n=>({transform:'translateX('+n+'px)'});
  const enter=band/speed*1000;
  moves=[r.animate([x(band),x(0)],{duration:enter}),r.animate([x(0),x(-one)],{delay:enter,duration:one/speed*1000,iterations:Infinity})];
  for(const m of moves)m.currentTime=at;
}
begins.push(()=>{for(const m of moves)m.currentTime=0});
roll();addEventListener('resize',roll);`,
    }),

    custom: drawDesign,
  };

  // --- free designs

  const ITEM_IN = { none: null, fade: SB_ANIMS.fade, up: SB_ANIMS.up, left: SB_ANIMS.left, grow: SB_ANIMS.grow };

  function keyframesOf(item) {
    if (!Array.isArray(item.kf)) return [];
    const frames = item.kf.filter((frame) => isObject(frame) && Number.isFinite(number(frame.t, 0, 600, NaN)));
    return frames.map((frame) => Object.assign({}, frame, { t: number(frame.t, 0, 600, 0) })).sort((a, b) => a.t - b.t);
  }

  function keyframesStyle(name, frames, length) {
    const stop = (frame, t) =>
      `${+(t / length * 100).toFixed(3)}%{left:${short(number(frame.x, -150, 250, 0))}%;` +
      `top:${short(number(frame.y, -150, 250, 0))}%;width:${short(number(frame.w, 0.5, 300, 20))}%;` +
      `height:${short(number(frame.h, 0.5, 300, 10))}%;opacity:${short(number(frame.opacity, 0, 100, 100) / 100)};` +
      `rotate:${short(number(frame.rotate, -720, 720, 0))}deg;` +
      `animation-timing-function:${frame.ease === 'linear' ? 'linear' : 'ease-in-out'}}`;
    const stops = frames.map((frame) => stop(frame, frame.t));
    if (frames[0].t > 0) stops.unshift(stop(frames[0], 0));
    return `@keyframes ${name}{${stops.join('')}}`;
  }

  function entrance(item) {
    const known = Object.hasOwn(ITEM_IN, item.anim) && ITEM_IN[item.anim];
    if (!known) return '';
    const [name, usual, timing] = known, time = number(item.dur, 0, 30, 0);
    const delay = number(item.delay, 0, 30, 0);
    return `animation:${name} ${seconds(time ? Math.max(0.05, time) : usual)} ${timing} ${delay ? seconds(delay) + ' ' : ''}both;`;
  }

  const gradient = (item, from, to) => `linear-gradient(${number(item.gradAngle, 0, 360, 90)}deg,${from},${to})`;

  // The shadow of an item, whose usual place depends on what throws it.
  function shadowOf(item, down, blur) {
    const x = number(item.shadowX, -5, 5, 0), y = number(item.shadowY, -5, 5, down);
    return `${short(x)}vw ${short(y)}vw ${short(number(item.shadowBlur, 0, 10, blur))}vw ${colour(item.shadowColor, '#000000')}`;
  }

  // A viewer's comment may be long: it breaks into lines, with letters as small as its place needs.
  const FITTING = {
    style: '.w[data-fits]{flex:0 1 auto;white-space:pre-wrap;overflow-wrap:anywhere}\n',
    script: `
const fit=()=>{for(const n of document.querySelectorAll('[data-fits]')){
  let size=1;
  do n.style.fontSize=size+'em';while(n.offsetHeight>n.parentNode.clientHeight&&(size-=.05)>.2);
}};
fit();addEventListener('resize',fit);new MutationObserver(fit).observe(document.body,{subtree:true,childList:true});`,
  };

  // How far each of the shadows lies that make the depth of letters with a gradient. A shadow has all those before it in
  // itself, so each goes twice as far as the last. The browser cuts off parts of pixels: less than one would be no shadow.
  function dropsOf(depth) {
    const count = Math.min(5, Math.ceil(Math.log2(depth / 0.1 + 1))), first = depth / (2 ** count - 1);
    return Array.from({ length: count }, (_, i) => `max(1px, ${short(first * 2 ** i)}vw + .5px)`);
  }

  // Rules for the letters: `face` for their fill, `back` for what lies behind them.
  function lettersOf(item) {
    const front = colour(item.color, '#ffffff'), depth = number(item.depth, 0, 3, 0);
    const steps = Math.min(12, Math.max(2, Math.round(depth / 0.06))), step = short(depth / steps);
    const deep = colour(item.depthColor, '#000000');
    const face = item.textGrad
      ? `background:${gradient(item, front, colour(item.color2, '#ffd400'))};-webkit-background-clip:text;background-clip:text;color:transparent;`
      : '';
    let back = '';
    if (item.textGrad) {
      const drops = depth ? dropsOf(depth).map((drop) => `drop-shadow(${drop} ${drop} 0 ${deep})`) : [];
      if (item.shadow) drops.push(`drop-shadow(${shadowOf(item, 0.15, 0.5)})`);
      if (drops.length) back = `filter:${drops.join(' ')};`;
    } else {
      const layers = !depth ? [] : Array.from({ length: steps }, (_, i) => {
        const offset = short(step * (i + 1));
        return `${offset}vw ${offset}vw 0 ${deep}`;
      });
      if (item.shadow) layers.push(shadowOf(item, short(0.15 + depth), 0.5));
      if (layers.length) back = `text-shadow:${layers.join(',')};`;
    }
    return { face, back };
  }

  function textItem(title, item, i, id) {
    const key = itemKey(item, i), words = escape(title[key] ?? item.text), { face, back } = lettersOf(item);
    const align = item.scroll ? 'flex-start' : { center: 'center', right: 'flex-end' }[item.align] ?? 'flex-start';
    const letters = number(item.size, 0.5, 30, 3), tilts = !item.scroll && (number(item.rotX, -80, 80, 0) || number(item.rotY, -80, 80, 0));
    const own = fonts(item.font);
    let style = `.${id}{display:flex;align-items:center;justify-content:${align};padding:0 ${short(number(item.pad, 0, 10, 1.2))}vw;` +
      `font-size:${short(letters)}vw;font-weight:${item.bold ? 800 : 500};font-style:${item.italic ? 'italic' : 'normal'};` +
      `color:${colour(item.color, '#ffffff')};line-height:1.15;white-space:pre;` +
      `${own.length ? `font-family:${[...own, ...fonts(title.font || DEFAULTS.font)].join(',')},Inter,"Noto Color Emoji",sans-serif;` : ''}}\n`;
    let marks = '';
    if (item.scroll) {
      const speed = number(item.speed, 1, 100, 10), pace = [short(letters * 0.6 / speed), short(100 / speed)];
      const time = Math.max(4, text(title[key] ?? item.text).length * pace[0] + pace[1]);
      style += `.${id}>span{padding-left:100%;animation:scroll ${time.toFixed(1)}s linear infinite}\n`;
      marks = ` data-pace="${pace}"`;
    } else if (title.social) {
      marks = ` data-fits style="text-align:${align.replace('flex-', '')}"`;
    }
    if (tilts) {
      style += `.${id}>span{transform:perspective(60vw) rotateX(${number(item.rotX, -80, 80, 0)}deg) rotateY(${number(item.rotY, -80, 80, 0)}deg)}\n`;
    }
    // An outline would eat into the letters: it lies beneath them, on a copy, which throws the shadow too.
    const outline = item.stroke
      ? `<span class="o" data-o="${escape(key)}">${words}</span>` : '';
    if (outline) {
      style += `.${id} .o{color:${colour(item.strokeColor, '#000000')};-webkit-text-stroke:${short(number(item.strokeW, 0.02, 3, 0.15))}vw ${colour(item.strokeColor, '#000000')};${back}}\n`;
    }
    if (face || (back && !outline)) style += `.${id} [data-f]{${face}${outline ? '' : back}}\n`;
    return { style, inner: `<span class="w"${marks}>${outline}<span data-f="${escape(key)}">${words}</span></span>` };
  }

  function drawDesign(title) {
    const items = itemsOf(title).map((item) => Object.assign({}, ITEM0, item)), frames = items.map(keyframesOf);
    const length = Math.max(0.1, ...frames.flat().map((frame) => frame.t));
    const outs = new Set();
    let style = `.i{position:absolute;overflow:hidden}
.i img{display:block;width:100%;height:100%;object-fit:contain}
.w{position:relative;display:inline-block;flex:none}
.o{position:absolute;inset:0;text-align:inherit}
.w [data-f]{position:relative}
@keyframes scroll{to{transform:translateX(-100%)}}\n`, body = '';
    items.forEach((item, i) => {
      const id = 'i' + i, image = item.type === 'image', box = item.type === 'rect';
      if (image && !text(item.src).startsWith('data:image/')) return;
      const { style: letters, inner } = image
        ? { style: '', inner: `<img alt="" src="${escape(item.src)}">` }
        : box ? { style: '', inner: '' } : textItem(title, item, i, id);
      const radius = number(item.radius, 0, 50, 0), rotate = number(item.rotate, -360, 360, 0);
      const moves = frames[i].length > 1;
      let rule = `left:${short(number(item.x, -50, 150, 8))}%;top:${short(number(item.y, -50, 150, 70))}%;` +
        `width:${short(number(item.w, 0.5, 200, 20))}%;height:${short(number(item.h, 0.5, 200, 10))}%;` +
        `opacity:${short(number(item.opacity, 0, 100, 100) / 100)};`;
      if (rotate) rule += `rotate:${short(rotate)}deg;`;
      if (radius) rule += `border-radius:${radius === 50 ? '50%' : short(radius) + 'vw'};`;
      if (item.shadow && box) rule += `box-shadow:${shadowOf(item, 0.3, 1.2)};`;
      if (item.shadow && image) rule += `filter:drop-shadow(${shadowOf(item, 0.3, 0.8)});`;
      if (item.stroke && (box || image)) {
        const width = short(number(item.strokeW, 0.02, 3, 0.15));
        rule += `outline:${width}vw solid ${colour(item.strokeColor, '#000000')};outline-offset:-${width}vw;`;
      }
      if (item.fill && !image) {
        const fill = colour(item.bg, '#111827');
        rule += `background:${item.grad ? gradient(item, fill, colour(item.bg2, '#000000')) : fill};`;
      }
      if (moves) {
        style += keyframesStyle('kf' + i, frames[i], length) + '\n';
        rule += `animation:kf${i} ${+length.toFixed(3)}s ${title.tlLoop ? 'infinite' : '1'} both;`;
      } else {
        if (item.anim === 'grow') rule += 'transform-origin:left;';
        rule += entrance(item);
      }
      style += `.${id}{${rule}}\n${letters}`;
      const wanted = item.out && item.out !== 'auto' ? item.out : title.outAnim || 'none';
      const out = Object.hasOwn(OUTS, wanted) && OUTS[wanted] ? wanted : 'none';
      outs.add(out);
      body += `<div class="i ${id}" data-s="${escape(itemSid(item, i))}" data-x="${out}">${inner}</div>`;
    });
    outs.delete('none');
    for (const out of outs) {
      style += `body.out [data-x=${out}]{animation:${OUTS[out]};${out === 'shrink' ? 'transform-origin:left' : ''}}\n`;
    }
    if (title.social) style += FITTING.style;
    return { style, body, script: storyboards(title) + (title.social ? FITTING.script : ''), leaves: outs.size > 0 };
  }

  function storyboards(title) {
    const boards = {};
    for (const [name, steps] of Object.entries(isObject(title.gtSb) ? title.gtSb : {})) {
      if (!Array.isArray(steps)) continue;
      boards[name.slice(0, 60)] = steps.filter((step) => isObject(step) && Object.hasOwn(SB_ANIMS, step.k)).map((step) => {
        const [animation, usual, timing] = SB_ANIMS[step.k];
        const time = Math.max(0.05, number(step.t, 0, 30, 0) || usual), delay = number(step.d, 0, 30, 0);
        return [plainId(step.s), `${animation} ${seconds(time)} ${timing} ${seconds(delay)} 1 both`];
      });
    }
    return `
const boards=${json(boards)},all=[...document.querySelectorAll('[data-s]')];
const restart=(n,animation)=>{n.style.animation='none';void n.offsetWidth;n.style.animation=animation};
window.__zunoAnim=name=>{
  name=String(name);
  if(Object.hasOwn(boards,name)){for(const [id,animation] of boards[name])for(const n of all)if(n.dataset.s===id)restart(n,animation)}
  else if(/out/i.test(name))leave();
  else if(/in/i.test(name)){document.body.classList.remove('out');for(const n of all)restart(n,'')}
};
begins.push(()=>{for(const n of all)n.style.animation=''});
ends.push(()=>{for(const n of all)if(!/fadeOut|outDown|outLeft|shrink/.test(n.style.animation))n.style.animation=''});`;
  }

  // --- the page

  const KEYFRAMES = `@keyframes slideL{from{transform:translateX(-110%)}}
@keyframes fadeUp{from{opacity:0;transform:translateY(40%)}}
@keyframes grow{from{transform:scaleX(0)}}
@keyframes fadeIn{from{opacity:0}}
@keyframes fadeOut{to{opacity:0}}
@keyframes outDown{to{opacity:0;transform:translateY(40%)}}
@keyframes outLeft{to{transform:translateX(-110%)}}
@keyframes shrink{to{transform:scaleX(0)}}`;

  // Texts change without a blink: an element that has its text already is left alone.
  const HOOK = `
const put=(n,v)=>{if(n.textContent!==v)n.textContent=v},begins=[],ends=[];
const leave=()=>{for(const end of ends)end();document.body.classList.add('out')};
window.__zunoTitle=values=>{for(const key in values){
  const v=values[key];
  if(key==='__timer'){if(window.__setTimer)__setTimer(v)}
  else if(key==='__anim'){if(window.__zunoAnim)__zunoAnim(v)}
  else for(const n of document.querySelectorAll('[data-f],[data-o]'))if((n.dataset.f??n.dataset.o)===key){
    put(n,String(v??''));
    const pace=n.parentNode.dataset.pace;
    if(pace){const [letter,way]=pace.split(',');n.parentNode.style.animationDuration=Math.max(4,n.textContent.length*letter+ +way)+'s'}
  }
}};
let held=0;
window.__zunoBegin=hold=>{
  document.body.classList.remove('out');
  for(const begin of begins)begin();
  for(const a of document.getAnimations()){a.currentTime=0;if(hold)a.pause();else a.play()}
  clearTimeout(held);
  if(hold)held=setTimeout(__zunoBegin,1500);
};
addEventListener('message',({data})=>{
  if(!data||typeof data!=='object')return;
  if(data.zunoTitle)__zunoTitle(data.zunoTitle);
  if(data.zunoBegin)__zunoBegin(data.zunoBegin==='wait');
  if(data.zunoOut)leave();
});`;

  function html(given) {
    const title = merged(isObject(given) ? given : {}), free = title.template === 'custom';
    const look = {
      accent: colour(title.accent, DEFAULTS.accent), accent2: colour(title.accent2, DEFAULTS.accent2),
      panel: colour(title.panel, DEFAULTS.panel), edge: title.position === 'top' ? 'top' : 'bottom',
      full: title.bg !== 'transparent',
    };
    const ground = title.bg === 'transparent' ? 'transparent' : colour(title.bg, '#000000');
    const scale = number(title.scale, 50, 200, 100);
    const draw = Object.hasOwn(DRAWN, title.template) ? DRAWN[title.template] : DRAWN.lower3;
    const { style, body, script, leaves } = draw(title, look);
    const out = Object.hasOwn(OUTS, title.outAnim) ? OUTS[title.outAnim] : '';
    const way = !free && out && `body.out>#t{animation:${out};${title.outAnim === 'shrink' ? 'transform-origin:left' : ''}}`;
    // On Program a title without a background stands on black, from the first picture on; in a frame it stays clear.
    const guard = ground === 'transparent' ? `<script>if(parent===window)document.documentElement.style.background='#000'</script>` : '';
    return `<!doctype html>
<html><head><meta charset="utf-8"><title>${escape(title.title) || 'Title'}</title>
${guard}<style>
*{margin:0;padding:0;box-sizing:border-box;user-select:none;-webkit-user-select:none}
html,body{width:100%;height:100%;overflow:hidden;background:${ground}}
body{--k:${Number(title.scale) ? short(scale / 100) : 1};position:relative;color:${colour(title.color, DEFAULTS.color)};font-family:${[...fonts(title.font || DEFAULTS.font), '"Segoe UI"'].join(',')},Inter,"Noto Color Emoji",system-ui,sans-serif}
[data-f]:empty{display:none!important}
[data-f],[data-o],.a,#c{unicode-bidi:plaintext}
${KEYFRAMES}
${style}
${way || ''}
</style></head><body>${body}
<script>(()=>{const t=document.getElementById('t'),c=document.getElementById('c'),d=document.getElementById('d'),f=document.getElementById('f'),b=document.getElementById('b'),r=document.getElementById('r');${HOOK}
${way || leaves ? `try{if(parent!==window)parent.postMessage({zunoOutMs:${OUT_MS}},'*')}catch(e){}` : ''}
${script || ''}
})()</script></body></html>`;
  }

  function tell(box, title) {
    const frame = title && box.querySelector('iframe');
    if (!frame) return;
    const say = () => frame.contentWindow?.postMessage({ zunoTitle: values(title) }, '*');
    frame.onload = say; // it may have read its file before the texts changed
    say();
  }

  return {
    TEMPLATES, DEFAULTS, ITEM0, OUTS, SB_ANIMS, html, fields, values, shape, itemKey, itemSid, timerOf, hasTimer, tell,
  };
})();
