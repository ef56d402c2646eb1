// The tables that fill titles, as the title's dialog needs them. Titles on air follow theirs without the console.

import { addTexts, t } from '../../shared/i18n.js';
import { S } from '../common/core.js';

let FRESH_MS = 3000;

export let bindTitle = ZunoTitleChanges.bind;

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

addTexts({
  'ds.missing': ['The data source of this title no longer exists', 'Nguồn dữ liệu của title này không còn'],
});
