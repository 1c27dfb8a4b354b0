// Reads a channel's folder. Nothing in its record is believed before the signature holds and the record says that it is
// meant for this channel and this computer; the installer must then be, byte for byte, the one that the record names.

import { createHash, type KeyObject, verify } from 'node:crypto';
import fs from 'node:fs/promises';
import { fieldsOf, integerOrNull, parseJson, textOr } from '../../shared/plain.ts';

const RECORD_MAX_BYTES = 16 * 1024;
const LONGEST_SILENCE_MS = 60_000;
const PLAIN_FILE_NAME = /^\w[\w.+-]{0,127}$/;

export interface Feed {
  /** The channel's folder. */
  address: string;
  meantFor: { channel: string; platform: string; arch: string };
  publicKey: KeyObject;
  fetch: typeof fetch;
  /** Aborts when the program has turned to another feed. */
  signal: AbortSignal;
}

export interface Offer {
  version: string;
  file: string;
  size: number;
  sha256: string;
}

/** The bytes of a file in the feed, cut off with a failure as soon as there are more than `most`. */
async function* bytesOf(name: string, most: number, feed: Feed): AsyncGenerator<Uint8Array> {
  const silence = new AbortController();
  const timer = setTimeout(() => silence.abort(new Error('The update server stopped answering.')), LONGEST_SILENCE_MS);
  try {
    const signal = AbortSignal.any([feed.signal, silence.signal]);
    const { ok, status, body } = await feed.fetch(`${feed.address}/${encodeURIComponent(name)}`, { signal });
    if (!ok || !body) throw new Error(`The update server answered ${status}.`);
    let size = 0;
    for await (const chunk of body) {
      timer.refresh();
      size += chunk.length;
      if (size > most) throw new Error('The update server sent more than it should.');
      yield chunk;
    }
  } finally {
    clearTimeout(timer);
  }
}

export async function readOffer(feed: Feed): Promise<Offer> {
  const { platform, arch } = feed.meantFor;
  const whole = async (name: string) => Buffer.concat(await Array.fromAsync(bytesOf(name, RECORD_MAX_BYTES, feed)));
  const name = `latest-${platform}-${arch}.json`;
  const [bytes, signature] = await Promise.all([whole(name), whole(`${name}.sig`)]);
  if (!verify(null, bytes, feed.publicKey, signature))
    throw new Error('The update’s description isn’t signed by its maker.');

  const record = fieldsOf(parseJson(bytes.toString()));
  if (Object.entries(feed.meantFor).some(([field, ours]) => record[field] !== ours)) {
    throw new Error('The update on offer is meant for another channel or system.');
  }
  const offer = {
    version: textOr(record.version),
    file: textOr(record.file),
    size: integerOrNull(record.size) ?? 0,
    sha256: textOr(record.sha256).toLowerCase(),
  };
  if (!PLAIN_FILE_NAME.test(offer.file) || offer.size <= 0) throw new Error('The update’s description can’t be read.');
  return offer;
}

/** Writes the installer to `file`, which must not exist. After a failure the caller removes it. */
export async function fetchInstaller(offer: Offer, file: string, feed: Feed, onProgress: (percent: number) => void) {
  await using installer = await fs.open(file, 'wx', 0o700);
  const hash = createHash('sha256');
  let [size, percent] = [0, 0];
  for await (const chunk of bytesOf(offer.file, offer.size, feed)) {
    hash.update(chunk);
    await installer.writeFile(chunk);
    size += chunk.length;
    const reached = Math.round((100 * size) / offer.size);
    if (reached > percent && !feed.signal.aborted) onProgress(reached);
    percent = reached;
  }
  if (hash.digest('hex') !== offer.sha256) throw new Error('The update did not arrive intact, so it was not kept.');
}
