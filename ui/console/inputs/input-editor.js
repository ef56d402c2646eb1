// The editor of an input. Everything is changed in a working copy. Save puts what was edited there into the newest copy
// of the cue, in one command: the rest may have changed meanwhile, also on air.

import { addTexts, t } from '../../shared/i18n.js';
import {
  $, choose, clampInt, clockText, cueEditors, el, fillSelect, findCue, isCall, menuEntries, paintRange, redraw, S, setClass,
  setDisabled, setHidden, shownSource, when,
} from '../common/core.js';
import { addDialog, openDialog, toast } from '../common/dialogs.js';
import { call } from '../common/commands.js';
import { previewPlayer } from '../program/preview-player.js';
import { TRANSITIONS } from '../program/transitions.js';
import { changesSound, openEffects, soundEffects } from '../sound/sound-effects.js';
import { openListDialog } from './file-list.js';
import { showGuest } from './guest-calls.js';
import { removeCue, updateCue } from './input-commands.js';
import { CATEGORY_COLOURS, isAudioFile, LAYOUT_KINDS } from './input-look.js';
import { openMultiDialog } from './layers.js';
import { applyEditedLayout, drawLayoutFields, endLayoutBox, startLayoutBox } from './layout-editor.js';
import { defaultLayout, storedLayout } from './layout-fields.js';
import { showTriggers } from './triggers.js';

let edited = null;  // {id, layout, opts, triggers} while the editor is open, and in `before` all fields as they were

let ownEditor = cue => cueEditors.find(editor => editor.takes(cue));

export function editCue(cue) {
  cue = findCue(cue.id) ?? cue;
  const own = ownEditor(cue);
  return own ? own.open(cue) : editInput(cue);
}

// What all inputs have, also those with an editor of their own: triggers, transition, category, what a click does.
export async function editInput(cue) {
  const id = cue.id, layoutBox = LAYOUT_KINDS.includes(cue.kind) && !cue.layers && !isAudioFile(cue);
  edited = {
    id,
    layout: { ...defaultLayout(), ...cue.layout },
    opts: { ...cue.opts },
    triggers: structuredClone(cue.triggers ?? []),
  };
  showTriggers(edited.triggers);
  if (ownEditor(cue)) $('cueTriggers').open = true;

  $('dlgCueTitle').textContent = t('cue.edit.title') + ' — ' + cue.displayName;
  $('cueName').value = cue.displayName;
  $('cueStart').value = cue.startIndex ?? 1;
  setHidden($('cueStartRow'), !['Pdf', 'PowerPoint'].includes(cue.kind) && !cue.list);
  const part = cue.list
    ? t('ls.count', { n: cue.list.files.length })
    : cue.layers
      ? t('ml.count', { n: cue.layers.length })
      : '';
  setHidden($('cueListRow'), !part);
  $('cueListText').textContent = part;
  $('cueListEdit').textContent = t(cue.list ? 'ls.edit' : 'ml.edit');
  setHidden($('cueLayersRow'), !layoutBox || Boolean(cue.list) || Boolean(cue.title));
  $('cueLayersText').textContent = cue.inputLayers?.length
    ? t('ml.count', { n: cue.inputLayers.length })
    : t('il.none');
  $('cueLayersText').title = $('cueLayersText').textContent;
  fillSelect($('cueTransition'), [['', t('cue.transition.default')], ...TRANSITIONS], cue.transition ?? '');
  fillVideoPart(cue);
  setHidden($('cueFallbackRow'), cue.kind !== 'Canva' || Boolean(cue.title) || isCall(cue));
  showGuest($('cueGuest'), cue);
  $('cueFallback').value = cue.fallbackVideo ?? '';
  fillGeneral(cue, layoutBox);
  setHidden($('layBox'), !layoutBox);
  setClass($('dlgCue').querySelector('.body'), 'single', !layoutBox);
  setClass($('dlgCue'), 'wide', layoutBox);
  if (layoutBox) startLayoutBox(cue, edited);
  edited.before = structuredClone(editedFields());
  showSourceInfo(id);

  const session = edited, closed = openDialog('dlgCue');
  $('cueName').select();
  const answer = await closed;
  if (edited === session) endLayoutBox();  // else the picture of the input that was opened meanwhile
  if (answer === 'ok') await saveCue(id, layoutBox);
  if (answer === 'remove' && findCue(id)) await removeCue(findCue(id));
}

function speedText(speed) { return speed + '×'; }

function fillVideoPart(cue) {
  setHidden($('cueVideo'), cue.kind !== 'Video');
  $('cueAutoPlay').checked = cue.autoPlay ?? true;
  $('cueLoop').checked = Boolean(cue.loopVideo);
  $('genRestart').checked = Boolean(cue.opts?.restart);
  setHidden($('cueMarks'), Boolean(cue.list));
  drawSoundNote();
  $('cueMarkIn').value = cue.markIn || '';
  $('cueMarkOut').value = cue.markOut || '';
  $('cueMarkIn').placeholder = clockText(0);
  $('cueMarkOut').placeholder = t('cue.markEnd');
  fillSelect($('cueSpeed'), [0.25, 0.5, 0.75, 1, 1.25, 1.5, 2].map(speed => [speed, speedText(speed)]), cue.speed ?? 1, speedText);
  $('cueVolume').value = cue.volume ?? 100;
  paintRange($('cueVolume'));
}

function fillGeneral(cue, layoutBox) {
  drawCueColours();
  setHidden($('genFitRow'), !layoutBox);
  choose($('genFit'), edited.layout.fit);
  choose($('genClick'), edited.opts.click ?? '');
  $('genTally').value = edited.opts.tallyAddr || '';
  $('genHideMv').checked = Boolean(edited.opts.hideMv);
  fillSelect(
    $('genGo'),
    [
      ['', t('gen.go.default')],
      ...TRANSITIONS.filter(([code]) => ['Cut', 'Fade', 'Merge', 'Wipe', 'Slide', 'Zoom'].includes(code)),
    ],
    edited.opts.go ?? '',
  );
  fillSelect(
    $('genCopy'),
    [['', '—'], ...S.show.cues.filter(other => other.id !== cue.id).map(other => [other.id, other.displayName])],
    '',
  );
  setDisabled($('genVirtual'), ['PowerPoint', 'Canva'].includes(cue.kind));
  const source = cue.opts?.virtualOf && findCue(cue.opts.virtualOf);
  $('genVirtualOf').textContent = source ? t('gen.virtualOf', { name: source.displayName }) : '';
  setHidden($('genVirtualOf'), !source);
  $('cueSource').textContent = cue.list || cue.layers || cue.title ? '' : shownSource(cue.source);
  setClass($('cueIssues'), 'calm', cue.health === 'Ok');
  $('cueIssues').replaceChildren(...(cue.issues ?? []).map(issue => el('li', {}, issue)));
}

function drawCueColours() {
  const chip = (colour, title) =>
    el(
      'button',
      {
        class: 'cat-chip' + ((edited.opts.color ?? '') === colour ? ' on' : ''),
        style: '--cat:' + (colour || 'transparent'),
        title,
        onclick: () => {
          edited.opts.color = colour;
          drawCueColours();
        },
      },
      colour ? '' : '∅',
    );
  redraw($('genColors'), [...CATEGORY_COLOURS.map(colour => chip(colour)), chip('', t('gen.none'))]);
}

async function showSourceInfo(id) {
  $('cueInfo').textContent = '';
  const info = await invoke('cue_source_info', { id }).catch(() => null);
  if (!info || edited?.id !== id) return;
  const two = value => String(Math.floor(value)).padStart(2, '0');
  const parts = [
    info.width && info.width + '×' + info.height,
    info.fps && info.fps + ' fps',
    info.codec,
    info.duration && two(info.duration / 3600) + ':' + two((info.duration / 60) % 60) + ':' + two(info.duration % 60),
    info.status,
  ].filter(Boolean);
  if (parts.length) $('cueInfo').textContent = t('gen.info', { v: parts.join(' · ') });
}

function editedFields() {
  return {
    displayName: $('cueName').value.trim(),
    startIndex: clampInt($('cueStart').value, 1, 100000, 1),
    autoPlay: $('cueAutoPlay').checked,
    loopVideo: $('cueLoop').checked,
    fallbackVideo: $('cueFallback').value.trim() || null,
    transition: $('cueTransition').value || null,
    layout: { ...edited.layout, fit: $('genFit').value },
    opts: { ...edited.opts, click: $('genClick').value, go: $('genGo').value, restart: $('genRestart').checked },
    speed: Number($('cueSpeed').value),
    volume: Number($('cueVolume').value),
    markIn: Math.max(0, Number($('cueMarkIn').value) || 0),
    markOut: Math.max(0, Number($('cueMarkOut').value) || 0),
    triggers: edited.triggers,
  };
}

function changedFields(now, before) {
  return Object.fromEntries(
    Object.entries(now).filter(([name, value]) => JSON.stringify(value) !== JSON.stringify(before[name])),
  );
}

async function saveCue(id, layoutBox) {
  const cue = findCue(id);
  if (!cue) return;
  const { before } = edited, { volume, ...fields } = changedFields(editedFields(), before);
  if (!fields.displayName) delete fields.displayName;
  if (fields.opts) fields.opts = { ...cue.opts, ...changedFields(fields.opts, before.opts) };
  if (!layoutBox) delete fields.layout;
  if (fields.layout) {
    fields.layout = storedLayout({ ...defaultLayout(), ...cue.layout, ...changedFields(fields.layout, before.layout) });
  }
  if (edited.audioFx !== undefined) fields.audioFx = edited.audioFx;
  if (volume !== undefined) await call('input_volume', { id, volume });
  await updateCue(id, fields);
}

// For buttons that lead on to something else. Gives the input as it is then.
async function saveAndClose() {
  const { id } = edited, saved = saveCue(id, !$('layBox').hidden);
  $('dlgCue').close('cancel');
  await saved;
  return findCue(id);
}

function drawSoundNote() {
  const stored = edited.audioFx === undefined ? findCue(edited.id)?.audioFx : edited.audioFx;
  setHidden($('cueSoundNote'), !stored || !changesSound(soundEffects(stored)));
}

// Heard once the input is saved.
async function editSound() {
  const { id } = edited;
  const fx = soundEffects(edited.audioFx === undefined ? findCue(id)?.audioFx : edited.audioFx);
  const answer = await openEffects({ title: t('fx.video'), note: t('fx.video.note'), fx, changed: () => {} });
  if (answer !== 'ok' || edited?.id !== id) return;
  edited.audioFx = changesSound(fx) || fx.vst.length ? fx : null;
  drawSoundNote();
}

// Takes another input's settings into the working copy; Save keeps them.
function copySettings(from) {
  const other = findCue(from);
  if (!other) return;
  edited.layout = { ...defaultLayout(), ...other.layout };
  edited.opts = { color: '', hideMv: false, ...other.opts, tallyAddr: edited.opts.tallyAddr, virtualOf: edited.opts.virtualOf };
  $('genHideMv').checked = Boolean(edited.opts.hideMv);
  edited.triggers = structuredClone(other.triggers ?? []);
  showTriggers(edited.triggers);
  edited.audioFx = other.audioFx ?? null;
  drawSoundNote();
  choose($('cueTransition'), other.transition ?? '');
  $('cueAutoPlay').checked = other.autoPlay ?? true;
  $('cueLoop').checked = Boolean(other.loopVideo);
  $('genRestart').checked = Boolean(other.opts?.restart);
  choose($('cueSpeed'), other.speed ?? 1, speedText);
  choose($('genFit'), edited.layout.fit);
  choose($('genClick'), edited.opts.click ?? '');
  choose($('genGo'), edited.opts.go ?? '');
  drawCueColours();
  if (!$('layBox').hidden) drawLayoutFields();
  $('genCopy').value = '';
  toast(t('gen.copied', { name: other.displayName }), true);
}

menuEntries.push(cue => ownEditor(cue) && { text: t('cue.behaviour'), action: () => editInput(cue) });

when('start', () => {
  $('cueListEdit').onclick = async () => {
    const cue = await saveAndClose();
    cue.list ? openListDialog(cue) : openMultiDialog(cue);
  };
  $('cueLayersEdit').onclick = async () => openMultiDialog(null, await saveAndClose());
  $('cueMarkHere').onclick = () => {
    const player = S.engine?.preview?.cue.id === edited.id && previewPlayer();
    if (player) $('cueMarkIn').value = player.currentTime.toFixed(1);
    else toast(t('cue.markHere.no'), true);
  };
  $('cueFallbackPick').onclick = async () => {
    const files = await pickFiles({
      filters: [{ name: t('fallback.mp4'), extensions: ['mp4', 'm4v', 'webm', 'mov'] }],
      multiple: false,
    });
    if (files.length) $('cueFallback').value = files[0];
  };
  $('cueSound').onclick = editSound;
  $('cueVolume').oninput = () => paintRange($('cueVolume'));
  $('genCopy').onchange = event => copySettings(event.target.value);
  $('genFit').onchange = applyEditedLayout;
  $('genTally').oninput = () => { edited.opts.tallyAddr = clampInt($('genTally').value, 0, 126, 0); };
  $('genHideMv').onchange = () => { edited.opts.hideMv = $('genHideMv').checked; };
  $('genVirtual').onclick = async () => {
    const { id } = edited;
    await saveAndClose();
    const made = await call('cue_virtual', { id });
    toast(t('gen.virtualMade'), true);
    for (let tries = 0; tries < 40 && !findCue(made); tries++) await new Promise(done => setTimeout(done, 50));
    if (findCue(made)) editCue(findCue(made));
  };
});

addDialog('dlgCue', {
  size: 'wide',
  more: '<span class="grow"></span><button class="danger" value="remove" data-i18n="cue.remove"></button>',
}, `
  <div class="body columns">
    <div class="form" id="layBox">
      <div class="screen aired"><div id="layPrev" class="picture"></div></div>
      <div class="toolbar" id="layPresets">
        <button type="button" data-preset="full" data-i18n="lay.full"></button>
        <button type="button" data-preset="tl" class="square" title="PIP ↖">↖</button><button type="button"
            data-preset="tr" class="square" title="PIP ↗">↗</button>
        <button type="button" data-preset="bl" class="square" title="PIP ↙">↙</button><button type="button"
            data-preset="br" class="square" title="PIP ↘">↘</button>
        <button type="button" data-preset="left" data-i18n="lay.left"></button><button type="button"
            data-preset="right" data-i18n="lay.right"></button></div>
      <div id="cueLayout">
        <div class="tabs" role="tablist" id="layTabs"></div>
        <div id="layFields" class="sliders"></div>
        <details class="cc-adv"><summary data-i18n="cc.adv"></summary>
          <canvas id="layScope" width="300" height="90"></canvas>
          <div id="layAdvanced" class="sliders"></div>
          <div class="field"><span data-i18n="cc.lut"></span><div class="row"><span id="layLut" class="value"></span>
            <button type="button" id="layLutPick" data-i18n="cc.lutPick"></button><button type="button"
                id="layLutNone" class="square" data-icon="close" data-i18n-title="cc.lutNone"></button></div></div>
        </details>
        <button type="button" id="layReset" data-i18n="cc.reset"></button>
      </div>
    </div>
    <div class="form">
      <label class="field"><span data-i18n="field.displayName"></span><input id="cueName" type="text" autofocus></label>
      <label class="field" id="cueStartRow"><span data-i18n="cue.startIndex"></span><input id="cueStart" type="number"
          min="1"></label>
      <div class="field" id="cueGuest"></div>
      <div class="field" id="cueListRow"><span id="cueListText"></span><button type="button"
          id="cueListEdit"></button></div>
      <div class="field" id="cueLayersRow"><span data-i18n="il.edit.label"></span><div class="row"><span
          id="cueLayersText" class="note"></span><button type="button" id="cueLayersEdit"
          data-i18n="il.edit"></button></div></div>
      <label class="field"><span data-i18n="cue.transition"></span><select id="cueTransition"></select></label>
      <fieldset id="cueVideo"><legend data-i18n="gen.video"></legend>
        <div class="checks"><label id="cueAutoRow"><input id="cueAutoPlay" type="checkbox"><span
            data-i18n="cue.autoPlay"></span></label>
          <label><input id="cueLoop" type="checkbox"><span data-i18n="cue.loop"></span></label>
          <label><input id="genRestart" type="checkbox"><span data-i18n="gen.restart"></span></label></div>
        <div class="field" id="cueMarks"><span data-i18n="cue.marks"></span><div class="row">
          <input id="cueMarkIn" type="number" min="0" step="0.1" data-i18n-title="cue.markIn"><input id="cueMarkOut"
              type="number" min="0" step="0.1" data-i18n-title="cue.markOut">
          <button type="button" id="cueMarkHere" data-i18n="cue.markHere"></button></div></div>
        <label class="field"><span data-i18n="cue.speed"></span><select id="cueSpeed"></select></label>
        <label class="field"><span data-i18n="cue.volume"></span><input id="cueVolume" type="range" min="0"
            max="100"></label>
        <div class="row"><button type="button" id="cueSound" data-i18n="fx.video.button"></button><span id="cueSoundNote"
            class="warn-text" data-i18n="fx.video.on"></span></div>
      </fieldset>
      <div class="field" id="cueFallbackRow"><span data-i18n="canva.fallback"></span><div class="row">
        <input id="cueFallback" type="text" data-i18n-placeholder="canva.fallback.placeholder"><button type="button"
            id="cueFallbackPick" data-i18n="common.browse"></button></div></div>
      <fieldset><legend data-i18n="gen.title"></legend>
        <div class="field"><span data-i18n="gen.color"></span><div id="genColors" class="cat-chips"></div></div>
        <label class="field" id="genFitRow"><span data-i18n="gen.fit"></span><select id="genFit"><option value=""
            data-i18n="gen.fit.src"></option>
          <option value="fill" data-i18n="gen.fit.fill"></option><option value="cover"
              data-i18n="gen.fit.cover"></option></select></label>
        <label class="field"><span data-i18n="gen.click"></span><select id="genClick"><option value=""
            data-i18n="gen.click.pvw"></option>
          <option value="cut">CUT</option><option value="fade">FADE</option><option value="none"
              data-i18n="gen.click.none"></option></select></label>
        <label class="field"><span data-i18n="gen.go"></span><select id="genGo"></select></label>
        <label class="field"><span data-i18n="gen.tally"></span><input id="genTally" type="number" min="0" max="126"
            data-i18n-placeholder="gen.tally.auto" data-i18n-title="gen.tally.title"></label>
        <div class="checks"><label><input id="genHideMv" type="checkbox"><span data-i18n="gen.hideMv"></span></label></div>
        <label class="field"><span data-i18n="gen.copy"></span><select id="genCopy"></select></label>
        <div class="field"><span data-i18n="gen.virtual.label"></span><button type="button" id="genVirtual"
            data-i18n="gen.virtual"></button></div>
        <p id="genVirtualOf" class="note"></p>
      </fieldset>
      <p id="cueInfo" class="note"></p>
      <p id="cueSource" class="note path"></p>
      <ul id="cueIssues" class="issues"></ul>
    </div>
    <details id="cueTriggers"><summary data-i18n="trig.title"></summary>
      <table class="rows functions"><thead><tr><th data-i18n="trig.when"></th><th data-i18n="fn.function"></th><th
          data-i18n="fn.input"></th><th></th><th data-i18n="trig.delay"></th><th></th></tr></thead>
        <tbody id="trigRows"></tbody></table>
      <div class="toolbar"><button type="button" id="btnAddTrigger" data-i18n="trig.add"></button></div>
      <p class="note" data-i18n="trig.note"></p></details>
  </div>
`);

addTexts({
  'ml.count': ['{n} layers', '{n} lớp'],
  'il.edit': ['Layers…', 'Các lớp…'],
  'il.edit.label': ['Laid over it', 'Phủ phía trên'],
  'il.none': [
    'Up to 10 other inputs drawn on top of this one (logo, PIP camera, frame…)',
    'Tối đa 10 input khác vẽ lên trên input này (logo, camera nhỏ, khung…)',
  ],
  'cue.behaviour': ['Triggers, transition…', 'Trigger, chuyển cảnh…'],
  'cue.edit.title': ['Input settings', 'Cài đặt input'],
  'cue.startIndex': ['Start page', 'Trang bắt đầu'],
  'cue.transition': ['Transition', 'Chuyển cảnh'],
  'cue.transition.default': ["The screen's default", 'Mặc định của màn'],
  'cue.autoPlay': ['Play by itself', 'Tự phát'],
  'cue.loop': ['Loop', 'Lặp lại'],
  'cue.marks': ['In / out (s)', 'Vào / ra (giây)'],
  'cue.markIn': ['Start at this second', 'Bắt đầu từ giây này'],
  'cue.markOut': ['End at this second (0 = end of the file)', 'Kết thúc ở giây này (0 = hết tệp)'],
  'cue.markEnd': ['end', 'hết'],
  'cue.markHere': ['In = Preview position', 'Vào = vị trí Preview'],
  'cue.markHere.no': [
    'Put this video in Preview and seek to the start point first',
    'Hãy đưa video này vào Preview và tua đến điểm bắt đầu trước',
  ],
  'fx.video.button': ['Sound: EQ · compressor…', 'Âm thanh: EQ · nén…'],
  'fx.video.on': ['EQ / compressor on', 'Đang bật EQ / nén'],
  'fx.video': ['Sound of this video', 'Âm thanh của video này'],
  'fx.video.note': ['Heard everywhere this video plays, once the input is saved.', 'Có hiệu lực ở mọi nơi phát video này, sau khi lưu input.'],
  'cue.speed': ['Speed', 'Tốc độ'],
  'cue.volume': ['Volume', 'Âm lượng'],
  'cue.remove': ['Remove from list', 'Xóa khỏi danh sách'],
  'gen.title': ['General', 'Chung'],
  'gen.video': ['Video', 'Video'],
  'gen.color': ['Category', 'Nhóm màu'],
  'gen.none': ['No category', 'Không nhóm'],
  'gen.fit': ['Aspect ratio', 'Tỉ lệ hình'],
  'gen.fit.src': ['As the source', 'Theo nguồn'],
  'gen.fit.fill': ['Stretch', 'Kéo giãn'],
  'gen.fit.cover': ['Crop to fill', 'Cắt cho đầy'],
  'gen.click': ['A click', 'Khi nhấp'],
  'gen.click.pvw': ['loads into Preview', 'đưa vào Preview'],
  'gen.click.none': ['does nothing', 'không làm gì'],
  'gen.go': ['GO button', 'Nút GO'],
  'gen.go.default': ["The screen's default", 'Mặc định của màn'],
  'gen.restart': ['Restart when taken', 'Phát lại từ đầu khi lên Program'],
  'gen.info': ['Source: {v}', 'Nguồn: {v}'],
  'gen.tally': ['Tally address', 'Địa chỉ tally'],
  'gen.tally.auto': ["The input's number", 'Theo số của input'],
  'gen.tally.title': ['Of the lamp that shows whether this input is on air', 'Của đèn báo input này đang lên hình'],
  'gen.hideMv': ['Not in the multiview', 'Không hiện trong multiview'],
  'gen.copy': ['Copy settings from', 'Chép cài đặt từ'],
  'gen.copied': ['Settings of "{name}" copied - Save keeps them', 'Đã chép cài đặt của "{name}" - nhấn Lưu để giữ'],
  'gen.virtual': ['Create Virtual Input', 'Tạo Virtual Input'],
  'gen.virtual.label': ['Second copy', 'Bản thứ hai'],
  'gen.virtualOf': ['Shows the same source as "{name}"', 'Dùng chung nguồn với "{name}"'],
  'gen.virtualMade': [
    'Virtual input created - set its own crop / zoom',
    'Đã tạo Virtual Input - hãy đặt vùng cắt / phóng riêng',
  ],
  'lay.full': ['Full', 'Toàn hình'],
  'lay.left': ['Left ½', 'Trái ½'],
  'lay.right': ['Right ½', 'Phải ½'],
  'cc.adv': ['Grading and waveform', 'Chỉnh màu nâng cao và biểu đồ sáng'],
  'cc.reset': ['Reset colour', 'Đặt lại màu'],
  'cc.lut': ['LUT', 'LUT'],
  'cc.lutPick': ['Choose…', 'Chọn…'],
  'cc.lutNone': ['(none)', '(không có)'],
});
