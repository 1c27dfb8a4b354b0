// Makes the main window's stores and ties them into the record that every command takes.

import type { AppBridge } from '../../../shared/bridge-objects.ts';
import { type Clock, systemClock } from '../../../shared/clock.ts';
import { findCaptureBridge } from '../../bridge/client.ts';
import type { App, Stores } from '../../commands/app.ts';
import { writeEditorStepBlurs } from '../../commands/blur/write.ts';
import { refreshLibrary, scheduleLibraryRefresh } from '../../commands/library.ts';
import { navTop } from '../../rules/nav-stack.ts';
import { assumedOf, defaultAuthor, defaultDepartment, signerOf } from '../../rules/profile.ts';
import { stepPictureSource } from '../../sheet/picture.ts';
import { stepPictureToDataUrl } from '../../sheet/picture-data.ts';
import { createBlursStore } from '../../state/blurs.ts';
import { createCaptureStore } from '../../state/capture.ts';
import { createDialogsStore } from '../../state/dialogs.ts';
import { createDuplicatesStore } from '../../state/duplicates.ts';
import { createLibraryStore } from '../../state/library.ts';
import { createEditSession } from '../../state/open-sop/edit-session.ts';
import { createOpenSop } from '../../state/open-sop/open-sop.ts';
import { createSaver } from '../../state/open-sop/saver.ts';
import { createOverlaysStore } from '../../state/overlays.ts';
import { createPlacesStore } from '../../state/places.ts';
import { createProcessStore } from '../../state/process.ts';
import { createReaderStore } from '../../state/reader.ts';
import { createReviewStore } from '../../state/review.ts';
import { createLatest } from '../../state/runs.ts';
import { createSessionStore } from '../../state/session.ts';
import { createSettingsStore } from '../../state/settings.ts';
import { createUpdateStore } from '../../state/update.ts';
import { createVersionsStore } from '../../state/versions.ts';
import { createVideoStore } from '../../state/video.ts';

/**
 * Builds the stores first, then the app record whose parts close over them. The callbacks handed
 * to the saver, the editor and the review store read the stores and the app when they are called,
 * not when they are made, so they see the state of that moment. That also means none of those that
 * name `app` or `stores` may run during construction, because reading either const before it is
 * assigned throws. The bridge, the clock and the capture bridge come in as arguments, the last two
 * with defaults.
 */
export function createApp(bridge: AppBridge, clock: Clock = systemClock, captureBridge = findCaptureBridge()): App {
  const stores: Stores = {
    session: createSessionStore(),
    places: createPlacesStore(),
    library: createLibraryStore(clock),
    reader: createReaderStore(),
    versions: createVersionsStore(),
    process: createProcessStore(),
    review: createReviewStore(() => stores.session.get().user?.id ?? ''),
    openSop: createOpenSop(),
    settings: createSettingsStore(),
    dialogs: createDialogsStore(clock),
    capture: createCaptureStore(),
    blurs: createBlursStore(bridge, clock),
    overlays: createOverlaysStore(clock),
    update: createUpdateStore(),
    duplicates: createDuplicatesStore(),
    video: createVideoStore(),
  };
  // The saver and the editor are given the same openSop store, so an edit made through one is what
  // the other sees.
  const app: App = {
    stores,
    bridge,
    captureBridge,
    clock,
    saver: createSaver({
      openSop: stores.openSop,
      writer: { saveDocument: (...args) => bridge.documentSave(...args) },
      clock,
      // While nobody is signed in nothing can be saved. The form says so, and the save comes after it.
      toast: (...told) => stores.session.get().authState !== 'unauthenticated' && stores.dialogs.toast(...told),
      // The saver gets commands as plain functions with the app already bound, so it can call them
      // without being handed the app.
      writeBlurs: () => writeEditorStepBlurs(app),
      // The saver does not wait for the library to be read again; `void` discards the promise.
      refreshLibrary: () => void refreshLibrary(app),
      // The editor is looked up inside the arrow because it is made after the saver in this same
      // literal. Passing `app.editor.followSave` directly would read `app` before it is assigned
      // and throw.
      onStored: (sent, stored) => app.editor.followSave(sent, stored),
      scheduleLibraryRefresh: () => scheduleLibraryRefresh(app),
    }),
    editor: createEditSession({
      openSop: stores.openSop,
      holds: stores.blurs,
      clock,
      // The picture stamp is read at each copy, so the source is built from the stamp of that
      // moment and not from the one at startup.
      copyPicture: (step) => stepPictureToDataUrl(stepPictureSource(step, stores.openSop.get().pictureStamp)),
    }),
    ask: stores.dialogs.ask,
    toast: stores.dialogs.toast,
    latest: createLatest(),
    // True only for the entry on top of the reader's stack. An id further down gives false, and
    // with no top entry the comparison is against undefined.
    stillOpen: (id) => navTop(stores.reader.get().nav)?.id === id,
    profile() {
      const { managed } = stores.settings.get();
      const { user } = stores.session.get();
      return {
        author: defaultAuthor(managed, user),
        department: defaultDepartment(managed, user),
        assumed: assumedOf(managed, user),
      };
    },
    // Worked out on each call, as the profile is, so a new user or changed managed settings count
    // without making the app again.
    signer: () => signerOf(stores.settings.get().managed, stores.session.get().user),
  };
  return app;
}
