// Puts the page together and fetches the program's state.
//
// A new panel is one file in a folder beside this one, say sound/mixer.js, and its line among the imports below. The
// file holds it all:
//   its texts in both languages  addTexts({ 'mixer.title': ['Mixer', 'Bàn trộn'] }), and t('mixer.title') gives one
//   a dialog                     addDialog('dlgMixer', { title: 'mixer.title' }, '<div class="body form">…</div>')
//   what it adds to the page     document.querySelector('.bottom').insertAdjacentHTML('beforeend', '…'), as in log.js
//   its handlers and drawing     when('start', () => { $('btnMixer').onclick = openMixer; }), when('engine', drawMixer)
//   what a button there does     showActions.mixer = openMixer, for each with data-act="mixer"
//   a choice in + Add Input      inputChoices.push({ value: 'addTitle', text: 'title', icon: 'layers', open: … })
//   a tab of the settings        addSettingsTab('remote', 'remote.title', { open, apply }, '…'), see settings.js
//   an entry in an input's menu  menuEntries.push(cue => cue.title && { text: t('title.edit'), action: … })
//
// The files lie in layers, and what a file imports is there when it loads; a test refuses a circle:
//   core, dialogs → commands, state → small files that many share → panels → dialogs → this one
// `common` is what all stand on, and imports nothing from the other folders. What others want of a panel goes into a
// small file below it, as input-commands.js lies below input-menu.js. Whoever is below calls no panel, but says what
// happened: the panels listen with when(…).
// What scenarios and tests call or assign goes into window-names.js. A text used by many panels belongs in i18n.js.

import { setLanguage, t, translatePage } from '../shared/i18n.js';
import { placeIcons } from '../icons/icons.js';
import { happened, S } from './common/core.js';
import { toast } from './common/dialogs.js';
import { startLog, takeEarlierLog } from './common/log.js';
import { applyOutputs, drawAll } from './common/state.js';

// In this order they draw what happened, and their buttons and choices stand. Preview comes first: the tiles say
// whether its film plays.
import './program/buses.js';
import './program/takes.js';
import './program/transitions.js';
import './program/screens.js';
import './program/program-picture.js';
import './program/overlays.js';
import './inputs/inputs.js';
import './inputs/input-actions.js';
import './inputs/slides.js';
import './inputs/add-input.js';
import './sound/mixer.js';
import './titles/title-dialog.js';
import './inputs/network-inputs.js';
import './inputs/sequences.js';
import './inputs/virtual-sets.js';
import './inputs/guest-calls.js';
import './common/show-file.js';
import './program/keys.js';
import './program/banners.js';
import './program/multiview.js';
import './program/replay.js';
import './program/playlist.js';
import './program/scripts.js';
import './titles/social.js';
import './program/pen.js';
import './program/ptz.js';
import './cast/recorder-settings.js';
import './cast/stream-settings.js';
import './cast/ndi.js';
import './cast/held-streams.js';
import './cast/iso.js';
import './cast/camera-recorders.js';
import './cast/replay-cameras.js';
import './settings/settings-general.js';
import './settings/settings-graphics.js';
import './settings/settings-keys.js';
import './settings/settings-remote.js';
import './settings/settings-screens.js';
import './settings/settings-sends.js';
import './settings/settings-camera.js';
import './settings/settings-shortcuts.js';
import './window-names.js';

// What those above import. Named here, it is fetched together with them, not one round later.
import './cast/cast-quality.js';
import './cast/local-cameras.js';
import './cast/recording.js';
import './common/commands.js';
import './common/key-names.js';
import './common/menus.js';
import './common/sliders.js';
import './common/tile-places.js';
import './inputs/file-list.js';
import './inputs/input-commands.js';
import './inputs/input-editor.js';
import './inputs/input-look.js';
import './inputs/input-marks.js';
import './inputs/input-menu.js';
import './inputs/input-pictures.js';
import './inputs/input-rows.js';
import './inputs/input-tiles.js';
import './inputs/layers.js';
import './inputs/layout-editor.js';
import './inputs/layout-fields.js';
import './inputs/live-pictures.js';
import './inputs/triggers.js';
import './program/functions.js';
import './program/gamepad.js';
import './program/media-bars.js';
import './program/preview-player.js';
import './program/ptz-cameras.js';
import './program/video-times.js';
import './program/wall-editor.js';
import './settings/settings.js';
import './sound/mixer-dialogs.js';
import './sound/mixer-state.js';
import './sound/sound-effects.js';
import './titles/data-sources.js';
import './titles/title-data.js';
import './titles/title-designer.js';
import './titles/title-editing.js';
import './titles/title-tables.js';
import './titles/titles.js';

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
  takeEarlierLog(state.logs);
  S.ready = true;
  drawAll();

  happened('ready');
}

start();
