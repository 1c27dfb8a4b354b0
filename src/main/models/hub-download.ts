// One file from the model hub: streamed to a temporary, resumed where an earlier try broke off, and checked.

import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import fs from 'node:fs/promises';
import type { Clock } from '../../shared/clock.ts';
import { digestOf } from '../kit/file-digest.ts';
import type { ModelFile } from './model-rows.ts';

const MAX_REDIRECTS = 5;
const STALL_MS = 60_000;
const STATED_DIGEST = /^(?:W\/)?"?([0-9a-f]{64}|[0-9a-f]{40})"?$/;

export interface HubDownload {
  hub: string;
  fetch: typeof fetch;
  clock: Clock;
  signal: AbortSignal;
  /** How much of the file is on the disk. */
  onBytes(bytes: number): void;
}

export const sizeOf = (file: string): Promise<number> =>
  fs.stat(file).then(
    ({ size }) => size,
    () => 0,
  );

/** Follows redirects by hand, for only the hub's own host is believed about a file's digest. */
async function request({ hub, fetch, signal }: HubDownload, source: string, from: number) {
  const headers = { 'accept-encoding': 'identity', ...(from > 0 && { range: `bytes=${from}-` }) };
  let url = new URL(`${hub}/${source}`);
  const hubHost = url.host;
  let linked: string | undefined;
  let plain: string | undefined;
  for (let hops = 0, onHub = true; hops <= MAX_REDIRECTS; hops++) {
    const response = await fetch(url, { headers, redirect: 'manual', signal });
    const stated = (name: string) => STATED_DIGEST.exec(response.headers.get(name) ?? '')?.[1];
    onHub &&= url.host === hubHost;
    if (onHub) [linked, plain] = [linked ?? stated('x-linked-etag'), stated('etag') ?? plain];
    const next = response.status >= 300 && response.status < 400 && response.headers.get('location');
    if (!next) return { response, stated: linked ?? plain };
    await response.body?.cancel();
    url = new URL(next, url);
  }
  throw new Error('too many redirects');
}

/** Gives the digest that the hub stated, if any. */
async function receive(download: HubDownload, source: string, temporary: string, alive: () => void) {
  const had = await sizeOf(temporary);
  const { response, stated } = await request(download, source, had);
  if (!response.ok || !response.body) {
    await response.body?.cancel();
    // Nothing lies behind what we have: the check tells whether it is the file.
    if (response.status === 416) return stated;
    throw new Error(`the hub answered ${response.status}`);
  }
  const resumes = response.status === 206;
  let bytes = resumes ? had : 0;
  await using file = await fs.open(temporary, resumes ? 'a' : 'w');
  for await (const chunk of response.body) {
    await file.appendFile(chunk);
    bytes += chunk.length;
    download.onBytes(bytes);
    alive();
  }
  await file.sync();
  return stated;
}

async function gitBlobDigest(file: string): Promise<string> {
  const hash = createHash('sha1').update(`blob ${await sizeOf(file)}\0`);
  for await (const chunk of createReadStream(file)) hash.update(chunk);
  return hash.digest('hex');
}

/** Gives the SHA-256 of the checked temporary. One that fails the check is removed; a broken one stays, to go on from. */
export async function downloadChecked(download: HubDownload, file: ModelFile, temporary: string): Promise<string> {
  const stalled = new AbortController();
  let stopWatch = () => {};
  function alive(): void {
    stopWatch();
    stopWatch = download.clock.after(STALL_MS, () => stalled.abort(new Error('the download stalled')));
  }
  alive();
  const signal = AbortSignal.any([download.signal, stalled.signal]);
  const stated = await receive({ ...download, signal }, file.source, temporary, alive).finally(() => stopWatch());

  const expected = file.sha256 ?? stated;
  const sha256 = await digestOf(temporary);
  if (expected === (expected?.length === 40 ? await gitBlobDigest(temporary) : sha256)) return sha256;
  await fs.rm(temporary, { force: true });
  throw new Error(expected ? `${file.name} is not the expected file` : `the hub states no digest for ${file.name}`);
}
