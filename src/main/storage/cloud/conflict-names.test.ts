/*
 * Runs file stems through `parseConflictName` and `copyLabel` and compares the base and the label
 * together.
 */
import { expect, test } from 'vitest';
import { copyLabel, parseConflictName } from './conflict-names.ts';

// For `my_sop-PC-01` the lazy machine group stops at `PC`, as `-01` fits the optional counter.
// `My_sop-PC` fails on its capital M.
test.each([
  ['report (# Name clash 2024-05-01 a1B2 #)', 'report', 'Copy'],
  ["report (Work-PC's conflicted copy 2024-05-01)", 'report', 'Copy from Work-PC'],
  ['Report (CONFLICTED COPY (2))', 'Report', 'Copy'],
  ['my_sop-DESKTOP-AB12-3', 'my_sop', 'Copy from DESKTOP-AB12'],
  ['my_sop-PC-01', 'my_sop', 'Copy from PC'],
  ['report.sync-conflict-20240501-181834-WOEA5XC', 'report', 'Copy'],
  ['report (2)', 'report', 'Copy'],
  ['report 12', 'report', 'Copy'],
  ['My_sop-PC', undefined, 'Copy'],
  ['report 1234', undefined, 'Copy'],
  ['- (2)', undefined, 'Copy'],
])('%s is a copy of %s, labelled %s', (stem, base, label) => {
  expect([parseConflictName(stem)?.base, copyLabel(stem)]).toEqual([base, label]);
});
