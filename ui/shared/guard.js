'use strict';
// An output has nothing to select, drag or click.
for (const event of ['selectstart', 'dragstart', 'contextmenu', 'mousedown', 'dblclick']) {
  addEventListener(event, (e) => e.preventDefault(), true);
}
