// The tables that fill titles. A table is read by the command `data_read`; all titles of one source change from the
// same reading.

import { addTexts, t } from '../../shared/i18n.js';
import { S } from '../common/core.js';

let JOINED = '   •   ';
let FRESH_MS = 3000;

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

export function isReading(id) { return Boolean(tables.get(id)?.reading); }

addTexts({
  'ds.missing': ['The data source of this title no longer exists', 'Nguồn dữ liệu của title này không còn'],
});
