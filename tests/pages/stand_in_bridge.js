'use strict';
// The page interface as tests need it: calls and sent events are kept, `emit` delivers an event to the page.
const standIn = { calls: [], sent: [], listeners: {}, answers: {} };
const windowLabel = new URLSearchParams(location.search).get('label') || location.pathname.replace(/^\/|\.html$/g, '') + '-0';
async function invoke(name, args = {}) {
  standIn.calls.push({ name, args, at: performance.now() });
  return standIn.answers[name] ?? null;
}
function listen(event, handler) {
  (standIn.listeners[event] ??= []).push(handler);
}
function emitTo(label, event, payload) {
  standIn.sent.push({ label, event, payload, at: performance.now() });
}
function fileAddress(path) {
  return 'zuno://file' + path.replace(/^zupage:/, '').split('/').map(encodeURIComponent).join('/');
}
function emit(event, payload) {
  for (const handler of standIn.listeners[event] || []) handler(payload);
}
