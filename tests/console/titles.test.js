// The console beside titles that the program changes: the dialog, the tiles, rows of a table.
(async () => {
  const { pause, until, same } = standIn;
  const saves = () => standIn.calls.filter(([called]) => called === 'title_save').map(([, args]) => args);
  const title = () => S.show.cues.at(-1).title;

  // The program's side: only what was changed is taken over.
  standIn.commands.title_save = ({ id, name, cfg, changed }) => {
    const cue = standIn.world.show.cues.find(each => each.id === id);
    if (!cue) return;
    cue.title = { ...cue.title };
    for (const key of changed) cue.title[key] = cfg[key];
    cue.displayName = name || 'Usual';
    standIn.sendShow();
    return id;
  };
  let opened = 0;
  const open = design => {
    const cue = { ...standIn.world.show.cues[4], id: '00000000-0000-4000-9000-' + String(++opened).padStart(12, '0'), displayName: 'Score', source: '/a.html', pageVersion: 1 };
    standIn.world.show.cues = [...standIn.world.show.cues.filter(each => !each.title), { ...cue, title: { ...ZunoTitle.DEFAULTS, ...design } }];
    standIn.sendShow();
  };

  const tests = {
    async 'no text ends the script of the page'() {
      const ends = doneText => ZunoTitle.html({ ...ZunoTitle.DEFAULTS, template: 'countdown', doneText }).match(/<\/script/gi).length;
      same(ends('</script><script>evil()</script>'), ends('Now'));
    },
    async 'the pages with a clock or a ticker run'() {
      const frame = document.body.appendChild(document.createElement('iframe'));
      for (const [part, shown, design] of [
        ['c', /^0[45]:\d\d$/, { template: 'countdown' }],
        ['c', /^(\d+:)?\d\d:\d\d$/, { template: 'countdown', mode: 'target' }],
        ['c', /^05:00$/, { template: 'countdown', mode: 'manual' }],
        ['c', /^05:00$/, { template: 'scoreboard' }],
        ['c', /^\d\d:\d\d:\d\d$/, { template: 'clock' }],
        ['r', /^One\s+•\s+Two\s+•\s+One/, { template: 'ticker', text: 'One\n\nTwo\n' }],
      ]) {
        frame.srcdoc = ZunoTitle.html({ ...ZunoTitle.DEFAULTS, ...design });
        await new Promise(done => { frame.onload = done; });
        await until(JSON.stringify(design), () => shown.test(frame.contentDocument.getElementById(part).textContent));
      }
      frame.remove();
    },
    async 'a ticker that has run for a while comes in again when it goes on air'() {
      const frame = document.body.appendChild(document.createElement('iframe'));
      frame.srcdoc = ZunoTitle.html({ ...ZunoTitle.DEFAULTS, template: 'ticker' });
      await new Promise(done => { frame.onload = done; });
      const line = frame.contentDocument.getElementById('r');
      const place = () => new DOMMatrix(frame.contentWindow.getComputedStyle(line).transform).m41;
      for (const move of line.getAnimations()) move.currentTime = 1e6;
      await until('the endless round', () => place() < 0);
      frame.contentWindow.__zunoBegin();
      same(place() > 0, true);
      frame.remove();
    },
    async 'a free design shows a long comment to its end'() {
      const frame = document.body.appendChild(document.createElement('iframe'));
      frame.style.cssText = 'width:960px;height:540px';
      const items = [{ type: 'text', x: 6, y: 81, w: 46, h: 7, size: 1.6 }];
      frame.srcdoc = ZunoTitle.html({ template: 'custom', items, text1: 'Hello', social: true });
      await new Promise(done => { frame.onload = done; });
      const page = frame.contentDocument, text = page.querySelector('[data-f]'), words = page.createRange();
      frame.contentWindow.__zunoTitle({ text1: 'What a beautiful evening, greetings to all of you! '.repeat(6) });
      await until('its end', () => {
        words.selectNodeContents(text);
        const all = words.getBoundingClientRect(), seen = page.querySelector('.i').getBoundingClientRect();
        return all.left >= seen.left && all.right <= seen.right && all.top >= seen.top && all.bottom <= seen.bottom;
      });
      frame.remove();
    },
    async 'a countdown keeps its time when the clock is set'() {
      const frame = document.body.appendChild(document.createElement('iframe'));
      frame.srcdoc = ZunoTitle.html({ ...ZunoTitle.DEFAULTS, template: 'countdown' });
      await new Promise(done => { frame.onload = done; });
      frame.contentWindow.Date.now = () => 0;
      await until('some seconds', () => /^04:5[0-7]$/.test(frame.contentDocument.getElementById('c').textContent));
      frame.remove();
    },
    async 'what a phone could not change is said'() {
      standIn.emit('title-text', { id: null, field: 'Other', value: 'C', error: 'no text box "Other"' });
      await until('the notice', () => $('toast').textContent === 'no text box "Other"');
      same(saves().length, 0);
    },
    async 'the dialog saves what was changed in it, next to what changed on air'() {
      open({ template: 'scoreboard' });
      openTitleDialog(S.show.cues.at(-1));
      const team = [...document.querySelectorAll('#ttFields input')].find(input => input.value === 'HOME');
      team.value = 'HÀ NỘI';
      team.dispatchEvent(new Event('input'));
      document.querySelector('#ttScores [data-op="scoreup"]').click();
      await until('the call', () => standIn.calls.some(([called, args]) => called === 'function_run' && args.function === 'scoreup'));
      standIn.world.show.cues.at(-1).title = { ...title(), score1: '1' };
      standIn.sendShow();
      await until('the point', () => $('ttScore1').textContent === '1');
      $('dlgTitle').close('ok');
      await until('the team', () => title().team1 === 'HÀ NỘI');
      same([title().score1, saves().at(-1).changed], ['1', ['team1']]);
    },
    async 'a new starting time ends the running clock, and nothing else does'() {
      for (const [typed, wanted, runs] of [[['7'], 7], [[''], 0], [['7', '5'], 5, true]]) {
        const before = saves().length;
        open({ template: 'countdown', mode: 'manual', timer: { running: true, ms: 5000, at: 0, dir: 'down' } });
        openTitleDialog(S.show.cues.at(-1));
        const minutes = [...document.querySelectorAll('#ttFields input[type=number]')][0];
        for (const value of typed) {
          minutes.value = value;
          minutes.dispatchEvent(new Event('input'));
        }
        $('dlgTitle').close('ok');
        await until('the minutes', () => saves().length > before && title().minutes === wanted);
        same(title().timer?.running, runs);
      }
    },
    async 'its picture in the list stays while its name and its texts change'() {
      open({ template: 'lower3' });
      const cue = standIn.world.show.cues.at(-1), tile = () => document.querySelector(`.tile[data-id="${cue.id}"]`);
      const frame = () => tile()?.querySelector('iframe');
      await until('the tile', frame);
      const first = frame();
      Object.assign(cue, { displayName: 'Other name', pageVersion: 9, title: { ...cue.title, title: 'B' } });
      standIn.sendShow();
      await until('the name', () => tile().textContent.includes('Other name'));
      same(frame() === first, true);
      cue.title = { ...cue.title, accent: '#00ff00' };
      cue.pageVersion = 10;
      standIn.sendShow();
      await until('the new look', () => frame() !== first);
    },
    async 'an imported design is saved as it lies'() {
      standIn.commands.title_import_gt = () => ({ template: 'custom', title: 'GT', items: [{ type: 'rect', x: 4.7, y: 74.53, dur: 0.33 }] });
      importGtTitle('/a.gtzip');
      await until('the designer', () => $('dlgTitle').open);
      $('dlgTitleOk').click();
      await until('the title', () => saves().some(({ id, cfg }) => id === null && cfg.items[0].x === 4.7));
    },
    async 'the step of an imported object is found whatever signs its name has'() {
      open({ template: 'custom', items: [{ type: 'rect', sid: "Ann's" }], gtSb: { Hide: [{ s: "Ann's", k: 'out-down', d: 0, t: 0 }] } });
      openTitleDialog(S.show.cues.at(-1));
      same($('tdSbAnim').value, 'out-down');
      $('dlgTitle').close('cancel');
    },
    async 'a text of two lines keeps them when a letter of it changes'() {
      open({ template: 'custom', items: [{ type: 'text', key: 'words' }], words: 'One\nTwo' });
      openTitleDialog(S.show.cues.at(-1));
      $('tdText').value += '!';
      $('tdText').dispatchEvent(new Event('input'));
      $('dlgTitle').close('ok');
      await until('the letter', () => title().words.endsWith('!'));
      same(title().words, 'One\nTwo!');
    },
    async 'a keyframe with another time keeps its place'() {
      for (const x of [10, 60]) {
        open({ template: 'custom', items: [{ type: 'rect', kf: [{ t: 0, x, y: 0, w: 9, h: 9 }] }] });
        openTitleDialog(S.show.cues.at(-1));
        if (x === 10) $('dlgTitle').close('cancel');
      }
      const time = document.querySelector('#tdKfRows input');
      time.value = '1';
      time.dispatchEvent(new Event('change'));
      $('dlgTitle').close('ok');
      await until('the time', () => title().items[0].kf[0].t === 1);
      same(title().items[0].kf[0].x, 60);
    },
    async 'a storyboard moves the same item when one before it is deleted'() {
      open({ template: 'custom', items: [1, 2, 3].map(x => ({ type: 'rect', x })), gtSb: { Goal: [{ s: 'i3', k: 'left', d: 0, t: 0 }] } });
      openTitleDialog(S.show.cues.at(-1));
      $('tdList').value = '1';
      $('tdList').dispatchEvent(new Event('change'));
      $('tdDelete').click();
      $('tdAddRect').click();
      $('dlgTitle').close('ok');
      await until('the items', () => title().items[1].x === 3);
      same(title().items.map(ZunoTitle.itemSid).map(name => name === 'i3'), [false, true, false]);
    },
    async 'its triggers are set beside its own dialog, and so is its name'() {
      open({ template: 'lower3' });
      openTitleDialog(S.show.cues.at(-1));
      $('ttBehaviour').click();
      $('btnAddTrigger').click();
      $('cueName').value = 'Speaker';
      $('dlgCueOk').click();
      const edit = () => standIn.calls.find(([called]) => called === 'update_cue')?.[1].cue;
      await until('the trigger', () => edit()?.triggers.length === 1);
      same([edit().title.template, $('dlgTitle').open], ['lower3', true]);
      $('dlgTitle').close('ok');
      await until('the title', () => saves().length);
      same(saves()[0].name, 'Speaker');
    },
    async 'a row that is typed right before Save counts, and Save waits for a new table'() {
      let answer;
      standIn.commands.data_read = ({ source }) => source.id === 'guests' ? { columns: ['name'], rows: [['An'], ['Bình']] }
        : new Promise(done => { answer = done; });
      standIn.world.show.dataSources = ['guests', 'slow'].map(id => ({ id, name: id }));
      open({ data: { source: 'guests', row: 1, map: { title: 'name' } } });
      const changeAndSave = async (control, value) => {
        openTitleDialog(S.show.cues.at(-1));
        await until('the ' + control, () => document.querySelector('#ttData ' + control));
        document.querySelector('#ttData ' + control).value = value;
        document.querySelector('#ttData ' + control).dispatchEvent(new Event('change'));
        $('dlgTitleOk').click();
      };
      await changeAndSave('input', '2');
      await until('the second guest', () => title().title === 'Bình');

      await changeAndSave('select', 'slow');
      same($('dlgTitle').open, true);
      answer({ columns: ['name'], rows: [['Chi']] });
      await until('the table', () => !$('dlgTitleOk').disabled);
      $('dlgTitleOk').click();
      await until('the guest of the new table', () => title().title === 'Chi');
    },
    async 'a source that does not answer can be replaced, and says why in the end'() {
      let end;
      standIn.commands.data_read = () => new Promise((done, failed) => { end = failed; });
      standIn.world.show.dataSources = [{ id: 'dead', name: 'Dead' }];
      open({ data: { source: 'dead', row: 1, map: { title: 'name' } } });
      openTitleDialog(S.show.cues.at(-1));
      same(document.querySelectorAll('#ttData button').length, 1);
      await until('the question', () => end);
      end('HTTP 403');
      await until('the reason', () => $('ttData').textContent.includes('HTTP 403'));
      $('dlgTitle').close('cancel');
    },
    async 'the dialog never mixes the texts of two rows when somebody steps on air'() {
      const table = { columns: ['name', 'role'], rows: [['An', 'Guest'], ['Bihn', 'Guest'], ['Chi', 'Judge']] };
      standIn.commands.data_read = () => table;
      standIn.world.show.dataSources = [{ id: 'people', name: 'People' }];
      const change = (input, value) => {
        input.value = value;
        for (const kind of ['input', 'change']) input.dispatchEvent(new Event(kind));
      };
      const texts = async edit => {
        const data = { source: 'people', map: { title: 'name', subtitle: 'role' } }, before = saves().length;
        open(bindTitle({ data }, table, 2));
        openTitleDialog(S.show.cues.at(-1));
        await until('the row', () => document.querySelector('#ttData input'));
        edit();
        standIn.world.show.cues.at(-1).title = bindTitle(title(), table, 3);
        standIn.sendShow();
        $('dlgTitle').close('ok');
        await until('Save', () => saves().length > before);
        return [title().title, title().subtitle];
      };
      const name = () => [...document.querySelectorAll('#ttFields input')].find(input => input.value === 'Bihn');
      same(await texts(() => change(name(), 'Bình')), ['Chi', 'Judge'], 'typed:');
      same(await texts(() => change(document.querySelector('#ttData input'), '1')), ['An', 'Guest'], 'chosen:');
    },
    async 'a title that is filled from a table stays so as a free design, and is called after it'() {
      open({ title: 'An', data: { source: 'guests', row: 1, map: { title: 'name', subtitle: 'role' } } });
      openTitleDialog(S.show.cues.at(-1));
      $('ttTemplate').value = 'custom';
      $('ttTemplate').dispatchEvent(new Event('change'));
      $('dlgTitle').close('ok');
      await until('the design', () => title().template === 'custom');
      const next = bindTitle(title(), { columns: ['name', 'role'], rows: [['An', 'Host'], ['Bình', 'Guest']] }, 2);
      same([next.text1, next.text2, ZunoTitleChanges.usualName(next)], ['Bình', 'Guest', 'Bình']);
    },
    async 'a look at the free design leaves a title in the hands of its table'() {
      open({ title: 'An', data: { source: 'guests', row: 1, map: { title: 'name', subtitle: 'role' } } });
      openTitleDialog(S.show.cues.at(-1));
      for (const template of ['custom', 'name']) {
        $('ttTemplate').value = template;
        $('ttTemplate').dispatchEvent(new Event('change'));
      }
      $('dlgTitle').close('ok');
      await until('the template', () => title().template === 'name');
      const table = { columns: ['name', 'role'], rows: [['An', 'Host'], ['Bình', 'Guest']] };
      const { live } = ZunoTitleChanges.change({
        title: title(), name: 'A', change: 'row', given: { source: 'guests', table, delta: 1, row: null }, lang: 'en',
      });
      same(live, { title: 'Bình', subtitle: 'Guest' }, 'in place, without another entrance:');
    },
    async 'rows go round, and a column can be one line'() {
      const table = { columns: ['name', 'role'], rows: [['An', 'Host'], ['Bình', ''], ['Chi']] };
      const bound = row => bindTitle({ data: { map: { title: 'name', subtitle: 'role', text: '*role', label: 'gone' } } }, table, row);
      same([bound(0).title, bound(4).title, bound(3).subtitle, bound(2).data.row], ['Chi', 'An', '', 2]);
      same([bound(1).text, 'label' in bound(1)], ['Host', false]);
    },
  };

  await standIn.run(tests);
})();
