/*
 * Runs the bridge builders against an in-memory kit that writes down what would go to the main
 * process. The first test holds the channels reached by a window's members against the CHANNELS
 * table, and the second pins the exact arguments of single messages. The last two go the other
 * way: `emit` plays the main process, and the tests watch what the page hears or answers. Each
 * case builds its own kit, so no messages or listeners carry over.
 */
import { expect, test, vi } from 'vitest';
import type { BridgeKit } from './bridge-kit.ts';
import {
  type AppBridge,
  createAppBridge,
  createCaptureBridge,
  createPopoutBridges,
  createSetupBridge,
} from './bridge-objects.ts';
import { CHANNELS, type Surface } from './channels.ts';

/**
 * `kit` and `emit` share `sent` and `listeners` through this closure. `ask` is noted as 'handle'
 * and `tell` as 'on', the same words that CHANNELS uses for `kind`, so the two can be compared as
 * text.
 */
function recordingKit() {
  const sent: [kind: string, channel: string, ...args: unknown[]][] = [];
  const listeners = new Set<{ event: string; run(payload: unknown): void }>();
  const kit: BridgeKit = {
    publish() {},
    ask: async (channel, ...args) => sent.push(['handle', channel, ...args]),
    tell: (channel, ...args) => void sent.push(['on', channel, ...args]),
    listen(event, run) {
      // A new object for each call keeps two subscriptions with the same callback apart, and
      // detaching removes just its own.
      const listener = { event, run };
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    pathOfFile: () => Promise.reject(new Error('not on a disk')),
  };
  function emit(event: string, payload?: unknown): void {
    for (const listener of listeners) if (listener.event === event) listener.run(payload);
  }
  return { kit, sent, emit };
}

test.each<[Surface, (kit: BridgeKit) => object[]]>([
  ['app', (kit) => [createAppBridge(kit), createCaptureBridge(kit)]],
  ['setup', (kit) => [createSetupBridge(kit)]],
  ['popout', (kit) => Object.values(createPopoutBridges(kit))],
])('the members of the %s window reach exactly the channels that are open to it', async (surface, create) => {
  const { kit, sent } = recordingKit();
  // One `{}` is enough for requests and subscriptions alike, as a subscription only stores it. The
  // wait matters: `videoImportDropped` sends after its path lookup has settled.
  await Promise.all(create(kit).flatMap((members) => Object.values(members).map((member) => member({}))));

  const open = Object.entries(CHANNELS).filter(([, row]) => row.surfaces.includes(surface));
  // Sets, because two members may share a channel. A member without an open channel fails here,
  // and so does an open channel without a member or one of the wrong kind.
  expect(new Set(sent.map(([kind, channel]) => `${kind} ${channel}`))).toEqual(
    new Set(open.map(([channel, { kind }]) => `${kind} ${channel}`)),
  );
});

test.each<[keyof AppBridge, unknown[], unknown[]]>([
  ['authLogout', [{ type: 'click' }], ['auth-logout']],
  ['folderRename', ['a/b', 'c'], ['folder-rename', { rel: 'a/b', newName: 'c' }]],
  ['eulaAccept', ['3', '2026'], ['eula-accept', '3', '2026']],
  ['documentSave', ['id', {}], ['document-save', { slug: 'id', data: {}, finalize: false }]],
  ['documentSave', ['id', {}, 'yes', 't1'], ['document-save', { slug: 'id', data: {}, finalize: true, basedOn: 't1' }]],
  ['documentLoad', ['id', { allowStale: 'true' }], ['document-load', 'id']],
  ['documentLoad', ['id', { allowStale: true, more: 1 }], ['document-load', 'id', { allowStale: true }]],
  ['libraryDownloadStart', ['yes'], ['library-download-start', { confirmed: false }]],
  ['arrivalsAdmit', ['id', 5], ['arrivals-admit', { id: 'id' }]],
  ['stepBlurOp', ['doc', { scope: 'capture', op: 'undo' }], ['step-blur-op', { scope: 'doc', op: 'undo' }]],
  ['videoImportDropped', [{}], ['video-import-start', { path: '' }]],
  ['sendQuitDecision', [], ['quit-unsaved-decision', 'cancel']],
])('%s(%j) sends %j', async (member, args, message) => {
  const { kit, sent } = recordingKit();
  await Reflect.apply(createAppBridge(kit)[member], null, args);
  // The kind is dropped, leaving channel and arguments. Strict equality also tells a missing key
  // from one that is undefined, which matters for `basedOn`.
  expect(sent.map(([, ...rest]) => rest)).toStrictEqual([message]);
});

test('one subscription hears all update events, and one call ends it', () => {
  const { kit, emit } = recordingKit();
  const heard = vi.fn();
  const detach = createAppBridge(kit).onUpdateEvent(heard);
  emit('update-checking');
  emit('update-download-progress', { percent: 40 });
  detach();
  emit('update-error');
  expect(heard.mock.calls).toEqual([
    [{ type: 'update-checking' }],
    [{ type: 'update-download-progress', percent: 40 }],
  ]);
});

test('a page that fails over the quit question still answers it', () => {
  const { kit, sent, emit } = recordingKit();
  createAppBridge(kit).onConfirmQuitUnsaved(() => {
    throw new Error('broken');
  });
  // `emit` calls the listener directly, so an error that escaped the member would fail the test on
  // this line.
  emit('confirm-quit-unsaved');
  expect(sent).toEqual([['on', 'quit-unsaved-decision', 'cancel']]);
});
