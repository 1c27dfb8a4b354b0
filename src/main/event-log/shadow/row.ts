// One line of the table of shadowed rules: how a call of one exported function is put to the engine.

/** The call cannot be handed over faithfully. */
export const SKIP = Symbol('skip');
/** The arguments of the call do not belong together. */
export const OTHER_INPUTS = Symbol('other inputs');
/** The engine's answer cannot become a result of this function. */
export const NO_ADOPT = Symbol('not adoptable');

export const CONTENT_HASH_RULE = '#contentSha256';

export type Projected = unknown[] | typeof SKIP | typeof OTHER_INPUTS;

/** Adopted in place of a value: the call is to throw. */
export class Throw extends Error {}

export interface AskingRow<Call, Result> {
  /** The engine's name for the rule, where that is not the function's. */
  rule?: string;
  /** Plain values only. With `compareThrow` there may be no result. */
  args(call: Call, result: Result): Projected;
  /** What the engine must answer, where that is not the result itself. Without `adopt` such a row is never decided. */
  expect?(result: Result, call: Call): unknown;
  adopt?(answer: unknown, call: Call, result: Result): unknown;
  /** The first of them that differs names a mismatch. */
  fields?: readonly string[];
  /** A throw is compared as `{ threw: true }`. */
  compareThrow?: true;
}

/** Is never compared: it keeps what a later row needs. */
export interface RememberingRow<Call, Result> {
  remember(call: Call, result: Result): void;
}

export type Row<Call = unknown[], Result = unknown> = AskingRow<Call, Result> | RememberingRow<Call, Result>;

/** The rows of a module, so that a rule which is renamed or changed breaks the build. */
export type Rows<Module> = {
  [Name in keyof Module]?: Module[Name] extends (...call: infer Call) => infer Result ? Row<Call, Result> : never;
};

/** By the file's path below src/. */
export type Table = Record<string, Record<string, Row>>;
