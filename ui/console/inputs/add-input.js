// The ways to add an input. Each choice closes the chooser and opens what builds that kind.

import { addTexts, t } from '../../shared/i18n.js';
import { icon } from '../../icons/icons.js';
import {
  $, choose, el, fillSelect, inputChoices, menuEntries, setDisabled, setHidden, showActions, when,
} from '../common/core.js';
import { addDialog, openDialog, toast } from '../common/dialogs.js';
import { call } from '../common/commands.js';
import { microphones } from '../cast/local-cameras.js';
import { openListDialog } from './file-list.js';
import { updateCue } from './input-commands.js';
import { emptyNote } from './input-look.js';
import { openMultiDialog } from './layers.js';

let CHOICES = [
  { value: 'addFiles', text: 'files', icon: 'film', open: () => showActions.addFiles() },
  { value: 'addFolder', text: 'folder', icon: 'folder', open: () => showActions.addFolder() },
  { value: 'addCamera', text: 'camera', icon: 'camera', open: () => openCameraDialog() },
  { value: 'addCanva', text: 'web', icon: 'web', open: () => openWebDialog() },
  { value: 'addPhotos', text: 'photos', icon: 'photos', open: () => openListDialog(null, 'photos') },
  { value: 'addList', text: 'list', icon: 'list', open: () => openListDialog(null, 'videos') },
  { value: 'addMulti', text: 'multi', icon: 'layers', open: () => openMultiDialog() },
  { value: 'addColour', text: 'colour', icon: 'colour', open: () => openColourDialog() },
];

export function openAddInput() {
  const choices = [...CHOICES, ...inputChoices];
  $('addChoices').replaceChildren(...choices.map(({ value, text, icon: picture, open }) => el('button', {
    'data-add': value,
    onclick: () => {
      $('dlgAddInput').close('cancel');
      open();
    },
  }, icon(picture), el('span', {}, t('ai2.' + text), el('small', {}, t('ai2.' + text + '.d'))))));
  return openDialog('dlgAddInput');
}
showActions.addInput = openAddInput;

// --- Web page ---

export async function openWebDialog() {
  for (const id of ['canvaUrl', 'canvaName', 'canvaFallback']) $(id).value = '';
  if (await openDialog('dlgCanva') !== 'ok') return;
  await call('add_canva', {
    url: $('canvaUrl').value.trim(),
    name: $('canvaName').value.trim(),
    fallback: $('canvaFallback').value.trim() || null,
  });
}

// --- Colour, gradient, bars ---

function drawColour() {
  const kind = $('colKind').value, first = $('colC1').value, second = $('colC2').value;
  setHidden($('colRow1'), kind === 'bars');
  setHidden($('colRow2'), kind !== 'gradient');
  const bars = ['#c0c0c0', '#c0c000', '#00c0c0', '#00c000', '#c000c0', '#c00000', '#0000c0'];
  const edge = i => (100 * i / bars.length).toFixed(3) + '%';
  $('colPreview').style.background = kind === 'bars'
    ? `linear-gradient(to right, ${bars.map((colour, i) => `${colour} ${edge(i)} ${edge(i + 1)}`).join(', ')})`
    : kind === 'gradient' ? `linear-gradient(${first}, ${second})` : first;
}

async function openColourDialog() {
  $('colKind').value = 'colour';
  $('colC1').value = '#1d4ed8';
  $('colC2').value = '#000000';
  $('colName').value = '';
  drawColour();
  if (await openDialog('dlgColour') !== 'ok') return;
  await call('add_generated', {
    kind: $('colKind').value,
    color: $('colC1').value,
    color2: $('colC2').value,
    name: $('colName').value.trim(),
  });
}

// --- Camera ---

function cameraChoice() {
  const option = $('camDevice').selectedOptions[0], [width, height] = $('camSize').value.split('×').map(Number);
  return option?.value
    ? { label: option.textContent, deviceId: option.value, width, height, fps: Number($('camFps').value) }
    : null;
}

// The devices that a page can record, by the names under which they are found again.
async function soundNames() {
  const devices = await microphones().catch(() => []);
  const real = ({ deviceId }) => !['default', 'communications'].includes(deviceId);
  return [...new Set(devices.filter(real).map(device => device.label))];
}

// The microphone of a camera bears its name.
function guessSound() {
  const camera = (cameraChoice()?.label ?? '').replace(/(\s*\([^()]*\))+\s*$/, '').toLowerCase();
  const same = option => camera.length > 2 && option.value.toLowerCase().includes(camera);
  $('camSound').value = [...$('camSound').options].find(same)?.value ?? '';
}

function showCamera() {
  const root = $('camPreview'), choice = cameraChoice();
  $('camState').textContent = '';
  if (!ZunoPicture.show(root, choice ? { type: 'camera', ...choice } : { type: 'none' })) {
    return root.append(emptyNote(t('cam.none')));
  }
  const video = ZunoPicture.videoOf(root);
  video.addEventListener('loadedmetadata', () => {
    $('camState').textContent = t('cam.got', { w: video.videoWidth, h: video.videoHeight });
  });
  video.addEventListener('error', () => {
    $('camState').textContent = t('cam.failed') + ': ' + (video.dataset.camError ?? '');
  });
}

// A new camera, or the settings of an existing one.
async function openCameraDialog(cue = null) {
  $('dlgCameraTitle').textContent = t(cue ? 'cam.edit' : 'cam.title');
  $('dlgCameraOk').textContent = t(cue ? 'common.save' : 'canva.add');
  choose($('camSize'), (cue?.camera?.width || 1920) + '×' + (cue?.camera?.height || 1080));
  choose($('camFps'), cue?.camera?.fps || 30, fps => fps + ' fps');
  $('camName').value = cue?.displayName ?? '';
  $('camDevice').replaceChildren();
  setDisabled($('dlgCameraOk'), true);  // until the cameras are there
  $('camState').textContent = '';
  $('camPreview').replaceChildren(emptyNote(t('pos.loading')));
  const answer = openDialog('dlgCamera');
  const devices = await ZunoCam.list().catch(() => []);
  if ($('dlgCamera').open) {
    const found = devices.map((device, i) => [device.deviceId, device.label || t('cam.device') + ' ' + (i + 1)]);
    const same =
      devices.find(device => device.label === cue?.source) ??
      devices.find(device => device.deviceId === cue?.camera?.deviceId);
    const stored = cue?.camera?.deviceId;  // also one that is not connected now
    const wanted = same?.deviceId || stored || found[0]?.[0] || '';
    fillSelect($('camDevice'), found.length ? found : [['', t('cam.none')]], wanted, () => cue.source);
    const sounds = await soundNames();
    fillSelect($('camSound'), [['', t('cam.noSound')], ...sounds.map(name => [name, name])], cue?.camera?.audio ?? '');
    if (!cue) {
      if (!$('camName').value) nameCamera();
      guessSound();
    }
    setDisabled($('dlgCameraOk'), !wanted);
    showCamera();
  }
  const saved = await answer === 'ok', choice = cameraChoice();
  ZunoPicture.clear($('camPreview'));
  if (!saved || !choice) return;
  const { label, deviceId, width, height, fps } = choice, name = $('camName').value.trim(), audio = $('camSound').value;
  if (!cue) return call('add_camera', { label, deviceId, width, height, fps, name, audio });
  await updateCue(cue.id, {
    source: label,
    displayName: name || label,
    camera: { deviceId, width, height, fps, audio },
  });
}

function nameCamera() { $('camName').value = cameraChoice()?.label ?? ''; }

when('start', () => {
  // What was typed stays there to be mended.
  $('dlgCanva').querySelector('form').onsubmit = event => {
    const address = $('canvaUrl').value.trim();
    if (event.submitter?.value !== 'ok' || /^https?:\/\/|\.html?$/i.test(address)) return;
    event.preventDefault();
    toast(t('canva.https'));
    $('canvaUrl').focus();
  };
  $('canvaBrowse').onclick = async () => {
    const files = await pickFiles({
      filters: [{ name: t('fallback.mp4'), extensions: ['mp4', 'm4v', 'webm', 'mov'] }],
      multiple: false,
    });
    if (files.length) $('canvaFallback').value = files[0];
  };
  for (const id of ['colKind', 'colC1', 'colC2']) $(id).oninput = drawColour;
  $('camDevice').onchange = () => {
    nameCamera();
    guessSound();
    showCamera();
  };
  $('camSize').onchange = $('camFps').onchange = showCamera;
});

menuEntries.push(cue => cue.kind === 'Camera' && { text: t('cam.menu'), action: () => openCameraDialog(cue) });

addDialog('dlgAddInput', { title: 'ai2.title', size: 'wide', ok: null }, `
  <div class="body"><div id="addChoices" class="add-choices"></div></div>
`);

addDialog('dlgCanva', { title: 'canva.title', ok: 'canva.add' }, `
  <div class="body form">
    <label class="field"><span data-i18n="canva.url"></span><input id="canvaUrl" type="text" required
        spellcheck="false" placeholder="https://"></label>
    <label class="field"><span data-i18n="field.displayName"></span><input id="canvaName" type="text"
        placeholder="Canva"></label>
    <div class="field"><span data-i18n="canva.fallback"></span><div class="row">
      <input id="canvaFallback" type="text" data-i18n-placeholder="canva.fallback.placeholder">
      <button type="button" id="canvaBrowse" data-i18n="common.browse"></button></div></div>
    <p class="note" data-i18n="canva.note"></p>
  </div>
`);

addDialog('dlgCamera', { ok: '' }, `
  <div class="body form">
    <div class="screen"><div id="camPreview" class="picture"></div></div>
    <p id="camState" class="note"></p>
    <label class="field"><span data-i18n="cam.device"></span><select id="camDevice"></select></label>
    <div class="field"><span data-i18n="cast.size"></span><div class="row">
      <select id="camSize"><option>3840×2160</option><option
          selected>1920×1080</option><option>1280×720</option><option>640×480</option></select>
      <select id="camFps"><option value="60">60 fps</option><option value="50">50 fps</option><option value="30"
          selected>30 fps</option><option value="25">25 fps</option></select></div></div>
    <label class="field"><span data-i18n="cam.sound"></span><select id="camSound"></select></label>
    <label class="field"><span data-i18n="field.displayName"></span><input id="camName" type="text"></label>
  </div>
`);

addDialog('dlgColour', { title: 'ai2.colour', ok: 'canva.add' }, `
  <div class="body form">
    <div class="screen"><div id="colPreview" class="picture"></div></div>
    <label class="field"><span data-i18n="col.kind"></span><select id="colKind">
      <option value="colour" data-i18n="col.colour"></option><option value="gradient" data-i18n="col.gradient"></option>
      <option value="bars" data-i18n="col.bars"></option></select></label>
    <label class="field" id="colRow1"><span data-i18n="col.c1"></span><input id="colC1" type="color"
        value="#1d4ed8"></label>
    <label class="field" id="colRow2"><span data-i18n="col.c2"></span><input id="colC2" type="color"
        value="#000000"></label>
    <label class="field"><span data-i18n="field.displayName"></span><input id="colName" type="text"></label>
  </div>
`);

addTexts({
  'ai2.title': ['Add Input', 'Thêm input'],
  'ai2.files.d': ['You can also drop them into the window', 'Cũng có thể thả vào cửa sổ'],
  'ai2.folder.d': [
    'Every suitable file of a folder, each as its own input',
    'Mọi tệp phù hợp trong thư mục, mỗi tệp một input',
  ],
  'ai2.camera': ['Camera · capture card', 'Camera · card thu hình'],
  'ai2.camera.d': ['Anything this computer sees as a camera', 'Mọi thiết bị máy tính nhận là camera'],
  'ai2.web': ['Web browser · Canva', 'Trình duyệt web · Canva'],
  'ai2.web.d': ['A web page or an online presentation', 'Trang web hoặc bài trình chiếu trực tuyến'],
  'ai2.photos.d': ['Many photos that change by themselves or with Next', 'Nhiều ảnh tự đổi hoặc đổi khi nhấn Tiếp'],
  'ai2.list.d': ['Files that play one after another', 'Các tệp phát nối tiếp nhau'],
  'ai2.multi.d': [
    'Several inputs in one picture, side by side or inside each other',
    'Nhiều input trong một hình, cạnh nhau hoặc lồng nhau',
  ],
  'ai2.colour': ['Colour · colour bars', 'Màu · sọc màu'],
  'ai2.colour.d': ['A plain background, a gradient or a test picture', 'Nền trơn, chuyển màu hoặc hình kiểm tra'],
  'canva.title': ['Web page', 'Trang web'],
  'canva.url': ['Address', 'Địa chỉ'],
  'canva.fallback': ['Backup video', 'Video dự phòng'],
  'canva.fallback.placeholder': ['none', 'không có'],
  'canva.note': [
    'The backup video can go on air with one click when the internet fails.',
    'Video dự phòng có thể phát ngay bằng một nút khi mất mạng.',
  ],
  'canva.add': ['Add', 'Thêm'],
  'canva.https': ['URL must start with https://', 'URL phải bắt đầu bằng https://'],
  'cam.title': ['Add camera / capture card', 'Thêm camera / card thu hình'],
  'cam.edit': ['Camera / capture card', 'Camera / card thu hình'],
  'cam.device': ['Camera', 'Camera'],
  'cam.none': ['(no camera found)', '(không tìm thấy camera)'],
  'cam.failed': ['Camera unavailable', 'Không dùng được camera'],
  'cam.sound': ['Sound of its ISO recording', 'Âm thanh cho bản ghi ISO'],
  'cam.noSound': ['(no sound)', '(không có âm thanh)'],
  'cam.got': ['Receiving {w}×{h}', 'Đang nhận {w}×{h}'],
  'col.kind': ['Kind', 'Kiểu'],
  'col.colour': ['Plain colour', 'Màu trơn'],
  'col.gradient': ['Gradient (top → bottom)', 'Chuyển màu (trên → dưới)'],
  'col.bars': ['Colour bars (SMPTE)', 'Sọc màu (SMPTE)'],
  'col.c1': ['Colour', 'Màu'],
  'col.c2': ['Second colour', 'Màu thứ hai'],
});
