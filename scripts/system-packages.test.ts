import { expect, test } from 'vitest';
import { ensureSystemPackages, type System } from './system-packages.ts';

function bareSystem(facts: Partial<System>) {
  const installed: string[] = [];
  const system: System = {
    isDebian: true,
    isRoot: true,
    hasBrowser: () => installed.includes('chromium'),
    hasCommand: (command) => installed.includes(command.toLowerCase()),
    aptGet: async (args) => installed.push(...args),
    print() {},
    ...facts,
  };
  return { installed, ensure: () => ensureSystemPackages(['Xvfb'], system) };
}

test('root on Debian gets what is missing, once', async () => {
  const { installed, ensure } = bareSystem({ hasBrowser: () => true });
  await ensure();
  await ensure();
  expect(installed).toEqual(['update', 'install', '--yes', '--no-install-recommends', 'xvfb']);
});

test.each([
  [{ isRoot: false }, /^This needs a browser .* and Xvfb: run `sudo apt-get install chromium .* xvfb`/],
  [{ aptGet: async () => 100 }, /apt-get install/],
  [{ isDebian: false }, /Chrome or Edge.*install what is missing/],
])('with %o one sentence says what to do', async (facts, sentence) => {
  const { installed, ensure } = bareSystem(facts);
  await expect(ensure()).rejects.toThrow(sentence);
  expect(installed).toEqual([]);
});
