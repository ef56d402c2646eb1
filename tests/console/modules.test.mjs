// What a slip in one of the console's modules would only show once somebody presses the button: a name that is used
// but not imported, a text that is missing or there twice. And no two modules need each other: which of them loads first
// would hang on who else imports them, and a change in one could break the loading of all.
//
//   NODE_PATH=/usr/share/nodejs node tests/console/modules.test.mjs
import assert from 'node:assert/strict';
import fs from 'node:fs';
import {createRequire} from 'node:module';
import path from 'node:path';
import test from 'node:test';
import {fileURLToPath} from 'node:url';

const require = createRequire(import.meta.url);
const acorn = require('acorn'), {analyze} = require('eslint-scope');
const ui = path.resolve(path.dirname(fileURLToPath(import.meta.url)), '../../ui');
const files = ['shared/i18n.js', 'shared/position.js', 'shared/stills.js', 'multiview/layouts.js', 'multiview/wall.js',
               'icons/icons.js', 'index.html',
               ...fs.readdirSync(`${ui}/console`, {recursive: true}).filter((name) => name.endsWith('.js')).sort()
                   .map((name) => `console/${name}`)];
const read = (name) => fs.readFileSync(`${ui}/${name}`, 'utf8').replace(/^ *\/\/.*$/gm, '');
const sources = new Map(files.map((name) => [name, read(name)]));
const parse = (source) =>
  acorn.parse(source, {ecmaVersion: 2022, sourceType: 'module', ranges: true, locations: true});

test('each module imports what it uses', () => {
  const owners = new Map(), used = [];
  for (const [file, source] of sources) {
    if (!file.endsWith('.js')) continue;
    const {globalScope} = analyze(parse(source), {ecmaVersion: 2022, sourceType: 'module'});
    for (const {name, defs} of globalScope.childScopes[0].variables) {
      if (defs.some((definition) => definition.type !== 'ImportBinding')) owners.set(name, file);
    }
    for (const {identifier: {name, loc}} of globalScope.through) used.push({file, name, line: loc.start.line});
  }
  const missing = used.filter(({name}) => owners.has(name));
  assert.deepEqual(missing.map(({file, line, name}) => `${file}:${line} ${name} of ${owners.get(name)}`), []);
});

test('no module imports itself by way of others', () => {
  const imports = (file) => parse(sources.get(file)).body.filter(({source}) => source)
    .map(({source}) => path.join(path.dirname(file), source.value)).filter((name) => sources.has(name));
  const done = new Set(), circles = [];
  const follow = (file, way) => {
    if (way.includes(file)) return circles.push([...way.slice(way.indexOf(file)), file].join(' → '));
    if (done.has(file)) return;
    for (const name of imports(file)) follow(name, [...way, file]);
    done.add(file);
  };
  for (const file of sources.keys()) if (file.endsWith('.js')) follow(file, []);
  assert.deepEqual(circles, []);
});

test('every text is there, once', () => {
  const owners = new Map(), twice = [], missing = [];
  for (const [file, source] of sources) {
    for (const [, key] of source.matchAll(/^  '([\w.]+)': \[/gm)) {
      if (owners.has(key)) twice.push(`${key} in ${owners.get(key)} and ${file}`);
      owners.set(key, file);
    }
  }
  for (const [file, source] of sources) {
    for (const [, literal, attribute] of source.matchAll(/\bt\('([\w.]+)'[,)]|data-i18n(?:-\w+)?="([\w.]+)"/g)) {
      const key = literal ?? attribute;
      if (!owners.has(key)) missing.push(`${key} in ${file}`);
    }
  }
  assert.deepEqual({twice, missing}, {twice: [], missing: []});
});

test('no two panels call an element the same', () => {
  const owners = new Map(), twice = [];
  for (const [file, source] of sources) {
    for (const [, id] of source.matchAll(/ id="(\w+)"/g)) {
      if (owners.has(id)) twice.push(`${id} in ${owners.get(id)} and ${file}`);
      owners.set(id, file);
    }
  }
  assert.deepEqual(twice, []);
});
