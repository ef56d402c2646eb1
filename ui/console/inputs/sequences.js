// Image sequences: a folder of numbered pictures that plays as a moving picture.

import { addTexts, t } from '../../shared/i18n.js';
import { $, clamp, cueEditors, debounce, fileName, inputChoices, S, when } from '../common/core.js';
import { addDialog, openDialog } from '../common/dialogs.js';
import { call } from '../common/commands.js';

let isSequence = cue => cue?.title?.template === 'sequence';
let folder = () => $('seqFolder').value.trim();
let fps = () => clamp(Number($('seqFps').value) || 30, 1, 120);

let counted = { folder: '', count: 0 };
async function countPictures() {
  const asked = folder();
  const count = asked && await invoke('sequence_count', { folder: asked }).catch(() => 0);
  if (asked !== folder()) return;
  counted = { folder: asked, count };
  drawInfo();
}
function drawInfo() {
  const { count } = counted;
  $('seqInfo').textContent = !counted.folder ? '' :
    count ? t('seq.info', { n: count, s: (count / fps()).toFixed(1) }) : t('seq.none');
}

async function openSequenceDialog(cue = null) {
  const { folder: known = '', fps: rate = 30, loop = true } = cue?.title ?? {};
  $('seqFolder').value = known;
  $('seqFps').value = Math.round(rate * 1000) / 1000;
  $('seqLoop').checked = loop;
  $('seqName').value = cue?.displayName ?? '';
  countPictures();
  if (await openDialog('dlgSeq') !== 'ok' || !folder()) return;
  await call('sequence_save', {
    id: cue?.id ?? null, folder: folder(), fps: fps(), looped: $('seqLoop').checked, name: $('seqName').value.trim(),
  });
}

when('start', () => {
  $('seqFolder').oninput = debounce(300, countPictures);
  $('seqFps').oninput = drawInfo;
  $('seqBrowse').onclick = async () => {
    const chosen = await pickFolder({ title: t('seq.folder') });
    if (!chosen) return;
    $('seqFolder').value = chosen;
    $('seqName').value ||= fileName(chosen);
    countPictures();
  };
});

inputChoices.push({ value: 'addSeq', text: 'seq', icon: 'photos', open: () => openSequenceDialog() });
cueEditors.push({ takes: isSequence, open: openSequenceDialog });

addDialog('dlgSeq', { title: 'ai2.seq' }, `
  <div class="body form">
    <div class="field"><span data-i18n="seq.folder"></span><div class="row"><input id="seqFolder" type="text" spellcheck="false"
        data-i18n-title="seq.folder"><button type="button" id="seqBrowse" data-i18n="common.browse"></button></div></div>
    <p id="seqInfo" class="note" role="status"></p>
    <label class="field"><span data-i18n="seq.fps"></span><input id="seqFps" type="number" min="1" max="120" step="any"></label>
    <div class="checks"><label><input id="seqLoop" type="checkbox"><span data-i18n="ls.loop"></span></label></div>
    <label class="field"><span data-i18n="field.displayName"></span><input id="seqName" type="text" spellcheck="false"></label>
  </div>
`);

addTexts({
  'ai2.seq.d': ['A folder of numbered pictures as a moving picture, also see-through', 'Thư mục ảnh đánh số phát như phim, có thể trong suốt'],
  'seq.folder': ['Folder', 'Thư mục'],
  'seq.fps': ['Pictures per second', 'Số ảnh mỗi giây'],
  'seq.info': ['{n} pictures · {s} s', '{n} ảnh · {s} giây'],
  'seq.none': ['No pictures in this folder (PNG, JPG, WebP…)', 'Thư mục này không có ảnh (PNG, JPG, WebP…)'],
});
