// The objects that each kind of window finds on its page: its only road to the main process.
// Members keep no state and judge nothing; every payload is tested behind the gate.

import type { BridgeKit } from './bridge-kit.ts';
import { memberMakers } from './bridge-members.ts';
import { requestMembers } from './bridge-requests.ts';
import type { CaptureMode } from './capture.ts';
import { fieldsOf, type PlainRecord } from './plain.ts';
import type { QuitDecision, Theme } from './requests/shell.ts';

/**
 * The one list behind both the subscriptions and the `type` union: a name added here is listened
 * to and typed at once.
 */
const UPDATE_EVENTS = [
  'update-checking',
  'update-available',
  'update-not-available',
  'update-download-progress',
  'update-downloaded',
  'update-error',
] as const;

type UpdateEvent = { type: (typeof UPDATE_EVENTS)[number] } & PlainRecord;

/**
 * Members made by the makers listen to one channel each. `onUpdateEvent` is written out because it
 * joins six channels in one callback.
 */
function subscriptionMembers(kit: BridgeKit) {
  const { carries, carriesRecord, signal } = memberMakers(kit);
  return {
    onAuthRequired: signal('auth-required'),
    onAuthError: carries('auth-error'),
    onDeepLink: carries('deep-link'),
    onShowWalkthrough: signal('show-walkthrough'),
    onLibraryChanged: signal('library-changed'),
    onArrivalsChanged: signal('arrivals-changed'),
    onLibraryIdentityChanged: carries('library-identity-changed'),
    onLibraryProofChanged: carries('library-proof-changed'),
    onManagedSettingsChanged: carries('managed-settings-changed'),
    onOrgPickerChanged: carries('org-picker-changed'),
    onLibraryCapabilitiesChanged: carries('library-capabilities-changed'),
    onDupFingerprintsUpdated: signal('dup-fingerprints-updated'),
    onDocumentHydrating: carriesRecord('document-hydrating'),
    onDocumentHydrated: carriesRecord('document-hydrated'),
    onProcessHydrating: carriesRecord('process-hydrating'),
    onProcessHydrated: carriesRecord('process-hydrated'),
    onProcessCascadeProgress: carriesRecord('process-cascade-progress'),
    onVideoImportProgress: carriesRecord('video-import-progress'),
    onVideoImportReview: carriesRecord('video-import-review'),
    onVideoImportLive: carriesRecord('video-import-live'),
    onLibraryMarkerDownload: carriesRecord('library-marker-download'),
    onLibraryMoveProgress: carries('library-move-progress'),
    onLibraryDownloadProgress: carriesRecord('library-download-progress'),
    onImagePrepProgress: carriesRecord('image-prep-progress'),
    onExportProgress: carriesRecord('export-progress'),
    // `type` comes after the spread, so the channel name wins over a `type` field in the payload.
    // `{ percent: 40 }` on 'update-download-progress' reaches the page as `{ percent: 40, type:
    // 'update-download-progress' }`.
    onUpdateEvent(run: (event: UpdateEvent) => void) {
      const detachers = UPDATE_EVENTS.map((type) => kit.listen(type, (payload) => run({ ...fieldsOf(payload), type })));
      // One call ends all the listeners made above, so the page has a single function to keep.
      return () => {
        for (const detach of detachers) detach();
      };
    },
  };
}

/**
 * The quit question takes two steps: 'confirm-quit-unsaved' comes in and runs the page's callback,
 * then the page answers with `sendQuitDecision`. Both outgoing members use `tell`, so the page
 * gets no reply to wait for.
 */
function quitMembers(kit: BridgeKit) {
  return {
    setUnsavedState: (hasUnsaved: boolean) => kit.tell('unsaved-state', Boolean(hasUnsaved)),
    // No decision, or an empty one, counts as 'cancel', so a careless call keeps the window open.
    // Other values go out as text, untested here.
    sendQuitDecision: (decision?: QuitDecision) => kit.tell('quit-unsaved-decision', String(decision || 'cancel')),
    onConfirmQuitUnsaved: (run: () => void) =>
      kit.listen('confirm-quit-unsaved', () => {
        // When `run` returns normally nothing is sent from here, since the user may still be
        // deciding and the page answers later.
        try {
          run();
        } catch {
          // A page that fails here must not leave the question open for ever: the window could never be closed.
          kit.tell('quit-unsaved-decision', 'cancel');
        }
      }),
  };
}

/** `ostrelApp` of the main window. */
export function createAppBridge(kit: BridgeKit) {
  // The groups are merged flat, and a later spread silently replaces an earlier member of the same
  // name. Names must therefore differ across all three groups.
  return { ...requestMembers(kit), ...subscriptionMembers(kit), ...quitMembers(kit) };
}

/** `ostrel` of the main window: screenshots and capture sessions. */
export function createCaptureBridge(kit: BridgeKit) {
  const { ask, bare, carries, passes } = memberMakers(kit);
  return {
    takeScreenshot: passes('take-screenshot'),
    // Only 'edit' and 'new' are sent as a purpose. With another one, or none, the message ends
    // after the mode: `startSession(mode, { purpose: 'x' })` sends just 'start-session' and the
    // mode.
    startSession: (mode: CaptureMode, { purpose }: { purpose?: string } = {}) =>
      purpose === 'edit' || purpose === 'new' ? ask('start-session', mode, { purpose }) : ask('start-session', mode),
    stopSession: bare('stop-session'),
    setCaptureMode: passes('set-capture-mode'),
    setUiCaptureMode: passes('set-ui-capture-mode'),
    onCaptureFrame: carries('capture-frame'),
    onSessionStarted: carries('session-started'),
    onSessionStopped: carries('session-stopped'),
    onShortcutFailed: carries('shortcut-failed'),
  };
}

/** `ostrelPlatform` of the main window, from what the browser calls its system ("MacIntel", "Win32", "Linux x86_64"). */
export function createPlatformBridge(browserPlatform: string) {
  // The test is by prefix and case: "MacIntel" sets `isMac`, "Win32" sets `isWindows`, and "Linux
  // x86_64" leaves both false, which is how a page recognises a third system.
  return { isMac: browserPlatform.startsWith('Mac'), isWindows: browserPlatform.startsWith('Win') };
}

/** `ostrelApp` of the setup window. */
export function createSetupBridge(kit: BridgeKit) {
  const { bare, passes } = memberMakers(kit);
  return {
    // Goes through `tell`, so the page learns nothing about whether the pane opened.
    openPrivacySettings: (pane: string) => kit.tell('open-privacy-settings', pane),
    continueToApp: bare('continue-to-app'),
    engageScreenCapturePermission: bare('engage-screen-capture-permission'),
    checkScreenRecordingStatus: bare('check-screen-recording-status'),
    engageAccessibilityPermission: bare('engage-accessibility-permission'),
    checkAccessibilityStatus: bare('check-accessibility-status'),
    engageAppleEventsPermission: bare('engage-apple-events-permission'),
    checkAppleEventsStatus: bare('check-apple-events-status'),
    relaunchApp: bare('relaunch-app'),
    prefsSave: passes('prefs-save'),
  };
}

/** Both objects of a pop-out viewer. `apiHealth` is how the pages tell that they run inside the program. */
export function createPopoutBridges(kit: BridgeKit) {
  // The two keys below are the names of the objects on the page, so renaming one changes what the
  // viewer's code must look for.
  const { ask, bare, passes } = memberMakers(kit);
  return {
    ostrelApp: { apiHealth: bare('api-health') },
    ostrelPopout: {
      getDoc: bare('popout-get-doc'),
      export: passes('popout-export'),
      // The argument is fixed, so the viewer can't choose what to cancel. The main window's
      // `exportCancel` uses the same channel but passes on what it is given.
      cancelExport: () => ask('export-cancel', 'sop'),
      // Whatever isn't exactly 'dark' becomes 'light', a missing theme included, so the callback
      // gets one of two known values.
      onTheme: (run: (theme: Theme) => void) =>
        kit.listen('popout-theme', (payload) => run(fieldsOf(payload).theme === 'dark' ? 'dark' : 'light')),
    },
  };
}

/**
 * These types are read off the builders, so a member added or changed there reaches the pages'
 * types without a second list to keep in step.
 */
export type AppBridge = ReturnType<typeof createAppBridge>;
export type CaptureBridge = ReturnType<typeof createCaptureBridge>;
export type PopoutBridge = ReturnType<typeof createPopoutBridges>['ostrelPopout'];
export type PlatformBridge = ReturnType<typeof createPlatformBridge>;
