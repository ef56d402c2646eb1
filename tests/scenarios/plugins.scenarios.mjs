import path from 'node:path';
import {fileURLToPath} from 'node:url';

const gain = path.resolve(path.dirname(fileURLToPath(import.meta.url)), '../../build/release/tests/Gain.vst3');
export const steady = {
  vst: {env: {ZUNO_VST_TEST: gain}},
};
