// Checking a recording before it is sent, in the real program with the real text reader, and looking at the other end.

import { copyFileSync, globSync, readFileSync } from 'node:fs';
import { request as forward } from 'node:http';
import path from 'node:path';
import { buffer } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import { SPEECH_MODEL } from '../../src/main/models/model-rows.ts';
import { PROMPT_HEADER } from '../../src/shared/prompt-kinds.ts';
import { boxOf } from '../support/lightbox.ts';
import { listen } from '../support/local-hub.ts';
import { madeSpeechModel } from '../support/made-speech-model.ts';
import { LONG } from '../support/patience.ts';
import { headingIn, legibleOn, SIZE, TWO_PROCEDURES } from '../support/recordings.ts';
import { createSearch, filesBelow } from '../support/searching.ts';
import { readSop } from '../support/sop-package.ts';
import { putFiles, tempFolder } from '../support/temp-folder.ts';
import { startTestService } from '../support/test-service.ts';
import { answerDialog } from './dialogs.ts';
import { startSignedIn } from './first-steps.ts';
import { newComputer } from './program.ts';
import { screenOf } from './screen.ts';

/** The name is shown and said in the first procedure; the program's title stands on every screen of both. */
const HIDDEN = /marta|lind.vist|plant ?portal/i;
/**
 * The g flag lets matchAll find each picture in a body and lets replace cut them all out further
 * down. Base64 has no quotation mark, so the group ends where the value ends.
 */
const PICTURE = /"data":"([^"]+)"/g;
/**
 * This wish holds the hidden name itself, so it is taken out of the status before that is
 * searched.
 */
const WANTED = 'add a user for Marta Lindqvist';

/** Stands before the service and keeps every request to the AI. It refuses the first one that brings pictures. */
async function watchedEndpoint(serviceUrl: string) {
  const asked: string[] = [];
  // One refusal is enough: it brings up the "Try again" that the test presses, and the repeated
  // request must then get through.
  let hasRefused = false;
  const url = await listen(async (incoming, response) => {
    const { method, headers } = incoming;
    // The body is read to its end first, because a stream can be read only once and these bytes
    // are both kept and passed on.
    const body = await buffer(incoming);
    // Node gives the names of incoming headers in lower case, so the shared constant has to be
    // lowered to match.
    const kind = headers[PROMPT_HEADER.toLowerCase()];
    // Kept before the refusal below, so that a refused request counts as sent too: its pictures
    // have left the program all the same.
    if (incoming.url === '/v1/messages') asked.push(String(body));
    if (kind === 'video-frames' && !hasRefused) {
      hasRefused = true;
      return void response.writeHead(400).end(JSON.stringify({ error: { message: 'Not now.' } }));
    }
    // The same method, headers and bytes go on, so a content-length still fits. `writeHead`
    // answers the response itself, which is why the reply can be piped straight into it.
    forward(serviceUrl + incoming.url, { method, headers }, (reply) =>
      reply.pipe(response.writeHead(reply.statusCode ?? 500, reply.headers)),
    )
      .on('error', () => response.destroy())
      .end(body);
  });
  // `asked` is the growing list and not a copy. The test looks at it before anything may be sent,
  // and again at the end.
  return { url, asked };
}

test('what was blurred reaches neither the AI nor a draft, also on another try and in more SOPs', async () => {
  const service = await startTestService();
  // The program is given this address and not the service's own, so its requests pass through the
  // list before they reach the service.
  const { url, asked } = await watchedEndpoint(service.url);
  const entry = path.join(import.meta.dirname, 'with-made-speech.ts');
  const computer = await newComputer({ service, entry, env: { OSTREL_SERVICE_URL: url } });
  // The files must lie there before the program starts, since the entry above only changes the
  // checksums that are expected of them.
  putFiles(path.join(computer.userData, 'models', SPEECH_MODEL), madeSpeechModel());
  // The name also stands in the file name, so a path that slips into a log or a request would be
  // found by the same search.
  const recording = path.join(tempFolder(), 'Marta Lindqvist learns.mp4');
  copyFileSync(TWO_PROCEDURES, recording);
  const program = await startSignedIn(computer);
  const { page } = program;
  const { button } = screenOf(page);

  await button('New Video').click();
  await page.getByRole('button', { name: 'Choose a video' }).click();
  await answerDialog(program, 'Open', async (dialog) => {
    // The dialog puts in a path of its own first. Filling the field before that could lose the
    // recording's path again.
    await expect.poll(() => dialog.getByLabel('Path').inputValue()).not.toBe('');
    await dialog.getByLabel('Path').fill(recording);
  });
  await page.getByLabel('What should we pull from this?').fill(WANTED);
  await page.getByRole('switch', { name: 'Check and blur before sending' }).click();
  await button('Start · check first').click();

  // A box over the name where it is typed, on a screen that has not been read yet.
  await page
    .getByRole('button', { name: /^Screen \d+, 0:2[6-9]/ })
    .first()
    .click(LONG);
  const frame = await boxOf(page.getByRole('img', { name: /^Screen \d+, at 0:2[6-9]/ }));
  // Turns a point in the recording's pixels into one on the page. If the frame is shown at half
  // size, x = 270 lies 135 pixels to the right of its left edge.
  const at = (x: number, y: number) =>
    [frame.x + (x / SIZE.width) * frame.width, frame.y + (y / SIZE.height) * frame.height] as const;
  await page.mouse.move(...at(270, 184));
  await page.mouse.down();
  // The steps send moves on the way, as a dragging hand would. The box is 420 wide and 56 high in
  // the recording's pixels.
  await page.mouse.move(...at(690, 240), { steps: 3 });
  await page.mouse.up();
  // The second way to hide something: by its words, where the box above hides a place.
  await page.getByPlaceholder('Type something to blur…').fill('plant portal');
  await page.keyboard.press('Enter');
  await page.getByRole('region', { name: 'What’s said' }).getByRole('img', { name: 'Blurred word' }).waitFor(LONG);
  // The reading and the blurring are done by now, and still no request may have gone out before
  // Continue.
  expect(asked).toEqual([]);
  await button('Continue').click();

  // The button comes from the one refusal. The second procedure is written up afterwards, which
  // makes two drafts.
  await button('Try again').click(LONG);
  await button('Write up 1 more').click(LONG);
  await page.getByText('Your 2 SOPs wait in Review.').waitFor(LONG);

  const drafts = await Promise.all(
    globSync(path.join(computer.library, '.ostrel_library/arrivals/*/*.ostrel')).map(readSop),
  );
  // A set, because the refused request and its repetition may bring the same picture, which should
  // count once.
  const sent = new Set(asked.flatMap((body) => [...body.matchAll(PICTURE)].map(([, data = '']) => data)));
  const pictures = [
    ...[...sent].map((data) => Buffer.from(data, 'base64')),
    ...drafts.flatMap((draft) => [...draft.pictures.values()]),
  ];
  // Without these lower bounds the checks below could pass on an empty list. The last one says
  // that the drafts alone hold at least 16 pictures.
  expect([drafts.length, sent.size >= 18, pictures.length >= sent.size + 16]).toEqual([2, true, true]);
  // A picture that was blurred all over would show no name either, so each one must still have its
  // heading.
  expect(await Promise.all(pictures.map(headingIn))).not.toContain(null);
  // “Account of” stands right beside the name.
  expect(new Set((await Promise.all(pictures.map(legibleOn))).flat())).toEqual(new Set(['account']));

  const logs = globSync(path.join(computer.home, 'tmp/ostrel-*/*.log')).map((file) => readFileSync(file, 'utf8'));
  // Picture data is cut out, as a run of base64 could match a name by chance. The manifests come
  // last, where `at(-1)` finds them.
  const written = [
    ...asked.map((body) => body.replace(PICTURE, '')),
    JSON.stringify(drafts.map(({ manifest }) => manifest)),
  ];
  expect(written.at(-1)).toContain('Type [redacted] in the name field');
  expect(logs.join()).toContain('[video] audit:');
  // What the user named is shown to them, and to nobody else.
  const status = JSON.stringify(await program.bridge('videoImportStatus'))
    .replaceAll(path.basename(recording), '')
    .replaceAll(WANTED, '');
  // What is left after the filter are the offending texts, so a failure shows them. HIDDEN has no
  // g flag, so `test` starts each text from its beginning.
  expect([...written, ...logs, status, program.output()].filter((text) => HIDDEN.test(text))).toEqual([]);
  // The program has to be gone before its folders are searched, or it could still write to them.
  expect([await program.quit(), program.faults]).toEqual([0, []]);
  // The drafts have just been read, and the made model knows what it is to say.
  const others = filesBelow(computer.home).filter(([place]) => !/\.ostrel$|\/models\//.test(place));
  expect(await createSearch()(HIDDEN, others)).toEqual([]);
});
