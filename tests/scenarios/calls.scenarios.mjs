import {card, cardNames} from './sound_cards.scenarios.mjs';

export const steady = {
  call2: {samples: ['selftest_red_green.png'], beside: card, env: {...cardNames, ZUNO_FAKE_CAM: '1'}},
  call: {},
};
