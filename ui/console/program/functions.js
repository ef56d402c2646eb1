// The functions that keys, triggers and scripts can call, and the table cells in which the operator chooses one.

import { addTexts, t } from '../../shared/i18n.js';
import { icon } from '../../icons/icons.js';
import { el, fillSelect, S } from '../common/core.js';
import { call } from '../common/commands.js';
import { mixState } from '../sound/mixer-state.js';

let CUE = 1, AUDIO = 2, VALUE = 4, CAMERA = 8;  // what a function wants to know

// In the order in which they are offered, with headings; a number says what the functions before it, up to the last
// number, want.
let OFFERED = `
  #take Cut Fade Wipe Slide Zoom WipeDown SlideUp Fly CrossZoom Cube Merge Stinger1 Stinger2 0
  CutDirect FadeDirect PreviewInput 1
  #play PreviewInputNext PreviewInputPrevious NextItem PreviousItem NextStep PreviousStep PlayPause Play Pause Restart
  FadeToBlack 0 SelectIndex SetPosition 4 LoopOn LoopOff EndProgram 0
  #titles SetText TitleBeginAnimation 5 StartCountdown PauseCountdown StopCountdown StartStopCountdown 1
  SetCountdown AdjustCountdown 5 ResetCountdown 1 ScoreUp ScoreDown SetScore 5 ScoreReset 1
  #overlays ${[1, 2, 3, 4, 5, 6, 7, 8].map(n => `OverlayInput${n} OverlayInput${n}In 1 OverlayInput${n}Off 0`).join(' ')}
  OverlayInputAllOff 0 #sound AudioOn AudioOff Audio SoloOn SoloOff 2 SetVolume 6 #cameras PTZRecall 12 PTZHome 8
  #pen Pen PenOn PenOff Laser PenClear PenUndo 0
  #tables DataSourceNextRow DataSourcePreviousRow 1 DataSourceSelectRow 5
  #cast StartRecording StopRecording StartStopRecording StartStreaming StopStreaming StartStopStreaming
  StartExternal StopExternal StartStopExternal StartMultiCorder StopMultiCorder StartStopMultiCorder 0 Snapshot 4
  #lists StartPlayList StopPlayList NextPlayListEntry PreviousPlayListEntry 0 ScriptStart ScriptStop 4 ScriptStopAll 0
  #replay ReplayStartRecording ReplayStopRecording ReplayMarkIn ReplayMarkOut 0
  ReplayMarkLastSeconds ReplayPlayLastEvent ReplayPlayLastEventToPreview #master SetFader SetMasterVolume 4
  MasterAudioOn MasterAudioOff 0 #picture SetZoom SetPanX SetPanY 5
  #cameras PTZMoveLeft PTZMoveRight PTZMoveUp PTZMoveDown 12 PTZMoveStop 8 PTZZoomIn PTZZoomOut 12 PTZZoomStop PTZFocusAuto 8`;

// Functions whose value nobody would guess, with the text that shows it.
let HINTS = {
  ScoreUp: 'fn.team', ScoreDown: 'fn.team', SetScore: 'fn.points', SetCountdown: 'fn.time', AdjustCountdown: 'fn.seconds',
};

export let FUNCTIONS = new Map();
let groups = [];  // {heading, names}
let names = [];
for (const word of OFFERED.trim().split(/\s+/)) {
  if (word[0] === '#') {
    groups.push({ heading: 'fn.' + word.slice(1), names: [] });
  } else if (/^\d+$/.test(word)) {
    for (const name of names) FUNCTIONS.set(name, Number(word));
    names = [];
  } else {
    names.push(word);
    groups.at(-1).names.push(word);
  }
}

function inputsFor(wants) {
  if (wants & CAMERA) {
    const cameras = (S.show.ptz ?? []).map(camera => [camera.name, 'PTZ · ' + camera.name]);
    return cameras.length ? cameras : [['', '—']];
  }
  return wants & AUDIO ? audioChoices() : [['', '—'], ...cueChoices()];
}

export function audioChoices() {
  return [['', t('fn.master')], ...(mixState?.inputs ?? []).map(input => [input.name, input.name])];
}
export function cueChoices() { return S.show.cues.map((cue, i) => [cue.id, i + 1 + ' · ' + cue.displayName]); }

// The choice of a row's `input`. What is gone from the show, or was named by hand, stays until the operator chooses
// otherwise.
export function inputChoice(row, options) {
  const choose = el('select', { 'aria-label': t('fn.input'), onchange: () => { row.input = choose.value; } });
  fillSelect(choose, options, row.input ?? '');
  row.input = choose.value;
  return choose;
}

// Three cells (function, what it works on, try it) for a row {function, input, value}, which they change. `redrawRow`
// is called when another function wants other things.
export function functionCells(row, redrawRow) {
  const wants = FUNCTIONS.get(row.function) ?? CUE;
  const choose = el('select', {
    'aria-label': t('fn.function'),
    onchange: () => {
      row.function = choose.value;
      if (!((FUNCTIONS.get(row.function) ?? CUE) & wants & (CUE | AUDIO | CAMERA))) row.input = '';
      redrawRow();
    },
  });
  const option = name => el('option', { value: name }, name);
  if (row.function && !FUNCTIONS.has(row.function)) choose.append(option(row.function));
  choose.append(...groups.map(({ heading, names }) => el('optgroup', { label: t(heading) }, names.map(option))));
  choose.value = row.function;

  const details = el('div', { class: 'row' });
  if (wants & (CUE | AUDIO | CAMERA)) {
    details.append(inputChoice(row, inputsFor(wants)));
  } else {
    row.input = '';
  }
  if (wants & VALUE) {
    details.append(el('input', {
      type: 'text', value: row.value ?? '', placeholder: t(HINTS[row.function] ?? 'fn.value'), 'aria-label': t('fn.value'),
      oninput: event => { row.value = event.target.value; },
    }));
  }
  const attempt = el('button', {
    class: 'square', title: t('fn.run'),
    onclick: () => call('function_run', { function: row.function, input: row.input ?? '', value: row.value ?? '' })
      .catch(() => {}),
  }, icon('play'));
  return [el('td', {}, choose), el('td', {}, details), el('td', { class: 'narrow' }, attempt)];
}

addTexts({
  'fn.function': ['Function', 'Chức năng'],
  'fn.input': ['Works on', 'Tác động lên'],
  'fn.value': ['Value', 'Giá trị'],
  'fn.team': ['Team: 1 or 2', 'Đội: 1 hoặc 2'],
  'fn.points': ['Team=points: 2=15', 'Đội=điểm: 2=15'],
  'fn.time': ['Minutes:seconds', 'Phút:giây'],
  'fn.seconds': ['Seconds: 30 or -30', 'Giây: 30 hoặc -30'],
  'fn.run': ['Run now', 'Chạy ngay'],
  'fn.master': ['Master', 'Master'],
  'fn.take': ['On air', 'Lên hình'],
  'fn.play': ['Slides and films', 'Slide và phim'],
  'fn.titles': ['Titles, clocks, scores', 'Tiêu đề, đồng hồ, tỉ số'],
  'fn.overlays': ['Overlays', 'Lớp phủ'],
  'fn.sound': ['Audio inputs', 'Nguồn âm thanh'],
  'fn.cameras': ['Cameras', 'Camera'],
  'fn.pen': ['Pen', 'Bút'],
  'fn.tables': ['Tables', 'Bảng dữ liệu'],
  'fn.cast': ['Recording and streaming', 'Ghi và phát trực tuyến'],
  'fn.lists': ['Playlist and scripts', 'Danh sách phát và script'],
  'fn.replay': ['Replay', 'Phát lại'],
  'fn.picture': ['Place of the picture', 'Vị trí hình'],
});
