// The words in which the engine names the failures of reading a package or an imported file.
// A failure that is "other" is not compared.

import { errorCode, errorMessage } from '../../../../shared/errors.ts';
import { fieldsOf, isOneOf, textOr } from '../../../../shared/plain.ts';

export const OTHER = 'other';

/**
 * Tried from the top, and the first match wins, so a narrower pattern has to stand above a wider
 * one.
 */
type Patterns = [RegExp, category: string][];

/**
 * The order matters: a message about the manifest also fits the second pattern and would lose its
 * own category below it.
 */
const TOO_LARGE: Patterns = [
  [/^Package too large: (manifest of |the manifest )/, 'too-large-manifest'],
  [/^Package too large: /, 'too-large-package'],
  [/^Package entry too large/, 'too-large-entry'],
];

/**
 * Patterns without `^` match anywhere in the message. Imports use this list too, after their own.
 */
const BY_MESSAGE: Patterns = [
  [/^Package has too many entries/, 'bounds-entries'],
  [/^Package entry too large/, 'bounds-entry'],
  [/^Package expands past/, 'bounds-total'],
  [/can't find end of central directory/, 'zip-no-end'],
  [/end of data reached/, 'zip-end-of-data'],
  [/signature of the ZIP64 end record/, 'zip-zip64-end'],
  [/unexpected signature/, 'zip-signature'],
  [/unsupported compression/, 'zip-compression'],
  [/is not of its declared size/, 'zip-size-mismatch'],
  [/^Corrupted zip: the sizes of/, 'zip-size-unknown'],
];

const BY_DAMAGE = new Map([
  ['zip64-loop', 'zip-hang'],
  ['no-manifest', 'missing-manifest'],
  ['encrypted', 'zip-encrypted'],
  ['several-volumes', 'zip-multi-volume'],
]);

const OF_IMPORTS: Patterns = [
  [/^This Word document is damaged/, 'damaged'],
  [/^\[docx extract\] word\/document\.xml not found/, 'docx-no-document'],
  [/^\[docx extract\] <w:body> not found/, 'docx-no-body'],
  [/^The document has more images than/, 'over-caps'],
];

/**
 * Undefined when nothing matches, which leaves the default to the caller.
 */
const firstMatch = (patterns: Patterns, error: unknown) =>
  patterns.find(([pattern]) => pattern.test(errorMessage(error)))?.[1];

/**
 * The code is looked at before the message, as one message can have two meanings: "Package entry
 * too large" is `too-large-entry` with the code EPKGTOOLARGE, but `bounds-entry` without a code.
 * Any code not named here, such as ENOENT, gives `other`.
 */
export function packageErrorCategory(error: unknown): string {
  const code = errorCode(error);
  if (code === 'EPKGTOOLARGE') return firstMatch(TOO_LARGE, error) ?? OTHER;
  if (code === 'EPKGDAMAGED') return BY_DAMAGE.get(textOr(fieldsOf(error).reason)) ?? OTHER;
  if (!isOneOf([null, 'EZIPSTRUCTURE'], code)) return OTHER;
  if (error instanceof SyntaxError) return 'bad-json';
  // The kind of error counts only when no message fits, so a TypeError with a known message keeps
  // the more exact category.
  return firstMatch(BY_MESSAGE, error) ?? (error instanceof TypeError ? 'type-error' : OTHER);
}

/** Only the message and the name of the reader's own error come out of its process. */
export function importErrorCategory(error: unknown): string {
  if (fieldsOf(error).importErrorName === 'ParseError') return 'xml-error';
  // The import's own patterns come first. No code is consulted, unlike for packages.
  return firstMatch([...OF_IMPORTS, ...BY_MESSAGE], error) ?? OTHER;
}
