// The program's own icons: drawn on a 16 by 16 grid with one line width, in the colour of the text beside them.
let ICONS = {
  plus: 'M8 3v10M3 8h10',
  close: 'M4 4l8 8M12 4l-8 8',
  check: 'M3 8.5l3.5 3.5L13 4.5',
  down: 'M4 6l4 4 4-4',
  up: 'M4 10l4-4 4 4',
  left: 'M10 3.5L5.5 8l4.5 4.5',
  right: 'M6 3.5L10.5 8 6 12.5',
  prevItem: 'M12 3.5L7 8l5 4.5M4 3.5v9',
  nextItem: 'M4 3.5L9 8l-5 4.5M12 3.5v9',
  play: 'M5 3l8 5-8 5z',
  pause: 'M5.5 3v10M10.5 3v10',
  loop: 'M3 7.5V6a2 2 0 0 1 2-2h7M10 2l2 2-2 2M13 8.5V10a2 2 0 0 1-2 2H4M6 14l-2-2 2-2',
  sound: 'M2.5 6.2h2.3L8 3.5v9L4.8 9.8H2.5zM10.5 6a3 3 0 0 1 0 4M12.3 4a5.6 5.6 0 0 1 0 8',
  muted: 'M2.5 6.2h2.3L8 3.5v9L4.8 9.8H2.5zM10.5 6.2l3.5 3.6M14 6.2l-3.5 3.6',
  settings: 'M2.5 4.5h6M12 4.5h1.5M2.5 11.5h1.5M7.5 11.5h6M10.2 2.8v3.4M5.8 9.8v3.4',
  reload: 'M13 8a5 5 0 1 1-1.6-3.7M13 2.5v2.8h-2.8',
  back: 'M13 8H3.5M7.5 4l-4 4 4 4',
  forward: 'M3 8h9.5M8.5 4l4 4-4 4',
  keyboard: 'M1.5 4.5h13v7h-13zM4 7h.01M6.7 7h.01M9.3 7h.01M12 7h.01M5 9.5h6',
  folder: 'M2 12.5v-9h4.2l1.5 1.8H14v7.2z',
  file: 'M4 2h5.5L12.5 5v9h-8.5zM9.3 2v3.3h3.2',
  film: 'M2 3.5h12v9H2zM5 3.5v9M11 3.5v9M2 8h3M11 8h3',
  image: 'M2 3h12v10H2zM2.5 11.5l3.5-3.5 2.5 2.5 2-2 3 3M10.8 6h.01',
  photos: 'M4.5 2.5H14v7.5H4.5zM4.5 5H2v8h9.5v-3M6.5 8.5l2-2 1.5 1.5 1-1 1.5 1.5',
  web: 'M8 2a6 6 0 1 0 0 12A6 6 0 0 0 8 2zM2 8h12M8 2c-4 4-4 8 0 12M8 2c4 4 4 8 0 12',
  camera: 'M2 4.5h8.5v7H2zM10.5 7.5L14 5.5v5l-3.5-2',
  title: 'M3 4V2.5h10V4M8 2.5v8M6 10.5h4M2.5 13.5h11',
  colour: 'M2 3h12v10H2zM5 3v10M8 3v10M11 3v10',
  layers: 'M8 2l6 3.2-6 3.2-6-3.2zM2 8.5l6 3.2 6-3.2M2 11.3l6 3.2 6-3.2',
  list: 'M2.5 4h1M6 4h7.5M2.5 8h1M6 8h7.5M2.5 12h1M6 12h7.5',
  monitor: 'M2 3h12v8H2zM8 11v2.5M5 13.5h6',
  view: 'M2.5 6V3.5H5M11 3.5h2.5V6M13.5 10v2.5H11M5 12.5H2.5V10',
  expand: 'M4 9.5l4-4 4 4M3 13h10',
  drop: 'M8 2v8M4.5 6.5L8 10l3.5-3.5M2.5 13.5h11',
};

export function icon(name) {
  const svg = document.createElementNS('http://www.w3.org/2000/svg', 'svg');
  svg.setAttribute('viewBox', '0 0 16 16');
  svg.setAttribute('class', 'icon');
  svg.setAttribute('aria-hidden', 'true');
  const path = document.createElementNS('http://www.w3.org/2000/svg', 'path');
  path.setAttribute('d', ICONS[name]);
  svg.append(path);
  return svg;
}

// Puts the icon before the text of every element that names one in data-icon.
export function placeIcons(root) {
  for (const node of root.querySelectorAll('[data-icon]')) {
    if (!node.querySelector(':scope > svg.icon')) node.prepend(icon(node.dataset.icon));
  }
}
