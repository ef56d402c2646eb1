// A show that is opened may want to send a screen, with its sound, to an address that is new here: the operator decides.

import { addTexts, t } from '../../shared/i18n.js';
import { S, when } from '../common/core.js';
import { confirmNext } from '../common/dialogs.js';
import { call } from '../common/commands.js';

async function ask(held) {
  for (const { ch, name, address } of held) {
    if (!await confirmNext(t('held.title'), t('held.text', { name, address }), t('held.send'))) continue;
    await call('set_output', { ch, settings: { ...S.outputs[ch].settings, srt: true } });
  }
}

when('start', () => listen('streams-held', ask));

addTexts({
  'held.title': ['Stream of a screen', 'Luồng của màn chiếu'],
  'held.text': [
    'This show wants to send the picture and sound of "{name}" to {address}. Send it?',
    'Show này muốn gửi hình và tiếng của "{name}" tới {address}. Gửi không?',
  ],
  'held.send': ['Send', 'Gửi'],
});
