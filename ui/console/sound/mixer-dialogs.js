// The mixer's dialogs: an audio input, the Master with the outputs of the buses, and the ducking.

import { addTexts, t } from '../../shared/i18n.js';
import { $, clampInt, el, fillSelect, inputChoices, S, setDisabled, setHidden } from '../common/core.js';
import { addDialog, openDialog } from '../common/dialogs.js';
import { mixer, mixState } from './mixer-state.js';
import { pluginSettings, showPlugins } from './plugins.js';
import { openEffects, resetEffects, showEffects, soundEffects } from './sound-effects.js';

// While a slider moves, what is tried out is heard at once; only the newest of many values goes.
function tryOut(send) {
  let wanted = false, busy = null;
  const run = async () => {
    while (wanted) {
      wanted = false;
      await send(false).catch(() => {});
    }
    busy = null;
  };
  const changed = () => {
    wanted = true;
    busy ??= run();
  };
  // After the last trial, so that it is not overtaken.
  changed.end = async () => { wanted = false; await busy; };
  return changed;
}

// --- An audio input ---

let openings = 0;

export async function openAudioInput(input) {
  const opening = ++openings;
  $('dlgAudioInTitle').textContent = t(input ? 'ai.edit' : 'ai.title');
  $('dlgAudioInOk').textContent = t(input ? 'common.save' : 'canva.add');
  $('aiName').value = input?.name ?? '';
  $('aiDelay').value = input?.delayMs ?? 0;
  $('aiMonitor').checked = Boolean(input?.monitor);
  setHidden($('aiFxPart'), !input);
  setHidden($('aiRemove'), !input);
  fillSelect($('aiDevice'), [['', t('pos.loading')]], '');
  setDisabled($('dlgAudioInOk'), !input);

  const fx = soundEffects(input?.fx), before = structuredClone(fx);
  const apply = (values, follow, save) => mixer('audio_input_fx', { id: input.id, fx: values, follow, save });
  const changed = tryOut(save => apply(fx, $('aiFollow').value || null, save));
  const plugins = input && pluginSettings(input.id, before);
  if (input) fillEffects(input, fx, changed);
  const closed = openDialog('dlgAudioIn');

  const devices = await invoke('audio_devices').catch(() => []);
  if (opening === openings && $('dlgAudioIn').open) fillDevices(devices, input);
  const answer = await closed;
  if (opening !== openings) return;
  const values = {
    delayMs: clampInt($('aiDelay').value, 0, 2000, 0),
    monitor: $('aiMonitor').checked,
  };
  const deviceId = $('aiDevice').value, name = $('aiName').value.trim();
  if (!input) {
    if (answer === 'ok') await addInput(deviceId, name, values);
    return;
  }
  const follow = $('aiFollow').value || null;
  await changed.end();
  if (answer === 'remove') return mixer('audio_input_remove', { id: input.id });
  // Another save may have written the trial meanwhile, so the old sound is saved again.
  if (answer !== 'ok') {
    await apply(before, input.follow, true);
    return await plugins.putBack() && apply(before, input.follow, true);
  }
  await apply(fx, follow, true);
  await mixer('audio_input_set', { id: input.id, name, deviceId, ...values });
  if (fx.vst.length) await plugins.keep();  // a plug-in may take its time
}

async function addInput(deviceId, name, values) {
  const { inputs } = await mixer('audio_input_add', { deviceId, name });
  if (values.delayMs || values.monitor) await mixer('audio_input_set', { id: inputs.at(-1).id, ...values });
}

function fillDevices(devices, input) {
  const found = devices.map(device => [device.id, device.name]);
  if (input && !devices.some(device => device.id === input.deviceId)) {
    found.push([input.deviceId, t(input.deviceId.startsWith('call:') ? 'call.state' : 'ai.missing')]);
  }
  fillSelect($('aiDevice'), found.length ? found : [['', t('ai.none')]], input?.deviceId ?? found[0]?.[0] ?? '');
  setDisabled($('dlgAudioInOk'), !found.length);
  const nameIt = () => { $('aiName').value = $('aiDevice').selectedOptions[0].textContent; };
  $('aiDevice').onchange = () => {
    if (!input) nameIt();
    showCard(devices);
  };
  if (!input && found.length) nameIt();
  showCard(devices);
}

// Of a card with many channels: how it runs.
async function showCard(devices) {
  const isCard = $('aiDevice').value.startsWith('asio:');
  setHidden($('aiAsio'), !isCard);
  if (!isCard) return;
  const isThere = devices.some(({ id }) => id === $('aiDevice').value);
  $('aiAsioStatus').textContent = isThere ? await invoke('asio_status') ?? t('ai.asioIdle') : t('ai.missing');
}

function fillEffects(input, fx, changed) {
  const cues = S.show.cues.map((cue, i) => [cue.id, `${i + 1} · ${cue.displayName}`]);
  const follows = input.follow && !cues.some(([id]) => id === input.follow);
  fillSelect($('aiFollow'), [['', t('fx.follow.none')], ...cues, ...(follows ? [[input.follow, t('fx.follow.gone')]] : [])],
    input.follow ?? '');
  $('aiFollow').onchange = changed;
  showPlugins($('aiPlugins'), fx, input.id, changed);
  showEffects($('aiFx'), fx, changed);
  $('aiReset').onclick = () => {
    resetEffects(fx);
    showEffects($('aiFx'), fx, changed);
    changed();
  };
}

// --- Outputs ---

// A device and, when it has more than two channels, the pair: "id|1" are its channels 3 and 4.
function outputChoice(label, stored, devices, none) {
  const [, id, pair] = stored.match(/^(.*)\|(\d+)$/) ?? [null, stored, '0'];
  const listed = devices.map(device => [device.id, device.name]);
  if (id && !devices.some(device => device.id === id)) listed.push([id, t('ai.missing')]);
  const device = el('select'), pairs = el('select', { class: 'pair', title: t('bus.pair') });
  const showPairs = () => {
    const channels = devices.find(one => one.id === device.value)?.channels ?? 2, count = Math.floor(channels / 2);
    const options = Array.from({ length: Math.max(1, count) }, (_, k) => [k, `${t('bus.ch')} ${2 * k + 1}-${2 * k + 2}`]);
    fillSelect(pairs, options, '0');
    setHidden(pairs, count < 2);
  };
  fillSelect(device, [['', none], ...listed], id);
  showPairs();
  // A missing device keeps the pair that was chosen.
  if (![...pairs.options].some(option => option.value === pair)) pairs.append(el('option', { value: pair }, ''));
  pairs.value = pair;
  device.onchange = showPairs;
  const value = () => device.value && pairs.value !== '0' ? `${device.value}|${pairs.value}` : device.value;
  return { value, device, node: el('div', { class: 'field' }, el('span', {}, label), el('div', { class: 'row' }, device, pairs)) };
}

export async function openMasterFx() {
  if (!mixState) return;
  const before = structuredClone({ fx: soundEffects(mixState.masterFx), phones: mixState.phones });
  const fx = structuredClone(before.fx);
  const devices = await invoke('audio_outputs').catch(() => []);
  const { busMore } = mixState;
  const off = t('bus.off');
  const phones = outputChoice(t('fx.phones'), mixState.phones, devices, t('fx.phones.none'));
  const masterPhones = outputChoice(t('bus.masterPhones'), mixState.masterPhones, devices, off);
  const [a, b] = [['bus.a', mixState.busADevice], ['bus.b', mixState.busBDevice]]
    .map(([text, stored]) => outputChoice(t(text), stored, devices, off));
  const more = ['C', 'D', 'E', 'F', 'G']
    .map((bus, i) => outputChoice(t('bus.x', { b: bus }), busMore[i] ?? '', devices, off));
  const delay = el('input', { type: 'number', min: 0, max: 2000, step: 10, id: 'fxDelay' });
  delay.value = mixState.masterDelayMs;
  $('fxMaster').replaceChildren(
    phones.node,
    masterPhones.node,
    el('label', { class: 'field' }, el('span', {}, t('bus.delay')), delay),
    a.node,
    b.node,
    el('details', {}, el('summary', {}, t('bus.more')), el('div', { class: 'form' }, more.map(one => one.node))),
  );
  if (busMore.some(Boolean)) $('fxMaster').querySelector('details').open = true;

  const plugins = pluginSettings('master', before.fx);
  const apply = (values, headphones, save) => mixer('mixer_master_fx', { fx: values, phones: headphones, save });
  const changed = tryOut(save => apply(fx, phones.value(), save));
  for (const select of phones.node.querySelectorAll('select')) select.addEventListener('change', changed);
  const answer = await openEffects({ title: t('fx.master'), note: t('fx.master.note'), fx, changed, master: true });
  await changed.end();
  if (answer !== 'ok') {
    await apply(before.fx, before.phones, true);
    return await plugins.putBack() && apply(before.fx, before.phones, true);
  }
  await apply(fx, phones.value(), true);
  await mixer('mixer_buses', {
    busA: a.value(),
    busB: b.value(),
    masterPhones: masterPhones.value(),
    masterDelayMs: clampInt(delay.value, 0, 2000, 0),
    more: more.map(one => one.value()),
  });
  if (fx.vst.length) await plugins.keep();
}

// --- Ducking ---

export async function openDuck() {
  if (!mixState) return;
  const { duck } = mixState;
  $('duckOn').checked = duck.enabled;
  $('duckAmount').value = duck.amountDb;
  $('duckThreshold').value = duck.thresholdDb;
  $('duckRelease').value = duck.releaseMs;
  $('duckApp').checked = duck.duckApp;
  $('duckInputs').checked = duck.duckInputs;
  const boxes = mixState.inputs.map(input => {
    const box = el('input', { type: 'checkbox', value: input.id });
    box.checked = duck.triggers.includes(input.id);
    return el('label', {}, box, el('span', {}, input.name || t('mix.one')));
  });
  $('duckOn').onchange = () => {  // switched on without a microphone, it would do nothing
    const ticks = [...$('duckTriggers').querySelectorAll('input')];
    if ($('duckOn').checked && !ticks.some(box => box.checked)) for (const box of ticks) box.checked = true;
  };
  $('duckTriggers').replaceChildren(...(boxes.length ? boxes : [el('span', { class: 'note' }, t('duck.noMic'))]));
  if (await openDialog('dlgDuck') !== 'ok') return;
  // "Lower by 15" is meant as -15.
  const below = (id, usual) => $(id).value === '' ? usual : -Math.abs(Number($(id).value));
  await mixer('mixer_duck', {
    duck: {
      enabled: $('duckOn').checked,
      triggers: [...$('duckTriggers').querySelectorAll('input:checked')].map(box => box.value),
      amountDb: below('duckAmount', -15),
      thresholdDb: below('duckThreshold', -35),
      releaseMs: clampInt($('duckRelease').value, 50, 5000, 800),
      duckApp: $('duckApp').checked,
      duckInputs: $('duckInputs').checked,
    },
  });
}

inputChoices.push({ value: 'addAudio', text: 'audio', icon: 'sound', open: () => openAudioInput(null) });

addDialog('dlgAudioIn', {
  more: '<span class="grow"></span><button id="aiRemove" class="danger" value="remove" data-i18n="ai.remove"></button>',
}, `
  <div class="body form">
    <label class="field"><span data-i18n="ai.device"></span><select id="aiDevice"></select></label>
    <div id="aiAsio" class="field"><span data-i18n="ai.asioPanel"></span><span id="aiAsioStatus" class="note"></span></div>
    <label class="field"><span data-i18n="field.displayName"></span><input id="aiName" type="text"></label>
    <label class="field"><span data-i18n="ai.delay"></span><input id="aiDelay" type="number" min="0" max="2000"
        step="10"></label>
    <label class="check"><input id="aiMonitor" type="checkbox"><span data-i18n="ai.monitor"></span></label>
    <fieldset id="aiFxPart"><legend data-i18n="fx.title"></legend>
      <label class="field"><span data-i18n="fx.follow"></span><select id="aiFollow"></select></label>
      <div id="aiFx" class="sliders sound"></div>
      <button type="button" id="aiReset" data-i18n="fx.reset"></button>
      <div id="aiPlugins" class="plugins"></div>
    </fieldset>
    <p class="note" data-i18n="ai.note"></p>
  </div>
`);

addDialog('dlgDuck', { title: 'duck.head' }, `
  <div class="body form">
    <label class="check"><input id="duckOn" type="checkbox"><span data-i18n="duck.on"></span></label>
    <div id="duckTriggers" class="checks"></div>
    <label class="field"><span data-i18n="duck.amount"></span><input id="duckAmount" type="number" min="-60" max="0"></label>
    <label class="field"><span data-i18n="duck.thr"></span><input id="duckThreshold" type="number" min="-70" max="0"></label>
    <label class="field"><span data-i18n="duck.release"></span><input id="duckRelease" type="number" min="50" max="5000"
        step="50"></label>
    <label class="check"><input id="duckApp" type="checkbox"><span data-i18n="duck.app"></span></label>
    <label class="check"><input id="duckInputs" type="checkbox"><span data-i18n="duck.inputs"></span></label>
    <p class="note" data-i18n="duck.note2"></p>
  </div>
`);

addTexts({
  'ai.title': ['Add an audio input', 'Thêm input âm thanh'],
  'ai.edit': ['Audio input', 'Input âm thanh'],
  'ai.device': ['Device', 'Thiết bị'],
  'ai.asioPanel': ['Sound card', 'Card âm thanh'],
  'ai.asioIdle': ['Runs as soon as one of its inputs is in the mixer', 'Chạy ngay khi có input của card trong bàn trộn'],
  'ai.delay': ['Delay (ms)', 'Trễ (ms)'],
  'ai.monitor': ['Hear it on this computer\'s speakers', 'Nghe qua loa của máy này'],
  'ai.remove': ['Remove input', 'Xóa input'],
  'ai.none': ['(no audio device found)', '(không tìm thấy thiết bị âm thanh)'],
  'ai.missing': ['(device not connected)', '(thiết bị chưa kết nối)'],
  'ai.note': [
    'A microphone beside the speakers can howl: hear it in headphones instead.',
    'Micro đặt gần loa có thể hú: hãy nghe bằng tai nghe.',
  ],
  'ai2.audio': ['Audio input', 'Input âm thanh'],
  'ai2.audio.d': ['Microphone, line in, sound card', 'Micro, line in, card âm thanh'],
  'fx.title': ['Sound effects', 'Hiệu ứng âm thanh'],
  'fx.follow': ['Audio follows video', 'Tiếng đi theo hình'],
  'fx.follow.none': ['Always on', 'Luôn bật'],
  'fx.follow.gone': ['(not in this show: silent)', '(không có trong chương trình này: im lặng)'],
  'fx.master': ['Master', 'Master'],
  'fx.master.note': [
    'The effects, the plugins and the delay are heard in recordings, streams and NDI. While none of these runs, the ' +
      'plugins get no sound and their meters stand still. The Master headphones and the buses play the audio inputs, ' +
      'not the sound of videos and web pages, which the speakers play.',
    'Hiệu ứng, plugin và độ trễ có trong bản ghi, luồng phát và NDI. Khi chưa ghi hay phát, plugin không nhận tiếng và ' +
      'đồng hồ của chúng đứng yên. Tai nghe Master và các bus phát các input âm thanh, không phát tiếng của video và ' +
      'trang web (phát ra loa).',
  ],
  'fx.phones': ['Solo headphones', 'Tai nghe solo'],
  'fx.phones.none': ['(no headphones)', '(không có tai nghe)'],
  'bus.masterPhones': ['Master headphones', 'Tai nghe Master'],
  'bus.delay': ['Master delay (ms)', 'Trễ Master (ms)'],
  'bus.a': ['Bus A', 'Bus A'],
  'bus.b': ['Bus B', 'Bus B'],
  'bus.x': ['Bus {b}', 'Bus {b}'],
  'bus.more': ['Buses C to G', 'Bus C đến G'],
  'bus.off': ['Off', 'Tắt'],
  'bus.pair': ['Which channels of the device', 'Kênh nào của thiết bị'],
  'bus.ch': ['Channels', 'Kênh'],
  'duck.title': ['Ducking', 'Ducking'],
  'duck.head': ['Automatic ducking', 'Tự hạ nhạc khi có tiếng nói'],
  'duck.note': ['Lower the music by itself while somebody speaks', 'Tự hạ nhạc khi có người nói'],
  'duck.on': ['Lower the rest while one of these is loud', 'Hạ phần còn lại khi một trong các input này có tiếng'],
  'duck.amount': ['Lower by (dB)', 'Hạ bao nhiêu (dB)'],
  'duck.thr': ['Threshold (dB)', 'Ngưỡng (dB)'],
  'duck.release': ['Release (ms)', 'Hồi lại (ms)'],
  'duck.app': ['Lower videos and web pages', 'Hạ video và trang web'],
  'duck.inputs': ['Lower the other audio inputs', 'Hạ các input âm thanh khác'],
  'duck.noMic': ['Add a microphone first (+ Audio).', 'Hãy thêm micro trước (+ Âm thanh).'],
  'duck.note2': [
    'Heard in recordings, streams and NDI; the speakers of this computer play videos and web pages as they are.',
    'Có trong bản ghi, luồng phát và NDI; loa của máy này vẫn phát video và trang web như cũ.',
  ],
});
