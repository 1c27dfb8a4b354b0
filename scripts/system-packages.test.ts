/*
 * Tests `ensureSystemPackages` against a made-up system, so no real package is touched. Commands
 * that succeed are recorded in `ran`, and the answers about what is installed are read from that
 * same list. An installation thus takes effect for the checks that follow it.
 */
import { expect, test } from 'vitest';
import { ensureSystemPackages, type System } from './system-packages.ts';

/** `complaints` are what apt-get says in turn; without one it does its work. */
function bareSystem({ complaints = [], ...facts }: Partial<System> & { complaints?: string[] }) {
  const ran: string[] = [];
  const printed: string[] = [];
  const system: System = {
    isDebian: true,
    isRoot: true,
    hasBrowser: () => ran.join().includes('chromium'),
    // The command `Xvfb` comes from the package `xvfb`, hence the lower case.
    hasCommand: (command) => ran.join().includes(command.toLowerCase()),
    async run(command, args) {
      // Only apt-get uses up a complaint; dpkg leaves the list as it is. An empty string lets that
      // call succeed.
      const complaint = (command === 'apt-get' && complaints.shift()) || '';
      if (!complaint) ran.push([command, ...args].join(' '));
      return complaint;
    },
    print: (line) => printed.push(line),
    sleep: async () => {},
    ...facts,
  };
  return { ran, printed, ensure: () => ensureSystemPackages(['Xvfb'], system) };
}

const [UPDATE, INSTALL] = ['apt-get -qq update', 'apt-get -qq install --yes --no-install-recommends xvfb'];

test('root on Debian gets what is missing, once', async () => {
  const { ran, ensure } = bareSystem({ hasBrowser: () => true });
  await ensure();
  await ensure();
  expect(ran).toEqual([UPDATE, INSTALL]);
});

test('the set-up waits while another program installs, says so once, and finishes what was broken off', async () => {
  const busy = 'E: Could not get lock /var/lib/apt/lists/lock. It is held by process 7 (apt-get)';
  const brokenOff = "E: dpkg was interrupted, you must manually run 'dpkg --configure -a' to correct the problem.";
  // The update meets two locks and then succeeds. The install meets a lock, then the broken-off
  // state, and after dpkg's repair finds no complaint left. Three waits still print one notice, as
  // both calls share `toldToWait`.
  const complaints = [busy, busy, '', busy, brokenOff];
  const { ran, printed, ensure } = bareSystem({ hasBrowser: () => true, complaints });
  await ensure();
  expect(ran).toEqual([UPDATE, 'dpkg --configure -a', INSTALL]);
  expect(printed).toEqual(['Installing xvfb…', expect.stringContaining('waits for it')]);
});

test.each([
  [{ isRoot: false }, /^This needs a browser .* and Xvfb: run `sudo apt-get install chromium .* xvfb`/],
  [{ run: async () => 'E: Unable to locate package' }, /apt-get install/],
  [{ isDebian: false }, /Chrome or Edge.*install what is missing/],
])('with %o one sentence says what to do', async (facts, sentence) => {
  // An unknown complaint ends the retries at once; the packages are still missing, so the sentence
  // is thrown.
  const { ran, ensure } = bareSystem(facts);
  await expect(ensure()).rejects.toThrow(sentence);
  expect(ran).toEqual([]);
});
