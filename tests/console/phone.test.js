// The page that phones get, against a stand-in for the program's web server.
(async () => {
  const { until, same } = standIn;
  const asked = [];
  const state = {
    ch: 0, screens: ['1'], rec: false, stream: false, black: false, program: null, preview: { n: 2, name: 'Two', item: 1, items: 1 },
    inputs: ['One', 'Two'].map((name, i) => ({ id: 'id-' + name, n: i + 1, name, tally: '0' })),
    overlays: [0, 1, null, null, null, null, null, null],  // 0: the input has left the show
  };
  let givenUp = false;
  window.serve = async (address, { signal }) => {
    const [, query] = address.split('/api/?');
    if (query === 'Function=Cut') await new Promise((_, fail) => signal.addEventListener('abort', () => fail(givenUp = true)));
    if (query) asked.push(query);
    return { ok: true, json: async () => state, text: async () => '' };
  };
  const page = new XMLHttpRequest();
  page.open('GET', '/remote.html', false);
  page.send();
  // Its seconds pass fast.
  const open = place => {
    const phone = document.createElement('iframe');
    phone.srcdoc = `<script>
      fetch = parent.serve;
      { const wait = setTimeout; setTimeout = (work, ms) => wait(work, ms / 20); }
      var place = ${JSON.stringify(place)};
      </script>` + page.responseText.replaceAll('location.', 'place.');
    document.body.append(phone);
    return phone;
  };
  const phone = open({ origin: '', pathname: '/', search: '' });

  const tests = {
    async 'its buttons mean what they show, whatever number that has by now'() {
      const all = selector => [...phone.contentDocument.querySelectorAll(selector)];
      await until('the inputs', () => all('.tile').length === 2);
      const [first, second] = all('.tile'), overlays = all('#overlays button');
      same(overlays.map(button => button.className), ['lit', 'lit', '', '', '', '', '', '']);
      for (const button of [first, second.querySelector('button'), ...overlays.slice(0, 3)]) button.click();
      await until('the requests', () => asked.length === 5);
      same(asked, [
        'Function=PreviewInput&Input=id-One', 'Function=CutDirect&Input=id-Two', 'Function=OverlayInput1Off',
        'Function=OverlayInput2Off', 'Function=OverlayInput3In&Input=id-Two',
      ]);
    },
    async 'a press that does not get through is given up'() {
      phone.contentDocument.getElementById('cut').click();
      await until('the end of its request', () => givenUp);
    },
    async 'a tally light stays with its input when numbers move'() {
      const picker = open({ origin: '', pathname: '/tally', search: '' });
      await until('the inputs', () => picker.contentDocument.querySelectorAll('.tile').length === 2);
      picker.contentDocument.querySelectorAll('.tile')[1].click();
      const light = open({ origin: '', pathname: '/tally', search: picker.contentWindow.place.href.replace('/tally', '') });
      const shows = text => until(text, () => light.contentDocument.getElementById('light')?.innerText.startsWith(text));
      await shows('2\nTwo');
      state.inputs.unshift({ id: 'id-New', n: 1, name: '2', tally: '1' });
      state.inputs.forEach((input, i) => { input.n = i + 1; });
      await shows('3\nTwo');
    },
  };

  await standIn.run(tests);
})();
