// The hidden window in which the model runs. Its profile answers with the page, the model and the inference runtime,
// and refuses every other request, so no text that goes in can leave the computer.

import path from 'node:path';
import type { Desktop, DeskWindow, Profile } from '../../../desktop/desktop.ts';
import { MODELS_PATH } from '../../../shared/local-models.ts';
import type { WindowRegistry } from '../../gate/window-registry.ts';
import type { LogLine } from '../../kit/log-file.ts';
import { safeJoinUnder } from '../../kit/path-confine.ts';
import { EMBEDDING_MODEL } from '../../models/model-rows.ts';
import { builtFile, fileReply, RESOURCE_SCHEME, runtimeFile } from '../../shell/pages/resource-scheme.ts';
import { isOnOrigin, isSchemePage } from '../../shell/pages/trusted-pages.ts';

const PARTITION = 'ostrel-embed';
const ORIGIN = `${RESOURCE_SCHEME.name}://app`;
const PAGE_PATH = '/embedding';
const MODEL_PATH = `${MODELS_PATH}${EMBEDDING_MODEL}/`;
const PAGE = 'embedding/embed-host.html';

/**
 * Whatever has no directive of its own falls under `default-src 'none'`, images for instance.
 * `'wasm-unsafe-eval'` lets the page compile WebAssembly without allowing `eval` of script text.
 */
const POLICY = [
  "default-src 'none';",
  "script-src 'self' ostrel-res: blob: 'wasm-unsafe-eval';",
  "worker-src 'self' ostrel-res: blob:;",
  "connect-src 'self' ostrel-res: data: blob:;",
  "style-src 'self' 'unsafe-inline';",
].join(' ');

export const EMBED_HOST_URL = `${ORIGIN}/${PAGE}`;
export const isEmbedHostUrl = (url: string): boolean => isSchemePage(url, ORIGIN, PAGE);

export interface EmbedWindowDeps {
  desktop: Pick<Desktop, 'profiles' | 'windows'>;
  registry: WindowRegistry;
  /** Holds the built pages and bridge scripts. */
  distDir: string;
  log: LogLine;
}

/**
 * Decoded before the path is checked, so that "/embedding/..%2Fx" shows its ".." part. A malformed
 * escape makes `decodeURIComponent` throw, which gives an empty name.
 */
function decodedPath(url: string): string {
  try {
    return decodeURIComponent(new URL(url).pathname);
  } catch {
    return '';
  }
}

function confinedProfile({ desktop, distDir, log }: EmbedWindowDeps, modelDir: string): Profile {
  function fileAt(name: string): string | null {
    if (name.startsWith(MODEL_PATH)) return safeJoinUnder(modelDir, name.slice(MODEL_PATH.length).split('/'));
    // The closing slash keeps a name such as "/embeddings/x" from counting as a built page; names
    // of neither kind are looked up as runtime files.
    if (!name.startsWith(`${PAGE_PATH}/`)) return runtimeFile(name);
    // The slice keeps the slash: "/embedding/embed-host.html" is looked up as "/embed-host.html"
    // in the folder of built pages.
    return builtFile(path.join(distDir, 'pages', 'embedding'), name.slice(PAGE_PATH.length));
  }

  const profile = desktop.profiles.temporary(PARTITION);
  profile.refusePermissions();
  profile.replaceHeaders({ 'Content-Security-Policy': POLICY });
  profile.allowRequests(({ url }) => {
    // Addresses of the kinds blob and data hold or name content already in the browser, so they
    // need no network.
    if (isOnOrigin(url, ORIGIN) || /^(blob|data):/.test(url)) return true;
    // The rest of the address could hold the text.
    log(`[embed] BLOCKED network request: ${URL.parse(url)?.origin}`);
    return false;
  });
  profile.serve(RESOURCE_SCHEME.name, async ({ url }) => {
    const name = decodedPath(url);
    // Splits on the backslash too, which separates folders on Windows. Only a whole part counts,
    // so "a..b" passes.
    if (name.split(/[/\\]/).includes('..')) return new Response('forbidden', { status: 403 });
    const reply = await fileReply(fileAt(name));
    if (reply.ok) return reply;
    // Quoted as JSON, so a line break in the name cannot start a new log line, and cut to 120
    // characters.
    log(`[embed] asset miss: ${JSON.stringify(name.slice(0, 120))}`);
    return new Response('not found', { status: 404 });
  });
  return profile;
}

/** The caller loads `EMBED_HOST_URL`, once it listens to the page. */
export function openEmbedWindow(deps: EmbedWindowDeps, modelDir: string): DeskWindow {
  const window = deps.desktop.windows.open({
    width: 400,
    height: 300,
    visible: false,
    page: {
      profile: confinedProfile(deps, modelDir),
      bridge: path.join(deps.distDir, 'preload', 'embedding.js'),
    },
  });
  deps.registry.register(window, { surface: 'embed', isTrustedUrl: isEmbedHostUrl });
  window.page.on('console', (text) => deps.log(`[embed:renderer] ${text}`));
  // Stops the page from moving to any address but its own; the same test tells the registry which
  // address belongs to this window.
  window.page.on('navigationAsked', (ask) => isEmbedHostUrl(ask.url) || ask.stop());
  return window;
}
