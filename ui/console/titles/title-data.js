// Titles that are filled from tables: which column goes into which text, and the row that is shown.

import { addTexts, t } from '../../shared/i18n.js';
import { $, el, fillSelect, menuEntries, S, setDisabled } from '../common/core.js';
import { toast } from '../common/dialogs.js';
import { call, errorText } from '../common/commands.js';
import { openDataSources } from './data-sources.js';
import { editing } from './title-editing.js';
import { bindTitle, dataTable } from './title-tables.js';
import { isTitle } from './titles.js';

function step(name, cue) {
  call('function_run', { function: name, input: cue.id, value: '' }).catch(() => {});
}

menuEntries.push(
  cue => isTitle(cue) && cue.title.data?.source && {
    text: t('ds.next') + ` (${t('ds.row')} ${(cue.title.data.row ?? 1) + 1})`, action: () => step('DataSourceNextRow', cue),
  },
  cue => isTitle(cue) && cue.title.data?.source && {
    text: t('ds.prev'), action: () => step('DataSourcePreviousRow', cue),
  },
);

// --- The part of the title's dialog ---

let drawnBinding = '';
export async function drawBinding(root, title, change) {
  const session = editing, sources = S.show.dataSources ?? [], fields = ZunoTitle.fields(title);
  const { mark, after, said, ...data } = title.data ?? {};  // these change with the texts of the table
  const key = JSON.stringify([sources, data, fields]);
  if (root.hasChildNodes() && key === drawnBinding) return;
  drawnBinding = key;
  // Saved before the table is there, the title would keep its old texts.
  let chosen;
  const choose = async id => {
    chosen = id;
    setDisabled($('dlgTitleOk'), true);
    const table = id ? await dataTable(id, true).catch(error => { toast(errorText(error)); }) : null;
    if (editing !== session || chosen !== id) return;
    setDisabled($('dlgTitleOk'), false);
    if (!id) return change({ ...editing.title, data: undefined });
    if (!table) return source.value = editing.title.data?.source ?? '';
    const map = Object.fromEntries(
      ZunoTitle.fields(editing.title).map((field, i) => [field, table.columns[i]]).filter(([, column]) => column));
    change(bindTitle({ ...editing.title, data: { source: id, map } }, table, 1));
  };
  const source = el('select', { onchange: () => choose(source.value) });
  fillSelect(source, [['', t('ds.none')], ...sources.map(({ id, name }) => [id, name])], data.source ?? '');
  const rows = [el('div', { class: 'field' }, el('span', {}, t('ds.title')), el('div', { class: 'row' }, source,
    el('button', { onclick: async () => {
      const id = await openDataSources(data.source);
      if (!editing) return;
      if (!editing.title.data?.source && id) choose(id);
      else drawBinding(root, editing.title, change);
    } }, t('ds.manage'))))];
  if (!root.hasChildNodes()) root.append(...rows);  // a source that does not answer can be replaced
  const table = data.source && await dataTable(data.source).catch(error => {
    rows.push(el('p', { class: 'note' }, errorText(error)));
  });
  if (key !== drawnBinding || editing !== session) return;
  if (table) {
    // From the table that is shown, as Enter or Save may follow at once; then from the newest one.
    const rebind = async next => {
      const wanted = { ...editing.title.data, ...next };
      change(bindTitle({ ...editing.title, data: wanted }, table, wanted.row ?? 1));
      row.value = editing.title.data.row;
      const newest = await dataTable(data.source).catch(error => { toast(errorText(error)); });
      if (!newest || newest === table || editing !== session || editing.title.data?.source !== data.source) return;
      change(bindTitle(editing.title, newest, editing.title.data.row, editing.title.data.said));
    };
    const step = by => rebind({ row: (editing.title.data.row ?? 1) + by });
    const row = el('input', { type: 'number', value: data.row ?? 1, onchange: () => rebind({ row: Number(row.value) || 1 }) });
    rows.push(el('div', { class: 'field' }, el('span', {}, t('ds.row')), el('div', { class: 'row' },
      el('button', { onclick: () => step(-1) }, '◀'), row,
      el('button', { onclick: () => step(1) }, '▶'), el('span', { class: 'dim' }, t('ds.of', { n: table.rows.length })))));
    for (const field of fields) {
      const column = el('select', { onchange: () => {
        const { [field]: gone, ...map } = editing.title.data.map ?? {};
        rebind({ map: column.value ? { ...map, [field]: column.value } : map });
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
  'ds.next': ['Next data row', 'Dòng dữ liệu tiếp'],
  'ds.prev': ['Previous data row', 'Dòng dữ liệu trước'],
});
