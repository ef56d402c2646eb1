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
  },
  SlideUp: {
    from: { transform: 'translateY(100%)' },
    to: { transform: 'translateY(0)' },
    old: { transform: 'translateY(-100%)' },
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
  if (effect.old) Object.assign(old.style, { transition: runningStyles(effect.old, ms) }, effect.old);
}

function clearEffect(layer) {
  for (const name of ['transition', 'transform', 'clipPath', 'filter', 'transformOrigin', 'opacity']) {
    layer.style[name] = '';
  }
}
