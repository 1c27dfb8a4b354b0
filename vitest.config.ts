import { defineConfig } from 'vitest/config';

// A poll ends as soon as it is satisfied; the usual second is too short for a crowded machine.
const expect = { poll: { timeout: 10_000 } };

// Each file starts a browser, so fewer of them run side by side, and only after the rules.
const withBrowser = {
  testTimeout: 90_000,
  hookTimeout: 90_000,
  expect,
  maxWorkers: 3,
  sequence: { groupOrder: 1 },
};

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'rules',
          include: ['{src,scripts}/**/*.test.ts', 'test/*.test.ts'],
          testTimeout: 90_000,
          expect,
        },
      },
      { test: { ...withBrowser, name: 'browser', include: ['test/{desktop,pages}/**/*.test.ts'] } },
      {
        test: {
          ...withBrowser,
          name: 'roads',
          include: ['test/roads/**/*.test.ts'],
          globalSetup: 'test/roads/build-pages.ts',
        },
      },
    ],
  },
});
