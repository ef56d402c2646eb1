// New, open, save, and adding files to the show.

import { addTexts, t, TEXTS } from '../../shared/i18n.js';
import { $, fileName, LS, S, setClass, setText, setTitle, showActions, when } from './core.js';
import { confirmBox, toast } from './dialogs.js';
import { call, cmd } from './commands.js';

export let MEDIA = {
  photos: ['jpg', 'jpeg', 'png', 'webp', 'gif', 'bmp', 'tif', 'tiff'],
  videos: ['mp4', 'm4v', 'mov', 'webm', 'mp3', 'wav', 'm4a', 'aac', 'ogg', 'oga', 'opus', 'flac'],
};
function mediaFilter() {
  const documents = ['pptx', 'ppt', 'ppsx', 'pps', 'pptm', 'pdf'];
  return { name: t('filter.media'), extensions: [...documents, ...MEDIA.photos, ...MEDIA.videos, 'html', 'htm'] };
}

// At the next start the show is there with its name, while its file is not known any more.
function ownName() { return TEXTS['show.new'].includes(S.show.name) ? '' : S.show.name; }
function nameWithoutFile() { return ownName() ? t('show.unsaved', { name: ownName() }) : t('show.untitled'); }
function newFileName() { return ownName() ? ownName().replaceAll('/', '-') + '.zushow' : t('file.defaultShow'); }

function drawShowName() {
  setText($('showName'), S.showPath ? fileName(S.showPath) : nameWithoutFile());
  setTitle($('showName'), S.showPath ?? '');
}
when('show', drawShowName);

// What the operator made of the show, to tell whether it was saved. Its name, the monitors of its screens, the pages of its
// titles and the input check's remarks change by themselves, and an empty list may be there or not.
function showContent() {
  const passing = ['health', 'issues', 'pageVersion', 'mark', 'after', 'said'];
  const own = (key, value) => passing.includes(key) || value?.length === 0 ? undefined : value;
  return JSON.stringify({ ...S.show, version: undefined, name: undefined, outputs: undefined }, own);
}
let savedContent = '';
function hasUnsaved() { return !['{}', savedContent].includes(showContent()); }

async function saveTo(path) {
  const content = showContent();  // what is changed while a slow drive writes is not in the file
  await call('save_show', { path });
  savedContent = content;
  toast(t('toast.saved'), true);
}

// Shows lie together, apart from the pictures and films.
function rememberFolder(path) { LS.set('showFolder', path.slice(0, path.lastIndexOf('/'))); }

Object.assign(showActions, {
  async new() {
    const text = (hasUnsaved() ? t('confirm.unsaved') + ' ' : '') + t('confirm.newShow');
    if (await confirmBox(t('show.new'), text)) await call('new_show');
  },
  async open() {
    const files = await pickFiles({
      title: t('top.open.title'),
      filters: [{ name: t('file.show'), extensions: ['zushow', 'vyshow'] }, mediaFilter()],
      multiple: false,
      defaultPath: LS.get('showFolder'),
    });
    if (!files.length) return;
    const isShow = /\.(zushow|vyshow)$/i.test(files[0]);
    if (isShow && hasUnsaved() && !await confirmBox(t('top.open.title'), t('confirm.unsaved'), t('top.open'))) return;
    let outcome;
    do {
      const content = showContent();
      outcome = await call('open_show', { path: files[0] });
      // A slow drive was read, and the present show has changed meanwhile. Some of that comes by itself.
      const isLost = outcome === 'edited' && content !== showContent();
      if (isLost && !await confirmBox(t('top.open.title'), t('confirm.edited', { name: fileName(files[0]) }), t('top.open'))) return;
    } while (outcome === 'edited');
    if (outcome === 'added') return toast(t('toast.addedAsCue'), true);
    savedContent = showContent();
    rememberFolder(files[0]);
  },
  async save() {
    if (!S.showPath) return showActions.saveAs();
    await saveTo(null);
  },
  async saveAs() {
    const path = await pickSave({
      title: t('top.saveAs'),
      filters: [{ name: t('file.show'), extensions: ['zushow'] }],
      defaultPath: S.showPath ?? (LS.get('showFolder') && LS.get('showFolder') + '/') + newFileName(),
    });
    if (!path) return;
    await saveTo(path);
    rememberFolder(path);
  },
  async addFiles() {
    const paths = await pickFiles({ title: t('ai2.files'), filters: [mediaFilter()], multiple: true });
    if (paths.length) await call('add_sources', { paths });
  },
  async addFolder() {
    const folder = await pickFolder({ title: t('ai2.folder') });
    if (folder) await call('add_sources', { paths: [folder] });
  },
  async recheck() {
    await call('recheck');
    toast(t('toast.rechecking'), true);
  },
});

when('start', () => {
  for (const button of document.querySelectorAll('[data-act]'))
    button.onclick = () => showActions[button.dataset.act]();
  for (const button of document.querySelectorAll('[data-cmd]'))
    button.onclick = () => cmd('command', { cmd: button.dataset.cmd });
  listen('files-drag', ({ over }) => setClass(document.body, 'dragging', over));
  listen('files-dropped', ({ paths }) => {
    setClass(document.body, 'dragging', false);
    if (paths.length) call('add_sources', { paths });
  });
});

addTexts({
  'top.new': ['New', 'Mới'],
  'top.open': ['Open', 'Mở'],
  'top.open.title': ['Open a show…', 'Mở chương trình…'],
  'top.save': ['Save', 'Lưu'],
  'top.save.title': ['Save the show (Ctrl+S)', 'Lưu chương trình (Ctrl+S)'],
  'top.saveAs': ['Save as…', 'Lưu thành…'],
  'top.recheck': ['Check', 'Kiểm tra'],
  'top.recheck.title': ['Check the files of all inputs again', 'Kiểm tra lại tệp của mọi input'],
  'show.new': ['New show', 'Chương trình mới'],
  'show.untitled': ['New show (unsaved)', 'Chương trình mới (chưa lưu)'],
  'show.unsaved': ['{name} (unsaved)', '{name} (chưa lưu)'],
  'confirm.newShow': [
    'Clear the current cue list (Program on air will not stop)?',
    'Xóa danh sách cue hiện tại (Program đang phát không bị dừng)?',
  ],
  'confirm.unsaved': [
    'The list may hold changes that you have not saved; they would be gone.',
    'Danh sách có thể có thay đổi chưa lưu; chúng sẽ mất.',
  ],
  'confirm.edited': [
    '{name} has been read now. What you have changed in the present show meanwhile would be gone.',
    'Đã đọc xong {name}. Những gì bạn vừa thay đổi trong chương trình hiện tại sẽ mất.',
  ],
  'file.show': ['Zuno show', 'Chương trình Zuno'],
  'file.defaultShow': ['show.zushow', 'chuong-trinh.zushow'],
  'filter.media': ['Presentation media', 'Tệp trình chiếu'],
  'toast.saved': ['Saved', 'Đã lưu'],
  'toast.addedAsCue': [
    'That is a presentation file, not a show - added it to the cue list',
    'Đây là tệp trình chiếu, không phải tệp chương trình - đã thêm vào danh sách cue',
  ],
  'toast.rechecking': ['Re-checking…', 'Đang kiểm tra lại…'],
  'cues.dropHint': ['Drop files here', 'Thả tệp vào đây'],
  'ai2.files': ['Video · Audio · Image · PDF · PowerPoint', 'Video · Âm thanh · Ảnh · PDF · PowerPoint'],
  'ai2.folder': ['Folder', 'Thư mục'],
});
