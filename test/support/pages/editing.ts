// The pages' commands with an SOP open in the editor, in plain Node: a fake main process and a clock turned by hand.

import { watchOpenSop } from '../../../src/pages/commands/edit.ts';
import { openSop } from '../../../src/pages/commands/open.ts';
import { watchStore } from '../../../src/pages/state/store.ts';
import type { Answer } from '../../../src/pages/ui/question.ts';
import { createApp } from '../../../src/pages/windows/main/create-app.ts';
import { capabilitiesOf } from '../capabilities.ts';
import { fakeClock } from '../fake-clock.ts';
import { createFakeMain, type FakeMain } from './fake-main.ts';
import { fakeSop } from './sample-library.ts';

/** The SOP's id is "vat", its steps are "step-1", "step-2" … */
export async function editing(facts: Parameters<typeof fakeSop>[2] = {}, prepare?: (main: FakeMain) => unknown) {
  const main = createFakeMain();
  const clock = fakeClock();
  const app = createApp(main.bridge, clock, main.captureBridge);
  const { openSop: store, dialogs, library, reader } = app.stores;
  const file = fakeSop('vat', 'Clean the vat', { steps: ['Drain.', 'Rinse.'], ...facts });
  const toasts: string[] = [];
  main.library.sops.push(file);
  prepare?.(main);
  library.setCapabilities(capabilitiesOf('editor'));
  watchStore(
    dialogs,
    (state) => state.toast,
    (toast) => toast.shown && toasts.push(toast.message),
  );
  watchOpenSop(app);
  await openSop(app, 'vat');

  const edit = app.editor.operations(store.get().openNo);
  return {
    app,
    main,
    clock,
    file,
    edit,
    toasts,
    state: store.get,
    type: (text: string) => edit.patchStep('step-1', ({ instruction }) => ({ instruction: instruction + text }), true),
    saves: () => main.calls('document-save').map(([request]) => request),
    /** The reader's stack, such as ["vat edit"]. */
    stack: () => reader.get().nav.entries.map(({ id, mode }) => `${id} ${mode}`),
    /** Answers the question on screen and gives its title. */
    async answer(given: Answer) {
      await clock.advance(0);
      const [question] = dialogs.get().questions;
      question?.answer(given);
      await clock.advance(0);
      return question?.request.title;
    },
  };
}
