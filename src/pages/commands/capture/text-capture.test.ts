/*
 * Sends typed text or chosen files through submitTextCapture and checks which request goes out,
 * what the toast says and what is left in the fields. The fields must be empty after a success and
 * untouched after a failure, even when the user leaves the place. The last test goes back and
 * forth between a New SOP draft and the text page, and checks that neither loses what the other
 * holds.
 */
import { expect, test } from 'vitest';
import { startedApp } from '../../../../test/support/pages/started-app.ts';
import type { NewSopReply } from '../../../shared/requests/capture.ts';
import { startNewSop } from '../draft.ts';
import { leavePlace } from '../leave.ts';
import { addDraftNote, setDraftNoteText } from './staging.ts';
import { submitTextCapture, writeUpFromText } from './text-capture.ts';

/**
 * Each channel gets the same reply, so a request on a wrong or a second channel shows up in
 * `asked` instead of failing on its own.
 */
const CHANNELS = ['capture-text', 'capture-upload', 'capture-upload-images', 'capture-build-mixed'] as const;
/**
 * The unmatched image is there for the last part of the toast, "1 screenshot couldn't be matched
 * to a step".
 */
const BUILT = { ok: true, id: 'new', slug: 'new', title: 'New', folder: 'Plant', imagesUnmatched: 1 } as const;

async function submit(text: string, names: string[], reply: NewSopReply) {
  const { app, main } = await startedApp();
  const { capture, dialogs, places } = app.stores;
  for (const channel of CHANNELS) main.answer(channel, () => reply);
  places.showScreen('sop');
  capture.setCaptureMode('file');
  capture.setTextValue(text);
  capture.setTextFiles(names.map((name) => new File(['x'], name)));
  await submitTextCapture(app);
  // A function, so that a test can look again after it has done something more, such as leaving.
  const held = () => [capture.get().textValue, capture.get().textFiles.map(({ name }) => name)];
  return { app, held, asked: CHANNELS.filter((one) => main.calls(one).length > 0), toast: dialogs.get().toast.message };
}

// Capital letters in an extension must not matter. In the last row one of two files is no picture,
// so the toast speaks of a document, not of images.
test.each([
  ['Drain.', [], 'capture-text', 'text'],
  ['', ['a.PDF', 'b.txt'], 'capture-upload', 'uploaded document'],
  ['', ['a.png', 'b.JPEG'], 'capture-upload-images', 'images'],
  ['', ['a.png', 'b.pdf'], 'capture-build-mixed', 'uploaded document'],
])('%j with %j goes to %s', async (text, names, channel, words) => {
  const { asked, toast, held } = await submit(text, names, BUILT);
  expect([asked, held()]).toEqual([[channel], ['', []]]);
  expect(toast).toBe(`SOP generated from ${words} — saved to Plant — 1 screenshot couldn't be matched to a step`);
});

// The last row has both text and a file. That is refused before anything is sent, hence 0
// requests, and both stay.
test.each([
  ['Drain.', [], 1],
  ['', ['a.pdf'], 1],
  ['Drain.', ['a.pdf'], 0],
])('%j with %j outlasts a failure and a look into the library', async (text, names, requests) => {
  const { app, asked, held } = await submit(text, names, { ok: false, error: 'No network.' });
  await leavePlace(app);
  expect([asked.length, held()]).toEqual([requests, [text, names]]);
});

test('the way back to kept text leaves the screenshots and notes beside it for the next New SOP', async () => {
  const { app, main, settle } = await startedApp();
  const { capture, places, dialogs } = app.stores;
  await startNewSop(app);
  await writeUpFromText(app);
  capture.setTextValue('Drain the vat.');
  // As the global shortcut does, over the text.
  main.capture.start();
  main.capture.shoot();
  await settle();
  await leavePlace(app);
  await startNewSop(app);
  addDraftNote(app);
  setDraftNoteText(app, places.get().aiProcess?.items[0]?.id ?? '', 'Wear gloves.');

  await writeUpFromText(app);
  // The empty list means that the way to the text asked nothing, although a screenshot and a note
  // were staged.
  expect([capture.get().captureMode, capture.get().textValue, dialogs.get().questions]).toEqual([
    'file',
    'Drain the vat.',
    [],
  ]);
  await startNewSop(app);
  // One screenshot, but two entries in the order: the screenshot and the note "Wear gloves."
  expect([capture.get().frames.length, places.get().aiProcess?.order.length]).toEqual([1, 2]);
});
