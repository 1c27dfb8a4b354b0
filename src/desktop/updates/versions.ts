// Orders version numbers such as "1.4.0" and "1.5.0-beta.2" as Semantic Versioning does.

const VERSION = /^(\d+\.\d+\.\d+)(?:-([0-9A-Za-z.-]+))?(?:\+[0-9A-Za-z.-]+)?$/;

/** Numbers by their size and before words; a list that goes on comes after one that ends. */
function compareNames(ours: string, theirs: string): number {
  const [first, second] = [ours.split('.'), theirs.split('.')];
  for (const [at, name] of first.entries()) {
    const other = second[at];
    if (other === undefined) return 1;
    const [isNumber, otherIsNumber] = [/^\d+$/.test(name), /^\d+$/.test(other)];
    if (isNumber !== otherIsNumber) return isNumber ? -1 : 1;
    const order = isNumber ? Number(name) - Number(other) : Number(name > other) - Number(name < other);
    if (order !== 0) return order;
  }
  return first.length - second.length;
}

/** False when either is no version. */
export function isNewer(offered: string, running: string): boolean {
  const [, core, trial] = VERSION.exec(offered) ?? [];
  const [, ownCore, ownTrial] = VERSION.exec(running) ?? [];
  if (!core || !ownCore) return false;
  const order = compareNames(core, ownCore);
  if (order !== 0 || !ownTrial) return order > 0;
  return !trial || compareNames(trial, ownTrial) > 0;
}
