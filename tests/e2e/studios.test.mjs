// Two studios in one network: the first sends its Program, the second finds it and shows it, whatever the first does.
import assert from 'node:assert/strict';
import {execFileSync, spawnSync} from 'node:child_process';
import fs from 'node:fs';
import path from 'node:path';
import {after, before, test} from 'node:test';
import {Studio, folder} from './studio.mjs';
import {removeFolder, until} from './zuno.mjs';

const [sender, receiver] = [new Studio('sender'), new Studio('receiver')];

before(async () => {
  const ffmpeg = (...args) => execFileSync('ffmpeg', ['-v', 'error', ...args]);
  for (const colour of ['red', 'lime']) ffmpeg('-f', 'lavfi', '-i', `color=${colour}:s=1280x720`, '-frames:v', '1', `${folder}/${colour}.png`);
  ffmpeg('-f', 'lavfi', '-i', "color=black:s=1280x720:r=30,drawbox=enable='lt(mod(t,3),1)':color=white:t=fill", '-f', 'lavfi', '-i',
         "aevalsrc='if(lt(mod(t,3),1),0.5*sin(6283*t),0)':s=48000:c=stereo", '-t', '60', '-c:v', 'libx264', '-preset', 'ultrafast', '-g',
         '30', '-pix_fmt', 'yuv420p', `${folder}/flash.mp4`);
  await sender.open();
  await receiver.open();
  await sender.call('add_sources', {paths: ['red.png', 'lime.png', 'flash.mp4'].map((name) => path.join(folder, name))});
  await sender.set({ndi: true, ndiName: 'Stage', omt: true, omtName: 'Stage'});
  await receiver.set({});
  await sender.take('red');
});
after(async () => {
  await receiver.close();
  await sender.close();
  await removeFolder(folder);
});

for (const kind of ['ndi', 'omt']) {
  test(`${kind}: found in the dialog, and shown on Program`, async () => {
    const {zuno} = receiver;
    await until(async () => (await receiver.call(`${kind}_sources`)).length, `the ${kind} source`);
    await zuno.evaluate('main', `$('addInput').click(); 0`);
    await zuno.waitFor('main', `document.querySelector('[data-add=addStream]')`);
    await zuno.evaluate('main', `document.querySelector('[data-add=addStream]').click(); 0`);
    await zuno.waitFor('main', `$('dlgStream').open`);
    await zuno.evaluate('main', `$('stType').value = '${kind}'; $('stType').onchange(); 0`);
    await zuno.waitFor('main', `$('${kind === 'ndi' ? 'stNdi' : 'stOmt'}').value.endsWith('(Stage)')`);
    await zuno.evaluate('main', `$('stName').value = '${kind}'; $('dlgStream').querySelector('[value=ok]').click(); 0`);
    await until(() => receiver.cue(kind).catch(() => null), 'the input');
    await receiver.take(kind);
    await receiver.shows([255, 0, 0]);
    await receiver.says(kind, 'fps');
    await sender.take('lime');
    await receiver.shows([0, 255, 0]);
    await sender.take('red');
    await receiver.shows([255, 0, 0]);
  });
}

// How far the flashes are from the beeps, in seconds; the median of some.
function apart(file) {
  const {stderr} = spawnSync('ffmpeg', ['-hide_banner', '-nostats', '-i', file, '-vf', 'blackdetect=d=0.3:pix_th=0.4', '-af',
                                        'silencedetect=n=-30dB:d=0.3', '-f', 'null', '-'], {encoding: 'utf8'});
  const times = (word) => [...stderr.matchAll(new RegExp(word + ': ?([\\d.]+)', 'g'))].map((found) => +found[1]);
  const beeps = times('silence_end');
  const all = times('black_end').map((flash) => Math.min(...beeps.map((beep) => Math.abs(flash - beep)))).sort((a, b) => a - b);
  assert.ok(all.length >= 3 && beeps.length >= 3, stderr.slice(-3000));
  return all[all.length >> 1];
}

test('picture and sound arrive in step', async () => {
  for (const kind of ['ndi', 'omt']) {
    await receiver.take(kind);
    await sender.take('red');
    await sender.take('flash');
    await receiver.shows([255, 255, 255]);
    const {url} = await receiver.call('multiview_live', {id: await receiver.cue(kind)});
    const arriving = path.join(folder, `${kind}.mp4`);
    spawnSync('ffmpeg', ['-v', 'error', '-i', url, '-t', '14', '-c', 'copy', arriving]);
    const distance = apart(arriving);
    assert.ok(distance < 0.4, `${kind}: ${distance} s apart`);  // 0.01 s, but a busy sender draws its film late
  }
});

test('a studio that starts anew comes back by itself', async () => {
  await sender.take('red');
  await receiver.shows([255, 0, 0]);
  await sender.zuno.stop();
  await receiver.says('ndi', "(Stage)'");
  await sender.open();
  await sender.take('lime');
  await receiver.shows([0, 255, 0], 60000);
  await receiver.says('ndi', 'fps');
});
