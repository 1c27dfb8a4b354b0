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
    toggle: (id: string) => replace(new Set([id]).symmetricDifference(selection?.ids ?? new Set<string>())),
    replace,
    end: () => setSelection(null),
  };
}
