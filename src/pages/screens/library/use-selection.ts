// Select mode: the ids of the SOPs that are ticked. It outlasts a search, and ends with the folder.

import { useState } from 'react';

export function useSelection(rel: string) {
  const [selection, setSelection] = useState<{ rel: string; ids: ReadonlySet<string> } | null>(null);
  if (selection && selection.rel !== rel) setSelection(null);

  const replace = (ids: ReadonlySet<string>) => setSelection({ rel, ids });
  return {
    /** Null outside select mode. */
    selected: selection?.ids ?? null,
    begin: () => replace(new Set()),
    /** In the order of picking: of two SOPs that are merged, the first one keeps. */
    toggle: (id: string) => replace(new Set(selection?.ids).symmetricDifference(new Set([id]))),
    replace,
    /** `endsWhenEmpty`: select mode ends with the last of them. */
    drop: (dropped: string[], endsWhenEmpty: boolean) =>
      setSelection((now) => {
        // By now the user may be choosing in another folder.
        if (now?.rel !== rel) return now;
        const ids = now.ids.difference(new Set(dropped));
        return ids.size > 0 || !endsWhenEmpty ? { rel, ids } : null;
      }),
    end: () => setSelection(null),
  };
}
