/*
 * Runs waiting SOPs and processes through the card models, the grouping and the search, then
 * checks the sentences for questions and outcomes. Each case gives the fixtures only the facts it
 * is about. Cards are matched in part, so fields that a case leaves out go unchecked, while the
 * sentences must agree to the letter.
 */
import { expect, test } from 'vitest';
import { waitingProcess, waitingSop } from '../../../../test/support/pages/waiting.ts';
import type { ArrivalItem } from '../../../shared/requests/review.ts';
import { arrivalCardModel, groupArrivals, processDraftModel, searchArrivals } from './cards.ts';
import { reviewTabModel } from './tab.ts';
import { admitOutcomeText, approveAllTitle, arrivalsOutcomeText, outcomesOfProcess } from './wording.ts';

/**
 * May create but not land, so approving reads “Send for approval” and is no longer offered once
 * the item has been sent.
 */
const CONTRIBUTOR = { createSop: true, land: false };
const SENT = { by: 'Bo', at: 1 };

// In the long path the first segment is a lone invisible character and vanishes, and 61 letters
// are cut to 59 and an ellipsis. The restored version shows that a change says nothing of its
// folder, even an invalid one.
test.each<[Partial<ArrivalItem>, object]>([
  [{}, { byline: 'Bo · 5 Mar, 09:05', statusLabel: 'Reviewed', approveLabel: 'Send for approval' }],
  [{ waiting: SENT }, { statusLabel: 'Waiting for approval', actions: ['open', 'discard'] }],
  [{ review: { code: 'a', notice: ' ' } }, { statusLabel: 'Reviewed', notice: 'This draft needs a closer look.' }],
  [{ folder: { state: 'ok', rel: `\u202e/${'x'.repeat(61)}` } }, { folderLine: `Goes to: ${'x'.repeat(59)}…` }],
  [{ folder: { state: 'gone', rel: '\u200b' } }, { folderLine: '', folderNote: '' }],
  [
    { kind: 'version', restore: true, version: '1.2', folder: { state: 'invalid' } },
    { change: { text: 'Restore as 1.2' }, folderNote: '' },
  ],
])('the card of %j', (facts, shown) => {
  const item = waitingSop('a', facts);
  // The same stamp as the item's own, so a card that is not waiting counts as read and unchanged,
  // even where its draft is flagged.
  const readAt = `${item.updatedAt}`;
  expect(arrivalCardModel(item, { caps: CONTRIBUTOR, readAt })).toMatchObject(shown);
});

test('a process takes its members out of the list, and a search keeps it only for one that matches', () => {
  const items = ['Drain the vat', 'Rinse', 'Alone'].map((id) => waitingSop(id));
  // The id `gone` matches no item, so two of the five listed wait here, in the order of
  // `memberIds`. The second process has none waiting and therefore offers no ungrouping, although
  // its card is open.
  const processes = [
    waitingProcess('group', { memberIds: ['Rinse', 'gone', 'Drain the vat'], members: 5 }),
    waitingProcess('by hand'),
  ];
  const { groups, standalone } = groupArrivals(items, processes);
  expect([
    groups.map((group) => processDraftModel(group, { caps: CONTRIBUTOR, open: true })),
    standalone,
  ]).toMatchObject([
    [
      {
        countLabel: '5 SOPs · 2 waiting here',
        titles: ['Rinse', 'Drain the vat'],
        actions: ['open', 'approve', 'discard', 'ungroup'],
      },
      { actions: ['open', 'approve', 'discard'] },
    ],
    [{ id: 'Alone' }],
  ]);
  // The words are out of order, in other case and partly cut short, and still match. The group
  // keeps both members but has found one; the process without members drops out.
  expect(searchArrivals(items, processes, ' VAT dra')).toMatchObject({
    groups: [{ found: [{ id: 'Drain the vat' }], members: [{ id: 'Rinse' }, { id: 'Drain the vat' }] }],
    standalone: [],
  });
});

// `sops` includes the changes, so 3 with 1 change reads as 2 new ones. In the failed process the
// two admitted SOPs still count, and the failure adds one more outcome.
test.each([
  [approveAllTitle(true, { sops: 3, changes: 1, processes: 1 }), 'Approve 2 new SOPs, 1 change and 1 process?'],
  [approveAllTitle(true, { sops: 0, changes: 0, processes: 2 }), 'Add 2 processes to your library?'],
  [approveAllTitle(false, { sops: 0, changes: 0, processes: 1 }), 'Send 1 process for approval?'],
  [arrivalsOutcomeText([]), 'Nothing was added.'],
  [
    arrivalsOutcomeText(outcomesOfProcess({ ok: false, error: 'No.', admitted: 2, unfinished: 1 })),
    '2 SOPs added to your library, 1 could not be added. One couldn’t be marked finished just now: edit it once and it will be.',
  ],
  [arrivalsOutcomeText(outcomesOfProcess({ ok: true, waiting: true, admitted: 0 })), '1 process sent for approval.'],
  [
    admitOutcomeText({ id: 'a', kind: 'version', version: '1.1', parentWasEdited: true }),
    'Approved. Version 1.1 is now the current one. The current version was edited after this was proposed — that edit is kept in this SOP’s history. Review it so nothing is missed.',
  ],
  [reviewTabModel(1, { processes: 2 }).title, '1 SOP waiting for review · 2 processes waiting for review'],
])('%s', (said, wanted) => {
  expect(said).toBe(wanted);
});
