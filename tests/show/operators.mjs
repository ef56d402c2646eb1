// Five people run the show at once, each by another road. What they do is random, and the same for the same seed.
import {execFile, spawn} from 'node:child_process';
import dgram from 'node:dgram';
import net from 'node:net';
import path from 'node:path';
import {promisify} from 'node:util';
import {Page, listTargets} from '../e2e/devtools.mjs';
import {freePort, until} from '../e2e/zuno.mjs';
import {makeRandom, pause} from './floor.mjs';
import {colours, dialogs, small, tidy} from './stage.mjs';

const pictures = [...Object.keys(colours), 'mix'];
const names = ['Anna', 'Minh Anh Nguyễn', 'Professor Dr. Maximilian von und zu Hohenstein', 'Lan'];

// A function as keys, panels, phones and scripts call it: [name, input, value].
function choose(random) {
  const picture = () => random.pick(pictures);
  return random.weighted([
    [5, () => ['CutDirect', picture()]], [4, () => ['FadeDirect', picture()]], [4, () => ['PreviewInput', picture()]],
    [3, () => ['Cut']], [3, () => ['Fade']], [3, () => [random.pick(['Wipe', 'Zoom', 'Slide', 'Merge', 'CrossZoom', 'Cube', 'Fly'])]],
    [3, () => ['NextStep']], [1, () => ['PreviousStep']], [2, () => ['NextItem']], [1, () => ['PreviousItem']],
    [2, () => ['OverlayInput1In', random.pick(small)]], [2, () => ['OverlayInput1Out']], [1, () => ['OverlayInput2In', 'score']],
    [1, () => ['OverlayInputAllOff']], [2, () => ['SetText', 'lower', random.pick(names)]], [1, () => ['ScoreUp', 'score', '1']],
    [1, () => ['ReplayMarkLastSeconds', '', '4']], [1, () => ['ReplayPlayLastEvent', '', '1']], [1, () => ['ReplayToggleHighlight']],
    [1, () => ['StartPlayList']], [1, () => ['StopPlayList']], [1, () => ['SetVolume', 'Host', String(50 + random.below(50))]],
    [1, () => ['AudioOff', 'film']], [1, () => ['AudioOn', 'film']], [1, () => ['PlayPause']], [1, () => ['FadeToBlack']],
  ])();
}

// --- The roads ---

// Mouse and keys on the console itself.
async function consoleOperator(stage, random) {
  const run = promisify(execFile), {main} = stage;
  const tool = (...words) => run('xdotool', words.map(String), {env: stage.desktop.env});
  // Where something lies on the desktop; null when it can't be clicked now.
  const place = (selector, across = 0.5, down = 0.5) => main(`(async () => {
    const found = document.querySelector(${JSON.stringify(selector)});
    if (!found || found.disabled) return null;
    found.scrollIntoView({block: 'nearest'});
    const area = found.getBoundingClientRect(), x = area.left + area.width * ${across}, y = area.top + area.height * ${down};
    const top = document.elementFromPoint(x, y), origin = await windowRect();
    return top && (found.contains(top) || top.contains(found)) ? [Math.round(origin.x + x), Math.round(origin.y + y)] : null;
  })()`);
  const click = async (selector) => {
    const at = await place(selector);
    if (at) await tool('mousemove', ...at, 'click', 1);
    return Boolean(at);
  };
  const drag = async (selector, [x1, y1], [x2, y2]) => {
    const from = await place(selector, x1, y1), to = await place(selector, x2, y2);
    if (!from || !to) return;
    await tool('mousemove', ...from, 'mousedown', 1);
    await tool('mousemove', (from[0] + to[0]) >> 1, (from[1] + to[1]) >> 1);
    await tool('mousemove', ...to, 'mouseup', 1);
  };
  const tile = async (name, part) =>
    `#cueList .tile[data-id="${await main(`S.show.cues.find((cue) => cue.displayName === '${name}')?.id`)}"] ${part}`;
  return () => random.weighted([
    [5, async () => click(await tile(random.pick(pictures), '.picture'))],
    [3, () => click('#btnCut')], [3, () => click('#btnFade')], [2, () => click(`#effects button:nth-of-type(${1 + random.below(6)})`)],
    [2, async () => click(await tile(random.pick(pictures), '.tcut'))],
    [2, async () => click(await tile(random.pick(small), `.tovl[data-slot="${random.below(2)}"]`))], [1, () => click('#ovlOff')],
    [2, () => drag('.tbar-track', [0.01, 0.5], [0.99, 0.5])],
    [3, () => tool('key', random.pick(['Next', 'Next', 'Prior']))],
    [1, async () => { await click('#btnBlack'); await pause(300 + random.below(700)); await click('#btnRestore'); }],
    [1, async () => { await click('#btnHold'); await pause(300 + random.below(700)); await click('#btnRestore'); }],
    [2, () => click(`.controls [data-cmd=${random.pick(['NextItem', 'PrevItem', 'NextStep', 'PrevStep', 'PlayPause'])}]`)],
    [1, async () => { if (await click('#jumpInput')) { await tool('type', 1 + random.below(4)); await click('#jumpPgm'); } }],
    [3, async () => { await click(random.pick(dialogs)); await pause(200 + random.below(400)); await main(tidy); }],
    [1, async () => { await click(await tile(random.pick(pictures), '.tset')); await pause(500); await main(tidy); }],
    [1, async () => { await click(await tile(random.pick(pictures), '.tview')); await pause(700); await stage.call('input_view_close'); }],
    [1, async () => { await click('.mix-strip .mute'); await pause(200); await click('.mix-strip .mute'); }],
    [1, async () => {
      await click('#btnPen');
      await drag('#pgmFrame', [0.4, 0.6], [0.7, 0.7]);
      await stage.call('ink_cmd', {cmd: 'clear'});
      if (await main("!document.getElementById('penBar').hidden")) await click('#btnPen');
    }],
    [1, async () => { await click('#btnMv'); await pause(500); await click('#btnMv'); }],
    [2, () => main(`selectChannel(${random.below(2)}); 0`)],
    [1, async () => {
      await stage.call('add_generated', {kind: 'colour', color: '#123456', color2: '', name: 'passing'});
      const id = await stage.zuno.waitFor('main', `S.show.cues.find((cue) => cue.displayName === 'passing')?.id`);
      await stage.call('remove_cue', {id});
    }],
  ])();
}

// The page that phones have.
async function webOperator(stage, random) {
  const port = await freePort(), profile = path.join(stage.folder, 'phone');
  const browser = spawn('chromium', ['--headless', '--no-sandbox', '--no-first-run', '--disable-gpu', `--user-data-dir=${profile}`,
                                     `--remote-debugging-port=${port}`, `http://127.0.0.1:${stage.ports.httpPort}/`],
                        {env: stage.desktop.env, stdio: 'ignore'});
  stage.neighbours.phone = {stop: () => browser.kill('SIGKILL')};
  const page = await until(async () => {
    const target = (await listTargets(port).catch(() => [])).find(({url}) => url.includes(String(stage.ports.httpPort)));
    return target && Page.open(target).catch(() => null);
  }, 'the phone shows its page', 60000);
  await page.waitFor('state?.inputs.length');
  const press = (selector) => page.evaluate(`document.querySelector(${JSON.stringify(selector)})?.click()`);
  const tile = (part = '') => `#inputs .tile:nth-child(${1 + random.below(10)}) ${part}`;
  return async () => {
    await press(random.weighted([[3, tile()], [3, tile('button')], [3, '#cut'], [2, '#fade'], [3, '#next'], [1, '#previous']]));
    await page.evaluate('pressed');  // what it has asked for is done
    const problem = await page.evaluate("document.getElementById('error').textContent");
    if (problem) throw new Error(`phone: ${problem}`);
  };
}

// A control program with a line that stays open.
async function tcpOperator(stage, random) {
  let link, answers;
  const open = () => {
    link = net.connect(stage.ports.tcpPort, '127.0.0.1');
    answers = [];
    let rest = '';
    link.on('error', () => {}).on('close', () => { answers.shift()?.('FUNCTION ER the line is closed'); });
    link.on('data', (text) => {
      const lines = (rest + text).split('\r\n');
      rest = lines.pop();
      for (const line of lines) if (line.startsWith('FUNCTION ')) answers.shift()?.(line);
    });
    link.write('SUBSCRIBE TALLY\r\n');
  };
  open();
  return async () => {
    if (link.destroyed) open();
    const [name, input = '', value = ''] = choose(random);
    const answer = await new Promise((resolve) => {
      answers.push(resolve);
      link.write(`FUNCTION ${name} ${new URLSearchParams({Input: input, Value: value})}\r\n`);
    });
    if (!answer.startsWith('FUNCTION OK')) throw new Error(`${name} ${input}: ${answer.slice(12)}`);
    return name;
  };
}

// A lighting desk. It hears nothing of what became of it.
async function oscOperator(stage, random) {
  const socket = dgram.createSocket('udp4'), text = (value) => Buffer.from(value + '\0'.repeat(4 - Buffer.byteLength(value) % 4));
  socket.unref();
  return async () => {
    const [name, input = '', value = ''] = choose(random);
    socket.send(Buffer.concat([text(`/zuno/function/${name}`), text(',ss'), text(input), text(value)]), stage.ports.oscPort, '127.0.0.1');
  };
}

// The show's own script, one round at a time.
async function scriptOperator(stage, random, log) {
  let round = 0;
  return async () => {
    const name = `Round ${++round % 10}`, acts = Array.from({length: 3}, () => choose(random).map((word) => word ?? ''));
    const code = `await API.State();
      for (const act of ${JSON.stringify(acts)}) {
        await API.Function(...act).catch((error) => API.Log(act[0] + ': ' + error.message));
        await API.Sleep(300);
      }`;
    await stage.call('scripts_set', {scripts: [{name, code}]});
    await stage.zuno.waitFor('main', `S.show.scripts?.[0]?.name === '${name}'`);
    const before = log.seen(`[${name}] finished`);
    await stage.call('function_run', {function: 'ScriptStart', input: '', value: name});
    await until(() => log.seen(`[${name}] finished`) > before, 'the script ends', 30000);
  };
}

// Starts them all; they work until the floor is closed for good. `pace`: their mean pause in milliseconds.
export async function startOperators(stage, floor, seed, report, log, pace) {
  const roads = {console: consoleOperator, phone: webOperator, tcp: tcpOperator, osc: oscOperator, script: scriptOperator};
  const work = async (name, open) => {
    const random = makeRandom(seed, name), act = await open(stage, random, log);
    while (!floor.over) {
      await floor.act(async () => {
        const start = Date.now();
        report.acts[name] = (report.acts[name] ?? 0) + 1;
        const what = await act().catch((problem) => report.refused(problem.message));
        // Mouse, phone and script wait on purpose; the other two wait for the function alone.
        if (name === 'tcp') report.took(what ?? 'refused', start, Date.now());
      });
      await pause(pace * (0.5 + random()));
    }
  };
  const running = Object.entries(roads).map(([name, open]) =>
    work(name, open).catch((problem) => report.fail(`operator ${name}: ${problem.message}`)));
  return () => Promise.all(running);
}
