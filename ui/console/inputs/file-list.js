// Lists of files that play as one input: photos one after another, or videos and sound.

import { addTexts, t } from '../../shared/i18n.js';
import { icon } from '../../icons/icons.js';
import { $, clampInt, el, fileName, menuEntries, redraw, setDisabled, setHidden, when } from '../common/core.js';
import { addDialog, openDialog, toast } from '../common/dialogs.js';
import { call } from '../common/commands.js';
import { MEDIA } from '../common/show-file.js';

let fileList = null;  // {kind, files} while the dialog is open

// An existing list, or a new one of kind "photos" or "videos".
export async function openListDialog(cue = null, kind = cue?.kind === 'Image' ? 'photos' : 'videos') {
  fileList = { kind, files: [...cue?.list?.files ?? []] };
  const photos = kind === 'photos';
  $('dlgListTitle').textContent = t(photos ? 'ai2.photos' : 'ai2.list');
  $('listName').value = cue?.displayName ?? '';
  $('listName').placeholder = $('dlgListTitle').textContent;
  setHidden($('listIntervalRow'), !photos);
  $('listInterval').value = cue?.list?.intervalS ?? 5;
  $('listLoop').checked = cue ? Boolean(cue.loopVideo) : true;
  $('listShuffle').checked = Boolean(cue?.list?.shuffle);
  drawListFiles();
  if (await openDialog('dlgList') !== 'ok') return;
  if (!fileList.files.length) return toast(t('ls.none'), true);
  await call('list_save', {
    id: cue?.id ?? null, name: $('listName').value.trim() || $('dlgListTitle').textContent, kind, files: fileList.files,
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

when('start', () => {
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
});

menuEntries.push(cue => cue.list && { text: t('ls.edit'), action: () => openListDialog(cue) });

addDialog('dlgList', {}, `
  <div class="body form">
    <label class="field"><span data-i18n="field.displayName"></span><input id="listName" type="text"></label>
    <label class="field" id="listIntervalRow"><span data-i18n="ls.interval"></span><input id="listInterval"
        type="number" min="0" max="3600"></label>
    <div class="checks"><label><input id="listLoop" type="checkbox"><span data-i18n="ls.loop"></span></label>
      <label><input id="listShuffle" type="checkbox"><span data-i18n="ls.shuffle"></span></label></div>
    <div class="toolbar"><button type="button" id="listAddFiles" data-icon="plus" data-i18n="ls.addFiles"></button>
      <button type="button" id="listAddFolder" data-icon="folder" data-i18n="ls.addFolder"></button>
      <button type="button" id="listClear" data-i18n="ls.clear"></button><span class="grow"></span><span
          id="listCount" class="dim"></span></div>
    <ol id="listFiles" class="file-rows"></ol>
    <p class="note" data-i18n="ls.note"></p>
  </div>
`);

addTexts({
  'ai2.photos': ['Photos (slideshow)', 'Ảnh (trình chiếu)'],
  'ai2.list': ['Video / audio list', 'Danh sách video / âm thanh'],
  'ls.addFiles': ['Add files', 'Thêm tệp'],
  'ls.addFolder': ['Add folder', 'Thêm thư mục'],
  'ls.clear': ['Clear', 'Xóa hết'],
  'ls.interval': ['Seconds per photo', 'Số giây mỗi ảnh'],
  'ls.loop': ['Loop', 'Lặp lại'],
  'ls.shuffle': ['Shuffle', 'Phát ngẫu nhiên'],
  'ls.count': ['{n} files', '{n} tệp'],
  'ls.edit': ['Edit the list…', 'Sửa danh sách…'],
  'ls.media': ['Media', 'Tệp media'],
  'ls.none': ['The list is empty - nothing saved', 'Danh sách trống - chưa lưu gì'],
  'ls.empty': ['Add files or a folder', 'Hãy thêm tệp hoặc thư mục'],
  'ls.emptyFolder': ['No suitable file in that folder', 'Thư mục đó không có tệp phù hợp'],
  'ls.note': [
    'Next and Previous go from file to file. 0 seconds: photos change only with Next.',
    'Nút Mục sau và Mục trước chuyển giữa các tệp. 0 giây: ảnh chỉ đổi khi nhấn Tiếp.',
  ],
});
