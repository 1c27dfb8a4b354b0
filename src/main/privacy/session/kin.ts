// Which pictures show the same thing, and how each of them lies: a turn makes another picture of it.

import { isToken } from './state.ts';

export type Kin = ReturnType<typeof createKin>;

const quarter = (turns: number) => ((turns % 4) + 4) % 4;

export function createKin() {
  /** By picture: all that show the same, with the quarter turns clockwise by which each lies. */
  const groups = new Map<string, Map<string, number>>();

  function groupOf(picture: string): Map<string, number> {
    const group = groups.get(picture) ?? new Map([[picture, 0]]);
    groups.set(picture, group);
    return group;
  }

  /** By how many quarters the first must be turned to lie as the second; null when nobody has said. */
  function turnsBetween(from: string, to: string): number | null {
    const [group, lies] = [groups.get(from), groups.get(from)?.get(to)];
    return from === to ? 0 : lies === undefined ? null : quarter(lies - (group?.get(from) ?? 0));
  }

  return {
    turnsBetween,
    /** With the turns that lead to each. */
    kinOf: (picture: string) =>
      [...groupOf(picture).keys()].map((kin) => [kin, turnsBetween(picture, kin) ?? 0] as const),
    /** The digest of the picture that a token stands for, once it is known. */
    nameOf: (token: string) => [...groupOf(token).keys()].find((id) => !isToken(id) && turnsBetween(token, id) === 0),
    link(from: string, to: string, quarters: number): void {
      const [known, joining] = [groupOf(from), groupOf(to)];
      if (known === joining) return;
      const shift = (known.get(from) ?? 0) + quarters - (joining.get(to) ?? 0);
      for (const [picture, lies] of joining) {
        known.set(picture, quarter(lies + shift));
        groups.set(picture, known);
      }
    },
  };
}
