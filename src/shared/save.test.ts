/*
 * Checks the merge of a sent view with the stored record: sent texts win untrimmed, while
 * `updated_at` and `step_number` come from the record.
 */
import { expect, test } from 'vitest';
import { adoptSaved } from './save.ts';
import type { DocumentView } from './sop-view.ts';

const view = (fields: object) => fields as DocumentView;

test('after its own save the page keeps the texts as typed and takes the rest from the file', () => {
  const texts = { instruction: 'typed ', notes: 'typed ', image_caption: '', heading: 'typed ' };
  const sent = view({ title: 'New ', author: '', tags: ['a', 'A'], steps: [{ id: 's', ...texts }] });
  const stored = { id: 's', instruction: 'stored', heading: 'stored', step_number: 1, frame_path: '/new.png' };
  const fresh = view({ title: 'New', author: 'Ann', tags: ['a'], updated_at: 't2', steps: [stored] });

  // The sent empty author wins over "Ann". Fields named by neither view come back undefined, which
  // toEqual ignores.
  expect(adoptSaved(sent, fresh, false)).toEqual({
    ...sent,
    updated_at: 't2',
    steps: [{ ...stored, ...sent.steps[0] }],
  });
  expect(adoptSaved(sent, fresh, true).tags).toEqual(['a']);
});
