// The menu of an input.

import { addTexts, t } from '../../shared/i18n.js';
import { isCall, menuEntries, onProgramAnywhere, S } from '../common/core.js';
import { call } from '../common/commands.js';
import { openMenu } from '../common/menus.js';
import { toggleOverlay } from '../program/overlays.js';
import { guestVoice, mixer } from '../sound/mixer-state.js';
import { quickCut, removeCue, selectPreview, updateCue } from './input-commands.js';
import { editCue } from './input-editor.js';

export function openCueMenu(cue, index, x, y) {
  const last = S.show.cues.length - 1, live = onProgramAnywhere(cue.id);
  const overlays = preview => Array.from({ length: 8 }, (_, slot) => {
    const held = S.output?.[preview ? 'overlaysPvw' : 'overlays']?.[slot];
    return {
      text: t('ctx.ovlSlot', { n: slot + 1 }) + (held && held.cueId !== cue.id ? ' · ' + held.name : ''),
      ticked: held?.cueId === cue.id, action: () => toggleOverlay(slot, preview, cue.id),
    };
  });
  const entries = [
    { text: t('ctx.preview'), action: () => selectPreview(cue.id) },
    { text: t('ctx.cut'), key: 'CUT', action: () => quickCut(cue.id, 'Cut') },
    { text: t('ctx.fade'), key: 'FADE', action: () => quickCut(cue.id, 'Fade') },
    null,
    { text: t('ctx.ovlPgm'), sub: overlays(false) },
    { text: t('ctx.ovlPvw'), sub: overlays(true) },
  ];
  if (cue.kind === 'Video')
    entries.push(null, {
      text: t('ctx.loop'),
      ticked: cue.loopVideo,
      action: () => updateCue(cue.id, { loopVideo: !cue.loopVideo }),
    });
  // A guest is heard through the mixer.
  const voice = guestVoice(cue);
  if (voice)
    entries.push({
      text: t('ctx.mute'),
      ticked: voice.muted,
      action: () => mixer('audio_input_set', { id: voice.id, mute: !voice.muted }),
    });
  else if (['Video', 'Stream', 'Canva'].includes(cue.kind) && !isCall(cue))
    entries.push({ text: t('ctx.mute'), ticked: cue.muted, action: () => updateCue(cue.id, { muted: !cue.muted }) });
  entries.push(null,
    { text: t('ctx.moveTop'), off: index <= 0, action: () => call('move_cue', { id: cue.id, to: 0 }) },
    { text: t('ctx.moveBottom'), off: index >= last, action: () => call('move_cue', { id: cue.id, to: last }) },
    null,
    ...menuEntries.map(entryOf => entryOf(cue)).filter(Boolean),
    { text: t('ctx.settings'), key: t('ctx.dbl'), action: () => editCue(cue) },
    null,
    { text: t(live ? 'ctx.removeLive' : 'ctx.remove'), off: live, red: true, action: () => removeCue(cue) });
  openMenu(x, y, entries, index + 1 + '. ' + cue.displayName);
}

addTexts({
  'ctx.preview': ['Preview', 'Preview'],
  'ctx.cut': ['Cut to Program', 'Cắt lên Program'],
  'ctx.fade': ['Fade to Program', 'Mờ dần lên Program'],
  'ctx.ovlPgm': ['Overlay on Program', 'Phủ lên Program'],
  'ctx.ovlPvw': ['Overlay on Preview', 'Phủ lên Preview'],
  'ctx.ovlSlot': ['Overlay {n}', 'Lớp phủ {n}'],
  'ctx.loop': ['Loop', 'Lặp lại'],
  'ctx.mute': ['Mute', 'Tắt tiếng'],
  'ctx.moveTop': ['Move to first', 'Đưa lên đầu'],
  'ctx.moveBottom': ['Move to last', 'Đưa xuống cuối'],
  'ctx.settings': ['Settings…', 'Cài đặt…'],
  'ctx.dbl': ['double-click', 'nhấp đúp'],
  'ctx.remove': ['Remove input', 'Xóa input'],
  'ctx.removeLive': ['Remove input (on Program - cannot remove)', 'Xóa input (đang trên Program - không thể xóa)'],
  'cam.menu': ['Camera, resolution, ISO sound…', 'Camera, độ phân giải, âm thanh ISO…'],
});
