// Where a source stands, in words: the page of a document, whether a film plays.

import { addTexts, t } from './i18n.js';

export function positionText({ info, cue }) {
  if (info.state === 'Error') return t('pos.error');
  if (info.state !== 'Ready') return t('pos.loading');
  if (cue.title) return t(cue.title.template === 'sequence' ? 'ai2.seq' : 'pos.title');
  if (cue.source?.startsWith('call:')) return t('pos.call');
  if (cue.kind === 'Canva') return t('pos.canva');
  if (cue.kind === 'Camera') return t('pos.camera');
  if (cue.kind === 'Stream') return info.warning || t('pos.stream');
  if (cue.kind === 'Video' && info.itemCount <= 1) {
    return t(info.playing ? 'pos.playing' : info.video?.ended ? 'pos.ended' : 'pos.paused');
  }
  if (cue.kind === 'Image' && info.itemCount <= 1) return t('pos.image');
  let text = t(cue.kind === 'Pdf' ? 'pos.page' : cue.list ? 'pos.item' : 'pos.slide', {
    i: info.itemIndex,
    n: info.itemCount,
  });
  if (info.supportsSteps) text += '  ·  ' + t('pos.step', { i: info.step, n: info.steps });
  if (info.inTransition) text += '  ·  ' + t('pos.inTransition');
  return text;
}

addTexts({
  'pos.error': ['ERROR', 'LỖI'],
  'pos.loading': ['Loading…', 'Đang tải…'],
  'pos.canva': ['Canva (position unknown)', 'Canva (không đọc được vị trí)'],
  'pos.call': ['Video call', 'Gọi video'],
  'pos.title': ['Title', 'Title'],
  'pos.camera': ['Live camera', 'Camera trực tiếp'],
  'pos.stream': ['Network input', 'Input mạng'],
  'pos.playing': ['▶ Playing', '▶ Đang phát'],
  'pos.ended': ['■ Ended', '■ Đã hết'],
  'pos.paused': ['❚❚ Paused', '❚❚ Dừng'],
  'pos.image': ['Image', 'Ảnh'],
  'pos.page': ['Page {i}/{n}', 'Trang {i}/{n}'],
  'pos.slide': ['Slide {i}/{n}', 'Slide {i}/{n}'],
  'pos.item': ['File {i}/{n}', 'Tệp {i}/{n}'],
  'pos.step': ['Step {i}/{n}', 'Bước {i}/{n}'],
  'pos.inTransition': ['transitioning', 'đang chuyển'],
  'ai2.seq': ['Image sequence', 'Chuỗi ảnh'],
});
