// Puts the page together and fetches the program's state.

import { setLanguage, t, translatePage } from '../shared/i18n.js';
import { placeIcons } from '../icons/icons.js';
import { $, S } from './core.js';
import { toast } from './dialogs.js';
import { startAddInput } from './add-input.js';
import { confirmExit } from './banners.js';
import { drawBuses, dropPreviewPicture, startBuses } from './buses.js';
import { startFileList } from './file-list.js';
import { startInputs } from './input-actions.js';
import { startInputEditor } from './input-editor.js';
import { onPrerender, pollThumbs } from './input-marks.js';
import { startMenus } from './input-menu.js';
import { startKeys } from './keys.js';
import { startLayers } from './layers.js';
import { addLog, startLog } from './log.js';
import { onVideoPosition, startMediaBars } from './media-bars.js';
import { startOverlays } from './overlays.js';
import { programPictureLoop, reportTiles, startTiles, wakeProgramPicture } from './program-picture.js';
import { startRecording } from './recording.js';
import { startScreens, stripLoop } from './screens.js';
import { startSettings } from './settings.js';
import { startShowFile } from './show-file.js';
import { startSlides, startSplitter } from './slides.js';
import { applyOutputs, drawAll, onEngine, onOutputs, onOutputStatus, onShow } from './state.js';
import { buildEffects, onTbarSet, sendTbar, startTransitions } from './transitions.js';
import './window-names.js';

async function loadState() {
  for (let tries = 0; tries < 50; tries++) {
    const state = await invoke('get_state', {}).catch(() => null);
    if (state) return state;
    await new Promise(done => setTimeout(done, 100));
  }
  return null;
}

async function start() {
  translatePage();
  placeIcons(document);
  startLog();
  startKeys();
  startBuses();
  startMediaBars();
  startTransitions();
  startOverlays();
  startScreens();
  startInputs();
  startMenus();
  startSlides();
  startSplitter();
  startShowFile();
  startInputEditor();
  startLayers();
  startFileList();
  startAddInput();
  startSettings();

  addEventListener('contextmenu', event => { if (!event.target.closest?.('#logList')) event.preventDefault(); });
  for (const button of document.querySelectorAll('[data-close]'))
    button.onclick = () => button.closest('dialog').close('cancel');
  // A notice inside a dialog goes on when the dialog closes.
  document.addEventListener(
    'close',
    () => {
      if (!$('toast').closest('dialog')?.open) document.body.append($('toast'));
    },
    true,
  );

  listen('engine', onEngine);
  listen('show', onShow);
  listen('outputs', onOutputs);
  listen('output-status', onOutputStatus);
  listen('pgm-monitor', on => { S.nativeMonitor = Boolean(on); wakeProgramPicture(); });
  listen('frame-shown', ({ label }) => {
    if (S.nextPress?.label !== label) return;
    S.lastNextMs = Math.round(performance.now() - S.nextPress.at);
    S.nextPress = null;
    drawBuses();
  });
  listen('video-pos', onVideoPosition);
  listen('prerender', onPrerender);
  listen('confirm-exit', confirmExit);
  listen('tbar-set', onTbarSet);
  listen('window-moved', reportTiles);

  const state = await loadState();
  document.documentElement.classList.remove('starting');
  if (!state) return toast(t('init.noCore'));
  S.show = state.show.show;
  S.showPath = state.show.path;
  S.settings = state.settings;
  S.recovery = state.recovery;
  S.active = state.active ?? 0;
  setLanguage(state.settings.language);
  buildEffects();
  applyOutputs(state.outputs);
  // A mix that was half way when the console's page ended would stay on air with no bar to move it.
  S.outputs.forEach((output, ch) => sendTbar('cancel', 0, ch));
  for (const entry of state.logs) addLog(entry);
  dropPreviewPicture();
  S.ready = true;
  drawAll();

  startRecording();
  pollThumbs();
  startTiles();
  programPictureLoop();
  stripLoop();
}

start();
