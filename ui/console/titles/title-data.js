// Titles that are filled from tables: which column goes into which text, and the row that is shown.

import { addTexts, t } from '../../shared/i18n.js';
import { el, fillSelect, menuEntries, S } from '../common/core.js';
import { openDialogs, toast } from '../common/dialogs.js';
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
  const sources = S.show.dataSources ?? [], fields = ZunoTitle.fields(title);
  const { mark, said, ...data } = title.data ?? {};  // these change with the texts of the table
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
  'ds.next': ['Next data row', 'Dòng dữ liệu tiếp'],
  'ds.prev': ['Previous data row', 'Dòng dữ liệu trước'],
});
