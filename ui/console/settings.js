// The settings dialog. The language is applied at once and the graphics choice is saved at once; everything else
// is edited in working copies and sent on Apply.

import { addTexts, I18N, setLanguage, t } from '../shared/i18n.js';
import { icon } from '../icons/icons.js';
import { $, el, LS, redraw, S, setClass, setHidden, when } from './core.js';
import { addDialog, confirmBox, openDialog } from './dialogs.js';
import { call } from './commands.js';
import { dropPreviewPicture, previewPlayer } from './buses.js';
import { drawKeyHints, learnKey } from './keys.js';
import { openCast } from './recording.js';
import { addOutput } from './screens.js';
import { draftOf, draftScreens, outDraft, renderOutRows } from './settings-screens.js';
import { drawAll } from './state.js';
import { drawTransitions } from './transitions.js';

let keyDraft = {};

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

export function openSettings() {
  keyDraft = structuredClone(S.settings.hotkeys ?? {});
  $('selLang').value = I18N.lang;
  $('setSwap').checked = S.settings.swapOnTake ?? true;
  draftScreens();
  renderKeyRows();
  setTab(LS.get('setTab', 'general'));
  loadGpu();
  const closed = openDialog('dlgSettings');
  closed.then(answer => {
    learnKey(null);
    if (answer === 'ok') return applySettings();
  });
  return closed;
}

export function setTab(name) {
  if (!$('dlgSettings').querySelector(`[data-spane=${name}]`)) name = 'general';
  LS.set('setTab', name);
  learnKey(null);
  for (const button of $('setTabs').children) {
    setClass(button, 'on', button.dataset.stab === name);
    button.autofocus = button.dataset.stab === name;
  }
  for (const pane of $('dlgSettings').querySelectorAll('[data-spane]')) setHidden(pane, pane.dataset.spane !== name);
}

// --- Hotkeys ---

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

function renderKeyRows() {
  redraw($('keyRows'), ENGINE_COMMANDS.map(command => {
    const keys = keyDraft[command] ?? [];
    const learn = el('button', {
      class: 'mini', title: t('key.add'),
      onclick: () => {
        renderKeyRows();
        const button = $('keyRows').querySelector(`[data-learn=${command}]`);
        button.textContent = t('key.press');
        button.classList.add('learning');
        learnKey(combination => {
          // One key does one thing.
          for (const other of Object.keys(keyDraft))
            keyDraft[other] = keyDraft[other].filter(key => key !== combination);
          (keyDraft[command] ??= []).push(combination);
          renderKeyRows();
          $('keyRows').querySelector(`[data-learn=${command}]`).focus();
        });
      },
      'data-learn': command,
    }, icon('plus'));
    return el(
      'tr',
      {},
      el('td', {}, t('cmd.' + command)),
      el(
        'td',
        {},
        el(
          'div',
          { class: 'keycaps' },
          keys.map(key =>
            el(
              'span',
              { class: 'keycap' },
              keyText(key),
              el(
                'button',
                {
                  title: t('key.remove.title'),
                  onclick: () => {
                    keyDraft[command] = keys.filter(other => other !== key);
                    renderKeyRows();
                  },
                },
                icon('close'),
              ),
            ),
          ),
          learn,
        ),
      ),
    );
  }));
}

// --- Performance ---

async function loadGpu() { drawGpu(await invoke('get_gpu', {}).catch(() => null)); }

function drawGpu(info) {
  if (!info) return;
  $('gpuMode').value = info.mode;
  $('gpuVideo').checked = info.hwVideoDecode;
  const adapters = (info.adapters ?? []).map(
    ({ name, vram, outputs }) =>
      name +
      (vram >= 512 ? ' (' + (vram / 1024).toFixed(1) + ' GB)' : '') +
      (outputs ? ' — ' + t('gpu.outputs', { n: outputs }) : ''),
  );
  $('gpuAdapters').textContent = adapters.length ? t('gpu.adapters') + ' ' + adapters.join('; ') : t('gpu.none');
  const pending = info.mode !== info.runningMode || info.hwVideoDecode !== info.runningHwVideoDecode;
  $('gpuPending').textContent = pending ? t('gpu.pending') : '';
  setHidden($('gpuRestart'), !pending);
}

// --- Apply ---

async function applySettings() {
  const drafts = outDraft.map(draft => draft.settings), used = drafts.map(settings => settings.monitor).filter(Boolean);
  if (new Set(used).size < used.length && !(await confirmBox(t('settings.monitorConfirm.title'), t('out.dupMonitor'))))
    return;
  const covers = drafts.some(
    (settings, ch) =>
      settings.monitor &&
      settings.monitor !== S.outputs[ch]?.settings.monitor &&
      S.outputs[ch].monitors.length > 1 &&
      S.outputs[ch].monitors.some(monitor => monitor.primary && monitor.device === settings.monitor),
  );
  if (covers && !await confirmBox(t('settings.monitorConfirm.title'), t('settings.monitorConfirm.primary'))) return;

  // Only what was edited here: a monitor that came or went meanwhile has changed the rest.
  for (const [ch, { settings, source, before }] of outDraft.entries()) {
    settings.name = settings.name.trim() || t('screen.n', { n: ch + 1 });
    const isEdited = ([name, value]) => JSON.stringify(value) !== JSON.stringify(before.settings[name]);
    const edits = Object.entries(settings).filter(isEdited);
    if (edits.length)
      await call('set_output', { ch, settings: { ...S.outputs[ch]?.settings, ...Object.fromEntries(edits) } });
    if (source !== before.source) {
      const [kind, cueId = null] = source.split(':');
      await call('set_screen_source', { ch, source: kind, cueId, index: null }).catch(() => {});
    }
  }
  await call('set_hotkeys', { hotkeys: keyDraft });
  const on = $('setSwap').checked;
  await call('set_swap', { on });
  Object.assign(S.settings, { hotkeys: keyDraft, swapOnTake: on });
  drawKeyHints();
  drawTransitions();
}

async function switchLanguage(lang) {
  const applied = await call('set_language', { lang }).catch(() => I18N.lang);
  applyLanguage(applied || lang);
  invoke('recheck', {}).catch(() => {});  // its remarks on the inputs are written in the language of the time
}

// All texts of the page anew, in another language.
function applyLanguage(lang) {
  const before = I18N.lang;
  setLanguage(lang);
  S.settings.language = I18N.lang;
  if (!S.ready || before === I18N.lang) return;
  if (!previewPlayer()) dropPreviewPicture();  // a video keeps the place it was sought to
  drawAll();
  if ($('dlgSettings').open) {
    renderOutRows();
    renderKeyRows();
    loadGpu();
  }
}

when('start', () => {
  for (const button of $('setTabs').children) button.onclick = () => setTab(button.dataset.stab);
  $('selLang').onchange = event => switchLanguage(event.target.value);
  $('setRec').onclick = () => {
    $('dlgSettings').close('cancel');
    openCast('rec');
  };
  $('outAdd').onclick = async () => {
    await addOutput();
    outDraft.push(...S.outputs.slice(outDraft.length).map(draftOf));
    renderOutRows();
  };
  $('keysReset').onclick = async () => {
    const settings = await call('reset_hotkeys');
    keyDraft = structuredClone(settings.hotkeys);
    S.settings.hotkeys = settings.hotkeys;
    renderKeyRows();
  };
  $('gpuMode').onchange = $('gpuVideo').onchange = async () => {
    drawGpu(await call('set_gpu', { mode: $('gpuMode').value, hwVideoDecode: $('gpuVideo').checked }));
  };
  $('gpuRestart').onclick = async () => {
    if (await confirmBox(t('gpu.restart'), t('gpu.restartConfirm'), t('gpu.restart'))) await call('restart_app');
  };
  listen('lang', payload => applyLanguage(typeof payload === 'string' ? payload : payload?.lang));
});

addDialog('dlgSettings', { title: 'top.settings', size: 'wide tall', ok: 'settings.apply' }, `
  <div class="tabs" role="tablist" id="setTabs">
    <button type="button" role="tab" data-stab="general" data-i18n="set.tab.general"></button>
    <button type="button" role="tab" data-stab="outputs" data-i18n="set.tab.outputs"></button>
    <button type="button" role="tab" data-stab="keys" data-i18n="settings.hotkeys"></button>
    <button type="button" role="tab" data-stab="perf" data-i18n="set.tab.perf"></button>
  </div>
  <div class="body">
    <div class="form" data-spane="general">
      <label class="field"><span data-i18n="settings.language"></span><select id="selLang"><option
          value="en">English</option><option value="vi">Tiếng Việt</option></select></label>
      <label class="check"><input id="setSwap" type="checkbox"><span data-i18n="settings.swapOnTake"></span></label>
      <div class="field"><span data-i18n="cast.cfg.rec"></span><button type="button" id="setRec"
          data-i18n="cast.cfg.recBtn"></button></div>
    </div>
    <div class="form" data-spane="outputs">
      <table id="outRows" class="rows"></table>
      <div class="toolbar"><button type="button" id="outAdd" data-i18n="out.add"></button></div>
      <p class="note" data-i18n="out.note"></p>
    </div>
    <div class="form" data-spane="keys">
      <table id="keyRows" class="rows keys"></table>
      <div class="toolbar"><button type="button" id="keysReset" data-i18n="settings.resetKeys"></button></div>
      <p class="note" data-i18n="settings.keysNote"></p>
    </div>
    <div class="form" data-spane="perf">
      <label class="field"><span data-i18n="gpu.mode"></span><select id="gpuMode"><option value="auto"
          data-i18n="gpu.auto"></option>
        <option value="high" data-i18n="gpu.high"></option><option value="low" data-i18n="gpu.low"></option><option
            value="software" data-i18n="gpu.software"></option></select></label>
      <label class="check"><input id="gpuVideo" type="checkbox"><span data-i18n="gpu.hwDecode"></span></label>
      <p id="gpuAdapters" class="note"></p>
      <div class="toolbar"><span id="gpuPending" class="warn-text"></span><button type="button" id="gpuRestart"
          data-i18n="gpu.restart" hidden></button></div>
    </div>
  </div>
`);

addTexts({
  'top.settings': ['Settings', 'Cài đặt'],
  'cast.cfg.recBtn': ['Recording…', 'Ghi hình…'],
  'settings.apply': ['Apply', 'Áp dụng'],
  'settings.language': ['Language / Ngôn ngữ', 'Language / Ngôn ngữ'],
  'settings.swapOnTake': ['After CUT / FADE: swap Preview and Program', 'Sau CUT / FADE: hoán đổi Preview và Program'],
  'set.tab.general': ['General', 'Chung'],
  'set.tab.outputs': ['Screens', 'Màn hình'],
  'set.tab.perf': ['Performance', 'Hiệu năng'],
  'settings.hotkeys': ['Hotkeys', 'Phím tắt'],
  'settings.resetKeys': ['Defaults', 'Mặc định'],
  'settings.keysNote': [
    'Hotkeys work while this window has the keyboard. A key given to another command moves there.',
    'Phím tắt hoạt động khi cửa sổ này đang nhận bàn phím. Phím gán cho lệnh khác sẽ chuyển sang lệnh đó.',
  ],
  'settings.monitorConfirm.title': ['Monitor', 'Màn hình'],
  'settings.monitorConfirm.primary': [
    'This monitor is the primary (control) display. The output will cover the control UI. Continue?',
    'Đây là màn hình chính (điều khiển). Đầu ra sẽ che giao diện điều khiển. Tiếp tục?',
  ],
  'out.add': ['+ Add output', '+ Thêm đầu ra'],
  'out.note': ['Each output has its own Preview and Program.', 'Mỗi đầu ra có Preview và Program riêng.'],
  'out.dupMonitor': [
    'Two outputs are set to the same monitor - they would cover each other. Apply anyway?',
    'Hai đầu ra dùng chung một màn hình - chúng sẽ che nhau. Vẫn áp dụng?',
  ],
  'key.add': ['Add a key', 'Thêm phím'],
  'key.press': ['Press a key…', 'Nhấn một phím…'],
  'key.remove.title': ['Remove this key', 'Bỏ phím này'],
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
  'gpu.mode': ['Graphics processor', 'Bộ xử lý đồ họa'],
  'gpu.auto': ['Automatic', 'Tự động'],
  'gpu.high': ['The fast one', 'Loại mạnh'],
  'gpu.low': ['The power-saving one', 'Loại tiết kiệm điện'],
  'gpu.software': ['None (processor only)', 'Không dùng (chỉ CPU)'],
  'gpu.hwDecode': ['Hardware video decoding', 'Giải mã video bằng phần cứng'],
  'gpu.adapters': ['GPUs in this computer:', 'GPU trong máy này:'],
  'gpu.outputs': ['{n} screen(s)', '{n} màn hình'],
  'gpu.none': ['No GPU detected.', 'Không phát hiện GPU.'],
  'gpu.pending': ['Saved — takes effect after restarting Zuno.', 'Đã lưu — có hiệu lực sau khi khởi động lại Zuno.'],
  'gpu.restart': ['Restart Zuno', 'Khởi động lại Zuno'],
  'gpu.restartConfirm': [
    'Restart Zuno now to apply the GPU settings? Your show is saved automatically.',
    'Khởi động lại Zuno ngay để áp dụng cài đặt GPU? Chương trình được lưu tự động.',
  ],
});
