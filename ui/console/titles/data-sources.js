// The dialog of the show's data sources: files and web addresses whose tables fill titles.

import { addTexts, t, TEXTS } from '../../shared/i18n.js';
import { $, clampInt, fileName, fillSelect, S, setDisabled, setHidden, when } from '../common/core.js';
import { addDialog, openDialog } from '../common/dialogs.js';
import { call, errorText } from '../common/commands.js';
import { forgetTables } from './title-tables.js';

let sources = [];  // a copy, until Save
let current = null;

let hasUsualName = ({ name }) =>
  TEXTS['ds.usual'].some(text => new RegExp('^' + text.replace('{n}', '\\d+') + '$').test(name.trim()));

function drawSources() {
  fillSelect($('dsList'), sources.map(({ id, name }) => [id, name || t('ds.unnamed')]), current?.id);
  setDisabled($('dsList'), !sources.length);
  setDisabled($('dsRemove'), !current);
  setHidden($('dsFields'), !current);
  setHidden($('dsEmpty'), current);
  if (!current) return;
  $('dsName').value = current.name;
  $('dsKind').value = current.kind;
  $('dsLocation').value = current.location;
  $('dsSheet').value = current.sheet;
  $('dsRefresh').value = current.refreshS;
  drawKind();
}

function drawKind() {
  const isFile = current.kind !== 'url';
  setHidden($('dsBrowse'), !isFile);
  setHidden($('dsSheetRow'), !isFile);
  $('dsLocation').placeholder = isFile ? '' : 'https://docs.google.com/spreadsheets/d/…';
  $('dsResult').textContent = '';
}

function choose(source) {
  current = source ?? null;
  drawSources();
}

function readFields() {
  if (!current) return;
  Object.assign(current, {
    name: $('dsName').value.trim(), kind: $('dsKind').value, location: $('dsLocation').value.trim(),
    sheet: $('dsSheet').value.trim(), refreshS: clampInt($('dsRefresh').value, 0, 3600, 0),
  });
}

function addSource() {
  let n = sources.length + 1;
  while (sources.some(({ name }) => name === t('ds.usual', { n }))) n++;
  sources.push({ id: crypto.randomUUID(), name: t('ds.usual', { n }), kind: 'file', location: '', sheet: '', refreshS: 5 });
  choose(sources.at(-1));
}

async function browse() {
  const source = current, extensions = ['csv', 'xlsx', 'xlsm', 'tsv', 'txt', 'json', 'xml', 'rss', 'atom'];
  const [path] = await pickFiles({ filters: [{ name: t('ds.files'), extensions }], multiple: false });
  if (!path) return;
  source.location = path;
  if (hasUsualName(source)) source.name = fileName(path).replace(/(.)\.[^.]*$/, '$1');
  if (source === current) drawSources();
}

async function testSource() {
  const source = current, asked = JSON.stringify(source);
  $('dsResult').textContent = t('ds.reading');
  const result = await invoke('data_read', { source }).then(
    ({ columns, rows }) => t('ds.result', { rows: rows.length, cols: columns.join(' · ') }), errorText);
  if (source === current && asked === JSON.stringify(source)) $('dsResult').textContent = result;
}

// Shows the source with that id first. Gives the id of the one chosen at Save; null without one, or after Cancel.
export async function openDataSources(id = null) {
  sources = structuredClone(S.show.dataSources ?? []);
  choose(sources.find(source => source.id === id) ?? sources[0]);
  if (await openDialog('dlgData') !== 'ok') return null;
  const kept = sources.filter(source => source.location);
  await call('data_sources_set', { sources: kept });
  S.show.dataSources = kept;  // whoever opened the dialog reads them before the show comes back
  forgetTables();
  return kept.includes(current) ? current.id : null;
}

when('start', () => {
  $('dsList').onchange = () => choose(sources.find(({ id }) => id === $('dsList').value));
  $('dsNew').onclick = addSource;
  $('dsRemove').onclick = () => {
    const at = sources.indexOf(current);
    sources.splice(at, 1);
    choose(sources[Math.min(at, sources.length - 1)]);
  };
  $('dsFields').oninput = ({ target }) => {
    readFields();
    if (target === $('dsKind')) drawKind();
    if (target === $('dsName')) $('dsList').selectedOptions[0].textContent = current.name || t('ds.unnamed');
  };
  $('dsBrowse').onclick = browse;
  $('dsTest').onclick = testSource;
});

addDialog('dlgData', { title: 'ds.heading' }, `
  <div class="body form">
    <div class="toolbar"><select id="dsList" class="grow" data-i18n-title="ds.heading"></select>
      <button type="button" id="dsNew" data-icon="plus" data-i18n="ds.new"></button>
      <button type="button" id="dsRemove" data-i18n="ds.remove"></button></div>
    <p id="dsEmpty" class="note" data-i18n="ds.empty"></p>
    <div id="dsFields" class="form">
      <label class="field"><span data-i18n="ds.name"></span><input id="dsName" type="text" spellcheck="false"></label>
      <label class="field"><span data-i18n="ds.kind"></span><select id="dsKind">
        <option value="file" data-i18n="ds.kind.file"></option><option value="url" data-i18n="ds.kind.url"></option></select></label>
      <div class="field"><span data-i18n="ds.location"></span><div class="row"><input id="dsLocation" type="text"
          spellcheck="false" data-i18n-title="ds.location"><button type="button" id="dsBrowse" data-i18n="common.browse"></button></div></div>
      <label class="field" id="dsSheetRow"><span data-i18n="ds.sheet"></span><input id="dsSheet" type="text" spellcheck="false"
          data-i18n-placeholder="ds.sheet.first"></label>
      <label class="field"><span data-i18n="ds.refresh"></span><input id="dsRefresh" type="number" min="0" max="3600"></label>
      <div class="toolbar"><button type="button" id="dsTest" data-i18n="ds.test"></button>
        <span id="dsResult" class="note" role="status"></span></div>
    </div>
    <p class="note" data-i18n="ds.note"></p>
  </div>
`);

addTexts({
  'ds.heading': ['Data sources', 'Nguồn dữ liệu'],
  'ds.usual': ['Data {n}', 'Dữ liệu {n}'],
  'ds.unnamed': ['(no name)', '(chưa có tên)'],
  'ds.new': ['New', 'Mới'],
  'ds.remove': ['Remove', 'Xóa'],
  'ds.empty': ['No data source yet', 'Chưa có nguồn dữ liệu'],
  'ds.name': ['Name', 'Tên'],
  'ds.kind': ['From', 'Từ'],
  'ds.kind.file': ['A file (Excel, CSV, JSON, XML)', 'Tệp (Excel, CSV, JSON, XML)'],
  'ds.kind.url': ['A web address (Google Sheets, CSV, JSON, RSS)', 'Địa chỉ web (Google Sheets, CSV, JSON, RSS)'],
  'ds.location': ['File or address', 'Tệp hoặc địa chỉ'],
  'ds.files': ['Tables', 'Bảng dữ liệu'],
  'ds.sheet': ['Sheet', 'Trang tính'],
  'ds.sheet.first': ['(the first)', '(trang đầu)'],
  'ds.refresh': ['Read again every (s)', 'Đọc lại mỗi (giây)'],
  'ds.test': ['Test', 'Thử'],
  'ds.reading': ['Reading…', 'Đang đọc…'],
  'ds.result': ['{rows} rows · columns: {cols}', '{rows} dòng · cột: {cols}'],
  'ds.note': [
    'The first row names the columns. With 0 seconds, corrections reach a title only when it changes its row.',
    'Dòng đầu là tên cột. Với 0 giây, chỗ sửa chỉ đến title khi title đổi dòng.',
  ],
});
