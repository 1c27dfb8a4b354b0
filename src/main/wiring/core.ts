// The rooms that every other one leans on: the gate, the account, the library with its documents, and the shell.

import path from 'node:path';
import type { Desktop } from '../../desktop/desktop.ts';
import { LOGO_MAX_PIXELS } from '../../shared/org-logo.ts';
import { type Accounts, createAccounts } from '../accounts/accounts.ts';
import type { Duplicates } from '../duplicates/duplicates.ts';
import { createGate, type Gate } from '../gate/gate.ts';
import type { SendEvent } from '../gate/handle.ts';
import { isSharedLibrary } from '../gate/library-rights.ts';
import { libraryLane, writePolicyOf } from '../gate/write-route.ts';
import { createNetFetch } from '../kit/net-fetch.ts';
import { within } from '../kit/within.ts';
import { resolveUnderRoot } from '../library/folders/folder-names.ts';
import { pictureDigestsOf } from '../packages/picture-digests.ts';
import { CACHE_DIRNAME, createFrameCache } from '../pictures/frame-cache.ts';
import { registerPictureRequests } from '../pictures/picture-requests.ts';
import { createSandboxDecoder } from '../pictures/sandbox-decoder.ts';
import type { StepBlurs } from '../privacy/step-blur.ts';
import type { ProcessRequestsRoom } from '../process-requests/process-requests.ts';
import { type AiClient, createAiClient } from '../shell/ai/ai-client.ts';
import { type Run, runFolders } from '../shell/run.ts';
import { createPreferencesStore } from '../shell/settings/preferences-file.ts';
import type { ReplaceShortcuts } from '../shell/settings/shortcut-requests.ts';
import { createShell, type Shell } from '../shell/shell.ts';
import { createStorage, type Storage } from '../storage/storage.ts';
import { type EventLogWing, type FoundEngine, shadowWith } from './event-log.ts';
import { type LibraryRooms, wireLibraryRooms } from './library-rooms.ts';

/** A large SOP is not held up for the list of its pictures, which can be read to its end in the Trash. */
const LISTING_MS = 300;

/** What the core asks of rooms that are built after it. */
export interface LaterRooms {
  replaceShortcuts: ReplaceShortcuts;
  duplicates(): Duplicates;
  stepBlur(): StepBlurs;
  processes(): ProcessRequestsRoom;
  logging(): EventLogWing;
  engine?: FoundEngine;
}

export type Core = ReturnType<typeof wireCore>;

export function wireCore(desktop: Desktop, run: Run, later: LaterRooms, makeAccounts = createAccounts) {
  const { log, clock } = run;
  const folders = runFolders(desktop.life);
  const userDataDir = folders.userData;
  const netFetch = createNetFetch({
    fetch: desktop.network.fetch,
    isReady: () => !desktop.life.loading,
    print: run.print,
  });

  const send: SendEvent = (event, ...payload) => shell.send(event, ...payload);
  /** Whoever deletes a file wants no copy of its pictures left in our cache. */
  async function trash(file: string): Promise<void> {
    const listing = pictureDigestsOf(rooms.packages, file);
    await within(LISTING_MS, listing, clock);
    await desktop.system.toTrash(file);
    void listing.then((digests) => Promise.all(digests?.map(pictures.forget) ?? [pictures.clearCache()]));
  }
  const root = () => storage.root();
  const capabilities = () => accounts.roles.current();
  const activeOrg = () => accounts.orgPicker.activeOrgId();
  const lane = () => libraryLane({ ...accounts.roles.laneFacts(), userId: accounts.orgPicker.personalOrgId() });
  /** A personal library is governed like a team's, but its folder is its owner's alone. */
  const isSharedWithOthers = (): boolean => isSharedLibrary(capabilities()) && lane() !== 'personal';

  const preferences = createPreferencesStore(path.join(userDataDir, 'prefs.json'));
  const shadow = later.engine && shadowWith(later.engine, preferences.readRawPreferences(), userDataDir);

  const gate: Gate = createGate({
    opinions: shadow?.writeOpinions,
    messages: desktop.messages,
    log,
    activeOrg,
    getCapabilities: capabilities,
    draftState: (slug) => documents.draftState(slug),
    route: () => ({
      policy: writePolicyOf(process.env),
      library: { ...accounts.roles.laneFacts(), userId: accounts.arrivalsOwner.userId() },
    }),
  });

  const decode = createSandboxDecoder({ desktop, clock });
  const pictures = createFrameCache({
    dir: path.join(userDataDir, CACHE_DIRNAME),
    decode,
    progress: (report) => send('image-prep-progress', report),
    print: run.print,
  });
  registerPictureRequests(gate.guardedHandle, pictures);

  const accounts: Accounts = makeAccounts({
    guardedHandle: gate.guardedHandle,
    send,
    log,
    userDataDir,
    vault: desktop.vault,
    fetch: netFetch('auth'),
    activeRoot: root,
    asWrite: gate.asWrite,
    identity: () => storage.identity,
    setAiToken: (token) => ai.setToken(token),
    signOutOnUpdate: desktop.life.packaged,
    windowIsVisible: () => shell.mainWindow()?.visible === true,
    getOwnChannel: () => preferences.readRawPreferences().releaseChannel,
    convertLogo: (bytes) => pictures.reencodePng(bytes, { maxPixels: LOGO_MAX_PIXELS }),
    clearPictures: pictures.clearCache,
    onCapabilities: () => library.index.whenBuilt(() => documents.rescueKeptEdits('capabilities')),
  });
  const serviceAddress = accounts.workerBase;
  const ai: AiClient = createAiClient({ fetch: netFetch('ai'), serviceAddress, activeOrg, send, clock });

  const { managedSettings } = accounts;
  preferences.setPreferencesOverlay({ apply: managedSettings.effective, filterUpdate: managedSettings.filterUpdate });

  const storage: Storage = createStorage({
    guardedHandle: gate.guardedHandle,
    send,
    log,
    folders,
    trash,
    capabilities,
    isWriting: () => documents.isAnyEditOpen() || shell.hasUnsavedWork(),
    sessionKey: accounts.roles.sessionKey,
    register: accounts.lookUp,
    onIdentity: accounts.noteIdentity,
    afterIdentity: accounts.proofs.afterIdentity,
  });

  const ground = { run, folders, gate, send, trash, root, capabilities, accounts, ai, preferences, storage, pictures };
  const looseOpenPath = (token: string) => shell.looseOpenPath(token);
  const rooms: LibraryRooms = wireLibraryRooms({ ...ground, decode, shadow, looseOpenPath }, later);
  const { library, documents } = rooms;

  const shell: Shell = createShell({
    desktop,
    run,
    gate,
    preferences,
    serviceAddress,
    idOfPackage: rooms.idOfPackage,
    resolveUnderRoot,
    libraryRoot: root,
    frameRoots: storage.frameRoots,
    swapOver: rooms.packages.swapOver,
    fileToShow: pictures.fileToShow,
    managedView: managedSettings.view,
    sanitizeImage: pictures.sanitizeImage,
    replaceShortcuts: later.replaceShortcuts,
  });

  return { ...ground, ...rooms, netFetch, shell, desktop, shadow, isSharedWithOthers };
}
