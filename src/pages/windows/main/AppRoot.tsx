// The main window: the app, whichever gate stands in front of it, and above both the questions and the toast.

import { useState } from 'react';
import type { App } from '../../commands/app.ts';
import { AppContext } from '../../commands/context.ts';
import { pageGate } from '../../rules/gates.ts';
import { useStore } from '../../state/store.ts';
import { Gates } from './Gates.tsx';
import { Layers } from './Layers.tsx';
import { Overlays } from './Overlays.tsx';
import { RunningSession, Screens } from './Screens.tsx';
import { TopBar } from './TopBar.tsx';
import './AppRoot.css';

export function AppRoot({ app }: { app: App }) {
  const gate = useStore(app.stores.session, pageGate);
  // Once shown, the app stays mounted behind every later gate: it may hold work that is not saved yet.
  const [hasShown, setHasShown] = useState(false);
  if (gate === null && !hasShown) setHasShown(true);

  return (
    <AppContext value={app}>
      {hasShown && (
        <div className="app">
          <TopBar />
          <RunningSession />
          <Screens />
          {gate === null && <Layers />}
        </div>
      )}
      <Gates gate={gate} />
      <Overlays gate={gate} />
    </AppContext>
  );
}
