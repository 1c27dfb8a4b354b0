// How long the tests wait before they give up. A wait ends as soon as it is satisfied, so these times only have to be
// longer than a slow and crowded computer takes: no test has times of its own.

/** For what is there at once on a quiet computer. */
export const PATIENCE_MS = 60_000;

/** For a wait that has the models read or listen, a document printed or a program started in it. */
export const LONG = Object.freeze({ timeout: 600_000 });
