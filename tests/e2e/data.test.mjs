// What feeds a show from outside: tables that fill titles, comments of viewers, folders of pictures.
import assert from 'node:assert/strict';
import {execFileSync, spawnSync} from 'node:child_process';
import fs from 'node:fs';
import http from 'node:http';
import net from 'node:net';
import os from 'node:os';
import path from 'node:path';
import {after, before, test} from 'node:test';
import {removeFolder, startDesktop, startZuno, until} from './zuno.mjs';

let desktop, zuno, data, server, chat;
let answer = (response) => response.end();
let chatters = [];  // connections to the chat, the newest last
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
  server = http.createServer((request, response) => answer(response, request)).listen(0, '127.0.0.1');
  chat = net.createServer((socket) => {
    socket.on('error', () => {});
    socket.on('data', (text) => { if (String(text).includes('JOIN #zunotv\r\n')) chatters.push(socket); });
  }).listen(0, '127.0.0.1');
  desktop = await startDesktop();
  await start();
});
async function start() {
  zuno = await startZuno(desktop, {data, args: ['--eval-nothing'], env: {
    ZUNO_YOUTUBE_API: `http://127.0.0.1:${server.address().port}`, ZUNO_TWITCH_CHAT: `127.0.0.1:${chat.address().port}`,
  }});
}
after(async () => {
  await zuno?.stop();
  await desktop?.stop();
  server?.closeAllConnections();
  server?.close();
  for (const socket of chatters) socket.destroy();
  chat?.close();
  await removeFolder(data);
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

  // It stays with its row when others are put in above.
  fs.writeFileSync(file, 'Name,Role\nChi,Late\nÁnh,Host\n"Bình, Trần",Guest\n');
  await reached('S.show.cues[0].title.data.row === 2');
  assert.ok(await console_(titleText('Ánh')));
  fs.writeFileSync(file, 'Name,Role\nÁnh,Host\n"Bình, Trần",Guest\n');
  await reached('S.show.cues[0].title.data.row === 1');

  // Steps go round; a file without that row, as while it is being written, changes nothing.
  await console_("invoke('function_run', {function: 'DataSourcePreviousRow', input: '', value: ''})");
  await reached(titleText('Bình, Trần'));
  await console_("invoke('title_save', {id: null, name: 'First', cfg: {...S.show.cues[0].title, title: '', data: {...S.show.cues[0].title.data, row: 1, mark: null}}})");
  await reached("S.show.cues[1]?.title.title === 'Ánh'");
  fs.writeFileSync(file, 'Name,Role\nAn,Host\n');
  await reached("S.show.cues[1].title.title === 'An'");  // both follow from one reading, this one last
  assert.ok(await console_(titleText('Bình, Trần')));
  await console_("invoke('remove_cue', {id: S.show.cues[1].id})");

  fs.writeFileSync(file, 'Full name,Role\nAn,Host\n');
  const step = "invoke('function_run', {function: 'DataSourceNextRow', input: '', value: ''}).catch(String)";
  await until(async () => String(await console_(step)).includes('no longer has the column "Name"'), 'the step tells of it');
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

  // A step does not wait for a server that hangs; what it says in the end corrects the title.
  const held = [];
  answer = (response) => held.push(response);
  await console_("invoke('function_run', {function: 'DataSourceNextRow', input: '', value: ''})");
  await reached(titleText('two'));
  answer = (response) => response.end(JSON.stringify({items: [{headline: 'one'}, {headline: 'two, at last'}]}));
  held.forEach(answer);
  await reached(titleText('two, at last'));

  // Nor does a file that takes its place, whenever the server was to be asked again.
  let asked = false;
  answer = () => { asked = true; };
  await until(() => asked, 'the server is asked');
  const file = path.join(data, 'news.csv');
  fs.writeFileSync(file, 'headline\nfrom the file\n');
  await console_(`invoke('data_sources_set', {sources: [{...S.show.dataSources[0], kind: 'file', location: ${JSON.stringify(file)}}]})
    .then(() => invoke('function_run', {function: 'DataSourceSelectRow', input: '', value: '1'}))`);
  await reached(titleText('from the file'));
  fs.writeFileSync(file, 'headline\nand corrected\n');
  await reached(titleText('and corrected'));
});

test('a click puts a comment on air, whatever it holds; a lost line is taken up again', async () => {
  const comment = (author, text) => ({authorDetails: {displayName: author}, snippet: {displayMessage: text}});
  const hostile = '<b>bold</b> </script><script>document.body.remove()</script>';
  let items = [comment('<i>Eve</i>', hostile)];
  answer = (response, {url}) => {
    if (url.includes('/videos?')) return response.end('{"items":[{"liveStreamingDetails":{"activeLiveChatId":"chat"}}]}');
    response.end(JSON.stringify({items, pollingIntervalMillis: 2000}));
    items = [];
  };
  await click('btnSocial');
  await reached("document.getElementById('dlgSocial').open");
  await type('soTwitch', '#ZunoTV');
  await type('soYoutube', 'https://youtu.be/abc-DEF_123');
  await type('soKey', 'OnlyForTheService');
  await click('soConnect');
  const status = (text) => reached(`document.getElementById('soStatus').textContent.includes('${text}')`);
  await status('YouTube abc-DEF_123: connected');
  await status('Twitch #zunotv: connected');
  const shown = "[...document.querySelectorAll('#soList .so-item')]";
  await reached(`${shown}.length === 1`);
  await until(() => chatters.length, 'the channel is joined');
  const long = 'Chào 🔥 ' + 'a '.repeat(300);
  chatters.at(-1).write(`@display-name=An :an!an@x PRIVMSG #zunotv :${long}\r\n`);
  await reached(`${shown}.length === 2`);

  const onAir = async (text) => {
    await reached(`S.show.cues.some(({title}) => title?.social && title.subtitle.startsWith(${JSON.stringify(text)}))`);
    await zuno.waitFor('overlay-0', "document.querySelector('iframe') !== null");
  };
  await console_(`${shown}[0].click()`);
  await onAir('Chào 🔥 a a');
  await reached(`${shown}[0].matches('.on')`);
  await console_(`${shown}[1].click()`);
  await onAir(hostile);
  // A design of one's own calls its texts as it likes.
  await console_(`(({id, title}) => invoke('title_save', {id, name: '', cfg: {...title, template: 'custom',
    items: [{type: 'text', key: 'who'}, {type: 'text', key: 'words'}]}}))(S.show.cues.find(({title}) => title?.social))`);
  await console_(`${shown}[0].click()`);
  await reached("S.show.cues.some(({title}) => title?.social && title.who === 'An' && title.words.startsWith('Chào 🔥 a a'))");
  assert.equal(await console_('S.show.cues.filter(({title}) => title?.social).length'), 1);

  await reached(`${shown}[0].matches('.on')`);
  await type('soSlot', '2');
  await click('soHide');
  await reached(`!S.outputs[0].overlays.some(Boolean) && !${shown}[0].matches('.on')`);

  chatters.at(-1).destroy();
  await status('Twitch: disconnected - retrying');
  await until(() => chatters.length === 2, 'the channel is joined again', 60000);
  await status('Twitch #zunotv: connected');
  assert.equal(spawnSync('grep', ['-rls', 'OnlyForTheService', data], {encoding: 'utf8'}).stdout, '', 'the key lies in no file');
});

test('an image sequence plays on Program, also when its show comes to another computer', async () => {
  const folder = path.join(data, 'a folder');
  fs.mkdirSync(folder);
  execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc2=s=640x360:r=30:d=2', path.join(folder, 'f%d.png')]);
  const id = await console_(`invoke('sequence_save', {id: null, folder: ${JSON.stringify(folder)}, fps: 30, looped: true, name: ''})`);
  const sequence = `S.show.cues.find(({id}) => id === '${id}')`;
  const plays = async () => {
    await reached(`${sequence}?.pageVersion`);
    await console_(`invoke('select_preview', {ch: 0, id: '${id}', index: null})`);
    const address = await console_(`'file://' + ${sequence}.source + '?v=' + ${sequence}.pageVersion`);
    await zuno.waitFor(address, 'window.__seqFrame > 0');
  };
  await plays();
  await zuno.stop();
  fs.rmSync(path.join(data, 'cache/titles'), {recursive: true});
  fs.renameSync(folder, folder + ' elsewhere');
  await start();
  await reached(`${sequence}?.health === 'Error'`);
  fs.renameSync(folder + ' elsewhere', folder);  // its drive is there at last
  await plays();
});
