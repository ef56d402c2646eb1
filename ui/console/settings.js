// The settings dialog. The language is applied at once and the graphics choice is saved at once; everything else
// is edited in working copies and sent on Apply.

let outDraft = [];  // one entry a screen: {settings, source, open}
let keyDraft = {};

let ENGINE_COMMANDS = ['Take', 'NextStep', 'PrevStep', 'NextItem', 'PrevItem', 'PreviewNext', 'PreviewPrev', 'PlayPause', 'Black', 'Hold', 'Still', 'Restore', 'Jump', 'Fallback'];

function openSettings() {
  loadOutDraft();
  keyDraft = structuredClone(S.settings.hotkeys ?? {});
  $('selLang').value = I18N.lang;
  $('setSwap').checked = S.settings.swapOnTake ?? true;
  renderOutRows();
  renderKeyRows();
  setTab(LS.get('setTab', 'general'));
  loadGpu();
  const closed = openDialog('dlgSettings');
  closed.then(answer => {
    keyCapture = null;
    if (answer === 'ok') return applySettings();
  });
  return closed;
}

function setTab(name) {
  if (!$('dlgSettings').querySelector(`[data-spane=${name}]`)) name = 'general';
  LS.set('setTab', name);
  keyCapture = null;
  for (const button of $('setTabs').children) setClass(button, 'on', button.dataset.stab === name);
  for (const pane of $('dlgSettings').querySelectorAll('[data-spane]')) setHidden(pane, pane.dataset.spane !== name);
}

// --- Outputs ---

function screenSource(ch) {
  const channel = S.chans[ch];
  return channel?.source === 'input' ? 'input:' + (channel.aux?.cue.id ?? '') : channel?.source ?? 'program';
}

function loadOutDraft() {
  outDraft = S.outputs.map((output, ch) => ({ settings: structuredClone(output.settings), source: screenSource(ch), open: outDraft[ch]?.open && $('dlgSettings').open }));
}

function renderOutRows() {
  const head = el('tr', {}, ['', 'out.col.name', 'out.col.display', 'out.col.source', 'settings.aspect', 'settings.transition', '', ''].map(key => el('th', {}, key && t(key))));
  $('outRows').replaceChildren(head, ...outDraft.flatMap((draft, ch) => draft.open ? [outRow(draft, ch), outMoreRow(draft)] : [outRow(draft, ch)]));
}

// A control bound to one field of a record.
function bound(record, name, node, read = value => value) {
  node.onchange = () => { record[name] = node.type === 'checkbox' ? node.checked : read(node.value); };
  return node;
}

function selectOf(options, value) {
  const select = el('select');
  fillSelect(select, options, value);
  return select;
}

function outRow(draft, ch) {
  const { settings } = draft, output = S.outputs[ch];
  const monitors = [['', t('out.window')], ...(output?.monitors ?? []).map(monitor => [monitor.device, monitorLabel(monitor)])];
  if (settings.monitor && !monitors.some(([device]) => device === settings.monitor)) monitors.push([settings.monitor, monitorName(settings.monitor) + ' — ' + t('out.lost')]);
  const monitor = bound(settings, 'monitor', selectOf(monitors, settings.monitor));
  monitor.addEventListener('change', () => { if (draft.open) renderOutRows(); });
  const sources = [['program', 'Program'], ['preview', 'Preview'], ...S.show.cues.map((cue, i) => ['input:' + cue.id, 'Input ' + (i + 1) + ': ' + cue.displayName])];
  const fade = el('input', { type: 'number', min: 0, max: 3000, step: 50, value: settings.fadeMs, title: t('settings.fadeMs'), class: 'ms' });
  return el('tr', {},
    el('td', { class: 'dim' }, String(ch + 1)),
    el('td', {}, bound(settings, 'name', el('input', { type: 'text', maxlength: 40, value: settings.name, placeholder: t('screen.n', { n: ch + 1 }) }))),
    el('td', {}, monitor),
    el('td', {}, bound(draft, 'source', selectOf(sources, draft.source))),
    el('td', {}, bound(settings, 'aspect', selectOf([['R16x9', '16:9'], ['R9x16', '9:16'], ['R4x3', '4:3'], ['Full', t('settings.aspectFull')]], settings.aspect))),
    el('td', { class: 'two' }, bound(settings, 'transition', selectOf(TRANSITIONS, settings.transition)), bound(settings, 'fadeMs', fade, text => clampInt(text, 0, 3000, 300))),
    el('td', {}, el('button', { class: 'square' + (draft.open ? ' on' : ''), title: t('out.adv'), onclick: () => { draft.open = !draft.open; renderOutRows(); } }, icon('settings'))),
    el('td', {}, el('button', {
      class: 'square', title: t('out.remove.title'), disabled: outDraft.length < 2,
      onclick: async () => { if (await removeOutput(ch)) { loadOutDraft(); renderOutRows(); } },
    }, icon('close'))));
}

function outMoreRow({ settings }) {
  const number = (name, label) => el('label', { class: 'field' }, el('span', {}, label),
    bound(settings, name, el('input', { type: 'number', value: settings[name] }), text => clampInt(text, -32000, 32000, 0)));
  const file = (name, label, extensions, cut) => {
    const field = bound(settings, name, el('input', { type: 'text', value: settings[name] ?? '', placeholder: t('out.stinger.ph') }), text => text.trim() || null);
    const browse = el('button', {
      onclick: async () => {
        const files = await pickFiles({ title: label, filters: [{ name: label, extensions }], multiple: false });
        if (files.length) field.value = settings[name] = files[0];
      },
    }, t('common.browse'));
    const cutAt = cut && el('label', { class: 'unit' }, el('span', {}, t('out.stingerCut')), bound(settings, cut, el('input', { type: 'number', min: 0, max: 10000, step: 50, value: settings[cut] }), text => clampInt(text, 0, 10000, 500)));
    return el('div', { class: 'field' }, el('span', {}, label), el('div', { class: 'row' }, field, browse, cutAt));
  };
  const overlays = Array.from({ length: 8 }, (_, slot) => {
    const box = el('input', { type: 'checkbox', onchange: () => { settings.hideOverlays = box.checked ? settings.hideOverlays & ~(1 << slot) : settings.hideOverlays | (1 << slot); } });
    box.checked = !(settings.hideOverlays & (1 << slot));
    return el('label', { title: t('out.ovl.n', { n: slot + 1 }) }, box, String(slot + 1));
  });
  const pictures = ['png', 'jpg', 'jpeg', 'webp', 'bmp', 'gif'], videos = ['mp4', 'm4v', 'webm', 'mov'];
  return el('tr', { class: 'more' }, el('td', { colspan: 8 }, el('div', { class: 'form' },
    !settings.monitor && el('div', { class: 'form four' }, number('windowX', 'X'), number('windowY', 'Y'), number('windowW', t('settings.width')), number('windowH', t('settings.height'))),
    !settings.monitor && el('p', { class: 'note' }, t('out.windowNote')),
    el('label', { class: 'field' }, el('span', {}, t('settings.fit')), bound(settings, 'fit', selectOf([['Fit', t('settings.fitFit')], ['Fill', t('settings.fitFill')]], settings.fit))),
    el('div', { class: 'field' }, el('span', {}, t('out.ovl')), el('div', { class: 'checks' }, overlays)),
    file('stillImage', t('settings.still'), pictures),
    file('stinger', t('out.stinger') + ' 1', videos, 'stingerCutMs'), file('stinger2', t('out.stinger') + ' 2', videos, 'stinger2CutMs'))));
}

// --- Hotkeys ---

function keyText(combination) {
  const names = { ArrowLeft: '←', ArrowRight: '→', ArrowUp: '↑', ArrowDown: '↓', Space: 'Space', Period: '.', Comma: ',', Escape: 'Esc', PageUp: 'Page Up', PageDown: 'Page Down' };
  return combination.split('+').map(part => names[part] ?? part.replace(/^(Key|Digit)/, '').replace(/^Numpad/, 'Num ')).join(' + ');
}

function renderKeyRows() {
  $('keyRows').replaceChildren(...ENGINE_COMMANDS.map(command => {
    const keys = keyDraft[command] ?? [];
    const learn = el('button', {
      class: 'mini', title: t('key.add'),
      onclick: () => {
        renderKeyRows();
        const button = $('keyRows').querySelector(`[data-learn=${command}]`);
        button.textContent = t('key.press');
        button.classList.add('learning');
        keyCapture = combination => {
          // One key does one thing.
          for (const other of Object.keys(keyDraft)) keyDraft[other] = keyDraft[other].filter(key => key !== combination);
          (keyDraft[command] ??= []).push(combination);
          renderKeyRows();
        };
      },
      'data-learn': command,
    }, icon('plus'));
    return el('tr', {}, el('td', {}, t('cmd.' + command)), el('td', {}, el('div', { class: 'keycaps' },
      keys.map(key => el('span', { class: 'keycap' }, keyText(key), el('button', {
        title: t('key.remove.title'), onclick: () => { keyDraft[command] = keys.filter(other => other !== key); renderKeyRows(); },
      }, icon('close')))), learn)));
  }));
}

// --- Performance ---

async function loadGpu() { drawGpu(await invoke('get_gpu', {}).catch(() => null)); }

function drawGpu(info) {
  if (!info) return;
  $('gpuMode').value = info.mode;
  $('gpuVideo').checked = info.hwVideoDecode;
  const adapters = (info.adapters ?? []).map(({ name, vram, outputs }) => name + (vram >= 512 ? ' (' + (vram / 1024).toFixed(1) + ' GB)' : '') + (outputs ? ' — ' + t('gpu.outputs', { n: outputs }) : ''));
  $('gpuAdapters').textContent = adapters.length ? t('gpu.adapters') + ' ' + adapters.join('; ') : t('gpu.none');
  const pending = info.mode !== info.runningMode || info.hwVideoDecode !== info.runningHwVideoDecode;
  $('gpuPending').textContent = pending ? t('gpu.pending') : '';
  setHidden($('gpuRestart'), !pending);
}

// --- Apply ---

async function applySettings() {
  const drafts = outDraft.map(draft => draft.settings), used = drafts.map(settings => settings.monitor).filter(Boolean);
  if (new Set(used).size < used.length && !await confirmBox(t('settings.monitorConfirm.title'), t('out.dupMonitor'))) return;
  const covers = drafts.some((settings, ch) => settings.monitor && settings.monitor !== S.outputs[ch]?.settings.monitor &&
    S.outputs[ch].monitors.length > 1 && S.outputs[ch].monitors.some(monitor => monitor.primary && monitor.device === settings.monitor));
  if (covers && !await confirmBox(t('settings.monitorConfirm.title'), t('settings.monitorConfirm.primary'))) return;

  for (const [ch, { settings, source }] of outDraft.entries()) {
    settings.name = settings.name.trim() || t('screen.n', { n: ch + 1 });
    if (JSON.stringify(settings) !== JSON.stringify(S.outputs[ch]?.settings)) await call('set_output', { ch, settings });
    if (source !== screenSource(ch)) {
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

function startSettings() {
  for (const button of $('setTabs').children) button.onclick = () => setTab(button.dataset.stab);
  $('selLang').onchange = event => switchLanguage(event.target.value);
  $('setRec').onclick = () => {
    $('dlgSettings').close('cancel');
    openCast('rec');
  };
  $('outAdd').onclick = async () => {
    await addOutput();
    loadOutDraft();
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
