// Lists of files that play as one input: photos one after another, or videos and sound.

import { t } from '../shared/i18n.js';
import { icon } from '../icons/icons.js';
import { $, clampInt, el, fileName, redraw, setDisabled, setHidden } from './core.js';
import { openDialog, toast } from './dialogs.js';
import { call } from './commands.js';
import { MEDIA } from './show-file.js';

let fileList = null;  // {kind, files} while the dialog is open

// An existing list, or a new one of kind "photos" or "videos".
export async function openListDialog(cue = null, kind = cue?.kind === 'Image' ? 'photos' : 'videos') {
  fileList = { kind, files: [...cue?.list?.files ?? []] };
  const photos = kind === 'photos';
  $('listTitle').textContent = t(photos ? 'ai2.photos' : 'ai2.list');
  $('listName').value = cue?.displayName ?? '';
  $('listName').placeholder = $('listTitle').textContent;
  setHidden($('listIntervalRow'), !photos);
  $('listInterval').value = cue?.list?.intervalS ?? 5;
  $('listLoop').checked = cue ? Boolean(cue.loopVideo) : true;
  $('listShuffle').checked = Boolean(cue?.list?.shuffle);
  drawListFiles();
  if (await openDialog('dlgList') !== 'ok') return;
  if (!fileList.files.length) return toast(t('ls.none'), true);
  await call('list_save', {
    id: cue?.id ?? null, name: $('listName').value.trim() || $('listTitle').textContent, kind, files: fileList.files,
    intervalS: photos ? clampInt($('listInterval').value, 0, 3600, 5) : cue?.list?.intervalS ?? 0,
    shuffle: $('listShuffle').checked, looped: $('listLoop').checked,
  });
}

function drawListFiles(moved = 0) {
  const { files } = fileList;
  const move = (from, to) => {
    [files[from], files[to]] = [files[to], files[from]];
    drawListFiles((to - from) * 3);
  };
  redraw(
    $('listFiles'),
    files.map((path, i) =>
      el(
        'li',
        {},
        el('span', { title: path }, i + 1 + '. ' + fileName(path)),
        el('button', { title: t('ml.up'), disabled: i === 0, onclick: () => move(i, i - 1) }, icon('up')),
        el(
          'button',
          { title: t('ml.down'), disabled: i === files.length - 1, onclick: () => move(i, i + 1) },
          icon('down'),
        ),
        el(
          'button',
          {
            title: t('ml.remove'),
            onclick: () => {
              files.splice(i, 1);
              drawListFiles();
            },
          },
          icon('close'),
        ),
      ),
    ),
    moved,
  );
  if (!files.length) $('listFiles').append(el('li', { class: 'empty' }, t('ls.empty')));
  $('listCount').textContent = t('ls.count', { n: files.length });
  setDisabled($('listClear'), !files.length);
}

function addListFiles(paths) {
  fileList.files.push(...paths.filter((path, i) => !fileList.files.includes(path) && paths.indexOf(path) === i));
  drawListFiles();
}

export function startFileList() {
  $('listAddFiles').onclick = async () => {
    addListFiles(
      await pickFiles({
        title: t('ls.addFiles'),
        filters: [{ name: t('ls.media'), extensions: MEDIA[fileList.kind] }],
        multiple: true,
      }),
    );
  };
  $('listAddFolder').onclick = async () => {
    const dir = await pickFolder({ title: t('ls.addFolder') });
    if (!dir) return;
    const files = await call('list_folder', { dir, kind: fileList.kind });
    if (!files.length) return toast(t('ls.emptyFolder'), true);
    addListFiles(files);
  };
  $('listClear').onclick = () => {
    fileList.files.length = 0;
    drawListFiles();
  };
}
