// What lies over the screens while no gate stands: the panels, the walkthrough, the waits and the cards. Each loads at its first use.

import { lazy, type ReactNode, Suspense } from 'react';
import { cancelBuild } from '../../commands/capture/build.ts';
import { useApp } from '../../commands/context.ts';
import { cancelProcessDownload } from '../../commands/process/open.ts';
import { cancelSopDownload } from '../../commands/waiting.ts';
import { useStore } from '../../state/store.ts';
import { LayerGuard } from './LayerGuard.tsx';

/**
 * These stand at module level because a lazy component made during a draw would be a new type each
 * time, and React would mount it afresh and lose its state. React also keeps a failed import, so a
 * layer whose script could not load fails again until the page itself is loaded anew.
 */
const SettingsPanel = lazy(() => import('../../screens/settings/SettingsPanel.tsx'));
const FeedbackPanel = lazy(() => import('../../screens/feedback/FeedbackPanel.tsx'));
const ExportDialog = lazy(() => import('../../screens/export/ExportDialog.tsx'));
const IntroStoryOverlay = lazy(() => import('./IntroStoryOverlay.tsx'));
const BlurWaitDialog = lazy(() => import('../../screens/blur/BlurWaitDialog.tsx'));
const CardsToy = lazy(() => import('../../screens/waiting/CardsToy.tsx'));
const LibraryMoveDialog = lazy(() => import('../../screens/settings/library/LibraryMoveDialog.tsx'));
/**
 * lazy expects a module with a default export, and this one exports by name, so the module is
 * wrapped in that shape.
 */
const DownloadOverlay = lazy(async () => ({
  default: (await import('../../screens/waiting/DownloadOverlay.tsx')).DownloadOverlay,
}));

const FAILED_MS = 6000;

/** Each by itself, so that one that is still loading, or can't be drawn, hides no other. */
function Layer({ when, children }: { when: boolean; children: ReactNode }) {
  const app = useApp();
  // Runs from the guard's componentDidCatch, after the layer has failed to draw.
  function giveUp() {
    // Clears the overlay state, so that the app does not go on as if the failed layer were open.
    app.stores.overlays.closeAll();
    // Nobody can answer a question that can't be seen, and the sending would wait for it without end.
    app.stores.blurs.get().gateQuestion?.answer(null);
    app.toast('Ostrel couldn’t show this. Close it and start it again.', FAILED_MS);
  }
  // The guard sits inside the condition: when the layer closes, the guard goes with it, and the
  // next opening gets one that has not failed. Suspense has no fallback, so nothing shows while
  // the script loads.
  return (
    when && (
      <LayerGuard onFail={giveUp}>
        <Suspense>{children}</Suspense>
      </LayerGuard>
    )
  );
}

/**
 * Each layer has its own condition, so several can be open at once, such as a download over the
 * settings. The children are built before `when` is checked, which is why those that need a value
 * test it again themselves.
 */
export function Layers() {
  const app = useApp();
  const { overlays, library } = app.stores;
  // The cards appear for two reasons: playingCards opens them with a way to close, while a build
  // that is not hidden opens them with a way to cancel it.
  const { overlay, exportTarget, build, buildOpens, playingCards, introShowing, libraryDownloading, libraryMove } =
    useStore(overlays);
  // Selects a boolean instead of the id, so a change from one SOP to another does not count as a
  // change here.
  const sopDownloading = useStore(library, ({ hydratingId }) => hydratingId !== null);
  const processDownload = useStore(app.stores.process, ({ download }) => download);
  const blurQuestion = useStore(app.stores.blurs, ({ gateQuestion }) => gateQuestion);

  return (
    <>
      <Layer when={overlay === 'settings'}>
        <SettingsPanel />
      </Layer>
      <Layer when={overlay === 'feedback'}>
        <FeedbackPanel />
      </Layer>
      <Layer when={overlay === 'export'}>{exportTarget && <ExportDialog target={exportTarget} />}</Layer>
      <Layer when={introShowing}>
        <IntroStoryOverlay />
      </Layer>
      <Layer when={playingCards}>
        <CardsToy onClose={() => overlays.setPlayingCards(false)} />
      </Layer>
      <Layer when={build !== 'hidden'}>
        <CardsToy build={build} buildOpens={buildOpens} onCancelBuild={() => cancelBuild(app)} />
      </Layer>
      <Layer when={blurQuestion !== null}>{blurQuestion && <BlurWaitDialog {...blurQuestion} />}</Layer>
      <Layer when={sopDownloading}>
        <DownloadOverlay onCancel={() => cancelSopDownload(app)} />
      </Layer>
      <Layer when={processDownload !== null}>
        <DownloadOverlay
          title="Your process is on its way."
          desc="The process and its SOPs, from your storage to this device."
          progress={processDownload}
          onCancel={() => cancelProcessDownload(app)}
        />
      </Layer>
      <Layer when={libraryDownloading}>
        <DownloadOverlay
          title="Your library is on its way."
          onCancel={() => app.bridge.libraryMarkerDownloadCancel()}
        />
      </Layer>
      <Layer when={libraryMove !== null}>{libraryMove && <LibraryMoveDialog {...libraryMove} />}</Layer>
    </>
  );
}
