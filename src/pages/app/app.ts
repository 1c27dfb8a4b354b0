// The record that every command takes: the stores, the bridge, and the ways to talk to the user.

import type { AppBridge } from '../../shared/bridge-objects.ts';
import { type Clock, systemClock } from '../../shared/clock.ts';
import { stepPictureToDataUrl } from '../authoring/photos/picture-data.ts';
import { createEditSession, type EditSession } from '../authoring/record/edit-session.ts';
import { createOpenSop, type OpenSopStore } from '../authoring/record/open-sop.ts';
import { createSaver, type Saver } from '../authoring/saving/saver.ts';
import { refreshLibrary, scheduleLibraryRefresh } from '../commands/library.ts';
import { frameImageUrl } from '../reader/picture.ts';
import { navTop } from '../rules/nav-stack.ts';
import { defaultAuthor, defaultDepartment } from '../rules/profile.ts';
import { createDialogsStore, type DialogsStore } from '../state/dialogs.ts';
import { createLibraryStore, type LibraryStore } from '../state/library.ts';
import { createPlacesStore, type PlacesStore } from '../state/places.ts';
import { createReaderStore, type ReaderStore } from '../state/reader.ts';
import { createLatest, type Latest } from '../state/runs.ts';
import { createSessionStore, type SessionStore } from '../state/session.ts';
import { createSettingsStore, type SettingsStore } from '../state/settings.ts';

/**
 * One store for each concern. `createApp` makes them together, and commands reach them through
 * `app.stores`.
 */
export interface Stores {
  session: SessionStore;
  places: PlacesStore;
  library: LibraryStore;
  reader: ReaderStore;
  openSop: OpenSopStore;
  settings: SettingsStore;
  dialogs: DialogsStore;
}

/**
 * Commands get this record as an argument instead of importing shared state, so a caller can build
 * one with another bridge or clock.
 */
export interface App {
  stores: Stores;
  bridge: AppBridge;
  clock: Clock;
  saver: Saver;
  editor: EditSession;
  ask: DialogsStore['ask'];
  toast: DialogsStore['toast'];
  /** Answers come late: after every wait a command tests that it is still the newest of its kind… */
  latest: Latest;
  /** …and that its SOP is still the one on screen. If not, it only toasts and refreshes. */
  stillOpen(id: string): boolean;
  /** Who signs new content. */
  profile(): { author: string; department: string };
}

/**
 * Builds the stores first, because the saver and the editor are given `openSop` and the toasts
 * come from `dialogs`. Every call makes a fresh set, so two apps share no store. The clock passed
 * in also drives the library and dialog stores, the saver and the editor, which keeps them all on
 * one time.
 */
export function createApp(bridge: AppBridge, clock: Clock = systemClock): App {
  const stores: Stores = {
    session: createSessionStore(),
    places: createPlacesStore(),
    library: createLibraryStore(clock),
    reader: createReaderStore(),
    openSop: createOpenSop(),
    settings: createSettingsStore(),
    dialogs: createDialogsStore(clock),
  };
  const app: App = {
    stores,
    bridge,
    clock,
    saver: createSaver({
      openSop: stores.openSop,
      writer: { saveDocument: (...args) => bridge.documentSave(...args), getDocument: (id) => bridge.documentLoad(id) },
      clock,
      toast: stores.dialogs.toast,
      // `app` is still being built here. The arrow functions put off reading it until the saver
      // calls them, so the saver must not call either while it is being created. `void` drops the
      // promise: the saver does not wait for the refresh.
      refreshLibrary: () => void refreshLibrary(app),
      scheduleLibraryRefresh: () => scheduleLibraryRefresh(app),
    }),
    editor: createEditSession({
      openSop: stores.openSop,
      clock,
      // The stamp is read from the store when the picture is copied, so the address carries the
      // current one and not that of the app's start.
      copyPicture: (step) => stepPictureToDataUrl(frameImageUrl(step.frame_path, stores.openSop.get().pictureStamp)),
    }),
    ask: stores.dialogs.ask,
    toast: stores.dialogs.toast,
    latest: createLatest(),
    // Only the top of the reader's stack counts: an SOP further down is not open. With an empty
    // stack no id matches, and the answer is false.
    stillOpen: (id) => navTop(stores.reader.get().nav)?.id === id,
    // Worked out at each call from the managed settings and the signed-in user, so a change of
    // either shows in the next new content.
    profile() {
      const { managed } = stores.settings.get();
      const { user } = stores.session.get();
      return { author: defaultAuthor(managed, user), department: defaultDepartment(managed, user) };
    },
  };
  return app;
}
