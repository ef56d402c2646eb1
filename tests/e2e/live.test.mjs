// A live input on air, while its sender breaks off and comes back, and while the show around it changes.
import assert from 'node:assert/strict';
import {spawn} from 'node:child_process';
import net from 'node:net';
import {after, before, test} from 'node:test';
import {freePort, startDesktop, startZuno, until} from './zuno.mjs';

let desktop, zuno, port, cue, sender;

before(async () => {
  desktop = await startDesktop();
  zuno = await startZuno(desktop);
  port = await freePort();
});
after(async () => {
  sender?.kill('SIGKILL');
  await zuno?.stop();
  await desktop?.stop();
});

function send(size, sound = [], pictures = 25) {
  sender?.kill('SIGKILL');
  sender = spawn('ffmpeg', ['-v', 'error', '-re', '-f', 'lavfi', '-i', `testsrc2=size=${size}:rate=25`, ...sound,
                            '-c:v', 'libx264', '-preset', 'ultrafast', '-g', `${pictures}`, '-f', 'flv', `rtmp://127.0.0.1:${port}/live/any`],
                 {stdio: 'ignore'});
}
const sine = ['-f', 'lavfi', '-i', 'sine', '-c:a', 'aac'];
const status = async () => (await zuno.evaluate('main', `invoke('cue_source_info', {id: '${cue}'})`)).status;
const arrives = (text) => until(async () => (await status()) === text, text, 30000);
// Program shows a moving picture of that width.
const moves = (width) => zuno.waitFor('program-0', `(async () => {
  const video = document.querySelector('.layer video[data-live]');
  if (video?.videoWidth !== ${width}) return false;
  const before = video.currentTime;
  await new Promise((done) => setTimeout(done, 200));
  return video.readyState >= 2 && video.currentTime > before;
})()`, 30000);
const isFree = () => new Promise((resolve) => {
  const server = net.createServer().once('error', () => resolve(false));
  server.listen(port, '0.0.0.0', () => server.close(() => resolve(true)));
});

test('a sender that returns with another size and without its sound is on air again by itself', async () => {
  const other = net.createServer().listen(port, '0.0.0.0');
  await zuno.evaluate('main', "document.querySelector('#tileSize [data-size=list]').click()");
  await zuno.evaluate('main', `invoke('add_stream', {url: 'rtmp://:${port}/live', name: 'Camera'})`);
  cue = await zuno.evaluate('main', "invoke('get_state').then((state) => state.show.show.cues[0].id)");
  await until(async () => (await status()).startsWith('cannot listen'), 'the port is taken');  // nobody looks at the input yet
  await zuno.evaluate('main', `invoke('select_preview', {ch: 0, id: '${cue}', index: null})`);
  await zuno.waitFor('main', `document.querySelector('#pvwScreen').innerText.includes('cannot listen')`);
  other.close();
  await until(async () => (await status()).startsWith('RTMP: waiting'), 'the listener');
  send('640x360', sine);
  await arrives('RTMP 640x360 H.264 + AAC');
  const preview = async () => (await zuno.evaluate('main', "invoke('multiview_state')")).preview;
  await until(async () => (await preview()).info.state === 'Ready', 'Preview has tried the port again');
  await zuno.evaluate('main', "invoke('command', {ch: 0, cmd: 'TakeNow'})");
  await moves(640);
  send('320x180');
  await arrives('RTMP 320x180 H.264');
  await moves(320);
  send('640x360', sine);
  await arrives('RTMP 640x360 H.264 + AAC');
  await moves(640);
});

test('a sender that falls silent on air is named in red, and back by itself', async () => {
  sender.kill('SIGSTOP');
  await zuno.waitFor('main', `document.querySelector('#pgmMsg.err')?.innerText.includes('Camera has stopped sending')`);
  sender.kill('SIGCONT');
  await moves(640);
  await zuno.waitFor('main', `!document.querySelector('#pgmMsg.err')`);
});

test('a picture whose key pictures are ten seconds apart never stands still', async () => {
  send('640x360', [], 250);
  await arrives('RTMP 640x360 H.264');  // until then, the last sender's pictures are still playing
  await moves(640);
  // What the page has buffered was once removed after 15 s, and with it all up to the next key picture.
  const longest = await zuno.evaluate('program-0', `new Promise((done) => {
    const video = document.querySelector('.layer video[data-live]');
    let last = performance.now(), longest = 0;
    const look = (now) => {
      longest = Math.max(longest, now - last);
      last = now;
      video.requestVideoFrameCallback(look);
    };
    video.requestVideoFrameCallback(look);
    setTimeout(() => done(Math.max(longest, performance.now() - last)), 22000);
  })`);
  assert.ok(longest < 4000, `it stood still for ${longest} ms`);
});

test('whoever joins late sees this moment, not what has to be loaded before it', async () => {
  const {url} = (await zuno.evaluate('main', "invoke('multiview_state')")).program.render;
  const join = () => zuno.evaluate('program-0', `new Promise((done) => {
    const video = document.body.appendChild(document.createElement('video'));
    ZunoLive.attach(video, ${JSON.stringify(url)}, {muted: true});
    video.requestVideoFrameCallback((now, {mediaTime}) => {
      const {buffered} = video, end = buffered.end(buffered.length - 1);
      ZunoLive.detach(video);
      video.remove();
      done({loaded: end - buffered.start(0), behind: end - mediaTime});
    });
  })`);
  // The key picture that it begins with may have come just now; the next attempt is later in the same ten seconds.
  const late = await until(async () => {
    const seen = await join();
    return seen.loaded > 6 && seen;
  }, 'an entry between two key pictures', 60000);
  assert.ok(late.behind < late.loaded / 2, JSON.stringify(late));
});

test('what a busy moment adds to the delay goes again', async () => {
  const page = (script) => zuno.evaluate('program-0', `(async () => {
    const video = document.querySelector('.layer video[data-live]');
    const behind = () => video.buffered.end(video.buffered.length - 1) - video.currentTime;
    const turn = () => new Promise((done) => setTimeout(done, 10));
    ${script}
  })()`);
  await page('while (behind() < 0.75) { video.pause(); await turn(); } await video.play();');
  await page('const end = performance.now() + 60000; while (behind() > 0.45) { if (performance.now() > end) throw behind(); await turn(); }');
});

test('a guest who is in the old and in the new picture is heard once', async () => {
  const heard = await zuno.evaluate('program-0', `(async () => {
    const guest = current.spec, sums = [];
    const isAlone = () => current.spec.type === 'multi' && document.querySelectorAll('.layer video').length === 1;
    settings = { ...settings, transition: 'Fade', fadeMs: 1000 };
    apply({ type: 'multi', items: [{ render: guest, layout: { zoom: 0.5 } }] });
    while (!isAlone() && sums.length < 1000) {
      sums.push([...document.querySelectorAll('.layer video')].reduce((sum, { paused, muted, volume }) => sum + (paused || muted ? 0 : volume), 0));
      await new Promise((done) => setTimeout(done, 10));
    }
    return sums;
  })()`);
  const levels = heard.map((sum) => sum.toFixed(1)).join(' ');
  assert.ok(heard.length < 1000 && heard.every((sum) => sum > 0.7), levels);
  assert.ok(heard.filter((sum) => sum > 1.1).length < 25, levels);  // the old one fades as the new one begins
});

test('it stays on air when another show is opened, and lets its port go when it leaves', async () => {
  await zuno.evaluate('main', "invoke('new_show')");
  await new Promise((done) => setTimeout(done, 5000));  // unused receivers are looked for every 2 s
  await moves(640);
  assert.equal(await isFree(), false);
  await zuno.evaluate('main', "invoke('end_program', {ch: 0})");
  await zuno.evaluate('main', "invoke('add_generated', {kind: 'bars', color: '', color2: '', name: 'Bars'})");
  const bars = await until(() => zuno.evaluate('main', "invoke('get_state').then((state) => state.show.show.cues[0]?.id)"), 'bars');
  await zuno.evaluate('main', `invoke('select_preview', {ch: 0, id: '${bars}', index: null})`);
  await until(isFree, 'the port is free', 10000);
});

test('a Mix goes on when another screen is removed, and when another one takes the place of its own', async () => {
  const call = (command, args = {}) => zuno.evaluate('main', `invoke('${command}', ${JSON.stringify(args)})`);
  await call('add_output');
  await call('add_output');
  await call('add_stream', {url: 'mix:2', name: 'Mix'});
  const id = (await call('get_state')).show.show.cues.at(-1).id;
  await zuno.evaluate('main', `(async () => {
    window.times = [];  // of its pictures, as they come
    const {url} = await invoke('multiview_live', {id: '${id}'});
    const reader = (await fetch(url)).body.getReader();
    (async () => {
      for (let part; !(part = await reader.read()).done;) {
        const {buffer, byteOffset} = part.value, at = new TextDecoder('latin1').decode(part.value).indexOf('tfdt');
        if (at > 0 && at + 16 <= part.value.length) times.push(Number(new DataView(buffer, byteOffset).getBigUint64(at + 8)));
      }
      times.push('the end');
    })();
  })()`);
  await zuno.waitFor('main', 'times.length > 10');
  const lines = zuno.log().length;
  await call('remove_output', {ch: 1});
  await call('multiview_live', {id});  // as its tile does
  await call('remove_output', {ch: 1});
  await call('add_output');
  await until(() => zuno.log().slice(lines).some((line) => line.includes('Mix input from screen 2 on')), 'the Mix goes on');
  const count = await zuno.evaluate('main', 'times.length');
  await zuno.waitFor('main', `times.length > ${count} + 10 || times.at(-1) === 'the end'`);
  const times = await zuno.evaluate('main', 'times');
  assert.notEqual(times.at(-1), 'the end');
  assert.deepEqual(times, [...times].sort((a, b) => a - b));
});
