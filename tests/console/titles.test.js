// How the console changes titles: quick changes, the dialog beside them, values that are none, rows of a table.
(async () => {
  const { pause, until, same } = standIn;
  const saves = () => standIn.calls.filter(([called]) => called === 'title_save').map(([, args]) => args);
  const command = (op, value = '') => standIn.emit('title-cmd', { id: null, op, value });
  const title = () => S.show.cues.at(-1).title;

  // The program's side: saving takes its time, and the show is announced before the answer.
  let slow = 40;
  standIn.commands.title_save = async ({ id, name, cfg }) => {
    await pause(slow);
    const cue = standIn.world.show.cues.find(each => each.id === id);
    Object.assign(cue, { displayName: name, title: cfg, pageVersion: (cue.pageVersion ?? 0) + 1 });
    standIn.sendShow();
    return id;
  };
  const open = design => {
    const cue = { ...standIn.world.show.cues[4], id: '00000000-0000-4000-8000-00000000abcd', displayName: 'Score', source: '/a.html', pageVersion: 1 };
    standIn.world.show.cues = [...standIn.world.show.cues.filter(each => !each.title), { ...cue, title: { ...ZunoTitle.DEFAULTS, ...design } }];
    standIn.sendShow();
  };

  const tests = {
    async 'ten quick points are ten points, in fewer pages'() {
      open({ template: 'scoreboard' });
      for (let i = 0; i < 10; i++) command('ScoreUp', '2');
      await until('ten points', () => title().score2 === '10');
      if (saves().length > 3) throw new Error(saves().length + ' pages');
      same(saves().at(-1).live.score2, '10');
    },
    async 'a text in place, a colour by another page, a colour that is none not at all'() {
      open({ template: 'custom', items: [{ type: 'text', key: 'Name' }, { type: 'rect', key: 'Bar' }], Name: 'A' });
      const id = S.show.cues.at(-1).id;
      standIn.emit('title-text', { id, field: '', value: 'B' });
      await until('the text', () => title().Name === 'B');
      same(saves().at(-1).live, { Name: 'B' });
      standIn.emit('title-color', { id, field: 'Bar', value: '#00aa00' });
      await until('the colour', () => title().items[1].bg === '#00aa00');
      same([saves().at(-1).live, title().items[1].fill, title().Name], [null, true, 'B']);
      standIn.emit('title-color', { id, field: 'Bar', value: 'green' });
      standIn.emit('title-text', { id, field: 'Other', value: 'C' });
      await pause(80);
      same(saves().length, 2);
    },
    async 'no text ends the script of the page'() {
      const ends = doneText => ZunoTitle.html({ ...ZunoTitle.DEFAULTS, template: 'countdown', doneText }).match(/<\/script/gi).length;
      same(ends('</script><script>evil()</script>'), ends('Now'));
    },
    async 'a remote control finds a title again whose text it has changed'() {
      open({ template: 'lower3', title: 'Score' });
      standIn.emit('title-text', { id: S.show.cues.at(-1).id, field: 'title', value: 'Ben' });
      await until('the text', () => title().title === 'Ben');
      same(S.show.cues.at(-1).displayName, 'Score');
    },
    async 'a clock is set, moved and never broken'() {
      open({ template: 'countdown', mode: 'manual', minutes: 1 });
      command('setcountdown', '1:30');
      await until('the time', () => title().timer?.ms === 90000);
      command('adjustcountdown', '-100');
      await until('zero', () => title().timer.ms === 0);
      command('adjustcountdown', 'soon');
      command('setcountdown', 'x');
      await pause(80);
      same([title().timer.ms, saves().length], [0, 2]);
      command('resetcountdown');
      await until('the start', () => title().timer.ms === 60000);
    },
    async 'the dialog saves what was changed in it, next to what changed on air'() {
      open({ template: 'scoreboard' });
      openTitleDialog(S.show.cues.at(-1));
      const team = [...document.querySelectorAll('#ttFields input')].find(input => input.value === 'HOME');
      team.value = 'HÀ NỘI';
      team.dispatchEvent(new Event('input'));
      command('ScoreUp', '1');
      await until('the point', () => title().score1 === '1');
      same($('ttScore1').textContent, '1');
      $('dlgTitle').close('ok');
      await until('the team', () => title().team1 === 'HÀ NỘI');
      same(title().score1, '1');
    },
    async 'a title that was removed does not come back by a late save'() {
      open({ template: 'scoreboard' });
      slow = 150;
      command('ScoreUp');
      await pause(20);
      command('ScoreUp');
      standIn.world.show.cues.pop();
      standIn.commands.title_save = async () => { await pause(slow); };
      standIn.sendShow();
      await pause(400);
      same(saves().length, 1);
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
    async 'its triggers are set beside its own dialog'() {
      open({ template: 'lower3' });
      openTitleDialog(S.show.cues.at(-1));
      $('ttBehaviour').click();
      $('btnAddTrigger').click();
      $('dlgCueOk').click();
      const edit = () => standIn.calls.find(([called]) => called === 'update_cue')?.[1].cue;
      await until('the trigger', () => edit()?.triggers.length === 1);
      same([edit().title.template, $('dlgTitle').open], ['lower3', true]);
      $('dlgTitle').close('cancel');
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
