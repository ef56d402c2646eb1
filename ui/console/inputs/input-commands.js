// What is done with an input from many places: to Preview, to Program, changed, removed.

import { addTexts, t } from '../../shared/i18n.js';
import { findCue, onProgramAnywhere, S } from '../common/core.js';
import { confirmBox, toast } from '../common/dialogs.js';
import { call } from '../common/commands.js';
import { isAtEnd, previewPlayer } from '../program/preview-player.js';
import { isTitle } from '../titles/titles.js';

export function selectPreview(id) { return call('select_preview', { ch: S.active, id, index: null }); }

// Takes the input whatever Preview holds: it is loaded there, and goes on air as soon as it is ready.
let lastQuickCut = {};
export function quickCut(id, transition) {
  // A double click means one take: the second would load the input behind itself and start it anew.
  const now = performance.now(), ch = S.active;
  const again = lastQuickCut.id === id && lastQuickCut.ch === ch && now - lastQuickCut.at < 600;
  lastQuickCut = { id, ch, at: now };
  if (again) return;
  // A film that stands in Preview begins where the operator left it, but not at its end. Of a list that film is taken.
  const player = S.engine?.preview?.cue.id === id ? previewPlayer() : null;
  const position = player && !isAtEnd(player, findCue(id)) ? player.currentTime : null;
  const index = player ? S.engine.preview.info.itemIndex : null;
  return call('command', { ch, cmd: 'Take', transition, cueId: id, index, position });
}

export async function removeCue(cue) {
  if (onProgramAnywhere(cue.id)) return toast(t('cue.liveNoRemove'));
  // Cameras, pages and what is put together of other inputs have nothing that could be deleted.
  const file = ['Image', 'Video', 'Pdf', 'PowerPoint'].includes(cue.kind) && !cue.layers && !cue.title;
  const isOver = S.outputs.some(({ overlays }) => overlays.some(item => item?.cueId === cue.id));
  const text = [
    t('ctx.removeConfirm', { name: cue.displayName }),
    isTitle(cue) && t('ctx.removeTitle'), file && t('ctx.removeFile'), isOver && t('ctx.removeOver'),
  ];
  if (await confirmBox(t('ctx.remove'), text.filter(Boolean).join(' '), t('ctx.remove'))) {
    await call('remove_cue', { id: cue.id });
  }
}

// The newest copy of a cue with some fields changed, so that an edit never undoes another. One at a time: the answer
// comes after the show that holds the edit.
let lastCueEdit = Promise.resolve();
export function updateCue(id, fields) {
  const edit = lastCueEdit.then(() => call('update_cue', { cue: { ...findCue(id), ...fields } }));
  lastCueEdit = edit.catch(() => {});
  return edit;
}

addTexts({
  'cue.liveNoRemove': ['Cue is on Program — cannot remove', 'Cue đang trên Program — không thể xóa'],
  'ctx.removeConfirm': ['Remove "{name}" from the show?', 'Xóa "{name}" khỏi chương trình?'],
  'ctx.removeFile': ['The file itself is not deleted.', 'Tệp gốc không bị xóa.'],
  'ctx.removeTitle': ['A title has no file: it is gone for good.', 'Tiêu đề không có tệp riêng: sẽ mất hẳn.'],
  'ctx.removeOver': [
    'It lies over Program and stays on air until OFF takes it away.',
    'Nó đang phủ lên Program và vẫn lên hình cho đến khi bạn nhấn TẮT.',
  ],
});
