// The dialog of a title: its template, texts, look, clock and scores, with the picture beside them. Only what is changed
// here is put into the newest title on Save: texts and scores may change on air meanwhile.

import { addTexts, I18N, t } from '../../shared/i18n.js';
import {
  $, cueEditors, debounce, fillSelect, findCue, inputChoices, setDisabled, setHidden, when,
} from '../common/core.js';
import { addDialog, openDialog, takesText, toast } from '../common/dialogs.js';
import { call } from '../common/commands.js';
import { editInput } from '../inputs/input-editor.js';
import { drawBinding } from './title-data.js';
import { drawDesigner, itemContent, stageContent, starterDesign } from './title-designer.js';
import {
  beginEditing, changeTitle, colourValue, control, editing, endEditing, fieldRow, playTitle, undoTitle,
} from './title-editing.js';
import { DIALOG_WIDTH, followsText, isTitle, newTitleFrame, showPage } from './titles.js';

// --- Fields ---

let template = (...names) => title => names.includes(title.template);
let not = (...names) => title => !names.includes(title.template);
let manual = title => ZunoTitle.hasTimer(title);

// Key, label, kind of control, and for which titles. Choices are {value: label}.
let FIELDS = [
  ['title', 'tt.f.title', 'text', not('ticker', 'custom', 'scoreboard')],
  ['subtitle', 'tt.f.subtitle', 'text', template('lower3', 'lower3c', 'name', 'text')],
  ['label', 'tt.f.label', 'text', template('ticker')],
  ['text', 'tt.f.text', 'area', template('ticker')],
  ['speed', 'tt.f.speed', { min: 20, max: 600, step: 10 }, template('ticker')],
  ['team1', 'sb.team1', 'text', template('scoreboard')],
  ['accent', 'tt.f.color1', 'colour', template('scoreboard')],
  ['team2', 'sb.team2', 'text', template('scoreboard')],
  ['accent2', 'sb.color2', 'colour', template('scoreboard')],
  ['period', 'sb.period', 'text', template('scoreboard')],
  ['sbClock', 'sb.clock', 'check', template('scoreboard')],
  ['clockDir', 'sb.dir', { down: 'sb.down', up: 'sb.up' }, title => template('scoreboard')(title) && title.sbClock],
  ['mode', 'tt.f.mode', { duration: 'tt.mode.duration', target: 'tt.mode.target', manual: 'tt.mode.manual' }, template('countdown')],
  ['minutes', 'tt.f.min', { min: 0, max: 999, step: 1 }, title =>
    (template('countdown')(title) && title.mode !== 'target') || (template('scoreboard')(title) && title.sbClock)],
  ['seconds', 'tt.f.sec', { min: 0, max: 59, step: 1 }, title =>
    (template('countdown')(title) && title.mode !== 'target') || (template('scoreboard')(title) && title.sbClock)],
  ['target', 'tt.f.target', 'time', title => template('countdown')(title) && title.mode === 'target'],
  ['doneText', 'tt.f.done', 'text', template('countdown')],
  ['showDate', 'tt.f.date', 'check', template('clock')],
  ['accent', 'tt.f.accent', 'colour', not('custom', 'scoreboard')],
  ['color', 'tt.f.color', 'colour', not('custom')],
  ['panel', 'tt.f.panel', 'colour', not('custom', 'text', 'countdown')],
  ['position', 'tt.f.pos', { bottom: 'tt.pos.bottom', top: 'tt.pos.top' },
    template('lower3', 'lower3c', 'name', 'clock', 'videotime', 'ticker', 'scoreboard')],
  ['scale', 'tt.f.scale', { min: 50, max: 200, step: 5 }, not('custom')],
  ['font', 'td.font', 'text', () => true],
  ['outAnim', 'tt.f.out', {
    none: 'td.anim.none', fade: 'td.anim.fade', down: 'td.out.down', left: 'td.out.left', shrink: 'td.out.shrink',
  }, () => true],
];

// The rows are built when the kind of title changes; while it stays, the controls only follow the values.
let rows = [];  // {key, input}
function drawFields(title) {
  const shown = FIELDS.filter(([, , , suits]) => suits(title)), key = shown.map(([name, label]) => name + label).join() + I18N.lang;
  const root = $('ttFields');
  if (root.drawnFor !== key) {
    root.drawnFor = key;
    rows = shown.map(([name, label, kind]) => {
      const empty = name === 'minutes' ? 0 : undefined;  // no minutes, not the usual five
      const input = control(kind, title[name], value => changeTitle({ ...editing.title, [name]: value ?? empty }, name));
      return { key: name, input, row: fieldRow(label, input) };
    });
    root.replaceChildren(...rows.map(({ row }) => row));
  }
  // A number is left alone while somebody types it; a text may have changed on air.
  const follows = input => document.activeElement !== input || ['text', 'textarea'].includes(input.type);
  for (const { key: name, input } of rows) if (follows(input)) input.show(title[name]);
}

function drawGround({ bg }) {
  const kind = bg === 'transparent' ? 'none' : bg === '#000000' ? 'black' : 'custom';
  if (document.activeElement !== $('ttGround')) $('ttGround').value = kind;
  setHidden($('ttGroundColour'), kind !== 'custom');
  if (document.activeElement !== $('ttGroundColour')) $('ttGroundColour').value = colourValue(bg, '#1f2937');
}

// --- Scores and clocks, which act on the title in the show at once ---

function commandShown(op, value = '') {
  call('function_run', { function: op, input: editing.id, value }).catch(() => {});
}

function drawLiveButtons(title) {
  setHidden($('ttLive'), !manual(title) && title.template !== 'scoreboard');
  setHidden($('ttScores'), title.template !== 'scoreboard');
  setHidden($('ttClock'), !manual(title));
  for (const button of $('ttLive').querySelectorAll('button')) setDisabled(button, !editing.id);
  $('ttScore1').textContent = title.score1;
  $('ttScore2').textContent = title.score2;
}

// --- The picture ---

let drawnShape = '';
let drawPicture = debounce(120, () => {
  if (!editing) return;
  const frame = $('ttPrev'), { title } = editing, shape = ZunoTitle.shape(title) + ZunoTitle.fields(title);
  if (shape === drawnShape) return frame.contentWindow?.postMessage({ zunoTitle: ZunoTitle.values(title) }, '*');
  drawnShape = shape;
  showPage(frame, ZunoTitle.html(title), DIALOG_WIDTH);
});
function drawTitle() {
  const title = { ...ZunoTitle.DEFAULTS, ...editing.title };
  if ($('ttTemplate').value !== title.template) $('ttTemplate').value = title.template;
  drawFields(title);
  drawGround(title);
  drawLiveButtons(title);
  for (const id of ['tdBox', 'tdItemBox']) setHidden($(id), title.template !== 'custom');
  setHidden($('tdStage'), title.template !== 'custom');
  if (title.template === 'custom') drawDesigner(title);
  drawBinding($('ttData'), title, changeTitle);
  drawPicture();
}

// --- Opening and saving ---

// What a new title says until somebody types: in the language of the console.
function newTitle() {
  if (I18N.lang === 'vi') return { ...ZunoTitle.DEFAULTS };
  return {
    ...ZunoTitle.DEFAULTS, title: 'Full Name', subtitle: 'Role / organisation', label: 'NEWS', doneText: 'Starting!',
    text: 'The scrolling text goes here · A second headline · A third headline',
  };
}

// Empty while nobody has given it one.
function ownName(cue) { return followsText(cue) ? '' : cue.displayName; }

// Without a cue a new title, with the design given or an empty one.
export async function openTitleDialog(cue, design = null) {
  const id = cue?.id ?? null, opened = cue ? cue.title : design ?? newTitle();
  const session = beginEditing(id, opened, drawTitle);
  fillSelect($('ttTemplate'), ZunoTitle.TEMPLATES.map(name => [name, ZunoTitleChanges.templateName(name)]), opened.template);
  fillSelect($('ttGround'), [['none', t('tt.bg.none')], ['black', t('tt.bg.black')], ['custom', t('tt.bg.custom')]]);
  session.name = cue ? ownName(cue) : design ? design.title || 'GT Title' : '';
  session.called = cue?.displayName;
  $('ttName').value = session.name;
  $('ttName').placeholder = t('tt.name.usual');
  $('ttPrev').replaceWith(Object.assign(newTitleFrame(), { id: 'ttPrev' }));
  $('ttFields').drawnFor = drawnShape = '';
  $('ttData').replaceChildren();  // they would change this title as the one before
  setDisabled($('dlgTitleOk'), false);
  setHidden($('ttBehaviour'), !id);
  const closed = openDialog('dlgTitle');
  drawTitle();
  const answer = await closed;
  if (editing !== session) return;
  endEditing();
  $('ttPrev').srcdoc = '';
  if (answer !== 'ok') return;
  await call('title_save', { id, name: $('ttName').value.trim(), ...changesOf(session) });
}

// The program takes over the keys that were changed here; without `changed` it takes the whole title.
function changesOf({ id, title, changed }) {
  if (!id) return { cfg: title };
  // A new starting time counts, the running clock goes on otherwise.
  const shown = findCue(id)?.title ?? {}, value = (from, key) => from[key] ?? ZunoTitle.DEFAULTS[key];
  const restarts = ['minutes', 'seconds', 'clockDir', 'mode', 'template'].some(key => value(title, key) !== value(shown, key));
  return restarts ? { cfg: { ...title, timer: undefined }, changed: [...changed, 'timer'] } : { cfg: title, changed: [...changed] };
}

function isOtherRow({ source, row = 1, mark } = {}, other = {}) {
  return source !== other.source || (row !== (other.row ?? 1) && !(mark && mark === other.mark));
}

// What changes on air meanwhile is seen here too, unless it was changed here.
function followShow() {
  const cue = editing?.id && findCue(editing.id);
  if (!cue || !isTitle(cue)) return;
  if (cue.displayName !== editing.called) {  // a new text alone is no new name
    editing.called = cue.displayName;
    if (ownName(cue) !== editing.name) $('ttName').value = editing.name = ownName(cue);
  }
  const newest = cue.title, title = { ...editing.title };
  let differs = false;
  // What was typed over the texts of one row is nothing for the next.
  if (!editing.changed.has('data') && isOtherRow(title.data, newest.data)) {
    for (const [field, column] of Object.entries(newest.data?.map ?? {}))
      if (!column.startsWith('*')) editing.changed.delete(field);
  }
  for (const key of new Set([...Object.keys(newest), ...Object.keys(title)])) {
    if (editing.changed.has(key) || title[key] === newest[key]) continue;
    if (JSON.stringify(title[key]) === JSON.stringify(newest[key])) continue;
    title[key] = newest[key];
    differs = true;
  }
  if (!differs) return;
  editing.title = title;
  drawTitle();
}

// --- Designs of another title designer ---

export async function importGtTitle(path) {
  const { gtWarnings, ...title } = await call('title_import_gt', { path });
  if (gtWarnings?.length) toast(t('gt.warn', { w: gtWarnings.join(', ') }), true);
  return openTitleDialog(null, title);
}

async function chooseGtTitle() {
  const [path] = await pickFiles({ filters: [{ name: 'GT Title', extensions: ['gtzip', 'gtxml'] }], multiple: false });
  if (path) await importGtTitle(path);
}

inputChoices.push(
  { value: 'addTitle', text: 'title2', icon: 'title', open: () => openTitleDialog(null) },
  { value: 'addGt', text: 'gt', icon: 'file', open: () => chooseGtTitle().catch(() => {}) },
);
cueEditors.push({ takes: isTitle, open: cue => openTitleDialog(cue) });

// Not on the way of Save and Cancel: the dialog stays open beneath.
let behaviour = '<span class="grow"></span><button type="button" id="ttBehaviour" data-i18n="cue.behaviour"></button>';
addDialog('dlgTitle', { title: 'tt.title', size: 'wide tall', more: behaviour }, `
  <div class="body title-body">
    <div class="title-left">
      <div class="screen title-screen"><iframe id="ttPrev"></iframe><div id="tdStage" class="title-stage"></div></div>
      <div class="toolbar"><button type="button" id="ttPlay" data-icon="play" data-i18n="tt.play"></button>
        <span id="ttNote" class="note" data-i18n="tt.note"></span></div>
      <div id="ttLive" class="toolbar">
        <span id="ttScores" class="toolbar"><span class="dim" data-i18n="sb.score1"></span>
          <button type="button" data-op="scoredown" data-value="1">−</button><b id="ttScore1" class="score"></b>
          <button type="button" data-op="scoreup" data-value="1">+</button>
          <span class="dim" data-i18n="sb.score2"></span>
          <button type="button" data-op="scoredown" data-value="2">−</button><b id="ttScore2" class="score"></b>
          <button type="button" data-op="scoreup" data-value="2">+</button></span>
        <span id="ttClock" class="toolbar"><button type="button" data-op="startcountdown" data-i18n="sb.start"></button>
          <button type="button" data-op="pausecountdown" data-i18n="sb.pause"></button>
          <button type="button" data-op="resetcountdown" data-i18n="sb.reset"></button></span>
        <span class="note" data-i18n="tt.live"></span></div>
      <div id="tdBox" class="form">${stageContent}</div>
    </div>
    <div class="form">
      <label class="field"><span data-i18n="tt.template"></span><select id="ttTemplate"></select></label>
      <label class="field"><span data-i18n="tt.name"></span><input id="ttName" type="text" spellcheck="false"></label>
      <div id="ttFields" class="form"></div>
      <div class="field"><span data-i18n="tt.f.bg"></span><div class="row"><select id="ttGround"></select>
        <input id="ttGroundColour" type="color"></div></div>
      <div id="ttData" class="form"></div>
      <div id="tdItemBox" class="form">${itemContent}</div>
    </div>
  </div>
`);

when('start', () => {
  $('ttTemplate').onchange = () => {
    const chosen = $('ttTemplate').value, { title } = editing;
    const design = chosen === 'custom' && !title.items?.length ? starterDesign({ ...ZunoTitle.DEFAULTS, ...title }) : {};
    // The name of nobody stands over no clock: a new title has it only where a name belongs.
    const somebody = newTitle().title, named = !['countdown', 'scoreboard', 'videotime', 'clock'].includes(chosen);
    if (!editing.id && ['', somebody].includes(title.title)) design.title = named ? somebody : '';
    changeTitle({ ...title, ...design, template: chosen });
  };
  const ground = () => {
    const bg = { none: 'transparent', black: '#000000' }[$('ttGround').value] ?? $('ttGroundColour').value;
    changeTitle({ ...editing.title, bg: bg === '#000000' && $('ttGround').value === 'custom' ? '#000001' : bg }, 'bg');
  };
  $('ttGround').onchange = $('ttGroundColour').oninput = ground;
  $('ttPlay').onclick = () => playTitle();
  // Typing replaces the sample texts of a new title.
  $('ttFields').addEventListener('click', ({ target }) => { if (!editing.id && target.type === 'text' && Object.values(newTitle()).includes(target.value)) target.select(); });
  $('ttBehaviour').onclick = () => editInput(findCue(editing.id));
  for (const button of $('ttLive').querySelectorAll('[data-op]'))
    button.onclick = () => commandShown(button.dataset.op, button.dataset.value);
  $('dlgTitle').addEventListener('keydown', event => {
    if (event.key.toLowerCase() !== 'z' || !(event.ctrlKey || event.metaKey) || takesText(event.target)) return;
    if (editing?.title.template !== 'custom') return;
    event.preventDefault();
    undoTitle();
  });
});
when('show', followShow);

addTexts({
  'ai2.title2': ['Title · text', 'Title · chữ'],
  'ai2.title2.d': ['Names, scores, clocks, tickers and free designs', 'Tên, tỉ số, đồng hồ, chữ chạy và thiết kế tự do'],
  'ai2.gt': ['GT title', 'Title GT'],
  'ai2.gt.d': ['A design made with the GT title designer', 'Thiết kế làm bằng trình thiết kế title GT'],
  'gt.warn': ['Some parts were skipped: {w}', 'Một số phần bị bỏ qua: {w}'],
  'tt.title': ['Title', 'Title'],
  'tt.template': ['Template', 'Mẫu'],
  'tt.name': ['Name in the show', 'Tên trong chương trình'],
  'tt.play': ['Play the entrance', 'Chạy hiệu ứng vào'],
  'tt.note': ['The audience sees changed texts and looks after Save', 'Khán giả thấy chữ và kiểu mới sau khi Lưu'],
  'tt.live': [
    'These buttons act at once, on air too. ScoreUp, StartCountdown and the like can have keys: Settings, Hotkeys.',
    'Các nút này có tác dụng ngay, cả khi đang lên hình. ScoreUp, StartCountdown… có thể gán phím: Cài đặt, Phím tắt.',
  ],
  'tt.f.title': ['Title', 'Tiêu đề'],
  'tt.f.subtitle': ['Second line', 'Dòng thứ hai'],
  'tt.f.label': ['Label', 'Nhãn'],
  'tt.f.text': ['Scrolling text', 'Nội dung chữ chạy'],
  'tt.f.speed': ['Speed', 'Tốc độ'],
  'tt.f.mode': ['Counts', 'Đếm'],
  'tt.mode.duration': ['from when it comes on air', 'từ lúc lên hình'],
  'tt.mode.target': ['to a time of day', 'đến một giờ trong ngày'],
  'tt.mode.manual': ['with Start and Pause', 'bằng nút Bắt đầu và Dừng'],
  'tt.f.min': ['Minutes', 'Phút'],
  'tt.f.sec': ['Seconds', 'Giây'],
  'tt.f.target': ['Time of day', 'Giờ đích'],
  'tt.f.done': ['Text when finished', 'Chữ khi hết giờ'],
  'tt.f.doneText': ['Text when finished', 'Chữ khi hết giờ'],
  'tt.f.date': ['With the date', 'Kèm ngày'],
  'tt.f.accent': ['Accent colour', 'Màu nhấn'],
  'tt.f.color1': ['Colour of team 1', 'Màu đội 1'],
  'tt.f.color': ['Text colour', 'Màu chữ'],
  'tt.f.panel': ['Panel colour', 'Màu nền chữ'],
  'tt.name.usual': ['as its text', 'theo chữ của nó'],
  'tt.f.bg': ['Background', 'Nền'],
  'tt.bg.none': ['See-through', 'Trong suốt'],
  'tt.bg.black': ['Black', 'Đen'],
  'tt.bg.custom': ['Colour…', 'Màu…'],
  'tt.f.pos': ['Position', 'Vị trí'],
  'tt.pos.bottom': ['Bottom', 'Dưới'],
  'tt.pos.top': ['Top', 'Trên'],
  'tt.f.scale': ['Size (%)', 'Cỡ (%)'],
  'tt.f.out': ['Way out', 'Hiệu ứng ra'],
  'tt.f.team1': ['Team 1', 'Đội 1'],
  'tt.f.team2': ['Team 2', 'Đội 2'],
  'tt.f.score1': ['Score 1', 'Điểm 1'],
  'tt.f.score2': ['Score 2', 'Điểm 2'],
  'tt.f.period': ['Period', 'Hiệp'],
  'sb.team1': ['Team 1', 'Đội 1'],
  'sb.team2': ['Team 2', 'Đội 2'],
  'sb.color2': ['Colour of team 2', 'Màu đội 2'],
  'sb.period': ['Period', 'Hiệp'],
  'sb.score1': ['Score 1', 'Điểm 1'],
  'sb.score2': ['Score 2', 'Điểm 2'],
  'sb.clock': ['Game clock', 'Đồng hồ trận đấu'],
  'sb.dir': ['Clock counts', 'Đồng hồ đếm'],
  'sb.down': ['down', 'lùi'],
  'sb.up': ['up', 'tiến'],
  'sb.start': ['▶ Start', '▶ Bắt đầu'],
  'sb.pause': ['❚❚ Pause', '❚❚ Dừng'],
  'sb.reset': ['Reset', 'Đặt lại'],
});
