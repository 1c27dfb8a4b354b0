// The rules for names, ids and paths.

import path from 'node:path';
import type * as day from '../../../../shared/local-day.ts';
import type * as area from '../../../documents/working/working-area.ts';
import type * as confine from '../../../kit/path-confine.ts';
import type * as names from '../../../kit/safe-names.ts';
import { isSafeSegment } from '../../../kit/safe-names.ts';
import type * as ids from '../../../packages/ids.ts';
import type * as conflicts from '../../../storage/cloud/conflict-names.ts';
import { isPrim, ONE_VALUE, PLATFORM, pathContext, prim, tzOffsetAt } from '../projections.ts';
import { NO_ADOPT, type Rows, SKIP } from '../row.ts';

/** For a rule that answers a path of which the engine knows only the last part. That part must not lead anywhere else. */
export const lastPartOnly = (rule: string, ending = '') => ({
  rule,
  // With the ending '.json', the file '/data/ab.json' is compared as 'ab'. On adoption the folder
  // is taken from the path our own rule gave, and the engine supplies only the name. A name that
  // isSafeSegment rejects, for instance one that would climb out of the folder, gives NO_ADOPT.
  expect: (file: string) => path.basename(file, ending),
  adopt: (name: unknown, _call: unknown, file: string) =>
    isSafeSegment(name) ? path.join(path.dirname(file), name + ending) : NO_ADOPT,
});

/**
 * PLATFORM or pathContext goes along where the answer can differ between systems; isSafeToken is
 * handed neither. openDir and versionDir share the rule workingDirName and differ in the list they
 * pass: the token alone, or the token and the version id. Their first argument is left out, as the
 * engine answers only the last part. localDay skips a moment that is not a primitive and otherwise
 * adds the offset at that moment, on which the local day depends.
 */
export const NAMES = {
  'main/kit/safe-names.ts': {
    isSafeSegment: { args: ([value]) => [prim(value), PLATFORM] },
    isSafeToken: { args: ([value, options]) => [prim(value), options?.maxLen] },
    isSafeFileStem: { args: ([value, options]) => [prim(value), options?.maxLen, PLATFORM] },
  } satisfies Rows<typeof names>,

  'main/kit/path-confine.ts': {
    isLexicallyUnder: { args: ([file, root]) => [file, root, pathContext()] },
    safeJoinUnder: { args: ([root, segments]) => [root, segments.map(prim), pathContext()] },
  } satisfies Rows<typeof confine>,

  'main/packages/ids.ts': {
    isValidDocId: ONE_VALUE,
    deriveStem: ONE_VALUE,
    sanitizeFilename: { args: ([title, maxLen]) => [title, maxLen] },
  } satisfies Rows<typeof ids>,

  'main/storage/cloud/conflict-names.ts': {
    parseConflictName: { ...ONE_VALUE, fields: ['base', 'provider', 'machine'] },
    isConflictName: ONE_VALUE,
    copyLabel: ONE_VALUE,
  } satisfies Rows<typeof conflicts>,

  'main/documents/working/working-area.ts': {
    openDir: { ...lastPartOnly('workingDirName'), args: ([, token]) => [[token]] },
    versionDir: { ...lastPartOnly('workingDirName'), args: ([, token, versionId]) => [[token, versionId]] },
  } satisfies Rows<typeof area>,

  'shared/local-day.ts': {
    localDay: { args: ([moment]) => (isPrim(moment) ? [moment, tzOffsetAt(moment)] : SKIP) },
  } satisfies Rows<typeof day>,
};
