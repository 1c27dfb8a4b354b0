// A model hub on this computer, with tiny made files; and a store that has its models already.

import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import path from 'node:path';
import { onTestFinished } from 'vitest';
import type { ModelRow } from '../../src/main/models/model-rows.ts';
import { createModels, type ModelsDeps } from '../../src/main/models/models.ts';
import { systemClock } from '../../src/shared/clock.ts';
import { fieldsOf } from '../../src/shared/plain.ts';
import { putFiles, tempFolder } from './temp-folder.ts';

/**
 * Keyed by bare file name for a model row, but by source, as in "folder/name", for the hub.
 */
type Files = Record<string, string | Uint8Array>;

const sha256 = (content: string | Uint8Array) => createHash('sha256').update(content).digest('hex');

/**
 * Size and hashes come from the contents, so the row agrees with its files unless `more` says
 * otherwise. "abc" and "de" make 5 bytes; text is counted in characters, so it should be plain
 * ASCII.
 */
export function rowFor(folder: string, files: Files, more: Partial<ModelRow> = {}): ModelRow {
  const entries = Object.entries(files);
  return {
    folder,
    title: 'speech model',
    bytes: entries.reduce((sum, [, content]) => sum + content.length, 0),
    unasked: false,
    files: entries.map(([name, content]) => ({ name, source: `${folder}/${name}`, sha256: sha256(content) })),
    ...more,
  };
}

export async function listen(listener: RequestListener): Promise<string> {
  // Port 0 lets the system pick a free one, which is known once the server listens; hence the wait
  // before the address is read.
  const server = createServer(listener).listen(0, '127.0.0.1');
  // `close` alone would wait for open responses, and one held halfway never ends by itself.
  onTestFinished(() => void server.close().closeAllConnections());
  await once(server, 'listening');
  return `http://127.0.0.1:${fieldsOf(server.address()).port}`;
}

/** Serves each file under its source. With `halfway` set to "hold" or "break", only half of what was asked for comes. */
export async function startLocalHub(files: Files) {
  const state: { halfway: 'hold' | 'break' | null; requests: string[] } = { halfway: null, requests: [] };
  const url = await listen((request, response) => {
    const source = request.url?.slice(1) ?? '';
    // "bytes=5-" gives 5, and no header gives 0, meaning the whole file.
    const from = Number(/\d+/.exec(request.headers.range ?? '')?.[0] ?? 0);
    // Noted before the lookup, so requests for missing files are listed too.
    state.requests.push(from > 0 ? `${source} from ${from}` : source);
    const content = files[source];
    if (content === undefined) return void response.writeHead(404).end();
    const rest = Buffer.from(content).subarray(from);
    // The length announced is that of the whole rest, even if half is sent, so the client can tell
    // that bytes are lacking.
    response.writeHead(from > 0 ? 206 : 200, { etag: `"${sha256(content)}"`, 'content-length': rest.length });
    if (!state.halfway) return void response.end(rest);
    // Of 10 bytes 5 are written. "hold" then leaves the response open, and "break" cuts the
    // connection once the write has been handed on.
    response.write(rest.subarray(0, rest.length / 2), () => state.halfway === 'break' && response.destroy());
  });
  // Returns the very object that the listener reads, so setting `halfway` on the result takes
  // effect; a copy would not.
  return Object.assign(state, { url });
}

/** Without a hub unless one is given. */
export function startModels(rows: ModelRow[], given: Partial<ModelsDeps> = {}) {
  const folders = { shippedDir: tempFolder(), ownDir: tempFolder() };
  const deps = { rows, ...folders, hub: null, fetch, clock: systemClock, log() {}, ...given };
  const models = createModels(deps);
  onTestFinished(models.stop);
  // Taken from `deps` rather than `folders`, because `given` may have replaced either folder.
  return { ...models, ownDir: deps.ownDir, shippedDir: deps.shippedDir };
}

export function modelsHolding(folder: string, files: Files) {
  const models = startModels([rowFor(folder, files)]);
  // Follows the start because the own folder is known only then. The files match the row's hashes,
  // having the same source.
  putFiles(path.join(models.ownDir, folder), files);
  return models;
}
