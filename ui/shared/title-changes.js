'use strict';
// What keys, triggers, phones, other programs and the rows of tables change in titles. The program itself runs this, so
// that a score comes on air whatever the console is doing; the console's dialog uses it for what is not saved yet.
//
//   draw({title, name, before, lang})            the title as it is stored and shown: {title, name, html, live}. `live` are
//                                                the values to change in place, when nothing else differs from `before`
//   change({title, name, change, given, lang})   the same after one of CHANGES; null when that leaves it as it is
//   takes({titles, op, lang})                    the place of the first title that such a command is for
//   bind(title, table, row)                      the title with the texts of a row, counted from 1
//   usualName(title)                             what a title is called that nobody gave a name
//   templateName(template)                       what people call it
//
// No title is changed in place. What can't be done is thrown, with a text for people.
const ZunoTitleChanges = (() => {
  const isVietnamese = () => document.documentElement.lang === 'vi';
  const refuse = (english, vietnamese) => { throw new Error(isVietnamese() ? vietnamese : english); };

  const NAMES = {
    lower3: ['Lower third', 'Chân màn hình'], lower3c: ['Lower third, centred', 'Chân màn hình, giữa'],
    name: ['Name strap', 'Bảng tên'], text: ['Big text', 'Chữ lớn'], countdown: ['Countdown', 'Đếm ngược'],
    scoreboard: ['Scoreboard', 'Bảng tỉ số'], videotime: ['Time left of the video', 'Thời gian còn lại của video'],
    clock: ['Clock', 'Đồng hồ'], ticker: ['Ticker (scrolling text)', 'Chữ chạy'], custom: ['Free design', 'Tự thiết kế'],
  };
  const templateName = (template) => (NAMES[template] ?? NAMES.lower3)[isVietnamese() ? 1 : 0];
  // It follows the title's row, so that the console never names a person who is not on the screen.
  function usualName(title) {
    const { template, label, title: text } = Object.assign({}, ZunoTitle.DEFAULTS, title);
    const first = template === 'custom' ? ZunoTitle.values(title)[ZunoTitle.fields(title)[0]] : text;
    const said = String((template === 'ticker' ? label : first) ?? '').trim();
    return said || templateName(template);
  }

  // --- Texts and the items of a design ---

  function text(title, { field, value }) {
    const fields = ZunoTitle.fields(title), key = field || fields[0];
    if (!fields.includes(key)) {
      refuse(`SetText: the title has no text box "${field}"`, `SetText: title không có ô chữ "${field}"`);
    }
    return Object.assign({}, title, { [key]: String(value) });
  }

  // A viewer's comment stands in the first two texts, whatever a design calls them.
  function comment(title, { author, words }) {
    const [first, second] = ZunoTitle.fields(title);
    if (!first) refuse('The title for comments has no text box', 'Title cho bình luận không có ô chữ');
    return Object.assign({}, title, second ? { [first]: author, [second]: words } : { [first]: words });
  }

  function withItem(title, field, suits, change) {
    const items = title.items ?? [];
    const at = items.findIndex((item, i) => (item.key === field || ZunoTitle.itemKey(item, i) === field) && suits(item));
    if (at < 0) refuse(`The title has no item "${field}" for this`, `Title không có mục "${field}" cho việc này`);
    return Object.assign({}, title, { items: items.map((item, i) => (i === at ? change(item) : item)) });
  }

  const image = (title, { field, src }) =>
    withItem(title, field, (item) => item.type === 'image', (item) => Object.assign({}, item, { src }));

  function colour(title, { field, value }) {
    if (!/^#[0-9a-f]{6}$/i.test(value)) {
      refuse(`SetColor: "${value}" is no colour like #ff8800`, `SetColor: "${value}" không phải màu dạng #ff8800`);
    }
    const isText = (item) => !['rect', 'image'].includes(item.type);
    return withItem(title, field, () => true, (item) =>
      Object.assign({}, item, isText(item) ? { color: value } : { bg: value, fill: true, grad: false }));
  }

  // --- Scores and clocks ---

  const isScore = (op) => op.includes('score');
  const sideOf = (value) => (String(value).trim() === '2' ? 'score2' : 'score1');
  const noTitle = () =>
    refuse('No scoreboard / controlled countdown title', 'Không có title bảng tỉ số / đếm ngược điều khiển');

  function takes({ titles, op, lang }) {
    document.documentElement.lang = lang;
    const suits = isScore(op) ? ({ template }) => template === 'scoreboard' : ZunoTitle.hasTimer;
    const at = titles.findIndex(suits);
    return at < 0 ? noTitle() : at;
  }

  // "90", "1:30" or "1:02:03" in milliseconds.
  function readTime(value) {
    const parts = String(value).trim().split(':');
    if (parts.length > 3 || !parts.every((part) => /^\d+(\.\d+)?$/.test(part.trim()))) noTime();
    return parts.reduce((sum, part) => sum * 60 + Number(part), 0) * 1000;
  }
  const noTime = () => refuse('Value must be a time (mm:ss)', 'Giá trị phải là thời gian (mm:ss)');

  function score(title, op, value) {
    const [, side, points] = /^([^=]*)=([^]*)$/.exec(value) ?? [null, '1', value];
    const key = sideOf(op === 'setscore' ? side : value);
    // A free design may show a score, too: as a text of that name.
    if (!ZunoTitle.fields(title).includes(key)) noTitle();
    if (op === 'setscore') return Object.assign({}, title, { [key]: String(points).trim() });
    if (op === 'scorereset') return Object.assign({}, title, { score1: '0', score2: '0' });
    const step = op === 'scoreup' ? 1 : -1;
    return Object.assign({}, title, { [key]: String(Math.max(0, (parseInt(title[key] ?? '0', 10) || 0) + step)) });
  }

  function clock(title, op, value) {
    if (!ZunoTitle.hasTimer(title)) noTitle();
    const timer = ZunoTitle.timerOf(title), now = Date.now(), gone = timer.running ? now - timer.at : 0;
    const ms = timer.dir === 'up' ? timer.ms + gone : Math.max(0, timer.ms - gone);
    const set = (changes) => Object.assign({}, title, { timer: Object.assign({}, timer, { ms, at: now }, changes) });
    if (op === 'startcountdown') return timer.running ? title : set({ running: true });
    if (op === 'startstopcountdown') return set({ running: !timer.running });
    if (op === 'setcountdown') return set({ ms: readTime(value) });
    if (op === 'adjustcountdown') {
      const step = String(value).trim() ? Number(value) : NaN;
      if (!Number.isFinite(step)) refuse('Value must be seconds, like 30 or -30', 'Giá trị phải là số giây, như 30 hoặc -30');
      return set({ ms: Math.max(0, ms + step * 1000) });
    }
    if (op === 'resetcountdown') {
      return set(Object.assign({}, ZunoTitle.timerOf(Object.assign({}, title, { timer: undefined })), { at: now }));
    }
    return set({ running: false });
  }

  const command = (title, { op, value }) => (isScore(op) ? score : clock)(title, op, value);

  // The computer's clock was set, by so many milliseconds: the title's own keeps its time.
  function moved(title, { by }) {
    const timer = ZunoTitle.timerOf(title);
    return Object.assign({}, title, { timer: Object.assign({}, timer, { at: timer.at + by }) });
  }

  // --- Rows of a table ---

  // Before the first row comes the last. A column with an asterisk before its name gives the texts of all rows. Where the
  // table still says what it `said`, the title keeps its text: somebody may have corrected it on air.
  function bind(title, { columns, rows, marks = [] }, row, said = {}) {
    if (!rows.length) return title;
    const at = ((Math.round(row) - 1) % rows.length + rows.length) % rows.length;
    const bound = Object.assign({}, title), says = {};
    for (const [field, name] of Object.entries(title.data?.map ?? {})) {
      const whole = name.startsWith('*'), column = columns.indexOf(whole ? name.slice(1) : name);
      if (column < 0) continue;
      says[field] = whole
        ? rows.map((cells) => String(cells[column] ?? '').trim()).filter(Boolean).join('   •   ')
        : String(rows[at][column] ?? '');
      if (says[field] !== said[field]) bound[field] = says[field];
    }
    // What the table is like once this row is taken out: one whose rows only move up keeps its length.
    const after = marks[at + 1] && `${rows.length - 1} ${marks[at + 1]}`;
    bound.data = Object.assign({}, title.data, { row: at + 1, mark: marks[at], after, said: says });
    return bound;
  }

  // Where the title's row is by now: others may have been put in, taken out or sorted.
  function placeOf({ row = 1, mark }, { marks = [] }) {
    const places = marks.map((each, i) => (each === mark ? i + 1 : 0)).filter(Boolean);
    return places.sort((a, b) => Math.abs(a - row) - Math.abs(b - row))[0] ?? row;
  }

  // Without a step the same row is read again; when the table no longer has it, the title keeps its texts: the file may
  // just be being written. Only what shows all rows follows. Where a row was taken out, the one after it stands, and comes
  // next.
  function row(title, { source, table, delta, row: wanted }) {
    if (title.data?.source !== source) return title;
    const { mark, after, said } = title.data, { rows, marks = [] } = table, current = placeOf(title.data, table);
    const isOut = mark && marks.length && !marks.includes(mark) &&
      (after === 'out' || current > rows.length || after === `${rows.length} ${marks[current - 1]}`);
    const isGone = isOut || current > rows.length;
    if (wanted !== null || delta) return bind(title, table, wanted ?? current + delta - (isGone && delta > 0 ? 1 : 0));
    if (!isGone) return bind(title, table, current, said);
    const lists = Object.entries(title.data.map ?? {}).filter(([, column]) => column.startsWith('*'));
    const data = Object.assign({}, title.data, { map: Object.fromEntries(lists) });
    const bound = bind(Object.assign({}, title, { data }), table, 1, said);
    const kept = { after: isOut ? 'out' : after, said: Object.assign({}, said, bound.data.said) };
    return Object.assign(bound, { data: Object.assign({}, title.data, kept) });
  }

  // --- For the program ---

  const CHANGES = { text, image, colour, command, moved, row, comment };

  function draw({ title, name, before, lang }) {
    document.documentElement.lang = lang;
    const sameShape = before && ZunoTitle.shape(before) === ZunoTitle.shape(title);
    return {
      title, name: name || usualName(title), html: ZunoTitle.html(title), live: sameShape ? ZunoTitle.values(title) : null,
    };
  }

  // Remote controls find a title by its name: only a new row changes that, also when its text was corrected on air.
  function change({ title, name, change: kind, given, lang }) {
    document.documentElement.lang = lang;
    const changed = CHANGES[kind](title, given);
    const renamed = kind === 'row' && [title, Object.assign({}, title, title.data?.said)].some((each) => name === usualName(each));
    if (changed === title || JSON.stringify(changed) === JSON.stringify(title)) return null;
    return draw({ title: changed, name: renamed ? '' : name, before: title, lang });
  }

  return { draw, change, takes, bind, usualName, templateName };
})();
