// A click can put something else under the pointer: Done where Edit was, the next step where a deleted one stood,
// the page where a dialog lay. The second half of a double click must neither press that nor move the focus to it.

const CONTROLS = 'button, label, [role="option"], [role="treeitem"]';

export function ignoreStrayDoubleClicks(window: Window) {
  let firstPressed: EventTarget | null = null;

  function guard(event: MouseEvent) {
    const pressed = (event.target instanceof Element && event.target.closest(CONTROLS)) || event.target;
    if (event.detail < 2) {
      if (event.type === 'mousedown') firstPressed = pressed;
    } else if (pressed !== firstPressed) {
      event.preventDefault();
      event.stopPropagation();
    }
  }

  window.addEventListener('mousedown', guard, { capture: true });
  window.addEventListener('click', guard, { capture: true });
}
