// Keeps the versions store on the SOP that the reader shows, and reads its history whenever the library may have changed.

import { useEffect } from 'react';
import { useApp } from '../../commands/context.ts';
import { loadHistory, viewCurrent } from '../../commands/versions/history.ts';
import type { NavEntry } from '../../rules/nav-stack.ts';
import { useStore } from '../../state/store.ts';
import { NOTHING_KNOWN, type VersionsState } from '../../state/versions.ts';

/** An SOP from outside the library, or a draft in Review, is `detached`: it has no versions here. */
export function useVersions({ id, mode }: NavEntry, detached: boolean): VersionsState {
  const app = useApp();
  const { versions, reader } = app.stores;
  const state = useStore(versions);
  const reloadTick = useStore(reader, (now) => now.reloadTick);

  useEffect(() => {
    versions.follow(id);
    return () => versions.follow(null);
  }, [versions, id]);
  useEffect(() => {
    if (mode === 'edit') viewCurrent(app, id);
  }, [app, id, mode]);
  useEffect(() => {
    if (!detached) void loadHistory(app, id);
  }, [app, id, detached, reloadTick]);

  // The store follows only after the drawing, and nothing of the SOP before may be drawn under this one.
  return state.token === id ? state : { ...state, ...NOTHING_KNOWN };
}
