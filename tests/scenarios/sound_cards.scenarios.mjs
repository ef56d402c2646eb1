import {spawn, spawnSync} from 'node:child_process';

// A card on the private sound server: four inputs, on which a tone plays, and two outputs with an ear on them.
export async function card(folder, {env}) {
  const pactl = (...words) => spawnSync('pactl', words, {env});
  const channels = (names) => `channels=${names.split(',').length} channel_map=${names}`;
  const four = channels('aux0,aux1,aux2,aux3');
  const source = (name, sink, map) => pactl('load-module', 'module-remap-source', `source_name=${name}`, `master=${sink}.monitor`,
    'remix=no', ...map.split(' '), ...map.split(' ').map((part) => 'master_' + part).filter((part) => part.includes('map')));
  pactl('load-module', 'module-null-sink', 'sink_name=card_cable', 'norewinds=1', ...four.split(' '));
  source('card_in', 'card_cable', four);
  pactl('load-module', 'module-null-sink', 'sink_name=card_out', 'channels=2', 'norewinds=1');
  source('card_out_ear', 'card_out', channels('front-left,front-right'));
  const tone = spawn('sh', ['-c', 'ffmpeg -v error -f lavfi -i "aevalsrc=0.25*sin(880*PI*t)|0.25*sin(880*PI*t)|0.25*sin(880*PI*t)|0.25*sin(880*PI*t):s=48000" ' +
    '-f s16le - | exec pacat --device=card_cable --channels=4 --channel-map=aux0,aux1,aux2,aux3 --rate=48000 --format=s16le'], {env, stdio: 'ignore', detached: true});
  return {end() {
    process.kill(-tone.pid, 'SIGKILL');
    return '';
  }};
}

export const cardNames = {ZUNO_ASIO_TEST: 'card_in,card_out'};

export const steady = {
  asio: {beside: card, env: cardNames},
};
