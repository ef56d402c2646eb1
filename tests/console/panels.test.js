// What the panels beside the stage say about things that go on by themselves.
(async () => {
  const { pause, until, same } = standIn;
  const { world, commands } = standIn;
  const [channel] = world.channels, [output] = world.outputs;
  const onAir = i => {
    channel.program = standIn.busOf(S.show.cues[i]);
    standIn.sendEngine();
  };
  const overlay = (cue, slot = 0) => {
    output.overlays[slot] = cue && { cueId: cue.id, name: cue.displayName, kind: 'image', src: '', layout: null, volume: 100 };
    standIn.sendOutputs();
  };
  const hasInputs = (...inputs) => {
    commands.mixer_get = () => ({
      master: 100, ppt: 100, appPeak: 0, appPresent: true, inputs, busMore: [], duck: { triggers: [] }, lufs: { m: null, s: null, i: null, peak: null },
    });
  };
  // As the browser shows them: without their names until one was opened.
  const hasMicrophones = (...names) => {
    const sounds = { names, open: null, end: () => Object.keys(calls).forEach(name => delete navigator.mediaDevices[name]) };
    const calls = {
      enumerateDevices: async () =>
        sounds.names.map(name => ({ kind: 'audioinput', deviceId: name, label: sounds.open ? name : '' })),
      getUserMedia: async () => {
        if (!sounds.names.length) throw new Error('no device');
        return sounds.open = new AudioContext().createMediaStreamDestination().stream;
      },
    };
    for (const [name, value] of Object.entries(calls)) {
      Object.defineProperty(navigator.mediaDevices, name, { value, configurable: true });
    }
    return sounds;
  };
  const tests = {
    async 'what went wrong right before the console was there is counted, and nothing older'() {
      same([$('logCount').textContent, $('btnLog').classList.contains('bad')], ['1', false]);
    },
    async 'edits in the settings outlast a question that is refused, and another name of a script'() {
      world.show.scripts = [{ name: 'Doors', code: '' }];
      world.show.shortcuts = [{ key: 'F8', function: 'ScriptStart', input: '', value: 'Doors' }];
      standIn.sendShow();
      openSettings();
      $('setPptHang').value = 21;
      $('btnAddShortcut').click();
      $('btnScripts').click();
      await until('the scripts', () => $('dlgScripts').open);
      $('scriptName').value = 'Opening';
      $('dlgScripts').close('cancel');
      await until('its new name', () => $('shortRows').querySelector('input').value === 'Opening');
      outDraft[0].settings.monitor = output.monitors.find(({ primary }) => primary).device;
      $('dlgSettingsOk').click();
      await until('the question', () => $('dlgConfirm').open);
      $('dlgConfirm').close('cancel');
      await until('the settings again', () => $('dlgSettings').open);
      same([$('setPptHang').value, $('shortRows').rows.length], ['21', 2]);
      $('dlgSettings').close('cancel');
    },
    async 'a camera that is turned is turned in a Multi View, too'() {
      const { cues } = world.show;
      world.show.cues = cues.map(cue => ({ ...cue, layout: { ...cue.layout, rotate: 180 } }));
      standIn.sendShow();
      let saved;
      commands.multi_save = ({ layers }) => { saved = layers; };
      openMultiDialog();
      await until('the dialog', () => $('dlgMulti').open);
      $('dlgMultiOk').click();
      await until('the layers', () => saved);
      same(saved.map(({ layout }) => [layout.rotate, layout.zoom]), [[180, 0.5], [180, 0.5]]);
      world.show.cues = cues;
      standIn.sendShow();
    },
    async 'no new comment moves the one under the pointer'() {
      const comment = id => ({ id, source: 'Twitch', author: 'Viewer ' + id, text: 'Hello' });
      commands.social_get = () => ({ cfg: { twitch: 'zuno', youtube: '' }, comments: [comment(1)], hasKey: false, status: [] });
      $('btnSocial').click();
      await until('the panel', () => $('dlgSocial').open);
      const shown = () => [...$('soList').querySelectorAll('b')].map(author => author.textContent);
      $('soList').dispatchEvent(new MouseEvent('mouseenter'));
      for (const id of [2, 3]) standIn.emit('social', comment(id));
      same([shown(), $('soLate').textContent], [['Viewer 1'], '+2']);
      $('soList').dispatchEvent(new MouseEvent('mouseleave'));
      same(shown(), ['Viewer 3', 'Viewer 2', 'Viewer 1']);
      $('soClose').click();
    },
    async 'the playlist says when it takes over from what the operator has put on air'() {
      const button = () => [$('btnPlaylist').textContent, $('btnPlaylist').classList.contains('warn')];
      world.show.playlist = { items: [0, 2].map(i => ({ cue: world.show.cues[i].id, duration: 60 })), looped: true };
      standIn.sendShow();
      standIn.emit('playlist', { running: true, index: 1, count: 2, remaining: 60 });
      await pause(50);
      same(button(), ['PLAYLIST 2/2', false], 'while the entry loads');
      onAir(2);
      await pause(50);
      onAir(3);
      standIn.emit('playlist', { running: true, index: 1, count: 2, remaining: 33.4 });
      await until('the warning', () => button()[1]);
      same(button(), ['PLAYLIST 2/2 · 34 s', true]);
      standIn.emit('playlist', { running: false, index: 1, count: 2, remaining: 0 });
      same(button(), ['PLAYLIST', false]);
    },
    async 'a wall is offered the monitor that neither the audience nor the operator sees, and says when its own is gone'() {
      const monitors = ['eDP-1', 'HDMI-1', 'DP-3'].map((device, i) => ({ device, w: 1920, h: 1080, primary: i === 0 }));
      const config = { mode: 'fullscreen', monitor: '', layout: 'pp8', fit: 'fit', channel: 0, firstInput: 0, boxes: [] };
      commands.multiview_get = () => ({ config, monitors });
      Object.assign(output, { mode: 'monitor', device: 'eDP-1', consoleMonitor: 'HDMI-1' });
      standIn.sendOutputs();
      const closed = openMultiview();
      await until('the dialog', () => $('dlgMultiview').open);
      same($('mvMonitor').value, 'DP-3');
      $('dlgMultiview').close('cancel');
      await closed;

      const button = () => [$('btnMv').classList.contains('on'), $('btnMv').classList.contains('warn')];
      config.monitor = 'HDMI-1';
      standIn.emit('multiview', null);
      await until('the wall', () => button()[0]);
      output.monitors = monitors.slice(0, 1);
      standIn.sendOutputs();
      await until('the wall is gone', () => button().join() === 'false,true');
    },
    async 'music under the pictures has a strip, which moves no other'() {
      const music = standIn.makeCue('Video', 'Walk-in', '/show/walk-in.mp3'), { cues } = world.show;
      world.show.cues = [...cues, music];
      standIn.sendShow();
      hasInputs();
      await until('the mixer', () => $('mixStrips').children.length > 1);
      const place = () => $('mixStrips').querySelector('[data-id=ppt]').getBoundingClientRect().left, before = place();
      overlay(music);
      const strip = () => $('mixStrips').querySelector(`[data-id="over:${music.id}"]`);
      await until('the strip', strip);
      same(place(), before);
      strip().querySelector('.fader').value = 30;
      strip().querySelector('.fader').dispatchEvent(new Event('input'));
      await until('the volume', () => standIn.calls.some(([name, args]) => name === 'input_volume' && args.volume === 30));
      overlay(null);
      await until('no strip', () => !strip());
    },
    async 'plug-ins come and go in the dialog of a microphone, and Cancel brings them back as they were'() {
      const eq = { path: '/vst/EQ.vst3', name: 'EQ', state: '#1', bypass: false }, sent = [];
      const input = { id: 'mic', name: 'Host', deviceId: 'mic', volume: 100, busesMore: '', fx: { vst: [eq] } };
      hasInputs(input);
      commands.audio_input_fx = ({ fx }) => {
        sent.push(structuredClone(fx.vst));
        input.fx = { vst: fx.vst.map((slot, i) => ({ ...slot, state: slot.state.split(':')[0] || '#' + (i + 1) })) };
        if (fx.vst[1]) input.fx.vst[1].error = 'cannot load';
        return commands.mixer_get();
      };
      commands.audio_devices = () => [{ id: 'mic', name: 'Microphone' }];
      commands.vst_installed = () => [{ name: 'Reverb', path: '/vst/Reverb.vst3' }];
      commands.vst_states = () => [{ id: 1, name: 'EQ', state: 'QUJD' }];
      const closed = openAudioInput(structuredClone(input)), rows = () => $('aiPlugins').querySelectorAll('li');
      const add = $('aiPlugins').querySelector('select');
      await until('the installed ones', () => [...add.options].some(option => option.text === 'Reverb'));
      add.value = '/vst/Reverb.vst3';
      add.dispatchEvent(new Event('change'));
      await until('the reason', () => rows()[1]?.textContent.includes('cannot load'));
      rows()[0].querySelector('input').click();
      await until('it is off', () => sent.at(-1)[0].bypass);
      rows()[0].querySelector('button:last-child').click();
      await until('it is gone', () => sent.at(-1).length === 1);
      same(sent.at(-1)[0].state, '#2');
      $('dlgAudioIn').close('cancel');
      await closed;
      same(sent.at(-1), [{ ...eq, state: '#1:QUJD' }]);
      for (const name of ['audio_devices', 'audio_input_fx', 'vst_installed', 'vst_states']) delete commands[name];
    },
    async 'a guest is invited, however the relay was typed'() {
      commands.call_info = () => ({ server: 'https://calls.example', turnUrl: '' });
      for (const [typed, sent] of [
        [' relay.example:3478 ', 'turn:relay.example:3478'], ['Turns:relay.example', 'turns:relay.example'],
        ['turn:relay.example?transport=tcp', 'turn:relay.example?transport=tcp'], ['https://relay.example', 'https://relay.example'], ['', ''],
      ]) {
        standIn.calls.length = 0;
        const closed = openCallDialog();
        await pause(20);
        $('callTurn').value = typed;
        $('dlgCallOk').click();
        await closed;
        same(standIn.calls.find(([name]) => name === 'call_set_turn')[1].url, sent);
      }
      const closed = openCallDialog(), link = $('callGuest').value.split('/').pop();
      standIn.fail.call_set_turn = 'no relay';
      $('dlgCallOk').click();
      await until('the reason in the dialog', () => $('dlgCall').open && $('toast').textContent === 'no relay');
      delete standIn.fail.call_set_turn;
      $('dlgCallOk').click();
      await closed;
      same(standIn.calls.findLast(([name]) => name === 'call_create')[1].room, link);
      delete commands.call_info;
    },
    async 'the ducking lowers, whether a minus was typed or not'() {
      hasInputs();
      commands.mixer_duck = commands.mixer_get;
      openDuck();
      for (const [id, value] of [['duckAmount', 15], ['duckThreshold', -30.5], ['duckRelease', 9e9]]) $(id).value = value;
      $('dlgDuckOk').click();
      const sent = () => standIn.calls.find(([name]) => name === 'mixer_duck')?.[1].duck;
      await until('the settings', sent);
      same([sent().amountDb, sent().thresholdDb, sent().releaseMs], [-15, -30.5, 5000]);
    },
    async 'a stream key that is typed while the stream ends stays in its field'() {
      world.cast.streams = [{ enabled: true, name: 'Main', service: 'custom', url: 'rtmp://a/b', key: '', quality: world.cast.recorders[0].quality }];
      let end = null;
      commands.cast_stream_one = () => new Promise(done => { end = done; });
      await openCast('stream');
      $('dstStart').click();
      await until('the request', () => end);
      $('dstKey').value = 'new';
      end(commands.cast_record({ on: false }));
      await pause(50);
      $('dlgCastStream').close('ok');
      await until('the key', () => world.cast.streams[0].key);
      same(world.cast.streams[0].key, 'new');
      world.cast.streams = [];
    },
    async 'START begins one stream at its own rate, and STOP stores nothing'() {
      world.cast.streams = [{ enabled: false, name: 'Main', service: 'custom', url: 'rtmp://a/b', key: '', quality: { ...world.cast.recorders[0].quality, fps: 60 } }];
      const stream = { id: 'stream:0', kind: 'stream', name: 'Main', state: 'live', kbps: 0, bytes: 0 };
      commands.cast_stream_one = ({ on }) => ({ running: on, inputs: [], outputs: on ? [stream] : [] });
      const sent = name => standIn.calls.filter(([called]) => called === name).length;
      await openCast('stream');
      $('dstStart').click();
      $('dstStart').click();
      await until('the stream', () => $('dstStart').textContent === 'STOP');
      same([sent('cast_stream_one'), world.cast.fps], [1, 60]);
      $('dstStart').click();
      await until('its end', () => $('dstStart').textContent === 'START');
      same(sent('cast_set'), 1);
      $('dlgCastStream').close('cancel');
      Object.assign(world.cast, { streams: [], fps: 30 });
    },
    async 'edits of the first recording outlast the late answer to an earlier dialog'() {
      const { cast_set } = commands;
      let answer = null;
      commands.cast_set = () => new Promise(done => { answer = done; });
      await openCast('ndi');
      $('dlgCastNdi').close('ok');
      await until('the request', () => answer);
      commands.cast_set = cast_set;
      await openCast('rec');
      $('recPattern').value = 'Doors';
      $('recTabs').children[1].click();
      answer(commands.cast_get());
      await pause(20);
      $('dlgCastRec').close('ok');
      await until('the new name', () => world.cast.recorders[0].namePattern === 'Doors');
    },
    async 'a camera is added once the cameras are there, by the name that was typed and with its microphone'() {
      const { list } = ZunoCam, sounds = hasMicrophones('Desk', 'HD Webcam Mono');
      let find = null;
      ZunoCam.list = () => new Promise(done => { find = done; });
      openAddInput();
      $('addChoices').querySelector('[data-add=addCamera]').click();
      $('camName').value = 'Stage left';
      $('dlgCameraOk').click();
      same($('dlgCamera').open, true);
      find([{ deviceId: 'x', label: 'HD Webcam' }]);
      await until('the camera', () => !$('dlgCameraOk').disabled);
      $('dlgCameraOk').click();
      const added = () => standIn.calls.find(([name]) => name === 'add_camera')?.[1];
      await until('the input', added);
      same([added().label, added().name, added().audio], ['HD Webcam', 'Stage left', 'HD Webcam Mono']);
      ZunoCam.list = list;
      sounds.end();
    },
    async 'a recorded camera gets its microphone back, also one that comes later than the picture'() {
      const { attach } = ZunoCam, picture = document.createElement('canvas');
      picture.getContext('2d');
      const sounds = hasMicrophones();
      ZunoCam.attach = player => {
        player.srcObject = picture.captureStream(10);
        player.play();
      };
      const drawing = setInterval(() => picture.getContext('2d').fillRect(0, 0, 9, 9), 50);
      commands.iso_cam = () => ({ type: 'camera', audio: 'Desk' });
      const films = () => standIn.calls.filter(([name, { msg }]) => name === 'ui_log' && msg.startsWith('ISO camera format'))
        .map(([, { msg }]) => msg.endsWith('+ sound'));
      standIn.emit('iso', { on: true, cams: ['stage'] });
      await until('a film', () => films().length === 1);
      sounds.names = ['Desk'];
      await until('its sound', () => films().length === 2);
      sounds.open.getTracks()[0].stop();
      await until('its sound again', () => films().length === 3);
      standIn.emit('iso', { on: false, cams: [] });
      await until('the end', () => !sounds.open.active);
      same(films(), [false, true, true]);
      clearInterval(drawing);
      ZunoCam.attach = attach;
      sounds.end();
    },
    async 'the list of scripts stays under the mouse while one of them logs'() {
      world.show.scripts = ['Doors', 'Break'].map(name => ({ name, code: '' }));
      standIn.sendShow();
      const closed = openScripts();
      startScript('Doors');
      await until('the run', () => $('scriptList').textContent.includes('● Doors'));
      const button = $('scriptList').querySelector('button'), frame = document.querySelector('iframe[sandbox=allow-scripts]');
      dispatchEvent(new MessageEvent('message', { source: frame.contentWindow, data: { kind: 'log', text: 'open' } }));
      await until('the line', () => $('scriptLog').textContent.includes('[Doors] open'));
      same(button.isConnected, true);
      stopScript('Doors');
      $('dlgScripts').close('cancel');
      await closed;
    },
    async 'the question before an input is removed says what is lost, and what stays on air'() {
      const title = standIn.makeCue('Canva', 'Name', '', { title: { template: 'lower3', title: 'A' }, pageVersion: 1 });
      overlay(title);
      const question = async cue => {
        const answer = removeCue(cue);
        await until('the question', () => $('dlgConfirm').open);
        const text = $('confirmText').textContent;
        $('dlgConfirm').close('cancel');
        await answer;
        return ['file itself', 'no file', 'stays on air'].map(part => text.includes(part));
      };
      same(await question(title), [false, true, true]);
      same(await question(S.show.cues[0]), [true, false, false]);
    },
    async 'the question before the program ends names highlights that go with it'() {
      const question = async (film, ...events) => {
        standIn.emit('replay', { running: false, inputs: [], cams: [], events, export: film });
        standIn.emit('confirm-exit');
        await until('the question', () => $('dlgConfirm').open);
        const text = $('confirmText').textContent;
        $('dlgConfirm').close('cancel');
        return ['being exported', 'not exported'].map(part => text.includes(part));
      };
      same(await question({ running: true }, { star: true, exported: false }), [true, false]);
      same(await question({ running: false }, { star: true, exported: true }, { star: true, exported: false }), [false, true]);
      same(await question({ running: false }, { star: true, exported: true }, { star: false, exported: false }), [false, false]);
    },
    async 'sends speak up when something is wrong, and say what they lack'() {
      const send = { kind: 'ndiSend', name: 'Zuno Main', state: 'live', error: null, connections: 0, kbps: 0, bytes: 0 };
      const report = changes => standIn.emit('cast', { running: true, inputs: [], outputs: [{ ...send, ...changes }] });
      report({});
      await pause(50);
      same([$('castInfo').textContent, $('btnNdi').classList.contains('on')], ['', false]);
      report({ state: 'error', error: 'no library' });
      await until('the fault', () => $('castInfo').textContent === 'Zuno Main: no library');
      report({ kind: 'recording', state: 'reconnecting', error: 'one copy stopped' });
      await until('the lost copy', () => $('castInfo').textContent.endsWith(' · one copy stopped'));
      report({ kind: 'ndi', connections: 2 });
      await until('the receivers', () => $('castInfo').textContent === 'NDI 2 receiver(s)' && $('btnNdi').matches('.on'));

      const view = commands.cast_get;
      commands.cast_get = () => ({ ...view(), ndi: 'install libndi.so.6' });
      openSettings();
      setTab('outputs');
      outDraft[0].open = true;
      outDraft[0].settings.ndi = true;
      renderOutRows();
      const says = text => $('outRows').textContent.includes(text);
      await until('what is missing', () => says('install libndi.so.6') && says('driver too old'));
      $('outSize').value = '1280x720';
      const fade = $('outRows').querySelector('.ms');
      fade.value = 320;
      fade.dispatchEvent(new Event('change'));
      $('setPptHang').value = '';
      setTab('remote');
      $('dlgSettingsOk').click();
      await until('the last setting', () => standIn.calls.some(([name]) => name === 'set_recovery'));
      const sent = name => standIn.calls.find(([called]) => called === name)[1];
      const { ndi, fadeMs } = sent('set_output').settings;
      same([ndi, fadeMs, sent('set_output_size'), sent('set_recovery').hangSecs], [true, 320, { width: 1280, height: 720, fps: 30 }, 8]);
      commands.cast_get = view;
    },
  };

  await standIn.run(tests);
})();
