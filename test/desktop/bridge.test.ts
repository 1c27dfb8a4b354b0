/*
 * Checks the bridge between a page and the program, which the page sees as the object "probe".
 * Scripts run in real pages ask, tell and listen through it, while handlers on the rig's messages
 * record what arrives, so both ends can be compared. Most tests share one window and its globals;
 * those that close the window or need another page open their own. Handlers stay registered on the
 * shared rig, so each test uses channel names that do not clash.
 */
import path from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { DeskWindow, Message } from '../../src/desktop/desktop.ts';
import { tempFolder } from '../support/temp-folder.ts';
import { next, type Rig, startRig } from './rig.ts';
import { openWindow } from './site.ts';

let rig: Rig;
let window: DeskWindow;

beforeAll(async () => {
  const policy = `<meta http-equiv="Content-Security-Policy" content="connect-src 'none'">`;
  // The index page takes its notes in its very first script. The list of names is made before
  // "names" itself is assigned but after "first" is, which is why a later test finds "first" among
  // the added names and not "names".
  const pages = {
    '/index.html':
      '<script>window.first = typeof probe.ask; window.names = Object.getOwnPropertyNames(window)</script>',
    '/inner.html': '<script>probe.tell("hello")</script>',
    '/strict.html': policy,
    '/drop.html': `<div style="height: 100px" ondragover="return false"
      ondrop="window.dropped = event.dataTransfer.files[0]; return false">`,
  };
  rig = await startRig(pages, { env: { OSTREL_DEVTOOLS: '1' } });
  rig.desktop.messages.answer('fails', () => Promise.reject(new Error('The disk is full.')));
  window = await openWindow(rig.desktop);
});
afterAll(() => rig.stop());

test('the bridge object is there before the first script, and the page cannot change it', async () => {
  // Outside strict mode, writing to a frozen object or a fixed property fails silently, so the
  // script runs on to the checks. typeof gives 'undefined' for a name that does not exist, where
  // reading it would throw.
  const seen = await window.page.run(`
    const ask = probe.ask;
    probe.ask = probe.extra = 1; delete window.probe; window.probe = 2;
    [first, Object.isFrozen(probe), probe.ask === ask, typeof bridgeKit, typeof keeper]`);
  expect(seen).toEqual(['function', true, true, 'undefined', 'undefined']);
});

test('it is the only name that a bridge adds, and a page without a bridge has none of ours', async () => {
  const bare = await openWindow(rig.desktop, { page: {} });
  const names = await bare.page.run<string[]>('Object.getOwnPropertyNames(window)');
  const added = (await window.page.run<string[]>('names')).filter((name) => !names.includes(name));
  expect(added.sort()).toEqual(['first', 'probe']);
  expect(names.filter((name) => /desktop|keeper|^probe/i.test(name))).toEqual([]);
});

test('values arrive as they were sent, both ways, small and large', async () => {
  const heard: unknown[] = [];
  rig.desktop.messages.answer('values', (_message, ...args) => {
    heard.push(...args);
    return { bytes: Buffer.from([7, 8]), long: 'é'.repeat(300_000), absent: undefined };
  });
  // Stored in bytes, the index wraps at 256, so place 300 holds 44; the check on the other side
  // uses the same remainder. The doubled backslash leaves an escape for the page's own script,
  // which makes a tab of it.
  const reply = await window.page.run(`(async () => {
    const big = new Uint8Array(3_000_000).map((_, at) => at);
    const reply = await probe.ask('values', undefined, { list: [1, null, 'a\\tb'] }, big);
    return [reply.bytes instanceof Uint8Array, [...reply.bytes], reply.long === 'é'.repeat(300_000), 'absent' in reply];
  })()`);
  expect(reply).toEqual([true, [7, 8], true, true]);
  const [absent, record, big] = heard;
  expect([absent, record]).toEqual([undefined, { list: [1, null, 'a\tb'] }]);
  expect(big instanceof Uint8Array && big.length === 3_000_000 && big.every((byte, at) => byte === at % 256)).toBe(
    true,
  );
});

test('a small message does not overtake a large one, in either direction', async () => {
  const order: unknown[] = [];
  rig.desktop.messages.hear('ordered', (_message, name) => order.push(name));
  // The closing request is the script's value, so run waits for its answer. Both messages were
  // sent before it and must have been heard by then, which is why the order is checked without
  // polling.
  await window.page.run(`
    window.events = []; probe.listen('event', ({ name }) => events.push(name));
    probe.tell('ordered', 'large', new Uint8Array(5e6)); probe.tell('ordered', 'small'); probe.ask('echo')`);
  expect(order).toEqual(['large', 'small']);

  window.page.send('event', { name: 'large', bytes: new Uint8Array(5e6) });
  window.page.send('event', { name: 'small' });
  // Nothing tells when a sent event has arrived, so this polls; a small one that came first would
  // give a list that never matches.
  await expect.poll(() => window.page.run('events')).toEqual(['large', 'small']);
});

test.each([
  ['a failing handler', `probe.ask('fails')`, 'The disk is full.'],
  ['a channel that nobody answers', `probe.ask('nobody')`, 'Nothing answers "nobody".'],
  ['a value that is not data', `probe.ask('echo', () => {})`, 'Only plain data'],
])('%s rejects the request', async (_name, script, sentence) => {
  await expect(window.page.run(script)).rejects.toThrow(sentence);
});

test('bytes that the page may not upload fail their request and hold up no other', async () => {
  // The page's policy forbids every connection. Bytes then fail while the plain number after them
  // still gets its answer, so a failed request must not block the queue behind it.
  const { page } = await openWindow(rig.desktop, {}, 'site://app/strict.html');
  await expect(page.run(`probe.ask('echo', new Uint8Array(1))`)).rejects.toThrow('did not reach');
  expect(await page.run(`probe.ask('echo', 5)`)).toBe(5);
});

test('a message names its page and its frame as they are at that moment', async () => {
  // The channel gets one handler, which calls whatever "heard" holds at that moment; hello() swaps
  // it for each message.
  let heard = (_message: Message) => {};
  rig.desktop.messages.hear('hello', (message) => heard(message));
  const hello = async (script: string) => {
    // Must be in place before the script runs, or the message could arrive with nobody waiting for
    // it.
    const message = next<[Message]>((run) => (heard = run));
    await window.page.run(script);
    return (await message)[0];
  };
  const top = { url: 'site://app/index.html#step', parent: null };

  // The hash changes just before the message is sent, so an address remembered from the load would
  // lack "#step".
  const fromTop = await hello(`location.hash = 'step'; probe.tell('hello')`);
  expect(fromTop.frame).toEqual(top);
  expect(rig.desktop.windows.ofPage(fromTop.page)).toBe(window);

  const addFrame = 'document.body.appendChild(document.createElement("iframe"))';
  // inner.html says hello itself as it loads. The frame after it has no address, and the top page
  // speaks through that frame's own probe, so the parent must still be the top page.
  expect((await hello(`${addFrame}.src = 'inner.html'`)).frame).toEqual({ url: 'site://app/inner.html', parent: top });
  expect((await hello(`${addFrame}.contentWindow.probe.tell('hello')`)).frame?.parent).toEqual(top);
});

test('a dropped file tells its path, anything else has none, and a drop beside the target opens nothing', async () => {
  const file = path.join(tempFolder({ 'clip.txt': 'x' }), 'clip.txt');
  const { page } = await openWindow(rig.desktop, {}, 'site://app/drop.html');
  const hands = await rig.hands('drop.html');
  const mouse = await hands.context().newCDPSession(hands);
  let opened = 0;
  hands.context().on('page', () => opened++);
  // The target is 100 pixels high, so the drop at 300 misses it and the one at 50 hits. The miss
  // comes first: had it opened the file in place of the page, the second drop would find no
  // target.
  for (const y of [300, 50]) {
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
      await mouse.send('Input.dispatchDragEvent', {
        type,
        x: 50,
        y,
        data: { items: [], files: [file], dragOperationsMask: 1 },
      });
    }
  }
  // Only the dropped file exists on disk; a File made by script, a bare object and null must each
  // give an empty string and not throw.
  const paths = `Promise.all([window.dropped, new File(['x'], 'a'), {}, null].map(probe.pathOfFile))`;
  await expect.poll(() => page.run(paths)).toEqual([file, '', '', '']);
  expect(opened).toBe(0);
});

test('what a page said before the user closed it is heard before the close is decided', async () => {
  const closing = await openWindow(rig.desktop, {}, 'site://app/index.html?closing');
  let unsaved = false;
  rig.desktop.messages.hear('unsaved', () => (unsaved = true));
  // Resolves with the value that "unsaved" has when the close is asked, so a message heard later
  // cannot repair the result.
  const knewIt = new Promise((resolve) => closing.on('closeAsked', () => resolve(unsaved)));
  // The large message goes first, so the small one has to wait behind it while the page is
  // closing. The final 0 makes the script's value a number instead of the handler function.
  await closing.page.run(
    `onbeforeunload = () => { probe.tell('large', new Uint8Array(2e6)); probe.tell('unsaved') }; 0`,
  );
  await (await rig.hands('?closing')).close({ runBeforeUnload: true });
  expect(await knewIt).toBe(true);
});

test('a closed page says so once, and sending to it throws', async () => {
  const { page, destroy, on } = await openWindow(rig.desktop);
  const order: string[] = [];
  page.on('destroyed', () => order.push('destroyed'));
  const closed = next((run) => on('closed', run));
  destroy();
  // Sending fails as soon as destroy() returns, before "closed" has been awaited.
  expect(() => page.send('event')).toThrow('gone');
  await closed;
  expect(order).toEqual(['destroyed']);
});
