// What goes wrong at a real event, now and then. Each takes something away and brings it back; until then `trouble` holds the
// names of what cannot be right, and afterwards the judge looks there again. `excuses`: what the log may say about it.
import {execFileSync} from 'node:child_process';
import {makeRandom, pause} from './floor.mjs';
import {openDialogs} from './stage.mjs';

const mishaps = {
  'the camera breaks off': {excuses: /camera|RTMP/i, async run({neighbours: {camera}}) {
    camera.stop();
    await pause(5000);
    await camera.start();
  }},
  'the network source vanishes': {excuses: /ndi/i, async run({neighbours: {ndi}}) {
    ndi.stop();
    await pause(5000);
    await ndi.start();
  }},
  'the guest leaves and comes back': {excuses: /call|guest/i, async run(stage) {
    await stage.guest.close();
    await pause(3000);
    await stage.invite();
  }},
  'a receiver vanishes for 20 s': {excuses: /stream|RTMP|SRT/i, async run({receivers, trouble}, random) {
    const receiver = random.pick(receivers);
    trouble.add(receiver.name);
    await receiver.leave();
    await pause(20000);
    await receiver.comeBack();
    const before = receiver.pictures;
    for (let i = 0; i < 60 && receiver.pictures < before + 25; ++i) await pause(1000);
    trouble.delete(receiver.name);
    if (receiver.pictures < before + 25) throw new Error(`${receiver.name} receives nothing a minute later`);
  }},
  'a monitor is unplugged': {excuses: /screen|monitor/i, async run({desktop, trouble}) {
    trouble.add(1920);
    desktop.xrandr('--delmonitor', 'RIGHT');
    await pause(6000);
    desktop.xrandr('--setmonitor', 'RIGHT', '640/640x360/360+1920+0', 'none');
    await pause(6000);
    trouble.delete(1920);
  }},
  'the sound server restarts': {excuses: /sound|audio|pulse|micro/i, async run({desktop, neighbours: {voice}}) {
    await desktop.stopSound();
    await pause(1000);
    await desktop.startSound();
    await voice.start();
  }},
  'the presenter hangs': {excuses: /presentation|slide|office|impress|powerpoint/i, async run(stage) {
    const offices = execFileSync('ps', ['-eo', 'pid=,args='], {encoding: 'utf8'}).split('\n')
      .filter((line) => line.includes('soffice.bin') && line.includes(stage.folder)).map((line) => parseInt(line));
    for (const office of offices) process.kill(office, 'SIGSTOP');
    await pause(20000);
    for (const office of offices) try { process.kill(office, 'SIGCONT'); } catch { /* the program has ended it */ }
  }},
  'a page process dies': {excuses: /crashed|hangs: ending/i, async run(stage, random, floor) {
    const {zuno, trouble} = stage;
    const label = random.pick(['program-0', 'program-1', 'overlay-0', 'main']), screen = {'program-0': 1280, 'program-1': 1920}[label];
    if (screen) trouble.add(screen);  // black until the page is there again
    (await zuno.page(label))?.send('Page.crash').catch(() => {});
    await pause(15000);
    trouble.delete(screen);
    if (label !== 'main') return;
    await zuno.waitFor('main', 'S.show.cues.length && S.outputs.length', 120000);
    await floor.alone(() => openDialogs(stage));  // what they hold is counted
  }},
};

// One every `seconds`, all of them before one comes again. `only`: those whose names hold this text.
export async function startMishaps(stage, floor, seed, report, seconds, only = '') {
  const random = makeRandom(seed, 'mishaps'), names = Object.keys(mishaps).filter((name) => name.includes(only));
  let left = [];
  while (!floor.over && names.length) {
    for (const end = Date.now() + seconds * 1000; Date.now() < end && !floor.over;) await pause(500);
    if (floor.over) return;
    if (!left.length) left = [...names];
    const [name] = left.splice(random.below(left.length), 1);
    while (floor.closed) await floor.closed;  // whoever looks at it or measures it now would fail at it
    report.mishap(name, mishaps[name].excuses);
    await mishaps[name].run(stage, random, floor).catch((problem) => report.fail(`${name}: ${problem.message}`));
  }
}
