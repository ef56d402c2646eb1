// The settings dialog. The language is applied at once and the graphics choice is saved at once; everything else
// is edited in working copies and sent on Apply.

import { I18N, setLanguage, t } from '../shared/i18n.js';
import { icon } from '../icons/icons.js';
import { $, el, LS, redraw, S, setClass, setHidden } from './core.js';
import { confirmBox, openDialog } from './dialogs.js';
import { call } from './commands.js';
import { dropPreviewPicture, previewPlayer } from './buses.js';
import { drawKeyHints, learnKey } from './keys.js';
import { openCast } from './recording.js';
import { addOutput } from './screens.js';
import { draftOf, draftScreens, outDraft, renderOutRows } from './settings-screens.js';
import { drawAll } from './state.js';
import { buildEffects, drawTransitions } from './transitions.js';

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
  buildEffects();
  drawAll();
  if ($('dlgSettings').open) {
    renderOutRows();
    renderKeyRows();
    loadGpu();
  }
}

export function startSettings() {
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
}
