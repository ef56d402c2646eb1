'use strict';
// What every page of Zuno can ask of the program. Classic script; its functions are global.
//
//   invoke(name, args)            -> promise of the answer: a JSON value, or an ArrayBuffer
//   invoke(name, bytes, {headers}) sends a Uint8Array with a few headers
//   listen(event, handler)        -> function that ends the listening; the handler gets the event's payload
//   emitTo(label, event, payload) sends an event to the page in another window
//   fileAddress(path)             -> address under which a page can load a file of the show
//   pickFiles(options)            -> promise of the absolute paths chosen, [] when cancelled
//   pickFolder, pickSave(options) -> promise of one absolute path, null when cancelled
//     options: {title, filters: [{name, extensions: ['png', ...]}], defaultPath, multiple}
//   windowLabel                   the window this page stands in: "main", "program-0"
//   windowRect()                  -> promise of {x, y, w, h}: the page's area in physical screen pixels
//
// Events that every page can listen to: "window-moved" (the same rectangle), "files-drag" {over} while files are
// dragged over the window, "files-dropped" {paths, x, y} with their real paths.
Object.assign(window, (() => {
  // Given by the program to its own pages only, before any script runs; after a crash it may lie in the storage.
  if (location.protocol === 'zuno:') window.zunoPage ??= JSON.parse(sessionStorage.getItem('zunoPage')) ?? undefined;
  const link = window.zunoPage;
  const waiting = new Map();   // call number -> {resolve, reject}
  const handlers = new Map();  // event -> Set of handlers
  let socket = null;
  let opened = null;
  let lastCall = 0;

  function connect() {
    if (opened) return opened;
    opened = new Promise((resolve, reject) => {
      socket = new WebSocket(link.server);
      socket.binaryType = 'arraybuffer';
      socket.onopen = resolve;
      socket.onmessage = (message) => receive(message.data);
      socket.onclose = () => {
        const gone = new Error('The connection to Zuno was lost');
        reject(gone);
        opened = null;
        for (const call of waiting.values()) call.reject(gone.message);
        waiting.clear();
        setTimeout(connect, 500);
      };
    });
    opened.catch(() => {});
    return opened;
  }

  // Every message is a head line and, after a line feed, its content.
  function receive(data) {
    if (typeof data !== 'string') {
      const end = new Uint8Array(data).indexOf(10);
      const head = new TextDecoder().decode(new Uint8Array(data, 0, end));
      return answer(head.split(' '), data.slice(end + 1));
    }
    const end = data.indexOf('\n');
    const head = data.slice(0, end).split(' ');
    if (head[0] === 'event') deliver(head[1], JSON.parse(data.slice(end + 1)));
    else answer(head, head[0] === 'ok' ? JSON.parse(data.slice(end + 1)) : data.slice(end + 1));
  }

  function answer([kind, number], value) {
    const call = waiting.get(+number);
    if (!call) return;
    waiting.delete(+number);
    if (kind === 'ok') call.resolve(value); else call.reject(value);
  }

  function deliver(event, payload) {
    for (const handler of [...(handlers.get(event) || [])]) {
      try { handler(payload); } catch (problem) { reportError(problem); }
    }
  }

  function ask(kind, name, content) {
    return new Promise((resolve, reject) => {
      const number = ++lastCall;
      waiting.set(number, {resolve, reject});
      const send = () => socket.send(content(`${kind} ${number} ${name}\n`));
      if (socket && socket.readyState === WebSocket.OPEN) send();
      else connect().then(send, (problem) => { waiting.delete(number); reject(problem.message); });
    });
  }

  function invoke(name, args = {}, options = {}) {
    if (!link) return Promise.reject(`Command ${name} not allowed by ACL`);
    name = encodeURIComponent(name);
    if (!(args instanceof Uint8Array)) return ask('call', name, (head) => head + JSON.stringify(args ?? {}));
    return ask('bytes', name, (head) => {
      const start = new TextEncoder().encode(head + JSON.stringify(options.headers || {}) + '\n');
      const message = new Uint8Array(start.length + args.length);
      message.set(start);
      message.set(args, start.length);
      return message;
    });
  }

  function listen(event, handler) {
    if (!handlers.has(event)) handlers.set(event, new Set());
    handlers.get(event).add(handler);
    return () => handlers.get(event).delete(handler);
  }

  function emitTo(label, event, payload = null) {
    const message = `emit ${encodeURIComponent(label)} ${encodeURIComponent(event)}\n${JSON.stringify(payload)}`;
    return connect().then(() => socket.send(message));
  }

  // While a file dialog is open, the body has the attribute "picking". A second one takes the place of the first.
  let picking = 0;
  const pick = (kind, options) => {
    ++picking;
    document.body.setAttribute('picking', '');
    return ask('pick', kind, (head) => head + JSON.stringify(options || {})).finally(() => {
      document.body.toggleAttribute('picking', --picking > 0);
    });
  };
  if (link) connect();
  return {
    invoke, listen, emitTo,
    windowLabel: link ? link.label : '',
    windowRect: () => ask('place', '-', (head) => head),
    pickFiles: (options) => pick('files', options),
    pickFolder: (options) => pick('folder', options),
    pickSave: (options) => pick('save', options),
  };
})());

function fileAddress(path) {
  const hex = (c) => '%' + c.charCodeAt(0).toString(16).toUpperCase();
  const escape = (part) => encodeURIComponent(part).replace(/[!'()*]/g, hex);
  if (path.startsWith('zupage:')) return 'zuno://memory/' + escape(path.slice(7));
  return 'zuno://file' + path.split('/').map(escape).join('/');
}
