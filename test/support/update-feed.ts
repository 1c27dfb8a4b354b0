// A feed of updates on the loopback address, signed with a fresh key. Its installer is a script that leaves a mark.

import { createHash, generateKeyPairSync, type KeyObject, sign } from 'node:crypto';
import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import path from 'node:path';
import { onTestFinished } from 'vitest';
import { fieldsOf } from '../../src/shared/plain.ts';
import { putFiles, tempFolder } from './temp-folder.ts';

export interface Publication {
  channel?: string;
  /** Fields of the record that differ from an honest one. */
  record?: object;
  signedWith?: KeyObject;
  /** What is served in place of the installer that the record describes. */
  served?(installer: string): string;
}

export async function startUpdateFeed(platform: NodeJS.Platform = process.platform) {
  const folder = tempFolder();
  const mark = path.join(folder, 'installed');
  const { publicKey, privateKey } = generateKeyPairSync('ed25519');
  const files = new Map<string, string | Uint8Array>();
  const server = createServer(({ url = '' }, response) =>
    response.writeHead(files.has(url) ? 200 : 404).end(files.get(url)),
  );
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => server.close().closeAllConnections());

  const feed = `http://127.0.0.1:${fieldsOf(server.address()).port}/ostrel`;
  putFiles(folder, {
    'release.json': JSON.stringify({ feed, publicKey: publicKey.export({ type: 'spki', format: 'pem' }) }),
  });

  function publish({
    channel = 'stable',
    record,
    signedWith = privateKey,
    served = (honest) => honest,
  }: Publication = {}) {
    const installer = `#!/bin/sh\necho "${channel} $@" > '${mark}'\n`;
    const sha256 = createHash('sha256').update(installer).digest('hex');
    const honest = {
      channel,
      platform,
      arch: process.arch,
      version: '99.0.0',
      file: 'setup.sh',
      size: installer.length,
      sha256,
    };
    const text = JSON.stringify({ ...honest, ...record });
    const name = `/ostrel/${channel}/latest-${platform}-${process.arch}.json`;
    files.set(name, text).set(`${name}.sig`, sign(null, Buffer.from(text), signedWith));
    files.set(`/ostrel/${channel}/setup.sh`, served(installer));
  }

  return {
    releaseFile: path.join(folder, 'release.json'),
    publish,
    /** The channel of the installer that ran, and its arguments; null while none has. */
    installed: () => (existsSync(mark) ? readFileSync(mark, 'utf8').trim() : null),
  };
}
