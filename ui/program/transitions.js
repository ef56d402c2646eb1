'use strict';
// The transitions between two contents, as style transitions: how the new one starts, where it and the old one go.

const EASED = 'cubic-bezier(.4,0,.2,1)'; // for movements; everything else runs evenly

const EFFECTS = {
  Fade: { from: { opacity: '0' }, to: { opacity: '1' } },
  Wipe: { from: { clipPath: 'inset(0 100% 0 0)' }, to: { clipPath: 'inset(0 0 0 0)' } },
  WipeDown: { from: { clipPath: 'inset(0 0 100% 0)' }, to: { clipPath: 'inset(0 0 0 0)' } },
  Slide: {
    from: { transform: 'translateX(100%)' },
    to: { transform: 'translateX(0)' },
    old: { transform: 'translateX(-100%)' },
    pushes: true,
  },
  SlideUp: {
    from: { transform: 'translateY(100%)' },
    to: { transform: 'translateY(0)' },
    old: { transform: 'translateY(-100%)' },
    pushes: true,
  },
  Zoom: { from: { opacity: '0', transform: 'scale(1.18)' }, to: { opacity: '1', transform: 'scale(1)' } },
  Fly: {
    from: { opacity: '0', transform: 'translate(-70%, -70%) scale(.25) rotate(-12deg)' },
    to: { opacity: '1', transform: 'none' },
    opacityTime: 0.4,
  },
  CrossZoom: {
    from: { opacity: '0', transform: 'scale(1.6)', filter: 'blur(12px)' },
    to: { opacity: '1', transform: 'scale(1)', filter: 'blur(0)' },
    old: { opacity: '0', transform: 'scale(1.6)', filter: 'blur(12px)' },
  },
  Cube: {
    from: { transformOrigin: 'left center', transform: 'translateX(100%) rotateY(90deg)' },
    to: { transform: 'translateX(0) rotateY(0deg)' },
    oldFrom: { transformOrigin: 'right center' },
    old: { transform: 'translateX(-100%) rotateY(-90deg)' },
    perspective: '1600px',
  },
};
const effectOf = (name) => EFFECTS[name] ?? EFFECTS.Fade;

function runningStyles(styles, ms, opacityTime = 1) {
  return Object.keys(styles).map((name) => {
    if (name === 'transform') return `transform ${ms}ms ${EASED}`;
    const time = name === 'opacity' ? Math.round(ms * opacityTime) : ms;
    return `${name === 'clipPath' ? 'clip-path' : name} ${time}ms linear`;
  }).join(', ');
}

// The start state stands still; it must have been drawn before the movement begins.
function prepEffect(fresh, old, name) {
  const effect = effectOf(name);
  Object.assign(fresh.style, { transition: 'none' }, effect.from);
  Object.assign(old.style, effect.oldFrom);
  if (effect.perspective) stage.style.perspective = effect.perspective;
}

function runEffect(fresh, old, name, ms) {
  const effect = effectOf(name);
  Object.assign(fresh.style, { transition: runningStyles(effect.to, ms, effect.opacityTime) }, effect.to);
  if (!effect.old) return;
  const transition = runningStyles(effect.old, ms);
  if (effect.pushes) pushOn(old, effect.old.transform, transition);
  Object.assign(old.style, { transition }, effect.old);
}

// What `old` itself was still pushing out goes on before it, or black would show between them.
function pushOn(old, away, transition) {
  const order = layers();
  order.slice(0, order.indexOf(old)).filter((layer) => layer.style.transform.replace(/\d+/, 100) === away).reverse()
    .forEach((layer, i) => Object.assign(layer.style, { transition, transform: away.replace('100', 100 * (i + 2)) }));
}

function clearEffect(layer) {
  for (const name of ['transition', 'transform', 'clipPath', 'filter', 'transformOrigin', 'opacity']) {
    layer.style[name] = '';
  }
}
