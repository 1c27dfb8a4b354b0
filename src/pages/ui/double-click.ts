// A click can put something else under the pointer: Done where Edit was, the next step where a deleted one stood,
// the page where a dialog lay, or the same button under another name, Added in place of Add. The second half of
// a double click must neither press that nor move the focus to it.

const CONTROLS = 'button, label, [role="option"], [role="treeitem"]';

const nameOf = (pressed: EventTarget | null) =>
  pressed instanceof HTMLButtonElement ? (pressed.ariaLabel ?? pressed.textContent) : null;

export function ignoreStrayDoubleClicks(window: Window) {
  let first: { pressed: EventTarget | null; name: string | null } | null = null;

  function guard(event: MouseEvent) {
    const pressed = (event.target instanceof Element && event.target.closest(CONTROLS)) || event.target;
    if (event.detail < 2) {
      if (event.type === 'mousedown') first = { pressed, name: nameOf(pressed) };
    } else if (pressed !== first?.pressed || (event.detail === 2 && nameOf(pressed) !== first.name)) {
      event.preventDefault();
      event.stopPropagation();
    }
  }

  window.addEventListener('mousedown', guard, { capture: true });
  window.addEventListener('click', guard, { capture: true });
}
