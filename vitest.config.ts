import { availableParallelism, totalmem } from 'node:os';
import { defineConfig } from 'vitest/config';
import { PATIENCE_MS } from './test/support/patience.ts';

/** A test's own limit is for one that is stuck: whatever it waits for gives up before. */
const patient = (stuckMs: number) => ({
  testTimeout: stuckMs,
  hookTimeout: stuckMs,
  expect: { poll: { timeout: PATIENCE_MS } },
  setupFiles: 'test/support/patient-waits.ts',
});

/** A file that starts browsers keeps about two cores busy while it does not wait, and takes up to 1.6 GB. */
const browserFiles = Math.min(1 + availableParallelism() / 2, totalmem() / 1.6e9);

// So fewer of them run side by side, and only after the rules.
const withBrowser = {
  ...patient(1_200_000),
  maxWorkers: Math.max(1, Math.floor(browserFiles)),
  sequence: { groupOrder: 1 },
};

export default defineConfig({
  test: {
    projects: [
      {
        test: {
          ...patient(300_000),
          name: 'rules',
          include: ['{src,scripts}/**/*.test.ts', 'test/*.test.ts'],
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
