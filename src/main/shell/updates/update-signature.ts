// On Windows an installer is accepted only when the system vouches for its code signature, for that very file,
// by the expected signer, under a certificate from the expected authority.

import path from 'node:path';
import type { CodeSigner } from '../../../desktop/desktop.ts';
import type { LogLine } from '../../kit/log-file.ts';

export interface SignatureReport {
  valid: boolean;
  code: string;
  subject: string;
  issuer: string;
  /** The file that was examined. */
  path: string;
}

export type VerifySignature = (file: string) => Promise<SignatureReport | null>;

type Attribute = [type: string, value: string];

const ATTRIBUTE = /\s*([\w.]+)\s*=\s*(?:"((?:[^"]|"")*)"\s*|((?:[^,"\\]|\\.)*))(?:,|$)/gy;

/** None when any part of the text is not an attribute. */
function attributesOf(name: string): Attribute[] {
  const found = [...name.matchAll(ATTRIBUTE)];
  if (found.reduce((length, [whole]) => length + whole.length, 0) !== name.length) return [];
  return found.map(([, type = '', quoted, bare = '']) => [
    type,
    quoted?.replaceAll('""', '"') ?? bare.replace(/\\(.)/g, '$1'),
  ]);
}

const attributeOf = (name: string, type: string) => new Map(attributesOf(name)).get(type);

export function isOstrelSigner(subject: string, pinned: string): boolean {
  const canonical = (name: string) =>
    attributesOf(name)
      .map(([type, value]) => `${type.toUpperCase().replace(/^ST$/, 'S')}=${value.trim()}`)
      .sort();
  return canonical(pinned).length > 0 && JSON.stringify(canonical(subject)) === JSON.stringify(canonical(pinned));
}

export function isExpectedIssuer(issuer: string, { organization, namePattern }: CodeSigner['issuer']): boolean {
  const name = attributeOf(issuer, 'CN');
  return attributeOf(issuer, 'O') === organization && name !== undefined && new RegExp(namePattern).test(name);
}

/** A publisher is named by some attributes of the subject, or by its common name alone. */
export function matchesPublisher(subject: string, publishers: readonly string[]): boolean {
  return publishers.some((publisher) => {
    const wanted = attributesOf(publisher);
    if (wanted.length === 0) return attributeOf(subject, 'CN') === publisher;
    return wanted.every(([type, value]) => attributeOf(subject, type) === value);
  });
}

function objection(
  report: SignatureReport | null,
  file: string,
  expected: CodeSigner,
): [line: string, sentence: string] | null {
  if (!report) {
    return [
      'signature check could not run',
      'The update could not be checked for a valid signature, so it was not installed.',
    ];
  }
  const { valid, code, subject, issuer } = report;
  const comparable = (name: string) => path.win32.normalize(name).toLowerCase();
  if (!valid) return [`signature not valid (code ${code})`, `The update's signature is not valid (code ${code}).`];
  if (comparable(report.path) !== comparable(file)) {
    return ['signature check answered for another file', 'The signature check did not match the downloaded update.'];
  }
  if (!isOstrelSigner(subject, expected.signer) || !matchesPublisher(subject, expected.publishers)) {
    return [
      `signed by "${subject}", expected ${expected.signer}`,
      `The update is signed by someone else (${subject || 'unknown'}).`,
    ];
  }
  if (isExpectedIssuer(issuer, expected.issuer)) return null;
  return [
    `certificate issued by "${issuer || 'unknown'}"`,
    "The update's certificate was not issued by the expected authority.",
  ];
}

/** The check answers null to accept, or the sentence with which it refuses. */
export function makeVerifier(verify: VerifySignature, expected: CodeSigner, log: LogLine) {
  return async (file: string): Promise<string | null> => {
    const [line, sentence = null] = objection(await verify(file).catch(() => null), file, expected) ?? [];
    log(`[updater] ${line ? `${line} — update refused` : 'signature verified'}`);
    return sentence;
  };
}
