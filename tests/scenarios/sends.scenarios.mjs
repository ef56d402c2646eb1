import fs from 'node:fs';
import path from 'node:path';
import {fileURLToPath} from 'node:url';

// The stand-ins for the makers' libraries. Those of one run find each other in its folder.
const standin = path.resolve(path.dirname(fileURLToPath(import.meta.url)), '../../build/release/standin');
export const standIns = (folder) =>
  ({ZUNO_NDI_DLL: `${standin}/libndi.so.6`, ZUNO_OMT_DLL: `${standin}/libomt.so`, ZUNO_STANDIN_DIR: folder});

export const steady = {
  outputs: {samples: ['selftest_red_green.png'], env: standIns},
  outputs2: {samples: ['heavy_photo.jpg', 'selftest_red_green.png'], env: standIns},
  omt: {samples: ['selftest_red_green.png'], env: standIns},
  decklink: {samples: ['selftest_red_green.png']},
  'decklink-card': {option: '--eval-decklink', folder: 'eval_decklink', samples: ['selftest_red_green.png'],
                    env: (folder) => ({ZUNO_CARD_STANDIN: fs.mkdtempSync(path.join(folder, 'card-'))})},
};
