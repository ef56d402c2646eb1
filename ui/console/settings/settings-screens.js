// Settings, Screens: the table of screens. Edited in working copies, sent on Apply.

import { addTexts, t } from '../../shared/i18n.js';
import { icon } from '../../icons/icons.js';
import { $, clampInt, el, fillSelect, redraw, S, when } from '../common/core.js';
import { confirmBox } from '../common/dialogs.js';
import { call } from '../common/commands.js';
import { addOutput, monitorLabel, monitorName, removeOutput, showsConsole } from '../program/screens.js';
import { TRANSITIONS } from '../program/transitions.js';
import { addSettingsTab } from './settings.js';

// Other files add to a screen's opened part, and say in its row what is on: functions of the screen's settings and its
// number, the first giving nodes, the second texts.
export let screenParts = [], screenMarks = [];

export let outDraft = [];  // one entry a screen: {settings, source, open}, and in `before` what both were

function screenSource(ch) {
  const channel = S.chans[ch];
  return channel?.source === 'input' ? 'input:' + (channel.aux?.cue.id ?? '') : channel?.source ?? 'program';
}

function draftOf({ ch, settings }) {
  const source = settings.multiview ? 'multiview' : screenSource(ch);
  return { settings: structuredClone(settings), source, before: { settings: structuredClone(settings), source } };
}

export function renderOutRows() {
  const head = el(
    'tr',
    {},
    ['', 'out.col.name', 'out.col.display', 'out.col.source', 'settings.aspect', 'settings.transition', '', ''].map(
      key => el('th', {}, key && t(key)),
    ),
  );
  redraw($('outRows'), [
    head,
    ...outDraft.flatMap((draft, ch) => (draft.open ? [outRow(draft, ch), outMoreRow(draft, ch)] : [outRow(draft, ch)])),
  ]);
}

// A control bound to one field of a record.
export function bound(record, name, node, read = value => value) {
  node.onchange = () => { record[name] = node.type === 'checkbox' ? node.checked : read(node.value); };
  return node;
}

export function selectOf(options, value) {
  const select = el('select');
  fillSelect(select, options, value);
  return select;
}

function fillMonitors(select, { settings }, ch) {
  const monitors = [
    ['', t('out.window')],
    ...(S.outputs[ch]?.monitors ?? []).map(monitor => [monitor.device, monitorLabel(monitor)]),
  ];
  if (settings.monitor && !monitors.some(([device]) => device === settings.monitor))
    monitors.push([settings.monitor, monitorName(settings.monitor) + ' — ' + t('out.lost')]);
  fillSelect(select, monitors, settings.monitor);
}

// Many open the settings first and plug the projector in then.
let shownMonitors = '';
function updateMonitors() {
  if (!$('dlgSettings').open || outDraft.length !== S.outputs.length) return;
  const present = JSON.stringify(S.outputs.map(({ settings, monitors }) => [settings.monitor, monitors]));
  if (present === shownMonitors) return;  // else an open list would close under the operator's hand
  shownMonitors = present;
  for (const [ch, select] of $('outRows').querySelectorAll('.monitor').entries()) {
    const { settings, before } = outDraft[ch], isEdited = settings.monitor !== before.settings.monitor;
    before.settings.monitor = S.outputs[ch].settings.monitor;
    if (!isEdited) settings.monitor = before.settings.monitor;
    fillMonitors(select, outDraft[ch], ch);
  }
}
when('outputs', updateMonitors);

function outRow(draft, ch) {
  const { settings } = draft;
  const monitor = bound(settings, 'monitor', el('select', { class: 'monitor' }));
  fillMonitors(monitor, draft, ch);
  monitor.addEventListener('change', () => { if (draft.open) renderOutRows(); });
  const sources = [
    ['program', 'Program'],
    ['preview', 'Preview'],
    ['multiview', 'Multiview'],
    ...S.show.cues.map((cue, i) => ['input:' + cue.id, 'Input ' + (i + 1) + ': ' + cue.displayName]),
  ];
  const fade = el('input', {
    type: 'number',
    min: 0,
    max: 3000,
    step: 50,
    value: settings.fadeMs,
    title: t('settings.fadeMs'),
    class: 'ms',
  });
  return el(
    'tr',
    {},
    el('td', { class: 'dim' }, String(ch + 1)),
    el(
      'td',
      {},
      bound(
        settings,
        'name',
        el('input', { type: 'text', maxlength: 40, value: settings.name, placeholder: t('screen.n', { n: ch + 1 }) }),
      ),
      el('small', { class: 'note' }, screenMarks.flatMap(marks => marks(settings)).join(' · ')),
    ),
    el('td', {}, monitor),
    el('td', {}, bound(draft, 'source', selectOf(sources, draft.source))),
    el(
      'td',
      {},
      bound(
        settings,
        'aspect',
        selectOf(
          [
            ['R16x9', '16:9'],
            ['R9x16', '9:16'],
            ['R4x3', '4:3'],
            ['Full', t('settings.aspectFull')],
          ],
          settings.aspect,
        ),
      ),
    ),
    el(
      'td',
      { class: 'two' },
      bound(settings, 'transition', selectOf(TRANSITIONS, settings.transition)),
      bound(settings, 'fadeMs', fade, text => clampInt(text, 0, 3000, 300)),
    ),
    el(
      'td',
      {},
      el(
        'button',
        {
          class: 'square' + (draft.open ? ' on' : ''),
          title: t('out.adv'),
          onclick: () => {
            draft.open = !draft.open;
            renderOutRows();
          },
        },
        icon('settings'),
      ),
    ),
    el(
      'td',
      {},
      el(
        'button',
        {
          class: 'square',
          title: t('settings.removeOutput'),
          disabled: outDraft.length < 2,
          onclick: async () => {
            if (await removeOutput(ch)) {
              outDraft = outDraft.filter(other => other !== draft);
              renderOutRows();
            }
          },
        },
        icon('close'),
      ),
    ),
  );
}

function outMoreRow({ settings }, ch) {
  const number = (name, label) =>
    el(
      'label',
      { class: 'field' },
      el('span', {}, label),
      bound(settings, name, el('input', { type: 'number', value: settings[name] }), text =>
        clampInt(text, -32000, 32000, 0),
      ),
    );
  const file = (name, label, extensions, cut) => {
    const field = bound(
      settings,
      name,
      el('input', { type: 'text', value: settings[name] ?? '', placeholder: t('out.stinger.ph') }),
      text => text.trim() || null,
    );
    const browse = el('button', {
      onclick: async () => {
        const files = await pickFiles({ title: label, filters: [{ name: label, extensions }], multiple: false });
        if (files.length) field.value = settings[name] = files[0];
      },
    }, t('common.browse'));
    const cutAt =
      cut &&
      el(
        'label',
        { class: 'unit' },
        el('span', {}, t('out.stingerCut')),
        bound(
          settings,
          cut,
          el('input', { type: 'number', min: 0, max: 10000, step: 50, value: settings[cut] }),
          text => clampInt(text, 0, 10000, 500),
        ),
      );
    return el('div', { class: 'field' }, el('span', {}, label), el('div', { class: 'row' }, field, browse, cutAt));
  };
  const overlays = Array.from({ length: 8 }, (_, slot) => {
    const box = el('input', {
      type: 'checkbox',
      onchange: () => {
        settings.hideOverlays = box.checked
          ? settings.hideOverlays & ~(1 << slot)
          : settings.hideOverlays | (1 << slot);
      },
    });
    box.checked = !(settings.hideOverlays & (1 << slot));
    return el('label', { title: t('out.ovl.n', { n: slot + 1 }) }, box, String(slot + 1));
  });
  const pictures = ['png', 'jpg', 'jpeg', 'webp', 'bmp', 'gif'], videos = ['mp4', 'm4v', 'webm', 'mov'];
  return el(
    'tr',
    { class: 'more' },
    el(
      'td',
      { colspan: 8 },
      el(
        'div',
        { class: 'form' },
        !settings.monitor &&
          el(
            'div',
            { class: 'form four' },
            number('windowX', 'X'),
            number('windowY', 'Y'),
            number('windowW', t('settings.width')),
            number('windowH', t('settings.height')),
          ),
        !settings.monitor && el('p', { class: 'note' }, t('out.windowNote')),
        el(
          'label',
          { class: 'field' },
          el('span', {}, t('settings.fit')),
          bound(
            settings,
            'fit',
            selectOf(
              [
                ['Fit', t('settings.fitFit')],
                ['Fill', t('settings.fitFill')],
              ],
              settings.fit,
            ),
          ),
        ),
        screenParts.flatMap(part => part(settings, ch)),
        el('div', { class: 'field' }, el('span', {}, t('out.ovl')), el('div', { class: 'checks' }, overlays)),
        file('stillImage', t('settings.still'), pictures),
        file('stinger', t('out.stinger') + ' 1', videos, 'stingerCutMs'),
        file('stinger2', t('out.stinger') + ' 2', videos, 'stinger2CutMs'),
      ),
    ),
  );
}

async function checkScreens() {
  const drafts = outDraft.map(draft => draft.settings), used = drafts.map(settings => settings.monitor).filter(Boolean);
  if (new Set(used).size < used.length && !(await confirmBox(t('settings.monitorConfirm.title'), t('out.dupMonitor'))))
    return false;
  const covers = drafts.some(
    (settings, ch) =>
      settings.monitor &&
      settings.monitor !== S.outputs[ch]?.settings.monitor &&
      S.output.monitors.length > 1 &&
      showsConsole(settings.monitor),
  );
  return !covers || confirmBox(t('settings.monitorConfirm.title'), t('settings.monitorConfirm.primary'));
}

async function applyScreens() {
  // Only what was edited here: a monitor that came or went meanwhile has changed the rest.
  for (const [ch, { settings, source, before }] of outDraft.entries()) {
    settings.name = settings.name.trim() || t('screen.n', { n: ch + 1 });
    settings.multiview = source === 'multiview';
    const isEdited = ([name, value]) => JSON.stringify(value) !== JSON.stringify(before.settings[name]);
    const edits = Object.entries(settings).filter(isEdited);
    if (edits.length)
      await call('set_output', { ch, settings: { ...S.outputs[ch]?.settings, ...Object.fromEntries(edits) } });
    if (source !== before.source && source !== 'multiview') {
      const [kind, cueId = null] = source.split(':');
      await call('set_screen_source', { ch, source: kind, cueId, index: null }).catch(() => {});
    }
  }
}

addSettingsTab('outputs', 'set.tab.outputs', {
  open() {
    outDraft = S.outputs.map(draftOf);
    renderOutRows();
  },
  check: checkScreens,
  apply: applyScreens,
}, `
  <table id="outRows" class="rows"></table>
  <div class="toolbar"><button type="button" id="outAdd" data-i18n="out.add"></button></div>
  <p class="note" data-i18n="out.note"></p>
`);

when('start', () => {
  $('outAdd').onclick = async () => {
    await addOutput();
    outDraft.push(...S.outputs.slice(outDraft.length).map(draftOf));
    renderOutRows();
  };
});
when('language', () => { if ($('dlgSettings').open) renderOutRows(); });

addTexts({
  'set.tab.outputs': ['Screens', 'Màn hình'],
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
  'settings.aspect': ['Aspect', 'Tỉ lệ'],
  'settings.aspectFull': ['Full', 'Đầy màn'],
  'settings.transition': ['Transition · ms', 'Chuyển cảnh · ms'],
  'settings.fadeMs': ['Length of the transition in milliseconds', 'Thời gian chuyển cảnh (mili giây)'],
  'settings.width': ['Width', 'Rộng'],
  'settings.height': ['Height', 'Cao'],
  'settings.fit': ['Pictures', 'Hình ảnh'],
  'settings.fitFit': ['Whole picture', 'Toàn bộ hình'],
  'settings.fitFill': ['Fill the screen', 'Phủ đầy màn'],
  'settings.still': ['STILL image', 'Ảnh STILL'],
  'out.col.name': ['Name', 'Tên'],
  'out.col.display': ['Shows on', 'Hiện trên'],
  'out.col.source': ['Source', 'Nguồn'],
  'out.window': ['Window (test / custom position)', 'Cửa sổ (thử / vị trí tùy chọn)'],
  'out.windowNote': [
    'Window: 0 = automatic (inside the Program tile when there is only one monitor).',
    'Cửa sổ: 0 = tự động (nằm trong khung Program khi chỉ có một màn hình).',
  ],
  'out.lost': ['NOT CONNECTED', 'CHƯA KẾT NỐI'],
  'out.adv': ['More settings of this screen', 'Cài đặt thêm của màn này'],
  'out.ovl': ['Shown overlays', 'Lớp phủ hiện ra'],
  'out.ovl.n': ['Overlay {n} is shown on this screen', 'Lớp phủ {n} hiện trên màn này'],
  'out.stinger': ['Stinger', 'Stinger'],
  'out.stinger.ph': ['none', 'không có'],
  'out.stingerCut': ['Cut at (ms)', 'Cắt tại (ms)'],
});
