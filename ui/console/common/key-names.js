// Which key does what, and what keys are called.

import { addTexts, t } from '../../shared/i18n.js';
import { S } from './core.js';

export let ENGINE_COMMANDS = [
  'Take',
  'NextStep',
  'PrevStep',
  'NextItem',
  'PrevItem',
  'PreviewNext',
  'PreviewPrev',
  'PlayPause',
  'Black',
  'Hold',
  'Still',
  'Restore',
  'Jump',
  'Fallback',
];

// What cannot be changed. A number is a screen's.
export let FIXED_KEYS = { 'Ctrl+Shift+KeyF': 'fullscreen', 'Ctrl+KeyS': 'save' };
for (let n = 1; n <= 9; n++) FIXED_KEYS['Ctrl+Digit' + n] = FIXED_KEYS['Ctrl+Numpad' + n] = n;

export function commandOfKey(combination, hotkeys = S.settings.hotkeys) {
  return ENGINE_COMMANDS.find(name => hotkeys?.[name]?.includes(combination));
}

// What a key that is taken does, in the operator's words. The console's own keys come before those of a show.
export function useOfKey(combination, { hotkeys = {}, shortcuts = [] }) {
  const fixed = FIXED_KEYS[combination], command = commandOfKey(combination, hotkeys);
  if (fixed) return fixed > 0 ? t('screen.n', { n: fixed }) : t('key.fixed.' + fixed);
  if (command) return t('cmd.' + command).replace(/ \(.*/, '');
  return shortcuts.find(({ key }) => key === combination)?.function ?? '';
}

export function keyText(combination) {
  const names = {
    ArrowLeft: '←',
    ArrowRight: '→',
    ArrowUp: '↑',
    ArrowDown: '↓',
    Space: 'Space',
    Period: '.',
    Comma: ',',
    Escape: 'Esc',
    PageUp: 'Page Up',
    PageDown: 'Page Down',
  };
  return combination
    .split('+')
    .map(part => names[part] ?? part.replace(/^(Key|Digit)/, '').replace(/^Numpad/, 'Num '))
    .join(' + ');
}

// Buttons say which keys do the same.
export function keyHint(command) {
  const keys = S.settings.hotkeys?.[command] ?? [];
  return keys.length ? '\n' + keys.map(keyText).join(', ') : '';
}

addTexts({
  'key.taken': ['{key} belongs to {use}', '{key} thuộc về {use}'],
  'key.fixed.fullscreen': ['FULLSCREEN', 'FULLSCREEN'],
  'key.fixed.save': ['Save the show', 'Lưu chương trình'],
  'cmd.Take': [
    'Preview → Program (default transition: CUT or FADE)',
    'Preview → Program (hiệu ứng mặc định: CUT hoặc FADE)',
  ],
  'cmd.NextStep': ['Next step on Program', 'Bước tiếp trên Program'],
  'cmd.PrevStep': ['Previous step on Program', 'Bước trước trên Program'],
  'cmd.NextItem': ['Next slide, page or file on Program', 'Slide, trang hoặc tệp sau trên Program'],
  'cmd.PrevItem': ['Previous slide, page or file on Program', 'Slide, trang hoặc tệp trước trên Program'],
  'cmd.PreviewNext': ['Next slide or page in Preview', 'Slide hoặc trang sau trong Preview'],
  'cmd.PreviewPrev': ['Previous slide or page in Preview', 'Slide hoặc trang trước trong Preview'],
  'cmd.PlayPause': ['Play or pause Program', 'Phát hoặc dừng Program'],
  'cmd.Black': ['BLACK', 'BLACK (màn đen)'],
  'cmd.Hold': ['HOLD (freeze the picture)', 'HOLD (giữ hình)'],
  'cmd.Still': ['STILL (show the still image)', 'STILL (hiện ảnh tĩnh)'],
  'cmd.Restore': ['Back to Program after BLACK, HOLD or STILL', 'Trở lại Program sau BLACK, HOLD hoặc STILL'],
  'cmd.Jump': ['Go to the page field', 'Tới ô nhập số trang'],
  'cmd.Fallback': ['Play the backup video', 'Phát video dự phòng'],
});
