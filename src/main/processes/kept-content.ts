// What a process file holds beyond this release's understanding rides along on the record under symbols:
// copies of the record keep it, pages never see it, and the writer puts it back in its place.

export const EXTRAS = Symbol('unknown fields');
export const VERBATIM = Symbol('value as read');

/** Pairs, not a record: a field may be called "__proto__". */
export type Extras = [name: string, value: unknown][];

export interface KeptProcess {
  [EXTRAS]?: Extras;
  /** Written in place of the step or history entry that carries it. */
  [VERBATIM]?: unknown;
}

/** Our own notes on a record. They are never written, and never believed when a file or a page sends them. */
export const MARKER_KEYS: ReadonlySet<string> = new Set([
  '_newerFormat',
  '_readOnly',
  '_tooManySteps',
  '_stepCount',
  '_unsupported',
  '_unsupportedIndex',
  '_unsupportedAt',
]);

export const withExtras = <T extends object>(known: T, extras: Extras): T & KeptProcess =>
  extras.length > 0 ? { ...known, [EXTRAS]: extras } : known;

export const keepsContent = (part: object): boolean => EXTRAS in part || VERBATIM in part;

/** The part as the file holds it: its own fields without the markers, then its unknown ones. */
export function asWritten(part: object & KeptProcess): unknown {
  if (VERBATIM in part) return part[VERBATIM];
  const own = Object.entries(part).filter(([name]) => !MARKER_KEYS.has(name));
  const unknown = (part[EXTRAS] ?? []).filter(([name]) => !Object.hasOwn(part, name));
  return Object.fromEntries([...own, ...unknown]);
}
