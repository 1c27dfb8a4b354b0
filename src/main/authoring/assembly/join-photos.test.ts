/*
 * Checks in one mixed build which note takes an uploaded photo. Each photo has its own red value,
 * so the test can tell from a pixel which photo a step shows.
 */
import { expect, test } from 'vitest';
import { note, startAuthoring, upload } from '../../../../test/support/authoring-room.ts';
import { colorAt } from '../../../../test/support/pictures.ts';
import { pngPicture } from '../../../../test/support/sop-package.ts';
import type { ContentSource } from '../../../shared/content-sources.ts';
import { PICTURE_ALONE } from '../../../shared/prompt-kinds.ts';

const shade = (red: number) => pngPicture(2, 2, [red, 0, 0]);
const photos = (...shades: number[]): ContentSource => ({
  kind: 'images',
  ordered: true,
  files: shades.map((red) => ({ ...upload(`${red}.png`, shade(red)), type: 'image/png' })),
});

test('by rule, an uploaded photo joins the note before it, and a further one stands alone', async () => {
  const room = await startAuthoring();
  const sources = [
    photos(1),
    note('1. Open it.\n2. Rinse it.'),
    photos(2, 3),
    note('Close it.'),
    note('Go.'),
    photos(4),
  ];
  // No script is given to the room, so the steps are made by rule.
  await room.ask('capture-build-mixed', { sources });
  const { texts, shown, steps, original_frames } = await room.onlySop();
  expect(texts).toEqual([PICTURE_ALONE, 'Open it.', 'Rinse it.', PICTURE_ALONE, 'Close it.', 'Go.']);
  const reds = await Promise.all(shown.map(async (picture) => picture && (await colorAt(picture, 0, 0))[0]));
  // Photo 2 goes to “Rinse it.”, the last step of its note. That step then has a picture, so photo
  // 3 keeps a step of its own.
  expect(reds).toEqual([1, undefined, 2, 3, undefined, 4]);
  expect(steps.map(({ step_number }) => step_number)).toEqual([1, 2, 3, 4, 5, 6]);
  expect(original_frames).toHaveLength(4);
});
