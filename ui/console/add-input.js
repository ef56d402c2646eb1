// The ways to add an input. Each choice closes the chooser and opens what builds that kind.

import { t } from '../shared/i18n.js';
import { icon } from '../icons/icons.js';
import { $, el, fillSelect, findCue, setDisabled, setHidden } from './core.js';
import { openDialog } from './dialogs.js';
import { call } from './commands.js';
import { clearPicture, emptyNote } from './buses.js';
import { openListDialog } from './file-list.js';
import { updateCue } from './input-actions.js';
import { openMultiDialog } from './layers.js';
import { showActions } from './show-file.js';

let ADD_CHOICES = [
  ['addFiles', 'files', 'film', () => showActions.addFiles()],
  ['addFolder', 'folder', 'folder', () => showActions.addFolder()],
  ['addCamera', 'camera', 'camera', () => openCameraDialog()],
  ['addCanva', 'web', 'web', () => openWebDialog()],
  ['addPhotos', 'photos', 'photos', () => openListDialog(null, 'photos')],
  ['addList', 'list', 'list', () => openListDialog(null, 'videos')],
  ['addMulti', 'multi', 'layers', () => openMultiDialog()],
  ['addColour', 'colour', 'colour', () => openColourDialog()],
];

export function openAddInput() {
  $('addChoices').replaceChildren(...ADD_CHOICES.map(([value, text, picture, open]) => el('button', {
    'data-add': value,
    onclick: () => {
      $('dlgAddInput').close('cancel');
      open();
    },
  }, icon(picture), el('span', {}, t('ai2.' + text), el('small', {}, t('ai2.' + text + '.d'))))));
  return openDialog('dlgAddInput');
}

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

function showCamera() {
  const root = $('camPreview'), choice = cameraChoice();
  clearPicture(root);
  $('camState').textContent = '';
  if (!choice) return root.append(emptyNote(t('cam.none')));
  const video = el('video', {});
  video.addEventListener('loadedmetadata', () => {
    $('camState').textContent = t('cam.got', { w: video.videoWidth, h: video.videoHeight });
  });
  video.addEventListener('error', () => {
    $('camState').textContent = t('cam.failed') + ': ' + (video.dataset.camError ?? '');
  });
  root.append(video);
  ZunoCam.attach(video, choice);
}

// A new camera, or the settings of an existing one.
export async function openCameraDialog(cue = null) {
  $('camTitle').textContent = t(cue ? 'cam.edit' : 'cam.title');
  $('camOk').textContent = t(cue ? 'common.save' : 'canva.add');
  $('camSize').value = (cue?.camera?.width || 1920) + '×' + (cue?.camera?.height || 1080);
  $('camFps').value = cue?.camera?.fps || 30;
  $('camName').value = cue?.displayName ?? '';
  $('camDevice').replaceChildren();
  $('camState').textContent = '';
  $('camPreview').replaceChildren(emptyNote(t('pos.loading')));
  const answer = openDialog('dlgCamera');
  const devices = await ZunoCam.list().catch(() => []);
  if ($('dlgCamera').open) {
    const found = devices.map((device, i) => [device.deviceId, device.label || t('cam.device') + ' ' + (i + 1)]);
    const same =
      devices.find(device => device.label === cue?.source) ??
      devices.find(device => device.deviceId === cue?.camera?.deviceId);
    fillSelect($('camDevice'), found.length ? found : [['', t('cam.none')]], same?.deviceId ?? found[0]?.[0] ?? '');
    if (!cue) nameCamera();
    setDisabled($('camOk'), !found.length);
    showCamera();
  }
  const saved = await answer === 'ok', choice = cameraChoice();
  clearPicture($('camPreview'));
  if (!saved || !choice) return;
  const { label, deviceId, width, height, fps } = choice, name = $('camName').value.trim();
  if (!cue) return call('add_camera', { label, deviceId, width, height, fps, name, audio: null });
  await updateCue(cue.id, {
    source: label,
    displayName: name || label,
    camera: { ...findCue(cue.id).camera, deviceId, width, height, fps },
  });
}

function nameCamera() { $('camName').value = cameraChoice()?.label ?? ''; }

export function startAddInput() {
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
    showCamera();
  };
  $('camSize').onchange = $('camFps').onchange = showCamera;
}
