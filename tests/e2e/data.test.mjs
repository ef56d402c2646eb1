// Tables that fill titles: chosen in the console's dialogs, read again while the title is on air.
import assert from 'node:assert/strict';
import fs from 'node:fs';
import http from 'node:http';
import os from 'node:os';
import path from 'node:path';
import {after, before, test} from 'node:test';
import {startDesktop, startZuno} from './zuno.mjs';

let desktop, zuno, data, server;
let answer = (response) => response.end();
const console_ = (script) => zuno.evaluate('main', script);
const reached = (script) => zuno.waitFor('main', script);
const type = (id, value) => console_(`{
  const input = document.getElementById('${id}');
  input.value = ${JSON.stringify(value)};
  input.dispatchEvent(new Event(input.matches('select') ? 'change' : 'input', {bubbles: true}));
  if (input.matches('select')) input.dispatchEvent(new Event('input', {bubbles: true}));
}`);
const click = (id) => console_(`document.getElementById('${id}').click()`);
const titleText = (text) => `S.show.cues[0]?.title?.title === ${JSON.stringify(text)}`;

before(async () => {
  data = fs.mkdtempSync(path.join(os.tmpdir(), 'zuno-tables-'));
  server = http.createServer((request, response) => answer(response)).listen(0, '127.0.0.1');
  desktop = await startDesktop();
  zuno = await startZuno(desktop, {data, args: ['--eval-nothing']});
});
after(async () => {
  await zuno?.stop();
  await desktop?.stop();
  server?.closeAllConnections();
  server?.close();
  fs.rmSync(data, {recursive: true, force: true, maxRetries: 5});
});

test('a title takes its texts from a file, and follows it on air', async () => {
  const file = path.join(data, 'guests.csv');
  fs.writeFileSync(file, 'Name,Role\nAn,Host\n"Bình, Trần",Guest\n');
  await console_('void openTitleDialog(null)');
  await reached("document.querySelector('#ttData button') !== null");
  await console_("document.querySelector('#ttData button').click()");
  await reached("document.getElementById('dlgData').open");
  await click('dsNew');
  await type('dsLocation', file);
  await type('dsRefresh', '1');
  await click('dsTest');
  await reached("document.getElementById('dsResult').textContent === '2 rows · columns: Name · Role'");
  await click('dlgDataOk');
  await reached("document.querySelectorAll('#ttData select').length === 3");  // the source, and a column for each text
  await click('dlgTitleOk');
  await reached(titleText('An'));

  await console_(`invoke('select_preview', {ch: 0, id: S.show.cues[0].id, index: null})
    .then(() => invoke('command', {ch: 0, cmd: 'Take'}))`);
  const address = await console_("'file://' + S.show.cues[0].source + '?v=' + S.show.cues[0].pageVersion");
  const seen = (text) => zuno.waitFor(address, `document.body.innerText.includes(${JSON.stringify(text)})`);
  await reached('S.engine?.program');
  fs.writeFileSync(file, 'Name,Role\nÁnh,Host\n"Bình, Trần",Guest\n');
  await reached(titleText('Ánh'));
  await seen('Ánh');

  // Steps go round; a file without that row, as while it is being written, changes nothing.
  await console_("invoke('function_run', {function: 'DataSourcePreviousRow', input: '', value: ''})");
  await reached(titleText('Bình, Trần'));
  fs.writeFileSync(file, 'Name,Role\nÁnh,Host\n');
  await console_(`{
    const call = invoke;
    window.readings = 0;
    window.invoke = async (name, args) => {
      const answer = await call(name, args);
      if (name === 'data_read') setTimeout(() => readings++);
      return answer;
    };
  }`);
  await reached('readings >= 2');
  assert.ok(await console_(titleText('Bình, Trần')));
});

test('a server that fails costs one notice, and its last texts stay', async () => {
  const headlines = (text) => (response) => response.end(JSON.stringify({items: [{headline: text}, {headline: 'two'}]}));
  answer = headlines('one');
  const id = await console_(`(async () => {
    const source = {id: 'web', name: 'Web', kind: 'url', location: 'http://127.0.0.1:${server.address().port}/', sheet: '', refreshS: 1};
    await invoke('data_sources_set', {sources: [source]});
    const {title, id} = S.show.cues[0], data = {source: 'web', row: 1, map: {title: 'headline'}};
    await invoke('title_save', {id, name: 'News', cfg: {...title, data}, html: ZunoTitle.html(title), live: null});
    window.notices = [];
    new MutationObserver(() => notices.push(document.getElementById('toast').textContent))
      .observe(document.getElementById('toast'), {childList: true, characterData: true, subtree: true});
    return id;
  })()`);
  assert.ok(id);
  await reached(titleText('one'));
  let refused = 0;
  answer = (response) => { ++refused; response.writeHead(403).end(); };
  await reached("notices.some((text) => text.includes('HTTP 403'))");
  while (refused < 4) await new Promise((done) => setTimeout(done, 100));
  assert.equal(await console_('notices.length'), 1);
  assert.ok(await console_(titleText('one')));
  answer = headlines('back again');
  await reached(titleText('back again'));
});
