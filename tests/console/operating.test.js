// What the operator does on the stage and in the input list, against the stand-in.
(async () => {
  const { pause, until, same } = standIn;
  const asked = name => standIn.calls.filter(([called]) => called === name).map(([, args]) => args);
  const press = (key, code, more = {}) =>
    document.dispatchEvent(new KeyboardEvent('keydown', { key, code, bubbles: true, cancelable: true, ...more }));
  const tile = i => document.querySelector(`#cueList .tile[data-id="${S.show.cues[i].id}"]`);
  const tests = {
    async 'a click loads into Preview, GO and CUT take it'() {
      tile(0).click();
      await until('Preview', () => S.engine.preview?.cue.id === S.show.cues[0].id);
      tile(2).querySelector('.tcut').click();
      await until('Program', () => S.engine.program?.cue.id === S.show.cues[2].id);
      same(asked('command').pop(), { ch: 0, cmd: 'Take', transition: 'Cut', cueId: S.show.cues[2].id, index: null, position: null });
      same([tile(2).classList.contains('pgm'), tile(0).classList.contains('pvw')], [true, false]);
    },
    async 'CUT is not lost while another request runs'() {
      tile(0).click();
      await until('Preview', previewReady);
      standIn.sendEngine(1);
      $('btnCut').click();
      await until('Program', () => S.engine.program?.cue.id === S.show.cues[0].id);
    },
    async 'what follows the TAKE of a film does not overtake it'() {
      const film = S.show.cues.findIndex(cue => cue.kind === 'Video' && !cue.list);
      tile(film).click();
      await until('Preview', () => previewReady() && previewPlayer());
      standIn.calls.length = 0;
      $('btnCut').click();
      press('PageDown', 'PageDown');
      tile(0).click();
      same(
        standIn.calls.map(([name, args]) => args.cmd ?? name),
        ['video_ctl', 'Take', 'NextStep', 'select_preview'],
      );
    },
    async 'a film begins where it stands in Preview, but not behind its end'() {
      const film = standIn.world.show.cues.find(cue => cue.kind === 'Video' && !cue.list);
      Object.assign(film, { markIn: 5, markOut: 30 });
      await call('select_preview', { ch: 0, id: film.id });
      await until('Preview', () => S.engine.preview?.cue.markOut === 30 && previewPlayer());
      const player = previewPlayer(), begun = at => {
        Object.defineProperties(player, { duration: { value: 60 }, currentTime: { value: at, configurable: true } });
        call('command', { ch: 0, cmd: 'Take' });
        return asked('video_ctl').pop().op.t;
      };
      same([begun(20), begun(35)], [20, 5]);
      Object.assign(film, { markIn: 0, markOut: 0 });
      await pause(50);
    },
    async 'the program knows where a film was paused in Preview, and where it is mixed in from'() {
      tile(S.show.cues.findIndex(cue => cue.kind === 'Video')).click();
      await until('Preview', () => previewReady() && previewPlayer());
      Object.defineProperties(previewPlayer(), { paused: { value: false }, duration: { value: 60 }, currentTime: { value: 12 } });
      standIn.calls.length = 0;
      $('pvwPlay').click();
      standIn.emit('tbar-set', { pos: 50 });
      same(standIn.calls.map(([, args]) => args.op?.t ?? args.phase), [12, 12, 'begin', 'pos']);
      standIn.emit('tbar-set', { pos: 0 });
    },
    async 'CUT on the tile of a film list takes the film that Preview shows'() {
      const i = S.show.cues.findIndex(cue => cue.kind === 'Video'), film = standIn.world.show.cues[i];
      film.list = { files: ['/show/1.mp4', '/show/2.mp4'], intervalS: 0, shuffle: false };
      await call('select_preview', { ch: 0, id: film.id });
      await call('preview_goto', { ch: 0, index: 2 });
      await until('Preview', () => S.engine.preview?.info.itemIndex === 2 && previewPlayer());
      tile(i).querySelector('.tcut').click();
      same(asked('command').pop().index, 2);
      delete film.list;
    },
    async 'an input chosen and taken at once does not begin where the film before it stood'() {
      const film = S.show.cues.findIndex(cue => cue.kind === 'Video' && !cue.list);
      tile(film).click();
      await until('Preview', () => previewReady() && previewPlayer());
      standIn.calls.length = 0;
      tile(0).click();
      $('btnCut').click();
      same(standIn.calls.map(([name, args]) => args.cmd ?? name), ['select_preview', 'Take']);
    },
    async 'Take, BLACK and FULLSCREEN are never repeated by a held key, Next is'() {
      press('Enter', 'Enter', { repeat: true });
      press('b', 'KeyB', { repeat: true });
      press('F', 'KeyF', { ctrlKey: true, shiftKey: true, repeat: true });
      press('PageDown', 'PageDown', { repeat: true });
      press('PageDown', 'PageDown', { repeat: true });
      await pause(50);
      same(asked('command').map(args => args.cmd), ['NextStep', 'NextStep']);
      same(asked('set_outputs_released'), [], 'FULLSCREEN');
    },
    async 'the T-bar springs back when nothing is ready'() {
      standIn.world.channels[0].preview = null;
      standIn.sendEngine();
      standIn.emit('tbar-set', { pos: 40 });
      await pause(50);
      same([asked('tbar'), $('tbar').getAttribute('aria-valuenow')], [[], '0']);
    },
    async 'the T-bar takes once at its end, and lets go of a take that was refused'() {
      tile(0).click();
      await until('Preview', previewReady);
      standIn.emit('tbar-set', { pos: 50 });
      same($('tbar').getAttribute('aria-valuenow'), '50');
      standIn.emit('tbar-set', { pos: 100 });
      standIn.emit('tbar-set', { pos: 100 });
      standIn.emit('tbar-set', { pos: 30 });
      await until('Program', () => S.engine.program?.cue.id === S.show.cues[0].id);
      await until('the bar at 0', () => $('tbar').getAttribute('aria-valuenow') === '0');
      same(asked('command').length, 1, 'takes');
      same(asked('tbar').map(args => [args.phase, args.pos]), [['begin', 0], ['pos', 0.5], ['pos', 1]]);

      standIn.world.refuseTake = true;
      tile(5).click();
      await until('Preview', () => S.engine.preview?.cue.id === S.show.cues[5].id);
      standIn.emit('tbar-set', { pos: 100 });
      await until('the cancel', () => asked('tbar').some(args => args.phase === 'cancel'));
      standIn.world.refuseTake = false;
    },
    async 'a picture that was mixed in stays while its source opens, and goes when the take is called off'() {
      const [channel] = standIn.world.channels, cancelled = () => asked('tbar').some(args => args.phase === 'cancel');
      standIn.world.refuseTake = true;
      tile(2).click();
      await until('Preview', () => previewReady() && S.engine.preview.cue.id === S.show.cues[2].id);
      channel.coming = S.show.cues[2].id;
      for (const pos of [0, 100]) standIn.emit('tbar-set', { pos });
      await until('the notice', () => !$('chipPending').hidden);
      await pause(2500);  // a take that was refused is given up after 2 s
      same(cancelled(), false);
      delete channel.coming;
      standIn.sendEngine();
      await until('the cancel', cancelled);
      same($('chipPending').hidden, true);
      standIn.world.refuseTake = false;
    },
    async 'a bar moved again right after its end leaves no mix on air'() {
      tile(0).click();
      await until('Preview', () => previewReady() && S.engine.preview.cue.id === S.show.cues[0].id);
      for (const pos of [100, 0, 50]) standIn.emit('tbar-set', { pos });
      await pause(400);  // the bar springs back after 250 ms
      const mixed = asked('tbar').pop().phase !== 'cancel';
      same(tbar.active, mixed, 'the bar stands for the mix');
      standIn.emit('tbar-set', { pos: 0 });
    },
    async 'a fader that has taken a picture moves nothing until it was at 0'() {
      tile(2).click();
      await until('Preview', () => previewReady() && S.engine.preview.cue.id === S.show.cues[2].id);
      const move = (...places) => places.forEach(pos => standIn.emit('tbar-set', { pos, fader: 'midi:cc:0:7' }));
      move(99);  // where the last show left it
      same(asked('tbar'), []);
      move(0, 50, 100);
      await until('Program', () => S.engine.program.cue.id === S.show.cues[2].id);
      await until('the bar at 0', () => $('tbar').getAttribute('aria-valuenow') === '0');
      standIn.calls.length = 0;
      move(99, 40, 1);
      await pause(50);
      same(asked('tbar'), []);
      move(0, 1);
      await until('the next mix', () => asked('tbar').length);
      move(0);
    },
    async 'a key that is held on the T-bar takes once'() {
      tile(0).click();
      await until('Preview', () => previewReady() && S.engine.preview.cue.id === S.show.cues[0].id);
      const end = repeat => $('tbar').dispatchEvent(new KeyboardEvent('keydown', { key: 'End', code: 'End', repeat }));
      end(false);
      await until('the bar at 0 and the old picture in Preview', () => tbar.value === 0 && previewReady());
      end(true);
      same(asked('command').length, 1);
    },
    async 'a bar that is moved hundreds of times a second sends no more than arrives'() {
      for (let i = 1; i <= 200; ++i) standIn.emit('tbar-set', { pos: i / 4 });
      await until('the last place', () => asked('tbar').pop()?.pos === 0.5);
      same(asked('tbar').length < 5, true, asked('tbar').length);
      standIn.emit('tbar-set', { pos: 0 });
    },
    async 'an error stays with Program until something else is on air'() {
      const [channel] = standIn.world.channels, onAir = i => {
        channel.program = standIn.busOf(S.show.cues[i]);
        standIn.sendEngine();
        return pause(50).then(() => $('pgmMsg').textContent);
      };
      await onAir(0);
      channel.lastError = 'no such file';
      same([await onAir(0), await onAir(2), await onAir(0)], ['no such file', '', '']);
      channel.lastError = null;
    },
    async 'overlay buttons name the slot, the side and the input'() {
      tile(0).querySelector('.tovl[data-slot="4"]').click();
      tile(0)
        .querySelector('.tovl[data-slot="4"]')
        .dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }));
      await pause(50);
      same(asked('overlay_toggle').map(args => [args.slot, args.preview]), [[4, false], [4, true]]);
      same(tile(0).querySelector('.tovl[data-slot="4"]').className, 'tovl pgm pvw');
      same(tile(1).querySelector('.tovl[data-slot="4"]').className, 'tovl used');
    },
    async 'Preview has the shape and the filling of its screen, and what lies over it stays in place'() {
      const { world } = standIn, output = world.outputs[0], { settings } = output;
      selectChannel(0);
      await call('select_preview', { ch: 0, id: S.show.cues[0].id });
      output.overlaysPvw[0] = { cueId: S.show.cues[4].id, name: 'Alerts', kind: 'web', src: 'about:blank', layout: null };
      const box = node => node.getBoundingClientRect(), shape = node => (box(node).width / box(node).height).toFixed(2);
      const edges = node => ['left', 'top', 'right', 'bottom'].map(edge => Math.round(box(node)[edge]));
      const seen = () => [shape($('pvwScreen')), getComputedStyle($('pvwScreen').querySelector('img')).objectFit, shape($('pgmScreen'))];
      const page = () => $('pvwOverlays').querySelector('iframe');
      for (const [aspect, fit, ...wanted] of [['R9x16', 'Fill', '0.56', 'cover'], ['Full', 'Fit', '3.00', 'contain'], ['R16x9', 'Fit', '1.78', 'contain']]) {
        Object.assign(output, { settings: { ...settings, aspect, fit }, rect: [0, 0, 1920, 640] });
        standIn.sendOutputs();
        await until(aspect, () => page() && shape($('pvwScreen')) === wanted[0]);
        same([seen(), edges(page())], [[...wanted, '1.78'], edges($('pvwScreen'))]);
      }
      const before = box(page()).width;
      document.querySelector('.stage').style.height = '200px';
      await until('a smaller picture', () => box(page()).width < before);
      same(edges(page()), edges($('pvwScreen')));
      document.querySelector('.stage').style.height = '';
      Object.assign(output, { settings, rect: [0, 0, 1920, 1080] });
      output.overlaysPvw[0] = null;
      standIn.sendOutputs();
    },
    async 'an input on Program of any screen cannot be removed'() {
      await call('add_output');
      standIn.world.channels[1].program = standIn.busOf(S.show.cues[3]);
      standIn.sendEngine();
      await removeCue(S.show.cues[3]);
      same([asked('remove_cue'), $('dlgConfirm').open], [[], false]);
      same(tile(3).querySelector('.onair').textContent, 'S2');
    },
    async 'a film begins where it stands, whatever was just chosen for another screen'() {
      const { commands } = standIn, { select_preview } = commands;
      const film = S.show.cues.findIndex(cue => cue.kind === 'Video' && !cue.list);
      selectChannel(0);
      tile(film).click();
      await until('Preview', () => previewReady() && previewPlayer());
      commands.select_preview = () => null;  // it takes a while
      selectChannel(1);
      tile(0).click();
      selectChannel(0);
      await until('Preview', () => previewReady() && previewPlayer());
      standIn.calls.length = 0;
      $('btnCut').click();
      same(standIn.calls.map(([name, args]) => args.cmd ?? name), ['video_ctl', 'Take']);
      commands.select_preview = select_preview;
    },
    async 'a fader that was left half way on one screen mixes nothing on another, and goes on there'() {
      const move = pos => standIn.emit('tbar-set', { pos, fader: 'midi:cc:0:7' });
      for (const channel of standIn.world.channels) channel.preview = standIn.busOf(S.show.cues[0]);
      standIn.sendEngine();
      await until('Preview', previewReady);
      move(0);
      move(50);
      selectChannel(1);
      move(49);
      same(asked('tbar').filter(({ ch }) => ch === 1), []);
      selectChannel(0);
      move(48);
      same($('tbar').getAttribute('aria-valuenow'), '48');
      move(0);
    },
    async 'removing a screen keeps the right one selected, also for a key that is pressed meanwhile'() {
      const { commands } = standIn, { remove_output } = commands;
      commands.remove_output = args => {
        press('PageDown', 'PageDown');
        return remove_output(args);
      };
      for (const gone of [1, 0]) {
        await call('add_output');
        await until('three screens', () => S.outputs.length === 3);
        selectChannel(2);
        const removed = removeOutput(gone);
        $('dlgConfirm').close('ok');
        same([await removed, S.active, S.outputs.length, asked('command').pop().ch], [true, 1, 2, 1]);
      }
      commands.remove_output = remove_output;
    },
    async 'a screen that is slow to go takes no other with it when it is removed twice'() {
      const { commands } = standIn, { remove_output } = commands, labels = () => S.outputs.map(output => output.label);
      for (let i = 0; i < 3; i++) await call('add_output');
      await until('five screens', () => S.outputs.length === 5);
      const [first, , second, , third] = labels();
      const removals = [];
      let go = null;
      const slow = new Promise(done => { go = done; });
      commands.remove_output = args => slow.then(() => remove_output(args));
      for (const ch of [1, 1, 3]) {
        removals.push(removeOutput(ch));
        $('dlgConfirm').close('ok');
        await new Promise(done => $('dlgConfirm').addEventListener('close', done, { once: true }));
      }
      go();
      same([await Promise.all(removals), labels()], [[true, true, true], [first, second, third]]);
      commands.remove_output = remove_output;
      await commands.remove_output({ ch: 2 });
    },
    async 'the web page in Preview gives the keyboard back when another screen is selected'() {
      selectChannel(0);
      for (const channel of standIn.world.channels) channel.preview = standIn.busOf(S.show.cues[4]);
      standIn.sendEngine();
      await until('the page', () => !$('pvwWeb').hidden);
      $('webInteract').click();
      same($('webInteract').classList.contains('on'), true);
      selectChannel(1);
      same([asked('web_interact'), $('webInteract').classList.contains('on')], [[{ ch: 0, on: true }, { ch: 0, on: false }], false]);
    },
    async 'a camera that was away is seen again in Preview and on its tile'() {
      const i = S.show.cues.findIndex(cue => cue.kind === 'Camera'), canvas = document.createElement('canvas');
      let there = false;
      const getUserMedia = async () => {
        if (!there) throw new Error('unplugged');
        return canvas.captureStream();
      };
      Object.defineProperty(navigator, 'mediaDevices', { value: { getUserMedia, enumerateDevices: async () => [] } });
      const drawing = setInterval(() => canvas.getContext('2d').fillRect(0, 0, 9, 9), 20);
      standIn.world.show.cues[i].source = 'Balcony';
      standIn.sendShow();
      selectChannel(0);
      await call('select_preview', { ch: 0, id: S.show.cues[i].id });
      const seen = () => [$('pvwScreen'), tile(i).querySelector('.picture')].map(place => {
        const video = place.querySelector('video');
        return Boolean(video && !video.hidden && !place.querySelector('.empty, .fallback'));
      }).join();
      await until('both notes', () => seen() === 'false,false');
      there = true;
      await until('both pictures', () => seen() === 'true,true');
      clearInterval(drawing);
    },
    async 'the input that was chosen for a screen stays chosen until it is shown'() {
      $('btnFsMenu').click();
      const last = S.show.cues.at(-1).id;
      $('fsInput').value = last;
      standIn.sendEngine();
      $('fsSource').querySelector('[value=input]').click();
      same(asked('set_screen_source').pop().cueId, last);
      $('fsSource').querySelector('[value=program]').click();
      $('btnFsMenu').click();
    },
    async 'another show is not opened over changes that were not saved'() {
      const { world, commands, sendShow } = standIn;
      const asks = async () => {
        const opened = showActions.open();
        await pause(50);
        const asking = $('dlgConfirm').open;
        $('dlgConfirm').close('cancel');
        await opened;
        return asking;
      };
      const write = code => {
        world.show.scripts = [{ name: 'Doors', code }];
        sendShow();
        return null;
      };
      standIn.picked = ['/other.zushow'];
      write('');
      await showActions.save();
      const saved = await asks();
      write('1');
      const changed = await asks();
      commands.save_show = () => write('2');  // while a slow drive writes
      await showActions.save();
      same([saved, changed, await asks()], [false, true, true]);
      delete commands.save_show;
      delete world.show.scripts;
      sendShow();
    },
    async 'each new monitor is offered once'() {
      const plugIn = device => {
        for (const output of standIn.world.outputs) {
          output.monitors = [...output.monitors, { device, x: 0, y: 0, w: 1280, h: 720, primary: false }];
          output.settings.windowW = 0;
        }
      };
      plugIn('DP-3');
      const title = () => $('dlgConfirm').open && $('confirmTitle').textContent;
      showActions.new();
      await until('a question of the operator', title);
      standIn.sendOutputs();
      await pause(100);
      same(title(), TEXTS['show.new'][0]);
      $('dlgConfirm').close('cancel');
      for (const device of ['DP-3', 'DP-4']) {
        await until('the question', () => title() === TEXTS['mon.newTitle'][0] && $('confirmText').textContent.includes(device));
        if (device === 'DP-3') plugIn('DP-4');
        standIn.sendOutputs();
        await pause(20);
        $('dlgConfirm').close('cancel');
      }
      standIn.sendOutputs();
      await pause(100);
      same([$('dlgConfirm').open, asked('set_output')], [false, []]);
    },
    async 'the offer of a monitor that is pulled out again goes by itself'() {
      const { outputs } = standIn.world, before = outputs[0].monitors;
      const setMonitors = monitors => {
        for (const output of outputs) Object.assign(output, { monitors, settings: { ...output.settings, windowW: 0 } });
        standIn.sendOutputs();
      };
      setMonitors([...before, { device: 'DP-5', x: 0, y: 0, w: 1280, h: 720, primary: false }]);
      await until('the question', () => $('dlgConfirm').open && $('confirmText').textContent.includes('DP-5'));
      setMonitors(before);
      await until('no question', () => !$('dlgConfirm').open);
      same(asked('set_output'), []);
    },
    async 'whoever starts without the projector is not offered the own monitor for it'() {
      const [output] = standIn.world.outputs, { monitors, settings } = output;
      for (const count of [1, 2]) {
        knownMons = null;
        Object.assign(output, { lost: true, monitors: monitors.slice(0, count), settings: { ...settings, monitor: 'DP-9' } });
        standIn.sendOutputs();
        await pause(100);
        same([count, $('dlgConfirm').open], [count, count > 1]);
      }
      $('dlgConfirm').close('cancel');
    },
    async 'open dialogs and menus take the tiles off the screen'() {
      await until('a tile on the screen', () => JSON.parse(S.lastAnchor || '{"x":-32000}').x > -32000);
      openAddInput();
      await until('no tile', () => JSON.parse(S.lastAnchor).x === -32000);
      const { now } = Date;
      Date.now = () => now() - 25200000; // somebody sets the computer's clock back
      $('dlgAddInput').close('cancel');
      await until('the tile again', () => JSON.parse(S.lastAnchor).x > -32000);
      Date.now = now;
      const numbers = asked('set_program_anchor').map(args => args.seq);
      same(numbers, [...numbers].sort((a, b) => a - b), 'sequence');
    },
    async 'an edit of an input keeps what was changed on air meanwhile'() {
      const id = S.show.cues[1].id, edit = async (change, other) => {
        const saved = editCue(findCue(id));
        change();
        standIn.commands.update_cue({ cue: { ...findCue(id), ...other } });
        await pause(20);
        $('dlgCue').close('ok');
        await saved;
        const { displayName, volume, layout, opts } = asked('update_cue').pop().cue;
        return [displayName, volume, layout, opts];
      };
      const named = await edit(() => { $('cueName').value = 'Film'; }, { volume: 40, layout: { zoom: 2 }, opts: { tallyAddr: 7 } });
      same(named, ['Film', 40, { zoom: 2 }, { tallyAddr: 7 }]);
      const [name, , { zoom, delay }, opts] = await edit(() => {
        const field = $('layAdvanced').querySelector('[data-field=delay] + input');
        field.value = 80;
        field.dispatchEvent(new Event('change'));
        $('genClick').value = 'cut';
      }, { displayName: 'Next speaker', layout: { zoom: 3 }, opts: { tallyAddr: 8 } });
      same([name, zoom, delay, opts, asked('input_volume')], ['Next speaker', 3, 80, { tallyAddr: 8, click: 'cut' }, []]);
    },
    async 'an input is saved before its layers are edited'() {
      editCue(S.show.cues[0]);
      $('cueName').value = 'Doors open';
      $('cueLayersEdit').click();
      await until('the layers', () => $('dlgMulti').open);
      same([asked('update_cue').length, $('dlgMultiTitle').textContent.includes('Doors open')], [1, true]);
      $('dlgMulti').close('cancel');
    },
    async 'a stream that is refused stays in its dialog to be mended'() {
      standIn.fail.add_stream = 'no such address';
      const done = openStreamDialog();
      $('stType').value = 'rtsp';
      $('stUrl').value = '10.0.0.5:554';
      $('dlgStreamOk').click();
      await until('the dialog again', () => asked('add_stream').length && $('dlgStream').open);
      delete standIn.fail.add_stream;
      $('dlgStreamOk').click();
      await done;
      same([asked('add_stream').map(args => args.url), $('dlgStream').open], [['10.0.0.5:554', '10.0.0.5:554'], false]);
    },
    async 'the tile of a missing file says so, also when its name has a dash'() {
      const i = S.show.cues.findIndex(cue => cue.displayName === 'Missing logo');
      same(tile(i).querySelector('.sub').textContent, 'File not found: /show/Sponsor - logo.png');
    },
    async 'settings copied from an input without a category take the category away'() {
      const [plain, cue] = standIn.world.show.cues;
      plain.opts = {};
      cue.opts = { color: '#ef4444', hideMv: true };
      standIn.sendShow();
      editCue(S.show.cues[1]);
      $('genCopy').value = S.show.cues[0].id;
      $('genCopy').dispatchEvent(new Event('change'));
      $('dlgCueOk').click();
      await until('the edit', () => asked('update_cue').length);
      const { color, hideMv } = asked('update_cue').pop().cue.opts;
      same([color, hideMv], ['', false]);
    },
    async 'an input is saved whatever numbers stand in its fields, also out of sight'() {
      const cue = standIn.world.show.cues[0], trigger = { event: 'in', function: 'Cut', input: '', value: '', delayMs: 250 };
      Object.assign(cue, { layout: { zoom: 4, x: 2 }, triggers: [trigger] });
      standIn.sendShow();
      editCue(S.show.cues[0]);
      const delay = $('layAdvanced').querySelector('[data-field=delay] + input');
      delay.value = 84.6;
      delay.dispatchEvent(new Event('change'));
      $('dlgCueOk').click();
      await until('the edit', () => asked('update_cue').length);
      const { layout, triggers } = asked('update_cue').pop().cue;
      same([layout.zoom, layout.x, layout.delay, triggers[0].delayMs], [4, 2, 85, 250]);
    },
    async 'a layout that changes nothing is stored as none'() {
      const layout = { ...defaultLayout(), key: '#0000ff', similarity: 0.9 };
      same(storedLayout(layout), null);
      same(storedLayout({ ...layout, chroma: true }).key, '#0000ff');
    },
    async 'a key takes its own cloth and leaves what is grey'() {
      for (const [key, ...reach] of [
        ['#00ff00', '0.240', '0.048'], ['#269648', '0.137', '0.042'], ['#1f6b3a', '0.092', '0.028'], ['#2a4fa0', '0.135', '0.042'],
      ]) {
        const { similarity, smoothness } = ZunoKey.keyReach({ ...ZunoKey.DEFAULTS, key });
        same([key, similarity.toFixed(3), smoothness.toFixed(3)], [key, ...reach]);
      }
    },
    async 'a failure is shown and not logged, another fault is logged'() {
      standIn.fail.recheck = 'disk on fire';
      showActions.recheck();
      await until(
        'the notice',
        () => $('toast').textContent === 'disk on fire' && $('toast').classList.contains('show'),
      );
      dispatchEvent(
        new PromiseRejectionEvent('unhandledrejection', { promise: Promise.resolve(), reason: new Error('broken') }),
      );
      await until('the log line', () => asked('ui_log').length === 1);
      same(asked('ui_log')[0].msg, 'Promise: broken');
    },
    async 'names that hold markup stay text, secrets in addresses are masked'() {
      standIn.world.show.cues.push(
        standIn.makeCue('Image', '<img src=x onerror=alert(1)>', '/x.png'),
        standIn.makeCue('Stream', 'SRT', 'srt://host:9000?mode=caller&passphrase=verysecret1'),
        standIn.makeCue('Stream', 'Cam', 'rtsp://admin:hunter2@10.0.0.5:554/1'),
      );
      standIn.sendShow();
      LS.set('tileSize', 'list');
      renderCues();
      same($('cueList').querySelector('img'), null);
      same(/verysecret1|hunter2/.test($('cueList').innerHTML), false, 'secret in the list');
      same(shownSource('rtsp://admin:hunter2@10.0.0.5:554/1'), 'rtsp://admin:***@10.0.0.5:554/1');
      LS.set('tileSize', 'auto');
      renderCues();
    },
    async 'an input that was just added is in sight, also behind a filter'() {
      const { show } = standIn.world, before = show.cues;
      const add = (name, more = {}) => ({ ...before[0], id: crypto.randomUUID(), displayName: name, ...more });
      const inSight = async name => {
        standIn.sendShow();
        await until(name, () => $('cueList').textContent.includes(name));
        const list = $('cueList').getBoundingClientRect(), last = tile(S.show.cues.length - 1).getBoundingClientRect();
        same([last.height > 0, last.top >= list.top - 1, last.bottom <= list.bottom + 1], [true, true, true], name);
      };
      show.cues = [...before, ...Array.from({ length: 40 }, (_, i) => add('Many ' + i, { opts: { color: '#c0392b' } }))];
      standIn.sendShow();
      await until('the tiles', () => tiles.size === show.cues.length);
      $('cueList').scrollTop = 0;
      show.cues = [...show.cues, add('Late')];
      await inSight('Late');
      $('cueList').scrollTop = 0;
      $('catFilter').querySelector('.cat-chip').click();
      show.cues = [...show.cues, add('Later', { opts: {} })];
      await inSight('Later');
      show.cues = before;
      standIn.sendShow();
    },
    async 'whole rows of inputs are seen while Program keeps its size, and how many follow'() {
      const { show } = standIn.world, before = show.cues, list = $('cueList');
      const whole = () => {
        const { top, bottom } = list.getBoundingClientRect();
        const boxes = [...tiles.values()].map(one => one.getBoundingClientRect());
        const seen = boxes.filter(box => box.bottom > top + 1 && box.top < bottom - 1);
        return [seen.length, seen.filter(box => box.top < top - 1 || box.bottom > bottom + 1).length];
      };
      const follow = () => Number($('moreInputs').hidden ? 0 : $('moreInputs').textContent.split(' ')[0]);
      for (const count of [3, 12, 20, 60]) {
        show.cues = Array.from({ length: count }, (_, i) => ({ ...before[0], id: crypto.randomUUID(), displayName: 'Input ' + i }));
        standIn.sendShow();
        await until('the tiles', () => tiles.size === count);
        list.scrollTop = 0;
        await until(count + ' inputs in whole rows', () => whole()[1] === 0 && whole()[0] + follow() === count);
        await until('a Program to be judged', () => $('pgmScreen').offsetHeight >= 180);
        const seen = whole()[0];
        if ($('btnExpand').hidden) continue;
        $('btnExpand').click();
        await until('more inputs in whole rows', () => whole()[0] > seen && whole()[1] === 0);
        $('btnExpand').click();
        await until('as many as before', () => whole()[0] === seen && whole()[1] === 0);
      }
      $('moreInputs').click();
      await until('the next rows', () => list.scrollTop > 0 && whole()[1] === 0);
      show.cues = before;
      standIn.sendShow();
      await until('the show', () => tiles.size === before.length);
    },
    async 'the slide list stays where it is, and what is pressed there stays, while pictures come'() {
      const [channel] = standIn.world.channels, grid = $('thumbGrid');
      const show = made => {
        channel.preview = standIn.busOf(S.show.cues[2]);
        channel.preview.info.thumbnails = Array.from({ length: 60 }, (_, i) => (i < made ? `/cache/${i}.png` : ''));
        standIn.sendEngine();
      };
      selectChannel(0);
      show(1);
      document.querySelector('[data-view=slides]').click();
      await until('the slides', () => grid.children.length === 60);
      grid.scrollTop = grid.scrollHeight;
      const { scrollTop } = grid, { left, top } = grid.lastChild.getBoundingClientRect();
      const pressed = document.elementFromPoint(left + 40, top + 40);
      show(60);
      await until('the pictures', () => grid.lastChild.querySelector('img'));
      same([scrollTop > 0, grid.scrollTop, grid.contains(pressed)], [true, scrollTop, true]);
      document.querySelector('[data-view=inputs]').click();
    },
    async 'the language changes every text at once'() {
      $('selLang').value = 'vi';
      $('selLang').onchange({ target: $('selLang') });
      await until('Vietnamese', () => document.documentElement.lang === 'vi');
      same(
        [
          document.querySelector('[data-act=new]').textContent,
          document.querySelector('[data-act=settings]').textContent,
        ],
        ['Mới', 'Cài đặt'],
      );
      for (const [key, pair] of Object.entries(TEXTS)) {
        if (pair.length !== 2 || !pair[0] || !pair[1]) throw new Error('text missing: ' + key);
        same((pair[1].match(/\{\w+\}/g) ?? []).sort(), (pair[0].match(/\{\w+\}/g) ?? []).sort(), key);
      }
      standIn.commands.set_language({ lang: 'en' });
    },
  };

  await standIn.run(tests);
})();
