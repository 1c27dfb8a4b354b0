/*
 * Checks that a step whose SOP is not among the library's rows takes its state from the steps as
 * the process was opened.
 */
import { expect, test } from 'vitest';
import type { ProcessStepView } from '../../../shared/requests/processes.ts';
import { editStepRow } from './step-rows.ts';

test('while a process is edited, an SOP that is still in the cloud is not told as gone', () => {
  const view = (lineage: string, state: 'syncing' | 'missing'): ProcessStepView => ({
    type: 'sop',
    refLineageId: lineage,
    titleSnapshot: lineage,
    versionSnapshot: '1.0',
    doc: null,
    drift: null,
    state,
  });
  const opened = [view('away', 'syncing'), view('gone', 'missing')];
  // The empty map makes each lookup fail, so both steps reach the branch that asks `opened`.
  const stateOf = (ref_lineage_id: string) =>
    editStepRow({ key: 'k', type: 'sop', ref_lineage_id, title_snapshot: '', added_at: '' }, new Map(), '', opened);
  expect(['away', 'gone'].map(stateOf)).toMatchObject([{ state: 'syncing' }, { state: 'missing' }]);
});
