// Every layout of a monitor wall, on walls of every shape: nothing lies outside or over something else.
import assert from 'node:assert/strict';
import fs from 'node:fs';
import {test} from 'node:test';

const script = fs.readFileSync(new URL('../../ui/multiview/layouts.js', import.meta.url), 'utf8');
const {layOut} = await import(`data:text/javascript,${encodeURIComponent(script)}`);
const LAYOUTS = ['pp8', 'pp18', 'pp32', 'pgmbig', 'grid9', 'grid16', 'pp', 'auto', 'widepgm', 'wide', 'strip', 'tall', 'unknown'];

test('cells fill whole pixels of the wall and never cover each other', () => {
  for (const [W, H] of [[1920, 1080], [1366, 768], [3840, 960], [3840, 640], [1080, 1920], [500, 500]]) {
    for (const layout of LAYOUTS) {
      const name = `${layout} on ${W}x${H}`, {cells, unit} = layOut({layout, fit: 'fit'}, W, H);
      assert.ok(unit > 0, name);
      for (const kind of ['pgm', 'pvw']) assert.equal(cells.filter(({t}) => t === kind).length, 1, name);
      cells.forEach((a, i) => {
        assert.ok([a.x, a.y, a.w, a.h].every(Number.isInteger), name);
        assert.ok(a.x >= 0 && a.y >= 0 && a.w > 0 && a.h > 0 && a.x + a.w <= W && a.y + a.h <= H, `${name}: ${JSON.stringify(a)}`);
        for (const b of cells.slice(i + 1)) {
          assert.ok(a.x + a.w <= b.x || b.x + b.w <= a.x || a.y + a.h <= b.y || b.y + b.h <= a.y, name);
        }
      });
    }
  }
});

test('the automatic layout follows the shape of the wall', () => {
  const first = (W, H) => layOut({layout: 'auto'}, W, H).cells;
  assert.deepEqual(first(1920, 1080), layOut({layout: 'pp8'}, 1920, 1080).cells);
  assert.deepEqual(first(3840, 960), layOut({layout: 'widepgm'}, 3840, 960).cells);
  assert.deepEqual(first(1080, 1920), layOut({layout: 'tall'}, 1080, 1920).cells);
});
