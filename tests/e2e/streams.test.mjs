// Streaming as the operator does it, to receivers that are not there, that refuse, and that say nothing.
import assert from 'node:assert/strict';
import {spawn} from 'node:child_process';
import net from 'node:net';
import {after, before, test} from 'node:test';
import {freePort, startDesktop, startZuno, until} from './zuno.mjs';

let desktop, zuno;
const script = (text) => zuno.evaluate('main', text);
const statusBar = () => script("$('castInfo').textContent");

async function choose(service, url, secret) {
  await script("openCast('stream')");
  await script(`$('dstService').value = '${service}'; $('dstService').onchange();
                $('dstUrl').value = '${url}'; $('dstUrl').oninput();
                $('${service === 'srt' ? 'dstPass' : 'dstKey'}').value = '${secret}'`);
}
const pressStart = () => script("$('dstStart').click()");
const error = (words) => zuno.waitFor('main', `$('dstError').textContent.includes(${JSON.stringify(words)})`, 20000);

async function stopFromStatusBar() {
  await script("$('dlgCastStream').close('cancel')");
  await script("$('btnStream').click()");
  await zuno.waitFor('main', "$('dlgConfirm').open");
  const start = Date.now();
  await script("$('confirmOk').click()");
  await zuno.waitFor('main', "!/on|warn/.test($('btnStream').className)", 20000);
  return Date.now() - start;
}

before(async () => {
  desktop = await startDesktop({sound: true});
  zuno = await startZuno(desktop);
});
after(async () => {
  await zuno?.stop();
  await desktop?.stop();
});

test('nobody listens: dialog and status bar say so, and the stream begins once somebody does', async () => {
  const port = await freePort();
  await choose('srt', `srt://127.0.0.1:${port}`, 'correct horse');
  await pressStart();
  await error(`nothing is listening on 127.0.0.1:${port}`);
  assert.match(await statusBar(), /LIVE 0\/1 .* nothing is listening/);

  const listen = (passphrase) => {
    const url = `srt://127.0.0.1:${port}?mode=listener&passphrase=${passphrase}`;
    return spawn('srt-live-transmit', ['-q', url, 'file://con'], {stdio: 'ignore'});
  };
  const stranger = listen('another secret');
  try {
    await error('wrong passphrase');
  } finally {
    stranger.kill('SIGKILL');
  }
  await until(() => stranger.signalCode, 'the port is free again');
  const receiver = listen('correct horse');
  try {
    const live = "$('dstLive').textContent.startsWith('live') && $('btnStream').classList.contains('on')";
    await zuno.waitFor('main', live, 30000);
    assert.equal(await script("$('dstError').textContent"), '');
  } finally {
    receiver.kill('SIGKILL');
  }
  await stopFromStatusBar();
});

test('a server that says nothing holds up neither STOP nor the exit', async () => {
  const silent = net.createServer((socket) => socket.on('error', () => {})).listen(0, '127.0.0.1');
  try {
    await until(() => silent.address(), 'the server listens');
    await choose('custom', `rtmp://127.0.0.1:${silent.address().port}/live`, 'key');
    await pressStart();
    await zuno.waitFor('main', "$('dstLive').textContent.startsWith('connecting')", 20000);
    const took = await stopFromStatusBar();
    assert.ok(took < 7000, `${took} ms`);  // 0.3 s on a quiet machine

    await script("openCast('stream')");
    await pressStart();
    await zuno.waitFor('main', "$('dstLive').textContent.startsWith('connecting')", 20000);
    script("invoke('quit_app', {})").catch(() => {});
    assert.equal(await zuno.exitCode(), 0);
  } finally {
    silent.close();
  }
});
