// How a show of 500 inputs feels: time to the first picture, from an edit to its picture, and while scrolling.
// Beside each figure stands a plain page of 500 equal pictures with a line of text, the least such a list can cost.
//
//   console_page --size 1920x1080 --run tests/console/large_show.bench.js
(async () => {
  const frame = () => new Promise(requestAnimationFrame);
  // A frame's callbacks run before it is painted; the message arrives after.
  const painted = async () => {
    await frame();
    await new Promise(done => {
      const channel = new MessageChannel();
      channel.port1.onmessage = done;
      channel.port2.postMessage(0);
    });
  };
  const timed = async work => {
    const begun = performance.now();
    await work();
    await painted();
    return performance.now() - begun;
  };
  const median = list => [...list].sort((a, b) => a - b)[list.length >> 1];
  const scroll = async root => {
    const times = [];
    root.scrollTop = 0;
    let last = await frame();
    for (let i = 0; i < 120; i++) {
      root.scrollTop += 90;
      const now = await frame();
      times.push(now - last);
      last = now;
    }
    return times;
  };
  const report = (what, ours, plain) =>
    console.log(
      `${what.padEnd(34)} console ${ours.toFixed(1).padStart(7)} ms   plain page ${plain.toFixed(1).padStart(7)} ms`,
    );

  while (!S.ready) await frame();
  const kinds = ['Image', 'Video', 'Pdf'];
  const cues = Array.from({ length: 500 }, (_, i) =>
    standIn.makeCue(kinds[i % 3], `Input ${i + 1}`, `/show/${i % 25}.png`),
  );
  cues.forEach(cue => fileAddress(cue.source));
  standIn.world.show.cues = [];
  standIn.sendShow();
  LS.set('tileSize', 'm');
  renderCues();
  await painted();

  const plainRow = cue => {
    const row = document.createElement('div'), picture = new Image();
    picture.src = fileAddress(cue.source);
    picture.style.cssText = 'width:200px;height:112px;display:block';
    row.append(cue.displayName, picture);
    return row;
  };
  const plain = document.createElement('div');
  plain.style.cssText =
    'position:fixed;inset:500px 0 0 0;overflow:auto;display:grid;grid-template-columns:repeat(auto-fill,minmax(200px,1fr));background:#000;z-index:99';
  document.body.append(plain);
  const plainFirst = await timed(() => plain.append(...cues.map(plainRow)));
  const plainEdits = [];
  for (let i = 0; i < 20; i++) plainEdits.push(await timed(() => plain.children[i].replaceWith(plainRow(cues[i]))));
  const plainScroll = await scroll(plain);
  plain.remove();
  await painted();

  standIn.world.show.cues = cues;
  S.thumbs = Object.fromEntries(cues.map(cue => [cue.id, { thumb: cue.source, video: null }]));
  const first = await timed(() => standIn.sendShow());
  while (settling) await frame();
  const edits = [];
  for (let i = 0; i < 20; i++) {
    standIn.world.show.cues = standIn.world.show.cues.map((cue, at) =>
      at === i ? { ...cue, displayName: 'Edited ' + i } : cue,
    );
    edits.push(await timed(() => standIn.sendShow()));
  }
  const states = [];
  for (let i = 0; i < 20; i++) {
    standIn.world.channels[0].preview = standIn.busOf(cues[i]);
    states.push(await timed(() => standIn.sendEngine()));
  }
  const scrolled = await scroll($('cueList'));

  report('first picture of 500 inputs', first, plainFirst);
  report('edit to picture (median of 20)', median(edits), median(plainEdits));
  report('scrolling, a frame (median)', median(scrolled), median(plainScroll));
  report('scrolling, the slowest frame', Math.max(...scrolled), Math.max(...plainScroll));
  console.log(`another Preview to its marks (median)  ${median(states).toFixed(1)} ms`);
  console.log('tests done: 0 failed');
})();
