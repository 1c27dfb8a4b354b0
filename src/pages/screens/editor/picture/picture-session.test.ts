/*
 * Plays one picture session against a faked main process to pin down which blur requests it sends
 * as its history is walked. A drawn blur is taken back, restored and taken back again. A framing
 * then ends what could be redone, so the last Redo must send nothing.
 */
import { expect, test } from 'vitest';
import { blurView } from '../../../../../test/support/pages/blur-view.ts';
import { editing } from '../../../../../test/support/pages/editing.ts';
import { fakeStep } from '../../../../../test/support/pages/sample-library.ts';
import { zoomCropAt } from '../../../sheet/reframing.ts';
import { switchTool } from './picture-edit.ts';
import { createPictureSession } from './picture-session.ts';

test('a blur that was undone comes back with Redo, but not once the picture was framed since', async () => {
  const { app, main, clock } = await editing();
  main.answer('step-blur-open', () => ({ ok: true }));
  main.answer('step-blur-state', () => ({ ok: true, ...blurView() }));
  main.answer('step-blur-op', () => ({ ok: true, id: 'b1' }));
  await app.stores.blurs.sop.open([]);
  const session = createPictureSession(fakeStep('Drain.', 0), app.stores);
  await session.drawBlur('step-1', [0, 0, 1, 1]);
  for (const way of ['undo', 'redo', 'undo'] as const) session.travel(way);
  // A new edit after the last Undo: it is what empties the redo side when the session travels.
  session.change((edit) => ({ ...switchTool(edit, 'frame'), framing: zoomCropAt(null, 0.5, 0.3, 0.6, 4, 3) }));
  session.travel('redo');
  // The session does not wait for the requests that travelling starts, so they get a turn to run
  // before they are counted.
  await clock.advance(0);
  expect(main.calls('step-blur-op').map(([{ op }]) => op)).toEqual(['box', 'remove', 'unremove', 'remove']);
});
