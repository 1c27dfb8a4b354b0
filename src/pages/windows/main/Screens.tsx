// The screen of the moment. The library stays mounted under the others, so coming back costs nothing
// and finds the same scroll place and the same card in focus.

import { lazy, type ReactNode, Suspense, useLayoutEffect, useRef } from 'react';
import { useApp } from '../../commands/context.ts';
import { goToPlace } from '../../commands/leave.ts';
import { LibraryScreen } from '../../screens/library/LibraryScreen.tsx';
import { SopScreen } from '../../screens/reader/SopScreen.tsx';
import type { Place } from '../../state/places.ts';
import { useStore } from '../../state/store.ts';
import { ScreenGuard } from './ScreenGuard.tsx';

/**
 * The screens below load at first use, so each needs a Suspense around it. The library and the SOP
 * reader are imported directly and are drawn without one.
 */
const AddToSopPanel = lazy(() => import('../../screens/capture/panel/AddToSopPanel.tsx'));
const CaptureScreen = lazy(() => import('../../screens/capture/CaptureScreen.tsx'));
const SessionBar = lazy(() => import('../../screens/capture/SessionBar.tsx'));
const DuplicatesScreen = lazy(() => import('../../screens/duplicates/DuplicatesScreen.tsx'));
const ArrivalsHall = lazy(() => import('../../screens/review/ArrivalsHall.tsx'));
const ProcessScreen = lazy(() => import('../../screens/process/ProcessPage.tsx'));
const VideoImportScreen = lazy(() => import('../../screens/video/VideoImportScreen.tsx'));
const VideoImportDock = lazy(() => import('../../screens/video/VideoImportDock.tsx'));
const NewVideoDialog = lazy(() => import('../../screens/video/NewVideoDialog.tsx'));

/**
 * Reduces several stores to the one screen that shows. Every hook runs before the first return,
 * and the order of the returns is the order of precedence.
 */
function useShownScreen(): 'library' | 'sop' | 'draft' | 'process' | 'capture' | Place {
  const { places, reader } = useApp().stores;
  const isDrafting = useStore(places, ({ aiProcess }) => aiProcess !== null);
  const isReading = useStore(reader, ({ nav }) => nav.entries.length > 0);
  const isOnProcess = useStore(places, ({ screen }) => screen === 'process');
  // The places store calls the capture screen 'sop', while the 'sop' returned below means the
  // reader.
  const isCapturing = useStore(places, ({ screen }) => screen === 'sop');
  const place = useStore(places, (state) => state.place);
  // A draft wins over all else, then a process, then an open SOP. With entries in the reader and
  // screen at 'process', the result is 'process'; with none of these and a null place, it is the
  // library.
  if (isDrafting) return 'draft';
  if (isOnProcess) return 'process';
  if (isReading) return 'sop';
  return isCapturing ? 'capture' : (place ?? 'library');
}

/**
 * Keeps a screen mounted while another covers it. Inert takes it out of reach of pointer and
 * keyboard, and the focus is given back when the cover goes.
 */
function Underneath({ covered, children }: { covered: boolean; children: ReactNode }) {
  const lastFocused = useRef<HTMLElement | null>(null);
  useLayoutEffect(() => {
    // Runs once the DOM no longer has inert, which would refuse the focus, and before the browser
    // paints. On the first mount there is nothing to return to. Without preventScroll the browser
    // could scroll to the element and lose the place.
    if (!covered) lastFocused.current?.focus({ preventScroll: true });
  }, [covered]);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only notes where the focus was
    <div
      className="screen"
      inert={covered}
      onFocus={({ target }) => {
        // A dialog or popover is usually closed by the time the user returns, so the element
        // focused before it stays the one remembered.
        if (!target.closest('dialog, [popover]')) lastFocused.current = target;
      }}
    >
      {children}
    </div>
  );
}

/** A draft has a capture bar of its own. */
export function RunningSession() {
  const { capture, places } = useApp().stores;
  const isActive = useStore(capture, ({ sessionActive }) => sessionActive);
  const isDrafting = useStore(places, ({ aiProcess }) => aiProcess !== null);
  // Suspense stays in place around the condition and draws nothing while the bar's script loads.
  return <Suspense>{isActive && !isDrafting && <SessionBar />}</Suspense>;
}

/** What shows of a video import away from its own screen. Nothing of it disturbs somebody who writes. */
function VideoBesides() {
  const { video, places } = useApp().stores;
  // Any screen but the library counts as writing, and then both the dock and the dialog are gone.
  const isWriting = useStore(places, ({ screen }) => screen !== 'library');
  const hasJob = useStore(video, ({ job }) => job !== null);
  const isChoosing = useStore(video, ({ choosingSource }) => choosingSource);
  // Two boundaries follow, so that loading the dialog does not hide a dock that already shows.
  if (isWriting) return null;
  return (
    <>
      <Suspense>{hasJob && <VideoImportDock />}</Suspense>
      <Suspense>{isChoosing && <NewVideoDialog />}</Suspense>
    </>
  );
}

/**
 * Lays the screens in one main element: the library at all times, the review while it is the
 * place, and at most one other on top. The video parts are left out where the video screen itself
 * shows.
 */
export function Screens() {
  const app = useApp();
  const shown = useShownScreen();
  // A settings or feedback panel, or a change of library, makes all screens inert at once,
  // whichever is shown.
  const isUnderPanel = useStore(
    app.stores.overlays,
    ({ overlay, changingLibrary }) => changingLibrary || overlay === 'settings' || overlay === 'feedback',
  );
  // Asks for the place and not for what is shown: with an SOP open over the review, shown is 'sop'
  // while place is still 'review', so the review stays mounted underneath and keeps its state.
  const inReview = useStore(app.stores.places, ({ place }) => place === 'review');
  // Each screen gets a guard of its own, so a failure in one leaves the others drawn. Leaving goes
  // to the null place, which shows the library once no draft, process, SOP or capture takes
  // precedence.
  const guarded = (screen: ReactNode) => <ScreenGuard onLeave={() => goToPlace(app, null)}>{screen}</ScreenGuard>;
  // The key on the top screen's element makes React build it anew whenever shown changes, so
  // neither state nor a failed guard passes from one screen to the next.
  return (
    <main className="screens" inert={isUnderPanel}>
      <Underneath covered={shown !== 'library'}>{guarded(LIBRARY)}</Underneath>
      {inReview && (
        <Underneath covered={shown !== 'review'}>
          {guarded(
            <Suspense>
              <ArrivalsHall covered={shown !== 'review'} />
            </Suspense>,
          )}
        </Underneath>
      )}
      {shown !== 'library' && shown !== 'review' && (
        <div className="screen" key={shown}>
          {shown === 'sop' && guarded(<SopScreen />)}
          {shown === 'draft' &&
            guarded(
              <Suspense>
                <AddToSopPanel />
              </Suspense>,
            )}
          {shown === 'capture' &&
            guarded(
              <Suspense>
                <CaptureScreen />
              </Suspense>,
            )}
          {shown === 'duplicates' &&
            guarded(
              <Suspense>
                <DuplicatesScreen />
              </Suspense>,
            )}
          {shown === 'process' &&
            guarded(
              <Suspense>
                <ProcessScreen />
              </Suspense>,
            )}
          {shown === 'video' &&
            guarded(
              <Suspense>
                <VideoImportScreen />
              </Suspense>,
            )}
        </div>
      )}
      {shown !== 'video' && <VideoBesides />}
    </main>
  );
}

/** One element for good, so that opening and closing an SOP does not draw the library again. */
const LIBRARY = <LibraryScreen />;
