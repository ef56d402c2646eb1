// Titles that are filled from tables: which column goes into which text, and the row that is shown. A table is read by
// the command `data_read`; all titles of one source change from the same reading.

import { addTexts, t } from '../shared/i18n.js';
import { el, fillSelect, findCue, menuEntries, S, when } from './core.js';
import { openDialogs, toast } from './dialogs.js';
import { errorText } from './commands.js';
import { openDataSources } from './data-sources.js';
import { editing } from './title-dialog.js';
import { followsText, isTitle, newestTitle, saveTitle, usualName } from './titles.js';

let JOINED = '   •   ';
let FRESH_MS = 3000, TICK_MS = 1000;

// The title with the texts of that row, counted from 1; before the first comes the last. A column with an asterisk
// before its name gives the texts of all rows.
export function bindTitle(title, { columns, rows }, row) {
  if (!rows.length) return title;
  const at = ((Math.round(row) - 1) % rows.length + rows.length) % rows.length;
  const bound = { ...title, data: { ...title.data, row: at + 1 } };
  for (const [field, name] of Object.entries(title.data?.map ?? {})) {
    const whole = name.startsWith('*'), column = columns.indexOf(whole ? name.slice(1) : name);
    if (column < 0) continue;
    bound[field] = whole
      ? rows.map(cells => String(cells[column] ?? '').trim()).filter(Boolean).join(JOINED)
      : String(rows[at][column] ?? '');
  }
  return bound;
}

// --- Tables: each source is read once at a time ---

let tables = new Map();  // id of the source -> {at, table, reading}

export function forgetTables() { tables.clear(); }

export async function dataTable(id, fresh = false) {
  const source = (S.show.dataSources ?? []).find(each => each.id === id);
  if (!source) throw t('ds.missing');
  const known = tables.get(id) ?? {};
  if (known.reading) return known.reading;
  if (!fresh && known.table && performance.now() - known.at < FRESH_MS) return known.table;
  tables.set(id, known);
  known.reading = invoke('data_read', { source });
  try {
    known.table = await known.reading;
    known.at = performance.now();
    return known.table;
  } finally {
    known.reading = null;
  }
}

// --- Rows ---

let boundTitles = () => S.show.cues.filter(cue => isTitle(cue) && cue.title.data?.source);

// Steps go round at the ends. Without a step the same row is read again; when the table no longer has it, the title
// keeps its texts: the file may just be being written.
function showRow(id, table, { delta = 0, row = null }) {
  const title = newestTitle(id);
  if (!title?.data) return;
  const current = title.data.row ?? 1, wanted = row ?? current + delta;
  if (row === null && !delta && current > table.rows.length) return;
  const bound = bindTitle(title, table, wanted);
  if (JSON.stringify(bound) !== JSON.stringify(title))
    saveTitle(id, bound, followsText(findCue(id)) ? usualName(bound) : undefined);
}

async function changeRow({ id, delta, row }) {
  const titles = boundTitles().filter(cue => !id || cue.id === id);
  for (const source of new Set(titles.map(cue => cue.title.data.source))) {
    try {
      const table = await dataTable(source, true);
      for (const cue of titles) if (cue.title.data.source === source) showRow(cue.id, table, { delta, row });
    } catch (error) { toast(errorText(error)); }
  }
}

let due = new Map();  // source -> when to read it again
let failing = new Set();
async function rereadSource({ id, refreshS }) {
  due.set(id, performance.now() + refreshS * 1000 - TICK_MS / 2);  // a tick that comes a little early counts
  try {
    const table = await dataTable(id, true);
    failing.delete(id);
    for (const cue of boundTitles()) if (cue.title.data.source === id && cue.id !== editing?.id) showRow(cue.id, table, {});
  } catch (error) {
    if (!failing.has(id)) toast(errorText(error));
    failing.add(id);
  }
}

function rereadTables() {
  const used = new Set(boundTitles().map(cue => cue.title.data.source));
  for (const source of S.show.dataSources ?? []) {
    if (!(source.refreshS > 0) || !used.has(source.id) || tables.get(source.id)?.reading) continue;
    if (performance.now() >= (due.get(source.id) ?? 0)) rereadSource(source);
  }
}

when('start', () => listen('title-row', changeRow));
when('ready', () => setInterval(rereadTables, TICK_MS));

menuEntries.push(
  cue => isTitle(cue) && cue.title.data?.source && {
    text: t('ds.next') + ` (${t('ds.row')} ${(cue.title.data.row ?? 1) + 1})`, action: () => changeRow({ id: cue.id, delta: 1 }),
  },
  cue => isTitle(cue) && cue.title.data?.source && {
    text: t('ds.prev'), action: () => changeRow({ id: cue.id, delta: -1 }),
  },
);

// --- The part of the title's dialog ---

let drawnBinding = '';
export async function drawBinding(root, title, change) {
  const sources = S.show.dataSources ?? [], data = title.data ?? {}, fields = ZunoTitle.fields(title);
  const key = JSON.stringify([sources, data, fields]);
  if (root.hasChildNodes() && key === drawnBinding) return;
  drawnBinding = key;
  const bind = async (next, fresh = false) => {
    const table = next.source ? await dataTable(next.source, fresh) : null;
    if (!editing || !openDialogs().length) return;
    if (!table) return change({ ...editing.title, data: undefined });
    const map = next.map ?? Object.fromEntries(
      ZunoTitle.fields(editing.title).map((field, i) => [field, table.columns[i]]).filter(([, column]) => column));
    change(bindTitle({ ...editing.title, data: { ...next, map } }, table, next.row ?? 1));
  };
  const guard = work => work.catch(error => toast(errorText(error)));
  const source = el('select', { onchange: () => guard(bind({ source: source.value, row: 1 }, true)) });
  fillSelect(source, [['', t('ds.none')], ...sources.map(({ id, name }) => [id, name])], data.source ?? '');
  const rows = [el('div', { class: 'field' }, el('span', {}, t('ds.title')), el('div', { class: 'row' }, source,
    el('button', { onclick: async () => {
      const chosen = await openDataSources(data.source);
      if (!editing) return;
      if (!editing.title.data?.source && chosen) guard(bind({ source: chosen, row: 1 }, true));
      else drawBinding(root, editing.title, change);
    } }, t('ds.manage'))))];
  const table = data.source ? await dataTable(data.source).catch(() => null) : null;
  if (key !== drawnBinding) return;
  if (table) {
    const step = row => guard(bind({ ...data, row }));
    const row = el('input', { type: 'number', value: data.row ?? 1, onchange: () => step(Number(row.value) || 1) });
    rows.push(el('div', { class: 'field' }, el('span', {}, t('ds.row')), el('div', { class: 'row' },
      el('button', { onclick: () => step((data.row ?? 1) - 1) }, '◀'), row,
      el('button', { onclick: () => step((data.row ?? 1) + 1) }, '▶'), el('span', { class: 'dim' }, t('ds.of', { n: table.rows.length })))));
    for (const field of fields) {
      const column = el('select', { onchange: () => {
        const { [field]: gone, ...map } = data.map ?? {};
        guard(bind({ ...data, map: column.value ? { ...map, [field]: column.value } : map }));
      } });
      fillSelect(column, [
        ['', t('ds.manual')], ...table.columns.map(name => [name, name]),
        ...table.columns.map(name => ['*' + name, t('ds.allRows', { c: name })]),
      ], data.map?.[field] ?? '');
      const label = t('tt.f.' + field);
      rows.push(el('label', { class: 'field' }, el('span', {}, t('ds.column', { f: label.startsWith('tt.f.') ? field : label })), column));
    }
  }
  root.replaceChildren(...rows);
}

addTexts({
  'ds.title': ['Data source', 'Nguồn dữ liệu'],
  'ds.none': ['None (typed text)', 'Không (chữ gõ tay)'],
  'ds.manage': ['Sources…', 'Nguồn…'],
  'ds.row': ['Row', 'Dòng'],
  'ds.of': ['of {n}', 'trên {n}'],
  'ds.column': ['{f}: column', '{f}: cột'],
  'ds.manual': ['(typed)', '(gõ tay)'],
  'ds.allRows': ['All rows of {c} (ticker)', 'Mọi dòng của {c} (chữ chạy)'],
  'ds.missing': ['The data source of this title no longer exists', 'Nguồn dữ liệu của title này không còn'],
  'ds.next': ['Next data row', 'Dòng dữ liệu tiếp'],
  'ds.prev': ['Previous data row', 'Dòng dữ liệu trước'],
});
