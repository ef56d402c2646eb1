// Web pages from anyone, on air: what they must not reach, and what one that hangs must not hold up.
import assert from 'node:assert/strict';
import {execFileSync} from 'node:child_process';
import fs from 'node:fs';
import http from 'node:http';
import os from 'node:os';
import path from 'node:path';
import {after, before, test} from 'node:test';
import {fileURLToPath} from 'node:url';
import {removeFolder, startDesktop, startZuno, until} from './zuno.mjs';

let desktop, zuno, files, site;
const said = new Set();  // paths that pages have asked the server for
const pages = {
  '/home': `<a id=link href="zunotest:program">x</a>`,
  '/hangs': `<script>fetch('/hanging').then(() => { for (;;); });</script>`,
  '/asks': `<script>alert('Well?'); fetch(confirm('Well?') ? '/agreed' : '/declined')</script>`,
  '/next': `<script>fetch('/here')</script>`,
};
const call = (command, args = {}) => zuno.evaluate('main', `invoke(${JSON.stringify(command)}, ${JSON.stringify(args)})`);

async function add(source) {
  await call('add_canva', {url: source, name: source});
  return (await call('get_state')).show.show.cues.at(-1).id;
}
const preview = async (source) => call('select_preview', {ch: 0, id: await add(source)});

before(async () => {
  files = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-outside-'));
  fs.writeFileSync(path.join(files, 'xdg-open'), `#!/bin/sh\necho "$@" > ${files}/opened\n`, {mode: 0o755});
  const server = http.createServer((request, answer) => {
    said.add(request.url);
    if (request.url === '/ours') answer.writeHead(302, {Location: 'zuno://app/index.html'});
    else answer.setHeader('Content-Type', 'text/html');
    answer.end(pages[request.url]);
  }).listen(0, '127.0.0.1').unref();
  await new Promise((go) => server.once('listening', go));
  site = `http://127.0.0.1:${server.address().port}`;
  desktop = await startDesktop();
  zuno = await startZuno(desktop, {env: {PATH: `${files}:${process.env.PATH}`}});
});
after(async () => {
  await zuno?.stop();
  await desktop?.stop();
  await removeFolder(files);
});

test('a page brings neither our own pages nor advertisements to a screen, nor other programs to the desktop', async () => {
  await preview(`${site}/home`);
  const page = await until(() => zuno.page(`${site}/home`), 'the page is there');
  for (const attempt of ["open('/advertisement')", "open('zuno://app/index.html')", "location = 'zuno://app/index.html'", 'link.click()', "location = '/ours'"]) {
    // It is still there some time later, so nothing has taken its place.
    const stayed = page.evaluate(`${attempt}; new Promise((go) => setTimeout(go, 700, true))`);
    assert.equal(await stayed.catch((problem) => problem.message), true, attempt);
  }
  await until(() => said.has('/ours'), 'the server is asked');
  assert.ok(!fs.existsSync(path.join(files, 'opened')));
});

test('a page in which the operator signs in does not lock the console with its questions', async () => {
  await call('open_canva_preview', {url: `${site}/asks`});
  await until(() => said.has('/agreed'), 'the page goes on');
});

test('a page that hangs does not keep the next one of its site waiting', async () => {
  await preview(`${site}/hangs`);
  await until(() => said.has('/hanging'), 'the page hangs');
  await preview(`${site}/next`);
  await until(() => said.has('/here'), 'the next page loads', 120000);
});

test('a page file uses its folder and the network, and reads nothing else of this user', async () => {
  const file = path.join(files, 'page.html'), ours = fileURLToPath(new URL('../../ui/logo.svg', import.meta.url));
  fs.writeFileSync(file, `<script src="part.js"></script><img src="${site}/picture">`);
  fs.writeFileSync(path.join(files, 'part.js'), 'window.part = 1');
  fs.symlinkSync('/etc/passwd', path.join(files, 'link'));
  await preview(file);
  const page = await until(() => zuno.page(`file://${file}`), 'the page is there');
  const read = (address) => page.evaluate(`new Promise((go) => {
    const request = new XMLHttpRequest();
    request.onload = () => go(request.responseText);
    request.onerror = () => go('refused');
    request.open('GET', ${JSON.stringify(address)});
    request.send();
  })`);
  assert.equal(await page.waitFor('window.part'), 1);
  assert.equal(await read('part.js'), 'window.part = 1');
  assert.equal(await read('file:///etc/passwd'), 'refused');
  assert.equal(await read('link'), 'refused');
  const picture = `new Promise((go) => Object.assign(new Image(), {onload: () => go('seen'), onerror: () => go('refused'), src: 'file://${ours}'}))`;
  assert.equal(await page.evaluate(picture), 'refused');
  await zuno.waitFor('main', `S.engine.preview.info.warning?.includes('/etc/passwd')`);  // the operator reads which file is missing
  await until(() => said.has('/picture'), 'the picture from the network');
});

test('a page file in an overlay, too, gets its own folder and nothing else of this user', async () => {
  const folder = path.join(files, 'stranger');
  fs.mkdirSync(folder);
  fs.writeFileSync(path.join(folder, 'part.js'), 'window.part = "script"');
  fs.writeFileSync(path.join(folder, 'data.txt'), 'data');
  fs.symlinkSync('/etc/passwd', path.join(folder, 'link.txt'));
  fs.writeFileSync(path.join(files, 'other.html'), '<script>parent.postMessage("framed", "*")</script>secret');
  for (const name of ['stranger/own.png', 'other.png']) execFileSync('convert', ['-size', '8x8', 'xc:red', path.join(files, name)]);
  fs.writeFileSync(path.join(folder, 'page.html'), `<body><script src="part.js"></script><script>
    const read = (address) => new Promise((go) => {
      const request = new XMLHttpRequest();
      request.onload = () => go(request.responseText || 'refused');
      request.onerror = () => go('refused');
      request.open('GET', address);
      request.send();
    });
    const look = (address, crossOrigin) => new Promise((go) => {
      const image = Object.assign(new Image(), {crossOrigin});
      image.onerror = () => go('refused');
      image.onload = () => {
        const pen = document.createElement('canvas').getContext('2d');
        pen.drawImage(image, 0, 0);
        try { pen.getImageData(0, 0, 1, 1); go('read'); } catch { go('seen'); }
      };
      image.src = address;
    });
    const frame = (address) => new Promise((go) => {
      addEventListener('message', ({data}) => data === 'framed' && go(data));
      document.body.append(Object.assign(document.createElement('iframe'), {src: address}));
      setTimeout(go, 1500, 'refused');
    });
    (async () => {
      const other = 'zuno://file${files}/other';
      const seen = [window.part, await read('data.txt'), await look('own.png', null), await look('../other.png', null),
                    await read('../other.html'), await read(other + '.html'), await frame('../other.html'), await frame(other + '.html'),
                    await look('../other.png', ''), await look(other + '.png', ''), await read('link.txt')];
      new Image().src = '${site}/told?' + seen;
    })();
  </script>`);
  await add(path.join(files, 'other.html'));
  await call('add_sources', {paths: [path.join(files, 'other.png')]});
  await zuno.waitFor('overlay-0', '1');
  await call('overlay_toggle', {ch: 0, slot: 1, preview: false, cueId: await add(path.join(folder, 'page.html'))});
  const told = await until(() => [...said].find((address) => address.startsWith('/told?')), 'the page tells what it reached');
  assert.equal(told, '/told?script,data,read' + ',refused'.repeat(8));
});

test('a page that hangs in an overlay holds up no other overlay', async () => {
  said.clear();
  await zuno.waitFor('overlay-0', '1');
  await call('overlay_toggle', {ch: 0, slot: 0, preview: false, cueId: await add(`${site}/hangs`)});
  await until(() => said.has('/hanging'), 'the page hangs');
  const answer = zuno.evaluate('overlay-0', 'new Promise((go) => setTimeout(go, 500, true))');
  const limit = new Promise((go) => setTimeout(go, 15000, false).unref());
  assert.ok(await Promise.race([answer, limit]));
});
