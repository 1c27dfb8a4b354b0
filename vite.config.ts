// Builds each folder of src/pages/windows, and each script of src/pages/bridge/scripts into dist/preload.
// The main window's page is the top of dist/pages; every other kind has a folder of its name there.

import { spawnSync } from 'node:child_process';
import { globSync, readdirSync } from 'node:fs';
import path from 'node:path';
import react from '@vitejs/plugin-react';
import { build, defaultClientConditions, defineConfig, type InlineConfig, type Plugin } from 'vite';

const WINDOWS = path.join(import.meta.dirname, 'src/pages/windows');
const BRIDGE_SCRIPTS = path.join(import.meta.dirname, 'src/pages/bridge/scripts');
const DIST = path.join(import.meta.dirname, 'dist');

/** Empty outside a checkout. */
const REVISION =
  spawnSync('git', ['rev-parse', '--short', 'HEAD'], { cwd: import.meta.dirname, encoding: 'utf8' }).stdout?.trim() ??
  '';

const OWN_FILES = "default-src 'none'; script-src 'self'; style-src 'self'; font-src 'self'";

/** The head of every page that a person sees. Its "may-load" names what its policy allows beside scripts, styles and fonts. */
const sharedHead: Plugin = {
  name: 'shared-head',
  transformIndexHtml: {
    order: 'pre',
    handler: (html) =>
      html.replace(
        /<meta name="may-load" content="([^"]*)" \/>/,
        (_, more) => `<meta charset="utf-8" />
    <meta http-equiv="Content-Security-Policy" content="${OWN_FILES}; ${more}; base-uri 'none'; form-action 'none'" />
    <meta name="viewport" content="width=device-width, initial-scale=1" />
    <meta name="color-scheme" content="light dark" />`,
      ),
  },
};

/** How long each plugin took is nothing for somebody who starts the program for the first time. */
const checks = { bundlerTimings: false };

/** Each kind is a build of its own, so that no window waits for a file that it only shares with another. */
export function windowConfig(kind: string): InlineConfig {
  const root = path.join(WINDOWS, kind);
  return {
    root,
    base: './',
    envPrefix: 'OSTREL_BUILD_',
    define: { 'import.meta.env.OSTREL_BUILD_REVISION': JSON.stringify(REVISION) },
    plugins: [react(), sharedHead],
    // The inference runtime is served from its package; without this, 27 MB of it would be copied here unused.
    resolve: { conditions: ['onnxruntime-web-use-extern-wasm', ...defaultClientConditions] },
    worker: { format: 'es', rolldownOptions: { checks } },
    build: {
      outDir: path.join(DIST, 'pages', kind === 'main' ? '' : kind),
      emptyOutDir: true,
      rolldownOptions: { input: globSync(path.join(root, '*.html')), checks },
      target: 'chrome134',
      modulePreload: { polyfill: false },
      // The content policy admits no font from a data: address.
      assetsInlineLimit: 0,
      reportCompressedSize: false,
      chunkSizeWarningLimit: 1000,
    },
  };
}

/** The runtime wants one classic script that imports nothing. */
function bridgeScriptConfig(file: string): InlineConfig {
  const fileName = () => file.replace(/\.ts$/, '.js');
  return {
    build: {
      outDir: path.join(DIST, 'preload'),
      emptyOutDir: false,
      lib: { entry: path.join(BRIDGE_SCRIPTS, file), formats: ['iife'], name: 'bridge', fileName },
      rolldownOptions: { checks },
    },
  };
}

const allTheOthers: Plugin = {
  name: 'all-the-others',
  async writeBundle() {
    const kinds = readdirSync(WINDOWS).filter((kind) => kind !== 'main');
    const configs = [...kinds.map(windowConfig), ...readdirSync(BRIDGE_SCRIPTS).map(bridgeScriptConfig)];
    await Promise.all(configs.map((config) => build({ ...config, configFile: false, logLevel: 'warn' })));
  },
};

const main = windowConfig('main');
export default defineConfig({ ...main, plugins: [main.plugins, allTheOthers] });
