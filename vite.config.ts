// Builds the pages into dist/pages, and the script that gives them their bridge into dist/preload.

import { fileURLToPath } from 'node:url';
import react from '@vitejs/plugin-react';
import { build, defineConfig, type Plugin } from 'vite';

const inRepository = (path: string) => fileURLToPath(new URL(path, import.meta.url));

/** A build of its own: the runtime wants one classic script that imports nothing. */
const bridgeScript: Plugin = {
  name: 'bridge-script',
  async writeBundle() {
    const entry = inRepository('src/pages/preload/main-window.ts');
    await build({
      configFile: false,
      logLevel: 'warn',
      build: {
        outDir: inRepository('dist/preload'),
        lib: { entry, formats: ['iife'], name: 'bridge', fileName: () => 'main-window.js' },
      },
    });
  },
};

export default defineConfig({
  root: inRepository('src/pages'),
  envPrefix: 'OSTREL_BUILD_',
  plugins: [react(), bridgeScript],
  build: {
    outDir: inRepository('dist/pages'),
    emptyOutDir: true,
    target: 'chrome134',
    modulePreload: false,
    // The content policy admits no font from a data: address.
    assetsInlineLimit: 0,
    reportCompressedSize: false,
    chunkSizeWarningLimit: 1000,
  },
});
