// ISO: every marked input in a file of its own, with Program's recording or without it.

import { addTexts, t } from '../../shared/i18n.js';
import { $, menuEntries, setClass, when } from '../common/core.js';
import { toast } from '../common/dialogs.js';
import { call } from '../common/commands.js';
import { answering, castStatus, onCast } from './recording.js';

$('btnStream').parentElement.insertAdjacentHTML('afterend', `
  <button id="btnIso" class="rec" data-i18n-title="iso.title"><i class="dot"></i>ISO</button>
`);

async function toggleIso() {
  const running = castStatus?.iso ?? [], files = running.filter(input => input.path);
  onCast(await answering($('btnIso'), call('cast_iso', { on: !running.length })));
  const broken = running.filter(input => input.error || !input.path);
  const text = [
    files.length && t('iso.recorded', { n: files.length, folder: files[0].path.replace(/\/[^/]*$/, '') }),
    ...broken.map(({ name, error }) => t('iso.broken', { name, why: error || t('iso.none') })),
  ].filter(Boolean).join(' ');
  if (text) toast(text, !broken.length);
}

when('start', () => { $('btnIso').onclick = toggleIso; });
when('cast', () => {
  const running = castStatus.iso ?? [], whole = running.every(input => !input.error);
  setClass($('btnIso'), 'on', running.length && whole);
  setClass($('btnIso'), 'warn', !whole);
});

menuEntries.push(cue => ['Camera', 'Stream'].includes(cue.kind) && {
  text: t('iso.mark'), ticked: cue.iso, action: () => call('iso_set', { id: cue.id, on: !cue.iso }),
});

addTexts({
  'iso.title': [
    'Record every input marked "ISO" into a file of its own, with or without REC',
    'Ghi mỗi input đánh dấu "ISO" vào một tệp riêng, kèm hoặc không kèm REC',
  ],
  'iso.mark': ['ISO record this input (own file while recording)', 'Ghi ISO input này (tệp riêng khi ghi hình)'],
  'iso.broken': ['"{name}" is not complete: {why}', '"{name}" không đầy đủ: {why}'],
  'iso.none': ['no picture came', 'không có hình'],
  'iso.recorded': ['ISO: {n} files in {folder}', 'ISO: {n} tệp trong {folder}'],
});
