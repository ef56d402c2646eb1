// Settings, Screens: what each screen sends besides showing it, and the size and rate of all these pictures.

import { addTexts, t } from '../../shared/i18n.js';
import { $, choose, el, fillSelect, setHidden, setText, when } from '../common/core.js';
import { call, errorText } from '../common/commands.js';
import { castInfo, holdsCapture, loadCastInfo } from '../cast/recording.js';
import { bound, renderOutRows, screenMarks, screenParts, selectOf } from './settings-screens.js';
import { addToSettingsTab } from './settings.js';

let SIZES = ['1280x720', '1920x1080', '2560x1440', '3840x2160'];
let CARD_MODES = [
  '1080p25', '1080p29.97', '1080p30', '1080p50', '1080p59.94', '1080p60', '1080i50', '1080i59.94', '720p50',
  '720p59.94', '2160p25', '2160p30',
];
let cards = { devices: [], error: null };
let before = '';  // size and rate as the dialog opened with them

// A box and the field for its name or address. Under a ticked box stands what is missing for it.
function send(settings, name, label, field, attributes, problem) {
  const note = el('p', { class: 'note warn-text' });
  const showProblem = () => {
    const text = settings[name] ? problem() : null;
    note.textContent = text ?? '';
    setHidden(note, !text);
  };
  const box = el('input', { type: 'checkbox', checked: settings[name], 'aria-label': label });
  const text = el('input', { type: 'text', value: settings[field], spellcheck: 'false', ...attributes });
  bound(settings, name, box);
  bound(settings, field, text, value => value.trim());
  for (const input of [box, text]) input.addEventListener('change', showProblem);
  showProblem();
  return el(
    'div',
    { class: 'field' },
    el('span', {}, label),
    el('div', { class: 'stack' }, el('div', { class: 'row' }, el('label', { class: 'check' }, box), text), note),
  );
}

// Most computers lack the driver. Any other reason comes in the program's own words.
function whyNoCard() {
  if (!cards.error) return t('send.card.off');
  const reason = errorText(cards.error);
  return reason.includes('Blackmagic Desktop Video') ? t('send.card.none') : reason;
}

function card(settings) {
  const known = [...new Set([...cards.devices, settings.decklink].filter(Boolean))];
  const devices = [['', t('send.card.off')], ...known.map(name => [name, name])];
  const mode = settings.decklinkMode || '1080p30';
  return el(
    'div',
    { class: 'field' },
    el('span', {}, 'DeckLink'),
    known.length
      ? el(
        'div',
        { class: 'row' },
        bound(settings, 'decklink', selectOf(devices, settings.decklink)),
        bound(settings, 'decklinkMode', selectOf(CARD_MODES.map(name => [name, name]), mode)),
      )
      : el('span', { class: 'note' }, whyNoCard()),
  );
}

let hasSrtAddress = settings => /^srt:\/\/./.test(settings.srtUrl.trim());

screenParts.push((settings, ch) => {
  const name = { maxlength: 60, placeholder: 'Zuno ' + (settings.name.trim() || ch + 1) };
  return [
    send(settings, 'ndi', 'NDI', 'ndiName', name, () => castInfo?.ndi),
    send(settings, 'omt', 'OMT', 'omtName', name, () => castInfo?.omt),
    send(settings, 'srt', 'SRT', 'srtUrl', { placeholder: 'srt://host:port' }, () =>
      hasSrtAddress(settings) ? null : t('send.srt.address'),
    ),
    card(settings),
  ];
});
screenMarks.push(settings =>
  [
    settings.ndi && 'NDI',
    settings.omt && 'OMT',
    settings.srt && hasSrtAddress(settings) && 'SRT',
    settings.decklink && 'DeckLink',
  ].filter(Boolean),
);

// As under the boxes of the screens.
function drawInputs() {
  const problem = $('outNdiInputs').checked && castInfo?.ndi;
  setText($('outNdiMissing'), problem || '');
  setHidden($('outNdiMissing'), !problem);
}

function chosen() { return $('outSize').value + '@' + $('outFps').value; }

async function open() {
  const [{ config }, found] = await Promise.all([
    loadCastInfo(),
    invoke('decklink_devices', {}).catch(error => ({ devices: [], error })),
  ]);
  cards = found;
  const size = config.outWidth + 'x' + config.outHeight, sizes = SIZES.includes(size) ? SIZES : [...SIZES, size];
  fillSelect($('outSize'), sizes.map(value => [value, value.replace('x', ' × ')]), size);
  choose($('outFps'), config.fps);
  $('outNdiInputs').checked = config.ndiInputs;
  drawInputs();
  before = chosen();
  if ($('dlgSettings').open) renderOutRows();
}

addToSettingsTab('outputs', {
  open: () => { open().catch(() => {}); },
  async apply() {
    const [width, height] = $('outSize').value.split('x').map(Number);
    if (before && chosen() !== before) await call('set_output_size', { width, height, fps: Number($('outFps').value) });
    // Not waited for: a library or a card may take its time.
    call('outputs_sync').catch(() => {});
  },
}, `
  <fieldset><legend data-i18n="send.common"></legend>
    <label class="field"><span data-i18n="cast.size"></span><select id="outSize"></select></label>
    <label class="field"><span data-i18n="cast.fps"></span><select
        id="outFps"><option>25</option><option>30</option><option>50</option><option>60</option></select></label>
    <p id="outHeld" class="note warn-text" data-i18n="send.held"></p>
    <label class="check"><input id="outNdiInputs" type="checkbox"><span data-i18n="send.inputs"></span></label>
    <p id="outNdiMissing" class="note warn-text" hidden></p>
  </fieldset>
`);

when('cast', () => setHidden($('outHeld'), !holdsCapture()));
when('start', () => {
  $('outNdiInputs').onchange = event => {
    drawInputs();
    call('ndi_inputs_set', { on: event.target.checked });
  };
});

addTexts({
  'send.common': ['What screens send (NDI, OMT, SRT)', 'Hình do các màn gửi đi (NDI, OMT, SRT)'],
  'send.held': [
    'A new frame rate takes effect once no recording, no stream and no replay buffer runs.',
    'Số khung/giây mới có hiệu lực khi không ghi hình, không phát trực tiếp và bộ đệm replay đã tắt.',
  ],
  'send.inputs': [
    'NDI: each camera / network input as its own source',
    'NDI: mỗi camera / input mạng là một nguồn riêng',
  ],
  'send.srt.address': ['The address must begin with srt://', 'Địa chỉ phải bắt đầu bằng srt://'],
  'send.card.off': ['Off', 'Tắt'],
  'send.card.none': [
    'No DeckLink card (Blackmagic Desktop Video not installed)',
    'Không có card DeckLink (chưa cài Blackmagic Desktop Video)',
  ],
});
