/*
 * Drives the gate as pages would, through a rig of fake windows, and checks who is served, what a
 * refused page is told and what reaches the log. Pages either ask, which gives a reply or an
 * error, or tell, which gives nothing back, so a refused tell shows only in the log and in a
 * listener that stays silent. The last test follows the organisation pin through overlapping
 * requests.
 */
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { fakePage } from '../../../test/support/fake-desktop.ts';
import { gateRig } from '../../../test/support/gate-rig.ts';
import type { Frame } from '../../desktop/desktop.ts';
import { CHANNELS, SURFACES } from '../../shared/channels.ts';
import { createIpcGuard } from './ipc-guard.ts';
import { outsideOrgPin, pinActiveOrg, requestOrg } from './org-pin.ts';

const TOP: Frame = { url: 'trusted', parent: null };

test.each(SURFACES)('a %s window is served on its own channels and on no other', async (surface) => {
  const { desktop, gate, windowOf, from, logged } = gateRig();
  // A second guard on the rig's messages and windows, without organisation pin or write guard, so
  // that 'served' depends on this layer alone.
  const guard = createIpcGuard(desktop.messages, gate.windows, (line) => logged.push(line));
  for (const [channel, { kind }] of Object.entries(CHANNELS)) {
    // Each channel is registered with its declared kind; with the other one the guard would refuse
    // it as undeclared before it looked at the surface.
    (kind === 'on' ? guard.guardedOn : guard.guardedHandle)(channel, () => 'served');
  }
  const page = from(windowOf(surface).page);

  for (const [channel, { kind, surfaces }] of Object.entries(CHANNELS)) {
    const reason = `not allowed from '${surface}'`;
    if (kind === 'on') page.tell(channel);
    else if (surfaces.includes(surface)) expect(await page.ask(channel)).toBe('served');
    else await expect(page.ask(channel)).rejects.toThrow(`IPC '${channel}' refused: ${reason}`);
    // Checked for both kinds, because the log is the only sign that a one-way message was refused.
    expect(logged.includes(`[ipc] refused '${channel}' from ${surface}: ${reason}`)).toBe(!surfaces.includes(surface));
  }
});

// The sub-frame has the same URL as the top frame, so its parent alone gets it refused. A null URL
// reaches the page test as an empty string.
test.each<[string, Frame | null, string]>([
  ['a sub-frame', { url: 'trusted', parent: TOP }, 'not the top frame'],
  ['no frame', null, 'not the top frame'],
  ['another page', { url: 'https://example.org/', parent: null }, 'untrusted page'],
  ['a frame without a URL', { url: null, parent: null }, 'untrusted page'],
])('a message from %s reaches no listener, and is logged once', async (_, frame, reason) => {
  const { gate, windowOf, from, logged } = gateRig();
  const listener = vi.fn();
  gate.guardedHandle('prefs-get', listener);
  gate.guardedOn('unsaved-state', listener);
  const page = from(windowOf('app').page, frame);

  // Three rounds make six refusals but two log lines: the guard writes each distinct line once,
  // and the channel is part of the line.
  for (let round = 0; round < 3; round++) {
    await expect(page.ask('prefs-get')).rejects.toThrow(`IPC 'prefs-get' refused: ${reason}`);
    page.tell('unsaved-state', true);
  }
  expect(listener).not.toHaveBeenCalled();
  expect(logged).toEqual([
    `[ipc] refused 'prefs-get' from app: ${reason}`,
    `[ipc] refused 'unsaved-state' from app: ${reason}`,
  ]);
});

test('a stranger, a closed window and a page test that fails are all refused', async () => {
  const { gate, windowOf, from, logged } = gateRig();
  gate.guardedHandle('prefs-get', vi.fn());
  const closed = windowOf('app');
  closed.close();
  // The guard takes a page test that throws for a no, so the error ends as 'untrusted page' and
  // does not reach the caller.
  const doubtful = windowOf('app', () => {
    throw new Error('cannot tell');
  });

  await expect(from(fakePage(), TOP).ask('prefs-get')).rejects.toThrow('unregistered sender');
  await expect(from(closed.page).ask('prefs-get')).rejects.toThrow('unregistered sender');
  await expect(from(doubtful.page).ask('prefs-get')).rejects.toThrow('untrusted page');
  expect(logged[0]).toBe("[ipc] refused 'prefs-get' from unknown: unregistered sender");
});

test('a registration that the table does not know is reported, and refuses every call', async () => {
  const { desktop, gate, windowOf, from } = gateRig();
  const guard = createIpcGuard(desktop.messages, gate.windows, () => {});
  // Every plain object inherits 'constructor', so this name shows that rows are looked up in a Map
  // and not on the CHANNELS object. 'unsaved-state' has a row, but of the other kind.
  for (const channel of ['api-health', 'constructor', 'unsaved-state']) guard.guardedHandle(channel, () => 'served');

  expect(guard.report()).toBe(
    "[ipc] 3 channel(s) registered; 2 undeclared: constructor (no row in the permission table), unsaved-state (declared as 'on')",
  );
  const page = from(windowOf('app').page);
  await expect(page.ask('constructor')).rejects.toThrow('undeclared channel');
  await expect(page.ask('unsaved-state')).rejects.toThrow('undeclared channel');
});

test('a request keeps the organisation of its arrival across awaits and timers', async () => {
  let active: string | null = null;
  const activeOrg = () => active;
  const { gate, windowOf, from } = gateRig({ activeOrg });
  const seen: unknown[] = [];
  gate.guardedHandle('document-delete', async (_, label) => {
    await sleep(1);
    // Reads the organisation inside a timer callback, where only the async context can still carry
    // the pin.
    const inTimer = () => new Promise((resolve) => setTimeout(() => resolve(requestOrg(activeOrg))));
    seen.push([label, await pinActiveOrg(activeOrg, inTimer), await outsideOrgPin(inTimer)]);
    return { ok: false, error: 'only looking' };
  });
  const page = from(windowOf('app').page);

  // Neither call is awaited before active changes, so both handlers are still asleep when it
  // becomes 'globex'. The first was pinned to null, which counts as a pin: a nested pinActiveOrg
  // keeps null, while outsideOrgPin reads 'globex'.
  const first = page.ask('document-delete', 'first');
  active = 'acme';
  const second = page.ask('document-delete', 'second');
  active = 'globex';
  await Promise.all([first, second]);

  // Sorted because the two handlers may finish in either order.
  expect(seen.sort()).toEqual([
    ['first', null, 'globex'],
    ['second', 'acme', 'globex'],
  ]);
});
