// What moves a camera in the panel or with a gamepad, and that it always stands still again.
(async () => {
  const { until, pause, same, world, calls } = standIn;
  const cameras = ['a', 'b'].map(id =>
    ({ id, name: 'Cam ' + id, host: '10.0.0.1', port: 0, protocol: 'tcp', address: 1, input: '' }));
  const sent = () => calls.filter(([name]) => ['ptz_cmd', 'shortcut_run'].includes(name))
    .map(([, { id, key, cmd }]) => key ?? [id, ...Object.values(cmd)].join(' '));
  const expect = async (wanted, what) => {
    await until(what ?? wanted.join(), () => sent().length >= wanted.length);
    await pause(100);  // one too many would come now
    same(sent(), wanted, what);
    calls.length = 0;
  };
  const show = ptz => {
    world.show.ptz = ptz;
    world.show.shortcuts = [{ key: 'pad:1', function: 'Cut' }, { key: 'pad:7', function: 'Fade' }];
    standIn.sendShow();
  };

  // A gamepad as the browser reports it.
  let pad = null;
  navigator.getGamepads = () => [null, pad];
  const plug = (axes = [0, 0, 0, 0], pressed = null) => {
    pad = { connected: true, index: 1, id: 'Stick (Vendor: 1)', axes, buttons: [] };
    for (let i = 0; i < 16; i++) pad.buttons.push({ pressed: i === pressed });
    dispatchEvent(new Event('gamepadconnected'));
  };
  const unplug = () => {
    pad = null;
    dispatchEvent(new Event('gamepaddisconnected'));
  };
  const press = async button => {
    pad.buttons[button].pressed = true;
    await pause(100);
    pad.buttons[button].pressed = false;
    await pause(100);
  };
  const hide = hidden => {
    Object.defineProperty(document, 'hidden', { configurable: true, get: () => hidden });
    document.dispatchEvent(new Event('visibilitychange'));
  };

  const tests = {
    async 'a camera turns while an arrow is held, by the mouse or by a key'() {
      show(cameras);
      openPtz();
      const up = $('ptzArrows').children[1], pointer = { bubbles: true, pointerId: 1, button: 0 };
      up.setPointerCapture = () => {};
      up.dispatchEvent(new PointerEvent('pointerdown', pointer));
      await expect(['a move 0 0.4']);
      up.dispatchEvent(new PointerEvent('pointerup', pointer));
      up.dispatchEvent(new PointerEvent('lostpointercapture', pointer));
      await expect(['a stop']);
      const key = (type, repeat = false) =>
        up.dispatchEvent(new KeyboardEvent(type, { key: 'Enter', code: 'NumpadEnter', repeat }));
      key('keydown');
      key('keydown', true);
      key('keyup');  // how a busy machine tells a repetition
      key('keydown');
      await expect(['a move 0 0.4']);
      key('keyup');
      await expect(['a stop']);
      key('keydown');
      await expect(['a move 0 0.4'], 'a new press');
      $('dlgPtz').close();
      await expect(['a stop'], 'the panel closes');
      key('keyup');
      await expect([]);
    },
    async 'the list is edited in a copy, and only what is saved can be turned'() {
      show([]);
      calls.length = 0;
      openPtz();
      same([$('ptzSetup').hidden, $('ptzName').value, $('ptzArrows').children[1].disabled], [false, 'PTZ 1', true]);
      const choose = protocol => {
        $('ptzProto').value = protocol;
        $('ptzProto').onchange();
        return Number($('ptzPort').value);
      };
      same([choose('udp'), choose('sony'), choose('udp')], [1259, 0, 1259]);
      $('ptzName').value = '';
      $('ptzHost').value = ' 10.0.0.9 ';
      $('ptzNew').click();  // without an address it is not kept
      $('ptzSave').click();
      await until('the list', () => calls.some(([name]) => name === 'ptz_set'));
      const [, { cams }] = calls.find(([name]) => name === 'ptz_set');
      same(cams.map(({ name, host, port, protocol, address }) => [name, host, port, protocol, address]),
        [['10.0.0.9', '10.0.0.9', 1259, 'udp', 1]]);
      await until('the missing address', () => $('ptzHostNote').textContent);
      same([$('ptzName').value, $('ptzHost').value, document.activeElement.id], ['PTZ 2', '', 'ptzHost']);
      $('ptzRemove').click();
      $('ptzSave').click();
      await until('it can be turned', () => $('ptzSetup').hidden && !$('ptzArrows').children[1].disabled);
      $('dlgPtz').close();
    },
    async 'the buttons move the camera that the panel shows, also before the list is saved'() {
      show(cameras);
      openPtz();
      $('ptzEdit').click();
      $('ptzRemove').click();
      $('ptzArrows').children[4].click();
      await expect(['b home']);
      $('dlgPtz').close();
    },
    async 'a gamepad drives the selected camera, each axis by itself'() {
      show(cameras);
      calls.length = 0;
      openPtz();
      if (!$('ptzPadOn').checked) $('ptzPadOn').click();
      plug([0.1, 0, 0, -1]);  // a throttle that rests at its end
      await expect([], 'at rest');
      same($('ptzPadNote').textContent.startsWith('Stick:'), true);
      pad.axes = [1, 0, 0, 0];
      await expect(['a move 1 0']);
      pad.axes = [1, 0, 0, -0.575];
      await expect(['a zoom 0.5']);
      pad.axes = [0, 0, 0, -0.575];
      await expect(['a move 0 0'], 'the zoom goes on');
      pad.axes = [0, 0, 0, 0];
      await expect(['a zoom 0']);
    },
    async 'its buttons recall presets and change the camera, or run shortcuts'() {
      await press(0);
      await expect(['a recall 1'], 'and no shortcut');
      await press(9);
      await expect(['a home']);
      await press(6);
      await expect(['pad:7']);
      await press(4);
      same($('ptzCam').value, 'b', 'before the first comes the last');
      $('ptzPadOn').click();
      await press(0);
      await expect(['pad:1']);
      unplug();
      plug([0, 0, 0, 0], 6);
      await expect(['pad:7'], 'the press that makes it known counts');
      pad.buttons[6].pressed = false;
      $('ptzPadOn').click();
    },
    async 'whatever ends the driving stops the camera'() {
      const ends = {
        'unplugged': unplug,
        'another camera': () => press(5),
        'switched off': () => $('ptzPadOn').click(),
        'minimised': () => hide(true),
        'reloaded': () => dispatchEvent(new Event('pagehide')),
        'another show': () => show([{ ...cameras[0], id: 'c' }]),
      };
      for (const [what, end] of Object.entries(ends)) {
        show(cameras);
        hide(false);
        if (!$('ptzPadOn').checked) $('ptzPadOn').click();
        plug();
        await pause(100);
        calls.length = 0;
        const id = $('ptzCam').value;
        pad.axes = [0, -1, 0, 0];
        await expect([`${id} move 0 1`], what);
        await end();
        await expect([`${id} stop`], what);  // and the stick, which is still held, moves nothing
      }
      $('ptzPadOn').click();
      unplug();
      $('dlgPtz').close();
    },
  };
  await standIn.run(tests);
})();
