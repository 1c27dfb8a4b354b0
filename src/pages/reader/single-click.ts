// A click can put something else under the pointer: a picture where the card was, Done where Edit was.
// The second half of a double click must not press that.

import type { MouseEvent } from 'react';

export function onSingleClick(act: () => unknown) {
  return (event: MouseEvent) => {
    if (event.detail < 2) act();
  };
}
