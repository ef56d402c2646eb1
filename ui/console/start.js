// Puts the page together and fetches the program's state.

async function loadState() {
  for (let tries = 0; tries < 50; tries++) {
    const state = await invoke('get_state', {}).catch(() => null);
    if (state) return state;
    await new Promise(done => setTimeout(done, 100));
  }
  return null;
}

async function start() {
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
