// Several people work at once, and now and then one of them needs a moment in which nobody touches anything.
import {until} from '../e2e/zuno.mjs';

export class Floor {
  working = 0;
  closed = null;
  over = false;

  async act(work) {
    while (this.closed) await this.closed;
    ++this.working;
    try { return await work(); } finally { --this.working; }
  }
  async alone(work) {
    while (this.closed) await this.closed;
    let open;
    this.closed = new Promise((resolve) => { open = resolve; });
    try {
      await until(() => !this.working, 'everybody has finished what he does', 180000);
      return await work();
    } finally {
      this.closed = null;
      open();
    }
  }
}

// The same numbers for the same seed, and for each name numbers of its own.
export function makeRandom(seed, name) {
  let state = [...name].reduce((sum, letter) => (sum * 31 + letter.charCodeAt(0)) % 2147483647, seed % 2147483647 || 1) || 1;
  const random = () => (state = (state * 48271) % 2147483647) / 2147483647;
  random.below = (limit) => Math.floor(random() * limit);
  random.pick = (list) => list[random.below(list.length)];
  // Of [weight, value] pairs.
  random.weighted = (pairs) => {
    let place = random() * pairs.reduce((sum, [weight]) => sum + weight, 0);
    return (pairs.find(([weight]) => (place -= weight) < 0) ?? pairs.at(-1))[1];
  };
  return random;
}
export const pause = (milliseconds) => new Promise((resolve) => setTimeout(resolve, milliseconds));
