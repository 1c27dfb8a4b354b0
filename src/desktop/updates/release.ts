// What makes a build a release: the file that says where its updates come from, and whose they must be.
// A checkout has none, and so never looks for an update.

import { createPublicKey, type KeyObject } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { isLoopbackHost } from '../../shared/account-rules.ts';
import { errorMessage } from '../../shared/errors.ts';
import { fieldsOf, listOf, textOr } from '../../shared/plain.ts';
import type { CodeSigner } from '../desktop.ts';

export interface Release {
  /** Holds a folder for each channel. */
  feed: string;
  publicKey: KeyObject;
  codeSigner: CodeSigner;
}

function parseRelease(text: string): Release {
  const stored = fieldsOf(JSON.parse(text));
  const feed = new URL(textOr(stored.feed));
  const isLocal = feed.protocol === 'http:' && isLoopbackHost(feed.hostname);
  if (feed.protocol !== 'https:' && !isLocal) throw new Error('its feed is not https');
  const publicKey = createPublicKey(textOr(stored.publicKey));
  if (publicKey.asymmetricKeyType !== 'ed25519') throw new Error('its key is not Ed25519');

  const { organization, namePattern } = fieldsOf(stored.issuer);
  const publishers = listOf(stored.publishers).filter((name) => typeof name === 'string');
  const issuer = { organization: textOr(organization), namePattern: textOr(namePattern) };
  return {
    feed: feed.href.replace(/\/$/, ''),
    publicKey,
    codeSigner: { signer: textOr(stored.signer), publishers, issuer },
  };
}

/** Null without the file, and for one that cannot be trusted to check anything. */
export function readRelease(file: string, log: (line: string) => void): Release | null {
  if (!existsSync(file)) return null;
  try {
    return parseRelease(readFileSync(file, 'utf8'));
  } catch (error) {
    log(`the release file can’t be used, so there are no updates: ${errorMessage(error)}`);
    return null;
  }
}
