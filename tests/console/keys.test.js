// Whose a key press is: an open dialog's, a field's or the show's.
(async () => {
  const { pause, until, same } = standIn;
  const [output] = standIn.world.outputs;
  // Time passes when the test says so: on a busy machine half a second is soon over.
  let now = performance.now();
  performance.now = () => now;
  const press = (code, more = {}) => {
    const event = new KeyboardEvent('keydown', { key: code, code, bubbles: true, cancelable: true, ...more });
    Object.defineProperty(event, 'timeStamp', { value: now });
    return document.dispatchEvent(event);
  };
  const commands = () => standIn.calls.filter(([name]) => name === 'command').map(([, args]) => args.cmd);
  const released = async () => {
    await pause(50);
    return S.outputs[0].released;
  };
  const leaveDialogs = () => {
    for (const code of ['Escape', 'Escape', 'Escape']) {
      press(code);
      openDialogs().pop()?.close('cancel');  // as the browser does it
    }
  };
  const tests = {
    async 'the key that closed a dialog does nothing in the show, until it rests'() {
      openSettings();
      press('Enter');
      $('dlgSettings').close('cancel');
      for (let times = 0; times < 4; times++) {
        now += 200;
        press('Enter');
      }
      press('KeyB');
      same(commands(), ['Black']);
      now += 700;
      press('Enter', { repeat: true });
      same(commands(), ['Black'], 'held since then');
      now += 700;
      press('Enter');
      same(commands(), ['Black', 'Take']);
    },
    async 'nor does it save the dialog below'() {
      openSettings();
      const asked = removeCue(S.show.cues[0]);
      await until('the question', () => $('dlgConfirm').open);
      press('Enter');
      $('dlgConfirm').close('cancel');
      await asked;
      now += 200;
      same(press('Enter'), false, 'the browser hears of it');
      now += 700;
      same(press('Enter'), true);
      $('dlgSettings').close('cancel');
      now += 2000;
    },
    async 'a dialog closed with the mouse keeps no key'() {
      openSettings();
      press('Enter');
      document.body.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
      $('dlgSettings').close('cancel');
      press('Enter');
      same(commands(), ['Take']);
    },
    async 'what is typed on after a field has given the keyboard away does nothing in the show'() {
      $('jumpInput').focus();
      press('Digit5');
      now += 2000;
      $('jumpInput').blur();
      for (const code of ['Enter', 'KeyB', 'Enter']) {
        now += 300;
        press(code);
      }
      same(commands(), []);
      now += 700;
      press('KeyB');
      same(commands(), ['Black']);
    },
    async 'Enter and Escape rest after a file dialog, also before the page hears what was chosen'() {
      document.body.setAttribute('picking', '');
      await pause(0);
      dispatchEvent(new Event('focus'));
      press('Escape');
      document.body.removeAttribute('picking');
      await pause(0);
      now += 300;
      press('Escape');
      press('Enter');
      same(commands(), []);
      now += 700;
      press('Enter');
      same(commands(), ['Take']);
    },
    async 'Escapes that leave dialogs and menus release no screen, unless its picture covers the console'() {
      openSettings();
      openCueMenu(S.show.cues[0], 0, 10, 10);
      leaveDialogs();
      same([await released(), commands()], [false, []]);

      output.sameScreen = true;
      standIn.sendOutputs();
      openSettings();
      leaveDialogs();
      same(await released(), true);
      output.sameScreen = false;
      standIn.commands.set_outputs_released({ on: false });
    },
    async 'a key pressed in another window is the show\'s, wherever the cursor was left in this one'() {
      $('jumpInput').focus();
      standIn.emit('key', { key: 'b', code: 'KeyB' });
      same(commands(), ['Black']);
      $('jumpInput').blur();
    },
    async 'the speaker steps Program behind a dialog, unless that scrolls'() {
      S.engine.program ??= {};
      const asked = removeCue(S.show.cues[0]);
      await until('the question', () => $('dlgConfirm').open);
      for (const code of ['PageDown', 'ArrowRight', 'KeyB', 'PageUp']) press(code);
      same(commands(), ['NextStep', 'PrevStep']);
      $('confirmText').textContent = 'long\n'.repeat(200);
      press('PageDown');
      same(commands().length, 2);
      same($('toast').textContent.includes('Page Down'), true, 'the notice');
      const body = $('dlgConfirm').querySelector('.body');
      body.scrollTop = body.scrollHeight;
      press('PageDown', { repeat: true });
      same(commands().length, 2, 'held since it scrolled');
      press('PageDown');
      same(commands().length, 3, 'nothing is left to scroll');
      $('dlgConfirm').close('cancel');
      await asked;
    },
    async 'a key that has a use is not given away'() {
      openSettings();
      setTab('keys');
      $('btnAddShortcut').click();
      const key = () => $('shortRows').querySelector('button');
      key().click();
      for (const [code, more, use] of [
        ['KeyB', {}, 'BLACK'], ['KeyS', { ctrlKey: true }, 'Save the show'], ['Digit1', { ctrlKey: true }, 'Screen 1'],
        ['KeyF', { ctrlKey: true, shiftKey: true }, 'FULLSCREEN'],
      ]) {
        press(code, more);
        same([key().textContent.endsWith('belongs to ' + use), key().className], [true, 'learning'], key().textContent);
      }
      press('KeyQ');
      same([key().textContent, key().className], ['Q', '']);

      const learn = $('keyRows').querySelector('[data-learn=Hold]');
      learn.click();
      press('KeyQ');
      press('KeyX');
      $('dlgSettings').close('ok');
      await until('the keys', () => standIn.calls.some(([name]) => name === 'set_hotkeys'));
      same(S.settings.hotkeys.Hold, ['KeyH', 'KeyX']);
    },
    async 'the default keys leave a shortcut of the show its own'() {
      S.show.shortcuts = [{ key: 'KeyB', function: 'CutDirect', input: '1', value: '' }];
      openSettings();
      $('keysReset').click();
      await until('the keys', () => standIn.calls.some(([name]) => name === 'set_hotkeys'));
      same([S.settings.hotkeys.Black, $('toast').textContent], [['Period'], 'B belongs to CutDirect']);
      $('dlgSettings').close('cancel');
      S.show.shortcuts = [];
    },
    async 'keys of controllers are learned, and do nothing else meanwhile'() {
      S.show.activators = S.show.shortcuts = [];
      openSettings();
      setTab('keys');
      await until('the controllers', () => !$('controllers').hidden);
      same($('controllers').textContent, 'Connected: Stream Deck MK.2 (15 keys), X-keys (PID 0405)');
      const quiet = () => standIn.calls.filter(([name]) => name === 'learn_key').map(([, { on }]) => on);
      const button = rows => $(rows).rows[0].querySelector('button');
      standIn.calls.length = 0;
      $('btnAddActivator').click();
      $('btnAddShortcut').click();
      button('shortRows').click();
      button('actRows').click();
      same(button('shortRows').className, '', 'one key at a time');
      press('KeyZ');  // a keyboard has no lights
      same(button('actRows').textContent, 'Press a MIDI button…');
      standIn.emit('midi', { key: 'midi:note:0:60', value: 100 });
      standIn.emit('midi', { key: 'sd:1', value: 127 });
      same(button('actRows').textContent, 'MIDI Note 60 · ch 1');
      button('shortRows').click();
      standIn.emit('midi', { key: 'sd:2', value: 127 });
      same(button('shortRows').textContent, 'Stream Deck 2');
      same(quiet(), [true, false, true, false, true, false]);
      button('actRows').click();
      $('dlgSettings').close('ok');
      await until('the activators', () => standIn.calls.some(([name]) => name === 'activators_set'));
      same(quiet().at(-1), false);
      const [, { activators }] = standIn.calls.find(([name]) => name === 'activators_set');
      same(activators, [{ key: 'midi:note:0:60', event: 'InputProgram', input: S.show.cues[0].id, value: '' }]);
    },
  };

  await standIn.run(tests);
})();
