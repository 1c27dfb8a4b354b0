/*
 * Checks the guard in two stages: what the text of a path alone decides, then what a look-up adds.
 * Resolver and, where it matters, own addresses are passed in, so no real name is looked up.
 */
import { expect, test } from 'vitest';
import { checkNetworkPath, hostOf, inspectHost, isNetworkPath, isRefusedSync } from './network-guard.ts';

test.each([
  ['\\\\192.168.1.10\\share', false],
  ['\\\\[::1]\\share', false],
  ['\\\\0x7f.1\\share', false],
  ['\\\\2130706433\\share', false],
  ['\\\\0300.0250.1.1\\share', false],
  ['\\\\fe80--1s4.ipv6-literal.net\\share', false],
  ['\\\\[::ffff:192.168.0.1]\\share', false],
  ['\\\\fileserver\\share', false],
  ['\\\\?\\C:\\folder', false],
  ['\\\\203.0.113.7\\share', true],
  ['\\\\?\\UNC\\203.0.113.7\\share', true],
  ['\\\\203.0.113.7@SSL@443\\share', true],
  ['\\\\999.1.1.1\\share', true],
  ['\\\\2001-db8--1.ipv6-literal.net\\share', true],
  ['\\\\[::ffff:203.0.113.7]\\share', true],
])('%s is refused without a look-up: %s', (share, refused) => {
  expect(isRefusedSync(share, 'win32')).toBe(refused);
});

test('home folders are network mounts on macOS only', () => {
  expect([isNetworkPath('/home/ana', 'darwin'), isNetworkPath('/home/ana', 'linux')]).toEqual([true, false]);
  expect(hostOf('/Network/Servers/NAS/share', 'darwin')).toBe('nas');
});

// One public answer makes the whole name public. 2001:db8:1:2::5 shares its first 64 bits with
// this computer's ::99 address and counts as private; 2001:db8:1:3::5 differs in the fourth group.
test.each([
  [['10.1.2.3'], 'private'],
  [['10.1.2.3', '203.0.113.9'], 'public'],
  [['10.0.0.5', '2001:db8:1:2::5'], 'private'],
  [['10.0.0.5', '2001:db8:1:3::5'], 'public'],
  [[], 'unresolved'],
])('a name that answers %j is %s to a computer at 2001:db8:1:2::99', async (addresses, expected) => {
  const ownAddresses = () => ['127.0.0.1', '::1', '2001:db8:1:2::99'];
  expect(await inspectHost('nas', { resolve: async () => addresses, ownAddresses })).toBe(expected);
});

test('a look-up that hangs lets the share pass; a public one is refused in words', async () => {
  // The promise never settles, so the 1 ms limit ends the wait with no addresses: 'unresolved',
  // which is not refused.
  expect(await checkNetworkPath('//nas/x', { resolve: () => new Promise(() => {}), timeoutMs: 1 })).toEqual({
    ok: true,
  });
  expect(await checkNetworkPath('//nas/x', { resolve: async () => ['203.0.113.9'], platform: 'win32' })).toMatchObject({
    error: 'Ostrel won’t connect to \\\\nas because it is on the public internet.',
  });
});
