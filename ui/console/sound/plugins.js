// The VST3 plug-ins of a microphone or of the Master, in the dialog of its sound.

import { addTexts, t } from '../../shared/i18n.js';
import { call } from '../common/commands.js';
import { el, fileName, when } from '../common/core.js';
import { mixState } from './mixer-state.js';

let shown = null;  // the list in the open dialog

function nameOf(path) { return fileName(path).replace(/\.vst3$/i, ''); }

// Fills `root` with the plug-ins of `fx`, which changes with every edit. `owner` is an input's id or 'master'.
export function showPlugins(root, fx, owner, changed) {
  const list = el('ul', { class: 'plugin-rows' });
  const add = el('select', { class: 'add-plugin' });
  const edited = () => {
    draw();
    changed();
  };
  const row = (slot, index) => {
    const on = el('input', {
      type: 'checkbox', title: t('vst.on'), onchange: () => { slot.bypass = !on.checked; edited(); },
    });
    on.checked = !slot.bypass;
    const name = el('span', { title: slot.path }, slot.name || nameOf(slot.path));
    if (slot.error) name.append(el('small', {}, slot.error));
    const edit = el('button', { type: 'button', onclick: () => call('vst_edit', { owner, index }).catch(() => {}) }, t('vst.edit'));
    const remove = el('button', {
      type: 'button', title: t('vst.remove'), onclick: () => { fx.vst.splice(index, 1); edited(); },
    }, '✕');
    return el('li', {}, on, name, edit, remove);
  };
  const draw = () => list.replaceChildren(...fx.vst.map(row));
  add.onchange = async () => {
    const chosen = add.value === 'browse' ? await pickFolder({ title: t('vst.browse') }) : add.value;
    add.value = '';
    if (!chosen) return;
    fx.vst.push({ path: chosen, name: nameOf(chosen), state: '', bypass: false });
    edited();
  };
  const option = (value, text, more = {}) => el('option', { value, ...more }, text);
  const offer = installed => add.replaceChildren(
    option('', t('vst.add')),
    ...installed.map(plugin => option(plugin.path, plugin.name)),
    ...(installed.length ? [] : [option('none', t('vst.none'), { disabled: true })]),
    option('browse', t('vst.browse')),
  );
  offer([]);
  invoke('vst_installed').then(offer, () => {});
  draw();
  root.replaceChildren(el('h3', {}, t('vst.title')), list, add);
  shown = { root, fx, owner, draw };
}

// The program tells the real name of each plug-in, why one is not there, and the mark that stands for its settings.
when('mixer', () => {
  if (!shown?.root.closest('dialog[open]')) return;
  const { fx, owner, draw } = shown;
  const stored = (owner === 'master' ? mixState.masterFx : mixState.inputs.find(input => input.id === owner)?.fx)?.vst ?? [];
  if (stored.length !== fx.vst.length || stored.some((slot, i) => slot.path !== fx.vst[i].path)) return;
  const news = fx.vst.map((slot, i) => ({ ...slot, state: stored[i].state, name: stored[i].name, error: stored[i].error }));
  if (JSON.stringify(news) === JSON.stringify(fx.vst)) return;
  fx.vst.forEach((slot, i) => Object.assign(slot, news[i]));
  draw();
});

// The program keeps what it is told here.
async function readStates(owner) { return await invoke('vst_states', { owner }).catch(() => []); }

// What a dialog has to do with the plug-ins' own settings: keep what was turned in their windows meanwhile, or give
// `before`, the effects of when this was called, what they had then.
export function pluginSettings(owner, before) {
  const asked = before.vst.length ? readStates(owner) : [];
  return {
    keep: () => readStates(owner),
    async putBack() {
      const states = await asked;
      if (!states.length) return false;
      await readStates(owner);
      for (const slot of before.vst) {
        const its = states.find(one => slot.state === '#' + one.id);
        if (its) slot.state += ':' + its.state;
      }
      return true;
    },
  };
}

addTexts({
  'vst.title': ['VST3 plugins', 'Plugin VST3'],
  'vst.add': ['+ Add VST3 plugin…', '+ Thêm plugin VST3…'],
  'vst.browse': ['Choose a .vst3 folder…', 'Chọn thư mục .vst3…'],
  'vst.edit': ['Edit', 'Chỉnh'],
  'vst.on': ['On', 'Bật'],
  'vst.remove': ['Remove', 'Gỡ'],
  'vst.none': ['(no VST3 plugin installed)', '(chưa cài plugin VST3 nào)'],
});
