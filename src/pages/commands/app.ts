// The record that every command takes: the stores, the bridge, and the ways to talk to the user.

import type { AppBridge, CaptureBridge } from '../../shared/bridge-objects.ts';
import type { Clock } from '../../shared/clock.ts';
import type { Assumed } from '../../shared/requests/capture.ts';
import type { BlursStore } from '../state/blurs.ts';
import type { CaptureStore } from '../state/capture.ts';
import type { DialogsStore } from '../state/dialogs.ts';
import type { DuplicatesStore } from '../state/duplicates.ts';
import type { LibraryStore } from '../state/library.ts';
import type { EditSession } from '../state/open-sop/edit-session.ts';
import type { OpenSopStore } from '../state/open-sop/open-sop.ts';
import type { Saver } from '../state/open-sop/saver.ts';
import type { OverlaysStore } from '../state/overlays.ts';
import type { PlacesStore } from '../state/places.ts';
import type { ProcessStore } from '../state/process.ts';
import type { ReaderStore } from '../state/reader.ts';
import type { ReviewStore } from '../state/review.ts';
import type { Latest } from '../state/runs.ts';
import type { SessionStore } from '../state/session.ts';
import type { SettingsStore } from '../state/settings.ts';
import type { UpdateStore } from '../state/update.ts';
import type { VersionsStore } from '../state/versions.ts';
import type { VideoStore } from '../state/video.ts';

export interface Stores {
  session: SessionStore;
  places: PlacesStore;
  library: LibraryStore;
  reader: ReaderStore;
  versions: VersionsStore;
  process: ProcessStore;
  review: ReviewStore;
  openSop: OpenSopStore;
  settings: SettingsStore;
  dialogs: DialogsStore;
  capture: CaptureStore;
  blurs: BlursStore;
  overlays: OverlaysStore;
  update: UpdateStore;
  duplicates: DuplicatesStore;
  video: VideoStore;
}

export interface App {
  stores: Stores;
  bridge: AppBridge;
  captureBridge: CaptureBridge;
  clock: Clock;
  saver: Saver;
  editor: EditSession;
  ask: DialogsStore['ask'];
  toast: DialogsStore['toast'];
  /** Answers come late: after every wait a command tests that it is still the newest of its kind… */
  latest: Latest;
  /** …and that its SOP is still the one on screen. If not, it only toasts and refreshes. */
  stillOpen(id: string): boolean;
  /** Who signs new content, and what of it nobody has set. */
  profile(): { author: string; department: string; assumed?: Assumed };
  /** Who signs a change to what is there already; empty when nobody is known. */
  signer(): string;
}
