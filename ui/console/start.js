// Puts the page together and fetches the program's state.
//
// A new panel is one file beside this one, say mixer.js, and its line among the imports below. The file holds it all:
//   its texts in both languages  addTexts({ 'mixer.title': ['Mixer', 'Bàn trộn'] }), and t('mixer.title') gives one
//   a dialog                     addDialog('dlgMixer', { title: 'mixer.title' }, '<div class="body form">…</div>')
//   what it adds to the page     document.querySelector('.bottom').insertAdjacentHTML('beforeend', '…'), as in log.js
//   its handlers and drawing     when('start', () => { $('btnMixer').onclick = openMixer; }), when('engine', drawMixer)
//   a choice in + Add Input      inputChoices.push({ value: 'addTitle', text: 'title', icon: 'layers', open: … })
//   a tab of the settings        addSettingsTab('remote', 'remote.title', { open, apply }, '…'), see settings.js
//   an entry in an input's menu  menuEntries.push(cue => cue.title && { text: t('title.edit'), action: … })
// While the files load, a panel may call core.js, dialogs.js, settings.js, i18n.js and icons.js only: others may not be
// there yet.
// What scenarios and tests call or assign goes into window-names.js. A text used by many panels belongs in i18n.js.

import { setLanguage, t, translatePage } from '../shared/i18n.js';
import { placeIcons } from '../icons/icons.js';
import { happened, S } from './core.js';
import { toast } from './dialogs.js';
import { addLog, startLog } from './log.js';
import { applyOutputs, drawAll } from './state.js';
import './add-input.js';
import './banners.js';
import './buses.js';
import './data-sources.js';
import './file-list.js';
import './functions.js';
import './input-actions.js';
import './input-editor.js';
import './input-marks.js';
import './input-menu.js';
import './inputs.js';
import './keys.js';
import './layers.js';
import './layout-editor.js';
import './media-bars.js';
import './mixer.js';
import './mixer-dialogs.js';
import './multiview.js';
import './network-inputs.js';
import './overlays.js';
import './playlist.js';
import './program-picture.js';
import './recorder-settings.js';
import './recording.js';
import './screens.js';
import './scripts.js';
import './sequences.js';
import './settings-general.js';
import './settings-graphics.js';
import './settings-keys.js';
import './settings-remote.js';
import './settings-screens.js';
import './settings-shortcuts.js';
import './show-file.js';
import './slides.js';
import './social.js';
import './stream-settings.js';
import './pen.js';
import './title-data.js';
import './title-dialog.js';
import './titles.js';
import './transitions.js';
import './triggers.js';
import './virtual-sets.js';
import './window-names.js';

// An event that comes while the answer is on its way may be newer than it: then the answer is asked for again.
async function loadState() {
  let changes = 0, state = null;
  const endings = ['show', 'outputs', 'output-status'].map(event => listen(event, () => changes++));
  for (let tries = 0; tries < 50; tries++) {
    const before = changes;
    state = (await invoke('get_state', {}).catch(() => null)) ?? state;
    if (state && changes === before) break;
    if (!state) await new Promise(done => setTimeout(done, 100));
  }
  for (const end of endings) end();
  return state;
}

async function start() {
  translatePage();
  placeIcons(document);
  startLog();
  happened('start');

  addEventListener('contextmenu', event => { if (!event.target.closest?.('#logList')) event.preventDefault(); });

  const state = await loadState();
  document.documentElement.classList.remove('starting');
  if (!state) return toast(t('init.noCore'));
  S.show = state.show.show;
  S.showPath = state.show.path;
  S.settings = state.settings;
  S.recovery = state.recovery;
  S.active = state.active ?? 0;
  setLanguage(state.settings.language);
  applyOutputs(state.outputs);
  for (const entry of state.logs) addLog(entry);
  S.ready = true;
  drawAll();

  happened('ready');
}

start();
