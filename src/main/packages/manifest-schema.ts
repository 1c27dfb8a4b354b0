// Holds every manifest that is about to be written against the published schema. What it finds is only
// logged: nobody's save may fail because one of our own writers strayed from the format.

import { errorMessage } from '../../shared/errors.ts';
import type { StoredManifest } from '../../shared/manifest.ts';
import { fieldsOf, listOf, textOr } from '../../shared/plain.ts';
import type { LogLine } from '../kit/log-file.ts';
import { EDITED_UNAVAILABLE, FRAME_PATH_FIELDS, STEP_PATH_FIELDS } from './frame-paths.ts';
import { docIdOrNull, isValidDocId } from './ids.ts';
import schema from './ostrel-format.schema.json' with { type: 'json' };
import { isFrameEntry, MANIFEST_NAME } from './package-limits.ts';
import { createValidator, type Validation } from './schema-validator.ts';

/**
 * Returns nothing: findings go to the log, and the caller has no result to act on.
 */
export type ShadowCheck = (manifest: StoredManifest, where: 'seal' | 'stamp', entryNames: string[]) => void;

const LOGGED = Object.freeze({ lines: 200, issuesInLine: 12, errorLength: 120 });
/**
 * Checks the shape only. 2026-13-01T00:00:00Z matches, and it is Date.parse giving NaN that turns
 * month 13 away.
 */
const DATE_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d{1,9})?(Z|[+-]\d\d:\d\d)$/;

export const FORMATS = Object.freeze({
  'ostrel-token': (text: string) => isValidDocId(text),
  'date-time': (text: string) => DATE_TIME.test(text) && !Number.isNaN(Date.parse(text)),
  'ostrel-frame-path': (text: string) => text === '' || isFrameEntry(text),
  'ostrel-entry-name': (text: string) => text === MANIFEST_NAME || isFrameEntry(text),
});

const validate = createValidator(schema.$defs, FORMATS);

export const validateManifest = (manifest: unknown): Validation => validate(manifest, schema);

/**
 * Yields each picture reference with its JSON path, such as /steps/0/frame_path, so that a missing
 * picture is reported like a schema violation.
 */
function* frameRefs(manifest: StoredManifest) {
  for (const [list, fields] of [
    ['original_frames', FRAME_PATH_FIELDS],
    ['steps', STEP_PATH_FIELDS],
  ] as const) {
    for (const [index, holder] of listOf(manifest[list]).entries()) {
      for (const field of fields) yield { path: `/${list}/${index}/${field}`, name: textOr(fieldsOf(holder)[field]) };
    }
  }
}

/**
 * Adds to the schema's findings on the entry list what is checked by hand: the manifest's
 * presence, repeated names, and references that match no entry.
 */
function checkLayout(entryNames: string[], manifest: StoredManifest): Validation {
  const found = validate(entryNames, schema.$defs.layout, '#layout');
  const names = new Set(entryNames);
  if (!names.has(MANIFEST_NAME)) found.violations.push({ path: '#layout', keyword: 'manifest-missing' });
  // A set drops repeats, so being smaller than the list proves at least one; the finding does not
  // say which.
  if (names.size < entryNames.length) found.violations.push({ path: '#layout', keyword: 'duplicate-entry' });
  for (const { path, name } of frameRefs(manifest)) {
    // A name that could not be a frame entry is not called missing; the ostrel-frame-path format
    // is there to judge its form.
    if (names.has(name) || name === EDITED_UNAVAILABLE || !isFrameEntry(name)) continue;
    found.violations.push({ path, keyword: 'frame-missing' });
  }
  return found;
}

/**
 * Gives one line with full counts but at most 12 items of each kind, or null when there is nothing
 * to tell. Violations carry path and keyword, not the offending value.
 */
function describe(manifest: StoredManifest, where: string, entryNames: string[]): string | null {
  const { violations: own, unknown, truncated } = validateManifest(manifest);
  const layout = checkLayout(entryNames, manifest);
  const violations = [...own, ...layout.violations].map(({ path, keyword }) => `${path} ${keyword}`);
  if (violations.length + unknown.length === 0) return null;
  return [
    `${where} ${docIdOrNull(manifest.id) ?? '(no valid id)'}: ${violations.length} violation(s)`,
    violations.length > 0 ? `: ${violations.slice(0, LOGGED.issuesInLine).join('; ')}` : '',
    unknown.length > 0 ? ` | ${unknown.length} unknown: ${unknown.slice(0, LOGGED.issuesInLine).join(', ')}` : '',
    truncated || layout.truncated ? ' | truncated' : '',
  ].join('');
}

/**
 * The memory of written lines belongs to one check, so a second check made here would start
 * counting and repeating anew.
 */
export function createShadowCheck(log: LogLine): ShadowCheck {
  const written = new Set<string>();

  function writeOnce(line: string | null): void {
    // Lines are compared whole, so the same finding in another SOP is new. The limit of 200 bounds
    // the set as well as the log.
    if (line === null || written.has(line) || written.size >= LOGGED.lines) return;
    written.add(line);
    log(line);
  }

  // What describe throws becomes a log line here instead of reaching the writer of the manifest.
  return (manifest, where, entryNames) => {
    try {
      writeOnce(describe(manifest, where, entryNames));
    } catch (error) {
      const why = errorMessage(error).slice(0, LOGGED.errorLength) || 'error';
      writeOnce(`check could not run (${why}); the save is unaffected`);
    }
  };
}
