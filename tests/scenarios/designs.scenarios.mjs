import http from 'node:http';
import {freePort} from '../e2e/zuno.mjs';

// A design's site as the program meets it: an editor with bars, a notice, a page counter and a button that asks for the
// full screen. It opens on page 5, and "24 / 7" stands on the slide. The second design has the same colours in another order.
const page = `<!doctype html><meta charset=utf-8><title>Design</title>
<style>html, body {margin: 0; height: 100%; font: 20px sans-serif; overflow: hidden}
.bar {position: fixed; left: 0; right: 0; height: 48px; background: #fff; display: flex; gap: 20px; align-items: center}
#slide {position: fixed; inset: 0; display: flex; flex-direction: column; align-items: center; justify-content: center; color: #fff}
#note {position: fixed; right: 20px; top: 70px; background: #ff0; padding: 10px}</style>
<div id=slide><span id=big style="font-size: 90px"></span><span>24 / 7</span></div>
<div class=bar style="top: 0"><button>Share</button><button aria-label=Comments>C</button></div>
<div id=note><span>Anna has joined</span></div>
<div class=bar style="bottom: 0"><button aria-label=Help>?</button><span id=count></span>
  <button aria-label="Next page">&gt;</button><button id=full aria-label="Enter full screen">F</button></div>
<script>
const colours = ['#a00', '#0a0', '#00a', '#aa0', '#0aa', '#a0a'];
let n = 5;
function draw() {
  big.textContent = 'Page ' + n;
  count.textContent = n + ' / 6';
  slide.style.background = colours[(n - 1 + (location.pathname.includes('second') ? 3 : 0)) % 6];
}
draw();
addEventListener('keydown', ({key}) => {
  if (key === 'ArrowRight') n = Math.min(6, n + 1);
  if (key === 'ArrowLeft') n = Math.max(1, n - 1);
  draw();
});
full.onclick = () => document.fullscreenElement ? document.exitFullscreen() : document.documentElement.requestFullscreen();
document.onfullscreenchange = () => full.setAttribute('aria-label', document.fullscreenElement ? 'Exit full screen' : 'Enter full screen');
</script>`;

async function site() {
  const port = await freePort();
  const server = http.createServer((request, response) => {
    response.setHeader('content-type', 'text/html');
    response.end(page);
  }).listen(port, '127.0.0.1');
  return {args: ['first', 'second'].map((name) => `http://canva.localhost:${port}/design/${name}/view`), end: () => (server.close(), '')};
}

export const steady = {
  canva: {beside: site, samples: ['selftest_red_green.png']},
};
