// Draws a dialog's page: a question with its buttons, or a chooser.

import type { BridgeKit } from '../../shared/bridge-kit.ts';
import type { Question } from '../desktop.ts';
import type { DialogBridge } from '../dialogs/shapes.ts';
import { drawChooser } from './chooser.ts';
import { button, element, icon } from './element.ts';

export function runDialog(kit: BridgeKit): void {
  // The runtime at the other end is typed by the same shapes.
  const ask = <T>(channel: string, ...args: unknown[]) => kit.ask(channel, ...args) as Promise<T>;
  const bridge: DialogBridge = {
    wish: () => ask('wish'),
    grow: (pixels) => kit.tell('grow', pixels),
    answer: (value) => kit.tell('answer', value),
    list: (...args) => ask('list', ...args),
    judge: (...args) => ask('judge', ...args),
    makeFolder: (...args) => ask('makeFolder', ...args),
  };
  addEventListener('keydown', ({ key, defaultPrevented, target }) => {
    const closesList = target instanceof HTMLOptionElement;
    if (key === 'Escape' && !defaultPrevented && !closesList) bridge.answer(null);
  });
  addEventListener('DOMContentLoaded', async () => {
    const wish = await bridge.wish();
    document.title = wish.title;
    if ('buttons' in wish) await drawQuestion(wish, bridge);
    else drawChooser(wish, bridge);
  });
}

async function drawQuestion(question: Question, bridge: DialogBridge): Promise<void> {
  const { buttons: labels, defaultButton, cancelButton } = question;
  const buttons = labels.map((label, index) => button(label, () => bridge.answer(index), index === defaultButton));
  // Cancel stands first, the answer that Enter gives last.
  const rank = (index: number) => (index === cancelButton ? 0 : index === defaultButton ? 2 : 1);
  const row = [...buttons.entries()].sort(([a], [b]) => rank(a) - rank(b)).map(([, it]) => it);

  const sheet = element(
    'main',
    { class: 'question', role: 'alertdialog', 'aria-labelledby': 'message', 'aria-describedby': 'detail' },
    element('h1', { id: 'message' }, question.kind === 'warning' ? icon('warning') : '', question.message),
    element('p', { id: 'detail' }, question.detail),
    element('footer', {}, ...row),
  );
  document.body.append(sheet);
  buttons[defaultButton]?.focus();
  await Promise.allSettled([...document.fonts].map((font) => font.load()));
  bridge.grow(sheet.offsetHeight - innerHeight);
  sheet.classList.add('measured');
}
