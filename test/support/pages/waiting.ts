// Rows of Review's listing, for the pages' tests.

import type { ArrivalItem, ArrivalProcessItem } from '../../../src/shared/requests/review.ts';

/**
 * Builds complete listing rows from an id, which doubles as the title. `more` is spread last, so a
 * test can override any field, but `updatedAt` keeps the time of MADE when only `createdAt` is
 * given.
 */
const MADE = { createdAt: '2026-03-05T09:05:00', madeBy: 'Bo', mine: false };

export const waitingSop = (id: string, more: Partial<ArrivalItem> = {}): ArrivalItem => ({
  ...MADE,
  id,
  lineageId: id,
  title: id,
  stepCount: 2,
  thumbs: [],
  summary: '',
  updatedAt: MADE.createdAt,
  owner: 'bo',
  mtimeMs: 1,
  ...more,
});

export const waitingProcess = (id: string, more: Partial<ArrivalProcessItem> = {}): ArrivalProcessItem => ({
  ...MADE,
  id,
  title: id,
  updatedAt: MADE.createdAt,
  memberIds: [],
  members: 0,
  titles: [],
  ...more,
});
